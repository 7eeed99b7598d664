// The only way to the console. Text goes out in the system's code page, with CR LF turned into LF.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "tervak/runtime/exceptions.h"

namespace tervak {

class TLineEditor;

// A terminal that gathers lines by itself has cut this one.
class ECutLine : public Raisable<ECutLine, EStreamError> {
 public:
  explicit ECutLine(String line)
      : Raisable(u"The line is too long for this terminal, which cuts it."), Line(std::move(line)) {}

  String Line;  // what is left of it
};

class TConsole {
 public:
  static TConsole& Get();

  // To be called before the program opens anything, which else takes the number of a standard handle that is
  // closed. False when there is no standard output.
  bool HoldStandardHandles();

  // Buffered; a read, a line end on a terminal and the end of the program flush.
  void Write(StringView text);
  void WriteLine(StringView text = {});
  void WriteLine(AnsiView utf8);
  void WriteMessage(StringView text);  // a line that may hold what a server or a file said
  void WriteRaw(AnsiView bytes);       // unchanged: unloaded data
  void Flush();                        // raises when output is lost, and from then on always
  bool IsTerminal() const;             // standard output is a terminal
  int Width() const;                   // columns of the terminal, 0 otherwise
  // Of data that is about to be written, from there on: a terminal would obey its control characters, so there
  // they show as \x1B. Line ends and tabs stay.
  void EscapeControls(AnsiString& utf8, size_t from = 0) const;

  // Without the line break; nullopt at the end of the input. A last line without a break counts. Between
  // terminals the line can be edited, and the remembered ones come back with the arrow keys.
  std::optional<String> ReadLine(StringView prompt = {});
  std::optional<String> ReadHiddenLine(StringView prompt);  // echo off
  void Remember(const String& line);
  bool InputIsOpen() const;
  bool InputIsTerminal() const;

  // For tests: where output goes and input comes from instead.
  std::function<void(AnsiView)> Output;
  std::function<std::optional<AnsiString>()> Input;

 private:
  using TBeforeRead = std::function<void(bool interrupted)>;

  TConsole();
  ~TConsole();
  void Emit(AnsiView bytes);
  bool Fill(const TBeforeRead& beforeRead);  // FIn, from the handle; false at the end
  std::optional<AnsiString> ReadBytes(const TBeforeRead& beforeRead);
  std::optional<AnsiString> EditLine(StringView prompt);

  AnsiString FOut, FIn, FText;
  size_t FInPosition = 0;
  bool FPendingCR = false;  // a CR that ended the last text: an LF may follow
  bool FInputClosed = false;
  int FOutputError = 0;                  // of the first write that failed
  std::unique_ptr<TLineEditor> FEditor;  // once a line is read at a terminal
};

}  // namespace tervak

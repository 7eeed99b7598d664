// The only way to the console. Text goes out in the system's code page, with CR LF turned into LF.
#pragma once

#include <functional>
#include <optional>

#include "runtime/types.h"

namespace tervak {

class TConsole {
 public:
  static TConsole& Get();

  // Buffered; a read, a line end on a terminal and the end of the program flush.
  void Write(StringView text);
  void WriteLine(StringView text = {});
  void WriteRaw(AnsiView bytes);  // unchanged: unloaded data
  void Flush();
  bool IsTerminal() const;  // standard output is a terminal
  int Width() const;        // columns of the terminal, 0 otherwise

  // Without the line break; nullopt at the end of the input. A last line without a break counts.
  std::optional<String> ReadLine();
  std::optional<String> ReadHiddenLine();  // echo off; the terminal is restored also after a signal
  bool InputIsOpen() const;
  bool InputIsTerminal() const;

  // For tests: where output goes and input comes from instead.
  std::function<void(AnsiView)> Output;
  std::function<std::optional<AnsiString>()> Input;

 private:
  TConsole() = default;
  ~TConsole();
  void Emit(AnsiView bytes);
  std::optional<AnsiString> ReadBytes(const std::function<void()>& beforeRead);

  AnsiString FOut, FIn, FText;
  size_t FInPosition = 0;
  bool FPendingCR = false;  // a CR that ended the last text: an LF may follow
};

}  // namespace tervak

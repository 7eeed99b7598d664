// Lines typed at a terminal, with editing keys and a history that lives as long as the editor.
#pragma once

#include <termios.h>

#include <functional>
#include <optional>
#include <string>

#include "tervak/runtime/types.h"

struct editline;
struct history;

namespace tervak {

class TLineEditor {
 public:
  // The next byte of standard input, -1 at its end. It calls the hook before every read, with true when a
  // signal has broken the last one off.
  using TBeforeRead = std::function<void(bool interrupted)>;
  using TNextByte = std::function<int(const TBeforeRead&)>;

  // What has been read of it, but not been taken yet.
  using TWaitingBytes = std::function<AnsiView()>;

  TLineEditor(TNextByte nextByte, TWaitingBytes waitingBytes);
  ~TLineEditor();
  TLineEditor(const TLineEditor&) = delete;
  TLineEditor& operator=(const TLineEditor&) = delete;

  // Prompt and line are UTF-8; nullopt at the end of the input. Between two lines the terminal neither echoes
  // nor gathers lines itself: it would cut what is pasted meanwhile at 4095 bytes.
  std::optional<AnsiString> ReadLine(AnsiString prompt);
  void Remember(const AnsiString& line);  // in the history

 private:
  static int GetChar(editline* editor, wchar_t* into);
  static unsigned char InsertPasted(editline* editor, int key);
  static char* GetPrompt(editline* editor);

  bool NextChar(wchar_t& into);
  bool TakePasted();

  TNextByte FNextByte;
  TWaitingBytes FWaitingBytes;
  TBeforeRead FBeforeRead;
  AnsiString FPrompt;
  std::wstring FPasted;  // to be inserted at once
  // The last character given to the editor, and where the line and its cursor ended before it took it.
  wchar_t FGiven = 0;
  ptrdiff_t FCursor = 0, FLength = 0;
  termios FModes = {};  // while a line is edited
  editline* FEditor;
  ::history* FHistory;
};

}  // namespace tervak

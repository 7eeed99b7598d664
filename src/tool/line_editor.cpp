#include "tervak/tool/line_editor.h"

#include <histedit.h>

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <cwchar>

#include "tervak/tool/terminal.h"

namespace tervak {
namespace {

constexpr int kHistoryLines = 1000;

constexpr wchar_t kInsertPasted = 0x1F;  // a key that does nothing when it is typed
constexpr size_t kMostPasted = 4096;     // characters that are shown at once

// Whether a character that begins with the byte is inserted as it stands.
bool BeginsText(char byte) {
  const auto value = static_cast<unsigned char>(byte);
  return byte == '\t' || (value >= ' ' && value < 0x7F) || value >= 0xC3;
}

constexpr const char* kKeys[][2] = {
    {"^I", "ed-insert"},  // pasted text keeps its tabs
    {"^R", "em-inc-search-prev"},
    {"\\e[1~", "ed-move-to-beg"},  // Home and End of some terminals
    {"\\e[4~", "ed-move-to-end"},
    {"\\e[1;5C", "em-next-word"},  // with Ctrl
    {"\\e[1;5D", "ed-prev-word"},
    {"\\e[2~", "ed-ignore"},  // Insert, Page Up, Page Down: their ends are not text
    {"\\e[5~", "ed-ignore"},
    {"\\e[6~", "ed-ignore"},
};

TLineEditor& Self(EditLine* editor) {
  void* self = nullptr;
  ::el_get(editor, EL_CLIENTDATA, &self);
  return *static_cast<TLineEditor*>(self);
}

}  // namespace

TLineEditor::TLineEditor(TNextByte nextByte, TWaitingBytes waitingBytes)
    : FNextByte(std::move(nextByte)), FWaitingBytes(std::move(waitingBytes)) {
  std::setlocale(LC_CTYPE, "C.UTF-8");  // the library shows text by it
  SetTerminalModes(TerminalModes());    // from here on signals put them back
  FEditor = ::el_init("tervak", stdin, stdout, stderr);
  FHistory = ::history_init();
  HistEvent event;
  ::history(FHistory, &event, H_SETSIZE, kHistoryLines);
  ::history(FHistory, &event, H_SETUNIQUE, 1);
  ::el_set(FEditor, EL_CLIENTDATA, this);
  ::el_set(FEditor, EL_EDITOR, "emacs");
  ::el_set(FEditor, EL_HIST, ::history, FHistory);
  ::el_set(FEditor, EL_PROMPT, &GetPrompt);
  ::el_set(FEditor, EL_GETCFN, &GetChar);
  ::el_set(FEditor, EL_ADDFN, "insert-pasted", "Inserts pasted text", &InsertPasted);
  ::el_set(FEditor, EL_BIND, "^_", "insert-pasted", nullptr);
  for (const auto& [key, command] : kKeys) ::el_set(FEditor, EL_BIND, key, command, nullptr);
  ::el_set(FEditor, EL_SETTY, "-x", "-icanon", "-echo", nullptr);
  FBeforeRead = [this](bool interrupted) {
    SetTerminalModes(FModes);
    if (interrupted) ::el_set(FEditor, EL_REFRESH);
  };
}

TLineEditor::~TLineEditor() {
  ::el_end(FEditor);
  ::history_end(FHistory);
  RestoreTerminal();
}

std::optional<AnsiString> TLineEditor::ReadLine(AnsiString prompt) {
  FPrompt = std::move(prompt);
  FModes = {};
  FGiven = 0;
  SetTerminalModes(TerminalModes());
  ::el_resize(FEditor);
  int length = 0;
  const char* const text = ::el_gets(FEditor, &length);
  if (!text || length <= 0) return std::nullopt;
  AnsiString line(text);
  if (line.ends_with('\n')) line.pop_back();
  return line;
}

void TLineEditor::Remember(const AnsiString& line) {
  HistEvent event;
  ::history(FHistory, &event, H_ENTER, line.c_str());
}

char* TLineEditor::GetPrompt(EditLine* editor) { return Self(editor).FPrompt.data(); }

int TLineEditor::GetChar(EditLine* editor, wchar_t* into) {
  TLineEditor& self = Self(editor);
  if (self.FModes.c_cflag == 0) self.FModes = TerminalModes();  // the first one of a line
  if (self.TakePasted())
    *into = kInsertPasted;
  else if (!self.NextChar(*into))
    return 0;
  self.FGiven = *into;
  return 1;
}

// Malformed text gives U+FFFD.
bool TLineEditor::NextChar(wchar_t& into) {
  std::mbstate_t state = {};
  for (int next; (next = FNextByte(FBeforeRead)) >= 0;) {
    const char byte = static_cast<char>(next);
    const size_t used = std::mbrtowc(&into, &byte, 1, &state);
    if (used == static_cast<size_t>(-1)) into = 0xFFFD;
    if (used != static_cast<size_t>(-2) && into != 0) return true;
  }
  return false;
}

// The editor shows the whole line anew for each tab, and for each character in front of others. Of a pasted text
// it gets many at once, as far as it is inserting text: the last character has made the line longer by one.
bool TLineEditor::TakePasted() {
  const LineInfoW& line = *::el_wline(FEditor);
  const ptrdiff_t cursor = line.cursor - line.buffer, length = line.lastchar - line.buffer;
  const bool inserts = FGiven == kInsertPasted ||
                       (cursor == FCursor + 1 && length == FLength + 1 && line.cursor[-1] == FGiven);
  FCursor = cursor;
  FLength = length;
  if (!inserts) return false;
  const AnsiView waiting = FWaitingBytes();
  if (waiting.size() < 2 || (cursor == length && waiting[0] != '\t')) return false;
  if (std::find(line.buffer, line.lastchar, L'\n') != line.lastchar)
    return false;  // a search shows its text there
  const auto textWaits = [&] {
    const AnsiView bytes = FWaitingBytes();
    return !bytes.empty() && BeginsText(bytes[0]);
  };
  FPasted.clear();
  for (wchar_t next; FPasted.size() < kMostPasted && textWaits() && NextChar(next);) FPasted += next;
  return !FPasted.empty();
}

unsigned char TLineEditor::InsertPasted(EditLine* editor, int) {
  std::wstring& text = Self(editor).FPasted;
  if (text.empty()) return CC_ERROR;
  ::el_winsertstr(editor, text.c_str());
  text.clear();
  return CC_REFRESH;
}

}  // namespace tervak

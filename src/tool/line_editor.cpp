#include "tervak/tool/line_editor.h"

#include <histedit.h>

#include <clocale>
#include <cstdio>
#include <cwchar>

#include "tervak/tool/terminal.h"

namespace tervak {
namespace {

constexpr int kHistoryLines = 1000;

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

TLineEditor::TLineEditor(TNextByte nextByte) : FNextByte(std::move(nextByte)) {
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

// Malformed text gives U+FFFD.
int TLineEditor::GetChar(EditLine* editor, wchar_t* into) {
  TLineEditor& self = Self(editor);
  if (self.FModes.c_cflag == 0) self.FModes = TerminalModes();  // the first one of a line
  std::mbstate_t state = {};
  for (int next; (next = self.FNextByte(self.FBeforeRead)) >= 0;) {
    const char byte = static_cast<char>(next);
    const size_t used = std::mbrtowc(into, &byte, 1, &state);
    if (used == static_cast<size_t>(-1)) *into = 0xFFFD;
    if (used != static_cast<size_t>(-2) && *into != 0) return 1;
  }
  return 0;
}

}  // namespace tervak

#include "tervak/tool/console.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "tervak/runtime/exceptions.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"
#include "tervak/tool/line_editor.h"
#include "tervak/tool/terminal.h"

namespace tervak {

namespace {

constexpr size_t OutLimit = 64 * 1024;

constexpr size_t TerminalLimit = 4095;  // what a terminal that gathers a line by itself keeps of it

}  // namespace

TConsole& TConsole::Get() {
  static TConsole console;
  return console;
}

TConsole::TConsole() = default;

bool TConsole::HoldStandardHandles() {
  for (const int handle : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (::fcntl(handle, F_GETFD) != -1) continue;
    if (::open("/dev/null", handle == STDIN_FILENO ? O_RDONLY : O_WRONLY) != handle) return false;
    if (handle == STDIN_FILENO) FInputClosed = true;
    if (handle == STDOUT_FILENO) FOutputError = EBADF;
  }
  return FOutputError == 0;
}

TConsole::~TConsole() {
  Quietly([&] { Flush(); });
}

void TConsole::Write(StringView text) {
  FText.clear();
  if (FPendingCR && !text.empty()) {
    if (text[0] != u'\n') FText += '\r';
    FPendingCR = false;
  }
  if (!text.empty() && text.back() == u'\r') {
    FPendingCR = true;
    text.remove_suffix(1);
  }
  while (!text.empty()) {
    const size_t end = text.find(u"\r\n");
    const StringView piece = text.substr(0, end);
    if (SystemCodePage() == 65001)
      AppendUtf8(FText, piece);
    else
      FText += WideToAnsi(piece);
    if (end == text.npos) break;
    text.remove_prefix(end + 1);
  }
  Emit(FText);
}

void TConsole::WriteLine(StringView text) {
  Write(text);
  Write(u"\r\n");
}

void TConsole::WriteLine(AnsiView utf8) {
  if (SystemCodePage() != 65001) return WriteLine(FromUtf8(utf8));
  if (std::exchange(FPendingCR, false) && !utf8.starts_with('\n')) Emit("\r");
  FText.clear();
  for (size_t end; (end = utf8.find("\r\n")) != utf8.npos; utf8.remove_prefix(end + 1))
    FText += utf8.substr(0, end);
  FText += utf8;
  Emit(FText += '\n');
}

void TConsole::WriteMessage(StringView text) {
  AnsiString shown = ToUtf8(text);
  EscapeControls(shown);
  WriteLine(AnsiView(shown));
}

void TConsole::WriteRaw(AnsiView bytes) {
  if (std::exchange(FPendingCR, false)) Emit("\r");
  Emit(bytes);
}

void TConsole::Emit(AnsiView bytes) {
  if (bytes.empty()) return;
  if (Output) return Output(bytes);
  FOut += bytes;
  if (FOut.size() >= OutLimit || (bytes.find('\n') != bytes.npos && IsTerminal())) Flush();
}

void TConsole::Flush() {
  if (std::exchange(FPendingCR, false)) Emit("\r");
  AnsiString out;
  out.swap(FOut);  // what cannot be written is not tried again
  for (size_t done = 0; done < out.size() && FOutputError == 0;) {
    const ssize_t put = ::write(STDOUT_FILENO, out.data() + done, out.size() - done);
    if (put >= 0)
      done += static_cast<size_t>(put);
    else if (errno != EINTR)
      FOutputError = errno;
  }
  if (FOutputError != 0 && !Output)
    throw EStreamError(u"Cannot write to standard output: " + FromUtf8(std::strerror(FOutputError)));
  out.clear();
  if (FOut.empty()) FOut.swap(out);  // keeps the memory
}

bool TConsole::IsTerminal() const {
  static const bool terminal = ::isatty(STDOUT_FILENO);
  return !Output && terminal;
}

int TConsole::Width() const {
  winsize size = {};
  return IsTerminal() && ::ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 ? size.ws_col : 0;
}

void TConsole::EscapeControls(AnsiString& utf8, size_t from) const {
  if (!IsTerminal()) return;
  const auto at = [&](size_t i) { return i < utf8.size() ? static_cast<uint8_t>(utf8[i]) : 0; };
  for (size_t i = from; i < utf8.size(); ++i) {
    const uint8_t c = at(i);
    const bool isLineEnd = c == '\n' || (c == '\r' && at(i + 1) == '\n');
    const bool isLong = c == 0xC2 && at(i + 1) >= 0x80 && at(i + 1) < 0xA0;  // U+0080 to U+009F
    if (!isLong && c != 0x7F && (c >= ' ' || c == '\t' || isLineEnd)) continue;
    const AnsiString shown = ToUtf8(Format(u"\\x%.2X", int{isLong ? at(i + 1) : c}));
    utf8.replace(i, isLong ? 2 : 1, shown);
    i += shown.size() - 1;
  }
}

bool TConsole::Fill(const TBeforeRead& beforeRead) {
  FIn.resize(16 * 1024);
  FInPosition = 0;
  ssize_t got;
  bool interrupted = false;
  do {
    if (beforeRead) beforeRead(interrupted);
    got = ::read(STDIN_FILENO, FIn.data(), FIn.size());
    interrupted = true;
  } while (got < 0 && errno == EINTR);
  FIn.resize(got > 0 ? static_cast<size_t>(got) : 0);
  return got > 0;
}

std::optional<AnsiString> TConsole::ReadBytes(const TBeforeRead& beforeRead) {
  Flush();
  if (Input) return Input();
  AnsiString line;
  while (true) {
    const size_t end = FIn.find('\n', FInPosition);
    line.append(FIn, FInPosition, end == FIn.npos ? end : end - FInPosition);
    if (end != FIn.npos) {
      FInPosition = end + 1;
      break;
    }
    if (Fill(beforeRead)) continue;
    if (line.empty()) return std::nullopt;
    break;
  }
  if (line.size() >= TerminalLimit && InputIsTerminal()) throw ECutLine(AnsiToWide(line));
  if (line.ends_with('\r')) line.pop_back();
  return line;
}

std::optional<AnsiString> TConsole::EditLine(StringView prompt) {
  Flush();
  if (!FEditor) {
    const auto nextByte = [this](const TBeforeRead& beforeRead) {
      const bool more = FInPosition < FIn.size() || Fill(beforeRead);
      return more ? static_cast<uint8_t>(FIn[FInPosition++]) : -1;
    };
    FEditor = std::make_unique<TLineEditor>(nextByte, [this] { return AnsiView(FIn).substr(FInPosition); });
  }
  auto line = FEditor->ReadLine(WideToAnsi(prompt));
  if (!line) WriteLine();  // what comes next begins on a line of its own
  return line;
}

std::optional<String> TConsole::ReadLine(StringView prompt) {
  std::optional<AnsiString> line;
  if (IsTerminal() && InputIsTerminal()) {
    line = EditLine(prompt);
  } else {
    Write(prompt);
    line = ReadBytes({});
  }
  return line ? std::optional(AnsiToWide(*line)) : std::nullopt;
}

std::optional<String> TConsole::ReadHiddenLine(StringView prompt) {
  Write(prompt);
  if (!InputIsTerminal()) {
    const auto line = ReadBytes({});
    return line ? std::optional(AnsiToWide(*line)) : std::nullopt;
  }
  const termios before = TerminalModes();
  const Finally restore([&] { FEditor ? SetTerminalModes(before) : RestoreTerminal(); });
  termios hidden = before;
  hidden.c_lflag = (hidden.c_lflag & ~static_cast<tcflag_t>(ECHO)) | ICANON | ECHONL;
  const auto line = ReadBytes([&](bool) { SetTerminalModes(hidden); });
  return line ? std::optional(AnsiToWide(*line)) : std::nullopt;
}

void TConsole::Remember(const String& line) {
  if (FEditor) FEditor->Remember(WideToAnsi(line));
}

bool TConsole::InputIsOpen() const { return Input || !FInputClosed; }
bool TConsole::InputIsTerminal() const { return !Input && ::isatty(STDIN_FILENO); }

}  // namespace tervak

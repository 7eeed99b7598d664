#include "runtime/console.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <utility>

#include "runtime/exceptions.h"
#include "runtime/text.h"

namespace tervak {

namespace {

constexpr size_t OutLimit = 64 * 1024;

// Echo is off while a secret is typed. A signal that ends or stops the program in the meantime first puts
// the terminal back, then takes its usual course.
termios SavedTerminal;
constexpr std::array HandledSignals = {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP};
struct sigaction SavedActions[HandledSignals.size()];

void RestoreSignals() {
  for (size_t i = 0; i < HandledSignals.size(); ++i)
    ::sigaction(HandledSignals[i], &SavedActions[i], nullptr);
}

void OnSignal(int signal) {
  const int error = errno;
  ::tcsetattr(STDIN_FILENO, TCSANOW, &SavedTerminal);
  RestoreSignals();
  ::raise(signal);  // delivered when this handler returns
  errno = error;
}

class HiddenInput {
 public:
  HiddenInput() : FTerminal(::tcgetattr(STDIN_FILENO, &SavedTerminal) == 0) {}
  ~HiddenInput() {
    if (FArmed) Disarm();
  }
  void Arm() {  // also after a signal whose own handler has returned
    if (!FTerminal) return;
    if (FArmed) Disarm();
    struct sigaction action = {};
    action.sa_handler = OnSignal;
    for (size_t i = 0; i < HandledSignals.size(); ++i) {
      ::sigaction(HandledSignals[i], nullptr, &SavedActions[i]);
      if (SavedActions[i].sa_handler != SIG_IGN) ::sigaction(HandledSignals[i], &action, nullptr);
    }
    termios hidden = SavedTerminal;
    hidden.c_lflag = (hidden.c_lflag & ~static_cast<tcflag_t>(ECHO)) | ECHONL;
    ::tcsetattr(STDIN_FILENO, TCSANOW, &hidden);
    FArmed = true;
  }

 private:
  void Disarm() {
    ::tcsetattr(STDIN_FILENO, TCSANOW, &SavedTerminal);
    RestoreSignals();
    FArmed = false;
  }
  bool FTerminal, FArmed = false;
};

}  // namespace

TConsole& TConsole::Get() {
  static TConsole console;
  return console;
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
  for (size_t done = 0; done < out.size();) {
    const ssize_t put = ::write(STDOUT_FILENO, out.data() + done, out.size() - done);
    if (put >= 0)
      done += static_cast<size_t>(put);
    else if (errno != EINTR)
      throw EStreamError(u"Stream write error");
  }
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

std::optional<AnsiString> TConsole::ReadBytes(const std::function<void()>& beforeRead) {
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
    FIn.resize(16 * 1024);
    FInPosition = 0;
    ssize_t got;
    do {
      if (beforeRead) beforeRead();
      got = ::read(STDIN_FILENO, FIn.data(), FIn.size());
    } while (got < 0 && errno == EINTR);
    FIn.resize(got > 0 ? static_cast<size_t>(got) : 0);
    if (got <= 0) {
      if (line.empty()) return std::nullopt;
      break;
    }
  }
  if (line.ends_with('\r')) line.pop_back();
  return line;
}

std::optional<String> TConsole::ReadLine() {
  const auto line = ReadBytes({});
  return line ? std::optional(AnsiToWide(*line)) : std::nullopt;
}

std::optional<String> TConsole::ReadHiddenLine() {
  HiddenInput hidden;
  const auto line = ReadBytes([&] { hidden.Arm(); });
  return line ? std::optional(AnsiToWide(*line)) : std::nullopt;
}

bool TConsole::InputIsOpen() const { return Input || ::fcntl(STDIN_FILENO, F_GETFD) != -1; }
bool TConsole::InputIsTerminal() const { return !Input && ::isatty(STDIN_FILENO); }

}  // namespace tervak

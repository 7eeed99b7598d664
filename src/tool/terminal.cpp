#include "tervak/tool/terminal.h"

#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>

namespace tervak {
namespace {

constexpr std::array HandledSignals = {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP};
termios OriginalModes;
struct sigaction SavedActions[HandledSignals.size()];
volatile sig_atomic_t Armed = 0;

void RestoreSignals() {
  for (size_t i = 0; i < HandledSignals.size(); ++i)
    ::sigaction(HandledSignals[i], &SavedActions[i], nullptr);
  Armed = 0;
}

void OnSignal(int signal) {
  const int error = errno;
  ::tcsetattr(STDIN_FILENO, TCSANOW, &OriginalModes);
  RestoreSignals();
  ::raise(signal);  // delivered when this handler returns
  errno = error;
}

void Arm() {
  OriginalModes = TerminalModes();
  struct sigaction action = {};
  action.sa_handler = OnSignal;
  for (size_t i = 0; i < HandledSignals.size(); ++i) {
    // Only a program that was stopped goes on, and has to set its modes again. Another one may live for a while, but
    // reads no more.
    action.sa_flags = HandledSignals[i] == SIGTSTP ? 0 : SA_RESTART;
    ::sigaction(HandledSignals[i], nullptr, &SavedActions[i]);
    if (SavedActions[i].sa_handler != SIG_IGN) ::sigaction(HandledSignals[i], &action, nullptr);
  }
  Armed = 1;
}

}  // namespace

termios TerminalModes() {
  termios modes = {};
  ::tcgetattr(STDIN_FILENO, &modes);
  return modes;
}

void SetTerminalModes(const termios& modes) {
  if (!Armed) Arm();
  ::tcsetattr(STDIN_FILENO, TCSANOW, &modes);
}

void RestoreTerminal() {
  if (!Armed) return;
  ::tcsetattr(STDIN_FILENO, TCSANOW, &OriginalModes);
  RestoreSignals();
}

}  // namespace tervak

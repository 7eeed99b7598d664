#include "tervak/tool/interrupt.h"

#include <semaphore.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>

#include "tervak/runtime/text.h"

namespace tervak {
namespace {

using namespace std::chrono_literals;

constexpr auto kLongestWait = 5s;  // for the server to cancel
constexpr auto kStep = 10ms;
constexpr int kIdleSteps = 10;  // in which the other thread tells how its call has ended

std::atomic<int> Signal = 0;  // the one that ends the program
std::atomic<bool> Watched = false;
sem_t Wake;

void EndBySignal(int signal) {
  ::signal(signal, SIG_DFL);
  ::raise(signal);
}

void OnSignal(int signal) {
  int none = 0;
  if (Watched && Signal.compare_exchange_strong(none, signal))
    ::sem_post(&Wake);
  else
    EndBySignal(signal);
}

// On the error output: the other one may be full, or hold data.
void Tell(const String& outcome) {
  const AnsiString line = "\n" + ToUtf8(outcome) + "\n";
  [[maybe_unused]] const ssize_t written = ::write(STDERR_FILENO, line.data(), line.size());
}

}  // namespace

void TInterrupt::HandleSignals() {
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    struct sigaction action = {};
    ::sigaction(signal, nullptr, &action);
    if (action.sa_handler == SIG_IGN) continue;
    action.sa_handler = OnSignal;
    action.sa_flags = SA_RESTART;
    ::sigaction(signal, &action, nullptr);
  }
}

TInterrupt::TInterrupt(std::function<bool()> breakCall) : FBreakCall(std::move(breakCall)) {
  ::sem_init(&Wake, 0, 0);
  FThread = std::thread([this] { Watch(); });
  Watched = true;
}

TInterrupt::~TInterrupt() {
  Watched = false;
  ::sem_post(&Wake);
  FThread.join();
}

void TInterrupt::Watch() {
  while (::sem_wait(&Wake) != 0) {
  }
  if (!Signal) return;
  // A server that takes no data keeps even the break waiting.
  ::signal(SIGALRM, [](int) { EndBySignal(Signal); });
  ::alarm(kLongestWait.count() + 1);
  const auto end = std::chrono::steady_clock::now() + kLongestWait;
  for (int idle = 0; idle < kIdleSteps; std::this_thread::sleep_for(kStep)) {
    idle = FBreakCall() ? 0 : idle + 1;
    if (std::chrono::steady_clock::now() < end) continue;
    Tell(u"The server was told to cancel the statement, but has not answered yet.");
    break;
  }
  EndBySignal(Signal);
}

void TInterrupt::CallEnded(const String& outcome) {
  if (!Signal) return;
  Tell(outcome);
  EndBySignal(Signal);
}

}  // namespace tervak

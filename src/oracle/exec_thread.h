// Work of a connection beside the thread that uses it: executions and fetches in the background, and the
// watch over a statement's time.
#pragma once

#include <functional>
#include <thread>

#include "tervak/runtime/exceptions.h"
#include "tervak/runtime/threads.h"

namespace tervak {

// Runs `run` on a thread of its own. When that has ended, `end` is called on the main thread, with the
// exception that left `run` or null; an error then goes to ApplicationExceptionHandler. `end` may end this
// object.
class TExecThread {
 public:
  TExecThread(std::function<void()> run, std::function<void(const Exception*)> end);
  ~TExecThread();  // waits for `run`; `end` is not called any more
  TExecThread(const TExecThread&) = delete;
  TExecThread& operator=(const TExecThread&) = delete;

  static bool IsCurrent();                                  // the caller runs on such a thread
  bool WaitFor(uint32_t ms) { return FDone->WaitFor(ms); }  // until `run` has ended
  template <class F>
  void Stop(F&& breakCall) {  // between two calls there is nothing to break
    do Quietly(breakCall);
    while (!WaitFor(20));
  }

 private:
  std::shared_ptr<TEvent> FDone;
  std::thread FThread;
};

// Calls `expired` with the seconds it was armed for when they are over, and once more, with 0, after as many seconds as
// that returns, 0: no more.
class TTimeoutThread {
 public:
  explicit TTimeoutThread(std::function<int(int limit)> expired);
  ~TTimeoutThread();
  TTimeoutThread(const TTimeoutThread&) = delete;
  TTimeoutThread& operator=(const TTimeoutThread&) = delete;

  void Run(int seconds);
  void Stop();  // afterwards `expired` is not called, nor running

 private:
  void Watch();

  std::function<int(int limit)> FExpired;
  int FLimit = 0;
  std::mutex FMutex;
  std::condition_variable FChanged;
  std::optional<std::chrono::steady_clock::time_point> FDeadline;
  bool FTerminated = false;
  std::thread FThread;
};

}  // namespace tervak

// Ctrl-C and its like end the program. A server does not notice that, and goes on with the statement that it runs,
// up to its commit: so it is told to cancel that first, and the user hears whether it did.
#pragma once

#include <functional>
#include <thread>

#include "tervak/runtime/types.h"

namespace tervak {

class TInterrupt {
 public:
  // To be called before anything else handles signals. Those that are ignored stay so.
  static void HandleSignals();

  // While one lives, a signal calls `breakCall` from another thread, until it returns False: then no statement runs.
  // A second signal ends the program at once.
  explicit TInterrupt(std::function<bool()> breakCall);
  ~TInterrupt();
  TInterrupt(const TInterrupt&) = delete;
  TInterrupt& operator=(const TInterrupt&) = delete;

  // For the thread that works with the server, when a call has come back: does not return after a signal.
  static void CallEnded(const String& outcome);

 private:
  void Watch();

  std::function<bool()> FBreakCall;
  std::thread FThread;
};

}  // namespace tervak

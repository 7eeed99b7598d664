// What an application may tell the library, or hear from it. Every hook is empty at first.
#pragma once

#include <functional>

#include "tervak/runtime/exceptions.h"
#include "tervak/runtime/types.h"

namespace tervak {

struct TApplicationHooks {                // set on the main thread, before connections are used
  std::function<void()> OperationStarts;  // work on the server begins: the time for a busy cursor
  std::function<void()> OperationEnds;    // whether it succeeded or not; also from a worker thread
  std::function<String()> AppName;        // under which settings are kept and statements are monitored
};

inline TApplicationHooks& ApplicationHooks() {
  static auto& hooks = *new TApplicationHooks;
  return hooks;
}

inline void StartWait() {
  if (ApplicationHooks().OperationStarts) ApplicationHooks().OperationStarts();
}

inline void StopWait() {
  if (ApplicationHooks().OperationEnds) ApplicationHooks().OperationEnds();
}

class TWait {  // between the two; they may lie in one another
 public:
  TWait() { StartWait(); }
  ~TWait() {
    Quietly([] { StopWait(); });
  }
  TWait(const TWait&) = delete;
  TWait& operator=(const TWait&) = delete;
};

inline String GetAppName() { return ApplicationHooks().AppName ? ApplicationHooks().AppName() : String(); }

}  // namespace tervak

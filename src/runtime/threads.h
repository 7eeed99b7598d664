// Locks, events, threads, and the way back to the main thread.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "tervak/runtime/types.h"

namespace tervak {

using TCriticalSection = std::recursive_mutex;
using TLock = std::lock_guard<std::recursive_mutex>;

class TEvent {
 public:
  explicit TEvent(bool manualReset = true, bool set = false) : FManualReset(manualReset), FSet(set) {}
  void SetEvent();
  bool WaitFor(std::optional<uint32_t> ms = std::nullopt);  // false = the time ran out

 private:
  std::mutex FMutex;
  std::condition_variable FChanged;
  bool FManualReset, FSet;
};

uint32_t GetTickCount();  // monotonic milliseconds; wraps

// Calls for the main thread, run in order by ProcessMainQueue. `sender` lets an object that ends take its
// own calls back.
bool IsMainThread();
void PostToMain(const void* sender, std::function<void()> call, uint32_t delayMs = 0);
void RemoveFromMainQueue(const void* sender);
void ProcessMainQueue();
bool WaitMainQueue(uint32_t ms);  // until something waits there; false = the time ran out
void SynchronizeWithMain(
    std::function<void()> call);  // waits until the call has run; direct on the main thread

}  // namespace tervak

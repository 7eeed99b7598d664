// How one thread asks a long operation of another to stop.
#pragma once

#include <atomic>

#include "runtime/exceptions.h"

namespace tervak {

TERVAK_EXCEPTION(OperationCanceledException, Exception);

class CancellationToken {
 public:
  void Cancel() { FRequested.store(true, std::memory_order_release); }
  void Reset() { FRequested.store(false, std::memory_order_release); }
  bool IsCancellationRequested() const { return FRequested.load(std::memory_order_acquire); }
  void ThrowIfCancellationRequested() const {
    if (IsCancellationRequested()) throw OperationCanceledException(u"Operation canceled");
  }

 private:
  std::atomic<bool> FRequested = false;
};

}  // namespace tervak

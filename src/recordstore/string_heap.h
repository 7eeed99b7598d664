// The memory of texts and byte strings that lie outside their records: buffers with holders, cut from
// blocks that are released all at once.
//
// A buffer has a 6-byte header in front of the address handed out:
//   0  4  Size      bytes of data: a multiple of 8 up to 2000, above that what was asked for
//   4  2  RefCount  100 + number of holders; 100 = free
// A free buffer's first 8 bytes link to the next one of its size. A block of 16,384 bytes begins with a
// pointer to the block before it.
#pragma once

#include <memory>
#include <mutex>

#include "tervak/runtime/types.h"

namespace tervak {

class TStringHeap {
 public:
  TStringHeap() = default;
  TStringHeap(const TStringHeap&) = delete;
  TStringHeap& operator=(const TStringHeap&) = delete;
  ~TStringHeap() { Clear(); }

  uint8_t* NewBuf(int size);            // one holder; null for a size of 0 or less
  void DisposeBuf(void* buffer);        // one holder less; null is allowed
  static void AddRefStr(void* buffer);  // one holder more; null is allowed; takes no lock
  static int HolderCount(const void* buffer);

  // Copies with a NUL behind them. Null gives null, length -1 measures up to the NUL. Lengths of wide
  // text count units.
  uint8_t* AllocStr(const char* source, int length = -1);
  uint8_t* AllocWideStr(const void* source, int length = -1);

  // Buffers above 2000 bytes stay: their holders must dispose of them.
  void Clear();
  bool Empty() const { return FEmpty; }
  bool HasLargeBuffers() const { return FHasLargeBuffers; }

  // For the time in which another thread allocates here too.
  void SetThreadSafety(bool value);

 private:
  static constexpr int kSmallClasses = 250;
  void AddBlock();
  void PushFree(uint8_t* buffer, int sizeClass);
  std::unique_lock<std::recursive_mutex> Lock();

  uint8_t* FSmallTab[kSmallClasses + 1] = {};
  uint8_t* FRoot = nullptr;
  int FFree = 0;
  bool FEmpty = true;
  bool FHasLargeBuffers = false;
  std::unique_ptr<std::recursive_mutex> FLock;
};

}  // namespace tervak

#pragma once

#include <cstdlib>
#include <new>
#include <utility>

#include "tervak/runtime/types.h"

namespace tervak {

// Bytes that grow at the end without being cleared first. Pointers into it end with the next Grow.
class TWireBuffer {
 public:
  TWireBuffer() = default;
  TWireBuffer(TWireBuffer&& other) noexcept { Swap(other); }
  TWireBuffer& operator=(TWireBuffer&& other) noexcept {
    Swap(other);
    return *this;
  }
  ~TWireBuffer() { std::free(FData); }

  uint8_t* Data() { return FData; }
  const uint8_t* Data() const { return FData; }
  size_t Size() const { return FSize; }
  void Truncate(size_t size) { FSize = size; }  // size <= Size()
  uint8_t* Grow(size_t count) {                 // the new bytes, undefined
    if (FCapacity - FSize < count) {
      const size_t capacity = std::max(FSize + count, FCapacity * 2);
      void* data = std::realloc(FData, capacity);
      if (!data) throw std::bad_alloc();
      FData = static_cast<uint8_t*>(data);
      FCapacity = capacity;
    }
    FSize += count;
    return FData + FSize - count;
  }

 private:
  void Swap(TWireBuffer& other) noexcept {
    std::swap(FData, other.FData);
    std::swap(FSize, other.FSize);
    std::swap(FCapacity, other.FCapacity);
  }

  uint8_t* FData = nullptr;
  size_t FSize = 0, FCapacity = 0;
};

}  // namespace tervak

#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

namespace tervak {

// Values that have more digits than the records of a record set have room for. A record holds the number that
// Add gave, from 1. One thread may add while another one reads.
template <class T>
class TExactValues {
 public:
  uint32_t Add(const T& value) {
    const std::lock_guard lock(FLock);
    FValues.push_back(value);
    return FDropped + static_cast<uint32_t>(FValues.size());
  }
  std::optional<T> Find(uint32_t number) const {
    if (number == 0) return std::nullopt;
    const std::lock_guard lock(FLock);
    const uint32_t index = number - FDropped - 1;
    return index < FValues.size() ? std::optional(FValues[index]) : std::nullopt;
  }
  // For record sets that keep one block: call it before each is fetched. What came before the last one goes.
  void NextBlock() {
    const std::lock_guard lock(FLock);
    FValues.erase(FValues.begin(), FValues.begin() + FOlder);
    FDropped += static_cast<uint32_t>(FOlder);
    FOlder = static_cast<ptrdiff_t>(FValues.size());
  }
  void Clear() {
    const std::lock_guard lock(FLock);
    FValues.clear();
    FDropped = 0;
    FOlder = 0;
  }

 private:
  mutable std::mutex FLock;
  std::deque<T> FValues;
  uint32_t FDropped = 0;  // the numbers up to here are gone
  ptrdiff_t FOlder = 0;   // how many came before the last block
};

}  // namespace tervak

// Record and protocol buffers as raw memory: an address and a byte offset, at any alignment, in the
// machine's byte order. Nothing here checks bounds.
#pragma once

#include <cstring>
#include <type_traits>

#include "tervak/runtime/types.h"

namespace tervak {

struct Marshal {
  template <class T>
  static T Read(const void* p, ptrdiff_t offset = 0) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    std::memcpy(&value, static_cast<const uint8_t*>(p) + offset, sizeof value);
    return value;
  }
  template <class T>
  static void Write(void* p, ptrdiff_t offset, const std::type_identity_t<T>& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    std::memcpy(static_cast<uint8_t*>(p) + offset, &value, sizeof value);
  }

  static uint8_t ReadByte(const void* p, ptrdiff_t offset = 0) { return Read<uint8_t>(p, offset); }
  static int16_t ReadInt16(const void* p, ptrdiff_t offset = 0) { return Read<int16_t>(p, offset); }
  static int32_t ReadInt32(const void* p, ptrdiff_t offset = 0) { return Read<int32_t>(p, offset); }
  static int64_t ReadInt64(const void* p, ptrdiff_t offset = 0) { return Read<int64_t>(p, offset); }
  template <class T>
  static T* ReadPtr(const void* p, ptrdiff_t offset = 0) {
    return Read<T*>(p, offset);
  }
  static void WriteByte(void* p, ptrdiff_t offset, uint8_t v) { Write<uint8_t>(p, offset, v); }
  static void WriteInt16(void* p, ptrdiff_t offset, int16_t v) { Write<int16_t>(p, offset, v); }
  static void WriteInt32(void* p, ptrdiff_t offset, int32_t v) { Write<int32_t>(p, offset, v); }
  static void WriteInt64(void* p, ptrdiff_t offset, int64_t v) { Write<int64_t>(p, offset, v); }
  static void WritePtr(void* p, ptrdiff_t offset, const void* v) { Write<const void*>(p, offset, v); }
};

inline uint8_t* PtrOffset(void* p, ptrdiff_t offset) { return static_cast<uint8_t*>(p) + offset; }
inline const uint8_t* PtrOffset(const void* p, ptrdiff_t offset) {
  return static_cast<const uint8_t*>(p) + offset;
}

// The ranges may overlap; a count of 0 or below copies nothing.
inline void CopyBuffer(const void* source, void* dest, ptrdiff_t count) {
  if (count > 0) std::memmove(dest, source, static_cast<size_t>(count));
}
inline void FillBuffer(void* dest, ptrdiff_t count, uint8_t value) {
  if (count > 0) std::memset(dest, value, static_cast<size_t>(count));
}
inline Bytes BufferToBytes(const void* source, size_t count) {
  const auto* p = static_cast<const uint8_t*>(source);
  return count ? Bytes(p, p + count) : Bytes();
}

// Exchange the two bytes of every 16-bit unit; an odd last byte is left out.
void CopySwapUnicodeBytes(const void* source, void* dest, size_t byteCount);
inline void SwapUnicodeBytes(void* p, size_t byteCount) { CopySwapUnicodeBytes(p, p, byteCount); }

// The length without the blanks and NULs at the end.
template <class Char>
size_t TrimmedLength(const Char* text, size_t length) {
  while (length > 0 && (text[length - 1] == ' ' || text[length - 1] == 0)) --length;
  return length;
}

// A hash of a block of memory: Bob Jenkins' lookup3, with a start value of its own.
uint32_t Lookup3Hash(const void* p, size_t count, uint32_t initVal);

}  // namespace tervak

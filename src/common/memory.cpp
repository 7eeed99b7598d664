#include "tervak/common/memory.h"

namespace tervak {

void CopySwapUnicodeBytes(const void* source, void* dest, size_t byteCount) {
  for (size_t i = 0; i + 1 < byteCount; i += 2)
    Marshal::Write<uint16_t>(dest, static_cast<ptrdiff_t>(i),
                             __builtin_bswap16(Marshal::Read<uint16_t>(source, static_cast<ptrdiff_t>(i))));
}

uint32_t Lookup3Hash(const void* p, size_t count, uint32_t initVal) {
  const auto rot = [](uint32_t x, int k) { return (x << k) | (x >> (32 - k)); };
  uint32_t a = 0xDEADBEEF + 4 * static_cast<uint32_t>(count) + initVal, b = a, c = a;
  if (count == 0) return c;
  const auto add = [&](const void* words) {
    a += Marshal::Read<uint32_t>(words);
    b += Marshal::Read<uint32_t>(words, 4);
    c += Marshal::Read<uint32_t>(words, 8);
  };
  const auto* bytes = static_cast<const uint8_t*>(p);
  for (; count > 12; count -= 12, bytes += 12) {
    add(bytes);
    a -= c, a ^= rot(c, 4), c += b;
    b -= a, b ^= rot(a, 6), a += c;
    c -= b, c ^= rot(b, 8), b += a;
    a -= c, a ^= rot(c, 16), c += b;
    b -= a, b ^= rot(a, 19), a += c;
    c -= b, c ^= rot(b, 4), b += a;
  }
  uint8_t last[12] = {};
  std::memcpy(last, bytes, count);
  add(last);
  c ^= b, c -= rot(b, 14);
  a ^= c, a -= rot(c, 11);
  b ^= a, b -= rot(a, 25);
  c ^= b, c -= rot(b, 16);
  a ^= c, a -= rot(c, 4);
  b ^= a, b -= rot(a, 14);
  c ^= b, c -= rot(b, 24);
  return c;
}

}  // namespace tervak

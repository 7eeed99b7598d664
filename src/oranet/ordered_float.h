// BINARY_FLOAT and BINARY_DOUBLE: big endian, changed so that they order as bytes.
#pragma once

#include <bit>
#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

template <class Float>
using TFloatBits = std::conditional_t<sizeof(Float) == 4, uint32_t, uint64_t>;

template <class Float>
Float FromOrderedBytes(std::span<const uint8_t> bytes) {  // as many as the value has
  using Bits = TFloatBits<Float>;
  Bits bits = 0;
  for (const uint8_t b : bytes) bits = bits << 8 | b;
  constexpr Bits sign = Bits{1} << (8 * sizeof bits - 1);
  return std::bit_cast<Float>(bits & sign ? bits ^ sign : ~bits);
}

template <class Float>
void AppendOrderedBytes(Float value, Bytes& into) {
  auto bits = std::bit_cast<TFloatBits<Float>>(value);
  constexpr auto sign = TFloatBits<Float>{1} << (8 * sizeof bits - 1);
  bits = bits & sign ? ~bits : bits ^ sign;
  for (int shift = 8 * sizeof bits - 8; shift >= 0; shift -= 8)
    into.push_back(static_cast<uint8_t>(bits >> shift));
}

}  // namespace tervak

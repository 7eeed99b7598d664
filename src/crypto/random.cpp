#include "crypto/random.h"

#include <openssl/rand.h>

#include "runtime/exceptions.h"

namespace tervak {

void FillRandom(std::span<uint8_t> bytes) {
  if (RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) != 1)
    throw Exception(u"The system has no random bytes");
}

Bytes RandomBytes(size_t count) {
  Bytes bytes(count);
  FillRandom(bytes);
  return bytes;
}

AnsiString ToHex(std::span<const uint8_t> bytes) {
  AnsiString text;
  text.reserve(bytes.size() * 2);
  for (uint8_t b : bytes) {
    text += "0123456789ABCDEF"[b >> 4];
    text += "0123456789ABCDEF"[b & 15];
  }
  return text;
}

Bytes FromHex(AnsiView digits) {
  auto value = [](char c) -> uint8_t {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    throw EConvertError(u"Not a hexadecimal digit");
  };
  if (digits.size() % 2) throw EConvertError(u"Odd number of hexadecimal digits");
  Bytes bytes(digits.size() / 2);
  for (size_t i = 0; i < bytes.size(); ++i)
    bytes[i] = static_cast<uint8_t>(value(digits[2 * i]) << 4 | value(digits[2 * i + 1]));
  return bytes;
}

}  // namespace tervak

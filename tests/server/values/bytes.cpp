#include "server/values/bytes.h"

#include <openssl/rand.h>

#include "server/values/errors.h"

namespace tervak::standin {

std::string Big(uint64_t value, int width) {
  std::string out(width, '\0');
  for (int i = width; i-- > 0; value >>= 8) out[i] = static_cast<char>(value);
  return out;
}

uint64_t ReadBig(std::string_view data, size_t offset, int width) {
  if (offset + width > data.size()) throw BadField("a number that ends too early");
  uint64_t value = 0;
  for (int i = 0; i < width; ++i) value = value << 8 | static_cast<uint8_t>(data[offset + i]);
  return value;
}

std::string Hex(std::string_view data) {
  static const char digits[] = "0123456789ABCDEF";
  std::string out;
  for (uint8_t c : data) out += digits[c >> 4], out += digits[c & 15];
  return out;
}

std::string Unhex(std::string_view text) {
  auto digit = [](char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    Raise(1465);
  };
  std::string out;
  if (text.size() % 2) return Unhex("0" + std::string(text));
  for (size_t i = 0; i < text.size(); i += 2)
    out += static_cast<char>(digit(text[i]) << 4 | digit(text[i + 1]));
  return out;
}

std::string RandomBytes(size_t count) {
  std::string out(count, '\0');
  RAND_bytes(reinterpret_cast<uint8_t*>(out.data()), static_cast<int>(count));
  return out;
}

}  // namespace tervak::standin

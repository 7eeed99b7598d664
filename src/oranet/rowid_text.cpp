#include "tervak/oranet/rowid_text.h"

namespace tervak {

static constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

AnsiString RowidToText(uint32_t object, uint32_t file, uint32_t block, uint32_t slot) {
  if ((object == 0 || object == 0xFFFFFFFF) && !file && !block && !slot) return {};
  AnsiString text(18, 'A');
  const auto put = [&](size_t from, size_t count, uint32_t value) {
    while (count-- > 0) {
      text[from + count] = kDigits[value & 63];
      value >>= 6;
    }
  };
  put(0, 6, object);
  put(6, 3, file);
  put(9, 6, block);
  put(15, 3, slot);
  return text;
}

AnsiString LogicalRowidToText(std::span<const uint8_t> bytes) {
  AnsiString text = "*";
  uint32_t bits = 0;
  int count = 0;
  for (const uint8_t b : bytes) {
    bits = bits << 8 | b;
    for (count += 8; count >= 6; count -= 6) text += kDigits[bits >> (count - 6) & 63];
  }
  if (count) text += kDigits[bits << (6 - count) & 63];
  return text;
}

}  // namespace tervak

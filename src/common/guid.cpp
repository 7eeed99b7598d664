#include "tervak/common/guid.h"

#include "tervak/runtime/text.h"

namespace tervak {

std::optional<TGuid> TryStrToGuid(StringView text) {
  if (text.size() != 38 || text.front() != '{' || text.back() != '}') return std::nullopt;
  uint8_t nibbles[32];
  size_t count = 0;
  for (size_t i = 1; i < 37; ++i) {
    const char16_t c = text[i];
    if (i == 9 || i == 14 || i == 19 || i == 24) {
      if (c != '-') return std::nullopt;
      continue;
    }
    const int digit = c >= '0' && c <= '9'                            ? c - '0'
                      : (c | 32) >= 'a' && (c | 32) <= 'f' && c < 128 ? (c | 32) - 'a' + 10
                                                                      : -1;
    if (digit < 0) return std::nullopt;
    nibbles[count++] = static_cast<uint8_t>(digit);
  }
  const auto number = [&](size_t from, size_t digits) {
    uint32_t value = 0;
    for (size_t i = 0; i < digits; ++i) value = value << 4 | nibbles[from + i];
    return value;
  };
  TGuid guid{number(0, 8), static_cast<uint16_t>(number(8, 4)), static_cast<uint16_t>(number(12, 4)), {}};
  for (size_t i = 0; i < 8; ++i) guid.D4[i] = static_cast<uint8_t>(number(16 + 2 * i, 2));
  return guid;
}

String InBraces(String text) {
  if (text.size() < 2) return text;
  if (text.front() != u'{') text.insert(0, 1, u'{');
  if (text.back() != u'}') text += u'}';
  return text;
}

String GuidToString(const TGuid& guid) {
  String result =
      u"{" + IntToHex(guid.D1, 8) + u"-" + IntToHex(guid.D2, 4) + u"-" + IntToHex(guid.D3, 4) + u"-";
  for (size_t i = 0; i < 8; ++i) {
    if (i == 2) result += u'-';
    result += IntToHex(guid.D4[i], 2);
  }
  return result + u"}";
}

}  // namespace tervak

#include "runtime/hex.h"

#include <algorithm>

namespace tervak {

namespace {

template <class Text>
void Append(Text& into, std::span<const uint8_t> bytes) {
  constexpr char digits[] = "0123456789ABCDEF";
  const size_t start = into.size();
  into.resize(start + 2 * bytes.size());
  auto* at = into.data() + start;
  for (const uint8_t byte : bytes) {
    *at++ = digits[byte >> 4];
    *at++ = digits[byte & 15];
  }
}

template <class View>
size_t Read(View text, uint8_t* into, size_t room) {
  const auto valid = [](auto c) { return c >= '0' && c <= 'f'; };
  const auto value = [](auto c) {
    return c <= '9' ? c - '0' : c >= 'A' && c <= 'F' ? c - 'A' + 10 : c >= 'a' ? c - 'a' + 10 : 0;
  };
  size_t count = 0;
  for (; count < room && 2 * count + 1 < text.size(); ++count) {
    const auto high = text[2 * count], low = text[2 * count + 1];
    if (!valid(high) || !valid(low)) break;
    into[count] = static_cast<uint8_t>(16 * value(high) + value(low));
  }
  return count;
}

}  // namespace

void AppendHex(String& into, std::span<const uint8_t> bytes) { Append(into, bytes); }
void AppendHex(AnsiString& into, std::span<const uint8_t> bytes) { Append(into, bytes); }
String BinToHex(std::span<const uint8_t> bytes) {
  String result;
  Append(result, bytes);
  return result;
}

bool IsHex(StringView text) {
  return text.size() % 2 == 0 && std::ranges::all_of(text, [](char16_t c) {
           return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f');
         });
}

size_t HexToBin(AnsiView text, uint8_t* into, size_t room) { return Read(text, into, room); }
Bytes HexToBin(StringView text) {
  Bytes result(text.size() / 2);
  result.resize(Read(text, result.data(), result.size()));
  return result;
}

}  // namespace tervak

#include "tervak/runtime/hex.h"

#include <algorithm>

#include "tervak/runtime/exceptions.h"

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

template <class Char>
int Value(Char c) {  // -1: no digit
  if (c >= '0' && c <= '9') return c - '0';
  const auto lower = c | 32;
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

template <class View>
size_t Read(View text, uint8_t* into, size_t room) {
  const auto valid = [](auto c) { return c >= '0' && c <= 'f'; };
  size_t count = 0;
  for (; count < room && 2 * count + 1 < text.size(); ++count) {
    const auto high = text[2 * count], low = text[2 * count + 1];
    if (!valid(high) || !valid(low)) break;
    into[count] = static_cast<uint8_t>(16 * std::max(Value(high), 0) + std::max(Value(low), 0));
  }
  return count;
}

template <class View>
std::optional<Bytes> ReadAll(View text) {
  const auto isDigit = [](auto c) { return Value(c) >= 0; };
  if (text.size() % 2 || !std::all_of(text.begin(), text.end(), isDigit)) return std::nullopt;
  Bytes bytes(text.size() / 2);
  Read(text, bytes.data(), bytes.size());
  return bytes;
}

}  // namespace

void AppendHex(String& into, std::span<const uint8_t> bytes) { Append(into, bytes); }
void AppendHex(AnsiString& into, std::span<const uint8_t> bytes) { Append(into, bytes); }
String BinToHex(std::span<const uint8_t> bytes) {
  String result;
  Append(result, bytes);
  return result;
}
AnsiString ToHex(std::span<const uint8_t> bytes) {
  AnsiString result;
  Append(result, bytes);
  return result;
}

std::optional<Bytes> TryFromHex(AnsiView text) { return ReadAll(text); }
std::optional<Bytes> TryFromHex(StringView text) { return ReadAll(text); }
Bytes FromHex(AnsiView text) {
  if (auto bytes = TryFromHex(text)) return *std::move(bytes);
  throw EConvertError(u"Not a hexadecimal text");
}

size_t HexToBin(AnsiView text, uint8_t* into, size_t room) { return Read(text, into, room); }
Bytes HexToBin(StringView text) {
  Bytes result(text.size() / 2);
  result.resize(Read(text, result.data(), result.size()));
  return result;
}

}  // namespace tervak

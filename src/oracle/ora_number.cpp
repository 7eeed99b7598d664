#include "tervak/oracle/ora_number.h"

#include <algorithm>
#include <cmath>

namespace tervak {

namespace {

constexpr TOCINumberValue kInfinity = {2, {0xFF, 0x65}}, kMinusInfinity = {1, {0x00}};

bool Same(const TOCINumberValue& a, std::span<const uint8_t> b) { return std::ranges::equal(a.Bytes(), b); }

// "-1.5E3" is "-1500". Exponents that no NUMBER has stay in the text, which then does not parse.
String WithoutExponent(StringView text) {
  const size_t e = text.find_first_of(u"eE");
  const auto exponent = e == StringView::npos ? std::nullopt : TryStrToInt(text.substr(e + 1));
  if (!exponent || std::abs(*exponent) > 200) return String(text);
  const char16_t point = FormatSettings.DecimalSeparator;
  String digits(text.substr(0, e));
  const size_t first = digits.find_first_of(u"0123456789" + String(1, point));
  if (first == String::npos) return String(text);
  size_t place = digits.find(point, first);
  if (place == String::npos)
    place = digits.size();
  else
    digits.erase(place, 1);
  const auto moved = static_cast<ptrdiff_t>(place - first) + *exponent;  // digits in front of the point
  if (moved < 0) digits.insert(first, static_cast<size_t>(-moved), u'0');
  const size_t at = first + static_cast<size_t>(std::max<ptrdiff_t>(moved, 0));
  if (at > digits.size()) digits.append(at - digits.size(), u'0');
  digits.insert(at, 1, point);
  return digits;
}

// "1,234,567.8" is "1234567.8". Marks that stand elsewhere stay in the text, which then does not parse.
String WithoutThousands(StringView text) {
  const String whole = String(u"0123456789") + FormatSettings.ThousandSeparator;
  const size_t begin = std::min(text.find_first_of(whole), text.size());
  const size_t end = std::min(text.find_first_not_of(whole, begin), text.size());
  String plain(text.substr(0, begin));
  for (size_t i = begin; i < end; ++i) {
    const bool isMark = text[i] == FormatSettings.ThousandSeparator;
    if (isMark != ((end - i) % 4 == 0)) return String(text);
    if (!isMark) plain += text[i];
  }
  return plain.append(text.substr(end));
}

}  // namespace

String OraNumberToStr(std::span<const uint8_t> number) {
  if (number.empty()) return {};
  if (Same(kInfinity, number)) return u"~";
  if (Same(kMinusInfinity, number)) return u"-~";
  String text = TOCINumber::ToString(number);
  const size_t sign = text.starts_with(u'-');
  if (text.size() > sign && text[sign] == FormatSettings.DecimalSeparator) text.insert(sign, 1, u'0');
  return text;
}

TOCINumberValue StrToOraNumber(StringView text) {
  if (text.empty()) return {};
  if (text == u"~") return kInfinity;
  if (text == u"-~") return kMinusInfinity;
  return TOCINumber::Parse(WithoutExponent(text));
}

Variant OraNumberToDecimal(std::span<const uint8_t> number) {
  TBcd decimal;
  return TOCINumber::TryToBCD(number, decimal) ? Variant(decimal) : OraNumberToStr(number);
}

Variant OraNumberToVariant(std::span<const uint8_t> number) {
  constexpr size_t kDigits = 15;
  const double value = TOCINumber::ToReal(number);
  // A byte has two digits, and the first one is the exponent.
  if (number.size() <= 1 + kDigits / 2 ||
      (std::fabs(value) < 1e125 && Same(TOCINumber::FromReal(value), number)))
    return value;
  return OraNumberToStr(number);
}

String TOraNumber::GetAsString() const { return OraNumberToStr(Value.Bytes()); }
void TOraNumber::SetAsString(StringView text) { Value = StrToOraNumber(WithoutThousands(text)); }

}  // namespace tervak

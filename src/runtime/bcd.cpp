#include <algorithm>
#include <charconv>
#include <cmath>

#include "tervak/runtime/numbers.h"

namespace tervak {
namespace {

constexpr int kMaxDigits = 64;
constexpr int kMaxScale = 63;

void SetDigit(TBcd& bcd, int i, int digit) {
  uint8_t& pair = bcd.Fraction[i / 2];
  pair = static_cast<uint8_t>((i & 1) ? (pair & 0xF0) | digit : (pair & 0x0F) | (digit << 4));
}

// `first` is the position of digits[0]: 0 = units, -1 = tenths. Leading zeros are dropped, fraction digits
// that do not fit are cut. False when the integer part does not fit.
bool Build(TBcd& bcd, bool negative, const char* digits, int count, int first) {
  while (count > 0 && *digits == '0') ++digits, --count, --first;
  bcd = {};
  if (count == 0) {
    bcd.Precision = 1;
    return true;
  }
  if (first >= kMaxDigits) return false;
  const int last = first - count + 1;
  const int top = std::max(first, -1);  // the first place held; below the point it starts with the tenths
  int scale = std::min({std::max(-last, 0), kMaxScale, kMaxDigits - (top + 1)});
  if (first < -scale) scale = 0;
  bcd.Precision = static_cast<uint8_t>(std::max(top + 1 + scale, 1));
  bool zero = true;
  for (int place = first; place >= std::max(last, -scale); --place) {
    const int digit = digits[first - place] - '0';
    SetDigit(bcd, top - place, digit);
    zero &= digit == 0;
  }
  bcd.SignSpecialPlaces = static_cast<uint8_t>(scale | (negative && !zero ? 0x80 : 0));
  return true;
}

int IntegerDigits(const TBcd& bcd) { return bcd.Precision - bcd.Scale(); }

// The digit at a place: 0 = units, -1 = tenths.
int DigitAt(const TBcd& bcd, int place) {
  const int i = IntegerDigits(bcd) - 1 - place;
  return i >= 0 && i < std::min<int>(bcd.Precision, kMaxDigits) ? bcd.Digit(i) : 0;
}

// The value times 10^places, cut towards zero. False when it needs more than 64 bits.
bool Scaled(const TBcd& bcd, int places, uint64_t& magnitude) {
  magnitude = 0;
  for (int place = IntegerDigits(bcd) - 1; place >= -places; --place)
    if (__builtin_mul_overflow(magnitude, uint64_t{10}, &magnitude) ||
        __builtin_add_overflow(magnitude, static_cast<uint64_t>(DigitAt(bcd, place)), &magnitude))
      return false;
  return true;
}

bool WithSign(uint64_t magnitude, bool negative, int64_t& value) {
  if (magnitude > static_cast<uint64_t>(INT64_MAX) + negative) return false;
  value = static_cast<int64_t>(negative ? 0 - magnitude : magnitude);
  return true;
}

}  // namespace

std::optional<TBcd> TryStrToBcd(StringView text, const TFormatSettings& settings) {
  text = text.substr(0, text.find(u'\0'));
  size_t i = 0, end = text.size();
  while (i < end && text[i] <= u' ') ++i;
  while (end > i && text[end - 1] <= u' ') --end;
  TBcd bcd;
  if (i == end) {
    bcd.Precision = 10, bcd.SignSpecialPlaces = 2;
    return bcd;
  }
  const bool negative = text[i] == u'-';
  if (text[i] == u'+' || text[i] == u'-') ++i;

  // More digits than can count are skipped, but their places are not.
  char digits[2 * kMaxDigits];
  int count = 0, whole = 0;
  bool any = false, point = false;
  for (; i < end; ++i) {
    const char16_t c = text[i];
    if (c >= u'0' && c <= u'9') {
      any = true;
      if (count == 0 && c == u'0') {
        if (point) --whole;
        continue;
      }
      if (count < static_cast<int>(sizeof digits)) digits[count++] = static_cast<char>(c);
      if (!point) ++whole;
    } else if (c == settings.DecimalSeparator && !point) {
      point = true;
    } else {
      break;
    }
  }
  if (!any) return std::nullopt;
  int exponent = 0;
  if (i < end && (text[i] == u'e' || text[i] == u'E')) {
    const bool down = ++i < end && text[i] == u'-';
    if (i < end && (text[i] == u'+' || text[i] == u'-')) ++i;
    if (i == end) return std::nullopt;
    for (; i < end && text[i] >= u'0' && text[i] <= u'9'; ++i)
      if (exponent < 100000) exponent = exponent * 10 + (text[i] - u'0');
    if (down) exponent = -exponent;
  }
  if (i != end || !Build(bcd, negative, digits, count, whole - 1 + exponent)) return std::nullopt;
  return bcd;
}

TBcd StrToBcd(StringView text, const TFormatSettings& settings) {
  if (const auto value = TryStrToBcd(text, settings)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid BCD value", text));
}

String BcdToStr(const TBcd& value, const TFormatSettings& settings) {
  int places = std::min<int>(value.Scale(), kMaxScale);
  while (places > 0 && DigitAt(value, -places) == 0) --places;
  int place = IntegerDigits(value) - 1;
  while (place > 0 && DigitAt(value, place) == 0) --place;
  String text;
  bool zero = true;
  for (place = std::max(place, 0); place >= -places; --place) {
    if (place == -1) text += settings.DecimalSeparator;
    const int digit = DigitAt(value, place);
    zero &= digit == 0;
    text += static_cast<char16_t>(u'0' + digit);
  }
  if (value.IsNegative() && !zero) text.insert(0, 1, u'-');
  return text;
}

TBcd UIntToBcd(uint64_t value) {
  char digits[20];
  const auto end = std::to_chars(digits, std::end(digits), value).ptr;
  TBcd bcd;
  const int count = static_cast<int>(end - digits);
  Build(bcd, false, digits, count, count - 1);
  return bcd;
}

TBcd IntToBcd(int64_t value) {
  TBcd bcd = UIntToBcd(value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value));
  if (value < 0) bcd.SignSpecialPlaces |= 0x80;
  return bcd;
}

TBcd DoubleToBcd(double value) {
  TFormatSettings plain;
  const String text = FloatToStr(value, 15, plain);
  if (std::isfinite(value))
    if (const auto bcd = TryStrToBcd(text, plain)) return *bcd;
  throw EConvertError(Format(u"'%s' is not a valid BCD value", text));
}

double BcdToDouble(const TBcd& value) {
  char text[kMaxDigits + 16];
  char* p = text;
  const int count = std::min<int>(value.Precision, kMaxDigits);
  for (int i = 0; i < count; ++i) *p++ = static_cast<char>('0' + value.Digit(i));
  if (p == text) return 0;
  *p++ = 'e';
  p = std::to_chars(p, std::end(text), -value.Scale()).ptr;
  double result = 0;
  std::from_chars(text, p, result);
  return value.IsNegative() && result != 0 ? -result : result;
}

TBcd CurrToBcd(Currency value, int precision, int decimals) {
  precision = std::clamp(precision, 1, kMaxDigits);
  decimals = std::clamp(decimals, 0, std::min(precision, kMaxScale));
  char digits[20];
  const uint64_t magnitude =
      value.Scaled < 0 ? 0 - static_cast<uint64_t>(value.Scaled) : static_cast<uint64_t>(value.Scaled);
  const int count = static_cast<int>(std::to_chars(digits, std::end(digits), magnitude).ptr - digits);
  TBcd bcd;
  bcd.Precision = static_cast<uint8_t>(precision);
  bool zero = true;
  for (int i = 0; i < precision; ++i) {
    const int place = precision - decimals - 1 - i;
    const int from = count - 5 - place;  // digits[count - 5] is the units digit
    if (from < 0 || from >= count) continue;
    SetDigit(bcd, i, digits[from] - '0');
    zero &= digits[from] == '0';
  }
  for (int i = 0; i < count - 4 - (precision - decimals); ++i)
    if (digits[i] != '0') throw ERangeError(u"Range check error");
  bcd.SignSpecialPlaces = static_cast<uint8_t>(decimals | (value.Scaled < 0 && !zero ? 0x80 : 0));
  return bcd;
}

bool BcdToCurr(const TBcd& value, Currency& into) {
  uint64_t magnitude;
  return Scaled(value, 4, magnitude) &&
         !__builtin_add_overflow(magnitude, uint64_t{DigitAt(value, -5) >= 5}, &magnitude) &&
         WithSign(magnitude, value.IsNegative(), into.Scaled);
}

int64_t BcdToInt64(const TBcd& value) {
  uint64_t magnitude;
  int64_t result;
  if (!Scaled(value, 0, magnitude) || !WithSign(magnitude, value.IsNegative(), result))
    throw ERangeError(u"Range check error");
  return result;
}

int BcdCompare(const TBcd& a, const TBcd& b) {
  int order = 0;
  bool zero = true;
  const int last = -std::max(a.Scale(), b.Scale());
  for (int place = std::max(IntegerDigits(a), IntegerDigits(b)) - 1; place >= last; --place) {
    const int x = DigitAt(a, place), y = DigitAt(b, place);
    if ((x | y) == 0) continue;
    zero = false;
    if (order == 0 && x != y) order = x < y ? -1 : 1;
    if (a.IsNegative() != b.IsNegative()) {
      // Opposite signs: the first one that is not zero decides.
      if (x != 0) return a.IsNegative() ? -1 : 1;
      return b.IsNegative() ? 1 : -1;
    }
    if (order != 0) break;
  }
  return zero ? 0 : a.IsNegative() ? -order : order;
}

}  // namespace tervak

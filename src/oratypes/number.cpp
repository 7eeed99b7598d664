#include "tervak/oratypes/number.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "tervak/common/decimals.h"

namespace tervak {
namespace {

constexpr int kMaxPairs = 20;
constexpr int kMinExponent = -65, kMaxExponent = 62;

constexpr TOCINumberValue kZero{1, {0x80}};

// The digit that a byte stands for, in positive and in negative values. A byte that is no digit, which no
// server writes, counts as 0.
constexpr std::array<std::array<uint8_t, 256>, 2> kDigits = [] {
  std::array<std::array<uint8_t, 256>, 2> table{};
  for (size_t digit = 0; digit < 100; ++digit)
    table[0][digit + 1] = table[1][101 - digit] = static_cast<uint8_t>(digit);
  return table;
}();

// A value taken apart, without zeros at either end. Count 0: zero, an infinity or no value at all.
struct Decoded {
  bool Negative = false;
  int Exponent = 0;  // base 100, of the first digit
  int Count = 0;
  const uint8_t* Data = nullptr;

  const uint8_t* Digits = nullptr;

  int Digit(int i) const { return Digits[Data[i]]; }
};

Decoded Decode(std::span<const uint8_t> value) {
  Decoded d;
  if (value.size() < 2) return d;
  if (value.size() > 21) value = value.first(21);
  d.Negative = !(value[0] & 0x80);
  d.Exponent = ((d.Negative ? ~value[0] : value[0]) & 0x7F) - 65;
  d.Digits = kDigits[d.Negative].data();
  d.Data = value.data() + 1;
  d.Count = static_cast<int>(value.size()) - 1;
  if (d.Negative && (value.size() < 21 || value.back() == 102)) --d.Count;
  if (value[0] == 0xFF && value[1] == 101) d.Count = 0;
  while (d.Count > 0 && d.Digit(0) == 0) ++d.Data, --d.Count, --d.Exponent;
  while (d.Count > 0 && d.Digit(d.Count - 1) == 0) --d.Count;
  return d;
}

// The first digit is not 0.
TOCINumberValue Encode(bool negative, int exponent, const uint8_t* digits, int count) {
  while (count > 0 && digits[count - 1] == 0) --count;
  count = std::min(count, kMaxPairs);
  if (count == 0 || exponent < kMinExponent) return kZero;
  if (exponent > kMaxExponent) throw ERangeError(u"ORA-01426 numeric overflow");
  TOCINumberValue value;
  uint8_t* p = value.Data;
  if (negative) {
    *p++ = static_cast<uint8_t>(62 - exponent);
    for (int i = 0; i < count; ++i) *p++ = static_cast<uint8_t>(101 - digits[i]);
    if (count < kMaxPairs) *p++ = 102;
  } else {
    *p++ = static_cast<uint8_t>(193 + exponent);
    for (int i = 0; i < count; ++i) *p++ = static_cast<uint8_t>(digits[i] + 1);
  }
  value.Length = static_cast<uint8_t>(p - value.Data);
  return value;
}

// Joins decimal digits to base-100 ones. `whole` is how many of them stand before the point; the first one
// is not 0. Digits beyond `kMaxPairs` pairs are dropped.
struct PairBuilder {
  uint8_t Pairs[kMaxPairs] = {};
  int Half;  // position of the next decimal digit
  explicit PairBuilder(int whole) : Half(whole & 1) {}
  bool Add(int digit) {
    if (Half >= 2 * kMaxPairs) return digit == 0;
    Pairs[Half / 2] = static_cast<uint8_t>(Pairs[Half / 2] + (Half & 1 ? digit : digit * 10));
    ++Half;
    return true;
  }
  TOCINumberValue Value(bool negative, int whole) const {
    return Encode(negative, (whole + (whole & 1)) / 2 - 1, Pairs, (Half + 1) / 2);
  }
};

constexpr std::array<char, 200> kTwoDigits = [] {
  std::array<char, 200> text{};
  for (size_t i = 0; i < 100; ++i)
    text[2 * i] = static_cast<char>('0' + i / 10), text[2 * i + 1] = static_cast<char>('0' + i % 10);
  return text;
}();

template <class Char>
size_t Print(std::span<const uint8_t> value, Char* into, Char separator) {
  if (value.empty()) return 0;
  const Decoded d = Decode(value);
  Char* p = into;
  if (d.Count == 0) {
    *p = '0';
    return 1;
  }
  auto put = [&p](int digit) {
    p[0] = static_cast<Char>(kTwoDigits[static_cast<size_t>(2 * digit)]);
    p[1] = static_cast<Char>(kTwoDigits[static_cast<size_t>(2 * digit + 1)]);
    p += 2;
  };
  if (d.Negative) *p++ = '-';
  const int whole = d.Exponent + 1;  // pairs before the point
  int i = 0;
  if (whole > 0) {
    if (const int first = d.Digit(0); first < 10) {
      *p++ = static_cast<Char>('0' + first);
      i = 1;
    }
    for (const int end = std::min(whole, d.Count); i < end; ++i) put(d.Digit(i));
    for (int k = d.Count; k < whole; ++k) put(0);
  }
  if (i < d.Count) {
    *p++ = separator;
    for (int k = whole; k < 0; ++k) put(0);
    for (; i < d.Count; ++i) put(d.Digit(i));
    if (p[-1] == '0') --p;
  }
  return static_cast<size_t>(p - into);
}

}  // namespace

// The form was made to be compared as bytes.
int TOCINumber::Compare(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  const auto order = std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end());
  return order < 0 ? -1 : order > 0;
}

TOCINumberValue TOCINumber::FromInt(int64_t value) {
  uint64_t rest = value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
  uint8_t digits[10];
  uint8_t* p = std::end(digits);
  for (; rest != 0; rest /= 100) *--p = static_cast<uint8_t>(rest % 100);
  const int count = static_cast<int>(std::end(digits) - p);
  return Encode(value < 0, count - 1, p, count);
}

TOCINumberValue TOCINumber::FromReal(double value) {
  if (value == 0) return kZero;
  if (std::isnan(value)) throw ERangeError(u"ORA-01426 numeric overflow");
  if (std::isinf(value)) return value > 0 ? TOCINumberValue{2, {0xFF, 101}} : TOCINumberValue{1, {0}};
  const double a = std::fabs(value);

  // The exponent by halving. The tolerances let a power of 100 count as reached when it is off by rounding.
  struct Step {
    int K;
    double Up, Down, UpTolerance, DownTolerance;  // 100^K, 100^-K, and 1E-16 of either
  };
  static const std::array<Step, 8> steps = [] {
    std::array<Step, 8> result;
    int k = 128;
    for (Step& s : result) {
      s = {k, std::pow(10, 2 * k), std::pow(10, -2 * k), std::pow(10, 2 * k - 16), std::pow(10, -2 * k - 16)};
      k /= 2;
    }
    return result;
  }();
  int e = 0;
  double scaled = a;
  if (a >= 1) {
    for (const Step& s : steps)
      if (scaled >= s.Up - s.UpTolerance) e += s.K, scaled *= s.Down;
  } else {
    for (const Step& s : steps)
      if (scaled <= s.Down + s.DownTolerance) e -= s.K, scaled *= s.Up;
    --e;
  }
  if (e < kMinExponent - 1) return kZero;  // rounding may still raise it

  // 15 or 16 decimal digits as an integer, in two halves.
  const int power = 14 - 2 * e;
  const double all =
      power >= 0 ? a * Power10(static_cast<unsigned>(power)) : a / Power10(static_cast<unsigned>(-power));
  const int64_t whole = static_cast<int64_t>(all);
  const double fraction = all - static_cast<double>(whole);
  int64_t high = whole / 100000000, low = whole % 100000000;
  if (e < 7 && high >= 10000000) {
    // The 16th digit is noise next to a round number.
    const int64_t r = low % 100;
    if (r == 99)
      ++low;
    else if (r <= 1)
      low -= r;
    else if (fraction >= 0.5)
      ++low;
  } else if (fraction >= 0.5) {
    ++low;
  }
  high += low / 100000000, low %= 100000000;

  uint8_t digits[9];
  int count = 8;
  if (high >= 100000000) count = 9, ++e;
  for (int i = count - 1; i >= count - 4; --i, low /= 100) digits[i] = static_cast<uint8_t>(low % 100);
  for (int i = count - 5; i >= 0; --i, high /= 100) digits[i] = static_cast<uint8_t>(high % 100);
  return Encode(value < 0, e, digits, 8);
}

TOCINumberValue TOCINumber::FromBCD(const TBcd& value) {
  if (value.Precision > 64 || (value.SignSpecialPlaces & 0x40)) return kZero;
  int first = 0;
  while (first < value.Precision && value.Digit(first) == 0) ++first;
  if (first == value.Precision) return kZero;
  const int whole = value.Precision - value.Scale() - first;
  PairBuilder pairs(whole);
  for (int i = first; i < value.Precision; ++i) pairs.Add(value.Digit(i) % 10);
  return pairs.Value(value.IsNegative(), whole);
}

TOCINumberValue TOCINumber::Parse(StringView text) {
  auto fail = [text] { throw EConvertError(Format(u"'%s' is not a valid Oracle Number value", text)); };
  size_t i = 0, end = text.size();
  while (i < end && text[i] == u' ') ++i;
  while (end > i && text[end - 1] == u' ') --end;
  if (i == end) return kZero;
  const bool negative = text[i] == u'-';
  if (negative || text[i] == u'+') ++i;

  const char16_t separator = FormatSettings.DecimalSeparator;
  const StringView digits = text.substr(i, end - i);
  const size_t point = std::min(digits.find(separator), digits.size());
  const size_t first = digits.find_first_not_of(std::array{u'0', separator, u'\0'}.data());
  if (digits.size() == (point < digits.size())) fail();  // no digit at all
  if (digits.find(separator, point + 1) != StringView::npos) fail();
  if (first == StringView::npos) return kZero;
  const int whole = static_cast<int>(std::clamp<ptrdiff_t>(
      first < point ? static_cast<ptrdiff_t>(point - first) : -static_cast<ptrdiff_t>(first - point - 1),
      -1000, 1000));
  PairBuilder pairs(whole);
  for (size_t k = first; k < digits.size(); ++k) {
    if (k == point) continue;
    if (digits[k] < u'0' || digits[k] > u'9' || !pairs.Add(digits[k] - u'0')) fail();
  }
  if (whole > 2 * (kMaxExponent + 1) || whole <= 2 * kMinExponent) fail();
  return pairs.Value(negative, whole);
}

bool TOCINumber::TryToInt(std::span<const uint8_t> value, int64_t& into) {
  const Decoded d = Decode(value);
  uint64_t magnitude = 0;
  bool fits = true;
  if (d.Count > 0)
    for (int i = 0; i <= d.Exponent && fits; ++i)
      fits =
          !__builtin_mul_overflow(magnitude, uint64_t{100}, &magnitude) &&
          !__builtin_add_overflow(magnitude, static_cast<uint64_t>(i < d.Count ? d.Digit(i) : 0), &magnitude);
  const uint64_t limit = static_cast<uint64_t>(INT64_MAX) + d.Negative;
  if (magnitude > limit) fits = false;
  if (!fits) magnitude = limit;
  into = static_cast<int64_t>(d.Negative ? 0 - magnitude : magnitude);
  return fits;
}

int64_t TOCINumber::ToInt(std::span<const uint8_t> value) {
  int64_t result;
  if (!TryToInt(value, result)) throw ERangeError(u"Value is out of range: " + ToString(value));
  return result;
}

double TOCINumber::ToReal(std::span<const uint8_t> value) {
  const Decoded d = Decode(value);
  if (d.Count == 0) {
    if (value.size() == 1 && value[0] == 0) return -INFINITY;
    return value.size() == 2 && value[0] == 0xFF ? INFINITY : 0;
  }
  const int power = 2 * (d.Exponent + 1 - d.Count);
  if (d.Count <= 8 && std::abs(power) <= 22) {
    int64_t mantissa = 0;
    for (int i = 0; i < d.Count; ++i) mantissa = mantissa * 100 + d.Digit(i);
    if (mantissa <= int64_t{1} << 53) {  // then both are exact as doubles, and only one step rounds
      const double whole = static_cast<double>(mantissa),
                   scale = Power10(static_cast<unsigned>(std::abs(power)));
      const double result = power < 0 ? whole / scale : whole * scale;
      return d.Negative ? -result : result;
    }
  }
  char text[2 * kMaxPairs + 8];
  char* end = text;
  for (int i = 0; i < d.Count; ++i)
    end = std::copy_n(&kTwoDigits[static_cast<size_t>(2 * d.Digit(i))], 2, end);
  *end++ = 'e';
  end = std::to_chars(end, std::end(text), power).ptr;
  double result = 0;
  std::from_chars(text, end, result);
  return d.Negative ? -result : result;
}

int TOCINumber::Digits(std::span<const uint8_t> value) {
  const Decoded d = Decode(value);
  return d.Count == 0 ? 0 : 2 * d.Count - (d.Digit(0) < 10) - (d.Digit(d.Count - 1) % 10 == 0);
}

TBcd TOCINumber::ToBCD(std::span<const uint8_t> value) {
  TBcd bcd;
  if (TryToBCD(value, bcd)) return bcd;
  if (Decode(value).Count == 0) return DoubleToBcd(ToReal(value));  // raises, as an infinity is none
  throw Exception(u"Cannot convert to Number to BCD");
}

bool TOCINumber::TryToBCD(std::span<const uint8_t> value, TBcd& bcd) {
  const Decoded d = Decode(value);
  bcd = {};
  bcd.Precision = 1;
  if (d.Count == 0) return ToReal(value) == 0;
  const int skip = d.Digit(0) < 10;
  const int significant = 2 * d.Count - skip - (d.Digit(d.Count - 1) % 10 == 0);
  const int whole = 2 * (d.Exponent + 1) - skip;  // digits before the point, counted from the first one
  const int zeros = std::max(-whole, 0);
  const int precision = std::max(significant, whole) + zeros;
  const int places = std::max(significant - whole, 0);
  if (precision > 64 || places > 63) return false;
  for (int i = 0; i < significant; ++i) {
    const int pair = d.Digit((i + skip) / 2);
    const int digit = (i + skip) & 1 ? pair % 10 : pair / 10;
    const int at = i + zeros;
    bcd.Fraction[at / 2] = static_cast<uint8_t>(bcd.Fraction[at / 2] | (at & 1 ? digit : digit << 4));
  }
  bcd.Precision = static_cast<uint8_t>(precision);
  bcd.SignSpecialPlaces = static_cast<uint8_t>(places | (d.Negative ? 0x80 : 0));
  return true;
}

size_t TOCINumber::ToText(std::span<const uint8_t> value, char16_t* into) {
  return Print(value, into, FormatSettings.DecimalSeparator);
}

size_t TOCINumber::ToText(std::span<const uint8_t> value, char* into) {
  return Print(value, into, static_cast<char>(FormatSettings.DecimalSeparator));
}

void TOCINumber::AppendText(std::span<const uint8_t> value, String& into) {
  char16_t text[MaxTextLength];
  into.append(text, ToText(value, text));
}

String TOCINumber::ToString(std::span<const uint8_t> value) {
  String text;
  AppendText(value, text);
  return text;
}

}  // namespace tervak

#include "tervak/common/decimals.h"

#include <algorithm>

namespace tervak {

namespace {

int FirstFractionDigit(const TBcd& value) { return value.Precision - value.Scale(); }

int LastNonZeroDigit(const TBcd& value) {  // -1 for zero
  int i = std::min<int>(value.Precision, 64) - 1;
  while (i >= 0 && value.Digit(i) == 0) --i;
  return i;
}

}  // namespace

double Power10(unsigned n) {
  static constexpr double powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8, 1e9,
                                      1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};
  double result = 1;
  for (; n > 18 && result <= 1e308; n -= 18) result *= powers[18];
  return result * powers[std::min(n, 18u)];
}

int GetBcdSignificantDigits(const TBcd& value) {
  const int last = LastNonZeroDigit(value);
  int first = 0;
  while (first <= last && value.Digit(first) == 0) ++first;
  return last - first + 1;
}

int GetBcdScale(const TBcd& value) {
  return std::max(0, LastNonZeroDigit(value) - FirstFractionDigit(value) + 1);
}

bool IsBcdInteger(const TBcd& value) { return LastNonZeroDigit(value) < FirstFractionDigit(value); }

bool NormalizeBcd(const TBcd& source, TBcd& dest, int precision, int places) {
  if (precision < 0 || precision > 64) return false;
  const int digits = std::min<int>(source.Precision, 64);
  const int shift =
      FirstFractionDigit(source) - (precision - places);  // dest digit n = source digit n + shift
  TBcd result;
  result.Precision = static_cast<uint8_t>(precision);
  result.SignSpecialPlaces = static_cast<uint8_t>((source.SignSpecialPlaces & 0x80) | (places & 0x3F));
  bool exact = true;
  for (int i = 0; i < digits; ++i) {
    const int digit = source.Digit(i), n = i - shift;
    if (n >= 0 && n < precision)
      result.Fraction[n / 2] |= static_cast<uint8_t>(n & 1 ? digit : digit << 4);
    else if (digit != 0)
      exact = false;
  }
  dest = result;
  return exact;
}

}  // namespace tervak

// Floating-point texts, currency and decimals.
#pragma once

#include <compare>
#include <optional>

#include "tervak/runtime/format_settings.h"
#include "tervak/runtime/text.h"

namespace tervak {

int64_t RoundHalfEven(double value);
// General form: up to `digits` significant ones, fixed from 0.0001 to below 10^digits, else 1.5E-7 and 1E15.
String FloatToStr(double value, int digits = 15, const TFormatSettings& settings = FormatSettings);
// With 15 digits, or 7 of a single precision one, and more only where the value needs them.
String FloatToExactStr(double value, bool isSingle = false, const TFormatSettings& settings = FormatSettings);
String FloatToFixed(double value, int decimals, const TFormatSettings& settings = FormatSettings);
std::optional<double> TryStrToFloat(StringView text, const TFormatSettings& settings = FormatSettings);
double StrToFloat(StringView text, const TFormatSettings& settings =
                                       FormatSettings);  // "'%s' is not a valid floating point value"

struct Currency {  // an amount times 10,000
  int64_t Scaled = 0;
  static Currency FromDouble(double value) { return {RoundHalfEven(value * 10000)}; }  // raises ERangeError
  double ToDouble() const { return static_cast<double>(Scaled) / 10000; }
  auto operator<=>(const Currency&) const = default;
};
String CurrToStr(Currency value, const TFormatSettings& settings = FormatSettings);  // up to 4 decimals
Currency StrToCurr(StringView text, const TFormatSettings& settings = FormatSettings);

// A decimal of up to 64 digits, 34 bytes: digits two a byte (first digit in the high half), left-aligned.
struct TBcd {
  uint8_t Precision = 0;          // digits in all, 0..64
  uint8_t SignSpecialPlaces = 0;  // bit 7 negative, bits 0..5 digits behind the point
  uint8_t Fraction[32] = {};

  bool IsNegative() const { return SignSpecialPlaces & 0x80; }
  int Scale() const { return SignSpecialPlaces & 0x3F; }
  int Digit(int i) const { return (i & 1) ? Fraction[i / 2] & 15 : Fraction[i / 2] >> 4; }
};
static_assert(sizeof(TBcd) == 34);
std::optional<TBcd> TryStrToBcd(StringView text, const TFormatSettings& settings = FormatSettings);
TBcd StrToBcd(StringView text,
              const TFormatSettings& settings = FormatSettings);  // "'%s' is not a valid BCD value"
String BcdToStr(const TBcd& value, const TFormatSettings& settings = FormatSettings);
TBcd IntToBcd(int64_t value);
TBcd UIntToBcd(uint64_t value);
TBcd DoubleToBcd(double value);         // infinity and NaN raise
double BcdToDouble(const TBcd& value);  // the nearest double
TBcd CurrToBcd(Currency value, int precision = 32, int decimals = 4);
bool BcdToCurr(const TBcd& value, Currency& into);  // false when out of range
int64_t BcdToInt64(const TBcd& value);              // cut towards zero; raises ERangeError
int BcdCompare(const TBcd& a, const TBcd& b);       // -1, 0, 1

}  // namespace tervak

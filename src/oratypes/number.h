// Oracle's NUMBER: a byte for sign and exponent, then up to 20 base-100 digits.
//
//   positive   193 + e, then every digit + 1
//   negative    62 - e, then 101 - every digit, then 102 when there are fewer than 20 digits
//   0x80 = 0, 0xFF 0x65 = +infinity, 0x00 = -infinity
//
// e is the base-100 exponent of the first digit, -65 to 62. Written values begin and end with a digit that
// is not 0; such values order as their bytes do.
#pragma once

#include <span>

#include "tervak/runtime/numbers.h"

namespace tervak {

struct TOCINumberValue {  // the form in which call-interface buffers hold a NUMBER: 22 bytes
  uint8_t Length = 0;     // 0: no value
  uint8_t Data[21] = {};

  std::span<const uint8_t> Bytes() const { return {Data, Length}; }
};
static_assert(sizeof(TOCINumberValue) == 22);

// Readers take a value's bytes as the server sent them: any length, any content. An empty value reads as 0.
// Readers and writers allocate nothing; texts use the process's decimal separator.
class TOCINumber {
 public:
  static constexpr size_t MaxTextLength = 172;

  static int Compare(std::span<const uint8_t> a, std::span<const uint8_t> b);  // -1, 0, 1

  static TOCINumberValue FromInt(int64_t value);
  static TOCINumberValue FromReal(double value);      // 15 or 16 digits; raises for NaN and from 1E126 on
  static TOCINumberValue FromBCD(const TBcd& value);  // digits beyond the 40 that fit are cut
  // Blanks, a sign, digits with one separator, blanks; no exponent. Blank text is 0.
  // Raises "'%s' is not a valid Oracle Number value", also for more digits than fit.
  static TOCINumberValue Parse(StringView text);

  // Cut towards 0; out of range gives false and the nearest bound.
  static bool TryToInt(std::span<const uint8_t> value, int64_t& into);
  static int64_t ToInt(std::span<const uint8_t> value);  // likewise; out of range raises, with all digits
  static double ToReal(std::span<const uint8_t> value);  // the nearest one
  static int Digits(std::span<const uint8_t> value);  // from the first to the last that is not 0; 0 has none
  static TBcd ToBCD(std::span<const uint8_t> value);  // raises when 64 digits are too few
  static bool TryToBCD(std::span<const uint8_t> value, TBcd& into);

  // Every digit, no exponent; ".5", "-.05"; infinity gives "0". `into` has room for MaxTextLength.
  static size_t ToText(std::span<const uint8_t> value, char16_t* into);
  static size_t ToText(std::span<const uint8_t> value, char* into);
  static void AppendText(std::span<const uint8_t> value, String& into);
  static String ToString(std::span<const uint8_t> value);
};

}  // namespace tervak

// NUMBER: an exponent byte, then base-100 digits (+1; of a negative one 101 - digit, and a closing 102).
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace tervak::standin {

class Decimal {
 public:
  Decimal() = default;
  Decimal(int64_t value);  // NOLINT: numbers convert
  static Decimal FromWire(std::string_view bytes);
  // False unless the whole text is a number.
  static bool Parse(std::string_view text, Decimal& out);
  static Decimal FromDouble(double value, int digits = 15);

  std::string Wire() const;
  std::string Text() const;   // as TO_CHAR gives it
  std::string Plain() const;  // all digits, with a leading zero, without an exponent
  double Double() const;
  int64_t Int() const;  // cut; raises 1426 when it does not fit

  bool IsZero() const { return FCount == 0; }
  bool Negative() const { return FNegative; }
  Decimal operator-() const;
  friend Decimal operator+(const Decimal& a, const Decimal& b);
  friend Decimal operator-(const Decimal& a, const Decimal& b) { return a + -b; }
  friend Decimal operator*(const Decimal& a, const Decimal& b);
  friend Decimal operator/(const Decimal& a, const Decimal& b);
  friend int Compare(const Decimal& a, const Decimal& b);
  Decimal Truncated(int scale) const;
  Decimal Rounded(int scale) const;
  // Decimal digits before the point; below 0 for zeros behind it.
  int WholeDigits() const;

 private:
  static constexpr int kMost = 48;
  void Normalize();

  // 0.d0 d1 d2 ... in base 100, times 100 to the power of FExponent
  bool FNegative = false;
  int FExponent = 0;
  int FCount = 0;
  std::array<uint8_t, kMost> FDigits{};
};

}  // namespace tervak::standin

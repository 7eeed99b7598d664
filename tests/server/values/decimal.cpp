#include "server/values/decimal.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "server/values/errors.h"

namespace tervak::standin {

Decimal::Decimal(int64_t value) {
  FNegative = value < 0;
  uint64_t rest = value < 0 ? -static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
  uint8_t digits[10];
  int n = 0;
  for (; rest; rest /= 100) digits[n++] = static_cast<uint8_t>(rest % 100);
  FExponent = FCount = n;
  for (int i = 0; i < n; ++i) FDigits[i] = digits[n - 1 - i];
  Normalize();
}

void Decimal::Normalize() {
  int zeros = 0;
  while (zeros < FCount && FDigits[zeros] == 0) ++zeros;
  if (zeros) {
    std::copy(FDigits.begin() + zeros, FDigits.begin() + FCount, FDigits.begin());
    FCount -= zeros;
    FExponent -= zeros;
  }
  while (FCount > 0 && FDigits[FCount - 1] == 0) --FCount;
  if (FCount == 0) FNegative = false, FExponent = 0;
}

Decimal Decimal::FromWire(std::string_view b) {
  Decimal d;
  if (b.empty() || b.size() > 22) Raise(6502);
  uint8_t e = b[0];
  if (e == 0x80) return d;
  d.FNegative = !(e & 0x80);
  size_t n = b.size() - 1;
  if (d.FNegative && n > 0 && static_cast<uint8_t>(b[n]) == 102) --n;
  d.FExponent = d.FNegative ? 0x3f - e : e - 0xc0;
  for (size_t i = 0; i < n; ++i) {
    int digit = d.FNegative ? 101 - static_cast<uint8_t>(b[i + 1]) : static_cast<uint8_t>(b[i + 1]) - 1;
    if (digit < 0 || digit > 99) Raise(1722);
    d.FDigits[i] = static_cast<uint8_t>(digit);
  }
  d.FCount = static_cast<int>(n);
  d.Normalize();
  return d;
}

std::string Decimal::Wire() const {
  if (FCount == 0) return "\x80";
  Decimal d = *this;
  if (d.FCount > 20) {
    bool up = d.FDigits[20] >= 50;
    d.FCount = 20;
    if (up) {
      int i = 19;
      while (i >= 0 && d.FDigits[i] == 99) d.FDigits[i--] = 0;
      if (i >= 0) {
        ++d.FDigits[i];
      } else {
        d.FDigits[0] = 1;
        d.FCount = 1;
        ++d.FExponent;
      }
    }
    d.Normalize();
  }
  if (d.FExponent > 63) Raise(1426);
  if (d.FExponent < -64) return "\x80";
  std::string out;
  out += static_cast<char>(d.FNegative ? 0x3f - d.FExponent : 0xc0 + d.FExponent);
  for (int i = 0; i < d.FCount; ++i)
    out += static_cast<char>(d.FNegative ? 101 - d.FDigits[i] : d.FDigits[i] + 1);
  if (d.FNegative && d.FCount < 20) out += static_cast<char>(102);
  return out;
}

bool Decimal::Parse(std::string_view t, Decimal& out) {
  while (!t.empty() && (t.front() == ' ' || t.front() == '\t')) t.remove_prefix(1);
  while (!t.empty() && (t.back() == ' ' || t.back() == '\t')) t.remove_suffix(1);
  bool negative = false;
  if (!t.empty() && (t[0] == '-' || t[0] == '+')) negative = t[0] == '-', t.remove_prefix(1);
  std::string digits;
  int point = -1;
  size_t i = 0;
  for (; i < t.size(); ++i) {
    if (t[i] == '.' && point < 0)
      point = static_cast<int>(digits.size());
    else if (t[i] >= '0' && t[i] <= '9')
      digits += t[i];
    else
      break;
  }
  if (digits.empty()) return false;
  if (point < 0) point = static_cast<int>(digits.size());
  if (i < t.size()) {
    if (t[i] != 'e' && t[i] != 'E') return false;
    ++i;
    bool minus = false;
    if (i < t.size() && (t[i] == '-' || t[i] == '+')) minus = t[i++] == '-';
    if (i == t.size()) return false;
    int e = 0;
    for (; i < t.size(); ++i) {
      if (t[i] < '0' || t[i] > '9' || e > 10000) return false;
      e = e * 10 + t[i] - '0';
    }
    point += minus ? -e : e;
  }
  // Align the point to base 100.
  size_t lead = digits.find_first_not_of('0');
  if (lead == std::string::npos) {
    out = Decimal();
    return true;
  }
  digits.erase(0, lead);
  point -= static_cast<int>(lead);
  if (point & 1) digits.insert(0, "0"), ++point;
  if (digits.size() & 1) digits += '0';
  Decimal d;
  d.FNegative = negative;
  d.FExponent = point / 2;
  for (size_t k = 0; k + 1 < digits.size() && d.FCount < kMost; k += 2)
    d.FDigits[d.FCount++] = static_cast<uint8_t>((digits[k] - '0') * 10 + digits[k + 1] - '0');
  d.Normalize();
  out = d;
  return true;
}

Decimal Decimal::FromDouble(double value, int digits) {
  if (!std::isfinite(value)) Raise(1426);
  char text[64];
  snprintf(text, sizeof text, "%.*e", digits - 1, value);
  Decimal d;
  Parse(text, d);
  return d;
}

std::string Decimal::Plain() const {
  if (FCount == 0) return "0";
  std::string all;
  for (int i = 0; i < FCount; ++i)
    all += static_cast<char>('0' + FDigits[i] / 10), all += static_cast<char>('0' + FDigits[i] % 10);
  int point = FExponent * 2;
  std::string whole, fraction;
  if (point <= 0) {
    fraction = std::string(-point, '0') + all;
  } else {
    if (static_cast<int>(all.size()) < point) all.append(point - all.size(), '0');
    whole = all.substr(0, point);
    fraction = all.substr(point);
  }
  whole.erase(0, std::min(whole.find_first_not_of('0'), whole.size()));
  while (!fraction.empty() && fraction.back() == '0') fraction.pop_back();
  return (FNegative ? "-" : "") + (whole.empty() ? "0" : whole) + (fraction.empty() ? "" : "." + fraction);
}

std::string Decimal::Text() const {
  std::string text = Plain();
  size_t start = FNegative ? 1 : 0;
  if (text.compare(start, 2, "0.") == 0) text.erase(start, 1);
  auto signs = static_cast<size_t>(std::count(text.begin(), text.end(), '.'));
  if (text.size() - start - signs <= 40) return text;
  // More than 40 digits: scientific notation, 40 characters at most.
  std::string digits;
  for (char c : text)
    if (c >= '0' && c <= '9') digits += c;
  int exponent = WholeDigits() - 1;
  digits.erase(0, digits.find_first_not_of('0'));
  if (digits.size() > 34) digits.resize(34);
  while (digits.size() > 1 && digits.back() == '0') digits.pop_back();
  char tail[16];
  snprintf(tail, sizeof tail, "E%c%02d", exponent < 0 ? '-' : '+', std::abs(exponent));
  return (FNegative ? "-" : "") + digits.substr(0, 1) + (digits.size() > 1 ? "." + digits.substr(1) : "") +
         tail;
}

double Decimal::Double() const { return strtod(Plain().c_str(), nullptr); }

int64_t Decimal::Int() const {
  if (FExponent > 9) Raise(1426);
  int64_t value = 0;
  for (int i = 0; i < FExponent; ++i) value = value * 100 + (i < FCount ? FDigits[i] : 0);
  return FNegative ? -value : value;
}

Decimal Decimal::operator-() const {
  Decimal d = *this;
  if (d.FCount) d.FNegative = !d.FNegative;
  return d;
}

static int CompareSize(const uint8_t* a, int ae, int an, const uint8_t* b, int be, int bn) {
  if (an == 0 || bn == 0) return (an > 0) - (bn > 0);
  if (ae != be) return ae < be ? -1 : 1;
  for (int i = 0; i < std::max(an, bn); ++i) {
    int x = i < an ? a[i] : 0, y = i < bn ? b[i] : 0;
    if (x != y) return x < y ? -1 : 1;
  }
  return 0;
}

int Compare(const Decimal& a, const Decimal& b) {
  if (a.FNegative != b.FNegative) return a.FNegative ? -1 : 1;
  int c = CompareSize(a.FDigits.data(), a.FExponent, a.FCount, b.FDigits.data(), b.FExponent, b.FCount);
  return a.FNegative ? -c : c;
}

Decimal operator+(const Decimal& a, const Decimal& b) {
  if (a.IsZero()) return b;
  if (b.IsZero()) return a;
  int top = std::max(a.FExponent, b.FExponent);
  constexpr int n = Decimal::kMost;
  int sum[n + 1] = {};  // sum[0] takes the carry
  bool subtract = a.FNegative != b.FNegative;
  const Decimal* big = &a;
  const Decimal* small = &b;
  if (CompareSize(a.FDigits.data(), a.FExponent, a.FCount, b.FDigits.data(), b.FExponent, b.FCount) < 0)
    std::swap(big, small);
  for (int i = 0; i < big->FCount; ++i)
    if (int at = 1 + top - big->FExponent + i; at <= n) sum[at] += big->FDigits[i];
  for (int i = 0; i < small->FCount; ++i)
    if (int at = 1 + top - small->FExponent + i; at <= n)
      sum[at] += subtract ? -small->FDigits[i] : small->FDigits[i];
  for (int i = n; i > 0; --i) {
    if (sum[i] < 0) sum[i] += 100, --sum[i - 1];
    if (sum[i] > 99) sum[i] -= 100, ++sum[i - 1];
  }
  Decimal d;
  d.FNegative = big->FNegative;
  int from = sum[0] ? 0 : 1;
  d.FExponent = top + (sum[0] ? 1 : 0);
  d.FCount = n;
  for (int i = 0; i < n && from + i <= n; ++i) d.FDigits[i] = static_cast<uint8_t>(sum[from + i]);
  d.Normalize();
  return d;
}

Decimal operator*(const Decimal& a, const Decimal& b) {
  int product[2 * Decimal::kMost + 1] = {};
  for (int i = 0; i < a.FCount; ++i)
    for (int k = 0; k < b.FCount; ++k) product[i + k + 1] += a.FDigits[i] * b.FDigits[k];
  for (int i = a.FCount + b.FCount; i > 0; --i) product[i - 1] += product[i] / 100, product[i] %= 100;
  Decimal d;
  if (a.IsZero() || b.IsZero()) return d;
  d.FNegative = a.FNegative != b.FNegative;
  d.FExponent = a.FExponent + b.FExponent;
  d.FCount = std::min(a.FCount + b.FCount, Decimal::kMost);
  for (int i = 0; i < d.FCount; ++i) d.FDigits[i] = static_cast<uint8_t>(product[i]);
  d.Normalize();
  return d;
}

Decimal operator/(const Decimal& a, const Decimal& b) {
  if (b.IsZero()) Raise(1476);
  if (a.IsZero()) return {};
  // Schoolbook division, one base-100 digit at a time.
  Decimal divisor = b, rest = a, result;
  divisor.FNegative = rest.FNegative = false;
  result.FNegative = a.FNegative != b.FNegative;
  result.FExponent = a.FExponent - b.FExponent + 1;
  rest.FExponent = 0;
  divisor.FExponent = 0;
  for (int i = 0; i < 24 && !rest.IsZero(); ++i) {
    int low = 0, high = 99;
    while (low < high) {
      int middle = (low + high + 1) / 2;
      if (Compare(divisor * Decimal(middle), rest) <= 0)
        low = middle;
      else
        high = middle - 1;
    }
    if (low) rest = rest - divisor * Decimal(low);
    result.FDigits[i] = static_cast<uint8_t>(low);
    result.FCount = i + 1;
    if (!rest.IsZero()) ++rest.FExponent;
  }
  result.Normalize();
  return result;
}

Decimal Decimal::Truncated(int scale) const {
  Decimal d = *this;
  // Index of the first decimal digit to drop.
  int keep = FExponent * 2 + scale;
  if (keep <= 0) return {};
  if (keep >= FCount * 2) return d;
  d.FCount = (keep + 1) / 2;
  if (keep & 1) d.FDigits[d.FCount - 1] = static_cast<uint8_t>(d.FDigits[d.FCount - 1] / 10 * 10);
  d.Normalize();
  return d;
}

Decimal Decimal::Rounded(int scale) const {
  Decimal half;
  Parse("5e" + std::to_string(-scale - 1), half);
  half.FNegative = FNegative;
  return (*this + half).Truncated(scale);
}

int Decimal::WholeDigits() const {
  if (FCount == 0) return 0;
  return FExponent * 2 - (FDigits[0] < 10 ? 1 : 0);
}

}  // namespace tervak::standin

#include "server/values.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>
#include <map>

#include "server/zones.h"

namespace tervak::standin {

std::string ErrorText(int code) {
  static const std::map<int, const char*> texts = {
      {1, "unique constraint violated"},
      {28, "your session has been killed"},
      {54, "resource busy and acquire with NOWAIT specified or timeout expired"},
      {900, "invalid SQL statement"},
      {904, "invalid identifier"},
      {905, "missing keyword"},
      {907, "missing right parenthesis"},
      {909, "invalid number of arguments"},
      {911, "invalid character"},
      {913, "too many values"},
      {917, "missing comma"},
      {918, "column ambiguously defined"},
      {920, "invalid relational operator"},
      {923, "FROM keyword not found where expected"},
      {932, "inconsistent datatypes"},
      {933, "SQL command not properly ended"},
      {936, "missing expression"},
      {942, "table or view does not exist"},
      {947, "not enough values"},
      {955, "name is already used by an existing object"},
      {972, "identifier is too long"},
      {1001, "invalid cursor"},
      {1002, "fetch out of sequence"},
      {1008, "not all variables bound"},
      {1013, "user requested cancel of current operation"},
      {1017, "invalid username/password; logon denied"},
      {1031, "insufficient privileges"},
      {1086, "savepoint never established in this session or is invalid"},
      {1400, "cannot insert NULL"},
      {1403, "no data found"},
      {1418, "specified index does not exist"},
      {1422, "exact fetch returns more than requested number of rows"},
      {1426, "numeric overflow"},
      {1427, "single-row subquery returns more than one row"},
      {1430, "column being added already exists in table"},
      {1435, "user does not exist"},
      {1438, "value larger than specified precision allowed for this column"},
      {1465, "invalid hex number"},
      {1476, "divisor is equal to zero"},
      {1722, "invalid number"},
      {1756, "quoted string not properly terminated"},
      {1790, "expression must have same datatype as corresponding expression"},
      {1821, "date format not recognized"},
      {1830, "date format picture ends before converting entire input string"},
      {1839, "date not valid for month specified"},
      {1840, "input value not long enough for date format"},
      {1843, "not a valid month"},
      {1847, "day of month must be between 1 and last day of month"},
      {1850, "hour must be between 0 and 23"},
      {1851, "minutes must be between 0 and 59"},
      {1852, "seconds must be between 0 and 59"},
      {1858, "a non-numeric character was found where a numeric was expected"},
      {1861, "literal does not match format string"},
      {1867, "the interval is invalid"},
      {2289, "sequence does not exist"},
      {2291, "integrity constraint violated - parent key not found"},
      {2292, "integrity constraint violated - child record found"},
      {3115, "unsupported network datatype or representation"},
      {3120, "two-task conversion routine: integer overflow"},
      {3146, "invalid buffer length for TTC field"},
      {4043, "object does not exist"},
      {4068, "existing state of packages has been discarded"},
      {6502, "PL/SQL: numeric or value error"},
      {12505, "TNS:listener does not currently know of SID given in connect descriptor"},
      {12514, "TNS:listener does not currently know of service requested in connect descriptor"},
      {12660, "Encryption or crypto-checksumming parameters incompatible"},
      {22275, "invalid LOB locator specified"},
      {22285, "non-existent directory or file for FILEOPEN operation"},
      {24381, "error(s) in array DML"},
      {28000, "the account is locked"},
      {28001, "the password has expired"},
      {30006, "resource busy; acquire with WAIT timeout expired"},
  };
  auto found = texts.find(code);
  return found == texts.end() ? "error" : found->second;
}

OraError::OraError(int c, const std::string& text, int p)
    : std::runtime_error([&] {
        std::string digits = std::to_string(c);
        return "ORA-" + std::string(digits.size() < 5 ? 5 - digits.size() : 0, '0') + digits + ": " + text;
      }()),
      code(c),
      position(p) {}

void Raise(int code, int position) { throw OraError(code, ErrorText(code), position); }
void RaiseNamed(int code, const std::string& name, int position) {
  throw OraError(code, name + ": " + ErrorText(code), position);
}

int Type::Bytes() const {
  switch (kind) {
    case Kind::Varchar:
    case Kind::Char:
      return std::min(chars * (national ? 2 : 4), std::max(chars, 4000));
    case Kind::Raw:
      return chars;
    case Kind::Number:
      return 22;
    case Kind::Date:
      return 7;
    case Kind::Timestamp:
    case Kind::TimestampLtz:
      return 11;
    case Kind::TimestampTz:
      return 13;
    case Kind::IntervalYm:
      return 5;
    case Kind::IntervalDs:
      return 11;
    case Kind::BinaryFloat:
      return 4;
    case Kind::BinaryDouble:
      return 8;
    case Kind::Ref:
      return 36;
    case Kind::Cursor:
      return 4;
    case Kind::Clob:
    case Kind::Blob:
    case Kind::Xml:
    case Kind::Object:
    case Kind::Any:
      return 4000;
    case Kind::Bfile:
      return 530;
    case Kind::Rowid:
      return 18;
    default:
      return 0;
  }
}

Type TextType(int chars) {
  Type t;
  t.kind = Kind::Varchar;
  t.chars = chars;
  return t;
}
Type NumberType(int precision, int scale) {
  Type t;
  t.kind = Kind::Number;
  t.precision = precision;
  t.scale = scale;
  return t;
}
Type TypeOf(Kind kind) {
  Type t;
  t.kind = kind;
  if (kind == Kind::Number) t.scale = -127;
  if (kind == Kind::Any) t.object = -1;
  if (t.IsStamp() || kind == Kind::IntervalDs) t.scale = 6;
  if (kind == Kind::IntervalYm || kind == Kind::IntervalDs) t.precision = 2;
  if (kind == Kind::Varchar) t.chars = 4000;
  if (kind == Kind::Raw) t.chars = 2000;
  if (kind == Kind::Char) t.chars = 1;
  return t;
}

std::string TypeName(const Type& t) {
  auto digits = [&] { return "(" + std::to_string(t.scale) + ")"; };
  switch (t.kind) {
    case Kind::Varchar:
      return t.national ? "NVARCHAR2" : "VARCHAR2";
    case Kind::Char:
      return t.national ? "NCHAR" : "CHAR";
    case Kind::Number:
      return t.precision > 0 && t.scale == -127 ? "FLOAT" : "NUMBER";
    case Kind::Date:
      return "DATE";
    case Kind::Timestamp:
      return "TIMESTAMP" + digits();
    case Kind::TimestampTz:
      return "TIMESTAMP" + digits() + " WITH TIME ZONE";
    case Kind::TimestampLtz:
      return "TIMESTAMP" + digits() + " WITH LOCAL TIME ZONE";
    case Kind::IntervalYm:
      return "INTERVAL YEAR(" + std::to_string(t.precision) + ") TO MONTH";
    case Kind::IntervalDs:
      return "INTERVAL DAY(" + std::to_string(t.precision) + ") TO SECOND" + digits();
    case Kind::Raw:
      return "RAW";
    case Kind::BinaryFloat:
      return "BINARY_FLOAT";
    case Kind::BinaryDouble:
      return "BINARY_DOUBLE";
    case Kind::Long:
      return "LONG";
    case Kind::LongRaw:
      return "LONG RAW";
    case Kind::Clob:
      return t.national ? "NCLOB" : "CLOB";
    case Kind::Blob:
      return "BLOB";
    case Kind::Bfile:
      return "BFILE";
    case Kind::Xml:
      return "XMLTYPE";
    case Kind::Object:
      return "OBJECT";
    case Kind::Any:
      return "ANYDATA";
    case Kind::Ref:
      return "REF";
    case Kind::Rowid:
      return "ROWID";
    default:
      return "UNDEFINED";
  }
}

// ---- Decimal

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

// ---- dates

static int64_t DaysFromCivil(int64_t y, int m, int d) {
  y -= m <= 2;
  int64_t era = (y >= 0 ? y : y - 399) / 400;
  int64_t yoe = y - era * 400, doy = (153 * (m + (m > 2 ? -3 : 9)) + 2) / 5 + d - 1;
  return era * 146097 + yoe * 365 + yoe / 4 - yoe / 100 + doy - 719468;
}

int DaysInMonth(int year, int month) {
  static const int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
  return month == 2 && leap ? 29 : days[month - 1];
}

void Moment::Check() const {
  if (month < 1 || month > 12) Raise(1843);
  if (day < 1 || day > 31) Raise(1847);
  if (day > DaysInMonth(year, month)) Raise(1839);
  if (hour < 0 || hour > 23) Raise(1850);
  if (minute < 0 || minute > 59) Raise(1851);
  if (second < 0 || second > 59) Raise(1852);
  if (year < -4712 || year > 9999 || year == 0)
    throw OraError(1841, "(full) year must be between -4713 and +9999, and not be 0");
}

int64_t Moment::Days() const { return DaysFromCivil(year, month, day); }

Moment Moment::FromSeconds(int64_t s) {
  int64_t days = s / 86400, rest = s % 86400;
  if (rest < 0) rest += 86400, --days;
  int64_t z = days + 719468, era = (z >= 0 ? z : z - 146096) / 146097, doe = z - era * 146097;
  int64_t yoe = (doe - doe / 1460 + doe / 36524 - doe / 146096) / 365,
          doy = doe - (365 * yoe + yoe / 4 - yoe / 100);
  int64_t mp = (5 * doy + 2) / 153;
  Moment m;
  m.day = static_cast<int>(doy - (153 * mp + 2) / 5 + 1);
  m.month = static_cast<int>(mp < 10 ? mp + 3 : mp - 9);
  m.year = static_cast<int>(yoe + era * 400 + (m.month <= 2));
  m.hour = static_cast<int>(rest / 3600);
  m.minute = static_cast<int>(rest / 60 % 60);
  m.second = static_cast<int>(rest % 60);
  return m;
}

Moment Moment::Now() {
  timespec t;
  clock_gettime(CLOCK_REALTIME, &t);
  Moment m = FromSeconds(t.tv_sec);
  m.nanos = static_cast<int>(t.tv_nsec / 1000 * 1000);
  return m;
}

Moment Moment::FromWire(std::string_view b) {
  if (b.size() < 7) Raise(1843);
  auto at = [&](size_t i) { return static_cast<uint8_t>(b[i]); };
  Moment m;
  m.year = (at(0) - 100) * 100 + at(1) - 100;
  m.month = at(2);
  m.day = at(3);
  m.hour = at(4) - 1;
  m.minute = at(5) - 1;
  m.second = at(6) - 1;
  m.Check();
  if (b.size() >= 11) m.nanos = static_cast<int>(at(7) << 24 | at(8) << 16 | at(9) << 8 | at(10));
  if (b.size() >= 13) {
    const Region* region = at(11) & 0x80 ? FindRegion((at(11) & 0x7f) << 6 | at(12) >> 2) : nullptr;
    const bool local = region ? at(12) & 3 : at(11) & 0x40;
    int zone = region ? region->OffsetAt(m.Seconds()) : ((at(11) & 0x3f) - 20) * 60 + at(12) - 60;
    if (region && local) zone = region->OffsetAt(m.Seconds() - zone * 60);
    if (!local) m = m.At(zone);
    m.zone = zone;
    m.region = region ? region->number : 0;
  }
  return m;
}

std::string Moment::Date() const {
  char c[7] = {static_cast<char>(year / 100 + 100),
               static_cast<char>(year % 100 + 100),
               static_cast<char>(month),
               static_cast<char>(day),
               static_cast<char>(hour + 1),
               static_cast<char>(minute + 1),
               static_cast<char>(second + 1)};
  return std::string(c, 7);
}
std::string Moment::Stamp() const {
  std::string out = Date();
  for (int shift = 24; shift >= 0; shift -= 8) out += static_cast<char>(nanos >> shift);
  return out;
}
std::string Moment::Zoned() const {
  std::string out = At(0).Stamp();
  out += static_cast<char>(region ? 0x80 | region >> 6 : zone / 60 + 20);
  out += static_cast<char>(region ? (region & 63) << 2 : zone % 60 + 60);
  return out;
}

Moment Moment::At(int minutes, int itsRegion) const {
  Moment out = FromSeconds(Seconds() + (minutes - zone) * 60);
  out.nanos = nanos;
  out.zone = minutes;
  out.region = itsRegion;
  return out;
}

// ---- intervals

static int64_t Excess(std::string_view b, size_t at) {
  uint32_t v = 0;
  for (size_t i = 0; i < 4; ++i) v = v << 8 | static_cast<uint8_t>(b[at + i]);
  return static_cast<int64_t>(v) - 0x80000000LL;
}
static std::string PutExcess(int64_t value) {
  uint32_t v = static_cast<uint32_t>(value + 0x80000000LL);
  std::string out;
  for (int shift = 24; shift >= 0; shift -= 8) out += static_cast<char>(v >> shift);
  return out;
}

Interval Interval::Ym(std::string_view b) {
  if (b.size() != 5) Raise(1867);
  return {Excess(b, 0) * 12 + static_cast<uint8_t>(b[4]) - 60, 0};
}
Interval Interval::Ds(std::string_view b) {
  if (b.size() != 11) Raise(1867);
  auto part = [&](int i) { return static_cast<uint8_t>(b[i]) - 60; };
  return {Excess(b, 0) * 86400 + part(4) * 3600 + part(5) * 60 + part(6), static_cast<int>(Excess(b, 7))};
}
std::string Interval::YmWire() const { return PutExcess(major / 12) + static_cast<char>(major % 12 + 60); }
std::string Interval::DsWire() const {
  std::string out = PutExcess(major / 86400);
  out += static_cast<char>(major % 86400 / 3600 + 60);
  out += static_cast<char>(major % 3600 / 60 + 60);
  out += static_cast<char>(major % 60 + 60);
  return out + PutExcess(nanos);
}

// ---- binary floats

template <class T, class Bits>
static std::string FloatBytes(T value) {
  Bits bits;
  if (value == 0) value = 0;  // no negative zero
  memcpy(&bits, &value, sizeof bits);
  constexpr Bits sign = Bits{1} << (sizeof(Bits) * 8 - 1);
  bits = bits & sign ? ~bits : bits | sign;
  std::string out(sizeof bits, '\0');
  for (size_t i = sizeof bits; i-- > 0; bits >>= 8) out[i] = static_cast<char>(bits);
  return out;
}
template <class T, class Bits>
static T FloatOf(std::string_view b) {
  Bits bits = 0;
  for (char c : b) bits = static_cast<Bits>(bits << 8 | static_cast<uint8_t>(c));
  constexpr Bits sign = Bits{1} << (sizeof(Bits) * 8 - 1);
  bits = bits & sign ? bits & ~sign : ~bits;
  T value;
  memcpy(&value, &bits, sizeof value);
  return value;
}
std::string DoubleWire(double value) { return FloatBytes<double, uint64_t>(value); }
std::string FloatWire(float value) { return FloatBytes<float, uint32_t>(value); }
double FromDoubleWire(std::string_view b) {
  if (b.size() == 4) return FloatOf<float, uint32_t>(b);
  if (b.size() != 8) Raise(1722);
  return FloatOf<double, uint64_t>(b);
}

// ---- text

size_t CharCount(std::string_view text) {
  size_t n = 0;
  for (char c : text) n += (c & 0xc0) != 0x80;
  return n;
}
size_t CharOffset(std::string_view text, size_t chars) {
  size_t at = 0;
  while (chars > 0 && at < text.size()) {
    ++at;
    while (at < text.size() && (text[at] & 0xc0) == 0x80) ++at;
    --chars;
  }
  return at;
}

std::string Utf16(std::string_view s) {
  std::string out;
  out.reserve(s.size() * 2);
  auto put = [&](uint32_t u) { out += static_cast<char>(u >> 8), out += static_cast<char>(u); };
  for (size_t i = 0; i < s.size();) {
    uint8_t c = s[i];
    int more = c < 0x80 ? 0 : c >= 0xf0 ? 3 : c >= 0xe0 ? 2 : c >= 0xc0 ? 1 : -1;
    if (more < 0 || i + more >= s.size() + (more == 0)) {
      put(0xfffd), ++i;
      continue;
    }
    uint32_t u = more == 0 ? c : c & (0x3f >> more);
    for (int k = 1; k <= more; ++k) u = u << 6 | (s[i + k] & 0x3f);
    i += more + 1;
    if (u >= 0x10000) {
      u -= 0x10000;
      put(0xd800 | u >> 10), put(0xdc00 | (u & 0x3ff));
    } else {
      put(u);
    }
  }
  return out;
}

std::string Utf8(std::string_view b) {
  std::string out;
  out.reserve(b.size());
  auto unit = [&](size_t i) {
    return static_cast<uint32_t>(static_cast<uint8_t>(b[i]) << 8 | static_cast<uint8_t>(b[i + 1]));
  };
  for (size_t i = 0; i + 1 < b.size(); i += 2) {
    uint32_t u = unit(i);
    if (u >= 0xd800 && u < 0xdc00 && i + 3 < b.size()) {
      u = 0x10000 + ((u & 0x3ff) << 10 | (unit(i + 2) & 0x3ff));
      i += 2;
    }
    if (u < 0x80) {
      out += static_cast<char>(u);
    } else if (u < 0x800) {
      out += static_cast<char>(0xc0 | u >> 6), out += static_cast<char>(0x80 | (u & 0x3f));
    } else {
      if (u < 0x10000)
        out += static_cast<char>(0xe0 | u >> 12);
      else
        out += static_cast<char>(0xf0 | u >> 18), out += static_cast<char>(0x80 | (u >> 12 & 0x3f));
      out += static_cast<char>(0x80 | (u >> 6 & 0x3f)), out += static_cast<char>(0x80 | (u & 0x3f));
    }
  }
  return out;
}

// Letters of the Latin-1, Greek and Cyrillic blocks change case by a fixed distance.
static std::string ChangeCase(std::string_view text, bool upper) {
  std::string out(text);
  for (size_t i = 0; i < out.size(); ++i) {
    uint8_t c = out[i];
    if (c < 0x80) {
      out[i] = static_cast<char>(upper ? toupper(c) : tolower(c));
    } else if (i + 1 < out.size() && c >= 0xc3 && c <= 0xd1) {
      uint32_t u = (c & 0x1f) << 6 | (out[i + 1] & 0x3f);
      if (upper) {
        if ((u >= 0xe0 && u <= 0xfe && u != 0xf7) || (u >= 0x3b1 && u <= 0x3c9 && u != 0x3c2) ||
            (u >= 0x430 && u <= 0x44f))
          u -= 32;
        else if (u >= 0x450 && u <= 0x45f)
          u -= 80;
      } else {
        if ((u >= 0xc0 && u <= 0xde && u != 0xd7) || (u >= 0x391 && u <= 0x3a9) || (u >= 0x410 && u <= 0x42f))
          u += 32;
        else if (u >= 0x400 && u <= 0x40f)
          u += 80;
      }
      out[i] = static_cast<char>(0xc0 | u >> 6);
      out[++i] = static_cast<char>(0x80 | (u & 0x3f));
    }
  }
  return out;
}
std::string Upper(std::string_view text) { return ChangeCase(text, true); }
std::string Lower(std::string_view text) { return ChangeCase(text, false); }

}  // namespace tervak::standin

// Values as they travel and as the tables store them: every scalar but text keeps its wire form, whose bytes
// sort like the values, so nothing is lost and SQLite compares, groups and indexes them as they are.
//
//   NUMBER     exponent byte, then base-100 digits (+1; negative: 101 - digit and a closing 102)
//   DATE       century + 100, year of century + 100, month, day, hour + 1, minute + 1, second + 1
//   TIMESTAMP  DATE, nanoseconds (4, big endian); with time zone, in UTC: hour + 20, minute + 60
//   INTERVAL   year or day + 80000000 (4), then month + 60, or hour, minute, second + 60, nanoseconds +
//   80000000
#pragma once

#include <array>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

namespace tervak::standin {

// An error as the client sees it. `position` counts from 0 in the statement's text.
struct OraError : std::runtime_error {
  OraError(int code, const std::string& text, int position = 0);
  int code;
  int position;
};
// The standard text of an error code, without the code.
std::string ErrorText(int code);
[[noreturn]] void Raise(int code, int position = 0);
[[noreturn]] void RaiseNamed(int code, const std::string& name, int position = 0);

enum class Kind {
  Null,  // the type of NULL: goes with everything
  Varchar,
  Char,
  Number,
  Date,
  Timestamp,
  TimestampTz,
  TimestampLtz,
  IntervalYm,
  IntervalDs,
  Raw,
  BinaryFloat,
  BinaryDouble,
  Long,
  LongRaw,
  Clob,
  Blob,
  Bfile,
  Xml,     // its text, in UTF-8
  Object,  // objects and collections; see objects.h
  Any,     // ANYDATA: an object of the value's type name and its bytes
  Ref,     // length of the rest (2), 0208, the row's id (16), the table's (16)
  Rowid,
  Cursor,
  Boolean,
  Table  // a PL/SQL table
};

struct Type {
  Kind kind = Kind::Null;
  int chars = 0;      // text: characters; RAW: bytes
  int precision = 0;  // NUMBER, intervals
  int scale = 0;      // NUMBER (-127 without precision); fraction digits of time stamps and intervals
  bool national = false;
  bool binary = false;  // XMLTYPE: stored as binary XML
  bool nullable = true;
  int object = 0;  // the type's id in the catalogue

  bool IsText() const {
    return kind == Kind::Varchar || kind == Kind::Char || kind == Kind::Long || kind == Kind::Rowid;
  }
  bool IsStamp() const { return kind >= Kind::Timestamp && kind <= Kind::TimestampLtz; }
  bool IsLob() const { return kind == Kind::Clob || kind == Kind::Blob || kind == Kind::Bfile; }
  bool IsObject() const { return kind == Kind::Xml || kind == Kind::Object || kind == Kind::Any; }
  int Bytes() const;
};
Type TextType(int chars);
Type NumberType(int precision = 0, int scale = -127);
Type TypeOf(Kind kind);
// As ALL_TAB_COLUMNS.DATA_TYPE has it.
std::string TypeName(const Type& type);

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

struct Moment {
  int year = 1, month = 1, day = 1, hour = 0, minute = 0, second = 0;
  int nanos = 0;
  int zone = 0;    // minutes east of UTC
  int region = 0;  // the zone's number, when it has a name

  static Moment FromWire(std::string_view bytes);  // zoned values come out in their own zone
  static Moment FromSeconds(int64_t sinceEpoch);
  Moment At(int minutes, int itsRegion = 0) const;  // the same instant in another zone
  static Moment Now();
  std::string Date() const;
  std::string Stamp() const;
  std::string Zoned() const;
  int64_t Days() const;  // since 1970-01-01
  int64_t Seconds() const { return Days() * 86400 + hour * 3600 + minute * 60 + second; }
  void Check() const;  // raises for an impossible date
};
int DaysInMonth(int year, int month);

struct Interval {     // all parts share the sign
  int64_t major = 0;  // months, or seconds
  int nanos = 0;
  static Interval Ym(std::string_view wire);
  static Interval Ds(std::string_view wire);
  std::string YmWire() const;
  std::string DsWire() const;
};

// BINARY_DOUBLE and BINARY_FLOAT: big endian, the sign bit inverted, or all bits of a negative value.
std::string DoubleWire(double value);
std::string FloatWire(float value);
double FromDoubleWire(std::string_view bytes);  // by length

// Format models.
std::string FormatMoment(const Moment& moment, std::string_view model);
Moment ParseMoment(std::string_view text, std::string_view model);
std::string FormatNumber(const Decimal& number, std::string_view model);
Decimal ParseNumber(std::string_view text, std::string_view model);
std::string FormatInterval(std::string_view wire);  // +01-02 or +03 04:05:06.000000
std::string ParseIntervalYm(std::string_view text);
std::string ParseIntervalDs(std::string_view text);

// UTF-8.
size_t CharCount(std::string_view text);
size_t CharOffset(std::string_view text, size_t chars);  // byte position of a character
std::string Utf16(std::string_view utf8);                // big endian
std::string Utf8(std::string_view utf16BigEndian);
std::string Upper(std::string_view text);  // ASCII and Latin letters
std::string Lower(std::string_view text);

}  // namespace tervak::standin

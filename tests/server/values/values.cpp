#include "server/values/values.h"

#include <algorithm>
#include <cstring>

namespace tervak::standin {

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
std::string RealWire(double value, Kind kind) {
  return kind == Kind::BinaryDouble ? DoubleWire(value) : FloatWire(static_cast<float>(value));
}
double FromDoubleWire(std::string_view b) {
  if (b.size() == 4) return FloatOf<float, uint32_t>(b);
  if (b.size() != 8) Raise(1722);
  return FloatOf<double, uint64_t>(b);
}

}  // namespace tervak::standin

// Values as they travel and as the tables store them: every scalar but text keeps its wire form, whose bytes
// sort like the values, so nothing is lost and SQLite compares, groups and indexes them as they are. Numbers and
// dates have headers of their own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "server/values/decimal.h"
#include "server/values/errors.h"
#include "server/values/moment.h"
#include "server/values/text.h"

namespace tervak::standin {

using Datum = std::optional<std::string>;  // none: null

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

inline bool IsText(Kind k) {
  return k == Kind::Varchar || k == Kind::Char || k == Kind::Long || k == Kind::Rowid;
}
inline bool IsStamp(Kind k) { return k >= Kind::Timestamp && k <= Kind::TimestampLtz; }
inline bool IsMoment(Kind k) { return k == Kind::Date || IsStamp(k); }
inline bool IsInterval(Kind k) { return k == Kind::IntervalYm || k == Kind::IntervalDs; }
inline bool IsFloat(Kind k) { return k == Kind::BinaryFloat || k == Kind::BinaryDouble; }

struct Type {
  Kind kind = Kind::Null;
  int chars = 0;      // text: characters; RAW: bytes
  int precision = 0;  // NUMBER, intervals
  int scale = 0;      // NUMBER (-127 without precision); fraction digits of time stamps and intervals
  bool national = false;
  bool binary = false;  // XMLTYPE: stored as binary XML
  bool nullable = true;
  int object = 0;  // the type's id in the catalogue

  bool IsText() const { return standin::IsText(kind); }
  bool IsStamp() const { return standin::IsStamp(kind); }
  bool IsLob() const { return kind == Kind::Clob || kind == Kind::Blob || kind == Kind::Bfile; }
  bool IsObject() const { return kind == Kind::Xml || kind == Kind::Object || kind == Kind::Any; }
  int Bytes() const;
};
struct Typed {
  Datum value;
  Type type;
};
Type TextType(int chars);
Type NumberType(int precision = 0, int scale = -127);
Type TypeOf(Kind kind);
// As ALL_TAB_COLUMNS.DATA_TYPE has it.
std::string TypeName(const Type& type);

// BINARY_DOUBLE and BINARY_FLOAT: big endian, the sign bit inverted, or all bits of a negative value.
std::string DoubleWire(double value);
std::string FloatWire(float value);
std::string RealWire(double value, Kind kind);  // as one of them
double FromDoubleWire(std::string_view bytes);  // by length

}  // namespace tervak::standin

// Reading data types.
#include <map>

#include "server/language/parser.h"

namespace tervak::standin {

// ( n [CHAR | BYTE] )
int Parser::ParseSize(int missing) {
  if (!Accept("(")) return missing;
  const int value = Integer();
  if (!Accept("CHAR")) Accept("BYTE");
  Expect(")", 907);
  return value;
}

// What a type's first word says; the rest of the text depends on the family.
struct Parser::TypeWord {
  enum Family {
    Plain,     // the type as it is
    Sized,     // text and RAW; `size` when none is given
    Decimals,  // NUMBER and its like: precision and scale
    Binary,    // FLOAT: binary digits, `size` when none are given
    Whole,     // INTEGER and its like
    Stamp,
    Span  // INTERVAL
  } family;
  Kind kind;
  int size = 0, plsqlSize = 0;

  static const TypeWord* Find(const std::string& word) {
    constexpr int kLongest = 32767;
    static const std::map<std::string_view, TypeWord> words = {
        {"VARCHAR2", {Sized, Kind::Varchar, 0, kLongest}},
        {"VARCHAR", {Sized, Kind::Varchar, 0, kLongest}},
        {"NVARCHAR2", {Sized, Kind::Varchar, 0, kLongest}},
        {"STRING", {Sized, Kind::Varchar, 0, kLongest}},
        {"CHAR", {Sized, Kind::Char, 1, 1}},
        {"CHARACTER", {Sized, Kind::Char, 1, 1}},
        {"NCHAR", {Sized, Kind::Char, 1, 1}},
        {"RAW", {Sized, Kind::Raw, 2000, kLongest}},
        {"NUMBER", {Decimals, Kind::Number}},
        {"NUMERIC", {Decimals, Kind::Number}},
        {"DECIMAL", {Decimals, Kind::Number}},
        {"DEC", {Decimals, Kind::Number}},
        {"INTEGER", {Whole, Kind::Number}},
        {"INT", {Whole, Kind::Number}},
        {"SMALLINT", {Whole, Kind::Number}},
        {"PLS_INTEGER", {Whole, Kind::Number}},
        {"BINARY_INTEGER", {Whole, Kind::Number}},
        {"NATURAL", {Whole, Kind::Number}},
        {"POSITIVE", {Whole, Kind::Number}},
        {"SIMPLE_INTEGER", {Whole, Kind::Number}},
        {"FLOAT", {Binary, Kind::Number, 126}},
        {"DOUBLE", {Binary, Kind::Number, 126}},
        {"REAL", {Binary, Kind::Number, 63}},
        {"DATE", {Plain, Kind::Date}},
        {"TIMESTAMP", {Stamp, Kind::Timestamp}},
        {"INTERVAL", {Span, Kind::IntervalDs}},
        {"LONG", {Plain, Kind::Long}},
        {"BINARY_FLOAT", {Plain, Kind::BinaryFloat}},
        {"BINARY_DOUBLE", {Plain, Kind::BinaryDouble}},
        {"CLOB", {Plain, Kind::Clob}},
        {"NCLOB", {Plain, Kind::Clob}},
        {"BLOB", {Plain, Kind::Blob}},
        {"BFILE", {Plain, Kind::Bfile}},
        {"XMLTYPE", {Plain, Kind::Xml}},
        {"ANYDATA", {Plain, Kind::Any}},
        {"ROWID", {Plain, Kind::Rowid}},
        {"UROWID", {Plain, Kind::Rowid}},
        {"BOOLEAN", {Plain, Kind::Boolean}},
        {"SYS_REFCURSOR", {Plain, Kind::Cursor}}};
    auto found = words.find(word);
    return found == words.end() ? nullptr : &found->second;
  }
};

Type Parser::ParseType(std::string* like, bool* row) {
  const int at = Peek().position;
  std::string name = Identifier(902);
  if (name == "NATIONAL") name = "N" + Identifier(902);
  if (name == "SYS" && (Is(". XMLTYPE") || Is(". ANYDATA"))) Take(), name = Take().text;
  const TypeWord* word = TypeWord::Find(name);
  if (!word) return like ? ParseNamedType(name, like, row) : (Raise(902, at), Type());
  Type t = TypeOf(word->kind);
  switch (word->family) {
    case TypeWord::Plain:
      if (t.kind == Kind::Long && Accept("RAW")) t.kind = Kind::LongRaw;
      break;
    case TypeWord::Sized:
      t.chars = ParseSize(FPlsql ? word->plsqlSize : word->size);
      if (t.kind == Kind::Varchar && t.chars == 0) Raise(906, at);
      if (t.kind == Kind::Varchar && t.chars > 32767) Raise(910, at);
      break;
    case TypeWord::Decimals:
      return ParseNumber(name);
    case TypeWord::Binary:
      if (name == "DOUBLE") Accept("PRECISION");
      return NumberType(ParseSize(word->size), -127);
    case TypeWord::Whole:
      return NumberType(38, 0);
    case TypeWord::Stamp:
      return ParseTimestamp();
    case TypeWord::Span:
      return ParseIntervalType();
  }
  t.national = name[0] == 'N';  // NCHAR, NVARCHAR2, NCLOB
  return t;
}

Type Parser::ParseNumber(const std::string& name) {
  if (!Accept("(")) return name == "NUMBER" ? NumberType() : NumberType(38, 0);
  Type t = NumberType(Accept("*") ? 38 : Integer(), 0);
  if (Accept(",")) {
    const int sign = Accept("-") ? -1 : 1;
    t.scale = Integer() * sign;
  }
  Expect(")", 907);
  return t;
}

Type Parser::ParseTimestamp() {
  Type t = TypeOf(Kind::Timestamp);
  t.scale = ParseSize(6);
  if (Accept("WITH TIME ZONE")) t.kind = Kind::TimestampTz;
  if (Accept("WITH LOCAL TIME ZONE")) t.kind = Kind::TimestampLtz;
  return t;
}

Type Parser::ParseIntervalType() {
  const bool years = Accept("YEAR");
  if (!years) Expect("DAY");
  Type t = TypeOf(years ? Kind::IntervalYm : Kind::IntervalDs);
  t.precision = ParseSize(2);
  Expect("TO");
  Take();
  if (!years) t.scale = ParseSize(6);
  return t;
}

// T.C%TYPE, T%ROWTYPE, REF t, or a type that was created or declared.
Type Parser::ParseNamedType(std::string name, std::string* like, bool* row) {
  if (name == "REF" && (Peek().kind == Token::Name || Peek().kind == Token::Quoted)) {
    *like = Identifier(902);
    if (Accept(".")) *like += "." + Identifier(902);
    return TypeOf(Kind::Ref);
  }
  while (Accept(".")) name += "." + Identifier(902);
  *like = name;
  if (!Accept("%")) return {};
  std::string what = Identifier(902);
  if (what == "ROWTYPE")
    *row = true;
  else if (what == "TYPE")
    *like += "%";
  else
    Fail(902);
  return {};
}

}  // namespace tervak::standin

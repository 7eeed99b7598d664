// Descriptions and rows.
//
//   description  10, identity, then: longest row, columns, a byte when there are any, the columns, a date, 4 ints,
//                from level 5 a text
//   column       type, flags, precision (bytes), scale (a byte, or 80 + n and n bytes when negative), size, array
//                size, flags, object id (text), version, character set, form (byte), characters, from level 8
//                collation, null allowed, length of the name (bytes), name, schema, type name (texts), position,
//                from 6 flags, from 17 domain schema and name (texts), from 20 annotations, from 24 a vector's
//                dimensions, format and flags (bytes)
//   row header   06, flags (byte), columns, iteration, rows wanted, buffer length, bit vector, ROWID (texts)
//   bit vector   15, columns sent, a bit for each column of the next row: clear when it repeats its value
//   row          07, the values
//   LOB          length of the locator (0: null), [characters or bytes, chunk size, [of a CLOB 1, character set,
//                form (byte);] data,] locator
#include <algorithm>

#include "server/session/messages.h"
#include "server/session/session.h"
#include "server/values/bytes.h"
#include "server/values/objects.h"
#include "server/values/rowid.h"
#include "server/values/zones.h"

namespace tervak::standin {

namespace {

// The first row with a kind says how it is described; clients may name the others as well.
constexpr struct {
  WireType type;
  Kind kind;
} kTypes[] = {{kVarchar, Kind::Varchar},
              {kVarchar, Kind::Null},
              {kString, Kind::Varchar},
              {kVarcharWithLength, Kind::Varchar},
              {kChar, Kind::Char},
              {kNumber, Kind::Number},
              {kInteger, Kind::Number},
              {kVarnum, Kind::Number},
              {kDate, Kind::Date},
              {kTimestamp, Kind::Timestamp},
              {kTimestampTz, Kind::TimestampTz},
              {kTimestampLtz, Kind::TimestampLtz},
              {kIntervalYm, Kind::IntervalYm},
              {kIntervalDs, Kind::IntervalDs},
              {kRaw, Kind::Raw},
              {kBinaryFloat, Kind::BinaryFloat},
              {kBinaryDouble, Kind::BinaryDouble},
              {kLong, Kind::Long},
              {kLongRaw, Kind::LongRaw},
              {kClob, Kind::Clob},
              {kBlob, Kind::Blob},
              {kBfile, Kind::Bfile},
              {kObject, Kind::Object},
              {kObject, Kind::Xml},
              {kObject, Kind::Any},
              {kXml, Kind::Object},
              {kRef, Kind::Ref},
              {kRowidColumn, Kind::Rowid},
              {kRowidText, Kind::Rowid},
              {kUrowid, Kind::Rowid},
              {kCursor, Kind::Cursor},
              {kBoolean, Kind::Boolean}};

constexpr int64_t kLobWithRow = 0x2000000;
constexpr int kChunkSize = 8132;
constexpr int kCollation = 0x3ffe;
constexpr int kDatabaseCharset = 873, kNationalCharset = 2000, kLatin1 = 31;

int TypeCode(Kind k) {
  for (auto& t : kTypes)
    if (t.kind == k) return t.type;
  Raise(3115);
}

bool HasCharset(const Type& t) {
  return t.kind == Kind::Varchar || t.kind == Kind::Char || t.kind == Kind::Long || t.kind == Kind::Clob;
}

}  // namespace

Kind KindOf(int type) {
  for (auto& t : kTypes)
    if (t.type == type) return t.kind;
  Raise(3115);
}

Type Session::Buffer::AsType() const {
  Type t = standin::TypeOf(KindOf(type));
  if (t.IsText() || t.kind == Kind::Raw) t.chars = std::max(size, 1);
  t.national = form == 2;
  t.object = object;
  if (t.kind == Kind::Object && object <= 0) t.kind = object ? Kind::Any : Kind::Xml;
  return t;
}

void Session::PutDescription(const std::vector<Column>& columns, bool whole) {
  Wire& w = FWire;
  std::string now = Moment::Now().Date();
  if (whole) w.PutBytes(RandomBytes(16) + now);
  int longest = 0;
  for (auto& c : columns) longest += c.type.Bytes();
  w.PutInt(longest);
  w.PutInt(static_cast<int64_t>(columns.size()));
  if (!columns.empty()) w.PutByte(0x39);
  int position = 0;
  for (auto& c : columns) PutColumn(c, position++);
  w.PutText(now);
  for (int64_t v : {1, 2, 8168, 0}) w.PutInt(v);
  if (FLevel >= 5) w.PutText("");
}

void Session::PutColumn(const Column& c, int position) {
  Wire& w = FWire;
  const Type& t = c.type;
  int code = TypeCode(t.kind);
  if (!FTypes.count(code))
    throw OraError(3115, ErrorText(3115) + " (column of type " + std::to_string(code) + ")");
  // Which of the two numbers XMLTYPE has for such clients is open.
  if (t.kind == Kind::Xml && FLevel >= 11) code = kXml;
  const bool text = HasCharset(t);
  w.PutByte(code);
  w.PutByte(text ? 0x80 : 0);
  w.PutByte(t.kind == Kind::Number || t.kind == Kind::IntervalYm || t.kind == Kind::IntervalDs ? t.precision
                                                                                               : 0);
  int scale = t.kind == Kind::Number || t.IsStamp() || t.kind == Kind::IntervalDs ? t.scale : 0;
  // Of time stamps and intervals some servers may send it as an int; the recorded ones had none.
  const bool scaleAsInt = t.kind != Kind::Number && (FLevel == 11 || FLevel == 12);
  if (scaleAsInt || scale < 0)
    w.PutInt(scale);
  else
    w.PutByte(scale);
  w.PutInt(t.kind == Kind::Date ? 1 : t.Bytes());
  w.PutInt(0);
  w.PutInt(0);
  const bool isObject = t.IsObject() || t.kind == Kind::Ref;
  ObjectPtr type = t.object > 0 ? FDatabase->Current()->ById(t.object) : nullptr;
  w.PutText(isObject ? TypeId(t.object) : "");
  w.PutInt(isObject);
  w.PutInt(text ? (t.national ? FOptions.singleByte ? 871 : kNationalCharset : kDatabaseCharset) : 0);
  w.PutByte(text ? (t.national ? 2 : 1) : 0);
  w.PutInt(t.kind == Kind::Varchar || t.kind == Kind::Char ? t.chars : 0);
  if (FLevel >= 8 || (FLevel == 7 && FOptions.columnsAsLater)) w.PutInt(text ? kCollation : 0);
  w.PutByte(t.nullable);
  w.PutByte(static_cast<int>(std::min<size_t>(c.name.size(), 255)));
  w.PutText(c.name);
  w.PutText(type ? type->owner : isObject ? "SYS" : "");
  w.PutText(type ? type->name : t.kind == Kind::Any ? "ANYDATA" : isObject ? "XMLTYPE" : "");
  w.PutInt(position);
  if (FLevel >= 6) w.PutInt(0);
  if (FLevel >= 17) w.PutText(""), w.PutText("");
  if (FLevel >= 20) w.PutInt(0);
  if (FLevel >= 24) w.PutInt(0), w.PutByte(0), w.PutByte(0);
}

// Row header, rows, and in `end` whether there are more.
void Session::PutRows(Cursor& c, int64_t most, bool bitVectors, End& end) {
  Wire& w = FWire;
  const auto& columns = c.rows->columns;
  const size_t n = columns.size();
  bitVectors = bitVectors && FCap15 & 0x20;
  w.PutByte(mRowHeader);
  w.PutByte(0x22);
  w.PutInt(static_cast<int64_t>(n));
  w.PutInt(0);
  w.PutInt(std::min<int64_t>(most, 0x7fffffff));
  w.PutInt(0), w.PutText(""), w.PutText("");
  end.largeValues = std::any_of(columns.begin(), columns.end(),
                                [](auto& k) { return k.type.IsLob() || k.type.IsObject(); });
  std::string bits((n + 7) / 8, '\0');
  std::vector<std::string_view> cells(n);  // empty: null, as no other value is
  for (int64_t i = 0; i < most && NextRow(c, end); ++i) {
    FailAfterRow();
    for (size_t k = 0; k < n; ++k) cells[k] = c.rows->Bytes(static_cast<int>(k));
    size_t repeated = bitVectors ? MarkRepeated(c, cells, bits) : 0;
    // With a LOB the vector comes with each row from the third on.
    if (repeated || (bitVectors && end.largeValues && i >= 2)) {
      w.PutByte(mBitVector);
      w.PutInt(static_cast<int64_t>(n - repeated));
      w.PutRaw(bits);
    }
    w.PutByte(mValues);
    for (size_t k = 0; k < n; ++k) {
      if (repeated && !(bits[k / 8] & 1 << (k % 8))) continue;
      PutValue(columns[k], k < c.defines.size() ? &c.defines[k] : nullptr, cells[k]);
    }
    w.FlushWhenLarge();
  }
}

// False when there is none, with the reason in `end`.
bool Session::NextRow(Cursor& c, End& end) {
  try {
    if (c.rows->Next()) {
      end.rows = c.rows->fetched;
      return true;
    }
    end.rows = c.rows->fetched;
    end.error = 1403;
    end.text = OraError(1403, ErrorText(1403)).what();
  } catch (const OraError& e) {
    end.error = e.code;
    end.text = e.what();
    c.rows.reset();
    if (e.code == 1013 && FWire.BreakPending()) MarkerExchange();
  }
  c.ended = true;
  return false;
}

// Sets the bits of the cells that differ from the row before and counts the others.
size_t Session::MarkRepeated(Cursor& c, const std::vector<std::string_view>& cells, std::string& bits) {
  size_t repeated = 0;
  const bool first = c.last.empty();
  c.last.resize(cells.size());
  std::fill(bits.begin(), bits.end(), '\0');
  for (size_t k = 0; k < cells.size(); ++k) {
    if (!first && c.last[k] == cells[k] && !c.rows->columns[k].type.IsLob() &&
        c.rows->columns[k].type.kind != Kind::Cursor) {
      ++repeated;
      continue;
    }
    c.last[k].assign(cells[k]);
    bits[k / 8] = static_cast<char>(bits[k / 8] | 1 << (k % 8));
  }
  return repeated;
}

// The faults that strike in the middle of an answer.
void Session::FailAfterRow() {
  int64_t sent = ++FRowsSent;
  if (FFaults.cutAfterRows >= 0 && sent > FFaults.cutAfterRows) {
    FWire.Flush();
    throw Disconnected("cut off on request");
  }
  if (FFaults.garblePacketAfterRow >= 0 && sent > FFaults.garblePacketAfterRow) {
    FWire.Out().assign("\xee\xff\xee\xff", 4);
    FWire.Flush();
    throw Disconnected("garbled on request");
  }
}

void Session::PutRowid(std::string_view text) {
  const RowAddress a(text);
  FWire.PutInt(a.object), FWire.PutInt(a.file);
  FWire.PutByte(0);
  FWire.PutInt(a.block), FWire.PutInt(a.row);
}

// The form that a logical ROWID has: 01, object (4), file (2), block (4), row (2).
std::string Session::LogicalRowid(std::string_view text) const {
  const RowAddress a(text);
  return '\1' + Big(a.object, 4) + Big(a.file, 2) + Big(a.block, 4) + Big(a.row, 2);
}

void Session::PutValue(const Column& column, const Buffer* define, std::string_view v) {
  const bool null = v.empty();
  const Type& t = column.type;
  switch (t.kind) {
    case Kind::Null:
      return;
    case Kind::Varchar:
    case Kind::Char:
      if (t.chars == 0) return;  // described with size 0: always null, nothing is sent
      return PutScalar(t, define, v);
    case Kind::Timestamp:
    case Kind::TimestampLtz: {
      // WITH LOCAL TIME ZONE goes out in the database's zone, in which it is stored.
      const bool whole = v.size() == 11 && v.substr(7) == std::string_view("\0\0\0\0", 4);
      return PutPlain(whole ? v.substr(0, 7) : v);
    }
    case Kind::Long:
    case Kind::LongRaw:
      return PutLong(v);
    case Kind::Rowid:
      FWire.PutByte(null ? 0 : 13);
      return null ? void() : PutRowid(v);
    case Kind::Clob:
    case Kind::Blob:
    case Kind::Bfile:
      return PutLob(t, define, v);
    case Kind::Cursor: {
      const Select* query;
      v.copy(reinterpret_cast<char*>(&query), sizeof query);
      const BindNames none;
      return PutCursor(FEngine->Open(FEngine->Translate(*query, none), none, nullptr));
    }
    case Kind::Xml:
    case Kind::Object:
    case Kind::Any:
      return PutObject(t, v);
    case Kind::Boolean:
    case Kind::Table:
      Raise(3115);
    default:
      return PutScalar(t, define, v);
  }
}

void Session::PutPlain(std::string_view v) { v.empty() ? FWire.PutNull() : FWire.PutBytes(v); }

// As the client wants it.
void Session::PutScalar(const Type& t, const Buffer* define, std::string_view v) {
  if (v.empty()) return FWire.PutNull();
  if (t.national && !FOptions.singleByte) return FWire.PutBytes(Utf16(v));
  const Kind as = define ? KindOf(define->type) : t.kind;
  if (as != t.kind && !(t.IsText() && (as == Kind::Varchar || as == Kind::Char)))
    return FWire.PutBytes(ConvertValue(v, t.kind, as, *FEngine));
  if (t.kind == Kind::TimestampTz && FOptions.localZones) return FWire.PutBytes(LocalForm(v));
  FWire.PutBytes(v);
}

// With an indicator and an error number behind it.
void Session::PutLong(std::string_view v) {
  PutPlain(v);
  FWire.PutInt(v.empty() ? -1 : 0);
  FWire.PutInt(v.empty() ? 1405 : 0);
}

// What comes with the locator is what the client asked for; without a define, servers from 18 on tell the length.
void Session::PutLob(const Type& t, const Buffer* define, std::string_view v) {
  Wire& w = FWire;
  const bool clob = t.kind == Kind::Clob, file = t.kind == Kind::Bfile;
  const Kind as = define ? KindOf(define->type) : t.kind;
  if (!file && (as == Kind::Long || as == Kind::LongRaw)) {
    const std::string data = v.empty() ? "" : FEngine->lobs->Read(v, 0, FEngine->lobs->Size(v));
    return PutLong(clob ? Utf8(data) : data);
  }
  if (v.empty()) return w.PutInt(0);
  const std::string locator = Locator(v, t.kind);
  w.PutInt(static_cast<int64_t>(locator.size()));
  if (file) return w.PutBytes(locator);
  if (define ? define->more & kLobWithRow : FLevel >= 11) {
    int64_t size = FEngine->lobs->Size(v);
    w.PutInt(clob ? size / 2 : size);
    w.PutInt(kChunkSize);
    if (define && define->prefetch > 0) {
      std::string data = FEngine->lobs->Read(v, 0, static_cast<int64_t>(define->prefetch) * (clob ? 2 : 1));
      const bool narrow = clob && FOptions.singleByte;
      if (clob) w.PutByte(1), w.PutInt(narrow ? kLatin1 : kNationalCharset), w.PutByte(t.national ? 2 : 1);
      w.PutBytes(narrow ? Latin1(data) : data);
    }
  }
  w.PutBytes(locator);
}

void Session::PutCursor(std::shared_ptr<Rows> rows) {
  FWire.PutByte(1);
  PutDescription(rows ? rows->columns : std::vector<Column>(), false);
  if (!rows) return FWire.PutInt(0);
  Cursor& c = NewCursor();
  c.rows = std::move(rows);
  FWire.PutInt(c.id);
}

void Session::PutDirections(const std::vector<int>& directions, int64_t iterations) {
  Wire& w = FWire;
  w.PutByte(mDirections);
  w.PutByte(5);
  w.PutInt(static_cast<int64_t>(directions.size()));
  w.PutInt(0);
  w.PutInt(iterations);
  w.PutInt(0), w.PutInt(0), w.PutInt(0);
  for (int d : directions) w.PutByte(d);
}

static constexpr int kIndicators = 1;  // flag of a bind

// An output value and, when the bind has indicators, an int after it: 0, or the full length of a value that was cut.
void Session::PutOut(const Buffer& b, const BindValue& bind, const Datum& item, bool cut) {
  if (bind.type.kind == Kind::Cursor) {
    PutCursor(bind.cursor);
    return FWire.PutInt(0);
  }
  Datum v = item;
  if (bind.type.kind == Kind::Boolean) {
    v ? FWire.PutBytes(*v == "1" ? "\x01\x01" : std::string_view("\x01\0", 2)) : FWire.PutNull();
    return FWire.PutInt(0);
  }
  if (bind.type.kind == Kind::Rowid) {
    v ? FWire.PutBytes(*v) : FWire.PutNull();
    return FWire.PutInt(0);
  }
  int64_t full = 0;
  bool text = bind.type.IsText();
  if (v && (text || bind.type.kind == Kind::Raw)) {
    size_t size = b.form == 2 && !FOptions.singleByte ? Utf16(*v).size() : v->size();
    if (size > static_cast<size_t>(b.size)) {
      if (!cut) throw OraError(6502, "PL/SQL: numeric or value error: character string buffer too small");
      full = static_cast<int64_t>(size);
      size_t keep = b.size;
      while (text && keep > 0 && ((*v)[keep] & 0xc0) == 0x80) --keep;
      v->resize(keep);
    }
  }
  Column c{"OUT", bind.type, ""};
  if (bind.type.kind == Kind::Long || bind.type.kind == Kind::LongRaw) {
    v ? FWire.PutBytes(*v) : FWire.PutNull();
  } else {
    PutValue(c, nullptr, v ? std::string_view(*v) : std::string_view());
  }
  if (b.flags & kIndicators) FWire.PutInt(full);
}

}  // namespace tervak::standin

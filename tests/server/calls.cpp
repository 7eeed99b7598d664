// The calls of a session: execute, fetch, LOBs, and what ends every answer.
#include <algorithm>
#include <cstring>

#include "server/objects.h"
#include "server/session.h"

namespace tervak::standin {

namespace {

enum WireType {
  kVarchar = 1,
  kNumber = 2,
  kLong = 8,
  kRowidColumn = 11,
  kDate = 12,
  kRaw = 23,
  kLongRaw = 24,
  kChar = 96,
  kBinaryFloat = 100,
  kBinaryDouble = 101,
  kCursor = 102,
  kObject = 109,
  kClob = 112,
  kBlob = 113,
  kBfile = 114,
  kTimestamp = 180,
  kTimestampTz = 181,
  kIntervalYm = 182,
  kIntervalDs = 183,
  kUrowid = 208,
  kTimestampLtz = 231,
  kBoolean = 252
};

int TypeCode(Kind k) {
  switch (k) {
    case Kind::Null:
    case Kind::Varchar:
      return kVarchar;
    case Kind::Char:
      return kChar;
    case Kind::Number:
      return kNumber;
    case Kind::Date:
      return kDate;
    case Kind::Timestamp:
      return kTimestamp;
    case Kind::TimestampTz:
      return kTimestampTz;
    case Kind::TimestampLtz:
      return kTimestampLtz;
    case Kind::IntervalYm:
      return kIntervalYm;
    case Kind::IntervalDs:
      return kIntervalDs;
    case Kind::Raw:
      return kRaw;
    case Kind::BinaryFloat:
      return kBinaryFloat;
    case Kind::BinaryDouble:
      return kBinaryDouble;
    case Kind::Long:
      return kLong;
    case Kind::LongRaw:
      return kLongRaw;
    case Kind::Clob:
      return kClob;
    case Kind::Blob:
      return kBlob;
    case Kind::Bfile:
      return kBfile;
    case Kind::Xml:
    case Kind::Object:
    case Kind::Any:
      return kObject;
    case Kind::Rowid:
      return kRowidColumn;
    case Kind::Cursor:
      return kCursor;
    default:
      Raise(3115);
  }
}

Kind KindOf(int type) {
  switch (type) {
    case kVarchar:
    case 5:
    case 9:
      return Kind::Varchar;
    case kChar:
      return Kind::Char;
    case kNumber:
    case 3:
    case 6:
      return Kind::Number;
    case kDate:
      return Kind::Date;
    case kTimestamp:
      return Kind::Timestamp;
    case kTimestampTz:
      return Kind::TimestampTz;
    case kTimestampLtz:
      return Kind::TimestampLtz;
    case kIntervalYm:
      return Kind::IntervalYm;
    case kIntervalDs:
      return Kind::IntervalDs;
    case kRaw:
      return Kind::Raw;
    case kBinaryFloat:
      return Kind::BinaryFloat;
    case kBinaryDouble:
      return Kind::BinaryDouble;
    case kLong:
      return Kind::Long;
    case kLongRaw:
      return Kind::LongRaw;
    case kClob:
      return Kind::Clob;
    case kBlob:
      return Kind::Blob;
    case kBfile:
      return Kind::Bfile;
    case kObject:
      return Kind::Object;
    case kRowidColumn:
    case 104:
    case kUrowid:
      return Kind::Rowid;
    case kCursor:
      return Kind::Cursor;
    case kBoolean:
      return Kind::Boolean;
    default:
      Raise(3115);
  }
}

constexpr int64_t kLobWithRow = 0x2000000;

}  // namespace

Type Session::Buffer::AsType() const {
  Type t = standin::TypeOf(KindOf(type));
  if (t.IsText() || t.kind == Kind::Raw) t.chars = std::max(size, 1);
  t.national = form == 2;
  t.object = object;
  if (t.kind == Kind::Object && object <= 0) t.kind = object ? Kind::Any : Kind::Xml;
  return t;
}

// ---- ends

void Session::MarkerExchange() {
  FWire.Out().clear();
  FWire.WritePacket(kMarker, std::string("\x01\0\x01", 3));
  FWire.WritePacket(kMarker, std::string("\x01\0\x02", 3));
  for (;;) {  // what the client was still sending is dropped
    Packet p = FWire.ReadPacket();
    if (p.type == kMarker && p.body.size() == 3 && p.body[2] == 2) break;
  }
  FWire.DropInput();
}

void Session::Fail(const OraError& e, End end) {
  bool early = FPending || !FEngine || e.code == 1013;
  if (FPending || (e.code == 1013 && FWire.BreakPending()) ||
      (early && e.code != 1013 && !FFaults.plainErrors))
    MarkerExchange();
  FPending = false;
  end.error = e.code;
  end.text = e.what();
  end.position = e.position;
  PutEnd(end);
}

void Session::PutStatus() {
  FWire.PutByte(9);
  if (FCap15 & 1) FWire.PutInt(FEngine && FEngine->InTransaction() ? 3 : 1);
  if (FCap16 & 0x10) FWire.PutInt(++FMessages & 0xffff);
}

void Session::PutEnd(const End& e) {
  Wire& w = FWire;
  w.PutByte(4);
  if (FCap15 & 1) w.PutInt(FEngine && FEngine->InTransaction() ? 3 : 1);
  if (FCap16 & 0x10) w.PutInt(++FMessages & 0xffff);
  w.PutInt(e.rows & 0xffffffff);
  w.PutInt(e.error & 0xffff);
  w.PutInt(0), w.PutInt(0);  // array errors
  w.PutInt(e.cursor);
  w.PutInt(e.position);
  w.PutByte(e.kind);
  for (int i = 0; i < 5; ++i) w.PutByte(0);
  if (e.rowid.empty()) {
    for (int i = 0; i < 5; ++i) w.PutByte(0);
  } else {
    PutRowid(e.rowid);
  }
  w.PutInt(0);  // operating-system error
  w.PutByte(0);
  w.PutByte(FSequence);
  w.PutInt(0);
  w.PutInt(e.iterations);
  w.PutInt(0);  // logical ROWID
  // The errors of array DML: codes, rows, texts.
  auto count = static_cast<int64_t>(e.batch.size());
  w.PutInt(count);
  if (count) w.PutByte(1);
  for (auto& b : e.batch) w.PutInt(b.code);
  w.PutInt(count);
  if (count) w.PutByte(1);
  for (auto& b : e.batch) w.PutInt(b.row);
  w.PutInt(count);
  if (count) w.PutByte(1);
  for (auto& b : e.batch) {
    w.PutInt(static_cast<int64_t>(b.text.size()));
    w.PutBytes(b.text);
    w.PutRaw(std::string(2, '\0'));
  }
  if (FLevel >= 7) w.PutInt(e.error), w.PutInt(e.rows);
  if (e.error) w.PutBytes(e.text + "\n");
}

// ---- cursors

Session::Cursor& Session::FindCursor(int64_t id) {
  auto found = FCursors.find(static_cast<int>(id));
  if (found == FCursors.end()) Raise(1001);
  return *found->second;
}

Session::Cursor& Session::NewCursor() {
  if (FCursors.size() >= 300) throw OraError(1000, "maximum open cursors exceeded");
  do FNextCursor = FNextCursor % 60000 + 1;
  while (FCursors.count(FNextCursor));
  auto& c = FCursors[FNextCursor] = std::make_unique<Cursor>();
  c->id = FNextCursor;
  return *c;
}

void Session::Piggyback() {
  int function = FWire.Byte();
  FWire.Byte();
  if (function == 0x69) {
    FWire.Pointer();
    for (int64_t n = FWire.Int(); n > 0; --n) {
      int64_t id = FWire.Int();
      if (!FCursors.erase(static_cast<int>(id))) FLog("-- closed an unknown cursor " + std::to_string(id));
    }
  } else if (function == 0x6b) {
    int64_t id = FWire.Int();
    FWire.Int(), FWire.Int();
    if (id != FId) throw Disconnected("switched to an unknown session");
  } else if (function == 0x60) {
    LobCall(false);
  } else {
    throw Disconnected("unknown piggy-back " + std::to_string(function));
  }
  FPending = false;
}

void Session::Call(int function) {
  if (function == 0x76) return LogonOne();
  if (function == 0x73) return LogonTwo();
  if (!FEngine) throw OraError(1012, "not logged on");
  auto plain = [&](auto action) {
    FPending = false;
    action();
    PutStatus();
  };
  switch (function) {
    case 0x3b:
      return SendVersion();
    case 0x5e:
      return Execute();
    case 0x04:
      return ExecuteAgain(false);
    case 0x4e:
      return ExecuteAgain(true);
    case 0x05:
      return Fetch();
    case 0x60:
      return LobCall(true);
    case 0x0e:
      return plain([&] { FEngine->Commit(); });
    case 0x0f:
      return plain([&] { FEngine->Rollback(); });
    case 0x93:
      return plain([] {});
    case 0x09:
      return plain([&] { FEngine->Commit(); });
    default:
      throw OraError(3001, "unimplemented feature: call " + std::to_string(function));
  }
}

std::vector<Session::Buffer> Session::ReadBuffers(int64_t count) {
  if (count > 65535) throw Disconnected("too many binds");
  std::vector<Buffer> all;
  for (int64_t i = 0; i < count; ++i) {
    Buffer b;
    b.type = FWire.Byte();
    b.flags = FWire.Byte();
    FWire.Byte(), FWire.Byte();
    b.size = static_cast<int>(FWire.Int());
    b.most = static_cast<int>(FWire.Int());
    b.more = FWire.Int();
    std::string typeId = FWire.Text();
    if (b.type == kObject) b.object = TypeOfId(typeId);
    FWire.Int();
    int64_t charset = FWire.Int();
    b.form = FWire.Byte();
    b.prefetch = static_cast<int>(FWire.Int());
    if (FLevel >= 8) FWire.Int();
    KindOf(b.type);
    if (b.type != kBoolean && !FTypes.count(b.type))
      throw OraError(3115, ErrorText(3115) + " (bind of type " + std::to_string(b.type) + ")");
    Kind k = KindOf(b.type);
    bool text = k == Kind::Varchar || k == Kind::Char || k == Kind::Long;
    if (text && (charset != 873 && charset != 871 && charset != 2000))
      throw OraError(3115, ErrorText(3115) + " (character set " + std::to_string(charset) + ")");
    all.push_back(b);
  }
  return all;
}

Datum Session::ReadValue(const Buffer& b) {
  Kind k = KindOf(b.type);
  if (k == Kind::Clob || k == Kind::Blob || k == Kind::Bfile) {
    if (FWire.Int() == 0) return {};
    std::string locator = FWire.Bytes();
    return k == Kind::Bfile ? FileOf(locator) : LobId(locator);
  }
  if (k == Kind::Object) return ReadObject(b.AsType());
  bool null = false;
  std::string v = FWire.Bytes(&null);
  if (null || v.empty()) return {};
  switch (k) {
    case Kind::Number:
      return Decimal::FromWire(v).Wire();
    case Kind::Date:
      return Moment::FromWire(v).Date();
    case Kind::Timestamp:
    case Kind::TimestampLtz:
      return Moment::FromWire(v).Stamp();
    case Kind::TimestampTz:
      return Moment::FromWire(v).Zoned();
    case Kind::Boolean:
      return std::string(v.back() ? "1" : "0");
    case Kind::Cursor:
      return {};
    default:
      if (b.form == 2) return Utf8(v);
      return v;
  }
}

// `07` and a value for each bind, once an iteration. What RETURNING fills is not sent; long values come last.
void Session::ReadValues(const Cursor& c, std::vector<std::vector<BindValue>>& all, int64_t iterations) {
  int longest = FLongStrings ? 32767 : 4000;
  all.resize(iterations);
  for (auto& row : all) {
    row.resize(c.binds.size());
    for (size_t i = 0; i < c.binds.size(); ++i) {
      row[i].type = c.binds[i].AsType();
      row[i].array = c.binds[i].Array();
      row[i].capacity = c.binds[i].most;
    }
    if (c.binds.size() == c.parsed->returned.size()) continue;  // nothing to send
    if (FWire.Byte() != 7) throw Disconnected("bind values expected");
    for (bool late : {false, true})
      for (size_t i = 0; i < c.binds.size(); ++i) {
        const Buffer& b = c.binds[i];
        Kind k = row[i].type.kind;
        bool isLong = b.size > longest && !row[i].type.IsLob() && k != Kind::Cursor;
        if (isLong != late ||
            std::count(c.parsed->returned.begin(), c.parsed->returned.end(), static_cast<int>(i)))
          continue;
        if (!b.Array()) {
          row[i].value = ReadValue(b);
          continue;
        }
        int64_t count = FWire.Int();
        if (count > b.most) throw Disconnected("array longer than announced");
        for (int64_t n = 0; n < count; ++n) row[i].items.push_back(ReadValue(b));
      }
  }
}

void Session::Execute() {
  Wire& w = FWire;
  int64_t options = w.Int(), id = w.Int();
  bool hasText = w.Pointer();
  int64_t textLength = w.Int();
  w.Pointer();
  int64_t vectorSize = w.Int();
  w.Pointer(), w.Pointer();
  w.Int();
  int64_t rows = w.Int();
  w.Int();
  w.Pointer();
  int64_t binds = w.Int();
  for (int i = 0; i < 5; ++i) w.Pointer();
  w.Pointer();
  int64_t defines = w.Int();
  w.Int();
  w.Pointer(), w.Pointer();
  auto skip = [&](std::string_view kinds) {
    for (char k : kinds) k == 'p' ? (void)w.Pointer() : (void)w.Int();
  };
  if (FLevel >= 5) skip("pipii");
  if (FLevel >= 7) skip("pip");
  if (FLevel >= 8) skip("pipip");
  if (FLevel >= 9) skip("pi");
  Cursor* c = nullptr;
  if (hasText) {
    std::string text = FBareTexts ? w.Raw(textLength) : w.Bytes();
    if (static_cast<int64_t>(text.size()) != textLength)
      throw Disconnected("statement length " + std::to_string(textLength) + ", found " +
                         std::to_string(text.size()));
    while (!text.empty() && text.back() == '\0') text.pop_back();
    FLog(text);
    ParsedPtr parsed = Parse(text);
    c = id ? &FindCursor(id) : &NewCursor();
    *c = Cursor();
    c->id = id ? static_cast<int>(id) : FNextCursor;
    c->parsed = parsed;
  } else {
    c = &FindCursor(id);
    if (!c->parsed) Raise(1003);
  }
  FCurrentCursor = c->id;
  FCurrentKind = c->parsed->type;
  std::vector<int64_t> vector;
  for (int64_t i = 0; i < vectorSize; ++i) vector.push_back(w.Int());
  vector.resize(13);
  if (defines) c->defines = ReadBuffers(defines);
  if (binds) c->binds = ReadBuffers(binds);
  bool query = c->parsed->kind == Parsed::Query;
  try {
    RunCursor(*c, static_cast<int>(options), query ? 1 : vector[1], (options & 1) ? rows : vector[1],
              static_cast<int>(vector[9]));
  } catch (const OraError&) {
    if (hasText && !id) FCursors.erase(c->id);  // the client never learns its number
    throw;
  }
}

void Session::ExecuteAgain(bool fetch) {
  int64_t id = FWire.Int(), count = FWire.Int(), options = FWire.Int(), more = FWire.Int();
  Cursor& c = FindCursor(id);
  if (!c.parsed) Raise(1003);
  FCurrentCursor = c.id;
  FCurrentKind = c.parsed->type;
  bool query = c.parsed->kind == Parsed::Query;
  RunCursor(
      c, static_cast<int>(0x20 | (fetch ? 0x40 : 0) | (options & 0x80000) | (more & 1 ? 0x100 : 0) | 0x40000),
      query ? 1 : count, count, 0);
}

void Session::RunCursor(Cursor& c, int options, int64_t iterations, int64_t rows, int flags) {
  const Parsed& p = *c.parsed;
  End end;
  end.cursor = c.id;
  end.kind = p.type;
  bool describeOnly = options & 0x20000;
  if (!describeOnly && p.binds.size() != c.binds.size()) Raise(p.binds.size() > c.binds.size() ? 1008 : 1036);
  std::vector<std::vector<BindValue>> values;
  if (options & 0x20) ReadValues(c, values, std::max<int64_t>(iterations, 1));
  if (FWire.Unread()) {
    FLog("-- " + std::to_string(FWire.Unread()) + " bytes too many in execute");
    throw Disconnected("execute: bytes left over");
  }
  FPending = false;
  BindNames names;
  for (auto& b : c.binds) names.types.push_back(b.AsType());
  if (describeOnly) names.types.resize(std::max(names.types.size(), p.binds.size()), TextType(4000));
  if (p.kind == Parsed::Query) {
    uint64_t version = FDatabase->Current()->version;
    if (c.query.sql.empty() || (options & 1) || c.version != version || c.schema != FEngine->schema ||
        !c.binds.empty()) {
      c.query = FEngine->Translate(*p.query, names);
      c.version = version;
      c.schema = FEngine->schema;
    }
    if (options & 1 || describeOnly) {
      FWire.PutByte(0x10);
      PutDescription(c.query.columns, true);
    }
    if (!describeOnly && options & 0x20) {
      c.ended = false;
      c.last.clear();
      c.rows =
          FEngine->Open(c.query, names, [&](const Translated::Param& x) { return values[0][x.bind].value; });
      for (auto& column : c.query.columns)
        if ((options & 0x41) == 1 && column.type.IsLob()) rows = 0;
    }
    if ((options & 0x40 || options & 1) && !describeOnly && rows > 0)
      PutRows(c, rows, !(options & 0x40000), end);
  } else if (describeOnly) {
    // Nothing to describe.
  } else {
    try {
      if (p.kind == Parsed::Change)
        RunChange(c, values, options & 0x80000, end);
      else if (p.kind == Parsed::Block)
        RunPlsql(c, values, flags & 0x8000, end);
      else if (p.kind == Parsed::Ddl)
        FEngine->RunDdl(p);
      else
        FEngine->RunControl(p);
    } catch (const OraError& e) {
      FWire.Out().clear();
      return Fail(e, end);
    }
  }
  if (options & 0x100 && end.batch.empty()) FEngine->Commit();
  PutParameters();
  if (flags & 0x4000) FWire.PutInt(1), FWire.PutInt(end.rows);
  if (!end.batch.empty() && end.error == 0)
    end.error = 24381, end.text = OraError(24381, ErrorText(24381)).what();
  PutEnd(end);
}

// One run for each set of values; with `collect`, errors are gathered and the rest goes on.
void Session::RunChange(const Cursor& c, std::vector<std::vector<BindValue>>& values, bool collect,
                        End& end) {
  BindNames names;
  for (auto& b : c.binds) names.types.push_back(b.AsType());
  Translated t = FEngine->Translate(*c.parsed->change, names);
  const std::vector<int>& into = c.parsed->returned;
  std::vector<Change> changes;
  for (size_t i = 0; i < values.size(); ++i) {
    Change done;
    try {
      done = FEngine->Run(t, names, [&](const Translated::Param& x) { return values[i][x.bind].value; });
      end.rows += done.count;
      ++end.iterations;
      if (!done.rowid.empty()) end.rowid = done.rowid;
    } catch (const OraError& e) {
      if (!collect || e.code == 1013) throw;
      end.batch.push_back({e.code, static_cast<int>(i), std::string(e.what()) + "\n"});
    }
    if (!into.empty()) changes.push_back(std::move(done));
  }
  if (into.empty()) return;
  std::vector<int> directions(c.binds.size(), 0x20);
  for (int i : into) directions[i] = 0x10;
  PutDirections(directions, static_cast<int64_t>(values.size()));
  for (auto& done : changes) {
    FWire.PutByte(7);
    for (size_t r = 0; r < into.size(); ++r) {
      const Buffer& b = c.binds[into[r]];
      BindValue bind;
      bind.type = b.AsType();
      FWire.PutInt(static_cast<int64_t>(done.returned.size()));
      for (auto& row : done.returned)
        PutOut(b, bind,
               row[r] ? Datum(ConvertValue(*row[r], done.columns[r].type.kind, bind.type.kind, *FEngine))
                      : Datum(),
               true);
    }
  }
}

void Session::RunPlsql(const Cursor& c, std::vector<std::vector<BindValue>>& values, bool resultsWanted,
                       End& end) {
  std::vector<std::shared_ptr<Rows>> results;
  for (auto& binds : values) {
    RunBlock(*FEngine, *c.parsed, binds, results);
    ++end.iterations;
  }
  end.rows = end.iterations;
  std::vector<int> directions;
  for (auto& b : values[0]) directions.push_back(b.changed ? 0x30 : 0x20);
  if (std::count(directions.begin(), directions.end(), 0x30)) {
    PutDirections(directions, static_cast<int64_t>(values.size()));
    for (auto& binds : values) {
      FWire.PutByte(7);
      for (size_t i = 0; i < binds.size(); ++i) {
        if (directions[i] == 0x20) continue;
        if (binds[i].array) {
          FWire.PutInt(static_cast<int64_t>(binds[i].items.size()));
          for (auto& item : binds[i].items) PutOut(c.binds[i], binds[i], item, false);
        } else {
          PutOut(c.binds[i], binds[i], binds[i].value, false);
        }
      }
    }
  }
  if (results.empty()) return;
  if (!resultsWanted || !(FCap37 & 0x10))
    throw OraError(29481, "Implicit results cannot be returned to client.");
  FWire.PutByte(0x1b);
  FWire.PutInt(static_cast<int64_t>(results.size()));
  for (auto& r : results) {
    FWire.PutByte(2);
    FWire.PutRaw("\x01\x01");
    PutDescription(r->columns, false);
    Cursor& next = NewCursor();
    next.rows = r;
    FWire.PutInt(next.id);
  }
}

void Session::Fetch() {
  int64_t id = FWire.Int(), rows = FWire.Int();
  FPending = false;
  Cursor& c = FindCursor(id);
  End end;
  end.cursor = c.id;
  end.kind = 3;
  if (!c.rows || c.ended) Raise(1002);
  PutRows(c, rows, true, end);
  PutEnd(end);
}

// ---- descriptions and rows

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
  for (auto& c : columns) {
    const Type& t = c.type;
    int code = TypeCode(t.kind);
    if (!FTypes.count(code))
      throw OraError(3115, ErrorText(3115) + " (column of type " + std::to_string(code) + ")");
    bool text =
        t.kind == Kind::Varchar || t.kind == Kind::Char || t.kind == Kind::Long || t.kind == Kind::Clob;
    w.PutByte(code);
    w.PutByte(text ? 0x80 : 0);
    w.PutByte(t.kind == Kind::Number || t.kind == Kind::IntervalYm || t.kind == Kind::IntervalDs ? t.precision
                                                                                                 : 0);
    int scale = t.kind == Kind::Number || t.IsStamp() || t.kind == Kind::IntervalDs ? t.scale : 0;
    scale < 0 ? w.PutInt(scale) : w.PutByte(scale);
    w.PutInt(t.Bytes());
    w.PutInt(0);
    w.PutInt(0);
    const bool isObject = t.kind == Kind::Xml || t.kind == Kind::Object || t.kind == Kind::Any;
    ObjectPtr type = t.object > 0 ? FDatabase->Current()->byId.at(t.object) : nullptr;
    w.PutText(isObject ? TypeId(t.object) : "");
    w.PutInt(isObject);
    w.PutInt(text ? (t.national ? 2000 : 873) : 0);
    w.PutByte(text ? (t.national ? 2 : 1) : 0);
    w.PutInt(t.kind == Kind::Varchar || t.kind == Kind::Char ? t.chars : 0);
    if (FLevel >= 8) w.PutInt(0);
    w.PutByte(t.nullable);
    w.PutByte(static_cast<int>(std::min<size_t>(c.name.size(), 255)));
    w.PutText(c.name);
    w.PutText(type ? type->owner : isObject ? "SYS" : "");
    w.PutText(type ? type->name : t.kind == Kind::Any ? "ANYDATA" : isObject ? "XMLTYPE" : "");
    w.PutInt(position++);
    if (FLevel >= 6) w.PutInt(0);
  }
  w.PutText(now);
  for (int64_t v : {1, 8168, 2, 2}) w.PutInt(v);
  if (FLevel >= 5) w.PutText("");
}

// Row header, rows, and in `end` whether there are more.
void Session::PutRows(Cursor& c, int64_t most, bool bitVectors, End& end) {
  Wire& w = FWire;
  const auto& columns = c.rows->columns;
  const size_t n = columns.size();
  bitVectors = bitVectors && FCap15 & 0x20;
  w.PutByte(6);
  w.PutByte(2);
  w.PutInt(static_cast<int64_t>(n));
  w.PutInt(0);
  w.PutInt(std::min<int64_t>(most, 0x7fffffff));
  w.PutInt(0), w.PutInt(0), w.PutInt(0);
  std::string bits((n + 7) / 8, '\0');
  std::vector<std::string_view> cells(n);  // empty: null, as no other value is
  for (int64_t i = 0; i < most; ++i) {
    bool more;
    try {
      more = c.rows->Next();
    } catch (const OraError& e) {
      end.error = e.code;
      end.text = e.what();
      c.ended = true;
      c.rows.reset();
      if (e.code == 1013 && w.BreakPending()) MarkerExchange();
      return;
    }
    if (!more) {
      end.error = 1403;
      end.text = OraError(1403, ErrorText(1403)).what();
      end.rows = c.rows->fetched;
      c.ended = true;
      return;
    }
    end.rows = c.rows->fetched;
    int64_t sent = ++FRowsSent;
    if (FFaults.cutAfterRows >= 0 && sent > FFaults.cutAfterRows) {
      w.Flush();
      throw Disconnected("cut off on request");
    }
    if (FFaults.garblePacketAfterRow >= 0 && sent > FFaults.garblePacketAfterRow) {
      w.Out().assign("\xee\xff\xee\xff", 4);
      w.Flush();
      throw Disconnected("garbled on request");
    }
    for (size_t k = 0; k < n; ++k) cells[k] = c.rows->Bytes(static_cast<int>(k));
    // A value that repeats that of the row before is left out.
    size_t repeated = 0;
    if (bitVectors) {
      bool first = c.last.empty();
      c.last.resize(n);
      std::fill(bits.begin(), bits.end(), '\0');
      for (size_t k = 0; k < n; ++k) {
        if (!first && c.last[k] == cells[k] && !columns[k].type.IsLob()) {
          ++repeated;
          continue;
        }
        c.last[k].assign(cells[k]);
        bits[k / 8] = static_cast<char>(bits[k / 8] | 1 << (k % 8));
      }
      if (repeated) {
        w.PutByte(0x15);
        w.PutInt(static_cast<int64_t>(n - repeated));
        w.PutRaw(bits);
      }
    }
    w.PutByte(7);
    for (size_t k = 0; k < n; ++k) {
      if (repeated && !(bits[k / 8] & 1 << (k % 8))) continue;
      PutValue(columns[k], k < c.defines.size() ? &c.defines[k] : nullptr, cells[k]);
    }
    w.FlushWhenLarge();
  }
}

// Object, file, a byte, block and row out of the 18 characters.
void Session::PutRowid(std::string_view text) {
  auto part = [&](size_t at, size_t width) {
    static const std::string digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    int64_t n = 0;
    for (size_t i = at; i < at + width; ++i) n = n << 6 | static_cast<int64_t>(digits.find(text[i]));
    return n;
  };
  FWire.PutInt(part(0, 6)), FWire.PutInt(part(6, 3));
  FWire.PutByte(0);
  FWire.PutInt(part(9, 6)), FWire.PutInt(part(15, 3));
}

void Session::PutValue(const Column& column, const Buffer* define, std::string_view v) {
  const bool null = v.empty();
  Wire& w = FWire;
  const Type& t = column.type;
  Kind as = define ? KindOf(define->type) : t.kind;
  switch (t.kind) {
    case Kind::Varchar:
    case Kind::Char:
      if (t.chars == 0) return;  // described with size 0: always null, nothing is sent
      [[fallthrough]];
    case Kind::Number:
    case Kind::Date:
    case Kind::Raw:
    case Kind::BinaryFloat:
    case Kind::BinaryDouble:
    case Kind::IntervalYm:
    case Kind::IntervalDs:
    case Kind::TimestampTz:
      if (null) return w.PutNull();
      if (t.national) return w.PutBytes(Utf16(v));
      if (define && as != t.kind && !(t.IsText() && (as == Kind::Varchar || as == Kind::Char)))
        return w.PutBytes(ConvertValue(v, t.kind, as, *FEngine));
      return w.PutBytes(v);
    case Kind::Null:
      return;
    case Kind::Timestamp:
    case Kind::TimestampLtz: {
      if (null) return w.PutNull();
      bool whole = v.size() == 11 && v.substr(7) == std::string_view("\0\0\0\0", 4);
      return w.PutBytes(whole ? v.substr(0, 7) : v);
    }
    case Kind::Long:
    case Kind::LongRaw:
      null ? w.PutNull() : w.PutBytes(v);
      w.PutInt(null ? -1 : 0);
      return w.PutInt(null ? 1405 : 0);
    case Kind::Rowid: {
      if (null) return w.PutByte(0);
      w.PutByte(13);
      return PutRowid(v);
    }
    case Kind::Clob:
    case Kind::Blob: {
      if (as == Kind::Long || as == Kind::LongRaw) {
        std::string data = null ? std::string() : FEngine->lobs->Read(v, 0, FEngine->lobs->Size(v));
        if (t.kind == Kind::Clob) data = Utf8(data);
        null ? w.PutNull() : w.PutBytes(data);
        w.PutInt(null ? -1 : 0);
        return w.PutInt(null ? 1405 : 0);
      }
      if (null) return w.PutInt(0);
      std::string locator = Locator(v, t.kind);
      w.PutInt(static_cast<int64_t>(locator.size()));
      if (define && define->more & kLobWithRow) {
        int64_t size = FEngine->lobs->Size(v);
        w.PutInt(t.kind == Kind::Clob ? size / 2 : size);
        w.PutInt(8132);
        if (define->prefetch > 0) {
          std::string data = FEngine->lobs->Read(
              v, 0, static_cast<int64_t>(define->prefetch) * (t.kind == Kind::Clob ? 2 : 1));
          if (t.kind == Kind::Clob) w.PutByte(1), w.PutInt(2000);
          w.PutByte(t.kind == Kind::Clob ? (t.national ? 2 : 1) : 0);
          w.PutBytes(data);
        }
      }
      return w.PutBytes(locator);
    }
    case Kind::Bfile: {
      if (null) return w.PutInt(0);
      std::string locator = Locator(v, t.kind);
      w.PutInt(static_cast<int64_t>(locator.size()));
      return w.PutBytes(locator);
    }
    case Kind::Xml:
    case Kind::Object:
    case Kind::Any:
      return PutObject(t, v);
    default:
      Raise(3115);
  }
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
  w.PutByte(0x0b);
  w.PutByte(0);
  w.PutInt(static_cast<int64_t>(directions.size() % 256));
  w.PutInt(static_cast<int64_t>(directions.size() / 256));
  w.PutInt(iterations);
  w.PutInt(0), w.PutInt(0), w.PutInt(0);
  for (int d : directions) w.PutByte(d);
}

// An output value and the int4 after it: 0, or the full length of a value that was cut.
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
    size_t size = b.form == 2 ? Utf16(*v).size() : v->size();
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
    if (TypeCode(bind.type.kind) == kObject) return;  // nothing follows an object
  }
  FWire.PutInt(full);
}

// The change number and cursor, then the session settings that the call changed.
void Session::PutParameters() {
  static const std::map<std::string, int> keys = {{"NLS_CURRENCY", 0},
                                                  {"NLS_ISO_CURRENCY", 1},
                                                  {"NLS_NUMERIC_CHARACTERS", 2},
                                                  {"NLS_DATE_FORMAT", 7},
                                                  {"NLS_DATE_LANGUAGE", 8},
                                                  {"NLS_TERRITORY", 9},
                                                  {"NLS_SORT", 0xb},
                                                  {"NLS_CALENDAR", 0xc},
                                                  {"NLS_LANGUAGE", 0x10},
                                                  {"NLS_COMP", 0x32},
                                                  {"NLS_DUAL_CURRENCY", 0x34},
                                                  {"NLS_TIME_FORMAT", 0x39},
                                                  {"NLS_TIMESTAMP_FORMAT", 0x3a},
                                                  {"NLS_TIME_TZ_FORMAT", 0x3b},
                                                  {"NLS_TIMESTAMP_TZ_FORMAT", 0x3c},
                                                  {"NLS_LENGTH_SEMANTICS", 0x3d},
                                                  {"NLS_NCHAR_CONV_EXCP", 0x3e}};
  Wire& w = FWire;
  std::vector<std::pair<std::string, int>> pairs;
  for (auto& name : FEngine->FSessionChanges) {
    auto found = keys.find(name);
    if (found != keys.end()) pairs.emplace_back(FEngine->Nls(name), found->second);
    if (name == "CURRENT_SCHEMA") pairs.emplace_back(FEngine->schema, 0xa8);
    if (name == "TIME_ZONE") {
      int hours = 0, minutes = 0;
      std::string zone = FEngine->Nls(name);
      sscanf(zone.c_str(), "%d:%d", &hours, &minutes);
      if (zone[0] == '-') minutes = -minutes;
      std::string wire = std::string("\x80\0\0\0", 4) + static_cast<char>(hours + 60) +
                         static_cast<char>(minutes + 60) + '\x3c' + std::string("\x80\0\0\0", 4);
      pairs.emplace_back(wire, 0xa3);
    }
  }
  FEngine->FSessionChanges.clear();
  w.PutByte(8);
  w.PutInt(6);
  for (int64_t v : {204473, 0, FCurrentCursor, 0, 0, 0}) w.PutInt(v);
  w.PutInt(0);
  w.PutInt(static_cast<int64_t>(pairs.size()));
  for (auto& [value, key] : pairs) w.PutText(""), w.PutText(value), w.PutInt(key);
  w.PutInt(0);
}

}  // namespace tervak::standin

// Statements: reading them and their values, running them, and what they give back.
//
//   execute  options, cursor, text (pointer, length), vector (pointer, count), 2 pointers, memory, rows wanted,
//            longest LONG, binds (pointer, count), 5 pointers, defines (pointer, count), registration, 2 pointers;
//            from level 5 pointer, int, pointer, 2 ints; from 7 rows of each iteration (pointer, iterations,
//            pointer); from 8 pointer, int, pointer, int, pointer; from 9 pointer, int; the text, the vector,
//            descriptions of defines, of binds, values
//   vector   0 parse, 1 iterations or rows to fetch, 7 a query, 9 flags
//   bind     type, flags, precision, scale (bytes), size, array size, flags, object id (text), version, character
//            set, form (byte), characters to send with the row, from level 8 an int
#include <algorithm>

#include "server/session/messages.h"
#include "server/session/session.h"
#include "server/values/objects.h"

namespace tervak::standin {

enum Direction { kOut = 0x10, kIn = 0x20, kInOut = 0x30 };

std::vector<Session::Buffer> Session::ReadBuffers(int64_t count) {
  if (count > 65535) throw BadField("so many binds");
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
    if (b.type == kObject || b.type == kXml) b.object = TypeOfId(typeId);
    FWire.Int();
    int64_t charset = FWire.Int();
    b.form = FWire.Byte();
    b.prefetch = static_cast<int>(FWire.Int());
    if (FLevel >= 8) FWire.Int();
    KindOf(b.type);
    if (b.type != kBoolean && b.type != kXml && !FTypes.count(b.type))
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
      return Moment::FromWire(v).Stamp();
    case Kind::TimestampLtz:
      return ConvertValue(Moment::FromWire(v).Stamp(), Kind::Timestamp, k, *FEngine);
    case Kind::TimestampTz:
      return Moment::FromWire(v).Zoned();
    case Kind::Boolean:
      return std::string(v.back() ? "1" : "0");
    case Kind::Cursor:
      return {};
    default:
      if (b.form == 2 && !FOptions.singleByte) return Utf8(v);
      return v;
  }
}

// `07` and a value for each bind, once an iteration. What RETURNING fills is not sent; long values come last.
void Session::ReadValues(const Cursor& c, std::vector<std::vector<BindValue>>& all, int64_t iterations) {
  int longest = FLongStrings || c.parsed->kind == Parsed::Block ? 32767 : 4000;
  all.resize(iterations);
  for (auto& row : all) {
    row.resize(c.binds.size());
    for (size_t i = 0; i < c.binds.size(); ++i) {
      row[i].type = c.binds[i].AsType();
      row[i].array = c.binds[i].Array();
      row[i].capacity = c.binds[i].most;
    }
    if (c.binds.size() == c.parsed->returned.size()) continue;  // nothing to send
    if (FWire.Byte() != mValues) throw BadField("no values of binds");
    for (bool late : {false, true})
      for (size_t i = 0; i < c.binds.size(); ++i) {
        const Buffer& b = c.binds[i];
        Kind k = row[i].type.kind;
        bool isLong = b.size > longest && !row[i].type.IsLob() && k != Kind::Cursor;
        if (isLong && c.parsed->kind == Parsed::Block)
          throw OraError(1460, "unimplemented or unreasonable conversion requested");
        if (isLong != late ||
            std::count(c.parsed->returned.begin(), c.parsed->returned.end(), static_cast<int>(i)))
          continue;
        if (!b.Array()) {
          row[i].value = ReadValue(b);
          continue;
        }
        int64_t count = FWire.Int();
        if (count > b.most) throw BadField("an array longer than announced");
        for (int64_t n = 0; n < count; ++n) row[i].items.push_back(ReadValue(b));
      }
  }
}

void Session::ReadExecute(ExecuteRequest& request, Cursor*& cursor) {
  Wire& w = FWire;
  auto counted = [&w] {  // a pointer and the number of what it points to
    bool present = w.Pointer();
    int64_t count = w.Int();
    if (present != (count != 0)) throw BadField("a pointer that disagrees with its count");
    return count;
  };
  auto skip = [&w](std::string_view kinds) {
    for (char k : kinds) k == 'p' ? (void)w.Pointer() : (void)w.Int();
  };
  request.options = w.Int();
  request.cursor = w.Int();
  const int64_t textLength = counted();
  const int64_t vectorSize = counted();
  skip("ppi");
  request.ahead = w.Int();
  skip("i");
  const int64_t binds = counted();
  skip("ppppp");
  const int64_t defines = counted();
  skip("ipp");
  if (FLevel >= 5) skip("pipii");
  if (FLevel >= 7) skip("pip");
  if (FLevel >= 8) skip("pipip");
  if (FLevel >= 9) skip("pi");
  if (textLength)
    cursor = &ParseCursor(request.cursor, ReadName(textLength));
  else
    cursor = &FindCursor(request.cursor);
  // DDL runs while it is parsed, so that it needs its text each time.
  const bool needsText = cursor->parsed && !textLength &&
                         (cursor->parsed->kind == Parsed::Ddl || cursor->parsed->kind == Parsed::Control);
  if (!cursor->parsed || needsText) Raise(1003);
  FCurrentCursor = cursor->id;
  FCurrentKind = cursor->parsed->type;
  if (vectorSize > 64) throw BadField("a vector of " + std::to_string(vectorSize));
  for (int64_t i = 0; i < vectorSize; ++i) request.vector.push_back(w.Int());
  request.vector.resize(13);
  if (defines && FFaults.refuseUnproven) throw BadField("defines");
  if (defines) cursor->defines = ReadBuffers(defines);
  if (binds) cursor->binds = ReadBuffers(binds);
}

// A new statement, on a new cursor or an old one. When its text is refused, the cursor stays without one.
Session::Cursor& Session::ParseCursor(int64_t id, std::string text) {
  while (!text.empty() && text.back() == '\0') text.pop_back();
  FLog(text);
  Cursor& c = id ? FindCursor(id) : NewCursor();
  const int number = c.id;
  const bool refused = c.refused;
  c = Cursor();
  c.id = FCurrentCursor = number;
  c.refused = refused;
  try {
    if (FFaults.hideTransactions && text.find("dbms_transaction") != std::string::npos)
      throw OraError(6550, "PLS-00201: identifier 'SYS.DBMS_TRANSACTION' must be declared");
    c.parsed = Parse(text);
  } catch (const OraError&) {
    c.refused = true;
    throw;
  }
  return c;
}

void Session::Execute() {
  ExecuteRequest request;
  Cursor* c = nullptr;
  ReadExecute(request, c);
  RunCursor(*c, request);
}

// Cursor, iterations or rows, options, more options; then the values.
void Session::ExecuteAgain(bool fetch) {
  int64_t id = FWire.Int(), count = FWire.Int(), options = FWire.Int(), more = FWire.Int();
  Cursor& c = FindCursor(id);
  if (!c.parsed) Raise(1003);
  FCurrentCursor = c.id;
  FCurrentKind = c.parsed->type;
  ExecuteRequest request;
  request.options = oExecute | oNoBitVectors | (options & oBatchErrors);
  if (fetch) request.options |= oFetch;
  if (more & 1) request.options |= oCommit;
  request.cursor = id;
  request.vector.resize(13);
  request.vector[1] = count;
  RunCursor(c, request);
}

void Session::RunCursor(Cursor& c, const ExecuteRequest& request) {
  const ParsedPtr parsed = c.parsed;
  const Parsed& p = *parsed;
  const int64_t options = request.options;
  End end;
  end.cursor = c.id;
  end.kind = p.type;
  const bool query = p.kind == Parsed::Query, describeOnly = options & oDescribeOnly;
  // Defines and a fetch alone go on with the rows that an execute opened.
  const bool runs = options & oExecute;
  if (runs && p.binds.size() != c.binds.size()) Raise(p.binds.size() > c.binds.size() ? 1008 : 1036);
  std::vector<std::vector<BindValue>> values(1);
  if (runs || (describeOnly && !c.binds.empty()))
    ReadValues(c, values, query ? 1 : std::max<int64_t>(request.Iterations(), 1));
  RequestRead();
  if (query) {
    RunQuery(c, request, values[0], end);
  } else if (runs) {
    try {
      if (p.kind == Parsed::Change)
        RunChange(c, values, options & oBatchErrors, end);
      else if (p.kind == Parsed::Block)
        RunPlsql(c, values, request.vector[9] & vImplicitResults, end);
      else if (p.kind == Parsed::Ddl)
        FEngine->RunDdl(p);
      else
        FEngine->RunControl(p);
    } catch (const OraError& e) {
      c.refused = c.refused || !c.parsed || p.kind == Parsed::Ddl || p.kind == Parsed::Control;
      end.parameters = c.parsed && p.kind == Parsed::Change && request.vector[9] & vRowsOfIterations;
      FWire.Out().clear();
      return Fail(e, end);
    }
  }
  if (options & oCommit && end.batch.empty()) FEngine->Commit();
  PutParameters(request.vector[9] & vRowsOfIterations ? &end.rowsOfIterations : nullptr);
  if (!end.batch.empty() && end.error == 0)
    end.error = 24381, end.text = OraError(24381, ErrorText(24381)).what();
  PutEnd(end);
}

// There are two ways to ask for rows with the execute: to fetch them (place 1 of the vector), and to have them ahead
// with the description, which brings none when a column is a LOB or an object.
void Session::RunQuery(Cursor& c, const ExecuteRequest& request, std::vector<BindValue>& values, End& end) {
  const int64_t options = request.options;
  const bool describeOnly = options & oDescribeOnly;
  BindNames names;
  for (auto& b : c.binds) names.types.push_back(b.AsType());
  if (describeOnly) names.types.resize(std::max(names.types.size(), c.parsed->binds.size()), TextType(4000));
  uint64_t version = FDatabase->Current()->version;
  bool changed = false;  // the columns: an old cursor hears of it when it runs again
  if (c.query.sql.empty() || (options & oParse) || c.version != version || c.schema != FEngine->schema ||
      (!c.binds.empty() && options & oExecute)) {
    const std::vector<Column> before = std::move(c.query.columns);
    try {
      c.query = FEngine->Translate(*c.parsed->query, names);
    } catch (const OraError&) {
      c.parsed.reset(), c.refused = true;
      throw;
    }
    c.version = version;
    c.schema = FEngine->schema;
    changed = !std::ranges::equal(before, c.query.columns, [](const Column& a, const Column& b) {
      return a.name == b.name && a.type.kind == b.type.kind && a.type.Bytes() == b.type.Bytes();
    });
  }
  if (options & oParse || describeOnly || changed) {
    FWire.PutByte(mDescription);
    PutDescription(c.query.columns, true);
  }
  if (describeOnly) return;
  if (options & oExecute) {
    c.ended = false;
    c.last.clear();
    c.rows = FEngine->Open(c.query, names, [&](const Translated::Param& x) { return values[x.bind].value; });
  }
  int64_t rows = options & oFetch || !(options & oParse) ? request.vector[1] : 0;
  if (rows == 0 && std::none_of(c.query.columns.begin(), c.query.columns.end(),
                                [](auto& k) { return k.type.IsLob() || k.type.IsObject(); })) {
    rows = request.ahead;
  }
  if (rows <= 0) return;
  if (!c.rows || c.ended) Raise(1002);
  PutRows(c, rows, !(options & oNoBitVectors), end);
}

// One run for each set of values; with `collect`, errors are gathered and the rest goes on.
void Session::RunChange(const Cursor& c, std::vector<std::vector<BindValue>>& values, bool collect,
                        End& end) {
  BindNames names;
  for (auto& b : c.binds) names.types.push_back(b.AsType());
  Translated t;
  try {
    t = FEngine->Translate(*c.parsed->change, names);
  } catch (const OraError&) {
    FCursors[c.id]->parsed.reset();
    throw;
  }
  const std::vector<int>& into = c.parsed->returned;
  std::vector<Change> changes;
  for (size_t i = 0; i < values.size(); ++i) {
    Change done;
    try {
      done = FEngine->Run(t, names, [&](const Translated::Param& x) { return values[i][x.bind].value; });
      end.rows += done.count;
      end.rowsOfIterations.push_back(done.count);
      ++end.iterations;
      if (!done.rowid.empty()) end.rowid = done.rowid;
    } catch (const OraError& e) {
      if (!collect || e.code == 1013) throw;
      end.rowsOfIterations.push_back(0);
      end.batch.push_back({e.code, static_cast<int>(i), std::string(e.what()) + "\n"});
    }
    if (!into.empty()) changes.push_back(std::move(done));
  }
  if (!into.empty()) PutReturned(c, changes);
}

// What RETURNING gave, for each set of values: a list for each bind that it fills.
void Session::PutReturned(const Cursor& c, const std::vector<Change>& changes) {
  const std::vector<int>& into = c.parsed->returned;
  std::vector<int> directions(c.binds.size(), kIn);
  for (int i : into) directions[i] = kOut;
  PutDirections(directions, static_cast<int64_t>(changes.size()));
  for (auto& done : changes) {
    FWire.PutByte(mValues);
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
  for (auto& b : values[0]) directions.push_back(b.changed ? kInOut : kIn);
  const bool out = std::count(directions.begin(), directions.end(), kInOut);
  if (out || !directions.empty()) PutDirections(directions, static_cast<int64_t>(values.size()));
  if (out) {
    for (auto& binds : values) {
      FWire.PutByte(mValues);
      for (size_t i = 0; i < binds.size(); ++i) {
        if (directions[i] == kIn) continue;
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
  FWire.PutByte(mImplicitResults);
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
  RequestRead();
  Cursor& c = FindCursor(id);
  End end;
  end.cursor = c.id;
  end.kind = kQueryKind;
  if (!c.rows || c.ended) Raise(1002);
  if (FFaults.describeInFetch) FWire.PutByte(mDescription), PutDescription(c.rows->columns, true);
  PutRows(c, rows, true, end);
  PutEnd(end);
}

}  // namespace tervak::standin

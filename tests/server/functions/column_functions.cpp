// What translated statements need for columns: checks of the values that go in, LOBs, objects, row numbers, sequences and
// stored functions.
#include <cmath>

#include "server/functions/function_call.h"
#include "server/values/objects.h"
#include "server/values/rowid.h"

namespace tervak::standin {

namespace {

// ---- values as a column takes them: value, the type's measures, the column's name

[[noreturn]] void TooLarge(const std::string& column, size_t size, int64_t most) {
  throw OraError(12899, "value too large for column " + column + " (actual: " + std::to_string(size) +
                            ", maximum: " + std::to_string(most) + ")");
}

void FitText(Call& c) {  // characters, 1 to fill up with blanks
  const std::string_view t = c.Bytes(0);
  const auto most = static_cast<size_t>(c.Int(1));
  const size_t n = CharCount(t);
  if (n > most) TooLarge(c.Text(3), n, c.Int(1));
  if (!c.Int(2) || n == most) return c.PutArgument(0);
  c.PutText(std::string(t) + std::string(most - n, ' '));
}

void FitRaw(Call& c) {
  const size_t size = c.Bytes(0).size();
  if (size == 0) return c.PutNull();
  if (static_cast<int64_t>(size) > c.Int(1)) TooLarge(c.Text(2), size, c.Int(1));
  c.PutArgument(0);
}

void FitNumber(Call& c) {  // precision, scale
  const int precision = static_cast<int>(c.Int(1)), scale = static_cast<int>(c.Int(2));
  Decimal d = c.Number(0);
  if (scale == -127) {  // FLOAT: binary digits
    const int digits = static_cast<int>(std::ceil(precision * 0.30103));
    return c.Put(d.Rounded(digits - d.WholeDigits()));
  }
  d = d.Rounded(scale);
  if (d.WholeDigits() > precision - scale) Raise(1438);
  c.Put(d);
}

void FitStamp(Call& c) {  // fraction digits
  const int64_t scale = c.Int(1);
  const size_t size = c.Bytes(0).size();
  if (scale >= 9 || size < 11) return c.PutArgument(0);
  int64_t unit = 1;
  for (int64_t i = scale; i < 9; ++i) unit *= 10;
  Moment m = c.Date(0);
  m = Shift(m, 0, (m.nanos + unit / 2) / unit * unit - m.nanos);
  c.PutBytes(size == 13 ? m.Zoned() : m.Stamp());
}

// ---- LOBs

void PutLob(Call& c) {  // text or bytes, their kind, the column's kind
  const bool text = c.KindOf(2) == Kind::Clob;
  const std::string v = ConvertValue(c.Bytes(0), c.KindOf(1), text ? Kind::Varchar : Kind::Raw, c.context);
  c.PutBytes(c.context.lobs->Create(c.KindOf(2), text ? Utf16(v) : v, false));
}

void LobSize(Call& c) {  // in characters or bytes
  const int64_t n = c.context.lobs->Size(c.Bytes(0));
  c.Put(c.KindOf(1) == Kind::Clob ? n / 2 : n);
}

// ---- objects

void MakeObject(Call& c) {  // the type's id when it stands under another, the parts
  std::vector<Datum> parts;
  for (int i = 1; i < c.Count(); ++i) parts.push_back(c.Null(i) ? Datum() : Datum(c.Text(i)));
  c.PutBytes(Pack(parts, static_cast<int>(c.Int(0))));
}

void ObjectPart(Call& c) {
  const Datum part = Unpack(c.Bytes(0)).at(c.Int(1));
  part ? c.PutBytes(*part) : c.PutNull();
}

// ---- hierarchies

void Descend(Call& c) {  // the parent's path, the row's key
  if (c.Bytes(0).find(c.Bytes(1)) != std::string_view::npos) Raise(1436);
  c.PutText(c.Text(0) + c.Text(1));
}

// ---- functions written in PL/SQL

void CallStored(Call& c) {  // owner, name, kind of the result, and for each argument its kind and value
  std::vector<Typed> args;
  for (int i = 3; i + 1 < c.Count(); i += 2)
    args.push_back({c.Null(i + 1) ? Datum() : Datum(c.Text(i + 1)), TypeOf(c.KindOf(i))});
  const Datum result = c.context.CallStored(c.Text(0), c.Text(1), args);
  if (!result) return c.PutNull();
  IsText(c.KindOf(2)) ? c.PutText(*result) : c.PutBytes(*result);
}

const LocalFunction kFunctions[] = {
    {"fittext", 4, FitText},
    {"fitraw", 3, FitRaw},
    {"fitnum", 3, FitNumber},
    {"fitstamp", 2, FitStamp},
    {"newlob", 1, [](Call& c) { c.PutBytes(c.context.lobs->Create(c.KindOf(0), {}, true)); }, kVaries},
    {"keeplob", 1, [](Call& c) { c.PutBytes(c.context.lobs->Copy(c.Bytes(0))); }, kVaries},
    {"putlob", 3, PutLob, kVaries},
    {"lobsize", 2, LobSize, kVaries},
    {"makeobject", -1, MakeObject, kTakesNulls},
    {"objectpart", 2, ObjectPart},
    {"keepobject", 2, [](Call& c) { c.PutBytes(c.context.KeepLobs(c.Bytes(0), static_cast<int>(c.Int(1)))); },
     kVaries},
    {"descend", 2, Descend},
    {"makeref", 2, [](Call& c) { c.PutBytes(MakeRef(static_cast<int>(c.Int(0)), c.Int(1))); }},
    {"refrow", 2, [](Call& c) { c.PutInt(RowOfRef(c.Bytes(0), static_cast<int>(c.Int(1)))); }},
    {"rowtext", 2, [](Call& c) { c.PutText(RowidText(c.Int(0), c.Int(1))); }},
    {"rowno", 1, [](Call& c) { c.PutInt(RowNumber(c.Bytes(0))); }},
    {"stored", -1, CallStored, kTakesNulls | kVaries},
    {"sequence", 2, [](Call& c) { c.Put(c.context.Sequence(c.Text(0), c.Int(1))); }, kVaries}};

}  // namespace

std::span<const LocalFunction> ColumnFunctions() { return kFunctions; }

}  // namespace tervak::standin

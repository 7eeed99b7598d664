#include "oranet/bind_list.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "oranet/object_image.h"
#include "oratypes/number.h"
#include "runtime/text.h"

namespace tervak {
namespace {

using TView = std::span<const uint8_t>;

constexpr uint8_t kIndicators = 1, kArray = 0x40;
constexpr uint8_t kInput = 0x20;
constexpr uint32_t kLongestBlockString = 32767;

template <class T>
T Get(const void* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <class T>
const uint8_t* Element(const T* first, uint32_t row, uint32_t skip, size_t size) {
  return reinterpret_cast<const uint8_t*>(first) + row * size_t{skip ? skip : size};
}

bool IsText(uint16_t type) {
  return type == otVarchar || type == otChar || type == otNullString || type == otLong;
}
bool IsLob(uint16_t type) { return type >= otClob && type <= otCFile; }

uint16_t WireType(uint16_t type) {
  switch (type) {
    case otInteger:
    case otUnsigned:
    case otFloat:
    case otVarNum:
      return otNumber;
    case otNativeFloat:
      return otBinaryFloat;
    case otNativeDouble:
      return otBinaryDouble;
    case otNullString:
    case otLong:
    case otRowidDescriptor:
      return otVarchar;
    case otLongRaw:
      return otRaw;
    case otResultSet:
      return otCursor;
    case otTimestampDescriptor:
      return otTimestamp;
    case otTimestampTZDescriptor:
      return otTimestampTZ;
    case otTimestampLTZDescriptor:
      return otTimestampLTZ;
    case otIntervalYMDescriptor:
      return otIntervalYM;
    case otIntervalDSDescriptor:
      return otIntervalDS;
    case otNumber:
    case otVarchar:
    case otChar:
    case otDate:
    case otRaw:
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
      return type;
    case otNamedObject:
      return otObject;
  }
  throw TNetError(932, Format(u"ORA-00932: inconsistent datatypes: bind type %d", int{type}));
}

// Big endian, changed so that they order as bytes.
template <class Bits, class Float>
void AppendFloat(Float value, Bytes& into) {
  Bits bits = std::bit_cast<Bits>(value);
  constexpr Bits sign = Bits{1} << (8 * sizeof bits - 1);
  bits = bits & sign ? ~bits : bits ^ sign;
  for (int shift = 8 * sizeof bits - 8; shift >= 0; shift -= 8)
    into.push_back(static_cast<uint8_t>(bits >> shift));
}

void Append(Bytes& into, TView bytes) { into.insert(into.end(), bytes.begin(), bytes.end()); }

int64_t ReadInteger(const uint8_t* value, uint32_t size, bool isSigned) {
  switch (size) {
    case 1:
      return isSigned ? Get<int8_t>(value) : Get<uint8_t>(value);
    case 2:
      return isSigned ? Get<int16_t>(value) : Get<uint16_t>(value);
    case 4:
      return isSigned ? int64_t{Get<int32_t>(value)} : int64_t{Get<uint32_t>(value)};
    case 8: {
      const auto wide = Get<int64_t>(value);
      if (!isSigned && wide < 0) ThrowOracleError(1455);
      return wide;
    }
  }
  ThrowOracleError(932);
}

// The value of one cell in wire form, at the end of `into`. Nothing is null.
void AppendValue(const TBind& bind, uint32_t row, Bytes& into, Bytes& scratch) {
  if (bind.Indicator && Get<int16_t>(Element(bind.Indicator, row, bind.IndicatorSkip, sizeof(int16_t))) == -1)
    return;
  const uint8_t* value =
      bind.Value ? Element(static_cast<const uint8_t*>(bind.Value), row, bind.ValueSkip, bind.Size) : nullptr;
  const uint8_t form = bind.Form;
  if (bind.Objects) {
    const TView bytes = bind.Objects->Load(const_cast<uint8_t*>(value), row);
    return Append(into, bind.Type == otLong ? TextFromCharset(bytes, bind.Charset, form, scratch) : bytes);
  }
  if (!value) return;
  const bool wide = bind.Charset == csUtf16 && IsText(bind.Type);
  size_t length = bind.Size;
  if (bind.Length)
    length =
        size_t{Get<uint16_t>(Element(bind.Length, row, bind.LengthSkip, sizeof(uint16_t)))} * (wide ? 2 : 1);
  length = std::min<size_t>(length, bind.Size);
  switch (bind.Type) {
    case otNullString: {
      const size_t step = wide ? 2 : 1;
      size_t end = 0;
      while (end + step <= bind.Size && (value[end] || (wide && value[end + 1]))) end += step;
      length = end;
      [[fallthrough]];
    }
    case otVarchar:
    case otChar:
      return Append(into, TextFromCharset({value, length}, bind.Charset, form, scratch));
    case otInteger:
    case otUnsigned:
      return Append(into, TOCINumber::FromInt(ReadInteger(value, bind.Size, bind.Type == otInteger)).Bytes());
    case otFloat:
      return Append(into,
                    TOCINumber::FromReal(bind.Size >= 8 ? Get<double>(value) : Get<float>(value)).Bytes());
    case otNativeFloat:
      return AppendFloat<uint32_t>(Get<float>(value), into);
    case otNativeDouble:
      return AppendFloat<uint64_t>(Get<double>(value), into);
    case otVarNum:
      return Append(into, {value + 1, std::min<size_t>(*value, 21)});
    case otDate:
      return Append(into, {value, 7});
    case otNumber:
    case otRaw:
      return Append(into, {value, length});
  }
  ThrowOracleError(932);  // the other types live in objects
}

}  // namespace

uint32_t TBindList::CountOf(const TBind& bind) const {
  return bind.MaxElements ? std::min(bind.Elements ? *bind.Elements : bind.MaxElements, bind.MaxElements) : 1;
}

TBindList::TBindList(const TExecuteRequest& request, uint32_t longestString) : FRequest(request) {
  for (TBind* bind : request.Binds) {
    TItem& item = FBinds.emplace_back();
    item.Bind = bind;
    item.Column.Type = WireType(bind->Type);
    item.Column.Form = IsText(item.Column.Type) || item.Column.Type == otClob ? bind->Form : 0;
    item.ArraySize = bind->MaxElements;
    item.Column.ObjectId.assign(bind->TypeId.begin(), bind->TypeId.end());
  }
  std::vector<uint32_t> longest(FBinds.size());
  Bytes scratch;
  for (uint32_t i = 0; i < request.Iterations && !FBinds.empty(); ++i) {
    for (size_t b = 0; b < FBinds.size(); ++b) {
      const TBind& bind = *FBinds[b].Bind;
      FFirstValue.push_back(static_cast<uint32_t>(FValues.size()));
      if (bind.Returning) continue;
      for (uint32_t e = 0; e < CountOf(bind); ++e) {
        const size_t begin = FData.size();
        AppendValue(bind, bind.MaxElements ? e : request.FirstRow + i, FData, scratch);
        const auto length = static_cast<uint32_t>(FData.size() - begin);
        FValues.push_back({static_cast<uint32_t>(begin), length});
        longest[b] = std::max(longest[b], length);
      }
    }
  }
  FFirstValue.push_back(static_cast<uint32_t>(FValues.size()));
  for (size_t b = 0; b < FBinds.size(); ++b) Describe(FBinds[b], longest[b], longestString);
}

// In SQL a text is described as long as its longest value, so that a roomy buffer does not turn it into a
// LONG; where values can come back, as long as the buffer.
void TBindList::Describe(TItem& item, uint32_t longestValue, uint32_t longestString) const {
  const TBind& bind = *item.Bind;
  TColumn& column = item.Column;
  switch (column.Type) {
    case otNumber:
      column.Size = 22;
      return;
    case otBinaryFloat:
      column.Size = 4;
      return;
    case otBinaryDouble:
      column.Size = 8;
      return;
    case otDate:
      column.Size = 7;
      return;
    case otTimestamp:
    case otTimestampLTZ:
    case otIntervalDS:
      column.Size = 11;
      return;
    case otTimestampTZ:
      column.Size = 13;
      return;
    case otIntervalYM:
      column.Size = 5;
      return;
    case otCursor:
      column.Size = 4;
      return;
    case otObject:
      column.Size = 1;
      return;
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
      column.Size = 4000;
      return;
  }
  const bool comesBack = FRequest.Class == TStatementClass::Block || bind.Returning;
  const uint32_t most = FRequest.Class == TStatementClass::Block ? kLongestBlockString : longestString;
  uint32_t size = std::max(longestValue, 1u);
  if (comesBack) {
    uint64_t room = bind.Type == otRowidDescriptor ? 4000 : bind.Size;
    if (IsText(bind.Type) && bind.Charset == csUtf16) room = room / 2 * 3;  // bytes of UTF-8 a unit
    size = std::max(size, static_cast<uint32_t>(std::min<uint64_t>(room, most)));
  }
  column.Size = size;
  if (size > most) {
    item.Last = true;
    column.Type = column.Type == otRaw ? otLongRaw : otLong;
  }
}

void TBindList::WriteDescriptions(TMessageWriter& writer) const {
  for (const TItem& item : FBinds) {
    const bool text = item.Column.Form != 0;
    writer.Byte(static_cast<uint8_t>(item.Column.Type));
    writer.Byte(item.ArraySize ? kIndicators | kArray : kIndicators);
    writer.Byte(0);  // precision
    writer.Byte(0);  // scale
    writer.Int(item.Column.Size);
    writer.Int(item.ArraySize);
    writer.Int(0);  // further flags
    writer.Text(item.Column.ObjectId);
    writer.Int(item.Column.ObjectId.empty() ? 0 : 1);  // version
    writer.Int(text ? csUtf8 : 0);
    writer.Byte(item.Column.Form);
    writer.Int(0);  // LOB data that comes with the row
  }
}

void TBindList::WriteValue(TMessageWriter& writer, const TItem& item, TWireSlice value) const {
  const TView bytes{FData.data() + value.Offset, value.Length};
  if (item.Column.Type == otCursor) {
    writer.Byte(1);
    writer.Byte(0);  // a new one
  } else if (item.Column.Type == otObject) {
    constexpr int kTopLevel = 1;
    writer.Text(value.Length ? TypeIdForValue(item.Column.ObjectId) : Bytes());
    writer.Int(0);  // object id
    writer.Int(0);  // snapshot
    writer.Int(0);  // version
    writer.Int(value.Length);
    writer.Int(kTopLevel);
    if (value.Length) writer.Value(bytes);
  } else if (IsLob(item.Column.Type)) {
    writer.Int(value.Length);
    if (value.Length) writer.Value(bytes);
  } else {
    writer.Value(bytes);
  }
}

void TBindList::WriteRows(TMessageWriter& writer) const {
  constexpr uint8_t kRow = 7;
  const bool sends =
      std::any_of(FBinds.begin(), FBinds.end(), [](const TItem& item) { return !item.Bind->Returning; });
  if (!sends) return;
  for (uint32_t row = 0; row < FRequest.Iterations; ++row) {
    writer.Byte(kRow);
    for (const bool last : {false, true}) {
      for (size_t b = 0; b < FBinds.size(); ++b) {
        const TItem& item = FBinds[b];
        if (item.Last != last || item.Bind->Returning) continue;
        const size_t at = row * FBinds.size() + b;
        if (item.ArraySize) writer.Int(FFirstValue[at + 1] - FFirstValue[at]);
        for (uint32_t v = FFirstValue[at]; v < FFirstValue[at + 1]; ++v) WriteValue(writer, item, FValues[v]);
      }
    }
  }
}

void TBindList::ReadRow(TMessageReader& reader) {
  if (FRow >= FRequest.Iterations) ThrowProtocolError(u"more values than were asked for");
  for (size_t b = 0; b < FBinds.size(); ++b) {
    const TItem& item = FBinds[b];
    const TBind& bind = *item.Bind;
    if (bind.Returning) {
      const uint32_t count = reader.Unsigned(4);
      ReadValues(reader, item, FRequest.FirstRow + FRow, count, bind.Objects ? count : 1);
    } else if (b < FDirections.size() && FDirections[b] == kInput) {
      continue;
    } else if (item.ArraySize) {
      const uint32_t count = reader.Unsigned(4);
      ReadValues(reader, item, 0, count, bind.MaxElements);
      if (bind.Elements) *bind.Elements = std::min(count, bind.MaxElements);
    } else {
      ReadValues(reader, item, FRequest.FirstRow + FRow, 1, 1);
    }
  }
  ++FRow;
}

void TBindList::ReadValues(TMessageReader& reader, const TItem& item, uint32_t firstRow, uint32_t count,
                           uint32_t room) {
  for (uint32_t i = 0; i < count; ++i) {
    FObjects.Clear();
    const TWireSlice cell = ReadCell(reader, item.Column, false, FObjects);
    const int64_t cut = reader.Int(4);
    if (FFailure) continue;
    try {
      if (i >= room) ThrowOracleError(room == 1 ? 1422 : 1406);
      if (cut > 0) ThrowOracleError(1406);
      ChooseDecoder(item.Column,
                    *item.Bind)({reader.Data(), &FObjects, &cell, 0, firstRow + i, 1, item.Bind});
    } catch (...) {
      FFailure = std::current_exception();
    }
  }
}

}  // namespace tervak

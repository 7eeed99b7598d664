#include "tervak/oranet/bind_list.h"

#include <algorithm>
#include <cstring>

#include "tervak/oranet/object_image.h"
#include "tervak/oranet/ordered_float.h"
#include "tervak/oranet/value_types.h"
#include "tervak/oratypes/number.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

using TView = std::span<const uint8_t>;

constexpr uint8_t kIndicators = 1, kOldBind = 2, kArray = 0x40;
constexpr uint32_t kOldText = 0x10;  // of the further flags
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
  }
  const TValueType* const known = FindValueTypeOfBuffer(type);
  if (known && known->Wire != otRef) return known->Wire;
  throw TNetError(932, Format(u"ORA-00932: inconsistent datatypes: bind type %d", int{type}));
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

inline bool IsNull(const TBind& bind, uint32_t row) {
  return bind.Indicator &&
         Get<int16_t>(Element(bind.Indicator, row, bind.IndicatorSkip, sizeof(int16_t))) == -1;
}

// What the caller's memory holds of a cell that is not null.
inline TView StoredValue(const TBind& bind, uint32_t row) {
  size_t length = bind.Size;
  if (bind.Length) {
    const size_t unit = bind.Charset == csUtf16 && IsText(bind.Type) ? 2 : 1;
    length = Get<uint16_t>(Element(bind.Length, row, bind.LengthSkip, sizeof(uint16_t))) * unit;
  }
  return {Element(static_cast<const uint8_t*>(bind.Value), row, bind.ValueSkip, bind.Size),
          std::min<size_t>(length, bind.Size)};
}

bool IsSentAsStored(const TBind& bind, uint8_t form) {
  if (bind.Objects || !bind.Value || bind.MaxElements || bind.Returning) return false;
  if (bind.Type == otVarchar || bind.Type == otChar) return IsWireText(bind.Charset, form);
  return bind.Type == otRaw || bind.Type == otNumber;
}

// The value of one cell in wire form, at the end of `into`. Nothing is null.
void AppendValue(const TBind& bind, uint8_t form, uint32_t row, Bytes& into, Bytes& scratch) {
  if (IsNull(bind, row)) return;
  if (bind.Objects) {
    auto* const cell = static_cast<uint8_t*>(bind.Value);
    return Append(
        into, bind.Objects->Load(
                  cell ? const_cast<uint8_t*>(Element(cell, row, bind.ValueSkip, bind.Size)) : nullptr, row));
  }
  if (!bind.Value) return;
  const TView stored = StoredValue(bind, row);
  const uint8_t* const value = stored.data();
  size_t length = stored.size();
  switch (bind.Type) {
    case otNullString: {
      const bool wide = bind.Charset == csUtf16;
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
      return AppendOrderedBytes(Get<float>(value), into);
    case otNativeDouble:
      return AppendOrderedBytes(Get<double>(value), into);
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

void WriteValue(TMessageWriter& writer, const TColumn& column, TView value) {
  if (column.Type == otCursor) {
    writer.Byte(1);
    writer.Byte(0);  // a new one
  } else if (column.Type == otObject) {
    constexpr int kTopLevel = 1;
    writer.Text(column.ObjectId.empty() ? Bytes() : TypeIdForValue(column.ObjectId));
    writer.Int(0);  // object id
    writer.Int(0);  // snapshot
    writer.Int(0);  // version
    writer.Int(static_cast<int64_t>(value.size()));
    writer.Int(kTopLevel);
    if (!value.empty()) writer.Value(value);
  } else if (IsLob(column.Type)) {
    writer.Text(value);
  } else {
    writer.Value(value);
  }
}

}  // namespace

void WriteDescription(TMessageWriter& writer, const TValueDescription& value) {
  writer.Byte(static_cast<uint8_t>(value.Type));
  writer.Byte(value.Flags);
  writer.Byte(0);  // precision
  writer.Byte(0);  // scale
  writer.Int(value.Size);
  writer.Int(value.ArraySize);
  writer.Int(value.MoreFlags);
  writer.Text(value.ObjectId);
  writer.Int(value.ObjectId.empty() ? 0 : 1);  // version
  writer.Int(value.Form ? csUtf8 : 0);
  writer.Byte(value.Form);
  writer.Int(value.LobChars);
  if (writer.Level >= 8) writer.Int(0);
}

TBindList::TBindList(const TExecuteRequest& request, uint32_t longestString, uint16_t nationalCharset)
    : FRequest(request) {
  for (TBind* bind : request.Binds) {
    TItem& item = FBinds.emplace_back();
    item.Bind = bind;
    item.Column.Type = WireType(bind->Type);
    item.Column.Form = IsText(item.Column.Type) || item.Column.Type == otClob ? bind->Form : 0;
    if (item.Column.Form == 2) item.Column.Charset = nationalCharset;
    item.ArraySize = bind->MaxElements;
    item.Column.ObjectId.assign(bind->TypeId.begin(), bind->TypeId.end());
    if (item.ArraySize && bind->Elements)
      item.Count = std::min(*bind->Elements, item.ArraySize);
    else if (item.ArraySize)
      item.Count = item.ArraySize;
  }
  for (TItem& item : FBinds) Describe(item, ReadValues(item), longestString);
}

// The bytes of a value as they are sent; none of a null.
void TBindList::ReadPieces(const TItem& item, uint32_t row, const TCellObjects::TTakePiece& take) {
  const TBind& bind = *item.Bind;
  if (IsNull(bind, row)) return;
  const uint8_t form = bind.Form == 2 ? item.Column.WireForm() : 1;
  if (bind.Type != otLong || IsWireText(bind.Charset, form))
    return bind.Objects->LoadPieces(nullptr, row, take);
  constexpr size_t kPart = 64 << 10;
  const Encoding& encoding = EncodingOf(bind.Charset);
  Bytes part, scratch;  // `part` begins with what the last one has left of a character
  bind.Objects->LoadPieces(nullptr, row, [&](TView piece) {
    while (!piece.empty()) {
      const TView more = piece.first(std::min(kPart, piece.size()));
      Append(part, more);
      piece = piece.subspan(more.size());
      const size_t whole = part.size() - encoding.IncompleteTail(part);
      take(TextFromCharset(TView(part).first(whole), bind.Charset, form, scratch));
      part.erase(part.begin(), part.begin() + static_cast<ptrdiff_t>(whole));
    }
  });
  take(TextFromCharset(part, bind.Charset, form, scratch));
}

// Gives back the length of the longest.
uint32_t TBindList::ReadValues(TItem& item) {
  const TBind& bind = *item.Bind;
  if (bind.Returning) return 0;
  const uint32_t begin = FRequest.FirstRow, end = begin + FRequest.Iterations;
  item.IsInPieces = bind.Objects && (bind.Type == otLong || bind.Type == otLongRaw);
  if (item.IsInPieces) {
    for (uint32_t row = begin; row < end; ++row) {
      size_t& size = item.Sizes.emplace_back();
      ReadPieces(item, row, [&](TView piece) { size += piece.size(); });
    }
    return static_cast<uint32_t>(*std::ranges::max_element(item.Sizes));
  }
  std::vector<TView>& values = item.Values;
  values.reserve(size_t{FRequest.Iterations} * item.Count);
  const uint8_t form = bind.Form == 2 ? item.Column.WireForm() : 1;
  if (IsSentAsStored(bind, form)) {
    for (uint32_t row = begin; row < end; ++row)
      values.push_back(IsNull(bind, row) ? TView() : StoredValue(bind, row));
  } else {
    std::vector<size_t> ends;  // the data moves while it grows
    Bytes scratch;
    for (uint32_t row = begin; row < end; ++row)
      for (uint32_t i = 0; i < item.Count; ++i) {
        AppendValue(bind, form, item.ArraySize ? i : row, item.Data, scratch);
        ends.push_back(item.Data.size());
      }
    size_t at = 0;
    for (const size_t next : ends) values.push_back(TView(item.Data).subspan(at, next - at)), at = next;
  }
  size_t longest = 0;
  for (const TView value : values) longest = std::max(longest, value.size());
  return static_cast<uint32_t>(longest);
}

// In SQL a text is described as long as its longest value, so that a roomy buffer does not turn it into a
// LONG; where values can come back, as long as the buffer.
void TBindList::Describe(TItem& item, uint32_t longestValue, uint32_t longestString) const {
  const TBind& bind = *item.Bind;
  TColumn& column = item.Column;
  if (const TValueType* const type = FindValueType(column.Type); type && type->BindSize) {
    column.Size = type->BindSize;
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

void TBindList::MakeLobs(const std::function<Bytes(const TColumn&, TView)>& make) {
  for (TItem& item : FBinds) {
    if (!item.Last || item.ArraySize || FRequest.Class != TStatementClass::Block) continue;
    const bool isText = item.Column.Type == otLong;
    item.Column.Type = isText ? otClob : otBlob;
    item.Column.Size = FindValueType(item.Column.Type)->BindSize;
    item.Last = false;
    Bytes whole, wide;
    const auto send = [&](TView value) {
      if (value.empty()) return value;
      if (isText) value = TextToCharset(value, item.Column.WireForm(), csUtf16, wide);
      return TView(item.Lobs.emplace_back(make(item.Column, value)));
    };
    for (TView& value : item.Values) value = send(value);
    if (!std::exchange(item.IsInPieces, false)) continue;
    for (uint32_t i = 0; i < FRequest.Iterations; ++i) {
      whole.clear();
      ReadPieces(item, FRequest.FirstRow + i, [&](TView piece) { Append(whole, piece); });
      item.Values.push_back(send(whole));
    }
  }
}

std::vector<Bytes> TBindList::TakeLobs(bool failed) {
  std::vector<Bytes> lobs;
  for (size_t b = 0; b < FBinds.size(); ++b)
    if (failed || !ComesBack(b))
      std::ranges::move(std::exchange(FBinds[b].Lobs, {}), std::back_inserter(lobs));
  return lobs;
}

// Without indicators, objects come back without an int behind them. The flags of old servers were recorded of
// texts only.
void TBindList::WriteDescriptions(TMessageWriter& writer) const {
  const bool isOld = writer.Level < 9;
  for (const TItem& item : FBinds) {
    const uint16_t type = item.Column.Type;
    int flags = item.ArraySize ? kArray : 0;
    if (type != otObject) flags |= isOld ? kIndicators | kOldBind : kIndicators;
    WriteDescription(writer, {.Type = type,
                              .Flags = static_cast<uint8_t>(flags),
                              .Size = item.Column.Size,
                              .ArraySize = item.ArraySize,
                              .MoreFlags = isOld && IsText(type) ? kOldText : 0,
                              .ObjectId = item.Column.ObjectId,
                              .Form = item.Column.Form});
  }
}

void TBindList::WriteRows(TMessageWriter& writer) const {
  constexpr uint8_t kRow = 7;
  std::vector<const TItem*> sent;
  for (const bool last : {false, true})
    for (const TItem& item : FBinds)
      if (item.Last == last && !item.Bind->Returning) sent.push_back(&item);
  if (sent.empty()) return;
  for (uint32_t row = 0; row < FRequest.Iterations; ++row) {
    writer.Byte(kRow);
    for (const TItem* item : sent) {
      if (item->IsInPieces) {
        TMessageWriter::TLongValue value(writer, item->Sizes[row]);
        ReadPieces(*item, FRequest.FirstRow + row, [&](TView piece) { value.Add(piece); });
        value.End();
        continue;
      }
      if (item->ArraySize) writer.Int(item->Count);
      for (const TView value : std::span(item->Values).subspan(row * size_t{item->Count}, item->Count))
        WriteValue(writer, item->Column, value);
    }
  }
}

bool TBindList::ComesBack(size_t bind) const {
  if (FBinds[bind].Bind->Returning) return true;
  return FRequest.Class != TStatementClass::Dml &&
         !(bind < FDirections.size() && FDirections[bind] == kInput);
}

void TBindList::ReadRow(TMessageReader& reader) {
  if (FRow >= FRequest.Iterations) ThrowProtocolError(u"more values than were asked for");
  bool objectLast = false;
  for (size_t b = 0; b < FBinds.size(); ++b) {
    if (!ComesBack(b)) continue;
    const TItem& item = FBinds[b];
    const TBind& bind = *item.Bind;
    objectLast = item.Column.Type == otObject;
    if (bind.Returning) {
      const uint32_t count = reader.Unsigned(4);
      ReceiveValues(reader, item, FRequest.FirstRow + FRow, count, bind.Objects ? count : 1);
    } else if (item.ArraySize) {
      const uint32_t count = reader.Unsigned(4);
      ReceiveValues(reader, item, 0, count, bind.MaxElements);
      if (bind.Elements) *bind.Elements = std::min(count, bind.MaxElements);
    } else {
      ReceiveValues(reader, item, FRequest.FirstRow + FRow, 1, 1);
    }
  }
  // Recorded in another form of numbers only: if there is an int all the same, it shows. No message begins
  // with 0.
  if (objectLast && reader.Peek(0) == 0) reader.Byte();
  ++FRow;
}

void TBindList::ReceiveValues(TMessageReader& reader, const TItem& item, uint32_t firstRow, uint32_t count,
                              uint32_t room) {
  for (uint32_t i = 0; i < count; ++i) {
    FObjects.Clear();
    const TWireSlice cell = ReadCell(reader, item.Column, FObjects);
    const int64_t cut = item.Column.Type == otObject ? 0 : reader.Int(4);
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

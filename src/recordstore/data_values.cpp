// Reading and writing the fields of a record.
#include <cmath>

#include "tervak/common/decimals.h"
#include "tervak/common/memory.h"
#include "tervak/recordstore/condition.h"
#include "tervak/recordstore/data.h"
#include "tervak/recordstore/integer_values.h"
#include "tervak/recordstore/line_breaks.h"
#include "tervak/recordstore/unpadded_text.h"
#include "tervak/runtime/fields.h"

namespace tervak {

double RoundToScale(double value, int scale) {
  if (scale <= 0 || !std::isnormal(value) || std::fabs(value) >= 0x1p50) return value;
  const double factor = Power10(static_cast<unsigned>(scale));
  const double scaled = value * factor;
  if (std::trunc(scaled) == scaled) return value;
  return std::trunc(scaled + std::copysign(0.5, value)) / factor;
}

namespace {

[[noreturn]] void RaiseTooLong(const String& text) {
  throw EDatabaseError(Format(u"String value is too long: %s", text));
}
[[noreturn]] void RaiseTooLong(const Bytes&) { throw EDatabaseError(u"Binary value is too long"); }

void CheckRoom(AnsiView text, int room) {
  if (text.size() > static_cast<size_t>(room)) RaiseTooLong(AnsiToWide(text));
}
void CheckRoom(StringView text, int room) {
  if (text.size() > static_cast<size_t>(room)) RaiseTooLong(String(text));
}

void PutLen(const TFieldSlot& slot, size_t length) {
  Marshal::Write<uint16_t>(slot.Len, 0, static_cast<uint16_t>(length));
}

void ReplaceHeapBuf(TStringHeap& heap, const TFieldSlot& slot, uint8_t* buffer) {
  void* old = Marshal::ReadPtr<void>(slot.Data);
  Marshal::WritePtr(slot.Data, 0, buffer);
  heap.DisposeBuf(old);
}

void PutText(TStringHeap& heap, const TFieldSlot& slot, AnsiView text) {
  const int room = slot.DataType == dtGuid ? std::min(slot.Length, 38) : slot.Length;
  CheckRoom(text, room);
  const auto length = static_cast<int>(text.size());
  if (slot.DataType == dtExtString) {
    ReplaceHeapBuf(heap, slot, heap.AllocStr(text.data() ? text.data() : "", length));
  } else {
    CopyBuffer(text.data(), slot.Data, length);
    slot.Data[length] = 0;
  }
  PutLen(slot, text.size());
}

// `text` may lie at any address.
void PutWideText(TStringHeap& heap, const TFieldSlot& slot, const void* text, int length) {
  if (length > slot.Length) {
    String copy(static_cast<size_t>(length), u'\0');
    CopyBuffer(text, copy.data(), 2 * ptrdiff_t{length});
    RaiseTooLong(copy);
  }
  if (slot.DataType == dtExtWideString) {
    ReplaceHeapBuf(heap, slot, heap.AllocWideStr(text, length));
  } else {
    CopyBuffer(text, slot.Data, 2 * ptrdiff_t{length});
    Marshal::WriteInt16(slot.Data, 2 * ptrdiff_t{length}, 0);
  }
  PutLen(slot, static_cast<size_t>(length));
}

void PutBytes(TStringHeap& heap, const TFieldSlot& slot, const void* bytes, int length) {
  if (length > slot.Length) RaiseTooLong(Bytes());
  if (slot.DataType == dtExtVarBytes) {
    uint8_t* buffer = heap.NewBuf(length);
    CopyBuffer(bytes, buffer, length);
    ReplaceHeapBuf(heap, slot, buffer);
  } else {
    CopyBuffer(bytes, slot.Data, length);
  }
  PutLen(slot, static_cast<size_t>(length));
}

constexpr TDateFormat HandOverFormat(TDataTypeCode type) {
  return type == dtDate ? dfDate : type == dtTime ? dfTime : dfMSecs;
}

}  // namespace

// --- Nulls

bool TData::TestNull(const TFieldDesc* field, uint8_t* recBuf) {
  if (field->HasParent()) return GetChildFieldIsNull(field, recBuf);
  return recBuf[IndicatorOffset(field)] == 1 && CheckBlobNull(field, recBuf);
}

bool TData::CheckBlobNull(const TFieldDesc* field, uint8_t* recBuf) {
  if (!field->IsBlob()) return true;
  TBlob* blob = FindBlob(field, recBuf);
  if (!blob || blob->Data()->IsEmpty()) return true;
  FillBuffer(recBuf + IndicatorOffset(field), GetIndicatorItemSize(), 0);
  return false;
}

void TData::SetNull(const TFieldDesc* field, uint8_t* recBuf, bool value) {
  if (field->HasParent()) {
    if (value) PutChildField(field, recBuf, {});
    return;
  }
  recBuf[field->NullOffset >= 0 ? field->NullOffset : IndicatorOffset(field)] = value;
  if (value && field->IsBlob())
    if (TBlob* blob = FindBlob(field, recBuf)) blob->Clear();
}

// --- Fields of objects

// The path below the top-level column, as in LINES[3].QTY; `root` becomes that column.
String TData::ChildPath(const TFieldDesc* field, const TFieldDesc*& root) {
  String path = field->Name();
  for (root = field->ParentField(); root->HasParent(); root = root->ParentField())
    path = root->Name() + (root->DataType() == dtArray ? u"" : u".") + path;
  return path;
}

void TData::GetChildField(const TFieldDesc* field, uint8_t* recBuf, TFieldValue& value) {
  const TFieldDesc* root;
  const String path = ChildPath(field, root);
  value.Data = nullptr;
  value.Len = 0;
  value.IsNull = true;
  if (auto* object = static_cast<TDBObject*>(GetFieldObject(root, recBuf)))
    object->GetAttributeValue(path, value);
}

bool TData::GetChildFieldIsNull(const TFieldDesc* field, uint8_t* recBuf) {
  const TFieldDesc* root;
  const String path = ChildPath(field, root);
  auto* object = static_cast<TDBObject*>(GetFieldObject(root, recBuf));
  return !object || object->GetAttrIsNull(path);
}

void TData::PutChildField(const TFieldDesc* field, uint8_t* recBuf, const TFieldValue& value) {
  const TFieldDesc* root;
  const String path = ChildPath(field, root);
  if (auto* object = static_cast<TDBObject*>(GetFieldObject(root, recBuf)))
    object->SetAttributeValue(path, value);
}

// --- Where values lie

TFieldValue TData::GetFieldValue(const TFieldDesc* field, uint8_t* recBuf) {
  TFieldValue value;
  value.DataType = field->DataType();
  value.SubDataType = field->SubDataType();
  value.HasParent = field->HasParent();
  value.Fixed = field->Fixed;
  if (value.HasParent) {
    GetChildField(field, recBuf, value);
  } else {
    value.Data = recBuf + field->DataOffset;
    if (field->HasValueLen()) value.Len = Marshal::Read<uint16_t>(recBuf, field->Offset);
  }
  return value;
}

TFieldValue TData::GetMappedValue(const TFieldDesc* field, uint8_t* recBuf) {
  TFieldValue value = GetFieldValue(field, recBuf);
  if (value.Data) DecryptFieldData(field, value);
  return value;
}

TFieldSlot TData::GetFieldSlot(const TFieldDesc* field, uint8_t* recBuf) const {
  TFieldSlot slot;
  slot.Data = recBuf + field->DataOffset;
  slot.Len = field->HasValueLen() ? recBuf + field->Offset : nullptr;
  slot.DataType = field->DataType();
  slot.Length = field->HasValueLen() ? field->Length : field->Size;
  slot.Scale = field->Scale;
  slot.HasParent = field->HasParent();
  return slot;
}

// --- The forms of the dataset's fields

bool TData::GetField(const TFieldDesc* field, uint8_t* recBuf, void* dest, uint16_t& dataLen,
                     bool needConvert) {
  dataLen = 0;
  bool isNull = GetNull(field, recBuf);
  if (!dest) return !isNull;
  // Null objects are handed out, but nothing is made from them.
  const TDataTypeCode shown = needConvert ? field->GetMapDataType() : field->DataType();
  if (isNull && !RecordSetClass().IsSharedObjectDataType(shown)) return false;
  if (field->HasParent()) {
    TFieldValue value;
    value.DataType = field->DataType();
    GetChildField(field, recBuf, value);
    if (!value.Data) return false;
    isNull = value.IsNull;
    dataLen = value.Len;
    GetFieldData(field, value.Data, dataLen, dest, needConvert);
  } else {
    if (field->HasValueLen()) dataLen = Marshal::Read<uint16_t>(recBuf, field->Offset);
    GetFieldData(field, recBuf + field->DataOffset, dataLen, dest, needConvert);
  }
  if (isNull || dataLen == 0) return !isNull;
  const bool trim = field->Fixed ? FTrimFixedChar : FTrimVarChar;
  switch (shown) {
    case dtString:
    case dtExtString:
      if (trim) {
        dataLen = static_cast<uint16_t>(UnpaddedLength<char>(dest, dataLen, EmptyStrIsNull));
        static_cast<char*>(dest)[dataLen] = 0;
      }
      break;
    case dtWideString:
    case dtExtWideString:
      if (trim) {
        dataLen = static_cast<uint16_t>(UnpaddedLength<char16_t>(dest, dataLen, EmptyStrIsNull));
        Marshal::WriteInt16(dest, 2 * dataLen, 0);
      }
      break;
    case dtBytes:
      FillBuffer(PtrOffset(dest, dataLen), (needConvert ? field->GetMapLength() : field->Length) - dataLen,
                 0);
      break;
    default:
      break;
  }
  return true;
}

void TData::GetFieldData(const TFieldDesc* field, const uint8_t* data, uint16_t& dataLen, void* dest, bool) {
  const TDataTypeCode type = field->DataType();
  auto* to = static_cast<uint8_t*>(dest);
  if (IsHeapType(type)) {
    data = Marshal::ReadPtr<const uint8_t>(data);
    if (!data) dataLen = 0;
  }
  switch (type) {
    case dtString:
    case dtExtString:
      if (NeedConvertEOL()) {
        dataLen = static_cast<uint16_t>(ExpandLineBreaksA(data, dataLen, to, field->Length));
      } else {
        CopyBuffer(data, to, dataLen);
        to[dataLen] = 0;
      }
      break;
    case dtWideString:
    case dtExtWideString:
      if (NeedConvertEOL()) {
        dataLen = static_cast<uint16_t>(ExpandLineBreaksW(data, dataLen, to, field->Length));
      } else {
        CopyBuffer(data, to, 2 * dataLen);
        Marshal::WriteInt16(to, 2 * dataLen, 0);
      }
      break;
    case dtGuid:
      CopyBuffer(data, to, dataLen);
      to[dataLen] = 0;
      break;
    case dtBytes:
      CopyBuffer(data, to, dataLen);
      break;
    case dtVarBytes:
    case dtExtVarBytes:
      Marshal::Write<uint16_t>(to, 0, dataLen);
      CopyBuffer(data, to + 2, dataLen);
      break;
    case dtDate:
    case dtTime:
    case dtDateTime:
      field->RecordSetClass().GetDateFromBuf(data, to, field->HasParent(), HandOverFormat(type));
      break;
    case dtVariant:
      *static_cast<Variant*>(dest) =
          static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(data))->Value;
      break;
    default:
      CopyBuffer(data, to, field->IsBlob() ? sizeof(void*) : field->Size);
  }
}

namespace {

// A value in the form of its field's slot, made outside the record.
class SlotValue {
 public:
  SlotValue(TData& data, const TFieldDesc* field, uint8_t* recBuf)
      : Slot(data.GetFieldSlot(field, recBuf)),
        FHeap(data.StringHeap),
        FBytes(static_cast<size_t>(std::max(field->Size, 8)) + 2) {
    Slot.Data = FBytes.data() + 2;
    if (Slot.Len) Slot.Len = FBytes.data();
    if (Slot.DataType == dtVariant) {
      FVariant = NewShared<TVariantObject>();
      Marshal::WritePtr(Slot.Data, 0, static_cast<TSharedObject*>(FVariant.Get()));
    }
    if (!field->HasParent() || !field->IsSharedObject()) return;
    TFieldValue present;  // objects are changed in place
    present.DataType = field->DataType();
    data.GetChildField(field, recBuf, present);
    if (present.Data) CopyBuffer(present.Data, Slot.Data, sizeof(void*));
  }
  ~SlotValue() {
    if (IsHeapType(Slot.DataType)) FHeap.DisposeBuf(Marshal::ReadPtr<void>(Slot.Data));
  }
  SlotValue(const SlotValue&) = delete;
  SlotValue& operator=(const SlotValue&) = delete;
  uint16_t Len() const { return Slot.Len ? Marshal::Read<uint16_t>(Slot.Len) : 0; }

  TFieldSlot Slot;

 private:
  TStringHeap& FHeap;
  Bytes FBytes;
  Ref<TVariantObject> FVariant;
};

}  // namespace

// Tries a new value on the constraint of its field, before the record has it.
void TData::CheckNewValue(const TFieldDesc* field, uint8_t* recBuf, const void* source, uint16_t len,
                          bool needConvert, bool isDatabaseValue) {
  TConstraint* constraint = field->Constraint;
  if (!constraint->Root() || constraint->UsesOtherFields()) return;
  if (!source || field->IsSharedObject()) {
    TFieldValue value(source, len, field->DataType());
    return CheckFieldConstraint(field, recBuf, source ? &value : nullptr, constraint);
  }
  const SlotValue made(*this, field, recBuf);
  PutFieldData(field, made.Slot, source, len, needConvert, isDatabaseValue);
  TFieldValue value(made.Slot.Data, made.Len(), field->DataType());
  value.Fixed = field->Fixed;
  value.HasParent = field->HasParent();
  CheckFieldConstraint(field, recBuf, &value, constraint);
}

void TData::PutField(const TFieldDesc* field, uint8_t* recBuf, const void* source, uint16_t len,
                     bool needConvert, bool isDatabaseValue) {
  if (field->Constraint) CheckNewValue(field, recBuf, source, len, needConvert, isDatabaseValue);
  if (!source) {
    SetNull(field, recBuf, true);
  } else if (field->HasParent()) {
    const SlotValue made(*this, field, recBuf);
    PutFieldData(field, made.Slot, source, len, needConvert, isDatabaseValue);
    PutChildField(field, recBuf, {made.Slot.Data, made.Len(), field->DataType()});
  } else {
    const TFieldSlot slot = GetFieldSlot(field, recBuf);
    PutFieldData(field, slot, source, len, needConvert, isDatabaseValue);
    SetNull(field, recBuf, IsNullText(slot));
  }
  if (source && field->DataType() == dtFloat && len == sizeof(TLongNumber) &&
      field->GetMapDataType() == dtFloat)
    KeepLongNumber(field, recBuf, *static_cast<const TLongNumber*>(source)->Decimal);
  SetChanged(field, recBuf, true);
}

bool TData::IsNullText(const TFieldSlot& slot) const {
  return (SetEmptyStrToNull || EmptyStrIsNull) && IsTextType(slot.DataType) &&
         Marshal::Read<uint16_t>(slot.Len) == 0;
}

void TData::PutFieldData(const TFieldDesc* field, const TFieldSlot& slot, const void* source, uint16_t len,
                         bool, bool isDatabaseValue) {
  switch (slot.DataType) {
    case dtString:
    case dtExtString:
    case dtGuid:
      PutText(StringHeap, slot, {static_cast<const char*>(source), len});
      break;
    case dtWideString:
    case dtExtWideString:
      PutWideText(StringHeap, slot, source, len);
      break;
    case dtFloat: {
      const auto value = Marshal::Read<double>(source);
      Marshal::Write<double>(slot.Data, 0, isDatabaseValue ? value : RoundToScale(value, slot.Scale));
      break;
    }
    case dtDate:
    case dtTime:
    case dtDateTime:
      field->RecordSetClass().PutDateToBuf(slot.Data, source, slot.HasParent, HandOverFormat(slot.DataType));
      break;
    case dtBytes:
      PutBytes(StringHeap, slot, source, len);
      break;
    case dtVarBytes:
    case dtExtVarBytes:
      if (source) {
        PutBytes(StringHeap, slot, PtrOffset(source, 2), Marshal::Read<uint16_t>(source));
      } else {
        PutBytes(StringHeap, slot, nullptr, 0);
      }
      break;
    case dtVariant:
      static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(slot.Data))->Value =
          *static_cast<const Variant*>(source);
      break;
    default:
      CopyBuffer(source, slot.Data, field->IsBlob() ? sizeof(void*) : field->Size);
  }
}

// --- Variants

Variant TData::GetFieldAsVariant(const TFieldDesc* field, uint8_t* recBuf, bool useRollback) {
  if (GetNull(field, recBuf)) return Variant::Null();
  if (field->DataType() == dtFloat && MayHaveLongNumber(field, recBuf))
    if (Variant number = GetLongNumber(field, recBuf); !number.IsEmpty()) return number;
  const TFieldValue value = GetFieldValue(field, recBuf);
  return value.IsNull || !value.Data ? Variant::Null() : GetDataAsVariant(value, useRollback);
}

Variant TData::GetMappedFieldAsVariant(const TFieldDesc* field, uint8_t* recBuf, bool useRollback) {
  if (field->DataType() == dtFloat && field->GetMapDataType() == dtFloat)
    return GetFieldAsVariant(field, recBuf, useRollback);
  if (GetNull(field, recBuf)) return Variant::Null();
  const TFieldValue value = GetMappedValue(field, recBuf);
  return value.IsNull || !value.Data ? Variant::Null() : GetDataAsVariant(value, useRollback);
}

void TData::PutFieldAsVariant(const TFieldDesc* field, uint8_t* recBuf, const Variant& value,
                              bool isDatabaseValue) {
  if (value.IsClear()) {
    SetNull(field, recBuf, true);
  } else if (field->HasParent()) {
    const SlotValue made(*this, field, recBuf);
    PutDataAsVariant(made.Slot, value, isDatabaseValue);
    PutChildField(field, recBuf, {made.Slot.Data, made.Len(), field->DataType()});
  } else {
    const TFieldSlot slot = GetFieldSlot(field, recBuf);
    PutDataAsVariant(slot, value, isDatabaseValue);
    SetNull(field, recBuf, IsNullText(slot));
  }
  if (!value.IsClear() && field->DataType() == dtFloat) KeepLongNumber(field, recBuf, value);
  SetChanged(field, recBuf, true);
}

namespace {

TBlob& BlobAt(const uint8_t* data) { return *static_cast<TBlob*>(Marshal::ReadPtr<TSharedObject>(data)); }

}  // namespace

Variant TData::GetDataAsVariant(const TFieldValue& value, bool useRollback) {
  const uint8_t* data = value.Data;
  const bool trim = value.Fixed ? FTrimFixedChar : FTrimVarChar;
  const auto date = [&](auto into, TDateFormat format) {
    RecordSetClass().GetDateFromBuf(data, &into, value.HasParent, format);
    return into;
  };
  if (IsIntegerType(value.DataType))
    return VisitInteger(value.DataType, data, [](auto integer) -> Variant { return integer; });
  switch (value.DataType) {
    case dtExtString:
    case dtExtWideString:
    case dtExtVarBytes: {
      TFieldValue inlined = value;
      inlined.Data = Marshal::ReadPtr<const uint8_t>(data);
      if (!inlined.Data) inlined.Len = 0;
      inlined.DataType = value.DataType == dtExtString       ? dtString
                         : value.DataType == dtExtWideString ? dtWideString
                                                             : dtVarBytes;
      return GetDataAsVariant(inlined);
    }
    case dtString: {
      const size_t length = trim ? UnpaddedLength<char>(data, value.Len, EmptyStrIsNull) : value.Len;
      return AnsiString(reinterpret_cast<const char*>(data), length);
    }
    case dtWideString: {
      String text(trim ? UnpaddedLength<char16_t>(data, value.Len, EmptyStrIsNull) : value.Len, u'\0');
      CopyBuffer(data, text.data(), std::ssize(text) * 2);
      return text;
    }
    case dtSingle:
      return double{Marshal::Read<float>(data)};
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      return Marshal::Read<double>(data);
    case dtBCD:
      return Currency{Marshal::ReadInt64(data)};
    case dtFMTBCD:
      return Marshal::Read<TBcd>(data);
    case dtDate:
      return Variant::Date(date(int32_t{}, dfDate) - DateDelta);
    case dtTime:
      return Variant::Date(date(int32_t{}, dfTime) / 86400000.0);
    case dtDateTime: {
      const auto ms = static_cast<double>(RoundHalfEven(date(double{}, dfMSecs)));
      return Variant::Date(TimeStampToDateTime(MSecsToTimeStamp(ms)));
    }
    case dtSQLTimeStamp:
      return Marshal::Read<TSQLTimeStamp>(data);
    case dtSQLTimeStampOffset:
      return Marshal::Read<TSQLTimeStampOffset>(data);
    case dtBoolean:
      return Marshal::ReadInt16(data) != 0;
    case dtBytes:
    case dtVarBytes:
      return BufferToBytes(data, value.Len);
    case dtBlob:
    case dtMemo:
    case dtWideMemo: {
      TBlob& blob = BlobAt(data);
      const RollbackUse use(blob, useRollback);
      if (blob.IsNull()) return Variant::Null();
      if (value.DataType == dtBlob) return blob.GetAsBytes();
      return blob.GetAsWideString();
    }
    case dtVariant:
      return static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(data))->Value;
    case dtGuid:
      if (!value.Len) return AnsiString("{00000000-0000-0000-0000-000000000000}");
      return AnsiString(reinterpret_cast<const char*>(data), value.Len);
    default:
      throw EConvertError(Format(u"Cannot convert type %d", value.DataType));
  }
}

namespace {

[[noreturn]] void RaiseCannotConvert() { throw EConvertError(u"Cannot convert type"); }

// Whole numbers from numbers and texts; what does not fit raises.
template <class T>
T ToInteger(const Variant& value) {
  if (value.Type() == varBoolean || !(value.IsNumeric() || value.IsStr())) RaiseCannotConvert();
  if constexpr (std::is_same_v<T, uint64_t>) {
    return value.ToUInt64();
  } else {
    const int64_t whole = value.IsStr() ? StrToInt64(value.ToString()) : value.ToInt64();
    if (whole != static_cast<T>(whole)) throw ERangeError(Format(u"Value is out of range: %d", whole));
    return static_cast<T>(whole);
  }
}

double ToReal(const Variant& value, int scale, bool isDatabaseValue) {
  if (value.Type() == varBoolean || !(value.IsNumeric() || value.IsStr())) RaiseCannotConvert();
  const double real = value.IsStr() ? StrToFloat(value.ToString()) : value.ToDouble();
  return isDatabaseValue || value.IsOrdinal() ? real : RoundToScale(real, scale);
}

}  // namespace

void TData::PutDataAsVariant(const TFieldSlot& slot, const Variant& value, bool isDatabaseValue) {
  uint8_t* to = slot.Data;
  if (IsIntegerType(slot.DataType))
    return VisitInteger(slot.DataType, to, [&](auto present) {
      const auto whole = ToInteger<decltype(present)>(value);
      using Stored = std::conditional_t<sizeof whole == 1, int16_t, decltype(present)>;
      Marshal::Write<Stored>(to, 0, whole);
    });
  switch (slot.DataType) {
    case dtString:
    case dtExtString:
    case dtGuid:
      PutText(StringHeap, slot, value.ToAnsi());
      break;
    case dtWideString:
    case dtExtWideString: {
      const String text = value.ToString();
      CheckRoom(text, slot.Length);
      PutWideText(StringHeap, slot, text.data(), static_cast<int>(text.size()));
      break;
    }
    case dtSingle:
      Marshal::Write<float>(to, 0, static_cast<float>(ToReal(value, slot.Scale, isDatabaseValue)));
      break;
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      Marshal::Write<double>(to, 0, ToReal(value, slot.Scale, isDatabaseValue));
      break;
    case dtBCD:
      Marshal::WriteInt64(to, 0, value.ToCurrency().Scaled);
      break;
    case dtFMTBCD:
      Marshal::Write<TBcd>(to, 0, value.ToBcd());
      break;
    case dtDate:
    case dtTime:
    case dtDateTime: {
      const TDateTime date = value.ToDate();
      RecordSetClass().PutDateToBuf(to, &date, slot.HasParent, dfDateTime);
      break;
    }
    case dtSQLTimeStamp:
      Marshal::Write<TSQLTimeStamp>(to, 0, value.ToSQLTimeStamp());
      break;
    case dtSQLTimeStampOffset:
      Marshal::Write<TSQLTimeStampOffset>(to, 0, value.ToSQLTimeStampOffset());
      break;
    case dtBoolean:
      if (!value.IsNumeric() && !value.IsStr()) RaiseCannotConvert();
      Marshal::WriteInt16(to, 0, value.ToBoolean());
      break;
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes: {
      Assert(value.Type() == varByteArray, "Invalid VType");
      const Bytes& bytes = value.ByteArray();
      Assert(bytes.size() <= static_cast<size_t>(slot.Length), "Invalid data size");
      PutBytes(StringHeap, slot, bytes.data(), static_cast<int>(bytes.size()));
      break;
    }
    case dtBlob:
    case dtMemo:
    case dtWideMemo:
      if (value.Type() == varByteArray) {
        BlobAt(to).SetAsBytes(value.ByteArray());
      } else if (slot.DataType == dtWideMemo) {
        BlobAt(to).SetAsWideString(value.ToString());
      } else {
        BlobAt(to).SetAsAnsiString(value.ToAnsi());
      }
      break;
    case dtVariant:
      static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(to))->Value = value;
      break;
    default:
      RaiseCannotConvert();
  }
}

}  // namespace tervak

#include "tervak/recordstore/field_desc.h"

#include "tervak/common/memory.h"
#include "tervak/recordstore/object_type.h"
#include "tervak/runtime/datetime.h"

namespace tervak {

namespace {

enum TypeKind : uint8_t { tkPlain, tkHeap, tkBlob, tkVariant };

struct TypeRow {
  uint8_t Size;     // of the slot, without the text or bytes in it
  uint8_t PerUnit;  // bytes a unit of the declared length
  bool ValueLen;
  TypeKind Kind;
};

constexpr TypeRow kOther = {8, 0, false, tkPlain};

constexpr TypeRow RowOf(TDataTypeCode type) {
  switch (type) {
    case dtString:
      return {3, 1, true, tkPlain};
    case dtWideString:
      return {4, 2, true, tkPlain};
    case dtExtString:
    case dtExtWideString:
    case dtExtVarBytes:
      return {10, 0, true, tkHeap};
    case dtFixedChar:
    case dtFixedWideChar:
      return {8, 0, true, tkPlain};
    case dtInt8:
    case dtInt16:
    case dtUInt8:
    case dtUInt16:
    case dtBoolean:
      return {2, 0, false, tkPlain};
    case dtInt32:
    case dtUInt32:
    case dtSingle:
      return {4, 0, false, tkPlain};
    case dtFMTBCD:
      return {34, 0, false, tkPlain};
    case dtSQLTimeStamp:
      return {16, 0, false, tkPlain};
    case dtSQLTimeStampOffset:
      return {20, 0, false, tkPlain};
    case dtBytes:
    case dtVarBytes:
      return {2, 1, true, tkPlain};
    case dtBlob:
    case dtMemo:
    case dtWideMemo:
      return {8, 0, false, tkBlob};
    case dtVariant:
      return {8, 0, false, tkVariant};
    case dtGuid:
      return {41, 0, true, tkPlain};
    default:
      return kOther;
  }
}

}  // namespace

int TRecordSetClass::GetBufferSize(TDataTypeCode type, int length) const {
  const TypeRow row = RowOf(type);
  return row.Size + row.PerUnit * length;
}
bool TRecordSetClass::HasValueLen(TDataTypeCode type) const { return RowOf(type).ValueLen; }
bool TRecordSetClass::IsBlobDataType(TDataTypeCode type) const { return RowOf(type).Kind == tkBlob; }
bool TRecordSetClass::IsSharedObjectDataType(TDataTypeCode type) const {
  return IsBlobDataType(type) || IsObjectDataType(type);
}
bool TRecordSetClass::IsComplexDataType(TDataTypeCode type) const {
  const TypeKind kind = RowOf(type).Kind;
  return kind == tkHeap || kind == tkVariant || IsSharedObjectDataType(type);
}

void TRecordSetClass::GetDateFromBuf(const void* buf, void* date, bool, TDateFormat format) const {
  const auto value = Marshal::Read<TDateTime>(buf);
  switch (format) {
    case dfMSecs:
      Marshal::Write<double>(date, 0, TimeStampToMSecs(DateTimeToTimeStamp(value)));
      break;
    case dfDateTime:
      Marshal::Write<TDateTime>(date, 0, value);
      break;
    case dfTime:
      Marshal::Write<int32_t>(date, 0, DateTimeToTimeStamp(value).Time);
      break;
    case dfDate:
      Marshal::Write<int32_t>(date, 0, DateTimeToTimeStamp(value).Date);
      break;
  }
}

void TRecordSetClass::PutDateToBuf(void* buf, const void* date, bool, TDateFormat format) const {
  TDateTime value = 0;
  switch (format) {
    case dfMSecs:
      value = TimeStampToDateTime(
          MSecsToTimeStamp(static_cast<double>(RoundHalfEven(Marshal::Read<double>(date)))));
      break;
    case dfDateTime:
      value = Marshal::Read<TDateTime>(date);
      break;
    case dfTime:
      value = TimeStampToDateTime({Marshal::ReadInt32(date), DateDelta});
      break;
    case dfDate:
      value = TimeStampToDateTime({0, Marshal::ReadInt32(date)});
      break;
  }
  Marshal::Write<TDateTime>(buf, 0, value);
}

Own<TFieldDesc> TRecordSetClass::CreateFieldDesc() const { return New<TFieldDesc>(*this); }

TFieldDesc::TFieldDesc(const TRecordSetClass& recordSetClass) : FRecordSetClass(&recordSetClass) {}
TFieldDesc::~TFieldDesc() = default;

void TFieldDesc::SetName(String name) {
  if (FList) FList->FNames.clear();
  FName = std::move(name);
}

void TFieldDesc::SetActualName(String name) {
  if (FList) FList->FNames.clear();
  FActualName = std::move(name);
}

void TFieldDesc::SetDataType(TDataTypeCode type) {
  FDataType = type;
  const TRecordSetClass& c = *FRecordSetClass;
  FFlags = {c.IsBlobDataType(type), c.IsObjectDataType(type), c.IsSharedObjectDataType(type),
            c.IsComplexDataType(type), c.HasValueLen(type)};
}

void TFieldDesc::SetObjectType(TObjectType* type) {
  if (type != FObjectType.Get()) FObjectType = Ref<TObjectType>(type);
}

void TFieldDesc::SetParentField(TFieldDesc* parent) {
  if (FList) FList->FNames.clear();
  FParentField = parent;
}

TFieldDesc* TFieldDescs::Add(Own<TFieldDesc> field) {
  FNames.clear();
  field->FList = this;
  FItems.push_back(std::move(field));
  return FItems.back().get();
}

void TFieldDescs::Clear() {
  FNames.clear();
  FItems.clear();
}

TFieldDesc* TFieldDescs::FindField(StringView name) const {
  if (FNames.empty()) {
    for (const auto& field : FItems)
      if (!field->HasParent()) FNames.emplace(field->FName, field.get());
    for (const auto& field : FItems) {
      if (field->HasParent()) FNames.emplace(field->FName, field.get());
      FNames.emplace(field->FActualName, field.get());
    }
  }
  const auto found = FNames.find(name);
  return found == FNames.end() ? nullptr : found->second;
}

TFieldDesc* TFieldDescs::FieldByName(StringView name) const {
  if (TFieldDesc* field = FindField(name)) return field;
  throw Exception(Format(u"Field %s not found", name));
}

}  // namespace tervak

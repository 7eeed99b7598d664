#include "tervak/provider/param_desc.h"

#include "tervak/provider/connection.h"
#include "tervak/recordstore/field_type_map.h"
#include "tervak/runtime/fields.h"

namespace tervak {

void TParamDesc::BeforeDestruction() noexcept {
  FreeBuffer();
  TObject::BeforeDestruction();
}

void TParamDesc::FreeBuffer() {
  if (FValue.Type() == varVariantArrayRef) FValue.Clear();
  FEncryptedItems.clear();
}

void TParamDesc::Assign(const TParamDesc& source) {
  FName = source.FName;
  FDataType = source.FDataType;
  FSubDataType = source.FSubDataType;
  FParamType = source.FParamType;
  FSize = source.FSize;
  FIsNull = source.FIsNull;
  FIsBound = source.FIsBound;
  FConvertEOL = source.FConvertEOL;
  FNational = source.FNational;
}

void TParamDesc::SetDataType(TDataTypeCode value) {
  if (value == FDataType) return;
  if (FArraySize > 1) FreeBuffer();
  FDataType = value;
}

void TParamDesc::SetSize(int value) {
  if (value == FSize) return;
  if (FArraySize > 1) FreeBuffer();
  FSize = value;
}

void TParamDesc::SetArraySize(int value) {
  if (value == FArraySize) return;
  FreeBuffer();
  FArraySize = value;
}

bool TParamDesc::IsObjectValue() const {
  return FDataType == dtBlob || FDataType == dtMemo || FDataType == dtWideMemo || FDataType == dtObject;
}

int TParamDesc::GetMaxStringSize(TCRConnection* connection) const {
  Variant size;
  connection->GetProp(prMaxStringSize, size);
  return size.ToInt32();
}

// --- The value as a whole

void TParamDesc::SetValue(const Variant& value) {
  if (value.Type() == varVariantArrayRef) {
    Variant reference = value;
    SetValueArr(&reference.Items());
    return;
  }
  if (FEncryptor)
    FValue = EncryptValue(FDataType, value);
  else
    FValue = value;  // into the room of the last one
  FIsNull = FValue.IsClear();
}

void TParamDesc::SetValueArr(Variant::Array* values) {
  FreeBuffer();
  FArraySize = static_cast<int>(values->size());
  if (values->empty()) return SetNull(true);  // item 0 is then the parameter's own value
  if (FEncryptor) {
    for (const Variant& value : *values) {
      TBlob* const blob = value.IsObject() ? value.ObjectAs<TBlob>() : nullptr;
      FEncryptedItems.push_back(blob ? SharedObjectToVariant(EncryptObject(FDataType, blob).Get())
                                     : EncryptValue(FDataType, value));
    }
    values = &FEncryptedItems;
  }
  FValue = Variant::ArrayRef(values);
  FIsNull = false;
}

TSharedObject* TParamDesc::GetObject() const { return FValue.IsObject() ? FValue.Object() : nullptr; }

void TParamDesc::SetObject(TSharedObject* object) {
  if (FEncryptor && object)
    FValue = SharedObjectToVariant(EncryptObject(FDataType, object).Get());
  else
    FValue = SharedObjectToVariant(object);
}

void TParamDesc::SetNull(bool value) {
  FIsNull = value;
  if (!FValue.IsObject() && FArraySize <= 1) FValue = value ? Variant::Null() : Variant();
}

// --- Items

void TParamDesc::CheckArrayIndex(int index) const {
  if (index < 0 || (index > 0 && index >= FArraySize)) throw ERangeError(u"Array index out of range");
}

const Variant& TParamDesc::Item(int index) const {
  CheckArrayIndex(index);
  return FValue.Type() == varVariantArrayRef ? FValue.Items().at(index) : FValue;
}

Variant TParamDesc::GetItemValue(int index) const { return FArraySize < 2 ? GetValue() : Item(index); }

void TParamDesc::SetItemValue(int index, const Variant& value) {
  Variant& item = Item(index);
  item = FEncryptor ? EncryptValue(FDataType, value) : value;
  if (FArraySize <= 1) FIsNull = item.IsClear();
}

TSharedObject* TParamDesc::GetItemObject(int index) const {
  const Variant& item = Item(index);
  return item.IsObject() ? item.Object() : nullptr;
}

void TParamDesc::SetItemObject(int index, TSharedObject* object) {
  Variant& item = Item(index);
  if (!object)
    item = Variant::Null();
  else if (FEncryptor)
    item = SharedObjectToVariant(EncryptObject(FDataType, object).Get());
  else
    item = SharedObjectToVariant(object);
}

bool TParamDesc::GetItemNull(int index) const {
  if (FArraySize < 2) return GetNull();
  const Variant& item = Item(index);
  if (!item.IsObject()) return item.IsClear();
  auto* const blob = item.ObjectAs<TBlob>();
  return blob ? blob->IsNull() : !item.Object();
}

void TParamDesc::SetItemNull(int index, bool value) {
  if (!value) return;
  if (FArraySize < 2)
    SetNull(true);
  else if (TSharedObject* object = GetItemObject(index); IsObjectValue() && object) {
    if (auto* blob = dynamic_cast<TBlob*>(object)) blob->Clear();
  } else {
    SetItemValue(index, Variant());
  }
}

// --- Encryption

void RaiseCannotEncrypt(TDataTypeCode dataType, String typeName) {
  if (typeName.empty()) {
    typeName = IntToStr(dataType);  // of a provider's own type
    Quietly([&] { typeName = FromUtf8(FieldTypeName(TFieldTypeMap().GetFieldType(dataType))); });
  }
  throw Exception(Format(u"Data type can't be encrypted: %s", typeName));
}

Variant TParamDesc::EncryptValue(TDataTypeCode dataType, const Variant& value) const {
  Assert(static_cast<bool>(FEncryptor));
  if (value.IsClear()) return value;
  switch (dataType) {
    case dtString:
    case dtExtString:
    case dtWideString:
    case dtExtWideString:
    case dtMemo:
    case dtWideMemo:
      return FEncryptor(value.ToString());
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes:
    case dtBlob:
      return FEncryptor(value.ToBytes());
    default:
      RaiseCannotEncrypt(dataType);
  }
}

Ref<TBlob> TParamDesc::EncryptObject(TDataTypeCode dataType, TSharedObject* object) const {
  Assert(static_cast<bool>(FEncryptor));
  if (!object) return nullptr;
  auto* const blob = dynamic_cast<TBlob*>(object);
  if (!blob || (dataType != dtBlob && dataType != dtMemo && dataType != dtWideMemo))
    RaiseCannotEncrypt(dataType);
  if (blob->GetSize() == 0) return blob->Clone();
  Ref<TBlob> encrypted = blob->CreateClone();
  if (dataType == dtBlob)
    encrypted->SetAsBytes(FEncryptor(blob->GetAsBytes()).ToBytes());
  else
    encrypted->SetAsWideString(FEncryptor(blob->GetAsWideString()).ToString());
  return encrypted;
}

// --- The list

int TParamDescs::IndexOf(StringView name, int hint) const {
  if (hint < Count() && AnsiSameText(FItems[static_cast<size_t>(hint)]->GetName(), name)) return hint;
  for (int i = 0; i < Count(); ++i)
    if (AnsiSameText(FItems[static_cast<size_t>(i)]->GetName(), name)) return i;
  return -1;
}

TParamDesc* TParamDescs::FindParam(StringView name) const {
  const int index = IndexOf(name);
  return index < 0 ? nullptr : FItems[static_cast<size_t>(index)].get();
}

TParamDesc& TParamDescs::ParamByName(StringView name) const {
  TParamDesc* const param = FindParam(name);
  Assert(param != nullptr);
  return *param;
}

TParamDesc& TParamDescs::Add(Own<TParamDesc> param) {
  FItems.push_back(std::move(param));
  return *FItems.back();
}

}  // namespace tervak

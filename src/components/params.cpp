#include "tervak/components/params.h"

#include <cmath>

#include "tervak/components/dataset.h"
#include "tervak/runtime/hex.h"

namespace tervak {

namespace {

constexpr uint64_t Types(std::initializer_list<TFieldType> types) {
  uint64_t result = 0;
  for (const TFieldType type : types) result |= uint64_t{1} << type;
  return result;
}
constexpr bool IsIn(TFieldType type, uint64_t types) { return type < FieldTypeCount && types >> type & 1; }

constexpr uint64_t kTexts = Types({ftString, ftFixedChar, ftWideString, ftFixedWideChar});
constexpr uint64_t kBytes = Types({ftBytes, ftVarBytes});

// The types of an array that take elements of another type.
uint64_t TypesFor(TFieldType element) {
  switch (element) {
    case ftShortint:
      return Types({ftByte, ftWord, ftInteger, ftLargeint, ftLongWord});
    case ftByte:
      return Types({ftShortint, ftWord, ftInteger, ftLargeint, ftLongWord});
    case ftSmallint:
      return Types({ftWord, ftInteger, ftLargeint, ftLongWord});
    case ftWord:
      return Types({ftSmallint, ftInteger, ftLargeint, ftLongWord});
    case ftInteger:
      return Types({ftLargeint, ftLongWord});
    case ftLargeint:
      return Types({ftLongWord});
    case ftLongWord:
      return Types({ftLargeint});
    case ftSingle:
      return Types({ftFloat});
    case ftDate:
    case ftTime:
    case ftDateTime:
      return Types({ftDate, ftTime, ftDateTime});
    case ftTimeStampTZ:
      return Types({ftTimeStampOffset});
    case ftString:
    case ftWideString:
      return kTexts;
    case ftBytes:
      return kBytes;
    default:
      return 0;
  }
}

// The type of a parameter that had none.
TFieldType TypeOf(const Variant& value) {
  switch (value.Type()) {
    case varSmallint:
      return ftSmallint;
    case varInteger:
      return ftInteger;
    case varSingle:
      return ftSingle;
    case varDouble:
      return ftFloat;
    case varCurrency:
      return ftBCD;
    case varDate:
      return ftDateTime;
    case varOleStr:
    case varUString:
      return ftWideString;
    case varBoolean:
      return ftBoolean;
    case varShortInt:
      return ftShortint;
    case varByte:
      return ftByte;
    case varWord:
      return ftWord;
    case varLongWord:
      return ftLongWord;
    case varInt64:
      return ftLargeint;
    case varString:
      return ftString;
    case varFMTBcd:
      return ftFMTBcd;
    case varSQLTimeStamp:
      return ftTimeStamp;
    case varSQLTimeStampOffset:
      return ftTimeStampTZ;
    case varByteArray:
      return ftBytes;
    default:
      return ftUnknown;
  }
}

// The kind that the elements of an array have; varEmpty = any.
TVarType KindOf(TFieldType type) {
  switch (type) {
    case ftSmallint:
    case ftInteger:
    case ftWord:
    case ftShortint:
    case ftByte:
      return varInteger;
    case ftLongWord:
      return varLongWord;
    case ftLargeint:
      return varInt64;
    case ftBoolean:
      return varBoolean;
    case ftFloat:
    case ftSingle:
      return varDouble;
    case ftCurrency:
    case ftBCD:
      return varCurrency;
    case ftFMTBcd:
      return varFMTBcd;
    case ftDate:
    case ftTime:
    case ftDateTime:
      return varDate;
    case ftTimeStamp:
      return varSQLTimeStamp;
    case ftTimeStampTZ:
    case ftTimeStampOffset:
      return varSQLTimeStampOffset;
    case ftBytes:
    case ftVarBytes:
      return varByteArray;
    case ftString:
    case ftFixedChar:
    case ftWideString:
    case ftFixedWideChar:
      return varUString;
    default:
      return varEmpty;
  }
}

// As it is when the kind would cost digits: the provider keeps them, or refuses them.
Variant Converted(const Variant& value, TVarType kind) {
  if (kind == varSQLTimeStamp || kind == varSQLTimeStampOffset) return value;
  const Variant made = value.ChangeType(kind);
  if (!made.IsNumeric() || made.Type() == varBoolean || (made.IsFloat() && value.IsFloat())) return made;
  // Most numbers need no decimals to tell: an integer fits, or was refused, and a double has 15 digits.
  if (value.IsOrdinal() && (made.IsOrdinal() || (made.IsFloat() && std::fabs(made.ToDouble()) < 1e15)))
    return made;
  bool isSame = false;
  Quietly([&] { isSame = BcdCompare(made.ToBcd(), value.ToBcd()) == 0; });
  return isSame ? made : value;
}

void StoreInBlob(TBlob& blob, const Variant& value) {
  if (value.IsClear())
    blob.Clear();
  else if (value.Type() == varByteArray)
    blob.SetAsBytes(value.ByteArray());
  else if (value.Type() == varString)
    blob.SetAsAnsiString(value.ToAnsi());
  else
    blob.SetAsWideString(value.ToString());
}

}  // namespace

// --- What a parameter and an element have in common

template <class Self>
const Variant& TTypedValue<Self>::Read(Variant& buffer) const {
  TBlob* const blob = This().PresentBlob();
  if (!blob) return This().Scalar();
  buffer = blob->IsNull() ? Variant::Null() : Variant(blob->GetAsWideString());
  return buffer;
}

template <class Self>
String TTypedValue<Self>::AsString() const {
  Variant buffer;
  const Variant& value = Read(buffer);
  if (value.Type() == varByteArray) return BinToHex(value.ByteArray());
  if (!value.IsClear() && !value.IsStr()) {
    if (This().DataType() == ftDate) return DateToStr(value.ToDate());
    if (This().DataType() == ftTime) return TimeToStr(value.ToDate());
  }
  return value.ToString();
}

template <class Self>
AnsiString TTypedValue<Self>::AsAnsiString() const {
  if (TBlob* const blob = This().PresentBlob()) return blob->GetAsAnsiString();
  if (This().Scalar().Type() == varString) return This().Scalar().ToAnsi();
  return WideToAnsi(AsString());
}

template <class Self>
Bytes TTypedValue<Self>::AsBytes() const {
  if (TBlob* const blob = This().PresentBlob()) return blob->GetAsBytes();
  return This().Scalar().IsClear() ? Bytes() : This().Scalar().ToBytes();
}

template class TTypedValue<TDAParam>;
template class TTypedValue<TDAParamValue>;

// --- Type and form of a parameter

void TDAParam::CheckSingle() const {
  if (FArraySize > 1) throw Exception(u"Can not access a DML array as a single value");
}

TCustomDASQL* TDAParam::Statement() const {
  const auto* const params = dynamic_cast<const TDAParams*>(Collection());
  return params ? params->Owner() : nullptr;
}

void TDAParam::CheckArrayType(TFieldType type) const {
  Assert(Collection() != nullptr);
  TCustomDASQL* const statement = Statement();
  TCustomDAConnection* const connection = statement ? statement->UsedConnection() : nullptr;
  if (!connection) return;
  Own<TCRCommand> made;
  const TCRCommand* command = statement->Command();
  if (!command) command = (made = connection->CreateICommand()).get();
  if (!command->IsAllowedArrayType(statement->GetFieldTypeMap().GetDataType(type)))
    throw Exception(u"Data type is not allowed for a DML array");
}

void TDAParam::SetDataType(TFieldType value) {
  FHasTypeOfValue = false;
  if (value == FDataType) return;
  if (FArraySize > 1) {
    CheckArrayType(value);
    if (IsObject())
      for (Variant& item : FValues) item.Clear();
  } else if (IsObject()) {
    // The new type makes an object of its own, or has none.
    TBlob* const blob = PresentBlob();
    if (blob && !blob->IsNull())
      FValue = blob->IsUnicode() ? Variant(blob->GetAsWideString()) : Variant(blob->GetAsAnsiString());
    else if (!IsBlob())
      FValue.Clear();
    FParamObject = nullptr;
  }
  FDataType = value;
  SubDataType = 0;
}

bool TDAParam::IsWholeByValue() const {
  return FHasTypeOfValue &&
         IsIn(FDataType, Types({ftShortint, ftByte, ftSmallint, ftWord, ftInteger, ftLongWord, ftLargeint}));
}

// A parameter whose type nobody has set grows with its numbers.
void TDAParam::TakeTypeOf(const Variant& value) {
  TFieldType type = TypeOf(value);
  if (type == FDataType) return;
  if (FDataType != ftUnknown) {
    if (!IsWholeByValue() || !value.IsNumeric() || value.Type() == varBoolean) return;
    constexpr uint64_t kLong = Types({ftLongWord, ftLargeint});
    type = !value.IsOrdinal() || value.Type() == varUInt64 ? ftFloat
           : IsIn(type, kLong) || IsIn(FDataType, kLong)   ? ftLargeint
                                                           : ftInteger;
  }
  SetDataType(type);
  FHasTypeOfValue = true;
}

// For a new value, which drops the present one.
void TDAParam::Retype(TFieldType type) {
  FHasTypeOfValue = false;
  EndArray();
  if (type == FDataType) return;
  FParamObject = nullptr;
  FValue.Clear();
  SetDataType(type);
}

void TDAParam::EndArray() {
  if (FArraySize < 2) return;
  FArraySize = 1;
  FValues.clear();
}

void TDAParam::SetArraySize(int value) {
  value = std::max(value, 1);
  if (value == FArraySize) return;
  if (value > 1) CheckArrayType(FDataType);
  if (FArraySize == 1) {
    Variant first = IsObject() ? SharedObjectToVariant(GetParamObject()) : std::move(FValue);
    FValue.Clear();
    FParamObject = nullptr;
    FValues.clear();
    FValues.resize(static_cast<size_t>(value));
    FValues[0] = std::move(first);
  } else if (value > 1) {
    FValues.resize(static_cast<size_t>(value));
  } else {
    Variant first = std::move(FValues[0]);
    EndArray();
    if (first.IsObject())
      SetParamObject(first.Object());
    else
      FValue = std::move(first);
  }
  FArraySize = value;
}

TDAParamValue TDAParam::Values(int index) {
  if (index < 0 || index >= FArraySize) throw ERangeError(u"Array index out of range");
  return {*this, index};
}

void TDAParam::AdmitElement(TFieldType type) {
  if (FDataType == ftUnknown)
    SetDataType(type);
  else if (type != FDataType && !IsIn(FDataType, TypesFor(type)))
    throw Exception(u"The parameter has different data type");
}

// --- One value

TBlob* TDAParam::PresentBlob() const {
  CheckSingle();
  return FParamObject && IsBlob() ? dynamic_cast<TBlob*>(FParamObject.Get()) : nullptr;
}

const Variant& TDAParam::Scalar() const {
  CheckSingle();
  return FValue;
}

void TDAParam::Write(TFieldType type, Variant value) {
  Retype(type);
  FValue = std::move(value);
  Bound = true;
}

void TDAParam::WriteText(const String& value, bool wide) {
  if (IsBlob()) return BlobToWrite(FDataType).SetAsWideString(value);
  TFieldType type = IsIn(FDataType, kTexts) ? FDataType : ftWideString;
  if (wide && type == ftString) type = ftWideString;
  if (wide && type == ftFixedChar) type = ftFixedWideChar;
  Retype(type);
  FValue.Store(value);
  Bound = true;
}

void TDAParam::WriteAnsi(AnsiView value) {
  if (IsBlob()) return BlobToWrite(FDataType).SetAsAnsiString(value);
  Retype(IsIn(FDataType, kTexts) ? FDataType : ftString);
  FValue.Store(value);
  Bound = true;
}

void TDAParam::WriteBytes(const Bytes& value) {
  if (IsBlob()) return BlobToWrite(FDataType).SetAsBytes(value);
  Retype(IsIn(FDataType, kBytes) ? FDataType : ftBytes);
  FValue.Store(value);
  Bound = true;
}

TBlob& TDAParam::BlobToWrite(TFieldType type) {
  Retype(type);
  auto* const blob = dynamic_cast<TBlob*>(GetParamObject());
  Assert(blob != nullptr, "Data type is not supported");
  Bound = true;
  return *blob;
}

Variant TDAParam::Value() const {
  if (FArraySize > 1) return FValues;
  Variant buffer;
  return Read(buffer);
}

void TDAParam::SetValue(const Variant& value) {
  Bound = true;
  if (value.Type() == varVariantArrayRef) {
    Assert(&value.Items() == &FValues);
    return;
  }
  if (value.Type() == varVariantArray) return SetArray(value.Items());
  EndArray();
  if (value.IsObject()) return SetParamObject(value.Object());
  TakeTypeOf(value);
  if (IsBlob())
    StoreInBlob(BlobToWrite(FDataType), value);
  else
    FValue = value;
}

void TDAParam::SetArray(const Variant::Array& values) {
  Retype(ftUnknown);
  FValue.Clear();
  SetArraySize(static_cast<int>(values.size()));
  for (size_t i = 0; i < values.size(); ++i) Values(static_cast<int>(i)).SetValue(values[i]);
}

bool TDAParam::IsNull() const {
  if (FArraySize > 1) return false;
  TBlob* const blob = PresentBlob();
  return blob ? blob->IsNull() : FValue.IsClear();
}

void TDAParam::Clear() {
  EndArray();
  if (TBlob* const blob = PresentBlob()) blob->Clear();
  FValue = Variant::Null();
}

void TDAParam::LoadFromStream(TStream& stream, TFieldType blobType) {
  if (!IsIn(blobType, Types({ftBlob, ftMemo, ftGraphic, ftFmtMemo, ftOraBlob, ftOraClob, ftWideMemo})) ||
      !IsBlobDataType(blobType))
    throw Exception(u"Data type is not supported");
  stream.SetPosition(0);
  BlobToWrite(blobType).LoadFromStream(stream);
}

void TDAParam::LoadFromFile(const String& fileName, TFieldType blobType) {
  TFileStream stream(fileName, TFileMode::Read);
  LoadFromStream(stream, blobType);
}

// --- Value objects

bool TDAParam::IsBlobDataType(TFieldType type) const {
  return IsIn(type, Types({ftBlob, ftMemo, ftGraphic, ftFmtMemo, ftWideMemo}));
}

Ref<TSharedObject> TDAParam::CreateParamObject() {
  return IsBlob() ? Ref<TSharedObject>(NewShared<TBlob>(FDataType == ftWideMemo)) : nullptr;
}

TSharedObject* TDAParam::GetParamObject() {
  if (!FParamObject && IsObject()) {
    CheckSingle();
    FParamObject = CreateParamObject();
    FHasOwnObject = true;
    if (TBlob* const blob = PresentBlob(); blob && !FValue.IsClear()) {
      StoreInBlob(*blob, FValue);
      FValue.Clear();
    }
  }
  return FParamObject.Get();
}

void TDAParam::SetParamObject(TSharedObject* object) {
  if (object == FParamObject.Get()) return;
  FParamObject = Ref<TSharedObject>(object);
  FHasOwnObject = false;
  SetObjectNull(!object);
}

void TDAParam::SetObjectNull(bool isNull) {
  FValue = isNull || IsBlob() ? Variant::Null() : Variant(u"Object");
}

TBlob* TDAParam::AsBlobObject() {
  CheckSingle();
  if (FDataType == ftUnknown) SetDataType(ftBlob);
  return IsBlob() ? dynamic_cast<TBlob*>(GetParamObject()) : nullptr;
}

TBlob* TDAParam::AsMemoObject() {
  CheckSingle();
  if (FDataType == ftUnknown) SetDataType(ftMemo);
  return AsBlobObject();
}

void TDAParam::SetBlob(TFieldType type, TBlob* blob) {
  const Ref<TBlob> kept(blob);  // it may be the present one
  Retype(type);
  SetParamObject(blob);
  Bound = true;
}

// --- Copies

void TDAParam::AssignFieldValue(const TField& field, const Variant& value) {
  TFieldType type = field.DataType();
  if (auto* const text = dynamic_cast<const TStringField*>(&field); text && text->FixedChar)
    type = ftFixedChar;
  if (auto* const text = dynamic_cast<const TWideStringField*>(&field); text && text->FixedChar)
    type = ftFixedWideChar;
  if (type == ftMemo && field.Size() > 255) type = ftString;
  if (type == ftWideMemo && field.Size() > 255) type = ftWideString;
  if (type == ftFloat && !value.IsClear() && !value.IsFloat()) type = ftFMTBcd;  // more digits than a double
  Retype(type);
  if (value.IsClear())
    Clear();
  else
    SetValue(value);
}

void TDAParam::AssignField(TField& field) {
  AssignFieldValue(field, field.Value());
  Name = field.FieldName();
  auto* const dataSet = dynamic_cast<TCustomDADataSet*>(field.DataSet());
  if (!dataSet) return;
  Name = dataSet->GetSQLInfo().NormalizeName(Name, dataSet->Options.QuoteNames());
  const bool isTime = field.DataType() == ftTimeStamp || field.DataType() == ftTimeStampTZ;
  if (!isTime || IsNull() || field.FieldNo() <= 0) return;
  // With the offset and the digits that the field does not show.
  const TCRRecordSet::TExactValue exact =
      dataSet->RecordSet()->GetExactValue(dataSet->GetFieldDesc(field), dataSet->GetActiveRecBuf());
  if (!exact.Text.empty()) SetValue(exact.Text);
}

void TDAParam::Assign(const TPersistent& source) {
  if (&source == this) return;
  if (auto* const field = dynamic_cast<const TField*>(&source))
    return AssignField(const_cast<TField&>(*field));  // reading a field needs its buffer
  auto* const param = dynamic_cast<const TDAParam*>(&source);
  if (!param) return TCollectionItem::Assign(source);

  Retype(param->FDataType);
  FHasTypeOfValue = param->FHasTypeOfValue;
  SubDataType = param->SubDataType;
  if (param->FArraySize > 1) CheckArrayType(FDataType);
  FArraySize = param->FArraySize;
  FValue = param->FValue;
  FValues = param->FValues;
  FParamObject = param->FParamObject;
  FHasOwnObject = param->FHasOwnObject && Statement() == param->Statement();
  Name = param->Name;
  if (ParamType == ptUnknown) ParamType = param->ParamType;
  Bound = param->Bound;
  Size = param->Size;
  Precision = param->Precision;
  NumericScale = param->NumericScale;
  National = param->National;
  Encryptor = param->Encryptor;
}

void TDAParam::AssignTo(TPersistent& target) const {
  auto* const field = dynamic_cast<TField*>(&target);
  if (!field) return TCollectionItem::AssignTo(target);
  const bool isBinary = field->DataType() == ftBytes || field->DataType() == ftVarBytes ||
                        (field->IsBlob() && !field->IsText());
  if (isBinary && PresentBlob() && !IsNull())
    field->SetValue(AsBytes());
  else
    field->SetValue(Value());
}

// --- An element

TBlob* TDAParamValue::PresentBlob() const {
  if (IsSingle()) return FParam.PresentBlob();
  return FParam.IsBlob() ? dynamic_cast<TBlob*>(GetObject()) : nullptr;
}

void TDAParamValue::Write(TFieldType type, Variant value) {
  if (IsSingle()) return FParam.Write(type, std::move(value));
  FParam.AdmitElement(type);
  Item() = std::move(value);
}

void TDAParamValue::WriteText(const String& value, bool wide) {
  if (IsSingle()) return FParam.WriteText(value, wide);
  if (DataType() != ftWideString) {
    if (FParam.IsBlob()) return BlobToWrite(DataType()).SetAsWideString(value);
    FParam.AdmitElement(ftWideString);
  }
  Item().Store(value);
}

void TDAParamValue::WriteAnsi(AnsiView value) {
  if (IsSingle()) return FParam.WriteAnsi(value);
  if (DataType() != ftString) {
    if (FParam.IsBlob()) return BlobToWrite(DataType()).SetAsAnsiString(value);
    FParam.AdmitElement(ftString);
  }
  Item().Store(value);
}

void TDAParamValue::WriteBytes(const Bytes& value) {
  if (IsSingle()) return FParam.WriteBytes(value);
  if (FParam.IsBlob()) return BlobToWrite(DataType()).SetAsBytes(value);
  FParam.AdmitElement(ftBytes);
  Item().Store(value);
}

TBlob& TDAParamValue::BlobToWrite(TFieldType type) {
  if (IsSingle()) return FParam.BlobToWrite(type);
  if (!FParam.IsBlob()) FParam.AdmitElement(type);
  auto* const blob = dynamic_cast<TBlob*>(GetOrCreateObject());
  Assert(blob != nullptr);
  return *blob;
}

Variant TDAParamValue::Value() const {
  Variant buffer;
  return Read(buffer);
}

void TDAParamValue::SetValue(const Variant& value) {
  if (IsSingle()) return FParam.SetValue(value);
  if (value.IsClear()) return Clear();
  if (value.IsObject()) return SetObject(value.Object());
  FParam.TakeTypeOf(value);
  if (FParam.IsBlob()) return StoreInBlob(BlobToWrite(DataType()), value);
  const TVarType kind = KindOf(DataType());
  if (kind == varEmpty || kind == value.Type() || (kind == varUString && value.IsStr()))
    Item() = value;
  else
    Item() = Converted(value, kind);
}

bool TDAParamValue::IsNull() const {
  if (IsSingle()) return FParam.IsNull();
  TBlob* const blob = PresentBlob();
  return blob ? blob->IsNull() : Item().IsClear();
}

void TDAParamValue::Clear() {
  if (IsSingle())
    FParam.Clear();
  else if (TBlob* const blob = PresentBlob())
    blob->Clear();
  else
    Item().Clear();
}

TSharedObject* TDAParamValue::GetObject() const {
  if (IsSingle()) return FParam.FParamObject.Get();
  return Item().IsObject() ? Item().Object() : nullptr;
}

TSharedObject* TDAParamValue::GetOrCreateObject() {
  if (IsSingle()) return FParam.GetParamObject();
  if (!GetObject() && FParam.IsObject()) Item() = Variant(FParam.CreateParamObject());
  return GetObject();
}

void TDAParamValue::SetObject(TSharedObject* object) {
  if (IsSingle()) return FParam.SetParamObject(object);
  Item() = object ? Variant(Ref<TSharedObject>(object)) : Variant();
}

// --- The list

TDAParams::TDAParams(TCustomDASQL* owner)
    : TDAParams(owner, [](TCollection* collection) { return New<TDAParam>(collection); }) {}

void TDAParams::Update(TCollectionItem* item) {
  FPlaces.clear();
  if (Binding == pbByPositionUntilChanged) Binding = pbByName;
  TCollection::Update(item);
}

TDAParam* TDAParams::FindParam(StringView name) const {
  if (FOwner) FOwner->ReadAddedLines();
  const int count = static_cast<int>(Count());
  constexpr int kFew = 16;
  if (count > kFew) {
    if (FPlaces.empty())
      for (int i = 0; i < count; ++i) FPlaces.emplace(HashText(GetItem(i).Name), i);
    const auto place = FPlaces.find(HashText(name));
    if (place != FPlaces.end() && place->second < count && AnsiSameText(GetItem(place->second).Name, name))
      return &GetItem(place->second);
  }
  for (int i = 0; i < count; ++i) {
    TDAParam& param = GetItem(i);
    if (!AnsiSameText(param.Name, name)) continue;
    FPlaces.clear();
    return &param;
  }
  return nullptr;
}

TDAParam& TDAParams::ParamByName(StringView name) const {
  if (TDAParam* const param = FindParam(name)) return *param;
  throw EDatabaseError(Format(u"Parameter '%s' not found", name));
}

TDAParam& TDAParams::CreateParam(TFieldType dataType, const String& name, TParamType paramType) {
  auto& param = static_cast<TDAParam&>(*Add());
  param.Name = name;
  param.ParamType = paramType;
  param.SetDataType(dataType);
  return param;
}

void TDAParams::AssignValues(const TDAParams& source) {
  for (int i = 0; i < static_cast<int>(Count()); ++i) {
    TDAParam& param = GetItem(i);
    // A name that occurs several times may have a value at each place.
    const bool samePlace =
        i < static_cast<int>(source.Count()) && AnsiSameText(source.GetItem(i).Name, param.Name);
    if (const TDAParam* const found = samePlace ? &source.GetItem(i) : source.FindParam(param.Name))
      param.Assign(*found);
  }
}

void TDAParams::DisconnectParamObjects() {
  for (int i = 0; i < static_cast<int>(Count()); ++i) {
    TDAParam& param = GetItem(i);
    for (int item = 0; item < param.ArraySize(); ++item)
      if (TSharedObject* const object = param.Values(item).GetObject()) object->Disconnect();
  }
}

}  // namespace tervak

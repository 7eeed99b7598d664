#include "tervak/runtime/fields.h"

#include "tervak/runtime/dataset.h"
#include "tervak/runtime/hex.h"

namespace tervak {

// --- TField

void TField::SetFieldName(String name) {
  FFieldName = std::move(name);
  if (FList) FList->NamesChanged();
}

String TField::FullName() const {
  if (!FParent) return FFieldName;
  return JoinFieldNames(FParent->FullName(), FParent->DataType() == ftArray, FFieldName);
}

String TField::DisplayName() const { return FullName(); }

int TField::Index() const {
  for (size_t i = 0; FList && i < FList->Count(); ++i)
    if ((*FList)[i] == this) return static_cast<int>(i);
  return -1;
}

bool TField::GetData(void* buffer, uint16_t& length) {
  if (!FDataSet) DatabaseError(Format(u"Field '%s' has no dataset", FFieldName));
  return FDataSet->GetFieldData(*this, buffer, length);
}

void TField::SetData(const void* buffer, uint16_t length) {
  if (!FDataSet) DatabaseError(Format(u"Field '%s' has no dataset", FFieldName));
  FDataSet->SetFieldData(*this, buffer, length);
}

void TField::RaiseTooLong() const {
  DatabaseError(Format(u"Value is too long for field '%s'", DisplayName()), FDataSet);
}

uint8_t* TField::Scratch() {
  if (FScratch.size() * 8 < FDataSize + 2) FScratch.resize(FDataSize / 8 + 2);
  return reinterpret_cast<uint8_t*>(FScratch.data());
}

bool TField::IsNull() { return !GetData(nullptr); }

bool TField::ReadText(String& into) {
  into.clear();
  const Variant value = Value();
  if (value.IsNull()) return false;
  if (value.Type() == varByteArray)
    AppendHex(into, value.ToBytes());
  else
    into = value.ToString();
  return true;
}

int64_t TField::AsLargeInt() {
  const Variant value = Value();
  return value.IsNull() ? 0 : value.ToInt64();
}

int32_t TField::AsInteger() {
  const int64_t value = AsLargeInt();
  if (value != static_cast<int32_t>(value))
    throw ERangeError(Format(u"The value of field '%s' is too large for an integer", DisplayName()));
  return static_cast<int32_t>(value);
}

double TField::AsFloat() {
  const Variant value = Value();
  return value.IsNull() ? 0 : value.ToDouble();
}

String TField::AsString() {
  String text;
  ReadText(text);
  return text;
}

namespace {

template <class T>
T ValueOr(const Variant& value, T (Variant::*convert)() const) {
  return value.IsNull() ? T{} : (value.*convert)();
}

}  // namespace

Currency TField::AsCurrency() { return ValueOr(Value(), &Variant::ToCurrency); }
TBcd TField::AsBCD() { return ValueOr(Value(), &Variant::ToBcd); }
bool TField::AsBoolean() { return ValueOr(Value(), &Variant::ToBoolean); }
TDateTime TField::AsDateTime() { return ValueOr(Value(), &Variant::ToDate); }
TSQLTimeStamp TField::AsSQLTimeStamp() { return ValueOr(Value(), &Variant::ToSQLTimeStamp); }
Bytes TField::AsBytes() {
  Variant value = Value();
  return value.Type() == varByteArray ? std::move(value.ByteArray()) : ValueOr(value, &Variant::ToBytes);
}

void TField::SetValue(const Variant& value) {
  // A text field can hold an empty text; for any other field it stands for no value.
  if (value.IsClear() || (value.IsStr() && !IsText() && !IsBlob() && value.ToString().empty()))
    Clear();
  else
    SetVarValue(value);
}

void TField::Assign(const TPersistent& source) {
  auto* field = dynamic_cast<const TField*>(&source);
  if (!field) return TPersistent::Assign(source);
  SetValue(const_cast<TField*>(field)->Value());  // reading may fetch, but changes nothing one sees
}

Variant TField::OldValue() { return FDataSet ? FDataSet->GetStateFieldValue(dsOldValue, *this) : Variant(); }
Variant TField::NewValue() { return FDataSet ? FDataSet->GetStateFieldValue(dsNewValue, *this) : Variant(); }
void TField::SetNewValue(const Variant& value) {
  if (FDataSet) FDataSet->SetStateFieldValue(dsNewValue, *this, value);
}

bool TField::CanModify() const { return !ReadOnly && FDataSet && FDataSet->CanModify(); }

// --- TFields

void TFields::Attach(TField& field) {
  field.FList = this;
  field.FParent = FParent;
  field.FDataSet = FParent ? FParent->FDataSet : FDataSet;
  if (TFields* children = field.ChildFields())
    for (TField* child : *children) children->Attach(*child);
}

TField* TFields::Add(Own<TField> field) {
  TField* plain = field.get();
  FItems.push_back(std::move(field));
  Attach(*plain);
  NamesChanged();
  return plain;
}

void TFields::Remove(TField* field) {
  std::erase_if(FItems, [&](auto& item) { return item.get() == field; });
  NamesChanged();
}

void TFields::Clear() { Release(); }

std::vector<Own<TField>> TFields::Release() {
  std::vector<Own<TField>> items;
  items.swap(FItems);
  NamesChanged();
  return items;
}

void TFields::NamesChanged() {
  FNames.clear();
  if (FParent && FParent->FList) FParent->FList->NamesChanged();
}

void TFields::AddNames(const TFields& fields) const {
  for (TField* field : fields) FNames.emplace(field->FullName(), field);  // the first of a name stays
  for (TField* field : fields)
    if (TFields* children = field->ChildFields()) AddNames(*children);
}

TField* TFields::FindField(StringView name) const {
  if (FNames.empty()) AddNames(*this);
  const auto found = FNames.find(name);
  return found == FNames.end() ? nullptr : found->second;
}

TField& TFields::FieldByName(StringView name) const {
  TField* field = FindField(name);
  if (!field) DatabaseError(Format(u"Field '%s' not found", name), FDataSet);
  return *field;
}

TField* TFields::FieldByNumber(int fieldNo) const {
  for (TField* field : *this) {
    if (field->FieldNo() == fieldNo) return field;
    if (TFields* children = field->ChildFields())
      if (TField* child = children->FieldByNumber(fieldNo)) return child;
  }
  return nullptr;
}

std::vector<TField*> TFields::List(StringView names) const {
  std::vector<TField*> fields;
  for (size_t position = 0; position < names.size();)
    fields.push_back(&FieldByName(ExtractFieldName(names, position)));
  return fields;
}

// --- Classes of the types

namespace {

struct TypeInfo {
  const char* Name;
  ClassRecord<TField> Class;
};

template <class T>
constexpr ClassRecord<TField> ClassOf(const char* name) {
  return {name, nullptr, MakerOf<T, TField>};
}
constexpr ClassRecord<TField> NoClass{"", nullptr, nullptr};

const TypeInfo Types[FieldTypeCount] = {
    {"Unknown", NoClass},
    {"String", ClassOf<TStringField>("TStringField")},
    {"Smallint", ClassOf<TSmallintField>("TSmallintField")},
    {"Integer", ClassOf<TIntegerField>("TIntegerField")},
    {"Word", ClassOf<TWordField>("TWordField")},
    {"Boolean", ClassOf<TBooleanField>("TBooleanField")},
    {"Float", ClassOf<TFloatField>("TFloatField")},
    {"Currency", ClassOf<TCurrencyField>("TCurrencyField")},
    {"BCD", ClassOf<TBCDField>("TBCDField")},
    {"Date", ClassOf<TDateField>("TDateField")},
    {"Time", ClassOf<TTimeField>("TTimeField")},
    {"DateTime", ClassOf<TDateTimeField>("TDateTimeField")},
    {"Bytes", ClassOf<TBytesField>("TBytesField")},
    {"VarBytes", ClassOf<TVarBytesField>("TVarBytesField")},
    {"AutoInc", ClassOf<TAutoIncField>("TAutoIncField")},
    {"Blob", ClassOf<TBlobField>("TBlobField")},
    {"Memo", ClassOf<TMemoField>("TMemoField")},
    {"Graphic", ClassOf<TGraphicField>("TGraphicField")},
    {"FmtMemo", ClassOf<TMemoField>("TMemoField")},
    {"ParadoxOle", ClassOf<TBlobField>("TBlobField")},
    {"DBaseOle", ClassOf<TBlobField>("TBlobField")},
    {"TypedBinary", ClassOf<TBlobField>("TBlobField")},
    {"Cursor", NoClass},
    {"FixedChar", ClassOf<TStringField>("TStringField")},
    {"WideString", ClassOf<TWideStringField>("TWideStringField")},
    {"Largeint", ClassOf<TLargeintField>("TLargeintField")},
    {"ADT", ClassOf<TADTField>("TADTField")},
    {"Array", ClassOf<TArrayField>("TArrayField")},
    {"Reference", ClassOf<TReferenceField>("TReferenceField")},
    {"DataSet", ClassOf<TDataSetField>("TDataSetField")},
    {"OraBlob", ClassOf<TBlobField>("TBlobField")},
    {"OraClob", ClassOf<TMemoField>("TMemoField")},
    {"Variant", ClassOf<TVariantField>("TVariantField")},
    {"Interface", NoClass},
    {"IDispatch", NoClass},
    {"Guid", ClassOf<TGuidField>("TGuidField")},
    {"TimeStamp", ClassOf<TSQLTimeStampField>("TSQLTimeStampField")},
    {"FMTBcd", ClassOf<TFMTBCDField>("TFMTBCDField")},
    {"FixedWideChar", ClassOf<TWideStringField>("TWideStringField")},
    {"WideMemo", ClassOf<TWideMemoField>("TWideMemoField")},
    {"OraTimeStamp", NoClass},
    {"OraInterval", NoClass},
    {"LongWord", ClassOf<TLongWordField>("TLongWordField")},
    {"Shortint", ClassOf<TShortintField>("TShortintField")},
    {"Byte", ClassOf<TByteField>("TByteField")},
    {"Extended", ClassOf<TExtendedField>("TExtendedField")},
    {"Connection", NoClass},
    {"Params", NoClass},
    {"Stream", NoClass},
    {"TimeStampOffset", ClassOf<TSQLTimeStampOffsetField>("TSQLTimeStampOffsetField")},
    {"Object", NoClass},
    {"Single", ClassOf<TSingleField>("TSingleField")},
};

const TypeInfo& InfoOf(TFieldType type) {
  return Types[type == ftTimeStampTZ ? ftTimeStampOffset : type < FieldTypeCount ? type : ftUnknown];
}

}  // namespace

TFieldClass DefaultFieldClass(TFieldType type) {
  const ClassRecord<TField>& record = InfoOf(type).Class;
  return record.Make ? &record : nullptr;
}

const char* FieldTypeName(TFieldType type) { return InfoOf(type).Name; }

}  // namespace tervak

// TMemDataSet: from the store's columns to field definitions and fields, and the fields' values.
#include <cmath>

#include "tervak/common/memory.h"
#include "tervak/recordstore/blob_stream.h"
#include "tervak/recordstore/mem_data_set.h"

namespace tervak {

// --- Field definitions

const TFieldTypeMap& TMemDataSet::GetFieldTypeMap() const {
  static const auto& map = *new TFieldTypeMap;
  return map;
}

bool TMemDataSet::FieldDefsOutdated() { return !FieldDefs.Updated || FData->FieldListDependsOnParams(); }

void TMemDataSet::InternalInitFieldDefs() {
  Assert(FData != nullptr, "The dataset has no store");
  if (FData->Active()) return;
  std::vector<String> names;
  for (TFieldDesc* desc : FData->Fields()) names.push_back(desc->Name());
  FData->InitFields();
  bool same = static_cast<int>(names.size()) == FData->Fields().Count();
  for (size_t i = 0; same && i < names.size(); ++i)
    same = names[i] == FData->Fields()[static_cast<int>(i)]->Name();
  if (!same) FieldDefs.Updated = false;
  CheckDataSetService().LinkFieldDescs();
  CreateFieldDefs();
}

void TMemDataSet::CreateFieldDefs() {
  if (!FieldDefsOutdated()) return;
  FieldDefs.Clear();
  for (TFieldDesc* desc : FData->Fields())
    if (desc->FieldDescKind == fdkData && !desc->HasParent()) CreateFieldDef(*desc);
  FieldDefs.Updated = !FData->Fields().Empty();
}

int TMemDataSet::GetFieldDefSize(TFieldType type, int length) {
  switch (type) {
    case ftString:
    case ftWideString:
    case ftGuid:
      return std::max(length, 1);
    case ftBytes:
    case ftVarBytes:
      return length;
    default:
      return 0;
  }
}

TMemDataSet::TFieldTypeInfo TMemDataSet::GetFieldTypeInfo(TFieldDesc& desc) {
  const TFieldType type = GetFieldType(desc.DataType());
  return {type, GetFieldDefSize(type, desc.CharLength ? desc.CharLength : desc.Length), desc.Length,
          desc.Scale};
}

namespace {

void SetPrecision(TFieldDef& def, int precision, int scale) {
  switch (def.DataType) {
    case ftBCD:
    case ftFMTBcd:
      def.Size = scale;
      def.Precision = precision;
      break;
    case ftSmallint:
    case ftInteger:
    case ftWord:
    case ftFloat:
    case ftLargeint:
    case ftLongWord:
    case ftShortint:
    case ftByte:
    case ftSingle:
      def.Precision = precision;
      break;
    default:
      break;
  }
}

}  // namespace

void TMemDataSet::CreateFieldDef(TFieldDesc& desc) {
  const TFieldTypeInfo info = GetFieldTypeInfo(desc);
  if (info.Type == ftUnknown) DatabaseError(u"Data type is not supported", this);
  TFieldDef& def =
      FieldDefs.Add(desc.Name(), info.Type, info.Size, desc.Required && RequiredFields, desc.FieldNo);
  def.Attributes =
      static_cast<uint8_t>((desc.ReadOnly ? faReadonly : 0) | (desc.Hidden ? faHiddenCol : 0) |
                           (desc.Fixed ? faFixed : 0) | (desc.GetMapDataType() == dtUInt64 ? faUnsigned : 0));
  SetPrecision(def, info.Precision, info.Scale);
  if ((info.Type == ftADT || info.Type == ftArray) && desc.ObjectType()) {
    int fieldNo = desc.FieldNo + 1;
    CreateObjectFieldDefs(*desc.ObjectType(), def, fieldNo);
  }
}

String TMemDataSet::GetFieldDefFullName(const TFieldDef& parent, int index) {
  return UseFullFieldDefNames() ? parent.FullName() + u"[" + IntToStr(index) + u"]" : IntToStr(index);
}

void TMemDataSet::CreateObjectFieldDefs(TObjectType& type, TFieldDef& parent, int& fieldNo) {
  const bool named = type.DataType == dtObject || type.DataType == dtTable;
  const int elements = FData->GetFieldElements(type);
  for (int a = 0; a < type.GetAttributeCount(); ++a) {
    const TAttribute& attribute = *type.GetAttribute(a);
    for (int element = 0; element < elements; ++element, ++fieldNo) {
      TFieldDesc* desc = GetFieldDescByNo(fieldNo);
      Assert(desc != nullptr, "The store has no field for an attribute");
      const TFieldTypeInfo info = GetFieldTypeInfo(*desc);
      TFieldDef& def = parent.ChildDefs.Add({}, info.Type, info.Size, false, fieldNo);
      const String name = named ? attribute.GetName() : GetFieldDefFullName(parent, element);
      const auto taken = [&](const String& candidate) {
        for (size_t i = 0; i + 1 < parent.ChildDefs.Count(); ++i)
          if (AnsiSameText(parent.ChildDefs[i].Name, candidate)) return true;
        return false;
      };
      def.Name = name;
      for (int n = 1; taken(def.Name); ++n) def.Name = name + u"_" + IntToStr(n);
      def.Attributes = desc->ReadOnly ? faReadonly : parent.Attributes & faReadonly;
      SetPrecision(def, info.Precision, info.Scale);
      if ((info.Type == ftADT || info.Type == ftArray) && attribute.ObjectType()) {
        int childNo = fieldNo + 1;
        CreateObjectFieldDefs(*attribute.ObjectType(), def, childNo);
        fieldNo = childNo - 1;
      }
    }
  }
}

void TMemDataSet::SetObjectFieldTypes(TFields& fields) {
  for (TField* field : fields) {
    auto* object = dynamic_cast<TObjectField*>(field);
    const TFieldDesc* desc = object ? GetFieldDesc(*field) : nullptr;
    if (!desc || !desc->ObjectType()) continue;
    object->ObjectType = desc->ObjectType()->Name;
    SetObjectFieldTypes(object->Fields());
  }
}

TFieldClass TMemDataSet::GetFieldClassByDataType(TFieldType type, TDataTypeCode) {
  return CheckDataSetService().GetFieldClass(type);
}

TFieldClass TMemDataSet::GetFieldClass(const TFieldDef& def) {
  const TFieldDesc* desc = GetFieldDescByNo(def.FieldNo);
  return GetFieldClassByDataType(def.DataType, desc ? desc->DataType() : TDataTypeCode{dtUnknown});
}

bool TMemDataSet::AcceptFieldForDef(const TField& field, const TFieldDef& def) {
  const TFieldType type = field.DataType();
  if ((type == ftDate || type == ftTime) && def.DataType == ftDateTime) return true;  // one part of it
  if (type == ftFloat || type == ftCurrency) return def.DataType == ftFloat || def.DataType == ftCurrency;
  if (def.DataType == ftTimeStampTZ) return type == ftTimeStampTZ || type == ftTimeStampOffset;
  return TDataSet::AcceptFieldForDef(field, def);
}

// --- Columns of fields

TFieldDesc* TMemDataSet::GetFieldDesc(const TField& field) {
  Assert(FData != nullptr, "The dataset has no store");
  Assert(!field.DataSet() || field.DataSet() == this, "Wrong DataSet");
  if (field.FieldNo() > 0) return GetFieldDescByNo(field.FieldNo());
  const String name = field.FullName();
  const bool calculated = field.FieldKind != fkData;
  for (TFieldDesc* desc : FData->Fields())
    if ((desc->FieldDescKind != fdkData) == calculated &&
        (AnsiSameText(desc->Name(), name) || AnsiSameText(desc->ActualName(), name)))
      return desc;
  return nullptr;
}

TFieldDesc* TMemDataSet::GetCalcFieldDesc(const TField& field) {
  for (auto& [desc, mapped] : FCalcFieldMap)
    if (mapped == &field) return desc;
  return GetFieldDesc(field);
}

void TMemDataSet::AddCalcFieldDescs() {
  constexpr int kLengthOfCalculatedText = 255;  // when the field has no size
  FCalcFieldMap.clear();
  for (TField* field : Fields()) {
    if (field->FieldKind == fkData) continue;
    Own<TFieldDesc> desc = FData->CreateFieldDesc();
    desc->SetName(field->FullName());
    desc->SetActualName(field->FullName());
    desc->FieldNo = static_cast<uint16_t>(FData->Fields().Count() + 1);
    desc->SetDataType(GetFieldTypeMap().GetDataType(field->DataType()));
    if (desc->IsComplex() || desc->DataType() == dtUnknown)  // values that lie outside their record
      DatabaseError(Format(u"Field '%s' cannot be a calculated or lookup field", field->DisplayName()), this);
    // 8-bit text takes up to four bytes a character.
    const bool ansi = desc->DataType() == dtString;
    const int length = field->Size() > 0 || !field->IsText() ? field->Size() : kLengthOfCalculatedText;
    desc->Length = static_cast<uint16_t>(std::min(length * (ansi ? 4 : 1), 32760));
    desc->Size = desc->RecordSetClass().GetBufferSize(desc->DataType(), desc->Length);
    desc->FieldDescKind = CacheCalcFields ? fdkStoredCalculated : fdkCalculated;
    FCalcFieldMap.emplace_back(FData->Fields().Add(std::move(desc)), field);
  }
}

TBlob* TMemDataSet::GetBlob(const TFieldDesc* desc) {
  Assert(FData != nullptr, "The dataset has no store");
  uint8_t* recBuf = GetActiveRecBuf();
  if (!recBuf) return nullptr;
  if (!desc->IsBlob()) DatabaseError(u"Field is not BLOB", this);
  return FData->GetBlob(desc, recBuf);
}

TBlob* TMemDataSet::GetBlob(const TField& field) { return Active() ? GetBlob(GetFieldDesc(field)) : nullptr; }

std::unique_ptr<TStream> TMemDataSet::CreateBlobStream(TField& field, TBlobStreamMode mode) {
  auto* blob = dynamic_cast<TBlobField*>(&field);
  if (!blob) throw EInvalidCast(Format(u"Field '%s' is no blob field", field.DisplayName()));
  return std::make_unique<TBlobStream>(*blob, mode);
}

// --- Values

size_t TMemDataSet::GetFieldDataSize(TField& field) {
  const TFieldDesc* desc = field.FieldKind == fkData ? GetFieldDesc(field) : GetCalcFieldDesc(field);
  if (!desc) return TDataSet::GetFieldDataSize(field);
  // Columns count characters, of up to four bytes.
  const int length = 4 * std::max<int>(desc->Length, desc->GetMapLength());
  return static_cast<size_t>(std::max(length, desc->Size)) + 4;
}

namespace {

// Columns with date and time may be shown as dates or as times of day.
bool IsPartOfDateTime(const TField& field, const TFieldDesc* desc) {
  return (field.DataType() == ftDate || field.DataType() == ftTime) && desc->GetMapDataType() == dtDateTime;
}

}  // namespace

bool TMemDataSet::GetFieldData(TField& field, void* buffer, uint16_t& length) {
  uint8_t* recBuf = GetActiveRecBuf();
  if (!recBuf) return false;
  const TFieldDesc* desc;
  if (field.FieldNo() > 0) {
    desc = GetFieldDescByNo(field.FieldNo());
  } else {
    if (State() == dsNewValue || State() == dsOldValue) return false;
    desc = GetCalcFieldDesc(field);
  }
  if (!desc) return false;
  if (!buffer && State() == dsOldValue && desc->IsBlob() && !desc->HasParent()) {
    TBlob& blob = *FData->GetBlob(desc, recBuf);  // the old value and the new one
    const RollbackUse use(blob, true);
    return !blob.IsNull();
  }
  if (!buffer) return !FData->GetNull(desc, recBuf);
  if (!FData->GetField(desc, recBuf, buffer, length)) return false;
  if (IsPartOfDateTime(field, desc)) {
    const TTimeStamp stamp = MSecsToTimeStamp(std::round(Marshal::Read<double>(buffer)));
    Marshal::WriteInt32(buffer, 0, field.DataType() == ftDate ? stamp.Date : stamp.Time);
  }
  if (field.DataType() == ftFloat && desc->DataType() == dtFloat && FData->MayHaveLongNumber(desc, recBuf))
    length = sizeof(TLongNumber);
  return true;
}

Variant TMemDataSet::GetLongNumber(TField& field) {
  uint8_t* const recBuf = GetActiveRecBuf();
  const TFieldDesc* const desc = field.FieldNo() > 0 ? GetFieldDescByNo(field.FieldNo()) : nullptr;
  const bool mayHave = recBuf && desc && desc->DataType() == dtFloat && desc->GetMapDataType() == dtFloat;
  return mayHave ? FData->GetLongNumber(desc, recBuf) : Variant();
}

void TMemDataSet::SetFieldData(TField& field, const void* buffer, uint16_t length) {
  const TDataSetState state = State();
  const bool writable = state == dsEdit || state == dsInsert || state == dsSetKey || state == dsCalcFields ||
                        state == dsFilter || state == dsNewValue || state == dsInternalCalc;
  const bool data = field.FieldKind == fkData;
  if (!writable || (data && state == dsCalcFields))
    DatabaseError(u"Dataset not in edit or insert mode", this);
  if (data && field.ReadOnly && state != dsSetKey && state != dsFilter && !FSettingDefaults)
    DatabaseError(Format(u"Field '%s' cannot be modified", field.DisplayName()), this);
  uint8_t* recBuf = GetActiveRecBuf();
  TFieldDesc* desc = data ? GetFieldDescByNo(field.FieldNo()) : GetCalcFieldDesc(field);
  if (!recBuf || !desc) return;

  double ms;
  if (buffer && IsPartOfDateTime(field, desc)) {
    const int32_t number = Marshal::ReadInt32(buffer);
    ms = TimeStampToMSecs(field.DataType() == ftDate ? TTimeStamp{0, number} : TTimeStamp{number, DateDelta});
    buffer = &ms;
  }
  if (data && field.OnValidate && !desc->IsBlob()) {
    // The handler sees the new value in the field; what it refuses does not stay.
    const Variant old = FData->GetFieldAsVariant(desc, recBuf);
    FData->PutField(desc, recBuf, buffer, length);
    const InUse use(*this);
    const StillOpen open(*this);
    try {
      field.Validate();
    } catch (...) {
      if (open) FData->PutFieldAsVariant(desc, recBuf, old, true);
      throw;
    }
    open.Check();
  } else {
    FData->PutField(desc, recBuf, buffer, length);
  }
  if (state != dsCalcFields && state != dsFilter && state != dsNewValue) DataEvent(deFieldChange, &field);
}

Variant TMemDataSet::GetStateFieldValue(TDataSetState state, TField& field) {
  if (state == dsOldValue && State() == dsInsert) return Variant::Null();
  return TDataSet::GetStateFieldValue(state, field);
}

}  // namespace tervak

#include "tervak/common/memory.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oranet/any_data.h"

namespace tervak {

void TOraAnyData::CheckType() const {
  TOraObject::CheckType();
  if (ObjectType()->DataType != dtAnyData) throw Exception(u"Type of object must be ANYDATA");
}

// --- What it holds

TOraObject& TOraAnyData::Content() {
  if (FObject) BeforeBind();
  if (FContent) return *FContent;
  if (GetIsNull()) throw EConvertError(u"Cannot convert type");
  TOCISvcCtx& svcCtx = CheckSvcCtx();
  auto& data = dynamic_cast<TNetAnyData&>(*Instance());
  if (!data.Content)
    CallDirect(svcCtx, [&](TNetSession& session) { data.Content = ReadAnyData(session, data); }).Check();
  const Ref<TOraType> type = ObjectTypes().FindType(svcCtx, data.Content->Type());
  FContent = NewShared<TOraObject>(Ref(&svcCtx), type.Get());
  FContent->AdoptInstance(std::move(data.Content));
  return *FContent;
}

void TOraAnyData::MakeContent(uint16_t typeCode, bool isNational,
                              const std::shared_ptr<TNetTypeDescriptor>& type) {
  TOCISvcCtx& svcCtx = CheckSvcCtx();
  const Ref<TOraType> content =
      ObjectTypes().FindType(svcCtx, AnyDataContent(DirectSession(svcCtx), typeCode, isNational, type));
  FContent = NewShared<TOraObject>(Ref(&svcCtx), content.Get());
  FContent->SetIsNull(false);
}

TOraObject& TOraAnyData::NewContent(TDataTypeCode type) {
  const uint16_t code = OraValueForm(type).TypeCode;
  Assert(code != 0, "Unknown data type");
  MakeContent(code, type >= dtFixedNChar && type <= dtNClob, nullptr);
  FObject = nullptr;
  FSetType = type;
  FChanged = true;
  return *FContent;
}

TDataTypeCode TOraAnyData::GetValueType() {
  if (FObject) return FSetType;
  if (GetIsNull()) return 0;
  const TDataTypeCode type = Content().ObjectType()->GetAttribute(0)->DataType;
  return type == dtFloat && (FSetType == dtInt32 || FSetType == dtInt64) ? FSetType : type;
}

void TOraAnyData::SetValueType(TDataTypeCode value) {
  if (value == GetValueType()) return;
  if (value == dtReference) throw EConvertError(u"An ANYDATA value cannot be made from a REF here");
  if (!IsObjectType(value) || value == dtAnyData) {
    NewContent(value);
    return;
  }
  SetIsNull(true);
  FObject = NewOraObject(value, Ref(&CheckSvcCtx()));
  FSetType = value;
  FChanged = true;
}

Variant TOraAnyData::GetAsVariant() {
  switch (GetValueType()) {
    case 0:
      return Variant::Null();
    case dtString:
    case dtWideString:
      return GetAsString();
    case dtInt32:
      return GetAsInteger();
    case dtInt64:
      return GetAsLargeInt();
    case dtFloat:
      if (Content().ObjectType()->GetAttribute(0)->SubDataType) return GetAsFloat();  // a binary one
      return OraNumberToVariant(StrToOraNumber(GetAsString()).Bytes());
    case dtDateTime:
      return Variant::Date(GetAsDateTime());
    case dtTimeStamp:
    case dtTimeStampTZ:
    case dtTimeStampLTZ:
      return Variant::Date(GetAsObject<TOraTimeStamp>().GetAsDateTime());
    default:
      throw EConvertError(u"Cannot convert type to Variant");
  }
}

Variant TOraAnyData::GetAsFieldValue() {
  const TDataTypeCode type = GetValueType();
  if (IsOraInterval(type)) return GetAsObject<TOraInterval>().GetAsString();
  if (!IsObjectType(type) && !IsOraLob(type) && type != dtBFile) return GetAsVariant();
  const TObjectType* const named =
      FObject ? FObject->ObjectType() : Content().ObjectType()->GetAttribute(0)->ObjectType();
  return u"(" + (named ? named->Name : String(type == dtBFile ? u"BFILE" : u"LOB")) + u")";
}

void TOraAnyData::SetAsVariant(const Variant& value) {
  if (value.IsClear()) return SetIsNull(true);
  if (value.Type() == varSQLTimeStamp) {
    SetValueType(dtTimeStamp);
    GetAsObject<TOraTimeStamp>().SetAsSQLTimeStamp(value.ToSQLTimeStamp());
    FChanged = true;
  } else if (value.Type() == varSQLTimeStampOffset) {
    SetValueType(dtTimeStampTZ);
    GetAsObject<TOraTimeStamp>().SetAsSQLTimeStampOffset(value.ToSQLTimeStampOffset());
    FChanged = true;
  } else if (value.IsStr()) {
    SetAsString(value.ToString());
  } else if (value.Type() == varDate) {
    SetAsDateTime(value.ToDate());
  } else if (value.Type() == varCurrency || value.Type() == varFMTBcd || value.Type() == varUInt64) {
    NewContent(dtFloat).WriteString(kValue, value.ToString());
  } else if (value.IsFloat()) {
    SetAsFloat(value.ToDouble());
  } else if (value.IsOrdinal() && value.Type() != varBoolean) {
    SetAsLargeInt(value.ToInt64());
  } else {
    throw EConvertError(u"Cannot convert type");
  }
}

// --- The value

bool TOraAnyData::GetIsNull() { return !FChanged && TOraObject::GetIsNull(); }

void TOraAnyData::SetIsNull(bool value) {
  if (!value) return;
  FContent = FObject = nullptr;
  FSetType = 0;
  FChanged = false;
  TOraObject::SetIsNull(true);
}

void TOraAnyData::AfterFetch() {
  TOraObject::AfterFetch();
  FContent = FObject = nullptr;
  FSetType = 0;
  FChanged = false;
}

void TOraAnyData::Assign(TOraObject& source) {
  if (!dynamic_cast<TOraAnyData*>(&source)) throw EConvertError(u"Cannot convert type to AnyData");
  source.BeforeBind();
  TOraObject::Assign(source);
}

// What was written may have temporary LOBs of the session before.
void TOraAnyData::SetOCISvcCtx(Ref<TOCISvcCtx> value) {
  if (value && value.Get() != OCISvcCtx()) {
    if (FContent) FChanged = true;
    for (const auto& object : {FContent, FObject})
      if (object) object->SetOCISvcCtx(value);
  }
  TOraObject::SetOCISvcCtx(std::move(value));
}

void TOraAnyData::BeforeBind() {
  auto& target = dynamic_cast<TNetAnyData&>(CheckAlloc());
  if (!FChanged) return;
  if (const Ref<TOraObject> object = std::exchange(FObject, nullptr)) {
    if (object->GetIsNull()) return SetIsNull(true);
    object->BeforeBind();
    const std::shared_ptr<TNetTypeDescriptor> type = object->ObjectType()->Descriptor().shared_from_this();
    MakeContent(type->TypeCode, false, type);
    TSharedObject* const source = object.Get();
    FContent->SetAttributeValue(kValue, {&source, 0, FSetType});
  }
  FContent->BeforeBind();
  auto& content = dynamic_cast<TNetObject&>(*ObjectOf(*FContent->OCIHandlePtr()));
  CallDirect(CheckSvcCtx(), [&](TNetSession& session) {
    target.Clear();
    WriteAnyData(session, content, target);
  }).Check();
  FChanged = false;
}

}  // namespace tervak

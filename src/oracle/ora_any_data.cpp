#include "common/memory.h"
#include "oracle/ora_error.h"
#include "oracle/ora_lob.h"
#include "oracle/ora_object.h"
#include "oracle/ora_time.h"
#include "oranet/any_data.h"

namespace tervak {

static uint16_t TypeCodeOf(TDataTypeCode type) {
  switch (type) {
    case dtString:
    case dtExtString:
    case dtWideString:
    case dtExtWideString:
    case dtNString:
    case dtNWideString:
      return OCI_TYPECODE_VARCHAR2;
    case dtFixedChar:
    case dtFixedWideChar:
    case dtFixedNChar:
    case dtFixedNWideChar:
      return OCI_TYPECODE_CHAR;
    case dtBCD:
    case dtFMTBCD:
      return OCI_TYPECODE_NUMBER;
    case dtDateTime:
      return OCI_TYPECODE_DATE;
    case dtSQLTimeStamp:
    case dtTimeStamp:
      return OCI_TYPECODE_TIMESTAMP;
    case dtTimeStampTZ:
      return OCI_TYPECODE_TIMESTAMP_TZ;
    case dtTimeStampLTZ:
      return OCI_TYPECODE_TIMESTAMP_LTZ;
    case dtIntervalYM:
      return OCI_TYPECODE_INTERVAL_YM;
    case dtIntervalDS:
      return OCI_TYPECODE_INTERVAL_DS;
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes:
      return OCI_TYPECODE_RAW;
    case dtOraBlob:
      return OCI_TYPECODE_BLOB;
    case dtOraClob:
    case dtWideOraClob:
    case dtNClob:
      return OCI_TYPECODE_CLOB;
    default:
      Assert(type >= dtInt8 && type <= dtExtended, "Unknown data type");
      return OCI_TYPECODE_NUMBER;
  }
}

void TOraAnyData::CheckType() const {
  TOraObject::CheckType();
  if (ObjectType()->DataType != dtAnyData) throw Exception(u"Type of object must be ANYDATA");
}

TOCISvcCtx& TOraAnyData::CheckSvcCtx() const {
  if (!OCISvcCtx()) throw Exception(u"OCISvcCtx is not defined");
  return *OCISvcCtx();
}

void TOraAnyData::FindOwnType() {
  if (!ObjectType()) SetObjectType(ObjectTypes().FindType(CheckSvcCtx(), u"SYS.ANYDATA").Get());
}

// --- What it holds

TOraObject& TOraAnyData::Content() {
  if (FContent) return *FContent;
  if (GetIsNull()) throw EConvertError(u"Cannot convert type");
  TOCISvcCtx& svcCtx = CheckSvcCtx();
  auto& data = dynamic_cast<TNetAnyData&>(*Instance());
  void *indicator, *value;
  uint32_t length;
  CallServer(svcCtx, [&] {
    return svcCtx.OCI8().OCIAnyDataAccess(svcCtx.hOCISvcCtx(), svcCtx.hOCIError(), &data, 0, nullptr,
                                          &indicator, &value, &length);
  }).Check();
  const Ref<TOraType> type = ObjectTypes().FindType(svcCtx, data.Content->Type());
  FContent = NewShared<TOraObject>(Ref(&svcCtx), type.Get());
  FContent->AdoptInstance(std::move(data.Content));
  return *FContent;
}

TOraObject& TOraAnyData::NewContent(TDataTypeCode type) {
  TOCISvcCtx& svcCtx = CheckSvcCtx();
  auto& session = dynamic_cast<TNetSession&>(*svcCtx.hOCISvcCtx());
  const bool national = type >= dtFixedNChar && type <= dtNClob;
  const Ref<TOraType> content =
      ObjectTypes().FindType(svcCtx, AnyDataContent(session, TypeCodeOf(type), national, nullptr));
  FContent = NewShared<TOraObject>(Ref(&svcCtx), content.Get());
  FContent->SetIsNull(false);
  FChanged = true;
  return *FContent;
}

TDataTypeCode TOraAnyData::GetValueType() {
  return GetIsNull() ? TDataTypeCode{0} : Content().ObjectType()->GetAttribute(0)->DataType;
}

void TOraAnyData::SetValueType(TDataTypeCode value) {
  if (value != GetValueType()) NewContent(value);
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
      return GetAsFloat();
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

void TOraAnyData::SetAsVariant(const Variant& value) {
  if (value.IsClear()) return SetIsNull(true);
  if (value.Type() == varSQLTimeStamp) {
    SetValueType(dtTimeStamp);
    GetAsObject<TOraTimeStamp>().SetAsSQLTimeStamp(value.ToSQLTimeStamp());
    FChanged = true;
  } else if (value.IsStr()) {
    SetAsString(value.ToString());
  } else if (value.Type() == varDate) {
    SetAsDateTime(value.ToDate());
  } else if (value.IsFloat() || value.Type() == varCurrency) {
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
  FContent = nullptr;
  FChanged = false;
  TOraObject::SetIsNull(true);
}

void TOraAnyData::ValueChanged() {
  TOraObject::ValueChanged();
  FContent = nullptr;
  FChanged = false;
}

void TOraAnyData::Assign(TOraObject& source) {
  if (!dynamic_cast<TOraAnyData*>(&source)) throw EConvertError(u"Cannot convert type to AnyData");
  source.PrepareBind();
  TOraObject::Assign(source);
}

void TOraAnyData::PrepareBind() {
  FindOwnType();
  OCIHandle target = &CheckAlloc();
  if (!FChanged) return;
  FContent->PrepareBind();
  TNetObject& content = dynamic_cast<TNetObject&>(**FContent->OCIHandlePtr());
  const TNetTypeAttribute& held = *content.Type()->Attributes[0];
  TNetSlot& slot = *content.SlotAt(0);
  TOCISvcCtx& svcCtx = CheckSvcCtx();
  CallServer(svcCtx, [&] {
    return svcCtx.OCI8().OCIAnyDataConvert(svcCtx.hOCISvcCtx(), svcCtx.hOCIError(), held.TypeCode,
                                           held.Type.get(), OCI_DURATION_SESSION, slot.IndicatorPtr(),
                                           slot.ValuePtr(), held.Size, &target);
  }).Check();
  FChanged = false;
}

}  // namespace tervak

#include "oracle/ora_object_type.h"

#include "common/memory.h"
#include "oracle/oci_sql_info.h"
#include "oracle/ora_error.h"
#include "oranet/oci_text.h"

namespace tervak {

TObjectTypes& ObjectTypes() {
  static auto* types = new TObjectTypes;  // outlives every value
  return *types;
}

// The network client keeps what it has read, and reads anew after a change.
static std::shared_ptr<TNetTypeDescriptor> DescribeByName(TOCISvcCtx& svcCtx, const String& name) {
  const TOCI8API& api = svcCtx.OCI8();
  const String normalized = OracleSQLInfo().NormalizeName(name, false, false);
  const StringToOCIText text(normalized, svcCtx.UnicodeEnv());
  OCIHandle describe = nullptr;
  CallServer(svcCtx, [&] {
    return api.OCIHandleAlloc(svcCtx.hOCIEnv(), &describe, OCI_HTYPE_DESCRIBE, 0, nullptr);
  }).Check();
  struct TFree {
    const TOCI8API& Api;
    OCIHandle Handle;
    ~TFree() { Api.OCIHandleFree(Handle, OCI_HTYPE_DESCRIBE); }
  } const free{api, describe};
  OCIHandle type = nullptr;
  CallServer(svcCtx, [&] {
    const OCIHandle error = svcCtx.hOCIError();
    const int32_t status = api.OCIDescribeAny(svcCtx.hOCISvcCtx(), error, text.Ptr(), text.Size(),
                                              OCI_OTYPE_NAME, OCI_DEFAULT, OCI_PTYPE_TYPE, describe);
    if (status) return status;
    return api.OCIAttrGet1(describe, OCI_HTYPE_DESCRIBE, &type, nullptr, OCI_ATTR_PARAM, error);
  }).Check();
  return dynamic_cast<TNetTypeDescriptor&>(*type).shared_from_this();
}

Ref<TOraType> TObjectTypes::FindType(TOCISvcCtx& svcCtx, const String& name) {
  return FindType(svcCtx, DescribeByName(svcCtx, name));
}

Ref<TOraType> TObjectTypes::FindType(TOCISvcCtx& svcCtx, std::shared_ptr<TNetTypeDescriptor> descriptor) {
  TLock lock(FLock);
  for (const TItem& item : FItems)
    if (item.SvcCtx == &svcCtx && item.Type->FDescriptor == descriptor) return item.Type;
  auto type = NewShared<TOraType>(Ref(&svcCtx.Environment()), std::move(descriptor));
  type->Describe(svcCtx);
  FItems.push_back({&svcCtx, type});
  return type;
}

void TObjectTypes::ClearTypes(const TOCISvcCtx& svcCtx) {
  TLock lock(FLock);
  std::erase_if(FItems, [&](const TItem& item) { return item.SvcCtx == &svcCtx; });
}

void TOraType::Describe(TOCISvcCtx& svcCtx) {
  const TSQLInfo& names = OracleSQLInfo();
  Name = names.QuoteIfNeed(FDescriptor->Schema) + u"." + names.QuoteIfNeed(FDescriptor->Name);
  if (FDescriptor->IsCollection()) {
    DataType = FDescriptor->CollectionCode == OCI_TYPECODE_VARRAY ? dtArray : dtTable;
    Size = static_cast<int>(FDescriptor->Element().MaxElements);
  } else {
    DataType = FDescriptor->IsXml()                                               ? TDataTypeCode{dtXML}
               : FDescriptor->Schema == u"SYS" && FDescriptor->Name == u"ANYDATA" ? TDataTypeCode{dtAnyData}
                                                                                  : TDataTypeCode{dtObject};
  }
  for (const auto& described : FDescriptor->Attributes) {
    Own<TAttribute> attribute = New<TAttribute>();
    attribute->Name = described->Name;
    attribute->AttributeNo = static_cast<uint16_t>(GetAttributeCount() + 1);
    MapAttributeType(svcCtx, *attribute, *described);
    AddAttribute(std::move(attribute));
  }
}

void TOraType::MapAttributeType(TOCISvcCtx& svcCtx, TAttribute& attribute,
                                const TNetTypeAttribute& described) {
  constexpr int kIntegerPrecision = 9;
  const bool wide = svcCtx.UseUnicode();
  const auto set = [&](TDataTypeCode type, TDataTypeCode subType = 0) {
    attribute.DataType = type;
    attribute.SubDataType = subType;
    attribute.Size = type == dtInt32 ? 4 : 8;
  };
  const auto setText = [&](uint32_t chars, TDataTypeCode subType) {
    // A character may take two units of UTF-16, or four bytes of UTF-8.
    attribute.CharLength = static_cast<uint16_t>(std::min(chars, 65532u));
    attribute.Length = static_cast<uint16_t>(std::min(chars * (wide ? 2 : 4), wide ? 32766u : 65532u));
    set(wide ? dtWideString : dtString, subType);
    attribute.Size = (attribute.Length + 1) * (wide ? 2 : 1);
  };
  switch (described.TypeCode) {
    case OCI_TYPECODE_VARCHAR:
    case OCI_TYPECODE_VARCHAR2:
    case OCI_TYPECODE_CHAR:
      attribute.Fixed = described.TypeCode == OCI_TYPECODE_CHAR;
      if (described.IsNational())
        return setText(described.Size, wide ? TDataTypeCode{dtNWideString} : TDataTypeCode{dtNString});
      return setText(described.Size, wide ? dtWideString : dtString);
    case OCI_TYPECODE_RAW:  // as hexadecimal digits
      setText(2 * described.Size, 0);
      return;
    case OCI_TYPECODE_NUMBER:
    case OCI_TYPECODE_DECIMAL:
      attribute.Length = described.Precision;
      attribute.Scale = static_cast<int16_t>(std::abs(described.Scale));
      return set(described.Scale == 0 && described.Precision <= kIntegerPrecision ? dtInt32 : dtFloat);
    case OCI_TYPECODE_INTEGER:
      return set(dtInt64);
    case OCI_TYPECODE_FLOAT:
    case OCI_TYPECODE_DOUBLE:
      return set(dtFloat);
    case OCI_TYPECODE_BFLOAT:
      return set(dtFloat, dtBinaryFloat);
    case OCI_TYPECODE_BDOUBLE:
      return set(dtFloat, dtBinaryDouble);
    case OCI_TYPECODE_DATE:
      return set(dtDateTime);
    case OCI_TYPECODE_CLOB:
      return set(wide ? dtWideOraClob : dtOraClob, described.IsNational() ? dtNClob
                                                   : wide                 ? dtWideOraClob
                                                                          : dtOraClob);
    case OCI_TYPECODE_BLOB:
      return set(dtOraBlob);
    case OCI_TYPECODE_BFILE:
      return set(dtBFile);
    case OCI_TYPECODE_CFILE:
      return set(dtCFile);
    case OCI_TYPECODE_TIMESTAMP:
      return set(dtTimeStamp);
    case OCI_TYPECODE_TIMESTAMP_TZ:
      return set(dtTimeStampTZ);
    case OCI_TYPECODE_TIMESTAMP_LTZ:
      return set(dtTimeStampLTZ);
    case OCI_TYPECODE_INTERVAL_YM:
      return set(dtIntervalYM);
    case OCI_TYPECODE_INTERVAL_DS:
      return set(dtIntervalDS);
    case OCI_TYPECODE_REF:  // what it points to is not described, so that types may refer to themselves
      return set(dtReference);
  }
  Assert(described.Type != nullptr, "Unknown data type");
  const Ref<TOraType> type = ObjectTypes().FindType(svcCtx, described.Type);
  attribute.SetObjectType(type.Get());
  set(type->DataType);
}

}  // namespace tervak

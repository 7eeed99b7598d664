#include "tervak/oracle/ora_object_type.h"

#include "tervak/common/memory.h"
#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oranet/oci_text.h"

namespace tervak {

TObjectTypes& ObjectTypes() {
  static auto* types = new TObjectTypes;  // outlives every value
  return *types;
}

TNetSession& DirectSession(const TOCISvcCtx& svcCtx) {
  if (!svcCtx.Home().IsDirect()) throw Exception(u"Object types need Direct mode");
  if (!svcCtx.hOCISvcCtx()) throw Exception(u"Session is not connected");
  return dynamic_cast<TNetSession&>(*ObjectOf(svcCtx.hOCISvcCtx()));
}

// The network client keeps what it has read, and reads anew after a change.
static std::shared_ptr<TNetTypeDescriptor> DescribeByName(TOCISvcCtx& svcCtx, const String& name) {
  TSQLObjectInfo parts;
  OracleSQLInfo().SplitObjectName(name, parts);
  const auto plain = [](const String& part) { return OracleSQLInfo().NormalizeName(part, false, true); };
  std::shared_ptr<TNetTypeDescriptor> type;
  CallDirect(svcCtx, [&](TNetSession& session) {
    type = session.GetTypeDescriptor(plain(parts.Schema), plain(parts.Name));
    if (!type) throw TNetError(4043, Format(u"ORA-04043: object %s does not exist", name));
  }).Check();
  return type;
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
    DataType = FDescriptor->IsXml()       ? TDataTypeCode{dtXML}
               : FDescriptor->IsAnyData() ? TDataTypeCode{dtAnyData}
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
      // NUMBER(*, 0) has no precision: any number of digits.
      return set(described.Scale == 0 && described.Precision > 0 && described.Precision <= kIntegerPrecision
                     ? dtInt32
                     : dtFloat);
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

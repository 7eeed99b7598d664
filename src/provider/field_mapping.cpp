// Fields that are shown as another type than they are stored in.

#include "tervak/common/memory.h"
#include "tervak/provider/record_set.h"
#include "tervak/runtime/hex.h"

namespace tervak {

String TCRRecordSet::FieldName(StringView column) const {
  const String name = OnGetFieldName ? OnGetFieldName(column) : String();
  return name.empty() ? String(column) : name;
}

const TCRMapRule* TCRRecordSet::FindMapRuleForField(StringView column, uint16_t dbType, int dbLength,
                                                    int dbScale) const {
  const String name = FieldName(column);
  const TCRConnection* const connection = FCommand->GetConnection();
  const TCRMapRules* const rules[] = {FMapRules.get(), connection ? &connection->GetMapRules() : nullptr};
  for (const TCRMapRules* r : rules)
    if (const TCRMapRule* rule = r ? r->FindRuleByFieldName(name, dbType, dbLength, dbScale) : nullptr)
      return rule;
  for (const TCRMapRules* r : rules)
    if (const TCRMapRule* rule = r ? r->FindRuleByDBType(dbType, dbLength, dbScale) : nullptr) return rule;
  return nullptr;
}

const TFetchConverter* TCRRecordSet::GetMapRuleConverter(StringView name, uint16_t dbType, int dbLength,
                                                         int dbScale) const {
  if (IsEncryptedField(name)) return nullptr;  // its encrypted form has no other type
  const TCRMapRule* const rule = FindMapRuleForField(name, dbType, dbLength, dbScale);
  return rule
             ? FMapRules->GetConverterManager().FindFetchConverter(dbType, dbLength, dbScale, rule->FieldType)
             : nullptr;
}

const TOnDemandConverter* TCRRecordSet::FindMapRule(StringView name, TDataTypeCode dataType, uint16_t dbType,
                                                    int dbLength, int dbScale,
                                                    const TCRMapRule*& rule) const {
  rule = FindMapRuleForField(name, dbType, dbLength, dbScale);
  if (!rule) return nullptr;
  const TDataTypeCode wanted = rule->FieldType;
  const bool sameType = wanted == dataType || (wanted == dtString && dataType == dtExtString) ||
                        (wanted == dtWideString && dataType == dtExtWideString);
  if (sameType && (rule->FieldLength == -1 || rule->FieldLength == dbLength) &&
      (rule->FieldScale == -1 || rule->FieldScale == dbScale)) {
    rule = nullptr;
    return nullptr;
  }
  if (dataType == dtVarBytes) dataType = dtBytes;
  if (dataType == dtExtVarBytes) dataType = dtExtBytes;
  return FMapRules->GetConverterManager().FindOnDemandConverter(dataType, wanted);
}

// The column was fetched as the rule wants it.
static bool FitsFetch(const TCRFieldDesc& field, const TCRMapRule& rule) {
  if (field.DataType() != rule.FieldType) return false;
  const bool lengthFits = rule.FieldLength == -1 || rule.FieldLength == field.Length;
  switch (field.DataType()) {
    case dtString:
    case dtExtString:
    case dtWideString:
    case dtExtWideString:
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes:
      return lengthFits;
    case dtBCD:
    case dtFMTBCD:
      return lengthFits && (rule.FieldScale == -1 || rule.FieldScale == field.Scale);
  }
  return true;
}

void TCRRecordSet::AttachMapRules() {
  if (!FMapRules->Enabled) return;
  const TCRConnection* const connection = FCommand->GetConnection();
  if (FMapRules->Count() == 0 && (!connection || connection->GetMapRules().Count() == 0)) return;

  for (TFieldDesc* desc : *FFields) {
    auto& field = static_cast<TCRFieldDesc&>(*desc);
    field.MapRule.reset();
    field.Converter = nullptr;
    const TCRMapRule* rule;
    const TOnDemandConverter* const converter =
        FindMapRule(field.Name(), field.DataType(), field.DBType, field.DBLength, field.DBScale, rule);
    if (!rule || FitsFetch(field, *rule)) continue;
    field.MapRule = {rule->FieldType, rule->FieldLength, rule->FieldScale, rule->Format, rule->IgnoreErrors};
    // A blob field needs a blob to work on.
    if (!converter || (RecordSetClass().IsBlobDataType(converter->DestType) && !field.IsBlob())) continue;
    field.Converter = converter;
    field.MapHasValueLen = RecordSetClass().HasValueLen(converter->DestType);
    field.MapLength = rule->FieldLength >= 0       ? rule->FieldLength
                      : converter->LengthConverter ? converter->LengthConverter(field.Length)
                      : field.MapHasValueLen       ? 20
                                                   : field.Length;
    field.MapScale = rule->FieldScale >= 0       ? rule->FieldScale
                     : converter->ScaleConverter ? converter->ScaleConverter(field.Scale)
                                                 : field.Scale;
  }
}

// --- Values

namespace {

// Converters take and give dates in forms of their own.
bool DateFormOf(TDataTypeCode type, TDateFormat& format) {
  switch (type) {
    case dtDate:
      format = dfDate;
      return true;
    case dtTime:
      format = dfTime;
      return true;
    case dtDateTime:
      format = dfMSecs;
      return true;
  }
  return false;
}

String ValueText(TData& data, const TFieldValue& value, StringView format) {
  if (value.DataType == dtSQLTimeStamp && !format.empty())
    return SQLTimeStampToStr(format, Marshal::Read<TSQLTimeStamp>(value.Data));
  const Variant variant = data.GetDataAsVariant(value);
  if (variant.Type() != varByteArray) return variant.ToString();
  constexpr size_t kMost = 64;
  const Bytes& bytes = variant.ByteArray();
  return BinToHex({bytes.data(), std::min(bytes.size(), kMost)}) + (bytes.size() > kMost ? u"..." : u"");
}

}  // namespace

void TCRRecordSet::RaiseConvertError(const TCRFieldDesc& field, TConvertStatus status,
                                     const TFieldValue& value) {
  String text;
  Quietly([&] { text = ValueText(*this, value, field.MapRule->Format); });  // a value that has no text either
  throw EDataMappingError(u"Field: " + field.Name() + u"\r\n" + Format(ConvertStatusMessages[status], text));
}

TConvertStatus TCRRecordSet::ConvertForReading(const TCRFieldDesc& field, const void* data, int len,
                                               void* dest, int& destLen) {
  uint8_t date[8];
  if (TDateFormat format; DateFormOf(field.DataType(), format)) {
    RecordSetClass().GetDateFromBuf(data, date, false, format);
    data = date;
  }
  const auto convert = [&](int room, bool ignoreErrors) {
    TConvertInfo info{&StringHeap, data,           len,          dest,
                      room,        field.MapScale, ignoreErrors, field.MapRule->Format};
    const TConvertStatus status = field.Converter->GetData(info);
    destLen = info.DestLen;
    return status;
  };
  TConvertStatus status = convert(field.MapLength, field.MapRule->IgnoreErrors);
  // The length of a text field counts characters, of up to 4 bytes; its buffers have room for them.
  if (status == csStringTruncated && field.Converter->DestType == dtString) {
    if (convert(4 * field.MapLength, false) == csSuccess &&
        AnsiToWide({static_cast<const char*>(dest), static_cast<size_t>(destLen)}).size() <=
            static_cast<size_t>(field.MapLength))
      return csSuccess;
    status = convert(field.MapLength, field.MapRule->IgnoreErrors);
  }
  return status;
}

void TCRRecordSet::GetFieldData(const TFieldDesc* desc, const uint8_t* data, uint16_t& dataLen, void* dest,
                                bool needConvert) {
  const auto& field = static_cast<const TCRFieldDesc&>(*desc);
  if (!needConvert || !field.Converter) {
    TMemData::GetFieldData(desc, data, dataLen, dest, needConvert);
    return;
  }
  const int len = field.HasValueLen() ? dataLen : field.Length;
  int destLen;
  // Converters know Variants only as the objects that records have.
  Ref<TVariantObject> variant;
  if (field.Converter->DestType == dtVariant) variant = NewShared<TVariantObject>();
  TSharedObject* object = variant.Get();
  const TConvertStatus status = ConvertForReading(field, data, len, object ? &object : dest, destLen);
  if (variant) *static_cast<Variant*>(dest) = std::move(variant->Value);
  dataLen = 0;
  if (status != csSuccess && !field.MapRule->IgnoreErrors)
    RaiseConvertError(field, status, TFieldValue(data, len, field.DataType()));
  if (field.MapHasValueLen) dataLen = static_cast<uint16_t>(destLen);
}

void TCRRecordSet::PutFieldData(const TFieldDesc* desc, const TFieldSlot& slot, const void* source,
                                uint16_t len, bool needConvert, bool isDatabaseValue) {
  const auto& field = static_cast<const TCRFieldDesc&>(*desc);
  if (!needConvert || !field.Converter) {
    TMemData::PutFieldData(desc, slot, source, len, needConvert, isDatabaseValue);
    return;
  }
  // Into a value of its own first, so that a failure leaves the record as it is. Objects are changed in
  // place.
  TDateFormat dateFormat;
  const bool isDate = DateFormOf(field.DataType(), dateFormat);
  const bool inPlace = field.IsSharedObject() || field.DataType() == dtVariant;
  Bytes scratch(inPlace ? 0 : std::max(field.Size, 8));
  const int sourceLen = field.MapHasValueLen ? len : field.MapLength;
  Ref<TVariantObject> variant;
  TSharedObject* object;
  if (field.Converter->DestType == dtVariant) {
    variant = NewShared<TVariantObject>();
    variant->Value = *static_cast<const Variant*>(source);
    object = variant.Get();
    source = &object;
  }
  TConvertInfo info{&StringHeap,
                    source,
                    sourceLen,
                    inPlace ? slot.Data : scratch.data(),
                    field.Length,
                    field.Scale,
                    field.MapRule->IgnoreErrors,
                    field.MapRule->Format};
  const TConvertStatus status = field.Converter->PutData(info);
  const bool inHeap = field.IsComplex() && field.HasValueLen();
  if (status != csSuccess && !field.MapRule->IgnoreErrors) {
    if (inHeap) StringHeap.DisposeBuf(Marshal::ReadPtr<void>(scratch.data()));
    RaiseConvertError(field, status, TFieldValue(source, sourceLen, field.Converter->DestType));
  }
  if (isDate) {
    RecordSetClass().PutDateToBuf(slot.Data, scratch.data(), slot.HasParent, dateFormat);
  } else if (!inPlace) {
    if (inHeap) StringHeap.DisposeBuf(Marshal::ReadPtr<void>(slot.Data));
    CopyBuffer(scratch.data(), slot.Data, field.Size - (field.DataOffset - field.Offset));
  }
  if (slot.Len) Marshal::Write<uint16_t>(slot.Len, 0, static_cast<uint16_t>(info.DestLen));
}

void TCRRecordSet::DecryptFieldData(const TFieldDesc* desc, TFieldValue& value) {
  const auto& field = static_cast<const TCRFieldDesc&>(*desc);
  // Values that lie outside the record have no holder here: they stay as they are stored.
  if (!field.Converter || RecordSetClass().IsComplexDataType(field.Converter->DestType)) return;
  const TDataTypeCode type = field.Converter->DestType;
  const int room = type == dtString ? 4 * field.MapLength : field.MapLength;
  Bytes buffer(std::max(RecordSetClass().GetBufferSize(type, room), 8));
  const int len = field.HasValueLen() ? value.Len : field.Length;
  int destLen;
  const TConvertStatus status = ConvertForReading(field, value.Data, len, buffer.data(), destLen);
  if (status != csSuccess && !field.MapRule->IgnoreErrors) RaiseConvertError(field, status, value);
  if (TDateFormat format; DateFormOf(type, format)) {
    uint8_t date[8];
    CopyBuffer(buffer.data(), date, sizeof date);
    RecordSetClass().PutDateToBuf(buffer.data(), date, false, format);
  }
  value.Buffer = std::move(buffer);
  value.Data = value.Buffer.data();
  value.Len = field.MapHasValueLen ? static_cast<uint16_t>(destLen) : 0;
  value.DataType = type;
  value.SubDataType = 0;
}

}  // namespace tervak

#include "tervak/components/field_type_infos.h"

#include <algorithm>

#include "tervak/runtime/text.h"
#include "tervak/typemap/convert_info.h"

namespace tervak {

static constexpr TFieldTypeInfo Infos[] = {
    {ftBoolean, u"Boolean", false, false},
    {ftShortint, u"Shortint", false, false},
    {ftByte, u"Byte", false, false},
    {ftSmallint, u"Smallint", false, false},
    {ftWord, u"Word", false, false},
    {ftInteger, u"Integer", false, false},
    {ftLongWord, u"LongWord", false, false},
    {ftLargeint, u"Largeint", false, false},
    {ftFloat, u"Float", false, false},
    {ftExtended, u"Extended", false, false},
    {ftSingle, u"Single", false, false},
    {ftCurrency, u"Currency", false, false},
    {ftBCD, u"BCD", true, true},
    {ftFMTBcd, u"FMTBCD", true, true},
    {ftDate, u"Date", false, false},
    {ftTime, u"Time", false, false},
    {ftDateTime, u"DateTime", false, false},
    {ftTimeStamp, u"TimeStamp", false, false},
    {ftTimeStampTZ, u"TimeStampTZ", false, false},
    {ftString, u"String", true, false},
    {ftWideString, u"WideString", true, false},
    {ftMemo, u"Memo", false, false},
    {ftWideMemo, u"WideMemo", false, false},
    {ftBytes, u"Bytes", true, false},
    {ftVarBytes, u"VarBytes", true, false},
    {ftBlob, u"Blob", false, false},
    {ftGuid, u"Guid", false, false},
};

int TFieldTypeInfos::Count() const { return std::size(Infos); }
const TFieldTypeInfo& TFieldTypeInfos::GetTypeInfo(int index) const { return Infos[index]; }

const TFieldTypeInfo* TFieldTypeInfos::FindTypeInfo(TFieldType fieldType) const {
  const auto found = std::find_if(std::begin(Infos), std::end(Infos),
                                  [&](const TFieldTypeInfo& info) { return info.FieldType == fieldType; });
  return found == std::end(Infos) ? nullptr : found;
}

std::unique_ptr<Exception> TFieldTypeInfos::CheckFieldType(TFieldType fieldType, int fieldLength,
                                                           int fieldScale) const {
  const auto error = [](String text) { return std::make_unique<EInvalidFieldTypeMapping>(std::move(text)); };
  if (fieldType == ftUnknown) return error(u"Field type is not defined");
  const TFieldTypeInfo* const info = FindTypeInfo(fieldType);
  if (!info) return error(Format(u"Unsupported field type: %s", IntToStr(fieldType)));
  if (!info->LengthSupported && fieldLength != -1)
    return error(Format(u"Length can't be specified for the \"%s\" field type", info->Name));
  if (!info->ScaleSupported && fieldScale != -1)
    return error(Format(u"Scale can't be specified for the \"%s\" field type", info->Name));
  return nullptr;
}

const TFieldTypeInfos& FieldTypeInfos() {
  static const TFieldTypeInfos infos;
  return infos;
}

TFieldType TDAFieldTypeMap::GetFieldType(TDataTypeCode type) const {
  if (type == dtFixedChar) return ftFixedChar;
  if (type == dtFixedWideChar) return ftFixedWideChar;
  return TFieldTypeMap::GetFieldType(type);
}

const TDAFieldTypeMap& DefaultFieldTypeMap() {
  static const auto& map = *new TDAFieldTypeMap;
  return map;
}

}  // namespace tervak

#include "tervak/typemap/converter_manager.h"

#include "tervak/typemap/converter_types.h"

namespace tervak {

const char16_t* const ConvertStatusMessages[18] = {
    u"",
    u"Binary value is too long: %s",
    u"String value is too long: %s",
    u"Date or time value was truncated: %s",
    u"Fractional part was truncated: %s",
    u"Invalid binary value: %s",
    u"Invalid blob value: %s",
    u"Value can't be converted: %s",
    u"%s has invalid scale",
    u"Value is too long: %s",
    u"Value is out of range: %s",
    u"%s is an invalid boolean value",
    u"%s is an invalid GUID value",
    u"%s is an invalid Interval value",
    u"%s is an invalid date or time value",
    u"%s is an invalid SQLTimeStamp value",
    u"%s is an invalid integer value",
    u"%s is an invalid numeric value",
};

[[noreturn]] static void RaiseDuplicate() { throw EDataTypeMappingError(u"List does not allow duplicates"); }

static std::pair<TSizeConvertProc, TSizeConvertProc> SizeConvertersFor(TDataTypeCode source,
                                                                       TDataTypeCode dest) {
  using S = TSizeConverters;
  constexpr int kBytes = tkBytes | tkExtBytes;
  const TTypeKind from = KindOf(source), to = KindOf(dest);
  if (IsDecimal(dest)) {
    if (IsDecimal(source)) return {S::CopySize, S::CopySize};
    if (from & (tkNumber | tkText | kBytes)) return {S::ZeroSize, S::ZeroSize};
    return {};
  }
  if ((from | to) & tkGuid) return {S::GuidSize, nullptr};
  if (!(from & (tkText | kBytes)) || !(to & (tkText | kBytes))) return {};
  const bool wideSource = IsWideText(source), wideDest = IsWideText(dest);
  if (wideSource && (to & kBytes)) return {S::DoubleSize, nullptr};
  if (wideDest && (from & kBytes)) return {S::HalfSize, nullptr};
  return {S::CopySize, nullptr};
}

TConverterManager::TConverterManager() {
  for (const TDataTypeCode source : PlainTypes)
    for (const TDataTypeCode dest : PlainTypes)
      if (CanShowAs(source, dest)) {
        const auto [length, scale] = SizeConvertersFor(source, dest);
        AddOnDemandConverter({source, dest, TDataConverters::Find(source, dest),
                              TDataConverters::Find(dest, source), length, scale});
      }
}

std::unique_ptr<Exception> TConverterManager::CheckDBType(uint16_t dbType, int lengthMin, int lengthMax,
                                                          int scaleMin, int scaleMax, bool required) const {
  auto error = [](String text) { return std::make_unique<EInvalidDBTypeMapping>(std::move(text)); };
  if (dbType == 0) return required ? error(u"Database type is not defined") : nullptr;
  const TDBTypeInfo* info = FindDBType(dbType);
  if (!info) return error(Format(u"Unsupported database type: %s", IntToStr(dbType)));
  if (!info->HasLength && (lengthMin != -1 || lengthMax != -1))
    return error(Format(u"Length can't be specified for the \"%s\" database type", info->TypeName));
  if (!info->HasScale && (scaleMin != -1 || scaleMax != -1))
    return error(Format(u"Scale can't be specified for the \"%s\" database type", info->TypeName));
  return nullptr;
}

const TFetchConverter* TConverterManager::FindFetchConverter(uint16_t dbType, int dbLength, int dbScale,
                                                             TDataTypeCode fieldType) const {
  const auto found = FFetchConverters.find(Key(dbType, fieldType));
  if (found == FFetchConverters.end()) return nullptr;
  for (const TFetchConverter& converter : found->second)
    if (Within(dbLength, converter.DBLengthMin, converter.DBLengthMax) &&
        Within(dbScale, converter.DBScaleMin, converter.DBScaleMax))
      return &converter;
  return nullptr;
}

const TOnDemandConverter* TConverterManager::FindOnDemandConverter(TDataTypeCode sourceType,
                                                                   TDataTypeCode destType) const {
  const auto found = FOnDemandConverters.find(Key(sourceType, destType));
  return found == FOnDemandConverters.end() ? nullptr : &found->second;
}

void TConverterManager::AddFetchConverter(const TFetchConverter& converter) {
  auto& same = FFetchConverters[Key(converter.DBType, converter.FieldType)];
  for (const TFetchConverter& other : same)
    if (other.DBLengthMin == converter.DBLengthMin && other.DBLengthMax == converter.DBLengthMax &&
        other.DBScaleMin == converter.DBScaleMin && other.DBScaleMax == converter.DBScaleMax)
      RaiseDuplicate();
  same.push_back(converter);
}

void TConverterManager::AddOnDemandConverter(const TOnDemandConverter& converter) {
  if (!FOnDemandConverters.emplace(Key(converter.SourceType, converter.DestType), converter).second)
    RaiseDuplicate();
}

void TConverterManager::CloneOnDemandConverters(TDataTypeCode fromType, TDataTypeCode toType) {
  std::vector<TOnDemandConverter> clones;
  for (const auto& [key, converter] : FOnDemandConverters)
    if (converter.SourceType == fromType) clones.push_back(converter);
  for (TOnDemandConverter& clone : clones) {
    clone.SourceType = toType;
    AddOnDemandConverter(clone);
  }
}

}  // namespace tervak

// What map rules may do with Oracle's columns: the types to fetch them as, and converters of the values that
// are objects.
#include "tervak/common/memory.h"
#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/typemap/put_number.h"

namespace tervak {

namespace {

template <class T>
T& ObjectAt(const void* slot) {
  return static_cast<T&>(*Marshal::ReadPtr<TSharedObject>(slot));
}

// As a NUMBER holds them: every digit of a whole number counts, and a double has 15 or 16.
template <TDataTypeCode D>
TConvertStatus NumberTo(TConvertInfo& info) {
  const auto& number = ObjectAt<TOraNumber>(info.Source);
  if constexpr (KindOf(D) == tkText) {
    return TDataConverters::WriteNumberText(info, D, number.GetAsString());
  } else if constexpr (std::is_floating_point_v<TStoredNumber<D>>) {
    return PutNumber<D>(info, number.GetAsFloat());
  } else {
    if constexpr (std::is_integral_v<TStoredNumber<D>>)
      if (int64_t bound; !TOCINumber::TryToInt(number.Value.Bytes(), bound))
        return PutNumber<D>(info, Wide{bound}, csValueOutOfRange);
    const auto decimal = TryStrToBcd(number.GetAsString());
    return PutNumber<D>(info, decimal.value_or(TBcd{}), decimal ? csSuccess : csValueOutOfRange);
  }
}

// The text that a converter reads.
template <TDataTypeCode S>
String SourceText(const TConvertInfo& info) {
  const void* chars = info.Source;
  if constexpr (S == dtExtString || S == dtExtWideString) chars = Marshal::ReadPtr<const void>(chars);
  if (!chars || info.SourceLen <= 0) return {};
  const auto length = static_cast<size_t>(info.SourceLen);
  if constexpr (IsWideText(S)) {
    String text(length, u'\0');
    CopyBuffer(chars, text.data(), 2 * std::ssize(text));
    return text;
  } else {
    return AnsiToWide({static_cast<const char*>(chars), length});
  }
}

template <TDataTypeCode S>
TConvertStatus ToNumber(TConvertInfo& info) {
  auto& number = ObjectAt<TOraNumber>(info.Dest);
  if constexpr (KindOf(S) == tkText) {
    try {
      number.SetAsString(SourceText<S>(info));
    } catch (const Exception&) {
      if (info.IgnoreConvertErrors) number.SetAsInteger(0);
      return csInvalidNumericValue;
    }
  } else {
    const auto value = Marshal::Read<TStoredNumber<S>>(info.Source);
    if constexpr (std::is_integral_v<TStoredNumber<S>>)
      number.SetAsLargeInt(value);
    else if constexpr (S == dtBCD)
      number.SetAsBCD(CurrToBcd(value));
    else if constexpr (S == dtFMTBCD)
      number.SetAsBCD(value);
    else
      number.SetAsFloat(value);
  }
  return csSuccess;
}

template <class T, TDataTypeCode D>
TConvertStatus ObjectToText(TConvertInfo& info) {
  return TDataConverters::WriteText(info, D, ObjectAt<T>(info.Source).GetAsString());
}

// A text that is no interval raises the interval's own error.
template <class T, TDataTypeCode S>
TConvertStatus TextToObject(TConvertInfo& info) {
  ObjectAt<T>(info.Dest).SetAsString(SourceText<S>(info));
  return csSuccess;
}

int32_t NumberTextSize(int32_t) { return TOCINumber::MaxTextLength; }

struct TFetchRule {
  uint16_t DBType;
  std::initializer_list<TDataTypeCode> FieldTypes;
  TDataTypeCode FetchType;  // dtUnknown: the field's
  int LengthMin = -1, LengthMax = -1, ScaleMin = -1, ScaleMax = -1;
};

}  // namespace

TOraConverterManager::TOraConverterManager() {
  AddFetchRules();
  AddOwnConverters();
}

void TOraConverterManager::AddFetchRules() {
  const std::initializer_list<TDataTypeCode> wholes = {dtBoolean, dtInt8,  dtUInt8,  dtInt16,
                                                       dtUInt16,  dtInt32, dtUInt32, dtInt64};
  const std::initializer_list<TDataTypeCode> integers = {dtInt8,  dtUInt8,  dtInt16, dtUInt16,
                                                         dtInt32, dtUInt32, dtInt64};
  const std::initializer_list<TDataTypeCode> texts = {dtString, dtExtString, dtWideString, dtExtWideString};
  const TFetchRule rules[] = {
      {odChar, {dtString, dtFixedChar}, dtString},
      {odChar, {dtWideString, dtFixedWideChar}, dtWideString},
      {odVarchar2, {dtString}, dtString},
      {odVarchar2, {dtWideString}, dtWideString},
      {odNChar, {dtString, dtFixedChar, dtFixedNChar}, dtString},
      {odNChar, {dtWideString, dtFixedWideChar, dtFixedNWideChar}, dtWideString},
      {odNVarchar2, {dtString}, dtString},
      {odNVarchar2, {dtWideString}, dtWideString},
      {odNumber, wholes, dtInt16, 1, 4, 0, 0},
      {odNumber, wholes, dtInt32, 5, 9, 0, 0},
      {odNumber, wholes, dtInt64, 10, 18, 0, 0},
      {odNumber, {dtBoolean}, dtFloat},
      // Any others may have more digits than 64 bits or a double.
      {odNumber, integers, dtNumber},
      {odFloat, integers, dtNumber},
      {odFloat, {dtBCD, dtFMTBCD}, dtNumber},
      {odNumber, {dtFloat, dtCurrency, dtSingle}, dtFloat},
      {odNumber, {dtBCD}, dtBCD, -1, 14, -1, 4},
      {odNumber, {dtBCD, dtFMTBCD}, dtFMTBCD},
      {odNumber, {dtNumber}, dtNumber},
      // A text shows every digit, and takes them back.
      {odNumber, texts, dtNumber},
      {odFloat, texts, dtNumber},
      {odBinaryFloat, {dtFloat, dtSingle}, dtUnknown},
      {odFloat, {dtNumber}, dtNumber},
      {odBinaryFloat, {dtNumber}, dtNumber},
      {odBinaryDouble, {dtNumber}, dtNumber},
      {odIntervalYM, texts, dtUnknown},
      {odIntervalDS, texts, dtUnknown},
      {odXML, {dtString, dtWideString}, dtXML},
      {odBlob, {dtBlob}, dtOraBlob},
      {odClob, {dtOraClob, dtMemo}, dtOraClob},
      {odClob, {dtWideOraClob, dtWideMemo}, dtWideOraClob},
      {odNClob, {dtOraClob, dtMemo}, dtOraClob},
      {odNClob, {dtWideOraClob, dtWideMemo}, dtWideOraClob},
      {odLong, {dtMemo, dtWideMemo}, dtUnknown},
  };
  const auto add = [this](const TFetchRule& rule) {
    for (const TDataTypeCode type : rule.FieldTypes)
      AddFetchConverter({rule.DBType, rule.LengthMin, rule.LengthMax, rule.ScaleMin, rule.ScaleMax, type,
                         rule.FetchType ? rule.FetchType : type});
  };
  for (const TFetchRule& rule : rules) add(rule);
  for (const auto& [dbType, ownType] : {std::pair{odTimeStamp, dtTimeStamp},
                                        {odTimeStampTZ, dtTimeStampTZ},
                                        {odTimeStampLTZ, dtTimeStampLTZ}}) {
    add({dbType, {dtTimeStamp, dtTimeStampTZ, dtTimeStampLTZ}, ownType});
    add({dbType,
         {dtTime, dtDate, dtDateTime, dtSQLTimeStamp, dtString, dtExtString, dtWideString, dtExtWideString,
          dtBytes, dtVarBytes, dtExtVarBytes},
         dtSQLTimeStamp});
  }
  for (const uint16_t zoned : {odTimeStampTZ, odTimeStampLTZ})
    add({zoned, {dtSQLTimeStampOffset}, dtSQLTimeStampOffset});
}

void TOraConverterManager::AddOwnConverters() {
  const std::pair<TDataTypeCode, TDataTypeCode> blobs[] = {{dtBlob, dtOraBlob},
                                                           {dtBlob, dtBFile},
                                                           {dtMemo, dtOraClob},
                                                           {dtWideMemo, dtWideOraClob},
                                                           {dtMemo, dtNClob}};
  for (const auto& [plain, own] : blobs) {
    CloneOnDemandConverters(plain, own);
    AddOnDemandConverter({own, plain, TDataConverters::CopyBlobRef, TDataConverters::CopyBlobRef});
    AddOnDemandConverter({plain, own, TDataConverters::CopyBlobRef, TDataConverters::CopyBlobRef});
  }
  [this]<TDataTypeCode... D>(TType<D>...) {
    (AddOnDemandConverter(
         {dtNumber, D, NumberTo<D>, ToNumber<D>, KindOf(D) == tkText ? NumberTextSize : nullptr}),
     ...);
  }
  (TType<dtInt8>(), TType<dtUInt8>(), TType<dtInt16>(), TType<dtUInt16>(), TType<dtInt32>(),
   TType<dtUInt32>(), TType<dtInt64>(), TType<dtFloat>(), TType<dtSingle>(), TType<dtCurrency>(),
   TType<dtBCD>(), TType<dtFMTBCD>(), TType<dtString>(), TType<dtExtString>(), TType<dtWideString>(),
   TType<dtExtWideString>());
  AddOnDemandConverter({dtXML, dtString, ObjectToText<TOraXML, dtString>, TextToObject<TOraXML, dtString>});
  AddOnDemandConverter(
      {dtXML, dtWideString, ObjectToText<TOraXML, dtWideString>, TextToObject<TOraXML, dtWideString>});
  for (const TDataTypeCode type : {dtIntervalYM, dtIntervalDS}) {
    AddOnDemandConverter(
        {type, dtString, ObjectToText<TOraInterval, dtString>, TextToObject<TOraInterval, dtString>});
    AddOnDemandConverter({type, dtWideString, ObjectToText<TOraInterval, dtWideString>,
                          TextToObject<TOraInterval, dtWideString>});
  }
}

}  // namespace tervak

// From a value's type code to the type that the call interface takes, and from a column to a type code.
#include "oracle/oci_command.h"
#include "oracle/ora_data_types.h"

namespace tervak {

[[noreturn]] static void RaiseNotSupportedType(const char16_t* what = u"") {
  throw Exception(String(u"Data type is not supported") + what);
}

uint16_t TOCICommand::GetOraType(TDataTypeCode dataType, TDataTypeCode subDataType) {
  enum : uint16_t {
    kVarchar = 1,
    kInteger = 3,
    kFloat = 4,
    kVarNum = 6,
    kLong = 8,
    kDate = 12,
    kNativeFloat = 21,
    kNativeDouble = 22,
    kRaw = 23,
    kLongRaw = 24,
    kUnsigned = 68,
    kChar = 96,
    kRowid = 104,
    kLabel = 106,
    kClob = 112,
    kBlob = 113,
    kBFile = 114,
    kCFile = 115,
    kObject = 108,
    kCursor = 116,
    kTimestamp = 187,
    kTimestampTZ = 188,
    kIntervalYM = 189,
    kIntervalDS = 190
  };
  const bool isFixed = subDataType == dtFixedChar || subDataType == dtFixedWideChar ||
                       subDataType == dtFixedNChar || subDataType == dtFixedNWideChar;
  switch (dataType) {
    case dtUndefined:
      return kVarchar;
    case dtString:
    case dtExtString:
    case dtWideString:
    case dtExtWideString:
      return isFixed ? kChar : kVarchar;
    case dtFixedChar:
    case dtFixedWideChar:
    case dtFixedNChar:
    case dtFixedNWideChar:
      return kChar;
    case dtInt8:
    case dtInt16:
    case dtInt32:
    case dtBoolean:
      return kInteger;
    case dtUInt8:
    case dtUInt16:
    case dtUInt32:
      return kUnsigned;
    case dtInt64:
    case dtUInt64:
    case dtBCD:
    case dtFMTBCD:
    case dtNumber:
      return kVarNum;
    case dtSingle:
      return kNativeFloat;
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      return subDataType == dtBinaryFloat || subDataType == dtBinaryDouble ? kNativeDouble : kFloat;
    case dtDate:
    case dtTime:
    case dtDateTime:
      return kDate;
    case dtSQLTimeStamp:
    case dtTimeStamp:
    case dtTimeStampLTZ:
      return kTimestamp;
    case dtTimeStampTZ:
    case dtSQLTimeStampOffset:
      return kTimestampTZ;
    case dtIntervalYM:
      return kIntervalYM;
    case dtIntervalDS:
      return kIntervalDS;
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes:
      return kRaw;
    case dtBlob:
      return kLongRaw;
    case dtMemo:
    case dtWideMemo:
      if (isFixed) return kChar;
      return subDataType == dtString || subDataType == dtWideString || subDataType == dtNString ||
                     subDataType == dtNWideString
                 ? kVarchar
                 : kLong;
    case dtObject:
    case dtArray:
    case dtTable:
    case dtXML:
    case dtAnyData:
      return kObject;
    case dtCursor:
      return kCursor;
    case dtRowId:
      return kRowid;
    case dtOraBlob:
      return kBlob;
    case dtOraClob:
    case dtWideOraClob:
    case dtNClob:
      return kClob;
    case dtBFile:
      return kBFile;
    case dtCFile:
      return kCFile;
    case dtLabel:
      return kLabel;
    default:
      RaiseNotSupportedType();
  }
}

bool TOCICommand::IsAllowedArrayType(TDataTypeCode dataType) const {
  return (dataType >= dtOraBlob && dataType <= dtWideOraClob) ||
         (dataType >= dtTimeStamp && dataType <= dtNClob) || TCRCommand::IsAllowedArrayType(dataType);
}

TDataTypeCode TOCICommand::GetSubDataType(uint16_t dbType) {
  static constexpr TDataTypeCode types[] = {
      dtFixedChar,  dtString,    dtFixedNChar,  dtNString,      dtNumber,
      dtInt32,      dtFloat,     dtBinaryFloat, dtBinaryDouble, 0,
      dtDateTime,   dtTimeStamp, dtTimeStampTZ, dtTimeStampLTZ, dtIntervalYM,
      dtIntervalDS, dtOraBlob,   dtOraClob,     dtNClob,        dtBFile,
      dtCFile,      dtMemo,      dtVarBytes,    dtBlob,         dtRowId,
      dtURowId,     dtCursor,    dtObject,      dtReference,    dtXML,
      dtAnyData,    dtLabel,     dtUndefined};
  static_assert(std::size(types) == odUndefined - odChar + 1);
  return dbType >= odChar && dbType <= odUndefined ? types[dbType - odChar] : TDataTypeCode{0};
}

TNumberPrecisions TOCICommand::GetPrecisions() const {
  TNumberPrecisions result = Connection().Options().Precisions;
  const TNumberPrecisions& own = FOptions.Precisions;
  const auto take = [](int& into, int value) {
    if (value != -1) into = value;
    return value != -1;
  };
  take(result.Smallint, own.Smallint);
  take(result.Integer, own.Integer);
  take(result.LargeInt, own.LargeInt);
  take(result.Float, own.Float);
  if (take(result.BCD, own.BCD)) result.BCDScale = own.BCDScale;
  if (take(result.FmtBCD, own.FmtBCD)) result.FmtBCDScale = own.FmtBCDScale;
  if (result.LargeInt == 0 && Connection().Options().EnableLargeint) result.LargeInt = 18;
  return result;
}

TDataTypeCode TOCICommand::GetNumberDataType(int precision, int scale) const {
  const TOCIOptions& options = Connection().Options();
  const TNumberPrecisions limits = GetPrecisions();
  const bool byDefault = FOptions.UseDefaultDataTypes;
  if (scale == 0 && (byDefault || options.EnableIntegers)) {
    if (precision <= limits.Smallint) return dtInt16;
    if (precision <= limits.Integer) return dtInt32;
    if (precision <= limits.LargeInt) return dtInt64;
  }
  const auto fits = [&](int maxPrecision, int maxScale) {
    return !byDefault && scale >= 0 && precision <= maxPrecision && scale <= maxScale;
  };
  if ((FEnableBCD || Connection().GetEnableBCD()) && fits(limits.BCD, limits.BCDScale)) return dtBCD;
  if (precision <= limits.Float) return dtFloat;
  if ((FEnableFMTBCD || Connection().GetEnableFMTBCD()) && fits(limits.FmtBCD, limits.FmtBCDScale))
    return dtFMTBCD;
  return !byDefault && options.EnableNumbers ? TDataTypeCode{dtNumber} : TDataTypeCode{dtFloat};
}

TDataTypeCode TOCICommand::GetDataType(uint16_t dbType, int length, int scale, bool longStrings) const {
  const TOCIOptions& options = Connection().Options();
  const TDataTypeCode text = options.UseUnicode ? dtWideString : dtString;
  const TDataTypeCode memo = options.UseUnicode ? dtWideMemo : dtMemo;
  const bool asString = FOptions.FieldsAsString;
  const auto time = [&](TDataTypeCode type) -> TDataTypeCode {
    if (asString) return text;
    if (FOptions.TimeStampAsString) return dtWideString;
    return options.EnableSQLTimeStamp ? TDataTypeCode{dtSQLTimeStamp} : type;
  };
  const auto interval = [&](TDataTypeCode type) -> TDataTypeCode {
    return asString || options.IntervalAsString ? text : type;
  };
  switch (dbType) {
    case odChar:
    case odVarchar2:
    case odNChar:
    case odNVarchar2:
      return longStrings || length < 256 ? text : memo;
    case odNumber:
      return asString || FOptions.NumberAsString ? text : GetNumberDataType(length, scale);
    case odFloat:
    case odBinaryFloat:
    case odBinaryDouble:
      return dtFloat;
    case odDate:
      return asString ? text : TDataTypeCode{dtDateTime};
    case odTimeStamp:
      return time(dtTimeStamp);
    case odTimeStampTZ:
      return time(dtTimeStampTZ);
    case odTimeStampLTZ:
      return time(dtTimeStampLTZ);
    case odIntervalYM:
      return interval(dtIntervalYM);
    case odIntervalDS:
      return interval(dtIntervalDS);
    case odBlob:
      return dtOraBlob;
    case odClob:
    case odNClob:
      return options.UseUnicode && options.EnableWideOraClob ? dtWideOraClob : dtOraClob;
    case odBFile:
      return dtBFile;
    case odCFile:
      return dtCFile;
    case odLong:
      return memo;
    case odRaw:
      return asString || FOptions.RawAsString ? text : TDataTypeCode{dtVarBytes};
    case odLongRaw:
      return dtBlob;
    case odRowID:
    case odURowID:
      return text;
    case odCursor:
      return dtCursor;
    case odLabel:
      return dtLabel;
    case odUndefined:
      return dtUndefined;
    case odXML:
      return dtXML;
    case odAnyData:
      return dtAnyData;
    case odReference:
      RaiseNotSupportedType(u": Reference");
    default:
      RaiseNotSupportedType();
  }
}

}  // namespace tervak

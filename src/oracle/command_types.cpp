// From a value's type code to the type that the call interface takes, and from a column to a type code.
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/ora_value.h"
#include "tervak/oranet/value_buffer.h"

namespace tervak {

[[noreturn]] static void RaiseNotSupportedType() { throw Exception(u"Data type is not supported"); }

uint16_t TOCICommand::GetOraType(TDataTypeCode dataType, TDataTypeCode subDataType) {
  const uint16_t type = OraValueForm(dataType).BufferType;
  if (!type) RaiseNotSupportedType();
  if (type == otFloat && IsBinaryReal(subDataType)) return otNativeDouble;
  if (type != otVarchar && type != otLong) return type;  // a memo may show a short text
  if (IsFixedCharType(subDataType)) return otChar;
  return IsCharSubType(subDataType) ? uint16_t{otVarchar} : type;
}

bool TOCICommand::IsAllowedArrayType(TDataTypeCode dataType) const {
  return (dataType >= dtOraBlob && dataType <= dtWideOraClob) ||
         (dataType >= dtTimeStamp && dataType <= dtNClob) || TCRCommand::IsAllowedArrayType(dataType);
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
  const bool isCurrency = scale <= 4 && precision - scale <= 14;  // what 64 bits hold with 4 decimals
  if ((FEnableBCD || Connection().GetEnableBCD()) && isCurrency && fits(limits.BCD, limits.BCDScale))
    return dtBCD;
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
  const TOraTypeInfo* const info = FindOraType(dbType);
  switch (const TDataTypeCode type = info ? info->DataType : TDataTypeCode{0}) {
    case 0:
      RaiseNotSupportedType();
    case dtString:
      return longStrings || length < 256 ? text : memo;
    case dtNumber:
      return asString || FOptions.NumberAsString ? text : GetNumberDataType(length, scale);
    case dtFloat:  // a FLOAT is a NUMBER of up to 38 digits
      return dbType == odFloat && (asString || FOptions.NumberAsString) ? text : type;
    case dtDateTime:
      return asString ? text : type;
    case dtTimeStamp:
    case dtTimeStampTZ:
    case dtTimeStampLTZ:
      if (asString) return text;
      if (FOptions.TimeStampAsString) return dtWideString;
      return options.EnableSQLTimeStamp ? TDataTypeCode{dtSQLTimeStamp} : type;
    case dtIntervalYM:
    case dtIntervalDS:
      return asString || options.IntervalAsString ? text : type;
    case dtOraClob:
      return options.UseUnicode && options.EnableWideOraClob ? TDataTypeCode{dtWideOraClob} : type;
    case dtMemo:
      return memo;
    case dtVarBytes:
      return asString || FOptions.RawAsString ? text : type;
    case dtRowId:
    case dtReference:  // as hexadecimal digits
      return text;
    default:
      return type;
  }
}

}  // namespace tervak

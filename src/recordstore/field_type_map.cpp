#include "tervak/recordstore/field_type_map.h"

#include "tervak/runtime/exceptions.h"

namespace tervak {

TFieldType TFieldTypeMap::GetFieldType(TDataTypeCode type) const {
  switch (type) {
    case dtUnknown:
      return ftUnknown;
    case dtString:
    case dtExtString:
      return ftString;
    case dtWideString:
    case dtExtWideString:
      return ftWideString;
    case dtInt8:
      return ftShortint;
    case dtInt16:
      return ftSmallint;
    case dtInt32:
      return ftInteger;
    case dtInt64:
    case dtUInt64:
      return ftLargeint;
    case dtUInt8:
      return ftByte;
    case dtUInt16:
      return ftWord;
    case dtUInt32:
      return ftLongWord;
    case dtSingle:
      return ftSingle;
    case dtFloat:
      return ftFloat;
    case dtExtended:
      return ftExtended;
    case dtCurrency:
      return ftCurrency;
    case dtBCD:
      return ftBCD;
    case dtFMTBCD:
      return ftFMTBcd;
    case dtDate:
      return ftDate;
    case dtTime:
      return ftTime;
    case dtDateTime:
      return ftDateTime;
    case dtSQLTimeStamp:
      return ftTimeStamp;
    case dtSQLTimeStampOffset:
      return ftTimeStampTZ;
    case dtBoolean:
      return ftBoolean;
    case dtBytes:
      return ftBytes;
    case dtVarBytes:
    case dtExtVarBytes:
      return ftVarBytes;
    case dtBlob:
      return ftBlob;
    case dtMemo:
      return ftMemo;
    case dtWideMemo:
      return ftWideMemo;
    case dtVariant:
      return ftVariant;
    case dtObject:
      return ftADT;
    case dtReference:
      return ftReference;
    case dtArray:
      return ftArray;
    case dtTable:
      return ftDataSet;
    case dtGuid:
      return ftGuid;
    case dtCursor:
      return ftCursor;
    default:
      AssertionFailed("Unknown data type");
  }
}

TDataTypeCode TFieldTypeMap::GetDataType(TFieldType type, TDataTypeCode subType) const {
  static constexpr uint8_t types[FieldTypeCount] = {
      dtUnknown,  dtString,       dtInt16,    dtInt32,      dtUInt16,
      dtBoolean,  dtFloat,        dtCurrency, dtBCD,        dtDate,
      dtTime,     dtDateTime,     dtBytes,    dtVarBytes,   dtInt32,
      dtBlob,     dtMemo,         dtBlob,     dtMemo,       dtUnknown,
      dtUnknown,  dtUnknown,      dtCursor,   dtString,     dtWideString,
      dtInt64,    dtObject,       dtArray,    dtReference,  dtTable,
      dtUnknown,  dtUnknown,      dtVariant,  dtUnknown,    dtUnknown,
      dtGuid,     dtSQLTimeStamp, dtFMTBCD,   dtWideString, dtWideMemo,
      dtUnknown,  dtUnknown,      dtUInt32,   dtInt8,       dtUInt8,
      dtExtended, dtUnknown,      dtUnknown,  dtUnknown,    dtSQLTimeStampOffset,
      dtUnknown,  dtSingle};
  if (type == ftTimeStampTZ) return dtSQLTimeStampOffset;
  const TDataTypeCode result = type < FieldTypeCount ? TDataTypeCode{types[type]} : TDataTypeCode{dtUnknown};
  const bool shared = result == dtInt16 || result == dtInt64 || result == dtFloat;
  const bool refined = subType == dtInt8 || subType == dtUInt8 || subType == dtUInt32 || subType == dtSingle;
  return shared && refined ? subType : result;
}

}  // namespace tervak

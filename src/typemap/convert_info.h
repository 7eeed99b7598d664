// The contract between a record set and the routines that convert field values.
#pragma once

#include "tervak/runtime/exceptions.h"

namespace tervak {

class TStringHeap;

// What a converter answers. The messages, by status, have one %s for the value that failed.
enum TConvertStatus : uint8_t {
  csSuccess,
  csBinaryTruncated,
  csStringTruncated,
  csDataTruncated,
  csFractionTruncated,
  csInvalidBinaryValue,
  csInvalidBlobValue,
  csInvalidDataMapping,
  csInvalidValueScale,
  csValueOverflow,
  csValueOutOfRange,
  csInvalidBooleanValue,
  csInvalidGUIDValue,
  csInvalidIntervalValue,
  csInvalidDateTimeValue,
  csInvalidSQLTimeStampValue,
  csInvalidIntegerValue,
  csInvalidNumericValue
};
extern const char16_t* const ConvertStatusMessages[18];

// One value on its way from Source to Dest, both in their layout in a record. Where that layout holds a
// pointer (text and bytes in the string heap, blobs, objects), the address is that of the slot with the
// pointer. Dates come as the forms dfDate, dfTime and dfMSecs, not as the store's TDateTime.
//
// A converter returns the first thing that went wrong and raises nothing. With IgnoreConvertErrors off it may
// leave Dest unwritten then; with it on it writes the nearest value it can.
struct TConvertInfo {
  TStringHeap* StringHeap;  // for destinations that live in it; the value they held before is released
  const void* Source;
  int32_t SourceLen;  // characters of text, bytes of binary values; -1: up to the terminating NUL
  void* Dest;
  int32_t DestLen;  // in: the room, or the precision of a decimal; out: the length of a variable-length value
  int32_t DestScale;
  bool IgnoreConvertErrors;
  StringView Format;  // for texts of dates, times and numbers; empty = the default
};

using TConvertProc = TConvertStatus (*)(TConvertInfo&);
using TSizeConvertProc = int32_t (*)(int32_t);

TERVAK_EXCEPTION(EDataTypeMappingError, Exception);
TERVAK_EXCEPTION(EInvalidDBTypeMapping, EDataTypeMappingError);
TERVAK_EXCEPTION(EInvalidFieldTypeMapping, EDataTypeMappingError);
TERVAK_EXCEPTION(EUnsupportedDataTypeMapping, EDataTypeMappingError);
TERVAK_EXCEPTION(EDataMappingError, EDataTypeMappingError);  // a value failed to convert

}  // namespace tervak

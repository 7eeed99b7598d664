// The converters between the plain data types, and what the providers' own converters share with them.
//
// There is one template for each kind of source (number_converters.cpp and its neighbours); the converter of
// a pair of types is an instance of it.
#pragma once

#include "tervak/recordstore/data_types.h"
#include "tervak/runtime/datetime.h"
#include "tervak/typemap/convert_info.h"

namespace tervak {

struct TDataConverters {
  // Null when a value of the one type cannot become one of the other.
  static TConvertProc Find(TDataTypeCode source, TDataTypeCode dest);

  // --- Writers. They store `source` in the form that `dest` has in a record, and leave its length in DestLen.
  // What does not fit is csStringTruncated or csBinaryTruncated; then the part that fits is stored when errors
  // are ignored, and nothing when they are not.

  // Text and bytes. `length` counts characters of the destination's kind, or bytes.
  static TConvertStatus Write(TConvertInfo& info, TDataTypeCode dest, const void* source, int length);
  // Up to the first NUL, in the code page of the destination.
  static TConvertStatus WriteText(TConvertInfo& info, TDataTypeCode dest, StringView text);
  // As WriteText, but says what a number loses: digits (csValueOverflow) or decimals (csFractionTruncated).
  static TConvertStatus WriteNumberText(TConvertInfo& info, TDataTypeCode dest, StringView text);
  // Into the blob in the slot; a DestLen of 0 or less is no limit. `unit` is the size of a character, 1 for
  // bytes; lengths count them.
  static TConvertStatus WriteBlob(TConvertInfo& info, const void* source, int length, int unit = 1,
                                  TConvertStatus truncated = csBinaryTruncated);

  // --- Decimals. `DestLen` digits, `DestScale` of them behind the point; both 0: any number.
  static TConvertStatus WriteBCD(TConvertInfo& info, int64_t scaled);  // times 10,000
  static TConvertStatus WriteFMTBCD(TConvertInfo& info, TBcd value);

  // Both slots refer to the same blob then.
  static TConvertStatus CopyBlobRef(TConvertInfo& info);

  // All zero is valid, and so is a date without a time or a time without a date.
  static bool IsValidSQLTimeStamp(const TSQLTimeStamp& value);
};

}  // namespace tervak

// The codes that type every value in records, parameters, object attributes and converters. Codes from
// 100 on belong to the database providers.
//
// The slot is what the value takes in a record, L the declared length. Values marked * begin with a 2-byte
// length (bytes, or units for UTF-16 text); those marked @ lie outside the record and are counted.
#pragma once

#include <cstdint>

namespace tervak {

using TDataTypeCode = uint16_t;

enum : TDataTypeCode {
  dtUnknown = 0,
  dtString,              // * L+3   8-bit text with a NUL
  dtExtString,           // *@ 10   8-bit text in the string heap
  dtWideString,          // * 2L+4  UTF-16 text with a NUL; at an even offset
  dtExtWideString,       // *@ 10   UTF-16 text in the string heap
  dtFixedChar,           // *       a provider's sub type
  dtFixedWideChar,       // *       a provider's sub type
  dtInt8,                // 2
  dtInt16,               // 2
  dtInt32,               // 4
  dtInt64,               // 8
  dtUInt8,               // 2
  dtUInt16,              // 2
  dtUInt32,              // 4
  dtUInt64,              // 8
  dtSingle,              // 4
  dtFloat,               // 8
  dtExtended,            // 8       a double
  dtCurrency,            // 8       a double
  dtBCD,                 // 8       an integer, the value times 10,000
  dtFMTBCD,              // 34      TBcd
  dtDate,                // 8       TDateTime, unless the provider keeps another form
  dtTime,                // 8       likewise
  dtDateTime,            // 8       likewise
  dtSQLTimeStamp,        // 16
  dtSQLTimeStampOffset,  // 20
  dtBoolean,             // 2       0 is False; written as 1
  dtBytes,               // * L+2
  dtVarBytes,            // * L+2
  dtExtBytes,            // 8       providers and converters only
  dtExtVarBytes,         // *@ 10   bytes in the string heap
  dtBlob,                // @ 8     TBlob
  dtMemo,                // @ 8     TBlob of 8-bit text
  dtWideMemo,            // @ 8     TBlob of UTF-16 text
  dtVariant,             // @ 8     TVariantObject
  dtObject,              // 8       dtObject to dtTable: a provider's objects
  dtReference,
  dtArray,
  dtTable,
  dtGuid,    // * 41    "{...}", 38 characters, with a NUL
  dtCursor,  // 8       a provider's object
  dtXML      // 8       a provider's object
};

// Groups of them; the types that providers add belong to none.
constexpr bool IsTextType(TDataTypeCode type) { return type >= dtString && type <= dtExtWideString; }
constexpr bool IsBytesType(TDataTypeCode type) {
  return type == dtBytes || type == dtVarBytes || type == dtExtVarBytes;
}
constexpr bool IsHeapType(TDataTypeCode type) {
  return type == dtExtString || type == dtExtWideString || type == dtExtVarBytes;
}
constexpr bool IsWideText(TDataTypeCode type) { return type == dtWideString || type == dtExtWideString; }
constexpr bool IsIntegerType(TDataTypeCode type) { return type >= dtInt8 && type <= dtUInt64; }
constexpr bool IsRealType(TDataTypeCode type) { return type >= dtSingle && type <= dtCurrency; }
constexpr bool IsDateType(TDataTypeCode type) { return type >= dtDate && type <= dtDateTime; }

// The forms in which a date or time leaves and enters a record.
enum TDateFormat : uint8_t {
  dfMSecs,     // double: milliseconds, day 1 being 0001-01-01
  dfDateTime,  // TDateTime
  dfTime,      // int32: milliseconds since midnight
  dfDate       // int32: day number, 1 = 0001-01-01
};

enum TValueCompareOptions : uint8_t {  // flags
  vcNone = 0,
  vcCaseInsensitive = 1,
  vcPartialKey = 2,  // the first value need only match the beginning of the second
  vcContains = 4,    // the first value need only occur in the second
  vcBinary = 8       // character codes instead of the locale's collation
};
constexpr TValueCompareOptions operator|(TValueCompareOptions a, TValueCompareOptions b) {
  return static_cast<TValueCompareOptions>(int{a} | int{b});
}

enum TSortType : uint8_t { stCaseSensitive, stCaseInsensitive, stBinary };

enum TFieldDescKind : uint8_t {
  fdkData,              // a column of the data source
  fdkStoredCalculated,  // calculated by the dataset, kept among the data
  fdkCalculated         // calculated by the dataset, kept behind the record
};

}  // namespace tervak

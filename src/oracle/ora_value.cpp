#include "tervak/oracle/ora_value.h"

#include <array>

#include "tervak/oracle/ora_cursor.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oranet/value_buffer.h"

namespace tervak {

namespace {

template <class T>
TOraValue& ValueOf(TSharedObject& object) {
  return static_cast<T&>(object);
}

using TSource = const TOraValueSource&;

Ref<TSharedObject> MakePlainBlob(TDataTypeCode type, TSource) {
  return NewShared<TCompressedBlob>(type == dtWideMemo);
}
Ref<TSharedObject> MakeBlob(TDataTypeCode, TSource source) {
  return NewShared<TOraLob>(source.SvcCtx, ltBlob, false);
}
Ref<TSharedObject> MakeClob(TDataTypeCode type, TSource source) {
  return NewShared<TOraLob>(source.SvcCtx, source.National || type == dtNClob ? ltNClob : ltClob,
                            type != dtOraClob);
}
Ref<TSharedObject> MakeFile(TDataTypeCode, TSource source) { return NewShared<TOraFile>(source.SvcCtx); }
Ref<TSharedObject> MakeTime(TDataTypeCode type, TSource source) {
  auto time = NewShared<TOraTimeStamp>(type);
  time->SetOCISvcCtx(source.SvcCtx);
  if (source.Scale >= 0) time->Precision = static_cast<uint8_t>(source.Scale);
  return time;
}
Ref<TSharedObject> MakeInterval(TDataTypeCode type, TSource source) {
  auto interval = NewShared<TOraInterval>(type);
  interval->SetOCISvcCtx(source.SvcCtx);
  if (source.Length >= 0) interval->Value().LeadPrecision = source.Length;
  if (source.Scale >= 0) interval->Value().FracPrecision = source.Scale;
  return interval;
}
Ref<TSharedObject> MakeNumber(TDataTypeCode, TSource) { return NewShared<TOraNumber>(); }
Ref<TSharedObject> MakeCursor(TDataTypeCode, TSource source) {
  auto cursor = NewShared<TOraCursor>();
  cursor->Attach(source.SvcCtx);
  return cursor;
}
Ref<TSharedObject> MakeObject(TDataTypeCode type, TSource source) {
  return NewOraObject(type, source.SvcCtx, source.ObjectType);
}

constexpr uint8_t kHandle = sizeof(OCIHandle), kNumber = sizeof(TOCINumberValue);

// clang-format off
constexpr TOraValueForm kForms[] = {
    {dtString,             otVarchar,      osText,     0, OCI_TYPECODE_VARCHAR2},
    {dtExtString,          otVarchar,      osNone,     0, OCI_TYPECODE_VARCHAR2},
    {dtWideString,         otVarchar,      osWideText, 0, OCI_TYPECODE_VARCHAR2},
    {dtExtWideString,      otVarchar,      osNone,     0, OCI_TYPECODE_VARCHAR2},
    {dtNString,            otVarchar,      osText,     0, OCI_TYPECODE_VARCHAR2},
    {dtNWideString,        otVarchar,      osWideText, 0, OCI_TYPECODE_VARCHAR2},
    {dtFixedChar,          otChar,         osText,     0, OCI_TYPECODE_CHAR},
    {dtFixedWideChar,      otChar,         osWideText, 0, OCI_TYPECODE_CHAR},
    {dtFixedNChar,         otChar,         osText,     0, OCI_TYPECODE_CHAR},
    {dtFixedNWideChar,     otChar,         osWideText, 0, OCI_TYPECODE_CHAR},
    {dtInt8,               otInteger,      osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtInt16,              otInteger,      osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtInt32,              otInteger,      osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtUInt8,              otUnsigned,     osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtUInt16,             otUnsigned,     osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtUInt32,             otUnsigned,     osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtInt64,              otVarNum,       osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtUInt64,             otVarNum,       osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtBCD,                otVarNum,       osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtFMTBCD,             otVarNum,       osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtNumber,             otVarNum,       osNumber,   kNumber, OCI_TYPECODE_NUMBER, MakeNumber, ValueOf<TOraNumber>},
    {dtSingle,             otNativeFloat,  osFixed,    4, OCI_TYPECODE_NUMBER},
    {dtFloat,              otFloat,        osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtExtended,           otFloat,        osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtCurrency,           otFloat,        osNumber,   kNumber, OCI_TYPECODE_NUMBER},
    {dtBoolean,            otInteger,      osFixed,    4},
    {dtDate,               otDate,         osFixed,    7, OCI_TYPECODE_DATE},
    {dtTime,               otDate,         osFixed,    7, OCI_TYPECODE_DATE},
    {dtDateTime,           otDate,         osFixed,    7, OCI_TYPECODE_DATE},
    {dtBytes,              otRaw,          osBytes,    0, OCI_TYPECODE_RAW},
    {dtVarBytes,           otRaw,          osBytes,    0, OCI_TYPECODE_RAW},
    {dtExtVarBytes,        otRaw,          osNone,     0, OCI_TYPECODE_RAW},
    {dtUndefined,          otVarchar},
    {dtBlob,               otLongRaw,      osPieces,   0, 0, MakePlainBlob},
    {dtMemo,               otLong,         osPieces,   0, 0, MakePlainBlob},
    {dtWideMemo,           otLong,         osPieces,   0, 0, MakePlainBlob},
    {dtSQLTimeStamp,       otTimestampDescriptor,   osHandle, kHandle, OCI_TYPECODE_TIMESTAMP,     MakeTime, ValueOf<TOraTimeStamp>},
    {dtTimeStamp,          otTimestampDescriptor,   osHandle, kHandle, OCI_TYPECODE_TIMESTAMP,     MakeTime, ValueOf<TOraTimeStamp>},
    {dtTimeStampLTZ,       otTimestampDescriptor,   osHandle, kHandle, OCI_TYPECODE_TIMESTAMP_LTZ, MakeTime, ValueOf<TOraTimeStamp>},
    {dtTimeStampTZ,        otTimestampTZDescriptor, osHandle, kHandle, OCI_TYPECODE_TIMESTAMP_TZ,  MakeTime, ValueOf<TOraTimeStamp>},
    {dtSQLTimeStampOffset, otTimestampTZDescriptor, osHandle, kHandle, OCI_TYPECODE_TIMESTAMP_TZ,  MakeTime, ValueOf<TOraTimeStamp>},
    {dtIntervalYM,         otIntervalYMDescriptor,  osHandle, kHandle, OCI_TYPECODE_INTERVAL_YM,   MakeInterval, ValueOf<TOraInterval>},
    {dtIntervalDS,         otIntervalDSDescriptor,  osHandle, kHandle, OCI_TYPECODE_INTERVAL_DS,   MakeInterval, ValueOf<TOraInterval>},
    {dtOraBlob,            otBlob,                  osHandle, kHandle, OCI_TYPECODE_BLOB,          MakeBlob, ValueOf<TOraLob>},
    {dtOraClob,            otClob,                  osHandle, kHandle, OCI_TYPECODE_CLOB,          MakeClob, ValueOf<TOraLob>},
    {dtWideOraClob,        otClob,                  osHandle, kHandle, OCI_TYPECODE_CLOB,          MakeClob, ValueOf<TOraLob>},
    {dtNClob,              otClob,                  osHandle, kHandle, OCI_TYPECODE_CLOB,          MakeClob, ValueOf<TOraLob>},
    {dtBFile,              otBFile,                 osHandle, kHandle, OCI_TYPECODE_BFILE,         MakeFile, ValueOf<TOraFile>},
    {dtCFile,              otCFile,                 osHandle, kHandle, 0,                          MakeFile, ValueOf<TOraFile>},
    {dtCursor,             otResultSet,             osHandle, kHandle, 0,                          MakeCursor, ValueOf<TOraCursor>},
    {dtObject,             otNamedObject,           osHandle, kHandle, OCI_TYPECODE_OBJECT,          MakeObject, ValueOf<TOraObject>},
    {dtArray,              otNamedObject,           osHandle, kHandle, OCI_TYPECODE_NAMEDCOLLECTION, MakeObject, ValueOf<TOraObject>},
    {dtTable,              otNamedObject,           osHandle, kHandle, OCI_TYPECODE_NAMEDCOLLECTION, MakeObject, ValueOf<TOraObject>},
    {dtXML,                otNamedObject,           osHandle, kHandle, OCI_TYPECODE_OPAQUE,          MakeObject, ValueOf<TOraObject>},
    {dtAnyData,            otNamedObject,           osHandle, kHandle, 0,                            MakeObject, ValueOf<TOraObject>},
    // It lives in the object that holds it: binds and defines cannot carry it.
    {dtReference,          0,                       osNone,   0,       OCI_TYPECODE_REF,             MakeObject, ValueOf<TOraObject>},
    {dtRowId,              otRowidDescriptor},
    {dtLabel,              otLabel},
};
// clang-format on

constexpr auto kFormOf = [] {
  std::array<uint8_t, dtAnyData + 1> index{};
  for (size_t i = 0; i < std::size(kForms); ++i) index[kForms[i].DataType] = static_cast<uint8_t>(i + 1);
  return index;
}();

}  // namespace

const TOraValueForm& OraValueForm(TDataTypeCode dataType) {
  static constexpr TOraValueForm none;
  const uint8_t at = dataType < kFormOf.size() ? kFormOf[dataType] : 0;
  return at ? kForms[at - 1] : none;
}

}  // namespace tervak

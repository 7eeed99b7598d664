#include "tervak/oracle/ora_data_types.h"

#include "tervak/oranet/value_buffer.h"

namespace tervak {

namespace {

// The order counts where types share a code: the first one answers, unless the column is national.
// clang-format off
constexpr TOraTypeInfo kTypes[] = {
    {{odVarchar2,     u"Varchar2", true},                    dtString,       dtString,       {otVarchar, 97}},
    {{odNVarchar2,    u"NVarchar2", true},                   dtNString,      dtString,       {otVarchar, 97}, true},
    {{odChar,         u"Char", true},                        dtFixedChar,    dtString,       {otChar}},
    {{odNChar,        u"NChar", true},                       dtFixedNChar,   dtString,       {otChar}, true},
    {{odNumber,       u"Number", true, true},                dtNumber,       dtNumber,       {otNumber}},
    {{odInteger,      u"Integer"},                           dtInt32,        dtInt32,        {otInteger}},
    {{odFloat,        u"Float"},                             dtFloat,        dtFloat,        {otFloat}},
    {{odDecimal,      u"Decimal"},                           0,              0,              {7}},
    {{odBinaryFloat,  u"BinaryFloat"},                       dtBinaryFloat,  dtFloat,        {otBinaryFloat}},
    {{odBinaryDouble, u"BinaryDouble"},                      dtBinaryDouble, dtFloat,        {otBinaryDouble}},
    {{odDate,         u"Date"},                              dtDateTime,     dtDateTime,     {otDate}},
    {{odTimeStamp,    u"TimeStamp"},                         dtTimeStamp,    dtTimeStamp,    {otTimestampDescriptor, otTimestamp}},
    {{odTimeStampTZ,  u"Time Stamp With Time Zone"},         dtTimeStampTZ,  dtTimeStampTZ,  {otTimestampTZDescriptor, otTimestampTZ}},
    {{odTimeStampLTZ, u"Time Stamp With Local Time Zone"},   dtTimeStampLTZ, dtTimeStampLTZ, {otTimestampLTZDescriptor, otTimestampLTZ}},
    {{odIntervalYM,   u"IntervalYM"},                        dtIntervalYM,   dtIntervalYM,   {otIntervalYMDescriptor, otIntervalYM}},
    {{odIntervalDS,   u"IntervalDS"},                        dtIntervalDS,   dtIntervalDS,   {otIntervalDSDescriptor, otIntervalDS}},
    {{odClob,         u"Clob"},                              dtOraClob,      dtOraClob,      {otClob}},
    {{odNClob,        u"NClob"},                             dtNClob,        dtOraClob,      {otClob}, true},
    {{odBlob,         u"Blob"},                              dtOraBlob,      dtOraBlob,      {otBlob}},
    {{odBFile,        u"BFile"},                             dtBFile,        dtBFile,        {otBFile}},
    {{odCFile,        u"CFile"},                             dtCFile,        dtCFile,        {otCFile}},
    {{odLong,         u"Long"},                              dtMemo,         dtMemo,         {otLong}},
    {{odRaw,          u"Raw", true},                         dtVarBytes,     dtVarBytes,     {otRaw}},
    {{odLongRaw,      u"LongRaw"},                           dtBlob,         dtBlob,         {otLongRaw}},
    {{odRowID,        u"RowID"},                             dtRowId,        dtRowId,        {otRowid}},
    {{odURowID,       u"URowID"},                            dtURowId,       dtRowId,        {otRowidDescriptor, otURowid}},
    {{odCursor,       u"Cursor"},                            dtCursor,       dtCursor,       {otCursor, otResultSet}},
    {{odObject,       u"Object"},                            dtObject,       dtObject,       {otNamedObject, otObject}},
    {{odXML,          u"XML"},                               dtXML,          dtXML,          {}},  // objects, too
    {{odAnyData,      u"AnyData"},                           dtAnyData,      dtAnyData,      {}},
    {{odReference,    u"Reference"},                         dtReference,    dtReference,    {otNamedRef, otRef}},
    {{odLabel,        u"Label"},                             dtLabel,        dtLabel,        {otLabel}},
    {{odUndefined,    u"Undefined"},                         dtUndefined,    dtUndefined,    {25}},
};
// clang-format on

}  // namespace

const TOraTypeInfo* FindOraType(uint16_t dbType) {
  for (const TOraTypeInfo& type : kTypes)
    if (type.DBType == dbType) return &type;
  return nullptr;
}

const TOraTypeInfo* FindOraTypeByValue(TDataTypeCode dataType) {
  if (dataType == dtArray || dataType == dtTable) dataType = dtObject;
  for (const TOraTypeInfo& type : kTypes)
    if (type.DataType == dataType) return &type;
  return nullptr;
}

const TOraTypeInfo* FindOraTypeByCode(uint16_t code, TDataTypeCode objectDataType, bool isNational) {
  if (code == 0) return nullptr;
  const TOraTypeInfo* found = nullptr;
  for (const TOraTypeInfo& type : kTypes)
    if ((type.Codes[0] == code || type.Codes[1] == code) && (!found || (isNational && type.National)))
      found = &type;
  if (found && found->DBType == odObject && objectDataType == dtXML) return FindOraType(odXML);
  if (found && found->DBType == odObject && objectDataType == dtAnyData) return FindOraType(odAnyData);
  return found;
}

TDataTypeCode PlainType(TDataTypeCode type) {
  switch (type) {
    case dtOraBlob:
    case dtBFile:
    case dtCFile:
      return dtBlob;
    case dtOraClob:
      return dtMemo;
    case dtWideOraClob:
    case dtNClob:
      return dtWideMemo;
    default:
      return type;
  }
}

const TOraConverterManager& TOraConverterManager::Get() {
  static const TOraConverterManager& manager = *new TOraConverterManager;  // used until the process ends
  return manager;
}

}  // namespace tervak

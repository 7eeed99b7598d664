// Oracle's own type codes: of values in records, and of columns in map rules and messages.
#pragma once

#include "recordstore/data_types.h"
#include "typemap/map_rules.h"

namespace tervak {

enum : TDataTypeCode {
  dtUndefined = 100,  // bytes of the described length
  dtRowId,            // fetched as text
  dtURowId,           // fetched as text
  dtOraBlob,          // 103 to 107: TOraLob, TOraFile
  dtOraClob,          // read as 8-bit text
  dtWideOraClob,      // CLOB or NCLOB, read as UTF-16
  dtBFile,
  dtCFile,
  dtLabel,
  dtTimeStamp,  // 109 to 111: TOraTimeStamp
  dtTimeStampTZ,
  dtTimeStampLTZ,
  dtIntervalYM,  // 112, 113: TOraInterval
  dtIntervalDS,
  dtNumber,          // TOraNumber; also the sub type of every NUMBER column
  dtNumberFloating,  // from here on sub types, but for dtAnyData
  dtBinaryFloat,
  dtBinaryDouble,
  dtFixedNChar,
  dtFixedNWideChar,
  dtNString,
  dtNWideString,
  dtNClob,
  dtAnyData  // an object
};

enum TOraDBTypeCode : uint16_t {
  odChar = 101,
  odVarchar2,
  odNChar,
  odNVarchar2,
  odNumber,
  odInteger,
  odFloat,
  odBinaryFloat,
  odBinaryDouble,
  odDate = 111,
  odTimeStamp,
  odTimeStampTZ,
  odTimeStampLTZ,
  odIntervalYM,
  odIntervalDS,
  odBlob,
  odClob,
  odNClob,
  odBFile,
  odCFile,
  odLong,
  odRaw,
  odLongRaw,
  odRowID,
  odURowID,
  odCursor,
  odObject,
  odReference,
  odXML,
  odAnyData,
  odLabel,
  odUndefined,
  odDecimal = 153
};

void RegisterOraDBTypes();  // into DBTypeInfos(), once at the start

class TOraConverterManager : public TConverterManager {
 public:
  TOraConverterManager();
  static const TOraConverterManager& Get();

  // The database type of a described column; 0 when unknown. `objectDataType` tells object types apart.
  static uint16_t GetDBType(uint16_t sqlType, TDataTypeCode objectDataType, bool isNational);
};

class TOraMapRules : public TCRMapRules {
 public:
  const TConverterManager& GetConverterManager() const override { return TOraConverterManager::Get(); }
};

}  // namespace tervak

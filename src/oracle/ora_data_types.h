// Oracle's own type codes: of values in records, and of columns in map rules and messages.
#pragma once

#include "tervak/recordstore/data_types.h"
#include "tervak/typemap/map_rules.h"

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

// All that there is to know about a type of the database; ora_value.h has the forms that values take.
struct TOraTypeInfo : TDBTypeInfo {
  TDataTypeCode SubType;   // of columns and parameters
  TDataTypeCode DataType;  // of their values, unless options say otherwise; 0: there are none
  uint16_t Codes[2];       // by which the server calls it, in descriptions and in rows: TOraValueType
  bool National = false;   // a type of the national character set, which shares its code with another
};
const TOraTypeInfo* FindOraType(uint16_t dbType);                // null: unknown
const TOraTypeInfo* FindOraTypeByValue(TDataTypeCode dataType);  // the first whose values are of that type
// `objectDataType` tells object types apart.
const TOraTypeInfo* FindOraTypeByCode(uint16_t code, TDataTypeCode objectDataType = dtObject,
                                      bool isNational = false);

inline bool IsOraDate(TDataTypeCode type) { return type >= dtDate && type <= dtDateTime; }
inline bool IsOraTime(TDataTypeCode type) { return type >= dtTimeStamp && type <= dtTimeStampLTZ; }
inline bool IsOraInterval(TDataTypeCode type) { return type == dtIntervalYM || type == dtIntervalDS; }
inline bool IsBinaryReal(TDataTypeCode subType) {  // no NUMBER
  return subType == dtBinaryFloat || subType == dtBinaryDouble;
}
inline bool IsOraLob(TDataTypeCode type) {  // files are none
  return (type >= dtOraBlob && type <= dtWideOraClob) || type == dtNClob;
}
TDataTypeCode PlainType(TDataTypeCode type);  // the record store's own with the same values
inline bool IsObjectType(TDataTypeCode type) {
  return (type >= dtObject && type <= dtTable) || type == dtXML || type == dtAnyData;
}
inline bool IsFixedCharType(TDataTypeCode type) {
  return type == dtFixedChar || type == dtFixedWideChar || type == dtFixedNChar || type == dtFixedNWideChar;
}
inline bool IsCharSubType(TDataTypeCode type) {
  return type == dtString || type == dtWideString || IsFixedCharType(type) || type == dtNString ||
         type == dtNWideString;
}

class TOraConverterManager : public TConverterManager {
 public:
  TOraConverterManager();
  static const TOraConverterManager& Get();
  const TDBTypeInfo* FindDBType(uint16_t dbType) const override { return FindOraType(dbType); }

 private:
  void AddFetchRules();
  void AddOwnConverters();
};

class TOraMapRules : public TCRMapRules {
 public:
  const TConverterManager& GetConverterManager() const override { return TOraConverterManager::Get(); }
};

}  // namespace tervak

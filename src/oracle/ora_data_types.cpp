#include "oracle/ora_data_types.h"

namespace tervak {

void RegisterOraDBTypes() {
  static constexpr struct {
    TOraDBTypeCode Code;
    const char16_t* Name;
    bool HasLength = false, HasScale = false;
  } types[] = {
      {odChar, u"Char", true},
      {odVarchar2, u"Varchar2", true},
      {odNChar, u"NChar", true},
      {odNVarchar2, u"NVarchar2", true},
      {odNumber, u"Number", true, true},
      {odInteger, u"Integer"},
      {odFloat, u"Float"},
      {odBinaryFloat, u"BinaryFloat"},
      {odBinaryDouble, u"BinaryDouble"},
      {odDate, u"Date"},
      {odTimeStamp, u"TimeStamp"},
      {odTimeStampTZ, u"Time Stamp With Time Zone"},
      {odTimeStampLTZ, u"Time Stamp With Local Time Zone"},
      {odBlob, u"Blob"},
      {odClob, u"Clob"},
      {odNClob, u"NClob"},
      {odBFile, u"BFile"},
      {odCFile, u"CFile"},
      {odLong, u"Long"},
      {odRaw, u"Raw", true},
      {odLongRaw, u"LongRaw"},
      {odRowID, u"RowID"},
      {odURowID, u"URowID"},
      {odXML, u"XML"},
      {odIntervalYM, u"IntervalYM"},
      {odIntervalDS, u"IntervalDS"},
      {odCursor, u"Cursor"},
      {odObject, u"Object"},
      {odReference, u"Reference"},
      {odLabel, u"Label"},
      {odUndefined, u"Undefined"},
      {odDecimal, u"Decimal"},
      {odAnyData, u"AnyData"},
  };
  for (const auto& type : types) DBTypeInfos().Add(type.Code, type.Name, type.HasLength, type.HasScale);
}

const TOraConverterManager& TOraConverterManager::Get() {
  static const TOraConverterManager& manager = *new TOraConverterManager;  // used until the process ends
  return manager;
}

uint16_t TOraConverterManager::GetDBType(uint16_t sqlType, TDataTypeCode objectDataType, bool isNational) {
  switch (sqlType) {
    case 1:
    case 97:
      return isNational ? odNVarchar2 : odVarchar2;
    case 2:
      return odNumber;
    case 3:
      return odInteger;
    case 4:
      return odFloat;
    case 7:
      return odDecimal;
    case 8:
      return odLong;
    case 11:
      return odRowID;
    case 12:
      return odDate;
    case 23:
      return odRaw;
    case 24:
      return odLongRaw;
    case 25:
      return odUndefined;
    case 96:
      return isNational ? odNChar : odChar;
    case 100:
      return odBinaryFloat;
    case 101:
      return odBinaryDouble;
    case 102:
    case 116:
      return odCursor;
    case 104:
      return odURowID;
    case 106:
      return odLabel;
    case 108:
      return objectDataType == dtXML ? odXML : objectDataType == dtAnyData ? odAnyData : odObject;
    case 110:
      return odReference;
    case 112:
      return isNational ? odNClob : odClob;
    case 113:
      return odBlob;
    case 114:
      return odBFile;
    case 115:
      return odCFile;
    case 187:
      return odTimeStamp;
    case 188:
      return odTimeStampTZ;
    case 189:
      return odIntervalYM;
    case 190:
      return odIntervalDS;
    case 232:
      return odTimeStampLTZ;
    default:
      return 0;
  }
}

}  // namespace tervak

// The types of a dataset's fields. The ordinals are stored and shown, so they stay.
#pragma once

#include <cstdint>

namespace tervak {

enum TFieldType : uint8_t {
  ftUnknown,
  ftString,
  ftSmallint,
  ftInteger,
  ftWord,
  ftBoolean,  // 5
  ftFloat,
  ftCurrency,
  ftBCD,
  ftDate,
  ftTime,  // 10
  ftDateTime,
  ftBytes,
  ftVarBytes,
  ftAutoInc,
  ftBlob,  // 15
  ftMemo,
  ftGraphic,
  ftFmtMemo,
  ftParadoxOle,
  ftDBaseOle,  // 20
  ftTypedBinary,
  ftCursor,
  ftFixedChar,
  ftWideString,
  ftLargeint,  // 25
  ftADT,
  ftArray,
  ftReference,
  ftDataSet,
  ftOraBlob,  // 30
  ftOraClob,
  ftVariant,
  ftInterface,
  ftIDispatch,
  ftGuid,  // 35
  ftTimeStamp,
  ftFMTBcd,
  ftFixedWideChar,
  ftWideMemo,
  ftOraTimeStamp,  // 40
  ftOraInterval,
  ftLongWord,
  ftShortint,
  ftByte,
  ftExtended,  // 45
  ftConnection,
  ftParams,
  ftStream,
  ftTimeStampOffset,
  ftObject,  // 50
  ftSingle,
  ftTimeStampTZ = 99  // what time stamps with an offset are called here; ftTimeStampOffset is accepted too
};
constexpr int FieldTypeCount = ftSingle + 1;  // without ftTimeStampTZ

enum TFieldKind : uint8_t {
  fkData,
  fkCalculated,
  fkLookup,
  fkInternalCalc,  // calculated once and kept with the record
  fkAggregate
};

enum TProviderFlags : uint8_t { pfInUpdate = 1, pfInWhere = 2, pfInKey = 4, pfHidden = 8 };  // flags
enum TAutoGenerateValue : uint8_t { arNone, arAutoInc, arDefault };

}  // namespace tervak

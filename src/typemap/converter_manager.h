// A provider's converters: which type a column is fetched as, and what turns a stored value into another type
// and back. Filled once, then only searched, from any thread.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "tervak/recordstore/data_types.h"
#include "tervak/typemap/convert_info.h"

namespace tervak {

// Of the length or scale of a column: -1 is an unknown one, and an open bound.
inline bool Within(int value, int min, int max) {
  return value == -1 || ((min == -1 || value >= min) && (max == -1 || value <= max));
}

// A column of database type DBType within the bounds (-1 = open), wanted as FieldType, is fetched as
// FetchType.
struct TFetchConverter {
  uint16_t DBType;
  int32_t DBLengthMin = -1, DBLengthMax = -1, DBScaleMin = -1, DBScaleMax = -1;
  TDataTypeCode FieldType, FetchType;
};

// A stored value of SourceType is shown as DestType.
struct TOnDemandConverter {
  TDataTypeCode SourceType, DestType;
  TConvertProc GetData;                        // SourceType to DestType, when a field is read
  TConvertProc PutData;                        // DestType to SourceType, when it is written
  TSizeConvertProc LengthConverter = nullptr;  // the field's length and scale from the stored ones
  TSizeConvertProc ScaleConverter = nullptr;
};

// A type that columns have in the database.
struct TDBTypeInfo {
  uint16_t DBType;  // the provider's code; never 0
  const char16_t* TypeName;
  bool HasLength = false, HasScale = false;  // a rule may bound them
};

struct TSizeConverters {
  static int32_t CopySize(int32_t n) { return n; }
  static int32_t DoubleSize(int32_t n) { return n * 2; }
  static int32_t HalfSize(int32_t n) { return static_cast<int32_t>(static_cast<uint32_t>(n) / 2); }
  static int32_t ZeroSize(int32_t) { return 0; }
  static int32_t GuidSize(int32_t) { return 38; }
};

class TConverterManager {
 public:
  TConverterManager();  // has the converters between the plain data types
  virtual ~TConverterManager() = default;

  virtual const TDBTypeInfo* FindDBType(uint16_t) const { return nullptr; }  // null: unknown
  // What is wrong with the database side of a rule, or null. `required`: the rule names no field, so it must
  // name a database type.
  std::unique_ptr<Exception> CheckDBType(uint16_t dbType, int lengthMin, int lengthMax, int scaleMin,
                                         int scaleMax, bool required) const;

  // The default Format of rules for dates, times, and date-times.
  virtual String GetDateFormat() const { return {}; }
  virtual String GetTimeFormat() const { return {}; }
  virtual String GetDateTimeFormat() const { return {}; }

  // The first one added that fits; a length or scale of -1 is unknown and fits every bound. Null when there
  // is none.
  const TFetchConverter* FindFetchConverter(uint16_t dbType, int dbLength, int dbScale,
                                            TDataTypeCode fieldType) const;
  const TOnDemandConverter* FindOnDemandConverter(TDataTypeCode sourceType, TDataTypeCode destType) const;

 protected:
  // A second converter for the same types (and bounds) raises "List does not allow duplicates".
  void AddFetchConverter(const TFetchConverter& converter);
  void AddOnDemandConverter(const TOnDemandConverter& converter);
  // Registers a copy of every converter from one type as one from another.
  void CloneOnDemandConverters(TDataTypeCode fromType, TDataTypeCode toType);
  void ClearOnDemandConverters() { FOnDemandConverters.clear(); }

 private:
  static uint32_t Key(uint16_t source, uint16_t dest) { return uint32_t{source} << 16 | dest; }

  std::unordered_map<uint32_t, std::vector<TFetchConverter>> FFetchConverters;  // in their order
  std::unordered_map<uint32_t, TOnDemandConverter> FOnDemandConverters;
};

}  // namespace tervak

// A provider's converters: which type a column is fetched as, and what turns a stored value into another type
// and back. Filled once, then only searched, from any thread.
#pragma once

#include <memory>
#include <vector>

#include "recordstore/data_types.h"
#include "typemap/convert_info.h"

namespace tervak {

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

struct TSizeConverters {
  static int32_t CopySize(int32_t n) { return n; }
  static int32_t DoubleSize(int32_t n) { return n * 2; }
  static int32_t HalfSize(int32_t n) { return static_cast<int32_t>(static_cast<uint32_t>(n) / 2); }
  static int32_t ZeroSize(int32_t) { return 0; }
  static int32_t GuidSize(int32_t) { return 38; }
};

// Open addressing with linear probing over a power-of-two table that is at most half full. Of several entries
// that match, the one added first is found while the table has not grown since.
template <class Converter>
class TConverterDictionary {
 public:
  explicit TConverterDictionary(int capacity = 0);  // "List capacity out of bounds" below 0

  void Add(const Converter& converter);  // "List does not allow duplicates"
  void Clear();
  void SetCapacity(int capacity);  // grows or shrinks to hold that many; "List capacity out of bounds"
  int Count() const { return FCount; }
  int Capacity() const { return static_cast<int>(FItems.size()); }

  // The first entry of the key (its two type codes) for which `fits` answers True, or null.
  template <class Fits>
  const Converter* Find(uint16_t source, uint16_t dest, Fits&& fits) const;

 private:
  struct Item {
    int32_t Hash = 0;  // 0 = free
    std::unique_ptr<Converter> Value;
  };
  void Rehash(int capacity);

  std::vector<Item> FItems;
  int FCount = 0;
};

class TConverterManager {
 public:
  TConverterManager();  // registers the converters between the generic data types
  virtual ~TConverterManager() = default;

  // The default Format of rules for dates, times, and date-times.
  virtual String GetDateFormat() const { return {}; }
  virtual String GetTimeFormat() const { return {}; }
  virtual String GetDateTimeFormat() const { return {}; }

  // A length or scale of -1 is unknown and fits every bound. Null when there is none.
  const TFetchConverter* FindFetchConverter(uint16_t dbType, int dbLength, int dbScale,
                                            TDataTypeCode fieldType) const;
  const TOnDemandConverter* FindOnDemandConverter(TDataTypeCode sourceType, TDataTypeCode destType) const;

 protected:
  void AddFetchConverter(const TFetchConverter& converter);
  void AddOnDemandConverter(const TOnDemandConverter& converter);
  // Registers a copy of every converter from one type as one from another.
  void CloneOnDemandConverters(TDataTypeCode fromType, TDataTypeCode toType);

 private:
  TConverterDictionary<TFetchConverter> FFetchConverters{256};
  TConverterDictionary<TOnDemandConverter> FOnDemandConverters{1024};
};

}  // namespace tervak

// How the record store's data types appear as field types.
#pragma once

#include "tervak/recordstore/data_types.h"
#include "tervak/runtime/field_types.h"

namespace tervak {

// A dataset asks one constant object of this class, or of a descendant that knows further types.
class TFieldTypeMap {
 public:
  virtual ~TFieldTypeMap() = default;
  virtual TFieldType GetFieldType(TDataTypeCode type) const;  // raises "Unknown data type"
  // The sub type stands for a type that shares its field type with another one.
  virtual TDataTypeCode GetDataType(TFieldType type, TDataTypeCode subType = 0) const;
};

}  // namespace tervak

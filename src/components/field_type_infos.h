// The field types that a mapping rule may ask for, by their names.
#pragma once

#include "tervak/recordstore/field_type_map.h"
#include "tervak/runtime/exceptions.h"
#include "tervak/runtime/types.h"

namespace tervak {

struct TFieldTypeInfo {
  TFieldType FieldType;
  StringView Name;
  bool LengthSupported, ScaleSupported;
};

class TFieldTypeInfos {
 public:
  int Count() const;
  const TFieldTypeInfo& GetTypeInfo(int index) const;
  const TFieldTypeInfo* FindTypeInfo(TFieldType fieldType) const;  // null when there is none
  // What is wrong with the field side of a rule, or null. -1 is "not set".
  std::unique_ptr<Exception> CheckFieldType(TFieldType fieldType, int fieldLength, int fieldScale) const;
};
const TFieldTypeInfos& FieldTypeInfos();

// Knows the fixed-length character types besides those of the record store.
class TDAFieldTypeMap : public TFieldTypeMap {
 public:
  TFieldType GetFieldType(TDataTypeCode type) const override;
};
const TDAFieldTypeMap& DefaultFieldTypeMap();

}  // namespace tervak

// What is Oracle's own in datasets: the types of their fields, hidden ROWIDs, key columns.
#pragma once

#include "tervak/components/dataset_service.h"
#include "tervak/components/field_type_infos.h"

namespace tervak {

class TOraFieldTypeMap : public TDAFieldTypeMap {
 public:
  TFieldType GetFieldType(TDataTypeCode type) const override;
  TDataTypeCode GetDataType(TFieldType type, TDataTypeCode subType = 0) const override;
};

enum TSequenceMode : uint8_t { smInsert, smPost };  // when a key comes from its sequence

class TOraDataSetService : public TDADataSetService {
 public:
  static const TDataSetServiceClass::Record Class;
  using TDADataSetService::TDADataSetService;

  bool SetProp(int propId, const Variant& value) override;
  std::vector<TField*> GetHiddenFields() override;
  String GetCurrentSchema() override;
  String GetDBKeyList(const String& tableName, const String& indexName) override;
  bool NeedParamValuesOnPrepare() const override { return true; }
  void CreateDataSetUpdater() override;
  bool IsUpdateAllowed() override;
  int GetRecCount() override;
  bool OpenNext() override;
  void WriteFieldXMLType(TField& field, const TFieldDesc& desc, const String& name,
                         XmlTextWriter& writer) override;
  String GetFieldXMLValue(TField& field, const TFieldDesc& desc) override;

 protected:
  Own<TDASQLGenerator> CreateSQLGenerator() override;
};

}  // namespace tervak

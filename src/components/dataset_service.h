#pragma once

#include "tervak/components/sql_generator.h"
#include "tervak/components/updater.h"
#include "tervak/provider/record_set.h"
#include "tervak/recordstore/data_set_service.h"

namespace tervak {

// What depends on the provider in the fields of a dataset: their classes, origins, keys and whether they may
// be written. A provider derives its own.
class TDADataSetService : public TDataSetService {
 public:
  explicit TDADataSetService(TMemDataSet& dataSet);

  void CreateDataSetUpdater() override;
  void LinkFieldDescs() override;
  void WriteFieldXMLAttributes(TField& field, const TFieldDesc& desc, const String& name,
                               XmlTextWriter& writer) override;
  bool SetProp(int propId, const Variant& value) override;  // knows prKeySequence
  bool GetProp(int propId, Variant& value) override;

  virtual void InitFields();  // after the dataset made its fields
  void UpdatingTableChanged();
  // Before a record is edited: fields that are no columns of the updating table become read-only. Who writes by
  // statements of his own knows himself where they go.
  void SettleOrigins();
  void ResetUpdatingTable();
  virtual bool IsUpdateAllowed();
  virtual int GetRecCount() { return 0; }  // the rows of the whole result; 0 = not known
  virtual std::vector<TField*> GetHiddenFields() { return {}; }
  virtual String GetCurrentSchema() { return {}; }
  // The columns of the table's first unique index, ";" between them; `indexName` empty: of any.
  virtual String GetDBKeyList(const String& tableName, const String& indexName);
  virtual bool OpenNext() { RaiseNotSupported(); }  // the next result of the statement
  virtual bool NeedParamValuesOnPrepare() const { return false; }

  // The default of a field's column, and how DefaultExpression has it: as it is, or a literal as its value.
  struct TColumnDefault {
    String Expression, Shown;
  };
  TColumnDefault GetColumnDefault(TField& field) const;

  TDASQLGenerator& SQLGenerator() const { return *FSQLGenerator; }

  const String& KeySequence() const { return FKeySequence; }

 protected:
  void AfterConstruction() override;
  virtual Own<TDASQLGenerator> CreateSQLGenerator() { return New<TDASQLGenerator>(FDADataSet); }
  TCustomDADataSet& DADataSet() const { return FDADataSet; }
  TCRRecordSet* RecordSet() const;  // null when there is none
  virtual void InitUpdatingTableFields();
  virtual void InitFieldOrigin(TField& field, const TCRFieldDesc& desc);
  virtual void FillFieldDefaults();
  void SetFieldsReadOnlyByUpdatingTable();
  bool HasOwnSQL(TStatementType type) const;
  bool IsApplicationWriting() const;  // by statements or handlers of its own, or nowhere

  TCustomDADataSet& FDADataSet;
  Own<TDASQLGenerator> FSQLGenerator;
  String FKeySequence;        // fills the first key field of new records
  bool FAllWritable = false;  // the application writes, and nothing tells whose columns the fields are
};

}  // namespace tervak

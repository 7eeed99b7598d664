#pragma once

#include "tervak/common/keyed_list.h"
#include "tervak/components/da_types.h"
#include "tervak/provider/record_set.h"

namespace tervak {

// Writes the statements that bring the change of a dataset's record to its table, and those that lock and
// read the record there. It asks the dataset for the record's values, to leave out what did not change and to
// find nulls, but they only travel as parameters.
class TDASQLGenerator : public TObject {
 public:
  explicit TDASQLGenerator(TCustomDADataSet& dataSet) : FDataSet(dataSet) {}

  // Empty when no field changed, or when the dataset's query names no table. `params` tells what the
  // parameters of the text stand for. `index` is the number of the statement in a batch, or -1.
  String GenerateSQL(TStatementType type, TDAParamsInfo& params, bool modifiedFieldsOnly, int index = -1);
  // The field that a column of a statement stands for: generated ones give columns names of their own.
  TFieldDesc* FieldOfColumn(const String& name) const;

  // --- For records that are fetched in parts
  String GenerateKeysSQL(const TFieldDescArray& fields);  // of all records; "" when the query is no SELECT
  // The whole records; `params` gets their keys, in the order of the records.
  String GenerateRecordsSQL(const std::vector<uint8_t*>& records, TDAParamsInfo& params);

  // Counts the rows of the records. One that lacks its identity or its key is known by its other values, too, as far as
  // they can be compared and the database did not fill them in. "" when nothing tells them from others.
  String GenerateStoredSQL(const std::vector<TSentRecord>& records, TDAParamsInfo& params);

  // Of the dataset's whole result; `useBaseSQL`: without the conditions that were added to it.
  virtual String GenerateRecCountSQL(bool useBaseSQL);
  virtual String GenerateTableSQL(const String& tableName, const String& orderFields);
  virtual String GenerateSelectValues(const String& values) { return u"SELECT " + values; }

  // Whether the change from one record buffer to the other touches the field.
  bool IsFieldModified(const TFieldDesc& field, uint8_t* oldBuf, uint8_t* newBuf);

 protected:
  TCRRecordSet& RecordSet() const;
  const TSQLInfo& SQLInfo() const;
  bool QuoteNames() const;
  String ColumnName(TFieldDesc& field, bool withTable = false) const;
  String TableName() const;    // of the updating table
  bool IsFullRefresh() const;  // records are read again through the dataset's own query

  virtual String IdentityCondition(const String& /*identity*/) const { return {}; }
  virtual String FieldAlias(int number) const { return u"_" + IntToStr(number); }
  virtual int MaxParamNameLength() const { return INT_MAX; }
  virtual bool IsFieldNull(const TFieldDesc& field, bool oldValue);
  // Writes a parameter into a part of the statement. An output parameter has a name of its own.
  void AddParam(String& part, TFieldDesc& field, TParamType paramType, bool oldValue = false);

  virtual void AddFieldToInsertSQL(TFieldDesc& field);
  virtual void AddFieldToUpdateSQL(TFieldDesc& field);
  virtual void GenerateInsertSQL(const TKeyAndDataFields& fields);
  virtual void GenerateUpdateSQL(const TKeyAndDataFields& fields);
  virtual void GenerateLockSQL(const TKeyAndDataFields&) {}  // the base has no lock
  void GenerateSelectPart(const TKeyAndDataFields& fields);
  void GenerateConditions(const TKeyAndDataFields& fields);
  void CheckNothingChanged();
  void GenerateRefreshSQL(const TKeyAndDataFields& fields);
  void GenerateCheckDeletedSQL(const TFieldDescArray& keys);

  TCustomDADataSet& FDataSet;
  // The statement under construction is these, in this order.
  struct TParts {
    String Head, Fields, Middle, Values, Conditions, Footer;
  } FParts;
  TStatementType FType = TStatementType::stCustom;
  int FIndex = -1;  // in a batch
  bool FModifiedFieldsOnly = true;
  uint8_t* FOldRecBuf = nullptr;  // of the record, while its statement is made
  uint8_t* FNewRecBuf = nullptr;

 private:
  void Begin(TStatementType type, TDAParamsInfo& params, int index);  // a statement
  bool LooksForOldValues() const;
  TFieldDescArray ConditionFields(const TKeyAndDataFields& fields);
  void AddCondition(TFieldDesc& field);
  String OrderedByColumns(const String& sql) const;
  String QueryColumn(TFieldDesc& field) const;
  String ResultName(const TFieldDesc& field) const;
  String SelectColumn(TFieldDesc& field) const;
  bool IsNameTaken(const String& name, const TDAParamInfo& param) const;

  TDAParamsInfo* FParams = nullptr;
  std::unordered_map<String, size_t, TNameHash, TNameEqual> FPlaces;  // in them
  bool FAliased = false;  // the last statement reads columns by FieldAlias
};

// "a, b": puts the separator in front of every item but the first.
inline String& Separated(String& list, StringView separator = u", ") {
  return list.empty() ? list : list.append(separator);
}

}  // namespace tervak

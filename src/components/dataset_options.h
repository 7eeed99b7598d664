#pragma once

#include "components/da_types.h"

namespace tervak {

// Options of a dataset. Those with a setter reach its record store and command; most of them only change
// while the dataset is closed.
class TDADataSetOptions {
 public:
  explicit TDADataSetOptions(TCustomDADataSet& dataSet) : FDataSet(dataSet) {}
  TDADataSetOptions(const TDADataSetOptions&) = delete;
  TDADataSetOptions& operator=(const TDADataSetOptions& other);  // the options, not the dataset

  bool SetFieldsReadOnly() const { return FSetFieldsReadOnly; }  // fields of other than the updating table
  void SetSetFieldsReadOnly(bool value) { Set(&TDADataSetOptions::FSetFieldsReadOnly, value); }
  bool RequiredFields() const;
  void SetRequiredFields(bool value);
  bool NumberRange() const;
  void SetNumberRange(bool value);
  bool CacheCalcFields() const;
  void SetCacheCalcFields(bool value);
  int DetailDelay() const;
  void SetDetailDelay(int ms);
  bool AutoPrepare() const { return FAutoPrepare; }  // statements are prepared before they run
  void SetAutoPrepare(bool value);
  bool TrimFixedChar() const { return FTrimFixedChar; }
  void SetTrimFixedChar(bool value);
  bool TrimVarChar() const { return FTrimVarChar; }
  void SetTrimVarChar(bool value);
  bool SetEmptyStrToNull() const { return FSetEmptyStrToNull; }
  void SetSetEmptyStrToNull(bool value);
  bool LongStrings() const { return FLongStrings; }  // texts of up to the database's length are no memos
  void SetLongStrings(bool value) { Set(&TDADataSetOptions::FLongStrings, value); }
  bool FlatBuffers() const { return FFlatBuffers; }  // short texts lie in the records
  void SetFlatBuffers(bool value) { Set(&TDADataSetOptions::FFlatBuffers, value); }
  bool QuoteNames() const { return FQuoteNames; }  // in generated SQL
  void SetQuoteNames(bool value);
  TCompressBlobMode CompressBlobMode() const { return FCompressBlobMode; }
  void SetCompressBlobMode(TCompressBlobMode value);
  bool FullRefresh() const { return FFullRefresh; }
  void SetFullRefresh(bool value) { Set(&TDADataSetOptions::FFullRefresh, value); }
  bool LocalMasterDetail() const { return FLocalMasterDetail; }  // details are filtered, not queried
  void SetLocalMasterDetail(bool value);
  TFieldOrigins FieldOrigins() const { return FFieldOrigins; }  // what Origin of a field names
  void SetFieldOrigins(TFieldOrigins value);
  bool DefaultValues() const { return FDefaultValues; }  // fields get the defaults of their columns
  void SetDefaultValues(bool value) { Set(&TDADataSetOptions::FDefaultValues, value); }
  bool ExtendedFieldsInfo() const { return FExtendedFieldsInfo; }
  void SetExtendedFieldsInfo(bool value) { Set(&TDADataSetOptions::FExtendedFieldsInfo, value); }
  bool EnableBCD() const { return FEnableBCD; }
  void SetEnableBCD(bool value) { Set(&TDADataSetOptions::FEnableBCD, value); }
  bool EnableFMTBCD() const { return FEnableFMTBCD; }
  void SetEnableFMTBCD(bool value) { Set(&TDADataSetOptions::FEnableFMTBCD, value); }
  bool MasterFieldsNullable() const { return FMasterFieldsNullable; }  // a null matches nulls
  void SetMasterFieldsNullable(bool value);
  bool InsertAllSetFields() const { return FInsertAllSetFields; }
  void SetInsertAllSetFields(bool value) { Set(&TDADataSetOptions::FInsertAllSetFields, value); }

  bool QueryRecCount = false;  // the number of rows is asked for at open
  // For the statements that write changes.
  bool StrictUpdate = true, ReturnParams = false, RemoveOnRefresh = true, UpdateAllFields = false,
       PrepareUpdateSQL = false;
  int UpdateBatchSize = 1;

  void PushAll();  // to a new record store

 private:
  struct TPushed;
  static const TPushed Pushed[];
  void Set(bool TDADataSetOptions::*option, bool value);
  void Push(int propId, bool toCommand, const Variant& value);

  TCustomDADataSet& FDataSet;
  bool FSetFieldsReadOnly = true, FAutoPrepare = false, FTrimFixedChar = true, FTrimVarChar = false,
       FSetEmptyStrToNull = false, FLongStrings = true, FFlatBuffers = false, FQuoteNames = false,
       FFullRefresh = false, FLocalMasterDetail = false, FDefaultValues = false, FExtendedFieldsInfo = false,
       FEnableBCD = false, FEnableFMTBCD = false, FMasterFieldsNullable = false, FInsertAllSetFields = false;
  TCompressBlobMode FCompressBlobMode = cbNone;
  TFieldOrigins FFieldOrigins = foNone;
};

}  // namespace tervak

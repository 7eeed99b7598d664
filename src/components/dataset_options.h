#pragma once

#include "tervak/components/da_types.h"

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
  void SetAutoPrepare(bool value) { Set(&TDADataSetOptions::FAutoPrepare, value); }
  bool TrimFixedChar() const { return FTrimFixedChar; }
  void SetTrimFixedChar(bool value) { Set(&TDADataSetOptions::FTrimFixedChar, value); }
  bool TrimVarChar() const { return FTrimVarChar; }
  void SetTrimVarChar(bool value) { Set(&TDADataSetOptions::FTrimVarChar, value); }
  bool SetEmptyStrToNull() const { return FSetEmptyStrToNull; }
  void SetSetEmptyStrToNull(bool value) { Set(&TDADataSetOptions::FSetEmptyStrToNull, value); }
  bool LongStrings() const { return FLongStrings; }  // texts of up to the database's length are no memos
  void SetLongStrings(bool value) { Set(&TDADataSetOptions::FLongStrings, value); }
  bool FlatBuffers() const { return FFlatBuffers; }  // short texts lie in the records
  void SetFlatBuffers(bool value) { Set(&TDADataSetOptions::FFlatBuffers, value); }
  bool QuoteNames() const { return FQuoteNames; }  // in generated SQL
  void SetQuoteNames(bool value) { Set(&TDADataSetOptions::FQuoteNames, value); }
  TCompressBlobMode CompressBlobMode() const { return FCompressBlobMode; }
  void SetCompressBlobMode(TCompressBlobMode value) { Set(&TDADataSetOptions::FCompressBlobMode, value); }
  bool FullRefresh() const { return FFullRefresh; }
  void SetFullRefresh(bool value) { Set(&TDADataSetOptions::FFullRefresh, value); }
  bool LocalMasterDetail() const { return FLocalMasterDetail; }  // details are filtered, not queried
  void SetLocalMasterDetail(bool value) { Set(&TDADataSetOptions::FLocalMasterDetail, value); }
  TFieldOrigins FieldOrigins() const { return FFieldOrigins; }  // what Origin of a field names
  void SetFieldOrigins(TFieldOrigins value) { Set(&TDADataSetOptions::FFieldOrigins, value); }
  bool DefaultValues() const { return FDefaultValues; }  // fields get the defaults of their columns
  void SetDefaultValues(bool value) { Set(&TDADataSetOptions::FDefaultValues, value); }
  bool ExtendedFieldsInfo() const { return FExtendedFieldsInfo; }
  void SetExtendedFieldsInfo(bool value) { Set(&TDADataSetOptions::FExtendedFieldsInfo, value); }
  bool EnableBCD() const { return FEnableBCD; }
  void SetEnableBCD(bool value) { Set(&TDADataSetOptions::FEnableBCD, value); }
  bool EnableFMTBCD() const { return FEnableFMTBCD; }
  void SetEnableFMTBCD(bool value) { Set(&TDADataSetOptions::FEnableFMTBCD, value); }
  bool MasterFieldsNullable() const { return FMasterFieldsNullable; }  // a null matches nulls
  void SetMasterFieldsNullable(bool value) { Set(&TDADataSetOptions::FMasterFieldsNullable, value); }
  bool InsertAllSetFields() const { return FInsertAllSetFields; }
  void SetInsertAllSetFields(bool value) { Set(&TDADataSetOptions::FInsertAllSetFields, value); }

  bool QueryRecCount = false;  // the number of rows is asked for at open
  // For the statements that write changes.
  bool StrictUpdate = true, ReturnParams = false, UpdateAllFields = false, PrepareUpdateSQL = false;
  int UpdateBatchSize = 1;

  void PushAll();  // to a new record store

 private:
  struct TRow;
  static const TRow Rows[];
  template <class T>
  void Set(T TDADataSetOptions::*option, T value);

  TCustomDADataSet& FDataSet;
  bool FSetFieldsReadOnly = true, FAutoPrepare = false, FTrimFixedChar = true, FTrimVarChar = false,
       FSetEmptyStrToNull = false, FLongStrings = true, FFlatBuffers = false, FQuoteNames = false,
       FFullRefresh = false, FLocalMasterDetail = false, FDefaultValues = false, FExtendedFieldsInfo = false,
       FEnableBCD = false, FEnableFMTBCD = false, FMasterFieldsNullable = false, FInsertAllSetFields = false;
  TCompressBlobMode FCompressBlobMode = cbNone;
  TFieldOrigins FFieldOrigins = foNone;
};

}  // namespace tervak

#include "components/dataset_options.h"

#include "components/dataset.h"

namespace tervak {

// The switches that the provider knows. Most change what a record looks like, so the dataset must be closed.
struct TDADataSetOptions::TPushed {
  bool TDADataSetOptions::*Option;
  int PropId;
  bool ToCommand;
  bool NeedsClosed;
  bool ChangesFields;  // the field definitions are outdated
};
const TDADataSetOptions::TPushed TDADataSetOptions::Pushed[] = {
    {&TDADataSetOptions::FSetFieldsReadOnly, prSetFieldsReadOnly, false, false, false},
    {&TDADataSetOptions::FLongStrings, prLongStrings, false, true, true},
    {&TDADataSetOptions::FFlatBuffers, prFlatBuffers, false, true, false},
    {&TDADataSetOptions::FQuoteNames, prQuoteNames, true, false, false},
    {&TDADataSetOptions::FFullRefresh, prFullRefresh, false, false, false},
    {&TDADataSetOptions::FDefaultValues, prDefaultValues, false, true, false},
    {&TDADataSetOptions::FExtendedFieldsInfo, prExtendedFieldsInfo, false, true, false},
    {&TDADataSetOptions::FEnableBCD, prEnableBCD, true, true, false},
    {&TDADataSetOptions::FEnableFMTBCD, prEnableFMTBCD, true, true, false},
    {&TDADataSetOptions::FInsertAllSetFields, prInsertAllSetFields, false, true, false},
};

void TDADataSetOptions::Push(int propId, bool toCommand, const Variant& value) {
  if (!FDataSet.RecordSet()) return;
  if (toCommand)
    FDataSet.Command()->SetProp(propId, value);
  else
    FDataSet.RecordSet()->SetProp(propId, value);
}

void TDADataSetOptions::Set(bool TDADataSetOptions::*option, bool value) {
  if (this->*option == value) return;
  for (const TPushed& pushed : Pushed) {
    if (pushed.Option != option) continue;
    if (pushed.NeedsClosed) FDataSet.CheckInactive();
    Push(pushed.PropId, pushed.ToCommand, value);
    if (pushed.ChangesFields) FDataSet.FieldDefs.Updated = false;
  }
  this->*option = value;
}

void TDADataSetOptions::PushAll() {
  for (const TPushed& pushed : Pushed) Push(pushed.PropId, pushed.ToCommand, this->*pushed.Option);
  TCRRecordSet& recordSet = *FDataSet.RecordSet();
  recordSet.SetProp(prCompressBlobMode, int{FCompressBlobMode});
  recordSet.SetProp(prFieldOrigins, int{FFieldOrigins});
  recordSet.SetTrimFixedChar(FTrimFixedChar);
  recordSet.SetTrimVarChar(FTrimVarChar);
  recordSet.SetEmptyStrToNull = FSetEmptyStrToNull;
}

TDADataSetOptions& TDADataSetOptions::operator=(const TDADataSetOptions& other) {
  if (this == &other) return *this;
  for (const TPushed& pushed : Pushed) Set(pushed.Option, other.*pushed.Option);
  SetRequiredFields(other.RequiredFields());
  SetNumberRange(other.NumberRange());
  SetCacheCalcFields(other.CacheCalcFields());
  SetDetailDelay(other.DetailDelay());
  SetAutoPrepare(other.FAutoPrepare);
  SetTrimFixedChar(other.FTrimFixedChar);
  SetTrimVarChar(other.FTrimVarChar);
  SetSetEmptyStrToNull(other.FSetEmptyStrToNull);
  SetCompressBlobMode(other.FCompressBlobMode);
  SetLocalMasterDetail(other.FLocalMasterDetail);
  SetFieldOrigins(other.FFieldOrigins);
  FMasterFieldsNullable = other.FMasterFieldsNullable;
  QueryRecCount = other.QueryRecCount;
  StrictUpdate = other.StrictUpdate;
  ReturnParams = other.ReturnParams;
  RemoveOnRefresh = other.RemoveOnRefresh;
  UpdateAllFields = other.UpdateAllFields;
  PrepareUpdateSQL = other.PrepareUpdateSQL;
  UpdateBatchSize = other.UpdateBatchSize;
  return *this;
}

// --- Those that the dataset keeps

bool TDADataSetOptions::RequiredFields() const { return FDataSet.TMemDataSet::RequiredFields; }
void TDADataSetOptions::SetRequiredFields(bool value) {
  if (value == RequiredFields()) return;
  FDataSet.TMemDataSet::RequiredFields = value;
  FDataSet.FieldDefs.Updated = false;
}

bool TDADataSetOptions::NumberRange() const { return FDataSet.TMemDataSet::NumberRange; }
void TDADataSetOptions::SetNumberRange(bool value) { FDataSet.TMemDataSet::NumberRange = value; }

bool TDADataSetOptions::CacheCalcFields() const { return FDataSet.TMemDataSet::CacheCalcFields; }
void TDADataSetOptions::SetCacheCalcFields(bool value) {
  if (value == CacheCalcFields()) return;
  FDataSet.CheckInactive();
  FDataSet.TMemDataSet::CacheCalcFields = value;
}

int TDADataSetOptions::DetailDelay() const { return FDataSet.DetailDelay(); }
void TDADataSetOptions::SetDetailDelay(int ms) { FDataSet.SetDetailDelay(ms); }

// --- Those with further effects

void TDADataSetOptions::SetAutoPrepare(bool value) {
  if (value == FAutoPrepare) return;
  FDataSet.UnPrepare();
  FAutoPrepare = value;
}

void TDADataSetOptions::SetTrimFixedChar(bool value) {
  FTrimFixedChar = value;
  if (FDataSet.RecordSet()) FDataSet.RecordSet()->SetTrimFixedChar(value);
}

void TDADataSetOptions::SetTrimVarChar(bool value) {
  FTrimVarChar = value;
  if (FDataSet.RecordSet()) FDataSet.RecordSet()->SetTrimVarChar(value);
}

void TDADataSetOptions::SetSetEmptyStrToNull(bool value) {
  FSetEmptyStrToNull = value;
  if (FDataSet.RecordSet()) FDataSet.RecordSet()->SetEmptyStrToNull = value;
}

void TDADataSetOptions::SetQuoteNames(bool value) {
  if (value == FQuoteNames) return;
  Set(&TDADataSetOptions::FQuoteNames, value);
  FDataSet.RefreshDetail();
}

void TDADataSetOptions::SetCompressBlobMode(TCompressBlobMode value) {
  if (value == FCompressBlobMode) return;
  FDataSet.CheckInactive();
  Push(prCompressBlobMode, false, int{value});
  FCompressBlobMode = value;
  FDataSet.FieldDefs.Updated = false;
}

void TDADataSetOptions::SetLocalMasterDetail(bool value) {
  if (value == FLocalMasterDetail) return;
  FDataSet.CheckInactive();
  FLocalMasterDetail = value;
  FDataSet.SetLocalMDFilter();
  FDataSet.ResetSQL();  // the link leaves the statement, or enters it
}

void TDADataSetOptions::SetFieldOrigins(TFieldOrigins value) {
  if (value == FFieldOrigins) return;
  FDataSet.CheckInactive();
  Push(prFieldOrigins, false, int{value});
  FFieldOrigins = value;
}

void TDADataSetOptions::SetMasterFieldsNullable(bool value) {
  if (value == FMasterFieldsNullable) return;
  FMasterFieldsNullable = value;
  if (FDataSet.HasLocalMDFields() && !FLocalMasterDetail) FDataSet.RefreshDetail();  // another condition
}

}  // namespace tervak

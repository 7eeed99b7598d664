#include "tervak/components/dataset_options.h"

#include <variant>

#include "tervak/components/dataset.h"

namespace tervak {

using O = TDADataSetOptions;

// A row for each option: who else gets its value, and what a change asks for.
struct TDADataSetOptions::TRow {
  std::variant<bool O::*, int O::*, TCompressBlobMode O::*, TFieldOrigins O::*> Option;
  void (*Push)(TCRRecordSet& recordSet, const Variant& value) = nullptr;
  int Needs = 0;
  void (*Changed)(TCustomDADataSet& dataSet) = nullptr;
};

namespace {

enum { nClosed = 1, nNewFields = 2 };  // the dataset is closed; its fields are to be described anew

template <int PropId>
void ToStore(TCRRecordSet& recordSet, const Variant& value) {
  recordSet.SetProp(PropId, value);
}
template <int PropId>
void ToCommand(TCRRecordSet& recordSet, const Variant& value) {
  recordSet.GetCommand().SetProp(PropId, value);
}

template <class T>
Variant ToVariant(T value) {
  if constexpr (std::is_enum_v<T>)
    return int{value};
  else
    return value;
}

}  // namespace

const O::TRow O::Rows[] = {
    {&O::FSetFieldsReadOnly, ToStore<prSetFieldsReadOnly>},
    {&O::FLongStrings, ToStore<prLongStrings>, nClosed | nNewFields},
    {&O::FFlatBuffers, ToStore<prFlatBuffers>, nClosed | nNewFields},
    {&O::FFullRefresh, ToStore<prFullRefresh>},
    {&O::FDefaultValues, ToStore<prDefaultValues>, nClosed | nNewFields},
    {&O::FExtendedFieldsInfo, ToStore<prExtendedFieldsInfo>, nClosed | nNewFields},
    {&O::FInsertAllSetFields, ToStore<prInsertAllSetFields>, nClosed | nNewFields},
    {&O::FFieldOrigins, ToStore<prFieldOrigins>, nClosed | nNewFields},
    {&O::FCompressBlobMode, ToStore<prCompressBlobMode>, nClosed | nNewFields},
    {&O::FEnableBCD, ToCommand<prEnableBCD>, nClosed | nNewFields},
    {&O::FEnableFMTBCD, ToCommand<prEnableFMTBCD>, nClosed | nNewFields},
    {&O::FTrimFixedChar, [](TCRRecordSet& r, const Variant& v) { r.SetTrimFixedChar(v.ToBoolean()); }},
    {&O::FTrimVarChar, [](TCRRecordSet& r, const Variant& v) { r.SetTrimVarChar(v.ToBoolean()); }},
    {&O::FSetEmptyStrToNull, [](TCRRecordSet& r, const Variant& v) { r.SetEmptyStrToNull = v.ToBoolean(); }},
    {&O::FQuoteNames, ToCommand<prQuoteNames>, 0, [](TCustomDADataSet& d) { d.RefreshDetail(); }},
    {&O::FAutoPrepare, nullptr, 0, [](TCustomDADataSet& d) { d.UnPrepare(); }},
    {&O::FLocalMasterDetail, nullptr, nClosed,
     [](TCustomDADataSet& d) {
       d.SetLocalMDFilter();
       d.ResetSQL();  // the link leaves the statement, or enters it
     }},
    {&O::FMasterFieldsNullable, nullptr, 0,
     [](TCustomDADataSet& d) {
       if (d.HasLocalMDFields() && !d.Options.FLocalMasterDetail) d.RefreshDetail();  // another condition
     }},
    {&O::QueryRecCount},
    {&O::StrictUpdate},
    {&O::ReturnParams},
    {&O::UpdateAllFields},
    {&O::PrepareUpdateSQL},
    {&O::UpdateBatchSize},
};

template <class T>
void TDADataSetOptions::Set(T O::*option, T value) {
  if (this->*option == value) return;
  for (const TRow& row : Rows) {
    if (const auto* own = std::get_if<T O::*>(&row.Option); !own || *own != option) continue;
    if (row.Needs & nClosed) FDataSet.CheckInactive();
    this->*option = value;
    if (row.Push && FDataSet.RecordSet()) row.Push(*FDataSet.RecordSet(), ToVariant(value));
    if (row.Needs & nNewFields) FDataSet.DescribeAgain();
    if (row.Changed) row.Changed(FDataSet);
  }
}
template void TDADataSetOptions::Set(bool O::*, bool);
template void TDADataSetOptions::Set(TCompressBlobMode O::*, TCompressBlobMode);
template void TDADataSetOptions::Set(TFieldOrigins O::*, TFieldOrigins);

void TDADataSetOptions::PushAll() {
  for (const TRow& row : Rows)
    if (row.Push)
      std::visit([&](auto option) { row.Push(*FDataSet.RecordSet(), ToVariant(this->*option)); }, row.Option);
}

TDADataSetOptions& TDADataSetOptions::operator=(const TDADataSetOptions& other) {
  if (this == &other) return *this;
  for (const TRow& row : Rows) std::visit([&](auto option) { Set(option, other.*option); }, row.Option);
  SetRequiredFields(other.RequiredFields());
  SetNumberRange(other.NumberRange());
  SetCacheCalcFields(other.CacheCalcFields());
  SetDetailDelay(other.DetailDelay());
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

}  // namespace tervak

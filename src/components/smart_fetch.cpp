#include "tervak/components/smart_fetch.h"

#include <algorithm>
#include <cstring>

#include "tervak/components/dataset.h"
#include "tervak/components/updater.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Settings

TSmartFetch& TSmartFetch::operator=(const TSmartFetch& other) {
  SetEnabled(other.FEnabled);
  SetLiveBlock(other.FLiveBlock);
  SetPrefetchedFields(other.FPrefetchedFields);
  SQLGetKeyValues = other.SQLGetKeyValues;
  return *this;
}

[[noreturn]] static void RaiseSorted(const TComponent& dataSet) {
  DatabaseError(u"IndexFieldNames must be empty when LiveBlock is True in SmartFetch mode", &dataSet);
}

void TSmartFetch::SetEnabled(bool value) {
  if (value == FEnabled) return;
  FDataSet.CheckInactive();
  if (value && FLiveBlock && !FDataSet.IndexFieldNames().empty()) RaiseSorted(FDataSet);
  FDataSet.UnPrepare();
  FEnabled = value;
  Push();
}

void TSmartFetch::SetLiveBlock(bool value) {
  if (value == FLiveBlock) return;
  FDataSet.CheckInactive();
  if (value && !FDataSet.IndexFieldNames().empty()) RaiseSorted(FDataSet);
  FLiveBlock = value;
}

void TSmartFetch::SetPrefetchedFields(const String& names) {
  if (names == FPrefetchedFields) return;
  FDataSet.CheckInactive();
  FPrefetchedFields = names;
}

void TSmartFetch::Push() {
  TCRRecordSet* const data = FDataSet.RecordSet();
  if (!data) return;
  data->OnFetchKeys = nullptr;
  data->OnFetchRecord = nullptr;
  if (!FEnabled) return;
  data->OnFetchKeys = [this] { FetchKeys(); };
  data->OnFetchRecord = [this](TItemHeader& item) { FetchRecords(item); };
}

void TSmartFetch::CheckNotEnabled(const char16_t* operation) const {
  if (FEnabled) DatabaseError(Format(u"%s can't be called in the SmartFetch mode", operation), &FDataSet);
}

// --- The first part

// Opens a query beside the dataset's, with its parameters.
TCustomDADataSet& TSmartFetch::Statement(const String& sql) {
  TCustomDADataSet& statement = FDataSet.Updater().GetStatement(TStatementType::stQuery);
  statement.MonitorSuppressed = false;
  statement.SetFetchRows(FDataSet.FetchRows());
  if (Trim(statement.SQL().Text()) != sql) statement.Statement().SetSQLText(sql, false, true);
  statement.Params().AssignValues(FDataSet.Params());
  return statement;
}

void TSmartFetch::FetchKeys() {
  TCRRecordSet& data = *FDataSet.RecordSet();
  FWhole.clear();
  FGone.clear();
  TFieldDescArray fields = data.GetKeyFieldDescs();
  const bool hasKey = !fields.empty();
  for (TFieldDesc* field : data.ParseFieldNames(FPrefetchedFields, true))
    if (std::find(fields.begin(), fields.end(), field) == fields.end()) fields.push_back(field);
  const String sql =
      Trim(Trim(SQLGetKeyValues).empty() ? FDataSet.Service()->SQLGenerator().GenerateKeysSQL(fields)
                                         : SQLGetKeyValues);
  if (sql.empty()) throw ESmartFetchError(u"Only SELECT statement is allowed");
  if (!hasKey) throw ESmartFetchError(u"Key fields not found");

  TCustomDADataSet& rows = Statement(sql);
  rows.SetUniDirectional(true);
  const Finally end([&] {
    Quietly([&] { rows.Close(); });
    Quietly([&] { rows.SetUniDirectional(false); });
  });
  rows.Open();
  for (TFieldDesc* field : data.Fields()) static_cast<TCRFieldDesc*>(field)->InFirstPart = false;
  std::vector<std::pair<TFieldDesc*, TFieldDesc*>> columns;
  for (TFieldDesc* column : rows.RecordSet()->Fields()) {
    if (column->Hidden || column->HasParent()) continue;
    TFieldDesc* const field = data.FindField(column->Name());
    if (!field) throw ESmartFetchError(u"Key fields not found");
    static_cast<TCRFieldDesc*>(field)->InFirstPart = true;
    columns.emplace_back(field, column);
  }
  for (const TFieldDesc* key : data.GetKeyFieldDescs())
    if (!static_cast<const TCRFieldDesc*>(key)->InFirstPart) throw ESmartFetchError(u"Key fields not found");
  for (; !rows.Eof(); rows.Next()) {
    uint8_t* const record = data.AddPartialRecord();
    for (const auto& [field, column] : columns)
      data.TakeField(field, record, *rows.RecordSet(), column, rows.GetActiveRecBuf());
  }
}

// --- The rest

// The record, those behind it and those in front of it, as far as the rest of them is still to come.
std::vector<TItemHeader*> TSmartFetch::PartialRecordsAt(TItemHeader& item) const {
  const TCRRecordSet& data = *FDataSet.RecordSet();
  const auto most = static_cast<size_t>(FDataSet.FetchRows());
  std::vector<TItemHeader*> items;
  const auto isDue = [&](TItemHeader* i) {
    return i && items.size() < most && data.IsPartial(i->Record()) &&
           std::find(FGone.begin(), FGone.end(), i) == FGone.end();
  };
  for (TItemHeader* i = &item; isDue(i); i = i->Next) items.push_back(i);
  for (TItemHeader* i = item.Prev; isDue(i); i = i->Prev) items.insert(items.begin(), i);
  return items;
}

void TSmartFetch::DropWholeRecords() {
  TCRRecordSet& data = *FDataSet.RecordSet();
  // Of a partial record the buffer shares only what stays.
  if (FDataSet.HasRecord() && !data.IsPartial(FDataSet.ActiveBuffer())) data.OnDropValues();
  for (TItemHeader* i : std::exchange(FWhole, {}))
    if (data.HoldsItem(i) && i->Status == usUnmodified) data.DropFields(*i);
}

void TSmartFetch::FetchRecords(TItemHeader& item) {
  TCRRecordSet& data = *FDataSet.RecordSet();
  std::vector<TItemHeader*> items = PartialRecordsAt(item);
  if (items.empty()) return;

  std::vector<uint8_t*> records;
  for (TItemHeader* i : items) records.push_back(i->Record());
  TDAParamsInfo params;
  TCustomDADataSet& rows =
      Statement(Trim(FDataSet.Service()->SQLGenerator().GenerateRecordsSQL(records, params)));
  FDataSet.Updater().AssignRecordKeys(rows.Params(), params, records);
  const Finally end([&] { Quietly([&] { rows.Close(); }); });
  rows.Open();

  TCRRecordSet& source = *rows.RecordSet();
  const auto isColumn = [](const TFieldDesc* field) {
    return field->FieldDescKind == fdkData && !field->HasParent();
  };
  for (const TFieldDesc* field : data.Fields())
    if (isColumn(field) && (field->FieldNo > source.Fields().Count() ||
                            !AnsiSameText(source.Fields()[field->FieldNo - 1]->Name(), field->Name())))
      throw ESmartFetchError(u"Fields of received result set do not correspond to fields of source dataset");

  if (!FDataSet.SharesValues()) DropWholeRecords();  // else they go the next time

  std::vector<TItemHeader*> fetched;
  const TFieldDescArray keys = data.GetKeyFieldDescs();
  for (; !rows.Eof(); rows.Next()) {
    uint8_t* const row = rows.GetActiveRecBuf();
    const auto found = std::find_if(items.begin(), items.end(), [&](TItemHeader* i) {
      return i && std::all_of(keys.begin(), keys.end(), [&](const TFieldDesc* key) {
               return data.SameValue(key, i->Record(), source, source.Fields()[key->FieldNo - 1], row);
             });
    });
    if (found == items.end()) continue;
    TItemHeader* const whole = std::exchange(*found, nullptr);
    data.SetWhole(*whole);
    for (TFieldDesc* field : data.Fields())  // what came with the keys may be what the records are sorted by
      if (isColumn(field) && !static_cast<TCRFieldDesc*>(field)->InFirstPart)
        data.TakeField(field, whole->Record(), source, source.Fields()[field->FieldNo - 1], row);
    fetched.push_back(whole);
  }
  for (TItemHeader* i : items)
    if (i) FGone.push_back(i);
  if (FLiveBlock) FWhole.insert(FWhole.end(), fetched.begin(), fetched.end());
  rows.Close();  // the calculation may look up records that need the statement
  for (TItemHeader* i : fetched) data.RecalcItems(i, i);
}

void TSmartFetch::RemoveGone() {
  TCRRecordSet& data = *FDataSet.RecordSet();
  TItemHeader* current = data.CurrentItem();
  for (TItemHeader* item : std::exchange(FGone, {})) {
    if (!data.HoldsItem(item)) continue;
    data.SetCurrentItem(item);
    data.RemoveRecord();
    if (item == current) current = data.CurrentItem();  // its neighbour
  }
  data.SetCurrentItem(current);
}

// Where the user reads, and only there, records may leave the dataset.
void TSmartFetch::CompleteCurrent(const TField& field) {
  TCRRecordSet& data = *FDataSet.RecordSet();
  if (!FDataSet.HasRecord() || !data.IsPartial(FDataSet.ActiveBuffer())) return;
  const auto* const desc = static_cast<const TCRFieldDesc*>(FDataSet.GetFieldDescByNo(field.FieldNo()));
  if (!desc || (desc->InFirstPart && !FPrefetchedFields.empty())) return;
  while (FDataSet.HasRecord() && data.IsPartial(FDataSet.ActiveBuffer())) {
    FDataSet.UpdateCursorPos();
    TItemHeader* const item = data.ItemOf(FDataSet.ActiveBuffer());
    if (!item) throw ESmartFetchError(u"Record is not found");
    if (data.IsPartial(item->Record())) FetchRecords(*item);
    if (!FGone.empty()) RemoveGone();
    if (data.HoldsItem(item)) return FDataSet.TakeStoredRecord(*item);
    FDataSet.CursorPosChanged();
    FDataSet.Resync();
  }
}

}  // namespace tervak

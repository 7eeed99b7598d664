// TDADataSetUpdater: values of the record on their way to a statement's parameters, and back.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "tervak/common/memory.h"
#include "tervak/common/variant_equal.h"
#include "tervak/components/access_utils.h"
#include "tervak/components/updater.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

using T = TStatementType;

// --- To the parameters

// The name of a parameter in a batch begins with "P_", the number of its statement and "_".
static String NameInStatement(String name, bool isCollected) {
  if (isCollected) name.erase(0, name.find(u'_', 2) + 1);
  return name;
}

void TDADataSetUpdater::SetParams(TRequest& request, TDAParams& params) {
  for (int i = 0; i < static_cast<int>(params.Count()); ++i) SetParam(request, params[i]);
}

void TDADataSetUpdater::SetParam(const TRequest& request, TDAParam& param) {
  String name = FDADataSet.GetSQLInfo().UnQuote(param.Name);
  const auto info = std::find_if(request.Params.begin(), request.Params.end(),
                                 [&](const TDAParamInfo& p) { return AnsiSameText(p.ParamName, name); });
  if (info != request.Params.end()) {
    param.ParamType = info->ParamType;
    AssignField(request, param, *info->Field, info->Old);
    return;
  }
  const auto takeOwn = [&] {  // the parameter that the dataset itself has of that name
    const TDAParam* const own = FDADataSet.FindParam(name);
    if (own) param.Assign(*own);
    return own != nullptr;
  };
  if (request.IsOwn) param.ParamType = ptUnknown;
  name = NameInStatement(std::move(name), request.IsCollected);

  // In a generated text these belong to the dataset's query.
  if (!request.IsGenerated || !takeOwn()) {
    const TFieldOfParam field = FindField(name);
    if (field.Field)
      AssignField(request, param, *field.Field, field.Old);
    else if (field.Master)
      param.AssignFieldValue(*field.Master, field.Old ? field.Master->OldValue() : field.Master->Value());
    else if (!takeOwn() && !FDADataSet.BeforeUpdateExecute && param.ParamType != ptOutput &&
             param.ParamType != ptResult)
      DatabaseError(Format(u"Not found field corresponding parameter %s", param.Name), &FDADataSet);
  }
  if (param.ParamType == ptUnknown) SetDefaultParamType(param);
}

TDADataSetUpdater::TFieldOfParam TDADataSetUpdater::FindField(const String& paramName) const {
  TFieldDescs& fields = RecordSet().Fields();
  TFieldOfParam result;
  StringView name = paramName;
  if (StartsWithText(name, u"OLD_")) {
    result.Old = true;
    name.remove_prefix(4);
  }
  TDataSource* const source = FDADataSet.MasterSource();
  TDataSet* const master =
      source && source->DataSet() && source->DataSet()->Active() ? source->DataSet() : nullptr;
  const bool isMaster = master && StartsWithText(name, u"MAS_");
  if (isMaster) name.remove_prefix(4);
  if (result.Old || isMaster)
    if (TFieldDesc* const whole = fields.FindField(paramName))
      return {whole};  // a field may be called like that
  if (isMaster) {
    result.Master = master->FindField(name);
    return result;
  }
  const std::optional<int> number =
      !name.empty() && name[0] >= u'0' && name[0] <= u'9' ? TryStrToInt(name) : std::nullopt;
  if (number) result.Field = FDADataSet.GetFieldDescByNo(*number);
  if (!result.Field) result.Field = fields.FindField(name);
  return result;
}

void TDADataSetUpdater::AssignRecordKeys(TDAParams& params, const TDAParamsInfo& info,
                                         const std::vector<uint8_t*>& records) {
  for (const TDAParamInfo& key : info) {  // their names begin with "P_", the number of the record and "_"
    const auto record =
        static_cast<size_t>(StrToInt(key.ParamName.substr(2, key.ParamName.find(u'_', 2) - 2)));
    TDAParam& param = params.ParamByName(key.ParamName);
    param.ParamType = ptInput;
    AssignValue(param, *key.Field, records.at(record), true);
  }
}

void TDADataSetUpdater::AssignField(const TRequest& request, TDAParam& param, TFieldDesc& field,
                                    bool oldValue) {
  uint8_t* const record = oldValue ? FDADataSet.GetOldRecBuf() : FDADataSet.GetNewRecBuf();
  // A new value is written encrypted, a condition looks for what is there.
  const bool writes = !oldValue && (request.Types.Has(T::stInsert) || request.Types.Has(T::stUpdate));
  if (writes && record) RecordSet().SetEncrypted(&field, record, true);
  AssignValue(param, field, record, oldValue);
}

void TDADataSetUpdater::AssignValue(TDAParam& param, TFieldDesc& field, uint8_t* record, bool oldValue) {
  TCRRecordSet& data = RecordSet();
  TFieldType type = FDADataSet.GetFieldTypeMap().GetFieldType(field.DataType());
  if (type == ftString && field.Fixed) type = ftFixedChar;
  if (type == ftWideString && field.Fixed) type = ftFixedWideChar;
  if (type == ftMemo && field.Length > 255) type = ftString;
  if (type == ftWideMemo && field.Length > 255) type = ftWideString;
  param.SetDataType(type);
  param.SubDataType = field.SubDataType() ? field.SubDataType() : field.DataType();
  param.National = static_cast<TCRFieldDesc&>(field).National;
  param.Size = field.Length;
  param.NumericScale = field.Scale;
  param.Bound = true;

  if (!record) return param.Clear();
  const bool returns = param.ParamType == ptOutput || param.ParamType == ptResult;  // TakeParams decrypts it
  param.Encryptor =
      data.IsEncrypted(&field, record) && !returns ? data.Encryptor()->GetEncryptMethod() : nullptr;
  const TCRRecordSet::TExactValue exact =
      returns ? TCRRecordSet::TExactValue() : data.GetExactValue(&field, record);
  if (!exact.Text.empty()) {
    param.SetDataType(FDADataSet.GetFieldTypeMap().GetFieldType(exact.DataType));
    return param.SetValue(exact.Text);
  }
  if (!param.IsObject()) {
    const Variant value = data.GetFieldAsVariant(&field, record);
    return value.IsClear() ? param.Clear() : param.SetValue(value);
  }
  TSharedObject* object = data.GetFieldObject(&field, record);
  auto* const blob = dynamic_cast<TBlob*>(object);
  if (returns && !blob) {  // an object of its own: the record's is on its way to the server
    const RecBufHolder fresh(data);
    data.InitRecord(fresh);
    data.CreateComplexField(fresh, &field);
    param.SetParamObject(data.GetFieldObject(&field, fresh));
    return data.FreeComplexField(fresh, &field);
  }
  Ref<TBlob> old;
  if (oldValue && blob && blob->HasRollback()) {
    old = blob->Clone(true);
    object = old.Get();
  }
  param.SetParamObject(object);
  if (!blob) param.SetObjectNull(data.GetNull(&field, record));
}

// --- From output parameters

uint8_t* TDADataSetUpdater::ChangedRecord() const {
  const TDataSetState state = FDADataSet.State();
  const bool changes = FDADataSet.InCacheProcessing() || state == dsEdit || state == dsInsert;
  return changes ? FDADataSet.GetNewRecBuf() : nullptr;
}

void TDADataSetUpdater::SetIdentityField(const Variant& value) {
  uint8_t* const record = ChangedRecord();
  TFieldDesc* const field = RecordSet().IdentityField();
  if (!field) RecordSet().SentIdentity = value.ToString();
  if (!field || !record) return;
  RecordSet().PutFieldAsVariant(field, record, value, true);
  FDADataSet.GetCalcFields(record);
}

TFieldDesc* TDADataSetUpdater::FieldToTake(const TRequest& request, const TDAParam& param) const {
  if (param.ParamType == ptUnknown || param.ParamType == ptInput) return nullptr;
  const String name = FDADataSet.GetSQLInfo().UnQuote(param.Name);
  for (const TDAParamInfo& info : request.Params)
    if (info.Field && AnsiSameText(info.ParamName, name)) return info.Field;
  const TFieldOfParam found = FindField(NameInStatement(name, request.IsCollected));
  return found.Old ? nullptr : found.Field;
}

void TDADataSetUpdater::TakeParams(const TRequest& request, TDAParams& params) {
  uint8_t* const record = ChangedRecord();
  if (!record) return;
  bool taken = false;
  for (int i = 0; i < static_cast<int>(params.Count()); ++i) {
    TFieldDesc* const field = FieldToTake(request, params[i]);
    if (!field) continue;
    TakeParam(params[i], *field, record);
    taken = true;
  }
  if (taken) FDADataSet.GetCalcFields(record);
}

void TDADataSetUpdater::TakeParam(TDAParam& param, TFieldDesc& field, uint8_t* record) {
  TCRRecordSet& data = RecordSet();
  if (param.IsObject()) {
    PutObject(field, record, param.GetNativeParamObject(param.GetParamObject()), param.IsNull());
  } else {
    const Variant value = param.IsNull() ? Variant::Null() : param.Value();
    if (!VarEqual(value, data.GetFieldAsVariant(&field, record)))
      data.PutFieldAsVariant(&field, record, value, true);
  }
  data.DecryptField(&field, record);
}

void TDADataSetUpdater::TakeBatchParams(TDAParams& params) {
  for (auto it = FBatchReturns.begin(); it != FBatchReturns.end();) {
    const auto end = std::find_if(it, FBatchReturns.end(), [&](const TBatchReturn& other) {
      return other.Record.Item != it->Record.Item;
    });
    RecordSet().CompleteSent(it->Record, [&](uint8_t* record) {
      for (auto value = it; value != end; ++value) TakeParam(params[value->Param], *value->Field, record);
      RecordSet().RecalcRecord(record);
    });
    it = end;
  }
}

// --- From a row that was read

// A record keeps its blobs, which others may hold, and takes only their values; of other objects it takes the
// object.
void TDADataSetUpdater::PutObject(TFieldDesc& field, uint8_t* record, TSharedObject* object, bool isNull) {
  TCRRecordSet& data = RecordSet();
  TSharedObject* const present = data.GetFieldObject(&field, record);
  if (object && object == present) return;
  auto* const blob = field.IsBlob() ? dynamic_cast<TBlob*>(present) : nullptr;
  std::optional<RollbackPause> pause;
  const bool isEdited = record == ChangedRecord() && !FDADataSet.InCacheProcessing();
  if (blob && !isEdited) pause.emplace(*blob);  // there is no edit that could be cancelled
  if (isNull || !object) return data.SetNull(&field, record, true);
  if (field.IsBlob()) {
    auto& from = dynamic_cast<TBlob&>(*object);
    auto& to = dynamic_cast<TBlob&>(*present);
    from.KeepValue();
    to.Clear();
    to.SetData(from.Data());
  } else {
    Marshal::WritePtr(record, field.DataOffset, Ref(object).Detach());
    if (present) present->Release();
  }
  data.SetNull(&field, record, false);
}

// `record` holds its own counts of the values in it, but for blobs.
void TDADataSetUpdater::CopyRow(const TRequest& request, uint8_t* record) {
  TCRRecordSet& data = RecordSet();
  TCRRecordSet& rows = *request.Rows->RecordSet();
  uint8_t* const row = request.Rows->GetActiveRecBuf();
  const bool isPartial = data.IsPartial(record);
  // What the user has changed in a record that is being posted is newer than what a lock has read.
  uint8_t* const edited = request.Types.Has(T::stRefresh) ? nullptr : ChangedRecord();
  uint8_t* const old = edited ? FDADataSet.GetOldRecBuf() : nullptr;
  for (TFieldDesc* column : rows.Fields()) {
    // The fields of objects come with their column, whose name they may have.
    const bool isColumn = !column->Hidden && !column->HasParent();
    TFieldDesc* const field = isColumn ? Generator().FieldOfColumn(column->Name()) : nullptr;
    if (!field || field->FieldDescKind != fdkData || field->HasParent()) continue;
    if (isPartial && !static_cast<TCRFieldDesc*>(field)->InFirstPart) continue;  // the rest is still to come
    if (edited) {
      if (Generator().IsFieldModified(*field, old, edited)) continue;
      FReadByLock.push_back(field);
    }
    if (field->IsBlob() && column->IsBlob()) {
      PutObject(*field, record, rows.GetFieldObject(column, row), rows.GetNull(column, row));
      data.SetEncrypted(field, record, rows.IsEncrypted(column, row));
    } else {
      data.TakeField(field, record, rows, column, row);
    }
  }
}

// A post was refused, and its lock is gone. What that had read would pass for changes of the user's at the next
// post, and be written over what others store until then.
void TDADataSetUpdater::ForgetLockedValues() {
  uint8_t* const record = ChangedRecord();
  uint8_t* const old = FDADataSet.GetOldRecBuf();
  if (FReadByLock.empty() || !record || !old) return;
  TCRRecordSet& data = RecordSet();
  for (TFieldDesc* field : std::exchange(FReadByLock, {})) {
    if (field->IsBlob()) {
      TBlob& blob = *data.GetBlob(field, record);
      if (blob.HasRollback()) {
        data.SetNull(field, record, data.GetNull(field, old));
        blob.Cancel();
      } else {  // it was null, of which no copy is kept
        const RollbackPause pause(blob);
        data.SetNull(field, record, true);
      }
    } else {
      data.TakeField(field, record, data, field, old);
    }
  }
  FDADataSet.GetCalcFields(record);
}

static bool ValuesEqual(const Variant& a, const Variant& b) {
  if (VarEqual(a, b)) return true;
  if (a.Type() != b.Type()) return false;
  constexpr double kMillisecond = 1.15e-08;  // of a day
  if (a.Type() == varDate) return std::fabs(a.ToDate() - b.ToDate()) < kMillisecond;
  if (a.Type() == varSQLTimeStamp) return std::fabs(Variant(a).ToDate() - Variant(b).ToDate()) < kMillisecond;
  if (a.Type() != varDouble) return false;
  const double x = a.ToDouble(), y = b.ToDouble();
  return std::fabs(x - y) <= std::max(std::min(std::fabs(x), std::fabs(y)) * 1e-12, 1e-12);
}

void TDADataSetUpdater::CompareRow(TCustomDADataSet& row) {
  TCRRecordSet& data = RecordSet();
  TCRRecordSet& rows = *row.RecordSet();
  uint8_t* const known = FDADataSet.GetOldRecBuf();
  for (TFieldDesc* column : rows.Fields()) {
    const bool isColumn = !column->Hidden && !column->HasParent();
    TFieldDesc* const field = isColumn ? Generator().FieldOfColumn(column->Name()) : nullptr;
    if (!field || field->FieldDescKind != fdkData || field->HasParent() || field->IsSharedObject()) continue;
    uint8_t* const now = row.GetActiveRecBuf();
    if (!ValuesEqual(rows.GetFieldAsVariant(column, now), data.GetFieldAsVariant(field, known)) ||
        rows.GetExactValue(column, now).Text != data.GetExactValue(field, known).Text)
      DatabaseError(u"Record was changed by another user", &FDADataSet);
  }
}

void TDADataSetUpdater::TakeResult(const TRequest& request) {
  if (request.Rows->IsEmpty()) return;
  if (!request.Types.Has(T::stRefresh) && !request.Types.Has(T::stRefreshQuick)) {  // a lock
    if (FDADataSet.CheckMode == cmNone || FDADataSet.RefreshOptions & roBeforeEdit) return;
    if (FDADataSet.CheckMode == cmException) return CompareRow(*request.Rows);
  }
  if (uint8_t* const record = ChangedRecord()) {
    CopyRow(request, record);
    return FDADataSet.GetCalcFields(record);
  }
  TCRRecordSet& data = RecordSet();
  FDADataSet.UpdateCursorPos();
  TItemHeader* const item = data.CurrentItem();
  if (!item) return;
  const RecBufHolder record(data);
  std::memcpy(record, item->Record(), static_cast<size_t>(data.DataSize()));
  data.AddRefComplexFields(record);
  try {
    CopyRow(request, record);
    if (!data.IsPartial(record)) data.RecalcRecord(record);
  } catch (...) {
    data.FreeComplexFields(record, true);
    throw;
  }
  data.RefreshRecord(record);
  FDADataSet.TakeStoredRecord(*item);
}

// --- From many rows

static String KeyNames(TCRRecordSet& data) {
  String names;
  for (const TFieldDesc* key : data.GetKeyFieldDescs()) Separated(names, u";") += key->Name();
  return names;
}

// Moves a dataset to the record that has the keys of another one's row. Keys that are too long for the
// program's types may look alike there.
static bool LocateRow(TCustomDADataSet& in, const String& names, TCustomDADataSet& of) {
  if (!in.Locate(names, of.FieldValues(names))) return false;
  TCRRecordSet &data = *in.RecordSet(), &rows = *of.RecordSet();
  const TFieldDescArray keys = data.ParseFieldNames(names, true), sought = rows.ParseFieldNames(names, true);
  const auto isSame = [&] {
    for (size_t i = 0; i < keys.size(); ++i)
      if (!data.SameValue(keys[i], in.GetActiveRecBuf(), rows, sought[i], of.GetActiveRecBuf())) return false;
    return true;
  };
  if (isSame()) return true;
  for (in.First(); !in.Eof(); in.Next())
    if (isSame()) return true;
  return false;
}

void TDADataSetUpdater::RefreshQuick(bool checkDeleted) {
  const TImplicitUse use = FDADataSet.BeginUse();
  const String names = KeyNames(RecordSet());
  if (names.empty()) DatabaseError(u"Unique key fields required", &FDADataSet);
  FDADataSet.CheckBrowseMode();
  if (!RecordSet().GetUpdatingTableInfo()) return;

  const ScopedValue strict(FDADataSet.Options.StrictUpdate, false);  // and the next two would hinder
  const bool filtered = FDADataSet.Filtered();
  FDADataSet.DisableControls();
  const Finally resume([&] {
    Quietly([&] { FDADataSet.SetFiltered(filtered); });
    FDADataSet.EnableControls();
  });
  FDADataSet.SetFiltered(false);
  if (FDADataSet.IsEmpty()) return;
  const Variant key = FDADataSet.FieldValues(names);
  FDADataSet.FRowsAffected = 0;
  if (checkDeleted) {
    PerformSQL({}, T::stRefreshCheckDeleted);
    FDADataSet.Locate(names, key);  // that went through all records
  }
  if (!FDADataSet.IsEmpty()) PerformSQL({}, T::stRefreshQuick);
  if (!FDADataSet.Locate(names, key)) FDADataSet.First();
}

void TDADataSetUpdater::RemoveDeleted(TCustomDADataSet& rows) {
  const String names = KeyNames(RecordSet());
  rows.SetIndexFieldNames(names);
  for (FDADataSet.First(); !FDADataSet.Eof();) {
    if (LocateRow(rows, names, FDADataSet)) {
      FDADataSet.Next();
      continue;
    }
    FDADataSet.UpdateCursorPos();
    RecordSet().RemoveRecord();
    ++FDADataSet.FRowsAffected;
    FDADataSet.CursorPosChanged();
    FDADataSet.Resync();
  }
  rows.SetIndexFieldNames({});
}

void TDADataSetUpdater::TakeRows(const TRequest& request) {
  TCRRecordSet& data = RecordSet();
  TCustomDADataSet& rows = *request.Rows;
  const String names = KeyNames(data);
  for (; !rows.Eof(); rows.Next()) {
    if (!LocateRow(FDADataSet, names, rows)) {
      const bool localUpdate = FDADataSet.LocalUpdate();
      const Finally restore([&] { FDADataSet.SetLocalUpdate(localUpdate); });
      FDADataSet.SetLocalUpdate(true);  // the record is in the database already
      const RecBufHolder record(data);
      data.InitRecord(record);
      data.CreateComplexFields(record, true);
      data.AppendRecord(record);
      FDADataSet.CursorPosChanged();
      FDADataSet.Resync();
    }
    TakeResult(request);
  }
  data.SortItems();
  FDADataSet.CursorPosChanged();
  FDADataSet.Resync();
}

}  // namespace tervak

// TMemDataSet: edits, and cached updates on their way to the updater.
#include <algorithm>

#include "tervak/recordstore/mem_data_set.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Edits

void TMemDataSet::InternalInsert() { FInsertPending = true; }

void TMemDataSet::InternalEdit() {
  uint8_t* const buffer = ActiveBuffer();
  if (InfoOf(buffer).HoldsReferences) {  // to values that its record may have dropped
    const RecBufHolder record(*FData);
    FData->CopyCurrentRecord(record);  // raises behind the last one of a one-way query
    ReleaseRecBuf(buffer, true);
    std::copy_n(static_cast<uint8_t*>(record), FData->DataSize(), buffer);
  }
  FEditPending = true;  // from here on: what is dropped to complete the record is none of the buffer's
  try {
    FData->EditRecord(buffer);
  } catch (...) {
    FEditPending = false;
    throw;
  }
}

void TMemDataSet::InternalDelete() {
  if (!CanModify()) DatabaseError(u"Cannot modify a read-only dataset", this);
  FData->DeleteRecord();
  ClearBuffers();  // their record has ended, and its values with it
  EndEdit();
}

void TMemDataSet::EndEdit() {
  FInsertPending = FEditPending = false;
  for (TField* field : Fields())
    if (field->IsBlob()) static_cast<TBlobField*>(field)->Modified = false;
}

void TMemDataSet::InternalPost() {
  if (State() == dsBrowse || !(FInsertPending || FEditPending)) return;
  TDataSet::InternalPost();
  FData->CheckRecordConstraints(ActiveBuffer(), FData->Constraints);
  FData->CheckRecordConstraints(ActiveBuffer(), FData->FieldConstraints);
  if (FData->HasBlobFields()) {
    for (TField* field : Fields()) {
      const TFieldDesc* desc = field->IsBlob() ? GetFieldDescByNo(field->FieldNo()) : nullptr;
      if (!desc || !desc->IsBlob()) continue;
      const TBlob* blob = FData->GetBlob(desc, ActiveBuffer());
      if (blob && blob->HasRollback()) static_cast<TBlobField*>(field)->Modified = true;
    }
  }
  if (State() == dsEdit)
    FData->PostRecord(ActiveBuffer());
  else
    FData->InsertRecord(ActiveBuffer());
  EndEdit();
}

void TMemDataSet::InternalCancel() {
  const bool editing = FEditPending && State() == dsEdit;
  if (editing)
    FData->CancelRecord(ActiveBuffer());
  else if (FInsertPending && State() == dsInsert)
    FData->FreeComplexFields(ActiveBuffer(), true);
  EndEdit();
  if (const TMemData* const mem = MemData(); editing && mem->CurrentItem())
    TakeStoredRecord(*mem->CurrentItem());
}

void TMemDataSet::DoOnNewRecord() {
  SetDefaultExpressionValues();
  TDataSet::DoOnNewRecord();
  for (const auto& [master, detail] : LinkedFields())
    if (detail && !detail->ReadOnly) detail->Assign(*master);
}

void TMemDataSet::SetDefaultExpressionValues() {
  const ScopedValue setting(FSettingDefaults, true);
  for (TField* field : Fields())
    if (!field->DefaultExpression.empty())
      field->SetAsString(DataSetSettings.ConvertDefaultValues ? field->DefaultExpression
                                                              : DequotedStr(field->DefaultExpression));
}

TUpdateStatus TMemDataSet::UpdateStatus() {
  if (!FCachedUpdates || !HasRecord()) return usUnmodified;
  return InfoOf(State() == dsCalcFields ? CalcBuffer() : ActiveBuffer()).UpdateStatus;
}

// --- To the updater

namespace {

class KeepModified {  // updaters write values back, which is no change by the user
 public:
  explicit KeepModified(TDataSet& dataSet) : FDataSet(dataSet), FModified(dataSet.Modified()) {}
  ~KeepModified() { FDataSet.SetModified(FModified); }

 private:
  TDataSet& FDataSet;
  bool FModified;
};

}  // namespace

void TMemDataSet::PerformHook(bool (TDataSetUpdater::*operation)()) {
  if (FLocalUpdate || !FService || !FService->Updater()) return;
  const InUse use(*this);
  KeepModified keep(*this);
  (FService->Updater()->*operation)();
}

TUpdateAction TMemDataSet::ApplyOneRecord(TDataSetUpdater& updater, TUpdateKind kind, bool isLast) {
  if (OnUpdateRecord) {
    TUpdateAction action = uaFail;
    const StillOpen open(*this);
    OnUpdateRecord(*this, kind, action);
    open.Check();
    if (action == uaAbort) Abort();
    if (action == uaFail && !DataSetSettings.ReturnFailedUpdates) throw EDatabaseError(u"Update failed");
    if (action != uaDefault) return action;
  }
  if (kind == ukModify)
    updater.PerformUpdate();
  else if (kind == ukInsert)
    updater.PerformAppend();
  else
    updater.PerformDelete();
  if (updater.IsBatchUpdate()) {
    if (!updater.NeedFlushBatch() && !isLast) return uaBatched;
    if (TMemData* mem = MemData()) mem->BatchSent();
    updater.FlushBatch();
  }
  return uaApplied;
}

void TMemDataSet::DoApplyRecord(TUpdateKind kind, TUpdateAction& action, bool isLast) {
  action = uaFail;
  if (!FService || !FService->Updater()) return;
  const InUse use(*this);
  KeepModified keep(*this);
  try {
    action = ApplyOneRecord(*FService->Updater(), kind, isLast);
  } catch (const EDatabaseError& error) {
    if (!OnUpdateError) throw;
    OnUpdateError(*this, error, kind, action);
    if (action == uaFail) throw;
    if (action == uaAbort) Abort();
  }
}

// --- Cached updates

class TMemDataSet::CacheBuffers {
 public:
  explicit CacheBuffers(TMemDataSet& dataSet) : FDataSet(dataSet) {
    dataSet.FNewCacheRecBuf = dataSet.AllocRecordBuffer();
    dataSet.FOldCacheRecBuf = dataSet.AllocRecordBuffer();
    dataSet.FData->SetCacheRecBuf(dataSet.FNewCacheRecBuf, dataSet.FOldCacheRecBuf);
  }
  ~CacheBuffers() {
    FDataSet.FData->SetCacheRecBuf(nullptr, nullptr);
    // They hold no references, and a handler may have given records another layout.
    delete[] std::exchange(FDataSet.FNewCacheRecBuf, nullptr);
    delete[] std::exchange(FDataSet.FOldCacheRecBuf, nullptr);
  }
  CacheBuffers(const CacheBuffers&) = delete;
  CacheBuffers& operator=(const CacheBuffers&) = delete;

 private:
  TMemDataSet& FDataSet;
};

// Every operation on the cached updates: the edit ends while the buffers still hold its values, and the
// store's cursor stands on the active record when the work begins.
template <class F>
void TMemDataSet::DoCachedOperation(void (TDataSet::*endEdit)(), F work) {
  CheckActive();
  if (!FCachedUpdates) DatabaseError(u"Not in cached update mode", this);
  (this->*endEdit)();
  CheckActive();
  ReleaseAllRecBufs();
  UpdateCursorPos();
  CursorPosChanged();
  const InUse use(*this);
  try {
    work();
    ClearBuffers();  // their record may have ended, and its values with it
  } catch (...) {
    ClearBuffers();
    Quietly([&] { Resync(); });
    throw;
  }
  Resync();
  if (Active() && !UpdatesPending()) MasterChanged(nullptr);  // which may have moved while they waited
}

// Lets the store hand changed records to the updater.
template <class F>
void TMemDataSet::ProcessCache(F work) {
  if (InCacheProcessing()) DatabaseError(u"Cached updates are being applied already", this);
  DoCachedOperation(&TDataSet::Post, [&] {
    const CacheBuffers buffers(*this);
    work();
  });
}

void TMemDataSet::ApplyUpdates(int kinds) {
  ProcessCache([&] { FData->ApplyUpdates(kinds); });
}

void TMemDataSet::CommitUpdates() {
  ProcessCache([&] { FData->CommitUpdates(); });
}

void TMemDataSet::CancelUpdates() {
  DoCachedOperation(&TDataSet::Cancel, [&] {
    ClearBuffers();
    FData->CancelUpdates();
  });
}

void TMemDataSet::RevertRecord() {
  if (State() == dsInsert) return Cancel();
  const TRecBookmark record = HasRecord() ? InfoOf(ActiveBuffer()).Bookmark : TRecBookmark();
  DoCachedOperation(&TDataSet::Cancel, [&] {
    ClearBuffers();
    FData->SetToBookmark(&record);  // at the end of the edit a filter may have hidden it
    FData->RevertRecord();
  });
}

TUpdateAction TMemDataSet::GetUpdateResult() {
  CheckActive();
  UpdateCursorPos();
  return FData->GetUpdateResult();
}

void TMemDataSet::SetCachedUpdates(bool value) {
  if (value == FCachedUpdates) return;
  CheckInactive();
  FCachedUpdates = value;
  FUpdateRecordTypes = UpdateKinds(usUnmodified, usModified, usInserted);
  if (FData) FData->SetCachedUpdates(value);
}

void TMemDataSet::SetLocalUpdate(bool value) {
  FLocalUpdate = value;
  if (FData) FData->LocalUpdate = value;
}

void TMemDataSet::SetUpdateRecordTypes(int types) {
  if (types == FUpdateRecordTypes) return;
  if (Active()) {
    CheckBrowseMode();
    UpdateCursorPos();
  }
  FUpdateRecordTypes = types;
  if (FData) FData->SetFilterItemTypes(types);
  if (Active()) Resync();
}

}  // namespace tervak

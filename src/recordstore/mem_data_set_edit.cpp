// TMemDataSet: edits, and cached updates on their way to the updater.
#include "recordstore/mem_data_set.h"

namespace tervak {

// --- Edits

void TMemDataSet::InternalInsert() { FInsertPending = true; }

void TMemDataSet::InternalEdit() {
  FEditPending = true;
  ReleaseRecBuf(ActiveBuffer(), true);
  FData->EditRecord(ActiveBuffer());
}

void TMemDataSet::InternalDelete() {
  if (!CanModify()) DatabaseError(u"Cannot modify a read-only dataset", this);
  ReleaseRecBuf(ActiveBuffer(), true);
  FData->DeleteRecord();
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
  const TDataSetState state = State();
  if (FEditPending && state == dsEdit)
    FData->CancelRecord(ActiveBuffer());
  else if (FInsertPending && state == dsInsert)
    FData->FreeComplexFields(ActiveBuffer(), true);
  EndEdit();
}

void TMemDataSet::DoOnNewRecord() {
  try {
    SetDefaultExpressionValues();
    TDataSet::DoOnNewRecord();
  } catch (...) {
    Quietly([&] { InternalCancel(); });
    throw;
  }
  if (!HasLocalMDFields() || !IsMasterActive()) return;
  size_t m = 0, d = 0;
  while (m < FMasterFields.size() && d < FDetailFields.size()) {
    TField* master = MasterSource()->DataSet()->FindField(ExtractFieldName(FMasterFields, m));
    TField* detail = FindField(ExtractFieldName(FDetailFields, d));
    if (master && detail && !detail->ReadOnly) detail->Assign(*master);
  }
}

void TMemDataSet::SetDefaultExpressionValues() {
  FSettingDefaults = true;
  try {
    for (TField* field : Fields())
      if (!field->DefaultExpression.empty()) field->SetAsString(DequotedStr(field->DefaultExpression));
  } catch (...) {
    FSettingDefaults = false;
    throw;
  }
  FSettingDefaults = false;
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
  KeepModified keep(*this);
  (FService->Updater()->*operation)();
}

void TMemDataSet::ApplyRecord() {
  PerformHook(State() == dsEdit ? &TDataSetUpdater::PerformUpdate : &TDataSetUpdater::PerformAppend);
}

TUpdateAction TMemDataSet::ApplyOneRecord(TDataSetUpdater& updater, TUpdateKind kind, bool isLast) {
  if (OnUpdateRecord) {
    TUpdateAction action = uaFail;
    OnUpdateRecord(*this, kind, action);
    if (action == uaAbort) Abort();
    if (action == uaFail) throw EDatabaseError(u"Update failed");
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
  KeepModified keep(*this);
  try {
    action = ApplyOneRecord(*FService->Updater(), kind, isLast);
  } catch (const EDatabaseError& error) {
    if (!OnUpdateError) throw;
    FData->SetInApplyUpdates(false);
    try {
      OnUpdateError(*this, error, kind, action);
    } catch (...) {
      FData->SetInApplyUpdates(true);
      throw;
    }
    FData->SetInApplyUpdates(true);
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
    FDataSet.FreeRecordBuffer(std::exchange(FDataSet.FNewCacheRecBuf, nullptr));
    FDataSet.FreeRecordBuffer(std::exchange(FDataSet.FOldCacheRecBuf, nullptr));
  }
  CacheBuffers(const CacheBuffers&) = delete;
  CacheBuffers& operator=(const CacheBuffers&) = delete;

 private:
  TMemDataSet& FDataSet;
};

void TMemDataSet::CheckCachedUpdates() {
  if (!FCachedUpdates) DatabaseError(u"Not in cached update mode", this);
}

void TMemDataSet::ApplyUpdates(int kinds) {
  CheckActive();
  CheckCachedUpdates();
  ReleaseAllRecBufs();
  if (State() != dsBrowse) Post();
  UpdateCursorPos();
  CursorPosChanged();
  try {
    CacheBuffers buffers(*this);
    FData->ApplyUpdates(kinds);
  } catch (...) {
    Quietly([&] { Resync(); });
    throw;
  }
  Resync();
}

void TMemDataSet::CommitUpdates() {
  CheckActive();
  CheckCachedUpdates();
  ReleaseAllRecBufs();
  UpdateCursorPos();
  CursorPosChanged();
  {
    CacheBuffers buffers(*this);
    FData->CommitUpdates();
  }
  Resync();
}

void TMemDataSet::CancelUpdates() {
  CheckActive();
  CheckCachedUpdates();
  ReleaseAllRecBufs();
  Cancel();
  UpdateCursorPos();
  CursorPosChanged();
  FData->CancelUpdates();
  Resync();
}

void TMemDataSet::RevertRecord() {
  CheckActive();
  CheckCachedUpdates();
  ReleaseRecBuf(ActiveBuffer(), true);
  Cancel();
  UpdateCursorPos();
  CursorPosChanged();
  FData->RevertRecord();
  Resync();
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

// TDADataSetUpdater: locks of records, and the transactions that hold them.
//
// A lock lives in a transaction: in the one that is there, behind a savepoint, or in one that is started for
// it. While cached changes wait, a pessimistic lock keeps a transaction or savepoint of its own around all of
// them.
#include "tervak/components/updater.h"

#include "tervak/components/dataset.h"

namespace tervak {

using T = TStatementType;

// --- The transaction

String TDADataSetUpdater::LockSavepoint(bool cached) const {
  return String(cached ? u"LOCK_CU_" : u"LOCK_").append(FDADataSet.Name()).substr(0, 30);
}

void TDADataSetUpdater::StartLock(bool cached) {
  TDATransaction* const transaction = FDADataSet.GetUsedUpdateTransaction();
  Assert(transaction != nullptr, "The dataset has no transaction");
  // Without auto-commit the session may be in a transaction that nobody has started here. Starting one would
  // end that.
  if (!transaction->Active() && !FDADataSet.UsedConnection()->AutoCommit() &&
      transaction->InternalTransaction())
    transaction->InternalTransaction()->DetectInTransaction(true);
  if (transaction->Active()) {
    transaction->Savepoint(LockSavepoint(cached));
    if (!FDADataSet.CachedUpdates())
      FLockState = lsSavepoint;
    else if (cached)
      FLockState = lsCachedSavepoint;
  } else {
    transaction->StartTransaction();
    FLockState = cached ? lsCachedStarted : lsStarted;
  }
  FLockTransaction = transaction;
}

// Never hides the error that was the reason.
void TDADataSetUpdater::EndLock(bool cached) {
  if (!FLockTransaction) return;
  TDATransaction& transaction = *FLockTransaction;
  Quietly([&] {
    if (FLockState == (cached ? lsCachedStarted : lsStarted)) {
      FLockState = lsSavepoint;
      transaction.Rollback();
    } else {
      if (cached) FLockState = lsSavepoint;
      transaction.RollbackToSavepoint(LockSavepoint(cached));
    }
  });
  if (!FDADataSet.CachedUpdates() || FLockState == lsSavepoint) FLockTransaction = nullptr;
}

void TDADataSetUpdater::EndLockOnPost(bool success) {
  if (!success && FDADataSet.LockMode == lmOptimistic) UnlockRecord();
  if (!FLockTransaction) return;
  const bool startedHere = FLockState == lsStarted || FLockState == lsCachedStarted;
  if (startedHere && FDADataSet.AutoCommit() && FDADataSet.UsedConnection()->AutoCommit()) {
    TDATransaction& transaction = *std::exchange(FLockTransaction, nullptr);
    FLockState = lsSavepoint;
    return transaction.Commit();
  }
  // What was posted stays, whatever becomes of a later lock.
  if (!FDADataSet.CachedUpdates()) FLockTransaction = nullptr;
}

// --- Locks of one record

void TDADataSetUpdater::LockRecord(TStatementTypes statements) {
  if (FDADataSet.IsEmpty()) return;
  FDADataSet.UpdateCursorPos();
  StartLock(false);
  try {
    PerformSQL({}, statements);
  } catch (...) {
    UnlockRecord();
    throw;
  }
}

void TDADataSetUpdater::UnlockRecord() { EndLock(false); }

// A record with a cached change is locked already, as is one that is being edited.
bool TDADataSetUpdater::IsLockNeeded(bool isEditing) {
  if (FDADataSet.LockMode != lmPessimistic) return false;
  if (!FDADataSet.CachedUpdates()) return !isEditing;
  return FDADataSet.GetUpdateResult() == uaApplied || FDADataSet.UpdateStatus() == usUnmodified;
}

// Whether the statement that locks a record also reads it.
bool TDADataSetUpdater::RefreshesByLock() {
  const String lock = AnsiUpperCase(Trim(GetUserSQL(T::stLock)));
  const bool readsItself = FDADataSet.RefreshOptions & roBeforeEdit &&
                           (!GetUserSQL(T::stRefresh).empty() || FDADataSet.Options.FullRefresh());
  return (lock.empty() || lock.starts_with(u"FOR")) && !readsItself;
}

void TDADataSetUpdater::PrepareEdit() {
  const bool isEditing = FDADataSet.State() == dsEdit;
  // A refresh would take back a change that still waits.
  const bool isChanged = FDADataSet.CachedUpdates() && FDADataSet.GetUpdateResult() != uaApplied &&
                         FDADataSet.UpdateStatus() != usUnmodified;
  const bool lock = IsLockNeeded(isEditing);
  bool refresh = FDADataSet.RefreshOptions & roBeforeEdit && !isChanged;
  if (refresh && !(lock && RefreshesByLock())) {
    RefreshRecord();
    refresh = false;
  }
  if (!lock) return;
  try {
    StartCachedLock();
    LockRecord(refresh ? T::stLock | T::stRefresh : TStatementTypes(T::stLock));
  } catch (...) {
    EndCachedLock();
    throw;
  }
}

void TDADataSetUpdater::PrepareDelete() {
  if (!IsLockNeeded(FDADataSet.State() == dsEdit)) return;
  try {
    StartCachedLock();
    LockRecord();
  } catch (...) {
    EndCachedLock();
    throw;
  }
}

void TDADataSetUpdater::UnlockOnCancel() {
  if (FDADataSet.LockMode != lmPessimistic || FDADataSet.State() == dsInsert) return;
  if (FDADataSet.CachedUpdates() && FDADataSet.GetUpdateResult() != uaApplied &&
      FDADataSet.UpdateStatus() != usUnmodified)
    return;  // its change still waits
  UnlockRecord();
  EndCachedLock();
}

// --- Locks for as long as cached changes wait

bool TDADataSetUpdater::HasCachedLocks() const {
  return FDADataSet.CachedUpdates() && FDADataSet.LockMode == lmPessimistic;
}

void TDADataSetUpdater::StartCachedLock() {
  if (HasCachedLocks() && !RecordSet().HasModifiedOrDeleted()) StartLock(true);
}

void TDADataSetUpdater::EndCachedLock() {
  if (HasCachedLocks() && !RecordSet().HasModifiedOrDeleted()) EndLock(true);
}

bool TDADataSetUpdater::PerformLock() {
  EndCachedLock();
  return true;
}

// Applying has ended the transaction, or goes on in it.
bool TDADataSetUpdater::PerformUnLock() {
  if (HasCachedLocks() && !RecordSet().HasModifiedOrDeleted()) {
    FLockTransaction = nullptr;
    FLockState = lsSavepoint;
  }
  return true;
}

bool TDADataSetUpdater::PerformRefreshRecord() {
  if (HasCachedLocks() && RecordSet().HasModifiedOrDeleted()) EndLock(true);
  return true;
}

}  // namespace tervak

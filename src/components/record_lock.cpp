// TDADataSetUpdater: locks of records, and the transactions that hold them.
//
// A lock lives in a transaction: in the one that is there, behind a savepoint, or in one that is started for
// it. It lasts until its edit ends, and while cached changes wait until they are applied or taken back. The end
// undoes nothing: others may have worked in the same transaction. One that was started for locks is committed
// when none is left in it, see TDATransaction::LockEnded.
#include "tervak/components/updater.h"

#include "tervak/components/dataset.h"

namespace tervak {

using T = TStatementType;

// --- One lock

String TDADataSetUpdater::LockSavepoint() const { return (u"LOCK_" + FDADataSet.Name()).substr(0, 30); }

bool TDADataSetUpdater::IsNewest(const TRecordLock& lock) const {
  const TCRConnection* const session = FDADataSet.UsedConnection()->InternalConnection();
  return lock.Calls && session && session->SessionCalls() == lock.Calls;
}

TDADataSetUpdater::TRecordLock TDADataSetUpdater::TakeLock(TStatementTypes statements) {
  const TCustomDAConnection& connection = *FDADataSet.UsedConnection();
  TDATransaction* const transaction = FDADataSet.GetUsedUpdateTransaction();
  Assert(transaction != nullptr, "The dataset has no transaction");
  const bool isStarted = transaction->StartForLock(!connection.AutoCommit() ||
                                                   (!FDADataSet.AutoCommit() && transaction->HasOpenWork()));
  if (!isStarted) transaction->Savepoint(LockSavepoint());
  FReadByLock.clear();
  TRecordLock lock;
  lock.Transaction = transaction->Locks().Begin();
  lock.HasSavepoint = !isStarted;
  lock.LostSessions = connection.LostSessions();
  try {
    const TCustomDADataSet::StillOpen open(FDADataSet);
    PerformSQL({}, statements);
    open.Check();
  } catch (...) {
    UndoLock(lock);
    throw;
  }
  if (const TCRConnection* const session = connection.InternalConnection())
    lock.Calls = session->SessionCalls();
  return lock;
}

// Together with what its dataset has done since. Never hides the error that was the reason.
void TDADataSetUpdater::UndoLock(TRecordLock& lock) {
  TDATransaction* const transaction = lock.Holder();
  lock.Transaction = nullptr;
  if (!transaction) return;
  Quietly([&] {
    if (!lock.HasSavepoint) return transaction->Rollback();
    transaction->RollbackToSavepoint(LockSavepoint());
    transaction->LockEnded(FDADataSet.UsedConnection()->AutoCommit());
  });
}

// Gives the record free at once, when that undoes nothing else.
void TDADataSetUpdater::FreeNewest(TRecordLock& lock) {
  if (!lock.Holder() || !lock.HasSavepoint || !IsNewest(lock)) return;
  lock.HasSavepoint = false;
  Quietly([&] { lock.Holder()->RollbackToSavepoint(LockSavepoint()); });
}

void TDADataSetUpdater::EndLock(TRecordLock lock) {
  TDATransaction* const transaction = lock.Holder();
  if (!transaction) return;
  const bool isAlone = !lock.HasSavepoint && IsNewest(lock);  // nothing else was done in the transaction
  const bool commits = FDADataSet.UsedConnection()->AutoCommit() && (FDADataSet.AutoCommit() || !FHasWritten);
  const bool isOver = commits && transaction->IsForLocks() && transaction->Locks().Count() == 1;
  if (!isOver) FreeNewest(lock);
  if (!lock.Holder()) return;  // the session went meanwhile
  lock.Transaction = nullptr;
  if (isAlone)
    Quietly([&] { transaction->LockEnded(true); });
  else
    transaction->LockEnded(commits);
}

// Others may have changed the record since, as its session went or the lock could not be had again.
bool TDADataSetUpdater::IsLockLost() const {
  return FLock.Transaction && !FLock.Holder() &&
         FDADataSet.UsedConnection()->LostSessions() != FLock.LostSessions;
}

// --- Locks of the dataset

void TDADataSetUpdater::LockRecord() {
  LockForEdit(T::stLock);
  FLock.Calls.reset();  // so that no end of an edit frees it in a transaction of the application's
}

void TDADataSetUpdater::LockForEdit(TStatementTypes statements) {
  if (FDADataSet.IsEmpty()) return;
  FDADataSet.UpdateCursorPos();
  const bool isFirst = !FLock.Holder();
  if (isFirst) FHasWritten = false;
  FLock = TakeLock(statements);
  FLock.IsFirst = isFirst;
}

void TDADataSetUpdater::UnlockRecord() { EndLock(std::exchange(FLock, {})); }

// A rollback took the lock of an edit that goes on. If it cannot be had now, the next post takes it, and looks
// whether others have changed the record.
void TDADataSetUpdater::LockAgain() {
  FLock = {};
  if (FDADataSet.State() != dsEdit) return;
  FLock.Transaction = std::make_shared<TDATransaction*>(nullptr);
  FLock.LostSessions = -1;  // which makes it a lost one
  if (FDADataSet.UsedConnection()->Connected()) Quietly([&] { FLock = TakeLock(T::stLock); });
}

void TDADataSetUpdater::UnlockOnPost() {
  const bool isHeld = FLock.Holder();
  try {
    UnlockRecord();
  } catch (...) {
    if (isHeld) LockAgain();  // the commit was refused, which has undone everything
    throw;
  }
}

// A record with a cached change is locked already, as is one that is being edited.
bool TDADataSetUpdater::IsLockNeeded(bool isEditing) {
  if (FDADataSet.LockMode != lmPessimistic) return false;
  return FDADataSet.CachedUpdates() ? !HasWaitingChange() : !isEditing;
}

bool TDADataSetUpdater::HasWaitingChange() {
  return FDADataSet.CachedUpdates() && FDADataSet.GetUpdateResult() != uaApplied &&
         FDADataSet.UpdateStatus() != usUnmodified;
}

// Whether the statement that locks a record also reads it.
bool TDADataSetUpdater::RefreshesByLock() {
  const String lock = AnsiUpperCase(Trim(GetUserSQL(T::stLock)));
  const bool readsItself = FDADataSet.RefreshOptions & roBeforeEdit &&
                           (!GetUserSQL(T::stRefresh).empty() || FDADataSet.Options.FullRefresh());
  return (lock.empty() || lock.starts_with(u"FOR")) && !readsItself;
}

void TDADataSetUpdater::PrepareEdit() {
  const bool lock = IsLockNeeded(FDADataSet.State() == dsEdit);
  // A refresh would take back a change that still waits.
  bool refresh = FDADataSet.RefreshOptions & roBeforeEdit && !HasWaitingChange();
  if (refresh && !(lock && RefreshesByLock())) {
    RefreshRecord();
    refresh = false;
  }
  if (lock) LockForEdit(refresh ? T::stLock | T::stRefresh : TStatementTypes(T::stLock));
}

void TDADataSetUpdater::PrepareDelete() {
  if (IsLockNeeded(FDADataSet.State() == dsEdit)) LockForEdit(T::stLock);
}

void TDADataSetUpdater::UnlockOnCancel() {
  if (FDADataSet.LockMode != lmPessimistic || FDADataSet.State() == dsInsert || HasWaitingChange()) return;
  if (FDADataSet.CachedUpdates() && RecordSet().HasModifiedOrDeleted() && !FLock.IsFirst)
    FreeNewest(FLock);
  else
    UnlockRecord();
}

void TDADataSetUpdater::EditEnded() {
  if (FDADataSet.CachedUpdates())
    EndCachedLock();
  else if (FDADataSet.State() != dsInsert)
    UnlockRecord();
}

// --- Locks for as long as cached changes wait

void TDADataSetUpdater::EndCachedLock() {
  if (FDADataSet.CachedUpdates() && FDADataSet.LockMode == lmPessimistic &&
      !RecordSet().HasModifiedOrDeleted())
    UnlockRecord();
}

bool TDADataSetUpdater::PerformLock() {
  EndCachedLock();
  return true;
}

// Without auto-commit a rollback may still make them wait again.
bool TDADataSetUpdater::PerformUnLock() {
  // Going back to the savepoint would make them wait again, even those that changed nothing.
  FLock.Calls.reset();
  if (FDADataSet.AutoCommit()) EndCachedLock();
  return true;
}

}  // namespace tervak

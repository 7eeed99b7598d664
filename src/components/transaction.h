#pragma once

#include <map>

#include "tervak/components/implicit_use.h"
#include "tervak/components/sql_monitor.h"
#include "tervak/provider/connection.h"

namespace tervak {

// A transaction over one or more connections. Every connection has one of its own, which works on the
// provider connection's transaction object and is used unless the connection is given another one.
//
// Besides explicit transactions it counts implicit uses: statements of connections that support several
// transactions start one when they need it, and the last use ends it.
//
// Its states, in the order in which it passes them:
//   at rest   nothing is held; isolation level and kind can change
//   prepared  (FPrepared) its connections are joined to the provider's transaction, those in disconnected mode
//             are connected and in use (FConnectionUses)
//   active    (Active) the server has work to end. FExplicitlyStarted: the application's, which counts as one
//             use; else the first implicit use began it. The connections' own auto-commit rests
// An end, also by a loss of the connection, leads back to rest through UnPrepareTransaction. An end that fails
// and leaves the server's transaction open leaves this active. Retaining ends stay active.
class TDATransaction : public TComponent {
 public:
  explicit TDATransaction(TComponent* owner = nullptr) : TComponent(owner) {}

  bool Active() const { return FITransaction && FITransaction->GetInTransaction(); }
  bool HasOpenWork() const;  // the same, or its sessions have changes that are not committed
  virtual void StartTransaction();
  virtual void Commit();
  virtual void Rollback();
  virtual void CommitRetaining();
  virtual void RollbackRetaining();
  virtual void Savepoint(const String& name);
  virtual void ReleaseSavepoint(const String& name);
  virtual void RollbackToSavepoint(const String& name);

  TCustomDAConnection* DefaultConnection() const { return FDefaultConnection; }
  void SetDefaultConnection(TCustomDAConnection* connection);
  virtual void AddConnection(TCustomDAConnection& connection);
  virtual void RemoveConnection(TCustomDAConnection& connection);
  int GetConnectionsCount() const { return static_cast<int>(FConnections.size()); }
  TCustomDAConnection* GetConnection(int index) const;  // null behind the last one

  // These change only while it is not active.
  TTransactionType TransactionType() const { return FTransactionType; }
  void SetTransactionType(TTransactionType value);
  TCRIsolationLevel IsolationLevel() const { return FIsolationLevel; }
  void SetIsolationLevel(TCRIsolationLevel value);
  bool ReadOnly() const { return FReadOnly; }
  void SetReadOnly(bool value);
  TCRTransactionAction DefaultCloseAction = taRollback;  // for what nobody has ended

  using TNotifyEvent = THandler<void(TDATransaction&)>;
  TNotifyEvent OnStart, OnCommit, OnRollback, OnCommitRetaining, OnRollbackRetaining;
  // Of its operations. fail = false: the error is not raised, the operation ends silently (EAbort).
  THandler<void(TDATransaction&, EDAError&, bool& fail)> OnError;

  virtual void CheckActive() const;
  virtual void CheckInactive() const;

  // --- For connections, statements and datasets
  TCRTransaction* InternalTransaction() const { return FITransaction; }  // null until it is first needed
  void InitTransaction();
  void ReleaseInternalTransaction();  // before the provider connection goes
  void DetachProviderConnection(TCRConnection& connection);
  virtual TCustomDAConnection* UsedConnection() const;
  // Ends an active transaction. `force`: it is over in any case, and nothing is raised.
  virtual void CloseByDefaultAction(bool force);
  const TUses<TDATransaction>& Uses() const { return FUses; }
  virtual void BeginImplicit();
  virtual void CommitImplicit(bool autoCommit);  // False: the use leaves something unfinished
  virtual void EndImplicit();
  void CloseOnLoss();  // the connection is gone
  // It works on the default connection's own provider transaction, which stays the provider connection's.
  bool UsesConnectionTransaction = false;

  // --- Locks of records that are being edited. Each is a use that the end of the transaction ends, too.
  // One that is started for a lock is committed when none is left, with all that was done in it meanwhile.
  const TUses<TDATransaction>& Locks() const { return FLocks; }
  bool IsForLocks() const { return FForLocks; }
  // Before a lock is taken. True: it was started for that. `joins`: the session may be in a transaction that
  // nobody has started here, which goes on.
  bool StartForLock(bool joins);
  void LockEnded(bool commits);  // commits = false: from now on it is the application's to end

 protected:
  void BeforeDestruction() noexcept override;
  void Notification(TComponent* component, TOperation operation) override;

  virtual TCRTransactionClass GetTransactionClass() const;
  virtual void SetInternalTransaction(TCRTransaction* transaction);  // null lets go of the present one
  virtual bool CanAutoCommitExplicit() const { return true; }
  TSQLMonitorClass GetSQLMonitorClass() const;
  // Runs an operation on the server: the monitor hears of it, and OnError of its failure.
  virtual void Report(TMonitorEvent::Kind what, const String& name, const std::function<void()>& operation);

 private:
  void PrepareTransaction(bool checkOnly);
  void Started();
  void NotifyClients();
  template <class F>
  void ForCachedUpdates(F tell);
  void Ended(bool committed);
  void UnPrepareTransaction();
  void End(TMonitorEvent::Kind what, void (TCRTransaction::*operation)(), const TNotifyEvent& event);
  void Retain(TMonitorEvent::Kind what, void (TCRTransaction::*operation)(), const TNotifyEvent& event);
  void AtSavepoint(TMonitorEvent::Kind what, void (TCRTransaction::*operation)(const String&),
                   const String& name);

  std::map<String, uint64_t> FSavepoints;  // by upper-case name: when they were set, see TMemData::NextMoment
  std::vector<TCustomDAConnection*> FConnections;
  std::vector<TImplicitUse> FConnectionUses;  // of those in disconnected mode
  TUses<TDATransaction> FUses{*this}, FLocks{*this};
  TCustomDAConnection* FDefaultConnection = nullptr;
  TCRTransaction* FITransaction = nullptr;
  Own<TCRTransaction> FOwnTransaction;  // unless UsesConnectionTransaction
  TCRTransactionClass FITransactionClass;
  TTransactionType FTransactionType = ttNative;
  TCRIsolationLevel FIsolationLevel = ilReadCommitted;
  bool FReadOnly = false;
  int FImplicitUseCount = 0;
  int FUnfinishedCount = 0;  // implicit uses that ended without a commit
  bool FExplicitlyStarted = false;
  bool FForLocks = false;
  bool FBegunByLock = false;  // what is done in it would be committed without the lock, too
  bool FAllDisconnectedMode = false;
  bool FPrepared = false;
};

}  // namespace tervak

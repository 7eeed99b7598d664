#include "tervak/components/transaction.h"

#include <algorithm>

#include "tervak/components/dataset.h"

namespace tervak {

// --- Life and connections

void TDATransaction::BeforeDestruction() noexcept {
  Quietly([&] {
    if (!UsesConnectionTransaction) GetSQLMonitorClass().ObjectDestroyed(*this);
  });
  Quietly([&] { CloseByDefaultAction(true); });
  while (!FConnections.empty()) {
    TCustomDAConnection& last = *FConnections.back();
    Quietly([&] { RemoveConnection(last); });
    if (!FConnections.empty() && FConnections.back() == &last) FConnections.pop_back();
  }
  Quietly([&] { ReleaseInternalTransaction(); });
  TComponent::BeforeDestruction();
}

void TDATransaction::Notification(TComponent* component, TOperation operation) {
  TComponent::Notification(component, operation);
  if (operation == TOperation::Remove && component == FDefaultConnection) FDefaultConnection = nullptr;
}

void TDATransaction::SetDefaultConnection(TCustomDAConnection* connection) {
  if (connection == FDefaultConnection) return;
  if (FDefaultConnection) RemoveConnection(*FDefaultConnection);
  FDefaultConnection = connection;
  if (connection) AddConnection(*connection);
}

void TDATransaction::AddConnection(TCustomDAConnection& connection) {
  if (std::find(FConnections.begin(), FConnections.end(), &connection) != FConnections.end()) return;
  CloseByDefaultAction(false);
  FConnections.push_back(&connection);
  connection.AddTransaction(*this);
}

void TDATransaction::RemoveConnection(TCustomDAConnection& connection) {
  if (std::find(FConnections.begin(), FConnections.end(), &connection) == FConnections.end()) return;
  CloseByDefaultAction(false);
  if (FDefaultConnection == &connection) FDefaultConnection = nullptr;
  std::erase(FConnections, &connection);
  if (UsesConnectionTransaction)
    ReleaseInternalTransaction();
  else if (connection.InternalConnection())
    DetachProviderConnection(*connection.InternalConnection());
  connection.RemoveTransaction(*this);
}

TCustomDAConnection* TDATransaction::GetConnection(int index) const {
  return index < GetConnectionsCount() ? FConnections[static_cast<size_t>(index)] : nullptr;
}

TCustomDAConnection* TDATransaction::UsedConnection() const {
  return FDefaultConnection ? FDefaultConnection : GetConnection(0);
}

// --- The provider transaction

TCRTransactionClass TDATransaction::GetTransactionClass() const {
  static constexpr ClassRecord<TCRTransaction> mts{"TMTSTransaction", nullptr,
                                                   MakerOf<TMTSTransaction, TCRTransaction>};
  if (FTransactionType == ttMTS) return &mts;
  TCustomDAConnection* const connection = UsedConnection();
  if (!connection) DatabaseError(u"Connection is not defined");
  return connection->GetTransactionClass();
}

void TDATransaction::InitTransaction() {
  if (UsesConnectionTransaction) {
    Assert(FDefaultConnection && FDefaultConnection->InternalConnection());
    TCRTransaction& shared = FDefaultConnection->InternalConnection()->GetInternalTransaction();
    if (FITransaction != &shared) SetInternalTransaction(&shared);
    return;
  }
  const TCRTransactionClass transactionClass = GetTransactionClass();
  if (FOwnTransaction && FITransactionClass == transactionClass) return;
  ReleaseInternalTransaction();
  FITransactionClass = transactionClass;
  FOwnTransaction = transactionClass.Make();
  SetInternalTransaction(FOwnTransaction.get());
}

void TDATransaction::SetInternalTransaction(TCRTransaction* transaction) {
  if (FITransaction) FITransaction->Component = nullptr;
  FITransaction = transaction;
  if (!transaction) return;
  transaction->SetProp(prIsolationLevel, int{FIsolationLevel});
  transaction->SetProp(prTransactionReadOnly, FReadOnly);
  transaction->Component = this;
}

void TDATransaction::ReleaseInternalTransaction() {
  if (FITransaction) SetInternalTransaction(nullptr);
  FOwnTransaction.reset();
}

void TDATransaction::DetachProviderConnection(TCRConnection& connection) {
  if (FITransaction) FITransaction->RemoveConnection(&connection);
}

void TDATransaction::SetTransactionType(TTransactionType value) {
  CheckInactive();
  if (value == FTransactionType) return;
  FTransactionType = value;
  if (!UsesConnectionTransaction) ReleaseInternalTransaction();
}

void TDATransaction::SetIsolationLevel(TCRIsolationLevel value) {
  CheckInactive();
  FIsolationLevel = value;
  if (FITransaction) FITransaction->SetProp(prIsolationLevel, int{value});
}

void TDATransaction::SetReadOnly(bool value) {
  CheckInactive();
  FReadOnly = value;
  if (FITransaction) FITransaction->SetProp(prTransactionReadOnly, value);
}

bool TDATransaction::HasOpenWork() const {
  return Active() || std::ranges::any_of(FConnections, [](const TCustomDAConnection* connection) {
           return connection->InternalConnection() && connection->InternalConnection()->HasOpenWork();
         });
}

void TDATransaction::CheckActive() const {
  if (!Active()) throw Exception(u"Can't perform operation on inactive transaction");
}

void TDATransaction::CheckInactive() const {
  if (Active()) throw Exception(u"Can't perform operation on active transaction");
}

TSQLMonitorClass TDATransaction::GetSQLMonitorClass() const {
  const TCustomDAConnection* const connection = UsedConnection();
  return connection ? connection->GetSQLMonitorClass() : TSQLMonitorClass();
}

void TDATransaction::Report(TMonitorEvent::Kind what, const String& name,
                            const std::function<void()>& operation) {
  try {
    Monitored(
        GetSQLMonitorClass(), what, *this, [&] { return name; }, nullptr, u"", operation);
  } catch (EDAError& error) {
    bool fail = true;
    if (OnError) OnError(*this, error, fail);
    if (!fail) Abort();
    throw;
  }
}

// --- Start and end

// Makes the provider transaction ready, with all connections in it. Those in disconnected mode are connected
// for its duration, unless it only checks.
void TDATransaction::PrepareTransaction(bool checkOnly) {
  for (const TCustomDAConnection* connection : FConnections)
    if ((checkOnly || !connection->Options.DisconnectedMode()) && !connection->Connected())
      throw Exception(u"One of the connections in the transaction is not active");
  if (!checkOnly) {
    std::vector<TImplicitUse> uses;
    for (TCustomDAConnection* connection : FConnections)
      if (connection->Options.DisconnectedMode() &&
          std::none_of(FConnectionUses.begin(), FConnectionUses.end(),
                       [&](const TImplicitUse& use) { return use.Connection() == connection; }))
        uses.emplace_back(connection, nullptr, false);
    std::move(uses.begin(), uses.end(), std::back_inserter(FConnectionUses));
  }
  InitTransaction();
  FAllDisconnectedMode = true;
  for (const TCustomDAConnection* connection : FConnections) {
    FITransaction->AddConnection(connection->InternalConnection());
    FAllDisconnectedMode = FAllDisconnectedMode && connection->Options.DisconnectedMode();
  }
  FPrepared = !checkOnly;
}

void TDATransaction::UnPrepareTransaction() {
  FForLocks = FBegunByLock = false;
  FLocks.EndAll();
  if (!FPrepared) return;
  FPrepared = FExplicitlyStarted = false;
  FImplicitUseCount = FUnfinishedCount = 0;
  for (TCustomDAConnection* connection : FConnections)
    if (connection->InternalConnection() && !connection->IsMultipleTransactionsSupported())
      connection->InternalConnection()->SetProp(prAutoCommit, connection->AutoCommit());
  std::vector<TImplicitUse> uses = std::exchange(FConnectionUses, {});
  for (TImplicitUse& use : uses) use.End();
}

void TDATransaction::StartTransaction() {
  const InUse inUse(*this);  // a handler may free it
  CheckInactive();
  for (const TCustomDAConnection* connection : FConnections)
    if (!connection->IsMultipleTransactionsSupported() && connection->GetInTransaction())
      throw Exception(u"Multiple transactions are not supported by the database");
  PrepareTransaction(false);
  TCustomDAConnection* const single = FConnections.size() == 1 ? FConnections[0] : nullptr;
  try {
    Report(TMonitorEvent::kStart, {}, [&] {
      RunWithFailOver(single, clTransStart, single && single->CanReconnect(), true, [&] {
        PrepareTransaction(false);  // again, when the connection was lost
        FITransaction->StartTransaction();
      });
    });
  } catch (...) {
    if (!Active()) Quietly([&] { UnPrepareTransaction(); });
    throw;
  }
  Started();
  if (OnStart) OnStart(*this);
}

void TDATransaction::Started() {
  for (TCustomDAConnection* connection : FConnections)
    if (!connection->IsMultipleTransactionsSupported())
      connection->InternalConnection()->SetProp(prAutoCommit, false);
  FImplicitUseCount = 1;
  FExplicitlyStarted = true;
}

// What is open in a transaction of its own ends with it.
void TDATransaction::NotifyClients() {
  for (TCustomDAConnection* connection : FConnections) {
    if (!connection->IsMultipleTransactionsSupported()) continue;
    const bool close = !connection->Options.DisconnectedMode();
    connection->ForEachClient<TCustomDADataSet>([&](TCustomDADataSet& dataSet) {
      if (dataSet.GetUsedTransaction() == this) dataSet.ConnectChange(close);
    });
    connection->ForEachClient<TCustomDASQL>([&](TCustomDASQL& statement) {
      if (!statement.DataSet() && statement.GetUsedTransaction() == this) statement.ConnectChange(true);
    });
  }
}

// Calls tell(records) for those whose cached updates are applied in this transaction.
template <class F>
void TDATransaction::ForCachedUpdates(F tell) {
  for (TCustomDAConnection* connection : FConnections)
    connection->ForEachClient<TCustomDADataSet>([&](TCustomDADataSet& dataSet) {
      if (dataSet.Active() && dataSet.CachedUpdates() &&
          (!connection->IsMultipleTransactionsSupported() || dataSet.GetUsedUpdateTransaction() == this))
        tell(*dataSet.RecordSet());
    });
}

void TDATransaction::Ended(bool committed) {
  FSavepoints.clear();
  for (TCustomDAConnection* connection : FConnections)
    connection->SettleSentWork();  // it may have ended before
  ForCachedUpdates([&](TMemData& data) { committed ? data.UpdatesCommitted() : data.RestoreUpdates(); });
}

void TDATransaction::End(TMonitorEvent::Kind what, void (TCRTransaction::*operation)(),
                         const TNotifyEvent& event) {
  const InUse inUse(*this);
  if (!FPrepared) PrepareTransaction(false);
  WithEnd(
      [&] {
        Report(what, {}, [&] {
          NotifyClients();
          (FITransaction->*operation)();
        });
      },
      [&] {
        if (!Active()) UnPrepareTransaction();
      });
  Ended(what == TMonitorEvent::kCommit);
  if (event) event(*this);
}

void TDATransaction::Commit() { End(TMonitorEvent::kCommit, &TCRTransaction::Commit, OnCommit); }
void TDATransaction::Rollback() { End(TMonitorEvent::kRollback, &TCRTransaction::Rollback, OnRollback); }

void TDATransaction::Retain(TMonitorEvent::Kind what, void (TCRTransaction::*operation)(),
                            const TNotifyEvent& event) {
  const InUse inUse(*this);
  CheckActive();
  Report(what, {}, [&] { (FITransaction->*operation)(); });
  FUnfinishedCount = 0;
  Ended(what == TMonitorEvent::kCommitRetaining);
  if (event) event(*this);
}

void TDATransaction::CommitRetaining() {
  Retain(TMonitorEvent::kCommitRetaining, &TCRTransaction::CommitRetaining, OnCommitRetaining);
}
void TDATransaction::RollbackRetaining() {
  Retain(TMonitorEvent::kRollbackRetaining, &TCRTransaction::RollbackRetaining, OnRollbackRetaining);
}

void TDATransaction::AtSavepoint(TMonitorEvent::Kind what, void (TCRTransaction::*operation)(const String&),
                                 const String& name) {
  if (!FPrepared) PrepareTransaction(true);
  Report(what, name, [&] { (FITransaction->*operation)(name); });
}

void TDATransaction::Savepoint(const String& name) {
  AtSavepoint(TMonitorEvent::kSavepoint, &TCRTransaction::Savepoint, name);
  FSavepoints[AnsiUpperCase(name)] = TMemData::NextMoment();
}
void TDATransaction::ReleaseSavepoint(const String& name) {
  AtSavepoint(TMonitorEvent::kReleaseSavepoint, &TCRTransaction::ReleaseSavepoint, name);
}
void TDATransaction::RollbackToSavepoint(const String& name) {
  AtSavepoint(TMonitorEvent::kRollbackToSavepoint, &TCRTransaction::RollbackToSavepoint, name);
  if (const auto found = FSavepoints.find(AnsiUpperCase(name)); found != FSavepoints.end())
    ForCachedUpdates([&](TMemData& data) { data.RestoreUpdates(found->second); });
}

void TDATransaction::CloseByDefaultAction(bool force) {
  if (!Active()) return;
  try {
    if (FBegunByLock || DefaultCloseAction == taCommit)
      Commit();
    else
      Rollback();
  } catch (...) {
    if (!force) throw;
    if (FITransaction) FITransaction->ResetActive();
    Quietly([&] { UnPrepareTransaction(); });
  }
}

// --- Locks

bool TDATransaction::StartForLock(bool joins) {
  if (Active()) return false;
  if (joins) {
    PrepareTransaction(false);
    if (FITransaction->DetectInTransaction(true)) {
      Started();
      FBegunByLock = true;
      return false;
    }
  }
  StartTransaction();
  FForLocks = FBegunByLock = true;
  return true;
}

void TDATransaction::LockEnded(bool commits) {
  if (!FForLocks || FLocks.Count() > 0) return;
  if (commits)
    Commit();
  else
    FForLocks = false;
}

// --- Implicit uses

void TDATransaction::BeginImplicit() {
  if (FImplicitUseCount++ > 0 || Active()) return;
  try {
    StartTransaction();
  } catch (...) {
    FImplicitUseCount = 0;
    throw;
  }
  FExplicitlyStarted = false;
}

void TDATransaction::CommitImplicit(bool autoCommit) {
  if (!autoCommit || (FExplicitlyStarted && !CanAutoCommitExplicit()))
    ++FUnfinishedCount;
  else if (FImplicitUseCount == 1)
    Commit();
  else if (FImplicitUseCount > 1)
    CommitRetaining();
}

void TDATransaction::EndImplicit() {
  if (FImplicitUseCount > 1) {
    --FImplicitUseCount;
  } else if (FImplicitUseCount == 1 && FAllDisconnectedMode) {
    if (FUnfinishedCount == 0)
      CloseByDefaultAction(false);
    else
      FImplicitUseCount = 0;
  }
}

// --- Lost connections

void TDATransaction::CloseOnLoss() {
  const bool isUndone = HasOpenWork();
  if (Active()) {
    for (TCustomDAConnection* connection : FConnections) {
      connection->ForEachClient<TCustomDADataSet>([&](TCustomDADataSet& dataSet) {
        if (dataSet.RecordSet() && dataSet.GetUsedTransaction() == this)
          Quietly([&] { dataSet.RecordSet()->Disconnect(); });
      });
      connection->ForEachClient<TCustomDASQL>([&](TCustomDASQL& statement) {
        if (!statement.DataSet() && statement.GetUsedTransaction() == this)
          Quietly([&] { statement.ConnectChange(true); });
      });
    }
    try {
      if (DefaultCloseAction == taCommit)
        FITransaction->Commit();
      else
        FITransaction->Rollback();
    } catch (...) {
      FITransaction->ResetActive();
    }
  }
  FImplicitUseCount = FUnfinishedCount = 0;
  FExplicitlyStarted = false;
  UnPrepareTransaction();
  if (isUndone) Ended(false);
}

}  // namespace tervak

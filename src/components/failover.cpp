// TCustomDAConnection: what becomes of a lost connection.
//
// The provider calls HandleError for every error before it raises it. For a lost connection the answer is
// whether to reconnect, and whether the operation that was under way is to run again.
#include <algorithm>

#include "tervak/components/dataset.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

TCustomDAConnection::Operation::Operation(TCustomDAConnection* connection, TConnLostCause cause,
                                          bool allowFailOver)
    : FHeld(connection), FConnection(connection && connection->Options.LocalFailover ? connection : nullptr) {
  if (FConnection) FConnection->FOperations.push_back({cause, allowFailOver});
}

TCustomDAConnection::Operation::~Operation() {
  if (FConnection && !FConnection->FOperations.empty()) FConnection->FOperations.pop_back();
}

bool TCustomDAConnection::CanReconnect() const {
  return !(FIConnection && FIConnection->HasOpenWork()) &&
         std::none_of(FTransactions.begin(), FTransactions.end(),
                      [](const TDATransaction* transaction) { return transaction->Active(); });
}

void TCustomDAConnection::WaitToRepeat(int number) {
  // The operation itself may be what costs the connection.
  if (number > 0) std::this_thread::sleep_for(std::chrono::seconds(1));
}

TConnLostCause TCustomDAConnection::GetConnLostCause() const {
  TConnLostCause cause = clUnknown;
  bool allow = true;
  for (auto operation = FOperations.rbegin(); operation != FOperations.rend(); ++operation) {
    if (operation->Cause > cause) {
      cause = operation->Cause;
      allow = operation->AllowFailOver;
    }
    if (cause != clConnect) continue;
    if (FShouldShowPrompt) cause = clUnknown;  // the user's own connect: it was never there
    break;
  }
  if (!allow) return clUnknown;
  const bool needsReconnect =
      cause == clExecute || cause == clOpen || cause == clServiceQuery || cause == clTransStart;
  return needsReconnect && !CanReconnect() ? clUnknown : cause;
}

// Whether a reconnect would lose something that a component still has on the server.
bool TCustomDAConnection::BlocksReconnect(TComponent* component, TConnLostCause cause) const {
  bool blocks = false;
  ForEachClient<TCustomDADataSet>([&](TCustomDADataSet& dataSet) {
    const bool repeated =
        dataSet.Requerying() || (&dataSet == component && (cause == clOpen || cause == clRefresh));
    blocks |= dataSet.Prepared() || (dataSet.Active() && !dataSet.FetchAll() && !dataSet.IsAllFetched() &&
                                     cause != clTransStart && !repeated);
  });
  ForEachClient<TCustomDASQL>(
      [&](TCustomDASQL& statement) { blocks |= !statement.DataSet() && statement.KeptPrepared(); });
  return blocks;
}

// The application may have named another server or user since the connection was made.
void TCustomDAConnection::TakeLogin() {
  CreateInternalConnection();
  if (FIConnection->Carrier) return;  // its user came through another one's session
  if (FIConnection->GetServer() == FServer && FIConnection->GetUsername() == FUsername &&
      FIConnection->GetPassword() == FPassword)
    return;
  FIConnection->PoolPlace = nullptr;  // it is none of that pool any more
  SetupInternalConnection(*FIConnection);
}

void TCustomDAConnection::HandleError(EDAError& error, bool& fail, bool& reconnect, bool& reexecute,
                                      int attempt, TConnLostCause& cause) {
  const InUse inUse(*this), atWork(error.Component);
  const ScopedValue inHandler(FInErrorHandler, true);
  const TCRConnection* const provider = FIConnection.get();
  const unsigned session = FSessions;
  const bool fatal = error.IsFatalError(), lost = fatal && attempt == 0 && Connected();
  const bool repeats = Options.LocalFailover;
  cause = clUnknown;
  if (GetSQLMonitorClass().HasMonitor()) GetSQLMonitorClass().DBError(error);

  if (fatal) {
    cause = GetConnLostCause();
    // These were allowed when nothing else was open, and send again all that they had sent.
    const bool beginsAnew = cause == clApply || cause == clConnectionApply;
    const bool wanted = attempt == 0 ? Connected() : repeats;
    reconnect = (wanted || (Options.DisconnectedMode() && cause == clConnect)) &&
                (CanReconnect() || beginsAnew) && !BlocksReconnect(error.Component, cause);
  }
  if (reconnect && repeats) {
    TRetryMode mode = cause != clUnknown && cause != clExecute ? rmReconnectExecute : rmRaise;
    if (OnConnectionLost)
      OnConnectionLost(*this, error.Component, cause, mode);
    else if (attempt > 0)
      std::this_thread::sleep_for(std::chrono::seconds(1));  // the server may take a while to come back
    reconnect = mode != rmRaise;
    reexecute = reconnect && (cause == clConnect || (mode == rmReconnectExecute && cause != clUnknown));
    fail = !reexecute;
  }
  FLostSessions += lost && !reexecute;
  if (Freed()) return;
  if (reconnect && (FIConnection.get() != provider || (Connected() && FSessions != session))) {
    // The application goes on with a connection that it has made itself.
    reconnect = false;
    Connect();
    if (reexecute) throw EFailOver(cause);
    return;
  }
  if (reconnect) TakeLogin();
  if (!reexecute && OnError) {
    const unsigned before = FSessions;
    OnError(*this, error, fail);
    if (FSessions != before) reconnect = false;
    if (Freed() || FSessions != before) return;  // the application has seen to it
  }
  if (!fatal) return;

  if (FIConnection) {
    FIConnection->IsValid = false;
    // The others in its pool have probably met the same.
    if (FIConnection->PoolPlace) FIConnection->PoolPlace->Pool->RequestValidation();
  }
  if (attempt > 0) return;
  const std::vector<TDATransaction*> transactions = FTransactions;
  for (TDATransaction* transaction : transactions) transaction->CloseOnLoss();
  if (reconnect || FInProcessDisconnect) return;
  const ScopedValue disconnecting(FInProcessDisconnect, true);
  Quietly([&] { Disconnect(); });
}

}  // namespace tervak

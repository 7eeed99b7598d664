// TCustomDAConnection: the provider connection behind it.
#include "tervak/components/dataset.h"
#include "tervak/recordstore/application_hooks.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

TCRCommandClass TCustomDAConnection::GetCommandClass() {
  CreateInternalConnection();
  return FIConnection->GetCommandClass();
}

const TCRRecordSetClass& TCustomDAConnection::GetRecordSetClass() {
  CreateInternalConnection();
  return FIConnection->GetRecordSetClass();
}

TCRTransactionClass TCustomDAConnection::GetTransactionClass() {
  CreateInternalConnection();
  return FIConnection->GetTransactionClass();
}

TCRMetaDataClass TCustomDAConnection::GetMetaDataClass() {
  CreateInternalConnection();
  return FIConnection->GetMetaDataClass();
}

Own<TCRRecordSet> TCustomDAConnection::CreateIRecordSet() {
  Own<TCRRecordSet> recordSet = GetRecordSetClass().Make();
  recordSet->SetConnection(FIConnection.get());
  return recordSet;
}

void TCustomDAConnection::CreateInternalConnection() {
  if (!FIConnection) SetInternalConnection(CreateIConnection());
}

Own<TCRConnection> TCustomDAConnection::CreateIConnection() {
  Own<TCRConnection> connection = GetConnectionClass().Make();
  SetupInternalConnection(*connection);
  ApplyConnectionOptions(*connection);
  return connection;
}

void TCustomDAConnection::FillConnectionParameters(TCRConnectionParameters& parameters) const {
  parameters.MinPoolSize = PoolingOptions.MinPoolSize;
  parameters.MaxPoolSize = PoolingOptions.MaxPoolSize;
  parameters.ConnectionLifeTime = PoolingOptions.ConnectionLifetime;
  parameters.Validate = PoolingOptions.Validate;
  parameters.Username = FUsername;
  parameters.Password = FPassword;
  parameters.Server = FServer;
  parameters.IOHandler = FIOHandler;
  parameters.OnMessage = GetSQLMonitorClass().PoolListener();
}

// Null when the provider has no pools.
Own<TCRConnection> TCustomDAConnection::TakeFromPool() {
  TCRConnectionPoolManager* const manager = GetConnectionPoolManager();
  if (!manager) return nullptr;
  const std::shared_ptr<TCRConnectionParameters> parameters = CreateConnectionParameters();
  FillConnectionParameters(*parameters);
  Own<TCRConnection> connection = manager->GetConnection(
      parameters,
      [this](EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int attempt,
             TConnLostCause& cause) { HandleError(error, fail, reconnect, reexecute, attempt, cause); });
  ApplyConnectionOptions(*connection);
  return connection;
}

void TCustomDAConnection::SetupInternalConnection(TCRConnection& connection) {
  connection.SetUsername(FUsername);
  connection.SetPassword(FPassword);
  connection.SetServer(FServer);
  connection.IOHandler = FIOHandler;
}

void TCustomDAConnection::ApplyConnectionOptions(TCRConnection& connection) {
  connection.SetProp(prAutoCommit, FAutoCommit);
  connection.SetProp(prConvertEOL, Options.ConvertEOL());
  connection.SetProp(prDisconnectedMode, Options.DisconnectedMode());
  connection.SetProp(prEnableBCD, Options.EnableBCD());
  connection.SetProp(prEnableFMTBCD, Options.EnableFMTBCD());
  connection.SetProp(prDefaultSortType, int{Options.DefaultSortType()});
  connection.OnCreateConnection = [this] { return CreateIConnection(); };
}

void TCustomDAConnection::SetInternalConnection(Own<TCRConnection> connection) {
  TCRConnection* const plain = connection.get();
  if (plain) {
    plain->OnError = [this](EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int attempt,
                            TConnLostCause& cause) {
      HandleError(error, fail, reconnect, reexecute, attempt, cause);
    };
    plain->OnReconnectError = [this] {
      const ScopedValue disconnecting(FInProcessDisconnect, true);
      Disconnect();
    };
    plain->OnReconnectSuccess = [this] {
      const ScopedValue inHandler(FInErrorHandler, true);  // the uses of the handler do not end the session
      if (AfterConnect) AfterConnect(*this);
    };
    plain->Component = this;
  }
  ForEachClient<TCustomDASQL>([&](TCustomDASQL& statement) {
    if (!statement.DataSet() && statement.Command()) statement.Command()->SetConnection(plain);
  });
  ForEachClient<TCustomDADataSet>([&](TCustomDADataSet& dataSet) {
    if (dataSet.RecordSet()) dataSet.RecordSet()->SetConnection(plain);
  });
  FIConnection.swap(connection);  // the old one goes when nobody refers to it any more
  if (connection && connection->PoolPlace) ReturnToPool(std::move(connection));
}

void TCustomDAConnection::FreeInternalConnection() {
  DetachTransactions();
  SetInternalConnection(nullptr);
}

void TCustomDAConnection::PerformConnect() {
  const TWait wait;
  Monitored(
      GetSQLMonitorClass(), TMonitorEvent::kConnect, *this, [] { return String(); }, nullptr, u"",
      [&] {
        if (Freed()) Abort();
        CreateInternalConnection();
        const Operation operation(this, clConnect, true);
        // An error handler that connects again keeps the connection that it was called from.
        if (FPooling && !FIConnection->InErrorHandler()) {
          if (Own<TCRConnection> pooled = TakeFromPool()) {
            DetachTransactions();
            SetInternalConnection(std::move(pooled));
          }
        }
        FDataTypeMap->WriteTo(FIConnection->GetMapRules());
        FInternalTransaction->InitTransaction();
        if (FIConnection->GetConnected()) return;  // a pooled one
        FIConnection->SetUsername(FUsername);
        FIConnection->SetPassword(FPassword);
        FIConnection->SetServer(FServer);
        FIConnection->Connect();
      });
}

void TCustomDAConnection::PerformDisconnect() {
  Quietly([&] { CloseTransactions(); });
  if (!Connected()) return;
  Monitored(
      GetSQLMonitorClass(), TMonitorEvent::kDisconnect, *this, [] { return String(); }, nullptr, u"",
      [&] {
        if (!Connected()) return;  // a monitor's handler has ended it
        if (FIConnection->PoolPlace && !FIConnection->InErrorHandler())
          return SetInternalConnection(CreateIConnection());  // a closed one in its place
        FIConnection->PoolPlace = nullptr;
        FIConnection->Disconnect();
      });
}

void TCustomDAConnection::CloseTransactions() {
  const InUse inUse(FIConnection.get());
  std::optional<ScopedValue<bool>> ending;
  if (FIConnection) ending.emplace(FIConnection->IsEnding, true);
  const std::vector<TDATransaction*> transactions = FTransactions;
  for (TDATransaction* transaction : transactions) transaction->CloseByDefaultAction(true);
  DetachTransactions();
}

void TCustomDAConnection::DetachTransactions() {
  if (!FIConnection) return;
  for (TDATransaction* transaction : FTransactions) {
    if (transaction->UsesConnectionTransaction)
      transaction->ReleaseInternalTransaction();
    else
      transaction->DetachProviderConnection(*FIConnection);
  }
}

}  // namespace tervak

#pragma once

#include "tervak/components/connection_options.h"
#include "tervak/components/connection_string.h"
#include "tervak/components/implicit_use.h"
#include "tervak/components/map_rules.h"
#include "tervak/components/server_enumerator.h"
#include "tervak/components/transaction.h"
#include "tervak/provider/connection.h"
#include "tervak/provider/record_set.h"
#include "tervak/runtime/dataset.h"

namespace tervak {

class TCustomConnectDialog;

// A connection to a database, independent of its kind: a descendant names the provider's connection class.
//
// It connects when told to, or when a dataset or statement needs it. These count their uses
// (InternalConnect, InternalDisconnect); in disconnected mode the last use outside a transaction closes it.
// When the server is lost, HandleError decides whether the connection comes back and whether the interrupted
// operation runs again (EFailOver, see RunWithFailOver).
class TCustomDAConnection : public TComponent {
 public:
  explicit TCustomDAConnection(TComponent* owner = nullptr);
  ~TCustomDAConnection() override;

  bool Connected() const { return FIConnection && FIConnection->GetConnected(); }
  int LostSessions() const { return FLostSessions; }  // how often; a new one may have taken its place
  void SetConnected(bool value);
  void Connect() { SetConnected(true); }
  void Disconnect() { SetConnected(false); }

  // --- Settings. A new value of one of the first three disconnects.
  const String& Username() const { return FUsername; }
  void SetUsername(const String& value) { SetLoginValue(FUsername, value); }
  const String& Password() const { return FPassword; }
  void SetPassword(const String& value) { SetLoginValue(FPassword, value); }
  const String& Server() const { return FServer; }
  void SetServer(const String& value) { SetLoginValue(FServer, value); }
  String ConnectString();
  void SetConnectString(const String& text);
  virtual void CopyLoginFrom(const TCustomDAConnection& source);
  bool LoginPrompt = true;  // before a connect OnLogin is asked, or the dialog where there is no OnLogin
  TCustomConnectDialog* ConnectDialog() const { return FConnectDialog; }
  void SetConnectDialog(TCustomConnectDialog* dialog);
  bool AutoCommit() const { return FAutoCommit; }
  void SetAutoCommit(bool value);
  bool Pooling() const { return FPooling; }
  void SetPooling(bool value);
  bool Debug = false;  // its own statements report to the monitor
  TDAConnectionOptions Options;
  TPoolingOptions PoolingOptions;
  TDAMapRules& DataTypeMap() { return *FDataTypeMap; }  // rules for all datasets; a change disconnects
  TCRIOHandler* IOHandler() const { return FIOHandler; }
  void SetIOHandler(TCRIOHandler* handler);  // disconnects

  // --- Events
  using TNotifyEvent = THandler<void(TCustomDAConnection&)>;
  TNotifyEvent BeforeConnect, AfterConnect, BeforeDisconnect, AfterDisconnect;
  // May change the lines SERVER=, USERNAME= and PASSWORD= before an explicit connect.
  THandler<void(TCustomDAConnection&, TStrings& loginParams)> OnLogin;
  THandler<void(TCustomDAConnection&, EDAError&, bool& fail)> OnError;  // fail = false swallows it
  // With Options.LocalFailover: what to do about a lost connection. Asked again after every failed attempt.
  THandler<void(TCustomDAConnection&, TComponent* component, TConnLostCause, TRetryMode&)> OnConnectionLost;

  // --- Transactions. These work on the default transaction.
  TDATransaction& DefaultTransaction() const {
    return FDefaultTransaction ? *FDefaultTransaction : *FInternalTransaction;
  }
  virtual void SetDefaultTransaction(TDATransaction* transaction);  // null: the connection's own
  // StartTransaction needs Connect. With AutoCommit off, what nobody has ended is committed at Disconnect and at
  // the object's end, after an exception, too; a transaction that was started is rolled back.
  void StartTransaction() { DefaultTransaction().StartTransaction(); }
  void Commit() { DefaultTransaction().Commit(); }
  void Rollback() { DefaultTransaction().Rollback(); }
  void CommitRetaining() { DefaultTransaction().CommitRetaining(); }
  void RollbackRetaining() { DefaultTransaction().RollbackRetaining(); }
  void Savepoint(const String& name) { DefaultTransaction().Savepoint(name); }
  void RollbackToSavepoint(const String& name) { DefaultTransaction().RollbackToSavepoint(name); }
  void ReleaseSavepoint(const String& name) { DefaultTransaction().ReleaseSavepoint(name); }
  virtual bool GetInTransaction() const;
  int GetTransactionCount() const { return static_cast<int>(FTransactions.size()); }
  TDATransaction& GetTransaction(int index) const { return *FTransactions.at(index); }

  // Encrypts columns (";" between them) of a whole table, see TDAEncryption::EncryptData.
  void EncryptTable(const String& tableName, TCREncryptor& encryptor, const String& fields);

  // --- Statements. The result is the value of the parameter that returns one: of a function, or named
  // Result. Rows and the values of other parameters are lost: they need a dataset or a TCustomDASQL.
  Variant ExecuteSQL(const String& text, const std::vector<Variant>& values = {});
  using TNamedValues = std::vector<std::pair<String, Variant>>;
  Variant ExecuteSQLNamed(const String& text, const TNamedValues& values);
  Variant ExecuteStoredProc(const String& name, const std::vector<Variant>& values = {});
  Variant ExecuteStoredProcNamed(const String& name, const TNamedValues& values);

  // --- Names of what is in the database, quoted where SQL needs that
  TStrings GetTableNames(bool allTables = false, bool onlyTables = false);  // all: of every schema, qualified
  TStrings GetStoredProcNames(bool allProcs = false);
  TStrings GetDatabaseNames();
  TStrings GetFieldNames(const String& tableName);
  TStrings GetKeyFieldNames(const String& tableName);

  // The cached updates of its open datasets, all or none. With AutoCommit they are committed.
  void ApplyUpdates();
  void ApplyUpdates(const std::vector<TCustomDADataSet*>& dataSets);

  // --- Components of the same kind, bound to this connection
  virtual Own<TDATransaction> CreateTransaction();
  virtual Own<TCustomDASQL> CreateSQL();
  virtual Own<TCustomDADataSet> CreateDataSet();

  // The stored form of a secret: hexadecimal text, which hides nothing.
  static String EncodePassword(const String& text);
  static String DecodePassword(const String& stored);

  // --- For datasets, statements and transactions
  TCRConnection* InternalConnection() const { return FIConnection.get(); }  // null before the first connect
  virtual void CreateInternalConnection();                                  // when there is none
  void FreeInternalConnection();
  void InternalConnect();  // begins a use; connects when necessary
  void InternalDisconnect();
  int ConnectCount() const { return FConnectCount; }  // 1 for an explicit connect, and the uses
  const TUses<TCustomDAConnection>& Uses() const { return FUses; }
  bool Disconnecting() const { return FDisconnecting; }

  virtual TCRConnectionClass GetConnectionClass() const = 0;
  virtual TCRCommandClass GetCommandClass();
  virtual const TCRRecordSetClass& GetRecordSetClass();
  virtual TCRTransactionClass GetTransactionClass();
  virtual TCRMetaDataClass GetMetaDataClass();
  virtual const TFieldTypeMap& GetFieldTypeMap() { return DefaultFieldTypeMap(); }
  // Lists the servers that it could connect to.
  virtual Own<TCRServerEnumerator> CreateServerEnumerator() const { return New<TCRServerEnumerator>(); }
  virtual TSQLMonitorClass GetSQLMonitorClass() const { return {}; }
  // With Pooling on, connections come from here; null: the provider has no pools.
  virtual TCRConnectionPoolManager* GetConnectionPoolManager() const { return nullptr; }
  virtual bool IsMultipleTransactionsSupported() const { return false; }
  virtual TDATransaction* GetUsedTransaction() const;
  Own<TCRCommand> CreateICommand() { return GetCommandClass().Make(); }
  Own<TCRRecordSet> CreateIRecordSet();

  // A client is told of connects and disconnects; `sender` is this connection.
  using TConnectChangeEvent = THandler<void(TComponent& sender, bool connecting)>;
  void RegisterClient(TComponent& client, TConnectChangeEvent event);
  void UnRegisterClient(TComponent& client);
  bool IsClient(const TComponent& client) const;
  template <class T, class F>
  void ForEachClient(F&& call) const {  // clients may leave meanwhile
    for (TComponent* client : ClientList())
      if (T* typed = IsClient(*client) ? dynamic_cast<T*>(client) : nullptr) call(*typed);
  }
  // For a dataset's cached updates, while they are sent. What is not committed at its end is watched from then on.
  class TSending {
   public:
    explicit TSending(TCustomDAConnection& connection);
    ~TSending();
    TSending(const TSending&) = delete;
    TSending& operator=(const TSending&) = delete;

   private:
    TCustomDAConnection& FConnection;
  };
  void SettleSentWork();  // tells them of a transaction that a statement has ended

  void AddTransaction(TDATransaction& transaction);
  void RemoveTransaction(TDATransaction& transaction);

  // --- Failover
  // What is under way, as far as it may be repeated. Kept with Options.LocalFailover only.
  class Operation {
   public:
    Operation(TCustomDAConnection* connection, TConnLostCause cause, bool allowFailOver);
    ~Operation();
    Operation(const Operation&) = delete;
    Operation& operator=(const Operation&) = delete;

   private:
    const InUse FHeld;
    TCustomDAConnection* FConnection;  // null: nothing was noted
  };
  bool CanReconnect() const;             // no transaction or uncommitted work would be lost
  static void WaitToRepeat(int number);  // an operation; the first time is 0

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  void FreedInUse() noexcept override;
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;

  virtual void PerformConnect();
  virtual void PerformDisconnect();
  // The three steps that make a provider connection ready: login values; options; the callbacks and the hand-
  // over to the components.
  virtual void SetupInternalConnection(TCRConnection& connection);
  virtual void ApplyConnectionOptions(TCRConnection& connection);
  virtual void SetInternalConnection(Own<TCRConnection> connection);  // null: none
  virtual std::shared_ptr<TCRConnectionParameters> CreateConnectionParameters() const {
    return New<TCRConnectionParameters>();
  }
  virtual void FillConnectionParameters(TCRConnectionParameters& parameters) const;

  virtual void HandleError(EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int attempt,
                           TConnLostCause& cause);

  virtual Own<TConnectionStringBuilder> CreateConnectStringBuilder();
  TConnectionStringBuilder& ConnectStringBuilder();  // made when first needed
  // The values that connection strings name, by their codes.
  virtual Variant GetConnectionStringParam(int code) const;
  virtual void SetConnectionStringParam(int code, const Variant& value);

 private:
  struct TClient {
    TComponent* Component;
    TConnectChangeEvent Event;
  };
  struct TFailOverOperation {
    TConnLostCause Cause;
    bool AllowFailOver;
  };

  class InternalSQL;
  template <class Add>
  void ListMetaData(const String& kind, const TStrings& restrictions, Add&& add);

  std::vector<TComponent*> ClientList() const;
  void SetLoginValue(String& field, const String& value);
  void DoConnect(bool prompt);
  void DoDisconnect();
  void SendConnectEvent(bool connecting);
  void CloseClients();
  void CloseTransactions();
  void DetachTransactions();
  void DetachClients();
  Own<TCRConnection> CreateIConnection();
  Own<TCRConnection> TakeFromPool();
  void TakeLogin();
  TConnLostCause GetConnLostCause() const;
  bool BlocksReconnect(TComponent* component, TConnLostCause cause) const;

  String FUsername, FPassword, FServer;
  bool FAutoCommit = true, FPooling = false;
  TCRIOHandler* FIOHandler = nullptr;
  TCustomConnectDialog* FConnectDialog = nullptr;
  Own<TDAMapRules> FDataTypeMap;
  Own<TConnectionStringBuilder> FConnectStringBuilder;
  Own<TCRConnection> FIConnection;
  Own<TCustomDASQL> FInternalSQL;  // for the next ExecuteSQL or the like
  Own<TDATransaction> FInternalTransaction;
  TDATransaction* FDefaultTransaction = nullptr;
  std::vector<TDATransaction*> FTransactions;
  std::vector<TClient> FClients;
  std::vector<TFailOverOperation> FOperations;
  mutable TCriticalSection FLock;  // of the clients and of FDisconnecting
  int FConnectCount = 0;
  unsigned FSessions = 0;  // changes with every connect and disconnect
  TUses<TCustomDAConnection> FUses{*this};
  bool FShouldShowPrompt = true;  // at the next implicit connect
  bool FEnding = false;           // from BeforeDisconnect on
  int FConnecting = 0;            // handlers of BeforeConnect that run, one within another
  bool FDisconnecting = false;    // behind it: no new uses begin
  int FLostSessions = 0;
  bool FInProcessDisconnect = false;  // because of a fatal error
  bool FInErrorHandler = false;
};

// Runs an operation, and runs it again when the connection was lost and came back. `only`: for no other
// cause.
template <class Body>
void RunWithFailOver(TCustomDAConnection* connection, TConnLostCause cause, bool allowFailOver, bool only,
                     Body&& body) {
  const TCustomDAConnection::Operation operation(connection, cause, allowFailOver);
  for (int repetition = 0;; ++repetition) {
    try {
      return body();
    } catch (const EFailOver& failOver) {
      if (only && failOver.ConnLostCause != cause) throw;
      TCustomDAConnection::WaitToRepeat(repetition);
    }
  }
}

}  // namespace tervak

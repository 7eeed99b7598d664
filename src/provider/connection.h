#pragma once

#include <atomic>
#include <optional>

#include "tervak/provider/command.h"
#include "tervak/provider/transaction.h"
#include "tervak/transport/io_handler.h"
#include "tervak/transport/transport_options.h"

namespace tervak {

struct TPoolPlace;
class TCRAlerter;
class TCRLoader;
class TCRMetaData;
class TCRRecordSetClass;

using TCRTransactionClass = ClassRef<TCRTransaction>;
using TCRMetaDataClass = ClassRef<TCRMetaData>;
using TCRLoaderClass = ClassRef<TCRLoader>;
using TCRAlerterClass = ClassRef<TCRAlerter>;

// The one object through which the component layer talks to a database. Its user makes it, gives it user
// name, password, server, properties and callbacks, and connects.
//
// A provider writes the pure operations. Connect opens the session, sets FConnected and then calls the base;
// Disconnect clears FConnected and is also called when the connection ends, possibly half built. When a
// server call fails, the provider builds the error, sets its Component, and passes it to RaiseError.
class TCRConnection : public THeldObject {
 public:
  virtual TCRCommandClass GetCommandClass() const = 0;
  virtual const TCRRecordSetClass& GetRecordSetClass() const = 0;
  virtual TCRTransactionClass GetTransactionClass() const = 0;
  virtual TCRMetaDataClass GetMetaDataClass() const = 0;
  virtual TCRLoaderClass GetLoaderClass() const { RaiseNotSupported(); }
  virtual TCRAlerterClass GetAlerterClass() const;  // one that refuses everything
  virtual Own<TCRMapRules> CreateMapRules() const = 0;
  virtual Ref<TSharedObject> CreateObject(TDataTypeCode, TCRTransaction*) { RaiseNotSupported(); }

  virtual void Connect(const String& connectString = {});
  virtual void Disconnect() = 0;
  virtual void Ping() = 0;
  virtual bool CheckIsValid() = 0;  // the server still answers
  bool GetConnected() const { return FConnected; }

  // Login values, options and callbacks of another connection; AssignConnect shares its server session too.
  virtual void Assign(const TCRConnection& source);
  virtual void AssignConnect(TCRConnection& source) = 0;

  const String& GetUsername() const { return FUsername; }
  const String& GetPassword() const { return FPassword; }
  const String& GetServer() const { return FServer; }
  virtual void SetUsername(const String& value) { FUsername = value; }
  virtual void SetPassword(const String& value) { FPassword = value; }
  virtual void SetServer(const String& value) { FServer = value; }
  virtual void SetIsolationLevel(TCRIsolationLevel value) { FIsolationLevel = value; }
  virtual bool SetProp(int propId, const Variant& value);
  virtual bool GetProp(int propId, Variant& value);

  virtual String GetServerVersion() = 0;
  virtual String GetServerVersionFull() = 0;
  virtual String GetClientVersion() = 0;

  const TSQLInfo& GetSQLInfo();
  TCRTransaction& GetInternalTransaction() const { return *FInternalTransaction; }
  TCRMapRules& GetMapRules() const { return *FMapRules; }
  bool GetConvertEOL() const { return FConvertEOL; }
  bool GetDisconnectedMode() const { return FDisconnectedMode; }  // records outlive the connection
  uint8_t GetDefaultSortType() const { return FDefaultSortType; }

  // A command for a short statement of the connection's own. The connection keeps one for the next caller;
  // letting go of the pointer gives it back. From any thread.
  struct TReleaseCommand {
    TCRConnection* Connection = nullptr;
    void operator()(TCRCommand* command) const noexcept;
  };
  using TInternalCommand = std::unique_ptr<TCRCommand, TReleaseCommand>;
  TInternalCommand GetInternalCommand();
  Own<TCRCommand> CreateInternalCommand();  // one for the caller alone

  // Asks OnError what is to become of the error, and reconnects as often as it says so. Raises EFailOver when
  // the connection is back and the operation is to be repeated. Calls from inside it return at once. The owner
  // may free this connection, and go on with another one.
  virtual void DoError(EDAError& error, bool& fail);
  // DoError, once for each error, then the error itself, or EAbort when the owner dealt with it.
  [[noreturn]] void RaiseError(EDAError& error);
  // While it is on, RaiseError only raises. Whoever sets it calls RaiseError again when it is off: the owner may
  // close what is at work.
  bool ErrorsWait = false;

  // `fail`: the error is to be raised. `reconnect` comes in as attempt > 0. `reexecute`: after the reconnect
  // the operation is to be repeated. Attempts count from 0.
  using TErrorProc = THandler<void(EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int attempt,
                                   TConnLostCause& cause)>;
  TErrorProc OnError;
  THandler<void()> OnReconnectError;  // no attempt succeeded; the connection still looks connected
  THandler<void()> OnReconnectSuccess;
  std::function<Own<TCRConnection>()> OnCreateConnection;  // a further connection with the same settings
  TComponent* Component = nullptr;
  TCRIOHandler* IOHandler = nullptr;  // not owned
  bool IsValid = true;                // cleared by the owner after a fatal error
  bool IsEnding = false;              // the owner disconnects: a rollback need not wait for a silent server
  // Something may have been changed in its session and not committed, by whoever shares that: a failed statement
  // must not undo all of it, and a new session would not have it.
  virtual bool HasOpenWork() const { return false; }
  // Grows with every call that anybody makes in its session; empty: nobody counts them.
  virtual std::optional<uint64_t> SessionCalls() const { return std::nullopt; }
  uint32_t ConnectTickCount = 0;  // when Connect ended

  // --- Changes that datasets keep until the session's transaction has ended, to send them again should it be undone.
  // Statements may end it, too: a provider that can tell says so here.
  enum TSentWork : uint8_t { swNone, swBeingSent, swOpen, swCommitted, swUndone };
  void BeginSending() { FSentWork = swBeingSent; }
  virtual void EndSending() { FSentWork = swOpen; }  // something of it is not committed yet
  void SentWorkEnded(bool committed) noexcept;       // from any thread
  TSentWork SentWork() const { return FSentWork; }
  TSentWork TakeSentWork();  // an end is told once
  // A statement may have committed some of it by itself, and only the server knows.
  std::atomic<bool> SentWorkMayBeStored = false;

  // --- Pooling
  std::shared_ptr<TPoolPlace> PoolPlace;  // null: it is of no pool
  Own<TCRConnection> Carrier;  // the pooled one whose session opened this one's; it goes back in its place
  virtual void ForgetOwner();  // drops the callbacks and the component
  // Before another user gets the session: what is open ends as with a disconnect, and what the present user
  // has set there is put back. False: the session is of no more use.
  virtual bool SettleSession() noexcept { return true; }
  bool InErrorHandler() const { return FInProcessError; }  // so it must not end now

 protected:
  TCRConnection();
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  void FreedInUse() noexcept override;

  virtual Own<TSQLInfo> CreateSQLInfo() const;
  virtual void InitInternalCommand(TCRCommand&) {}

  std::atomic<TSentWork> FSentWork = swNone;
  bool FConnected = false;
  String FUsername, FPassword, FServer;
  bool FAutoCommit = false, FConvertEOL = false, FDisconnectedMode = false;
  bool FEnableBCD = false, FEnableFMTBCD = false, FExtraOptionFlag = true;
  TCRIsolationLevel FIsolationLevel = ilReadCommitted;
  uint8_t FDefaultSortType = 0;
  THttpOptions FHttpOptions;
  TProxyOptions FProxyOptions;
  TSSLOptions FSSLOptions;

 private:
  struct TOptions;
  Own<TCRTransaction> FInternalTransaction;
  Own<TCRMapRules> FMapRules;
  Own<TSQLInfo> FSQLInfo;
  TCriticalSection FCommandLock;
  Own<TCRCommand> FInternalCommand;  // the kept one
  bool FInProcessError = false;
};
using TCRConnectionClass = ClassRef<TCRConnection>;

}  // namespace tervak

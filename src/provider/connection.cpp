#include "tervak/provider/connection.h"

#include "tervak/provider/alerter.h"
#include "tervak/provider/option_table.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

TCRConnection::TCRConnection() { FHttpOptions.ProxyOptions = &FProxyOptions; }

void TCRConnection::AfterConstruction() {
  TObject::AfterConstruction();
  FInternalTransaction = GetTransactionClass().Make();
  FInternalTransaction->AddConnection(this);
  FMapRules = CreateMapRules();
}

void TCRConnection::BeforeDestruction() noexcept {
  Quietly([&] { Disconnect(); });
  FInternalCommand.reset();
  FInternalTransaction.reset();
  TObject::BeforeDestruction();
}

void TCRConnection::FreedInUse() noexcept {
  Quietly([&] { ForgetOwner(); });
  Quietly([&] { Disconnect(); });
}

TCRAlerterClass TCRConnection::GetAlerterClass() const {
  static constexpr ClassRecord<TCRAlerter> dummy{"TCRDummyAlerter", nullptr,
                                                 MakerOf<TCRDummyAlerter, TCRAlerter>};
  return &dummy;
}

void TCRConnection::Connect(const String&) {
  ConnectTickCount = GetTickCount();
  IsValid = true;
}

void TCRConnection::Assign(const TCRConnection& source) {
  FServer = source.FServer;
  FUsername = source.FUsername;
  FPassword = source.FPassword;
  FEnableBCD = source.FEnableBCD;
  FEnableFMTBCD = source.FEnableFMTBCD;
  OnError = source.OnError;
  IOHandler = source.IOHandler;
  FHttpOptions.Assign(source.FHttpOptions);
  FProxyOptions.Assign(source.FProxyOptions);
  FSSLOptions.Assign(source.FSSLOptions);
}

void TCRConnection::ForgetOwner() {
  OnError = nullptr;
  OnReconnectError = nullptr;
  OnReconnectSuccess = nullptr;
  OnCreateConnection = nullptr;
  Component = nullptr;
  TLock lock(FCommandLock);
  if (FInternalCommand) FInternalCommand->Component = nullptr;
}

// --- Properties

// The options that are kept as they are set.
struct TCRConnection::TOptions {
  using C = TCRConnection;
  static constexpr TOptionRow<C> General[] = {{prAutoCommit, &C::FAutoCommit},
                                              {prConvertEOL, &C::FConvertEOL},
                                              {prDisconnectedMode, &C::FDisconnectedMode},
                                              {prEnableBCD, &C::FEnableBCD},
                                              {prEnableFMTBCD, &C::FEnableFMTBCD},
                                              {prExtraOptionFlag, &C::FExtraOptionFlag}};
  static constexpr TOptionRow<THttpOptions> Http[] = {
      {prUseHttp, &THttpOptions::Enabled},
      {prHttpUrl, &THttpOptions::Url},
      {prHttpUsername, &THttpOptions::Username},
      {prHttpPassword, &THttpOptions::Password},
      {prHttpTrustServerCertificate, &THttpOptions::TrustServerCertificate}};
  static constexpr TOptionRow<TProxyOptions> Proxy[] = {{prProxyHostname, &TProxyOptions::Hostname},
                                                        {prProxyPort, &TProxyOptions::Port},
                                                        {prProxyUsername, &TProxyOptions::Username},
                                                        {prProxyPassword, &TProxyOptions::Password},
                                                        {prProxyResolveDNS, &TProxyOptions::ResolveDNS}};
  static constexpr TOptionRow<TSSLOptions> SSL[] = {
      {prUseSSL, &TSSLOptions::Enabled},
      {prSSLCA, &TSSLOptions::CA},
      {prSSLCert, &TSSLOptions::Cert},
      {prSSLKey, &TSSLOptions::Key},
      {prSSLCipher, &TSSLOptions::Cipher},
      {prSSLIgnoreServerCertificateValidity, &TSSLOptions::IgnoreServerCertificateValidity},
      {prSSLIgnoreServerCertificateConstraints, &TSSLOptions::IgnoreServerCertificateConstraints},
      {prSSLTrustServerCertificate, &TSSLOptions::TrustServerCertificate},
      {prSSLIgnoreServerCertificateInsecurity, &TSSLOptions::IgnoreServerCertificateInsecurity}};
};

bool TCRConnection::SetProp(int propId, const Variant& value) {
  switch (propId) {
    case prUsername:
      SetUsername(value.ToString());
      return true;
    case prPassword:
      SetPassword(value.ToString());
      return true;
    case prServer:
      SetServer(value.ToString());
      return true;
    case prConnectionTimeout:  // this and the next two: what a provider has, it keeps itself
    case prDatabase:
    case prPort:
      return true;
    case prIsolationLevel:
      SetIsolationLevel(static_cast<TCRIsolationLevel>(value.ToInt32()));
      return true;
    case prDefaultSortType:
      FDefaultSortType = static_cast<uint8_t>(value.ToInt32());
      return true;
    case prProxySocksVersion:
      FProxyOptions.SocksVersion = static_cast<TCRSocksVersion>(value.ToInt32());
      return true;
  }
  if (SetOption<TCRConnection>(TOptions::General, *this, propId, value) ||
      SetOption<THttpOptions>(TOptions::Http, FHttpOptions, propId, value) ||
      SetOption<TProxyOptions>(TOptions::Proxy, FProxyOptions, propId, value) ||
      SetOption<TSSLOptions>(TOptions::SSL, FSSLOptions, propId, value))
    return true;
  UnknownProperty(propId);
}

bool TCRConnection::GetProp(int propId, Variant& value) {
  value.Clear();
  switch (propId) {
    case prUsername:
      value = FUsername;
      return true;
    case prPassword:
      value = FPassword;
      return true;
    case prServer:
      value = FServer;
      return true;
    case prIsolationLevel:
      value = int{FIsolationLevel};
      return true;
    case prProxySocksVersion:
      value = static_cast<int>(FProxyOptions.SocksVersion);
      return true;
    case prConnectionTimeout:
    case prMaxStringSize:
      value = 0;
      return true;
  }
  if (GetOption<TCRConnection>(TOptions::General, *this, propId, value) ||
      GetOption<THttpOptions>(TOptions::Http, FHttpOptions, propId, value) ||
      GetOption<TProxyOptions>(TOptions::Proxy, FProxyOptions, propId, value) ||
      GetOption<TSSLOptions>(TOptions::SSL, FSSLOptions, propId, value))
    return true;
  UnknownProperty(propId);
}

// --- SQL rules and internal commands

Own<TSQLInfo> TCRConnection::CreateSQLInfo() const { return GetCommandClass().Make()->CreateSQLInfo(); }

const TSQLInfo& TCRConnection::GetSQLInfo() {
  if (!FSQLInfo) FSQLInfo = CreateSQLInfo();
  return *FSQLInfo;
}

Own<TCRCommand> TCRConnection::CreateInternalCommand() {
  Own<TCRCommand> command = GetCommandClass().Make();
  command->SetConnection(this);
  command->Component = Component;
  InitInternalCommand(*command);
  return command;
}

TCRConnection::TInternalCommand TCRConnection::GetInternalCommand() {
  Own<TCRCommand> command;
  {
    TLock lock(FCommandLock);
    command = std::move(FInternalCommand);
  }
  if (command)
    command->Component = Component;  // the connection may have changed hands since
  else
    command = CreateInternalCommand();
  return TInternalCommand(command.release(), {this});
}

void TCRConnection::TReleaseCommand::operator()(TCRCommand* command) const noexcept {
  Own<TCRCommand> given(command);
  TLock lock(Connection->FCommandLock);
  if (!Connection->FInternalCommand) Connection->FInternalCommand = std::move(given);
}

// --- Sent changes

void TCRConnection::SentWorkEnded(bool committed) noexcept {
  TSentWork open = swOpen;  // the first end is theirs
  FSentWork.compare_exchange_strong(open, committed ? swCommitted : swUndone);
}

TCRConnection::TSentWork TCRConnection::TakeSentWork() {
  const TSentWork state = FSentWork;
  if (state == swCommitted || state == swUndone) FSentWork = swNone;
  return state;
}

// --- Errors and failover

void TCRConnection::DoError(EDAError& error, bool& fail) {
  if (FInProcessError) return;
  const InUse use(*this);
  bool reconnected = false;
  for (int attempt = 0;;) {
    bool reconnect = attempt > 0, reexecute = false;
    TConnLostCause cause = clUnknown;
    if (OnError) {
      const ScopedValue inProcess(FInProcessError, true);
      OnError(error, fail, reconnect, reexecute, attempt, cause);
    } else {
      reconnect = false;  // nobody asks for another attempt
    }
    if (Freed()) return;
    if (!reconnect) {
      if (attempt > 0 && OnReconnectError) {
        // The owner disconnects here, which takes its full course only on a connection that looks connected.
        const ScopedValue inProcess(FInProcessError, true);
        FConnected = true;
        Quietly(OnReconnectError);
        FConnected = false;
      }
      return;
    }
    {
      const ScopedValue inProcess(FInProcessError, true);
      Quietly([&] {
        constexpr int kLongestReconnect = 30;  // seconds, where the application has set no limit
        Variant timeout;
        GetProp(prConnectionTimeout, timeout);
        {
          const Finally restore([&] { Quietly([&] { SetProp(prConnectionTimeout, timeout); }); });
          if (attempt == 0) {
            // The server is probably gone: do not wait long for its farewell.
            SetProp(prConnectionTimeout, 1);
            Quietly([&] { Disconnect(); });
          }
          SetProp(prConnectionTimeout, timeout.ToInt32() > 0 ? timeout.ToInt32() : kLongestReconnect);
          Connect();
        }
        if (OnReconnectSuccess) OnReconnectSuccess();
        reconnected = true;
      });
    }
    if (reconnected) {
      if (reexecute) throw EFailOver(cause);
      return;
    }
    ++attempt;
  }
}

void TCRConnection::RaiseError(EDAError& error) {
  bool fail = true;
  if (!ErrorsWait && !error.IsTold) {
    error.IsTold = !FInProcessError;
    DoError(error, fail);
  }
  if (fail) error.Raise();
  Abort();
}

}  // namespace tervak

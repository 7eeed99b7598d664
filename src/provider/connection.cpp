#include "provider/connection.h"

#include <variant>

#include "provider/alerter.h"
#include "runtime/scoped_value.h"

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

namespace {

using TOption = std::variant<String*, bool*, int*, TCRSocksVersion*>;

void Store(const Variant& value, String& into) { into = value.ToString(); }
void Store(const Variant& value, bool& into) { into = value.ToBoolean(); }
void Store(const Variant& value, int& into) { into = value.ToInt32(); }
void Store(const Variant& value, TCRSocksVersion& into) {
  into = static_cast<TCRSocksVersion>(value.ToInt32());
}
void Load(const TCRSocksVersion& from, Variant& value) { value = static_cast<int>(from); }
template <class T>
void Load(const T& from, Variant& value) {
  value = from;
}

}  // namespace

// The options that are kept as they are set.
struct TCRConnection::TOptions {
  static TOption Find(int propId, TCRConnection& c) {
    switch (propId) {
      case prAutoCommit:
        return &c.FAutoCommit;
      case prConvertEOL:
        return &c.FConvertEOL;
      case prDisconnectedMode:
        return &c.FDisconnectedMode;
      case prEnableBCD:
        return &c.FEnableBCD;
      case prEnableFMTBCD:
        return &c.FEnableFMTBCD;
      case prExtraOptionFlag:
        return &c.FExtraOptionFlag;
      case prUseHttp:
        return &c.FHttpOptions.Enabled;
      case prHttpUrl:
        return &c.FHttpOptions.Url;
      case prHttpUsername:
        return &c.FHttpOptions.Username;
      case prHttpPassword:
        return &c.FHttpOptions.Password;
      case prHttpTrustServerCertificate:
        return &c.FHttpOptions.TrustServerCertificate;
      case prProxyHostname:
        return &c.FProxyOptions.Hostname;
      case prProxyPort:
        return &c.FProxyOptions.Port;
      case prProxyUsername:
        return &c.FProxyOptions.Username;
      case prProxyPassword:
        return &c.FProxyOptions.Password;
      case prProxySocksVersion:
        return &c.FProxyOptions.SocksVersion;
      case prProxyResolveDNS:
        return &c.FProxyOptions.ResolveDNS;
      case prUseSSL:
        return &c.FSSLOptions.Enabled;
      case prSSLCA:
        return &c.FSSLOptions.CA;
      case prSSLCert:
        return &c.FSSLOptions.Cert;
      case prSSLKey:
        return &c.FSSLOptions.Key;
      case prSSLCipher:
        return &c.FSSLOptions.Cipher;
      case prSSLIgnoreServerCertificateValidity:
        return &c.FSSLOptions.IgnoreServerCertificateValidity;
      case prSSLIgnoreServerCertificateConstraints:
        return &c.FSSLOptions.IgnoreServerCertificateConstraints;
      case prSSLTrustServerCertificate:
        return &c.FSSLOptions.TrustServerCertificate;
      case prSSLIgnoreServerCertificateInsecurity:
        return &c.FSSLOptions.IgnoreServerCertificateInsecurity;
    }
    UnknownProperty(propId);
  }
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
  }
  std::visit([&](auto* option) { Store(value, *option); }, TOptions::Find(propId, *this));
  return true;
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
    case prConnectionTimeout:
    case prMaxStringSize:
      value = 0;
      return true;
  }
  std::visit([&](const auto* option) { Load(*option, value); }, TOptions::Find(propId, *this));
  return true;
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

// --- Errors and failover

void TCRConnection::DoError(EDAError& error, bool& fail) {
  if (FInProcessError) return;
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
      if (attempt == 0) {
        // The server is probably gone: do not wait long for its farewell.
        Quietly([&] {
          Variant timeout;
          GetProp(prConnectionTimeout, timeout);
          SetProp(prConnectionTimeout, 1);
          Quietly([&] { Disconnect(); });
          SetProp(prConnectionTimeout, timeout);
        });
      }
      Quietly([&] {
        Connect();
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
  if (!ErrorsWait) DoError(error, fail);
  if (fail) error.Raise();
  Abort();
}

}  // namespace tervak

#include "tervak/oracle/oci_connection.h"

#include <algorithm>

#include "tervak/oracle/change_notification.h"
#include "tervak/oracle/oci_alerter.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_loader.h"
#include "tervak/oracle/oci_metadata.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_transaction.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/protocol_settings.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"

namespace tervak {

// --- Life

const TCRConnectionClass::Record TOCIConnection::Class{"TOCIConnection", nullptr,
                                                       MakerOf<TOCIConnection, TCRConnection>};

void TOCIConnection::AfterConstruction() {
  TCRConnection::AfterConstruction();
  FAutoCommit = true;
}

void TOCIConnection::BeforeDestruction() noexcept {
  Quietly([&] { Disconnect(); });
  FTimeoutThread.reset();
  TCRConnection::BeforeDestruction();
}

TCRCommandClass TOCIConnection::GetCommandClass() const { return &TOCICommand::Class; }
const TCRRecordSetClass& TOCIConnection::GetRecordSetClass() const { return TOCIRecordSetClass::Get(); }
TCRTransactionClass TOCIConnection::GetTransactionClass() const { return &TOCITransaction::Class; }
TCRMetaDataClass TOCIConnection::GetMetaDataClass() const { return &TOCIMetaData::Class; }
TCRLoaderClass TOCIConnection::GetLoaderClass() const { return &TOCILoader::Class; }
TCRAlerterClass TOCIConnection::GetAlerterClass() const { return &TOCIAlerter::Class; }
Own<TCRMapRules> TOCIConnection::CreateMapRules() const { return New<TOraMapRules>(); }

Ref<TSharedObject> TOCIConnection::CreateObject(TDataTypeCode dataType, TCRTransaction*) {
  return NewOraObject(dataType, FSvcCtx);
}

void TOCIConnection::InitInternalCommand(TCRCommand& command) {
  command.SetProp(prAutoCommit, false);
  static_cast<TOCICommand&>(command).IsInternal = true;
}

TOracleHome& TOCIConnection::GetHome() const {
  return FOptions.Direct ? OracleHomes().Direct() : OracleHomes().GetHome(FOptions.HomeName);
}

// --- Connect and disconnect

void TOCIConnection::Connect(const String& poolName) {
  if (FConnected) return;
  try {
    BeginSession(poolName);
    SendStatementCacheSize();
    FConnected = true;
    SetUpSession();
    TCRConnection::Connect(poolName);
  } catch (const EFailOver&) {
    throw;  // a further attempt has succeeded
  } catch (...) {
    if (FConnected)
      Quietly([&] { Disconnect(); });
    else
      ReleaseSession();
    throw;
  }
}

static uint32_t SessionMode(int connectMode) {
  static constexpr uint32_t modes[] = {OCI_DEFAULT,   OCI_SYSOPER, OCI_SYSDBA, OCI_SYSASM,
                                       OCI_SYSBACKUP, OCI_SYSDG,   OCI_SYSKM};
  Assert(connectMode >= cmNormal && connectMode <= cmSysKM, "Unknown connect mode");
  return modes[connectMode];
}

static void SetText(TOCISvcCtx& svcCtx, OCIHandle handle, uint32_t type, uint32_t attribute,
                    const String& value) {
  const StringToOCIText text(value, svcCtx.UnicodeEnv());
  CallServer(svcCtx, [&] {
    return svcCtx.OCI8().OCIAttrSet(handle, type, text.Ptr(), text.Size(), attribute, svcCtx.hOCIError());
  }).Check();
}

static void SetObject(TOCISvcCtx& svcCtx, OCIHandle handle, uint32_t type, uint32_t attribute,
                      const void* object) {
  CallServer(svcCtx, [&] {
    return svcCtx.OCI8().OCIAttrSet(handle, type, object, 0, attribute, svcCtx.hOCIError());
  }).Check();
}

Ref<TOCIEnvironment> TOCIConnection::GetEnvironment() const {
  return GetHome().AllocEnvironment(FUnicodeEnvironment, FOptions.Direct ? 0 : FOptions.SubscriptionPort);
}

void TOCIConnection::BeginSession(const String& poolName) {
  ReleaseSession();
  if (!poolName.empty()) FPoolName = poolName;
  const Ref<TOCIEnvironment> environment = GetEnvironment();
  if (FUnicodeEnvironment && !FOptions.UseUnicode)
    throw Exception(u"UseUnicode option must be set to True for Unicode OCI environment");
  if (!FOptions.Direct) RefuseTransport();
  ChangeSvcCtx(NewShared<TOCISvcCtx>(environment, FOptions.UseUnicode));
  const auto alloc = [&](OCIHandle& handle, uint32_t type) {
    Check(CallServer(*FSvcCtx, [&] {
      return FSvcCtx->OCI8().OCIHandleAlloc(FSvcCtx->hOCIEnv(), &handle, type, 0, nullptr);
    }));
  };
  alloc(FhSession, OCI_HTYPE_SESSION);
  if (!FPoolName.empty()) return TakePooledSession();
  FSvcCtx->AllocSvcCtxHandle();
  if (!ProxyConnection) {
    alloc(FhServer, OCI_HTYPE_SERVER);
    AttachServer();
  }
  const OCIHandle svcCtx = FSvcCtx->hOCISvcCtx();
  SetObject(*FSvcCtx, svcCtx, OCI_HTYPE_SVCCTX, OCI_ATTR_SERVER,
            ProxyConnection ? ProxyConnection->GetSessionHandle(OCI_ATTR_SERVER) : FhServer);
  if (!FOptions.ClientIdentifier.empty())
    SetText(*FSvcCtx, FhSession, OCI_HTYPE_SESSION, OCI_ATTR_CLIENT_IDENTIFIER, FOptions.ClientIdentifier);
  const uint32_t credentials = SetCredentials();
  uint32_t mode = SessionMode(FOptions.ConnectMode);
  if (FOptions.Direct)
    SetTransport();
  else if (FOptions.StatementCache)
    mode |= OCI_STMT_CACHE;
  Check(CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCISessionBegin(svcCtx, FSvcCtx->hOCIError(), FhSession, credentials, mode);
  }));
  SetObject(*FSvcCtx, svcCtx, OCI_HTYPE_SVCCTX, OCI_ATTR_SESSION, FhSession);
}

void TOCIConnection::AttachServer() {
  const StringToOCIText server(FServer, FUnicodeEnvironment);
  Check(CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCIServerAttach(FhServer, FSvcCtx->hOCIError(), server.Ptr(),
                                           static_cast<int32_t>(server.Size()), OCI_DEFAULT);
  }));
  if (FOptions.Direct) return;
  if (!FOptions.InternalName.empty())
    SetText(*FSvcCtx, FhServer, OCI_HTYPE_SERVER, OCI_ATTR_INTERNAL_NAME, FOptions.InternalName);
  FFailover = {FailoverCallback, this};
  SetObject(*FSvcCtx, FhServer, OCI_HTYPE_SERVER, OCI_ATTR_FOCBK, &FFailover);
}

uint32_t TOCIConnection::SetCredentials() {
  if (FUsername.empty() && !ProxyConnection) return OCI_CRED_EXT;
  SetText(*FSvcCtx, FhSession, OCI_HTYPE_SESSION, OCI_ATTR_USERNAME, FUsername);
  if (!ProxyConnection || !FPassword.empty())
    SetText(*FSvcCtx, FhSession, OCI_HTYPE_SESSION, OCI_ATTR_PASSWORD, FPassword);
  if (!ProxyConnection) return OCI_CRED_RDBMS;
  SetObject(*FSvcCtx, FhSession, OCI_HTYPE_SESSION, OCI_ATTR_PROXY_CREDENTIALS,
            ProxyConnection->GetSessionHandle(OCI_ATTR_SESSION));
  return OCI_CRED_PROXY;
}

// The library's own pools have made theirs themselves.
OCIHandle TOCIConnection::GetSessionHandle(uint32_t attribute) const {
  OCIHandle handle = nullptr;
  CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCIAttrGet(FSvcCtx->hOCISvcCtx(), OCI_HTYPE_SVCCTX, &handle, nullptr, attribute,
                                      FSvcCtx->hOCIError());
  }).Check();
  return handle;
}

// What only the network client has to be told: a client library has its own files for it.
void TOCIConnection::SetTransport() {
  const OCIHandle svcCtx = FSvcCtx->hOCISvcCtx();
  const auto setNumber = [&](uint32_t attribute, int value) {
    const auto number = static_cast<uint32_t>(value);
    SetObject(*FSvcCtx, svcCtx, OCI_HTYPE_SVCCTX, attribute, &number);
  };
  const auto setObject = [&](uint32_t attribute, const void* object) {
    SetObject(*FSvcCtx, svcCtx, OCI_HTYPE_SVCCTX, attribute, object);
  };
  setNumber(OCI_ATTR_CONNECT_TIMEOUT, FOptions.ConnectionTimeout);
  if (FOptions.UseUnicode)
    setNumber(OCI_ATTR_CHARSET_ID, csUtf16);
  else if (!FOptions.Charset.empty())
    SetText(*FSvcCtx, svcCtx, OCI_HTYPE_SVCCTX, OCI_ATTR_CHARSET_NAME, FOptions.Charset);
  setNumber(OCI_ATTR_IP_VERSION, FOptions.IPVersion);
  setObject(OCI_ATTR_IO_HANDLER, IOHandler);
  setObject(OCI_ATTR_HTTP_OPTIONS, &FHttpOptions);
  setObject(OCI_ATTR_PROXY_OPTIONS, &FProxyOptions);
  for (String* file : {&FSSLOptions.Key, &FSSLOptions.Cert, &FSSLOptions.CA})
    std::ranges::replace(*file, u'\\', u'/');
  setObject(OCI_ATTR_SSL_OPTIONS, &FSSLOptions);
}

// A client library would connect without them.
void TOCIConnection::RefuseTransport() const {
  const char16_t* const wanted = FSSLOptions.Enabled               ? u"SSL options"
                                 : FHttpOptions.Enabled            ? u"An HTTP tunnel"
                                 : !FProxyOptions.Hostname.empty() ? u"A proxy"
                                 : IOHandler                       ? u"An I/O handler"
                                                                   : nullptr;
  if (wanted)
    throw Exception(
        Format(u"%s cannot be passed on to an Oracle client library, which has its own configuration files",
               wanted));
}

void TOCIConnection::SendStatementCacheSize() {
  if (!FSvcCtx || FOptions.Direct || !FOptions.StatementCache) return;
  const auto size = static_cast<uint32_t>(FOptions.StatementCacheSize);
  SetObject(*FSvcCtx, FSvcCtx->hOCISvcCtx(), OCI_HTYPE_SVCCTX, OCI_ATTR_STMTCACHESIZE, &size);
}

// --- A client library's own ways

void TOCIConnection::TakePooledSession() {
  SetCredentials();
  const StringToOCIText pool(FPoolName, FUnicodeEnvironment);
  OCIHandle svcCtx = nullptr;
  void* tag = nullptr;
  uint32_t tagLength = 0;
  int32_t found = 0;
  Check(CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCISessionGet(FSvcCtx->hOCIEnv(), FSvcCtx->hOCIError(), &svcCtx, FhSession,
                                         pool.Ptr(), pool.Size(), nullptr, 0, &tag, &tagLength, &found,
                                         OCI_SESSGET_SPOOL);
  }));
  FSvcCtx->AdoptSvcCtxHandle(svcCtx);
  FIsPooledSession = true;
}

// On the thread of the call that met the loss, inside of that call.
int32_t TOCIConnection::FailoverCallback(void*, void*, void* context, uint32_t type,
                                         uint32_t event) noexcept {
  auto& self = *static_cast<TOCIConnection*>(context);
  bool retry = false;
  if (event == OCI_FO_END) Quietly([&] { self.SetUpSession(); });
  Quietly([&] {
    if (self.OnFailover) self.OnFailover(event, type, retry);
  });
  return retry ? OCI_FO_RETRY : OCI_SUCCESS;
}

Ref<TOCISvcCtx> TOCIConnection::ChangeSvcCtx(Ref<TOCISvcCtx> svcCtx) noexcept {
  TLock lock(FSvcCtxLock);
  return std::exchange(FSvcCtx, std::move(svcCtx));
}

void TOCIConnection::ReleaseSession(bool isSettled) noexcept {
  const bool isPooled = std::exchange(FIsPooledSession, false);
  if (const Ref<TOCISvcCtx> svcCtx = ChangeSvcCtx(nullptr)) {
    TLock lock(svcCtx->CallLock());
    if (FOwnsSession) ObjectTypes().ClearTypes(*svcCtx);
    if (isPooled) {
      const OCIHandle handle = svcCtx->DetachSvcCtxHandle();
      Quietly([&] {
        svcCtx->OCI8().OCISessionRelease(handle, svcCtx->hOCIError(), nullptr, 0,
                                         isSettled ? OCI_DEFAULT : OCI_SESSRLS_DROPSESS);
      });
    } else if (FOwnsSession) {
      svcCtx->FreeSvcCtxHandle();  // closes the connection when that is still open
    }
    Quietly([&] {
      if (FhSession) svcCtx->OCI8().OCIHandleFree(FhSession, OCI_HTYPE_SESSION);
      if (FhServer) svcCtx->OCI8().OCIHandleFree(FhServer, OCI_HTYPE_SERVER);
    });
  }
  FhSession = FhServer = nullptr;
  FOwnsSession = true;
}

TOCIConnection::TImpatience::TImpatience(Ref<TOCISvcCtx> svcCtx) : FSvcCtx(std::move(svcCtx)) {
  SetTimeout(kLongestSilence);
}

void TOCIConnection::TImpatience::SetTimeout(int seconds) noexcept {
  if (!FSvcCtx || !FSvcCtx->Home().IsDirect()) return;
  Quietly([&] {
    SetObject(*FSvcCtx, FSvcCtx->hOCISvcCtx(), OCI_HTYPE_SVCCTX, OCI_ATTR_ANSWER_TIMEOUT, &seconds);
  });
}

bool TOCIConnection::SettleSession() noexcept {
  const TImpatience impatience(FSvcCtx);
  try {
    TOCIChangeNotification::UnregisterAll(*FSvcCtx);
    GetInternalTransaction().Commit();  // locks of queries are open work, too
    if (FSchemaChanged) SetCurrentSchema(String(FOptions.Schema));
    return true;
  } catch (...) {
    return false;
  }
}

void TOCIConnection::Disconnect() {
  if (!FConnected) return;
  const bool isSettled = !FIsPooledSession || (IsValid && SettleSession());
  FConnected = false;
  if (FSvcCtx && FOwnsSession) TOCIChangeNotification::UnregisterAll(*FSvcCtx);
  if (FSvcCtx && FOwnsSession && !FIsPooledSession && FSvcCtx->hOCISvcCtx()) {
    Quietly([&] {  // a server that is gone needs no farewell
      TLock lock(FSvcCtx->CallLock());
      const TOCI8API& api = FSvcCtx->OCI8();
      api.OCISessionEnd(FSvcCtx->hOCISvcCtx(), FSvcCtx->hOCIError(), FhSession, OCI_DEFAULT);
      if (FhServer) api.OCIServerDetach(FhServer, FSvcCtx->hOCIError(), OCI_DEFAULT);
    });
  }
  ReleaseSession(isSettled);

  FSchemaChanged = FHidesTransactions = false;
  FOracleVersionFull.clear();
  FOracleVersion = 0;
  FCachedSchema.clear();
  FCachedUser.clear();
  for (TNlsParam& param : FNlsParams)
    if (!param.IsUserDefined) param.Value.clear();
}

void TOCIConnection::Assign(const TCRConnection& source) {
  TCRConnection::Assign(source);
  const auto& other = dynamic_cast<const TOCIConnection&>(source);
  FOptions = other.FOptions;
  FNlsParams = other.FNlsParams;
}

void TOCIConnection::AssignConnect(TCRConnection& source) {
  if (&source == this) return;
  auto& other = dynamic_cast<TOCIConnection&>(source);
  Disconnect();
  Assign(source);
  FUnicodeEnvironment = other.FUnicodeEnvironment;
  ChangeSvcCtx(other.FSvcCtx);
  FOwnsSession = false;
  FConnected = FSvcCtx && FSvcCtx->hOCISvcCtx();
  FCachedSchema = other.FCachedSchema;
  FCachedUser = other.FCachedUser;
  GetInternalTransaction().AssignConnect(other.GetInternalTransaction());
}

// --- Transactions that others may end

std::optional<String> TOCIConnection::AskTransactionId(bool create) {
  if (FHidesTransactions) return std::nullopt;
  const auto command = GetInternalCommand();
  command->SetSQL(Format(u"begin  :result := sys.dbms_transaction.local_transaction_id%s; end;",
                         create ? u"(true)" : u""));
  TParamDesc& result = command->Params[0];
  result.SetDataType(dtString);
  result.SetParamType(pdOutput);
  result.SetSize(4000);
  const TUnbroken whole(*this);  // a break is meant for the statement that this belongs to
  std::optional<EOraError> refusal;
  try {
    std::optional<ScopedValue<bool>> wait;
    if (!TExecThread::IsCurrent()) wait.emplace(ErrorsWait, true);
    command->Execute();
    return result.GetValue().ToString();
  } catch (EOraError& error) {
    refusal = error;
  }
  constexpr int kNotCompiled = 6550;  // the package is hidden from this user
  if (refusal->ErrorCode != kNotCompiled) {
    if (!TExecThread::IsCurrent()) RaiseError(*refusal);
    refusal->Raise();
  }
  FHidesTransactions = true;
  return std::nullopt;
}

void TOCIConnection::EndSending() {
  TCRConnection::EndSending();
  if (!HasOpenWork()) SentWorkEnded(true);
}

// --- Calls

void TOCIConnection::Check(const TOCIResult& result, TComponent* component) {
  if (result.Status == OCI_SUCCESS) return;
  FLastError = result.Code;
  EOraError error(result.Code, result.Text);
  error.Component = component;
  constexpr int kCompiledWithErrors = 24344;
  if (result.Status == OCI_SUCCESS_WITH_INFO && result.Code != kCompiledWithErrors) {
    if (OnInfoMessage) OnInfoMessage(error);
    return;
  }
  if (!TExecThread::IsCurrent()) RaiseError(error);  // its owner is not asked there
  error.Raise();
}

bool TOCIConnection::BreakExec() {
  const TLock lock(FSvcCtxLock);  // until it is sent: the next call may be one that must not be broken
  return FSvcCtx && FUnbrokenCalls == 0 && FSvcCtx->Break();
}

// Before a server answers the break it undoes the statement, which takes about as long as that has run. One that
// stays silent is lost.
int TOCIConnection::CallTimedOut(int limit) {
  constexpr int kPatience = 30;
  // One that the user has broken off may take its time.
  if (limit > 0) return BreakExec() ? std::max(kPatience, 4 * limit) : 0;
  const TLock lock(FSvcCtxLock);
  if (FSvcCtx) FSvcCtx->GiveUp();
  return 0;
}

TOCIConnection::TTimeoutUse::TTimeoutUse(TOCIConnection& connection, int timeout) {
  if (timeout <= 0) return;
  if (!connection.FTimeoutThread)
    connection.FTimeoutThread =
        std::make_unique<TTimeoutThread>([&connection](int limit) { return connection.CallTimedOut(limit); });
  FThread = connection.FTimeoutThread.get();
  FThread->Run(timeout);
}
TOCIConnection::TTimeoutUse::~TTimeoutUse() {
  if (FThread) FThread->Stop();
}

void TOCIConnection::Ping() {
  CheckConnected();
  if (FSvcCtx->Home().IsDirect()) {
    ExecuteSQL(u"Begin Null; End;");
    return;
  }
  Check(CallWithTimeout(*FSvcCtx, 0, [&] {
    return FSvcCtx->OCI8().OCIPing(FSvcCtx->hOCISvcCtx(), FSvcCtx->hOCIError(), OCI_DEFAULT);
  }));
}

bool TOCIConnection::CheckIsValid() {
  if (!IsValid) return false;
  const TImpatience impatience(FSvcCtx);
  IsValid = false;
  Quietly([&] {
    if (!FSvcCtx) return;
    if (FSvcCtx->Home().IsDirect())
      GetInternalTransaction().Commit();
    else
      Ping();
    IsValid = true;
  });
  return IsValid;
}

}  // namespace tervak

#include "client_calls.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

struct TFailover {
  int32_t (*Function)(void*, void*, void*, uint32_t, uint32_t) = nullptr;
  void* Context = nullptr;
};
std::map<OCIHandle, TFailover> Failovers;  // by server handle

int32_t AllocHandle(OCIHandle parent, OCIHandle* handle, uint32_t type, size_t extraSize, void** extra) {
  switch (type) {
    case OCI_HTYPE_TRANS:
    case OCI_HTYPE_SUBSCRIPTION:
    case OCI_HTYPE_SPOOL:
      *handle = HandleOf(new TPlainHandle(ObjectOf(parent), type));
      return OCI_SUCCESS;
    default:
      return DirectAPI().OCIHandleAlloc(parent, handle, type, extraSize, extra);
  }
}

int32_t SetAttribute(OCIHandle handle, uint32_t type, const void* value, uint32_t size, uint32_t attribute,
                     OCIHandle error) {
  std::lock_guard lock(Facts().Lock);
  const OCIHandle object = static_cast<OCIHandle>(const_cast<void*>(value));
  if (type == OCI_HTYPE_SVCCTX) {
    TSessionFacts& session = Facts().Sessions[handle];
    if (attribute == OCI_ATTR_SERVER) session.Server = object;
    if (attribute == OCI_ATTR_STMTCACHESIZE) return session.CachesStatements ? OCI_SUCCESS : OCI_ERROR;
    if (attribute == OCI_ATTR_TRANS) return session.Transaction = object, OCI_SUCCESS;
  }
  if (type == OCI_HTYPE_SERVER && attribute == OCI_ATTR_INTERNAL_NAME) return OCI_SUCCESS;
  if (type == OCI_HTYPE_SERVER && attribute == OCI_ATTR_FOCBK) {
    Failovers[handle] = *static_cast<const TFailover*>(value);
    return OCI_SUCCESS;
  }
  if (type == OCI_HTYPE_SESSION && attribute == OCI_ATTR_PROXY_CREDENTIALS) {
    // The proxy's password opens the session.
    auto* const proxy = dynamic_cast<TNetAuthInfo*>(ObjectOf(object));
    if (!proxy) return OCI_INVALID_HANDLE;
    dynamic_cast<TNetAuthInfo&>(*ObjectOf(handle)).Password = proxy->Password;
    return OCI_SUCCESS;
  }
  if (type == OCI_HTYPE_STMT && attribute == OCI_ATTR_CHNF_REGHANDLE) {
    Facts().Statements[handle].Subscription = object;
    return OCI_SUCCESS;
  }
  return DirectAPI().OCIAttrSet(handle, type, value, size, attribute, error);
}

int32_t BeginSession(OCIHandle svcCtx, OCIHandle error, OCIHandle session, uint32_t credentials,
                     uint32_t mode) {
  std::lock_guard lock(Facts().Lock);
  TSessionFacts& facts = Facts().Sessions[svcCtx];
  if (!facts.Server) return OCI_INVALID_HANDLE;
  facts.User = session;
  facts.CachesStatements = mode & OCI_STMT_CACHE;
  facts.Mode = mode & ~uint32_t{OCI_STMT_CACHE};
  return DirectAPI().OCISessionBegin(
      svcCtx, error, session, credentials == OCI_CRED_PROXY ? OCI_CRED_RDBMS : credentials, facts.Mode);
}

// A lost session is opened anew, and the application told.
int32_t Ping(OCIHandle svcCtx, OCIHandle error, uint32_t) {
  char version[510];
  const auto ask = [&] {
    return DirectAPI().OCIServerVersion(svcCtx, error, version, sizeof version, OCI_HTYPE_SVCCTX);
  };
  int32_t status = DirectAPI().OCITransCommit(svcCtx, error, 0);
  if (status == OCI_SUCCESS) return ask();
  const TSessionFacts facts = Facts().Sessions[svcCtx];
  const TFailover failover = Failovers[facts.Server];
  if (!failover.Function) return status;
  constexpr uint32_t kSession = 2;
  failover.Function(svcCtx, nullptr, failover.Context, kSession, OCI_FO_BEGIN);
  do status = DirectAPI().OCISessionBegin(svcCtx, error, facts.User, OCI_CRED_RDBMS, facts.Mode);
  while (status != OCI_SUCCESS &&
         failover.Function(svcCtx, nullptr, failover.Context, kSession, OCI_FO_ERROR) == OCI_FO_RETRY);
  if (status == OCI_SUCCESS) failover.Function(svcCtx, nullptr, failover.Context, kSession, OCI_FO_END);
  return status;
}

// --- Pools

struct TPooled {
  OCIHandle SvcCtx, Server, User;
  AnsiString Account;
};
std::multimap<AnsiString, TPooled> Idle;  // by pool
std::map<OCIHandle, std::pair<AnsiString, TPooled>> Taken;
struct TPool {
  AnsiString Server;
  uint32_t Mode;
};
std::map<AnsiString, TPool> Pools;

int32_t CreatePool(OCIHandle, OCIHandle, OCIHandle pool, void** name, uint32_t* nameLength,
                   const void* server, uint32_t serverLength, uint32_t min, uint32_t max, uint32_t,
                   const void*, uint32_t, const void*, uint32_t, uint32_t mode) {
  if (min > max) return OCI_ERROR;
  std::lock_guard lock(Facts().Lock);
  AnsiString& made = dynamic_cast<TPlainHandle&>(*ObjectOf(pool)).Texts[0];
  made = "pool " + std::to_string(Pools.size());
  Pools[made] = {{static_cast<const char*>(server), serverLength}, mode};
  *name = made.data();
  *nameLength = static_cast<uint32_t>(made.size());
  return OCI_SUCCESS;
}

int32_t GetSession(OCIHandle env, OCIHandle error, OCIHandle* svcCtx, OCIHandle user, const void* pool,
                   uint32_t poolLength, const void*, uint32_t, void**, uint32_t*, int32_t*, uint32_t mode) {
  std::lock_guard lock(Facts().Lock);
  const AnsiString name(static_cast<const char*>(pool), poolLength);
  if (mode != OCI_SESSGET_SPOOL || !Pools.contains(name)) return OCI_ERROR;
  const auto& wanted = dynamic_cast<TNetAuthInfo&>(*ObjectOf(user));
  const AnsiString account = ToUtf8(wanted.Username + u"/" + wanted.Password);
  for (auto it = Idle.lower_bound(name); it != Idle.upper_bound(name); ++it)
    if (it->second.Account == account) {
      *svcCtx = it->second.SvcCtx;
      Taken[*svcCtx] = *it;
      Idle.erase(it);
      return OCI_SUCCESS;
    }
  const TOCI8API& api = ClientCalls();
  TPooled made{.SvcCtx = nullptr, .Server = nullptr, .User = nullptr, .Account = account};
  api.OCIHandleAlloc(env, &made.SvcCtx, OCI_HTYPE_SVCCTX, 0, nullptr);
  api.OCIHandleAlloc(env, &made.Server, OCI_HTYPE_SERVER, 0, nullptr);
  api.OCIHandleAlloc(env, &made.User, OCI_HTYPE_SESSION, 0, nullptr);
  auto& info = dynamic_cast<TNetAuthInfo&>(*ObjectOf(made.User));
  info.Username = wanted.Username;
  info.Password = wanted.Password;
  const TPool& from = Pools[name];
  api.OCIServerAttach(made.Server, error, from.Server.data(), static_cast<int32_t>(from.Server.size()), 0);
  api.OCIAttrSet(made.SvcCtx, OCI_HTYPE_SVCCTX, made.Server, 0, OCI_ATTR_SERVER, error);
  const int32_t status = api.OCISessionBegin(made.SvcCtx, error, made.User, OCI_CRED_RDBMS,
                                             from.Mode & OCI_SPC_STMTCACHE ? uint32_t{OCI_STMT_CACHE} : 0);
  if (status == OCI_ERROR) return status;
  Taken[made.SvcCtx] = {name, made};
  *svcCtx = made.SvcCtx;
  return status;
}

int32_t ReleaseSession(OCIHandle svcCtx, OCIHandle error, const void*, uint32_t, uint32_t) {
  std::lock_guard lock(Facts().Lock);
  const auto taken = Taken.find(svcCtx);
  if (taken == Taken.end()) return OCI_INVALID_HANDLE;
  DirectAPI().OCITransRollback(svcCtx, error, 0);
  Idle.insert(taken->second);
  Taken.erase(taken);
  return OCI_SUCCESS;
}

int32_t DestroyPool(OCIHandle pool, OCIHandle, uint32_t) {
  std::lock_guard lock(Facts().Lock);
  const AnsiString name = dynamic_cast<TPlainHandle&>(*ObjectOf(pool)).Texts[0];
  for (auto it = Idle.lower_bound(name); it != Idle.upper_bound(name); it = Idle.erase(it))
    for (OCIHandle handle : {it->second.SvcCtx, it->second.Server, it->second.User}) delete ObjectOf(handle);
  return Pools.erase(name) ? OCI_SUCCESS : OCI_ERROR;
}

}  // namespace

void InstallSessions(TOCI8API& api) {
  api.OCIHandleAlloc = AllocHandle;
  api.OCIAttrSet = SetAttribute;
  api.OCISessionBegin = BeginSession;
  api.OCIPing = Ping;
  api.OCISessionPoolCreate = CreatePool;
  api.OCISessionPoolDestroy = DestroyPool;
  api.OCISessionGet = GetSession;
  api.OCISessionRelease = ReleaseSession;
}

// --- Branches: each is the session's own transaction. A second phase without the first is refused.

// As <xa.h> has it: format, two lengths, and 128 bytes for what they measure.
static bool IsTransactionId(const std::string& xid) {
  long numbers[3] = {};
  if (xid.size() != sizeof numbers + 128) return false;
  std::memcpy(numbers, xid.data(), sizeof numbers);
  const auto [format, length, qualifierLength] = numbers;
  return format >= 0 && length > 0 && length <= 64 && qualifierLength >= 0 && qualifierLength <= 64;
}

void InstallTransactions(TOCI8API& api) {
  api.OCITransStart = [](OCIHandle svcCtx, OCIHandle, uint32_t, uint32_t flags) -> int32_t {
    TSessionFacts& session = Facts().Sessions[svcCtx];
    auto* const branch = dynamic_cast<TPlainHandle*>(ObjectOf(session.Transaction));
    if (!branch || !(flags & (OCI_TRANS_NEW | OCI_TRANS_RESUME))) return OCI_ERROR;
    return IsTransactionId(branch->Texts[OCI_ATTR_XID]) || !branch->Texts[OCI_ATTR_TRANS_NAME].empty()
               ? OCI_SUCCESS
               : OCI_ERROR;
  };
  api.OCITransPrepare = [](OCIHandle svcCtx, OCIHandle, uint32_t) -> int32_t {
    TSessionFacts& session = Facts().Sessions[svcCtx];
    session.IsPrepared = session.Transaction;
    return session.IsPrepared ? OCI_SUCCESS : OCI_ERROR;
  };
  api.OCITransDetach = [](OCIHandle svcCtx, OCIHandle, uint32_t) -> int32_t {
    return Facts().Sessions[svcCtx].Transaction ? OCI_SUCCESS : OCI_ERROR;
  };
  api.OCITransCommit = [](OCIHandle svcCtx, OCIHandle error, uint32_t flags) -> int32_t {
    if (((flags & OCI_TRANS_TWOPHASE) != 0) != std::exchange(Facts().Sessions[svcCtx].IsPrepared, false))
      return OCI_ERROR;
    return DirectAPI().OCITransCommit(svcCtx, error, 0);
  };
  api.OCITransRollback = [](OCIHandle svcCtx, OCIHandle error, uint32_t) {
    Facts().Sessions[svcCtx].IsPrepared = false;
    return DirectAPI().OCITransRollback(svcCtx, error, 0);
  };
}

}  // namespace tervak

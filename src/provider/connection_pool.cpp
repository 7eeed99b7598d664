#include "tervak/provider/connection_pool.h"

#include <algorithm>

#include "tervak/runtime/text.h"

namespace tervak {

// --- Parameters

bool TCRConnectionParameters::HasProp(int propId) const {
  return propId == prDatabase || propId == prPort || (propId >= prUseHttp && propId <= prProxyResolveDNS) ||
         (propId >= prSSLCA && propId <= prSSLCipher);
}

bool TCRConnectionParameters::SetProp(int propId, const Variant& value) {
  if (!HasProp(propId)) UnknownProperty(propId);
  FProps[propId] = value;
  return true;
}

bool TCRConnectionParameters::SameProp(int propId, const Variant& a, const Variant& b) const {
  return propId == prProxyResolveDNS || a == b;  // who looks up names makes no difference
}

// Quoted names may differ in nothing but case and still be two accounts.
static bool SameAccount(const String& a, const String& b) {
  return a == b || (!a.starts_with(u'"') && !b.starts_with(u'"') && SameText(a, b));
}

bool TCRConnectionParameters::SameLogin(const TCRConnectionParameters& other) const {
  return SameAccount(Username, other.Username) && Password == other.Password;
}

bool TCRConnectionParameters::Equals(const TCRConnectionParameters& other) const {
  return MinPoolSize == other.MinPoolSize && MaxPoolSize == other.MaxPoolSize &&
         ConnectionLifeTime == other.ConnectionLifeTime && Validate == other.Validate && SameLogin(other) &&
         SameText(Server, other.Server) && IOHandler == other.IOHandler &&
         std::ranges::equal(FProps, other.FProps, [&](const auto& a, const auto& b) {
           return a.first == b.first && SameProp(a.first, a.second, b.second);
         });
}

void TCRConnectionParameters::ApplyTo(TCRConnection& connection) const {
  connection.SetServer(Server);
  connection.SetUsername(Username);
  connection.SetPassword(Password);
  connection.IOHandler = IOHandler;
  for (const auto& [propId, value] : FProps) connection.SetProp(propId, value);
}

String TCRConnectionParameters::AsString() const {
  return Format(
      u"Username=%s\rServer=%s\rMinPoolSize=%d\rMaxPoolSize=%d\rConnectionLifeTime=%d\rValidate=%s\r",
      Username, Server, MinPoolSize, MaxPoolSize, ConnectionLifeTime, BoolToStr(Validate));
}

// --- Places

TPoolPlace::TPoolPlace(std::shared_ptr<TCRConnectionPool> pool) : Pool(std::move(pool)) {
  ++Pool->FTakenCount;
}

TPoolPlace::~TPoolPlace() {
  {
    std::lock_guard lock(Pool->FMutex);
    --Pool->FTakenCount;
  }
  Pool->FPlaceFree.notify_one();
}

std::shared_ptr<TPoolPlace> TCRConnectionPool::TakePlace() {
  std::unique_lock lock(FMutex);
  // A look at the idle connections takes places for moments, so the wait is for one that is really free.
  const auto isFree = [&] { return FTakenCount < Parameters->MaxPoolSize; };
  if (Parameters->MaxPoolSize <= 0 || !FPlaceFree.wait_for(lock, Manager.WaitTimeout, isFree))
    throw Exception(u"Maximum connections reached in pool");
  return std::make_shared<TPoolPlace>(shared_from_this());
}

// --- A pool

void TCRConnectionPool::BeforeDestruction() noexcept {
  while (!FIdle.empty()) {  // nobody has a place any more: every place holds the pool
    TIdle idle = PopIdle();
    Close(idle);
  }
  Report(u"Connection pool destroyed", false);
  TObject::BeforeDestruction();
}

void TCRConnectionPool::Report(const String& text, bool withCount, bool withParams) const noexcept {
  if (Parameters->OnMessage) Quietly([&] { Parameters->OnMessage(*this, text, withCount, withParams); });
}

int TCRConnectionPool::GetTotalConnections() const {
  std::lock_guard lock(FMutex);
  return FTakenCount + static_cast<int>(FIdle.size());
}

int TCRConnectionPool::GetIdleConnections() const {
  std::lock_guard lock(FMutex);
  return static_cast<int>(FIdle.size());
}

TCRConnectionPool::TIdle TCRConnectionPool::PopIdle() {
  if (FIdle.empty()) return {};
  TIdle idle = std::move(FIdle.front());
  FIdle.pop_front();
  ++FTakeCount;
  return idle;
}

template <class F>
bool TCRConnectionPool::WithIdle(F&& call) {
  std::shared_ptr<TPoolPlace> place;  // given back after the connection
  TIdle idle;
  {
    std::lock_guard lock(FMutex);
    if (FIdle.empty() || FTakenCount >= Parameters->MaxPoolSize) return false;
    place = std::make_shared<TPoolPlace>(shared_from_this());
    idle = PopIdle();
  }
  call(idle);
  return true;
}

void TCRConnectionPool::Close(TIdle& idle) noexcept {
  Quietly([&] { idle.Connection->Disconnect(); });
  idle.Connection.reset();
  Report(u"Connection destroyed in pool", true);
}

bool TCRConnectionPool::IsWithinLifeTime(const TCRConnection& connection) const {
  const int lifeTime = Parameters->ConnectionLifeTime;
  return lifeTime == 0 || static_cast<int32_t>(GetTickCount() - connection.ConnectTickCount) <= lifeTime;
}

bool TCRConnectionPool::CheckIsValid(TIdle& idle) {
  const int generation = FGeneration;  // a request that comes meanwhile counts
  bool isValid = false;
  Quietly([&] { isValid = idle.Connection->CheckIsValid(); });
  idle.Generation = generation;
  return isValid;
}

Own<TCRConnection> TCRConnectionPool::GetConnection(const TCRConnectionParameters& parameters,
                                                    const TCRConnection::TErrorProc& onError) {
  if (!FReported.exchange(true)) Report(u"Connection pool created", false, true);
  std::shared_ptr<TPoolPlace> place = TakePlace();
  TIdle idle;
  {
    std::lock_guard lock(FMutex);
    idle = PopIdle();
    place->Generation = FGeneration;
  }
  if (idle.Connection) {
    const bool needsCheck = Parameters->Validate || idle.Generation < FGeneration;
    if (idle.Generation < FMinimumGeneration || (needsCheck && !CheckIsValid(idle))) Close(idle);
  }
  if (!idle.Connection) {
    idle.Connection = Manager.ConnectionClass.Make();
    parameters.ApplyTo(*idle.Connection);
    idle.Connection->OnError = onError;
    Report(u"Connection created in pool", true);
    try {
      Connect(*idle.Connection);
    } catch (const EFailOver&) {
      // A further attempt has succeeded.
    } catch (...) {
      Close(idle);
      throw;
    }
  }
  idle.Connection->PoolPlace = std::move(place);
  Report(u"Connection taken from pool", true);
  return std::move(idle.Connection);
}

void ReturnToPool(Own<TCRConnection> connection) {
  connection->ForgetOwner();
  if (Own<TCRConnection> carrier = std::move(connection->Carrier)) {
    carrier->IsValid = carrier->IsValid && connection->IsValid;
    connection.reset();
    return ReturnToPool(std::move(carrier));
  }
  const std::shared_ptr<TPoolPlace> place = std::exchange(connection->PoolPlace, nullptr);
  Assert(place != nullptr, "The connection is of no pool");
  place->Pool->PutConnection({std::move(connection), place->Generation});
}

bool TCRConnectionPool::MayStay(const TCRConnection& connection) {
  return !connection.IOHandler || connection.IOHandler->AddKeeper(this, [pool = weak_from_this()] {
    if (const auto present = pool.lock()) present->Release();
  });
}

void TCRConnectionPool::Release() {
  const std::lock_guard looking(FLook);
  Invalidate();
  for (;;) {
    TIdle idle;
    {
      const std::lock_guard lock(FMutex);
      idle = PopIdle();
    }
    if (!idle.Connection) return;
    Close(idle);
  }
}

void TCRConnectionPool::PutConnection(TIdle idle) {
  const TCRConnection& connection = *idle.Connection;
  const bool stays = KeepsConnections() && connection.IsValid && connection.GetConnected() &&
                     MayStay(connection) && IsWithinLifeTime(connection) &&
                     idle.Generation >= FMinimumGeneration && idle.Connection->SettleSession() &&
                     (idle.Generation >= FGeneration || CheckIsValid(idle));
  if (!stays) return Close(idle);
  {
    std::lock_guard lock(FMutex);
    idle.Stamp = ++FReturnCount;
    FIdle.push_back(std::move(idle));
  }
  Report(u"Connection returned to pool", true);
}

void TCRConnectionPool::RequestValidation() { ++FGeneration; }
void TCRConnectionPool::Invalidate() { FMinimumGeneration = ++FGeneration; }

void TCRConnectionPool::Clear() {
  while (WithIdle([&](TIdle& idle) { Close(idle); })) {
  }
}

// A connection that came back since the last look stays as it is; one that was not needed since is checked;
// one that was not needed for eight looks is closed. Besides, an eighth of those beyond MinPoolSize goes.
void TCRConnectionPool::Validate() {
  const std::lock_guard looking(FLook);
  int64_t lastLook, eighthLook, end;
  int toClose;
  {
    std::lock_guard lock(FMutex);
    lastLook = FHistory[0];
    eighthLook = FHistory[7];
    std::copy_backward(FHistory, FHistory + 7, FHistory + 8);
    FHistory[0] = FReturnCount;
    const int idleCount = static_cast<int>(FIdle.size());
    toClose = (FSurplus + 6) / 8;
    FSurplus = idleCount - Parameters->MinPoolSize - toClose;
    // A full pool only shrinks.
    end = FTakeCount + (idleCount < Parameters->MaxPoolSize ? idleCount : 0);
  }
  const auto isBeforeEnd = [&] {
    std::lock_guard lock(FMutex);
    return FTakeCount < end;
  };
  const auto look = [&](TIdle& idle) {
    const bool stays = idle.Stamp > eighthLook && IsWithinLifeTime(*idle.Connection) &&
                       idle.Generation >= FMinimumGeneration &&
                       ((idle.Stamp > lastLook && idle.Generation >= FGeneration) || CheckIsValid(idle));
    if (!stays) {
      Close(idle);
      --toClose;
      return;
    }
    std::lock_guard lock(FMutex);
    FIdle.push_back(std::move(idle));
  };
  while (isBeforeEnd() && WithIdle(look)) {
  }
  while (toClose-- > 0 && WithIdle([&](TIdle& idle) { Close(idle); })) {
  }
}

// --- The manager

std::shared_ptr<TCRConnectionPool> TCRConnectionPoolManager::CreateConnectionPool(TPoolKey parameters) {
  return New<TCRConnectionPool>(*this, std::move(parameters));
}

std::shared_ptr<TCRConnectionPool> TCRConnectionPoolManager::FindOrCreatePool(TPoolKey parameters) {
  TLock lock(FLock);
  if (!FThread.joinable()) FThread = std::jthread([this](std::stop_token stop) { RunValidation(stop); });
  for (const auto& pool : FPools)
    if (pool->Parameters->Equals(*parameters)) return pool;
  FPools.push_back(CreateConnectionPool(std::move(parameters)));
  return FPools.back();
}

Own<TCRConnection> TCRConnectionPoolManager::GetConnection(TPoolKey parameters,
                                                           const TCRConnection::TErrorProc& onError) {
  return FindOrCreatePool(parameters)->GetConnection(*parameters, onError);
}

std::vector<std::shared_ptr<TCRConnectionPool>> TCRConnectionPoolManager::Pools() const {
  TLock lock(FLock);
  return FPools;
}

int TCRConnectionPoolManager::GetPoolCount() const { return static_cast<int>(Pools().size()); }

void TCRConnectionPoolManager::RemoveEmptyPools() {
  std::vector<std::shared_ptr<TCRConnectionPool>> empty;  // they end outside the lock
  TLock lock(FLock);
  for (size_t i = FPools.size(); i-- > 0;) {
    // Whoever is about to take a connection holds the pool, too.
    if (FPools[i].use_count() > 1 || FPools[i]->GetTotalConnections() > 0) continue;
    empty.push_back(std::move(FPools[i]));
    FPools.erase(FPools.begin() + static_cast<ptrdiff_t>(i));
  }
}

void TCRConnectionPoolManager::ValidatePools(std::stop_token stop) {
  for (const auto& pool : Pools()) {
    if (stop.stop_requested()) return;
    Quietly([&] { pool->Validate(); });
  }
  RemoveEmptyPools();
}

void TCRConnectionPoolManager::RunValidation(std::stop_token stop) {
  std::mutex mutex;
  std::condition_variable_any never;
  std::unique_lock lock(mutex);
  for (auto next = std::chrono::steady_clock::now() + ValidateInterval;;) {
    never.wait_until(lock, stop, next, [] { return false; });
    if (stop.stop_requested()) return;
    next = std::chrono::steady_clock::now() + ValidateInterval;
    ValidatePools(stop);
  }
}

void TCRConnectionPoolManager::Clear() {
  {
    std::jthread thread;  // ends with this block, outside the lock
    TLock lock(FLock);
    thread.swap(FThread);
  }
  for (const auto& pool : Pools()) pool->Clear();
  RemoveEmptyPools();
}

void TCRConnectionPoolManager::BeforeDestruction() noexcept {
  Quietly([&] { Clear(); });
  TObject::BeforeDestruction();
}

}  // namespace tervak

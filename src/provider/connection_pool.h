// Connections that outlive their users.
//
// Whoever wants a connection describes it (TCRConnectionParameters) and asks the manager of its provider. The
// manager keeps a pool for each distinct description; a pool hands out an idle connection or makes a new one,
// MaxPoolSize at a time. ReturnToPool brings one back. A thread of the manager looks at the idle connections
// every 30 seconds, and closes those that are too old, dead or not needed any more.
#pragma once

#include <deque>
#include <map>

#include "tervak/provider/connection.h"

namespace tervak {

class TCRConnectionPool;
class TCRConnectionPoolManager;

// What a connection is to be like. Equal ones share a pool.
class TCRConnectionParameters : public TObject {
 public:
  int MinPoolSize = 0;  // idle connections that the pool does not close for being too many
  int MaxPoolSize = 100;
  int ConnectionLifeTime = 0;  // ms since the connect; 0 = no limit
  bool Validate = false;       // before a connection is handed out
  String Username, Password, Server;
  TCRIOHandler* IOHandler = nullptr;  // not owned

  // Options of the connection. Some ids are known here; an override of HasProp adds the provider's.
  virtual bool SetProp(int propId, const Variant& value);

  virtual bool Equals(const TCRConnectionParameters& other) const;
  virtual void ApplyTo(TCRConnection& connection) const;  // one that is not connected yet
  String AsString() const;                                // for a monitor; without the password

  // Hears of the pool. Not compared: a pool keeps the one that it was made with, and calls it from any
  // thread.
  using TMessageProc =
      std::function<void(const TCRConnectionPool& pool, const String& text, bool withCount, bool withParams)>;
  TMessageProc OnMessage;

 protected:
  virtual bool SameLogin(const TCRConnectionParameters& other) const;
  virtual bool HasProp(int propId) const;
  virtual bool SameProp(int propId, const Variant& a, const Variant& b) const;

 private:
  std::map<int, Variant> FProps;
};
using TPoolKey = std::shared_ptr<const TCRConnectionParameters>;

// The place in a pool that a taken connection holds until it ends or comes back.
struct TPoolPlace {
  explicit TPoolPlace(std::shared_ptr<TCRConnectionPool> pool);  // under the pool's lock
  TPoolPlace(const TPoolPlace&) = delete;
  TPoolPlace& operator=(const TPoolPlace&) = delete;
  ~TPoolPlace();

  const std::shared_ptr<TCRConnectionPool> Pool;
  int Generation = 0;
};

// The pool takes the connection back, or closes it when it is of no more use. Its owner must not use it any
// more, and nobody may be inside a call of it.
void ReturnToPool(Own<TCRConnection> connection);

// All operations may be called from any thread.
class TCRConnectionPool : public TObject, public std::enable_shared_from_this<TCRConnectionPool> {
 public:
  TCRConnectionPool(const TCRConnectionPoolManager& manager, TPoolKey parameters)
      : Manager(manager), Parameters(std::move(parameters)) {}

  const TCRConnectionPoolManager& Manager;
  const TPoolKey Parameters;

  // A connected one. Waits while MaxPoolSize are taken, and raises when none comes back in time. `parameters`
  // equal the pool's. `onError` hears of a failed connect.
  Own<TCRConnection> GetConnection(const TCRConnectionParameters& parameters,
                                   const TCRConnection::TErrorProc& onError);
  void Validate();           // one look at the idle connections
  void RequestValidation();  // every idle connection is checked before it is used again
  void Invalidate();         // none of the present connections is used again
  void Clear();              // closes the idle ones
  int GetTotalConnections() const;
  int GetIdleConnections() const;

 protected:
  void BeforeDestruction() noexcept override;
  // For pools of which a database's own client keeps the sessions: connections then end when they come back.
  virtual void Connect(TCRConnection& connection) { connection.Connect(); }
  virtual bool KeepsConnections() const { return true; }

 private:
  friend struct TPoolPlace;
  friend void ReturnToPool(Own<TCRConnection> connection);
  struct TIdle {
    Own<TCRConnection> Connection;
    int Generation = 0;
    int64_t Stamp = 0;  // FReturnCount when it came back
  };

  std::shared_ptr<TPoolPlace> TakePlace();
  TIdle PopIdle();  // under the lock; without a connection when there is none
  template <class F>
  bool WithIdle(F&& call);  // takes one and its place for the call; False: there is none, or no place
  void PutConnection(TIdle idle);
  bool IsWithinLifeTime(const TCRConnection& connection) const;
  bool CheckIsValid(TIdle& idle);
  bool MayStay(const TCRConnection& connection);  // the application's handler may end at any time
  void Release();                                 // closes all idle ones, whatever is going on
  void Close(TIdle& idle) noexcept;
  void Report(const String& text, bool withCount, bool withParams = false) const noexcept;

  std::atomic<bool> FReported = false;
  std::mutex FLook;           // held while idle connections are looked at, and taken before the next one
  mutable std::mutex FMutex;  // of all that follows; never held during a call of a connection or of OnMessage
  std::condition_variable FPlaceFree;
  int FTakenCount = 0;
  std::deque<TIdle> FIdle;                  // the one that came back first at the front
  int64_t FTakeCount = 0;                   // how many were ever taken from FIdle
  int64_t FReturnCount = 0;                 // how many ever came back
  int64_t FHistory[8] = {};                 // FReturnCount at the latest looks, newest first
  int FSurplus = 0;                         // idle connections beyond what is needed, at the latest look
  std::atomic<int> FGeneration = 0;         // connections of an older one are checked before use
  std::atomic<int> FMinimumGeneration = 0;  // connections of an older one are closed
};

// The pools of one provider. It lives as long as there are connections of it.
class TCRConnectionPoolManager : public TObject {
 public:
  explicit TCRConnectionPoolManager(TCRConnectionClass connectionClass) : ConnectionClass(connectionClass) {}

  const TCRConnectionClass ConnectionClass;
  std::chrono::milliseconds WaitTimeout{30000};  // for a connection to come back
  static constexpr std::chrono::seconds ValidateInterval{30};

  virtual Own<TCRConnection> GetConnection(TPoolKey parameters,
                                           const TCRConnection::TErrorProc& onError = {});
  void Validate() { ValidatePools({}); }  // what its thread does
  void Clear();  // closes all idle connections, and ends the thread until it is needed
  int GetPoolCount() const;

 protected:
  virtual std::shared_ptr<TCRConnectionPool> CreateConnectionPool(TPoolKey parameters);
  void BeforeDestruction() noexcept override;

 private:
  std::shared_ptr<TCRConnectionPool> FindOrCreatePool(TPoolKey parameters);
  std::vector<std::shared_ptr<TCRConnectionPool>> Pools() const;
  void RemoveEmptyPools();
  void ValidatePools(std::stop_token stop);
  void RunValidation(std::stop_token stop);

  mutable TCriticalSection FLock;
  std::vector<std::shared_ptr<TCRConnectionPool>> FPools;
  std::jthread FThread;
};

}  // namespace tervak

#pragma once

#include <memory>
#include <utility>

namespace tervak {

class TCRTransaction;
class TCustomDAConnection;
class TDATransaction;

// What its uses know of a connection or transaction: the object, until all of them are over at once.
template <class T>
class TUses {
 public:
  explicit TUses(T& object) : FObject(std::make_shared<T*>(&object)) {}
  ~TUses() { *FObject = nullptr; }
  TUses(const TUses&) = delete;
  TUses& operator=(const TUses&) = delete;
  const std::shared_ptr<T*>& Begin() const { return FObject; }
  long Count() const { return FObject.use_count() - 1; }
  void EndAll() {
    T* const object = std::exchange(*FObject, nullptr);
    FObject = std::make_shared<T*>(object);
  }

 private:
  std::shared_ptr<T*> FObject;
};

// One use of a connection, which is connected for it when necessary, and of a transaction where the database
// has several at once. Given back at the latest when this ends; a disconnect has ended it already.
class TImplicitUse {
 public:
  TImplicitUse() = default;
  // `transaction`: null for the connection's. Raises "Connection is not defined" without a connection.
  explicit TImplicitUse(TCustomDAConnection* connection, TDATransaction* transaction = nullptr,
                        bool withTransaction = true);
  TImplicitUse(TImplicitUse&& other) noexcept = default;
  TImplicitUse& operator=(TImplicitUse&& other);  // ends what this was
  ~TImplicitUse();
  void End();

  TCustomDAConnection* Connection() const {
    return FConnection ? *FConnection : nullptr;
  }                                             // null: it is over
  TCRTransaction* ProviderTransaction() const;  // null: the connection's only one
  void Commit(bool autoCommit);                 // what the use has changed

 private:
  std::shared_ptr<TCustomDAConnection*> FConnection;
  std::shared_ptr<TDATransaction*> FTransaction;
};

// Connects, and starts the transaction where the database has several at once, for as long as they last.
// Returns what ProviderTransaction does.
TCRTransaction* EnsureConnected(TCustomDAConnection* connection, TDATransaction* transaction);

}  // namespace tervak

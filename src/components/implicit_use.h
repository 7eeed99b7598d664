#pragma once

#include "components/connection.h"

namespace tervak {

// One use of a connection, which is connected for it when necessary, and of a transaction where the database
// has several at once. Given back at the latest when this ends.
class TImplicitUse {
 public:
  TImplicitUse() = default;
  // `transaction`: null for the connection's. Raises "Connection is not defined" without a connection.
  explicit TImplicitUse(TCustomDAConnection* connection, TDATransaction* transaction = nullptr,
                        bool withTransaction = true);
  TImplicitUse(TImplicitUse&& other) noexcept
      : FConnection(std::exchange(other.FConnection, nullptr)),
        FTransaction(std::exchange(other.FTransaction, nullptr)) {}
  TImplicitUse& operator=(TImplicitUse&& other) {
    if (this == &other) return *this;
    End();
    FConnection = std::exchange(other.FConnection, nullptr);
    FTransaction = std::exchange(other.FTransaction, nullptr);
    return *this;
  }
  ~TImplicitUse() {
    Quietly([&] { End(); });
  }
  void End();

  TCRTransaction* ProviderTransaction() const {  // null: the connection's only one
    return FTransaction ? FTransaction->InternalTransaction() : nullptr;
  }
  void Commit(bool autoCommit) {  // what the use has changed
    if (FTransaction) FTransaction->CommitImplicit(FConnection->AutoCommit() && autoCommit);
  }

 private:
  TCustomDAConnection* FConnection = nullptr;
  TDATransaction* FTransaction = nullptr;
};

}  // namespace tervak

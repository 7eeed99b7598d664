#include "tervak/components/implicit_use.h"

#include "tervak/components/connection.h"
#include "tervak/runtime/dataset.h"

namespace tervak {

// Null when the database has only one at a time.
static TDATransaction* TransactionOf(TCustomDAConnection& connection, TDATransaction* wanted) {
  if (!connection.IsMultipleTransactionsSupported()) return nullptr;
  TDATransaction* const transaction = wanted ? wanted : connection.GetUsedTransaction();
  if (!transaction) DatabaseError(u"Transaction not assigned");
  return transaction;
}

TImplicitUse::TImplicitUse(TCustomDAConnection* connection, TDATransaction* transaction,
                           bool withTransaction) {
  if (!connection) DatabaseError(u"Connection is not defined");
  connection->InternalConnect();
  FConnection = connection->Uses().Begin();
  if (!withTransaction) return;
  try {
    if (TDATransaction* used = TransactionOf(*connection, transaction)) {
      used->BeginImplicit();
      FTransaction = used->Uses().Begin();
    }
  } catch (...) {
    Quietly([&] { End(); });
    throw;
  }
}

TImplicitUse& TImplicitUse::operator=(TImplicitUse&& other) {
  if (this == &other) return *this;
  End();
  FConnection = std::move(other.FConnection);
  FTransaction = std::move(other.FTransaction);
  return *this;
}

TImplicitUse::~TImplicitUse() {
  Quietly([&] { End(); });
}

void TImplicitUse::End() {
  const auto connection = std::move(FConnection);
  const auto transaction = std::move(FTransaction);
  WithEnd(
      [&] {
        if (transaction && *transaction) (*transaction)->EndImplicit();
      },
      [&] {
        if (connection && *connection) (*connection)->InternalDisconnect();
      });
}

TCRTransaction* TImplicitUse::ProviderTransaction() const {
  return FTransaction && *FTransaction ? (*FTransaction)->InternalTransaction() : nullptr;
}

void TImplicitUse::Commit(bool autoCommit) {
  if (FTransaction && *FTransaction)
    (*FTransaction)->CommitImplicit(autoCommit && Connection() && Connection()->AutoCommit());
}

TCRTransaction* EnsureConnected(TCustomDAConnection* connection, TDATransaction* transaction) {
  if (!connection) DatabaseError(u"Connection is not defined");
  connection->Connect();
  TDATransaction* const used = TransactionOf(*connection, transaction);
  if (!used) return nullptr;
  if (!used->Active()) used->StartTransaction();
  return used->InternalTransaction();
}

}  // namespace tervak

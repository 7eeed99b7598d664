#include "components/implicit_use.h"

#include "runtime/dataset.h"

namespace tervak {

TImplicitUse::TImplicitUse(TCustomDAConnection* connection, TDATransaction* transaction,
                           bool withTransaction) {
  if (!connection) DatabaseError(u"Connection is not defined");
  connection->InternalConnect();
  FConnection = connection;
  if (!withTransaction || !connection->IsMultipleTransactionsSupported()) return;
  try {
    if (!transaction) transaction = connection->GetUsedTransaction();
    if (!transaction) DatabaseError(u"Transaction not assigned");
    transaction->BeginImplicit();
  } catch (...) {
    Quietly([&] { End(); });
    throw;
  }
  FTransaction = transaction;
}

void TImplicitUse::End() {
  TCustomDAConnection* const connection = std::exchange(FConnection, nullptr);
  if (!connection) return;
  if (TDATransaction* transaction = std::exchange(FTransaction, nullptr)) {
    try {
      transaction->EndImplicit();
    } catch (...) {
      Quietly([&] { connection->InternalDisconnect(); });
      throw;
    }
  }
  connection->InternalDisconnect();
}

}  // namespace tervak

#include "tervak/universal/transaction.h"

#include "tervak/universal/connection.h"

namespace tervak {

TUniTransaction::TUniTransaction(TComponent* owner)
    : TDATransaction(owner), SpecificOptions(okTransaction, [this]() -> const TUniProvider& {
        return CheckConnection().GetProvider();
      }) {
  SpecificOptions.OnChanging = [this] { CheckInactive(); };
  SpecificOptions.OnChange = [this] {
    if (InternalTransaction())
      CheckConnection().GetProvider().SetObjectProps(*InternalTransaction(), SpecificOptions);
  };
}

TUniConnection& TUniTransaction::CheckConnection() const {
  auto* connection = dynamic_cast<TUniConnection*>(UsedConnection());
  if (!connection) throw EDatabaseError(u"Connection is not defined");
  return *connection;
}

void TUniTransaction::CheckNeeded() const {
  if (DefaultConnection() && DefaultConnection()->IsMultipleTransactionsSupported()) CheckActive();
}

void TUniTransaction::AssignTo(TPersistent& target) const {
  auto* transaction = dynamic_cast<TUniTransaction*>(&target);
  if (!transaction) return;
  transaction->SetDefaultConnection(DefaultConnection());
  transaction->SetIsolationLevel(IsolationLevel());
  transaction->SpecificOptions.Assign(SpecificOptions);
}

void TUniTransaction::Report(TMonitorEvent::Kind what, const String& name,
                             const std::function<void()>& operation) {
  TDATransaction::Report(what, name, [&] { WrapErrors(operation); });
}

TCRTransactionClass TUniTransaction::GetTransactionClass() const {
  return TransactionType() == ttNative ? CheckConnection().GetTransactionClass()
                                       : TDATransaction::GetTransactionClass();
}

void TUniTransaction::SetInternalTransaction(TCRTransaction* transaction) {
  TDATransaction::SetInternalTransaction(transaction);
  if (transaction && UsedConnection())
    CheckConnection().GetProvider().SetObjectProps(*transaction, SpecificOptions);
}

}  // namespace tervak

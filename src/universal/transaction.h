#pragma once

#include "tervak/components/transaction.h"
#include "tervak/provider/connection.h"
#include "tervak/universal/specific_options.h"

namespace tervak {

class TUniConnection;

// A transaction of one or more universal connections. It owns none of them.
class TUniTransaction : public TDATransaction {
 public:
  explicit TUniTransaction(TComponent* owner = nullptr);

  TSpecificOptionsList SpecificOptions;  // they change only while it is not active

  void Commit() override { CheckNeeded(), TDATransaction::Commit(); }
  void Rollback() override { CheckNeeded(), TDATransaction::Rollback(); }
  void Savepoint(const String& name) override { CheckNeeded(), TDATransaction::Savepoint(name); }
  void ReleaseSavepoint(const String& name) override {
    CheckNeeded(), TDATransaction::ReleaseSavepoint(name);
  }
  void RollbackToSavepoint(const String& name) override {
    CheckNeeded(), TDATransaction::RollbackToSavepoint(name);
  }

 protected:
  void AssignTo(TPersistent& target) const override;
  TCRTransactionClass GetTransactionClass() const override;
  void SetInternalTransaction(TCRTransaction* transaction) override;
  void Report(TMonitorEvent::Kind what, const String& name, const std::function<void()>& operation) override;

 private:
  TUniConnection& CheckConnection() const;
  void CheckNeeded() const;  // where transactions must be started, there must be one
};

}  // namespace tervak

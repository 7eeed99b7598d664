#pragma once

#include "provider/transaction.h"
#include "runtime/types.h"

namespace tervak {

class TOCIConnection;

// A transaction of one session. Several connections would need the two-phase commit, which the network client
// has not: starting such a transaction is refused.
class TOCITransaction : public TCRTransaction {
 public:
  static const ClassRecord<TCRTransaction> Class;

  bool SetProp(int propId, const Variant& value) override;
  void StartTransaction() override;  // commits what is open before
  void Commit() override;
  void Rollback() override;
  void Savepoint(const String& name) override;
  void RollbackToSavepoint(const String& name) override;
  bool DetectInTransaction(bool canActivate) override;  // a call to the server
  void AssignConnect(const TCRTransaction& source) override;

  void SetTransactionId(Bytes value) { FTransactionId = std::move(value); }  // global, at most 64 bytes

 private:
  struct TOptions {
    int InactiveTimeOut = 0, ResumeTimeOut = 0;
    bool Resume = false;
    String Name, RollbackSegment;
  };

  TOCIConnection& Connection() const;  // the first
  bool IsDistributed() const { return FConnections.size() != 1 || !FTransactionId.empty(); }
  void StartLocal();
  [[noreturn]] void StartDistributed();
  void End(bool commit);
  void ExecuteOnAll(const String& sql);
  String ReadLocalTransactionId(bool create);

  TOptions FOptions;
  Bytes FTransactionId;
  String FLocalTransactionId;  // the server's, while this transaction is known to run
};

}  // namespace tervak

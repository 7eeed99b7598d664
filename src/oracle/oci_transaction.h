#pragma once

#include "tervak/oracle/ora_error.h"
#include "tervak/provider/transaction.h"
#include "tervak/runtime/types.h"

namespace tervak {

class TOCIConnection;

// A transaction of one session; or a distributed one, with a branch in each of several sessions, that a client
// library commits in two phases. Sessions know their branches by the transaction's id, or by its name.
class TOCITransaction : public TCRTransaction {
 public:
  static const ClassRecord<TCRTransaction> Class;

  bool SetProp(int propId, const Variant& value) override;
  bool RemoveConnection(TCRConnection* connection) override;  // what its branch has done is undone
  void StartTransaction() override;                           // commits what is open before
  void BeginWork() override {}                                // every change does
  void Commit() override;
  void Rollback() override;
  void Savepoint(const String& name) override;
  void RollbackToSavepoint(const String& name) override;
  bool DetectInTransaction(bool canActivate) override;  // a call to the server
  void AssignConnect(const TCRTransaction& source) override;

  // Both at most 64 bytes. With an id, a transaction of one connection is a branch, too.
  void SetTransactionId(Bytes value) { FTransactionId = std::move(value); }
  void SetBranchQualifier(size_t connection, Bytes value);
  void Detach();  // leaves the branches to whoever resumes them (prResume)

 private:
  struct TOptions {
    int InactiveTimeOut = 0, ResumeTimeOut = 0;
    bool Resume = false;
    String Name, RollbackSegment;
  };

  TOCIConnection& Connection() const;  // the first
  bool IsDistributed() const {
    return FConnections.size() != 1 || !FTransactionId.empty() || (!FBranches.empty() && FBranches[0].Handle);
  }
  void StartLocal();
  void StartDistributed();
  void StartBranch(size_t index, uint32_t flags);
  void SetBranchName(size_t index);
  void EndBranch(size_t index) noexcept;
  void EndBranches();
  // On a branch's session; the result is not checked yet.
  TOCIResult CallBranch(size_t index,
                        const TOCIEntry<int32_t(OCIHandle, OCIHandle, uint32_t)> TOCI8API::*call,
                        uint32_t flags = 0);
  void CommitBranches();
  void RollbackBranches();
  void End(bool commit);
  void ExecuteOnAll(const String& sql);

  enum TBranchState : uint8_t { tsInactive, tsActive, tsPrepared, tsFinished };
  struct TBranch {
    Bytes Qualifier;
    TBranchState State = tsInactive;
    OCIHandle Handle = nullptr;
  };

  TOptions FOptions;
  Bytes FTransactionId;
  std::vector<TBranch> FBranches;  // one a connection, in their order
  String FLocalTransactionId;      // the server's, while this transaction is known to run
};

}  // namespace tervak

#include "tervak/oracle/oci_transaction.h"

#include "tervak/oracle/oci_connection.h"
#include "tervak/oracle/safe_names.h"
#include "tervak/provider/option_table.h"
#include "tervak/runtime/text.h"

namespace tervak {

const ClassRecord<TCRTransaction> TOCITransaction::Class{"TOCITransaction", nullptr,
                                                         MakerOf<TOCITransaction, TCRTransaction>};

TOCIConnection& TOCITransaction::Connection() const {
  return static_cast<TOCIConnection&>(*FConnections.at(0));
}

bool TOCITransaction::SetProp(int propId, const Variant& value) {
  using O = TOptions;
  static constexpr TOptionRow<O> stored[] = {{prInactiveTimeOut, &O::InactiveTimeOut},
                                             {prResumeTimeOut, &O::ResumeTimeOut},
                                             {prResume, &O::Resume},
                                             {prTransactionName, &O::Name},
                                             {prRollbackSegment, &O::RollbackSegment}};
  return SetOption<O>(stored, FOptions, propId, value) || TCRTransaction::SetProp(propId, value);
}

static void ExecuteOn(TCRConnection& connection, const String& sql) {
  const auto command = connection.GetInternalCommand();
  command->SetSQL(sql);
  command->Execute();
}

// --- Start

void TOCITransaction::StartTransaction() {
  if (FConnections.empty()) throw Exception(u"There are no connections in the transaction");
  if (FConnections.size() > 1 && FOptions.Name.empty() && FTransactionId.empty())
    throw Exception(u"Cannot start distributed transaction without transaction name or XID");
  for (const TCRConnection* connection : FConnections)
    if (!connection->GetConnected())
      throw Exception(u"One of the connections in the transaction is not active");
  if (IsDistributed())
    StartDistributed();
  else
    StartLocal();
}

void TOCITransaction::StartLocal() {
  End(true);
  const auto set = [&](const String& what) {
    const String name = FOptions.Name.empty() ? String() : u" NAME " + QuotedStr(FOptions.Name);
    ExecuteOn(Connection(), u"begin SET TRANSACTION" + what + name + u"; end;");
  };
  if (!FOptions.RollbackSegment.empty())
    set(u" USE ROLLBACK SEGMENT " + SafeIdentifier(FOptions.RollbackSegment));
  if (FReadOnly)
    set(u" READ ONLY");
  else if (FIsolationLevel == ilSnapshot)
    set(u" ISOLATION LEVEL SERIALIZABLE");
  else if (FIsolationLevel != ilReadCommitted)
    throw Exception(u"Unsupported transaction isolation level");
  else if (FOptions.RollbackSegment.empty() && !FOptions.Name.empty())
    set({});
  FLocalTransactionId = Connection().AskTransactionId(true).value_or(String());
  FActive = true;
  FNativeTransaction = true;
}

// --- End

void TOCITransaction::End(bool commit) {
  FLocalTransactionId.clear();
  FActive = false;
  if (FNativeTransaction) {
    TOCIConnection& connection = Connection();
    if (const Ref<TOCISvcCtx> svcCtx = connection.SvcCtx()) {
      const TOCIConnection::TUnbroken whole(connection);
      std::optional<TOCIConnection::TImpatience> impatience;
      if (!commit && connection.IsEnding) impatience.emplace(svcCtx);
      const TOCI8API& api = svcCtx->OCI8();
      const auto& call = commit ? api.OCITransCommit : api.OCITransRollback;
      connection.Check(
          CallServer(*svcCtx, [&] { return call(svcCtx->hOCISvcCtx(), svcCtx->hOCIError(), OCI_DEFAULT); }),
          Component);
      svcCtx->HasOpenWork = false;
      connection.SentWorkEnded(commit);
    }
  }
  FNativeTransaction = true;
}

void TOCITransaction::Commit() {
  if (IsDistributed()) return CommitBranches();
  End(true);
}

void TOCITransaction::Rollback() {
  if (IsDistributed()) return RollbackBranches();
  End(false);
  ++Connection().Rollbacks;
}

// --- Savepoints

void TOCITransaction::ExecuteOnAll(const String& sql) {
  for (TCRConnection* connection : FConnections) ExecuteOn(*connection, sql);
}

void TOCITransaction::Savepoint(const String& name) { ExecuteOnAll(u"SAVEPOINT " + SafeIdentifier(name)); }

void TOCITransaction::RollbackToSavepoint(const String& name) {
  const TOCIConnection::TUnbroken whole(Connection());
  ExecuteOnAll(u"ROLLBACK TO SAVEPOINT " + SafeIdentifier(name));
}

// --- The server's view

bool TOCITransaction::DetectInTransaction(bool canActivate) {
  if (FActive && !FLocalTransactionId.empty()) {
    if (Connection().AskTransactionId().value_or(FLocalTransactionId) != FLocalTransactionId) {
      FActive = false;
      FLocalTransactionId.clear();
    }
  } else if (!FActive && canActivate) {
    FLocalTransactionId = Connection().AskTransactionId().value_or(String());
    FActive = !FLocalTransactionId.empty();
  }
  return FActive;
}

void TOCITransaction::AssignConnect(const TCRTransaction& source) {
  TCRTransaction::AssignConnect(source);
  FLocalTransactionId = dynamic_cast<const TOCITransaction&>(source).FLocalTransactionId;
}

}  // namespace tervak

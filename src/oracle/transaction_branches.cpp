// Distributed transactions: a branch in each session, by way of a client library.
#include <algorithm>

#include "tervak/common/memory.h"
#include "tervak/oracle/oci_connection.h"
#include "tervak/oracle/oci_transaction.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

static void CheckLength(const Bytes& value, const char16_t* name) {
  if (value.size() > 64) throw Exception(Format(u"%s cannot contain more than 64 elements", name));
}

static TOCIConnection& ConnectionOf(TCRConnection* connection) {
  return static_cast<TOCIConnection&>(*connection);
}

void TOCITransaction::SetBranchQualifier(size_t connection, Bytes value) {
  CheckLength(value, u"BranchQualifier");
  if (FBranches.size() <= connection) FBranches.resize(connection + 1);
  FBranches[connection].Qualifier = std::move(value);
}

TOCIResult TOCITransaction::CallBranch(
    size_t index, const TOCIEntry<int32_t(OCIHandle, OCIHandle, uint32_t)> TOCI8API::*call, uint32_t flags) {
  TOCIConnection& connection = ConnectionOf(FConnections[index]);
  const Ref<TOCISvcCtx> svcCtx = connection.SvcCtx();
  if (!svcCtx) return {OCI_ERROR, 3114, u"ORA-03114: not connected to ORACLE"};
  const TOCIConnection::TUnbroken whole(connection);
  return CallServer(*svcCtx,
                    [&] { return (svcCtx->OCI8().*call)(svcCtx->hOCISvcCtx(), svcCtx->hOCIError(), flags); });
}

// --- Start

void TOCITransaction::StartDistributed() {
  CheckInactive();
  CheckLength(FTransactionId, u"TransactionId");
  for (TCRConnection* connection : FConnections)
    if (ConnectionOf(connection).Options().Direct)
      throw Exception(u"Distributed transactions are not supported in Direct mode");
  uint32_t flags = OCI_TRANS_READONLY;
  if (!FReadOnly) {
    if (FIsolationLevel != ilReadCommitted && FIsolationLevel != ilSnapshot)
      throw Exception(u"Unsupported transaction isolation level");
    flags = FIsolationLevel == ilSnapshot ? OCI_TRANS_SERIALIZABLE : OCI_TRANS_READWRITE;
  }
  FBranches.resize(FConnections.size());
  FLocalTransactionId.clear();
  FActive = true;
  try {
    for (size_t i = 0; i < FBranches.size(); ++i) StartBranch(i, flags);
  } catch (...) {
    Quietly([&] { FOptions.Resume ? Detach() : Rollback(); });
    throw;
  }
}

void TOCITransaction::SetBranchName(size_t index) {
  TOCIConnection& connection = ConnectionOf(FConnections[index]);
  TOCISvcCtx& svcCtx = *connection.SvcCtx();
  TBranch& branch = FBranches[index];
  const auto set = [&](const void* value, uint32_t size, uint32_t attribute) {
    connection.Check(CallServer(svcCtx, [&] {
      return svcCtx.OCI8().OCIAttrSet(branch.Handle, OCI_HTYPE_TRANS, value, size, attribute,
                                      svcCtx.hOCIError());
    }));
  };
  if (FTransactionId.empty()) {
    const StringToOCIText name(FOptions.Name, svcCtx.UnicodeEnv());
    return set(name.Ptr(), name.Size(), OCI_ATTR_TRANS_NAME);
  }
  struct {  // the XID of the XA interface, whose lengths have the machine's `long`
    long Format = 0, IdLength = 0, QualifierLength = 0;
    uint8_t Data[128] = {};
  } xid;
  xid.IdLength = static_cast<long>(FTransactionId.size());
  xid.QualifierLength = static_cast<long>(branch.Qualifier.size());
  std::ranges::copy(branch.Qualifier, std::ranges::copy(FTransactionId, xid.Data).out);
  set(&xid, sizeof xid, OCI_ATTR_XID);
}

void TOCITransaction::StartBranch(size_t index, uint32_t flags) {
  TOCIConnection& connection = ConnectionOf(FConnections[index]);
  TOCISvcCtx& svcCtx = *connection.SvcCtx();
  const TOCI8API& api = svcCtx.OCI8();
  const auto check = [&](auto&& call) { connection.Check(CallServer(svcCtx, call), Component); };
  TBranch& branch = FBranches[index];
  check([&] { return api.OCIHandleAlloc(svcCtx.hOCIEnv(), &branch.Handle, OCI_HTYPE_TRANS, 0, nullptr); });
  SetBranchName(index);
  check([&] {
    return api.OCIAttrSet(svcCtx.hOCISvcCtx(), OCI_HTYPE_SVCCTX, branch.Handle, 0, OCI_ATTR_TRANS,
                          svcCtx.hOCIError());
  });
  const int timeOut = FOptions.Resume ? FOptions.ResumeTimeOut : FOptions.InactiveTimeOut;
  check([&] {
    return api.OCITransStart(svcCtx.hOCISvcCtx(), svcCtx.hOCIError(), static_cast<uint32_t>(timeOut),
                             flags | (FOptions.Resume ? OCI_TRANS_RESUME : OCI_TRANS_NEW));
  });
  branch.State = tsActive;
}

// --- End

void TOCITransaction::EndBranch(size_t index) noexcept {
  TBranch& branch = FBranches[index];
  branch.State = tsInactive;
  TOCIConnection& connection = ConnectionOf(FConnections[index]);
  const OCIHandle handle = std::exchange(branch.Handle, nullptr);
  const Ref<TOCISvcCtx> svcCtx = connection.SvcCtx();
  if (!handle || !svcCtx) return;
  svcCtx->HasOpenWork = false;
  Quietly([&] {
    TLock lock(svcCtx->CallLock());
    const TOCI8API& api = svcCtx->OCI8();
    api.OCIAttrSet(svcCtx->hOCISvcCtx(), OCI_HTYPE_SVCCTX, nullptr, 0, OCI_ATTR_TRANS, svcCtx->hOCIError());
    api.OCIHandleFree(handle, OCI_HTYPE_TRANS);
  });
}

void TOCITransaction::EndBranches() {
  for (size_t i = 0; i < FBranches.size(); ++i) EndBranch(i);
  FActive = false;
}

bool TOCITransaction::RemoveConnection(TCRConnection* connection) {
  const auto index = static_cast<size_t>(std::ranges::find(FConnections, connection) - FConnections.begin());
  if (index < std::min(FBranches.size(), FConnections.size())) {
    if (FBranches[index].Handle) Quietly([&] { CallBranch(index, &TOCI8API::OCITransRollback); });
    EndBranch(index);
    FBranches.erase(FBranches.begin() + static_cast<ptrdiff_t>(index));
  }
  return TCRTransaction::RemoveConnection(connection);
}

void TOCITransaction::CommitBranches() {
  CheckActive();
  const auto check = [&](size_t i, const TOCIResult& result) {
    ConnectionOf(FConnections[i]).Check(result, Component);
    FBranches[i].State = tsFinished;
  };
  const bool isSingle = FBranches.size() == 1;
  for (size_t i = 0; i < FBranches.size() && !isSingle; ++i) {
    const TOCIResult result = CallBranch(i, &TOCI8API::OCITransPrepare);
    if (result.Status == OCI_SUCCESS) {
      FBranches[i].State = tsPrepared;
    } else if (result.Status == OCI_SUCCESS_WITH_INFO) {
      FBranches[i].State = tsFinished;  // it has changed nothing
    } else {
      Quietly([&] { Rollback(); });
      check(i, result);
    }
  }
  // From here on the decision stands: a branch that cannot be reached now is committed by the server's recovery.
  std::exception_ptr failure;
  for (size_t i = 0; i < FBranches.size(); ++i) {
    if (FBranches[i].State == tsFinished) continue;
    try {
      check(i, CallBranch(i, &TOCI8API::OCITransCommit, isSingle ? 0 : OCI_TRANS_TWOPHASE));
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
  EndBranches();
  if (failure) std::rethrow_exception(failure);
}

void TOCITransaction::RollbackBranches() {
  CheckActive();
  std::exception_ptr failure;
  for (size_t i = 0; i < FBranches.size(); ++i) {
    if (FBranches[i].State != tsActive && FBranches[i].State != tsPrepared) continue;
    if (!ConnectionOf(FConnections[i]).SvcCtx()) continue;  // the server undoes what a lost session did
    try {
      ConnectionOf(FConnections[i]).Check(CallBranch(i, &TOCI8API::OCITransRollback), Component);
    } catch (...) {
      if (!failure) failure = std::current_exception();
    }
  }
  EndBranches();
  if (failure) std::rethrow_exception(failure);
}

void TOCITransaction::Detach() {
  CheckActive();
  for (size_t i = 0; i < FBranches.size(); ++i)
    if (FBranches[i].State == tsActive)
      ConnectionOf(FConnections[i]).Check(CallBranch(i, &TOCI8API::OCITransDetach), Component);
  EndBranches();
}

}  // namespace tervak

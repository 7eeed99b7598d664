#include "tervak/oracle/ora_cursor.h"

#include <algorithm>

#include "tervak/oranet/oci_text.h"

namespace tervak {

void TOraCursor::BeforeDestruction() noexcept {
  FreeCursor();
  TCRCursor::BeforeDestruction();
}

void TOraCursor::Attach(Ref<TOCISvcCtx> svcCtx) {
  if (svcCtx == FSvcCtx) return;
  FreeCursor();
  FSvcCtx = std::move(svcCtx);
}

OCIHandle TOraCursor::GetOCIStmt() {
  if (FhOCIStmt) return FhOCIStmt;
  if (!FSvcCtx)
    throw Exception(u"The cursor was closed with its session. Run the statement that opens it again");
  CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCIHandleAlloc(FSvcCtx->hOCIEnv(), &FhOCIStmt, OCI_HTYPE_STMT, 0, nullptr);
  }).Check();
  FOwnership = owAllocated;
  ApplyPrefetch();
  return FhOCIStmt;
}

OCIHandle* TOraCursor::OCIHandlePtr() {
  GetOCIStmt();
  return &FhOCIStmt;
}

void TOraCursor::Borrow(OCIHandle stmt) {
  Assert(!FhOCIStmt, "The cursor has a statement");
  FhOCIStmt = stmt;
  ApplyPrefetch();
}

TOCIResult TOraCursor::Prepare(const String& sql, bool dropCached) {
  Assert(static_cast<bool>(FSvcCtx), "The cursor has no session");
  ReleaseHandle();
  const StringToOCIText text(sql, FSvcCtx->UnicodeEnv());
  TOCIResult result = CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCIStmtPrepare2(FSvcCtx->hOCISvcCtx(), &FhOCIStmt, FSvcCtx->hOCIError(),
                                           text.Ptr(), text.Size(), nullptr, 0, OCI_NTV_SYNTAX, OCI_DEFAULT);
  });
  FDropCached = dropCached;
  if (FhOCIStmt) {
    FOwnership = owPrepared;
    ApplyPrefetch();
  }
  return result;
}

void TOraCursor::ReleaseHandle() noexcept {
  const OCIHandle stmt = std::exchange(FhOCIStmt, nullptr);
  const TOwnership ownership = std::exchange(FOwnership, owNone);
  // Without its session a client library cannot take it back.
  if (ownership == owNone || (!FSvcCtx->hOCISvcCtx() && !FSvcCtx->Home().IsDirect())) return;
  Quietly([&] {
    TLock lock(FSvcCtx->CallLock());  // the server hears of it with the session's next call
    const TOCI8API& api = FSvcCtx->OCI8();
    if (ownership == owAllocated)
      api.OCIHandleFree(stmt, OCI_HTYPE_STMT);
    else
      api.OCIStmtRelease(stmt, FSvcCtx->hOCIError(), nullptr, 0,
                         FDropCached ? OCI_STRLS_CACHE_DELETE : OCI_DEFAULT);
  });
}

void TOraCursor::FreeCursor() noexcept {
  ReleaseHandle();
  FSvcCtx = nullptr;
  State = csInactive;
}

void TOraCursor::DetectState() {
  uint32_t state = 0;
  if (FhOCIStmt)
    FSvcCtx->OCI8().OCIAttrGet(FhOCIStmt, OCI_HTYPE_STMT, &state, nullptr, OCI_ATTR_STMT_STATE,
                               FSvcCtx->hOCIError());
  State = state == OCI_STMT_STATE_EXECUTED ? csExecuted : csInactive;
}

void TOraCursor::SetPrefetchRows(int value) {
  if (std::exchange(FPrefetchRows, value) != value) ApplyPrefetch();
}

void TOraCursor::SetDefaultPrefetchRows(int value) {
  if (std::exchange(FDefaultPrefetchRows, value) != value) ApplyPrefetch();
}

void TOraCursor::SetReadAhead(bool value) {
  if (std::exchange(FReadAhead, value) != value) ApplyPrefetch();
}

void TOraCursor::ApplyPrefetch() {
  if (!FhOCIStmt) return;
  constexpr uint32_t kReadAhead = 512 << 10;
  const uint32_t rows = static_cast<uint32_t>(FReadAhead || FPrefetchRows < 0 ? 0
                                              : FPrefetchRows                 ? FPrefetchRows
                                                              : std::clamp(FDefaultPrefetchRows, 0, 100) + 1);
  const auto set = [&](uint32_t attribute, uint32_t value) {
    CallServer(*FSvcCtx, [&] {
      return FSvcCtx->OCI8().OCIAttrSet(FhOCIStmt, OCI_HTYPE_STMT, &value, 0, attribute,
                                        FSvcCtx->hOCIError());
    }).Check();
  };
  set(OCI_ATTR_PREFETCH_ROWS, rows);
  set(OCI_ATTR_PREFETCH_MEMORY, FReadAhead ? kReadAhead : 0);
}

}  // namespace tervak

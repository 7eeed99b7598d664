#include "oracle/ora_cursor.h"

#include <algorithm>

#include "oracle/ora_error.h"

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
  Assert(static_cast<bool>(FSvcCtx), "The cursor has no session");
  CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCIHandleAlloc(FSvcCtx->hOCIEnv(), &FhOCIStmt, OCI_HTYPE_STMT, 0, nullptr);
  }).Check();
  FOwned = true;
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
  FOwned = false;
  ApplyPrefetch();
}

void TOraCursor::FreeCursor() noexcept {
  if (FOwned && FhOCIStmt) {
    Quietly([&] {
      TLock lock(FSvcCtx->CallLock());  // the server hears of it with the session's next call
      FSvcCtx->OCI8().OCIHandleFree(FhOCIStmt, OCI_HTYPE_STMT);
    });
  }
  FhOCIStmt = nullptr;
  FOwned = false;
  FSvcCtx = nullptr;
  State = csInactive;
}

void TOraCursor::DetectState() {
  uint32_t state = 0;
  if (FhOCIStmt)
    FSvcCtx->OCI8().OCIAttrGet2(FhOCIStmt, OCI_HTYPE_STMT, &state, nullptr, OCI_ATTR_STMT_STATE, nullptr);
  State = state == OCI_STMT_STATE_EXECUTED ? csExecuted : csInactive;
}

void TOraCursor::SetPrefetchRows(int value) {
  if (std::exchange(FPrefetchRows, value) != value) ApplyPrefetch();
}

void TOraCursor::SetDefaultPrefetchRows(int value) {
  if (std::exchange(FDefaultPrefetchRows, value) != value) ApplyPrefetch();
}

void TOraCursor::ApplyPrefetch() {
  if (!FhOCIStmt) return;
  const uint32_t rows = static_cast<uint32_t>(FPrefetchRows ? std::max(FPrefetchRows, 0)
                                                            : std::clamp(FDefaultPrefetchRows, 0, 100) + 1);
  const auto set = [&](uint32_t attribute, uint32_t value) {
    CallServer(*FSvcCtx, [&] {
      return FSvcCtx->OCI8().OCIAttrSet2(FhOCIStmt, OCI_HTYPE_STMT, &value, 0, attribute,
                                         FSvcCtx->hOCIError());
    }).Check();
  };
  set(OCI_ATTR_PREFETCH_ROWS, rows);
  if (rows == 0) set(OCI_ATTR_PREFETCH_MEMORY, 0);
}

}  // namespace tervak

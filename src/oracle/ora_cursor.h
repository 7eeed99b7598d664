#pragma once

#include <atomic>

#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_value.h"
#include "tervak/provider/command.h"

namespace tervak {

// A statement handle with several holders: the command that works on it, a REF CURSOR parameter, the list of
// implicit results, a record set. It also keeps the state of the command that uses it.
class TOraCursor : public TCRCursor, public TOraValue {
 public:
  // Where the next handle comes from. One of another session is freed first.
  void Attach(Ref<TOCISvcCtx> svcCtx);
  const Ref<TOCISvcCtx>& SvcCtx() const { return FSvcCtx; }

  // Gives it a statement of its own, in place of what it had. `dropCached`: the session has a cache of statements,
  // in which this one is not to stay.
  TOCIResult Prepare(const String& sql, bool dropCached = false);
  OCIHandle GetOCIStmt();  // made when there is none
  bool HasHandle() const { return FhOCIStmt != nullptr; }
  void Borrow(OCIHandle stmt);  // a handle that another one owns
  void DetectState();           // whether the server has opened it
  void FreeCursor() noexcept;   // the handle, and the session

  OCIHandle* OCIHandlePtr() override;
  bool GetIsNull() override { return false; }
  void SetNull() override {}
  void CopyFrom(TSharedObject&) override {
    throw EConvertError(u"Cannot convert type");
  }  // one has one holder
  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override { Attach(std::move(value)); }
  void AfterFetch() override { DetectState(); }

  bool CanFetch() override { return State >= csExecuted && State <= csFetchingAll; }
  bool IsOpen() override { return FhOCIStmt && State != csInactive; }
  void Disconnect() override { FreeCursor(); }

  // Rows that come with a server call before anybody asks for them. 0: as many as a block of the record set
  // has, and one more; negative: none.
  void SetPrefetchRows(int value);
  void SetDefaultPrefetchRows(int value);  // the block of the record set
  // In place of both: rows come ahead by the size they have, half a megabyte at a time.
  void SetReadAhead(bool value);
  int GetPrefetchRows() const { return FPrefetchRows; }

  std::atomic<TCursorState> State = csInactive;
  bool Scrollable = false;

 protected:
  void BeforeDestruction() noexcept override;

 private:
  enum TOwnership : uint8_t { owNone, owAllocated, owPrepared };  // how the handle goes back
  void ReleaseHandle() noexcept;
  void ApplyPrefetch();

  Ref<TOCISvcCtx> FSvcCtx;
  OCIHandle FhOCIStmt = nullptr;
  TOwnership FOwnership = owNone;
  bool FDropCached = false, FReadAhead = false;
  int FPrefetchRows = 0, FDefaultPrefetchRows = 0;
};

}  // namespace tervak

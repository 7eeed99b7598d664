#include "tervak/oracle/oci_record_set.h"

#include "tervak/oracle/oci_command.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

constexpr int kMostFetchRows = 800;  // that FetchAll asks for at once

// --- Life and properties

void TOCIRecordSet::AfterConstruction() {
  TCRRecordSet::AfterConstruction();
  EmptyStrIsNull = true;
}

void TOCIRecordSet::BeforeDestruction() noexcept {
  StopFetch();
  TCRRecordSet::BeforeDestruction();
}

Own<TCRCommand> TOCIRecordSet::CreateCommand() { return New<TOCICommand>(); }
TOCICommand& TOCIRecordSet::Command() const { return static_cast<TOCICommand&>(*FCommand); }

bool TOCIRecordSet::SetProp(int propId, const Variant& value) {
  switch (propId) {
    case prFieldsAsString:
    case prCommandTimeout:
      return FCommand->SetProp(propId, value);
    case prOpenNext:
      FOpenNext = value.ToBoolean();
      return true;
    case prAutoClose:
      FAutoClose = value.ToBoolean();
      return true;
    case prDeferredLobRead:
      FDeferredLobRead = value.ToBoolean();
      return true;
    case prHideRowId:
      FHideRowId = value.ToBoolean();
      return true;
    case prFetchRows:
      WaitForFetch();  // which uses the buffers of the old size
      FSavedFetchRows = 0;
      break;
  }
  return TCRRecordSet::SetProp(propId, value);
}

bool TOCIRecordSet::GetProp(int propId, Variant& value) {
  switch (propId) {
    case prCommandTimeout:
      return FCommand->GetProp(propId, value);
    case prOpenNext:
      value = FOpenNext;
      return true;
    case prAutoClose:
      value = FAutoClose;
      return true;
    case prDeferredLobRead:
      value = FDeferredLobRead;
      return true;
    case prHideRowId:
      value = FHideRowId;
      return true;
    case prHasObjectFields:
      value = false;
      for (const TFieldDesc* field : *FFields)
        if (field->IsObject()) value = true;
      return true;
  }
  return TCRRecordSet::GetProp(propId, value);
}

// --- The cursor that the rows come from

bool TOCIRecordSet::IsCursorExecuted(TOraCursor& cursor) {
  if (!cursor.HasHandle()) return false;
  TOCISvcCtx& svcCtx = *cursor.SvcCtx();
  uint32_t state = 0;
  Command().Check(CallServer(svcCtx, [&] {
    return svcCtx.OCI8().OCIAttrGet(cursor.GetOCIStmt(), OCI_HTYPE_STMT, &state, nullptr, OCI_ATTR_STMT_STATE,
                                    svcCtx.hOCIError());
  }));
  return state == OCI_STMT_STATE_EXECUTED;
}

void TOCIRecordSet::FindFetchCursor() {
  TOCICommand& command = Command();
  FFetchCursor = Ref(command.GetCursor());
  // A dataset leaves a cursor that it was given as parsed.
  if (!command.NativeCursor() && command.GetCursorState() == csParsed) FFetchCursor->DetectState();
  if (!command.NativeCursor() || command.GetSQLType() != scBlock) return;
  FFetchCursor = nullptr;
  for (TOraCursor* cursor : command.GetResultCursors())
    if (IsCursorExecuted(*cursor)) {
      FFetchCursor = Ref(cursor);
      break;
    }
}

void TOCIRecordSet::SetCommandType() {
  TOCICommand& command = Command();
  const int sqlType = command.GetSQLType();
  command.CommandType = command.RowsReturn() || (sqlType == scBlock && FFetchCursor) ? ctRows
                        : sqlType == scUnknown                                       ? ctUnknown
                                                                                     : ctNoRows;
}

bool TOCIRecordSet::IsSelectSQLType() const {
  return TCRRecordSet::IsSelectSQLType() || !Command().GetResultCursors().empty();
}

bool TOCIRecordSet::FieldListDependsOnParams() {
  return Command().GetSQLType() == scBlock && !Command().GetResultCursors().empty();
}

bool TOCIRecordSet::NeedDescribeFields() const {
  return !Command().NativeCursor() || TCRRecordSet::NeedDescribeFields();
}

// --- Prepare, open, close

void TOCIRecordSet::InternalPrepare() {
  TOCICommand& command = Command();
  if (command.NativeCursor()) command.Prepare();
  FindFetchCursor();
  SetCommandType();
}

// One that came from a parameter or a result; the next execution gives another.
void TOCIRecordSet::ReleaseGivenCursor() {
  TOCICommand& command = Command();
  if (FOpenNext || command.NativeCursor()) return;
  command.SetCursor(nullptr);
  if (FFetchCursor) FFetchCursor->FreeCursor();
  FFetchCursor = nullptr;
}

void TOCIRecordSet::InternalUnPrepare() {
  if (FOpenNext) return;  // the next result belongs to the same statement
  TOCICommand& command = Command();
  FreeFetchBuffer();  // the next statement knows nothing of it
  ReleaseGivenCursor();
  FFetchCursor = nullptr;
  command.Unprepare();
  command.CommandType = ctUnknown;
}

void TOCIRecordSet::Execute() {
  TOCICommand& command = Command();
  if (!command.NativeCursor() || command.GetCursorState() == csExecuted) return;
  if (!command.GetPrepared()) InternalPrepare();
  command.GetCursor()->SetReadAhead(FUniDirectional && FFetchRows == kDefaultFetchRows &&
                                    command.GetCursor()->GetPrefetchRows() == 0);
  if (!FUniDirectional || FFetchRows > 1) command.GetCursor()->SetDefaultPrefetchRows(FFetchRows);
  command.BindParams();
  command.Exec();
}

void TOCIRecordSet::DescribeIfNeeded(bool disableInitFields) {
  if (disableInitFields || (FPrepared && !NeedDescribeFields())) {
    FindFetchCursor();
    CheckColumns();
  } else {
    InitFields();
  }
  SetCommandType();
  if (!RowsReturn()) throw Exception(u"SQL statement doesn't return rows");
  if (FFetchCursor->Scrollable && FFetchCursor->SvcCtx()->Home().IsDirect())
    throw Exception(u"Scrollable cursors are not supported in Direct mode");
  Command().SetCursor(FFetchCursor.Get());
}

void TOCIRecordSet::ExecFetch(bool disableInitFields) {
  TOCICommand& command = Command();
  const bool inBackground = command.NonBlocking();
  if (inBackground && !command.Connection().Options().ThreadSafety)
    throw Exception(u"Session must be Thread Safety");
  StringHeap.SetThreadSafety(inBackground);
  command.Executing = true;
  FWindowStart = FWindowEnd = 0;
  try {
    if (inBackground && !command.GetPrepared() && command.NativeCursor()) InternalPrepare();
    // Only a query can be described before it runs.
    const bool executeLater = inBackground && command.NativeCursor() && command.GetSQLType() == scSelect &&
                              command.GetCursorState() < csExecuted;
    if (!executeLater) Execute();
    DescribeIfNeeded(disableInitFields);
    if (inBackground) {
      FOpening = true;
      FFetchingAll = FFetchAll || HasSortColumns();
      StartFetch(executeLater);
      return;
    }
  } catch (...) {
    command.Executing = false;
    if (OnAfterExecFetch) OnAfterExecFetch(false);
    throw;
  }
  command.Executing = false;
  if (OnAfterExecFetch) OnAfterExecFetch(true);
  if (FFetchAll) FetchAll();
}

void TOCIRecordSet::ExecCommand(int iters, int offset) {
  TOCICommand& command = Command();
  const bool prepare = command.CommandType != ctRows && !FPrepared && !command.GetPrepared();
  WithEnd(
      [&] {
        if (prepare) command.Prepare();
        TCRRecordSet::ExecCommand(iters, offset);
        if (command.NonBlocking()) return;
        FindFetchCursor();
        SetCommandType();
      },
      [&] {
        if (prepare && command.CommandType != ctRows && !command.NonBlocking() &&
            command.GetCursorState() != csInactive)
          command.Unprepare();
      });
}

void TOCIRecordSet::InternalClose() {
  StopFetch();
  ReleaseGivenCursor();
  if (FCommand->GetCursorState() > csPrepared) FCommand->SetCursorState(csPrepared);
  TCRRecordSet::InternalClose();
  if (!FPrepared) InternalUnPrepare();
}

bool TOCIRecordSet::IsFullReopen() { return !Command().NativeCursor() || TCRRecordSet::IsFullReopen(); }

void TOCIRecordSet::Reopen() {
  if (IsFullReopen() && Command().GetSQLType() == scUnknown) throw Exception(u"Reopen is not allowed");
  StopFetch();
  if (!IsFullReopen()) {
    if (Command().SessionEnded()) Disconnect();
    return TCRRecordSet::Reopen();
  }
  Close();  // the block runs again, and gives a new cursor
  if (OnBeforeReopen) OnBeforeReopen();
  Open();
}

void TOCIRecordSet::Disconnect() {
  StopFetch();
  if (FHasBlobFields)
    for (TItemHeader* item = FFirstItem; item; item = item->Next)
      ForBlobs([&](const TFieldDesc* field) {
        if (TSharedObject* blob = GetFieldObject(field, item->Record())) blob->Disconnect();
      });
  TCRRecordSet::Disconnect();
}

// --- Fetching

bool TOCIRecordSet::CheckFetchBreak() {
  bool cancel = false;
  if (OnBeforeFetch) OnBeforeFetch(cancel);
  if (!cancel) return true;
  if (FCommand->GetCursorState() != csInactive)
    FCommand->SetCursorState(csFetched);  // else it was disconnected
  return false;
}

bool TOCIRecordSet::Fetch(bool fetchBack) {
  if (FThread) {
    const int filling = RefreshIteration();
    return FinishFetch() && RefreshIteration() == filling;  // else a handler has closed it
  }
  return TCRRecordSet::Fetch(fetchBack);
}

// A result that fills whole blocks is fetched in ever larger ones. Where columns could hold much, the buffer stays
// as it is, and only the rows that the server sends at once grow.
bool TOCIRecordSet::GrowFetchRows(int fetched) {
  if (FUniDirectional || fetched < FFetchRows || FFetchRows >= kMostFetchRows) return false;
  constexpr int64_t kMostBuffer = 1 << 20;
  if (int64_t{2} * FFetchRows * FFetchBufferRowSize > kMostBuffer) {
    Command().GetCursor()->SetReadAhead(true);
    return false;
  }
  if (!FSavedFetchRows) FSavedFetchRows = FFetchRows;
  FreeFetchBuffer();
  FFetchRows = std::min(2 * FFetchRows, kMostFetchRows);
  return true;
}

void TOCIRecordSet::EndFetchAll() {
  FFetchingAll = false;
  if (const int rows = std::exchange(FSavedFetchRows, 0)) {
    FreeFetchBuffer();
    FFetchRows = rows;
  }
}

void TOCIRecordSet::FetchAll() {
  if (IsFetchIdle()) return;
  if (Command().NonBlocking()) {
    FFetchingAll = true;
    if (!FThread) StartFetch(false);
    return;
  }
  const Finally end([&] { EndFetchAll(); });
  for (int before = FFetchedRows; Fetch(); before = FFetchedRows) GrowFetchRows(FFetchedRows - before);
}

void TOCIRecordSet::SetToEnd() {
  if (IsScrollable()) return ScrollToEnd();
  const StillFilled filled(*this);
  FetchAll();
  while (FThread) FinishFetch();
  filled.Check();
  TCRRecordSet::SetToEnd();
}

void TOCIRecordSet::SortItems() {
  if (!HasSortColumns()) return;
  const int filling = RefreshIteration();
  FetchAll();
  while (FThread) FinishFetch();
  if (RefreshIteration() == filling) TCRRecordSet::SortItems();  // else a handler has closed it
}

// --- In the background

void TOCIRecordSet::StartFetch(bool execute) {
  TCRConnection* const connection = FCommand->GetConnection();
  const InUse use(*this), session(connection);
  try {
    const ScopedValue wait(connection->ErrorsWait, true);
    FNextBlock = AllocFetchBlock();
  } catch (EDAError& error) {
    RaiseError(*connection, error);  // whose owner may close this record set
  }
  FFetchedCount = 0;
  FFetchError = nullptr;
  const auto run = [this, execute] {
    try {
      if (execute) Execute();
      FFetchedCount = FetchBlock(FNextBlock, false);
    } catch (...) {
      FFetchError = std::current_exception();
    }
  };
  try {
    FThread = std::make_unique<TExecThread>(run, [this](const Exception*) { FinishFetch(); });
  } catch (...) {
    GiveBackFetchBlock(std::exchange(FNextBlock, nullptr));
    throw;
  }
}

// Called by the main thread's queue, or by who needs the rows now.
bool TOCIRecordSet::FinishFetch() {
  TCRConnection* const connection = FCommand->GetConnection();
  const InUse use(*this), session(connection);
  FThread.reset();  // waits
  TBlockHeader* const block = std::exchange(FNextBlock, nullptr);
  const bool opening = std::exchange(FOpening, false);
  FCommand->Executing = false;
  std::exception_ptr error = std::exchange(FFetchError, nullptr);
  bool fetched = false;
  if (error) {
    GiveBackFetchBlock(block);
  } else {
    try {
      fetched = TakeFetchedBlock(block, FFetchedCount, false);
    } catch (...) {
      error = std::current_exception();
    }
  }
  if (error) {
    FEof = true;
    if (opening && OnAfterExecFetch) OnAfterExecFetch(false);
    FFetchFailed = true;
    EndFetchAll();
    DoAfterFetch();
    try {
      std::rethrow_exception(error);
    } catch (EDAError& e) {
      RaiseError(*connection, e);  // nobody has asked yet
    }
  }
  const auto goesOn = [this, filling = RefreshIteration()] {  // no handler has closed it, or opened it anew
    return !FThread && !IsFetchIdle() && RefreshIteration() == filling;
  };
  if (opening && OnAfterExecFetch) OnAfterExecFetch(true);
  if (FFetchingAll && !FThread) {
    if (fetched && goesOn() && CheckFetchBreak() && goesOn()) {
      GrowFetchRows(FFetchedCount);
      StartFetch(false);
    } else if (!FThread) {
      EndFetchAll();
    }
  }
  DoAfterFetch();
  return fetched;
}

void TOCIRecordSet::WaitForFetch() {
  if (FThread && !(FCurrentItem && FCurrentItem->Next)) FinishFetch();
}

void TOCIRecordSet::BreakFetch() {
  if (!Command().BreakValueRead()) TCRRecordSet::BreakFetch();
}

void TOCIRecordSet::StopFetch() noexcept {
  if (FThread)  // an execution without rows is the command's own to stop
    Quietly([&] {
      FThread->Stop([&] { FCommand->BreakExec(); });
      FThread.reset();
      FCommand->Executing = false;
      GiveBackFetchBlock(std::exchange(FNextBlock, nullptr));
    });
  Quietly([&] { EndFetchAll(); });
  FFetchError = nullptr;
  FOpening = false;
}

}  // namespace tervak

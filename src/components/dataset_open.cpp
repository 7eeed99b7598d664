// TCustomDADataSet: preparing, opening, fetching and executing.
#include "tervak/components/dataset.h"
#include "tervak/components/updater.h"
#include "tervak/recordstore/application_hooks.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Prepare

void TCustomDADataSet::Prepare() {
  SmartFetch.CheckNotEnabled(u"Prepare");
  if (Prepared() || Active()) return;
  const TWait wait;
  TImplicitUse use = BeginUse();
  if (!Options.LocalMasterDetail() && IsMasterActive()) SetMasterParams(nullptr);
  Monitored(
      Monitor(), TMonitorEvent::kPrepare, *this, [&] { return GetFinalSQL(); }, &Params(), u"",
      [&] {
        FCommand->WriteParams(Service()->NeedParamValuesOnPrepare());
        FDataTypeMap->WriteTo(FIRecordSet->MapRules());
        TMemDataSet::Prepare();
      });
  FPrepareUse = std::move(use);
}

void TCustomDADataSet::UnPrepare() {
  const auto use = std::move(FPrepareUse);
  if (Prepared())
    Monitored(
        Monitor(), TMonitorEvent::kUnprepare, *this, [&] { return GetFinalSQL(); }, &Params(), u"",
        [&] { TMemDataSet::UnPrepare(); });
  else
    TMemDataSet::UnPrepare();
  if (IsExecuting()) FICommand->Unprepare();  // it runs in the background
  if (!FInExecute) EndExecution();
}

// --- Open

// What every execution sends besides the text.
void TCustomDADataSet::PrepareExecution() {
  FCommand->CheckProcCall(1);
  FCommand->WriteParams(true);
  FDataTypeMap->WriteTo(FIRecordSet->MapRules());
}

int TCustomDADataSet::AskRecordCount() {
  if (FetchAll() && !NonBlocking()) return 0;
  return Options.QueryRecCount ? Service()->GetRecCount() : 0;
}

void TCustomDADataSet::OpenCursor(bool infoOnly) {
  FKeyFieldsCache.clear();
  // The connection stays in use until the dataset is open, and by the cursor until all rows are fetched.
  const TWait wait;
  const TImplicitUse use = BeginUse();
  const bool inBackground = !infoOnly && NonBlocking();
  if (inBackground) DisableControls();
  const Finally enable([&] {
    if (inBackground) Quietly([&] { EnableControls(); });
  });
  TCustomDAConnection* const connection = UsedConnection();
  RunWithFailOver(connection, clOpen, connection->CanReconnect(), false, [&] {
    if (!Options.LocalMasterDetail() && IsMasterActive()) SetMasterParams(nullptr);
    FRecordCountTotal = AskRecordCount();
    if (!infoOnly) FCursorUse = BeginUse();
    if (!IsQuery() || Prepared()) DoBeforeExecute();
    PrepareExecution();
    try {
      TMemDataSet::OpenCursor(infoOnly);
      FIRecordSet->WaitForFetch();  // of the background: only rows tell whether the connection was there
    } catch (const EFailOver&) {
      Quietly([&] { TMemDataSet::CloseCursor(); });  // what was open before the loss
      throw;
    }
  });
  FRowsAffected = -1;
}

void TCustomDADataSet::InternalOpen() {
  if (Prepared())
    for (const TField* field : Fields())
      if (field->FieldKind != fkData) FIRecordSet->NeedDescribe = true;
  if (!Prepared() && Options.AutoPrepare() && !SmartFetch.Enabled()) Prepare();
  Monitored(
      Monitor(), TMonitorEvent::kExecute, *this, [&] { return GetFinalSQL(); }, &Params(), u"",
      [&] {
        TMemDataSet::InternalOpen();
        Service()->InitFields();
      });
}

void TCustomDADataSet::DoAfterOpen() {
  FOpenTableName = TableName();
  TMemDataSet::DoAfterOpen();
}

void TCustomDADataSet::CloseCursor() {
  const auto use = std::move(FCursorUse);
  const auto editUse = std::move(FEditUse);
  // Not by way of Updater(), which asks for a connection: that may be gone.
  auto* const updater = Service() ? static_cast<TDADataSetUpdater*>(Service()->Updater()) : nullptr;
  WithEnd(
      [&] {
        if (updater) updater->UnlockRecord();
      },
      [&] {
        if (updater) updater->UnPrepareStatements();
        SmartFetch.Closed();
        TMemDataSet::CloseCursor();
        if (!Prepared() || FIRecordSet->FieldListDependsOnParams()) FieldDefs.Updated = false;
      });
}

void TCustomDADataSet::InternalClose() {
  try {
    TMemDataSet::InternalClose();
  } catch (const EDAError& error) {
    if (!error.IsFatalError()) throw;  // a lost connection has closed it
  }
}

// --- Fetch

void TCustomDADataSet::DoBeforeFetch(bool& cancel) {
  if (BeforeFetch) BeforeFetch(*this, cancel);
  if (!cancel && !NonBlocking()) StartWait();
}

void TCustomDADataSet::DoAfterFetch() {
  if (!NonBlocking()) StopWait();
  if (AfterFetch && (!FetchAll() || FICommand->GetCursorState() == csFetched)) AfterFetch(*this);
  if (FIRecordSet->IsFetchIdle()) FCursorUse.End();
}

bool TCustomDADataSet::IsQuery() const { return FIRecordSet && FIRecordSet->RowsReturn(); }

bool TCustomDADataSet::IsExecuting() const { return FICommand && FICommand->Executing; }

bool TCustomDADataSet::IsAllFetched() const {
  if (!FICommand) return false;
  const TCursorState state = FICommand->GetCursorState();
  return state == csFetched ||
         (Active() && !IsExecuting() && state == csInactive && !FIRecordSet->HasFetchFailed());
}

void TCustomDADataSet::BreakExec() {
  if (FIRecordSet) FIRecordSet->BreakFetch();
}

// --- Execute

void TCustomDADataSet::ExecCommand(int iters, int offset) { FIRecordSet->ExecCommand(iters, offset); }

void TCustomDADataSet::ExecuteIters(int iters, int offset) {
  SmartFetch.CheckNotEnabled(u"Execute");
  if (IsExecuting()) return;
  const InUse inUse(*this);  // a handler may free it
  // Ends here, or in DoAfterExecute when the command runs on in the background.
  const TWait wait;
  FExecuteUse = BeginUse();
  const ScopedValue inExecute(FInExecute, true);
  try {
    Close();
    RunWithFailOver(UsedConnection(), clExecute, true, true, [&] {
      if (Options.AutoPrepare()) Prepare();
      if (FICommand->SQLType == stUndetected) FICommand->ParseSQLType();
      if (IsQuery()) return Open();
      DoBeforeExecute();
      if (!Options.LocalMasterDetail() && IsMasterActive()) SetMasterParams(nullptr);
      PrepareExecution();
      Monitored(
          Monitor(), TMonitorEvent::kExecute, *this, [&] { return GetFinalSQL(); }, &Params(), u"",
          [&] {
            const ScopedValue locked(FMonitorLocked, true);
            if (NonBlocking() && !std::exchange(FControlsWait, true)) DisableControls();
            ExecCommand(iters, offset);
            if (!IsExecuting() && IsQuery()) Open();
          });
    });
  } catch (...) {
    if (!IsExecuting()) Quietly([&] { EndExecution(); });
    throw;
  }
  if (!IsExecuting() || Active()) EndExecution();  // an open dataset has a use of its own
}

// In the background nobody else ends it.
template <class F>
void TCustomDADataSet::TakeResults(F&& take) {
  WithEnd(take, [&] {
    if (!FInExecute) EndExecution();
  });
}

void TCustomDADataSet::EndExecution() {
  if (std::exchange(FControlsWait, false)) Quietly([&] { EnableControls(); });
  FExecuteUse.End();
}

void TCustomDADataSet::DoBeforeExecute() {
  if (BeforeExecute) BeforeExecute(*this);
}

void TCustomDADataSet::CommitImplicit() {
  TCustomDAConnection* const connection = UsedConnection();
  if (connection && connection->IsMultipleTransactionsSupported())
    GetUsedTransaction()->CommitImplicit(connection->AutoCommit() && FAutoCommit);
}

void TCustomDADataSet::DoAfterExecute(bool result) {
  const InUse inUse(*this);
  const bool query = IsQuery();
  TakeResults([&] {
    if (TCustomDAConnection* const connection = UsedConnection()) connection->SettleSentWork();
    if (result) {
      FCommand->ReadOutParams();
      FRowsAffected = FICommand->RowsProcessed();
    }
    if (!query) CommitImplicit();
  });
  // A query is done when its first rows are there.
  if (AfterExecute && !(query && result)) AfterExecute(*this, result);
}

void TCustomDADataSet::DoAfterExecFetch(bool result) {
  TakeResults([&] {
    if (result) FCommand->ReadOutParams();
  });
  if (AfterExecute) AfterExecute(*this, result);
}

}  // namespace tervak

#include "tervak/components/sql_statement.h"

#include "tervak/components/dataset.h"
#include "tervak/recordstore/application_hooks.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Life

void TCustomDASQL::AfterConstruction() {
  TComponent::AfterConstruction();
  FParams = CreateParamsObject();
  FSQL.KeepLineBreaks = true;
  FSQL.OnChange = [this] { SQLTextChanged(); };
}

void TCustomDASQL::BeforeDestruction() noexcept {
  FSQL.OnChange = nullptr;
  FHasUnreadLines = false;
  Quietly([&] {
    if (!FDataSet) Monitor().ObjectDestroyed(*this);
  });
  if (!FDataSet) Quietly([&] { UnPrepare(); });
  Quietly([&] {
    if (TCustomDAConnection* connection = UsedConnection()) connection->UnRegisterClient(*this);
  });
  Quietly([&] { SetCommand(nullptr); });
  FOwnCommand.reset();
  FParams.reset();
  TComponent::BeforeDestruction();
}

void TCustomDASQL::Notification(TComponent* component, TOperation operation) {
  TComponent::Notification(component, operation);
  if (operation == TOperation::Remove && component == FTransaction) FTransaction = nullptr;
}

void TCustomDASQL::AssignTo(TPersistent& target) const {
  auto* other = dynamic_cast<TCustomDASQL*>(&target);
  if (!other) return TComponent::AssignTo(target);
  other->SetConnection(FConnection);
  other->SetParamCheck(FParamCheck);
  other->FSQL.Assign(FSQL);
  ReadAddedLines();
  other->Macros().Assign(FMacros);
  other->Params().Assign(*FParams);
  other->Debug = Debug;
  other->SetAutoCommit(FAutoCommit);
  other->TakeProcCall(*this);
}

// --- Connection, transaction, command

TCustomDAConnection* TCustomDASQL::UsedConnection() const {
  return FConnection ? FConnection : FDataSet ? FDataSet->UsedConnection() : nullptr;
}

TDATransaction* TCustomDASQL::GetUsedTransaction() const {
  TCustomDAConnection* const connection = UsedConnection();
  if (!connection) return nullptr;
  if (connection->IsMultipleTransactionsSupported()) {
    if (FTransaction) return FTransaction;
    if (TDATransaction* transaction = FDataSet ? FDataSet->GetUsedTransaction() : nullptr) return transaction;
  }
  return connection->GetUsedTransaction();
}

const TFieldTypeMap& TCustomDASQL::GetFieldTypeMap() const { return DefaultFieldTypeMap(); }

TSQLMonitorClass TCustomDASQL::Monitor() const {
  const TCustomDAConnection* const connection = MonitorSuppressed ? nullptr : UsedConnection();
  return connection ? connection->GetSQLMonitorClass() : TSQLMonitorClass();
}

void TCustomDASQL::SetConnection(TCustomDAConnection* connection) {
  if (connection == FConnection && connection == UsedConnection()) return;
  if (TCustomDAConnection* old = UsedConnection()) {
    ConnectChange(true);
    old->UnRegisterClient(*this);
  }
  FConnection = connection;
  if (connection) {
    connection->RegisterClient(*this,
                               [this](TComponent&, bool connecting) { DoConnectionEvent(connecting); });
    if (connection->InternalConnection() && FCommand) CheckCommand();
    RescanMacros();
  }
  if (FCommand) FCommand->SetConnection(connection ? connection->InternalConnection() : nullptr);
}

void TCustomDASQL::SetTransaction(TDATransaction* transaction) { Refer(FTransaction, transaction); }

void TCustomDASQL::CheckCommand() {
  if (FDataSet) return FDataSet->CheckRecordSet();
  TCustomDAConnection* const connection = UsedConnection();
  const TCRCommandClass commandClass = connection ? connection->GetCommandClass() : TCRCommandClass();
  if (FOwnCommand && FCommandClass == commandClass) return;
  SetCommand(nullptr);
  FOwnCommand.reset();
  FCommandClass = commandClass;
  if (!connection) return;
  FOwnCommand = commandClass.Make();
  SetCommand(FOwnCommand.get());
}

void TCustomDASQL::SetCommand(TCRCommand* command) {
  const ScopedValue notNow(FHasUnreadLines, false);  // it gets the whole text
  FCommand = command;
  FBoundDescs.clear();
  if (!command) return;
  if (!FDataSet) {
    TCustomDAConnection* const connection = UsedConnection();
    command->SetConnection(connection ? connection->InternalConnection() : nullptr);
    command->SetTransaction(FTransaction ? FTransaction->InternalTransaction() : nullptr);
  }
  PushSettings();
  command->OnAfterExecute = [this](bool result) { DoAfterExecute(result); };
  command->Component = FDataSet ? static_cast<TComponent*>(FDataSet) : this;
  command->OnReadOutParams = [this] { ReadOutParams(); };
  RescanMacros();
  UpdateCommandSQL();
  // A text that was set before there was a command to read it.
  if (FParamCheck && FParams->Count() == 0 && command->Params.Count() > 0) CreateParamsFromDescs();
}

void TCustomDASQL::PushSettings() {
  FCommand->SetProp(prAutoCommit, FAutoCommit);
  FCommand->SetProp(prParamCheck, FParamCheck);
  FCommand->SetProp(prIsStoredProc, !FStoredProcName.empty());
  if (!FDataSet) FCommand->SetProp(prNonBlocking, FNonBlocking);  // else it is the dataset's
}

void TCustomDASQL::SetParamCheck(bool value) {
  ReadAddedLines();
  FParamCheck = value;
  if (!FCommand) return;
  FCommand->SetProp(prParamCheck, value);
  if (value) SQLChanged();
}

void TCustomDASQL::SetAutoCommit(bool value) {
  FAutoCommit = value;
  if (FCommand) FCommand->SetProp(prAutoCommit, value);
}

void TCustomDASQL::SetNonBlocking(bool value) {
  FNonBlocking = value;
  if (FCommand) FCommand->SetProp(prNonBlocking, value);
}

TImplicitUse TCustomDASQL::BeginUse() {
  const InUse inUse(*this);  // the connection's handlers may free it
  TImplicitUse use(UsedConnection(), GetUsedTransaction());
  if (Freed()) Abort();
  UseTransaction(use.ProviderTransaction());
  return use;
}

void TCustomDASQL::CheckConnection() {
  UseTransaction(EnsureConnected(UsedConnection(), GetUsedTransaction()));
}

void TCustomDASQL::UseTransaction(TCRTransaction* transaction) {
  CheckCommand();
  ReadAddedLines();
  if (transaction) FCommand->SetTransaction(transaction);
  TCustomDAConnection* const connection = UsedConnection();
  if (!FConnection && !connection->IsClient(*this)) {
    connection->RegisterClient(*this,
                               [this](TComponent&, bool connecting) { DoConnectionEvent(connecting); });
    FCommand->SetConnection(connection->InternalConnection());
  }
  ConnectionBegun();
}

void TCustomDASQL::DoConnectionEvent(bool connecting) {
  if (connecting) return;
  const TCustomDAConnection* const connection = UsedConnection();
  ConnectChange(!FDataSet || !connection || !connection->Options.DisconnectedMode());
}

void TCustomDASQL::ConnectChange(bool close) {
  if (FDataSet) return FDataSet->ConnectChange(close);
  UnPrepare();
  FParams->DisconnectParamObjects();
  FProcCallBuilt = false;
}

// --- The text

void TCustomDASQL::SetSQL(const String& text) {
  TStrings lines;
  lines.KeepLineBreaks = true;
  lines.SetText(text);
  if (lines.Text() != FSQL.Text()) FSQL.SetText(text);
  ReadAddedLines();
}

void TCustomDASQL::SetSQLText(const String& text, bool disableParamScan, bool disableMacroScan) {
  const ScopedValue noParamScan(FNoParamScan, disableParamScan);
  const ScopedValue noMacroScan(FNoMacroScan, disableMacroScan);
  FSQL.SetText(text);
  if (!disableParamScan) return;
  FParams->Clear();  // they were the last text's
  if (FCommand) FCommand->Params.Clear();
}

void TCustomDASQL::SQLTextChanged() {
  const size_t before = std::exchange(FLineCount, FSQL.Count());
  const bool isAdded = before > 0 && FLineCount == before + 1;
  FHasUnreadLines = isAdded && !FNoMacroScan && !FNoParamScan && !FInternalSQLChange;
  ProcessSQLChange(!FNoMacroScan, false);
}

void TCustomDASQL::ReadText() {
  FHasUnreadLines = false;
  RescanMacros();
  SQLChanged();
}

void TCustomDASQL::MacroChanged(TMacro* macro) {
  if (FScanningMacros || !FParams) return;
  if (FDataSet && FDataSet->Active() && macro && !TMacros::HasReference(FSQL.Text(), macro->Name)) return;
  ProcessSQLChange(false, true);
}

void TCustomDASQL::ScanMacros(const String& sql) {
  const ScopedValue scanning(FScanningMacros, true);
  FMacros.SetParserClass(FCommand ? FCommand->GetParserClass() : GetParserClass());
  FMacros.Scan(sql);
}

void TCustomDASQL::RescanMacros() {
  if (FHasMacros) FDataSet ? FDataSet->ScanMacros() : ScanMacros(FSQL.Text());
}

void TCustomDASQL::ProcessSQLChange(bool scanMacros, bool keepBaseSQL) {
  if (FDataSet)
    FDataSet->StatementChanged(!FInternalSQLChange, keepBaseSQL);
  else
    UnPrepare();
  if (!keepBaseSQL) FHasMacros = scanMacros;
  if (scanMacros && !FHasUnreadLines) RescanMacros();
  if (FInternalSQLChange) return;
  FSQLPending = true;
  if (!FHasUnreadLines) SQLChanged();
  SetStoredProcName({});
}

void TCustomDASQL::ResetSQL() {
  FSQLPending = true;
  SQLChanged();
  if (FDataSet)
    FDataSet->UnPrepare();
  else
    UnPrepare();
}

void TCustomDASQL::SQLChanged() {
  const TCRCommand* const before = FCommand;
  if (UsedConnection()) CheckCommand();
  if (!FCommand) return;
  if (FCommand == before) UpdateCommandSQL();
  if (FNoParamScan || !FParamCheck) return;
  const Own<TDAParams> old = CreateParamsObject();
  old->Assign(*FParams);
  CreateParamsFromDescs();
  FParams->AssignValues(*old);
}

String TCustomDASQL::GetFinalSQL() {
  ReadAddedLines();
  const String text = Trim(FSQL.Text());
  return FMacros.Count() > 0 ? FMacros.Expand(text) : text;
}

void TCustomDASQL::UpdateCommandSQL() {
  if (!FCommand) return;
  const String text = FSQL.Count() == 0 ? String() : FDataSet ? FDataSet->GetFinalSQL() : GetFinalSQL();
  FBoundDescs.clear();
  if (FNoParamScan)
    FCommand->SetParsedSQL(text);
  else
    FCommand->SetSQL(text);
  FSQLPending = false;
}

// --- Prepare and execute

void TCustomDASQL::Prepare() {
  if (Prepared()) return;
  const TWait wait;
  TImplicitUse use = BeginUse();
  Monitored(
      Monitor(), TMonitorEvent::kPrepare, *this, [&] { return GetFinalSQL(); }, FParams.get(), u"",
      [&] { InternalPrepare(); });
  FPrepareUse = std::move(use);
}

void TCustomDASQL::InternalPrepare() {
  WriteParams(false);
  FCommand->Prepare();
}

void TCustomDASQL::UnPrepare() {
  const auto use = std::move(FPrepareUse);
  if (Prepared() || Executing()) InternalUnPrepare();
  if (!FInExecute) FExecuteUse.End();  // what ran in the background has been stopped
}

void TCustomDASQL::InternalUnPrepare() { FCommand->Unprepare(); }

bool TCustomDASQL::BreakExec() { return FCommand && FCommand->BreakExec(); }

int TCustomDASQL::RowsAffected() const { return FCommand ? FCommand->RowsProcessed() : 0; }

void TCustomDASQL::ExecuteIters(int iters, int offset) {
  if (Executing()) return;
  const InUse inUse(*this);  // a handler may free it
  FIters = iters;
  FOffset = offset;
  // Ends here, or in DoAfterExecute when the command runs on in the background.
  const TWait wait;
  FExecuteUse = BeginUse();
  const ScopedValue inExecute(FInExecute, true);
  try {
    Monitored(
        Monitor(), TMonitorEvent::kExecute, *this, [&] { return GetFinalSQL(); }, FParams.get(), u"",
        [&] {
          if (BeforeExecute) BeforeExecute(*this);
          if (Destroying()) Abort();
          WriteParams(true);
          CheckProcCall(iters);
          InternalExecute(iters, offset);
        });
  } catch (...) {
    if (!Executing()) Quietly([&] { FExecuteUse.End(); });
    throw;
  }
  if (!Executing()) FExecuteUse.End();
}

void TCustomDASQL::InternalExecute(int iters, int offset) {
  RunWithFailOver(UsedConnection(), clExecute, true, true, [&] { FCommand->ExecuteRows(iters, offset); });
}

void TCustomDASQL::DoAfterExecute(bool result) {
  const InUse inUse(*this);
  WithEnd(
      [&] {
        if (TCustomDAConnection* const connection = UsedConnection()) connection->SettleSentWork();
        if (result) ReadOutParams();
        FExecuteUse.Commit(FAutoCommit);
      },
      [&] {
        if (!FInExecute) FExecuteUse.End();  // in the background nobody else does it
      });
  if (AfterExecute) AfterExecute(*this, result);
}

// --- Stored procedures

void TCustomDASQL::SetStoredProcName(const String& name) {
  FStoredProcName = name;
  FProcCallBuilt = false;
  if (FCommand) FCommand->SetProp(prIsStoredProc, !name.empty());
}

void TCustomDASQL::TakeProcCall(const TCustomDASQL& source) {
  SetStoredProcName(source.FStoredProcName);
  FStoredProcIsQuery = source.FStoredProcIsQuery;
}

void TCustomDASQL::InternalCreateProcCall(const String& name, bool needDescribe, bool isQuery) {
  if (name.empty()) DatabaseError(u"StoredProcName must be defined");
  const bool wasBuilt = FProcCallBuilt && name == FStoredProcName;
  SetStoredProcName(name);
  TImplicitUse use = BeginUse();
  String text;
  if (needDescribe) {
    text = FCommand->CreateProcCall(name, true, isQuery);
    CreateParamsFromDescs();
  } else if (!wasBuilt && FCommand->ForceCreateSPParams()) {
    text = FCommand->CreateProcCall(name, true, isQuery);
    WriteParams(false);
  } else {
    WriteParams(false);
    text = FCommand->CreateProcCall(name, false, isQuery);
  }
  const ScopedValue internalChange(FInternalSQLChange, true);
  FSQL.SetText(text);
  use.End();
  FStoredProcIsQuery = isQuery;
  FProcCallBuilt = true;
}

void TCustomDASQL::CheckProcCall(int iters) {
  const bool recreate = iters == 1 && !FStoredProcName.empty() && NeedRecreateProcCall();
  if (!FSQLPending && !recreate) return;
  const String before = FCommand->FinalSQL;
  if (FSQLPending) UpdateCommandSQL();
  String call;
  if (recreate) call = FCommand->CreateProcCall(FStoredProcName, FSQL.Count() == 0, FStoredProcIsQuery);
  if (FCommand->FinalSQL == before) return;
  const bool wasPrepared = FDataSet ? FDataSet->Prepared() : Prepared();
  if (wasPrepared) FDataSet ? FDataSet->UnPrepare() : UnPrepare();
  if (!call.empty()) {
    const ScopedValue internalChange(FInternalSQLChange, true);
    FSQL.SetText(call);
  }
  if (wasPrepared) FDataSet ? FDataSet->Prepare() : Prepare();
}

}  // namespace tervak

#include "tervak/components/script.h"

namespace tervak {

// --- Statements

TDAStatements::TDAStatements(TDAScript& script, String text)
    : TCollection(
          [](TCollection* collection) -> Own<TCollectionItem> { return New<TDAStatement>(collection); }),
      FScript(script),
      FText(std::move(text)) {}

TDAScript& TDAStatement::Script() const { return static_cast<TDAStatements*>(Collection())->Script(); }

String TDAStatement::GetSQL() const {
  return Copy(static_cast<TDAStatements*>(Collection())->Text(), static_cast<size_t>(Place.StartPos) + 1,
              static_cast<size_t>(Place.EndPos - Place.StartPos + 1));
}

void TDAStatement::Execute() {
  // A handler may change the script, and this object goes with its text.
  TDAScript& script = Script();
  const std::shared_ptr<TDAScriptProcessor> processor = script.Processor();
  const std::shared_ptr<TDAParams> params = Params;
  script.GoTo(Place);
  processor->ExecuteSQL(GetSQL(), StatementType, Omit, params.get());
}

// --- The script

void TDAScript::AfterConstruction() {
  TComponent::AfterConstruction();
  FCommand = CreateCommand();
  FSQL.KeepLineBreaks = true;
  FSQL.OnChange = [this] { SQLChanged(); };
}

void TDAScript::SetSQL(const String& text) {
  if (text != FSQL.Text()) FSQL.SetText(text);
}

void TDAScript::SetDataSet(TCustomDADataSet* dataSet) { Refer(FDataSet, dataSet); }

TCustomDAConnection* TDAScript::UsedConnection() const {
  return FDataSet ? FDataSet->UsedConnection() : FCommand->UsedConnection();
}

void TDAScript::AssignTo(TPersistent& target) const {
  auto* script = dynamic_cast<TDAScript*>(&target);
  if (!script) return TComponent::AssignTo(target);
  script->SetConnection(Connection());
  script->SetSQL(FSQL.Text());
  script->SetDebug(Debug());
  script->FMacros.Assign(FMacros);
  script->SetDelimiter(FDelimiter);
}

void TDAScript::SQLChanged() {
  FMacros.Scan(FSQL.Text());
  BreakExec();
  FStatements = nullptr;
  FRunPos = kNoRun;
}

std::shared_ptr<TDAScriptProcessor> TDAScript::Processor() {
  const TDAScriptProcessorClass wanted = GetProcessorClass();
  if (!FProcessor || FProcessorClass != wanted) {
    FProcessor = wanted.Make(*this);
    FProcessorClass = wanted;
    FStatements = nullptr;
    const TSQLParserClass parserClass = FProcessor->GetParserClass();
    FCommand->Macros().SetParserClass(parserClass);
    FMacros.SetParserClass(parserClass);
    FMacros.Scan(FSQL.Text());
  }
  return FProcessor;
}

TDAStatements& TDAScript::GetStatements() {
  const std::shared_ptr<TDAScriptProcessor> processor = Processor();
  if (!FStatements) {
    const TLock lock(FLock);
    auto statements = New<TDAStatements>(*this, FSQL.Text());
    processor->Parse(*statements);
    FStatements = std::move(statements);
  }
  return *FStatements;
}

// --- The session

void TDAScript::BeginSession() {
  FRefused = false;
  const TCustomDAConnection* const connection = UsedConnection();
  FLostSessions = connection ? connection->LostSessions() : 0;
}

// Statements that run one by one are a run as long as they follow each other.
void TDAScript::GoTo(const TStatementPlace& place) {
  if (!FRun && place.StartPos <= FRunPos) BeginSession();
  FRunPos = place.StartPos;
  FPlace = place;
}

void TDAScript::CheckSession() const {
  const TCustomDAConnection* const connection = UsedConnection();
  const bool refused = FRefused && !(connection && connection->Connected());
  if (refused || (connection && connection->LostSessions() != FLostSessions))
    throw EDatabaseError(u"Not connected; the script goes on with its next CONNECT.");
}

void TDAScript::ChangeSession(const std::function<void()>& logon) {
  FRefused = true;
  if (TCustomDAConnection* const connection = UsedConnection()) connection->Disconnect();
  logon();
  BeginSession();
}

// --- Running

// What a running script keeps in use. A handler may end either.
struct TDAScript::TRun {
  TRun(TDAScript& script, TCustomDAConnection& connection) : Script(script), DataSet(script.FDataSet) {
    if (!script.NoPreconnect) Use = TImplicitUse(&connection, nullptr, false);
    if (DataSet) DataSet->DisableControls();
    script.FRun = this;
  }
  ~TRun() {
    Script.FRun = nullptr;
    Script.FRunPos = kNoRun;
    if (DataSet) Quietly([&] { DataSet->EnableControls(); });
  }
  TRun(const TRun&) = delete;
  TRun& operator=(const TRun&) = delete;

  TDAScript& Script;
  TImplicitUse Use;
  TCustomDADataSet* DataSet;
};

void TDAScript::Notification(TComponent* component, TOperation operation) {
  TComponent::Notification(component, operation);
  if (operation != TOperation::Remove) return;
  if (component == FDataSet) FDataSet = nullptr;
  if (FRun && component == FRun->DataSet) FRun->DataSet = nullptr;
}

void TDAScript::Execute() {
  TCustomDAConnection* connection = UsedConnection();
  if (!connection) throw EDatabaseError(u"Connection is not defined");
  const InUse inUse(*this);  // a handler may free it
  std::optional<TRun> run;
  if (!FRun) {
    run.emplace(*this, *connection);
    BeginSession();
  }
  FBreak = false;
  FRowsAffected = 0;
  const auto end = [this] {
    const TLock lock(FLock);
    if (FProcessor) FProcessor->Reset();
  };
  try {
    while (ExecuteNext() && !FBreak && !Destroying()) {
    }
  } catch (...) {
    end();
    throw;
  }
  end();
}

void TDAScript::Open(TParserInput script) {
  Processor()->Open(std::move(script));
  BeginSession();
  FRunPos = -1;
}

bool TDAScript::ReadNext(TScriptStatement& statement) { return Processor()->ReadNext(statement); }

void TDAScript::Run(const TScriptStatement& statement) {
  const InUse inUse(*this);  // a handler may free it
  const std::shared_ptr<TDAScriptProcessor> processor = Processor();
  GoTo(statement.Place);
  processor->ExecuteSQL(statement.SQL, statement.Type, false, nullptr);
}

bool TDAScript::ExecuteNext() {
  const InUse inUse(*this);
  const std::shared_ptr<TDAScriptProcessor> processor = Processor();
  return processor->ExecuteNext();
}

void TDAScript::BreakExec() {
  FBreak = true;
  const TLock lock(FLock);
  if (FProcessor) FProcessor->Reset();
  FPlace = {};
}

void TDAScript::ExecuteStatement(const String& sql, const TDAParams* params) {
  TCustomDASQL& command = FDataSet ? FDataSet->Statement() : *FCommand;
  command.SetSQLText(sql, !ScanParams, false);
  if (params) command.Params().AssignValues(*params);
  if (FDataSet) return FDataSet->Execute();
  command.Execute();
  FRowsAffected += std::max(command.RowsAffected(), 0);
}

bool TDAScript::Guard(const String& sql, const std::function<void()>& body) {
  const int64_t offset = FPlace.StartPos;
  try {
    body();
  } catch (const EAbort&) {
    throw;
  } catch (Exception& error) {
    FErrorOffset = offset;
    TErrorAction action = eaException;
    if (OnError) OnError(*this, error, Trim(sql), action);
    if (action == eaAbort) return false;
    if (action == eaFail || (action == eaException && !ApplicationExceptionHandler)) throw;
    if (action == eaException) HandleException();
  }
  return true;
}

}  // namespace tervak

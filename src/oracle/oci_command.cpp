#include "tervak/oracle/oci_command.h"

#include "tervak/oracle/change_notification.h"
#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/sql_line_breaks.h"
#include "tervak/oracle/transaction_watch.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/ora_parser.h"
#include "tervak/provider/option_table.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"

namespace tervak {

// --- Life

const TCRCommandClass::Record TOCICommand::Class{"TOCICommand", nullptr, MakerOf<TOCICommand, TCRCommand>};

void TOCICommand::AfterConstruction() {
  TCRCommand::AfterConstruction();
  FCursor = FCursorRef = NewShared<TOraCursor>();
  FAutoCommit = true;
}

void TOCICommand::BeforeDestruction() noexcept {
  Quietly([&] { StopExecution(); });
  Quietly([&] { Close(); });
  TCRCommand::BeforeDestruction();
}

TSQLParserClass TOCICommand::GetParserClass() const { return &TOraParser::Class; }
Own<TSQLInfo> TOCICommand::CreateSQLInfo() const { return std::make_unique<TOCISQLInfo>(GetParserClass()); }
Own<TCRMapRules> TOCICommand::CreateMapRules() const { return New<TOraMapRules>(); }

void TOCICommand::SetConnection(TCRConnection* connection) {
  if (connection == FConnection) return;
  StopExecution();
  if (GetCursorState() != csInactive) Close();
  SetRunning(nullptr, false);  // somebody else may get the session
  TCRCommand::SetConnection(connection);
}

void TOCICommand::StopExecution() {
  if (!FExecThread) return;
  FExecThread->Stop([&] { BreakExec(); });
  FExecThread.reset();
  Executing = false;
}

void TOCICommand::CheckSession() const {
  if (!FConnection) throw Exception(u"Session is not defined");
  if (!FConnection->GetConnected()) throw Exception(u"Session is not connected");
}

void TOCICommand::CheckActive() const {
  if (GetCursorState() == csInactive) throw Exception(u"Cursor must be opened");
}

void TOCICommand::Check(const TOCIResult& result) {
  if (result.Status == OCI_SUCCESS) return;
  const InUse use(*this);
  Connection().Check(result, Component);
}

template <class T>
T TOCICommand::GetAttr(uint32_t attribute) {
  uint32_t value = 0;
  TOCISvcCtx& svcCtx = *FSvcCtx;
  TLock lock(svcCtx.CallLock());
  svcCtx.OCI8().OCIAttrGet(FCursorRef->GetOCIStmt(), OCI_HTYPE_STMT, &value, nullptr, attribute,
                           svcCtx.hOCIError());
  return static_cast<T>(value);
}
template int TOCICommand::GetAttr(uint32_t);  // used by command_fetch.cpp, too

void TOCICommand::WithValues(const std::function<void()>& work) {
  try {
    work();
  } catch (EOraError& error) {
    if (!error.Component) error.Component = Component;
    if (!TExecThread::IsCurrent()) Connection().RaiseError(error);  // else it is asked at the end
    throw;
  }
}

// --- Prepare and close

static int StmtCodeOf(uint32_t type) {
  switch (type) {
    case OCI_STMT_SELECT:
      return scSelect;
    case OCI_STMT_UPDATE:
    case OCI_STMT_MERGE:
      return scUpdate;
    case OCI_STMT_DELETE:
      return scDelete;
    case OCI_STMT_INSERT:
      return scInsert;
    case OCI_STMT_BEGIN:
    case OCI_STMT_DECLARE:
      return scBlock;
    case OCI_STMT_EXPLAIN:
    case OCI_STMT_EXPLAIN2:
      return scExplain;
    default:
      return scUnknown;  // the server tells it with the execution
  }
}

void TOCICommand::Prepare() {
  CheckSession();
  if (GetCursorState() != csInactive) return;
  const bool isDirect = Connection().SvcCtx()->Home().IsDirect();
  const bool hasCache = Connection().Options().StatementCache;
  if (isDirect && FOptions.StatementCache && hasCache)
    throw Exception(u"Statement cache is not supported in Direct mode");
  FSvcCtx = Connection().SvcCtx();

  FRowsProcessed = FErrorOffset = 0;
  for (int i = 0; i < Params.Count(); ++i) Param(i).BindHandle = nullptr;
  try {
    FCursorRef->Attach(FSvcCtx);
    String sql = NormalizeLineBreaks(TrimRight(FinalSQL));
    if (sql.empty()) sql.assign(1, u' ');
    const auto prepare = [&] {
      Check(FCursorRef->Prepare(sql, hasCache && !FOptions.StatementCache));
      FSQLType = FLastSQLType = StmtCodeOf(GetAttr(OCI_ATTR_STMT_TYPE));
    };
    prepare();
    if (!isDirect && sql.ends_with(u';') && FSQLType != scUnknown && FSQLType != scBlock) {
      sql.back() = u' ';
      prepare();
    }
    if (!IsInternal && FSQLType != scSelect && Pos(u"CURRENT_SCHEMA", UpperCase(sql)) > 0)
      Connection().ForgetCurrentSchema();
    if (ChangeNotification) {
      const OCIHandle subscription = ChangeNotification->GetSubscriptionHandle(Connection());
      Check(CallServer(*FSvcCtx, [&] {
        return FSvcCtx->OCI8().OCIAttrSet(FCursorRef->GetOCIStmt(), OCI_HTYPE_STMT, subscription, 0,
                                          OCI_ATTR_CHNF_REGHANDLE, FSvcCtx->hOCIError());
      }));
    }
  } catch (...) {
    FCursorRef->FreeCursor();
    FSvcCtx = nullptr;
    throw;
  }
  TCRCommand::Prepare();
}

void TOCICommand::Close() {
  if (!TExecThread::IsCurrent()) StopExecution();  // which uses what goes now
  ReleaseResultSets();
  FCursorRef->FreeCursor();
  FSQLType = scUnknown;
  FSvcCtx = nullptr;
  TCRCommand::Close();
}

void TOCICommand::Unprepare() {
  Close();
  TCRCommand::Unprepare();
}

// --- Execute

constexpr const char16_t* kBeforeStatement = u"TVK_BEFORE_STATEMENT";

int32_t TOCICommand::InternalExecute(uint32_t mode, int rows, int offset) {
  CheckActive();
  const bool isQuery = FSQLType == scSelect;
  const TCursorState previous = GetCursorState();
  const OCIHandle stmt = FCursorRef->GetOCIStmt();
  FFetchedRows = 0;
  SetCursorState(csExecuting);
  const TOCIResult result = BreakableCall([&] {
    return FSvcCtx->OCI8().OCIStmtExecute(FSvcCtx->hOCISvcCtx(), stmt, FSvcCtx->hOCIError(),
                                          static_cast<uint32_t>(rows), static_cast<uint32_t>(offset), nullptr,
                                          nullptr, mode);
  });
  SetCursorState(previous);
  FErrorOffset = GetAttr<int>(OCI_ATTR_PARSE_ERROR_OFFSET);
  if (!(mode & OCI_DESCRIBE_ONLY)) FRowsProcessed = GetAttr<int>(OCI_ATTR_ROW_COUNT);
  if (FSQLType == scUnknown) FSQLType = FLastSQLType = GetAttr<int>(OCI_ATTR_SQLFNCODE);

  const bool isEnd = result.Status == OCI_NO_DATA && isQuery;
  if (!isEnd) Check(result);
  if (mode & OCI_DESCRIBE_ONLY) return result.Status;
  SetCursorState(csExecuted);
  return isEnd ? OCI_NO_DATA : OCI_SUCCESS;
}

void TOCICommand::Exec(int iters, int offset) {
  const bool isQuery = FSQLType == scSelect;
  TOCIConnection& connection = Connection();
  const bool autoCommit = !isQuery && FAutoCommit && connection.GetAutoCommit();
  // What comes back may not fit: then nothing must have happened, so the commit waits for it. A locator that is only
  // returned to be written to always fits.
  bool givesBack = false;
  for (int i = 0; i < Params.Count(); ++i)
    givesBack |= Param(i).IsOutput() || (Param(i).IsReturned && !IsOraLob(Param(i).GetDataType()));
  bool writesLobsAfter = false;
  WithValues([&] { writesLobsAfter = PrepareLobParams(); });
  const bool commitOnSuccess = !writesLobsAfter && autoCommit && !givesBack;
  const uint32_t mode = FSQLType == scSelect && FCursorRef->Scrollable ? OCI_STMT_SCROLLABLE_READONLY
                        : commitOnSuccess                              ? OCI_COMMIT_ON_SUCCESS
                                                                       : OCI_DEFAULT;
  TCRTransaction& transaction = connection.GetInternalTransaction();
  // What this statement changed before it fails would go with the next commit, so it is undone; work that others
  // left in the session is not. A batch in a transaction has its savepoint already, and without AutoCommit its
  // caller goes on behind the rows that it took.
  const bool isBatch = iters > 1, inTransaction = transaction.GetInTransaction();
  const bool mayFailLate = autoCommit ? !commitOnSuccess : givesBack && IsDml();
  const bool undo = isBatch ? FAutoCommit && !inTransaction : mayFailLate;
  const bool toSavepoint = undo && (!autoCommit || inTransaction || connection.HasOpenWork());
  if (toSavepoint) transaction.Savepoint(kBeforeStatement);
  const bool mayEndTransaction =
      !IsInternal && !OnlyChangesRows && (FSQLType == scBlock || FSQLType == scUnknown);
  FRowsProcessed = 0;
  try {
    if (isQuery)
      InternalExecute(mode, 0);
    else
      InternalExecute(mode, offset + iters, offset);
    if (FSQLType != scSelect && !IsInternal) FSvcCtx->HasOpenWork = !commitOnSuccess;
    if (commitOnSuccess) connection.SentWorkEnded(true);
    FRowId.clear();
    if (FOptions.StoreRowId) FRowId = GetRowId();
    InitResultSets();
    WithValues([&] { FinishParams(); });
    if (mayEndTransaction) NoteTransactionEnd(connection, FinalSQL, true);
  } catch (...) {
    if (!FSvcCtx) throw;  // the connection was lost, and with it what the statement did
    if (undo)
      Quietly([&] {
        if (toSavepoint)
          transaction.RollbackToSavepoint(kBeforeStatement);
        else
          RollbackSession();
      });
    else if (isBatch)
      FSvcCtx->HasOpenWork = true;  // the rows before the one that failed
    if (mayEndTransaction) Quietly([&] { NoteTransactionEnd(connection, FinalSQL, false); });
    throw;
  }
  if (autoCommit && !commitOnSuccess) transaction.Commit();
}

void TOCICommand::RollbackSession() {
  const TOCIConnection::TUnbroken whole(Connection());
  CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCITransRollback(FSvcCtx->hOCISvcCtx(), FSvcCtx->hOCIError(), OCI_DEFAULT);
  });
}

void TOCICommand::ExecuteBody(int iters, int offset) {
  const bool wasPrepared = GetPrepared();
  const Finally cleanUp([&] {
    if (!wasPrepared) Quietly([&] { Unprepare(); });
  });
  if (!wasPrepared) Prepare();
  if (FSQLType != scExplain) BindParams(iters, offset);  // it only plans
  Exec(iters, offset);
}

void TOCICommand::Execute(int iters, int offset) {
  Run([=, this] { ExecuteBody(iters, offset); });
}

void TOCICommand::ExecuteBatch(int iters, int offset) {
  Run([=, this] { RunBatch(iters, offset); });
}

void TOCICommand::Run(std::function<void()> body) {
  if (Executing) return;
  if (NonBlocking()) {
    CheckSession();
    if (!Connection().Options().ThreadSafety) throw Exception(u"Session must be Thread Safety");
    Assert(!FExecThread, "The command executes already");
    Executing = true;
    FExecThread =
        std::make_unique<TExecThread>(std::move(body), [this](const Exception* error) { EndExecute(error); });
    return;
  }
  Executing = true;
  try {
    body();
  } catch (const Exception& error) {
    EndExecute(&error);
    throw;
  } catch (...) {
    Executing = false;
    throw;
  }
  EndExecute(nullptr);
}

void TOCICommand::EndExecute(const Exception* error) {
  TCRConnection* const connection = FConnection;
  const InUse use(*this), session(connection);
  const bool inBackground = FExecThread != nullptr;
  FExecThread.reset();
  Executing = false;
  if (OnAfterExecute) OnAfterExecute(!error);
  const auto* oraError = dynamic_cast<const EOraError*>(error);
  if (!inBackground || !oraError) return;
  EOraError copy(*oraError);
  RaiseLate(copy, connection);
}

// --- Breaking off. Only a call of this command's own is hit, as others may use the session.

void TOCICommand::SetRunning(Ref<TOCISvcCtx> svcCtx, bool isInCall) {
  const std::lock_guard lock(FBreakLock);
  FLastSession = std::move(svcCtx);
  FInCall = isInCall;
}

bool TOCICommand::BreakExec() {
  const std::lock_guard lock(FBreakLock);  // the call does not end meanwhile
  if (!FLastSession) return false;
  if (!FInCall) return FLastSession->BreakValueRead();
  FLastSession->Break();
  return true;
}

bool TOCICommand::BreakValueRead() {
  const std::lock_guard lock(FBreakLock);
  return FLastSession && !FInCall && FLastSession->BreakValueRead();
}

// --- Cursors

void TOCICommand::SetCursor(TCRCursor* cursor) {
  if (cursor == FCursorRef.Get()) return;
  FCursorRef = FCursor;
  if (!cursor || cursor == FCursor.Get()) return;
  auto* const given = dynamic_cast<TOraCursor*>(cursor);
  if (!given) throw EInvalidCast(u"Invalid class typecast");
  FCursorRef = Ref<TOraCursor>(given);
  if (!FSvcCtx) FSvcCtx = given->SvcCtx() ? given->SvcCtx() : Connection().SvcCtx();
  FFetchedRows = 0;
}

std::vector<TOraCursor*> TOCICommand::GetResultCursors() const {
  std::vector<TOraCursor*> cursors;
  for (const auto& cursor : FResultSets) cursors.push_back(cursor.Get());
  for (int i = 0; i < Params.Count(); ++i)
    if (Params[i].GetDataType() == dtCursor)
      if (auto* cursor = dynamic_cast<TOraCursor*>(Params[i].GetObject())) cursors.push_back(cursor);
  return cursors;
}

TOraCursor* TOCICommand::GetNextCursor() {
  bool found = false;
  for (TOraCursor* cursor : GetResultCursors()) {
    if (found && cursor->CanFetch()) return cursor;
    if (cursor == FCursorRef.Get()) found = true;
  }
  return nullptr;
}

void TOCICommand::InitResultSets() {
  ReleaseResultSets();
  const auto count = GetAttr(OCI_ATTR_IMPLICIT_RESULT_COUNT);
  const OCIHandle stmt = FCursorRef->GetOCIStmt();
  for (uint32_t i = 0; i < count; ++i) {
    OCIHandle result = nullptr;
    uint32_t type = 0;
    Check(CallServer(*FSvcCtx, [&] {
      return FSvcCtx->OCI8().OCIStmtGetNextResult(stmt, FSvcCtx->hOCIError(), &result, &type, OCI_DEFAULT);
    }));
    if (type != OCI_RESULT_TYPE_SELECT) throw Exception(u"Unknown result set rtype.");
    const Ref<TOraCursor> cursor = NewShared<TOraCursor>();
    cursor->Attach(FSvcCtx);
    cursor->Borrow(result);
    cursor->State = csExecuted;
    FResultSets.push_back(cursor);
  }
}

void TOCICommand::ReleaseResultSets() noexcept {
  for (const auto& cursor : FResultSets) cursor->FreeCursor();  // their handles end with the statement
  FResultSets.clear();
}

// --- ROWID

String TOCICommand::GetRowId() {
  if (GetCursorState() == csInactive) return FRowId;
  const TOCI8API& api = FSvcCtx->OCI8();
  const OCIHandle stmt = FCursorRef->GetOCIStmt(), error = FSvcCtx->hOCIError();
  struct TRowidDescriptor {
    const TOCI8API& Api;
    OCIHandle Handle = nullptr;
    ~TRowidDescriptor() {
      if (Handle) Api.OCIDescriptorFree(Handle, OCI_DTYPE_ROWID);
    }
  } rowid{api};
  const auto call = [&](auto&& function) {
    const TOCIResult result = CallServer(*FSvcCtx, function);
    if (result.Status != OCI_NO_DATA) Check(result);
    return result.Status;
  };
  call(
      [&] { return api.OCIDescriptorAlloc(FSvcCtx->hOCIEnv(), &rowid.Handle, OCI_DTYPE_ROWID, 0, nullptr); });
  if (call([&] {
        return api.OCIAttrGet(stmt, OCI_HTYPE_STMT, rowid.Handle, nullptr, OCI_ATTR_ROWID, error);
      }) == OCI_NO_DATA)
    return {};
  char text[4000];
  uint16_t size = sizeof text;
  call([&] { return api.OCIRowidToChar(rowid.Handle, text, &size, error); });
  return FromUtf8({text, size});
}

// --- Options

using O = TOCICommandOptions;
static constexpr TOptionRow<O> Stored[] = {
    {prCommandTimeout, &O::CommandTimeout},           {prNonBlocking, &O::NonBlocking},
    {prFieldsAsString, &O::FieldsAsString},           {prRawAsString, &O::RawAsString},
    {prNumberAsString, &O::NumberAsString},           {prTimeStampAsString, &O::TimeStampAsString},
    {prUseDefaultDataTypes, &O::UseDefaultDataTypes}, {prCacheLobs, &O::CacheLobs},
    {prTemporaryLobUpdate, &O::TemporaryLobUpdate},   {prStoreRowId, &O::StoreRowId},
    {prStatementCache, &O::StatementCache},           {prCheckParamHasDefault, &O::CheckParamHasDefault},
    {prProcNamedParams, &O::ProcNamedParams},         {prPrefetchLobSize, &O::PrefetchLobSize},
    {prLocalTimeOffset, &O::LocalTimeOffset}};

bool TOCICommand::SetProp(int propId, const Variant& value) {
  switch (propId) {
    case prPrefetchRows:
      FCursor->SetPrefetchRows(value.ToInt32());
      return true;
    case prScrollableCursor:
      FCursorRef->Scrollable = value.ToBoolean();
      return true;
  }
  return FOptions.Precisions.SetProp(propId, value) || SetOption<O>(Stored, FOptions, propId, value) ||
         TCRCommand::SetProp(propId, value);
}

bool TOCICommand::GetProp(int propId, Variant& value) {
  switch (propId) {
    case prSQLType:
      value = FSQLType;
      return true;
    case prPrefetchRows:
      value = FCursor->GetPrefetchRows();
      return true;
    case prScrollableCursor:
      value = FCursorRef->Scrollable;
      return true;
    case prErrorOffset:
      value = OriginalPosition(TrimRight(FinalSQL), FErrorOffset);
      return true;
  }
  return GetOption<O>(Stored, FOptions, propId, value) || TCRCommand::GetProp(propId, value);
}

}  // namespace tervak

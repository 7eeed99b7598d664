// TDADataSetUpdater: the choice of statements, and running them.
#include "tervak/components/updater.h"

#include <algorithm>

#include "tervak/components/access_utils.h"
#include "tervak/components/update_sql.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

using T = TStatementType;

// --- Life and settings

TDADataSetUpdater::TDADataSetUpdater(TDataSetService& service)
    : TDataSetUpdater(service), FDADataSet(dynamic_cast<TCustomDADataSet&>(FDataSet)) {}

void TDADataSetUpdater::BeforeDestruction() noexcept {
  for (TStatement& statement : FStatements) statement.DataSet.reset();
  FBatchParams.reset();
  TDataSetUpdater::BeforeDestruction();
}

TCRRecordSet& TDADataSetUpdater::RecordSet() const {
  Assert(FDADataSet.RecordSet() != nullptr, "The dataset has no record set");
  return *FDADataSet.RecordSet();
}

TDASQLGenerator& TDADataSetUpdater::Generator() const { return FDADataSet.Service()->SQLGenerator(); }

bool TDADataSetUpdater::NeedReturnParams() const {
  return FDADataSet.Options.ReturnParams || FDADataSet.DMLRefresh;
}

bool TDADataSetUpdater::TakesParams(const TRequest& request) const {
  return request.IsGenerated || NeedReturnParams() || request.Types.Has(T::stRefresh);
}

void TDADataSetUpdater::SetDefaultParamType(TDAParam& param) const { param.ParamType = ptInput; }

void TDADataSetUpdater::UnPrepareStatements() {
  for (TStatement& statement : FStatements)
    if (statement.DataSet) statement.DataSet->UnPrepare();
}

// --- The choice of a statement

TCustomDADataSet& TDADataSetUpdater::GetStatement(T type) {
  TCustomDAConnection* const connection = FDADataSet.UsedConnection();
  if (!connection) DatabaseError(u"Connection is not defined", &FDADataSet);
  FDADataSet.CheckRecordSet();  // whose settings it takes
  Own<TCustomDADataSet>& made = FStatements[static_cast<size_t>(type)].DataSet;
  if (!made) made = connection->CreateDataSet();
  TCustomDADataSet& statement = *made;
  statement.SetConnection(connection);
  statement.Close();
  statement.MonitorSuppressed = true;  // the updater reports it
  const TDATransaction* const own = FDADataSet.UpdateTransaction();
  const bool reads = (type == T::stRefresh || type == T::stCustom) && !(own && own->Active());
  statement.SetTransaction(reads ? FDADataSet.GetUsedTransaction() : FDADataSet.GetUsedUpdateTransaction());
  const bool changes =
      type == T::stInsert || type == T::stUpdate || type == T::stDelete || type == T::stBatchUpdate;
  statement.SetAutoCommit(changes && FDADataSet.AutoCommit());
  statement.CheckRecordSet();
  statement.SetReadOnly(true);
  TDADataSetOptions& options = statement.Options;
  const TDADataSetOptions& wanted = FDADataSet.Options;
  options.SetFlatBuffers(true);
  options.SetTrimFixedChar(wanted.TrimFixedChar());
  options.SetTrimVarChar(wanted.TrimVarChar());
  options.SetSetEmptyStrToNull(wanted.SetEmptyStrToNull());
  options.SetEnableBCD(wanted.EnableBCD());
  options.SetEnableFMTBCD(wanted.EnableFMTBCD());
  options.SetCompressBlobMode(wanted.CompressBlobMode());
  options.SetLongStrings(wanted.LongStrings());
  // What it reads is described, shown and decrypted as the dataset has it.
  statement.Encryption.SetEncryptor(FDADataSet.Encryption.Encryptor());
  statement.Encryption.SetFields(FDADataSet.Encryption.Fields());
  if (FDADataSet.DataTypeMap().Count() || statement.DataTypeMap().Count())
    statement.DataTypeMap().Assign(FDADataSet.DataTypeMap());
  statement.RecordSet()->OnGetFieldName = [this](StringView column) {
    const TFieldDesc* const field = Generator().FieldOfColumn(String(column));
    return field ? field->Name() : String();
  };
  SetStatementOptions(statement, false);
  return statement;
}

String TDADataSetUpdater::GetUserText(T type) const {
  String text;
  if (TCustomDAUpdateSQL* const object = FDADataSet.UpdateObject();
      object && type >= T::stInsert && type <= T::stRefresh)
    text = Trim(object->SQL(type).Text());
  if (text.empty() && FDADataSet.UpdateSQL(type)) text = Trim(FDADataSet.UpdateSQL(type)->Text());
  return text;
}

// The user's text, as it is sent; empty when there is none.
String TDADataSetUpdater::GetUserSQL(T type) {
  String text = GetUserText(type);
  if (text.empty()) return text;
  if (FDADataSet.Macros().Count()) text = FDADataSet.Macros().Expand(text);
  if (type == T::stRefresh && StartsWithText(text, u"WHERE"))  // of the dataset's own query
    return FDADataSet.AddWhereCondition(FDADataSet.GetFinalSQL(), Trim(StringView(text).substr(5)));
  return text;
}

bool TDADataSetUpdater::ChooseStatement(TRequest& request, const String& sql, bool mayGenerate) {
  T type = T::stCustom;
  if (request.Types.Has(T::stLock)) {
    type = T::stLock;  // which also refreshes when it is asked to
  } else {
    for (int i = 0; i < StatementTypeCount; ++i)
      if (request.Types.Has(static_cast<T>(i))) type = static_cast<T>(i);
  }
  if (const TCustomDAUpdateSQL* const object = FDADataSet.UpdateObject())
    if (TComponent* const statement = object->StatementObject(type)) {
      if (TDBAccessUtils::GetSQL(*statement).Count() == 0)
        DatabaseError(
            u"SQL property of InsertObject, ModifyObject, DeleteObject or RefreshObject can't be empty",
            &FDADataSet);
      request.Statement = statement;
      request.Rows = dynamic_cast<TCustomDADataSet*>(statement);
      return true;
    }

  TCustomDADataSet& statement = GetStatement(type);
  request.Statement = request.Rows = &statement;
  request.IsOwn = true;
  const TDADataSetOptions& options = FDADataSet.Options;
  const auto generate = [&](T wanted) {
    SetStatementOptions(statement, true);
    request.IsGenerated = true;
    return Generator().GenerateSQL(wanted, request.Params, !options.UpdateAllFields,
                                   request.IsCollected ? FBatchCount : -1);
  };
  String text = type == T::stBatchUpdate ? GetBatchSQL(FBatchText) : sql;
  if (text.empty()) text = GetUserSQL(type);
  if (text.empty()) {
    if (!mayGenerate) return false;
    text = generate(type);
  } else if (type == T::stLock &&
             StartsWithText(text, u"FOR")) {  // behind the statement that reads the record
    const String refresh = GetUserSQL(T::stRefresh);
    text = (refresh.empty() ? generate(T::stRefresh) : refresh) + u"\r\n" + text;
  } else if (request.IsCollected) {
    text = statement.Command()->ParseSQL(text, nullptr, u":P_" + IntToStr(FBatchCount) + u"_");
  }
  if (text.empty()) return false;

  String& present = FStatements[static_cast<size_t>(type)].Text;
  if (text != present) {
    present.clear();
    statement.Statement().SetSQLText(text, false, true);
    present = text;
  }
  statement.Options.SetAutoPrepare(options.PrepareUpdateSQL && !request.IsCollected &&
                                   !FDADataSet.UsedConnection()->Options.DisconnectedMode());
  return true;
}

// --- Running it

// Lets go of what the statement holds of the record: its values, and the row that it read.
class TDADataSetUpdater::TEndStatement {
 public:
  explicit TEndStatement(const TRequest& request) : FRequest(request) {}
  ~TEndStatement() {
    if (!FRequest.Statement) return;
    if (FRequest.Rows) Quietly([&] { FRequest.Rows->Close(); });
    Quietly([&] {
      TDAParams& params = TDBAccessUtils::GetParams(*FRequest.Statement);
      for (int i = 0; i < static_cast<int>(params.Count()); ++i) {
        if (params[i].IsObject())
          params[i].SetParamObject(nullptr);
        else
          params[i].Clear();
      }
      if (TCRCommand* const command = TDBAccessUtils::GetCommand(*FRequest.Statement))
        for (int i = 0; i < command->Params.Count(); ++i)
          if (command->Params[i].IsObjectValue()) command->Params[i].SetDataType(dtUnknown);
    });
  }
  TEndStatement(const TEndStatement&) = delete;
  TEndStatement& operator=(const TEndStatement&) = delete;

 private:
  const TRequest& FRequest;
};

void TDADataSetUpdater::Execute(TRequest& request) {
  static constexpr const char16_t* names[StatementTypeCount] = {
      u"Query",       u"Insert",       u"Update",
      u"Delete",      u"Lock",         u"Refresh",
      u"Custom",      u"RefreshQuick", u"RefreshCheckDeleted",
      u"BatchUpdate", u"RecCount"};
  String operation;
  for (int i = 0; i < StatementTypeCount; ++i)
    if (request.Types.Has(static_cast<T>(i))) Separated(operation, u",") += names[i];
  TComponent& statement = *request.Statement;
  Monitored(
      FDADataSet.Monitor(), TMonitorEvent::kExecute, FDADataSet,
      [&] { return TDBAccessUtils::GetFinalSQL(statement); }, &TDBAccessUtils::GetParams(statement),
      operation.c_str(), [&] { TDBAccessUtils::Execute(statement); });
}

void TDADataSetUpdater::CheckRowCount(const TRequest& request, int count) const {
  const TStatementTypes types = request.Types;
  if (!FDADataSet.Options.StrictUpdate || count == 1 || types.Has(T::stCustom)) return;
  const char16_t* const message = request.Rows && request.Rows->Active() ? u"Refresh failed. Found %d records"
                                  : types.Has(T::stLock) ? u"Record was changed by another user"
                                                         : u"Update failed. Found %d records";
  DatabaseError(Format(message, count), &FDADataSet);
}

bool TDADataSetUpdater::PerformSQL(const String& sql, TStatementTypes types) {
  const TImplicitUse use = FDADataSet.BeginUse();
  TRequest request{types};
  const bool isBatch = types.Has(T::stBatchUpdate);
  request.IsCollected =
      IsBatchUpdate() && (types.Has(T::stInsert) || types.Has(T::stUpdate) || types.Has(T::stDelete));
  if (!ChooseStatement(request, sql)) return false;
  const TEndStatement end(request);
  TDAParams& params = TDBAccessUtils::GetParams(*request.Statement);
  if (isBatch)
    params.AssignValues(*FBatchParams);
  else
    SetParams(request, params);
  if (request.IsCollected) {
    TCRCommand& command = *request.Rows->Command();
    if (command.SQLType == stUndetected) command.ParseSQLType();
    const bool isChange = command.SQLType >= stInsert && command.SQLType <= stUpdateReturning;
    Collect(request, params, request.Rows->SQL().Text(), isChange);
    return true;
  }

  if (FDADataSet.BeforeUpdateExecute) {
    FDADataSet.BeforeUpdateExecute(FDADataSet, types, params);
    for (int i = 0; i < static_cast<int>(params.Count()); ++i)
      if (params[i].DataType() == ftUnknown && params[i].ParamType != ptResult)
        DatabaseError(Format(u"Unknown data type of parameter %s", params[i].Name), &FDADataSet);
  }
  Execute(request);
  FHasWritten |= isBatch || types.Has(T::stInsert) || types.Has(T::stUpdate) || types.Has(T::stDelete);

  if (types.Has(T::stRefreshCheckDeleted)) {
    if (request.Rows) RemoveDeleted(*request.Rows);
  } else if (types.Has(T::stRefreshQuick)) {
    if (request.Rows) TakeRows(request);
  } else if (isBatch) {
    TakeBatchParams(params);
  } else {
    const bool hasRows = request.Rows && request.Rows->Active();
    const int count =
        hasRows ? request.Rows->GetRecordCount() : TDBAccessUtils::GetRowsAffected(*request.Statement);
    FDADataSet.FRowsAffected = count;
    if (count == 0 && FMayLeave)
      FHasLeft = !FDADataSet.InCacheProcessing();  // there a rollback may bring it back
    else
      CheckRowCount(request, count);
    const bool hasMetNone = count == 0 && types.Has(T::stUpdate);  // so nothing came back
    if (hasRows)
      TakeResult(request);
    else if (!hasMetNone && TakesParams(request))
      TakeParams(request, params);
    if (types.Has(T::stInsert) || types.Has(T::stUpdate))
      if (const std::optional<Variant> identity = GetIdentityValue(request)) SetIdentityField(*identity);
  }
  if (uint8_t* const record = ChangedRecord()) RecordSet().ClearFieldBitmap(record);
  if (FDADataSet.AfterUpdateExecute) FDADataSet.AfterUpdateExecute(FDADataSet, types, params);
  return true;
}

bool TDADataSetUpdater::ExecuteUserSQL(T type, TDataSet& delta) {
  const TImplicitUse use = FDADataSet.BeginUse();
  TRequest request{type};
  if (!ChooseStatement(request, {}, false)) return false;
  const TEndStatement end(request);
  TDAParams& params = TDBAccessUtils::GetParams(*request.Statement);
  for (int i = 0; i < static_cast<int>(params.Count()); ++i) {
    TDAParam& param = params[i];
    const bool old = StartsWithText(param.Name, u"OLD_");
    TField& field = delta.FieldByName(old ? StringView(param.Name).substr(4) : StringView(param.Name));
    const Variant value = old ? field.OldValue() : field.NewValue();
    param.AssignFieldValue(field, value.IsEmpty() ? field.OldValue() : value);
    if (param.ParamType == ptUnknown) param.ParamType = ptInput;
  }
  Execute(request);
  return true;
}

size_t TDADataSetUpdater::CountStored(const std::vector<TSentRecord>& records) {
  const TImplicitUse use = FDADataSet.BeginUse();
  TDAParamsInfo params;
  const String sql = Generator().GenerateStoredSQL(records, params);
  if (sql.empty()) return 0;
  TCustomDADataSet& rows = GetStatement(T::stQuery);
  const Finally end([&] { Quietly([&] { rows.Close(); }); });
  rows.Statement().SetSQLText(sql, false, true);
  std::vector<uint8_t*> buffers;
  for (const TSentRecord& each : records) buffers.push_back(each.Record);
  AssignRecordKeys(rows.Params(), params, buffers);
  rows.Open();
  return static_cast<size_t>(rows.Fields()[0]->AsInteger());
}

// --- Changes of a record

// A change together with what is read back of it. Until all is checked it can be taken back.
class TDADataSetUpdater::TTrial {
 public:
  explicit TTrial(const TCustomDADataSet& dataSet) : FConnection(*dataSet.UsedConnection()) {
    FSessionCommits = FConnection.AutoCommit() && !Transaction().GetInTransaction();
    FCommits = FSessionCommits && dataSet.AutoCommit();
    FHasSavepoint = !FCommits || Session().HasOpenWork();
    Transaction().BeginWork();
    if (FHasSavepoint) Transaction().Savepoint(kName);
    Session().SetProp(prAutoCommit, false);
  }
  ~TTrial() {
    if (FDone || !FConnection.InternalConnection()) return;
    Quietly([&] {
      // Else the session was lost, or nothing was changed.
      if (!Session().HasOpenWork() && !Transaction().GetInTransaction()) return;
      FHasSavepoint ? Transaction().RollbackToSavepoint(kName) : Transaction().Rollback();
    });
    Quietly([&] { RestoreAutoCommit(); });
  }
  TTrial(const TTrial&) = delete;
  TTrial& operator=(const TTrial&) = delete;

  void Keep() {
    FDone = true;
    const Finally restore([&] { RestoreAutoCommit(); });
    if (FCommits) Transaction().Commit();
  }

 private:
  static constexpr const char16_t* kName = u"TVK_BEFORE_CHANGE";
  TCRConnection& Session() const { return *FConnection.InternalConnection(); }
  TCRTransaction& Transaction() const { return Session().GetInternalTransaction(); }
  void RestoreAutoCommit() const {
    if (FConnection.InternalConnection()) Session().SetProp(prAutoCommit, FSessionCommits);
  }

  TCustomDAConnection& FConnection;
  bool FSessionCommits, FCommits, FHasSavepoint, FDone = false;
};

// Whether the generated conditions cannot meet several rows.
bool TDADataSetUpdater::FindsOneRow() {
  if (!FDADataSet.KeyFields().empty()) return false;  // nobody knows whether they are unique
  const TFieldDescArray keys = RecordSet().GetKeyFieldDescs();
  uint8_t* const record = FDADataSet.GetOldRecBuf();
  return !keys.empty() && record &&
         std::ranges::none_of(keys, [&](const TFieldDesc* key) { return RecordSet().GetNull(key, record); });
}

// Whether a check may fail when the statement itself did not. An attempt costs another call.
bool TDADataSetUpdater::MayBeRefused(T type) {
  if (IsBatchUpdate() || FDADataSet.UsedConnection()->IsMultipleTransactionsSupported()) return false;
  if (RefreshesAfter(type)) return true;
  if (!FDADataSet.Options.StrictUpdate) return false;
  return FDADataSet.UpdateObject() || !GetUserText(type).empty() || (type != T::stInsert && !FindsOneRow());
}

bool TDADataSetUpdater::PerformAppend() {
  const TImplicitUse use = FDADataSet.BeginUse();
  RecordSet().CheckEncryptedFields();
  std::optional<TTrial> trial;
  if (MayBeRefused(T::stInsert)) trial.emplace(FDADataSet);
  if (!PerformSQL({}, T::stInsert)) {
    if (FDADataSet.Options.StrictUpdate)
      DatabaseError(Format(u"Update failed. Found %d records", 0), &FDADataSet);
    return false;
  }
  if (RefreshesAfter(T::stInsert)) RefreshAfterPost();
  if (trial) trial->Keep();
  return true;
}

bool TDADataSetUpdater::PerformDelete() {
  PerformUpdateOrDelete(T::stDelete);
  return true;
}

bool TDADataSetUpdater::PerformUpdate() {
  const TImplicitUse use = FDADataSet.BeginUse();
  RecordSet().CheckEncryptedFields();
  PerformUpdateOrDelete(T::stUpdate);
  return true;
}

void TDADataSetUpdater::PerformUpdateOrDelete(T type) {
  const TImplicitUse use = FDADataSet.BeginUse();
  const bool isCached = FDADataSet.CachedUpdates();
  if (!isCached && IsLockLost()) FLock = TakeLock(T::stLock);
  if (isCached ? IsLockLost() : FDADataSet.LockMode == lmOptimistic) {
    TRecordLock lock = TakeLock(T::stLock);
    try {
      Write(type);
    } catch (...) {
      UndoLock(lock);
      if (!isCached) Quietly([&] { ForgetLockedValues(); });
      throw;
    }
    EndLock(std::move(lock));
  } else if (!isCached && FDADataSet.LockMode == lmPessimistic && IsNewest(FLock)) {
    WriteBehindLock(type);
  } else {
    std::optional<TTrial> trial;
    if (MayBeRefused(type)) trial.emplace(FDADataSet);
    Write(type);
    if (trial) trial->Keep();
  }
  if (!isCached) UnlockOnPost();
}

void TDADataSetUpdater::Write(T type) {
  if (PerformSQL({}, type) && RefreshesAfter(type)) RefreshAfterPost();
}

// Nothing else was done since the record was locked: an attempt can go back to there, without another savepoint.
void TDADataSetUpdater::WriteBehindLock(T type) {
  const bool hadWritten = std::exchange(FHasWritten, false);
  const Finally restore([&] { FHasWritten |= hadWritten; });
  try {
    Write(type);
  } catch (...) {
    if (std::exchange(FHasWritten, false) && FLock.Holder()) {
      UndoLock(FLock);
      LockAgain();
    }
    throw;
  }
}

// What the statement has returned need not be read again.
bool TDADataSetUpdater::RefreshesAfter(T type) const {
  const int option = type == T::stInsert ? roAfterInsert : type == T::stUpdate ? roAfterUpdate : 0;
  return FDADataSet.RefreshOptions & option && (!FDADataSet.DMLRefresh || FDADataSet.Options.FullRefresh());
}

void TDADataSetUpdater::RefreshAfterPost() {
  if (IsBatchUpdate()) return;
  // Read through the dataset's own query, the record may rightly be gone.
  const String text = GetUserText(T::stRefresh);
  const ScopedValue mayLeave(
      FMayLeave, text.empty() ? FDADataSet.Options.FullRefresh() : StartsWithText(text, u"WHERE"));
  PerformSQL({}, T::stRefresh);
}

void TDADataSetUpdater::RefreshRecord() {
  if (!PerformSQL({}, T::stRefresh)) DatabaseError(u"Key fields not found", &FDADataSet);
  if (FDADataSet.CachedUpdates() && !FDADataSet.InCacheProcessing()) EndCachedLock();
}

// --- Batches

bool TDADataSetUpdater::IsBatchUpdate() {
  return FDADataSet.InCacheProcessing() && FDADataSet.Options.UpdateBatchSize > 1 &&
         !FDADataSet.UpdateObject();
}

bool TDADataSetUpdater::NeedFlushBatch() {
  return IsBatchUpdate() && FBatchCount >= FDADataSet.Options.UpdateBatchSize;
}

void TDADataSetUpdater::Collect(const TRequest& request, TDAParams& params, const String& text,
                                bool isChange) {
  if (!FBatchParams) FBatchParams = FDADataSet.Statement().CreateParams();
  TRecBookmark record;
  RecordSet().GetBookmark(record);
  for (int i = 0; i < static_cast<int>(params.Count()); ++i) {
    const bool returns = TakesParams(request) && !params[i].IsObject();
    if (TFieldDesc* const field = returns ? FieldToTake(request, params[i]) : nullptr)
      FBatchReturns.push_back({static_cast<int>(FBatchParams->Count()), field, record});
    FBatchParams->Add()->Assign(params[i]);
  }
  Separated(FBatchText, u"\r\n") += TrimRight(text) + u";";
  if (isChange && FDADataSet.Options.StrictUpdate) FBatchText += GetBatchCheck();
  FBatchOnlyChangesRows &= isChange;
  ++FBatchCount;
}

void TDADataSetUpdater::FlushBatch() {
  const Finally clear([&] {
    FBatchText.clear();
    FBatchParams.reset();
    FBatchReturns.clear();
    FBatchCount = 0;
    FBatchOnlyChangesRows = true;
  });
  if (FBatchCount > 0) PerformSQL({}, T::stBatchUpdate);
}

}  // namespace tervak

#include "fake_provider/fake_provider.h"

namespace tervak::fake {

// --- The server

static TServer* CurrentServer = nullptr;

TServer::TServer() {
  Assert(!CurrentServer, "There is a fake server already");
  CurrentServer = this;
}
TServer::~TServer() { CurrentServer = nullptr; }
TServer& TServer::Current() {
  Assert(CurrentServer != nullptr, "There is no fake server");
  return *CurrentServer;
}

int TServer::Count(StringView step) const {
  int count = 0;
  for (const String& entry : Log) count += entry.starts_with(step);
  return count;
}

void TServer::Fail(String step, TFailure failure) {
  FFailures.emplace_back(std::move(step), std::move(failure));
}

void TServer::Step(const String& step, TCRConnection* connection, TComponent* component) {
  {
    TLock lock(FLogLock);
    Log.push_back(step);
  }
  for (auto& [text, failure] : FFailures) {
    if (!step.starts_with(text) || failure.Times == 0) continue;
    if (failure.Skip > 0) {
      --failure.Skip;
      continue;
    }
    if (failure.Times > 0) --failure.Times;
    TError error(failure.Code, failure.Message, failure.Fatal, failure.KeyViolation);
    error.Component = component;
    if (connection) connection->RaiseError(error);
    error.Raise();
  }
}

// --- Transaction

void TTransaction::Do(const String& step) {
  TServer::Current().Step(step, FConnections.empty() ? nullptr : FConnections[0], Component);
}
void TTransaction::StartTransaction() {
  CheckInactive();
  Do(u"start");
  FActive = true;
}
void TTransaction::Commit() {
  CheckActive();
  Do(u"commit");
  FActive = false;
}
void TTransaction::Rollback() {
  CheckActive();
  Do(u"rollback");
  FActive = false;
}

// --- Command

namespace {

class TUpperSQLInfo : public TSQLInfo {
 public:
  using TSQLInfo::TSQLInfo;
  TIdentCase IdentCase() const override { return icUpper; }
};

class TMapRules : public TCRMapRules {
 public:
  const TConverterManager& GetConverterManager() const override { return TServer::Current().Converters; }
};

}  // namespace

Own<TSQLInfo> TCommand::CreateSQLInfo() const { return std::make_unique<TUpperSQLInfo>(GetParserClass()); }
Own<TCRMapRules> TCommand::CreateMapRules() const { return New<TMapRules>(); }

String TCommand::CreateProcCall(const String& name, bool /*needDescribe*/, bool /*isQuery*/) {
  String call = u"BEGIN " + name;
  for (int i = 0; i < Params.Count(); ++i) call += (i ? u", :" : u"(:") + Params[i].GetName();
  call += Params.Count() ? u"); END;" : u"; END;";
  Variant check;
  GetProp(prParamCheck, check);
  SetProp(prParamCheck, false);
  SetSQL(call);
  SetProp(prParamCheck, check);
  return call;
}

void TCommand::Prepare() {
  if (GetPrepared()) return;
  TServer::Current().Step(u"prepare " + GetSQL(), FConnection, Component);
  TCRCommand::Prepare();
}

bool TCommand::SetProp(int propId, const Variant& value) {
  if (propId == prNonBlocking) FNonBlocking = value.ToBoolean();
  return TCRCommand::SetProp(propId, value);
}

void TCommand::Execute(int iters, int offset) {
  Executing = true;
  if (FNonBlocking)
    PostToMain(this, [=, this] { Finish(iters, offset); });
  else
    Finish(iters, offset);
}

void TCommand::Finish(int iters, int offset) {
  try {
    Run(iters, offset);
  } catch (...) {
    Executing = false;
    if (OnAfterExecute) OnAfterExecute(false);
    throw;
  }
  Executing = false;
  if (OnAfterExecute) OnAfterExecute(true);
}

void TCommand::Run(int iters, int offset) {
  Assert(FConnection != nullptr, "The command has no connection");
  if (!FConnection->GetConnected()) throw Exception(u"Session is not connected");
  TServer& server = TServer::Current();
  TParamDescs& params = FOwnerCommand ? static_cast<TCommand*>(FOwnerCommand)->Params : Params;
  const bool isBatch = iters > 1 || offset > 0 || FOwnerCommand;
  server.Step(u"execute " + GetSQL(), FConnection, Component);
  for (int row = offset; row < offset + iters; ++row) {
    if (isBatch) server.Step(u"row " + GetSQL(), FConnection, Component);
    TRow values;
    for (int i = 0; i < params.Count(); ++i) values.push_back(params[i].GetItemValue(row));
    server.Executed.push_back({GetSQL(), std::move(values)});
  }

  const auto canned = server.Results.find(GetSQL());
  Result = canned != server.Results.end() ? canned->second
           : server.OnExecute             ? server.OnExecute(*this)
                                          : TResult();
  NextRow = 0;
  CommandType = Result.Columns.empty() ? ctNoRows : ctRows;
  FState = CommandType == ctRows ? csExecuted : csFetched;
  for (const auto& [name, value] : Result.OutParams) params.ParamByName(name).SetValue(value);
  if (!Result.OutParams.empty() && OnReadOutParams) OnReadOutParams();
}

// --- Record set

namespace {
class TRecordSetClass : public TCRRecordSetClass {
 public:
  Own<TCRRecordSet> Make() const override { return New<TRecordSet>(); }
};
const TRecordSetClass RecordSets;
}  // namespace

const TCRRecordSetClass& TRecordSet::RecordSetClass() const { return RecordSets; }

void TRecordSet::CreateFieldDescs() {
  auto& command = static_cast<TCommand&>(*FCommand);
  const auto canned = TServer::Current().Results.find(command.GetSQL());
  const std::vector<TColumn>& columns =
      canned != TServer::Current().Results.end() ? canned->second.Columns : command.Result.Columns;
  for (const TColumn& column : columns) {
    Own<TFieldDesc> made = CreateFieldDesc();
    auto& field = static_cast<TCRFieldDesc&>(*made);
    field.SetName(column.Name);
    field.SetActualName(column.Name);
    field.SetDataType(column.DataType);
    field.Length = static_cast<uint16_t>(column.Length);
    field.Scale = static_cast<uint16_t>(column.Scale);
    field.Size = RecordSetClass().GetBufferSize(column.DataType, column.Length);
    field.Required = column.Required;
    field.Fixed = column.Fixed;
    field.IsAutoIncrement = column.AutoIncrement;
    field.DBType = column.DBType;
    field.DBLength = column.Length;
    field.DBScale = column.Scale;
    field.FieldNo = static_cast<uint16_t>(FFields->Count() + 1);
    field.ActualFieldNo = field.FieldNo;
    FFields->Add(std::move(made));
  }
  FCommand->GetSQLInfo().ParseTablesInfo(FCommand->GetSQL(), FTablesInfo);
}

int TRecordSet::FetchBlock(TBlockHeader* block, bool /*fetchBack*/) {
  TServer::Current().Step(u"fetch", FCommand->GetConnection(), FCommand->Component);
  auto& command = static_cast<TCommand&>(*FCommand);
  int count = 0;
  for (; count < block->ItemCount && command.NextRow < command.Result.Rows.size(); ++count) {
    uint8_t* const record = FBlockManager.Item(block, count)->Record();
    const TRow& row = command.Result.Rows[command.NextRow++];
    InitRecord(record);
    CreateComplexFields(record, true);
    for (size_t i = 0; i < row.size(); ++i)
      if (!row[i].IsClear()) PutFieldAsVariant((*FFields)[static_cast<int>(i)], record, row[i], true);
    CommitBlobs(record);  // what is fetched is no change
  }
  if (count < block->ItemCount) command.SetCursorState(csFetched);
  return count;
}

// --- Metadata and connection

TMemData& TMetaData::GetMetaData(const String& kind, const TStrings& restrictions) {
  const auto& metaData = TServer::Current().MetaData;
  const auto found = metaData.find(kind);
  if (found == metaData.end()) return TCRMetaData::GetMetaData(kind, restrictions);
  CreateFields(kind);
  for (const TRow& row : found->second) AppendRow(row);
  Store().SetToBegin();
  return Store();
}

static constexpr ClassRecord<TCRCommand> CommandRecord{"TCommand", nullptr, MakerOf<TCommand, TCRCommand>};
static constexpr ClassRecord<TCRTransaction> TransactionRecord{"TTransaction", nullptr,
                                                               MakerOf<TTransaction, TCRTransaction>};
static constexpr ClassRecord<TCRMetaData> MetaDataRecord{"TMetaData", nullptr,
                                                         MakerOf<TMetaData, TCRMetaData>};
static constexpr ClassRecord<TCRConnection> ConnectionRecord{"TConnection", nullptr,
                                                             MakerOf<TConnection, TCRConnection>};

TCRCommandClass TConnection::GetCommandClass() const { return &CommandRecord; }
const TCRRecordSetClass& TConnection::GetRecordSetClass() const { return RecordSets; }
TCRTransactionClass TConnection::GetTransactionClass() const { return &TransactionRecord; }
TCRMetaDataClass TConnection::GetMetaDataClass() const { return &MetaDataRecord; }
Own<TCRMapRules> TConnection::CreateMapRules() const { return New<TMapRules>(); }
TCRConnectionClass ConnectionClass() { return &ConnectionRecord; }

void TConnection::Connect(const String& connectString) {
  if (FConnected) return;
  TServer::Current().Step(u"connect", this, Component);
  FConnected = true;
  TCRConnection::Connect(connectString);
}

void TConnection::Disconnect() {
  if (!FConnected) return;
  FConnected = false;
  TServer::Current().Step(u"disconnect", nullptr, Component);
}

}  // namespace tervak::fake

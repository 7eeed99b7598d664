#include "tervak/components/sql_monitor.h"

#include "tervak/common/memory.h"
#include "tervak/components/dataset.h"

namespace tervak {

std::function<void(TComponent&, const String&, const TDAParams*, const String&)> DebugDialogHook;
std::function<void(std::vector<String>&)> CallStackHook;

// --- Parameters as text

static StringView DataTypeName(TFieldType type) {
  static constexpr StringView names[FieldTypeCount] = {
      u"Unknown",      u"String",       u"SmallInt",    u"Integer",       u"Word",
      u"Boolean",      u"Float",        u"Currency",    u"BCD",           u"Date",
      u"Time",         u"DateTime",     u"Bytes",       u"VarBytes",      u"AutoInc",
      u"Blob",         u"Memo",         u"Graphic",     u"FmtMemo",       u"ParadoxOle",
      u"dBaseOle",     u"TypedBinary",  u"Cursor",      u"FixedChar",     u"WideString",
      u"LargeInt",     u"ADT",          u"Array",       u"Reference",     u"DataSet",
      u"HugeBlob",     u"HugeClob",     u"Variant",     u"Interface",     u"Dispatch",
      u"Guid",         u"SQLTimeStamp", u"FMTBcdField", u"FixedWideChar", u"WideMemo",
      u"SQLTimeStamp", u"String",       u"LongWord",    u"ShortInt",      u"Byte",
      u"Extended",     u"Connection",   u"Params",      u"Stream",        u"SQLTimeStampOffset",
      u"Object",       u"Single"};
  if (type == ftTimeStampTZ) type = ftTimeStampOffset;
  return names[type < FieldTypeCount ? type : ftUnknown];
}

static bool IsText(TFieldType type) {
  return type == ftString || type == ftFixedChar || type == ftWideString || type == ftFixedWideChar;
}

static String ValueText(TDAParam& param) {
  if (param.Encryptor) return u"<ENCRYPTED>";
  if (param.ArraySize() > 1) return Format(u"<ARRAY[%d]>", param.ArraySize());
  if (param.IsNull()) return u"<NULL>";
  switch (param.DataType()) {
    case ftDate:
      return DateToStr(param.AsDateTime());
    case ftDateTime:
      return DateTimeToStr(param.AsDateTime());
    case ftBytes:
    case ftVarBytes:
      return Format(u"<BLOB:%d>", param.AsBytes().size());
    case ftCursor:
      return u"<CURSOR>";
    default:
      if (param.IsBlob()) return Format(u"<BLOB:%d>", param.AsBlobObject()->GetSize());
      return IsText(param.DataType()) ? u"'" + param.AsString() + u"'" : param.AsString();
  }
}

static TMsgSQLParams DescribeParams(const TDAParams* params) {
  static constexpr StringView directions[] = {u"", u"IN", u"OUT", u"IN/OUT", u"RESULT"};
  TMsgSQLParams described;
  for (int i = 0; params && i < static_cast<int>(params->Count()); ++i) {
    TDAParam& param = (*params)[i];
    String type(DataTypeName(param.DataType()));
    if (IsText(param.DataType()) && param.ArraySize() < 2 && !param.Encryptor)
      type += Format(u"[%d]", param.AsString().size());
    described.push_back({param.Name, type, String(directions[param.ParamType]), ValueText(param)});
  }
  return described;
}

static String ParamsText(const TMsgSQLParams& params) {
  String text;
  for (const TMsgSQLParam& param : params) {
    text += u":" + param.Name + u"(" + param.DataType;
    if (!param.ParamType.empty()) text += u"," + param.ParamType;
    text += (param.Value.empty() ? u")" : u")=" + param.Value) + u" \r\n";
  }
  return TrimRight(text);
}

// --- Objects as text

static int32_t ObjectID(const TObject& object) {
  const auto address = reinterpret_cast<uintptr_t>(&object);
  const auto* component = dynamic_cast<const TComponent*>(&object);
  if (!component || component->Name().empty()) return static_cast<int32_t>(address);
  const String text = IntToHex(address, 16) + component->Name();
  return static_cast<int32_t>(Lookup3Hash(text.data(), text.size() * sizeof(char16_t), 0));
}

static String IDText(const TObject& object) {
  return u"$" + IntToHex(static_cast<uint32_t>(ObjectID(object)), 8);
}

static TCustomDAConnection* ConnectionOf(const TObject& object) {
  if (const auto* statement = dynamic_cast<const TCustomDASQL*>(&object)) return statement->Connection();
  if (const auto* dataSet = dynamic_cast<const TCustomDADataSet*>(&object)) return dataSet->Connection();
  return nullptr;
}

static const TObject* ParentOf(const TObject& object) {
  if (const auto* transaction = dynamic_cast<const TDATransaction*>(&object))
    return transaction->GetConnection(0);
  if (const auto* pool = dynamic_cast<const TCRConnectionPool*>(&object)) return &pool->Manager;
  return ConnectionOf(object);
}

template <class... T>
static bool Is(const TObject& object) {
  return ((dynamic_cast<const T*>(&object) != nullptr) || ...);
}

static int32_t TypeOf(const TObject& object) {
  if (Is<TCustomDAConnection>(object)) return 1;
  if (Is<TDATransaction>(object)) return 2;
  if (Is<TCustomDASQL>(object)) return 3;
  if (Is<TCustomDADataSet>(object)) return 4;
  return Is<TCRConnectionPool, TCRConnectionPoolManager>(object) ? 5 : 0;
}

static TTracedObject Describe(const TObject* object) {
  if (!object) return {};
  TTracedObject described{ObjectID(*object), {}, 0, ClassName(*object)};
  if (const auto* component = dynamic_cast<const TComponent*>(object)) described.Name = component->Name();
  if (described.Name.empty()) described.Name = described.ClassName + u" (" + IDText(*object) + u")";
  described.Type = TypeOf(*object);
  return described;
}

String TCustomDASQLMonitor::HandleText(const TObject& object) const {
  if (!(FOptions & moHandled)) return {};
  const auto* component = dynamic_cast<const TComponent*>(&object);
  String text = u" [" + (component ? component->Name() : String()) + IDText(object);
  if (const TCustomDAConnection* connection = ConnectionOf(object))
    text += u"; " + connection->Name() + IDText(*connection);
  return text + u"] ";
}

// --- Life

void TCustomDASQLMonitor::BeforeDestruction() noexcept {
  Quietly([&] { SetActive(false); });
  TComponent::BeforeDestruction();
}

TCriticalSection& TCustomDASQLMonitor::Lock() {
  static auto* lock = new TCriticalSection;  // pools may outlive everything else
  return *lock;
}

TCustomDASQLMonitor& TCustomDASQLMonitor::None() {
  static TCustomDASQLMonitor* const none = [] {
    auto* monitor = new Made<TCustomDASQLMonitor>;
    monitor->SetOptions(moDialog | moCustom);
    return monitor;
  }();
  return *none;
}

void TCustomDASQLMonitor::SetActive(bool value) {
  std::unique_ptr<TTraceClient> old;
  TLock lock(Lock());
  FWanted = FActive = value;
  old = UpdateTraceClient();
}

void TCustomDASQLMonitor::SetOptions(int value) {
  std::unique_ptr<TTraceClient> old;
  TLock lock(Lock());
  FOptions = value;
  old = UpdateTraceClient();
}

void TCustomDASQLMonitor::SetTraceClientOptions(const TTraceClientOptions& value) {
  std::unique_ptr<TTraceClient> old;
  TLock lock(Lock());
  if (value == FTraceClientOptions) return;
  FTraceClientOptions = value;
  old = std::move(FTraceClient);
  UpdateTraceClient();
}

std::unique_ptr<TTraceClient> TCustomDASQLMonitor::UpdateTraceClient() {
  if (!FActive || !(FOptions & moTraceClient)) return std::move(FTraceClient);
  if (!FTraceClient) FTraceClient = std::make_unique<TTraceClient>(FTraceClientOptions, GetProductName());
  return nullptr;
}

bool TCustomDASQLMonitor::IsToldOf(TDATraceFlag flag) {
  if (FWanted && !FActive) SetActive(true);
  return FActive && (TraceFlags & flag);
}

void TCustomDASQLMonitor::Notify(const TObject* sender, const String& text, TDATraceFlag flag) const {
  if (OnSQL) OnSQL(sender, text, flag);
}

// --- Events with a beginning and an end

namespace {

struct TEventInfo {
  TDATraceFlag Flag;
  int32_t Type;
  StringView Text;
  StringView Caption = {};  // of a statement
};
constexpr TEventInfo Events[] = {  // by TMonitorEvent::Kind
    {tfConnect, teConnect, u"Connect: "},
    {tfConnect, teDisconnect, u"Disconnect: "},
    {tfQPrepare, tePrepare, u"SQL Prepare", u"Prepare"},
    {tfQPrepare, teUnprepare, u"SQL Unprepare", u"Unprepare"},
    {tfQExecute, teExecute, u"SQL Execute", u"Execute"},
    {tfTransact, teTransactionStart, u"Start: "},
    {tfTransact, teCommit, u"Commit: "},
    {tfTransact, teRollback, u"Rollback: "},
    {tfTransact, teCommit, u"CommitRetaining: "},
    {tfTransact, teRollback, u"RollbackRetaining: "},
    {tfTransact, teSavepoint, u"Savepoint "},
    {tfTransact, teSavepoint, u"Release savepoint "},
    {tfTransact, teSavepoint, u"Rollback to savepoint "}};

String SQLOf(const TMonitorEvent& event) {
  return event.What == TMonitorEvent::kExecute ? event.Text : TrimRight(event.Text);
}

}  // namespace

String TCustomDASQLMonitor::TextOf(const TMonitorEvent& event) const {
  const TEventInfo& info = Events[event.What];
  const String handle = HandleText(event.Sender);
  String text(info.Text);
  if (const auto* connection = dynamic_cast<const TCustomDAConnection*>(&event.Sender))
    text += connection->Username() + u"@" + connection->Server();
  if (!info.Caption.empty()) return text + handle + u": " + SQLOf(event);
  if (info.Type == teSavepoint) text += event.Text + u" ";
  return text + handle;
}

void TCustomDASQLMonitor::Before(TMonitorEvent& event) {
  const TEventInfo& info = Events[event.What];
  if (!IsToldOf(info.Flag)) return;
  const bool isStatement = !info.Caption.empty();
  if (isStatement && DebugDialogHook && (FOptions & moDialog)) {
    const auto* statement = dynamic_cast<const TCustomDASQL*>(&event.Sender);
    const auto* dataSet = dynamic_cast<const TCustomDADataSet*>(&event.Sender);
    const bool isDebugged = (statement && statement->Debug) || (dataSet && dataSet->Debug);
    const bool isNamed = event.What == TMonitorEvent::kExecute && *event.Operation;
    if (isDebugged || !(FOptions & moCustom))
      DebugDialogHook(event.Sender, SQLOf(event), event.Params,
                      isNamed ? String(event.Operation) : String(info.Caption));
  }
  if (!FTraceClient && !OnSQL) return;

  const String text = TextOf(event);
  TMsgSQLParams params = DescribeParams(event.Params);
  const String paramsText = ParamsText(params);
  if (FTraceClient) {
    auto message =
        std::make_shared<TEventStartMessage>(info.Type, isStatement ? text + u"\r\n" + paramsText : text);
    message->Object = Describe(&event.Sender);
    message->Parent = Describe(ParentOf(event.Sender));
    if (isStatement) message->SQL = SQLOf(event);
    if (event.What == TMonitorEvent::kConnect) {
      const auto& connection = static_cast<const TCustomDAConnection&>(event.Sender);
      message->SQL = Format(u"Username=%s\r\nServer=%s", connection.Username(), connection.Server());
    }
    message->Params = std::move(params);
    if (CallStackHook) CallStackHook(message->CallStack);
    event.ID = FTraceClient->EventStart(std::move(message));
  }
  if (!isStatement) return Notify(&event.Sender, text, info.Flag);
  String sql = SQLOf(event);
  if (event.What != TMonitorEvent::kExecute) sql = String(info.Caption) + u": " + sql;
  if (!paramsText.empty() && (TraceFlags & tfParams)) sql += u"\r\n" + paramsText;
  Notify(&event.Sender, sql, info.Flag);
}

void TCustomDASQLMonitor::After(const TMonitorEvent& event) {
  const TEventInfo& info = Events[event.What];
  if (!IsToldOf(info.Flag) || !FTraceClient || event.ID == 0) return;  // it may have begun since
  auto message = std::make_shared<TEventEndMessage>(info.Type, TextOf(event));
  message->EventID = event.ID;
  message->Params = DescribeParams(event.Params);
  if (!info.Caption.empty()) message->Description += u"\r\n" + ParamsText(message->Params);
  if (event.What == TMonitorEvent::kExecute) {
    const auto* statement = dynamic_cast<const TCustomDASQL*>(&event.Sender);
    const auto* dataSet = dynamic_cast<const TCustomDADataSet*>(&event.Sender);
    if (statement)
      message->RowsAffected = statement->Executing() ? 0 : statement->RowsAffected();  // in the background
    else if (dataSet)
      message->RowsAffected = dataSet->RowsAffected();
  }
  FTraceClient->EventEnd(std::move(message));
}

// --- Events without an end

void TCustomDASQLMonitor::DBError(const Exception& error) {
  if (!IsToldOf(tfError)) return;
  const String text = u"Error: " + error.Message();
  if (FTraceClient) {
    auto message = std::make_shared<TEventEndMessage>(teError, text);
    message->Failed = 1;
    message->ErrorText = error.Message();
    FTraceClient->EventEnd(std::move(message));
  }
  Notify(nullptr, text, tfError);
}

void TCustomDASQLMonitor::TraceSingle(int32_t eventType, const TObject& object, const String& text,
                                      const String& sql) {
  if (!FTraceClient) return;
  auto start = std::make_shared<TEventStartMessage>(eventType, text);
  start->Object = Describe(&object);
  if (eventType != teObjectDestroyed) start->Parent = Describe(ParentOf(object));
  start->SQL = sql;
  if (CallStackHook) CallStackHook(start->CallStack);
  auto end = std::make_shared<TEventEndMessage>(eventType, text);
  end->EventID = FTraceClient->EventStart(std::move(start));
  FTraceClient->EventEnd(std::move(end));
}

void TCustomDASQLMonitor::ObjectDestroyed(const TComponent& component) {
  if (!IsToldOf(tfObjDestroy)) return;
  const String text = u"Object destroyed: " + Describe(&component).Name;
  TraceSingle(teObjectDestroyed, component, text, {});
  Notify(&component, text, tfObjDestroy);
}

void TCustomDASQLMonitor::PoolMessage(const TCRConnectionPool& pool, const String& what, bool withCount,
                                      bool withParams) {
  if (!IsToldOf(tfPool)) return;
  String text = what;
  if (withCount) text += Format(u". Pool has %d connection(s)", pool.GetIdleConnections());
  text += HandleText(pool);
  TraceSingle(tePool, pool, text, withParams ? pool.Parameters->AsString() : String());
  Notify(&pool, text, tfPool);
}

// --- What components call

bool TSQLMonitorClass::HasMonitor() const { return (FGetActive && FGetActive()) || DebugDialogHook; }

TCustomDASQLMonitor& TSQLMonitorClass::Get() const {
  TCustomDASQLMonitor* const monitor = FGetActive ? FGetActive() : nullptr;
  return monitor ? *monitor : TCustomDASQLMonitor::None();
}

void TSQLMonitorClass::Before(TMonitorEvent& event) const {
  const TLock lock(TCustomDASQLMonitor::Lock());
  Get().Before(event);
}

void TSQLMonitorClass::After(const TMonitorEvent& event) const {
  const TLock lock(TCustomDASQLMonitor::Lock());
  Get().After(event);
}

void TSQLMonitorClass::DBError(const Exception& error) const {
  const TLock lock(TCustomDASQLMonitor::Lock());
  Get().DBError(error);
}

void TSQLMonitorClass::ObjectDestroyed(const TComponent& component) const {
  const TLock lock(TCustomDASQLMonitor::Lock());
  Get().ObjectDestroyed(component);
}

TCRConnectionParameters::TMessageProc TSQLMonitorClass::PoolListener() const {
  return [kind = *this](const TCRConnectionPool& pool, const String& text, bool withCount, bool withParams) {
    const TLock lock(TCustomDASQLMonitor::Lock());
    kind.Get().PoolMessage(pool, text, withCount, withParams);
  };
}

}  // namespace tervak

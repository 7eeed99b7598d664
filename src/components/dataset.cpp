// TCustomDADataSet: its parts, its connection and its settings.
#include "tervak/components/dataset.h"

#include <cstring>

#include "tervak/components/update_sql.h"
#include "tervak/typemap/convert_info.h"

namespace tervak {

// A row for each setting that the provider knows: how a record set gets it, and how Assign copies it.
struct TCustomDADataSet::TSetting {
  template <auto Value, auto Set, int PropId, bool ToCommand = false>
  static constexpr TSetting Of() {
    return {[](const TCustomDADataSet& from, TCRRecordSet& to) {
              const Variant value = from.*Value;
              ToCommand ? to.GetCommand().SetProp(PropId, value) : to.SetProp(PropId, value);
            },
            [](TCustomDADataSet& to, const TCustomDADataSet& from) { (to.*Set)(from.*Value); }};
  }
  void (*Push)(const TCustomDADataSet& from, TCRRecordSet& to);
  void (*Copy)(TCustomDADataSet& to, const TCustomDADataSet& from);
};
using D = TCustomDADataSet;
const D::TSetting D::Settings[] = {
    TSetting::Of<&D::FUniDirectional, &D::SetUniDirectional, prUniDirectional>(),
    TSetting::Of<&D::FFetchRows, &D::SetFetchRows, prFetchRows>(),
    TSetting::Of<&D::FFetchAll, &D::SetFetchAll, prFetchAll>(),
    TSetting::Of<&D::FReadOnly, &D::SetReadOnly, prReadOnly>(),
    TSetting::Of<&D::FKeyFields, &D::SetKeyFields, prKeyFields>(),
    TSetting::Of<&D::FUpdatingTable, &D::SetUpdatingTable, prUpdatingTable>(),
    TSetting::Of<&D::FAutoCommit, &D::SetAutoCommit, prAutoCommit, true>(),
    TSetting::Of<&D::FNonBlocking, &D::SetNonBlocking, prNonBlocking, true>(),
};

// --- Life

Own<TDAMapRules> TCustomDADataSet::MakeDataTypeMap() {
  return New<TDAMapRules>([this]() -> const TFieldTypeMap& { return GetFieldTypeMap(); },
                          [this] {
                            Close();
                            DescribeAgain();
                          });
}

void TCustomDADataSet::AfterConstruction() {
  TMemDataSet::AfterConstruction();
  for (const TStatementType type :
       {TStatementType::stInsert, TStatementType::stUpdate, TStatementType::stDelete, TStatementType::stLock,
        TStatementType::stRefresh, TStatementType::stRecCount}) {
    auto lines = std::make_unique<TStrings>();
    lines->OnChange = [this] { ScanMacros(); };
    FUpdateSQL[static_cast<size_t>(type)] = std::move(lines);
  }
  FCommand = CreateInternalSQL();
  FCommand->SetDataSet(this);
}

void TCustomDADataSet::BeforeDestruction() noexcept {
  Quietly([&] { Monitor().ObjectDestroyed(*this); });
  Quietly([&] { Close(); });
  Quietly([&] { UnPrepare(); });
  Quietly([&] { SetUpdateObject(nullptr); });
  Quietly([&] {
    if (TCustomDAConnection* connection = UsedConnection()) {
      connection->UnRegisterClient(*this);
      if (FCommand) connection->UnRegisterClient(*FCommand);
    }
  });
  FConnection = nullptr;
  TMemDataSet::BeforeDestruction();
  if (FCommand) FCommand->SetDataSet(nullptr);
  FCommand.reset();
}

void TCustomDADataSet::Notification(TComponent* component, TOperation operation) {
  TMemDataSet::Notification(component, operation);
  if (operation != TOperation::Remove) return;
  if (component == FTransaction) FTransaction = nullptr;
  if (component == FUpdateTransaction) FUpdateTransaction = nullptr;
  if (component == FUpdateObject) FUpdateObject = nullptr;
  if (component == Encryption.Encryptor()) Encryption.SetEncryptor(nullptr);
}

void TCustomDADataSet::Assign(const TPersistent& source) {
  TMemDataSet::Assign(source);
  const auto* other = dynamic_cast<const TCustomDADataSet*>(&source);
  if (!other) return;
  SetConnection(other->FConnection);
  SetTransaction(other->FTransaction);
  SetUpdateTransaction(other->FUpdateTransaction);
  SetParamCheck(other->ParamCheck());
  SQL().Assign(other->FCommand->SQL());
  for (size_t i = 0; i < FUpdateSQL.size(); ++i)
    if (FUpdateSQL[i] && other->FUpdateSQL[i]) FUpdateSQL[i]->Assign(*other->FUpdateSQL[i]);
  SetFilterSQL(other->FFilterSQL);
  Macros().Assign(other->FCommand->Macros());
  Params().Assign(other->Params());
  FCommand->TakeProcCall(*other->FCommand);
  Debug = other->Debug;
  for (const TSetting& setting : Settings) setting.Copy(*this, *other);
  LockMode = other->LockMode;
  RefreshOptions = other->RefreshOptions;
  DMLRefresh = other->DMLRefresh;
  Options = other->Options;
  Encryption = other->Encryption;
  SmartFetch = other->SmartFetch;
  FDataTypeMap->Assign(*other->FDataTypeMap);
  FConditions.Assign(other->FConditions);
}

// --- The record store

void TCustomDADataSet::CreateData() {
  TCustomDAConnection* const connection = UsedConnection();
  SetData(connection ? connection->CreateIRecordSet() : nullptr);
}

void TCustomDADataSet::CheckRecordSet() {
  TCustomDAConnection* const connection = UsedConnection();
  if (!connection) return;
  if (!FIRecordSet || &FIRecordSet->RecordSetClass() != &connection->GetRecordSetClass()) CreateData();
}

void TCustomDADataSet::SetData(Own<TData> data) {
  if (FIRecordSet) {  // the old store ends without a word
    static_cast<TRecordSetHooks&>(*FIRecordSet) = {};
    static_cast<TCommandHooks&>(*FICommand) = {};
  }
  FIRecordSet = nullptr;
  FICommand = nullptr;
  if (FCommand) FCommand->SetCommand(nullptr);
  TMemDataSet::SetData(std::move(data));
  FIRecordSet = dynamic_cast<TCRRecordSet*>(Data());
  if (!FIRecordSet) return;

  TCustomDAConnection* const connection = UsedConnection();
  FICommand = &FIRecordSet->GetCommand();
  FIRecordSet->SetConnection(connection ? connection->InternalConnection() : nullptr);
  FIRecordSet->SetTransaction(FTransaction ? FTransaction->InternalTransaction() : nullptr);
  FIRecordSet->SetComponent(this);
  Encryption.PushAll();
  SmartFetch.Push();
  FIRecordSet->OnAfterExecFetch = [this](bool result) { DoAfterExecFetch(result); };
  FIRecordSet->OnBeforeFetch = [this](bool& cancel) { DoBeforeFetch(cancel); };
  FIRecordSet->OnAfterFetch = [this] { DoAfterFetch(); };
  FIRecordSet->OnGetKeyList = [this](const String& table) {
    return static_cast<TDADataSetService&>(CheckDataSetService()).GetDBKeyList(table, {});
  };
  FIRecordSet->OnAskDatabase = [this](const std::function<void()>& ask) {
    const TImplicitUse use = BeginUse();
    RunWithFailOver(use.Connection(), clOpen, use.Connection()->CanReconnect(), true, ask);
  };
  FCommand->SetCommand(FICommand);
  PushSettings();
  FICommand->OnAfterExecute = [this](bool result) { DoAfterExecute(result); };
}

TDataSetServiceClass TCustomDADataSet::GetDataSetServiceClass() const {
  static constexpr ClassRecord<TDataSetService, TMemDataSet&> record{
      "TDADataSetService", nullptr, MakerOf<TDADataSetService, TDataSetService, TMemDataSet&>};
  return &record;
}

const TSQLInfo& TCustomDADataSet::GetSQLInfo() const {
  return FICommand ? FICommand->GetSQLInfo() : DefaultSQLInfo();
}

TSQLMonitorClass TCustomDADataSet::Monitor() const {
  const TCustomDAConnection* const connection =
      MonitorSuppressed || FMonitorLocked ? nullptr : UsedConnection();
  return connection ? connection->GetSQLMonitorClass() : TSQLMonitorClass();
}

// --- Connection and transactions

void TCustomDADataSet::SetConnection(TCustomDAConnection* connection) {
  if (connection == FConnection && connection == UsedConnection()) return;
  if (TCustomDAConnection* old = UsedConnection()) {
    ConnectChange(true);
    old->UnRegisterClient(*this);
    old->UnRegisterClient(*FCommand);
  }
  FConnection = connection;
  if (connection) {
    connection->RegisterClient(*this,
                               [this](TComponent&, bool connecting) { DoConnectionEvent(connecting); });
    if (FIRecordSet && connection->InternalConnection()) CheckRecordSet();
    FCommand->RescanMacros();
  }
  if (FIRecordSet) FIRecordSet->SetConnection(connection ? connection->InternalConnection() : nullptr);
  DataEvent(dePropertyChange);
}

void TCustomDADataSet::SetTransaction(TDATransaction* transaction) {
  if (transaction == FTransaction) return;
  if (FTransaction != FUpdateTransaction) RemoveFreeNotification(FTransaction);
  FTransaction = transaction;
  FreeNotification(transaction);
}

void TCustomDADataSet::SetUpdateTransaction(TDATransaction* transaction) {
  if (transaction == FUpdateTransaction) return;
  if (FTransaction != FUpdateTransaction) RemoveFreeNotification(FUpdateTransaction);
  FUpdateTransaction = transaction;
  FreeNotification(transaction);
}

TDATransaction* TCustomDADataSet::GetUsedTransaction() const {
  TCustomDAConnection* const connection = UsedConnection();
  if (!connection) return nullptr;
  if (FTransaction && connection->IsMultipleTransactionsSupported()) return FTransaction;
  return connection->GetUsedTransaction();
}

TDATransaction* TCustomDADataSet::GetUsedUpdateTransaction() const {
  const TCustomDAConnection* const connection = UsedConnection();
  if (connection && FUpdateTransaction && connection->IsMultipleTransactionsSupported())
    return FUpdateTransaction;
  return GetUsedTransaction();
}

void TCustomDADataSet::CheckConnectable() const {
  const TCustomDAConnection* const connection = UsedConnection();
  if (connection && (connection->Disconnecting() ||
                     (!connection->Connected() && !connection->Options.AllowImplicitConnect)))
    throw Exception(u"Connection is not connected");
}

TImplicitUse TCustomDADataSet::BeginUse() {
  CheckConnectable();
  const InUse inUse(*this);  // the connection's handlers may free it
  TImplicitUse use(UsedConnection(), GetUsedTransaction());
  if (Freed()) Abort();
  UseTransaction(use.ProviderTransaction());
  return use;
}

void TCustomDADataSet::CheckConnection() {
  CheckConnectable();
  UseTransaction(EnsureConnected(UsedConnection(), GetUsedTransaction()));
}

void TCustomDADataSet::UseTransaction(TCRTransaction* transaction) {
  CheckRecordSet();
  CheckDataSetService();
  FCommand->ReadAddedLines();
  if (transaction) FIRecordSet->SetTransaction(transaction);
  TCustomDAConnection* const connection = UsedConnection();
  if (!FConnection && !connection->IsClient(*this)) {
    connection->RegisterClient(*this,
                               [this](TComponent&, bool connecting) { DoConnectionEvent(connecting); });
    FIRecordSet->SetConnection(connection->InternalConnection());
  }
  ConnectionBegun();
}

void TCustomDADataSet::DoConnectionEvent(bool connecting) {
  if (!connecting) ConnectChange(!UsedConnection()->Options.DisconnectedMode());
}

// Without `close` the rows stay, and only what lies on the server is given up. So it is while OnCalcFields works
// with one of them.
void TCustomDADataSet::ConnectChange(bool close) {
  if (close && !IsCalculating()) {
    Close();
    UnPrepare();
    FieldDefs.Updated = false;
  } else {
    if (FIRecordSet) FIRecordSet->Disconnect();
    FCursorUse.End();
    FPrepareUse.End();
    if (!FInExecute) EndExecution();  // what ran in the background has been stopped
  }
  Params().DisconnectParamObjects();
  FCommand->ForgetProcCall();
}

void TCustomDADataSet::SetCursor(TCRCursor* cursor) {
  if (cursor == GetCursor()) return;
  CheckConnection();
  Close();
  UnPrepare();
  FieldDefs.Updated = false;
  CheckRecordSet();
  FICommand->SetCursor(cursor);
  FICommand->SetCursorState(csParsed);
}

void TCustomDADataSet::DescribeAgain() {
  FieldDefs.Updated = false;
  if (FIRecordSet) FIRecordSet->NeedDescribe = true;
}

// --- Settings

void TCustomDADataSet::PushSettings() {
  for (const TSetting& setting : Settings) setting.Push(*this, *FIRecordSet);
  Options.PushAll();
}

void TCustomDADataSet::SetFetchRows(int value) {
  if (value == FFetchRows) return;
  CheckInactive();
  if (value < 1 || value > 65535) DatabaseError(u"FetchRows must be 1..65535");
  FFetchRows = value;
  if (FIRecordSet) FIRecordSet->SetProp(prFetchRows, value);
}

void TCustomDADataSet::SetFetchAll(bool value) {
  if (value == FFetchAll && value == FetchAll()) return;
  if (value) SetUniDirectional(false);
  FFetchAll = value;
  if (!FIRecordSet) return;
  FIRecordSet->SetProp(prFetchAll, value);
  if (!value || !Active()) return;
  FIRecordSet->FetchAll();
  UpdateCursorPos();
  Resync();
}

void TCustomDADataSet::SetUniDirectional(bool value) {
  if (value == FUniDirectional) return;
  CheckInactive();
  FUniDirectional = value;
  TMemDataSet::SetUniDirectional(value);
  if (FIRecordSet) FIRecordSet->SetProp(prUniDirectional, value);
  if (value) SetFetchAll(false);
}

void TCustomDADataSet::SetReadOnly(bool value) {
  if (value == FReadOnly) return;
  FReadOnly = value;
  if (FIRecordSet) FIRecordSet->SetProp(prReadOnly, value);
}

void TCustomDADataSet::SetAutoCommit(bool value) {
  FAutoCommit = value;
  if (FICommand) FICommand->SetProp(prAutoCommit, value);
}

void TCustomDADataSet::SetNonBlocking(bool value) {
  FNonBlocking = value;
  if (FICommand) FICommand->SetProp(prNonBlocking, value);
}

void TCustomDADataSet::SetKeyFields(const String& value) {
  if (value == FKeyFields) return;
  FKeyFields = value;
  FKeyFieldsCache.clear();
  if (FIRecordSet) FIRecordSet->SetProp(prKeyFields, value);
}

void TCustomDADataSet::SetUpdatingTable(const String& value) {
  if (value == FUpdatingTable) return;
  FUpdatingTable = value;
  if (FIRecordSet) FIRecordSet->SetProp(prUpdatingTable, value);
  if (Active()) Service()->UpdatingTableChanged();
}

void TCustomDADataSet::SetIndexFieldNames(const String& value) {
  if (!value.empty() && SmartFetch.Enabled() && SmartFetch.LiveBlock())
    DatabaseError(u"IndexFieldNames must be empty when LiveBlock is True in SmartFetch mode", this);
  TMemDataSet::SetIndexFieldNames(value);
}

int TCustomDADataSet::GetRecordCount() {
  if (FIRecordSet && Options.QueryRecCount && FRecordCountTotal != 0 && Active() && !IsAllFetched())
    return FRecordCountTotal + FIRecordSet->GetRecordCount() - FIRecordSet->FetchedRows();
  return TMemDataSet::GetRecordCount();
}

// --- Fields

Variant TDACursorField::Value() {
  Variant value;
  uint16_t length;
  TSharedObject* object = nullptr;
  if (GetData(&object, length) && object) value = Ref<TSharedObject>(object);
  return value.IsEmpty() ? Variant::Null() : value;
}
void TDACursorField::SetVarValue(const Variant&) {
  DatabaseError(Format(u"Field '%s' cannot be modified", DisplayName()), DataSet());
}

const TFieldTypeMap& TCustomDADataSet::GetFieldTypeMap() const { return DefaultFieldTypeMap(); }

TFieldClass TCustomDADataSet::GetFieldClassByDataType(TFieldType type, TDataTypeCode dataType) {
  static constexpr ClassRecord<TField> cursorField{"TDACursorField", nullptr,
                                                   MakerOf<TDACursorField, TField>};
  return type == ftCursor ? &cursorField : TMemDataSet::GetFieldClassByDataType(type, dataType);
}

namespace {

String TypeText(StringView name, int length, int scale) {
  String size = length > 0 ? IntToStr(length) : String();
  if (scale > 0) size += u"," + IntToStr(scale);
  return size.empty() ? String(name) : String(name) + u"(" + size + u")";
}

[[noreturn]] void RaiseUnsupportedMapping(const TConverterManager& converters, const TCRFieldDesc& desc,
                                          TFieldType fieldType) {
  const TDBTypeInfo* const from = converters.FindDBType(desc.DBType);
  const TFieldTypeInfo* const to = FieldTypeInfos().FindTypeInfo(fieldType);
  const String fromText =
      from ? TypeText(from->TypeName, desc.DBLength, desc.DBScale) : Format(u"Unknown(%d)", int{desc.DBType});
  const String toText = to ? TypeText(to->Name, desc.MapRule->FieldLength, desc.MapRule->FieldScale)
                           : Format(u"Unknown(%d)", int{fieldType});
  throw EUnsupportedDataTypeMapping(
      Format(u"Unsupported data type mapping: \"%s\" to \"%s\"", fromText, toText));
}

}  // namespace

TMemDataSet::TFieldTypeInfo TCustomDADataSet::GetFieldTypeInfo(TFieldDesc& field) {
  const auto* desc = dynamic_cast<TCRFieldDesc*>(&field);
  if (!desc || !desc->MapRule) return TMemDataSet::GetFieldTypeInfo(field);
  if (desc->Converter) {
    const TFieldType type = GetFieldType(desc->Converter->DestType);
    // Of text that is as long as it is stored, the characters count.
    const int size = desc->CharLength && desc->MapLength == desc->Length ? desc->CharLength : desc->MapLength;
    return {type, GetFieldDefSize(type, size), desc->MapLength, desc->MapScale};
  }
  if (!FDataTypeMap->IgnoreInvalidRules)
    RaiseUnsupportedMapping(FIRecordSet->MapRules().GetConverterManager(), *desc,
                            GetFieldType(desc->MapRule->FieldType));
  return TMemDataSet::GetFieldTypeInfo(field);
}

bool TCustomDADataSet::GetFieldData(TField& field, void* buffer, uint16_t& length) {
  if (SmartFetch.Enabled() && (State() == dsBrowse || State() == dsBlockRead))
    SmartFetch.CompleteCurrent(field);
  return TMemDataSet::GetFieldData(field, buffer, length);
}

TField* TCustomDADataSet::GetFieldByDesc(const TFieldDesc& desc) {
  return Fields().FieldByNumber(desc.FieldNo);
}

int TCustomDADataSet::GetFieldNo(const String& name) const {
  if (!FIRecordSet) throw Exception(Format(u"Field %s not found", name));
  return FIRecordSet->FieldByName(name)->FieldNo;
}

bool TCustomDADataSet::GetCanModify() { return Active() && Service() && Service()->IsUpdateAllowed(); }

void TCustomDADataSet::SetStateFieldValue(TDataSetState state, TField& field, const Variant& value) {
  if (field.DataType() != ftLargeint || field.FieldKind != fkData)
    return TMemDataSet::SetStateFieldValue(state, field, value);
  TempState temp(*this, state);
  field.SetValue(value.IsClear() ? value : Variant(value.ToInt64()));
}

std::unique_ptr<TStream> TCustomDADataSet::CreateBlobStream(TField& field, TBlobStreamMode mode) {
  const TFieldType type = field.DataType();
  const bool memo = type == ftMemo || type == ftFmtMemo || type == ftOraClob || type == ftWideMemo;
  const TCustomDAConnection* const connection = UsedConnection();
  if (memo && mode != bmWrite && connection && connection->Options.ConvertEOL()) {
    if (TBlob* blob = GetBlob(field)) {
      WithValues([&] {
        const RollbackPause pause(*blob);
        blob->AddCR();
      });
    }
  }
  return TMemDataSet::CreateBlobStream(field, mode);
}

void TCustomDADataSet::ValueFailed(Exception& error) {
  auto* const ofServer = dynamic_cast<EDAError*>(&error);
  TCRConnection* const connection = FICommand ? FICommand->GetConnection() : nullptr;
  if (ofServer && connection) FIRecordSet->RaiseError(*connection, *ofServer);
}

String TCustomDADataSet::KeyFieldNames() {
  if (FKeyFieldsCache.empty()) FKeyFieldsCache = FKeyFields;
  if (FKeyFieldsCache.empty() && Active())
    for (const TFieldDesc* desc : FIRecordSet->GetKeyFieldDescs())
      FKeyFieldsCache += (FKeyFieldsCache.empty() ? u"" : u";") + desc->Name();
  return FKeyFieldsCache;
}

String TCustomDADataSet::TableName() {
  const TSQLInfo& info = GetSQLInfo();
  if (Active())
    if (const TCRTableInfo* table = FIRecordSet->GetUpdatingTableInfo())
      return info.NormalizeName(table->TableName);
  if (!Active() && !FOpenTableName.empty()) return FOpenTableName;
  if (!FUpdatingTable.empty()) return info.NormalizeName(FUpdatingTable);
  if (!FICommand) return {};
  TCRTablesInfo tables;
  info.ParseTablesInfo(SQL().Text(), tables);
  return tables.Count() ? info.NormalizeName(tables[0].TableName) : String();
}

}  // namespace tervak

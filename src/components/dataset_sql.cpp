// TCustomDADataSet: the text that is sent, following a master, and refreshing.
#include <algorithm>

#include "tervak/common/sql_text.h"
#include "tervak/common/variant_equal.h"
#include "tervak/components/dataset.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

static const String MacroText(1, TMacros::MacroChar);

// --- Clauses

String TCustomDADataSet::GetFrom(const String& sql) const {
  return tervak::GetFrom(sql, GetParserClass(), false, MacroText);
}
String TCustomDADataSet::GetWhere(const String& sql) const {
  return tervak::GetWhere(sql, GetParserClass(), false, MacroText);
}
String TCustomDADataSet::AddWhereCondition(const String& sql, const String& condition) const {
  return AddWhere(sql, condition, GetParserClass(), false, MacroText);
}
String TCustomDADataSet::DeleteWhereCondition(const String& sql) const {
  return SetWhere(sql, {}, GetParserClass(), false);
}
String TCustomDADataSet::GetOrderBy(const String& sql) const {
  return tervak::GetOrderBy(sql, GetParserClass());
}
String TCustomDADataSet::SetOrderBy(const String& sql, const String& fields) const {
  return tervak::SetOrderBy(sql, fields, GetParserClass());
}

void TCustomDADataSet::AppendWhere(const String& condition) {
  const String sql = Trim(SQL().Text());
  const String changed = AddWhereCondition(sql, condition);
  if (changed == sql) return;
  const String base = FBaseSQL.empty() ? SQL().Text() : FBaseSQL;
  const ScopedValue keep(FKeepBaseSQL, true);
  SetSQL(changed);
  FBaseSQL = base;
}

String TCustomDADataSet::BaseSQL() {
  const String sql = FBaseSQL.empty() ? SQL().Text() : FBaseSQL;
  return Macros().Count() ? Macros().Expand(sql) : sql;
}

// The statement's text, the additional condition, and the link to the master.
String TCustomDADataSet::GetFinalSQL() {
  String sql = FCommand->GetFinalSQL();
  if (!FFilterSQL.empty()) sql = AddWhereCondition(sql, FFilterSQL);
  if (!HasLocalMDFields() || Options.LocalMasterDetail()) return sql;

  const TSQLInfo& info = GetSQLInfo();
  const auto nextName = [&](const String& names, size_t& position, bool quote) {  // quotes stay
    TSQLObjectInfo object;
    info.SplitObjectName(TMemDataSet::ExtractFieldName(names, position), object);
    return info.NormalizeName(object.Name, quote);
  };
  String condition;
  size_t m = 0, d = 0;
  while (m < MasterFields().size() && d < DetailFields().size()) {
    String master = nextName(MasterFields(), m, Options.QuoteNames() && info.ParamQuoteAllowed());
    if (!info.IsParamNameAllowed(master)) master = info.Quote(master);  // it must name the master's field
    const String detail = nextName(DetailFields(), d, Options.QuoteNames());
    if (master.empty() || detail.empty()) break;
    if (!condition.empty()) condition += u" AND ";
    const String equal = detail + u" = :" + master;
    condition += Options.MasterFieldsNullable() ? u" ( ( " + equal + u" ) OR ( ( " + detail +
                                                      u" IS NULL ) AND ( :" + master + u" IS NULL ) ) )"
                                                : equal;
  }
  return condition.empty() ? sql : AddWhereCondition(sql, condition);
}

// --- Changes of the text

void TCustomDADataSet::StatementChanged(bool byApplication, bool keepBaseSQL) {
  Close();
  UnPrepare();
  FieldDefs.Updated = false;
  FKeyFieldsCache.clear();
  FOpenTableName.clear();
  if (Service()) Service()->ResetUpdatingTable();
  if (byApplication && FICommand) {
    FICommand->SetCursorState(csInactive);
    FICommand->CommandType = ctUnknown;
  }
  if (keepBaseSQL || FKeepBaseSQL) return;
  FBaseSQL.clear();
  FConditions.ForgetBaseSQL();
}

void TCustomDADataSet::ScanMacros() {
  if (!FCommand) return;
  String sql = SQL().Text();
  for (const auto& lines : FUpdateSQL)
    if (lines) sql += lines->Text();
  FCommand->ScanMacros(sql);
}

void TCustomDADataSet::ResetSQL() { FCommand->ResetSQL(); }

void TCustomDADataSet::SetFilterSQL(const String& value) {
  const String text = Trim(value);
  if (text == FFilterSQL) return;
  CheckNothingWaits();
  const bool wasActive = Active();
  const String old = std::exchange(FFilterSQL, text);
  try {
    Close();
    UnPrepare();
    ResetSQL();
    if (wasActive) Open();
  } catch (...) {
    FFilterSQL = old;
    Quietly([&] { ResetSQL(); });
    throw;
  }
}

void TCustomDADataSet::RefreshDetail() {
  if (Options.LocalMasterDetail()) return TMemDataSet::RefreshDetail();
  CheckNothingWaits();
  const bool wasActive = Active();
  Close();
  UnPrepare();
  ResetSQL();
  if (wasActive) Open();
}

// --- Following a master

String TCustomDADataSet::ExtractFieldName(StringView names, size_t& position) {
  TSQLObjectInfo info;
  GetSQLInfo().SplitObjectName(TMemDataSet::ExtractFieldName(names, position), info);
  return GetSQLInfo().UnQuote(info.Name);
}

// The master's field for a parameter: by the name of the field, else by that of its column.
static TField* FindMasterField(TDataSet& master, const String& name) {
  if (TField* field = master.FindField(name)) return field;
  auto* dataSet = dynamic_cast<TCustomDADataSet*>(&master);
  const TFieldDesc* desc = dataSet && dataSet->RecordSet() ? dataSet->Data()->FindField(name) : nullptr;
  return desc ? dataSet->GetFieldByDesc(*desc) : nullptr;
}

bool TCustomDADataSet::SetMasterParams(TField* changed) {
  if (Options.LocalMasterDetail()) return SetLocalMDLinks(changed);
  if (!IsMasterActive()) return false;
  TDataSet& master = *MasterSource()->DataSet();
  bool differs = false;
  const auto change = [&] {  // what belongs to the old master's record ends first
    if (!std::exchange(differs, true) && Active()) CheckNothingWaits();
  };
  for (int i = 0; i < static_cast<int>(Params().Count()); ++i) {
    TDAParam& param = Params()[i];
    TField* const field = FindMasterField(master, GetSQLInfo().UnQuote(param.Name));
    if (!field) continue;
    if (param.IsObjectDataType(field->DataType())) {
      auto* dataSet = dynamic_cast<TMemDataSet*>(&master);
      TBlob* const blob = dataSet ? dataSet->GetBlob(*field) : nullptr;
      if (param.GetParamObject() != blob) change();
      param.SetDataType(field->DataType());
      if (blob)
        param.SetParamObject(blob);
      else
        param.Clear();
    } else {
      const Variant value = field->Value();
      const Variant& present = param.ScalarValue();
      if (!Active() || !(present.IsClear() ? value.IsClear() : VarEqual(present, value))) {
        change();
        param.AssignFieldValue(*field, value);
      }
    }
    if (param.ParamType == ptUnknown) param.ParamType = ptInput;
  }
  return differs;
}

void TCustomDADataSet::GetDetailLinkFields(std::vector<TField*>& master, std::vector<TField*>& detail) {
  if (!IsMasterActive() || Params().Count() == 0) return TMemDataSet::GetDetailLinkFields(master, detail);
  master.clear();
  detail.clear();
  for (int i = 0; i < static_cast<int>(Params().Count()); ++i) {
    TField* const field = MasterSource()->DataSet()->FindField(Params()[i].Name);
    if (!field) continue;
    master.push_back(field);
    if (TField* own = FindField(field->FieldName())) detail.push_back(own);
  }
}

void TCustomDADataSet::DoDetailTimer() {
  TMemDataSet::DoDetailTimer();
  if (Options.LocalMasterDetail() || !Active()) return;
  DoBeforeRefresh();
  CheckBrowseMode();
  UpdateCursorPos();
  CursorPosChanged();
  Requery();
  InternalFirst();
  Resync();
  DoAfterRefresh();
}

// --- Refresh

void TCustomDADataSet::DataReopen() {
  const bool full = FIRecordSet->IsFullReopen();
  struct TColumn {
    String Name;
    TDataTypeCode DataType, SubDataType;
    int Length, Scale, Offset;
    bool operator==(const TColumn&) const = default;
  };
  const auto columns = [&] {
    std::vector<TColumn> list;
    if (full)  // else the fields stay
      for (const TFieldDesc* field : FIRecordSet->Fields())
        list.push_back({field->Name(), field->DataType(), field->SubDataType(), field->Length, field->Scale,
                        field->Offset});
    return list;
  };
  const std::vector<TColumn> before = columns();
  const int size = GetRecordSize();
  FIRecordSet->Reopen();
  if (size != GetRecordSize() || before != columns()) {  // fields and buffers no longer fit
    Close();
    Open();
  } else if (full) {
    Service()->LinkFieldDescs();
  }
}

struct TCustomDADataSet::TRecordKey {  // of a record, to find it again
  std::vector<String> Names;
  Variant::Array Values;
};

// Executes the statement again and fills the store anew. When that fails the dataset is closed.
void TCustomDADataSet::Requery(TRecordKey* key) {
  CheckNothingWaits();
  const TImplicitUse use = BeginUse();
  TCustomDAConnection* const connection = UsedConnection();
  const ScopedValue requerying(FRequerying, true);
  try {
    RunWithFailOver(connection, clRefresh, connection->CanReconnect(), false, [&] {
      if (key) *key = GetCurrentKey();  // this may ask the server, too
      key = nullptr;
      FRecordCountTotal = AskRecordCount();
      FCursorUse = BeginUse();
      const StillOpen open(*this);
      DoBeforeExecute();
      open.Check();
      FCommand->WriteParams(true);
      Monitored(
          Monitor(), TMonitorEvent::kExecute, *this, [&] { return GetFinalSQL(); }, &Params(), u"Refresh",
          [&] {
            TMemDataSet::InternalRefresh();
            FIRecordSet->WaitForFetch();  // as OpenCursor does
          });
    });
  } catch (...) {
    Quietly([&] { Close(); });
    throw;
  }
  FRowsAffected = -1;
}

TCustomDADataSet::TRecordKey TCustomDADataSet::GetCurrentKey() {
  TRecordKey key;
  if (!HasRecord()) return key;
  TFieldDescArray descs = FIRecordSet->GetKeyFieldDescs();
  if (descs.empty()) descs = FIRecordSet->GetDataFieldDescs();
  for (const TFieldDesc* desc : descs) {
    if (desc->IsBlob() || desc->IsObject()) continue;
    key.Names.push_back(desc->Name());
    key.Values.push_back(FIRecordSet->GetMappedFieldAsVariant(desc, ActiveBuffer()));
  }
  return key;
}

// Puts the store's cursor on the record.
bool TCustomDADataSet::LocateKey(const TRecordKey& key) {
  std::vector<TFieldDesc*> descs;
  for (const String& name : key.Names) {
    TFieldDesc* const desc = FIRecordSet->FindField(name);
    if (!desc) return false;
    descs.push_back(desc);
  }
  return LocateRecord(std::move(descs), key.Values, 0, false);
}

void TCustomDADataSet::InternalRefresh() {
  TRecordKey key;
  Requery(&key);
  if (!Active()) return;
  if (FUniDirectional || !LocateKey(key)) InternalFirst();
}

void TCustomDADataSet::SetFiltered(bool value) {
  TBookmark record;
  if (Active() && value != Filtered()) {
    CheckBrowseMode();
    record = GetBookmark();
  }
  TMemDataSet::SetFiltered(value);
  if (!record.empty() && BookmarkValid(record)) GotoBookmark(record);
}

}  // namespace tervak

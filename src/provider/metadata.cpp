#include "tervak/provider/metadata.h"

#include "tervak/common/memory.h"

namespace tervak {

// --- What the kinds look like

namespace {

struct TColumn {
  const char16_t* Name;
  TDataTypeCode DataType;
  int Length;
};
struct TKind {
  const char16_t* Name;
  std::vector<TColumn> Columns;
  std::vector<const char16_t*> Restrictions;
};

constexpr TColumn Text(const char16_t* name, int length = 100) { return {name, dtString, length}; }
constexpr TColumn Int(const char16_t* name) { return {name, dtInt32, 0}; }

// In the order of their names: this is how the list of kinds shows them.
const std::vector<TKind>& Kinds() {
  static const auto& kinds = *new std::vector<TKind>{
      {u"Columns",
       {Text(u"TABLE_CATALOG"),
        Text(u"TABLE_SCHEMA"),
        Text(u"TABLE_NAME"),
        Text(u"COLUMN_NAME"),
        Int(u"POSITION"),
        Text(u"DATA_TYPE", 50),
        Int(u"DATA_LENGTH"),
        Int(u"DATA_PRECISION"),
        Int(u"DATA_SCALE"),
        Int(u"NULLABLE"),
        {u"DEFAULT_VALUE", dtMemo, 0}},
       {u"TABLE_CATALOG", u"TABLE_SCHEMA", u"TABLE_NAME", u"COLUMN_NAME"}},
      {u"ConstraintColumns",
       {Text(u"TABLE_CATALOG"), Text(u"TABLE_SCHEMA"), Text(u"TABLE_NAME"), Text(u"CONSTRAINT_NAME"),
        Text(u"COLUMN_NAME"), Int(u"COLUMN_POSITION")},
       {u"TABLE_CATALOG", u"TABLE_SCHEMA", u"TABLE_NAME", u"CONSTRAINT_NAME", u"COLUMN_NAME"}},
      {u"Constraints",
       {Text(u"TABLE_CATALOG"), Text(u"TABLE_SCHEMA"), Text(u"TABLE_NAME"), Text(u"CONSTRAINT_NAME"),
        Text(u"CONSTRAINT_TYPE"), Text(u"INDEX_CATALOG"), Text(u"INDEX_SCHEMA"), Text(u"INDEX_NAME")},
       {u"TABLE_CATALOG", u"TABLE_SCHEMA", u"TABLE_NAME", u"CONSTRAINT_NAME", u"CONSTRAINT_TYPE"}},
      {u"IndexColumns",
       {Text(u"TABLE_CATALOG"), Text(u"TABLE_SCHEMA"), Text(u"TABLE_NAME"), Text(u"INDEX_CATALOG"),
        Text(u"INDEX_SCHEMA"), Text(u"INDEX_NAME"), Text(u"COLUMN_NAME"), Int(u"COLUMN_POSITION"),
        Text(u"SORT_ORDER", 4)},
       {u"TABLE_CATALOG", u"TABLE_SCHEMA", u"TABLE_NAME", u"INDEX_NAME"}},
      {u"Indexes",
       {Text(u"TABLE_CATALOG"), Text(u"TABLE_SCHEMA"), Text(u"TABLE_NAME"), Text(u"INDEX_CATALOG"),
        Text(u"INDEX_SCHEMA"), Text(u"INDEX_NAME"), Int(u"UNIQUE")},
       {u"TABLE_CATALOG", u"TABLE_SCHEMA", u"TABLE_NAME", u"INDEX_NAME"}},
      {u"MetaDataKinds", {Text(u"METADATA_NAME", 50)}, {}},
      {u"ProcedureParameters",
       {Text(u"PROCEDURE_CATALOG"), Text(u"PROCEDURE_SCHEMA"), Text(u"PROCEDURE_NAME"),
        Text(u"PARAMETER_NAME"), Int(u"POSITION"), Text(u"DIRECTION", 10), Text(u"DATA_TYPE", 50),
        Int(u"DATA_LENGTH"), Int(u"DATA_PRECISION"), Int(u"DATA_SCALE")},
       {u"PROCEDURE_CATALOG", u"PROCEDURE_SCHEMA", u"PROCEDURE_NAME", u"PARAMETER_NAME"}},
      {u"Procedures",
       {Text(u"PROCEDURE_CATALOG"), Text(u"PROCEDURE_SCHEMA"), Text(u"PROCEDURE_NAME"),
        Text(u"PROCEDURE_TYPE", 50)},
       {u"PROCEDURE_CATALOG", u"PROCEDURE_SCHEMA", u"PROCEDURE_NAME", u"PROCEDURE_TYPE"}},
      {u"Restrictions", {Text(u"METADATA_NAME", 50), Text(u"RESTRICTION_NAME", 50)}, {u"METADATA_NAME"}},
      {u"Tables",
       {Text(u"TABLE_CATALOG"), Text(u"TABLE_SCHEMA"), Text(u"TABLE_NAME"), Text(u"TABLE_TYPE", 50)},
       {u"TABLE_CATALOG", u"TABLE_SCHEMA", u"TABLE_NAME", u"TABLE_TYPE"}},
  };
  return kinds;
}

const TKind* FindKind(StringView name) {
  for (const TKind& kind : Kinds())
    if (SameText(kind.Name, name)) return &kind;
  return nullptr;
}

// The table that CreateFields lays out.
class TMetaDataStore : public TMemData {
 public:
  std::vector<TColumn> Columns;

 protected:
  void CreateFieldDescs() override {
    for (const TColumn& column : Columns) {
      Own<TFieldDesc> field = CreateFieldDesc();
      field->SetName(column.Name);
      field->SetActualName(column.Name);
      field->SetDataType(column.DataType);
      field->Length = static_cast<uint16_t>(column.Length);
      field->Size = RecordSetClass().GetBufferSize(column.DataType, column.Length);
      field->FieldNo = static_cast<uint16_t>(FFields->Count() + 1);
      FFields->Add(std::move(field));
    }
  }
};

}  // namespace

// --- Requests

Own<TMemData> TCRMetaData::OpenMetaData(TCRConnection* connection, TCRTransaction* transaction,
                                        const String& kind, const TStrings& restrictions) {
  FStore = New<TMetaDataStore>();
  FRecordSet = CreateResultSet();
  FRecordSet->SetProp(prFetchAll, true);
  FRecordSet->SetProp(prFlatBuffers, false);
  FRecordSet->MapRules().Enabled = false;
  FRecordSet->SetConnection(connection);
  FRecordSet->SetTransaction(transaction);
  const TMemData& rows = GetMetaData(AnsiLowerCase(Trim(kind)), restrictions);
  if (&rows == FRecordSet.get()) return std::move(FRecordSet);
  return std::move(FStore);
}

TMemData& TCRMetaData::GetMetaData(const String& kind, const TStrings& restrictions) {
  if (kind.empty() || kind == u"metadatakinds") return GetMetaDataKinds();
  if (kind == u"restrictions") return GetRestrictions(restrictions);
  throw Exception(u"Unsupported metadata kind");
}

// --- The kinds that need no server

void TCRMetaData::GetMetaDataKindsList(TStrings& list) const {
  list.Clear();
  for (const TKind& kind : Kinds()) list.Add(kind.Name);
  list.SetSorted(true);
}

void TCRMetaData::GetRestrictionNames(TStrings& list, const String& kind) const {
  list.Clear();
  if (const TKind* found = FindKind(kind))
    for (const char16_t* name : found->Restrictions) list.Add(name);
}

TMemData& TCRMetaData::GetMetaDataKinds() {
  CreateFields(u"metadatakinds");
  TStrings kinds;
  GetMetaDataKindsList(kinds);
  for (size_t i = 0; i < kinds.Count(); ++i) AppendRow({kinds[i]});
  FStore->SetToBegin();
  return *FStore;
}

TMemData& TCRMetaData::GetRestrictions(const TStrings& restrictions) {
  CreateFields(u"restrictions");
  String filter = restrictions.Value(u"METAINFO_NAME");
  if (filter.empty()) filter = restrictions.Value(u"METADATA_NAME");  // as the list of restrictions has it
  filter = AnsiLowerCase(Trim(filter));
  TStrings kinds, names;
  if (filter.empty())
    GetMetaDataKindsList(kinds);
  else
    kinds.Add(filter);
  for (size_t i = 0; i < kinds.Count(); ++i) {
    GetRestrictionNames(names, AnsiLowerCase(kinds[i]));
    for (size_t j = 0; j < names.Count(); ++j) AppendRow({kinds[i], names[j]});
  }
  FStore->SetToBegin();
  return *FStore;
}

// --- For providers

void TCRMetaData::CreateFields(StringView kind) {
  FStore->Close();
  const TKind* const found = FindKind(kind);
  Assert(found || SameText(kind, u"databases"));
  static_cast<TMetaDataStore&>(*FStore).Columns =
      found ? found->Columns : std::vector{Text(u"DATABASE_NAME")};
  FStore->InitFields();
  FStore->Open();
}

void TCRMetaData::AppendRow(const std::vector<Variant>& values) {
  RecBufHolder record(*FStore);
  FStore->InitRecord(record);
  FStore->CreateComplexFields(record, true);
  int i = 0;
  for (const Variant& value : values) {
    const TFieldDesc* const field = FStore->Fields()[i++];
    if (!value.IsClear()) FStore->PutFieldAsVariant(field, record, value);
  }
  FStore->AppendRecord(record);  // the store takes over the counts
}

void TCRMetaData::AddWhere(String& where, const String& column, const String& value, bool whenEmpty) {
  if (value.empty() && !whenEmpty) return;
  if (!where.empty()) where += u" AND ";
  where += column;
  if (value.empty())
    where += u" IS NULL";
  else
    where += u" = " + QuotedStr(FRecordSet->GetCommand().GetSQLInfo().NormalizeName(value, false, true));
}

std::vector<bool> TCRMetaData::ParseTypesList(const String& text, std::initializer_list<StringView> allowed) {
  std::vector<bool> selected(allowed.size(), Trim(text).empty());
  for (size_t begin = 0; begin < text.size();) {
    const size_t end = std::min(text.find(u',', begin), text.size());
    const String name = Trim(StringView(text).substr(begin, end - begin));
    size_t i = 0;
    for (StringView allowedName : allowed) {
      if (!name.empty() && AnsiSameText(name, allowedName)) selected[i] = true;
      ++i;
    }
    begin = end + 1;
  }
  return selected;
}

}  // namespace tervak

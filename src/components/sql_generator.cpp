#include "tervak/components/sql_generator.h"

#include <algorithm>
#include <utility>

#include "tervak/common/sql_text.h"
#include "tervak/components/dataset.h"

namespace tervak {

using T = TStatementType;

// --- What is known of the dataset

TCRRecordSet& TDASQLGenerator::RecordSet() const {
  Assert(FDataSet.RecordSet() != nullptr, "The dataset has no record set");
  return *FDataSet.RecordSet();
}

const TSQLInfo& TDASQLGenerator::SQLInfo() const { return FDataSet.GetSQLInfo(); }
bool TDASQLGenerator::QuoteNames() const { return FDataSet.Options.QuoteNames(); }
bool TDASQLGenerator::IsFullRefresh() const {
  return FDataSet.Options.FullRefresh() || FDataSet.ReadOnly() || !RecordSet().GetUpdatingTableInfo();
}

String TDASQLGenerator::TableName() const {
  return SQLInfo().NormalizeName(RecordSet().GetUpdatingTableInfo()->TableName, QuoteNames());
}

String TDASQLGenerator::ColumnName(TFieldDesc& desc, bool withTable) const {
  auto& field = static_cast<TCRFieldDesc&>(desc);
  const String& name = field.GetActualNameForSQL(SQLInfo(), QuoteNames());
  if (!withTable || !field.TableInfo || RecordSet().TablesInfo().Count() == 1) return name;
  const TCRTableInfo& table = *field.TableInfo;
  return SQLInfo().NormalizeName(table.TableAlias.empty() ? table.TableName : table.TableAlias,
                                 QuoteNames()) +
         u"." + name;
}

// The column as conditions and orders name it that are added to the dataset's query.
String TDASQLGenerator::QueryColumn(TFieldDesc& field) const {
  const bool isSet = RecordSet().NamesNoTable() && IsSetQuery(FDataSet.BaseSQL(), FDataSet.GetParserClass());
  return isSet ? ResultName(field) : ColumnName(field, true);
}

String TDASQLGenerator::ResultName(const TFieldDesc& field) const {
  return QuoteNames() ? SQLInfo().Quote(field.Name()) : SQLInfo().QuoteIfNeed(field.Name());
}

bool TDASQLGenerator::IsFieldNull(const TFieldDesc& field, bool oldValue) {
  return RecordSet().GetNull(&field, oldValue ? FOldRecBuf : FNewRecBuf);
}

// Nested tables have no fields for their elements, and long arrays only for the first ones.
static bool HasFieldsForAll(const TFieldDesc& field, const TData& data) {
  if (field.DataType() == dtTable) return false;
  return field.DataType() != dtArray ||
         data.GetFieldElements(*field.ObjectType()) >= field.ObjectType()->Size;
}

bool TDASQLGenerator::IsFieldModified(const TFieldDesc& field, uint8_t* oldBuf, uint8_t* newBuf) {
  TCRRecordSet& data = RecordSet();
  if (FDataSet.Encryption.IsEncrypting()) return static_cast<const TCRFieldDesc&>(field).EncryptedBit >= 0;
  if (field.IsBlob()) {
    // A null that was filled and emptied again; its old value lies in the copy for Cancel while it is edited.
    if (FDataSet.InCacheProcessing() && data.GetNull(&field, oldBuf) && data.GetNull(&field, newBuf))
      return false;
    // A cached change has split the blob of the record from that of its old values.
    if (FDataSet.InCacheProcessing()) return data.GetBlob(&field, oldBuf) != data.GetBlob(&field, newBuf);
    return data.GetBlob(&field, newBuf)->HasRollback();
  }
  const bool isObject = field.IsObject() && field.DataType() != dtXML;  // XML is one text
  if (isObject) {                                                       // by its attributes
    for (const TFieldDesc* child : data.Fields())
      if (child->ParentField() == &field && IsFieldModified(*child, oldBuf, newBuf)) return true;
  }
  const bool wasNull = data.GetNull(&field, oldBuf), isNull = data.GetNull(&field, newBuf);
  if (wasNull || isNull) return wasNull != isNull;
  if (isObject) {
    if (HasFieldsForAll(field, data)) return false;
    const Variant before = data.GetFieldAsVariant(&field, oldBuf),
                  now = data.GetFieldAsVariant(&field, newBuf);
    return !now.ObjectAs<TDBObject>()->HasValueOf(*before.ObjectAs<TDBObject>());
  }
  return data.CompareFields(&field, oldBuf, newBuf, vcBinary) != 0 ||
         data.GetExactValue(&field, oldBuf).Text != data.GetExactValue(&field, newBuf).Text;
}

// --- The statement

void TDASQLGenerator::Begin(T type, TDAParamsInfo& params, int index) {
  params.clear();
  FParams = &params;
  FPlaces.clear();
  FParts = {};
  FType = type;
  FIndex = index;
  FAliased = false;
}

String TDASQLGenerator::GenerateSQL(T type, TDAParamsInfo& params, bool modifiedFieldsOnly, int index) {
  TCRRecordSet& data = RecordSet();
  Begin(type, params, index);
  const TCRTableInfo* const table = data.GetUpdatingTableInfo();
  if (!table && (type == T::stInsert || type == T::stUpdate || type == T::stDelete))
    DatabaseError(u"The query names no table to write to", &FDataSet);
  if (!table && (type != T::stRefresh || data.GetKeyFieldDescs().empty())) return {};
  if (table && table->TableName.empty()) DatabaseError(u"TableInfo name must be provided", &FDataSet);
  FModifiedFieldsOnly = modifiedFieldsOnly;
  FOldRecBuf = FDataSet.GetOldRecBuf();
  FNewRecBuf = FDataSet.GetNewRecBuf();

  const bool allTables = type == T::stRefresh && IsFullRefresh() && data.TablesInfo().Count() != 1;
  const TKeyAndDataFields fields = data.GetKeyAndDataFields(allTables);
  switch (type) {
    case T::stInsert:
      GenerateInsertSQL(fields);
      break;
    case T::stUpdate:
      GenerateUpdateSQL(fields);
      break;
    case T::stDelete:
      FParts.Head = u"DELETE FROM " + TableName() + u"\r\nWHERE\r\n  ";
      GenerateConditions(fields);
      break;
    case T::stLock:
      GenerateLockSQL(fields);
      break;
    case T::stRefresh:
      GenerateRefreshSQL(fields);
      break;
    case T::stRefreshQuick:
      GenerateConditions(fields);
      FParts = {FDataSet.AddWhereCondition(FDataSet.GetFinalSQL(), FParts.Conditions), {}, {}, {}, {}, {}};
      break;
    case T::stRefreshCheckDeleted:
      GenerateCheckDeletedSQL(fields.KeyFieldDescs);
      break;
    default:
      DatabaseError(u"Bad statement type", &FDataSet);
  }
  return FParts.Head + FParts.Fields + FParts.Middle + FParts.Values + FParts.Conditions + FParts.Footer;
}

void TDASQLGenerator::GenerateInsertSQL(const TKeyAndDataFields& fields) {
  for (TFieldDesc* field : fields.DataFieldDescs)
    if (!FModifiedFieldsOnly || !IsFieldNull(*field, false) || RecordSet().GetChanged(field, FNewRecBuf))
      AddFieldToInsertSQL(*field);
  FParts.Head = u"INSERT INTO " + TableName() + u"\r\n  (";
  FParts.Middle = u")\r\nVALUES\r\n  (";
  FParts.Footer = u")";
}

void TDASQLGenerator::AddFieldToInsertSQL(TFieldDesc& field) {
  Separated(FParts.Fields) += ColumnName(field);
  AddParam(Separated(FParts.Values), field, ptInput);
}

void TDASQLGenerator::GenerateUpdateSQL(const TKeyAndDataFields& fields) {
  for (TFieldDesc* field : fields.DataFieldDescs)
    if (!FModifiedFieldsOnly || IsFieldModified(*field, FOldRecBuf, FNewRecBuf)) AddFieldToUpdateSQL(*field);
  if (FParts.Fields.empty()) return CheckNothingChanged();
  FParts.Head = u"UPDATE " + TableName() + u"\r\nSET\r\n  ";
  FParts.Middle = u"\r\nWHERE\r\n  ";
  GenerateConditions(fields);
}

// A change that no column takes up must not pass for a saved one. Values of no table, such as marks in a grid, are
// the application's own.
void TDASQLGenerator::CheckNothingChanged() {
  for (const TFieldDesc* field : RecordSet().Fields()) {
    const bool isComparable = !field->IsSharedObject() || field->IsBlob();  // cursors are not
    if (static_cast<const TCRFieldDesc*>(field)->TableInfo && field->FieldDescKind == fdkData &&
        !field->HasParent() && field->HasDataSetField && isComparable &&
        IsFieldModified(*field, FOldRecBuf, FNewRecBuf))
      DatabaseError(Format(u"Field '%s' is no column of %s that can be written", field->Name(), TableName()),
                    &FDataSet);
  }
}

void TDASQLGenerator::AddFieldToUpdateSQL(TFieldDesc& field) {
  Separated(FParts.Fields) += ColumnName(field) + u" = ";
  AddParam(FParts.Fields, field, ptInput);
}

// --- Finding the record

// A refresh looks for the record as it was sent, and a cached change was not sent yet.
bool TDASQLGenerator::LooksForOldValues() const {
  return FType != T::stRefresh || (FDataSet.CachedUpdates() && !FDataSet.InCacheProcessing());
}

// What tells the record from all others. A new one may not know yet how the server identifies it.
TFieldDescArray TDASQLGenerator::ConditionFields(const TKeyAndDataFields& fields) {
  TCRRecordSet& data = RecordSet();
  const auto isNull = [&](const TFieldDesc* field) { return IsFieldNull(*field, LooksForOldValues()); };
  TFieldDesc* const identity = data.IdentityField();
  TFieldDescArray keys = fields.KeyFieldDescs;
  if (keys.empty() && identity) keys = {identity};
  if (keys.size() == 1 && keys[0] == identity && isNull(identity)) {
    keys = data.DetectKeyFieldDescs();
    if (keys.empty() || std::ranges::any_of(keys, isNull))
      DatabaseError(Format(u"Record has no %s yet: refresh the dataset first", identity->Name()), &FDataSet);
  }
  if (keys.empty())
    for (TFieldDesc* field : fields.DataFieldDescs)
      if (!field->IsBlob()) keys.push_back(field);
  return keys;
}

void TDASQLGenerator::GenerateConditions(const TKeyAndDataFields& fields) {
  for (TFieldDesc* field : ConditionFields(fields)) AddCondition(*field);
  if (FParts.Conditions.empty()) DatabaseError(u"Key fields not found", &FDataSet);
}

void TDASQLGenerator::AddCondition(TFieldDesc& field) {
  const bool refresh = FType == T::stRefresh, oldValue = LooksForOldValues();
  String& conditions = Separated(FParts.Conditions, u" AND ");
  const bool isOfQuery = FType == T::stRefreshQuick || (refresh && IsFullRefresh());
  conditions += isOfQuery ? QueryColumn(field) : ColumnName(field);
  if (IsFieldNull(field, oldValue)) {
    conditions += u" IS NULL";
  } else {
    if (RecordSet().IsEncrypted(&field, oldValue ? FOldRecBuf : FNewRecBuf) &&
        !RecordSet().Encryptor()->Searchable)
      DatabaseError(Format(u"Field '%s' is encrypted: it identifies a record only when the encryptor is "
                           u"Searchable",
                           field.Name()),
                    &FDataSet);
    conditions += u" = ";
    AddParam(conditions, field, ptInput, oldValue);
  }
}

// --- Reading the record

void TDASQLGenerator::GenerateSelectPart(const TKeyAndDataFields& fields) {
  FAliased = true;
  FParts.Head = u"SELECT ";
  for (TFieldDesc* field : fields.DataFieldDescs.empty() ? fields.KeyFieldDescs : fields.DataFieldDescs)
    Separated(FParts.Fields) += ColumnName(*field) + u" AS " + FieldAlias(field->FieldNo - 1);
}

TFieldDesc* TDASQLGenerator::FieldOfColumn(const String& name) const {
  TFieldDescs& fields = RecordSet().Fields();
  const auto number =
      FAliased && name.starts_with(u'_') ? TryStrToInt(StringView(name).substr(1)) : std::nullopt;
  return number && *number >= 0 && *number < fields.Count() ? fields[*number] : fields.FindField(name);
}

void TDASQLGenerator::GenerateRefreshSQL(const TKeyAndDataFields& fields) {
  GenerateConditions(fields);
  if (IsFullRefresh()) {
    FParts.Head = FDataSet.AddWhereCondition(FDataSet.BaseSQL(), u"\r\n  " + FParts.Conditions);
    FParts.Conditions.clear();
    return;
  }
  GenerateSelectPart(fields);
  FParts.Middle = u" FROM " + TableName();
  const String& alias = RecordSet().GetUpdatingTableInfo()->TableAlias;
  if (!alias.empty()) FParts.Middle += u" " + SQLInfo().NormalizeName(alias, QuoteNames());
  FParts.Middle += u"\r\nWHERE\r\n  ";
}

// A column of the dataset's query under the name that its field has there.
String TDASQLGenerator::SelectColumn(TFieldDesc& field) const {
  const String column = QueryColumn(field), name = ResultName(field);
  return column == name || AnsiSameText(field.Name(), field.ActualName()) ? column : column + u" AS " + name;
}

void TDASQLGenerator::GenerateCheckDeletedSQL(const TFieldDescArray& keys) {
  String sql = FDataSet.GetFinalSQL();
  if (IsSetQuery(sql, FDataSet.GetParserClass())) sql = AsTable(sql, FDataSet.GetParserClass());
  FParts.Head = u"SELECT ";
  for (TFieldDesc* key : keys) {
    Separated(FParts.Fields) += SelectColumn(*key);
    Separated(FParts.Footer) += QueryColumn(*key);
  }
  FParts.Middle = u" FROM " + FDataSet.GetFrom(sql);
  if (const String where = FDataSet.GetWhere(sql); !where.empty()) FParts.Middle += u" WHERE " + where;
  FParts.Middle += u" ORDER BY ";
}

// --- Records in parts

// The query with an order that needs no select list: by columns in place of positions and aliases.
String TDASQLGenerator::OrderedByColumns(const String& sql) const {
  const String order = FDataSet.GetOrderBy(sql);
  const Own<TSQLParser> parser = FDataSet.GetParserClass().Make(order);
  parser->OmitComment = true;
  parser->Uppered = false;
  TFieldDescs& fields = RecordSet().Fields();
  const auto fieldAt = [&](int number) -> TFieldDesc* {
    for (TFieldDesc* field : fields)
      if (field->FieldDescKind == fdkData && !field->HasParent() && --number == 0) return field;
    return nullptr;
  };
  String columns, lexem;
  size_t copied = 0;
  int depth = 0;
  bool begins = true;  // a new item
  for (int code; (code = parser->GetNext(lexem)) != lcEnd;) {
    if (code == lxLeftBracket) ++depth;
    if (code == lxRightBracket) --depth;
    if (!std::exchange(begins, code == lxComma && depth == 0)) continue;
    const auto end = static_cast<size_t>(parser->CurrPos());
    const int next = parser->GetNextCode();
    parser->Back();
    if (next == lxDot || next == lxLeftBracket) continue;
    TFieldDesc* const field = code == lcNumber
                                  ? fieldAt(StrToIntDef(lexem, 0))
                                  : fields.FindField(SQLInfo().NormalizeName(lexem, false, true));
    if (!field || (code != lcNumber && AnsiSameText(field->Name(), field->ActualName()))) continue;
    columns.append(order, copied, end - lexem.size() - copied) += ColumnName(*field, true);
    copied = end;
  }
  return copied == 0 ? sql : FDataSet.SetOrderBy(sql, columns.append(order, copied));
}

String TDASQLGenerator::GenerateKeysSQL(const TFieldDescArray& fields) {
  FAliased = false;
  const String sql = OrderedByColumns(FDataSet.GetFinalSQL());
  if (IsSetQuery(sql, FDataSet.GetParserClass())) return {};  // the columns would no longer match
  const Own<TSQLParser> parser = FDataSet.GetParserClass().Make(sql);
  parser->OmitComment = true;
  int code = parser->GetNextCode();
  if (code == lxWITH) code = parser->ToLexem({lxSELECT});
  if (code != lxSELECT) return {};
  const auto select = static_cast<size_t>(parser->CurrPos());
  if (parser->GetNextCode() == lxDISTINCT || SameText(parser->Lexem(), u"UNIQUE"))
    DatabaseError(u"A query with DISTINCT can't be read in the SmartFetch mode", &FDataSet);
  parser->Back();
  if (parser->ToLexem({lxFROM}) != lxFROM) return {};
  const auto from = static_cast<size_t>(parser->CurrPos()) - 4;
  String columns;
  for (TFieldDesc* field : fields) Separated(columns) += SelectColumn(*field);
  return sql.substr(0, select) + u" " + columns + u" " + sql.substr(from);
}

String TDASQLGenerator::GenerateRecordsSQL(const std::vector<uint8_t*>& records, TDAParamsInfo& params) {
  Begin(T::stRefreshQuick, params, 0);
  const TKeyAndDataFields keys{RecordSet().GetKeyFieldDescs(), {}};
  String conditions;
  for (size_t i = 0; i < records.size(); ++i) {
    FParts = {};
    FIndex = static_cast<int>(i);
    FOldRecBuf = FNewRecBuf = records[i];
    GenerateConditions(keys);
    Separated(conditions, u" OR ") += u"(" + FParts.Conditions + u")";
  }
  return FDataSet.AddWhereCondition(FDataSet.GetFinalSQL(), u"(" + conditions + u")");
}

String TDASQLGenerator::GenerateStoredSQL(const std::vector<TSentRecord>& records, TDAParamsInfo& params) {
  TCRRecordSet& data = RecordSet();
  Begin(T::stDelete, params, 0);
  if (!data.GetUpdatingTableInfo()) return {};
  const TFieldDescArray keys = data.GetKeyFieldDescs();
  const TFieldDescArray columns = data.GetKeyAndDataFields(false).DataFieldDescs;
  String conditions;
  for (size_t i = 0; i < records.size(); ++i) {
    uint8_t* const record = records[i].Record;
    const String& identity = records[i].Identity;
    const auto isNull = [&](const TFieldDesc* field) { return data.GetNull(field, record); };
    const bool hasKey = !keys.empty() && std::ranges::none_of(keys, isNull);
    if (!hasKey && identity.empty()) continue;
    TFieldDescArray fields = hasKey ? keys : TFieldDescArray();
    if (!hasKey || identity.empty() || records[i].WasEdited)  // others may have the one by now
      for (TFieldDesc* field : columns)
        if (!isNull(field) && !field->IsSharedObject() && std::ranges::find(fields, field) == fields.end())
          fields.push_back(field);
    FParts = {};
    if (!identity.empty()) FParts.Conditions = IdentityCondition(identity);
    FIndex = static_cast<int>(i);
    FOldRecBuf = FNewRecBuf = record;
    for (TFieldDesc* field : fields) AddCondition(*field);
    Separated(conditions, u" OR ") += u"(" + FParts.Conditions + u")";
  }
  if (conditions.empty()) return {};
  return u"SELECT COUNT(*) FROM " + TableName() + u"\r\nWHERE\r\n  " + conditions;
}

// --- Parameters

// Statements have one parameter a name, in whatever case.
bool TDASQLGenerator::IsNameTaken(const String& name, const TDAParamInfo& param) const {
  const auto place = FPlaces.find(name);
  if (place == FPlaces.end()) return false;
  const TDAParamInfo& other = (*FParams)[place->second];
  return other.Field != param.Field || other.Old != param.Old || other.ParamType != param.ParamType;
}

void TDASQLGenerator::AddParam(String& part, TFieldDesc& field, TParamType paramType, bool oldValue) {
  TDAParamInfo param;
  param.Field = &field;
  param.Old = oldValue;
  param.ParamType = paramType;

  const bool quoteAllowed = SQLInfo().ParamQuoteAllowed();
  String base = field.Name();
  if (!quoteAllowed) std::replace(base.begin(), base.end(), u' ', u'_');
  int index = FIndex;
  if (FType == T::stRefresh && FDataSet.FindParam(base))
    index = 1;  // the dataset's own parameter is in the text, too
  if (index < 0 && !oldValue && paramType != ptOutput && !SQLInfo().IsParamNameAllowed(base)) index = 1;
  const String prefix =
      (index < 0 ? String() : u"P_" + IntToStr(index) + u"_") + (oldValue                ? u"Old_"
                                                                 : paramType == ptOutput ? u"New_"
                                                                                         : u"");
  String name = prefix + base;
  bool quote = quoteAllowed && (QuoteNames() || SQLInfo().QuotesNeeded(base));
  if (static_cast<int>(name.size()) > MaxParamNameLength() || IsNameTaken(name, param)) {
    name = prefix + IntToStr(field.FieldNo);
    while (IsNameTaken(name, param)) name += u"_";
    quote = quoteAllowed && QuoteNames();
  }
  param.ParamName = name;
  part += SQLInfo().ParamMarker();
  part += quote ? SQLInfo().Quote(name) : name;
  if (FPlaces.emplace(name, FParams->size()).second) FParams->push_back(std::move(param));
}

// --- Other statements

String TDASQLGenerator::GenerateRecCountSQL(bool useBaseSQL) {
  const String sql = useBaseSQL ? FDataSet.BaseSQL() : FDataSet.GetFinalSQL();
  if (Trim(sql).empty()) DatabaseError(u"No SQL statement provided", &FDataSet);
  return u"SELECT COUNT(*) FROM (" + sql + u")";
}

String TDASQLGenerator::GenerateTableSQL(const String& tableName, const String& orderFields) {
  String sql = u"SELECT * FROM " + SQLInfo().NormalizeName(tableName, QuoteNames()) + u"\r\n";
  const String order = Trim(orderFields);
  if (!order.empty()) sql += u"ORDER BY " + order + u"\r\n";
  return sql;
}

}  // namespace tervak

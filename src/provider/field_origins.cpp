// Which table and column a field comes from, which table is updated, and by what its rows are found.

#include <algorithm>

#include "provider/record_set.h"
#include "runtime/dataset.h"

namespace tervak {

// --- TCRFieldDesc

const String& TCRFieldDesc::GetActualNameForSQL(const TSQLInfo& sqlInfo, bool quoteNames) {
  String& name = FNameForSQL[quoteNames];
  if (name.empty()) name = quoteNames ? sqlInfo.Quote(ActualName()) : sqlInfo.QuoteIfNeed(ActualName());
  return name;
}

void TCRFieldDesc::ApplyUpdatingTable(bool setReadOnly, const TCRTableInfo* updatingTable) {
  if (FieldDescKind != fdkData) return;
  const bool isForeign = !TableInfo || TableInfo != updatingTable;
  if (setReadOnly) {
    if (FIsForeign) ReadOnly = false;
    FIsForeign = isForeign && !ReadOnly;
    if (isForeign) ReadOnly = true;
  } else {
    ReadOnly = FIsForeign = false;
    if (isForeign) Required = false;
  }
}

// --- The updating table

void TCRRecordSet::FindUpdatingTable() {
  FUpdatingTableNotInQuery = false;
  const String name = FCommand->GetSQLInfo().NormalizeName(FUpdatingTable);
  if (FTablesInfo.Count() == 0) {
    FUpdatingTableNotInQuery = !name.empty();
    FUpdatingTableIndex = name.empty() ? -1 : FTablesInfo.Add(name).Index;
    return;
  }
  if (name.empty()) {
    FUpdatingTableIndex = 0;
    return;
  }
  int index = FTablesInfo.IndexOf(name);
  if (index < 0) index = FTablesInfo.IndexByAlias(name);
  if (index < 0) throw Exception(Format(u"Wrong UpdatingTable value - table %s is unknown", name));
  FUpdatingTableIndex = index;
}

void TCRRecordSet::InitUpdatingTable() {
  if (FUpdatingTableInitialized) return;
  FindUpdatingTable();
  FillFieldsInfo();
  DetectIdentityField();
  FUpdatingTableInitialized = true;
}

void TCRRecordSet::ClearUpdatingTable() {
  FUpdatingTableInitialized = false;
  FKeyFieldDescs.reset();
  for (auto& fields : FDataFieldDescs) fields.reset();
  FUpdatingTableIndex = -1;
  FIdentityField = nullptr;
}

TCRTableInfo* TCRRecordSet::GetUpdatingTableInfo() const {
  return FUpdatingTableIndex >= 0 && FUpdatingTableIndex < FTablesInfo.Count()
             ? &FTablesInfo[FUpdatingTableIndex]
             : nullptr;
}

void TCRRecordSet::MarkUpdatingTableFields() {
  for (TFieldDesc* field : *FFields)
    static_cast<TCRFieldDesc*>(field)->ApplyUpdatingTable(FSetFieldsReadOnly, GetUpdatingTableInfo());
}

void TCRRecordSet::DetectIdentityField() {
  FIdentityField = nullptr;
  const TCRTableInfo* const table = GetUpdatingTableInfo();
  if (!table) return;
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind == fdkData && field->IsAutoIncrement &&
        static_cast<TCRFieldDesc*>(field)->TableInfo == table) {
      FIdentityField = field;
      return;
    }
}

// --- Tables and columns of fields

void TCRRecordSet::FillFieldsInfo() {
  if (SkipFillFieldsInfo() || FTablesInfo.Count() == 0) return;
  const TSQLInfo& sqlInfo = FCommand->GetSQLInfo();
  const auto normalize = [&](const String& name) { return sqlInfo.NormalizeName(name, false, true); };

  TSQLObjectsInfo tables(FTablesInfo.Count());
  for (int i = 0; i < FTablesInfo.Count(); ++i) {
    sqlInfo.SplitObjectName(FTablesInfo[i].TableName, tables[i]);
    for (String* part : {&tables[i].Name, &tables[i].Schema, &tables[i].Catalog, &tables[i].DBLink})
      *part = normalize(*part);
  }
  TCRColumnsInfo columns;
  sqlInfo.ParseColumnsInfo(FCommand->GetSQL(), columns);

  const auto findTable = [&](const String& qualifier) {
    for (int i = 0; i < FTablesInfo.Count(); ++i) {
      const TCRTableInfo& table = FTablesInfo[i];
      if (normalize(table.TableAlias.empty() ? table.TableName : table.TableAlias) == qualifier ||
          (table.TableAlias.empty() && tables[i].Name == qualifier))
        return i;
    }
    return -1;
  };
  const Own<TSQLParser> parser = FCommand->GetParserClass().Make(String());
  bool ambiguous = false;
  const TCRColumnInfo* firstStar = nullptr;
  for (TCRColumnInfo& column : columns) {
    const bool isStar = column.Name == u"*";
    if (!column.Table.empty() && !FUpdatingTableNotInQuery) column.TableIndex = findTable(column.Table);
    column.Expr = AnsiUpperCase(column.Expr);
    if (column.Alias.empty() && !isStar) column.Alias = column.Name.empty() ? column.Expr : column.Name;
    if (isStar) {
      if (column.Table.empty() || (firstStar && column.Table != firstStar->Table)) ambiguous = true;
      if (!firstStar) firstStar = &column;
    } else if (column.Table.empty() && !column.Name.empty()) {
      if (parser->IsQuasiColumn(AnsiUpperCase(column.Name)))
        column.TableIndex = 0;
      else
        ambiguous = true;
    }
  }
  const int defaultTable = !firstStar                                             ? -1
                           : firstStar->Table.empty() || FUpdatingTableNotInQuery ? 0
                                                                                  : firstStar->TableIndex;
  ambiguous = ambiguous && (FExtendedFieldsInfo || FFieldOrigins != foNone);
  if (ambiguous || FDefaultValues) FillTablesAliases(tables, columns);
  FillFieldsFromColumnsInfo(columns, ambiguous, defaultTable);
}

void TCRRecordSet::FillFieldsFromColumnsInfo(TCRColumnsInfo& columns, bool ambiguous, int defaultTable) {
  const bool ignoreCase = FCommand->GetSQLInfo().IdentCase() == icMixed;
  for (TFieldDesc* desc : *FFields) {
    if (desc->FieldDescKind != fdkData) continue;
    auto& field = static_cast<TCRFieldDesc&>(*desc);
    const auto found = std::find_if(columns.begin(), columns.end(), [&](const TCRColumnInfo& column) {
      return !column.Used && !(ambiguous && column.TableIndex == -1) &&
             (ignoreCase ? AnsiSameText(column.Alias, field.ActualName())
                         : column.Alias == field.ActualName());
    });
    if (found == columns.end()) {
      if (!ambiguous && defaultTable != -1 && !field.TableInfo) field.TableInfo = &FTablesInfo[defaultTable];
      continue;
    }
    TCRColumnInfo& column = *found;
    if (column.Name.empty()) continue;
    column.Used = true;
    if (column.TableIndex != -1)
      field.TableInfo = &FTablesInfo[column.TableIndex];
    else if (!ambiguous && column.Table.empty() && !field.TableInfo)
      field.TableInfo = &FTablesInfo[0];
    if (!column.Alias.empty()) field.SetActualName(column.Name);
    field.DefaultExpr = column.Expr;
  }
}

// --- Key and data fields

TFieldDescArray TCRRecordSet::ParseFieldNames(StringView names, bool check) {
  TFieldDescArray fields;
  for (size_t position = 0; position < names.size();) {
    const String name = FCommand->GetSQLInfo().NormalizeName(ExtractFieldName(names, position), false, true);
    if (name.empty()) continue;
    if (TFieldDesc* field = check ? FieldByName(name) : FindField(name)) fields.push_back(field);
  }
  return fields;
}

TFieldDescArray TCRRecordSet::GetKeyFieldDescs() {
  if (!FKeyFieldDescs) {
    if (!FKeyFields.empty())
      FKeyFieldDescs = ParseFieldNames(FKeyFields, true);
    else if (FIdentityField)
      FKeyFieldDescs = TFieldDescArray{FIdentityField};
    else
      FKeyFieldDescs = DetectKeyFieldDescs();
  }
  return *FKeyFieldDescs;
}

TFieldDescArray TCRRecordSet::DetectKeyFieldDescs() {
  const TCRTableInfo* const table = GetUpdatingTableInfo();
  if (!table) return {};
  Assert(static_cast<bool>(OnGetKeyList));
  return ParseFieldNames(OnGetKeyList(table->TableName), false);
}

TFieldDescArray TCRRecordSet::GetDataFieldDescs(bool allTables) {
  auto& fields = FDataFieldDescs[allTables];
  if (!fields) fields = FillDataFieldDescs(allTables);
  return *fields;
}

TFieldDescArray TCRRecordSet::FillDataFieldDescs(bool allTables) {
  TFieldDescArray fields;
  const TFieldDesc* lastRoot = nullptr;
  for (TFieldDesc* desc : *FFields) {
    if (!desc->HasDataSetField && (desc->HasParent() || desc->DataType() != dtTable)) continue;
    TFieldDesc* field = desc;
    while (field->HasParent()) field = field->ParentField();
    // The attributes of an object stand for it once.
    if (field != desc &&
        (field == lastRoot || std::find(fields.begin(), fields.end(), field) != fields.end()))
      continue;
    lastRoot = field;
    if (field->FieldDescKind == fdkData && !field->ReadOnly &&
        (allTables || static_cast<TCRFieldDesc*>(field)->TableInfo == GetUpdatingTableInfo()) &&
        field != FIdentityField)
      fields.push_back(field);
  }
  return fields;
}

TKeyAndDataFields TCRRecordSet::GetKeyAndDataFields(bool allTables) {
  return {GetKeyFieldDescs(), GetDataFieldDescs(allTables)};
}

void TCRRecordSet::DetectFirstKeyField() {
  FFirstKeyField = nullptr;
  if (FKeyFields.empty()) return;
  size_t position = 0;
  FFirstKeyField =
      FindField(FCommand->GetSQLInfo().NormalizeName(ExtractFieldName(FKeyFields, position), false, true));
}

}  // namespace tervak

// Which table and column a field comes from, which table is updated, and by what its rows are found.

#include <algorithm>

#include "tervak/provider/record_set.h"
#include "tervak/runtime/dataset.h"

namespace tervak {

// --- TCRFieldDesc

const String& TCRFieldDesc::GetActualNameForSQL(const TSQLInfo& sqlInfo, bool quoteNames) {
  String& name = FNameForSQL[quoteNames];
  if (name.empty()) name = quoteNames ? sqlInfo.Quote(ActualName()) : sqlInfo.QuoteIfNeed(ActualName());
  return name;
}

void TCRFieldDesc::ApplyUpdatingTable(bool setReadOnly, const TCRTableInfo* updatingTable) {
  if (FieldDescKind != fdkData || HasParent()) return;  // attributes follow their column
  const bool isForeign = !HasOpenOrigin && (!TableInfo || TableInfo != updatingTable);
  if (setReadOnly) {
    if (FIsForeign) ReadOnly = false;
    FIsForeign = isForeign && !ReadOnly;
    if (isForeign) ReadOnly = true;
  } else {
    if (std::exchange(FIsForeign, false)) ReadOnly = false;
    if (isForeign) Required = false;
  }
}

// --- The updating table

void TCRRecordSet::FindUpdatingTable() {
  const String name = FCommand->GetSQLInfo().NormalizeName(FUpdatingTable);
  if (FNamesNoTable) return AddUpdatingTable(name);
  if (name.empty()) {
    FUpdatingTableIndex = 0;
    return;
  }
  int index = FTablesInfo.IndexOf(name);
  if (index < 0) index = FTablesInfo.IndexByAlias(name);
  if (index < 0) throw Exception(Format(u"Wrong UpdatingTable value - table %s is unknown", name));
  FUpdatingTableIndex = index;
}

// Whose columns the fields are is the application's word: the text does not tell.
void TCRRecordSet::AddUpdatingTable(const String& name) {
  FUpdatingTableIndex = name.empty() ? -1 : 0;
  const String present = FTablesInfo.Count() > 0 ? FTablesInfo[0].TableName : String();
  if (name == present) return;
  for (TFieldDesc* desc : *FFields) {
    auto& field = static_cast<TCRFieldDesc&>(*desc);
    field.TableInfo = nullptr;
    field.HasOpenOrigin = false;
  }
  FTablesInfo.Clear();
  if (!name.empty()) FTablesInfo.Add(name);
  FAskedForOrigins = false;
  FindOrigins(nullptr);
}

void TCRRecordSet::InitUpdatingTable() {
  if (FUpdatingTableInitialized) return;
  FindUpdatingTable();
  const bool wanted = FDefaultValues || (FHasOpenOrigins && (FExtendedFieldsInfo || FFieldOrigins != foNone));
  if (wanted && !FAskedForOrigins && FTablesInfo.Count() > 0) AskForOrigins();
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

void TCRRecordSet::MarkUpdatingTableFields(bool allWritable) {
  for (TFieldDesc* field : *FFields)
    static_cast<TCRFieldDesc*>(field)->ApplyUpdatingTable(FSetFieldsReadOnly && !allWritable,
                                                          GetUpdatingTableInfo());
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
//
// The fields of a SELECT come in the order of its select list. The text tells where most of them come from.
// For the others the database is asked what columns the tables have, when somebody needs to know.

void TCRRecordSet::FindOrigins(const TCRTablesColumns* known) {
  FHasOpenOrigins = false;
  if (SkipFillFieldsInfo() || FTablesInfo.Count() == 0) return;
  std::vector<TCRFieldDesc*> fields;
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind == fdkData && !field->HasParent())
      fields.push_back(static_cast<TCRFieldDesc*>(field));
  TCRColumnsInfo columns;
  FCommand->GetSQLInfo().ParseColumnsInfo(GetQueryText(), columns);
  if (columns.empty() && FNamesNoTable) columns.push_back({u"*", {}, {}, {}});  // a cursor of a procedure

  const auto isStar = [](const TCRColumnInfo& column) { return column.Name == u"*"; };
  const auto stars = static_cast<size_t>(std::count_if(columns.begin(), columns.end(), isStar));
  const size_t others = columns.size() - stars;
  if (stars == 0 ? others != fields.size() : others > fields.size()) return;
  TFieldSpan rest(fields);
  for (const TCRColumnInfo& column : columns) {
    const int table = column.Name.empty() ? -1 : TableOfColumn(column, known);
    size_t count = 1;
    if (isStar(column) && stars == 1) {
      count = fields.size() - others;
    } else if (isStar(column)) {
      if (!known) return LeaveOpen(rest);
      if (FNamesNoTable) return MatchStar(rest, *known);
      if (table < 0) return;  // nobody knows how many columns it stands for
      count = static_cast<size_t>(
          std::ranges::count_if((*known)[static_cast<size_t>(table)], &TCRTableColumn::IsInStar));
    }
    if (count > rest.size()) return;
    const TFieldSpan shown = rest.first(count);
    rest = rest.subspan(count);
    if (column.Name.empty()) continue;  // an expression
    if (!isStar(column)) shown[0]->SetActualName(column.Name);
    if (table >= 0)
      for (TCRFieldDesc* field : shown) field->TableInfo = &FTablesInfo[table];
    else if (!column.Table.empty() && !FNamesNoTable)
      continue;  // it is no table's
    else if (!known)
      LeaveOpen(shown);
    else if (isStar(column))
      MatchStar(shown, *known);
  }
}

void TCRRecordSet::LeaveOpen(TFieldSpan fields) {
  for (TCRFieldDesc* field : fields) field->HasOpenOrigin = true;
  FHasOpenOrigins = FHasOpenOrigins || !fields.empty();
}

static const TCRTableColumn* FindColumn(const std::vector<TCRTableColumn>& columns, const String& name) {
  const auto found = std::ranges::find(columns, name, &TCRTableColumn::Name);
  return found == columns.end() ? nullptr : &*found;
}

// -1: not known, or none.
int TCRRecordSet::TableOfColumn(const TCRColumnInfo& column, const TCRTablesColumns* known) const {
  const TSQLInfo& sqlInfo = FCommand->GetSQLInfo();
  const auto normalize = [&](const String& name) { return sqlInfo.NormalizeName(name, false, true); };
  if (!column.Table.empty() && !FNamesNoTable) {
    for (int i = 0; i < FTablesInfo.Count(); ++i) {
      const TCRTableInfo& table = FTablesInfo[i];
      TSQLObjectInfo name;
      if (table.TableAlias.empty()) sqlInfo.SplitObjectName(table.TableName, name);
      if (normalize(table.TableAlias.empty() ? table.TableName : table.TableAlias) == column.Table ||
          (table.TableAlias.empty() && normalize(name.Name) == column.Table))
        return i;
    }
    return -1;
  }
  if (FTablesInfo.Count() == 1 && !FTablesInfo.HasOthers() && !FNamesNoTable) return 0;
  if (!known || column.Name == u"*") return -1;
  // Two tables only have it when a join has made one column of both.
  const auto has = [&](int table) {
    return table >= 0 && FindColumn((*known)[static_cast<size_t>(table)], column.Name);
  };
  if (has(FUpdatingTableIndex)) return FUpdatingTableIndex;
  for (int i = 0; i < FTablesInfo.Count(); ++i)
    if (has(i)) return i;
  return -1;
}

// The fields of a "*" over several tables have their columns one behind the other.
void TCRRecordSet::MatchStar(TFieldSpan fields, const TCRTablesColumns& known) {
  if (FNamesNoTable) {
    for (TCRFieldDesc* field : fields)
      if (FindColumn(known[0], field->ActualName())) field->TableInfo = &FTablesInfo[0];
    return;
  }
  struct TOrigin {
    int Table;
    String Name;
  };
  std::vector<TOrigin> columns;
  bool isWhole = !FTablesInfo.HasOthers();
  for (int i = 0; i < FTablesInfo.Count(); ++i) {
    const auto& table = known[static_cast<size_t>(i)];
    if (i == FTablesInfo.CountBeforeOthers() || table.empty()) {  // whose columns nobody knows
      isWhole = false;
      break;
    }
    for (const TCRTableColumn& column : table)
      if (column.IsInStar) columns.push_back({i, column.Name});
  }
  if (columns.size() <= fields.size() && std::equal(columns.begin(), columns.end(), fields.begin(),
                                                    [&](const TOrigin& column, const TCRFieldDesc* field) {
                                                      return field->ActualName() == column.Name;
                                                    })) {
    for (size_t i = 0; i < columns.size(); ++i) fields[i]->TableInfo = &FTablesInfo[columns[i].Table];
    return;
  }
  if (!isWhole) return;
  // NATURAL and USING show columns that are equal once, and in front.
  for (size_t i = 0; i < fields.size(); ++i) {
    const String& name = fields[i]->ActualName();
    const auto isSame = [&](const TCRFieldDesc* field) { return field->ActualName() == name; };
    const auto count = std::ranges::count_if(fields, isSame);
    const auto before = static_cast<size_t>(std::ranges::count_if(fields.first(i), isSame));
    std::vector<int> tables;
    for (const TOrigin& column : columns)
      if (column.Name == name) tables.push_back(column.Table);
    if (count == std::ssize(tables))
      fields[i]->TableInfo = &FTablesInfo[tables[before]];
    else if (count == 1 && !tables.empty())
      fields[i]->TableInfo =
          &FTablesInfo[std::ranges::count(tables, FUpdatingTableIndex) ? FUpdatingTableIndex : tables[0]];
  }
}

void TCRRecordSet::AskForOrigins() {
  const TSQLInfo& sqlInfo = FCommand->GetSQLInfo();
  TSQLObjectsInfo tables(static_cast<size_t>(FTablesInfo.Count()));
  for (size_t i = 0; i < tables.size(); ++i) {
    sqlInfo.SplitObjectName(FTablesInfo[static_cast<int>(i)].TableName, tables[i]);
    for (String* part : {&tables[i].Name, &tables[i].Schema, &tables[i].Catalog, &tables[i].DBLink})
      *part = sqlInfo.NormalizeName(*part, false, true);
  }
  TCRTablesColumns known;
  const auto ask = [&] { known = ReadTablesColumns(tables); };
  if (OnAskDatabase)
    OnAskDatabase(ask);
  else
    ask();
  known.resize(tables.size());
  const bool isHidden = FNamesNoTable && known[0].empty();  // it may have all of them
  for (TFieldDesc* desc : *FFields) {
    auto& field = static_cast<TCRFieldDesc&>(*desc);
    field.HasOpenOrigin = false;
    if (isHidden) known[0].push_back({field.ActualName(), {}});
  }
  FindOrigins(&known);
  FAskedForOrigins = FHasNewOrigins = true;
  if (FUpdatingTableIndex < 0) return;  // which comes later
  for (TFieldDesc* desc : *FFields) {
    auto& field = static_cast<TCRFieldDesc&>(*desc);
    if (field.TableInfo != GetUpdatingTableInfo()) continue;
    if (const TCRTableColumn* column =
            FindColumn(known[static_cast<size_t>(FUpdatingTableIndex)], field.ActualName()))
      field.DefaultExpr = column->Default;
  }
  DetectIdentityField();
}

void TCRRecordSet::SettleOrigins() {
  if (FHasOpenOrigins && FTablesInfo.Count() > 0) AskForOrigins();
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

TFieldDesc* TCRRecordSet::FieldOfUpdatingTable(const String& column) const {
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind == fdkData && !field->HasParent() && AnsiSameText(field->ActualName(), column) &&
        static_cast<TCRFieldDesc*>(field)->TableInfo == GetUpdatingTableInfo())
      return field;
  return nullptr;
}

TFieldDescArray TCRRecordSet::GetKeyFieldDescs() {
  SettleOrigins();
  if (!FKeyFieldDescs) {
    if (!FKeyFields.empty()) {
      FKeyFieldDescs = ParseFieldNames(FKeyFields, true);
      // Of columns with the same name, the updating table's own finds its rows.
      for (TFieldDesc*& field : *FKeyFieldDescs)
        if (static_cast<TCRFieldDesc*>(field)->TableInfo != GetUpdatingTableInfo())
          if (TFieldDesc* const own = FieldOfUpdatingTable(field->ActualName())) field = own;
    } else if (FIdentityField) {
      FKeyFieldDescs = TFieldDescArray{FIdentityField};
    } else {
      FKeyFieldDescs = DetectKeyFieldDescs();
    }
  }
  return *FKeyFieldDescs;
}

TFieldDescArray TCRRecordSet::DetectKeyFieldDescs() {
  const TCRTableInfo* const table = GetUpdatingTableInfo();
  if (!table) return {};
  Assert(static_cast<bool>(OnGetKeyList));
  TFieldDescArray keys;
  const String names = OnGetKeyList(table->TableName);
  for (size_t position = 0; position < names.size();) {
    const String name = FCommand->GetSQLInfo().NormalizeName(ExtractFieldName(names, position), false, true);
    if (name.empty()) continue;
    TFieldDesc* const field = FieldOfUpdatingTable(name);
    if (!field) return {};  // a part of a key finds other rows, too
    keys.push_back(field);
  }
  return keys;
}

TFieldDescArray TCRRecordSet::GetDataFieldDescs(bool allTables) {
  SettleOrigins();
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

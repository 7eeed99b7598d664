#include "tervak/universal/ora_sql_generator.h"

#include <algorithm>

#include "tervak/components/dataset.h"
#include "tervak/oracle/ora_data_types.h"
#include "tervak/oranet/ora_parser.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

bool TOraSQLGenerator::IsReturnedLob(const TFieldDesc& field) const {
  const TDataTypeCode type = field.DataType();
  return FIndex < 0 && (type == dtOraBlob || type == dtOraClob || type == dtWideOraClob);
}

// --- Changes

bool TOraSQLGenerator::IsFieldNull(const TFieldDesc& field, bool oldValue) {
  return &field != FSequenceField && TDASQLGenerator::IsFieldNull(field, oldValue);
}

void TOraSQLGenerator::AddFieldToInsertSQL(TFieldDesc& field) {
  if (!IsReturnedLob(field) && &field != FSequenceField) return TDASQLGenerator::AddFieldToInsertSQL(field);
  Separated(FParts.Fields) += ColumnName(field);
  String& value = Separated(FParts.Values);
  if (&field == FSequenceField) {
    value += FDataSet.Service()->KeySequence() + u".NEXTVAL";
  } else if (IsFieldNull(field, false)) {
    value += u"NULL";
  } else {
    value += field.DataType() == dtOraBlob ? u"EMPTY_BLOB()" : u"EMPTY_CLOB()";
    FWrittenLobs.push_back(&field);
  }
}

void TOraSQLGenerator::AddFieldToUpdateSQL(TFieldDesc& field) {
  if (!IsReturnedLob(field)) return TDASQLGenerator::AddFieldToUpdateSQL(field);
  String& fields = Separated(FParts.Fields);
  fields += ColumnName(field) + u"=";
  if (IsFieldNull(field, false)) {
    fields += u"NULL";
  } else {
    fields += field.DataType() == dtOraBlob ? u"EMPTY_BLOB()" : u"EMPTY_CLOB()";
    FWrittenLobs.push_back(&field);
  }
}

void TOraSQLGenerator::GenerateInsertSQL(const TKeyAndDataFields& fields) {
  const Finally done([&] { FSequenceField = nullptr; });
  const TFieldDesc* const key = RecordSet().FirstKeyField();
  if (KeyFromSequence && key && IsFieldNull(*key, false)) FSequenceField = key;

  FWrittenLobs.clear();
  TDASQLGenerator::GenerateInsertSQL(fields);
  if (FParts.Fields.empty()) {  // a record of nulls
    FModifiedFieldsOnly = false;
    TDASQLGenerator::GenerateInsertSQL(fields);
  }
  AddReturning(fields.DataFieldDescs);
}

void TOraSQLGenerator::GenerateUpdateSQL(const TKeyAndDataFields& fields) {
  FWrittenLobs.clear();
  TDASQLGenerator::GenerateUpdateSQL(fields);
  if (!FParts.Fields.empty()) AddReturning(fields.DataFieldDescs);
}

void TOraSQLGenerator::AddReturning(const TFieldDescArray& fields) {
  String columns, params;
  for (TFieldDesc* field : fields) {
    const bool isWritten = std::find(FWrittenLobs.begin(), FWrittenLobs.end(), field) != FWrittenLobs.end();
    if (!isWritten && field != FSequenceField && (!FDataSet.DMLRefresh || field->IsBlob())) continue;
    Separated(columns) += ColumnName(*field);
    // A LOB's value goes to the server, although its locator comes from there.
    AddParam(Separated(params), *field, isWritten ? ptInput : ptOutput);
  }
  // A statement that returns values does not tell the new row's ROWID by itself.
  TFieldDesc* const rowId = RecordSet().IdentityField();
  if (!columns.empty() && rowId && FType == TStatementType::stInsert && FIndex < 0) {
    columns += u", ROWID";
    AddParam(Separated(params), *rowId, ptOutput);
  }
  if (!columns.empty()) FParts.Footer += u"\r\nRETURNING\r\n  " + columns + u"\r\nINTO\r\n  " + params;
}

void TOraSQLGenerator::GenerateLockSQL(const TKeyAndDataFields& fields) {
  GenerateSelectPart(fields);
  FParts.Middle = u" FROM " + TableName() + u"\r\nWHERE\r\n  ";
  GenerateConditions(fields);
  FParts.Footer = u"\r\nFOR UPDATE NOWAIT";
}

// --- Other statements

String TOraSQLGenerator::GenerateRecCountSQL(bool useBaseSQL) {
  String sql = FDataSet.SetOrderBy(useBaseSQL ? FDataSet.BaseSQL() : FDataSet.GetFinalSQL(), {});
  TOraParser parser(sql);
  parser.OmitComment = true;
  if (parser.ToLexem(lxFOR, true) == lxFOR)
    sql.resize(static_cast<size_t>(parser.CurrPos()) - 3);  // FOR UPDATE
  return u"SELECT Count(*) FROM (\r" + sql + u"\r)";
}

String TOraSQLGenerator::GenerateTableSQL(const String& tableName, const String& orderFields) {
  String keys = FDataSet.KeyFields();
  if (keys.empty() && !FDataSet.ReadOnly()) {
    keys = FDataSet.Service()->GetDBKeyList(tableName, {});
    if (!keys.empty()) FDataSet.SetKeyFields(keys);
  }
  const bool byRowId = !FDataSet.ReadOnly() && (keys.empty() || SameText(keys, u"ROWID"));
  String sql = byRowId ? u"SELECT T.RowId, T.*\r\nFROM " : u"SELECT T.*\r\nFROM ";
  sql += SQLInfo().NormalizeName(tableName, QuoteNames()) + u" T\r\n";
  if (!orderFields.empty()) sql += u"ORDER BY " + StringReplace(orderFields, u";", u",") + u"\r\n";
  return sql;
}

}  // namespace tervak

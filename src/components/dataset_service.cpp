#include "tervak/components/dataset_service.h"

#include <algorithm>

#include "tervak/components/dataset.h"
#include "tervak/components/metadata_dataset.h"
#include "tervak/recordstore/data_set_settings.h"
#include "tervak/recordstore/xml_writer.h"
#include "tervak/runtime/format_settings.h"

namespace tervak {

TDADataSetService::TDADataSetService(TMemDataSet& dataSet)
    : TDataSetService(dataSet), FDADataSet(dynamic_cast<TCustomDADataSet&>(dataSet)) {}

void TDADataSetService::AfterConstruction() {
  TDataSetService::AfterConstruction();
  FSQLGenerator = CreateSQLGenerator();
}

void TDADataSetService::CreateDataSetUpdater() { SetUpdater(New<TDADataSetUpdater>(*this)); }

TCRRecordSet* TDADataSetService::RecordSet() const { return FDADataSet.RecordSet(); }

bool TDADataSetService::SetProp(int propId, const Variant& value) {
  if (propId != prKeySequence) return TDataSetService::SetProp(propId, value);
  FKeySequence = value.ToString();
  return true;
}

bool TDADataSetService::GetProp(int propId, Variant& value) {
  if (propId != prKeySequence) return TDataSetService::GetProp(propId, value);
  value = FKeySequence;
  return true;
}

String TDADataSetService::GetDBKeyList(const String& tableName, const String& indexName) {
  TSQLObjectInfo table;
  FDADataSet.GetSQLInfo().SplitObjectName(tableName, table);
  Made<TDAMetaData> columns;
  columns.SetConnection(FDADataSet.UsedConnection());
  columns.SetTransaction(FDADataSet.GetUsedTransaction());
  columns.SetMetaDataKind(u"IndexColumns");
  columns.Restrictions().SetText(u"table_catalog=" + table.Catalog + u"\r\ntable_schema=" +
                                 (table.Schema.empty() ? GetCurrentSchema() : table.Schema) +
                                 u"\r\ntable_name=" + table.Name + u"\r\nindex_name=" + indexName +
                                 u"\r\nunique=1");
  String keys, index;
  for (columns.Open(); !columns.Eof(); columns.Next()) {
    const String own = columns.FieldByName(u"INDEX_SCHEMA").AsString() + u"." +
                       columns.FieldByName(u"INDEX_NAME").AsString();
    if (keys.empty()) index = own;
    if (own != index) break;
    Separated(keys, u";") += columns.FieldByName(u"COLUMN_NAME").AsString();
  }
  return keys;
}

void TDADataSetService::WriteFieldXMLAttributes(TField& field, const TFieldDesc& desc, const String& name,
                                                XmlTextWriter& writer) {
  TDataSetService::WriteFieldXMLAttributes(field, desc, name, writer);
  const auto* column = dynamic_cast<const TCRFieldDesc*>(&desc);
  if (column && column->TableInfo && !column->TableInfo->TableName.empty())
    writer.WriteAttributeString(u"rs:basetable", column->TableInfo->TableName);
}

// --- Fields

void TDADataSetService::LinkFieldDescs() {
  if (RecordSet()) {
    RecordSet()->InitUpdatingTable();
    FAllWritable = IsApplicationWriting() && RecordSet()->NamesNoTable();
    RecordSet()->MarkUpdatingTableFields(FAllWritable);
    RecordSet()->TakeNewOrigins();  // the fields are about to be made after them
  }
  TDataSetService::LinkFieldDescs();
}

bool TDADataSetService::HasOwnSQL(TStatementType type) const {
  return FDADataSet.UpdateSQL(type)->Count() > 0;
}

bool TDADataSetService::IsApplicationWriting() const {
  return FDADataSet.LocalUpdate() || (FDADataSet.CachedUpdates() && FDADataSet.OnUpdateRecord) ||
         FDADataSet.UpdateObject() || HasOwnSQL(TStatementType::stInsert) ||
         HasOwnSQL(TStatementType::stUpdate);
}

void TDADataSetService::SettleOrigins() {
  TCRRecordSet* const recordSet = RecordSet();
  if (!recordSet) return;
  const bool isWriting = IsApplicationWriting(), allWritable = isWriting && recordSet->NamesNoTable();
  if (isWriting && !allWritable && !FAllWritable) return;
  if (!isWriting) recordSet->SettleOrigins();
  const bool isNew = recordSet->TakeNewOrigins();
  if (std::exchange(FAllWritable, allWritable) == allWritable && (!isNew || allWritable)) return;

  struct TFlags {
    TField* Field;
    const TFieldDesc* Desc;
    bool ReadOnly, Required;
  };
  std::vector<TFlags> before;  // what does not change stays as the application has it
  for (TField* field : FDADataSet.Fields())
    if (const TFieldDesc* const desc = field->FieldKind == fkData ? FDADataSet.GetFieldDesc(*field) : nullptr)
      before.push_back({field, desc, desc->ReadOnly, desc->Required});
  recordSet->MarkUpdatingTableFields(allWritable);
  for (const TFlags& was : before) {
    if (was.Desc->ReadOnly != was.ReadOnly) was.Field->ReadOnly = was.Desc->ReadOnly;
    if (was.Desc->Required != was.Required) was.Field->Required = was.Desc->Required;
  }
}

void TDADataSetService::ResetUpdatingTable() {
  if (RecordSet()) RecordSet()->ClearUpdatingTable();
}

void TDADataSetService::UpdatingTableChanged() {
  SetFieldsReadOnlyByUpdatingTable();
  InitUpdatingTableFields();
}

bool TDADataSetService::IsUpdateAllowed() {
  return !FDADataSet.ReadOnly() && !FDADataSet.UniDirectional() &&
         (FDADataSet.LocalUpdate() || (FDADataSet.CachedUpdates() && FDADataSet.OnUpdateRecord) ||
          FDADataSet.UpdateObject() ||
          (RecordSet() && RecordSet()->NamesNoTable() &&
           (IsApplicationWriting() || HasOwnSQL(TStatementType::stDelete))));
}

void TDADataSetService::InitUpdatingTableFields() {
  if (FDADataSet.Options.DefaultValues()) FillFieldDefaults();
}

void TDADataSetService::FillFieldDefaults() {
  for (TField* field : FDADataSet.Fields())
    if (field->FieldKind == fkData) field->DefaultExpression = GetColumnDefault(*field).Shown;
}

TDADataSetService::TColumnDefault TDADataSetService::GetColumnDefault(TField& field) const {
  const auto* const desc = dynamic_cast<TCRFieldDesc*>(FDADataSet.GetFieldDesc(field));
  if (!desc) return {};
  TColumnDefault column{desc->DefaultExpr, desc->DefaultExpr};
  if (!DataSetSettings.ConvertDefaultValues) return column;
  String& text = column.Shown;
  while (!text.empty() && text.back() <= u' ') text.pop_back();
  const String plain = DequotedStr(text);
  if (plain != text && QuotedStr(plain) == text) text = plain;
  const size_t point = dynamic_cast<TNumericField*>(&field) ? text.find(u'.') : String::npos;
  if (point != String::npos) text[point] = FormatSettings.DecimalSeparator;
  return column;
}

void TDADataSetService::InitFields() {
  TCRRecordSet* const recordSet = RecordSet();
  if (!recordSet) return;
  InitUpdatingTableFields();
  for (TField* field : FDADataSet.Fields()) {
    if (field->FieldKind != fkData) continue;
    const auto* desc = dynamic_cast<TCRFieldDesc*>(FDADataSet.GetFieldDesc(*field));
    if (!desc) continue;
    InitFieldOrigin(*field, *desc);
    if (desc->IsAutoIncrement) field->AutoGenerateValue = arAutoInc;
  }
  if (FDADataSet.DefaultFields())
    for (TField* field : GetHiddenFields()) {
      field->Visible = false;
      field->ReadOnly = true;
    }
  if (Trim(FKeySequence).empty()) {
    recordSet->ClearFirstKeyField();
    return;
  }
  recordSet->DetectFirstKeyField();
  if (const TFieldDesc* key = recordSet->FirstKeyField())
    if (TField* field = FDADataSet.GetFieldByDesc(*key)) field->Required = false;
}

void TDADataSetService::InitFieldOrigin(TField& field, const TCRFieldDesc& desc) {
  const TFieldOrigins origins = FDADataSet.Options.FieldOrigins();
  if (origins == foNone) return;
  field.Origin = desc.ActualName();
  if (!desc.TableInfo || origins == foField) return;
  const String& table =
      origins == foTableAliasAndField ? desc.TableInfo->TableAlias : desc.TableInfo->TableName;
  const String prefix = FDADataSet.GetSQLInfo().NormalizeName(table);
  if (!prefix.empty()) field.Origin = prefix + u"." + field.Origin;
}

void TDADataSetService::SetFieldsReadOnlyByUpdatingTable() {
  TCRRecordSet* const recordSet = RecordSet();
  if (!recordSet || FDADataSet.ReadOnly() || !FDADataSet.Options.SetFieldsReadOnly() || FAllWritable) return;
  recordSet->SettleOrigins();
  recordSet->MarkUpdatingTableFields();
  const TFieldDescArray writable = recordSet->GetDataFieldDescs();
  for (TField* field : FDADataSet.Fields()) {
    if (field->FieldKind != fkData) continue;
    const TFieldDesc* root = FDADataSet.GetFieldDesc(*field);
    while (root && root->ParentField()) root = root->ParentField();
    field->ReadOnly = std::find(writable.begin(), writable.end(), root) == writable.end();
  }
}

}  // namespace tervak

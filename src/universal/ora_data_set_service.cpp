#include "tervak/universal/ora_data_set_service.h"

#include "tervak/components/dataset.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_connection.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/recordstore/xml_writer.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/universal/ora_data_set_updater.h"
#include "tervak/universal/ora_sql_generator.h"

namespace tervak {

TFieldType TOraFieldTypeMap::GetFieldType(TDataTypeCode type) const {
  switch (type) {
    case dtOraBlob:
      return ftOraBlob;
    case dtOraClob:
    case dtWideOraClob:
      return ftOraClob;
    case dtSQLTimeStamp:
      return ftTimeStamp;
    case dtBFile:  // the file's bytes
      return ftBlob;
    case dtCFile:
      return ftMemo;
    case dtAnyData:
      return ftVariant;
    case dtUndefined:
    case dtXML:
      return ftUnknown;
  }
  return type >= dtLabel && type <= dtNumber ? ftUnknown : TDAFieldTypeMap::GetFieldType(type);
}

TDataTypeCode TOraFieldTypeMap::GetDataType(TFieldType type, TDataTypeCode subType) const {
  if ((type == ftString || type == ftWideString) && subType == dtXML) return dtXML;
  if (type == ftVariant && subType == dtAnyData) return dtAnyData;
  switch (type) {
    case ftOraBlob:
      return dtOraBlob;
    case ftOraClob:
      return dtOraClob;
    case ftFixedChar:
      return dtFixedChar;
    case ftFixedWideChar:
      return dtFixedWideChar;
    case ftOraTimeStamp:
      return dtTimeStamp;
    case ftObject:
      return dtObject;
    default:
      return TDAFieldTypeMap::GetDataType(type);
  }
}

const TDataSetServiceClass::Record TOraDataSetService::Class{
    "TOraDataSetService", nullptr, &MakerOf<TOraDataSetService, TDataSetService, TMemDataSet&>};

bool TOraDataSetService::SetProp(int propId, const Variant& value) {
  if (propId != prSequenceMode) return TDADataSetService::SetProp(propId, value);
  const bool atInsert = value.ToInt32() == smInsert;
  static_cast<TOraDataSetUpdater&>(*Updater()).KeyAtInsert = atInsert;
  static_cast<TOraSQLGenerator&>(SQLGenerator()).KeyFromSequence = !atInsert;
  return true;
}

void TOraDataSetService::CreateDataSetUpdater() { SetUpdater(New<TOraDataSetUpdater>(*this)); }
Own<TDASQLGenerator> TOraDataSetService::CreateSQLGenerator() { return New<TOraSQLGenerator>(DADataSet()); }

bool TOraDataSetService::IsUpdateAllowed() {
  Variant scrollable;
  if (DADataSet().Command() && DADataSet().Command()->GetProp(prScrollableCursor, scrollable) &&
      scrollable.ToBoolean())
    return false;
  if (TDADataSetService::IsUpdateAllowed()) return true;
  if (DADataSet().ReadOnly()) return false;
  for (const TField* field : DADataSet().Fields())
    if (!field->ReadOnly) return true;
  return false;
}

int TOraDataSetService::GetRecCount() {
  String sql = Trim(DADataSet().UpdateSQL(TStatementType::stRecCount)->Text());
  if (sql.empty()) sql = SQLGenerator().GenerateRecCountSQL(false);
  TCustomDADataSet& statement =
      static_cast<TOraDataSetUpdater&>(*Updater()).GetStatement(TStatementType::stRecCount);
  statement.Statement().SetSQLText(sql, false, true);
  statement.Params().AssignValues(DADataSet().Params());
  int count = 0;
  Monitored(
      DADataSet().Monitor(), TMonitorEvent::kExecute, DADataSet(), [&] { return sql; }, &DADataSet().Params(),
      u"Get RecordCount", [&] { statement.Execute(); });
  if (statement.Active() && !statement.IsEmpty()) count = statement.Fields()[0]->AsInteger();
  statement.Close();
  return count;
}

void TOraDataSetService::WriteFieldXMLType(TField& field, const TFieldDesc& desc, const String& name,
                                           XmlTextWriter& writer) {
  const TDataTypeCode type = desc.DataType();
  const bool isBytes = type == dtOraBlob || type == dtBFile;
  const bool isLong =
      isBytes || type == dtXML || type == dtOraClob || type == dtWideOraClob || type == dtCFile;
  if (!isLong && !(type >= dtTimeStamp && type <= dtNumber))
    return TDADataSetService::WriteFieldXMLType(field, desc, name, writer);
  writer.WriteAttributeString(u"dt:type", isBytes ? u"bin.hex" : u"string");
  writer.WriteAttributeString(u"dt:maxLength", isLong             ? u"2147483647"
                                               : type == dtNumber ? IntToStr(desc.Length + (desc.Scale != 0))
                                                                  : u"50");
  if (!isBytes && type != dtWideOraClob) writer.WriteAttributeString(u"rs:dbtype", u"str");
  if (isLong) writer.WriteAttributeString(u"rs:long", u"true");
  if (field.Required && !field.ReadOnly) writer.WriteAttributeString(u"rs:maybenull", u"false");
}

String TOraDataSetService::GetFieldXMLValue(TField& field, const TFieldDesc& desc) {
  const bool isBytes = desc.DataType() == dtOraBlob || desc.DataType() == dtBFile;
  return isBytes ? BinToHex(field.AsBytes()) : TDADataSetService::GetFieldXMLValue(field, desc);
}

// The rows of the next cursor that the statement has given back.
bool TOraDataSetService::OpenNext() {
  TCustomDADataSet& dataSet = DADataSet();
  if (!dataSet.Active()) {
    dataSet.Open();
    return true;
  }
  TOraCursor* const next = static_cast<TOCICommand&>(*dataSet.Command()).GetNextCursor();
  if (!next) return false;
  const Ref<TOraCursor> held(next);
  const ScopedValue suppressed(dataSet.MonitorSuppressed, true);
  dataSet.RecordSet()->SetProp(prOpenNext, true);  // closing keeps the statement
  const Finally restore([&] { dataSet.RecordSet()->SetProp(prOpenNext, false); });
  dataSet.Close();
  dataSet.SetCursor(next);
  dataSet.Open();
  return true;
}

std::vector<TField*> TOraDataSetService::GetHiddenFields() {
  Variant hide;
  std::vector<TField*> hidden;
  if (!RecordSet() || !RecordSet()->GetProp(prHideRowId, hide) || !hide.ToBoolean()) return hidden;
  for (size_t i = 0; i < DADataSet().Fields().Count(); ++i) {
    TField* field = DADataSet().Fields()[i];
    const TFieldDesc* desc = DADataSet().GetFieldDesc(*field);
    if (desc && SameText(desc->Name(), u"ROWID")) hidden.push_back(field);
  }
  return hidden;
}

String TOraDataSetService::GetCurrentSchema() {
  auto* connection = static_cast<TOCIConnection*>(DADataSet().UsedConnection()->InternalConnection());
  const TSQLInfo& names = DADataSet().GetSQLInfo();
  return names.Quote(names.UnQuote(connection->GetCachedSchema()));
}

String TOraDataSetService::GetDBKeyList(const String& tableName, const String& indexName) {
  if (!indexName.empty()) return TDADataSetService::GetDBKeyList(tableName, indexName);
  const TImplicitUse use = DADataSet().BeginUse();
  TCustomDAConnection* const connection = use.Connection();
  String keys;
  RunWithFailOver(connection, clOpen, connection->CanReconnect(), true, [&] {
    keys = static_cast<TOCIConnection*>(connection->InternalConnection())->GetDBKeyList(tableName);
  });
  return keys;
}

}  // namespace tervak

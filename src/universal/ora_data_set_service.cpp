#include "universal/ora_data_set_service.h"

#include "components/dataset.h"
#include "oracle/oci_connection.h"
#include "oracle/oci_record_set.h"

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
    case dtUndefined:
    case dtBFile:
      return ftUnknown;
  }
  return type >= dtLabel && type <= dtNumber ? ftUnknown : TDAFieldTypeMap::GetFieldType(type);
}

TDataTypeCode TOraFieldTypeMap::GetDataType(TFieldType type, TDataTypeCode) const {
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
  FSequenceMode = static_cast<TSequenceMode>(value.ToInt32());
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
  return u"\"" + connection->GetCachedSchema() + u"\"";
}

String TOraDataSetService::GetDBKeyList(const String& tableName, const String& indexName) {
  if (!indexName.empty()) return TDADataSetService::GetDBKeyList(tableName, indexName);
  const TConnectionUse use(DADataSet());
  return static_cast<TOCIConnection*>(DADataSet().UsedConnection()->InternalConnection())
      ->GetDBKeyList(tableName);
}

}  // namespace tervak

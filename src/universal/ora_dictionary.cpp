#include "tervak/universal/ora_dictionary.h"

#include "tervak/components/dataset.h"
#include "tervak/oracle/oci_connection.h"

namespace tervak {

void ForEachRow(TCustomDAConnection& connection, const String& sql,
                const std::function<void(const std::vector<String>&)>& take) {
  const Own<TCustomDADataSet> rows = connection.CreateDataSet();
  rows->SetUniDirectional(true);
  rows->SetSQL(sql);
  std::vector<String> row;
  for (rows->Open(); !rows->Eof(); rows->Next()) {
    row.clear();
    for (TField* field : rows->Fields()) row.push_back(field->AsString());
    take(row);
  }
}

void ForEachMadeColumn(TCustomDAConnection& connection, const String& owners,
                       const std::function<void(const std::vector<String>&)>& take) {
  // Columns of XMLTYPE are virtual, too: their text lies in a hidden one.
  ForEachRow(
      connection,
      u"SELECT OWNER, TABLE_NAME, COLUMN_NAME FROM SYS.ALL_TAB_COLS WHERE VIRTUAL_COLUMN = 'YES' AND "
      u"HIDDEN_COLUMN = 'NO' AND DEFAULT_LENGTH IS NOT NULL AND DATA_TYPE <> 'XMLTYPE' AND OWNER IN (" +
          owners + u")",
      take);
}

void ForEachIdentity(TCustomDAConnection& connection, const String& owners,
                     const std::function<void(const std::vector<String>&)>& take) {
  const int version = static_cast<TOCIConnection&>(*connection.InternalConnection()).GetOracleVersion();
  if (version > 0 && version < 12100) return;  // there are none, nor the view
  ForEachRow(connection,
             u"SELECT OWNER, TABLE_NAME, COLUMN_NAME FROM SYS.ALL_TAB_IDENTITY_COLS WHERE GENERATION_TYPE = "
             u"'ALWAYS' AND OWNER IN (" +
                 owners + u")",
             take);
}

String IdentitySql(const String& table, const String& column, StringView kind) {
  return u"ALTER TABLE " + table + u" MODIFY (" + column + u" " + String(kind) + u")";
}

}  // namespace tervak

#include "tervak/universal/ora_dictionary.h"

#include "tervak/components/dataset.h"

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
  const String columns = u"SELECT OWNER, TABLE_NAME, COLUMN_NAME FROM SYS.",
               ofOwners = u" AND OWNER IN (" + owners + u")";
  ForEachRow(connection,
             columns + u"ALL_TAB_COLS WHERE VIRTUAL_COLUMN = 'YES' AND HIDDEN_COLUMN = 'NO'" + ofOwners,
             take);
  try {
    ForEachRow(connection, columns + u"ALL_TAB_IDENTITY_COLS WHERE GENERATION_TYPE = 'ALWAYS'" + ofOwners,
               take);
  } catch (const EDAError& error) {
    constexpr int kNoSuchView = 942;  // before 12.1
    if (error.ErrorCode != kNoSuchView) throw;
  }
}

}  // namespace tervak

// The columns of a query's tables, as the data dictionary tells them.
#include <algorithm>
#include <map>
#include <numeric>
#include <set>

#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_sql_info.h"

namespace tervak {

namespace {

using TRow = std::vector<String>;

class TDictionaryReader {
 public:
  TDictionaryReader(TOCIConnection& connection, TSQLObjectsInfo& tables, bool defaultValues)
      : FConnection(connection), FTables(tables), FDefaultValues(defaultValues), FFound(tables.size()) {}

  TCRTablesColumns Read() {
    std::vector<size_t> wanted(FTables.size());
    std::iota(wanted.begin(), wanted.end(), 0);
    for (size_t i : wanted) InitOwner(FTables[i]);
    while (!wanted.empty()) {
      ForEachLink(wanted,
                  [&](const String& link, const std::vector<size_t>& group) { ReadColumns(link, group); });
      std::erase_if(wanted, [&](size_t i) { return !FFound[i].empty(); });
      std::vector<size_t> renamed;
      ForEachLink(wanted, [&](const String& link, const std::vector<size_t>& group) {
        FollowSynonyms(link, group, renamed);
      });
      wanted = std::move(renamed);
    }
    return std::move(FFound);
  }

 private:
  std::vector<TRow> Query(const String& sql) {
    const Own<TCRRecordSet> data = TOCIRecordSetClass::Get().Make();
    data->SetConnection(&FConnection);
    data->SetProp(prFetchAll, true);
    data->SetCommandSQL(sql);
    data->Open();
    std::vector<TRow> rows;
    RecBufHolder record(*data);
    for (data->GetNextRecord(record); !data->GetEOF(); data->GetNextRecord(record)) {
      TRow& row = rows.emplace_back();
      for (const TFieldDesc* field : data->Fields())
        row.push_back(data->GetFieldAsVariant(field, record).ToString());
    }
    return rows;
  }

  // --- Owners

  void InitOwner(TSQLObjectInfo& table) {
    if (!table.Schema.empty()) return;
    table.Schema = table.DBLink.empty() ? OracleSQLInfo().UnQuote(FConnection.GetCachedSchema())
                                        : GetLinkUser(table.DBLink);
  }

  // Whose tables a link shows: a private link goes before a public one.
  String GetLinkUser(const String& link) {
    String& user = FLinkUsers[link];
    if (!user.empty()) return user;
    const std::vector<TRow> rows =
        Query(Format(uR"(SELECT username, db_link FROM sys.all_db_links
                         WHERE owner IN (%s, 'PUBLIC') AND db_link = %s
                         ORDER BY decode(owner, 'PUBLIC', 1, 0))",
                     QuotedStr(OracleSQLInfo().UnQuote(FConnection.GetCachedSchema())), QuotedStr(link)));
    if (!rows.empty()) user = rows[0][0];
    if (user.empty() || user == u"CURRENT_USER") user = OracleSQLInfo().UnQuote(FConnection.GetCachedUser());
    return user;
  }

  // --- Dictionary queries: one for all tables behind a link

  template <class F>
  void ForEachLink(const std::vector<size_t>& tables, F&& call) {
    std::vector<String> links;
    for (size_t i : tables)
      if (std::find(links.begin(), links.end(), FTables[i].DBLink) == links.end())
        links.push_back(FTables[i].DBLink);
    for (const String& link : links) {
      std::vector<size_t> group;
      for (size_t i : tables)
        if (FTables[i].DBLink == link) group.push_back(i);
      call(link, group);
    }
  }

  void ReadColumns(const String& link, const std::vector<size_t>& group) {
    String where;
    for (size_t i : group) {
      if (!where.empty()) where += u" OR";
      where += Format(u" (table_name = %s and owner = %s)", QuotedStr(FTables[i].Name),
                      QuotedStr(FTables[i].Schema));
    }
    std::vector<TRow> rows;
    try {
      rows = Query(Format(
          u"SELECT owner, table_name, column_name, column_id%s FROM sys.all_tab_columns%s WHERE %s ORDER "
          u"BY owner, table_name, column_id",
          FDefaultValues ? u", data_default" : u"", AtLink(link), where));
    } catch (const EOraError& error) {
      if (error.IsFatalError()) throw;
      return;  // as if there were no such tables
    }
    for (TRow& row : rows)
      for (size_t i : group)
        if (row[0] == FTables[i].Schema && row[1] == FTables[i].Name)  // an invisible column has no number
          FFound[i].push_back({row[2], FDefaultValues ? row[4] : String(), !row[3].empty()});
  }

  // Tables that are synonyms get the names of what these stand for, and go into `renamed`. The others are
  // given up.
  void FollowSynonyms(const String& link, const std::vector<size_t>& group, std::vector<size_t>& renamed) {
    String where;
    for (size_t i : group) {
      const TSQLObjectInfo& table = FTables[i];
      if (!where.empty()) where += u" OR";
      where += Format(table.Synonym.empty() ? u" (synonym_name = %s AND owner IN (%s,'PUBLIC') )"
                                            : u" (synonym_name = %s AND owner = %s)",
                      QuotedStr(table.Name), QuotedStr(table.Schema));
    }
    const std::vector<TRow> rows = Query(
        Format(u"SELECT synonym_name, table_owner, table_name, db_link FROM sys.all_synonyms%s WHERE %s "
               u"ORDER BY decode(owner, 'PUBLIC', 1, 0)",
               AtLink(link), where));
    for (size_t i : group) {
      TSQLObjectInfo& table = FTables[i];
      const auto row =
          std::find_if(rows.begin(), rows.end(), [&](const TRow& r) { return r[0] == table.Name; });
      if (row == rows.end()) continue;
      if (!link.empty() && !(*row)[3].empty()) continue;  // it leads on through a further link
      if (!FSeen.insert({i, table.Schema + u"." + table.Name + u"@" + table.DBLink}).second)
        continue;  // in a circle
      table.Synonym = table.Name;
      table.Schema = (*row)[1];
      table.Name = (*row)[2];
      if (link.empty()) table.DBLink = (*row)[3];
      InitOwner(table);
      renamed.push_back(i);
    }
  }

  TOCIConnection& FConnection;
  TSQLObjectsInfo& FTables;
  const bool FDefaultValues;
  TCRTablesColumns FFound;  // none: the table is not found yet
  std::map<String, String> FLinkUsers;
  std::set<std::pair<size_t, String>> FSeen;
};

}  // namespace

TCRTablesColumns TOCIRecordSet::ReadTablesColumns(TSQLObjectsInfo& tables) {
  return TDictionaryReader(Command().Connection(), tables, FDefaultValues).Read();
}

}  // namespace tervak

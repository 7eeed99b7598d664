// Where the columns of a query come from, as the data dictionary tells it: the columns that a star stands
// for, the tables of columns without a qualifier, default values.
#include <algorithm>
#include <map>
#include <set>

#include "oracle/oci_command.h"
#include "oracle/oci_record_set.h"
#include "oracle/oci_sql_info.h"

namespace tervak {

namespace {

using TRow = std::vector<String>;

class TColumnOrigins {
 public:
  TColumnOrigins(TOCIConnection& connection, TSQLObjectsInfo& tables, int updatingTable, bool defaultValues)
      : FConnection(connection),
        FTables(tables),
        FUpdatingTable(updatingTable),
        FDefaultValues(defaultValues),
        FFound(tables.size()) {}

  // `wanted`: the tables to look for. Columns that are not to be touched are Described already.
  void Complete(TCRColumnsInfo& columns, std::vector<size_t> wanted) {
    for (size_t i : wanted) InitOwner(FTables[i]);
    for (;;) {
      std::erase_if(wanted, [&](size_t i) { return !IsNeeded(i, columns); });
      if (wanted.empty()) break;
      ForEachLink(wanted,
                  [&](const String& link, const std::vector<size_t>& group) { ReadColumns(link, group); });
      std::erase_if(wanted, [&](size_t i) { return !FFound[i].empty() || !IsNeeded(i, columns); });
      std::vector<size_t> renamed;
      ForEachLink(wanted, [&](const String& link, const std::vector<size_t>& group) {
        FollowSynonyms(link, group, renamed);
      });
      wanted = std::move(renamed);
    }
    Fill(columns);
  }

 private:
  struct TColumn {
    String Name, Default;
  };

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

  static String AtLink(const String& link) {
    return link.empty() ? String() : u"@" + OracleSQLInfo().NormalizeName(link);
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
      rows =
          Query(Format(u"SELECT owner, table_name, column_name%s FROM sys.all_tab_columns%s WHERE %s ORDER "
                       u"BY owner, table_name, column_id",
                       FDefaultValues ? u", data_default" : u"", AtLink(link), where));
    } catch (const EOraError& error) {
      if (error.IsFatalError()) throw;
      return;  // as if there were no such tables
    }
    for (TRow& row : rows)
      for (size_t i : group)
        if (row[0] == FTables[i].Schema && row[1] == FTables[i].Name)
          FFound[i].push_back({row[2], FDefaultValues ? row[3] : String()});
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

  // --- Columns

  const TColumn* Find(size_t table, const String& name) const {
    for (const TColumn& column : FFound[table])
      if (AnsiSameText(column.Name, name)) return &column;
    return nullptr;
  }
  int FindTable(const String& column) const {
    for (size_t i = 0; i < FFound.size(); ++i)
      if (Find(i, column)) return static_cast<int>(i);
    return -1;
  }

  // Whether columns of the query are still to be explained by this table.
  bool IsNeeded(size_t table, const TCRColumnsInfo& columns) const {
    const int index = static_cast<int>(table);
    return std::any_of(columns.begin(), columns.end(), [&](const TCRColumnInfo& column) {
      if (column.Described) return false;
      return column.TableIndex == index ||
             (column.TableIndex == -1 && (column.Name == u"*" || FindTable(column.Name) == -1));
    });
  }

  void Fill(TCRColumnsInfo& columns) const {
    TCRColumnsInfo result;
    for (TCRColumnInfo& column : columns) {
      const bool done = std::exchange(column.Described, true);
      const bool isStar = column.Name == u"*";
      if (!done && !isStar && column.TableIndex == -1) column.TableIndex = FindTable(column.Name);
      if (!done && !isStar && column.TableIndex == FUpdatingTable && FUpdatingTable != -1)
        if (const TColumn* found = Find(static_cast<size_t>(FUpdatingTable), column.Name); found)
          if (FDefaultValues) column.Expr = found->Default;
      result.push_back(column);
      if (done || !isStar) continue;
      for (int i = 0; i < static_cast<int>(FFound.size()); ++i) {
        if (column.TableIndex != -1 && column.TableIndex != i) continue;
        for (const TColumn& found : FFound[static_cast<size_t>(i)])
          result.push_back({.Name = found.Name,
                            .Table = column.Table,
                            .TableIndex = i,
                            .Expr = i == FUpdatingTable ? found.Default : String(),
                            .Alias = found.Name,
                            .Described = true});
      }
    }
    columns = std::move(result);
  }

  TOCIConnection& FConnection;
  TSQLObjectsInfo& FTables;
  const int FUpdatingTable;
  const bool FDefaultValues;
  std::vector<std::vector<TColumn>> FFound;  // the columns of each table; empty until it is found
  std::map<String, String> FLinkUsers;
  std::set<std::pair<size_t, String>> FSeen;
};

}  // namespace

void TOCIRecordSet::FillTablesAliases(TSQLObjectsInfo& tables, TCRColumnsInfo& columns) {
  for (TCRColumnInfo& column : columns) {
    const bool isForeign = column.TableIndex != -1 && column.TableIndex != FUpdatingTableIndex;
    column.Described = column.Name.empty() || column.Name == u"ROWID" ||
                       (column.TableIndex == -1 && !column.Table.empty() && !FUpdatingTableNotInQuery) ||
                       (isForeign && (FFieldOrigins == foNone || column.Name != u"*")) ||
                       (column.TableIndex != -1 && column.Name != u"*" && !FDefaultValues);
  }
  std::vector<size_t> wanted;
  for (size_t i = 0; i < tables.size(); ++i)
    if (FFieldOrigins != foNone || static_cast<int>(i) == FUpdatingTableIndex) wanted.push_back(i);
  TColumnOrigins(Command().Connection(), tables, FUpdatingTableIndex, FDefaultValues)
      .Complete(columns, std::move(wanted));
}

}  // namespace tervak

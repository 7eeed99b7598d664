#include "server/catalogue/dictionary.h"

#include <stdexcept>

#include "server/catalogue/dictionary_tables.h"
#include "server/language/parser.h"
#include "server/translator/sql_text.h"
#include "server/translator/translator.h"

namespace tervak::standin {

namespace {

void Exec(sqlite3* db, const std::string& sql) {
  if (sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
    throw std::runtime_error(std::string("dictionary: ") + sqlite3_errmsg(db));
}

// Replaces the rows of a table.
class TableWriter final : public CellWriter {
 public:
  TableWriter(sqlite3* db, const DictionaryTable& table) : FDb(db) {
    const std::string name = Quote(std::string("SYS.") + table.name);
    Exec(db, "DELETE FROM " + name);
    std::string places;
    for (size_t i = table.Columns().size(); i > 0; --i) Append(places, "?");
    const std::string sql = "INSERT INTO " + name + " VALUES (" + places + ")";
    if (sqlite3_prepare_v2(db, sql.c_str(), -1, &FStatement, nullptr) != SQLITE_OK) Fail();
  }
  ~TableWriter() override { sqlite3_finalize(FStatement); }
  TableWriter(const TableWriter&) = delete;
  TableWriter& operator=(const TableWriter&) = delete;

  void Row(std::initializer_list<Cell> cells) override {
    int i = 0;
    for (auto& c : cells) {
      const int size = static_cast<int>(c.text.size());
      ++i;
      if (c.null)
        sqlite3_bind_null(FStatement, i);
      else if (c.blob)
        sqlite3_bind_blob(FStatement, i, c.text.data(), size, SQLITE_TRANSIENT);
      else
        sqlite3_bind_text(FStatement, i, c.text.data(), size, SQLITE_TRANSIENT);
    }
    if (sqlite3_step(FStatement) != SQLITE_DONE) Fail();
    sqlite3_reset(FStatement);
    sqlite3_clear_bindings(FStatement);
  }

 private:
  [[noreturn]] void Fail() const {
    throw std::runtime_error(std::string("dictionary: ") + sqlite3_errmsg(FDb));
  }

  sqlite3* FDb;
  sqlite3_stmt* FStatement = nullptr;
};

// ---- views

struct View {
  std::string name, text;
};

std::vector<View> Views() {
  std::vector<View> views;
  const std::pair<const char*, const char*> own[] = {
      {"OBJECTS", "OWNER"},     {"TABLES", "OWNER"},
      {"VIEWS", "OWNER"},       {"TAB_COLUMNS", "OWNER"},
      {"CONSTRAINTS", "OWNER"}, {"CONS_COLUMNS", "OWNER"},
      {"INDEXES", "OWNER"},     {"IND_COLUMNS", "INDEX_OWNER"},
      {"SYNONYMS", "OWNER"},    {"SEQUENCES", "SEQUENCE_OWNER"},
      {"ARGUMENTS", "OWNER"},   {"SOURCE", "OWNER"},
      {"ERRORS", "OWNER"},      {"TAB_COMMENTS", "OWNER"},
      {"COL_COMMENTS", "OWNER"}};
  for (auto& [name, owner] : own)
    views.push_back({std::string("USER_") + name,
                     std::string("select * from sys.all_") + name + " where " + owner + " = user"});
  std::string nls;
  for (std::string p :
       {"NLS_LANGUAGE", "NLS_TERRITORY", "NLS_CURRENCY", "NLS_ISO_CURRENCY", "NLS_NUMERIC_CHARACTERS",
        "NLS_CALENDAR", "NLS_DATE_FORMAT", "NLS_DATE_LANGUAGE", "NLS_SORT", "NLS_TIME_FORMAT",
        "NLS_TIMESTAMP_FORMAT", "NLS_TIME_TZ_FORMAT", "NLS_TIMESTAMP_TZ_FORMAT", "NLS_DUAL_CURRENCY",
        "NLS_COMP", "NLS_LENGTH_SEMANTICS", "NLS_NCHAR_CONV_EXCP"})
    Append(nls, "select '" + p + "' parameter, nls_value('" + p + "') value from dual", " union all ");
  views.push_back({"NLS_SESSION_PARAMETERS", nls});
  views.push_back(
      {"NLS_DATABASE_PARAMETERS", nls + " union all select 'NLS_CHARACTERSET', 'AL32UTF8' from dual"
                                        " union all select 'NLS_NCHAR_CHARACTERSET', 'AL16UTF16' from dual"});
  views.push_back(
      {"V$SESSION_CONNECT_INFO",
       "select to_number(sys_context('USERENV','SID')) sid, 'AL32UTF8' client_charset from dual"});
  views.push_back({"TAB", "select table_name tname, 'TABLE' tabtype from user_tables"});
  views.push_back({"CAT", "select table_name, 'TABLE' table_type from user_tables"});
  return views;
}

struct NoNames : Names {
  Type TypeOfBind(int) const override { Raise(1008); }
};

std::vector<Column> GeneratedColumns() {
  std::vector<Column> columns = {{"ID", NumberType(10, 0)},       {"NAME", TextType(30)},
                                 {"CODE", TypeOf(Kind::Char)},    {"AMOUNT", NumberType(12, 2)},
                                 {"CREATED", TypeOf(Kind::Date)}, {"NOTE", TextType(60)},
                                 {"RATIO", NumberType()},         {"DATA", TypeOf(Kind::Raw)}};
  columns[2].type.chars = columns[7].type.chars = 8;
  for (auto& c : columns) c.type.nullable = c.name == "NOTE";
  return columns;
}

}  // namespace

void MakeDictionary(sqlite3* db, Catalogue& c) {
  int id = 100;
  auto add = [&](const std::string& name, const char* kind) {
    auto o = std::make_shared<Object>();
    o->owner = "SYS";
    o->name = name;
    o->kind = kind;
    o->id = ++id;
    o->created = o->changed = Moment::Now();
    c.Put(o);
    return o;
  };
  for (auto& t : DictionaryTables()) {
    auto o = add(t.name, "TABLE");
    o->columns = t.Columns();
    std::string columns;
    for (auto& column : o->columns) Append(columns, Quote(column.name));
    Exec(db, "CREATE TABLE " + Quote(o->Table()) + " (" + columns + ")");
  }
  add("GENERATED_ROWS", "TYPE")->columns = GeneratedColumns();
  NoNames none;
  for (auto& v : Views()) {
    auto o = add(v.name, "VIEW");
    o->text = v.text;
    Translator t(std::make_shared<Catalogue>(c), "SYS", none);
    o->columns = t.Query(*Parser(v.text).ParseSelect()).columns;
  }
}

void FillDictionary(sqlite3* db, const Catalogue& catalogue, const StandInServer::Options& options) {
  for (auto& table : DictionaryTables()) {
    if (!table.fill) continue;
    TableWriter rows(db, table);
    table.fill(catalogue, options, rows);
  }
}

}  // namespace tervak::standin

#include "server/dictionary.h"
#include "server/formats.h"
#include "server/parser.h"
#include "server/sql_text.h"
#include "server/subprograms.h"

#include <stdexcept>

#include "server/objects.h"
#include "server/translator.h"

namespace tervak::standin {

namespace {

// NAME and a letter: v text of 128, t text of 4000, n number, d date, l LONG.
struct TableDef {
  const char* name;
  const char* columns;
};
const TableDef kTables[] = {
    {"DUAL", "DUMMY 1"},
    {"ALL_OBJECTS",
     "OWNER v,OBJECT_NAME v,SUBOBJECT_NAME v,OBJECT_ID n,DATA_OBJECT_ID n,OBJECT_TYPE v,CREATED "
     "d,LAST_DDL_TIME d,TIMESTAMP v,STATUS v,TEMPORARY v,GENERATED v,SECONDARY v"},
    {"ALL_TABLES", "OWNER v,TABLE_NAME v,TABLESPACE_NAME v,STATUS v,NUM_ROWS n,TEMPORARY v"},
    {"ALL_VIEWS", "OWNER v,VIEW_NAME v,TEXT_LENGTH n,TEXT l"},
    {"ALL_TAB_COLUMNS",
     "OWNER v,TABLE_NAME v,COLUMN_NAME v,DATA_TYPE v,DATA_TYPE_MOD v,DATA_TYPE_OWNER v,DATA_LENGTH "
     "n,DATA_PRECISION n,DATA_SCALE n,NULLABLE v,COLUMN_ID n,DEFAULT_LENGTH n,DATA_DEFAULT "
     "l,CHARACTER_SET_NAME v,CHAR_COL_DECL_LENGTH n,CHAR_LENGTH n,CHAR_USED v"},
    {"ALL_CONSTRAINTS",
     "OWNER v,CONSTRAINT_NAME v,CONSTRAINT_TYPE v,TABLE_NAME v,SEARCH_CONDITION l,R_OWNER "
     "v,R_CONSTRAINT_NAME v,DELETE_RULE v,STATUS v,DEFERRABLE v,DEFERRED v,VALIDATED v,GENERATED "
     "v,INDEX_OWNER v,INDEX_NAME v"},
    {"ALL_CONS_COLUMNS", "OWNER v,CONSTRAINT_NAME v,TABLE_NAME v,COLUMN_NAME v,POSITION n"},
    {"ALL_INDEXES",
     "OWNER v,INDEX_NAME v,INDEX_TYPE v,TABLE_OWNER v,TABLE_NAME v,TABLE_TYPE v,UNIQUENESS v,STATUS v"},
    {"ALL_IND_COLUMNS",
     "INDEX_OWNER v,INDEX_NAME v,TABLE_OWNER v,TABLE_NAME v,COLUMN_NAME v,COLUMN_POSITION n,COLUMN_LENGTH "
     "n,CHAR_LENGTH n,DESCEND v"},
    {"ALL_IND_EXPRESSIONS",
     "INDEX_OWNER v,INDEX_NAME v,TABLE_OWNER v,TABLE_NAME v,COLUMN_EXPRESSION l,COLUMN_POSITION n"},
    {"ALL_SYNONYMS", "OWNER v,SYNONYM_NAME v,TABLE_OWNER v,TABLE_NAME v,DB_LINK v"},
    {"ALL_DB_LINKS", "OWNER v,DB_LINK v,USERNAME v,HOST v,CREATED d"},
    {"ALL_SEQUENCES",
     "SEQUENCE_OWNER v,SEQUENCE_NAME v,MIN_VALUE n,MAX_VALUE n,INCREMENT_BY n,CYCLE_FLAG v,ORDER_FLAG "
     "v,CACHE_SIZE n,LAST_NUMBER n"},
    {"ALL_USERS", "USERNAME v,USER_ID n,CREATED d"},
    {"ALL_ARGUMENTS",
     "OWNER v,OBJECT_NAME v,PACKAGE_NAME v,OBJECT_ID n,OVERLOAD v,ARGUMENT_NAME v,POSITION n,SEQUENCE "
     "n,DATA_LEVEL n,DATA_TYPE v,DEFAULTED v,IN_OUT v,DATA_LENGTH n,DATA_PRECISION n,DATA_SCALE n,TYPE_OWNER "
     "v,TYPE_NAME v,TYPE_SUBNAME v,TYPE_LINK v,CHARACTER_SET_NAME v"},
    {"ALL_TYPES",
     "OWNER v,TYPE_NAME v,TYPE_OID r,TYPECODE v,ATTRIBUTES n,FINAL v,SUPERTYPE_OWNER v,SUPERTYPE_NAME v"},
    {"ALL_TYPE_ATTRS",
     "OWNER v,TYPE_NAME v,ATTR_NAME v,ATTR_TYPE_MOD v,ATTR_TYPE_OWNER v,ATTR_TYPE_NAME v,LENGTH n,PRECISION "
     "n,SCALE n,CHARACTER_SET_NAME v,ATTR_NO n"},
    {"ALL_COLL_TYPES",
     "OWNER v,TYPE_NAME v,COLL_TYPE v,UPPER_BOUND n,ELEM_TYPE_MOD v,ELEM_TYPE_OWNER v,ELEM_TYPE_NAME "
     "v,LENGTH n,PRECISION n,SCALE n,CHARACTER_SET_NAME v"},
    {"ALL_SOURCE", "OWNER v,NAME v,TYPE v,LINE n,TEXT t"},
    {"ALL_ERRORS", "OWNER v,NAME v,TYPE v,SEQUENCE n,LINE n,POSITION n,TEXT t"},
    {"ALL_TAB_COMMENTS", "OWNER v,TABLE_NAME v,TABLE_TYPE v,COMMENTS t"},
    {"ALL_COL_COMMENTS", "OWNER v,TABLE_NAME v,COLUMN_NAME v,COMMENTS t"},
    {"PLAN_TABLE",
     "STATEMENT_ID v,PLAN_ID n,TIMESTAMP d,REMARKS t,OPERATION v,OPTIONS v,OBJECT_OWNER v,OBJECT_NAME v,ID "
     "n,PARENT_ID "
     "n,POSITION n,COST n,CARDINALITY n"},
    {"V$VERSION", "BANNER t"},
    {"PRODUCT_COMPONENT_VERSION", "PRODUCT v,VERSION v,STATUS v"},
};

struct ViewDef {
  const char* name;
  std::string text;
};

std::vector<ViewDef> Views() {
  std::vector<ViewDef> views;
  struct {
    const char* name;
    const char* owner;
  } const own[] = {{"OBJECTS", "OWNER"},     {"TABLES", "OWNER"},
                   {"VIEWS", "OWNER"},       {"TAB_COLUMNS", "OWNER"},
                   {"CONSTRAINTS", "OWNER"}, {"CONS_COLUMNS", "OWNER"},
                   {"INDEXES", "OWNER"},     {"IND_COLUMNS", "INDEX_OWNER"},
                   {"SYNONYMS", "OWNER"},    {"SEQUENCES", "SEQUENCE_OWNER"},
                   {"ARGUMENTS", "OWNER"},   {"SOURCE", "OWNER"},
                   {"ERRORS", "OWNER"},      {"TAB_COMMENTS", "OWNER"},
                   {"COL_COMMENTS", "OWNER"}};
  static std::vector<std::string> names;
  if (names.empty())
    for (auto& o : own) names.push_back(std::string("USER_") + o.name);
  for (size_t i = 0; i < names.size(); ++i)
    views.push_back({names[i].c_str(), std::string("select * from sys.all_") + own[i].name + " where " +
                                           own[i].owner + " = user"});
  std::string nls;
  for (auto p : {"NLS_LANGUAGE", "NLS_TERRITORY", "NLS_CURRENCY", "NLS_ISO_CURRENCY",
                 "NLS_NUMERIC_CHARACTERS", "NLS_CALENDAR", "NLS_DATE_FORMAT", "NLS_DATE_LANGUAGE", "NLS_SORT",
                 "NLS_TIME_FORMAT", "NLS_TIMESTAMP_FORMAT", "NLS_TIME_TZ_FORMAT", "NLS_TIMESTAMP_TZ_FORMAT",
                 "NLS_DUAL_CURRENCY", "NLS_COMP", "NLS_LENGTH_SEMANTICS", "NLS_NCHAR_CONV_EXCP"})
    nls += std::string(nls.empty() ? "" : " union all ") + "select '" + p + "' parameter, nls_value('" + p +
           "') value from dual";
  views.push_back({"NLS_SESSION_PARAMETERS", nls});
  views.push_back(
      {"NLS_DATABASE_PARAMETERS", nls + " union all select 'NLS_CHARACTERSET', 'AL32UTF8' from dual union "
                                        "all select 'NLS_NCHAR_CHARACTERSET', 'AL16UTF16' from dual"});
  views.push_back(
      {"V$SESSION_CONNECT_INFO",
       "select to_number(sys_context('USERENV','SID')) sid, 'AL32UTF8' client_charset from dual"});
  views.push_back({"TAB", "select table_name tname, 'TABLE' tabtype from user_tables"});
  views.push_back({"CAT", "select table_name, 'TABLE' table_type from user_tables"});
  return views;
}

std::vector<Column> Columns(const std::string& spec) {
  std::vector<Column> out;
  for (size_t at = 0; at < spec.size();) {
    size_t end = std::min(spec.find(',', at), spec.size());
    std::string one = spec.substr(at, end - at);
    size_t blank = one.find(' ');
    char code = one[blank + 1];
    Type t = code == 'n'   ? NumberType()
             : code == 'd' ? TypeOf(Kind::Date)
             : code == 'l' ? TypeOf(Kind::Long)
             : code == 'r' ? TypeOf(Kind::Raw)
                           : TextType(code == 't'   ? 4000
                                      : code == '1' ? 1
                                                    : 128);
    out.push_back({one.substr(0, blank), t, ""});
    at = end + 1;
  }
  return out;
}

void Exec(sqlite3* db, const std::string& sql) {
  if (sqlite3_exec(db, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
    throw std::runtime_error(std::string("dictionary: ") + sqlite3_errmsg(db));
}

struct NoNames : Names {
  Type TypeOfBind(int) const override { Raise(1008); }
};

struct Cell {
  std::string text;
  bool null = true;
  bool blob = false;
  Cell() = default;
  Cell(const std::string& t) : text(t), null(t.empty()) {}               // NOLINT: cells convert
  Cell(const char* t) : Cell(std::string(t)) {}                          // NOLINT
  Cell(int64_t n) : text(Decimal(n).Wire()), null(false), blob(true) {}  // NOLINT
  Cell(int n) : Cell(static_cast<int64_t>(n)) {}                         // NOLINT
  static Cell Raw(std::string bytes) {
    Cell c(bytes);
    c.blob = true;
    return c;
  }
  Cell(const Moment& m) : text(m.Date()), null(false), blob(true) {}  // NOLINT
};

class Writer {
 public:
  Writer(sqlite3* db, const std::string& table) : FDb(db) {
    Exec(db, "DELETE FROM " + Quote("SYS." + table));
    int columns = 0;
    for (auto& t : kTables)
      if (t.name == table) columns = static_cast<int>(Columns(t.columns).size());
    std::string sql = "INSERT INTO " + Quote("SYS." + table) + " VALUES (?";
    for (int i = 1; i < columns; ++i) sql += ",?";
    sqlite3_prepare_v2(db, (sql + ")").c_str(), -1, &FStatement, nullptr);
  }
  ~Writer() { sqlite3_finalize(FStatement); }
  void Row(std::initializer_list<Cell> cells) {
    int i = 0;
    for (auto& c : cells) {
      ++i;
      if (c.null)
        sqlite3_bind_null(FStatement, i);
      else if (c.blob)
        sqlite3_bind_blob(FStatement, i, c.text.data(), static_cast<int>(c.text.size()), SQLITE_TRANSIENT);
      else
        sqlite3_bind_text(FStatement, i, c.text.data(), static_cast<int>(c.text.size()), SQLITE_TRANSIENT);
    }
    if (sqlite3_step(FStatement) != SQLITE_DONE)
      throw std::runtime_error(std::string("dictionary: ") + sqlite3_errmsg(FDb));
    sqlite3_reset(FStatement);
    sqlite3_clear_bindings(FStatement);
  }

 private:
  sqlite3* FDb;
  sqlite3_stmt* FStatement = nullptr;
};

}  // namespace

void MakeDictionary(sqlite3* db, Catalogue& c) {
  int id = 100;
  auto add = [&](const char* name, const char* kind) {
    auto o = std::make_shared<Object>();
    o->owner = "SYS";
    o->name = name;
    o->kind = kind;
    o->id = ++id;
    o->created = o->changed = Moment::Now();
    c.objects[{o->owner, o->name}] = o;
    c.byId[o->id] = o;
    return o;
  };
  for (auto& t : kTables) {
    auto o = add(t.name, "TABLE");
    o->columns = Columns(t.columns);
    std::string sql = "CREATE TABLE " + Quote(o->Table()) + " (";
    for (auto& col : o->columns) sql += (&col == &o->columns[0] ? "" : ", ") + Quote(col.name);
    Exec(db, sql + ")");
  }
  Exec(db, "INSERT INTO \"SYS.DUAL\" VALUES ('X')");
  auto rows = add("GENERATED_ROWS", "TYPE");
  rows->columns = {{"ID", NumberType(10, 0), ""},       {"NAME", TextType(30), ""},
                   {"CODE", TypeOf(Kind::Char), ""},    {"AMOUNT", NumberType(12, 2), ""},
                   {"CREATED", TypeOf(Kind::Date), ""}, {"NOTE", TextType(60), ""},
                   {"RATIO", NumberType(), ""},         {"DATA", TypeOf(Kind::Raw), ""}};
  rows->columns[2].type.chars = 8;
  rows->columns[7].type.chars = 8;
  for (size_t i : {0, 1, 2, 3, 4, 6, 7}) rows->columns[i].type.nullable = false;
  NoNames none;
  for (auto& v : Views()) {
    auto o = add(v.name, "VIEW");
    o->text = v.text;
    Translator t(std::make_shared<Catalogue>(c), "SYS", none);
    o->columns = t.Query(*Parser(v.text).ParseSelect()).columns;
  }
}

void FillDictionary(sqlite3* db, const Catalogue& c, const StandInServer::Options& options) {
  {
    Writer objects(db, "ALL_OBJECTS"), tables(db, "ALL_TABLES"), views(db, "ALL_VIEWS"),
        columns(db, "ALL_TAB_COLUMNS"), constraints(db, "ALL_CONSTRAINTS"),
        consColumns(db, "ALL_CONS_COLUMNS"), indexes(db, "ALL_INDEXES"), indColumns(db, "ALL_IND_COLUMNS"),
        synonyms(db, "ALL_SYNONYMS"), sequences(db, "ALL_SEQUENCES"), arguments(db, "ALL_ARGUMENTS"),
        types(db, "ALL_TYPES"), attributes(db, "ALL_TYPE_ATTRS"), collections(db, "ALL_COLL_TYPES"),
        source(db, "ALL_SOURCE"), tabComments(db, "ALL_TAB_COMMENTS"), colComments(db, "ALL_COL_COMMENTS");
    types.Row({"SYS", "ANYDATA", Cell::Raw(TypeId(-1)), "ANYDATA", 0, "YES", {}, {}});
    types.Row({"SYS", "XMLTYPE", Cell::Raw(TypeId(0)), "XMLTYPE", 0, "YES", {}, {}});
    // Owner, name, length, precision, scale, character set of an attribute's type.
    auto described = [&](const Type& t) {
      ObjectPtr type = t.object > 0 ? c.byId.at(t.object) : nullptr;
      bool text = t.kind == Kind::Varchar || t.kind == Kind::Char || t.kind == Kind::Clob;
      bool number = t.kind == Kind::Number && t.precision;
      return std::vector<Cell>{type                                         ? type->owner
                               : t.kind == Kind::Xml || t.kind == Kind::Any ? "SYS"
                                                                            : "",
                               type                        ? type->name
                               : t.kind == Kind::Timestamp ? "TIMESTAMP"
                                                           : TypeName(t),
                               t.chars ? Cell(t.chars) : Cell(),
                               number ? Cell(t.precision) : Cell(),
                               number ? Cell(t.scale) : Cell(),
                               !text        ? ""
                               : t.national ? "NCHAR_CS"
                                            : "CHAR_CS"};
    };
    for (auto& [key, o] : c.objects) {
      if (o->kind == "TYPE" && o->owner != "SYS") {
        types.Row({o->owner, o->name, Cell::Raw(TypeId(o->id)), o->limit < 0 ? "OBJECT" : "COLLECTION",
                   o->limit < 0 ? static_cast<int>(o->columns.size()) : 0, o->final ? "YES" : "NO",
                   o->super ? c.byId.at(o->super)->owner : "", o->super ? c.byId.at(o->super)->name : ""});
        int number = 0;
        for (auto& a : o->columns) {
          auto d = described(a.type);
          if (o->limit < 0)
            attributes.Row({o->owner, o->name, a.name, a.type.kind == Kind::Ref ? "REF" : "", d[0], d[1],
                            d[2], d[3], d[4], d[5], ++number});
          else
            collections.Row({o->owner,
                             o->name,
                             o->limit ? "VARYING ARRAY" : "TABLE",
                             o->limit ? Cell(o->limit) : Cell(),
                             {},
                             d[0],
                             d[1],
                             d[2],
                             d[3],
                             d[4],
                             d[5]});
        }
      }
      bool sys = o->owner == "SYS";
      std::string kind = sys && o->name != "DUAL" && o->kind == "TABLE" ? "VIEW" : o->kind;
      objects.Row({o->owner,
                   o->name,
                   {},
                   o->id,
                   o->id,
                   kind,
                   o->created,
                   o->changed,
                   FormatMoment(o->changed, "YYYY-MM-DD:HH24:MI:SS"),
                   o->valid ? "VALID" : "INVALID",
                   "N",
                   "N",
                   "N"});
      if (kind == "TABLE") tables.Row({o->owner, o->name, "USERS", "VALID", {}, "N"});
      if (kind == "VIEW") views.Row({o->owner, o->name, static_cast<int64_t>(o->text.size()), o->text});
      if (kind == "TABLE" || kind == "VIEW") {
        tabComments.Row({o->owner, o->name, kind, o->comment});
        int position = 0;
        for (auto& col : o->columns) {
          const Type& t = col.type;
          bool text = t.kind == Kind::Varchar || t.kind == Kind::Char;
          Cell precision, scale;
          if (t.kind == Kind::Number && t.precision) precision = t.precision;
          if (t.kind == Kind::Number && t.scale != -127) scale = t.scale;
          if (t.IsStamp() || t.kind == Kind::IntervalDs) scale = t.scale;
          if (t.kind == Kind::IntervalYm || t.kind == Kind::IntervalDs) precision = t.precision;
          auto note = o->columnComments.find(col.name);
          colComments.Row({o->owner, o->name, col.name, note == o->columnComments.end() ? "" : note->second});
          columns.Row({o->owner,
                       o->name,
                       col.name,
                       TypeName(t),
                       {},
                       {},
                       text ? t.chars * (t.national ? 2 : 1) : t.Bytes(),
                       precision,
                       scale,
                       t.nullable ? "Y" : "N",
                       ++position,
                       col.defaultText.empty() ? Cell() : Cell(static_cast<int64_t>(col.defaultText.size())),
                       col.defaultText,
                       text ? (t.national ? "NCHAR_CS" : "CHAR_CS") : "",
                       text ? Cell(t.chars) : Cell(),
                       text ? t.chars : 0,
                       text ? "C" : ""});
        }
      }
      for (auto& k : o->constraints) {
        bool key = k.type == 'P' || k.type == 'U';
        constraints.Row({o->owner, k.name, std::string(1, k.type), o->name, k.condition, k.refOwner,
                         k.refName, k.type == 'R' ? (k.deleteRule.empty() ? "NO ACTION" : k.deleteRule) : "",
                         "ENABLED", "NOT DEFERRABLE", "IMMEDIATE", "VALIDATED",
                         k.generated ? "GENERATED NAME" : "USER NAME", key ? o->owner : "",
                         key ? k.name : ""});
        int position = 0;
        for (auto& col : k.columns)
          consColumns.Row({o->owner, k.name, o->name, col, k.type == 'C' ? Cell() : Cell(++position)});
        if (!key) continue;
        indexes.Row({o->owner, k.name, "NORMAL", o->owner, o->name, "TABLE", "UNIQUE", "VALID"});
        position = 0;
        for (auto& col : k.columns) {
          const Column* info = o->Find(col);
          indColumns.Row({o->owner, k.name, o->owner, o->name, col, ++position, info ? info->type.Bytes() : 0,
                          info ? info->type.chars : 0, "ASC"});
        }
      }
      if (o->kind == "INDEX") {
        indexes.Row({o->owner, o->name, "NORMAL", o->targetOwner, o->targetName, "TABLE",
                     o->unique ? "UNIQUE" : "NONUNIQUE", "VALID"});
        int position = 0;
        ObjectPtr t = c.Exact(o->targetOwner, o->targetName);
        for (auto& col : o->indexColumns) {
          const Column* info = t ? t->Find(col) : nullptr;
          indColumns.Row({o->owner, o->name, o->targetOwner, o->targetName, col, ++position,
                          info ? info->type.Bytes() : 0, info ? info->type.chars : 0, "ASC"});
        }
      }
      if (o->kind == "SYNONYM") synonyms.Row({o->owner, o->name, o->targetOwner, o->targetName, o->link});
      if (o->kind == "SEQUENCE")
        sequences.Row({o->owner, o->name, 1, int64_t{999999999999999999}, 1, "N", "N", 20, 1});
      if (o->kind == "PROCEDURE" || o->kind == "FUNCTION") {
        int line = 0;
        for (size_t at = 0; at < o->text.size();) {
          size_t end = std::min(o->text.find('\n', at), o->text.size() - 1);
          source.Row({o->owner, o->name, o->kind, ++line, o->text.substr(at, end - at + 1)});
          at = end + 1;
        }
      }
      if (o->kind == "PROCEDURE" || o->kind == "FUNCTION" || o->kind == "PACKAGE") {
        try {
          for (auto& s : SubprogramsOf(c, *o)) {
            int sequence = 0;
            for (auto& a : ArgumentsOf({s})) {
              const Type& t = a.argument.type;
              if (t.kind == Kind::Null) continue;
              ObjectPtr type = t.object > 0 ? c.byId.at(t.object) : nullptr;
              const bool sys = t.kind == Kind::Xml || t.kind == Kind::Any;
              const bool package = o->kind == "PACKAGE", number = t.kind == Kind::Number && t.precision;
              arguments.Row({o->owner,
                             s.header.name,
                             package ? o->name : "",
                             o->id,
                             s.overload ? std::to_string(s.overload) : "",
                             a.argument.name,
                             a.position,
                             ++sequence,
                             a.level,
                             t.kind == Kind::Xml        ? "OPAQUE/XMLTYPE"
                             : t.kind == Kind::Any      ? "OPAQUE/ANYDATA"
                             : type && type->limit >= 0 ? type->limit ? "VARRAY" : "TABLE"
                                                        : TypeName(t),
                             a.argument.initial ? "Y" : "N",
                             a.argument.mode == 0   ? "IN"
                             : a.argument.mode == 1 ? "OUT"
                                                    : "IN/OUT",
                             {},
                             number ? Cell(t.precision) : Cell(),
                             number ? Cell(t.scale) : Cell(),
                             type  ? type->owner
                             : sys ? "SYS"
                                   : "",
                             type                  ? type->name
                             : t.kind == Kind::Xml ? "XMLTYPE"
                             : t.kind == Kind::Any ? "ANYDATA"
                                                   : "",
                             {},
                             {},
                             t.kind != Kind::Varchar && t.kind != Kind::Char && t.kind != Kind::Clob ? ""
                             : t.national ? "NCHAR_CS"
                                          : "CHAR_CS"});
            }
          }
        } catch (const OraError&) {  // a text that does not compile
        }
      }
    }
    Writer users(db, "ALL_USERS"), version(db, "V$VERSION"), product(db, "PRODUCT_COMPONENT_VERSION");
    int id = 80;
    for (auto& u : c.users) users.Row({u, ++id, Moment{2020, 1, 1}});
    version.Row({"Oracle Database Release " + options.version + " - 64bit Production"});
    product.Row({"Oracle Database", options.version, "64bit Production"});
  }
}

}  // namespace tervak::standin

#include "server/catalogue/dictionary_tables.h"

#include <algorithm>

#include "server/catalogue/subprograms.h"
#include "server/values/formats.h"
#include "server/values/objects.h"

namespace tervak::standin {

namespace {

const Cell kNone;

// ---- what several tables tell of an object or a type

std::string KindOf(const Object& o) {
  return o.owner == "SYS" && o.name != "DUAL" && o.kind == "TABLE" ? "VIEW" : o.kind;
}
bool HasRows(const Object& o) { return o.kind == "TABLE" || o.kind == "VIEW"; }
bool IsUserType(const Object& o) { return o.kind == "TYPE" && o.owner != "SYS"; }
bool IsKey(const Constraint& k) { return k.type == 'P' || k.type == 'U'; }

Cell Or(int value) { return value ? Cell(value) : kNone; }
Cell Precision(const Type& t) {
  return IsInterval(t.kind) || (t.kind == Kind::Number && t.precision) ? Cell(t.precision) : kNone;
}
Cell Scale(const Type& t) {
  const bool number = t.kind == Kind::Number && t.scale != -127;
  return number || t.IsStamp() || t.kind == Kind::IntervalDs ? Cell(t.scale) : kNone;
}
const char* Charset(const Type& t) {
  const bool text = t.kind == Kind::Varchar || t.kind == Kind::Char || t.kind == Kind::Clob;
  return !text ? "" : t.national ? "NCHAR_CS" : "CHAR_CS";
}

// The type of an attribute, element or argument: where it comes from and what it is called.
struct TypeCells {
  TypeCells(const Catalogue& c, const Type& t) {
    ObjectPtr type = t.object > 0 ? c.ById(t.object) : nullptr;
    owner = type ? type->owner : t.kind == Kind::Xml || t.kind == Kind::Any ? "SYS" : "";
    name = type ? type->name : t.kind == Kind::Timestamp ? "TIMESTAMP" : TypeName(t);
    const bool sized = t.kind == Kind::Number && t.precision;
    if (sized) precision = t.precision, scale = t.scale;
    collection = type && type->limit >= 0 ? type->limit ? "VARRAY" : "TABLE" : "";
  }
  std::string owner, name, collection;
  Cell precision, scale;
};

// ---- rows for each object

void Objects(const Catalogue&, const Object& o, CellWriter& rows) {
  rows.Row({o.owner, o.name, kNone, o.id, o.id, KindOf(o), o.created, o.changed,
            FormatMoment(o.changed, "YYYY-MM-DD:HH24:MI:SS"), o.valid ? "VALID" : "INVALID", "N", "N", "N"});
}

void Tables(const Catalogue&, const Object& o, CellWriter& rows) {
  if (KindOf(o) == "TABLE") rows.Row({o.owner, o.name, "USERS", "VALID", kNone, "N", ""});
}

void Views(const Catalogue&, const Object& o, CellWriter& rows) {
  if (KindOf(o) == "VIEW") rows.Row({o.owner, o.name, static_cast<int64_t>(o.text.size()), o.text});
}

void TabColumns(const Catalogue&, const Object& o, CellWriter& rows) {
  if (!HasRows(o)) return;
  int position = 0;
  for (auto& c : o.columns) {
    const Type& t = c.type;
    const bool text = t.kind == Kind::Varchar || t.kind == Kind::Char;
    rows.Row({o.owner, o.name, c.name, TypeName(t), kNone, kNone,
              text ? t.chars * (t.national ? 2 : 1) : t.Bytes(), Precision(t), Scale(t),
              t.nullable ? "Y" : "N", ++position, Or(static_cast<int>(c.defaultText.size())), c.defaultText,
              text ? Charset(t) : "", text ? Cell(t.chars) : kNone, text ? t.chars : 0, text ? "C" : ""});
  }
}

void TabCols(const Catalogue&, const Object& o, CellWriter& rows) {
  if (!HasRows(o)) return;
  int segment = 0;
  for (auto& c : o.columns) {
    const bool xml = c.type.kind == Kind::Xml;
    const size_t expression = c.formula.size() + c.defaultText.size();
    rows.Row({o.owner, o.name, c.name, TypeName(c.type), Or(static_cast<int>(expression)),
              c.formula.empty() && !xml ? "NO" : "YES", "NO"});
    ++segment;
    if (!xml) continue;  // its text lies in a column of its own
    char name[20];
    snprintf(name, sizeof name, "SYS_NC%05d$", ++segment);
    rows.Row({o.owner, o.name, name, c.type.binary ? "BLOB" : "CLOB", kNone, "NO", "YES"});
  }
}

void IdentityColumns(const Catalogue&, const Object& o, CellWriter& rows) {
  for (auto& c : o.columns)
    if (c.identity != Identity::None)
      rows.Row({o.owner, o.name, c.name, c.identity == Identity::Always ? "ALWAYS" : "BY DEFAULT"});
}

void Constraints(const Catalogue&, const Object& o, CellWriter& rows) {
  for (auto& k : o.constraints) {
    const std::string rule = k.type != 'R' ? "" : k.deleteRule.empty() ? "NO ACTION" : k.deleteRule;
    rows.Row({o.owner, k.name, std::string(1, k.type), o.name, k.condition, k.refOwner, k.refName, rule,
              k.enabled ? "ENABLED" : "DISABLED", "NOT DEFERRABLE", "IMMEDIATE",
              k.validated ? "VALIDATED" : "NOT VALIDATED", k.generated ? "GENERATED NAME" : "USER NAME",
              IsKey(k) ? o.owner : "", IsKey(k) ? k.name : ""});
  }
}

void ConsColumns(const Catalogue&, const Object& o, CellWriter& rows) {
  for (auto& k : o.constraints) {
    int position = 0;
    for (auto& c : k.columns)
      rows.Row({o.owner, k.name, o.name, c, k.type == 'C' ? kNone : Cell(++position)});
  }
}

// Keys have an index of their name.
void Indexes(const Catalogue&, const Object& o, CellWriter& rows) {
  for (auto& k : o.constraints)
    if (IsKey(k)) rows.Row({o.owner, k.name, "NORMAL", o.owner, o.name, "TABLE", "UNIQUE", "VALID"});
  if (o.kind == "INDEX")
    rows.Row({o.owner, o.name, "NORMAL", o.targetOwner, o.targetName, "TABLE",
              o.unique ? "UNIQUE" : "NONUNIQUE", "VALID"});
}

void IndColumns(const Catalogue& c, const Object& o, CellWriter& rows) {
  auto add = [&](const std::string& index, const Object& table, const std::vector<std::string>& columns) {
    int position = 0;
    for (auto& name : columns) {
      const Column* column = table.Find(name);
      rows.Row({o.owner, index, table.owner, table.name, name, ++position, column ? column->type.Bytes() : 0,
                column ? column->type.chars : 0, "ASC"});
    }
  };
  for (auto& k : o.constraints)
    if (IsKey(k)) add(k.name, o, k.columns);
  if (o.kind != "INDEX") return;
  if (ObjectPtr table = c.Exact(o.targetOwner, o.targetName)) add(o.name, *table, o.indexColumns);
}

void Synonyms(const Catalogue&, const Object& o, CellWriter& rows) {
  if (o.kind == "SYNONYM") rows.Row({o.owner, o.name, o.targetOwner, o.targetName, o.link});
}

void Sequences(const Catalogue&, const Object& o, CellWriter& rows) {
  if (o.kind == "SEQUENCE") rows.Row({o.owner, o.name, 1, int64_t{999999999999999999}, 1, "N", "N", 20, 1});
}

void Arguments(const Catalogue& c, const Object& o, CellWriter& rows) {
  static constexpr const char* kModes[] = {"IN", "OUT", "IN/OUT"};
  std::vector<Subprogram> subprograms;
  try {
    subprograms = SubprogramsOf(c, o);
  } catch (const OraError&) {  // a text that does not compile
  }
  for (auto& s : subprograms) {
    int sequence = 0;
    for (auto& a : ArgumentsOf({s})) {
      const Type& t = a.argument.type;
      if (t.kind == Kind::Null) continue;
      const TypeCells type(c, t);
      const bool opaque = t.kind == Kind::Xml || t.kind == Kind::Any;
      rows.Row({o.owner,
                s.header.name,
                o.kind == "PACKAGE" || o.kind == "TYPE" ? o.name : "",
                o.id,
                s.overload ? std::to_string(s.overload) : "",
                a.argument.name,
                a.position,
                ++sequence,
                a.level,
                opaque                     ? "OPAQUE/" + type.name
                : !type.collection.empty() ? type.collection
                : t.kind == Kind::Table    ? "PL/SQL TABLE"
                : t.kind == Kind::Boolean  ? "PL/SQL BOOLEAN"
                                           : TypeName(t),
                a.argument.initial ? "Y" : "N",
                kModes[a.argument.mode],
                kNone,
                type.precision,
                type.scale,
                type.owner,
                type.owner.empty() ? "" : type.name,
                kNone,
                kNone,
                Charset(t)});
    }
  }
}

void Procedures(const Catalogue& c, const Object& o, CellWriter& rows) {
  const bool package = o.kind == "PACKAGE";
  if (package || o.kind == "PROCEDURE" || o.kind == "FUNCTION")
    rows.Row({o.owner, o.name, "", o.id, package ? 0 : 1, "", o.kind});
  if (!package) return;
  int id = 0;
  for (auto& s : SubprogramsOf(c, o))
    rows.Row(
        {o.owner, o.name, s.header.name, o.id, ++id, s.overload ? std::to_string(s.overload) : "", o.kind});
}

void Types(const Catalogue& c, const Object& o, CellWriter& rows) {
  if (!IsUserType(o)) return;
  const bool object = o.limit < 0;
  ObjectPtr super = o.super ? c.ById(o.super) : nullptr;
  rows.Row({o.owner, o.name, Cell::Raw(TypeId(o.id)), object ? "OBJECT" : "COLLECTION",
            object ? static_cast<int>(o.columns.size()) : 0, o.final ? "YES" : "NO",
            super ? super->owner : "", super ? super->name : ""});
}

const char* Modifier(const Type& type) { return type.kind == Kind::Ref ? "REF" : ""; }

void TypeAttrs(const Catalogue& c, const Object& o, CellWriter& rows) {
  if (!IsUserType(o) || o.limit >= 0) return;
  int number = 0;
  for (auto& a : o.columns) {
    const TypeCells t(c, a.type);
    rows.Row({o.owner, o.name, a.name, Modifier(a.type), t.owner, t.name, Or(a.type.chars), t.precision,
              t.scale, Charset(a.type), ++number});
  }
}

void CollTypes(const Catalogue& c, const Object& o, CellWriter& rows) {
  if (!IsUserType(o) || o.limit < 0) return;
  const Type& element = o.columns[0].type;
  const TypeCells t(c, element);
  rows.Row({o.owner, o.name, o.limit ? "VARYING ARRAY" : "TABLE", Or(o.limit), Modifier(element), t.owner,
            t.name, Or(element.chars), t.precision, t.scale, Charset(element)});
}

void Source(const Catalogue&, const Object& o, CellWriter& rows) {
  if (o.kind != "PROCEDURE" && o.kind != "FUNCTION") return;
  int line = 0;
  for (size_t at = 0; at < o.text.size();) {
    const size_t end = std::min(o.text.find('\n', at), o.text.size() - 1);
    rows.Row({o.owner, o.name, o.kind, ++line, o.text.substr(at, end - at + 1)});
    at = end + 1;
  }
}

void TabComments(const Catalogue&, const Object& o, CellWriter& rows) {
  if (HasRows(o)) rows.Row({o.owner, o.name, KindOf(o), o.comment});
}

void ColComments(const Catalogue&, const Object& o, CellWriter& rows) {
  if (!HasRows(o)) return;
  for (auto& c : o.columns) {
    auto note = o.columnComments.find(c.name);
    rows.Row({o.owner, o.name, c.name, note == o.columnComments.end() ? "" : note->second});
  }
}

// ---- whole tables

using Options = StandInServer::Options;

template <void (*fill)(const Catalogue&, const Object&, CellWriter&)>
void Each(const Catalogue& c, const Options&, CellWriter& rows) {
  for (auto& [key, o] : c.objects) fill(c, *o, rows);
}

void AllTypes(const Catalogue& c, const Options& options, CellWriter& rows) {
  rows.Row({"SYS", "ANYDATA", Cell::Raw(TypeId(-1)), "ANYDATA", 0, "YES", kNone, kNone});
  rows.Row({"SYS", "XMLTYPE", Cell::Raw(TypeId(0)), "XMLTYPE", 0, "YES", kNone, kNone});
  Each<Types>(c, options, rows);
}

void Users(const Catalogue& c, const Options&, CellWriter& rows) {
  int id = 80;
  for (auto& u : c.users) rows.Row({u, ++id, Moment{2020, 1, 1}});
}

void Version(const Catalogue&, const Options& options, CellWriter& rows) {
  rows.Row({"Oracle Database Release " + options.version + " - 64bit Production"});
}
void ProductVersion(const Catalogue&, const Options& options, CellWriter& rows) {
  rows.Row({"Oracle Database", options.version, "64bit Production"});
}

const DictionaryTable kTables[] = {
    {"DUAL", "DUMMY 1", [](auto&, auto&, CellWriter& rows) { rows.Row({"X"}); }},
    {"ALL_OBJECTS",
     "OWNER v,OBJECT_NAME v,SUBOBJECT_NAME v,OBJECT_ID n,DATA_OBJECT_ID n,OBJECT_TYPE v,CREATED d,"
     "LAST_DDL_TIME d,TIMESTAMP v,STATUS v,TEMPORARY v,GENERATED v,SECONDARY v",
     Each<Objects>},
    {"ALL_TABLES", "OWNER v,TABLE_NAME v,TABLESPACE_NAME v,STATUS v,NUM_ROWS n,TEMPORARY v,IOT_TYPE v",
     Each<Tables>},
    {"ALL_VIEWS", "OWNER v,VIEW_NAME v,TEXT_LENGTH n,TEXT l", Each<Views>},
    {"ALL_TAB_COLUMNS",
     "OWNER v,TABLE_NAME v,COLUMN_NAME v,DATA_TYPE v,DATA_TYPE_MOD v,DATA_TYPE_OWNER v,DATA_LENGTH n,"
     "DATA_PRECISION n,DATA_SCALE n,NULLABLE v,COLUMN_ID n,DEFAULT_LENGTH n,DATA_DEFAULT l,"
     "CHARACTER_SET_NAME v,CHAR_COL_DECL_LENGTH n,CHAR_LENGTH n,CHAR_USED v",
     Each<TabColumns>},
    {"ALL_TAB_COLS",
     "OWNER v,TABLE_NAME v,COLUMN_NAME v,DATA_TYPE v,DEFAULT_LENGTH n,VIRTUAL_COLUMN v,HIDDEN_COLUMN v",
     Each<TabCols>},
    {"ALL_TAB_IDENTITY_COLS", "OWNER v,TABLE_NAME v,COLUMN_NAME v,GENERATION_TYPE v", Each<IdentityColumns>},
    {"ALL_CONSTRAINTS",
     "OWNER v,CONSTRAINT_NAME v,CONSTRAINT_TYPE v,TABLE_NAME v,SEARCH_CONDITION l,R_OWNER v,"
     "R_CONSTRAINT_NAME v,DELETE_RULE v,STATUS v,DEFERRABLE v,DEFERRED v,VALIDATED v,GENERATED v,"
     "INDEX_OWNER v,INDEX_NAME v",
     Each<Constraints>},
    {"ALL_CONS_COLUMNS", "OWNER v,CONSTRAINT_NAME v,TABLE_NAME v,COLUMN_NAME v,POSITION n",
     Each<ConsColumns>},
    {"ALL_INDEXES",
     "OWNER v,INDEX_NAME v,INDEX_TYPE v,TABLE_OWNER v,TABLE_NAME v,TABLE_TYPE v,UNIQUENESS v,STATUS v",
     Each<Indexes>},
    {"ALL_IND_COLUMNS",
     "INDEX_OWNER v,INDEX_NAME v,TABLE_OWNER v,TABLE_NAME v,COLUMN_NAME v,COLUMN_POSITION n,COLUMN_LENGTH n,"
     "CHAR_LENGTH n,DESCEND v",
     Each<IndColumns>},
    {"ALL_IND_EXPRESSIONS",
     "INDEX_OWNER v,INDEX_NAME v,TABLE_OWNER v,TABLE_NAME v,COLUMN_EXPRESSION l,COLUMN_POSITION n"},
    {"ALL_SYNONYMS", "OWNER v,SYNONYM_NAME v,TABLE_OWNER v,TABLE_NAME v,DB_LINK v", Each<Synonyms>},
    {"ALL_DB_LINKS", "OWNER v,DB_LINK v,USERNAME v,HOST v,CREATED d"},
    {"ALL_SEQUENCES",
     "SEQUENCE_OWNER v,SEQUENCE_NAME v,MIN_VALUE n,MAX_VALUE n,INCREMENT_BY n,CYCLE_FLAG v,ORDER_FLAG v,"
     "CACHE_SIZE n,LAST_NUMBER n",
     Each<Sequences>},
    {"ALL_USERS", "USERNAME v,USER_ID n,CREATED d", Users},
    {"ALL_ARGUMENTS",
     "OWNER v,OBJECT_NAME v,PACKAGE_NAME v,OBJECT_ID n,OVERLOAD v,ARGUMENT_NAME v,POSITION n,SEQUENCE n,"
     "DATA_LEVEL n,DATA_TYPE v,DEFAULTED v,IN_OUT v,DATA_LENGTH n,DATA_PRECISION n,DATA_SCALE n,TYPE_OWNER v,"
     "TYPE_NAME v,TYPE_SUBNAME v,TYPE_LINK v,CHARACTER_SET_NAME v",
     Each<Arguments>},
    {"ALL_PROCEDURES",
     "OWNER v,OBJECT_NAME v,PROCEDURE_NAME v,OBJECT_ID n,SUBPROGRAM_ID n,OVERLOAD v,OBJECT_TYPE v",
     Each<Procedures>},
    {"ALL_TYPES",
     "OWNER v,TYPE_NAME v,TYPE_OID r,TYPECODE v,ATTRIBUTES n,FINAL v,SUPERTYPE_OWNER v,SUPERTYPE_NAME v",
     AllTypes},
    {"ALL_TYPE_ATTRS",
     "OWNER v,TYPE_NAME v,ATTR_NAME v,ATTR_TYPE_MOD v,ATTR_TYPE_OWNER v,ATTR_TYPE_NAME v,LENGTH n,PRECISION "
     "n,"
     "SCALE n,CHARACTER_SET_NAME v,ATTR_NO n",
     Each<TypeAttrs>},
    {"ALL_COLL_TYPES",
     "OWNER v,TYPE_NAME v,COLL_TYPE v,UPPER_BOUND n,ELEM_TYPE_MOD v,ELEM_TYPE_OWNER v,ELEM_TYPE_NAME v,"
     "LENGTH n,PRECISION n,SCALE n,CHARACTER_SET_NAME v",
     Each<CollTypes>},
    {"ALL_SOURCE", "OWNER v,NAME v,TYPE v,LINE n,TEXT t", Each<Source>},
    {"ALL_ERRORS", "OWNER v,NAME v,TYPE v,SEQUENCE n,LINE n,POSITION n,TEXT t"},
    {"ALL_TRIGGERS", "OWNER v,TRIGGER_NAME v,TABLE_OWNER v,TABLE_NAME v,TRIGGER_BODY l"},
    {"ALL_TAB_COMMENTS", "OWNER v,TABLE_NAME v,TABLE_TYPE v,COMMENTS t", Each<TabComments>},
    {"ALL_COL_COMMENTS", "OWNER v,TABLE_NAME v,COLUMN_NAME v,COMMENTS t", Each<ColComments>},
    {"PLAN_TABLE",
     "STATEMENT_ID v,PLAN_ID n,TIMESTAMP d,REMARKS t,OPERATION v,OPTIONS v,OBJECT_OWNER v,OBJECT_NAME v,ID n,"
     "PARENT_ID n,POSITION n,COST n,CARDINALITY n"},
    {"V$VERSION", "BANNER t", Version},
    {"PRODUCT_COMPONENT_VERSION", "PRODUCT v,VERSION v,STATUS v", ProductVersion}};

Type TypeOfLetter(char letter) {
  switch (letter) {
    case 'n':
      return NumberType();
    case 'd':
      return TypeOf(Kind::Date);
    case 'l':
      return TypeOf(Kind::Long);
    case 'r':
      return TypeOf(Kind::Raw);
    default:
      return TextType(letter == 't' ? 4000 : letter == '1' ? 1 : 128);
  }
}

}  // namespace

std::span<const DictionaryTable> DictionaryTables() { return kTables; }

std::vector<Column> DictionaryTable::Columns() const {
  std::vector<Column> all;
  std::string_view rest = columns;
  while (!rest.empty()) {
    const std::string_view one = rest.substr(0, rest.find(','));
    const size_t blank = one.find(' ');
    all.push_back({std::string(one.substr(0, blank)), TypeOfLetter(one[blank + 1])});
    rest.remove_prefix(std::min(rest.size(), one.size() + 1));
  }
  return all;
}

}  // namespace tervak::standin

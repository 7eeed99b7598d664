// CREATE and DROP TABLE: columns, constraints and the tables of SQLite behind them.
#include <algorithm>

#include "server/catalogue/ddl.h"
#include "server/translator/sql_text.h"

namespace tervak::standin {

static std::string List(const std::vector<std::string>& names) {
  std::string out;
  for (auto& n : names) Append(out, Quote(n));
  return out;
}

void Ddl::CreateTable() {
  auto t = Make("TABLE");
  if (FParser.Accept("OF")) {  // a table of objects
    const int at = FParser.Peek().position;
    ObjectPtr type = Existing();
    if (type->kind != "TYPE" || type->owner == "SYS" || type->limit >= 0) Raise(902, at);
    t->rowType = type->id;
    t->columns = type->columns;
  }
  if (FParser.Is("("))
    Items([&] {
      if (!ParseConstraint(*t, "")) ParseColumn(*t);
    });
  TableOptions(*t);
  if (FParser.Accept("AS")) return TableOfQuery(t);
  if (t->columns.empty()) FParser.Fail(906);
  CreateStorage(*t, t->Table());
  FNext->Put(t);
}

// Storage, ON COMMIT and the like are skipped; of XMLTYPE columns it counts whether they are binary.
void Ddl::TableOptions(Object& t) {
  while (!FParser.AtEnd() && !FParser.Is("AS")) {
    if (FParser.Is(";")) FParser.Fail(911);
    if (FParser.Accept("XMLTYPE")) {  // XMLTYPE [COLUMN] c STORE AS BINARY XML
      FParser.Accept("COLUMN");
      const std::string name = FParser.Identifier();
      FParser.Expect("STORE AS");
      for (auto& c : t.columns)
        if (c.name == name) c.type.binary = FParser.Is("BINARY");
    }
    FParser.Take();
  }
}

void Ddl::TableOfQuery(const std::shared_ptr<Object>& t) {
  SelectPtr query = FParser.ParseSelect();
  FParser.ExpectEnd();
  NoBinds none;
  const Translated rows = Translator(FNext, FEngine.schema, none).Query(*query);
  for (auto& c : rows.columns) {
    if (c.type.kind == Kind::Null) throw OraError(1723, "zero-length columns are not allowed");
    t->columns.push_back({c.name, c.type});
  }
  CreateStorage(*t, t->Table());
  FNext->Put(t);
  FEngine.Exec("INSERT INTO " + Quote(t->Table()) + " " + rows.sql);
}

// ---- columns

Type Ddl::ColumnType() {
  const int at = FParser.Peek().position;
  std::string name;
  bool row = false;
  Type t = FParser.ParseType(&name, &row);
  if (!name.empty() && !FNext->Resolve(name, FEngine.schema, t)) Raise(902, at);
  return t;
}

void Ddl::ParseColumn(Object& table) {
  const int at = FParser.Peek().position;
  const std::string name = FParser.Identifier(904);
  if (table.Find(name)) Raise(957, at);
  FinishColumn(table, name);
}

// The type and what follows it.
void Ddl::FinishColumn(Object& table, const std::string& name) {
  const int at = FParser.Peek().position;
  const Type type = ColumnType();
  if (type.kind == Kind::Cursor) Raise(902, at);
  if (type.kind == Kind::Varchar && type.chars > 4000) Raise(910, at);
  table.columns.push_back({name, type});
  for (;;)
    if (FParser.Accept("DEFAULT"))
      table.columns.back().defaultText = FParser.ParseExprText();
    else if (!ParseGenerated(table, name) && !ParseConstraint(table, name))
      return;
}

bool Ddl::ParseGenerated(Object& table, const std::string& name) {
  const bool isAlways = FParser.Accept("GENERATED ALWAYS");
  if (!isAlways && !FParser.Is("AS")) return false;
  FParser.Expect("AS");
  Column& column = table.columns.back();
  if (FParser.Accept("IDENTITY")) {
    const auto numbers = NewObject(table.owner, "ISEQ$$_" + table.name + "_" + name, "SEQUENCE");
    FEngine.database().SetSequence(numbers->Table(), 1, 1);
    FNext->Put(numbers);
    column.defaultText = Quote(numbers->owner) + "." + Quote(numbers->name) + ".NEXTVAL";
    column.always = true;
    column.type.nullable = false;
    return true;
  }
  FParser.Expect("(", 906);
  column.formula = FParser.ParseExprText();
  FParser.Expect(")", 907);
  FParser.Accept("VIRTUAL");
  return true;
}

// ---- constraints

bool Ddl::ParseConstraint(Object& table, const std::string& column) {
  Constraint k;
  k.generated = !FParser.Accept("CONSTRAINT");
  if (!k.generated) k.name = FParser.Identifier();
  if (!column.empty()) k.columns = {column};
  if (FParser.IsAny({"PRIMARY KEY", "UNIQUE"})) {
    ParseKey(k, table);
  } else if (FParser.Accept("CHECK")) {
    FParser.Expect("(", 906);
    k.condition = FParser.ParseExprText();
    FParser.Expect(")", 907);
  } else if (FParser.IsAny({"FOREIGN KEY", "REFERENCES"})) {
    ParseReference(k, table);
  } else if (!column.empty() && FParser.Accept("NOT NULL")) {
    k.notNull = true;
    k.condition = Quote(column) + " IS NOT NULL";
    table.columns.back().type.nullable = false;
  } else if (!column.empty() && FParser.Accept("NULL")) {
    return true;
  } else if (k.generated) {
    return false;
  } else {
    FParser.Fail(904);
  }
  if (FParser.Accept("USING INDEX"))
    if (FParser.Accept("TABLESPACE")) FParser.Take();
  FParser.Accept("ENABLE");
  if (k.generated) k.name = "SYS_C00" + std::to_string(++FEngine.database().FNextId);
  table.constraints.push_back(k);
  return true;
}

std::vector<std::string> Ddl::KeyColumns(const Object& table) {
  std::vector<std::string> names;
  FParser.Expect("(", 906);
  do names.push_back(ExistingColumn(table).name);
  while (FParser.Accept(","));
  FParser.Expect(")", 907);
  return names;
}

void Ddl::ParseKey(Constraint& k, Object& table) {
  k.type = FParser.Accept("UNIQUE") ? 'U' : 'P';
  if (k.type == 'P') FParser.Accept("PRIMARY KEY");
  if (k.columns.empty()) k.columns = KeyColumns(table);
  for (auto& c : table.columns)
    if (k.type == 'P' && std::count(k.columns.begin(), k.columns.end(), c.name)) c.type.nullable = false;
}

// [FOREIGN KEY (...)] REFERENCES table [(...)] [ON DELETE ...]
void Ddl::ParseReference(Constraint& k, const Object& table) {
  k.type = 'R';
  if (FParser.Accept("FOREIGN KEY")) k.columns = KeyColumns(table);
  FParser.Expect("REFERENCES");
  From f = FParser.ParseTableName();
  const bool self = f.name == table.name;
  ObjectPtr other = self ? nullptr : FNext->Find(f.schema, f.name, FEngine.schema);
  if (!other && !self) Raise(942, f.position);
  const Object& parent = self ? table : *other;
  k.refOwner = parent.owner;
  k.refTable = parent.name;
  if (FParser.Accept("(")) k.refColumns = FParser.Names();
  for (auto& c : parent.constraints) {
    if (c.type == 'P' && k.refColumns.empty()) k.refColumns = c.columns;
    if ((c.type == 'P' || c.type == 'U') && c.columns == k.refColumns) k.refName = c.name;
  }
  if (k.refName.empty()) throw OraError(2270, "no matching unique or primary key for this column-list");
  if (FParser.Accept("ON DELETE CASCADE")) k.deleteRule = "CASCADE";
  if (FParser.Accept("ON DELETE SET NULL")) k.deleteRule = "SET NULL";
}

// ---- storage

std::string Ddl::ConstraintText(const Constraint& k, const Object& t) {
  if (k.type == 'P' || k.type == 'U') return "UNIQUE (" + List(k.columns) + ")";
  if (k.type == 'R')
    return "FOREIGN KEY (" + List(k.columns) + ") REFERENCES " + Quote(k.refOwner + "." + k.refTable) + " (" +
           List(k.refColumns) + ")" + (k.deleteRule.empty() ? "" : " ON DELETE " + k.deleteRule);
  NoBinds none;
  return "CONSTRAINT " + Quote(t.owner + "." + k.name) + " CHECK (" +
         Translator(FNext, t.owner, none).Condition(*Parser(k.condition).ParseExpr(), t) + ")";
}

void Ddl::CreateStorage(const Object& t, const std::string& name) {
  std::string items;
  for (auto& c : t.columns)
    Append(items,
           Quote(c.name) + (c.type.nullable ? "" : " NOT NULL") +
               (c.formula.empty()
                    ? ""
                    : " AS (" +
                          Translator(FNext, t.owner, NoBinds()).Condition(*Parser(c.formula).ParseExpr(), t) +
                          ")"));
  for (auto& k : t.constraints)
    if (!k.notNull && k.enabled) Append(items, ConstraintText(k, t));
  FEngine.Exec("CREATE TABLE " + Quote(name) + " (" + items + ")");
}

void Ddl::Truncate() {
  FParser.Expect("TABLE", 3290);
  ObjectPtr t = Table();
  FParser.ExpectEnd();
  FEngine.Exec("DELETE FROM " + Quote(t->Table()));
}

void Ddl::DropTable() {
  ObjectPtr t = Named("TABLE", 942);
  const bool cascade = FParser.Accept("CASCADE CONSTRAINTS");
  FParser.Accept("PURGE");
  FParser.ExpectEnd();
  auto refers = [&](const Constraint& k) {
    return k.type == 'R' && k.refOwner == t->owner && k.refTable == t->name;
  };
  for (auto& [key, o] : std::map(FNext->objects)) {
    if (o == t) continue;
    if (o->kind == "INDEX" && o->targetOwner == t->owner && o->targetName == t->name) FNext->Remove(*o);
    if (std::none_of(o->constraints.begin(), o->constraints.end(), refers)) continue;
    if (!cascade) throw OraError(2449, "unique/primary keys in table referenced by foreign keys");
    auto changed = std::make_shared<Object>(*o);
    std::erase_if(changed->constraints, refers);
    Rebuild(changed);
  }
  FEngine.Exec("DROP TABLE " + Quote(t->Table()));
  FNext->Remove(*t);
}

}  // namespace tervak::standin

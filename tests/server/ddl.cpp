// CREATE, DROP, ALTER and their like. Each commits first; tables are rebuilt whenever their columns change.
#include <algorithm>

#include "server/dictionary.h"
#include "server/engine.h"
#include "server/parser.h"
#include "server/sql_text.h"

namespace tervak::standin {

namespace {

std::string List(const std::vector<std::string>& names) {
  std::string out;
  for (auto& n : names) out += (out.empty() ? "" : ", ") + Quote(n);
  return out;
}

struct NoNames : Names {
  Type TypeOfBind(int) const override {
    throw OraError(1027, "bind variables not allowed for data definition operations");
  }
};

class Ddl {
 public:
  Ddl(Engine& engine, const std::string& text)
      : FEngine(engine), FParser(text), FNext(std::make_shared<Catalogue>(*engine.database().Current())) {}

  void Run() {
    if (FParser.Accept("CREATE")) return Create();
    if (FParser.Accept("DROP")) return Drop();
    if (FParser.Accept("ALTER")) return Alter();
    if (FParser.Accept("TRUNCATE")) {
      FParser.Expect("TABLE", 3290);
      auto t = Table();
      FParser.ExpectEnd();
      return FEngine.Exec("DELETE FROM " + Quote(t->Table()));
    }
    if (FParser.Accept("RENAME")) {
      auto t = std::make_shared<Object>(*Table());
      FParser.Expect("TO");
      Rename(t, FParser.Identifier());
      return FParser.ExpectEnd();
    }
    if (FParser.Accept("COMMENT ON")) return Comment();
    if (FParser.Accept("GRANT") || FParser.Accept("REVOKE")) {
      while (!FParser.AtEnd() && !FParser.Is("ON") && !FParser.Is("TO") && !FParser.Is("FROM"))
        FParser.Take();
      if (FParser.Accept("ON")) Existing();
      if (FParser.AtEnd()) FParser.Fail(905);
      return;
    }
    if (FParser.Accept("ANALYZE TABLE")) return (void)Table();
    FParser.Fail(900);
  }

  std::shared_ptr<Catalogue> FinishedCatalogue() { return FNext; }

 private:
  ObjectPtr Existing() {
    From f = FParser.ParseTableName();
    ObjectPtr o = FNext->Find(f.schema, f.name, FEngine.schema);
    if (!o) Raise(942, f.position);
    return o;
  }
  ObjectPtr Table() {
    int at = FParser.Peek().position;
    ObjectPtr o = Existing();
    if (o->kind != "TABLE" || o->owner == "SYS") Raise(942, at);
    return o;
  }
  // The object as named, without looking elsewhere.
  ObjectPtr Named(const std::string& kind, int error) {
    From f = FParser.ParseTableName();
    ObjectPtr o = FNext->Exact(f.schema.empty() ? FEngine.schema : f.schema, f.name);
    if (!o || o->kind != kind)
      error == 4043 ? throw OraError(4043, "object " + f.name + " does not exist") : Raise(error, f.position);
    return o;
  }

  std::shared_ptr<Object> Make(const std::string& kind, bool replace = false) {
    From f = FParser.ParseTableName();
    auto o = std::make_shared<Object>();
    o->owner = f.schema.empty() ? FEngine.schema : f.schema;
    o->name = f.name;
    o->kind = kind;
    o->created = o->changed = Moment::Now();
    o->id = ++FEngine.database().FNextId;
    if (std::find(FNext->users.begin(), FNext->users.end(), o->owner) == FNext->users.end())
      throw OraError(1918, "user '" + o->owner + "' does not exist");
    if (ObjectPtr old = FNext->Exact(o->owner, o->name)) {
      if (!replace || old->kind != kind) Raise(955, f.position);
      o->created = old->created;
    }
    return o;
  }
  void Put(const std::shared_ptr<Object>& o) {
    FNext->objects[{o->owner, o->name}] = o;
    FNext->byId[o->id] = o;
  }
  void Remove(const Object& o) {
    FNext->byId.erase(o.id);
    FNext->objects.erase({o.owner, o.name});
  }

  // ---- tables

  std::string ConstraintName() { return "SYS_C00" + std::to_string(++FEngine.database().FNextId); }

  // PRIMARY KEY, UNIQUE, REFERENCES, CHECK; for one column when `column` is given.
  bool ParseConstraint(Object& table, const std::string& column) {
    Constraint k;
    if (FParser.Accept("CONSTRAINT"))
      k.name = FParser.Identifier();
    else
      k.generated = true;
    auto columns = [&] {
      std::vector<std::string> names;
      FParser.Expect("(", 906);
      do {
        int at = FParser.Peek().position;
        names.push_back(FParser.Identifier());
        if (!table.Find(names.back()))
          throw OraError(904, "\"" + names.back() + "\": invalid identifier", at);
      } while (FParser.Accept(","));
      FParser.Expect(")", 907);
      return names;
    };
    if (!column.empty()) k.columns = {column};
    if (FParser.Accept("PRIMARY KEY")) {
      k.type = 'P';
      if (column.empty()) k.columns = columns();
      for (auto& name : k.columns)
        for (auto& c : table.columns)
          if (c.name == name) c.type.nullable = false;
    } else if (FParser.Accept("UNIQUE")) {
      k.type = 'U';
      if (column.empty()) k.columns = columns();
    } else if (FParser.Accept("CHECK")) {
      k.type = 'C';
      FParser.Expect("(", 906);
      k.condition = FParser.ParseExprText();
      FParser.Expect(")", 907);
      if (column.empty()) k.columns.clear();
    } else if (!column.empty() && FParser.Accept("NOT NULL")) {
      k.type = 'C';
      k.notNull = true;
      k.condition = Quote(column) + " IS NOT NULL";
      table.columns.back().type.nullable = false;
    } else if (!column.empty() && FParser.Accept("NULL")) {
      return true;
    } else if (FParser.Is("FOREIGN KEY") || FParser.Is("REFERENCES")) {
      k.type = 'R';
      if (FParser.Accept("FOREIGN KEY")) k.columns = columns();
      FParser.Expect("REFERENCES");
      From f = FParser.ParseTableName();
      ObjectPtr parent = f.name == table.name ? nullptr : FNext->Find(f.schema, f.name, FEngine.schema);
      const Object& p = parent ? *parent : table;
      if (!parent && f.name != table.name) Raise(942, f.position);
      k.refOwner = p.owner;
      k.refTable = p.name;
      if (FParser.Accept("(")) {
        do k.refColumns.push_back(FParser.Identifier());
        while (FParser.Accept(","));
        FParser.Expect(")", 907);
      }
      for (auto& c : p.constraints)
        if (c.type == 'P' && k.refColumns.empty()) k.refColumns = c.columns;
      for (auto& c : p.constraints)
        if ((c.type == 'P' || c.type == 'U') && c.columns == k.refColumns) k.refName = c.name;
      if (k.refName.empty()) throw OraError(2270, "no matching unique or primary key for this column-list");
      if (FParser.Accept("ON DELETE CASCADE")) k.deleteRule = "CASCADE";
      if (FParser.Accept("ON DELETE SET NULL")) k.deleteRule = "SET NULL";
    } else if (k.generated) {
      return false;
    } else {
      FParser.Fail(904);
    }
    if (FParser.Accept("USING INDEX"))
      if (FParser.Accept("TABLESPACE")) FParser.Take();
    FParser.Accept("ENABLE");
    if (k.name.empty()) k.name = ConstraintName();
    table.constraints.push_back(k);
    return true;
  }

  // A built-in type, or one that was created.
  Type ColumnType() {
    int at = FParser.Peek().position;
    std::string name;
    bool row = false;
    Type t = FParser.ParseType(&name, &row);
    if (name.empty()) return t;
    if (!FNext->Resolve(name, FEngine.schema, t)) Raise(902, at);
    return t;
  }

  void CreateType(bool replace) {
    auto t = Make("TYPE", replace);
    if (!FParser.Accept("AS")) FParser.Accept("IS");
    const bool under = FParser.Accept("UNDER");
    if (under) {
      int at = FParser.Peek().position;
      ObjectPtr super = Existing();
      if (super->kind != "TYPE" || super->limit >= 0) Raise(902, at);
      if (super->final) throw OraError(22371, "the type " + super->name + " is final", at);
      t->super = super->id;
      t->columns = super->columns;
    }
    if (under || FParser.Accept("OBJECT")) {
      FParser.Expect("(", 906);
      do {
        std::string name = FParser.Identifier(904);
        t->columns.push_back({name, ColumnType(), ""});
      } while (FParser.Accept(","));
      FParser.Expect(")", 907);
      t->final = !FParser.Accept("NOT FINAL");
    } else {
      t->limit = 0;
      if (!FParser.Accept("TABLE")) {
        FParser.Expect("VARRAY");
        FParser.Expect("(", 906);
        t->limit = atoi(FParser.Take().text.c_str());
        FParser.Expect(")", 907);
      }
      FParser.Expect("OF");
      t->columns.push_back({"ELEMENT", ColumnType(), ""});
    }
    FParser.ExpectEnd();
    Put(t);
  }

  void ParseColumn(Object& table) {
    Column c;
    int at = FParser.Peek().position;
    c.name = FParser.Identifier(904);
    if (table.Find(c.name)) Raise(957, at);
    c.type = ColumnType();
    if (c.type.kind == Kind::Cursor || c.type.kind == Kind::Boolean) Raise(902, at);
    if (c.type.kind == Kind::Varchar && c.type.chars > 4000) Raise(910, at);
    table.columns.push_back(c);
    for (;;) {
      if (FParser.Accept("DEFAULT")) {
        table.columns.back().defaultText = FParser.ParseExprText();
      } else if (!ParseConstraint(table, c.name)) {
        break;
      }
    }
  }

  void CreateStorage(const Object& t, const std::string& name) {
    std::string sql = "CREATE TABLE " + Quote(name) + " (";
    for (size_t i = 0; i < t.columns.size(); ++i)
      sql += (i ? ", " : "") + Quote(t.columns[i].name) + (t.columns[i].type.nullable ? "" : " NOT NULL");
    for (auto& k : t.constraints) {
      if (k.notNull) continue;
      if (k.type == 'P' || k.type == 'U') sql += ", UNIQUE (" + List(k.columns) + ")";
      if (k.type == 'R') {
        sql += ", FOREIGN KEY (" + List(k.columns) + ") REFERENCES " + Quote(k.refOwner + "." + k.refTable) +
               " (" + List(k.refColumns) + ")";
        if (!k.deleteRule.empty()) sql += " ON DELETE " + k.deleteRule;
      }
      if (k.type == 'C') {
        NoNames none;
        Parser p(k.condition);
        Translator tr(FNext, t.owner, none);
        sql += ", CONSTRAINT " + Quote(t.owner + "." + k.name) + " CHECK (" +
               tr.Condition(*p.ParseExpr(), t) + ")";
      }
    }
    FEngine.Exec(sql + ")");
  }

  void CreateTable() {
    auto t = Make("TABLE");
    SelectPtr query;
    if (FParser.Accept("OF")) {  // a table of objects
      int at = FParser.Peek().position;
      ObjectPtr type = Existing();
      if (type->kind != "TYPE" || type->owner == "SYS" || type->limit >= 0) Raise(902, at);
      t->rowType = type->id;
      t->columns = type->columns;
    }
    if (FParser.Accept("(")) {
      do {
        if (!ParseConstraint(*t, "")) ParseColumn(*t);
      } while (FParser.Accept(","));
      FParser.Expect(")", 907);
    }
    while (!FParser.AtEnd() && !FParser.Is("AS")) {  // storage, ON COMMIT ...
      if (FParser.Is(";")) FParser.Fail(911);
      if (FParser.Accept("XMLTYPE")) {  // XMLTYPE [COLUMN] c STORE AS BINARY XML
        FParser.Accept("COLUMN");
        std::string name = FParser.Identifier();
        FParser.Expect("STORE AS");
        for (auto& c : t->columns)
          if (c.name == name) c.type.binary = FParser.Is("BINARY");
      }
      if (!FParser.AtEnd()) FParser.Take();
    }
    if (FParser.Accept("AS")) {
      query = FParser.ParseSelect();
      FParser.ExpectEnd();
      NoNames none;
      Translated q = Translator(FNext, FEngine.schema, none).Query(*query);
      for (auto& c : q.columns) {
        if (c.type.kind == Kind::Null) throw OraError(1723, "zero-length columns are not allowed");
        t->columns.push_back({c.name, c.type, ""});
      }
    }
    if (t->columns.empty()) FParser.Fail(906);
    CreateStorage(*t, t->Table());
    Put(t);
    if (query) {
      NoNames none;
      Translated q = Translator(FNext, FEngine.schema, none).Query(*query);
      FEngine.Exec("INSERT INTO " + Quote(t->Table()) + " " + q.sql);
    }
  }

  // The table with other columns: copied row by row, ROWIDs kept.
  void Rebuild(const std::shared_ptr<Object>& t, const std::map<std::string, std::string>& renamed = {}) {
    ObjectPtr old = FNext->Exact(t->owner, t->name);
    CreateStorage(*t, "$new");
    std::string names, values;
    NoNames none;
    for (auto& c : t->columns) {
      auto from = renamed.find(c.name);
      const Column* before = old->Find(from == renamed.end() ? c.name : from->second);
      if (!before && c.defaultText.empty()) continue;
      names += ", " + Quote(c.name);
      if (before) {
        std::string value = Quote(before->name);
        if (before->type.kind != c.type.kind)
          value = "cv(" + value + "," + std::to_string(static_cast<int>(before->type.kind)) + "," +
                  std::to_string(static_cast<int>(c.type.kind)) + ")";
        if (c.type.kind == Kind::Varchar || c.type.kind == Kind::Char)
          value = "fittext(" + value + "," + std::to_string(c.type.chars) + "," +
                  (c.type.kind == Kind::Char ? "1" : "0") + "," + QuoteText(c.name) + ")";
        values += ", " + value;
      } else {
        Parser p(c.defaultText);
        std::string value = Translator(FNext, t->owner, none).Value(*p.ParseExpr()).sql;
        values += ", (" + value + ")";
      }
    }
    FEngine.Exec("INSERT INTO \"$new\" (rowid" + names + ") SELECT rowid" + values + " FROM " +
                 Quote(old->Table()));
    FEngine.Exec("DROP TABLE " + Quote(old->Table()));
    FEngine.Exec("ALTER TABLE \"$new\" RENAME TO " + Quote(t->Table()));
    t->changed = Moment::Now();
    Put(t);
    for (auto& [key, o] : FNext->objects)
      if (o->kind == "INDEX" && o->targetOwner == t->owner && o->targetName == t->name)
        CreateIndexStorage(*o);
  }

  void CreateIndexStorage(const Object& i) {
    std::string columns;
    for (auto& c : i.indexColumns) columns += (columns.empty() ? "" : ", ") + Quote(c);
    FEngine.Exec("CREATE " + std::string(i.unique ? "UNIQUE " : "") + "INDEX " + Quote("i:" + i.Table()) +
                 " ON " + Quote(i.targetOwner + "." + i.targetName) + " (" + columns + ")");
  }

  void Rename(const std::shared_ptr<Object>& t, const std::string& name) {
    if (FNext->Exact(t->owner, name)) Raise(955);
    FEngine.Exec("ALTER TABLE " + Quote(t->Table()) + " RENAME TO " + Quote(t->owner + "." + name));
    Remove(*t);
    t->name = name;
    Put(t);
  }

  void Alter() {
    if (FParser.Accept("USER")) {
      std::string user = FParser.Identifier();
      FParser.Expect("IDENTIFIED BY", 922);
      std::lock_guard lock(FEngine.database().FUsersLock);
      Token password = FParser.Take();
      FEngine.database().FUsers[user] =
          password.kind == Token::Name ? FParser.TextSince(password.position) : password.text;
      return;
    }
    if (FParser.Accept("SEQUENCE") || FParser.Accept("INDEX")) {
      Existing();
      return;
    }
    for (auto kind : {"PROCEDURE", "FUNCTION", "PACKAGE", "VIEW", "TRIGGER"})
      if (FParser.Accept(kind)) return (void)Named(kind, 4043);
    FParser.Expect("TABLE", 940);
    auto t = std::make_shared<Object>(*Table());
    if (FParser.Accept("RENAME TO")) return Rename(t, FParser.Identifier());
    if (FParser.Accept("RENAME COLUMN")) {
      std::string from = FParser.Identifier(), to;
      FParser.Expect("TO");
      to = FParser.Identifier();
      if (!t->Find(from)) RaiseNamed(904, Quote(from));
      for (auto& c : t->columns)
        if (c.name == from) c.name = to;
      for (auto& k : t->constraints) std::replace(k.columns.begin(), k.columns.end(), from, to);
      return Rebuild(t, {{to, from}});
    }
    while (!FParser.AtEnd()) {
      if (FParser.Accept("ADD")) {
        bool list = FParser.Accept("(");
        do {
          if (!ParseConstraint(*t, "")) {
            if (t->Find(FParser.Peek().text)) Raise(1430, FParser.Peek().position);
            ParseColumn(*t);
          }
        } while (list && FParser.Accept(","));
        if (list) FParser.Expect(")", 907);
      } else if (FParser.Accept("MODIFY")) {
        bool list = FParser.Accept("(");
        do {
          int at = FParser.Peek().position;
          std::string name = FParser.Peek().text;
          auto c =
              std::find_if(t->columns.begin(), t->columns.end(), [&](auto& x) { return x.name == name; });
          if (c == t->columns.end()) throw OraError(904, Quote(name) + ": invalid identifier", at);
          Object one;
          Token next = FParser.Peek(1);
          if (next.text == "NOT" || next.text == "NULL" || next.text == "DEFAULT") {
            FParser.Take();
            if (FParser.Accept("DEFAULT")) {
              c->defaultText = FParser.ParseExprText();
            }
            if (FParser.Accept("NOT NULL"))
              c->type.nullable = false;
            else if (FParser.Accept("NULL"))
              c->type.nullable = true;
          } else {
            ParseColumn(one);
            bool nullable = c->type.nullable && one.columns[0].type.nullable;
            c->type = one.columns[0].type;
            c->type.nullable = nullable;
            if (!one.columns[0].defaultText.empty()) c->defaultText = one.columns[0].defaultText;
          }
        } while (list && FParser.Accept(","));
        if (list) FParser.Expect(")", 907);
      } else if (FParser.Accept("DROP CONSTRAINT")) {
        std::string name = FParser.Identifier();
        auto k = std::find_if(t->constraints.begin(), t->constraints.end(),
                              [&](auto& x) { return x.name == name; });
        if (k == t->constraints.end())
          throw OraError(2443, "Cannot drop constraint  - nonexistent constraint");
        t->constraints.erase(k);
        FParser.Accept("CASCADE");
      } else if (FParser.Accept("DROP")) {
        FParser.Accept("COLUMN");
        bool list = FParser.Accept("(");
        do {
          int at = FParser.Peek().position;
          std::string name = FParser.Identifier();
          auto c =
              std::find_if(t->columns.begin(), t->columns.end(), [&](auto& x) { return x.name == name; });
          if (c == t->columns.end()) throw OraError(904, Quote(name) + ": invalid identifier", at);
          t->columns.erase(c);
          auto uses = [&](const Constraint& k) {
            return std::find(k.columns.begin(), k.columns.end(), name) != k.columns.end();
          };
          t->constraints.erase(std::remove_if(t->constraints.begin(), t->constraints.end(), uses),
                               t->constraints.end());
        } while (list && FParser.Accept(","));
        if (list) FParser.Expect(")", 907);
      } else if (FParser.Accept("ENABLE") || FParser.Accept("DISABLE")) {
        throw OraError(3001, "unimplemented feature: ENABLE and DISABLE");
      } else {
        FParser.Fail(1735);
      }
    }
    Rebuild(t);
  }

  // ---- everything else

  void Create() {
    bool replace = FParser.Accept("OR REPLACE");
    FParser.Accept("FORCE");
    FParser.Accept("GLOBAL TEMPORARY");
    if (FParser.Accept("TABLE")) return CreateTable();
    if (FParser.Accept("TYPE")) return CreateType(replace);
    if (FParser.Accept("VIEW")) {
      auto v = Make("VIEW", replace);
      std::vector<std::string> names;
      if (FParser.Accept("(")) {
        do names.push_back(FParser.Identifier());
        while (FParser.Accept(","));
        FParser.Expect(")", 907);
      }
      FParser.Expect("AS");
      v->text = FParser.TextFrom(FParser.Peek().position);
      size_t with = Upper(v->text).rfind("WITH READ ONLY");
      if (with != std::string::npos) v->text.resize(with);
      SelectPtr query = Parser(v->text).ParseSelect();
      NoNames none;
      v->columns = Translator(FNext, v->owner, none).Query(*query).columns;
      if (!names.empty() && names.size() != v->columns.size()) Raise(1730);
      for (size_t i = 0; i < names.size(); ++i) v->columns[i].name = names[i];
      return Put(v);
    }
    bool unique = FParser.Accept("UNIQUE");
    FParser.Accept("BITMAP");
    if (FParser.Accept("INDEX")) {
      auto i = Make("INDEX");
      i->unique = unique;
      FParser.Expect("ON");
      ObjectPtr t = Table();
      i->targetOwner = t->owner;
      i->targetName = t->name;
      FParser.Expect("(", 906);
      do {
        int at = FParser.Peek().position;
        std::string name = FParser.Identifier();
        if (FParser.Is("(")) throw OraError(3001, "unimplemented feature: indexes on expressions", at);
        if (!t->Find(name)) throw OraError(904, Quote(name) + ": invalid identifier", at);
        i->indexColumns.push_back(name);
        if (!FParser.Accept("ASC")) FParser.Accept("DESC");
      } while (FParser.Accept(","));
      FParser.Expect(")", 907);
      CreateIndexStorage(*i);
      return Put(i);
    }
    if (FParser.Accept("SEQUENCE")) {
      auto s = Make("SEQUENCE");
      int64_t start = 1, step = 1;
      auto number = [&] {
        return FParser.Accept("-") ? -atoll(FParser.Take().text.c_str()) : atoll(FParser.Take().text.c_str());
      };
      while (!FParser.AtEnd()) {
        if (FParser.Accept("START WITH"))
          start = number();
        else if (FParser.Accept("INCREMENT BY"))
          step = number();
        else if (FParser.Is(";"))
          FParser.Fail(911);
        else
          FParser.Take();
      }
      FEngine.database().SetSequence(s->Table(), start, step);
      return Put(s);
    }
    bool everybody = FParser.Accept("PUBLIC");
    if (FParser.Accept("SYNONYM")) {
      std::shared_ptr<Object> s;
      if (everybody) {
        s = std::make_shared<Object>();
        s->owner = "PUBLIC";
        s->name = FParser.Identifier();
        s->kind = "SYNONYM";
        s->created = s->changed = Moment::Now();
        s->id = ++FEngine.database().FNextId;
        if (!replace && FNext->Exact("PUBLIC", s->name)) Raise(955);
      } else {
        s = Make("SYNONYM", replace);
      }
      FParser.Expect("FOR");
      From f = FParser.ParseTableName();
      s->targetOwner = f.schema.empty() ? FEngine.schema : f.schema;
      s->targetName = f.name;
      s->link = f.link;
      return Put(s);
    }
    if (FParser.Accept("USER")) {
      std::string name = FParser.Identifier();
      FParser.Expect("IDENTIFIED BY", 922);
      Token password = FParser.Take();
      if (std::count(FNext->users.begin(), FNext->users.end(), name))
        throw OraError(1920, "user name '" + name + "' conflicts with another user or role name");
      FNext->users.push_back(name);
      std::lock_guard lock(FEngine.database().FUsersLock);
      FEngine.database().FUsers[name] =
          password.kind == Token::Name ? FParser.TextSince(password.position) : password.text;
      return;
    }
    for (std::string kind : {"PROCEDURE", "FUNCTION", "PACKAGE"})
      if (FParser.Is(kind)) {
        std::string source = FParser.TextFrom(FParser.Peek().position);
        FParser.Take();
        auto p = Make(kind, replace);
        p->text = source;
        return Put(p);
      }
    throw OraError(901, "invalid CREATE command");
  }

  void Drop() {
    if (FParser.Accept("TABLE")) {
      ObjectPtr t = Named("TABLE", 942);
      bool cascade = FParser.Accept("CASCADE CONSTRAINTS");
      FParser.Accept("PURGE");
      FParser.ExpectEnd();
      for (auto it = FNext->objects.begin(); it != FNext->objects.end();) {
        ObjectPtr o = (it++)->second;
        if (o == t) continue;
        if (o->kind == "INDEX" && o->targetOwner == t->owner && o->targetName == t->name) Remove(*o);
        auto refers = [&](const Constraint& k) {
          return k.type == 'R' && k.refOwner == t->owner && k.refTable == t->name;
        };
        if (std::any_of(o->constraints.begin(), o->constraints.end(), refers)) {
          if (!cascade) throw OraError(2449, "unique/primary keys in table referenced by foreign keys");
          auto changed = std::make_shared<Object>(*o);
          changed->constraints.erase(
              std::remove_if(changed->constraints.begin(), changed->constraints.end(), refers),
              changed->constraints.end());
          Rebuild(changed);
        }
      }
      FEngine.Exec("DROP TABLE " + Quote(t->Table()));
      return Remove(*t);
    }
    if (FParser.Accept("INDEX")) {
      ObjectPtr i = Named("INDEX", 1418);
      FParser.ExpectEnd();
      FEngine.Exec("DROP INDEX " + Quote("i:" + i->Table()));
      return Remove(*i);
    }
    if (FParser.Accept("PUBLIC SYNONYM")) {
      ObjectPtr s = FNext->Exact("PUBLIC", FParser.Identifier());
      if (!s) throw OraError(1432, "public synonym to be dropped does not exist");
      return Remove(*s);
    }
    if (FParser.Accept("USER")) {
      std::string name = FParser.Identifier();
      auto u = std::find(FNext->users.begin(), FNext->users.end(), name);
      if (u == FNext->users.end()) throw OraError(1918, "user '" + name + "' does not exist");
      FNext->users.erase(u);
      std::lock_guard lock(FEngine.database().FUsersLock);
      FEngine.database().FUsers.erase(name);
      return;
    }
    struct {
      const char* kind;
      int error;
    } const kinds[] = {{"VIEW", 942},      {"SEQUENCE", 2289}, {"SYNONYM", 1434}, {"PROCEDURE", 4043},
                       {"FUNCTION", 4043}, {"PACKAGE", 4043},  {"TYPE", 4043}};
    for (auto& k : kinds)
      if (FParser.Accept(k.kind)) {
        ObjectPtr o = Named(k.kind, k.error);
        FParser.Accept("FORCE");
        FParser.ExpectEnd();
        for (auto& [id, other] : FNext->byId)
          if (other->super == o->id || other->rowType == o->id ||
              std::any_of(other->columns.begin(), other->columns.end(),
                          [&](auto& c) { return c.type.object == o->id; }))
            throw OraError(2303, "cannot drop or replace a type with type or table dependents");
        return Remove(*o);
      }
    FParser.Fail(950);
  }

  void Comment() {
    bool column = FParser.Accept("COLUMN");
    if (!column) FParser.Expect("TABLE", 905);
    std::vector<std::string> path = {FParser.Identifier()};
    while (FParser.Accept(".")) path.push_back(FParser.Identifier());
    std::string name;
    if (column && path.size() > 1) name = path.back(), path.pop_back();
    ObjectPtr o = FNext->Find(path.size() > 1 ? path[0] : "", path.back(), FEngine.schema);
    if (!o) Raise(942);
    if (column && !o->Find(name)) RaiseNamed(904, Quote(name));
    FParser.Expect("IS");
    auto changed = std::make_shared<Object>(*o);
    (column ? changed->columnComments[name] : changed->comment) = FParser.Take().text;
    Put(changed);
  }

  Engine& FEngine;
  Parser FParser;
  std::shared_ptr<Catalogue> FNext;
};

}  // namespace

void Engine::Build(Catalogue& c) {
  MakeDictionary(FDb, c);
  if (int64_t rows = FDatabase->FOptions.manyRows) {
    auto t = std::make_shared<Object>(*c.Exact("SYS", "GENERATED_ROWS"));
    t->owner = "SCOTT";
    t->name = "MANY_ROWS";
    t->kind = "TABLE";
    t->id = ++FDatabase->FNextId;
    Exec("CREATE VIRTUAL TABLE " + Quote(t->Table()) + " USING generated_rows(" + std::to_string(rows) + ")");
    c.objects[{t->owner, t->name}] = t;
    c.byId[t->id] = t;
  }
  FillDictionary(FDb, c, FDatabase->FOptions);
}

void Engine::RunDdl(const Parsed& statement) {
  std::lock_guard lock(FDatabase->FDdl);
  Commit();
  ReadAhead();
  Exec("PRAGMA foreign_keys=OFF");
  Begin();
  try {
    Ddl ddl(*this, statement.text);
    ddl.Run();
    std::shared_ptr<Catalogue> next = ddl.FinishedCatalogue();
    bool changed = statement.word != "TRUNCATE" && statement.word != "GRANT" && statement.word != "REVOKE" &&
                   statement.word != "ANALYZE";
    if (changed) FillDictionary(FDb, *next, FDatabase->FOptions);
    Commit();
    if (changed) FDatabase->Publish(next);
  } catch (...) {
    Rollback();
    Exec("PRAGMA foreign_keys=ON");
    throw;
  }
  Exec("PRAGMA foreign_keys=ON");
}

}  // namespace tervak::standin

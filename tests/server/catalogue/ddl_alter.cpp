// ALTER TABLE. A table whose columns or constraints change is written anew.
#include <algorithm>

#include "server/catalogue/ddl.h"
#include "server/translator/sql_text.h"

namespace tervak::standin {

void Ddl::AlterTable() {
  auto t = std::make_shared<Object>(*Table());
  if (t->owner != FEngine.user && FEngine.user != "SYS") Raise(1031);
  if (FParser.Accept("RENAME TO")) return Rename(t, FParser.Identifier());
  if (FParser.Accept("RENAME COLUMN")) return RenameColumn(t);
  while (!FParser.AtEnd()) {
    if (FParser.Accept("ADD")) {
      Items([&] { AddItem(*t); });
    } else if (FParser.Accept("MODIFY")) {
      Items([&] { ModifyColumn(*t); });
    } else if (FParser.Accept("DROP CONSTRAINT")) {
      DropConstraint(*t);
    } else if (FParser.Accept("DROP")) {
      FParser.Accept("COLUMN");
      Items([&] { DropColumn(*t); });
    } else if (FParser.IsAny({"ENABLE", "DISABLE"})) {
      EnableConstraint(*t, FParser.Take().text == "ENABLE");
    } else {
      FParser.Fail(1735);
    }
  }
  Rebuild(t);
}

void Ddl::AddItem(Object& t) {
  if (ParseConstraint(t, "")) return;
  if (t.Find(FParser.Peek().text)) Raise(1430, FParser.Peek().position);
  ParseColumn(t);
}

// Another type, or only [DEFAULT value] [[NOT] NULL].
void Ddl::ModifyColumn(Object& t) {
  const Token next = FParser.Peek(1);
  const bool sameType = next.text == "NOT" || next.text == "NULL" || next.text == "DEFAULT";
  const std::string name = ExistingColumn(t).name;
  Column& c = *std::find_if(t.columns.begin(), t.columns.end(), [&](auto& x) { return x.name == name; });
  if (next.text == "GENERATED") {
    if (c.identity == Identity::None)
      throw OraError(30673, "column to be modified is not an identity column", next.position);
    return ParseIdentity(t, c);
  }
  if (sameType) {
    if (FParser.Accept("DEFAULT")) c.defaultText = FParser.ParseExprText();
    if (FParser.Accept("NOT NULL"))
      c.type.nullable = false;
    else if (FParser.Accept("NULL"))
      c.type.nullable = true;
    return;
  }
  Object one;
  FinishColumn(one, name);
  const bool nullable = c.type.nullable && one.columns[0].type.nullable;
  c.type = one.columns[0].type;
  c.type.nullable = nullable;
  if (!one.columns[0].defaultText.empty()) c.defaultText = one.columns[0].defaultText;
}

void Ddl::DropConstraint(Object& t) {
  const std::string name = FParser.Identifier();
  if (!std::erase_if(t.constraints, [&](auto& k) { return k.name == name; }))
    throw OraError(2443, "Cannot drop constraint  - nonexistent constraint");
  FParser.Accept("CASCADE");
}

// ENABLE [NOVALIDATE] CONSTRAINT name
void Ddl::EnableConstraint(Object& t, bool enable) {
  const bool validate = !FParser.Accept("NOVALIDATE");
  FParser.Expect("CONSTRAINT");
  const std::string name = FParser.Identifier();
  const auto k =
      std::find_if(t.constraints.begin(), t.constraints.end(), [&](auto& c) { return c.name == name; });
  if (k == t.constraints.end())
    throw OraError(2431, "cannot disable constraint (" + name + ") - no such constraint");
  k->enabled = enable;
  k->validated = enable && validate;
  if (k->validated && k->type == 'R') CheckParents(t, *k);
}

void Ddl::CheckParents(const Object& t, const Constraint& k) {
  std::string given, equal;
  for (size_t i = 0; i < k.columns.size(); ++i) {
    Append(given, "c." + Quote(k.columns[i]) + " IS NOT NULL", " AND ");
    Append(equal, "p." + Quote(k.refColumns[i]) + " = c." + Quote(k.columns[i]), " AND ");
  }
  const std::string sql = "SELECT 1 FROM " + Quote(t.Table()) + " c WHERE " + given +
                          " AND NOT EXISTS (SELECT 1 FROM " + Quote(k.refOwner + "." + k.refTable) +
                          " p WHERE " + equal + ")";
  sqlite3_stmt* s = nullptr;
  sqlite3_prepare_v2(FEngine.Connection(), sql.c_str(), -1, &s, nullptr);
  const bool lacks = sqlite3_step(s) == SQLITE_ROW;
  sqlite3_finalize(s);
  if (lacks) throw OraError(2298, "cannot validate (" + t.owner + "." + k.name + ") - parent keys not found");
}

void Ddl::DropColumn(Object& t) {
  const std::string name = ExistingColumn(t).name;
  std::erase_if(t.columns, [&](auto& c) { return c.name == name; });
  std::erase_if(t.constraints,
                [&](auto& k) { return std::count(k.columns.begin(), k.columns.end(), name) > 0; });
}

void Ddl::RenameColumn(const std::shared_ptr<Object>& t) {
  const std::string from = FParser.Identifier();
  if (!t->Find(from)) RaiseNamed(904, Quote(from));
  FParser.Expect("TO");
  const std::string to = FParser.Identifier();
  for (auto& c : t->columns)
    if (c.name == from) c.name = to;
  for (auto& k : t->constraints) std::replace(k.columns.begin(), k.columns.end(), from, to);
  Rebuild(t, {{to, from}});
}

void Ddl::RenameObject() {
  auto t = std::make_shared<Object>(*Table());
  FParser.Expect("TO");
  Rename(t, FParser.Identifier());
  FParser.ExpectEnd();
}

void Ddl::Rename(const std::shared_ptr<Object>& t, const std::string& name) {
  if (FNext->Exact(t->owner, name)) Raise(955);
  FEngine.Exec("ALTER TABLE " + Quote(t->Table()) + " RENAME TO " + Quote(t->owner + "." + name));
  FNext->Remove(*t);
  t->name = name;
  FNext->Put(t);
}

// A value of the old column as the new one takes it.
static std::string Carried(const Column& before, const Column& now) {
  std::string value = Quote(before.name);
  const Kind kind = now.type.kind;
  auto code = [](Kind k) { return std::to_string(static_cast<int>(k)); };
  if (before.type.kind != kind) value = "cv(" + value + "," + code(before.type.kind) + "," + code(kind) + ")";
  if (kind == Kind::Varchar || kind == Kind::Char)
    value = "fittext(" + value + "," + std::to_string(now.type.chars) + "," +
            (kind == Kind::Char ? "1" : "0") + "," + QuoteText(now.name) + ")";
  return value;
}

void Ddl::Rebuild(const std::shared_ptr<Object>& t, const std::map<std::string, std::string>& renamed) {
  ObjectPtr old = FNext->Exact(t->owner, t->name);
  CreateStorage(*t, "$new");
  std::string names = "rowid", values = "rowid";
  NoBinds none;
  for (auto& c : t->columns) {
    auto from = renamed.find(c.name);
    const Column* before = old->Find(from == renamed.end() ? c.name : from->second);
    if ((!before && c.defaultText.empty()) || !c.formula.empty()) continue;
    Append(names, Quote(c.name));
    Append(values,
           before
               ? Carried(*before, c)
               : "(" + Translator(FNext, t->owner, none).Value(*Parser(c.defaultText).ParseExpr()).sql + ")");
  }
  FEngine.Exec("INSERT INTO \"$new\" (" + names + ") SELECT " + values + " FROM " + Quote(old->Table()));
  FEngine.Exec("DROP TABLE " + Quote(old->Table()));
  FEngine.Exec("ALTER TABLE \"$new\" RENAME TO " + Quote(t->Table()));
  t->changed = Moment::Now();
  FNext->Put(t);
  for (auto& [key, o] : FNext->objects)
    if (o->kind == "INDEX" && o->targetOwner == t->owner && o->targetName == t->name) CreateIndexStorage(*o);
}

}  // namespace tervak::standin

// INSERT, UPDATE, DELETE and MERGE.
#include <algorithm>

#include "server/language/parser.h"
#include "server/translator/translation.h"

namespace tervak::standin {

// A value as the column takes it: converted, checked, padded.
std::string Translator::Store(const Sql& value, const Object& table, const Column& column, int position) {
  const Type &t = column.type, &given = value.type;
  if (given.kind == Kind::Null) return "NULL";
  if ((t.kind == Kind::Object || t.kind == Kind::Ref) &&
      (given.kind != t.kind || !FCatalogue->IsA(given.object, t.object) ||
       // An attribute's value has no room to tell its own type.
       (t.kind == Kind::Object && table.kind == "TYPE" && given.object != t.object)))
    Mismatch(t, given, position);
  if (t.kind == Kind::Bfile && given.kind == t.kind) return value.text;
  if (t.kind == Kind::Xml && given.kind == Kind::Clob) Mismatch(t, given, position);
  if (t.IsLob()) {
    const bool bytes = given.kind == Kind::LongRaw || (t.kind == Kind::Blob && given.kind == Kind::Raw);
    if (given.kind != t.kind && !given.IsText() && !bytes) Mismatch(t, given, position);
    if (table.kind == "TYPE")
      return Convert(value, t.kind).text;  // a table that takes the object copies them
    if (given.kind == t.kind) return "keeplob(" + value.text + ")";
    return "putlob(" + value.text + "," + KindCode(given.kind) + "," + KindCode(t.kind) + ")";
  }
  if (t.kind == Kind::Object && table.kind == "TABLE")
    return "keepobject(" + value.text + "," + std::to_string(t.object) + ")";
  const std::string v = Convert(value, t.kind, position).text;
  const std::string size = std::to_string(t.chars),
                    name = QuoteText(table.name.empty() ? ""
                                                        : Quote(table.owner) + "." + Quote(table.name) + "." +
                                                              Quote(column.name));
  if (t.kind == Kind::Varchar) return "fittext(" + v + "," + size + ",0," + name + ")";
  if (t.kind == Kind::Char) return "fittext(" + v + "," + size + ",1," + name + ")";
  if (t.kind == Kind::Raw) return "fitraw(" + v + "," + size + "," + name + ")";
  if (t.kind == Kind::Number && t.precision)
    return "fitnum(" + v + "," + std::to_string(t.precision) + "," + std::to_string(t.scale) + ")";
  if (t.IsStamp()) return "fitstamp(" + v + "," + std::to_string(t.scale) + ")";
  return v;
}

// One change while it is translated.
struct Translator::Changes {
  Translator& t;
  const Dml& d;
  ObjectPtr table;
  Source source;
  Scope scope;  // the table's row
  std::string target, alias;
  // INSERT: the columns that get values, and the names and values of the others that have a default.
  std::vector<const Column*> targets;
  std::string names, defaults;
  Translated out;

  Changes(Translator& translator, const Dml& change);
  const Column& ColumnOf(const Dml::Target& column) const;
  std::string DefaultOf(const Column& c);
  std::string StoreValue(const Expr& e, const Column& c, const Scope& s);
  void Gather();
  std::string Sets(const Scope& s);
  std::string SetMany(const Dml::Set& set, const Scope& s);
  std::string Where();
  std::string Values(const std::vector<ExprPtr>& given, const Scope& s);
  void Insert();
  void InsertQuery();
  void Update();
  void Delete();
  void Merge();
  void Return();
};

Translator::Changes::Changes(Translator& translator, const Dml& change) : t(translator), d(change) {
  table = t.FCatalogue->Find(d.table.schema, d.table.name, t.FSchema);
  if (!table || (table->kind != "TABLE" && table->kind != "VIEW")) Raise(942, d.table.position);
  if (table->kind == "VIEW") {
    // A view over one table stands for that table.
    SelectPtr query = Parser(table->text).ParseSelect();
    if (query->from.size() != 1 || query->from[0].query || !query->group.empty())
      throw OraError(1732, "data manipulation operation not legal on this view", d.table.position);
    table = t.FCatalogue->Find(query->from[0].schema, query->from[0].name, table->owner);
  }
  if (!table || (table->owner == "SYS" && table->name != "PLAN_TABLE")) Raise(1031, d.table.position);
  target = Quote(table->Table());
  alias = "s" + std::to_string(++t.FCount);
  source.alias = d.table.alias.empty() ? d.table.name : d.table.alias;
  source.schema = table->owner;
  source.columns = table->columns;
  source.id = table->id;
  source.prefix = alias + ".";
  scope.sources.push_back(source);
  out.table = table;
}

const Column& Translator::Changes::ColumnOf(const Dml::Target& column) const {
  const Column* c = table->Find(column.name);
  if (!c) UnknownName(column.name, column.position);
  return *c;
}

std::string Translator::Changes::DefaultOf(const Column& c) {
  if (c.defaultText.empty()) return "NULL";
  const ExprPtr value = out.defaults.emplace_back(Parser(c.defaultText).ParseExpr());
  return t.Store(t.Emit(*value, Scope()), *table, c, 0);
}

std::string Translator::Changes::StoreValue(const Expr& e, const Column& c, const Scope& s) {
  if (e.op == Expr::Call && e.name == "DEFAULT" && e.args.empty()) return DefaultOf(c);
  if (d.kind != Dml::Update && c.identity == Identity::OnNull)
    return "coalesce(" + t.Store(t.Emit(e, s), *table, c, e.position) + ", " + DefaultOf(c) + ")";
  return t.Store(t.Emit(e, s), *table, c, e.position);
}

// ---- INSERT

void Translator::Changes::Gather() {
  if (d.columns.empty())
    for (auto& c : table->columns) targets.push_back(&c);
  for (auto& column : d.columns) targets.push_back(&ColumnOf(column));
  for (auto c : targets) {
    if (!c->formula.empty()) throw OraError(54013, "INSERT operation disallowed on virtual columns");
    if (c->identity == Identity::Always)
      throw OraError(32795, "cannot insert into a generated always identity column");
    Append(names, Quote(c->name));
  }
  for (auto& c : table->columns) {
    if (c.defaultText.empty() || std::count(targets.begin(), targets.end(), &c)) continue;
    names += ", " + Quote(c.name);
    defaults += ", " + DefaultOf(c);
  }
}

std::string Translator::Changes::Values(const std::vector<ExprPtr>& given, const Scope& s) {
  if (given.size() != targets.size()) Raise(given.size() < targets.size() ? 947 : 913, d.table.position);
  std::string values;
  for (size_t i = 0; i < targets.size(); ++i) Append(values, StoreValue(*given[i], *targets[i], s));
  return values + defaults;
}

void Translator::Changes::Insert() {
  Gather();
  if (d.query) return InsertQuery();
  // A row of an object table may come as the object that it is.
  const bool call = table->rowType && d.values.size() == 1 && d.values[0]->op == Expr::Call;
  ObjectPtr type = call ? t.FCatalogue->Find(d.values[0]->qualifier, d.values[0]->name, t.FSchema) : nullptr;
  const bool object = type && type->id == table->rowType;
  out.sql = "INSERT INTO " + target + " (" + names + ") VALUES (" +
            Values(object ? d.values[0]->args : d.values, Scope()) + ")";
}

void Translator::Changes::InsertQuery() {
  Block b = t.EmitSelect(*d.query, nullptr, true);
  if (b.columns.size() != targets.size())
    Raise(b.columns.size() < targets.size() ? 947 : 913, d.table.position);
  std::string values;
  for (size_t i = 0; i < targets.size(); ++i)
    Append(values, t.Store({Place(i), b.columns[i].type}, *table, *targets[i], 0));
  out.sql = "INSERT INTO " + target + " (" + names + ") SELECT " + values + defaults + " FROM (" + b.sql +
            ") WHERE 1";
}

// ---- UPDATE and DELETE

std::string Translator::Changes::Sets(const Scope& s) {
  std::string text;
  for (auto& set : d.sets)
    Append(text, set.columns.size() > 1 ? SetMany(set, s)
                                        : Quote(set.columns[0].name) + " = " +
                                              StoreValue(*set.value, ColumnOf(set.columns[0]), s));
  return text;
}

// (a, b) = (query): the query once for each column.
std::string Translator::Changes::SetMany(const Dml::Set& set, const Scope& s) {
  if (set.value->op != Expr::Query) Raise(936, set.value->position);
  std::string text;
  for (size_t i = 0; i < set.columns.size(); ++i) {
    Block b = t.EmitSelect(*set.value->query, &s, true);
    if (b.columns.size() != set.columns.size())
      Raise(b.columns.size() < set.columns.size() ? 947 : 913, set.value->position);
    const Column& c = ColumnOf(set.columns[i]);
    Append(text, Quote(c.name) + " = (SELECT " + t.Store({Place(i), b.columns[i].type}, *table, c, 0) +
                     " FROM (" + b.sql + "))");
  }
  return text;
}

std::string Translator::Changes::Where() {
  if (!d.where) return {};
  std::vector<ExprPtr> conditions;
  Conjuncts(d.where, conditions);
  const bool counts = std::any_of(conditions.begin(), conditions.end(), [](auto& c) {
    return c->op == Expr::Binary &&
           std::any_of(c->args.begin(), c->args.end(), [](auto& a) { return IsRownum(*a); });
  });
  if (!counts) return " WHERE " + t.EmitCondition(*d.where, scope);
  // The first rows that a query finds.
  Select first;
  first.items.push_back({MakeExpr(Expr::Column, 0, "ROWID"), "", ""});
  first.from.push_back(d.table);
  first.where = d.where;
  return " WHERE " + alias + ".rowid IN (SELECT rowno(" + Place(0) + ") FROM (" +
         t.EmitSelect(first, nullptr, true).sql + "))";
}

void Translator::Changes::Update() {
  out.sql = "UPDATE " + target + " AS " + alias + " SET " + Sets(scope);
  out.sql += Where();
}

void Translator::Changes::Delete() { out.sql = "DELETE FROM " + target + " AS " + alias + Where(); }

// ---- MERGE

// An UPDATE of the rows that the source matches, then an INSERT of what matches none.
void Translator::Changes::Merge() {
  Source other;
  Scope both = scope, onlyOther;
  const std::string from = t.EmitSource(d.source, both, other);
  onlyOther.sources.push_back(other);
  both.sources.push_back(other);
  const std::string on = t.EmitCondition(*d.on, both);
  if (!d.sets.empty()) {
    const std::string filter = d.where ? " AND " + t.EmitCondition(*d.where, both) : "";
    out.sql = "UPDATE " + target + " AS " + alias + " SET " + Sets(both) + " FROM " + from + " WHERE " + on +
              filter;
  }
  if (!d.insertBranch) return;
  Gather();
  (out.sql.empty() ? out.sql : out.second) =
      "INSERT INTO " + target + " (" + names + ") SELECT " + Values(d.values, onlyOther) + " FROM " + from +
      " WHERE NOT EXISTS (SELECT 1 FROM " + target + " AS " + alias + " WHERE " + on + ")" +
      (d.insertWhere ? " AND " + t.EmitCondition(*d.insertWhere, onlyOther) : "");
}

// ---- RETURNING

void Translator::Changes::Return() {
  if (d.returning.empty()) {
    out.returnsRowid = d.kind != Dml::Merge;
    if (out.returnsRowid) out.sql += " RETURNING rowid";
    return;
  }
  Scope returned = scope;
  returned.sources[0].prefix.clear();
  std::string items;
  for (auto& e : d.returning) {
    Sql v = t.Emit(*e, returned);
    out.columns.push_back({"R" + std::to_string(out.columns.size()), v.type});
    Append(items, v.text);
  }
  out.sql += " RETURNING " + items;
}

Translated Translator::Change(const Dml& d) {
  Changes change(*this, d);
  switch (d.kind) {
    case Dml::Insert:
      change.Insert();
      break;
    case Dml::Update:
      change.Update();
      break;
    case Dml::Delete:
      change.Delete();
      break;
    case Dml::Merge:
      change.Merge();
      break;
  }
  change.Return();
  change.out.params = FParams;
  return change.out;
}

}  // namespace tervak::standin

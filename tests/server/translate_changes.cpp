// INSERT, UPDATE, DELETE and MERGE.
#include <algorithm>

#include "server/functions.h"
#include "server/parser.h"
#include "server/translation.h"

namespace tervak::standin {

// A value as the column takes it: converted, checked, padded.
std::string Translator::Store(const Sql& value, const Object& table, const Column& column, int position) {
  const Type& t = column.type;
  if (value.type.kind == Kind::Null) return "NULL";
  if ((t.kind == Kind::Object || t.kind == Kind::Ref) &&
      (value.type.kind != t.kind || !FCatalogue->IsA(value.type.object, t.object) ||
       // An attribute's value has no room to tell its own type.
       (t.kind == Kind::Object && table.kind == "TYPE" && value.type.object != t.object)))
    throw OraError(932, "inconsistent datatypes: expected " + TypeName(t) + " got " + TypeName(value.type),
                   position);
  std::string what =
      table.name.empty() ? "" : "\"" + table.owner + "\".\"" + table.name + "\".\"" + column.name + "\"";
  if (t.kind == Kind::Bfile && value.type.kind == t.kind) return value.text;
  if (t.IsLob() && value.type.kind == t.kind) return "keeplob(" + value.text + ")";
  if (t.IsLob() && !value.type.IsText() && !(t.kind == Kind::Blob && value.type.kind == Kind::Raw) &&
      value.type.kind != Kind::LongRaw)
    throw OraError(932, "inconsistent datatypes: expected " + TypeName(t) + " got " + TypeName(value.type),
                   position);
  if (t.IsLob())
    return "putlob(" + value.text + "," + KindCode(value.type.kind) + "," + KindCode(t.kind) + ")";
  std::string v = Convert(value, t.kind, position).text;
  switch (t.kind) {
    case Kind::Varchar:
      return "fittext(" + v + "," + std::to_string(t.chars) + ",0," + QuoteText(what) + ")";
    case Kind::Char:
      return "fittext(" + v + "," + std::to_string(t.chars) + ",1," + QuoteText(what) + ")";
    case Kind::Raw:
      return "fitraw(" + v + "," + std::to_string(t.chars) + "," + QuoteText(what) + ")";
    case Kind::Number:
      if (t.precision == 0) return v;
      return "fitnum(" + v + "," + std::to_string(t.precision) + "," + std::to_string(t.scale) + ")";
    case Kind::Timestamp:
    case Kind::TimestampTz:
    case Kind::TimestampLtz:
      return "fitstamp(" + v + "," + std::to_string(t.scale) + ")";
    default:
      return v;
  }
}

Translated Translator::Change(const Dml& d) {
  ObjectPtr table = FCatalogue->Find(d.table.schema, d.table.name, FSchema);
  if (!table || (table->kind != "TABLE" && table->kind != "VIEW")) Raise(942, d.table.position);
  if (table->kind == "VIEW") {
    // A view over one table stands for that table.
    Parser parser(table->text);
    SelectPtr query = parser.ParseSelect();
    if (query->from.size() != 1 || query->from[0].query || !query->group.empty())
      throw OraError(1732, "data manipulation operation not legal on this view", d.table.position);
    table = FCatalogue->Find(query->from[0].schema, query->from[0].name, table->owner);
  }
  if (!table || (table->owner == "SYS" && table->name != "PLAN_TABLE")) Raise(1031, d.table.position);
  Scope scope;
  Source source;
  source.alias = d.table.alias.empty() ? d.table.name : d.table.alias;
  source.schema = table->owner;
  source.columns = table->columns;
  source.id = table->id;
  std::string alias = "s" + std::to_string(++FCount);
  source.prefix = alias + ".";
  scope.sources.push_back(source);
  auto column = [&](const Dml::Target& target) -> const Column& {
    const Column* c = table->Find(target.name);
    if (!c) throw OraError(904, "\"" + target.name + "\": invalid identifier", target.position);
    return *c;
  };
  auto defaultOf = [&](const Column& c) {
    if (c.defaultText.empty()) return std::string("NULL");
    Parser parser(c.defaultText);
    Scope none;
    return Store(Emit(*parser.ParseExpr(), none), *table, c, 0);
  };
  auto storeValue = [&](const Expr& e, const Column& c, const Scope& s) {
    if (e.op == Expr::Call && e.name == "DEFAULT" && e.args.empty()) return defaultOf(c);
    return Store(Emit(e, s), *table, c, e.position);
  };
  // The target columns, their values in the order given, then the defaults of the others.
  std::vector<const Column*> targets;
  std::string names, rest;
  auto gather = [&] {
    if (d.columns.empty())
      for (auto& c : table->columns) targets.push_back(&c);
    for (size_t i = 0; i < d.columns.size(); ++i) targets.push_back(&column(d.columns[i]));
    for (auto c : targets) names += (names.empty() ? "" : ", ") + Quote(c->name);
    for (auto& c : table->columns)
      if (!c.defaultText.empty() && std::find(targets.begin(), targets.end(), &c) == targets.end()) {
        names += ", " + Quote(c.name);
        rest += ", " + defaultOf(c);
      }
  };
  auto sets = [&](const Scope& s) {
    std::string text;
    for (auto& [columns, value] : d.sets) {
      if (columns.size() == 1) {
        text += (text.empty() ? "" : ", ") + Quote(columns[0].name) + " = " +
                storeValue(*value, column(columns[0]), s);
        continue;
      }
      if (value->op != Expr::Query) Raise(936, value->position);
      for (size_t i = 0; i < columns.size(); ++i) {
        Block b = EmitSelect(*value->query, &s, true);
        if (b.columns.size() != columns.size())
          Raise(b.columns.size() < columns.size() ? 947 : 913, value->position);
        const Column& c = column(columns[i]);
        Sql item{"\"$" + std::to_string(i + 1) + "\"", b.columns[i].type, "", false};
        text += (text.empty() ? "" : ", ") + Quote(c.name) + " = (SELECT " + Store(item, *table, c, 0) +
                " FROM (" + b.sql + "))";
      }
    }
    return text;
  };
  auto where = [&](const Scope& s) {
    if (!d.where) return std::string();
    std::vector<ExprPtr> conditions;
    Conjuncts(d.where, conditions);
    if (std::any_of(conditions.begin(), conditions.end(), [](auto& c) {
          return c->op == Expr::Binary &&
                 std::any_of(c->args.begin(), c->args.end(), [](auto& a) { return IsRownum(*a); });
        })) {
      // The first rows that a query finds.
      Select first;
      auto row = std::make_shared<Expr>();
      row->op = Expr::Column;
      row->name = "ROWID";
      first.items.push_back({row, "", ""});
      first.from.push_back(d.table);
      first.where = d.where;
      return " WHERE " + alias + ".rowid IN (SELECT rowno(\"$1\") FROM (" +
             EmitSelect(first, nullptr, true).sql + "))";
    }
    Sql w = Emit(*d.where, s);
    if (w.type.kind != Kind::Boolean) Raise(920, d.where->position);
    return " WHERE " + w.text;
  };
  Translated out;
  std::string target = Quote(table->Table());
  if (d.kind == Dml::Insert) {
    gather();
    out.sql = "INSERT INTO " + target + " (" + names + ") ";
    if (d.query) {
      Block b = EmitSelect(*d.query, nullptr, true);
      if (b.columns.size() != targets.size())
        Raise(b.columns.size() < targets.size() ? 947 : 913, d.table.position);
      std::string values;
      for (size_t i = 0; i < targets.size(); ++i)
        values +=
            (i ? ", " : "") + Store({"\"$" + std::to_string(i + 1) + "\"", b.columns[i].type, "", false},
                                    *table, *targets[i], 0);
      out.sql += "SELECT " + values + rest + " FROM (" + b.sql + ") WHERE 1";
    } else {
      // A row of an object table may come as the object that it is.
      const bool object = table->rowType && d.values.size() == 1 && d.values[0]->op == Expr::Call;
      ObjectPtr type =
          object ? FCatalogue->Find(d.values[0]->qualifier, d.values[0]->name, FSchema) : nullptr;
      const auto& given = type && type->id == table->rowType ? d.values[0]->args : d.values;
      if (given.size() != targets.size()) Raise(given.size() < targets.size() ? 947 : 913, d.table.position);
      Scope none;
      std::string values;
      for (size_t i = 0; i < targets.size(); ++i)
        values += (i ? ", " : "") + storeValue(*given[i], *targets[i], none);
      out.sql += "VALUES (" + values + rest + ")";
    }
  } else if (d.kind == Dml::Update) {
    out.sql = "UPDATE " + target + " AS " + alias + " SET " + sets(scope);
    out.sql += where(scope);
  } else if (d.kind == Dml::Delete) {
    out.sql = "DELETE FROM " + target + " AS " + alias + where(scope);
  } else {
    Source other;
    Scope both = scope;
    std::string from = EmitSource(d.source, both, other);
    Scope onlyOther;
    onlyOther.sources.push_back(other);
    both.sources.push_back(other);
    std::string on = Emit(*d.on, both).text;
    if (!d.sets.empty()) {
      std::string filter = d.where ? " AND " + Emit(*d.where, both).text : "";
      out.sql = "UPDATE " + target + " AS " + alias + " SET " + sets(both) + " FROM " + from + " WHERE " +
                on + filter;
    }
    if (d.insertBranch) {
      gather();
      if (d.values.size() != targets.size())
        Raise(d.values.size() < targets.size() ? 947 : 913, d.table.position);
      std::string values;
      for (size_t i = 0; i < targets.size(); ++i)
        values += (i ? ", " : "") + storeValue(*d.values[i], *targets[i], onlyOther);
      (out.sql.empty() ? out.sql : out.second) =
          "INSERT INTO " + target + " (" + names + ") SELECT " + values + rest + " FROM " + from +
          " WHERE NOT EXISTS (SELECT 1 FROM " + target + " AS " + alias + " WHERE " + on + ")";
    }
  }
  if (!d.returning.empty()) {
    Scope returned;
    Source s = source;
    s.prefix.clear();
    returned.sources.push_back(s);
    out.sql += " RETURNING ";
    for (size_t i = 0; i < d.returning.size(); ++i) {
      Sql v = Emit(*d.returning[i], returned);
      out.columns.push_back({"R" + std::to_string(i), v.type, ""});
      out.sql += (i ? ", " : "") + v.text;
    }
  } else if (d.kind != Dml::Merge) {
    out.sql += " RETURNING rowid";
    out.returnsRowid = true;
  }
  out.params = FParams;
  out.table = table;
  return out;
}

}  // namespace tervak::standin

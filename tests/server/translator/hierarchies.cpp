#include "server/translator/hierarchies.h"

#include <algorithm>

#include "server/translator/translation.h"

namespace tervak::standin {

static bool HasPrior(const Expr& e) {
  return (e.op == Expr::Unary && e.name == "PRIOR") ||
         std::any_of(e.args.begin(), e.args.end(), [](auto& a) { return HasPrior(*a); });
}

void Translator::Hierarchy::Begin() {
  if (scope.sources.size() != 1) Unimplemented("CONNECT BY over several tables", 0);
  name = "h" + std::to_string(++t.FCount);
  walks = HasPrior(*select.connectBy);
  if (walks && scope.sources[0].id == 0) Unimplemented("CONNECT BY over a view", 0);
  Scope first = scope, next = scope;
  first.level = "num(1)";
  next.level = walks ? "num(" + name + ".n + 1)" : "num(n + 1)";
  if (walks) next.prior = "p" + scope.sources[0].prefix;
  start = select.startWith ? t.EmitCondition(*select.startWith, first) : "1";
  step = t.EmitCondition(*select.connectBy, next);
  scope.level = "num(" + name + ".n)";
  scope.hierarchy = this;
}

// Where a row stands among all, as a slash and digits: by ORDER SIBLINGS BY, or as the table has them.
std::string Translator::Hierarchy::RowKey() const {
  const auto& s = scope.sources[0];
  const std::string row = s.prefix + "rowid";
  if (!select.siblings) return "printf('/%012d', " + row + ")";
  Scope plain = scope;
  plain.hierarchy = nullptr;
  std::string order;
  for (auto& o : select.order) Append(order, t.Emit(*o.expr, plain).text + Direction(o));
  return "(SELECT printf('/%012d', place) FROM (SELECT " + row + " AS id, row_number() OVER (ORDER BY " +
         order + ") AS place FROM " + Quote(t.FCatalogue->ById(s.id)->Table()) + " AS " +
         s.prefix.substr(0, s.prefix.size() - 1) + ") WHERE id = " + row + ")";
}

std::string Translator::Hierarchy::Rows(const std::string& from) const {
  // Without PRIOR the same rows come again for each level: a way to count.
  if (!walks)
    return "(WITH RECURSIVE " + name + "(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM " + name + " WHERE " +
           step + ") SELECT n FROM " + name + ") AS " + name + ", " + from;
  // A path of keys puts each row behind its parent.
  const auto& s = scope.sources[0];
  const std::string row = s.prefix + "rowid", parent = "p" + s.prefix.substr(0, s.prefix.size() - 1),
                    parents = Quote(t.FCatalogue->ById(s.id)->Table()) + " AS " + parent, key = RowKey();
  std::string columns = "id, n, path", first = row + ", 1, " + key,
              next = row + ", " + name + ".n + 1, descend(" + name + ".path, " + key + ")";
  for (auto& c : carried) {
    columns += ", c" + std::to_string(&c - carried.data() + 1);
    first += ", " + c.first;
    next += ", " + c.next;
  }
  const std::string fresh = select.noCycle ? " AND instr(" + name + ".path, " + key + ") = 0" : "";
  // Behind a row that has children comes the first of them.
  const std::string leaf = marksLeaves ? ", ifnull(lead(n) OVER (ORDER BY path), 0) <= n AS leaf" : "";
  return "(WITH RECURSIVE " + name + "(" + columns + ") AS (SELECT " + first + " FROM " + from + " WHERE " +
         start + " UNION ALL SELECT " + next + " FROM " + name + " JOIN " + parents + " ON " + parent +
         ".rowid = " + name + ".id JOIN " + from + " ON " + step + fresh + ") SELECT *" + leaf + " FROM " +
         name + ") AS " + name + " JOIN " + from + " ON " + row + " = " + name + ".id";
}

// ---- what the query's expressions ask for

std::string Translator::Hierarchy::Carry(const std::string& first, const std::string& next) {
  const std::string column = NextCarried();
  carried.push_back({first, next});
  return column;
}

Translator::Sql Translator::Hierarchy::Root(const Expr& value) {
  const Sql v = t.Emit(value, scope);
  return {Carry(v.text, NextCarried()), v.type};
}

Translator::Sql Translator::Hierarchy::Path(const Expr& value, const Expr& separator) {
  const std::string part = "ifnull(" + t.Convert(t.Emit(separator, scope), Kind::Varchar).text +
                           ",'')||ifnull(" + t.Convert(t.Emit(value, scope), Kind::Varchar).text + ",'')";
  return {Carry(part, NextCarried() + "||" + part), TextType(4000)};
}

Translator::Sql Translator::Hierarchy::IsLeaf() {
  marksLeaves = true;
  return {"num(" + name + ".leaf)", NumberType()};
}

}  // namespace tervak::standin

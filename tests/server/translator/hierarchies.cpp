#include "server/translator/hierarchies.h"

#include <algorithm>

#include "server/translator/translation.h"

namespace tervak::standin {

static bool HasPrior(const Expr& e) {
  return (e.op == Expr::Unary && e.name == "PRIOR") ||
         std::any_of(e.args.begin(), e.args.end(), [](auto& a) { return HasPrior(*a); });
}

std::string Translator::Hierarchy::Emit(const std::string& from) {
  if (scope.sources.size() != 1) Unimplemented("CONNECT BY over several tables", 0);
  const std::string name = "h" + std::to_string(++t.FCount);
  std::string text = HasPrior(*select.connectBy) ? Walked(from, name) : Counted(from, name);
  scope.level = "num(" + name + ".n)";
  return text;
}

// Without PRIOR the same rows come again for each level: a way to count.
std::string Translator::Hierarchy::Counted(const std::string& from, const std::string& name) {
  Scope next = scope;
  next.level = "num(n + 1)";
  return "(WITH RECURSIVE " + name + "(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM " + name + " WHERE " +
         t.Emit(*select.connectBy, next).text + ") SELECT n FROM " + name + ") AS " + name + ", " + from;
}

// A path of row numbers puts each row behind its parent.
std::string Translator::Hierarchy::Walked(const std::string& from, const std::string& name) {
  const Source& s = scope.sources[0];
  if (s.id == 0) Unimplemented("CONNECT BY over a view", 0);
  const std::string row = s.prefix + "rowid", parent = "p" + s.prefix;
  Scope first = scope, next = scope;
  first.level = "num(1)";
  next.level = "num(" + name + ".n + 1)";
  next.prior = parent;
  const std::string start = select.startWith ? t.Emit(*select.startWith, first).text : "1",
                    step = t.Emit(*select.connectBy, next).text, path = "printf('%012d', " + row + ")";
  const std::string parents =
      Quote(t.FCatalogue->byId.at(s.id)->Table()) + " AS " + parent.substr(0, parent.size() - 1);
  order = " ORDER BY " + name + ".path";
  return "(WITH RECURSIVE " + name + "(id, n, path) AS (SELECT " + row + ", 1, " + path + " FROM " + from +
         " WHERE " + start + " UNION ALL SELECT " + row + ", " + name + ".n + 1, " + name + ".path || " +
         path + " FROM " + name + " JOIN " + parents + " ON " + parent + "rowid = " + name + ".id JOIN " +
         from + " ON " + step + ") SELECT * FROM " + name + ") AS " + name + " JOIN " + from + " ON " + row +
         " = " + name + ".id";
}

}  // namespace tervak::standin

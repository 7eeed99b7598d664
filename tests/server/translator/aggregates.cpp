// Aggregate and analytic functions.
#include <map>

#include "server/translator/translation.h"

namespace tervak::standin {

enum class Family {
  Count,
  Place,      // the row's place among the others
  Value,      // one of the values as it is
  Neighbour,  // LAG, LEAD
  List,
  Number  // computed exactly: see functions/aggregates.cpp
};
static const std::map<std::string_view, Family> kFamilies = {
    {"COUNT", Family::Count},      {"ROW_NUMBER", Family::Place},    {"RANK", Family::Place},
    {"DENSE_RANK", Family::Place}, {"NTILE", Family::Place},         {"MIN", Family::Value},
    {"MAX", Family::Value},        {"FIRST_VALUE", Family::Value},   {"LAST_VALUE", Family::Value},
    {"LAG", Family::Neighbour},    {"NTH_VALUE", Family::Neighbour}, {"LEAD", Family::Neighbour},
    {"LISTAGG", Family::List},     {"WM_CONCAT", Family::List},      {"SUM", Family::Number},
    {"AVG", Family::Number},       {"STDDEV", Family::Number},       {"VARIANCE", Family::Number},
    {"MEDIAN", Family::Number}};

bool IsAggregate(std::string_view name) { return kFamilies.count(name); }

std::string Translator::EmitWindow(const Expr& e, const Scope& scope) {
  if (!e.over) return {};
  std::string partition, order;
  for (auto& p : e.partition) Append(partition, Emit(*p, scope).text);
  for (auto& o : e.order) Append(order, Emit(*o.expr, scope).text + Direction(o));
  return " OVER (" + (partition.empty() ? "" : "PARTITION BY " + partition) +
         (order.empty() ? "" : " ORDER BY " + order) + e.frame + ")";
}

Translator::Sql Translator::EmitAggregate(const Expr& e, const Scope& scope) {
  const Family family = kFamilies.at(e.name);
  for (auto& a : e.args)
    if (a->op == Expr::Call && !a->over && a->qualifier.empty() && IsAggregate(a->name) && !e.over)
      Unimplemented("an aggregate of aggregates", e.position);
  const std::string function = Lower(e.name), window = EmitWindow(e, scope),
                    distinct = e.flag ? "DISTINCT " : "";
  if (family == Family::Count) {
    const bool rows = e.args.empty() || e.args[0]->op == Expr::Star;
    return {"num(count(" + (rows ? "*" : distinct + Emit(*e.args[0], scope).text) + ")" + window + ")",
            NumberType()};
  }
  if (family == Family::Place)
    return {
        "num(" + function + "(" + (e.args.empty() ? "" : Whole(Emit(*e.args[0], scope))) + ")" + window + ")",
        NumberType()};
  if (e.args.empty()) Raise(909, e.position);
  Sql a = Emit(*e.args[0], scope);
  a.type.nullable = true;
  if (family == Family::Value) return {function + "(" + distinct + a.text + ")" + window, a.type};
  if (family == Family::Neighbour) {
    std::string args = a.text;
    if (e.args.size() > 1) args += ", " + Whole(Emit(*e.args[1], scope));
    if (e.args.size() > 2) args += ", " + Convert(Emit(*e.args[2], scope), a.type.kind).text;
    return {function + "(" + args + ")" + window, a.type};
  }
  if (family == Family::List) {
    const std::string separator = e.args.size() > 1     ? Emit(*e.args[1], scope).text
                                  : e.name == "LISTAGG" ? "''"
                                                        : "','";
    const std::string key = e.within.empty() ? "NULL" : Emit(*e.within[0].expr, scope).text;
    const bool descending = !e.within.empty() && e.within[0].descending;
    return {"listagg(" + Convert(a, Kind::Varchar).text + "," + separator + "," + key + "," +
                (descending ? "1)" : "0)") + window,
            TextType(4000)};
  }
  Sql out{function + "_(" + distinct + Convert(a, Kind::Number, e.position).text + ")" + window,
          NumberType()};
  return IsFloat(a.type.kind) ? Convert(out, Kind::BinaryDouble) : out;
}

}  // namespace tervak::standin

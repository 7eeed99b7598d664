// Comparisons and the other conditions.
#include "server/translator/translation.h"

namespace tervak::standin {

std::string Translator::EmitCondition(const Expr& e, const Scope& scope) {
  Sql s = Emit(e, scope);
  if (s.type.kind != Kind::Boolean) Raise(920, e.position);
  return s.text;
}

std::string Translator::Compare(const Sql& a, const std::string& op, const Sql& b, int position) {
  if (op == "=" && !a.rowid.empty() && b.type.IsText()) return a.rowid + " = rowno(" + b.text + ")";
  if (op == "=" && !b.rowid.empty() && a.type.IsText()) return b.rowid + " = rowno(" + a.text + ")";
  const Kind k = Common(a.type, b.type, position);
  std::string x = Convert(a, k, position).text, y = Convert(b, k, position).text;
  if (k == Kind::TimestampTz) x = "substr(" + x + ",1,11)", y = "substr(" + y + ",1,11)";
  // Blank-padded comparison, unless a VARCHAR2 takes part.
  if (a.type.IsText() && b.type.IsText() && (a.type.kind == Kind::Char || b.type.kind == Kind::Char) &&
      (a.type.kind == Kind::Char || a.literal) && (b.type.kind == Kind::Char || b.literal))
    x = "rtrim(" + x + ",' ')", y = "rtrim(" + y + ",' ')";
  return x + " " + op + " " + y;
}

Translator::Sql Translator::EmitComparison(const Expr& e, const Scope& scope) {
  if (!e.qualifier.empty()) return EmitQuantified(e, scope);
  const Expr &left = *e.args[0], &right = *e.args[1];
  if (left.op == Expr::Tuple) {
    if (right.op != Expr::Tuple || right.args.size() != left.args.size())
      Unimplemented("comparison of lists", e.position);
    std::string text;
    for (size_t i = 0; i < right.args.size(); ++i)
      Append(text, Compare(Emit(*left.args[i], scope), "=", Emit(*right.args[i], scope), e.position),
             " AND ");
    return Truth("(" + text + ")");
  }
  Sql a = Emit(left, scope), b = Emit(right, scope);
  if (a.type.kind == Kind::Boolean && b.type.kind == Kind::Boolean)
    return Truth("(" + a.text + e.name + b.text + ")");
  return Truth(Compare(a, e.name, b, e.position));
}

// ANY, SOME and ALL, of a query or a list.
Translator::Sql Translator::EmitQuantified(const Expr& e, const Scope& scope) {
  const bool all = e.qualifier == "ALL";
  const Sql a = Emit(*e.args[0], scope);
  const Expr& right = *e.args[1];
  if (right.op == Expr::Query) {
    Block b = EmitSelect(*right.query, &scope, true);
    const std::string condition = Compare(a, e.name, {Place(0), b.columns[0].type}, e.position);
    return Truth(all ? "NOT EXISTS (SELECT 1 FROM (" + b.sql + ") WHERE NOT (" + condition + "))"
                     : "EXISTS (SELECT 1 FROM (" + b.sql + ") WHERE " + condition + ")");
  }
  std::string text;
  for (auto& item : right.op == Expr::Tuple ? right.args : std::vector<ExprPtr>{e.args[1]})
    Append(text, Compare(a, e.name, Emit(*item, scope), e.position), all ? " AND " : " OR ");
  return Truth("(" + text + ")");
}

Translator::Sql Translator::EmitIn(const Expr& e, const Scope& scope) {
  const std::string negation = e.flag ? "NOT " : "";
  std::string text;
  if (!e.query) {
    for (size_t i = 1; i < e.args.size(); ++i)
      Append(text,
             EmitComparison(*MakeExpr(Expr::Binary, e.position, "=", {e.args[0], e.args[i]}), scope).text,
             " OR ");
    return Truth("(" + negation + "(" + text + "))");
  }
  Block b = EmitSelect(*e.query, &scope, true);
  const auto parts = e.args[0]->op == Expr::Tuple ? e.args[0]->args : std::vector<ExprPtr>{e.args[0]};
  if (parts.size() != b.columns.size()) Raise(parts.size() < b.columns.size() ? 913 : 947, e.position);
  std::string columns;
  for (size_t i = 0; i < parts.size(); ++i) {
    const Sql a = Emit(*parts[i], scope), item{Place(i), b.columns[i].type};
    const Kind k = Common(a.type, item.type, e.position);
    Append(text, Convert(a, k).text, ",");
    Append(columns, Convert(item, k).text, ",");
  }
  return Truth("((" + text + ") " + negation + "IN (SELECT " + columns + " FROM (" + b.sql + ")))");
}

Translator::Sql Translator::EmitBetween(const Expr& e, const Scope& scope) {
  const Sql a = Emit(*e.args[0], scope);
  return Truth((e.flag ? "(NOT (" : "((") + Compare(a, ">=", Emit(*e.args[1], scope), e.position) + " AND " +
               Compare(a, "<=", Emit(*e.args[2], scope), e.position) + "))");
}

Translator::Sql Translator::EmitLike(const Expr& e, const Scope& scope) {
  std::string args;
  for (auto& a : e.args) Append(args, Convert(Emit(*a, scope), Kind::Varchar).text, ",");
  return Truth((e.flag ? "(NOT like_(" : "(like_(") + args + "))");
}

}  // namespace tervak::standin

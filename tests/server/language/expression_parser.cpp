// Reading expressions and conditions.
#include <algorithm>
#include <set>

#include "server/language/parser.h"
#include "server/values/formats.h"

namespace tervak::standin {

// Words that end an item, so they are no aliases.
static const std::set<std::string, std::less<>> kReserved = {
    "FROM",   "WHERE",   "GROUP",    "HAVING", "ORDER",  "UNION", "INTERSECT", "MINUS",   "ON",
    "USING",  "LEFT",    "RIGHT",    "FULL",   "INNER",  "CROSS", "JOIN",      "NATURAL", "CONNECT",
    "START",  "FOR",     "INTO",     "SET",    "AND",    "OR",    "NOT",       "IN",      "IS",
    "LIKE",   "BETWEEN", "THEN",     "ELSE",   "END",    "WHEN",  "ASC",       "DESC",    "SELECT",
    "VALUES", "BULK",    "FETCH",    "OFFSET", "AS",     "BY",    "RETURNING", "NULLS",   "WITH",
    "RETURN", "CASE",    "DISTINCT", "NULL",   "CREATE", "TABLE", "INSERT",    "UPDATE",  "DELETE",
    "EXISTS", "ALL",     "ANY"};

// Words that no bind may be called in SQL, unless it is quoted.
static const std::set<std::string, std::less<>> kReservedForBinds = {
    "ACCESS",     "ADD",      "ALL",        "ALTER",    "AND",        "ANY",        "AS",        "ASC",
    "AUDIT",      "BETWEEN",  "BY",         "CHAR",     "CHECK",      "CLUSTER",    "COLUMN",    "COMMENT",
    "COMPRESS",   "CONNECT",  "CREATE",     "CURRENT",  "DATE",       "DECIMAL",    "DEFAULT",   "DELETE",
    "DESC",       "DISTINCT", "DROP",       "ELSE",     "EXCLUSIVE",  "EXISTS",     "FILE",      "FLOAT",
    "FOR",        "FROM",     "GRANT",      "GROUP",    "HAVING",     "IDENTIFIED", "IMMEDIATE", "IN",
    "INCREMENT",  "INDEX",    "INITIAL",    "INSERT",   "INTEGER",    "INTERSECT",  "INTO",      "IS",
    "LEVEL",      "LIKE",     "LOCK",       "LONG",     "MAXEXTENTS", "MINUS",      "MLSLABEL",  "MODE",
    "MODIFY",     "NOAUDIT",  "NOCOMPRESS", "NOT",      "NOWAIT",     "NULL",       "NUMBER",    "OF",
    "OFFLINE",    "ON",       "ONLINE",     "OPTION",   "OR",         "ORDER",      "PCTFREE",   "PRIOR",
    "PUBLIC",     "RAW",      "RENAME",     "RESOURCE", "REVOKE",     "ROW",        "ROWID",     "ROWNUM",
    "ROWS",       "SELECT",   "SESSION",    "SET",      "SHARE",      "SIZE",       "SMALLINT",  "START",
    "SUCCESSFUL", "SYNONYM",  "SYSDATE",    "TABLE",    "THEN",       "TO",         "TRIGGER",   "UID",
    "UNION",      "UNIQUE",   "UPDATE",     "USER",     "VALIDATE",   "VALUES",     "VARCHAR",   "VARCHAR2",
    "VIEW",       "WHENEVER", "WHERE",      "WITH"};

ExprPtr MakeExpr(Expr::Op op, int position, std::string name, std::vector<ExprPtr> args) {
  auto e = std::make_shared<Expr>();
  e->op = op;
  e->position = position;
  e->name = std::move(name);
  e->args = std::move(args);
  return e;
}

bool Parser::IsAlias() const {
  return Peek().kind == Token::Quoted || (Peek().kind == Token::Name && !kReserved.count(Peek().text));
}

std::vector<ExprPtr> Parser::ParseList() {
  std::vector<ExprPtr> list;
  do list.push_back(ParseExpr());
  while (Accept(","));
  return list;
}

std::string Parser::ParseExprText() {
  const int from = Peek().position;
  ParseExpr();
  return TextSince(from);
}

// ---- operators

ExprPtr Parser::ParseExpr() { return ParseOr(); }

ExprPtr Parser::ParseOr() {
  ExprPtr left = ParseAnd();
  while (Is("OR")) {
    int at = Take().position;
    left = MakeExpr(Expr::Binary, at, "OR", {left, ParseAnd()});
  }
  return left;
}

ExprPtr Parser::ParseAnd() {
  ExprPtr left = ParseNot();
  while (Is("AND")) {
    int at = Take().position;
    left = MakeExpr(Expr::Binary, at, "AND", {left, ParseNot()});
  }
  return left;
}

ExprPtr Parser::ParseNot() {
  if (!Is("NOT")) return ParseComparison();
  int at = Take().position;
  return MakeExpr(Expr::Unary, at, "NOT", {ParseNot()});
}

ExprPtr Parser::ParseComparison() {
  if (Is("EXISTS (")) {
    ExprPtr e = MakeExpr(Expr::Exists, Take().position);
    Take();
    e->query = ParseSelect();
    Expect(")", 907);
    return e;
  }
  ExprPtr left = ParseSum();
  while (ExprPtr more = ParseCondition(left)) left = more;
  return left;
}

ExprPtr Parser::ParseCondition(const ExprPtr& left) {
  const int at = Peek().position;
  const bool negated = IsAny({"NOT IN", "NOT LIKE", "NOT BETWEEN"});
  if (negated) Take();
  ExprPtr e;
  if (Accept("IN")) {
    e = ParseIn(left, at);
  } else if (Accept("BETWEEN")) {
    ExprPtr low = ParseSum();
    Expect("AND");
    e = MakeExpr(Expr::Between, at, "", {left, low, ParseSum()});
  } else if (Accept("LIKE")) {
    e = MakeExpr(Expr::Like, at, "", {left, ParseSum()});
    if (Accept("ESCAPE")) e->args.push_back(ParseSum());
  }
  if (e) {
    e->flag = negated;
    return e;
  }
  if (Accept("IS")) {
    e = MakeExpr(Expr::IsNull, at, "", {left});
    e->flag = Accept("NOT");
    Expect("NULL", 908);
    return e;
  }
  if (!IsAny({"=", "<>", "<=", ">=", "<", ">"})) return nullptr;
  const std::string op = Take().text, quantifier = IsAny({"ANY", "SOME", "ALL"}) ? Take().text : "";
  e = MakeExpr(Expr::Binary, at, op, {left, ParseSum()});
  e->qualifier = quantifier;
  return e;
}

ExprPtr Parser::ParseIn(const ExprPtr& left, int position) {
  ExprPtr e = MakeExpr(Expr::In, position, "", {left});
  if (IsAny({"( SELECT", "( WITH"})) {
    Take();
    e->query = ParseSelect();
    Expect(")", 907);
  } else if (Accept("(")) {
    for (auto& item : ParseList()) e->args.push_back(item);
    Expect(")", 907);
  } else {
    e->args.push_back(ParseSum());
  }
  return e;
}

ExprPtr Parser::ParseSum() {
  ExprPtr left = ParseProduct();
  while (IsAny({"+", "-", "||"})) {
    Token op = Take();
    left = MakeExpr(Expr::Binary, op.position, op.text, {left, ParseProduct()});
  }
  return left;
}

ExprPtr Parser::ParseProduct() {
  ExprPtr left = ParseUnary();
  while (IsAny({"*", "/", "MOD"})) {
    Token op = Take();
    left = MakeExpr(op.text == "MOD" ? Expr::Call : Expr::Binary, op.position, op.text, {left, ParseUnary()});
  }
  return left;
}

ExprPtr Parser::ParseUnary() {
  if (IsAny({"-", "+", "PRIOR", "CONNECT_BY_ROOT"})) {
    Token op = Take();
    ExprPtr value = ParseUnary();
    return op.text == "+" ? value : MakeExpr(Expr::Unary, op.position, op.text, {value});
  }
  ExprPtr e = ParsePrimary();
  while (Accept("AT TIME ZONE")) e = MakeExpr(Expr::Call, e->position, "AT TIME ZONE", {e, ParsePrimary()});
  if (Accept("**")) return MakeExpr(Expr::Call, e->position, "POWER", {e, ParseUnary()});
  return e;
}

// ---- operands

ExprPtr Parser::ParsePrimary() {
  const Token& t = Peek();
  switch (t.kind) {
    case Token::Number:
    case Token::String: {
      Token value = Take();
      return MakeExpr(value.kind == Token::Number ? Expr::Number : Expr::String, value.position, value.text);
    }
    case Token::Bind:
      return ParseBind();
    case Token::Symbol:
      if (Is("(")) return ParseParentheses();
      if (Is("*")) return MakeExpr(Expr::Star, Take().position);
      Fail(936);
    case Token::Name:
    case Token::Quoted:
      return ParseNamed();
    default:
      Fail(936);
  }
}

ExprPtr Parser::ParseBind() {
  const Token t = Take();
  const bool quoted = FText[t.position + 1] == '"';
  if (!FPlsql && !quoted && kReservedForBinds.count(t.text)) Raise(1745, t.position);
  ExprPtr e = MakeExpr(Expr::Bind, t.position, t.text);
  auto known = FPlsql ? std::find(FBinds.begin(), FBinds.end(), t.text) : FBinds.end();
  e->index = static_cast<int>(known - FBinds.begin());
  if (known == FBinds.end()) FBinds.push_back(t.text);
  if (FPlsql && Accept("(")) {  // an element of a bound table
    e->args.push_back(ParseExpr());
    Expect(")", 907);
  }
  if (Accept(".")) return MakeExpr(Expr::Attribute, t.position, "." + Identifier(904), {e});
  return e;
}

ExprPtr Parser::ParseParentheses() {
  const int at = Take().position;
  if (IsAny({"SELECT", "WITH"})) {
    ExprPtr e = MakeExpr(Expr::Query, at);
    e->query = ParseSelect();
    Expect(")", 907);
    return e;
  }
  std::vector<ExprPtr> list = ParseList();
  Expect(")", 907);
  return list.size() == 1 ? list[0] : MakeExpr(Expr::Tuple, at, "", std::move(list));
}

const Parser::Form Parser::kForms[] = {
    {"NULL", &Parser::ParseNull},       {"TRUE", &Parser::ParseTrue},
    {"FALSE", &Parser::ParseFalse},     {"CASE", &Parser::ParseCase},
    {"CAST (", &Parser::ParseCast},     {"XMLSERIALIZE (", &Parser::ParseSerialize},
    {"CURSOR (", &Parser::ParseCursor}, {"EXTRACT (", &Parser::ParseExtract},
    {"TRIM (", &Parser::ParseTrim}};

ExprPtr Parser::ParseCase(int position) {
  ExprPtr e = MakeExpr(Expr::Case, position);
  if (!Is("WHEN")) {
    e->name = "SIMPLE";
    e->args.push_back(ParseExpr());
  }
  while (Accept("WHEN")) {
    e->args.push_back(ParseExpr());
    Expect("THEN");
    e->args.push_back(ParseExpr());
  }
  if (Accept("ELSE")) e->args.push_back(ParseExpr());
  Expect("END");
  return e;
}

ExprPtr Parser::ParseCast(int position) {
  ExprPtr e = MakeExpr(Expr::Cast, position, "", {ParseExpr()});
  Expect("AS");
  e->type = ParseType();
  return e;
}

ExprPtr Parser::ParseSerialize(int position) {
  if (!Accept("CONTENT")) Expect("DOCUMENT");
  ExprPtr e = MakeExpr(Expr::Cast, position, "", {ParseExpr()});
  e->type = Accept("AS") ? ParseType() : TypeOf(Kind::Clob);
  return e;
}

ExprPtr Parser::ParseCursor(int position) {
  ExprPtr e = MakeExpr(Expr::Cursor, position);
  e->query = ParseSelect();
  return e;
}

ExprPtr Parser::ParseExtract(int position) {
  std::string part = Identifier();
  Expect("FROM");
  return MakeExpr(Expr::Call, position, "EXTRACT " + part, {ParseExpr()});
}

ExprPtr Parser::ParseTrim(int position) {
  const std::string name = Accept("LEADING") ? "LTRIM" : Accept("TRAILING") ? "RTRIM" : "TRIM";
  Accept("BOTH");
  std::vector<ExprPtr> args;
  if (!Is("FROM")) args.push_back(ParseExpr());
  if (Accept("FROM")) args.insert(args.begin(), ParseExpr());
  return MakeExpr(Expr::Call, position, name, std::move(args));
}

// ---- literals

static ExprPtr MakeLiteral(int position, const Type& type, std::string value) {
  ExprPtr e = MakeExpr(Expr::Literal, position, std::move(value));
  e->type = type;
  return e;
}

// TIMESTAMP '...', with an offset or a region's name or without.
static ExprPtr TimestampLiteral(int position, const std::string& text) {
  auto zone = std::find_if(text.begin() + static_cast<long>(std::min<size_t>(text.size(), 11)), text.end(),
                           [](char c) { return c == '+' || c == '-' || isalpha(static_cast<uint8_t>(c)); });
  const bool zoned = zone != text.end();
  Type type = TypeOf(zoned ? Kind::TimestampTz : Kind::Timestamp);
  type.scale = 9;
  std::string model = "YYYY-MM-DD HH24:MI:SS";
  if (text.find('.') != std::string::npos) model += ".FF";
  if (zoned) model += " TZR";
  Moment m = ParseMoment(text, model);
  return MakeLiteral(position, type, zoned ? m.Zoned() : m.Stamp());
}

// A number of one unit.
static Interval IntervalOf(const std::string& text, const std::string& unit, int position) {
  Decimal d;
  if (!Decimal::Parse(text, d)) Raise(1867, position);
  const int64_t factor = unit == "YEAR"     ? 12
                         : unit == "DAY"    ? 86400
                         : unit == "HOUR"   ? 3600
                         : unit == "MINUTE" ? 60
                                            : 1;
  const Decimal scaled = d * Decimal(factor), rest = scaled - scaled.Truncated(0);
  return {scaled.Int(), static_cast<int>((rest * Decimal(1000000000)).Int())};
}

ExprPtr Parser::ParseInterval(int position) {
  std::string text = Take().text, unit = Identifier();
  auto skipPrecision = [&] {
    if (!Accept("(")) return;
    Take();
    if (Accept(",")) Take();
    Expect(")", 907);
  };
  skipPrecision();
  if (Accept("TO")) {
    unit += " TO " + Identifier();
    skipPrecision();
  }
  const bool years = unit[0] == 'Y' || unit == "MONTH";
  const Type type = TypeOf(years ? Kind::IntervalYm : Kind::IntervalDs);
  if (unit == "YEAR TO MONTH") return MakeLiteral(position, type, ParseIntervalYm(text));
  if (unit == "DAY TO SECOND") return MakeLiteral(position, type, ParseIntervalDs(text));
  const Interval i = IntervalOf(text, unit, position);
  return MakeLiteral(position, type, years ? i.YmWire() : i.DsWire());
}

// ---- names

// [schema .] [table .] name, table.*, function(...), and what begins with a word of its own.
ExprPtr Parser::ParseNamed() {
  const int at = Peek().position;
  for (auto& form : kForms)
    if (Accept(form.words)) {
      ExprPtr e = (this->*form.parse)(at);
      if (form.words.back() == '(') Expect(")", 907);
      return e;
    }
  if (Peek(1).kind == Token::String) {
    if (Accept("DATE"))
      return MakeLiteral(at, TypeOf(Kind::Date), ParseMoment(Take().text, "YYYY-MM-DD").Date());
    if (Accept("TIMESTAMP")) return TimestampLiteral(at, Take().text);
    if (Accept("INTERVAL")) return ParseInterval(at);
  }
  if (Peek().kind == Token::Name && kReserved.count(Peek().text) && !Is("(", 1)) Fail(936);
  ExprPtr e = MakeExpr(Expr::Column, at, Identifier(936));
  while (Accept(".")) {
    e->qualifier += (e->qualifier.empty() ? "" : ".") + e->name;
    if (Accept("*")) {
      e->op = Expr::Star;
      e->name.clear();
      return e;
    }
    e->name = Identifier(1747);
  }
  if (Accept("@")) Identifier();
  if (Accept("( + )")) {
    e->flag = true;
  } else if (Accept("(")) {
    ParseCall(*e);
    if (FPlsql && Accept("."))  // a field of a table's element
      e = MakeExpr(Expr::Attribute, at, "." + Identifier(), {e});
    if (Accept("WITHIN GROUP")) {
      Expect("(", 906);
      e->within = ParseOrder();
      Expect(")", 907);
    }
    ParseOver(*e);
  } else if (FPlsql && Is("%") && Peek(1).kind == Token::Name) {
    Take();
    e = MakeExpr(Expr::Attribute, at, "%" + Take().text, {e});
  }
  return e;
}

void Parser::ParseCall(Expr& call) {
  call.op = Expr::Call;
  call.flag = Accept("DISTINCT") || Accept("UNIQUE");
  if (Accept(")")) return;
  do {
    std::string argName;
    if (Is("=>", 1)) argName = Identifier(), Take();
    call.argNames.push_back(argName);
    call.args.push_back(ParseExpr());
  } while (Accept(","));
  Expect(")", 907);
}

void Parser::ParseOver(Expr& call) {
  if (!Accept("OVER")) return;
  Expect("(", 906);
  call.over = true;
  if (Accept("PARTITION BY")) call.partition = ParseList();
  call.order = ParseOrder();
  if (IsAny({"ROWS", "RANGE"}))
    while (Peek().kind == Token::Number || IsAny({"ROWS", "RANGE", "BETWEEN", "UNBOUNDED", "PRECEDING", "AND",
                                                  "CURRENT", "ROW", "FOLLOWING"}))
      call.frame += " " + Take().text;
  Expect(")", 907);
}

std::vector<Order> Parser::ParseOrder() {
  std::vector<Order> list;
  if (!Accept("ORDER BY") && !Accept("ORDER SIBLINGS BY")) return list;
  do {
    Order o;
    o.expr = ParseExpr();
    o.descending = Accept("DESC");
    if (!o.descending) Accept("ASC");
    if (Accept("NULLS FIRST")) o.nulls = 1;
    if (Accept("NULLS LAST")) o.nulls = 2;
    list.push_back(o);
  } while (Accept(","));
  return list;
}

std::vector<ExprPtr> Parser::ParseInto(bool* bulk) {
  std::vector<ExprPtr> into;
  if (Accept("BULK COLLECT")) *bulk = true;
  if (!Accept("INTO")) return into;
  do into.push_back(ParsePrimary());
  while (Accept(","));
  return into;
}

}  // namespace tervak::standin

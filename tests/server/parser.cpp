// Reading: tokens and expressions. Queries and DML are in statement_parser.cpp, PL/SQL in plsql_parser.cpp.
#include <algorithm>
#include <set>

#include "server/formats.h"
#include "server/syntax.h"

namespace tervak::standin {

namespace {

// Words that end an item, so they are no aliases.
const std::set<std::string, std::less<>> kReserved = {
    "FROM",   "WHERE",   "GROUP",    "HAVING", "ORDER",  "UNION", "INTERSECT", "MINUS",   "ON",
    "USING",  "LEFT",    "RIGHT",    "FULL",   "INNER",  "CROSS", "JOIN",      "NATURAL", "CONNECT",
    "START",  "FOR",     "INTO",     "SET",    "AND",    "OR",    "NOT",       "IN",      "IS",
    "LIKE",   "BETWEEN", "THEN",     "ELSE",   "END",    "WHEN",  "ASC",       "DESC",    "SELECT",
    "VALUES", "BULK",    "FETCH",    "OFFSET", "AS",     "BY",    "RETURNING", "NULLS",   "WITH",
    "RETURN", "CASE",    "DISTINCT", "NULL",   "CREATE", "TABLE", "INSERT",    "UPDATE",  "DELETE",
    "EXISTS", "ALL",     "ANY"};

}  // namespace

ExprPtr MakeExpr(Expr::Op op, int position, std::string name, std::vector<ExprPtr> args) {
  auto e = std::make_shared<Expr>();
  e->op = op;
  e->position = position;
  e->name = std::move(name);
  e->args = std::move(args);
  return e;
}

Parser::Parser(std::string_view text) : FText(text) {
  size_t i = 0, n = text.size();
  auto word = [](char c) {
    return isalnum(static_cast<uint8_t>(c)) || c == '_' || c == '$' || c == '#' || (c & 0x80);
  };
  while (i < n) {
    char c = text[i];
    if (isspace(static_cast<uint8_t>(c)) || c == 0) {
      ++i;
      continue;
    }
    if (c == '-' && i + 1 < n && text[i + 1] == '-') {
      while (i < n && text[i] != '\n') ++i;
      continue;
    }
    if (c == '/' && i + 1 < n && text[i + 1] == '*') {
      size_t end = text.find("*/", i + 2);
      i = end == std::string_view::npos ? n : end + 2;
      continue;
    }
    Token t;
    t.position = static_cast<int>(i);
    bool nationalOrQ = (c == 'q' || c == 'Q' || c == 'n' || c == 'N') && i + 1 < n;
    size_t quote = i;
    if (nationalOrQ && (c == 'n' || c == 'N')) ++quote;
    bool alternative = quote + 2 < n && (text[quote] == 'q' || text[quote] == 'Q') && text[quote + 1] == '\'';
    if (alternative) {
      char open = text[quote + 2];
      char close = open == '[' ? ']' : open == '{' ? '}' : open == '(' ? ')' : open == '<' ? '>' : open;
      size_t end = text.find(std::string{close, '\''}, quote + 3);
      if (end == std::string_view::npos) Raise(1756, t.position);
      t.kind = Token::String;
      t.text = text.substr(quote + 3, end - quote - 3);
      i = end + 2;
    } else if (c == '\'' || (quote > i && text[quote] == '\'')) {
      t.kind = Token::String;
      i = quote + 1;
      for (;;) {
        if (i >= n) Raise(1756, t.position);
        if (text[i] == '\'') {
          if (i + 1 < n && text[i + 1] == '\'') {
            ++i;
          } else {
            break;
          }
        }
        t.text += text[i++];
      }
      ++i;
    } else if (c == '"') {
      size_t end = text.find('"', i + 1);
      if (end == std::string_view::npos) Raise(1740, t.position);
      t.kind = Token::Quoted;
      t.text = text.substr(i + 1, end - i - 1);
      i = end + 1;
    } else if (isdigit(static_cast<uint8_t>(c)) ||
               (c == '.' && i + 1 < n && isdigit(static_cast<uint8_t>(text[i + 1])))) {
      size_t start = i;
      while (i < n && isdigit(static_cast<uint8_t>(text[i]))) ++i;
      if (i < n && text[i] == '.' && !(i + 1 < n && text[i + 1] == '.')) {
        ++i;
        while (i < n && isdigit(static_cast<uint8_t>(text[i]))) ++i;
      }
      if (i + 1 < n && (text[i] == 'e' || text[i] == 'E') &&
          (isdigit(static_cast<uint8_t>(text[i + 1])) ||
           (i + 2 < n && (text[i + 1] == '-' || text[i + 1] == '+') &&
            isdigit(static_cast<uint8_t>(text[i + 2]))))) {
        i += 2;
        while (i < n && isdigit(static_cast<uint8_t>(text[i]))) ++i;
      }
      t.kind = Token::Number;
      t.text = text.substr(start, i - start);
      if (i < n && (text[i] == 'd' || text[i] == 'D' || text[i] == 'f' || text[i] == 'F') &&
          (i + 1 == n || !word(text[i + 1])))
        t.text += static_cast<char>(toupper(text[i++]));
    } else if (c == ':' && i + 1 < n && (word(text[i + 1]) || text[i + 1] == '"')) {
      size_t start = ++i;
      t.kind = Token::Bind;
      if (text[i] == '"') {
        size_t end = text.find('"', i + 1);
        if (end == std::string_view::npos) Raise(1740, t.position);
        t.text = text.substr(i + 1, end - i - 1);
        i = end + 1;
      } else {
        while (i < n && word(text[i])) ++i;
        t.text = Upper(text.substr(start, i - start));
      }
    } else if (word(c)) {
      size_t start = i;
      while (i < n && word(text[i])) ++i;
      t.kind = Token::Name;
      t.text = Upper(text.substr(start, i - start));
    } else {
      t.kind = Token::Symbol;
      static const char* const doubles[] = {
          ":=", "<=", ">=", "<>", "!=", "^=", "||", "=>", "..", "**", "<<", ">>"};
      t.text = std::string(1, c);
      for (auto d : doubles)
        if (text.compare(i, 2, d) == 0) t.text = d;
      i += t.text.size();
      if (t.text == "!=" || t.text == "^=") t.text = "<>";
    }
    t.end = static_cast<int>(i);
    FTokens.push_back(std::move(t));
  }
  Token end;
  end.position = end.end = static_cast<int>(n);
  FTokens.push_back(end);
}

const Token& Parser::Peek(int ahead) const { return FTokens[std::min(FAt + ahead, FTokens.size() - 1)]; }

Token Parser::Take() {
  Token t = Peek();
  if (FAt + 1 < FTokens.size()) ++FAt;
  return t;
}

bool Parser::Is(std::string_view word, int ahead) const {
  size_t blank = word.find(' ');
  const Token& t = Peek(ahead);
  if ((t.kind != Token::Name && t.kind != Token::Symbol) || t.text != word.substr(0, blank)) return false;
  return blank == std::string_view::npos || Is(word.substr(blank + 1), ahead + 1);
}

bool Parser::Accept(std::string_view word) {
  if (!Is(word)) return false;
  FAt += 1 + std::count(word.begin(), word.end(), ' ');
  return true;
}

void Parser::Expect(std::string_view word, int error) {
  if (!Accept(word)) Fail(error);
}

void Parser::ExpectEnd() {
  if (AtEnd()) return;
  Fail(Is(";") ? 911 : 933);
}

std::string Parser::Identifier(int error) {
  const Token& t = Peek();
  if (t.kind != Token::Quoted && t.kind != Token::Name) Fail(error);
  if (t.text.size() > 128) Fail(972);
  return Take().text;
}

From Parser::ParseTableName() {
  From f;
  f.position = Peek().position;
  f.name = Identifier();
  if (Accept(".")) f.schema = f.name, f.name = Identifier();
  if (Accept("@")) f.link = Identifier();
  return f;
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

ExprPtr Parser::ParseExpr() { return ParseOr(); }

ExprPtr Parser::ParseOr() {
  ExprPtr left = ParseAnd();
  while (Is("OR")) {
    int at = Take().position;
    ExprPtr right = ParseAnd();
    left = MakeExpr(Expr::Binary, at, "OR", {left, right});
  }
  return left;
}

ExprPtr Parser::ParseAnd() {
  ExprPtr left = ParseNot();
  while (Is("AND")) {
    int at = Take().position;
    ExprPtr right = ParseNot();
    left = MakeExpr(Expr::Binary, at, "AND", {left, right});
  }
  return left;
}

ExprPtr Parser::ParseNot() {
  if (Is("NOT")) {
    int at = Take().position;
    return MakeExpr(Expr::Unary, at, "NOT", {ParseNot()});
  }
  return ParseComparison();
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
  for (;;) {
    int at = Peek().position;
    bool negated = Is("NOT IN") || Is("NOT LIKE") || Is("NOT BETWEEN");
    if (negated) Take();
    ExprPtr e;
    if (Accept("IS")) {
      e = MakeExpr(Expr::IsNull, at, "", {left});
      e->flag = Accept("NOT");
      if (!Accept("NULL")) Fail(908);
    } else if (Accept("IN")) {
      e = MakeExpr(Expr::In, at, "", {left});
      if (Is("( SELECT") || Is("( WITH")) {
        Take();
        e->query = ParseSelect();
        Expect(")", 907);
      } else if (Accept("(")) {
        for (auto& item : ParseList()) e->args.push_back(item);
        Expect(")", 907);
      } else {
        e->args.push_back(ParseSum());
      }
      e->flag = negated;
    } else if (Accept("BETWEEN")) {
      ExprPtr low = ParseSum();
      Expect("AND");
      e = MakeExpr(Expr::Between, at, "", {left, low, ParseSum()});
      e->flag = negated;
    } else if (Accept("LIKE")) {
      e = MakeExpr(Expr::Like, at, "", {left, ParseSum()});
      if (Accept("ESCAPE")) e->args.push_back(ParseSum());
      e->flag = negated;
    } else {
      static const char* const operators[] = {"=", "<>", "<=", ">=", "<", ">"};
      for (auto op : operators)
        if (Accept(op)) {
          std::string quantifier = Is("ANY") || Is("SOME") || Is("ALL") ? Take().text : "";
          ExprPtr right = ParseSum();
          e = MakeExpr(Expr::Binary, at, op, {left, right});
          e->qualifier = quantifier;
          break;
        }
      if (!e) return left;
    }
    left = e;
  }
}

ExprPtr Parser::ParseSum() {
  ExprPtr left = ParseProduct();
  while (Is("+") || Is("-") || Is("||")) {
    Token op = Take();
    ExprPtr right = ParseProduct();
    left = MakeExpr(Expr::Binary, op.position, op.text, {left, right});
  }
  return left;
}

ExprPtr Parser::ParseProduct() {
  ExprPtr left = ParseUnary();
  while (Is("*") || Is("/") || Is("MOD")) {
    Token op = Take();
    ExprPtr right = ParseUnary();
    left = op.text == "MOD" ? MakeExpr(Expr::Call, op.position, "MOD", {left, right})
                            : MakeExpr(Expr::Binary, op.position, op.text, {left, right});
  }
  return left;
}

ExprPtr Parser::ParseUnary() {
  if (Is("-") || Is("+") || Is("PRIOR") || Is("CONNECT_BY_ROOT")) {
    Token op = Take();
    ExprPtr value = ParseUnary();
    return op.text == "+" ? value : MakeExpr(Expr::Unary, op.position, op.text, {value});
  }
  ExprPtr e = ParsePrimary();
  while (Accept("AT TIME ZONE")) e = MakeExpr(Expr::Call, e->position, "AT TIME ZONE", {e, ParsePrimary()});
  if (Accept("**")) return MakeExpr(Expr::Call, e->position, "POWER", {e, ParseUnary()});
  return e;
}

ExprPtr Parser::ParsePrimary() {
  const Token t = Peek();
  switch (t.kind) {
    case Token::Number:
      Take();
      return MakeExpr(Expr::Number, t.position, t.text);
    case Token::String:
      Take();
      return MakeExpr(Expr::String, t.position, t.text);
    case Token::Bind: {
      Take();
      ExprPtr e = MakeExpr(Expr::Bind, t.position, t.text);
      auto known = std::find(FBinds.begin(), FBinds.end(), t.text);
      if (FPlsql && known != FBinds.end()) {
        e->index = static_cast<int>(known - FBinds.begin());
      } else {
        e->index = static_cast<int>(FBinds.size());
        FBinds.push_back(t.text);
      }
      if (FPlsql && Is("(")) {  // an element of a bound table
        Take();
        e->args.push_back(ParseExpr());
        Expect(")", 907);
      }
      if (Accept(".")) return MakeExpr(Expr::Attribute, t.position, "." + Identifier(904), {e});
      return e;
    }
    case Token::Symbol:
      if (t.text == "(") {
        Take();
        if (Is("SELECT") || Is("WITH")) {
          ExprPtr e = MakeExpr(Expr::Query, t.position);
          e->query = ParseSelect();
          Expect(")", 907);
          return e;
        }
        std::vector<ExprPtr> list = ParseList();
        Expect(")", 907);
        return list.size() == 1 ? list[0] : MakeExpr(Expr::Tuple, t.position, "", std::move(list));
      }
      if (t.text == "*") return Take(), MakeExpr(Expr::Star, t.position);
      Fail(936);
    case Token::Name:
    case Token::Quoted:
      return ParseNamed();
    default:
      Fail(936);
  }
}

ExprPtr Parser::ParseNamed() {
  const Token t = Peek();
  bool plain = t.kind == Token::Name;
  if (plain) {
    if (Accept("NULL")) return MakeExpr(Expr::Null, t.position);
    if (Accept("TRUE") || Accept("FALSE")) return MakeExpr(Expr::Call, t.position, t.text);
    if ((t.text == "DATE" || t.text == "TIMESTAMP") && Peek(1).kind == Token::String) {
      Take();
      std::string text = Take().text;
      ExprPtr e = MakeExpr(Expr::Literal, t.position);
      if (t.text == "DATE") {
        e->type = TypeOf(Kind::Date);
        e->name = ParseMoment(text, "YYYY-MM-DD").Date();
      } else {
        size_t zone = 11;  // of an offset or a region's name
        while (zone < text.size() && text[zone] != '+' && text[zone] != '-' &&
               !isalpha(static_cast<uint8_t>(text[zone])))
          ++zone;
        if (zone >= text.size()) zone = std::string::npos;
        e->type = TypeOf(zone == std::string::npos ? Kind::Timestamp : Kind::TimestampTz);
        e->type.scale = 9;
        std::string model = "YYYY-MM-DD HH24:MI:SS";
        if (text.find('.') != std::string::npos) model += ".FF";
        if (zone != std::string::npos) model += " TZR";
        Moment m = ParseMoment(text, model);
        e->name = zone == std::string::npos ? m.Stamp() : m.Zoned();
      }
      return e;
    }
    if (t.text == "INTERVAL" && Peek(1).kind == Token::String) {
      Take();
      std::string text = Take().text, unit = Identifier();
      if (Accept("(")) Take(), Accept(",") ? (void)Take() : (void)0, Expect(")", 907);
      if (Accept("TO")) {
        unit += " TO " + Identifier();
        if (Accept("(")) Take(), Expect(")", 907);
      }
      ExprPtr e = MakeExpr(Expr::Literal, t.position);
      bool years = unit[0] == 'Y' || unit == "MONTH";
      e->type = TypeOf(years ? Kind::IntervalYm : Kind::IntervalDs);
      e->type.precision = years ? 2 : 2;
      if (unit == "YEAR TO MONTH") {
        e->name = ParseIntervalYm(text);
      } else if (unit == "DAY TO SECOND") {
        e->name = ParseIntervalDs(text);
      } else {
        Decimal d;
        if (!Decimal::Parse(text, d)) Raise(1867, t.position);
        int64_t factor = unit == "YEAR"     ? 12
                         : unit == "DAY"    ? 86400
                         : unit == "HOUR"   ? 3600
                         : unit == "MINUTE" ? 60
                                            : 1;
        Decimal scaled = d * Decimal(factor);
        Interval i{scaled.Int(),
                   static_cast<int>(((scaled - scaled.Truncated(0)) * Decimal(1000000000)).Int())};
        e->name = years ? i.YmWire() : i.DsWire();
      }
      return e;
    }
    if (Accept("CASE")) {
      ExprPtr e = MakeExpr(Expr::Case, t.position);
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
    if (Is("CAST (")) {
      Take(), Take();
      ExprPtr e = MakeExpr(Expr::Cast, t.position, "", {ParseExpr()});
      Expect("AS");
      e->type = ParseType();
      Expect(")", 907);
      return e;
    }
    if (Is("XMLSERIALIZE (")) {
      Take(), Take();
      if (!Accept("CONTENT")) Expect("DOCUMENT");
      ExprPtr e = MakeExpr(Expr::Cast, t.position, "", {ParseExpr()});
      e->type = Accept("AS") ? ParseType() : TypeOf(Kind::Clob);
      Expect(")", 907);
      return e;
    }
    if (Is("CURSOR (")) {
      Take(), Take();
      ExprPtr e = MakeExpr(Expr::Cursor, t.position);
      e->query = ParseSelect();
      Expect(")", 907);
      return e;
    }
    if (Is("EXTRACT (")) {
      Take(), Take();
      std::string part = Identifier();
      Expect("FROM");
      ExprPtr e = MakeExpr(Expr::Call, t.position, "EXTRACT " + part, {ParseExpr()});
      Expect(")", 907);
      return e;
    }
    if (Is("TRIM (")) {
      Take(), Take();
      std::string name = "TRIM";
      if (Is("LEADING") || Is("TRAILING") || Is("BOTH")) {
        std::string side = Take().text;
        name = side == "LEADING" ? "LTRIM" : side == "TRAILING" ? "RTRIM" : "TRIM";
      }
      std::vector<ExprPtr> args;
      if (!Is("FROM")) args.push_back(ParseExpr());
      if (Accept("FROM")) args.insert(args.begin(), ParseExpr());
      Expect(")", 907);
      return MakeExpr(Expr::Call, t.position, name, std::move(args));
    }
    if (kReserved.count(t.text) && !Is("(", 1)) Fail(936);
  }
  // [schema .] [table .] name, table.*, function(...)
  std::string qualifier, name = Identifier(936);
  while (Is(".")) {
    Take();
    qualifier += (qualifier.empty() ? "" : ".") + name;
    if (Accept("*")) {
      ExprPtr e = MakeExpr(Expr::Star, t.position);
      e->qualifier = qualifier;
      return e;
    }
    name = Identifier(1747);
  }
  if (Accept("@")) Identifier();
  if (Is("( + )")) {
    Take(), Take(), Take();
    ExprPtr e = MakeExpr(Expr::Column, t.position, name);
    e->qualifier = qualifier;
    e->flag = true;
    return e;
  }
  ExprPtr e = MakeExpr(Expr::Column, t.position, name);
  e->qualifier = qualifier;
  if (Accept("(")) {
    e->op = Expr::Call;
    e->flag = Accept("DISTINCT") || Accept("UNIQUE");
    if (!Accept(")")) {
      do {
        std::string argName;
        if (Is("=>", 1)) argName = Identifier(), Take();
        e->argNames.push_back(argName);
        e->args.push_back(ParseExpr());
      } while (Accept(","));
      Expect(")", 907);
    }
    if (FPlsql && Accept(".")) {  // a field of a table's element
      ExprPtr element = e;
      e = MakeExpr(Expr::Attribute, t.position, "." + Identifier(), {element});
    }
    if (Accept("WITHIN GROUP")) {
      Expect("(", 906);
      e->order = ParseOrder();
      Expect(")", 907);
    }
    ParseOver(*e);
  } else if (FPlsql && Is("%") && Peek(1).kind == Token::Name) {
    Take();
    std::string attribute = Take().text;
    e = MakeExpr(Expr::Attribute, t.position, "%" + attribute, {e});
  }
  return e;
}

void Parser::ParseOver(Expr& call) {
  if (!Accept("OVER")) return;
  Expect("(", 906);
  call.over = true;
  if (Accept("PARTITION BY")) call.partition = ParseList();
  call.order = ParseOrder();
  Expect(")", 907);
}

std::vector<Order> Parser::ParseOrder() {
  std::vector<Order> list;
  if (!Accept("ORDER BY")) return list;
  do {
    Order o;
    o.expr = ParseExpr();
    if (Accept("DESC"))
      o.descending = true;
    else
      Accept("ASC");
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

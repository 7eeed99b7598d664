// Reading queries.
#include <cctype>

#include "server/language/parser.h"

namespace tervak::standin {

std::vector<std::pair<std::string, SelectPtr>> Parser::ParseWith() {
  std::vector<std::pair<std::string, SelectPtr>> with;
  if (!Accept("WITH")) return with;
  do {
    std::string name = Identifier();
    std::vector<std::string> columns;
    if (Accept("(")) columns = Names();
    Expect("AS");
    Expect("(", 906);
    SelectPtr query = ParseSelect();
    Expect(")", 907);
    for (size_t i = 0; i < columns.size() && i < query->items.size(); ++i) query->items[i].alias = columns[i];
    with.emplace_back(name, query);
  } while (Accept(","));
  return with;
}

SelectPtr Parser::ParseSelect() {
  auto with = ParseWith();
  SelectPtr first = ParseQueryTerm();
  while (IsAny({"UNION", "INTERSECT", "MINUS", "EXCEPT"})) {
    std::string op = Take().text;
    if (op == "UNION" && Accept("ALL")) op = "UNION ALL";
    first->compound.emplace_back(op, ParseQueryTerm());
  }
  first->with = std::move(with);
  first->siblings = Is("ORDER SIBLINGS BY");
  first->order = ParseOrder();
  ParseRowLimit(*first);
  return first;
}

SelectPtr Parser::ParseWholeQuery() {
  SelectPtr query = ParseSelect();
  if (Accept("FOR UPDATE")) {
    query->forUpdate = true;
    if (Accept("OF")) ParseList();
    query->noWait = Accept("NOWAIT");
    if (Accept("WAIT")) Take();
    Accept("SKIP LOCKED");
  }
  return query;
}

// [OFFSET n ROWS] [FETCH FIRST n ROWS ONLY]
void Parser::ParseRowLimit(Select& select) {
  if (Accept("OFFSET")) {
    select.offset = ParsePrimary();
    if (!Accept("ROWS")) Expect("ROW");
  }
  if (Accept("FETCH")) {
    if (!Accept("FIRST")) Expect("NEXT");
    select.limit = IsAny({"ROW", "ROWS"}) ? MakeExpr(Expr::Number, 0, "1") : ParsePrimary();
    if (!Accept("ROWS")) Expect("ROW");
    Expect("ONLY");
  }
}

SelectPtr Parser::ParseQueryTerm() {
  if (!Accept("(")) return ParseQueryBlock();
  SelectPtr inner = ParseSelect();
  Expect(")", 907);
  if (inner->compound.empty() && inner->order.empty()) return inner;
  auto outer = std::make_shared<Select>();  // keeps the inner order and set operations together
  outer->items.push_back({MakeExpr(Expr::Star, 0), "", ""});
  From f;
  f.query = inner;
  outer->from.push_back(f);
  return outer;
}

Select::Item Parser::ParseItem() {
  Select::Item item;
  int from = Peek().position;
  item.expr = ParseExpr();
  for (char c : TextSince(from))
    if (!isspace(static_cast<uint8_t>(c))) item.text += c;
  item.text = Upper(item.text);
  if (Accept("AS"))
    item.alias = Identifier(923);
  else if (IsAlias())
    item.alias = Identifier();
  return item;
}

SelectPtr Parser::ParseQueryBlock() {
  Expect("SELECT", 900);
  auto s = std::make_shared<Select>();
  s->distinct = Accept("DISTINCT") || Accept("UNIQUE");
  if (!s->distinct) Accept("ALL");
  do s->items.push_back(ParseItem());
  while (Accept(","));
  if (IsAny({"INTO", "BULK"})) s->into = ParseInto(&s->bulk);
  Expect("FROM", 923);
  ParseFrom(*s);
  if (Accept("WHERE")) s->where = ParseExpr();
  for (int i = 0; i < 2; ++i) {  // in either order
    if (Accept("START WITH")) s->startWith = ParseExpr();
    if (Accept("CONNECT BY")) s->noCycle = Accept("NOCYCLE"), s->connectBy = ParseExpr();
  }
  if (Accept("GROUP BY")) s->group = ParseList();
  if (Accept("HAVING")) s->having = ParseExpr();
  return s;
}

From Parser::ParseSource() {
  From f;
  f.position = Peek().position;
  if (IsAny({"( SELECT", "( WITH", "( ("})) {
    Take();
    f.query = ParseSelect();
    Expect(")", 907);
  } else if (Accept("TABLE (") || Accept("THE (")) {
    f.function = ParseExpr();
    Expect(")", 907);
  } else {
    f = ParseTableName();
  }
  if (IsAlias()) f.alias = Identifier();
  return f;
}

std::string Parser::ParseJoin() {
  if (Accept("CROSS JOIN")) return "CROSS";
  if (Accept("NATURAL JOIN")) return "NATURAL";
  if (Accept("INNER JOIN") || Accept("JOIN")) return "INNER";
  if (!IsAny({"LEFT", "RIGHT", "FULL"})) return "";
  std::string side = Take().text;
  Accept("OUTER");
  Expect("JOIN");
  return side;
}

void Parser::ParseFrom(Select& s) {
  do {
    s.from.push_back(ParseSource());
    for (std::string join; !(join = ParseJoin()).empty();) {
      From f = ParseSource();
      f.join = join;
      if (Accept("ON")) {
        f.on = ParseExpr();
      } else if (Accept("USING")) {
        Expect("(", 906);
        f.usingColumns = Names();
      } else if (join != "CROSS" && join != "NATURAL") {
        Fail(905);
      }
      s.from.push_back(f);
    }
  } while (Accept(","));
}

}  // namespace tervak::standin

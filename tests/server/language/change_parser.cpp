// Reading INSERT, UPDATE, DELETE and MERGE.
#include "server/language/parser.h"

namespace tervak::standin {

std::shared_ptr<Dml> Parser::ParseDml() {
  auto d = std::make_shared<Dml>();
  if (Accept("INSERT"))
    ParseInsert(*d);
  else if (Accept("UPDATE"))
    ParseUpdate(*d);
  else if (Accept("DELETE"))
    ParseDelete(*d);
  else
    Expect("MERGE", 900), ParseMerge(*d);
  if (Accept("RETURNING") || Accept("RETURN")) {
    d->returning = ParseList();
    d->into = ParseInto(&d->bulk);
    if (d->into.size() != d->returning.size()) Fail(d->into.empty() ? 925 : 913);
  }
  return d;
}

void Parser::ParseInsert(Dml& d) {
  d.kind = Dml::Insert;
  Expect("INTO", 925);
  ParseTarget(d);
  if (!Is("( SELECT") && Accept("(")) d.columns = ParseColumns();
  if (Accept("VALUES"))
    d.values = ParseValues();
  else if (IsAny({"SELECT", "WITH", "("}))
    d.query = ParseSelect();
  else
    Fail(926);
}

void Parser::ParseUpdate(Dml& d) {
  d.kind = Dml::Update;
  ParseTarget(d);
  Expect("SET", 971);
  ParseSets(d);
  if (Accept("WHERE")) d.where = ParseExpr();
}

void Parser::ParseDelete(Dml& d) {
  d.kind = Dml::Delete;
  Accept("FROM");
  ParseTarget(d);
  if (Accept("WHERE")) d.where = ParseExpr();
}

void Parser::ParseMerge(Dml& d) {
  d.kind = Dml::Merge;
  Expect("INTO", 925);
  ParseTarget(d);
  Expect("USING");
  d.source = ParseSource();
  Expect("ON");
  d.on = ParseExpr();
  while (Accept("WHEN")) {
    if (Accept("MATCHED THEN")) {
      Expect("UPDATE");
      Expect("SET");
      ParseSets(d);
      if (Accept("WHERE")) d.where = ParseExpr();
    } else {
      Expect("NOT MATCHED THEN");
      Expect("INSERT");
      d.insertBranch = true;
      if (Accept("(")) d.columns = ParseColumns();
      Expect("VALUES", 926);
      d.values = ParseValues();
      if (Accept("WHERE")) d.insertWhere = ParseExpr();
    }
  }
}

void Parser::ParseTarget(Dml& d) {
  d.table = ParseTableName();
  if (IsAlias()) d.table.alias = Identifier();
}

// The table's name or alias may stand before it.
Dml::Target Parser::ParseColumn() {
  Dml::Target column{"", Peek().position};
  do column.name = Identifier();
  while (Accept("."));
  return column;
}

std::vector<Dml::Target> Parser::ParseColumns() {
  std::vector<Dml::Target> columns;
  do columns.push_back(ParseColumn());
  while (Accept(","));
  Expect(")", 907);
  return columns;
}

ExprPtr Parser::ParseValue() {
  return Is("DEFAULT") ? MakeExpr(Expr::Call, Take().position, "DEFAULT") : ParseExpr();
}

std::vector<ExprPtr> Parser::ParseValues() {
  std::vector<ExprPtr> values;
  Expect("(", 906);
  do values.push_back(ParseValue());
  while (Accept(","));
  Expect(")", 907);
  return values;
}

void Parser::ParseSets(Dml& d) {
  do {
    Dml::Set set;
    set.columns = Accept("(") ? ParseColumns() : std::vector{ParseColumn()};
    Expect("=", 927);
    set.value = ParseValue();
    d.sets.push_back(std::move(set));
  } while (Accept(","));
}

}  // namespace tervak::standin

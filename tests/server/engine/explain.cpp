#include "server/engine/explain.h"

#include <algorithm>

#include "server/translator/sql_text.h"

namespace tervak::standin {

// Raises what is wrong with it, at its place in the whole text.
static ParsedPtr ParseExplained(Engine& engine, const std::string& text, int start) {
  try {
    ParsedPtr statement = Parse(text);
    BindNames names;
    names.types.resize(statement->binds.size(), TextType(4000));
    if (statement->kind == Parsed::Query)
      engine.Translate(*statement->query, names);
    else if (statement->kind == Parsed::Change)
      engine.Translate(*statement->change, names);
    else
      Raise(905);
    return statement;
  } catch (const OraError& e) {
    throw OraError(e.code, e.Text(), e.position + start);
  }
}

// A row for the statement and one for each table of a query.
void ExplainPlan(Engine& engine, Parser& p) {
  p.Expect("PLAN");
  std::string id, table = "PLAN_TABLE";
  if (p.Accept("SET")) {
    p.Expect("STATEMENT_ID");
    p.Expect("=");
    id = p.Take().text;
  }
  if (p.Accept("INTO")) {
    From into = p.ParseTableName();
    table = (into.schema.empty() ? "" : Quote(into.schema) + ".") + Quote(into.name);
  }
  p.Expect("FOR");
  const int start = p.Peek().position;
  const ParsedPtr statement = ParseExplained(engine, p.TextFrom(start), start);
  int line = 0;
  auto row = [&](const std::string& operation, const std::string& options, const std::string& object) {
    ParsedPtr insert = Parse(
        "insert into " + table +
        " (statement_id, timestamp, operation, options, object_name, id, parent_id, position) values (" +
        QuoteText(id) + ", sysdate, " + QuoteText(operation) + ", " + QuoteText(options) + ", " +
        QuoteText(object) + ", " + std::to_string(line) + ", " + (line ? "0" : "null") + ", " +
        std::to_string(std::max(line, 1)) + ")");
    BindNames none;
    engine.Run(engine.Translate(*insert->change, none), none, [](auto&) { return Datum(); });
    ++line;
  };
  row(statement->word + " STATEMENT", "", "");
  if (statement->query)
    for (auto& from : statement->query->from)
      if (!from.name.empty()) row("TABLE ACCESS", "FULL", from.name);
}

}  // namespace tervak::standin

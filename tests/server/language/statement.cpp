#include "server/language/statement.h"

#include <algorithm>

#include "server/language/parser.h"

namespace tervak::standin {

namespace {

// First words, what they begin, and the number that the end of a call reports.
struct {
  std::string_view words;
  Parsed::Kind kind;
  int type = 0;
} constexpr kStatements[] = {{"SELECT", Parsed::Query, 3},      {"WITH", Parsed::Query, 3},
                             {"(", Parsed::Query, 3},           {"INSERT", Parsed::Change, 2},
                             {"UPDATE", Parsed::Change, 6},     {"DELETE", Parsed::Change, 7},
                             {"MERGE", Parsed::Change, 189},    {"BEGIN", Parsed::Block, 47},
                             {"DECLARE", Parsed::Block, 47},    {"<<", Parsed::Block, 47},
                             {"CALL", Parsed::Block, 170},      {"COMMIT", Parsed::Control, 44},
                             {"ROLLBACK", Parsed::Control, 45}, {"SAVEPOINT", Parsed::Control},
                             {"SET", Parsed::Control},          {"LOCK", Parsed::Control},
                             {"EXPLAIN", Parsed::Control, 50},  {"ALTER SESSION", Parsed::Control, 15},
                             {"ALTER", Parsed::Ddl, 15},        {"CREATE", Parsed::Ddl, 1},
                             {"DROP", Parsed::Ddl, 12},         {"TRUNCATE", Parsed::Ddl},
                             {"COMMENT", Parsed::Ddl},          {"GRANT", Parsed::Ddl},
                             {"REVOKE", Parsed::Ddl},           {"RENAME", Parsed::Ddl},
                             {"ANALYZE", Parsed::Ddl}};

void ParseChange(Parser& parser, Parsed& p) {
  p.change = parser.ParseDml();
  parser.ExpectEnd();
  for (auto& e : p.change->into) {
    if (e->op != Expr::Bind) Raise(904, e->position);
    p.returned.push_back(e->index);
  }
}

// CALL f(...) [INTO :x], as a block.
CodePtr ParseCall(Parser& parser) {
  parser.Take();
  auto block = std::make_shared<Code>(), call = std::make_shared<Code>();
  block->kind = Code::Block;
  block->body.push_back(call);
  call->kind = Code::Call;
  call->value = parser.ParseExpr();
  if (parser.Accept("INTO")) call->kind = Code::Assign, call->target = parser.ParseExpr();
  return block;
}

void ParsePlsql(Parser& parser, Parsed& p) {
  parser.FPlsql = true;
  try {
    p.block = p.word == "CALL" ? ParseCall(parser) : parser.ParseBlock();
    if (!parser.AtEnd()) parser.Fail(900);
  } catch (const OraError& e) {
    if (e.code == 3001) throw;
    const std::string symbol = parser.AtEnd() ? "end-of-file" : parser.Peek().text;
    const int position = parser.Peek().position;
    throw OraError(6550,
                   Place(p.text, position).Text() + ":\nPLS-00103: Encountered the symbol \"" + symbol + "\"",
                   position);
  }
}

}  // namespace

Place::Place(const std::string& text, int position) {
  const std::string_view before = std::string_view(text).substr(0, position);
  line = std::count(before.begin(), before.end(), '\n') + 1;
  column = static_cast<int64_t>(before.size() - (before.rfind('\n') + 1)) + 1;
}

std::string Place::Text() const {
  return "line " + std::to_string(line) + ", column " + std::to_string(column);
}

ParsedPtr Parse(const std::string& text) {
  auto p = std::make_shared<Parsed>();
  p->text = text;
  Parser parser(text);
  auto known = std::find_if(std::begin(kStatements), std::end(kStatements),
                            [&](auto& s) { return parser.Is(s.words); });
  if (known == std::end(kStatements)) Raise(900);
  p->word = parser.Peek().text;
  p->kind = known->kind;
  p->type = known->type;
  if (p->kind == Parsed::Query) {
    p->query = parser.ParseWholeQuery();
    parser.ExpectEnd();
    if (!p->query->into.empty()) Raise(905);
  } else if (p->kind == Parsed::Change) {
    ParseChange(parser, *p);
  } else if (p->kind == Parsed::Block) {
    ParsePlsql(parser, *p);
  }
  p->binds = parser.FBinds;
  return p;
}

}  // namespace tervak::standin

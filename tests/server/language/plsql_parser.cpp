// Reading PL/SQL.
#include "server/language/parser.h"

namespace tervak::standin {

static CodePtr MakeCode(Code::Kind kind, int position) {
  auto c = std::make_shared<Code>();
  c->kind = kind;
  c->position = position;
  return c;
}

// ---- blocks and declarations

CodePtr Parser::ParseBlock() {
  CodePtr b = MakeCode(Code::Block, Peek().position);
  if (Accept("DECLARE")) ParseDeclarations(*b);
  ParseBody(*b);
  return b;
}

void Parser::ParseBody(Code& block) {
  Expect("BEGIN");
  block.body = ParseStatements({"END", "EXCEPTION"});
  if (Accept("EXCEPTION")) block.handlers = ParseHandlers();
  Expect("END");
  if (!Is(";")) Identifier();
  Expect(";");
}

std::vector<Handler> Parser::ParseHandlers() {
  std::vector<Handler> handlers;
  while (Accept("WHEN")) {
    Handler h;
    do h.names.push_back(Identifier());
    while (Accept("OR"));
    Expect("THEN");
    h.body = ParseStatements({"WHEN", "END"});
    handlers.push_back(std::move(h));
  }
  return handlers;
}

std::vector<Variable> Parser::ParseParameters() {
  std::vector<Variable> list;
  if (!Accept("(")) return list;
  do {
    Variable v;
    v.name = Identifier();
    bool in = Accept("IN");
    if (Accept("OUT")) v.mode = in ? 2 : 1;
    Accept("NOCOPY");
    ParseTypeOf(v);
    v.type.chars = 0;  // they take texts of any length, a CHAR too
    if (Accept("DEFAULT") || Accept(":=")) v.initial = ParseExpr();
    list.push_back(v);
  } while (Accept(","));
  Expect(")", 907);
  return list;
}

void Parser::ParseDeclarations(Code& block) {
  while (!Is("BEGIN")) {
    if (AtEnd()) Fail(6550);
    if (IsAny({"PROCEDURE", "FUNCTION"})) {
      block.subprograms.push_back(ParseRoutine());
      continue;
    }
    if (Accept("PRAGMA")) {
      ParsePragma(block);
      continue;
    }
    block.variables.push_back(Accept("CURSOR")                      ? ParseCursorDeclaration()
                              : Accept("TYPE") || Accept("SUBTYPE") ? ParseTypeDeclaration()
                                                                    : ParseVariable());
    Expect(";");
  }
}

// EXCEPTION_INIT(name, -number) gives an exception its error; the others are for the compiler.
void Parser::ParsePragma(Code& block) {
  if (Accept("EXCEPTION_INIT (")) {
    const std::string name = Identifier();
    Expect(",", 917);
    Accept("-");
    const int error = Integer();
    for (auto& v : block.variables)
      if (v.name == name) v.error = error;
  }
  while (!AtEnd() && !Accept(";")) Take();
}

Variable Parser::ParseHead() {
  Variable v;
  const bool function = Take().text == "FUNCTION";
  v.name = ParseTableName().name;
  v.parameters = ParseParameters();
  if (function) Expect("RETURN"), ParseTypeOf(v);
  return v;
}

RoutinePtr Parser::ParseRoutine() {
  auto routine = std::make_shared<Routine>();
  routine->header = ParseHead();
  while (!AtEnd() && !IsAny({"IS", "AS"})) Take();  // AUTHID, DETERMINISTIC ...
  Take();
  routine->body = MakeCode(Code::Block, Peek().position);
  ParseDeclarations(*routine->body);
  ParseBody(*routine->body);
  return routine;
}

Variable Parser::ParseCursorDeclaration() {
  Variable v;
  v.name = Identifier();
  v.parameters = ParseParameters();
  Expect("IS");
  v.type = TypeOf(Kind::Cursor);
  v.cursor = ParseWholeQuery();
  return v;
}

Variable Parser::ParseTypeDeclaration() {
  Variable v;
  v.name = Identifier();
  v.isType = true;
  Expect("IS");
  const bool array = Accept("VARRAY");
  if (array) Expect("("), Take(), Expect(")"), Expect("OF");
  if (Accept("RECORD (")) {
    do {
      Variable field;
      field.name = Identifier();
      ParseTypeOf(field);
      v.parameters.push_back(field);
    } while (Accept(","));
    Expect(")", 907);
  } else if (array || Accept("TABLE OF")) {
    v.element = ParseType(&v.like, &v.row);
    v.type = TypeOf(Kind::Table);
    if (Accept("INDEX BY")) ParseType();
  } else if (Accept("REF CURSOR")) {
    v.type = TypeOf(Kind::Cursor);
    if (Accept("RETURN")) ParseType(&v.like, &v.row);
  } else {
    ParseTypeOf(v);
  }
  return v;
}

Variable Parser::ParseVariable() {
  Variable v;
  v.name = Identifier();
  Accept("CONSTANT");
  if (Accept("EXCEPTION")) return v;
  ParseTypeOf(v);
  Accept("NOT NULL");
  if (Accept(":=") || Accept("DEFAULT")) v.initial = ParseExpr();
  return v;
}

// ---- statements

const Parser::Statement Parser::kStatements[] = {
    {"NULL", Code::Null, &Parser::ParseNothing},
    {"IF", Code::If, &Parser::ParseIf},
    {"CASE", Code::If, &Parser::ParseCaseStatement},
    {"LOOP", Code::Loop, &Parser::ParseLoop},
    {"WHILE", Code::While, &Parser::ParseWhile},
    {"FOR", Code::ForRange, &Parser::ParseFor},
    {"FORALL", Code::Forall, &Parser::ParseForall},
    {"EXIT", Code::Exit, &Parser::ParseWhen},
    {"CONTINUE", Code::Continue, &Parser::ParseWhen},
    {"RETURN", Code::Return, &Parser::ParseReturn},
    {"RAISE", Code::Raise, &Parser::ParseRaise},
    {"COMMIT", Code::Commit, &Parser::ParseRollback},
    {"ROLLBACK", Code::Rollback, &Parser::ParseRollback},
    {"SAVEPOINT", Code::Savepoint, &Parser::ParseSavepoint},
    {"SET TRANSACTION", Code::SetTransaction, &Parser::ParseSetTransaction},
    {"OPEN", Code::Open, &Parser::ParseOpen},
    {"FETCH", Code::Fetch, &Parser::ParseFetch},
    {"CLOSE", Code::Close, &Parser::ParseClose},
    {"EXECUTE IMMEDIATE", Code::Execute, &Parser::ParseExecute}};

CodePtr Parser::ParseStatement() {
  CodePtr c = MakeCode(Code::Null, Peek().position);
  if (Accept("<<")) Identifier(), Expect(">>");
  if (IsAny({"BEGIN", "DECLARE"})) return ParseBlock();
  const Statement* known = nullptr;
  for (auto& s : kStatements)
    if (!known && Accept(s.words)) known = &s;
  if (known) {
    c->kind = known->kind;
    (this->*known->parse)(*c);
  } else if (IsAny({"SELECT", "WITH"})) {
    ParseQueryStatement(*c);
  } else if (IsAny({"INSERT", "UPDATE", "DELETE", "MERGE"})) {
    c->kind = Code::Change;
    c->change = ParseDml();
  } else {
    ParseAssignmentOrCall(*c);
  }
  Expect(";", 6550);
  return c;
}

CodeList Parser::ParseStatements(std::initializer_list<std::string_view> ends) {
  CodeList list;
  while (!IsAny(ends)) {
    if (AtEnd()) Fail(6550);
    list.push_back(ParseStatement());
  }
  if (list.empty()) Fail(6550);
  return list;
}

void Parser::ParseIf(Code& c) {
  do {
    ExprPtr condition = ParseExpr();
    Expect("THEN");
    c.branches.emplace_back(condition, ParseStatements({"ELSIF", "ELSE", "END"}));
  } while (Accept("ELSIF"));
  if (Accept("ELSE")) c.body = ParseStatements({"END"});
  Expect("END IF");
}

// As an IF that compares. Without ELSE, one of the branches must be right.
void Parser::ParseCaseStatement(Code& c) {
  const ExprPtr subject = Is("WHEN") ? nullptr : ParseExpr();
  while (Accept("WHEN")) {
    ExprPtr condition = ParseExpr();
    if (subject) condition = MakeExpr(Expr::Binary, condition->position, "=", {subject, condition});
    Expect("THEN");
    c.branches.emplace_back(condition, ParseStatements({"WHEN", "ELSE", "END"}));
  }
  if (Accept("ELSE")) {
    c.body = ParseStatements({"END"});
  } else {
    c.body.push_back(MakeCode(Code::Raise, c.position));
    c.body.back()->name = "CASE_NOT_FOUND";
  }
  Expect("END CASE");
}

void Parser::ParseLoop(Code& c) {
  c.body = ParseStatements({"END"});
  Expect("END LOOP");
  if (!Is(";")) Identifier();
}

void Parser::ParseWhile(Code& c) {
  c.value = ParseExpr();
  Expect("LOOP");
  ParseLoop(c);
}

// FOR i IN [REVERSE] a .. b, FOR r IN (query), FOR r IN cursor
void Parser::ParseFor(Code& c) {
  c.name = Identifier();
  Expect("IN");
  c.reverse = Accept("REVERSE");
  if (IsAny({"( SELECT", "( WITH"})) {
    Take();
    c.query = ParseWholeQuery();
    Expect(")", 907);
  } else {
    c.value = ParseExpr();
    if (Accept("..")) c.limit = ParseExpr();
  }
  if (!c.limit) c.kind = Code::ForQuery;
  Expect("LOOP");
  ParseLoop(c);
}

void Parser::ParseForall(Code& c) {
  c.name = Identifier();
  Expect("IN");
  c.value = ParseExpr();
  Expect("..");
  c.limit = ParseExpr();
  Accept("SAVE EXCEPTIONS");
  CodePtr inner = MakeCode(Code::Change, c.position);
  inner->change = ParseDml();
  c.body.push_back(inner);
}

void Parser::ParseWhen(Code& c) {
  if (Accept("WHEN")) c.value = ParseExpr();
}

void Parser::ParseReturn(Code& c) {
  if (!Is(";")) c.value = ParseExpr();
}

void Parser::ParseRaise(Code& c) {
  if (!Is(";")) c.name = Identifier();
}

// COMMIT as well.
void Parser::ParseRollback(Code& c) {
  Accept("WORK");
  if (c.kind == Code::Rollback && Accept("TO")) Accept("SAVEPOINT"), c.name = Identifier();
}

void Parser::ParseSetTransaction(Code&) {
  while (!AtEnd() && !Is(";")) Take();
}

void Parser::ParseOpen(Code& c) {
  c.target = ParsePrimary();
  if (!Accept("FOR")) return;
  if (IsAny({"SELECT", "WITH"}))
    c.query = ParseWholeQuery();
  else
    c.value = ParseExpr();
  if (Accept("USING")) c.usings = ParseList();
}

void Parser::ParseFetch(Code& c) {
  c.target = ParsePrimary();
  c.into = ParseInto(&c.bulk);
  if (Accept("LIMIT")) c.limit = ParseExpr();
}

void Parser::ParseExecute(Code& c) {
  c.value = ParseExpr();
  c.into = ParseInto(&c.bulk);
  if (!Accept("USING")) return;
  do {
    Accept("IN"), Accept("OUT");
    c.usings.push_back(ParseExpr());
  } while (Accept(","));
}

void Parser::ParseQueryStatement(Code& c) {
  c.kind = Code::Query;
  c.query = ParseWholeQuery();
  if (c.query->into.empty())
    throw OraError(6550, "PLS-00428: an INTO clause is expected in this SELECT statement", c.position);
}

void Parser::ParseAssignmentOrCall(Code& c) {
  ExprPtr target = ParsePrimary();
  if (Accept(":=")) {
    c.kind = Code::Assign;
    c.target = target;
    c.value = ParseExpr();
    return;
  }
  if (target->op != Expr::Call && target->op != Expr::Column) Fail(6550);
  c.kind = Code::Call;
  c.value = target;
}

}  // namespace tervak::standin

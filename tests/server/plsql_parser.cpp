// Reading PL/SQL.
#include "server/syntax.h"

namespace tervak::standin {

namespace {
CodePtr Make(Code::Kind kind, int position) {
  auto c = std::make_shared<Code>();
  c->kind = kind;
  c->position = position;
  return c;
}
}  // namespace

std::vector<Variable> Parser::ParseParameters() {
  std::vector<Variable> list;
  if (!Accept("(")) return list;
  do {
    Variable v;
    v.name = Identifier();
    bool in = Accept("IN");
    if (Accept("OUT")) v.mode = in ? 2 : 1;
    Accept("NOCOPY");
    v.type = ParseType(&v.like, &v.row);
    if (Accept("DEFAULT") || Accept(":=")) v.initial = ParseExpr();
    list.push_back(v);
  } while (Accept(","));
  Expect(")", 907);
  return list;
}

std::vector<Variable> Parser::ParseDeclarations(CodePtr block) {
  std::vector<Variable> list;
  while (!Is("BEGIN")) {
    if (AtEnd()) Fail(6550);
    Variable v;
    if (Is("PROCEDURE") || Is("FUNCTION")) {
      bool function = Take().text == "FUNCTION";
      v.name = Identifier();
      v.parameters = ParseParameters();
      if (function) Expect("RETURN"), v.type = ParseType(&v.like, &v.row);
      if (!Accept("IS")) Expect("AS");
      CodePtr body = Make(Code::Block, Peek().position);
      body->variables = ParseDeclarations(body);
      Expect("BEGIN");
      body->body = ParseStatements({"END", "EXCEPTION"});
      if (Is("EXCEPTION")) body->handlers = ParseHandlers();
      Expect("END");
      if (!Is(";")) Identifier();
      Expect(";");
      block->subprograms.push_back({v, body});
      continue;
    }
    if (Accept("PRAGMA")) {
      while (!Accept(";")) Take();
      continue;
    }
    if (Accept("CURSOR")) {
      v.name = Identifier();
      v.parameters = ParseParameters();
      Expect("IS");
      v.type = TypeOf(Kind::Cursor);
      v.cursor = ParseSelect();
    } else if (Accept("TYPE") || Accept("SUBTYPE")) {
      v.name = Identifier();
      Expect("IS");
      if (Accept("TABLE OF")) {
        v.type = TypeOf(Kind::Table);
        v.element = ParseType(&v.like, &v.row);
        if (Accept("INDEX BY")) ParseType();
      } else if (Accept("VARRAY")) {
        Expect("("), Take(), Expect(")");
        Expect("OF");
        v.type = TypeOf(Kind::Table);
        v.element = ParseType(&v.like, &v.row);
      } else if (Accept("REF CURSOR")) {
        v.type = TypeOf(Kind::Cursor);
        if (Accept("RETURN")) ParseType(&v.like, &v.row);
      } else {
        v.type = ParseType(&v.like, &v.row);
      }
      v.mode = -1;  // a type, not a variable
    } else {
      v.name = Identifier();
      Accept("CONSTANT");
      if (Accept("EXCEPTION")) {
        v.mode = -2;
      } else {
        v.type = ParseType(&v.like, &v.row);
        Accept("NOT NULL");
        if (Accept(":=") || Accept("DEFAULT")) v.initial = ParseExpr();
      }
    }
    Expect(";");
    list.push_back(v);
  }
  return list;
}

std::vector<std::pair<std::vector<std::string>, std::vector<CodePtr>>> Parser::ParseHandlers() {
  std::vector<std::pair<std::vector<std::string>, std::vector<CodePtr>>> handlers;
  Expect("EXCEPTION");
  while (Accept("WHEN")) {
    std::vector<std::string> names;
    do names.push_back(Identifier());
    while (Accept("OR"));
    Expect("THEN");
    handlers.emplace_back(names, ParseStatements({"WHEN", "END"}));
  }
  return handlers;
}

CodePtr Parser::ParseBlock() {
  CodePtr b = Make(Code::Block, Peek().position);
  if (Accept("DECLARE")) b->variables = ParseDeclarations(b);
  Expect("BEGIN");
  b->body = ParseStatements({"END", "EXCEPTION"});
  if (Is("EXCEPTION")) b->handlers = ParseHandlers();
  Expect("END");
  if (!Is(";")) Identifier();
  Expect(";");
  return b;
}

std::vector<CodePtr> Parser::ParseStatements(std::initializer_list<std::string_view> ends) {
  std::vector<CodePtr> list;
  for (;;) {
    for (auto end : ends)
      if (Is(end)) {
        if (list.empty()) Fail(6550);
        return list;
      }
    if (AtEnd()) Fail(6550);
    list.push_back(ParseStatement());
  }
}

CodePtr Parser::ParseStatement() {
  int at = Peek().position;
  if (Accept("<<")) Identifier(), Expect(">>");
  if (Is("BEGIN") || Is("DECLARE")) return ParseBlock();
  auto finish = [&](CodePtr c) {
    Expect(";", 6550);
    return c;
  };
  if (Accept("NULL")) return finish(Make(Code::Null, at));
  if (Accept("IF")) {
    CodePtr c = Make(Code::If, at);
    do {
      ExprPtr condition = ParseExpr();
      Expect("THEN");
      c->branches.emplace_back(condition, ParseStatements({"ELSIF", "ELSE", "END"}));
    } while (Accept("ELSIF"));
    if (Accept("ELSE")) c->body = ParseStatements({"END"});
    Expect("END IF");
    return finish(c);
  }
  auto loopBody = [&](const CodePtr& c) {
    Expect("LOOP");
    c->body = ParseStatements({"END"});
    Expect("END LOOP");
    if (!Is(";")) Identifier();
    return finish(c);
  };
  if (Is("LOOP")) return loopBody(Make(Code::Loop, at));
  if (Accept("WHILE")) {
    CodePtr c = Make(Code::While, at);
    c->value = ParseExpr();
    return loopBody(c);
  }
  if (Accept("FOR")) {
    CodePtr c = Make(Code::ForRange, at);
    c->name = Identifier();
    Expect("IN");
    c->reverse = Accept("REVERSE");
    if (Is("( SELECT") || Is("( WITH")) {
      Take();
      c->kind = Code::ForQuery;
      c->query = ParseSelect();
      Expect(")", 907);
      return loopBody(c);
    }
    c->value = ParseExpr();
    if (Accept(".."))
      c->limit = ParseExpr();
    else
      c->kind = Code::ForQuery;  // a cursor by name
    return loopBody(c);
  }
  if (Accept("FORALL")) {
    CodePtr c = Make(Code::Forall, at);
    c->name = Identifier();
    Expect("IN");
    c->value = ParseExpr();
    Expect("..");
    c->limit = ParseExpr();
    Accept("SAVE EXCEPTIONS");
    CodePtr inner = Make(Code::Change, at);
    inner->change = ParseDml();
    c->body.push_back(inner);
    return finish(c);
  }
  if (Is("EXIT") || Is("CONTINUE")) {
    CodePtr c = Make(Take().text == "EXIT" ? Code::Exit : Code::Continue, at);
    if (Accept("WHEN")) c->value = ParseExpr();
    return finish(c);
  }
  if (Accept("RETURN")) {
    CodePtr c = Make(Code::Return, at);
    if (!Is(";")) c->value = ParseExpr();
    return finish(c);
  }
  if (Accept("RAISE")) {
    CodePtr c = Make(Code::Raise, at);
    if (!Is(";")) c->name = Identifier();
    return finish(c);
  }
  if (Is("SELECT") || Is("WITH")) {
    CodePtr c = Make(Code::Query, at);
    c->query = ParseSelect();
    if (c->query->into.empty())
      throw OraError(6550, "PLS-00428: an INTO clause is expected in this SELECT statement", at);
    return finish(c);
  }
  if (Is("INSERT") || Is("UPDATE") || Is("DELETE") || Is("MERGE")) {
    CodePtr c = Make(Code::Change, at);
    c->change = ParseDml();
    return finish(c);
  }
  if (Is("COMMIT") || Is("ROLLBACK")) {
    bool commit = Take().text == "COMMIT";
    CodePtr c = Make(commit ? Code::Commit : Code::Rollback, at);
    Accept("WORK");
    if (!commit && Accept("TO")) Accept("SAVEPOINT"), c->name = Identifier();
    return finish(c);
  }
  if (Accept("SAVEPOINT")) {
    CodePtr c = Make(Code::Savepoint, at);
    c->name = Identifier();
    return finish(c);
  }
  if (Accept("SET TRANSACTION")) {
    while (!AtEnd() && !Is(";")) Take();
    return finish(Make(Code::SetTransaction, at));
  }
  if (Accept("OPEN")) {
    CodePtr c = Make(Code::Open, at);
    c->target = ParsePrimary();
    if (Accept("FOR")) {
      if (Is("SELECT") || Is("WITH"))
        c->query = ParseSelect();
      else
        c->value = ParseExpr();
      if (Accept("USING")) c->usings = ParseList();
    }
    return finish(c);
  }
  if (Accept("FETCH")) {
    CodePtr c = Make(Code::Fetch, at);
    c->target = ParsePrimary();
    c->into = ParseInto(&c->reverse);
    if (Accept("LIMIT")) c->limit = ParseExpr();
    return finish(c);
  }
  if (Accept("CLOSE")) {
    CodePtr c = Make(Code::Close, at);
    c->target = ParsePrimary();
    return finish(c);
  }
  if (Accept("EXECUTE IMMEDIATE")) {
    CodePtr c = Make(Code::Execute, at);
    c->value = ParseExpr();
    c->into = ParseInto(&c->reverse);
    if (Accept("USING")) {
      do {
        Accept("IN"), Accept("OUT");
        c->usings.push_back(ParseExpr());
      } while (Accept(","));
    }
    return finish(c);
  }
  ExprPtr target = ParsePrimary();
  if (Accept(":=")) {
    CodePtr c = Make(Code::Assign, at);
    c->target = target;
    c->value = ParseExpr();
    return finish(c);
  }
  if (target->op != Expr::Call && target->op != Expr::Column) Fail(6550);
  CodePtr c = Make(Code::Call, at);
  c->value = target;
  return finish(c);
}

}  // namespace tervak::standin

// Reads SQL and PL/SQL into trees, one statement for each parser.
//
// parser.cpp looks at the words; expression_parser.cpp, type_parser.cpp, query_parser.cpp, change_parser.cpp and
// plsql_parser.cpp each read what their names say.
#pragma once

#include <cstdlib>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "server/language/syntax.h"
#include "server/language/tokens.h"

namespace tervak::standin {

class Parser {
 public:
  explicit Parser(std::string_view text) : FText(text), FTokens(Tokenize(text)) {}

  // Looking. A word is a keyword or a symbol; "A B" stands for two of them.
  const Token& Peek(int ahead = 0) const;
  Token Take();
  bool Is(std::string_view word, int ahead = 0) const;
  bool IsAny(std::initializer_list<std::string_view> words) const;
  bool Accept(std::string_view word);
  void Expect(std::string_view word, int error = 905);
  bool AtEnd() const { return Peek().kind == Token::End; }
  [[noreturn]] void Fail(int error) const { Raise(error, Peek().position); }
  // The end of a statement; a closing ";" of SQL is an error, as on a server.
  void ExpectEnd();
  std::string Identifier(int error = 903);
  std::vector<std::string> Names();  // a list that was opened, to its ")"
  int Integer() { return atoi(Take().text.c_str()); }
  std::string TextFrom(int position) const { return std::string(FText.substr(position)); }
  std::string TextSince(int position) const {  // of what was taken
    return std::string(FText.substr(position, FTokens[FAt - 1].end - position));
  }

  // Parts that more than one kind of statement has.
  ExprPtr ParseExpr();
  std::string ParseExprText();  // as written
  std::vector<ExprPtr> ParseList();
  From ParseTableName();
  // A type that is no built-in one goes to `like`, with `row` for T%ROWTYPE: see Variable. Without it, only built-in
  // types are right.
  Type ParseType(std::string* like = nullptr, bool* row = nullptr);
  void ParseTypeOf(Variable& v) { v.type = ParseType(&v.like, &v.row); }

  SelectPtr ParseSelect();
  SelectPtr ParseWholeQuery();  // FOR UPDATE, too, which no query within another one may have
  std::shared_ptr<Dml> ParseDml();
  CodePtr ParseBlock();  // from DECLARE or BEGIN
  // From PROCEDURE or FUNCTION on: the head ends before IS.
  Variable ParseHead();
  Variable ParseTypeDeclaration();  // behind TYPE
  RoutinePtr ParseRoutine();

  // Placeholders in order of appearance; in PL/SQL each name once.
  std::vector<std::string> FBinds;
  bool FPlsql = false;

 private:
  // --- Expressions, from the weakest operator to the strongest
  ExprPtr ParseOr();
  ExprPtr ParseAnd();
  ExprPtr ParseNot();
  ExprPtr ParseComparison();
  ExprPtr ParseCondition(const ExprPtr& left);  // none when there is no more of it
  ExprPtr ParseIn(const ExprPtr& left, int position);
  ExprPtr ParseSum();
  ExprPtr ParseProduct();
  ExprPtr ParseUnary();
  ExprPtr ParsePrimary();
  ExprPtr ParseBind();
  ExprPtr ParseParentheses();
  // What begins with a word of its own: the word is taken, and a "(" that belongs to it.
  struct Form {
    std::string_view words;
    ExprPtr (Parser::*parse)(int position);
  };
  static const Form kForms[];
  ExprPtr ParseNull(int position) { return MakeExpr(Expr::Null, position); }
  ExprPtr ParseTrue(int position) { return MakeExpr(Expr::Call, position, "TRUE"); }
  ExprPtr ParseFalse(int position) { return MakeExpr(Expr::Call, position, "FALSE"); }
  ExprPtr ParseCase(int position);
  ExprPtr ParseCast(int position);
  ExprPtr ParseSerialize(int position);
  ExprPtr ParseCursor(int position);
  ExprPtr ParseExtract(int position);
  ExprPtr ParseTrim(int position);
  ExprPtr ParseInterval(int position);
  ExprPtr ParseNamed();
  void ParseCall(Expr& call);
  void ParseOver(Expr& call);
  std::vector<Order> ParseOrder();
  std::vector<ExprPtr> ParseInto(bool* bulk);
  bool IsAlias() const;  // the next token may be one

  // --- Types
  struct TypeWord;
  int ParseSize(int missing);
  Type ParseNumber(const std::string& name);
  Type ParseTimestamp();
  Type ParseIntervalType();
  Type ParseNamedType(std::string name, std::string* like, bool* row);

  // --- Queries
  std::vector<std::pair<std::string, SelectPtr>> ParseWith();
  SelectPtr ParseQueryBlock();
  SelectPtr ParseQueryTerm();
  Select::Item ParseItem();
  void ParseRowLimit(Select& select);
  void ParseFrom(Select& select);
  From ParseSource();
  std::string ParseJoin();  // its kind; nothing when there is none

  // --- Changes
  void ParseInsert(Dml& change);
  void ParseUpdate(Dml& change);
  void ParseDelete(Dml& change);
  void ParseMerge(Dml& change);
  void ParseTarget(Dml& change);
  Dml::Target ParseColumn();
  std::vector<Dml::Target> ParseColumns();
  ExprPtr ParseValue();  // or DEFAULT
  std::vector<ExprPtr> ParseValues();
  void ParseSets(Dml& change);

  // --- PL/SQL
  // A statement that begins with words of its own, which are taken; the ";" is not.
  struct Statement {
    std::string_view words;
    Code::Kind kind;
    void (Parser::*parse)(Code& code);
  };
  static const Statement kStatements[];
  CodePtr ParseStatement();
  CodeList ParseStatements(std::initializer_list<std::string_view> ends);
  void ParseBody(Code& block);  // from BEGIN to END
  std::vector<Handler> ParseHandlers();
  std::vector<Variable> ParseParameters();
  void ParseDeclarations(Code& block);  // up to BEGIN
  Variable ParseCursorDeclaration();
  Variable ParseVariable();
  void ParsePragma(Code& block);
  void ParseNothing(Code&) {}
  void ParseIf(Code& code);
  void ParseLoop(Code& code);  // behind LOOP
  void ParseWhile(Code& code);
  void ParseFor(Code& code);
  void ParseForall(Code& code);
  void ParseWhen(Code& code);
  void ParseReturn(Code& code);
  void ParseRaise(Code& code);
  void ParseRollback(Code& code);
  void ParseSavepoint(Code& code) { code.name = Identifier(); }
  void ParseSetTransaction(Code& code);
  void ParseCaseStatement(Code& code);
  void ParseOpen(Code& code);
  void ParseFetch(Code& code);
  void ParseClose(Code& code) { code.target = ParsePrimary(); }
  void ParseExecute(Code& code);
  void ParseQueryStatement(Code& code);
  void ParseAssignmentOrCall(Code& code);

  std::string_view FText;
  std::vector<Token> FTokens;
  size_t FAt = 0;
};

}  // namespace tervak::standin

// Statements as trees. One parser reads SQL and PL/SQL; the translator makes SQLite's SQL of the first and
// the interpreter walks the second.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "server/values.h"

namespace tervak::standin {

struct Token {
  enum Kind { End, Name, Quoted, Number, String, Bind, Symbol };
  Kind kind = End;
  std::string text;  // names in upper case, strings without their quotes
  int position = 0;  // in bytes
  int end = 0;
};

struct Select;
struct Expr;
using ExprPtr = std::shared_ptr<Expr>;
using SelectPtr = std::shared_ptr<Select>;

struct Order {
  ExprPtr expr;
  bool descending = false;
  int nulls = 0;  // 1 first, 2 last, 0 as the direction has it
};

struct Expr {
  enum Op {
    Null,
    Number,   // name: its text
    String,   // name: the text
    Literal,  // DATE '...', TIMESTAMP '...', INTERVAL '...': name is the wire form, type its type
    Bind,     // name; index: its place among the binds
    Column,   // qualifier (may hold the schema), name; flag: marked (+)
    Call,     // qualifier, name, args; flag: DISTINCT; also operators and conditions: see below
    Unary,    // "-", "NOT", "PRIOR"
    Binary,   // + - * / || = <> < <= > >= AND OR
    Case,     // when, then, ..., [else]; a leading operand makes name "SIMPLE"
    Cast,     // to type
    In,       // args[0] IN the others, or the query; flag: NOT
    Between,
    Like,  // args: text, pattern, [escape]
    IsNull,
    Exists,
    Query,
    Star,  // qualifier or nothing
    Tuple,
    Cursor,    // CURSOR(select ...)
    Attribute  // args[0] "%" name: SQL%ROWCOUNT, c%NOTFOUND
  };
  Op op = Null;
  std::string qualifier, name;
  std::vector<ExprPtr> args;
  std::vector<std::string> argNames;  // name => value
  SelectPtr query;
  Type type;
  int position = 0;
  int index = -1;
  bool flag = false;
  bool over = false;  // analytic
  std::vector<ExprPtr> partition;
  std::vector<Order> order;
};

ExprPtr MakeExpr(Expr::Op op, int position, std::string name = {}, std::vector<ExprPtr> args = {});

struct From {
  std::string schema, name, alias, link;
  SelectPtr query;
  ExprPtr function;  // TABLE(...)
  std::string join;  // "" for a comma, else INNER, LEFT, RIGHT, FULL, CROSS, NATURAL
  ExprPtr on;
  std::vector<std::string> usingColumns;
  int position = 0;
};

struct Select {
  struct Item {
    ExprPtr expr;
    std::string alias;
    std::string text;  // as written, without blanks: the name of a column without alias
  };
  std::vector<std::pair<std::string, SelectPtr>> with;
  bool distinct = false;
  std::vector<Item> items;
  std::vector<ExprPtr> into;  // PL/SQL
  bool bulk = false;
  std::vector<From> from;
  ExprPtr where, having, startWith, connectBy, offset, limit;
  std::vector<ExprPtr> group;
  std::vector<std::pair<std::string, SelectPtr>> compound;  // UNION, UNION ALL, INTERSECT, MINUS
  std::vector<Order> order;
  bool forUpdate = false, noWait = false;
};

struct Dml {
  enum Kind { Insert, Update, Delete, Merge } kind = Insert;
  From table;
  std::vector<std::string> columns;
  std::vector<int> columnPositions;
  std::vector<ExprPtr> values;
  SelectPtr query;
  std::vector<std::pair<std::vector<std::string>, ExprPtr>> sets;
  std::vector<int> setPositions;  // of all their columns in turn
  ExprPtr where;
  From source;  // MERGE
  ExprPtr on;
  bool insertBranch = false;
  std::vector<ExprPtr> returning, into;
  bool bulk = false;
};

struct Variable {
  std::string name;
  Type type;
  std::string like;  // "T.C" of T.C%TYPE, or "T" of T%ROWTYPE, or the name of a declared type
  bool row = false;
  ExprPtr initial;
  SelectPtr cursor;  // CURSOR name IS select
  std::vector<Variable> parameters;
  int mode = 0;  // parameters: 0 in, 1 out, 2 in out
  Type element;  // of a table type
};

struct Code;
using CodePtr = std::shared_ptr<Code>;
struct Code {
  enum Kind {
    Block,
    Null,
    Assign,
    If,
    Loop,
    While,
    ForRange,
    ForQuery,
    Exit,
    Continue,
    Return,
    Query,
    Change,
    Open,
    Fetch,
    Close,
    Execute,
    Call,
    Raise,
    Commit,
    Rollback,
    Savepoint,
    SetTransaction,
    Forall
  };
  Kind kind = Null;
  std::string name;       // loop variable, cursor, exception, savepoint
  ExprPtr target, value;  // assignment; condition; range from value to limit; dynamic text
  ExprPtr limit;
  bool reverse = false;
  std::vector<ExprPtr> into, usings;
  SelectPtr query;
  std::shared_ptr<Dml> change;
  std::vector<Variable> variables;
  std::vector<std::pair<Variable, CodePtr>> subprograms;
  std::vector<CodePtr> body;
  std::vector<std::pair<ExprPtr, std::vector<CodePtr>>> branches;                   // IF
  std::vector<std::pair<std::vector<std::string>, std::vector<CodePtr>>> handlers;  // EXCEPTION
  int position = 0;
};

class Parser {
 public:
  explicit Parser(std::string_view text);

  // Looking.
  const Token& Peek(int ahead = 0) const;
  Token Take();
  bool Is(std::string_view word, int ahead = 0) const;  // a keyword or symbol; "A B" for two words
  bool Accept(std::string_view word);
  void Expect(std::string_view word, int error = 905);
  bool AtEnd() const { return Peek().kind == Token::End; }
  [[noreturn]] void Fail(int error) const { Raise(error, Peek().position); }
  // The end of a statement; a closing ";" of SQL is an error, as on a server.
  void ExpectEnd();
  std::string Identifier(int error = 903);
  std::string TextFrom(int position) const { return std::string(FText.substr(position)); }
  std::string TextBetween(int from, int to) const { return std::string(FText.substr(from, to - from)); }

  SelectPtr ParseSelect();
  std::shared_ptr<Dml> ParseDml();
  ExprPtr ParseExpr();
  From ParseTableName();
  Type ParseType(std::string* like = nullptr, bool* row = nullptr);
  CodePtr ParseBlock();  // from DECLARE or BEGIN
  std::vector<Variable> ParseParameters();
  std::vector<Variable> ParseDeclarations(CodePtr block);
  std::vector<ExprPtr> ParseList();

  // Placeholders in order of appearance; in PL/SQL each name once.
  std::vector<std::string> FBinds;
  bool FPlsql = false;

 private:
  SelectPtr ParseQueryBlock();
  SelectPtr ParseQueryTerm();
  void ParseFrom(Select& select);
  From ParseSource();
  ExprPtr ParseOr();
  ExprPtr ParseAnd();
  ExprPtr ParseNot();
  ExprPtr ParseComparison();
  ExprPtr ParseSum();
  ExprPtr ParseProduct();
  ExprPtr ParseUnary();
  ExprPtr ParsePrimary();
  ExprPtr ParseNamed();
  void ParseOver(Expr& call);
  std::vector<Order> ParseOrder();
  std::vector<ExprPtr> ParseInto(bool* bulk);
  bool IsAlias() const;  // the next token may be one
  CodePtr ParseStatement();
  std::vector<std::pair<std::vector<std::string>, std::vector<CodePtr>>> ParseHandlers();
  std::vector<CodePtr> ParseStatements(std::initializer_list<std::string_view> ends);

  std::string_view FText;
  std::vector<Token> FTokens;
  size_t FAt = 0;
};

}  // namespace tervak::standin

// Statements as trees. The parser makes them; the translator makes SQLite's SQL of those of SQL, and the interpreter
// walks those of PL/SQL.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "server/values/values.h"

namespace tervak::standin {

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
  std::vector<Order> within;  // WITHIN GROUP
  std::string frame;          // ROWS ... or RANGE ..., as it is
};

// With the qualifier.
inline std::string FullName(const Expr& e) { return (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name; }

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
  bool siblings = false;  // ORDER SIBLINGS BY
  bool noCycle = false;   // CONNECT BY
  bool forUpdate = false, noWait = false;
};

struct Dml {
  enum Kind { Insert, Update, Delete, Merge } kind = Insert;
  From table;
  struct Target {
    std::string name;
    int position = 0;
  };
  struct Set {
    std::vector<Target> columns;  // several take the columns of a query
    ExprPtr value;
  };
  std::vector<Target> columns;
  std::vector<ExprPtr> values;
  SelectPtr query;
  std::vector<Set> sets;
  ExprPtr where;
  From source;  // MERGE
  ExprPtr on;
  bool insertBranch = false;
  ExprPtr insertWhere;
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
  int mode = 0;         // parameters: 0 in, 1 out, 2 in out
  Type element;         // of a table type
  bool isType = false;  // a type's declaration
  int error = 0;        // PRAGMA EXCEPTION_INIT
};

// A procedure or function.
struct Routine;
using RoutinePtr = std::shared_ptr<const Routine>;

struct Code;
using CodePtr = std::shared_ptr<Code>;
using CodeList = std::vector<CodePtr>;

struct Handler {
  std::vector<std::string> names;
  CodeList body;
};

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
  bool bulk = false;  // FETCH, EXECUTE: BULK COLLECT
  std::vector<ExprPtr> into, usings;
  SelectPtr query;
  std::shared_ptr<Dml> change;
  std::vector<Variable> variables;
  std::vector<RoutinePtr> subprograms;
  CodeList body;
  std::vector<std::pair<ExprPtr, CodeList>> branches;  // IF
  std::vector<Handler> handlers;                       // EXCEPTION
  int position = 0;
};

struct Routine {
  Variable header;  // a function's type is its result
  CodePtr body;
};

}  // namespace tervak::standin

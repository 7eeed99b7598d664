// From a statement's tree to SQLite's SQL. Types are worked out on the way, so that conversions are explicit
// and the result's columns can be described before a row exists.
//
// translator.cpp has the ways in; queries.cpp, sources.cpp (FROM), hierarchies.cpp
// (CONNECT BY), expressions.cpp, conditions.cpp, calls.cpp, aggregates.cpp and
// changes.cpp do what their names say.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "server/catalogue/catalogue.h"
#include "server/language/syntax.h"

namespace tervak::standin {

// Where values come from that the statement's text only names.
struct Names {
  virtual ~Names() = default;
  virtual Type TypeOfBind(int index) const = 0;
  // A PL/SQL variable or a field of one ("R.ENAME"); false when there is none.
  virtual bool TypeOfVariable(const std::string&, Type&) const { return false; }
  // The type of a stored or local function; false when there is none. Only PL/SQL expressions may call them.
  virtual bool TypeOfFunction(const Expr&, Type&) const { return false; }
};

struct Translated {
  struct Param {
    int bind = -1;
    std::string variable;
    const Expr* call = nullptr;  // a PL/SQL function whose result is the value
    bool operator==(const Param&) const = default;
  };
  std::string sql;
  std::string second;  // MERGE: the other half
  std::vector<Param> params;
  std::vector<ExprPtr> defaults;  // of columns; calls in `params` may stand in them
  std::vector<Column> columns;    // of a query, or of RETURNING
  bool forUpdate = false;
  bool noWait = false;
  bool returnsRowid = false;  // the only column is the row's number, for the end of the call
  ObjectPtr table;            // of DML
};

class Translator {
 public:
  Translator(CataloguePtr catalogue, std::string schema, const Names& names)
      : FCatalogue(std::move(catalogue)), FSchema(std::move(schema)), FNames(names) {}

  Translated Query(const Select& select);
  Translated Change(const Dml& change);
  Translated Value(const Expr& value);  // one row, one column
  // Text for a column's default or a CHECK condition; raises for anything that needs a row.
  std::string Condition(const Expr& condition, const Object& table);

 private:
  struct Calls;
  struct Changes;
  class Hierarchy;
  struct QueryBlock;

  struct Sql {
    std::string text;
    Type type;
    std::string rowid = {};  // of a ROWID: the number behind it
    bool literal = false;
    std::string joined = {};  // of ||: the operands, to which more can be added without another level
  };
  // A table, view or query that rows come from.
  struct Source {
    std::string alias, schema;
    std::string prefix;  // before a column's name
    std::vector<Column> columns;
    int id = 0;                    // a table's, when its rows have ROWIDs
    std::set<std::string> merged;  // columns of USING, shown once

    // Whether a name with this qualifier, or none, may be one of its columns.
    bool Goes(const std::string& qualifier) const {
      return qualifier.empty() || qualifier == alias || qualifier == schema + "." + alias;
    }
    const Column* Find(const std::string& name) const;
    void MayBeMissing();  // outer joins: all its columns may be null
  };
  struct Scope {
    std::vector<Source> sources;
    const Scope* outer = nullptr;
    std::string level, prior;  // hierarchies: the SQL of LEVEL, the prefix of PRIOR columns
    Hierarchy* hierarchy = nullptr;
  };
  struct Block {
    std::string sql;
    std::vector<Column> columns;
  };

  // --- Queries. `positional`: the columns of the result are named by their places.
  Block EmitSelect(const Select& select, const Scope* outer, bool positional);
  Block EmitCompound(const Select& select, const Scope* outer, bool positional, const std::string& tail);
  Block EmitBlock(const Select& select, const Scope* outer, bool positional, const std::vector<Order>& order,
                  const std::string& tail);
  std::string EmitRowLimit(const Select& select);
  std::string EmitFrom(const Select& select, Scope& scope, std::vector<ExprPtr>& conditions);
  std::string EmitSource(const From& from, Scope& scope, Source& source);
  Block EmitRecursive(const std::string& name, const Select& query);
  std::string EmitGenerated(const From& from, const Scope& scope, Source& source);
  Block EmitView(const Object& view);
  std::string MatchShared(const From& from, const Scope& scope, Source& source);

  // --- Expressions
  Sql Emit(const Expr& e, const Scope& scope);
  Sql EmitNumber(const Expr& e);
  Sql EmitText(const Expr& e);
  Sql EmitBind(const Expr& e);
  Sql EmitColumn(const Expr& e, const Scope& scope);
  Sql EmitNamed(const Expr& e, const Scope& scope);
  static Hierarchy& HierarchyOf(const Expr& e, const Scope& scope);
  Sql EmitSequence(const Expr& e);
  Sql EmitAttribute(const Expr& e, const Scope& scope);
  Sql EmitUnary(const Expr& e, const Scope& scope);
  Sql EmitBinary(const Expr& e, const Scope& scope);
  Sql EmitConcatenation(const Sql& a, const Sql& b, int position);
  Sql EmitMomentary(const std::string& op, Sql a, Sql b, int position);
  Sql EmitCase(const Expr& e, const Scope& scope);
  Sql EmitCast(const Expr& e, const Scope& scope);
  Sql EmitCursor(const Expr& e);
  Sql EmitSubquery(const Expr& e, const Scope& scope);
  Sql EmitCall(const Expr& e, const Scope& scope);
  Sql EmitAggregate(const Expr& e, const Scope& scope);
  std::string EmitWindow(const Expr& e, const Scope& scope);
  std::optional<Sql> AttributeOf(const Sql& object, const std::string& name) const;

  // --- Conditions: their type is Boolean.
  static Sql Truth(std::string condition) { return {std::move(condition), TypeOf(Kind::Boolean)}; }
  std::string EmitCondition(const Expr& e, const Scope& scope);  // raises for anything else
  Sql EmitComparison(const Expr& e, const Scope& scope);
  Sql EmitQuantified(const Expr& e, const Scope& scope);
  Sql EmitIn(const Expr& e, const Scope& scope);
  Sql EmitBetween(const Expr& e, const Scope& scope);
  Sql EmitLike(const Expr& e, const Scope& scope);
  std::string Compare(const Sql& a, const std::string& op, const Sql& b, int position);

  Sql Branches(const std::vector<Sql>& conditions, const std::vector<Sql>& values);
  Sql Convert(const Sql& value, Kind to, int position = 0);
  std::string Whole(const Sql& value);  // as one of SQLite's integers
  std::string Store(const Sql& value, const Object& table, const Column& column, int position);
  std::string Parameter(const Translated::Param& param);
  Translated Finish(Block block);

  CataloguePtr FCatalogue;
  std::string FSchema;
  const Names& FNames;
  std::vector<Translated::Param> FParams;
  int FCount = 0;
  int FDepth = 0;
  std::vector<std::pair<std::string, SelectPtr>> FWith;
  // Names of WITH inside of their own queries.
  struct Recursion {
    std::string name, table;
    std::vector<Column> columns;
  };
  std::vector<Recursion> FRecursions;
};

}  // namespace tervak::standin

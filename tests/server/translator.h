// From a statement's tree to SQLite's SQL. Types are worked out on the way, so that conversions are explicit
// and the result's columns can be described before a row exists.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "server/catalogue.h"
#include "server/syntax.h"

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
  };
  std::string sql;
  std::string second;  // MERGE: the other half
  std::vector<Param> params;
  std::vector<Column> columns;  // of a query, or of RETURNING
  bool forUpdate = false;
  bool noWait = false;
  bool returnsRowid = false;  // the only column is the row's number, for the end of the call
  ObjectPtr table;            // of DML
};

class Translator {
 public:
  Translator(CataloguePtr catalogue, std::string schema, std::string user, const Names& names)
      : FCatalogue(std::move(catalogue)), FSchema(std::move(schema)), FUser(std::move(user)), FNames(names) {}

  Translated Query(const Select& select);
  Translated Change(const Dml& change);
  Translated Value(const Expr& value);  // one row, one column
  // Text for a column's default or a CHECK condition; raises for anything that needs a row.
  std::string Condition(const Expr& condition, const Object& table);

 private:
  struct Calls;
  struct Sql {
    std::string text;
    Type type;
    std::string rowid;  // of a ROWID: the number behind it
    bool literal = false;
  };
  struct Source {
    std::string alias, name, schema;
    std::string prefix;  // before a column's name
    std::vector<Column> columns;
    int id = 0;  // a table's, when its rows have ROWIDs
    bool optional = false;
    std::set<std::string> merged;  // columns of USING, shown once
  };
  struct Scope {
    std::vector<Source> sources;
    const Scope* outer = nullptr;
    std::string level, prior;  // hierarchies: the SQL of LEVEL, the prefix of PRIOR columns
    const std::vector<std::pair<std::string, SelectPtr>>* with = nullptr;
  };
  struct Block {
    std::string sql;
    std::vector<Column> columns;
  };

  Block EmitSelect(const Select& select, const Scope* outer, bool positional);
  Block EmitBlock(const Select& select, const Scope* outer, bool positional, const std::vector<Order>& order,
                  const std::string& tail);
  std::string EmitFrom(const Select& select, Scope& scope, std::vector<ExprPtr>& conditions);
  std::string EmitSource(const From& from, Scope& scope, Source& source);
  Sql Emit(const Expr& e, const Scope& scope);
  Sql EmitColumn(const Expr& e, const Scope& scope);
  Sql EmitBinary(const Expr& e, const Scope& scope);
  std::optional<Sql> AttributeOf(const Sql& object, const std::string& name) const;
  Sql EmitCall(const Expr& e, const Scope& scope);
  Sql EmitAggregate(const Expr& e, const Scope& scope);
  Sql Branches(std::vector<Sql> conditions, std::vector<Sql> values);
  std::string Compare(const Sql& a, const std::string& op, const Sql& b, int position);
  Sql Convert(const Sql& value, Kind to, int position = 0);
  std::string Store(const Sql& value, const Object& table, const Column& column, int position);
  std::string Parameter(const Translated::Param& param);
  Translated Finish(Block block);

  CataloguePtr FCatalogue;
  std::string FSchema, FUser;
  const Names& FNames;
  std::vector<Translated::Param> FParams;
  int FCount = 0;
  int FDepth = 0;
  std::vector<std::pair<std::string, SelectPtr>> FWith;
};

std::string Quote(std::string_view name);        // "NAME"
std::string QuoteText(std::string_view text);    // 'text'
std::string QuoteBytes(std::string_view bytes);  // X'...'

}  // namespace tervak::standin

// CONNECT BY: the rows come from a recursive query that walks down from the first ones.
#pragma once

#include "server/translator/translator.h"

namespace tervak::standin {

class Translator::Hierarchy {
 public:
  // `scope` is the query's; it gets what LEVEL stands for.
  Hierarchy(Translator& translator, const Select& query, Scope& queryScope)
      : t(translator), select(query), scope(queryScope) {}

  // Comes first, so that the query's expressions can ask for what follows; then Rows is what it reads instead of `from`.
  void Begin();
  std::string Rows(const std::string& from) const;
  // Parents before their children.
  std::string Order() const { return walks ? " ORDER BY " + name + ".path" : ""; }

  Sql Root(const Expr& value);                         // CONNECT_BY_ROOT
  Sql Path(const Expr& value, const Expr& separator);  // SYS_CONNECT_BY_PATH
  Sql IsLeaf();

 private:
  // A column that each row gets from its parent: its SQL in the first rows and in the others.
  struct Carried {
    std::string first, next;
  };
  std::string Carry(const std::string& first, const std::string& next);
  std::string NextCarried() const { return name + ".c" + std::to_string(carried.size() + 1); }
  std::string RowKey() const;

  Translator& t;
  const Select& select;
  Scope& scope;
  std::string name;    // of the recursive query
  bool walks = false;  // else it only counts
  bool marksLeaves = false;
  std::string start, step;
  std::vector<Carried> carried;
};

}  // namespace tervak::standin

// What the translator's files share.
#pragma once

#include <string>
#include <vector>

#include "server/functions/functions.h"
#include "server/translator/sql_text.h"
#include "server/translator/translator.h"

namespace tervak::standin {

inline std::string KindCode(Kind k) { return std::to_string(static_cast<int>(k)); }

[[noreturn]] inline void Unimplemented(const std::string& what, int position) {
  throw OraError(3001, "unimplemented feature: " + what, position);
}
[[noreturn]] inline void Mismatch(const Type& expected, const Type& got, int position) {
  throw OraError(932, "inconsistent datatypes: expected " + TypeName(expected) + " got " + TypeName(got),
                 position);
}
[[noreturn]] inline void UnknownName(const std::string& name, int position) {
  throw OraError(904, Quote(name) + ": invalid identifier", position);
}

// The kind in which two values are compared.
Kind Common(const Type& a, const Type& b, int position);

// The parts of a condition that AND binds.
void Conjuncts(const ExprPtr& e, std::vector<ExprPtr>& into);

const FunctionInfo* KnownFunction(const Expr& call);
bool IsAggregate(std::string_view name);

inline bool IsRownum(const Expr& e) {
  return e.op == Expr::Column && e.qualifier.empty() && e.name == "ROWNUM";
}

// Where rows are sorted: DESC and where the nulls go.
std::string Direction(const Order& order);

}  // namespace tervak::standin

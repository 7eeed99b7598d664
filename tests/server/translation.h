// What the translator's files share.
#pragma once

#include <algorithm>

#include "server/functions.h"
#include "server/translator.h"

namespace tervak::standin {

inline std::string KindCode(Kind k) { return std::to_string(static_cast<int>(k)); }

[[noreturn]] inline void Unimplemented(const std::string& what, int position) {
  throw OraError(3001, "unimplemented feature: " + what, position);
}

// The kind in which two values are compared.
inline Kind Common(const Type& a, const Type& b, int position) {
  if (a.kind == Kind::Null) return b.kind == Kind::Null ? Kind::Varchar : b.kind;
  if (b.kind == Kind::Null || a.kind == b.kind) return a.kind;
  bool at = a.IsText() || a.kind == Kind::Clob, bt = b.IsText() || b.kind == Kind::Clob;
  if (at && bt) return Kind::Varchar;
  if (at) return Common(b, a, position);
  if (bt) return a.kind;
  if (IsFloat(a.kind) || IsFloat(b.kind)) {
    if ((IsFloat(a.kind) || a.kind == Kind::Number) && (IsFloat(b.kind) || b.kind == Kind::Number))
      return Kind::BinaryDouble;
  }
  if (IsMoment(a.kind) && IsMoment(b.kind))
    return a.kind == Kind::TimestampTz || b.kind == Kind::TimestampTz ? Kind::TimestampTz : Kind::Timestamp;
  throw OraError(932, "inconsistent datatypes: expected " + TypeName(a) + " got " + TypeName(b), position);
}

inline void Conjuncts(const ExprPtr& e, std::vector<ExprPtr>& into) {
  if (!e) return;
  if (e->op == Expr::Binary && e->name == "AND") {
    Conjuncts(e->args[0], into);
    Conjuncts(e->args[1], into);
  } else {
    into.push_back(e);
  }
}

inline void OuterMarks(const Expr& e, std::vector<const Expr*>& into) {
  if (e.op == Expr::Column && e.flag) into.push_back(&e);
  for (auto& a : e.args) OuterMarks(*a, into);
}
inline const FunctionInfo* KnownFunction(const Expr& e) {
  std::string name = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  const FunctionInfo* f = FindFunction(name);
  return f || name.compare(0, 4, "SYS.") != 0 ? f : FindFunction(name.substr(4));
}

inline bool IsRownum(const Expr& e) {
  return e.op == Expr::Column && e.qualifier.empty() && e.name == "ROWNUM";
}

}  // namespace tervak::standin

#include "server/translator/translator.h"

#include <algorithm>

#include "server/translator/translation.h"

namespace tervak::standin {

Translated Translator::Query(const Select& select) {
  Translated t = Finish(EmitSelect(select, nullptr, false));
  t.forUpdate = select.forUpdate;
  t.noWait = select.noWait;
  return t;
}

Translated Translator::Value(const Expr& value) {
  Scope scope;
  Sql v = Emit(value, scope);
  return Finish({"SELECT " + v.text, {{"VALUE", v.type}}});
}

std::string Translator::Condition(const Expr& condition, const Object& table) {
  Scope scope;
  scope.sources.emplace_back().columns = table.columns;
  return Emit(condition, scope).text;
}

Translated Translator::Finish(Block block) {
  Translated t;
  t.sql = std::move(block.sql);
  t.columns = std::move(block.columns);
  t.params = FParams;
  return t;
}

std::string Translator::Parameter(const Translated::Param& param) {
  auto known = std::find(FParams.begin(), FParams.end(), param);
  const auto place = known - FParams.begin() + 1;
  if (known == FParams.end()) FParams.push_back(param);
  return "?" + std::to_string(place);
}

Kind Common(const Type& a, const Type& b, int position) {
  if (a.kind == Kind::Null) return b.kind == Kind::Null ? Kind::Varchar : b.kind;
  if (b.kind == Kind::Null || a.kind == b.kind) return a.kind;
  const bool textA = a.IsText() || a.kind == Kind::Clob, textB = b.IsText() || b.kind == Kind::Clob;
  if (textA && textB) return Kind::Varchar;
  if (textA) return b.kind;
  if (textB) return a.kind;
  auto numeric = [](Kind k) { return IsFloat(k) || k == Kind::Number; };
  if (numeric(a.kind) && numeric(b.kind)) return Kind::BinaryDouble;
  if (IsMoment(a.kind) && IsMoment(b.kind))
    return a.kind == Kind::TimestampTz || b.kind == Kind::TimestampTz ? Kind::TimestampTz : Kind::Timestamp;
  Mismatch(a, b, position);
}

void Conjuncts(const ExprPtr& e, std::vector<ExprPtr>& into) {
  if (!e) return;
  if (e->op == Expr::Binary && e->name == "AND") {
    Conjuncts(e->args[0], into);
    Conjuncts(e->args[1], into);
  } else {
    into.push_back(e);
  }
}

std::string Direction(const Order& o) {
  const bool last = o.nulls ? o.nulls == 2 : !o.descending;
  return std::string(o.descending ? " DESC" : "") + (last ? " NULLS LAST" : " NULLS FIRST");
}

}  // namespace tervak::standin

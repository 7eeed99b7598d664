// Queries: set operations, and blocks of SELECT ... FROM ... WHERE ... GROUP BY.
#include <algorithm>
#include <map>

#include "server/translator/hierarchies.h"
#include "server/translator/translation.h"

namespace tervak::standin {

Translator::Block Translator::EmitSelect(const Select& select, const Scope* outer, bool positional) {
  if (++FDepth > 60) Unimplemented("queries nested so deeply", 0);
  const size_t with = FWith.size();
  FWith.insert(FWith.end(), select.with.begin(), select.with.end());
  const std::string tail = EmitRowLimit(select);
  Block result = select.compound.empty() ? EmitBlock(select, outer, positional, select.order, tail)
                                         : EmitCompound(select, outer, positional, tail);
  FWith.resize(with);
  --FDepth;
  return result;
}

std::string Translator::EmitRowLimit(const Select& select) {
  if (!select.limit && !select.offset) return {};
  Scope none;
  std::string text = " LIMIT " + (select.limit ? Whole(Emit(*select.limit, none)) : "-1");
  if (select.offset) text += " OFFSET " + Whole(Emit(*select.offset, none));
  return text;
}

// ---- set operations

// The type of a column of which another part of the query has the type `p`.
static Type Unified(Type t, const Type& p) {
  const int chars = std::max(t.chars, p.chars);
  const bool nullable = t.nullable || p.nullable;
  if (t.kind == Kind::Null) {
    t = p;
  } else if (p.kind != Kind::Null) {
    if (t.kind != p.kind && t.IsText() != p.IsText()) Raise(1790);
    t.kind = t.IsText() && p.kind != t.kind ? Kind::Varchar : Common(t, p, 0);
  }
  if (t.kind == Kind::Number && (p.precision != t.precision || p.scale != t.scale)) t = NumberType();
  t.chars = chars;
  t.nullable = nullable;
  return t;
}

Translator::Block Translator::EmitCompound(const Select& select, const Scope* outer, bool positional,
                                           const std::string& tail) {
  Select first = select;
  first.compound.clear();
  std::vector<Block> parts = {EmitBlock(first, outer, true, {}, "")};
  std::vector<Column> columns = parts[0].columns;
  for (auto& [op, part] : select.compound) {
    const Block& b = parts.emplace_back(part->compound.empty() && part->order.empty()
                                            ? EmitBlock(*part, outer, true, {}, "")
                                            : EmitSelect(*part, outer, true));
    if (b.columns.size() != columns.size())
      throw OraError(1789, "query block has incorrect number of result columns");
    for (size_t c = 0; c < columns.size(); ++c) columns[c].type = Unified(columns[c].type, b.columns[c].type);
  }
  std::string sql;
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i) {
      const std::string& op = select.compound[i - 1].first;
      sql += " " + (op == "MINUS" ? "EXCEPT" : op) + " ";
    }
    std::string items;
    for (size_t c = 0; c < columns.size(); ++c)
      Append(items, Convert({Place(c), parts[i].columns[c].type}, columns[c].type.kind).text + " AS " +
                        (positional ? Place(c) : Quote(columns[c].name)));
    sql += "SELECT " + items + " FROM (" + parts[i].sql + ")";
  }
  std::string order;
  for (auto& o : select.order) {
    size_t at = 0;
    if (o.expr->op == Expr::Number) at = atoi(o.expr->name.c_str());
    for (size_t c = 0; c < columns.size() && o.expr->op == Expr::Column; ++c)
      if (columns[c].name == o.expr->name) at = c + 1;
    if (at == 0 || at > columns.size()) Raise(o.expr->op == Expr::Number ? 1785 : 904, o.expr->position);
    Append(order, std::to_string(at) + Direction(o));
  }
  return {sql + (order.empty() ? "" : " ORDER BY " + order) + tail, columns};
}

// ---- blocks

// One SELECT while its parts are put together.
struct Translator::QueryBlock {
  Translator& t;
  const Select& select;
  const bool positional;
  Scope scope;
  std::vector<ExprPtr> conditions;  // of WHERE, those that are not used up yet
  std::string most = {};            // ROWNUM < n: the number of rows
  std::string items = {}, where = {}, orderBy = {};
  std::string sortKeys = {};  // items only for an ORDER BY outside
  std::vector<Column> columns = {};

  void TakeRownum();
  std::string RownumLimit(const std::string& op, const std::string& n) const;
  void Add(const std::string& text, const Type& type, const std::string& name);
  void AddStar(const Expr& star);
  void AddItems();
  void Filter();
  std::string Group();
  void Sort(const std::vector<Order>& order, bool outside);
  std::string SortKey(const Expr& e) const;
  std::string NameOf(size_t column) const { return positional ? Place(column) : Quote(columns[column].name); }
};

// ROWNUM < n cuts the result before it is sorted.
void Translator::QueryBlock::TakeRownum() {
  Scope outside;
  outside.outer = scope.outer;
  std::erase_if(conditions, [&](const ExprPtr& condition) {
    const Expr& c = *condition;
    if (c.op != Expr::Binary || c.args.size() != 2 || c.name == "<>") return false;
    const bool turned = IsRownum(*c.args[1]);
    if (!turned && !IsRownum(*c.args[0])) return false;
    static const std::map<std::string, std::string> mirrored = {
        {"<", ">"}, {"<=", ">="}, {">", "<"}, {">=", "<="}};
    auto op = mirrored.find(c.name);
    const std::string limit = RownumLimit(turned && op != mirrored.end() ? op->second : c.name,
                                          t.Whole(t.Emit(*c.args[turned ? 0 : 1], outside)));
    most = most.empty() ? limit : "min(" + most + ", " + limit + ")";
    return true;
  });
}

std::string Translator::QueryBlock::RownumLimit(const std::string& op, const std::string& n) const {
  if (op == "<") return "max(0, " + n + " - 1)";
  if (op == "<=") return "max(0, " + n + ")";
  if (op == "=") return "(" + n + " = 1)";
  return "CASE WHEN " + n + (op == ">=" ? " <= " : " < ") + "1 THEN 9223372036854775807 ELSE 0 END";
}

void Translator::QueryBlock::Add(const std::string& text, const Type& type, const std::string& name) {
  columns.push_back({name, type});
  Append(items, text + " AS " + NameOf(columns.size() - 1));
}

void Translator::QueryBlock::AddStar(const Expr& star) {
  bool any = false;
  for (auto& s : scope.sources) {
    if (!s.Goes(star.qualifier)) continue;
    any = true;
    for (auto& c : s.columns)
      if (!star.qualifier.empty() || !s.merged.count(c.name)) Add(s.prefix + Quote(c.name), c.type, c.name);
  }
  if (!any) RaiseNamed(904, Quote(star.qualifier), star.position);
}

void Translator::QueryBlock::AddItems() {
  for (auto& item : select.items) {
    const Expr& e = *item.expr;
    if (e.op == Expr::Star) {
      AddStar(e);
      continue;
    }
    Sql s = t.Emit(e, scope);
    if (s.type.kind == Kind::Boolean) Raise(923, e.position);
    Add(s.text, s.type, !item.alias.empty() ? item.alias : e.op == Expr::Column ? e.name : item.text);
  }
}

void Translator::QueryBlock::Filter() {
  for (auto& c : conditions) Append(where, "(" + t.EmitCondition(*c, scope) + ")", " AND ");
  if (!where.empty()) where.insert(0, " WHERE ");
}

std::string Translator::QueryBlock::Group() {
  std::string text;
  for (auto& g : select.group) Append(text, t.Emit(*g, scope).text);
  if (!text.empty()) text.insert(0, " GROUP BY ");
  if (select.having) text += " HAVING " + t.Emit(*select.having, scope).text;
  return text;
}

// The place of an item that ORDER BY names by its number or alias; else nothing.
std::string Translator::QueryBlock::SortKey(const Expr& e) const {
  if (e.op == Expr::Number) {
    const int at = atoi(e.name.c_str());
    if (at < 1 || at > static_cast<int>(columns.size())) Raise(1785, e.position);
    return std::to_string(at);
  }
  if (e.op == Expr::Column && e.qualifier.empty())
    for (size_t i = 0; i < columns.size(); ++i)
      if (columns[i].name == e.name) return std::to_string(i + 1);
  return {};
}

void Translator::QueryBlock::Sort(const std::vector<Order>& order, bool outside) {
  for (auto& o : order) {
    std::string key = SortKey(*o.expr);
    if (key.empty()) {
      key = t.Emit(*o.expr, scope).text;
      if (outside) {
        const std::string name = Quote("$o" + std::to_string(++t.FCount));
        sortKeys += ", " + key + " AS " + name;
        key = name;
      }
    }
    Append(orderBy, key + Direction(o));
  }
  if (!orderBy.empty()) orderBy.insert(0, " ORDER BY ");
}

Translator::Block Translator::EmitBlock(const Select& select, const Scope* outer, bool positional,
                                        const std::vector<Order>& order, const std::string& tail) {
  QueryBlock b{*this, select, positional, {}, {}};
  b.scope.outer = outer;
  Conjuncts(select.where, b.conditions);
  b.TakeRownum();
  std::string from = EmitFrom(select, b.scope, b.conditions);
  Hierarchy hierarchy(*this, select, b.scope);
  if (select.connectBy) hierarchy.Begin();
  b.Filter();
  b.AddItems();
  const std::string group = b.Group();
  const bool cut = !b.most.empty(), sortOutside = cut && !order.empty();
  if (!select.siblings) b.Sort(order, sortOutside);
  if (b.orderBy.empty()) b.orderBy = hierarchy.Order();
  if (select.connectBy) from = hierarchy.Rows(from);

  std::string sql = "SELECT " + std::string(select.distinct ? "DISTINCT " : "") + b.items + b.sortKeys +
                    " FROM " + from + b.where + group;
  if (sortOutside) {
    std::string names;
    for (size_t i = 0; i < b.columns.size(); ++i) Append(names, b.NameOf(i));
    sql = "SELECT " + names + " FROM (" + sql + " LIMIT " + b.most + ")" + b.orderBy + tail;
  } else if (cut) {
    sql += " LIMIT " + b.most;
    if (!tail.empty() || positional) sql = "SELECT * FROM (" + sql + ")" + tail;
  } else {
    sql += b.orderBy + tail;
    if (positional && (!b.orderBy.empty() || !tail.empty())) sql = "SELECT * FROM (" + sql + ")";
  }
  return {sql, b.columns};
}

}  // namespace tervak::standin

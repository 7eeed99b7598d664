// FROM: tables, views, queries and how they are joined.
#include <algorithm>
#include <utility>

#include "server/language/parser.h"
#include "server/translator/translation.h"

namespace tervak::standin {

const Column* Translator::Source::Find(const std::string& name) const {
  auto found = std::find_if(columns.begin(), columns.end(), [&](auto& c) { return c.name == name; });
  return found == columns.end() ? nullptr : &*found;
}

void Translator::Source::MayBeMissing() {
  for (auto& c : columns) c.type.nullable = true;
}

// ---- sources

// first rows UNION ALL a query that reads the name itself
static bool IsRecursive(const std::string& name, const Select& query) {
  if (query.compound.size() != 1 || query.compound[0].first != "UNION ALL") return false;
  auto& from = query.compound[0].second->from;
  return std::any_of(from.begin(), from.end(), [&](auto& f) { return f.schema.empty() && f.name == name; });
}

Translator::Block Translator::EmitRecursive(const std::string& name, const Select& query) {
  Select first = query;
  first.compound.clear();
  const Block start = EmitBlock(first, nullptr, true, {}, "");
  std::vector<Column> columns = start.columns;
  for (auto& c : columns) {  // the types that a later row may have
    const int chars = c.type.IsText() ? 4000 : c.type.chars;
    c.type = TypeOf(c.type.kind == Kind::Char ? Kind::Varchar : c.type.kind);
    c.type.chars = chars;
  }
  const std::string table = "r" + std::to_string(++FCount);
  FRecursions.push_back({name, table, columns});
  const Block next = EmitBlock(*query.compound[0].second, nullptr, true, {}, "");
  FRecursions.pop_back();
  if (next.columns.size() != columns.size())
    throw OraError(1789, "query block has incorrect number of result columns");
  std::string names;
  for (size_t i = 0; i < columns.size(); ++i) {
    const Kind a = start.columns[i].type.kind, b = next.columns[i].type.kind;
    if (a != b && !(IsText(a) && IsText(b)) && b != Kind::Null) Raise(1790);
    Append(names, Quote(columns[i].name));
  }
  return {"WITH RECURSIVE " + table + "(" + names + ") AS (" + start.sql + " UNION ALL " + next.sql +
              ") SELECT * FROM " + table,
          columns};
}

std::string Translator::EmitSource(const From& from, Scope& scope, Source& source) {
  const std::string alias = "s" + std::to_string(++FCount);
  source.prefix = alias + ".";
  source.alias = from.alias.empty() ? from.name : from.alias;
  if (from.alias.empty()) source.schema = from.schema;
  if (!from.link.empty() && from.link != "LOOPBACK")
    throw OraError(2019, "connection description for remote database not found", from.position);
  auto derived = [&](Block b) {
    source.columns = std::move(b.columns);
    return "(" + b.sql + ") AS " + alias;
  };
  if (from.query) return derived(EmitSelect(*from.query, scope.outer, false));
  if (from.function) return EmitGenerated(from, scope, source) + " AS " + alias;
  if (from.schema.empty()) {
    for (auto& r : FRecursions)
      if (r.name == from.name) {
        source.columns = r.columns;
        return r.table + " AS " + alias;
      }
    auto with = std::find_if(FWith.rbegin(), FWith.rend(), [&](auto& w) { return w.first == from.name; });
    if (with != FWith.rend()) {
      // Only the names before it are visible in its query, and its own when it is recursive.
      auto saved = FWith;
      const auto [name, query] = *with;
      FWith.resize(FWith.rend() - with - 1);
      Block b =
          IsRecursive(name, *query) ? EmitRecursive(name, *query) : EmitSelect(*query, scope.outer, false);
      FWith = std::move(saved);
      return derived(std::move(b));
    }
  }
  ObjectPtr object = FCatalogue->Find(from.schema, from.name, FSchema);
  if (!object || (object->kind != "TABLE" && object->kind != "VIEW")) Raise(942, from.position);
  if (source.schema.empty() && from.alias.empty()) source.schema = object->owner;
  if (object->kind == "VIEW") return derived(EmitView(*object));
  source.columns = object->columns;
  source.id = object->id;
  return Quote(object->Table()) + " AS " + alias;
}

// TABLE(generated_rows(n)): rows out of nothing, to try how fast a fetch is.
std::string Translator::EmitGenerated(const From& from, const Scope& scope, Source& source) {
  const Expr& f = *from.function;
  if (f.op != Expr::Call || f.name != "GENERATED_ROWS" || f.args.size() != 1)
    Unimplemented("TABLE()", from.position);
  source.columns = FCatalogue->Exact("SYS", "GENERATED_ROWS")->columns;
  return "generated_rows(" + Whole(Emit(*f.args[0], scope)) + ")";
}

// A view's query, in which only its owner's names count.
Translator::Block Translator::EmitView(const Object& view) {
  const std::string schema = FSchema;
  auto with = std::exchange(FWith, {});
  if (view.owner != "SYS") FSchema = view.owner;
  Block b = EmitSelect(*Parser(view.text).ParseSelect(), nullptr, false);
  FSchema = schema;
  FWith = std::move(with);
  const auto known = static_cast<long>(std::min(b.columns.size(), view.columns.size()));
  if (std::equal(b.columns.begin(), b.columns.begin() + known, view.columns.begin(),
                 [](auto& a, auto& c) { return a.name == c.name; }))
    return b;
  // CREATE VIEW v(a, b): named by place
  std::string names;
  for (auto& c : view.columns) Append(names, Quote(c.name));
  const std::string name = "v" + std::to_string(++FCount);
  return {"WITH " + name + "(" + names + ") AS (" + b.sql + ") SELECT * FROM " + name, view.columns};
}

// ---- joins

// The columns that are marked with (+).
static void OuterMarks(const Expr& e, std::vector<const Expr*>& into) {
  if (e.op == Expr::Column && e.flag) into.push_back(&e);
  for (auto& a : e.args) OuterMarks(*a, into);
}

// The condition of USING or NATURAL. Its columns are merged.
std::string Translator::MatchShared(const From& from, const Scope& scope, Source& source) {
  std::vector<std::string> shared = from.usingColumns;
  if (from.join == "NATURAL")
    for (auto& c : source.columns)
      for (auto& s : scope.sources)
        if (s.Find(c.name)) shared.push_back(c.name);
  std::string on;
  for (auto& name : shared) {
    for (auto& s : scope.sources)
      if (s.Find(name) && !s.merged.count(name))
        Append(on, s.prefix + Quote(name) + " = " + source.prefix + Quote(name), " AND ");
    source.merged.insert(name);
  }
  return on;
}

std::string Translator::EmitFrom(const Select& select, Scope& scope, std::vector<ExprPtr>& conditions) {
  std::vector<const Expr*> marks;
  for (auto& c : conditions) OuterMarks(*c, marks);
  auto marked = [](const Source& s, const Expr& mark) {
    return mark.qualifier.empty() ? s.Find(mark.name) != nullptr : s.Goes(mark.qualifier);
  };
  std::string sql;
  std::vector<std::pair<std::string, size_t>> optional;  // joined last, with the conditions that mark them
  for (const From& from : select.from) {
    Source source;
    const std::string text = EmitSource(from, scope, source);
    const bool last = std::any_of(marks.begin(), marks.end(), [&](auto m) { return marked(source, *m); });
    if (last || from.join == "LEFT" || from.join == "FULL") source.MayBeMissing();
    if (from.join == "RIGHT" || from.join == "FULL")
      for (auto& s : scope.sources) s.MayBeMissing();
    std::string on = MatchShared(from, scope, source);
    scope.sources.push_back(source);
    if (from.on) on = Emit(*from.on, scope).text;
    if (last) {
      optional.emplace_back(text, scope.sources.size() - 1);
      continue;
    }
    const bool outer = from.join == "LEFT" || from.join == "RIGHT" || from.join == "FULL";
    Append(sql, text, from.join.empty() ? ", " : outer ? " " + from.join + " JOIN " : " JOIN ");
    if (!on.empty()) sql += " ON " + on;
  }
  for (auto& [text, index] : optional) {
    std::string on;
    std::erase_if(conditions, [&, at = index](const ExprPtr& c) {
      std::vector<const Expr*> here;
      OuterMarks(*c, here);
      if (here.empty() || !marked(scope.sources[at], *here[0])) return false;
      Append(on, Emit(*c, scope).text, " AND ");
      return true;
    });
    Append(sql, text, " LEFT JOIN ");
    if (!on.empty()) sql += " ON " + on;
  }
  return sql;
}

}  // namespace tervak::standin

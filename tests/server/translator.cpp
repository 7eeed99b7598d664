// Queries. Expressions and changes have files of their own.
#include "server/translator.h"
#include "server/parser.h"

#include <algorithm>

#include "server/functions.h"
#include "server/translation.h"

namespace tervak::standin {

std::string Quote(std::string_view name) {
  std::string out = "\"";
  for (char c : name) out += c == '"' ? "\"\"" : std::string(1, c);
  return out + "\"";
}
std::string QuoteText(std::string_view text) {
  std::string out = "'";
  for (char c : text) out += c == '\'' ? "''" : std::string(1, c);
  return out + "'";
}
std::string QuoteBytes(std::string_view bytes) {
  static const char digits[] = "0123456789ABCDEF";
  std::string out = "X'";
  for (uint8_t c : bytes) out += digits[c >> 4], out += digits[c & 15];
  return out + "'";
}

ObjectPtr Catalogue::Find(const std::string& owner, const std::string& name,
                          const std::string& schema) const {
  ObjectPtr o = Exact(owner.empty() ? schema : owner, name);
  if (!o && owner.empty()) o = Exact("PUBLIC", name);
  if (!o && owner.empty()) o = Exact("SYS", name);
  for (int i = 0; o && o->kind == "SYNONYM"; ++i) {
    if (i == 10) throw OraError(1775, "looping chain of synonyms");
    o = Exact(o->targetOwner, o->targetName);
  }
  return o;
}

bool Catalogue::Resolve(const std::string& name, const std::string& schema, Type& type) const {
  size_t dot = name.find('.');
  ObjectPtr o = dot == std::string::npos ? Find("", name, schema)
                                         : Find(name.substr(0, dot), name.substr(dot + 1), schema);
  if (!o || o->kind != "TYPE" || o->owner == "SYS") return false;
  if (type.kind != Kind::Ref) type = TypeOf(Kind::Object);
  type.object = o->id;
  return true;
}

std::string Translator::Parameter(const Translated::Param& param) {
  for (size_t i = 0; i < FParams.size(); ++i)
    if (FParams[i].bind == param.bind && FParams[i].variable == param.variable &&
        FParams[i].call == param.call)
      return "?" + std::to_string(i + 1);
  FParams.push_back(param);
  return "?" + std::to_string(FParams.size());
}

Translated Translator::Finish(Block block) {
  Translated t;
  t.sql = std::move(block.sql);
  t.columns = std::move(block.columns);
  t.params = FParams;
  return t;
}

Translated Translator::Query(const Select& select) {
  Translated t = Finish(EmitSelect(select, nullptr, false));
  t.forUpdate = select.forUpdate;
  t.noWait = select.noWait;
  return t;
}

Translated Translator::Value(const Expr& value) {
  Scope scope;
  Sql v = Emit(value, scope);
  Block b{"SELECT " + v.text, {{"VALUE", v.type, ""}}};
  return Finish(std::move(b));
}

std::string Translator::Condition(const Expr& condition, const Object& table) {
  Scope scope;
  Source s;
  s.columns = table.columns;
  scope.sources.push_back(s);
  return Emit(condition, scope).text;
}

// ---- queries

Translator::Block Translator::EmitSelect(const Select& select, const Scope* outer, bool positional) {
  if (++FDepth > 60) Unimplemented("queries nested so deeply", 0);
  size_t with = FWith.size();
  FWith.insert(FWith.end(), select.with.begin(), select.with.end());
  std::string tail;
  if (select.limit || select.offset) {
    Scope none;
    tail = " LIMIT " +
           (select.limit ? "toint(" + Convert(Emit(*select.limit, none), Kind::Number).text + ")" : "-1");
    if (select.offset)
      tail += " OFFSET toint(" + Convert(Emit(*select.offset, none), Kind::Number).text + ")";
  }
  Block result;
  if (select.compound.empty()) {
    result = EmitBlock(select, outer, positional, select.order, tail);
  } else {
    Select first = select;
    first.compound.clear();
    Block b = EmitBlock(first, outer, positional, {}, "");
    std::vector<Block> parts;
    for (auto& [op, part] : select.compound) {
      parts.push_back(part->compound.empty() && part->order.empty() ? EmitBlock(*part, outer, true, {}, "")
                                                                    : EmitSelect(*part, outer, true));
      if (parts.back().columns.size() != b.columns.size())
        throw OraError(1789, "query block has incorrect number of result columns");
    }
    // Each column has one type for all parts.
    std::vector<Kind> kinds;
    for (size_t c = 0; c < b.columns.size(); ++c) {
      Type t = b.columns[c].type;
      for (auto& part : parts) {
        const Type& p = part.columns[c].type;
        if (t.kind != Kind::Null && p.kind != Kind::Null && t.kind != p.kind && t.IsText() != p.IsText())
          Raise(1790);
        int chars = std::max(t.chars, p.chars);
        if (t.kind == Kind::Null)
          t = p;
        else if (t.IsText() && p.kind != t.kind && p.kind != Kind::Null)
          t.kind = Kind::Varchar;
        else if (p.kind != Kind::Null)
          t.kind = Common(t, p, 0);
        if (t.kind == Kind::Number && (p.precision != t.precision || p.scale != t.scale)) t = NumberType();
        t.chars = chars;
        t.nullable = t.nullable || p.nullable;
      }
      kinds.push_back(t.kind);
      b.columns[c].type = t;
    }
    auto wrap = [&](const Block& part, const std::vector<Type>& types, bool names) {
      std::string sql = "SELECT ";
      for (size_t c = 0; c < kinds.size(); ++c) {
        Sql v{Quote(names ? part.columns[c].name : "$" + std::to_string(c + 1)), types[c], "", false};
        sql += (c ? ", " : "") + Convert(v, kinds[c]).text + " AS " +
               Quote(positional ? "$" + std::to_string(c + 1) : b.columns[c].name);
      }
      return sql + " FROM (" + part.sql + ")";
    };
    Block again = EmitBlock(first, outer, true, {}, "");
    auto types = [](const Block& part) {
      std::vector<Type> t;
      for (auto& c : part.columns) t.push_back(c.type);
      return t;
    };
    std::string sql = wrap(again, types(again), false);
    for (size_t i = 0; i < parts.size(); ++i)
      sql += " " + (select.compound[i].first == "MINUS" ? "EXCEPT" : select.compound[i].first) + " " +
             wrap(parts[i], types(parts[i]), false);
    std::string order;
    for (auto& o : select.order) {
      size_t at = 0;
      if (o.expr->op == Expr::Number) at = atoi(o.expr->name.c_str());
      for (size_t c = 0; c < b.columns.size() && o.expr->op == Expr::Column; ++c)
        if (b.columns[c].name == o.expr->name) at = c + 1;
      if (at == 0 || at > b.columns.size()) Raise(o.expr->op == Expr::Number ? 1785 : 904, o.expr->position);
      bool last = o.nulls ? o.nulls == 2 : !o.descending;
      order += (order.empty() ? " ORDER BY " : ", ") + std::to_string(at) + (o.descending ? " DESC" : "") +
               (last ? " NULLS LAST" : " NULLS FIRST");
    }
    result = {sql + order + tail, b.columns};
  }
  FWith.resize(with);
  --FDepth;
  return result;
}

std::string Translator::EmitSource(const From& from, Scope& scope, Source& source) {
  std::string alias = "s" + std::to_string(++FCount);
  source.prefix = alias + ".";
  source.alias = from.alias.empty() ? from.name : from.alias;
  if (from.alias.empty()) source.schema = from.schema;
  if (!from.link.empty())
    throw OraError(2019, "connection description for remote database not found", from.position);
  auto derived = [&](const Select& query) {
    Block b = EmitSelect(query, scope.outer, false);
    source.columns = b.columns;
    return "(" + b.sql + ") AS " + alias;
  };
  if (from.query) return derived(*from.query);
  if (from.function) {
    // TABLE(generated_rows(n)): rows out of nothing, to try how fast a fetch is.
    const Expr& f = *from.function;
    if (f.op == Expr::Call && f.name == "GENERATED_ROWS" && f.args.size() == 1) {
      source.columns = FCatalogue->Exact("SYS", "GENERATED_ROWS")->columns;
      return "generated_rows(toint(" + Convert(Emit(*f.args[0], scope), Kind::Number).text + ")) AS " + alias;
    }
    Unimplemented("TABLE()", from.position);
  }
  if (from.schema.empty())
    for (size_t i = FWith.size(); i-- > 0;)
      if (FWith[i].first == from.name) {
        // A name is not visible in its own query.
        auto saved = FWith;
        FWith.resize(i);
        std::string sql = derived(*saved[i].second);
        FWith = saved;
        return sql;
      }
  ObjectPtr object = FCatalogue->Find(from.schema, from.name, FSchema);
  if (!object || (object->kind != "TABLE" && object->kind != "VIEW")) Raise(942, from.position);
  source.name = object->name;
  if (source.schema.empty() && from.alias.empty()) source.schema = object->owner;
  if (object->kind == "VIEW") {
    Parser parser(object->text);
    std::string schema = FSchema;
    auto with = std::move(FWith);
    FWith.clear();
    if (object->owner != "SYS") FSchema = object->owner;
    Block b = EmitSelect(*parser.ParseSelect(), nullptr, false);
    FSchema = schema;
    FWith = std::move(with);
    for (size_t i = 0; i < b.columns.size(); ++i)
      if (i < object->columns.size() && object->columns[i].name != b.columns[i].name) {
        // CREATE VIEW v(a, b): named by position
        std::string names;
        for (auto& c : object->columns) names += (names.empty() ? "" : ", ") + Quote(c.name);
        source.columns = object->columns;
        std::string cte = "v" + std::to_string(++FCount);
        return "(WITH " + cte + "(" + names + ") AS (" + b.sql + ") SELECT * FROM " + cte + ") AS " + alias;
      }
    source.columns = b.columns;
    return "(" + b.sql + ") AS " + alias;
  }
  source.columns = object->columns;
  source.id = object->id;
  return Quote(object->Table()) + " AS " + alias;
}

std::string Translator::EmitFrom(const Select& select, Scope& scope, std::vector<ExprPtr>& conditions) {
  // Which sources are marked with (+)?
  std::vector<const Expr*> marks;
  for (auto& c : conditions) OuterMarks(*c, marks);
  std::string sql;
  std::vector<std::pair<std::string, size_t>> optional;
  for (const From& from : select.from) {
    Source source;
    std::string text = EmitSource(from, scope, source);
    bool marked = false;
    for (auto m : marks) {
      if (m->qualifier.empty())
        marked |= std::any_of(source.columns.begin(), source.columns.end(),
                              [&](auto& c) { return c.name == m->name; });
      else
        marked |= m->qualifier == source.alias || m->qualifier == source.schema + "." + source.alias;
    }
    if (marked || from.join == "LEFT" || from.join == "FULL") {
      source.optional = true;
      for (auto& c : source.columns) c.type.nullable = true;
    }
    if (from.join == "RIGHT" || from.join == "FULL")
      for (auto& s : scope.sources)
        for (auto& c : s.columns) c.type.nullable = true;
    std::string on;
    std::vector<std::string> shared = from.usingColumns;
    if (from.join == "NATURAL")
      for (auto& c : source.columns)
        for (auto& s : scope.sources)
          if (std::any_of(s.columns.begin(), s.columns.end(), [&](auto& x) { return x.name == c.name; }))
            shared.push_back(c.name);
    for (auto& name : shared) {
      for (auto& s : scope.sources)
        for (auto& c : s.columns)
          if (c.name == name && !s.merged.count(name))
            on += (on.empty() ? "" : " AND ") + s.prefix + Quote(name) + " = " + source.prefix + Quote(name);
      source.merged.insert(name);
    }
    scope.sources.push_back(source);
    if (from.on) on = Emit(*from.on, scope).text;
    if (marked) {
      optional.emplace_back(text, scope.sources.size() - 1);
      continue;
    }
    if (!sql.empty())
      sql += from.join.empty() ? ", "
             : from.join == "INNER" || from.join == "NATURAL" || from.join == "CROSS"
                 ? " JOIN "
                 : " " + from.join + " JOIN ";
    sql += text;
    if (!on.empty()) sql += " ON " + on;
  }
  for (auto& [text, index] : optional) {
    std::string on;
    for (auto it = conditions.begin(); it != conditions.end();) {
      std::vector<const Expr*> here;
      OuterMarks(**it, here);
      const Source& s = scope.sources[index];
      bool mine = !here.empty() &&
                  (here[0]->qualifier.empty()
                       ? std::any_of(s.columns.begin(), s.columns.end(),
                                     [&](auto& c) { return c.name == here[0]->name; })
                       : here[0]->qualifier == s.alias || here[0]->qualifier == s.schema + "." + s.alias);
      if (mine) {
        on += (on.empty() ? "" : " AND ") + Emit(**it, scope).text;
        it = conditions.erase(it);
      } else {
        ++it;
      }
    }
    sql += (sql.empty() ? "" : " LEFT JOIN ") + text + (on.empty() ? "" : " ON " + on);
  }
  return sql;
}

Translator::Block Translator::EmitBlock(const Select& select, const Scope* outer, bool positional,
                                        const std::vector<Order>& order, const std::string& tail) {
  Scope scope;
  scope.outer = outer;
  std::vector<ExprPtr> conditions;
  Conjuncts(select.where, conditions);
  // ROWNUM < n cuts the result before it is sorted.
  std::string most;
  for (auto it = conditions.begin(); it != conditions.end();) {
    const Expr& c = **it;
    if (c.op == Expr::Binary && c.args.size() == 2 && (IsRownum(*c.args[0]) || IsRownum(*c.args[1])) &&
        c.name != "<>") {
      bool turned = IsRownum(*c.args[1]);
      Scope none;
      none.outer = outer;
      std::string n = "toint(" + Convert(Emit(*c.args[turned ? 0 : 1], none), Kind::Number).text + ")";
      std::string op = c.name;
      if (turned) op = op == "<" ? ">" : op == "<=" ? ">=" : op == ">" ? "<" : op == ">=" ? "<=" : op;
      std::string limit = op == "<"    ? "max(0, " + n + " - 1)"
                          : op == "<=" ? "max(0, " + n + ")"
                          : op == "="  ? "(" + n + " = 1)"
                          : op == ">=" ? "CASE WHEN " + n + " <= 1 THEN 9223372036854775807 ELSE 0 END"
                                       : "CASE WHEN " + n + " < 1 THEN 9223372036854775807 ELSE 0 END";
      most = most.empty() ? limit : "min(" + most + ", " + limit + ")";
      it = conditions.erase(it);
    } else {
      ++it;
    }
  }
  std::string from = EmitFrom(select, scope, conditions);
  std::string hierarchyOrder;
  if (select.connectBy) {
    std::string h = "h" + std::to_string(++FCount);
    std::vector<ExprPtr> parts;
    Conjuncts(select.connectBy, parts);
    if (scope.sources.size() != 1) Unimplemented("CONNECT BY over several tables", 0);
    Source& s = scope.sources[0];
    bool prior = false;
    std::function<void(const Expr&)> look = [&](const Expr& e) {
      if (e.op == Expr::Unary && e.name == "PRIOR") prior = true;
      for (auto& a : e.args) look(*a);
    };
    look(*select.connectBy);
    if (!prior) {
      Scope inner = scope;
      inner.level = "num(n + 1)";
      from = "(WITH RECURSIVE " + h + "(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM " + h + " WHERE " +
             Emit(*select.connectBy, inner).text + ") SELECT n FROM " + h + ") AS " + h + ", " + from;
      scope.level = "num(" + h + ".n)";
    } else {
      if (s.id == 0) Unimplemented("CONNECT BY over a view", 0);
      std::string table = from.substr(0, from.rfind(" AS "));
      std::string alias = s.prefix.substr(0, s.prefix.size() - 1);
      Scope first = scope, next = scope;
      first.level = "num(1)";
      next.level = "num(" + h + ".n + 1)";
      next.prior = "p" + alias + ".";
      std::string start = select.startWith ? Emit(*select.startWith, first).text : "1";
      std::string step = Emit(*select.connectBy, next).text;
      std::string path = "printf('%012d', " + alias + ".rowid)";
      from = "(WITH RECURSIVE " + h + "(id, n, path) AS (SELECT " + alias + ".rowid, 1, " + path + " FROM " +
             from + " WHERE " + start + " UNION ALL SELECT " + alias + ".rowid, " + h + ".n + 1, " + h +
             ".path || " + path + " FROM " + h + " JOIN " + table + " AS p" + alias + " ON p" + alias +
             ".rowid = " + h + ".id JOIN " + from + " ON " + step + ") SELECT * FROM " + h + ") AS " + h +
             " JOIN " + from + " ON " + alias + ".rowid = " + h + ".id";
      scope.level = "num(" + h + ".n)";
      hierarchyOrder = h + ".path";
    }
  }
  std::string where;
  for (auto& c : conditions) {
    Sql s = Emit(*c, scope);
    if (s.type.kind != Kind::Boolean) Raise(920, c->position);
    where += (where.empty() ? " WHERE " : " AND ") + ("(" + s.text + ")");
  }
  Block b;
  std::string items;
  std::vector<std::string> texts;
  auto add = [&](const std::string& text, const Type& type, const std::string& name) {
    texts.push_back(text);
    b.columns.push_back({name, type, ""});
    items += (items.empty() ? "" : ", ") + text + " AS " +
             Quote(positional ? "$" + std::to_string(b.columns.size()) : name);
  };
  for (auto& item : select.items) {
    const Expr& e = *item.expr;
    if (e.op == Expr::Star) {
      bool any = false;
      for (auto& s : scope.sources) {
        if (!e.qualifier.empty() && e.qualifier != s.alias && e.qualifier != s.schema + "." + s.alias)
          continue;
        any = true;
        for (auto& c : s.columns)
          if (!e.qualifier.empty() || !s.merged.count(c.name)) add(s.prefix + Quote(c.name), c.type, c.name);
      }
      if (!any) RaiseNamed(904, Quote(e.qualifier), e.position);
      continue;
    }
    Sql s = Emit(e, scope);
    if (s.type.kind == Kind::Boolean) Raise(923, e.position);
    add(s.text, s.type, !item.alias.empty() ? item.alias : e.op == Expr::Column ? e.name : item.text);
  }
  std::string group;
  for (auto& g : select.group) group += (group.empty() ? " GROUP BY " : ", ") + Emit(*g, scope).text;
  if (select.having) group += " HAVING " + Emit(*select.having, scope).text;

  std::string orderBy, extra;
  auto direction = [](const Order& o) {
    bool last = o.nulls ? o.nulls == 2 : !o.descending;
    return std::string(o.descending ? " DESC" : "") + (last ? " NULLS LAST" : " NULLS FIRST");
  };
  bool wrap = !most.empty() && !order.empty();
  for (auto& o : order) {
    std::string key;
    if (o.expr->op == Expr::Number) {
      int at = atoi(o.expr->name.c_str());
      if (at < 1 || at > static_cast<int>(b.columns.size()))
        throw OraError(1785, "ORDER BY item must be the number of a SELECT-list expression",
                       o.expr->position);
      key = std::to_string(at);
    } else if (o.expr->op == Expr::Column && o.expr->qualifier.empty()) {
      for (size_t i = 0; i < b.columns.size() && key.empty(); ++i)
        if (b.columns[i].name == o.expr->name) key = std::to_string(i + 1);
    }
    if (key.empty()) {
      key = Emit(*o.expr, scope).text;
      if (wrap) {
        std::string name = "$o" + std::to_string(++FCount);
        extra += ", " + key + " AS " + Quote(name);
        key = Quote(name);
      }
    }
    orderBy += (orderBy.empty() ? " ORDER BY " : ", ") + key + direction(o);
  }
  if (orderBy.empty() && !hierarchyOrder.empty()) orderBy = " ORDER BY " + hierarchyOrder;
  b.sql = "SELECT " + std::string(select.distinct ? "DISTINCT " : "") + items + extra + " FROM " + from +
          where + group;
  if (wrap) {
    std::string names;
    for (size_t i = 0; i < b.columns.size(); ++i)
      names += (i ? ", " : "") + Quote(positional ? "$" + std::to_string(i + 1) : b.columns[i].name);
    b.sql = "SELECT " + names + " FROM (" + b.sql + " LIMIT " + most + ")" + orderBy + tail;
  } else if (!most.empty()) {
    b.sql += " LIMIT " + most;
    if (!tail.empty() || positional) b.sql = "SELECT * FROM (" + b.sql + ")" + tail;
  } else {
    b.sql += orderBy + tail;
    if (positional && (!orderBy.empty() || !tail.empty())) b.sql = "SELECT * FROM (" + b.sql + ")";
  }
  return b;
}

}  // namespace tervak::standin

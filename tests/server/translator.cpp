#include "server/translator.h"

#include <algorithm>

#include "server/functions.h"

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

namespace {

std::string KindCode(Kind k) { return std::to_string(static_cast<int>(k)); }

[[noreturn]] void Unimplemented(const std::string& what, int position) {
  throw OraError(3001, "unimplemented feature: " + what, position);
}

bool IsFloat(Kind k) { return k == Kind::BinaryFloat || k == Kind::BinaryDouble; }

// The kind in which two values are compared.
Kind Common(const Type& a, const Type& b, int position) {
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
  bool ad = a.kind == Kind::Date || a.IsStamp(), bd = b.kind == Kind::Date || b.IsStamp();
  if (ad && bd)
    return a.kind == Kind::TimestampTz || b.kind == Kind::TimestampTz ? Kind::TimestampTz : Kind::Timestamp;
  throw OraError(932, "inconsistent datatypes: expected " + TypeName(a) + " got " + TypeName(b), position);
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

bool HasOuterMark(const Expr& e) {
  if (e.op == Expr::Column && e.flag) return true;
  return std::any_of(e.args.begin(), e.args.end(), [](auto& a) { return HasOuterMark(*a); });
}
void OuterMarks(const Expr& e, std::vector<const Expr*>& into) {
  if (e.op == Expr::Column && e.flag) into.push_back(&e);
  for (auto& a : e.args) OuterMarks(*a, into);
}
const FunctionInfo* KnownFunction(const Expr& e) {
  std::string name = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  const FunctionInfo* f = FindFunction(name);
  return f || name.compare(0, 4, "SYS.") != 0 ? f : FindFunction(name.substr(4));
}

bool IsRownum(const Expr& e) { return e.op == Expr::Column && e.qualifier.empty() && e.name == "ROWNUM"; }

}  // namespace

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

// ---- expressions

Translator::Sql Translator::Convert(const Sql& v, Kind to, int position) {
  Kind from = v.type.kind;
  if (from == to || from == Kind::Null) return v;
  Sql out = v;
  out.type = TypeOf(to);
  out.type.nullable = v.type.nullable;
  out.rowid.clear();
  bool textual = to == Kind::Varchar || to == Kind::Char || to == Kind::Long;
  if (textual && v.type.IsText()) {
    out.type.chars = v.type.chars;
    out.type.national = v.type.national;
    return out;
  }
  if (from == Kind::Boolean || from == Kind::Cursor)
    throw OraError(932, "inconsistent datatypes: expected " + TypeName(out.type), position);
  out.literal = false;
  out.text = "cv(" + v.text + "," + KindCode(from) + "," + KindCode(to) + ")";
  if (textual)
    out.type.chars = from == Kind::Number ? 40
                     : from == Kind::Raw  ? v.type.chars * 2
                     : from == Kind::Clob ? 4000
                                          : 64;
  return out;
}

std::string Translator::Compare(const Sql& a, const std::string& op, const Sql& b, int position) {
  if (op == "=" && !a.rowid.empty() && b.type.IsText()) return a.rowid + " = rowno(" + b.text + ")";
  if (op == "=" && !b.rowid.empty() && a.type.IsText()) return b.rowid + " = rowno(" + a.text + ")";
  Kind k = Common(a.type, b.type, position);
  std::string x = Convert(a, k, position).text, y = Convert(b, k, position).text;
  if (k == Kind::TimestampTz) x = "substr(" + x + ",1,11)", y = "substr(" + y + ",1,11)";
  // Blank-padded comparison, unless a VARCHAR2 takes part.
  if (a.type.IsText() && b.type.IsText() && (a.type.kind == Kind::Char || b.type.kind == Kind::Char) &&
      (a.type.kind == Kind::Char || a.literal) && (b.type.kind == Kind::Char || b.literal))
    x = "rtrim(" + x + ",' ')", y = "rtrim(" + y + ",' ')";
  return x + " " + op + " " + y;
}

Translator::Sql Translator::EmitColumn(const Expr& e, const Scope& scope) {
  auto simple = [&](std::string text, Type type) { return Sql{std::move(text), type, "", false}; };
  if (e.name == "NEXTVAL" || e.name == "CURRVAL") {
    size_t dot = e.qualifier.find('.');
    std::string owner = dot == std::string::npos ? "" : e.qualifier.substr(0, dot);
    ObjectPtr seq =
        FCatalogue->Find(owner, e.qualifier.substr(dot == std::string::npos ? 0 : dot + 1), FSchema);
    if (!seq || seq->kind != "SEQUENCE") Raise(2289, e.position);
    return simple("sequence(" + QuoteText(seq->Table()) + "," + (e.name[0] == 'N' ? "1" : "0") + ")",
                  NumberType());
  }
  for (const Scope* s = &scope; s; s = s->outer) {
    const Source* found = nullptr;
    const Column* column = nullptr;
    for (auto& source : s->sources) {
      if (!e.qualifier.empty() && e.qualifier != source.alias &&
          e.qualifier != source.schema + "." + source.alias)
        continue;
      if (e.name == "ROWID" && source.id && (!e.qualifier.empty() || s->sources.size() == 1)) {
        std::string row = source.prefix + "rowid";
        Type t = TypeOf(Kind::Rowid);
        t.chars = 18;
        return Sql{"rowtext(" + std::to_string(source.id) + "," + row + ")", t, row, false};
      }
      for (auto& c : source.columns)
        if (c.name == e.name) {
          if (source.merged.count(c.name) && e.qualifier.empty()) continue;
          if (found) throw OraError(918, "column ambiguously defined", e.position);
          found = &source;
          column = &c;
        }
    }
    if (found) return simple(found->prefix + Quote(column->name), column->type);
  }
  if (e.qualifier.empty()) {
    if (e.name == "ROWNUM") return simple("num(row_number() OVER ())", NumberType());
    if (e.name == "LEVEL")
      for (const Scope* s = &scope; s; s = s->outer)
        if (!s->level.empty()) return simple(s->level, NumberType());
  }
  Type t;
  std::string dotted = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  if (FNames.TypeOfVariable(dotted, t)) return simple(Parameter({-1, dotted, nullptr}), t);
  if (KnownFunction(e)) {
    Expr call = e;
    call.op = Expr::Call;
    return EmitCall(call, scope);
  }
  if (FNames.TypeOfFunction(e, t)) return simple(Parameter({-1, "", &e}), t);
  std::string name = "\"" + e.name + "\"";
  for (size_t from = 0, dot; !e.qualifier.empty(); from = dot + 1) {
    dot = e.qualifier.find('.', from);
    std::string part = "\"" + e.qualifier.substr(from, dot - from) + "\".";
    name.insert(from == 0 ? 0 : name.rfind("\"" + e.name), part);
    if (dot == std::string::npos) break;
  }
  throw OraError(904, name + ": invalid identifier", e.position);
}

Translator::Sql Translator::EmitBinary(const Expr& e, const Scope& scope) {
  const std::string& op = e.name;
  Type boolean = TypeOf(Kind::Boolean);
  if (op == "AND" || op == "OR") {
    Sql a = Emit(*e.args[0], scope), b = Emit(*e.args[1], scope);
    if (a.type.kind != Kind::Boolean || b.type.kind != Kind::Boolean) Raise(920, e.position);
    return {"(" + a.text + " " + op + " " + b.text + ")", boolean, "", false};
  }
  bool comparison = op == "=" || op[0] == '<' || op[0] == '>';
  if (comparison && !e.qualifier.empty()) {  // ANY, SOME, ALL
    bool all = e.qualifier == "ALL";
    Sql a = Emit(*e.args[0], scope);
    const Expr& right = *e.args[1];
    std::string text;
    if (right.op == Expr::Query) {
      Block b = EmitSelect(*right.query, &scope, true);
      Sql item{"\"$1\"", b.columns[0].type, "", false};
      std::string condition = Compare(a, op, item, e.position);
      text = all ? "NOT EXISTS (SELECT 1 FROM (" + b.sql + ") WHERE NOT (" + condition + "))"
                 : "EXISTS (SELECT 1 FROM (" + b.sql + ") WHERE " + condition + ")";
    } else {
      for (auto& item : right.op == Expr::Tuple ? right.args : std::vector<ExprPtr>{e.args[1]})
        text += (text.empty() ? "("
                 : all        ? " AND "
                              : " OR ") +
                Compare(a, op, Emit(*item, scope), e.position);
      text += ")";
    }
    return {text, boolean, "", false};
  }
  if (comparison && e.args[0]->op == Expr::Tuple) {
    std::string text;
    const Expr& right = *e.args[1];
    if (right.op != Expr::Tuple || right.args.size() != e.args[0]->args.size())
      Unimplemented("comparison of lists", e.position);
    for (size_t i = 0; i < right.args.size(); ++i)
      text += (i ? " AND " : "(") +
              Compare(Emit(*e.args[0]->args[i], scope), "=", Emit(*right.args[i], scope), e.position);
    return {text + ")", boolean, "", false};
  }
  Sql a = Emit(*e.args[0], scope), b = Emit(*e.args[1], scope);
  if (comparison) {
    if (a.type.kind == Kind::Boolean && b.type.kind == Kind::Boolean)
      return {"(" + a.text + op + b.text + ")", boolean, "", false};
    return {Compare(a, op, b, e.position), boolean, "", false};
  }
  bool nullable = a.type.nullable || b.type.nullable;
  if (op == "||") {
    if (a.type.kind == Kind::Clob || b.type.kind == Kind::Clob) {
      Type t = TypeOf(Kind::Clob);
      return {"cv(nullif(ifnull(" + Convert(a, Kind::Varchar).text + ",'')||ifnull(" +
                  Convert(b, Kind::Varchar).text + ",''),'')," + KindCode(Kind::Varchar) + "," +
                  KindCode(Kind::Clob) + ")",
              t, "", false};
    }
    Sql x = Convert(a, Kind::Varchar, e.position), y = Convert(b, Kind::Varchar, e.position);
    Type t = TextType(std::min(x.type.chars + y.type.chars, 4000));
    t.national = x.type.national || y.type.national;
    return {"nullif(ifnull(" + x.text + ",'')||ifnull(" + y.text + ",''),'')", t, "", false};
  }
  auto isDate = [](const Type& t) { return t.kind == Kind::Date || t.IsStamp(); };
  auto isInterval = [](const Type& t) { return t.kind == Kind::IntervalYm || t.kind == Kind::IntervalDs; };
  if (isDate(a.type) || isDate(b.type) || isInterval(a.type) || isInterval(b.type)) {
    if (a.type.IsText()) a = Convert(a, Kind::Number);
    if (b.type.IsText()) b = Convert(b, Kind::Number);
    Type t;
    if (isDate(a.type) && isDate(b.type)) {
      if (op != "-") Raise(975, e.position);
      t = a.type.kind == Kind::Date && b.type.kind == Kind::Date ? NumberType() : TypeOf(Kind::IntervalDs);
      if (t.kind == Kind::IntervalDs) t.precision = 9;
    } else if (isDate(a.type) || isDate(b.type)) {
      const Type& d = isDate(a.type) ? a.type : b.type;
      const Type& other = isDate(a.type) ? b.type : a.type;
      t = isInterval(other) || other.kind == Kind::Null ? d : TypeOf(Kind::Date);
      if (op != "+" && op != "-") Raise(932, e.position);
    } else {
      t = isInterval(a.type) ? a.type : b.type;
      t.precision = 9;
    }
    t.nullable = nullable;
    return {"momentary('" + op + "'," + a.text + "," + KindCode(a.type.kind) + "," + b.text + "," +
                KindCode(b.type.kind) + "," + KindCode(t.kind) + ")",
            t, "", false};
  }
  if (IsFloat(a.type.kind) || IsFloat(b.type.kind)) {
    Type t =
        TypeOf(a.type.kind == Kind::BinaryFloat && b.type.kind == Kind::BinaryFloat ? Kind::BinaryFloat
                                                                                    : Kind::BinaryDouble);
    t.nullable = nullable;
    return {"float('" + op + "'," + Convert(a, t.kind).text + "," + Convert(b, t.kind).text + ")", t, "",
            false};
  }
  Type t = NumberType();
  t.nullable = nullable;
  const char* f = op == "+" ? "plus(" : op == "-" ? "minus(" : op == "*" ? "times(" : "over_(";
  return {
      f + Convert(a, Kind::Number, e.position).text + "," + Convert(b, Kind::Number, e.position).text + ")",
      t, "", false};
}

// CASE: the values get one type, that of the first that is not NULL.
Translator::Sql Translator::Branches(std::vector<Sql> conditions, std::vector<Sql> values) {
  Type t;
  t.nullable = values.size() == conditions.size();
  for (auto& v : values) {
    if (v.type.kind == Kind::Null) {
      t.nullable = true;
      continue;
    }
    bool first = t.kind == Kind::Null;
    int chars = std::max(t.chars, v.type.chars);
    bool nullable = t.nullable || v.type.nullable;
    if (first) {
      t = v.type;
    } else if (t.kind != v.type.kind) {
      if (t.IsText() && v.type.IsText())
        t.kind = Kind::Varchar;
      else if (t.kind == Kind::Number && IsFloat(v.type.kind))
        t = v.type;
      else if (t.IsText())
        chars = std::max(chars, 40);
    } else if (t.kind == Kind::Number && (t.precision != v.type.precision || t.scale != v.type.scale)) {
      t = NumberType();
    } else if (t.kind == Kind::Char && t.chars != v.type.chars) {
      t.kind = Kind::Varchar;
    }
    t.chars = chars;
    t.nullable = nullable;
  }
  std::string text = "CASE";
  for (size_t i = 0; i < values.size(); ++i) {
    std::string v = t.kind == Kind::Boolean ? values[i].text : Convert(values[i], t.kind).text;
    text += i < conditions.size() ? " WHEN " + conditions[i].text + " THEN " + v : " ELSE " + v;
  }
  return {text + " END", t, "", false};
}

Translator::Sql Translator::EmitAggregate(const Expr& e, const Scope& scope) {
  const std::string& n = e.name;
  std::string distinct = e.flag ? "DISTINCT " : "", over;
  if (e.over) {
    over = " OVER (";
    for (size_t i = 0; i < e.partition.size(); ++i)
      over += (i ? ", " : "PARTITION BY ") + Emit(*e.partition[i], scope).text;
    for (size_t i = 0; i < e.order.size(); ++i) {
      auto& o = e.order[i];
      bool last = o.nulls ? o.nulls == 2 : !o.descending;
      over += (i ? ", " : " ORDER BY ") + Emit(*o.expr, scope).text + (o.descending ? " DESC" : "") +
              (last ? " NULLS LAST" : " NULLS FIRST");
    }
    over += ")";
  }
  Type number = NumberType();
  if (n == "COUNT") {
    std::string what =
        e.args.empty() || e.args[0]->op == Expr::Star ? "*" : distinct + Emit(*e.args[0], scope).text;
    return {"num(count(" + what + ")" + over + ")", number, "", false};
  }
  if (n == "ROW_NUMBER" || n == "RANK" || n == "DENSE_RANK" || n == "NTILE")
    return {"num(" + Lower(n) + "(" + (e.args.empty() ? "" : "toint(" + Emit(*e.args[0], scope).text + ")") +
                ")" + over + ")",
            number, "", false};
  if (e.args.empty()) Raise(909, e.position);
  Sql a = Emit(*e.args[0], scope);
  a.rowid.clear();
  a.literal = false;
  a.type.nullable = true;
  if (n == "MIN" || n == "MAX" || n == "FIRST_VALUE" || n == "LAST_VALUE") {
    a.text = Lower(n) + "(" + distinct + a.text + ")" + over;
    return a;
  }
  if (n == "LAG" || n == "LEAD") {
    a.text = Lower(n) + "(" + a.text;
    if (e.args.size() > 1) a.text += ", toint(" + Emit(*e.args[1], scope).text + ")";
    if (e.args.size() > 2) a.text += ", " + Convert(Emit(*e.args[2], scope), a.type.kind).text;
    a.text += ")" + over;
    return a;
  }
  if (n == "LISTAGG" || n == "WM_CONCAT") {
    std::string separator = e.args.size() > 1 ? Emit(*e.args[1], scope).text : n == "LISTAGG" ? "''" : "','";
    std::string key = e.order.empty() ? "NULL" : Emit(*e.order[0].expr, scope).text;
    return {"listagg(" + Convert(a, Kind::Varchar).text + "," + separator + "," + key + "," +
                (!e.order.empty() && e.order[0].descending ? "1)" : "0)"),
            TextType(4000), "", false};
  }
  bool real = IsFloat(a.type.kind);
  std::string text = Lower(n) + "_(" + distinct + Convert(a, Kind::Number, e.position).text + ")" + over;
  Sql out{text, number, "", false};
  return real ? Convert(out, Kind::BinaryDouble) : out;
}

Translator::Sql Translator::EmitCall(const Expr& e, const Scope& scope) {
  static const std::set<std::string> aggregates = {
      "COUNT",      "SUM",    "AVG",     "MIN",       "MAX",         "STDDEV",
      "VARIANCE",   "MEDIAN", "LISTAGG", "WM_CONCAT", "ROW_NUMBER",  "RANK",
      "DENSE_RANK", "NTILE",  "LAG",     "LEAD",      "FIRST_VALUE", "LAST_VALUE"};
  const std::string& n = e.name;
  std::string dotted = (e.qualifier.empty() ? "" : e.qualifier + ".") + n;
  size_t count = e.args.size();
  auto arg = [&](size_t i) { return Emit(*e.args[i], scope); };
  auto needs = [&](size_t least, size_t most) {
    if (count < least || count > most) Raise(count < least ? 938 : 939, e.position);
  };
  if (e.qualifier.empty()) {
    if (aggregates.count(n)) return EmitAggregate(e, scope);
    if (n == "TRUE" || n == "FALSE") return {n == "TRUE" ? "1" : "0", TypeOf(Kind::Boolean), "", false};
    if (n == "DEFAULT") Raise(936, e.position);
    if (n == "NVL" || n == "COALESCE") {
      needs(2, n == "NVL" ? 2 : 100);
      std::vector<Sql> conditions, values;
      for (size_t i = 0; i < count; ++i) {
        values.push_back(arg(i));
        if (i + 1 < count)
          conditions.push_back(
              {"(" + values.back().text + ") IS NOT NULL", TypeOf(Kind::Boolean), "", false});
      }
      bool nullable = values.back().type.nullable;
      Sql out = Branches(conditions, values);
      out.type.nullable = nullable;
      return out;
    }
    if (n == "NVL2") {
      needs(3, 3);
      return Branches({{"(" + arg(0).text + ") IS NOT NULL", TypeOf(Kind::Boolean), "", false}},
                      {arg(1), arg(2)});
    }
    if (n == "NULLIF") {
      needs(2, 2);
      Sql a = arg(0);
      return Branches({{Compare(a, "<>", arg(1), e.position) + " OR (" + arg(1).text + ") IS NULL",
                        TypeOf(Kind::Boolean), "", false}},
                      {a});
    }
    if (n == "DECODE") {
      needs(3, 255);
      Sql a = arg(0);
      std::vector<Sql> conditions, values;
      size_t i = 1;
      for (; i + 1 < count; i += 2) {
        Sql b = arg(i);
        conditions.push_back(
            {b.type.kind == Kind::Null ? "(" + a.text + ") IS NULL" : Compare(a, "IS", b, e.position),
             TypeOf(Kind::Boolean), "", false});
        values.push_back(arg(i + 1));
      }
      if (i < count) values.push_back(arg(i));
      // DECODE gives VARCHAR2, whatever literals it holds.
      for (auto& v : values)
        if (v.type.kind == Kind::Char) v.type.kind = Kind::Varchar;
      return Branches(conditions, values);
    }
    if (n == "GREATEST" || n == "LEAST") {
      needs(1, 255);
      Sql best = arg(0);
      for (size_t i = 1; i < count; ++i) {
        Sql next = Convert(arg(i), best.type.kind == Kind::Char ? Kind::Varchar : best.type.kind);
        int chars = std::max(best.type.chars, next.type.chars);
        best.text = (n == "LEAST" ? "min(" : "max(") + best.text + "," + next.text + ")";
        best.type.chars = chars;
        if (best.type.kind == Kind::Char) best.type.kind = Kind::Varchar;
      }
      best.literal = false;
      best.rowid.clear();
      return best;
    }
    if (n == "TO_CHAR" || n == "TO_NCHAR" || n == "TO_CLOB" || n == "TO_NCLOB") {
      needs(1, 3);
      Sql a = arg(0);
      Sql out;
      if (count == 1 || a.type.IsText()) {
        out = Convert(a, Kind::Varchar, e.position);
        if (a.type.kind == Kind::Null) out.type = TextType(1);
      } else {
        out = {"tochar(" + a.text + "," + KindCode(a.type.kind) + "," + Convert(arg(1), Kind::Varchar).text +
                   ")",
               TextType(75), "", false};
        if (e.args[1]->op == Expr::String)
          out.type.chars =
              a.type.kind == Kind::Number
                  ? static_cast<int>(CharCount(e.args[1]->name)) + 1
                  : static_cast<int>(FormatMoment(Moment{2000, 9, 6, 0, 0, 0, 0, 0}, e.args[1]->name).size());
      }
      out.type.national = n == "TO_NCHAR" || n == "TO_NCLOB";
      out.literal = false;
      out.rowid.clear();
      if (n.find("CLOB") != std::string::npos) {
        bool national = out.type.national;
        if (a.type.kind == Kind::Clob) return a;
        out = Convert(out, Kind::Clob);
        out.type.national = national;
      }
      return out;
    }
    struct {
      const char* name;
      Kind kind;
    } const parsing[] = {{"TO_DATE", Kind::Date},
                         {"TO_TIMESTAMP", Kind::Timestamp},
                         {"TO_TIMESTAMP_TZ", Kind::TimestampTz},
                         {"TO_NUMBER", Kind::Number},
                         {"TO_BINARY_DOUBLE", Kind::BinaryDouble},
                         {"TO_BINARY_FLOAT", Kind::BinaryFloat},
                         {"TO_YMINTERVAL", Kind::IntervalYm},
                         {"TO_DSINTERVAL", Kind::IntervalDs},
                         {"HEXTORAW", Kind::Raw},
                         {"CHARTOROWID", Kind::Rowid},
                         {"TO_BLOB", Kind::Blob}};
    for (auto& p : parsing)
      if (n == p.name) {
        needs(1, 3);
        Sql a = arg(0);
        if (count == 1 || a.type.kind == Kind::Null) {
          Sql out = Convert(a, p.kind, e.position);
          if (a.type.kind == Kind::Null) out.type = TypeOf(p.kind);
          if (p.kind == Kind::Raw) out.type.chars = std::max(1, a.type.chars / 2);
          return out;
        }
        return {"parse(" + Convert(a, Kind::Varchar).text + "," + Convert(arg(1), Kind::Varchar).text + "," +
                    KindCode(p.kind) + ")",
                TypeOf(p.kind), "", false};
      }
    if (n == "RAWTOHEX" || n == "ROWIDTOCHAR") {
      needs(1, 1);
      Sql out = Convert(arg(0), Kind::Varchar);
      out.rowid.clear();
      return out;
    }
    if (n == "ROUND" || n == "TRUNC") {
      needs(1, 2);
      Sql a = arg(0);
      std::string f = Lower(n);
      if (a.type.kind == Kind::Date || a.type.IsStamp())
        return {f + "date(" + Convert(a, Kind::Date).text + "," + (count > 1 ? arg(1).text : "'DD'") + ")",
                TypeOf(Kind::Date), "", false};
      return {f + "num(" + Convert(a, Kind::Number, e.position).text + "," +
                  (count > 1 ? "toint(" + Convert(arg(1), Kind::Number).text + ")" : "0") + ")",
              NumberType(), "", false};
    }
    if (n.compare(0, 8, "EXTRACT ") == 0) {
      Sql a = arg(0);
      return {"extract_(" + a.text + "," + KindCode(a.type.kind) + "," + QuoteText(n.substr(8)) + ")",
              NumberType(), "", false};
    }
    if (n == "AT TIME ZONE") {
      Sql a = Convert(arg(0), Kind::TimestampTz);
      a.text = "atzone(" + a.text + "," + arg(1).text + ")";
      return a;
    }
    if (n == "SYS_CONNECT_BY_PATH") Unimplemented(n, e.position);
    if (n == "EMPTY_CLOB" || n == "EMPTY_BLOB") {
      Kind k = n == "EMPTY_CLOB" ? Kind::Clob : Kind::Blob;
      return {"newlob(" + KindCode(k) + ")", TypeOf(k), "", false};
    }
  }
  if ((n == "LENGTH" || dotted == "DBMS_LOB.GETLENGTH") && count == 1) {
    Sql a = arg(0);
    if (a.type.IsLob())
      return {"lobsize(" + a.text + "," + KindCode(a.type.kind) + ")", NumberType(), "", false};
  }
  const FunctionInfo* f = KnownFunction(e);
  if (!f) {
    Type t;
    if (FNames.TypeOfFunction(e, t)) return {Parameter({-1, "", &e}), t, "", false};
    throw OraError(904, "\"" + n + "\": invalid identifier", e.position);
  }
  std::string text = "o_" + std::string(f->name) + "(";
  for (char& c : text)
    if (c == '.') c = '_';
  size_t i = 0;
  int chars = 0;
  bool national = false;
  for (const char* p = f->args; *p; ++p) {
    if (*p == '*') {
      --p, --p;
      if (i >= count) break;
      continue;
    }
    if (i >= count) {
      if (islower(static_cast<uint8_t>(*p))) Raise(938, e.position);
      break;
    }
    Sql a = arg(i);
    char code = static_cast<char>(tolower(*p));
    if (code == 'n') a = Convert(a, Kind::Number, e.position);
    if (code == 't') a = Convert(a, Kind::Varchar, e.position);
    if (code == 'd') a = Convert(a, Kind::Date, e.position);
    if (code == 'r') a = Convert(a, Kind::Raw, e.position);
    if (i == 0) chars = a.type.chars, national = a.type.national;
    text += (i ? "," : "") + a.text;
    ++i;
  }
  if (i < count) Raise(939, e.position);
  Type t = f->result == 'n'   ? NumberType()
           : f->result == 'd' ? TypeOf(Kind::Date)
           : f->result == 's' ? TypeOf(Kind::TimestampTz)
           : f->result == 'r' ? TypeOf(Kind::Raw)
           : f->result == 'l' ? TypeOf(Kind::Clob)
           : f->result == 'f' ? TypeOf(Kind::Bfile)
           : f->result == 'b' ? TypeOf(Kind::Boolean)
                              : TextType(f->chars ? f->chars : std::max(chars, 1));
  if (t.kind == Kind::Varchar) t.national = national;
  return {text + ")", t, "", false};
}

Translator::Sql Translator::Emit(const Expr& e, const Scope& scope) {
  Type boolean = TypeOf(Kind::Boolean);
  switch (e.op) {
    case Expr::Null:
      return {"NULL", Type{}, "", false};
    case Expr::Number: {
      std::string text = e.name;
      char suffix = text.back();
      if (suffix == 'D' || suffix == 'F') {
        text.pop_back();
        double v = strtod(text.c_str(), nullptr);
        return {QuoteBytes(suffix == 'D' ? DoubleWire(v) : FloatWire(static_cast<float>(v))),
                TypeOf(suffix == 'D' ? Kind::BinaryDouble : Kind::BinaryFloat), "", false};
      }
      Decimal d;
      if (!Decimal::Parse(text, d)) Raise(1722, e.position);
      Type t = NumberType();
      t.nullable = false;
      return {QuoteBytes(d.Wire()), t, "", false};
    }
    case Expr::String: {
      if (e.name.empty()) {
        Type t = TypeOf(Kind::Char);
        t.chars = 0;
        return {"NULL", t, "", true};
      }
      Type t = TypeOf(Kind::Char);
      t.chars = static_cast<int>(CharCount(e.name));
      t.nullable = false;
      return {QuoteText(e.name), t, "", true};
    }
    case Expr::Literal:
      return {QuoteBytes(e.name), e.type, "", false};
    case Expr::Bind: {
      Type t;
      if (!e.args.empty() && FNames.TypeOfFunction(e, t)) return {Parameter({-1, "", &e}), t, "", false};
      t = FNames.TypeOfBind(e.index);
      return {Parameter({e.index, "", nullptr}), t, "", false};
    }
    case Expr::Column:
      return EmitColumn(e, scope);
    case Expr::Call:
      return EmitCall(e, scope);
    case Expr::Binary:
      return EmitBinary(e, scope);
    case Expr::Attribute: {
      Type t;
      if (FNames.TypeOfFunction(e, t)) return {Parameter({-1, "", &e}), t, "", false};
      Raise(904, e.position);
    }
    case Expr::Unary: {
      if (e.name == "PRIOR") {
        if (scope.prior.empty()) throw OraError(976, "PRIOR is not allowed here", e.position);
        Scope parent = scope;
        parent.sources[0].prefix = scope.prior;
        parent.prior.clear();
        return Emit(*e.args[0], parent);
      }
      if (e.name == "CONNECT_BY_ROOT") Unimplemented(e.name, e.position);
      Sql a = Emit(*e.args[0], scope);
      if (e.name == "NOT") {
        if (a.type.kind != Kind::Boolean) Raise(920, e.position);
        return {"(NOT " + a.text + ")", boolean, "", false};
      }
      if (a.type.kind == Kind::IntervalYm || a.type.kind == Kind::IntervalDs || IsFloat(a.type.kind)) {
        Expr zero = e;
        zero.op = Expr::Binary;
        zero.name = "*";
        auto minus = std::make_shared<Expr>();
        minus->op = Expr::Unary;
        minus->name = "-";
        auto one = std::make_shared<Expr>();
        one->op = Expr::Number;
        one->name = "1";
        minus->args = {one};
        zero.args = {e.args[0], minus};
        return Emit(zero, scope);
      }
      a = Convert(a, Kind::Number, e.position);
      a.text = "minus(" + QuoteBytes("\x80") + "," + a.text + ")";
      a.type = NumberType();
      return a;
    }
    case Expr::Case: {
      std::vector<Sql> conditions, values;
      size_t i = e.name == "SIMPLE" ? 1 : 0;
      Sql subject;
      if (i) subject = Emit(*e.args[0], scope);
      for (; i + 1 < e.args.size(); i += 2) {
        Sql c = Emit(*e.args[i], scope);
        if (e.name == "SIMPLE") c = {Compare(subject, "=", c, e.position), boolean, "", false};
        if (c.type.kind != Kind::Boolean) Raise(920, e.position);
        conditions.push_back(c);
        values.push_back(Emit(*e.args[i + 1], scope));
      }
      if (i < e.args.size()) values.push_back(Emit(*e.args[i], scope));
      return Branches(conditions, values);
    }
    case Expr::Cast: {
      Sql a = Emit(*e.args[0], scope);
      bool nullable = a.type.nullable;
      Sql out = Convert(a, e.type.kind, e.position);
      Object none;
      Column c{"CAST", e.type, ""};
      out.text = Store(a, none, c, e.position);
      out.type = e.type;
      out.type.nullable = nullable;
      out.rowid.clear();
      out.literal = false;
      return out;
    }
    case Expr::In: {
      if (e.query) {
        Block b = EmitSelect(*e.query, &scope, true);
        const Expr& left = *e.args[0];
        std::vector<ExprPtr> parts = left.op == Expr::Tuple ? left.args : std::vector<ExprPtr>{e.args[0]};
        if (parts.size() != b.columns.size()) Raise(parts.size() < b.columns.size() ? 913 : 947, e.position);
        std::string names, outer;
        for (size_t i = 0; i < parts.size(); ++i) {
          Sql a = Emit(*parts[i], scope),
              item{"\"$" + std::to_string(i + 1) + "\"", b.columns[i].type, "", false};
          Kind k = Common(a.type, item.type, e.position);
          outer += (i ? "," : "") + Convert(a, k).text;
          names += (i ? "," : "") + Convert(item, k).text;
        }
        return {"((" + outer + ") " + (e.flag ? "NOT IN" : "IN") + " (SELECT " + names + " FROM (" + b.sql +
                    ")))",
                boolean, "", false};
      }
      std::string text;
      for (size_t i = 1; i < e.args.size(); ++i) {
        Expr pair;
        pair.op = Expr::Binary;
        pair.name = "=";
        pair.position = e.position;
        pair.args = {e.args[0], e.args[i]};
        text += (i > 1 ? " OR " : "") + Emit(pair, scope).text;
      }
      return {(e.flag ? "(NOT (" : "((") + text + "))", boolean, "", false};
    }
    case Expr::Between: {
      Sql a = Emit(*e.args[0], scope);
      return {(e.flag ? "(NOT (" : "((") + Compare(a, ">=", Emit(*e.args[1], scope), e.position) + " AND " +
                  Compare(a, "<=", Emit(*e.args[2], scope), e.position) + "))",
              boolean, "", false};
    }
    case Expr::Like: {
      std::string text = e.flag ? "(NOT like_(" : "(like_(";
      for (size_t i = 0; i < e.args.size(); ++i)
        text += (i ? "," : "") + Convert(Emit(*e.args[i], scope), Kind::Varchar).text;
      return {text + "))", boolean, "", false};
    }
    case Expr::IsNull:
      return {"((" + Emit(*e.args[0], scope).text + ") IS " + (e.flag ? "NOT " : "") + "NULL)", boolean, "",
              false};
    case Expr::Exists:
      return {"EXISTS (" + EmitSelect(*e.query, &scope, true).sql + ")", boolean, "", false};
    case Expr::Query: {
      Block b = EmitSelect(*e.query, &scope, true);
      if (b.columns.size() != 1) Raise(913, e.position);
      Type t = b.columns[0].type;
      t.nullable = true;
      return {"(" + b.sql + ")", t, "", false};
    }
    case Expr::Star:
    case Expr::Tuple:
      Raise(936, e.position);
    case Expr::Cursor:
      Unimplemented("CURSOR()", e.position);
  }
  Raise(936, e.position);
}

// ---- changes

// A value as the column takes it: converted, checked, padded.
std::string Translator::Store(const Sql& value, const Object& table, const Column& column, int position) {
  const Type& t = column.type;
  if (value.type.kind == Kind::Null) return "NULL";
  std::string what =
      table.name.empty() ? "" : "\"" + table.owner + "\".\"" + table.name + "\".\"" + column.name + "\"";
  if (t.kind == Kind::Bfile && value.type.kind == t.kind) return value.text;
  if (t.IsLob() && value.type.kind == t.kind) return "keeplob(" + value.text + ")";
  if (t.IsLob() && !value.type.IsText() && !(t.kind == Kind::Blob && value.type.kind == Kind::Raw) &&
      value.type.kind != Kind::LongRaw)
    throw OraError(932, "inconsistent datatypes: expected " + TypeName(t) + " got " + TypeName(value.type),
                   position);
  if (t.IsLob())
    return "putlob(" + value.text + "," + KindCode(value.type.kind) + "," + KindCode(t.kind) + ")";
  std::string v = Convert(value, t.kind, position).text;
  switch (t.kind) {
    case Kind::Varchar:
      return "fittext(" + v + "," + std::to_string(t.chars) + ",0," + QuoteText(what) + ")";
    case Kind::Char:
      return "fittext(" + v + "," + std::to_string(t.chars) + ",1," + QuoteText(what) + ")";
    case Kind::Raw:
      return "fitraw(" + v + "," + std::to_string(t.chars) + "," + QuoteText(what) + ")";
    case Kind::Number:
      if (t.precision == 0) return v;
      return "fitnum(" + v + "," + std::to_string(t.precision) + "," + std::to_string(t.scale) + ")";
    case Kind::Timestamp:
    case Kind::TimestampTz:
    case Kind::TimestampLtz:
      return "fitstamp(" + v + "," + std::to_string(t.scale) + ")";
    default:
      return v;
  }
}

Translated Translator::Change(const Dml& d) {
  ObjectPtr table = FCatalogue->Find(d.table.schema, d.table.name, FSchema);
  if (!table || (table->kind != "TABLE" && table->kind != "VIEW")) Raise(942, d.table.position);
  if (table->kind == "VIEW") {
    // A view over one table stands for that table.
    Parser parser(table->text);
    SelectPtr query = parser.ParseSelect();
    if (query->from.size() != 1 || query->from[0].query || !query->group.empty())
      throw OraError(1732, "data manipulation operation not legal on this view", d.table.position);
    table = FCatalogue->Find(query->from[0].schema, query->from[0].name, table->owner);
  }
  if (!table || table->owner == "SYS") Raise(1031, d.table.position);
  Scope scope;
  Source source;
  source.alias = d.table.alias.empty() ? d.table.name : d.table.alias;
  source.schema = table->owner;
  source.columns = table->columns;
  source.id = table->id;
  std::string alias = "s" + std::to_string(++FCount);
  source.prefix = alias + ".";
  scope.sources.push_back(source);
  auto column = [&](const std::string& name, int position) -> const Column& {
    const Column* c = table->Find(name);
    if (!c) throw OraError(904, "\"" + name + "\": invalid identifier", position);
    return *c;
  };
  auto defaultOf = [&](const Column& c) {
    if (c.defaultText.empty()) return std::string("NULL");
    Parser parser(c.defaultText);
    Scope none;
    return Store(Emit(*parser.ParseExpr(), none), *table, c, 0);
  };
  auto storeValue = [&](const Expr& e, const Column& c, const Scope& s) {
    if (e.op == Expr::Call && e.name == "DEFAULT" && e.args.empty()) return defaultOf(c);
    return Store(Emit(e, s), *table, c, e.position);
  };
  // The target columns, their values in the order given, then the defaults of the others.
  std::vector<const Column*> targets;
  std::string names, rest;
  auto gather = [&] {
    if (d.columns.empty())
      for (auto& c : table->columns) targets.push_back(&c);
    for (size_t i = 0; i < d.columns.size(); ++i)
      targets.push_back(&column(d.columns[i], d.columnPositions[i]));
    for (auto c : targets) names += (names.empty() ? "" : ", ") + Quote(c->name);
    for (auto& c : table->columns)
      if (!c.defaultText.empty() && std::find(targets.begin(), targets.end(), &c) == targets.end()) {
        names += ", " + Quote(c.name);
        rest += ", " + defaultOf(c);
      }
  };
  auto sets = [&](const Scope& s) {
    std::string text;
    for (auto& [columns, value] : d.sets) {
      if (columns.size() == 1) {
        text += (text.empty() ? "" : ", ") + Quote(columns[0]) + " = " +
                storeValue(*value, column(columns[0], value->position), s);
        continue;
      }
      if (value->op != Expr::Query) Raise(936, value->position);
      for (size_t i = 0; i < columns.size(); ++i) {
        Block b = EmitSelect(*value->query, &s, true);
        if (b.columns.size() != columns.size())
          Raise(b.columns.size() < columns.size() ? 947 : 913, value->position);
        const Column& c = column(columns[i], value->position);
        Sql item{"\"$" + std::to_string(i + 1) + "\"", b.columns[i].type, "", false};
        text += (text.empty() ? "" : ", ") + Quote(c.name) + " = (SELECT " + Store(item, *table, c, 0) +
                " FROM (" + b.sql + "))";
      }
    }
    return text;
  };
  auto where = [&](const Scope& s) {
    if (!d.where) return std::string();
    std::vector<ExprPtr> conditions;
    Conjuncts(d.where, conditions);
    if (std::any_of(conditions.begin(), conditions.end(), [](auto& c) {
          return c->op == Expr::Binary &&
                 std::any_of(c->args.begin(), c->args.end(), [](auto& a) { return IsRownum(*a); });
        })) {
      // The first rows that a query finds.
      Select first;
      auto row = std::make_shared<Expr>();
      row->op = Expr::Column;
      row->name = "ROWID";
      first.items.push_back({row, "", ""});
      first.from.push_back(d.table);
      first.where = d.where;
      return " WHERE " + alias + ".rowid IN (SELECT rowno(\"$1\") FROM (" +
             EmitSelect(first, nullptr, true).sql + "))";
    }
    Sql w = Emit(*d.where, s);
    if (w.type.kind != Kind::Boolean) Raise(920, d.where->position);
    return " WHERE " + w.text;
  };
  Translated out;
  std::string target = Quote(table->Table());
  if (d.kind == Dml::Insert) {
    gather();
    out.sql = "INSERT INTO " + target + " (" + names + ") ";
    if (d.query) {
      Block b = EmitSelect(*d.query, nullptr, true);
      if (b.columns.size() != targets.size())
        Raise(b.columns.size() < targets.size() ? 947 : 913, d.table.position);
      std::string values;
      for (size_t i = 0; i < targets.size(); ++i)
        values +=
            (i ? ", " : "") + Store({"\"$" + std::to_string(i + 1) + "\"", b.columns[i].type, "", false},
                                    *table, *targets[i], 0);
      out.sql += "SELECT " + values + rest + " FROM (" + b.sql + ") WHERE 1";
    } else {
      if (d.values.size() != targets.size())
        Raise(d.values.size() < targets.size() ? 947 : 913, d.table.position);
      Scope none;
      std::string values;
      for (size_t i = 0; i < targets.size(); ++i)
        values += (i ? ", " : "") + storeValue(*d.values[i], *targets[i], none);
      out.sql += "VALUES (" + values + rest + ")";
    }
  } else if (d.kind == Dml::Update) {
    out.sql = "UPDATE " + target + " AS " + alias + " SET " + sets(scope);
    out.sql += where(scope);
  } else if (d.kind == Dml::Delete) {
    out.sql = "DELETE FROM " + target + " AS " + alias + where(scope);
  } else {
    Source other;
    Scope both = scope;
    std::string from = EmitSource(d.source, both, other);
    Scope onlyOther;
    onlyOther.sources.push_back(other);
    both.sources.push_back(other);
    std::string on = Emit(*d.on, both).text;
    if (!d.sets.empty()) {
      std::string filter = d.where ? " AND " + Emit(*d.where, both).text : "";
      out.sql = "UPDATE " + target + " AS " + alias + " SET " + sets(both) + " FROM " + from + " WHERE " +
                on + filter;
    }
    if (d.insertBranch) {
      gather();
      if (d.values.size() != targets.size())
        Raise(d.values.size() < targets.size() ? 947 : 913, d.table.position);
      std::string values;
      for (size_t i = 0; i < targets.size(); ++i)
        values += (i ? ", " : "") + storeValue(*d.values[i], *targets[i], onlyOther);
      (out.sql.empty() ? out.sql : out.second) =
          "INSERT INTO " + target + " (" + names + ") SELECT " + values + rest + " FROM " + from +
          " WHERE NOT EXISTS (SELECT 1 FROM " + target + " AS " + alias + " WHERE " + on + ")";
    }
  }
  if (!d.returning.empty()) {
    Scope returned;
    Source s = source;
    s.prefix.clear();
    returned.sources.push_back(s);
    out.sql += " RETURNING ";
    for (size_t i = 0; i < d.returning.size(); ++i) {
      Sql v = Emit(*d.returning[i], returned);
      out.columns.push_back({"R" + std::to_string(i), v.type, ""});
      out.sql += (i ? ", " : "") + v.text;
    }
  } else if (d.kind != Dml::Merge) {
    out.sql += " RETURNING rowid";
    out.returnsRowid = true;
  }
  out.params = FParams;
  out.table = table;
  return out;
}

}  // namespace tervak::standin

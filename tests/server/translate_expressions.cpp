// Expressions and conditions: their SQL and their types.
#include <algorithm>

#include "server/functions.h"
#include "server/objects.h"
#include "server/translation.h"

namespace tervak::standin {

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

std::optional<Translator::Sql> Translator::AttributeOf(const Sql& object, const std::string& name) const {
  if (object.type.kind != Kind::Object) return {};
  ObjectPtr type = FCatalogue->byId.at(object.type.object);
  for (size_t i = 0; i < type->columns.size() && type->limit < 0; ++i)
    if (type->columns[i].name == name) {
      const std::string part = "objectpart(" + object.text + "," + std::to_string(i) + ")";
      const bool text = type->columns[i].type.IsText();  // objects keep bytes
      return Sql{text ? "CAST(" + part + " AS TEXT)" : part, type->columns[i].type, "", false};
    }
  return {};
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
  if (FNames.TypeOfVariable(e.qualifier, t))
    if (auto part = AttributeOf(simple(Parameter({-1, e.qualifier, nullptr}), t), e.name)) return *part;
  // T.C.ATTRIBUTE
  if (size_t dot = e.qualifier.rfind('.'); dot != std::string::npos) {
    Expr column = e;
    column.name = e.qualifier.substr(dot + 1);
    column.qualifier = e.qualifier.substr(0, dot);
    if (auto part = AttributeOf(EmitColumn(column, scope), e.name)) return *part;
  }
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
    if (isDate(a.type) && isDate(b.type) && a.type.kind != b.type.kind)
      for (Sql* x : {&a, &b})
        if (x->type.kind == Kind::TimestampLtz) *x = Convert(*x, Kind::TimestampTz);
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
      if (e.args[0]->op == Expr::Bind && e.args[0]->args.empty() && e.name[0] == '.')
        if (auto part = AttributeOf(Emit(*e.args[0], scope), e.name.substr(1))) return *part;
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
      if (e.type.IsLob()) return out;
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
    case Expr::Cursor: {  // opened when the row is sent; it cannot use the row's columns
      const Select* const query = e.query.get();
      Type t = TypeOf(Kind::Cursor);
      t.nullable = false;
      return {QuoteBytes({reinterpret_cast<const char*>(&query), sizeof query}), t, "", false};
    }
  }
  Raise(936, e.position);
}

}  // namespace tervak::standin

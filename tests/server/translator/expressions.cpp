// Expressions: their SQL and their types.
#include <algorithm>

#include "server/translator/hierarchies.h"
#include "server/translator/translation.h"

namespace tervak::standin {

Translator::Sql Translator::Emit(const Expr& e, const Scope& scope) {
  switch (e.op) {
    case Expr::Null:
      return {"NULL", Type()};
    case Expr::Number:
      return EmitNumber(e);
    case Expr::String:
      return EmitText(e);
    case Expr::Literal:
      return {QuoteBytes(e.name), e.type};
    case Expr::Bind:
      return EmitBind(e);
    case Expr::Column:
      return EmitColumn(e, scope);
    case Expr::Call:
      return EmitCall(e, scope);
    case Expr::Unary:
      return EmitUnary(e, scope);
    case Expr::Binary:
      return EmitBinary(e, scope);
    case Expr::Case:
      return EmitCase(e, scope);
    case Expr::Cast:
      return EmitCast(e, scope);
    case Expr::In:
      return EmitIn(e, scope);
    case Expr::Between:
      return EmitBetween(e, scope);
    case Expr::Like:
      return EmitLike(e, scope);
    case Expr::IsNull:
      return Truth("((" + Emit(*e.args[0], scope).text + ") IS " + (e.flag ? "NOT " : "") + "NULL)");
    case Expr::Exists:
      return Truth("EXISTS (" + EmitSelect(*e.query, &scope, true).sql + ")");
    case Expr::Query:
      return EmitSubquery(e, scope);
    case Expr::Attribute:
      return EmitAttribute(e, scope);
    case Expr::Cursor:
      return EmitCursor(e);
    case Expr::Star:
    case Expr::Tuple:
      break;
  }
  Raise(936, e.position);
}

// ---- conversion

Translator::Sql Translator::Convert(const Sql& v, Kind to, int position) {
  const Kind from = v.type.kind;
  if (from == to || from == Kind::Null) return v;
  Sql out{v.text, TypeOf(to), {}, v.literal};
  out.type.nullable = v.type.nullable;
  const bool textual = to == Kind::Varchar || to == Kind::Char || to == Kind::Long;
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

std::string Translator::Whole(const Sql& value) { return "toint(" + Convert(value, Kind::Number).text + ")"; }

// ---- literals and binds

Translator::Sql Translator::EmitNumber(const Expr& e) {
  const char suffix = e.name.back();
  if (suffix == 'D' || suffix == 'F') {
    const Kind kind = suffix == 'D' ? Kind::BinaryDouble : Kind::BinaryFloat;
    return {QuoteBytes(RealWire(strtod(e.name.c_str(), nullptr), kind)), TypeOf(kind)};
  }
  Decimal d;
  if (!Decimal::Parse(e.name, d)) Raise(1722, e.position);
  Type t = NumberType();
  t.nullable = false;
  return {QuoteBytes(d.Wire()), t};
}

Translator::Sql Translator::EmitText(const Expr& e) {
  Type t = TypeOf(Kind::Char);
  t.chars = static_cast<int>(CharCount(e.name));
  t.nullable = e.name.empty();
  return {e.name.empty() ? "NULL" : QuoteText(e.name), t, {}, true};
}

Translator::Sql Translator::EmitBind(const Expr& e) {
  Type t;
  if (!e.args.empty() && FNames.TypeOfFunction(e, t)) return {Parameter({-1, "", &e}), t};
  return {Parameter({e.index, "", nullptr}), FNames.TypeOfBind(e.index)};
}

// ---- names

Translator::Sql Translator::EmitColumn(const Expr& e, const Scope& scope) {
  if (e.name == "NEXTVAL" || e.name == "CURRVAL") return EmitSequence(e);
  for (const Scope* s = &scope; s; s = s->outer) {
    std::optional<Sql> found;
    for (auto& source : s->sources) {
      if (!source.Goes(e.qualifier)) continue;
      if (e.name == "ROWID" && source.id && (!e.qualifier.empty() || s->sources.size() == 1)) {
        const std::string row = source.prefix + "rowid";
        Type t = TypeOf(Kind::Rowid);
        t.chars = 18;
        return {"rowtext(" + std::to_string(source.id) + "," + row + ")", t, row};
      }
      if (source.merged.count(e.name) && e.qualifier.empty()) continue;
      for (auto& c : source.columns) {
        if (c.name != e.name) continue;
        if (found) Raise(918, e.position);
        found = {source.prefix + Quote(c.name), c.type};
      }
    }
    if (found) return *found;
  }
  return EmitNamed(e, scope);
}

Translator::Hierarchy& Translator::HierarchyOf(const Expr& e, const Scope& scope) {
  if (!scope.hierarchy) Raise(1788, e.position);
  return *scope.hierarchy;
}

// A name that is no column.
Translator::Sql Translator::EmitNamed(const Expr& e, const Scope& scope) {
  if (e.qualifier.empty() && e.name == "ROWNUM") return {"num(row_number() OVER ())", NumberType()};
  if (e.qualifier.empty() && e.name == "LEVEL")
    for (const Scope* s = &scope; s; s = s->outer)
      if (!s->level.empty()) return {s->level, NumberType()};
  if (e.qualifier.empty() && e.name == "CONNECT_BY_ISLEAF") return HierarchyOf(e, scope).IsLeaf();
  for (const auto& [name, number] : {std::pair("BINARY_DOUBLE_INFINITY", "InfinityD"),
                                     {"BINARY_FLOAT_INFINITY", "InfinityF"},
                                     {"BINARY_DOUBLE_NAN", "NanD"},
                                     {"BINARY_FLOAT_NAN", "NanF"}})
    if (e.qualifier.empty() && e.name == name) return EmitNumber(*MakeExpr(Expr::Number, e.position, number));
  Type t;
  const std::string dotted = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  if (FNames.TypeOfVariable(dotted, t)) return {Parameter({-1, dotted, nullptr}), t};
  if (KnownFunction(e)) {
    Expr call = e;
    call.op = Expr::Call;
    return EmitCall(call, scope);
  }
  if (FNames.TypeOfFunction(e, t)) return {Parameter({-1, "", &e}), t};
  if (FNames.TypeOfVariable(e.qualifier, t))
    if (auto part = AttributeOf({Parameter({-1, e.qualifier, nullptr}), t}, e.name)) return *part;
  if (const size_t dot = e.qualifier.rfind('.'); dot != std::string::npos) {  // T.C.ATTRIBUTE
    Expr column = e;
    column.name = e.qualifier.substr(dot + 1);
    column.qualifier = e.qualifier.substr(0, dot);
    if (auto part = AttributeOf(EmitColumn(column, scope), e.name)) return *part;
  }
  std::string name = Quote(dotted);
  for (size_t at = 0; (at = name.find('.', at)) != std::string::npos; at += 3) name.replace(at, 1, "\".\"");
  throw OraError(904, name + ": invalid identifier", e.position);
}

Translator::Sql Translator::EmitSequence(const Expr& e) {
  const size_t dot = e.qualifier.find('.');
  const std::string owner = dot == std::string::npos ? "" : e.qualifier.substr(0, dot);
  ObjectPtr sequence = FCatalogue->Find(owner, e.qualifier.substr(owner.empty() ? 0 : dot + 1), FSchema);
  if (!sequence || sequence->kind != "SEQUENCE") Raise(2289, e.position);
  return {"sequence(" + QuoteText(sequence->Table()) + "," + (e.name == "NEXTVAL" ? "1" : "0") + ")",
          NumberType()};
}

Translator::Sql Translator::EmitAttribute(const Expr& e, const Scope& scope) {
  if (e.args[0]->op == Expr::Bind && e.args[0]->args.empty() && e.name[0] == '.')
    if (auto part = AttributeOf(Emit(*e.args[0], scope), e.name.substr(1))) return *part;
  Type t;
  if (FNames.TypeOfFunction(e, t)) return {Parameter({-1, "", &e}), t};
  Raise(904, e.position);
}

std::optional<Translator::Sql> Translator::AttributeOf(const Sql& object, const std::string& name) const {
  if (object.type.kind != Kind::Object) return {};
  ObjectPtr type = FCatalogue->ById(object.type.object);
  for (size_t i = 0; i < type->columns.size() && type->limit < 0; ++i)
    if (type->columns[i].name == name) {
      const std::string part = "objectpart(" + object.text + "," + std::to_string(i) + ")";
      const bool text = type->columns[i].type.IsText();  // objects keep bytes
      return Sql{text ? "CAST(" + part + " AS TEXT)" : part, type->columns[i].type};
    }
  return {};
}

// ---- operators

Translator::Sql Translator::EmitUnary(const Expr& e, const Scope& scope) {
  if (e.name == "PRIOR") {
    if (scope.prior.empty()) throw OraError(976, "PRIOR is not allowed here", e.position);
    Scope parent = scope;
    parent.sources[0].prefix = scope.prior;
    parent.prior.clear();
    return Emit(*e.args[0], parent);
  }
  if (e.name == "CONNECT_BY_ROOT") return HierarchyOf(e, scope).Root(*e.args[0]);
  if (e.name == "NOT") return Truth("(NOT " + EmitCondition(*e.args[0], scope) + ")");
  Sql a = Emit(*e.args[0], scope);
  if (IsInterval(a.type.kind) || IsFloat(a.type.kind)) {
    ExprPtr minusOne = MakeExpr(Expr::Unary, e.position, "-", {MakeExpr(Expr::Number, e.position, "1")});
    return EmitBinary(*MakeExpr(Expr::Binary, e.position, "*", {e.args[0], minusOne}), scope);
  }
  return {"minus(" + QuoteBytes("\x80") + "," + Convert(a, Kind::Number, e.position).text + ")",
          NumberType()};
}

Translator::Sql Translator::EmitBinary(const Expr& e, const Scope& scope) {
  const std::string& op = e.name;
  if (op == "AND" || op == "OR")
    return Truth("(" + EmitCondition(*e.args[0], scope) + " " + op + " " + EmitCondition(*e.args[1], scope) +
                 ")");
  if (op == "=" || op[0] == '<' || op[0] == '>') return EmitComparison(e, scope);
  const Sql a = Emit(*e.args[0], scope), b = Emit(*e.args[1], scope);
  if (op == "||") return EmitConcatenation(a, b, e.position);
  Sql out;
  auto either = [&](bool (*is)(Kind)) { return is(a.type.kind) || is(b.type.kind); };
  if (either(IsMoment) || either(IsInterval)) {
    out = EmitMomentary(op, a, b, e.position);
  } else if (either(IsFloat)) {
    const bool single = a.type.kind == Kind::BinaryFloat && b.type.kind == Kind::BinaryFloat;
    out.type = TypeOf(single ? Kind::BinaryFloat : Kind::BinaryDouble);
    out.text =
        "float('" + op + "'," + Convert(a, out.type.kind).text + "," + Convert(b, out.type.kind).text + ")";
  } else {
    const std::string function = op == "+" ? "plus" : op == "-" ? "minus" : op == "*" ? "times" : "over_";
    out = {function + "(" + Convert(a, Kind::Number, e.position).text + "," +
               Convert(b, Kind::Number, e.position).text + ")",
           NumberType()};
  }
  out.type.nullable = a.type.nullable || b.type.nullable;
  return out;
}

Translator::Sql Translator::EmitConcatenation(const Sql& a, const Sql& b, int position) {
  const Sql x = Convert(a, Kind::Varchar, position), y = Convert(b, Kind::Varchar, position);
  const auto operand = [](const Sql& v) { return v.joined.empty() ? "ifnull(" + v.text + ",'')" : v.joined; };
  const std::string joined = operand(x) + "||" + operand(y);
  Sql out{"nullif(" + joined + ",'')", TextType(std::min(x.type.chars + y.type.chars, 4000))};
  out.joined = joined;
  out.type.national = x.type.national || y.type.national;
  return a.type.kind == Kind::Clob || b.type.kind == Kind::Clob ? Convert(out, Kind::Clob) : out;
}

// Dates and intervals with + - * /.
Translator::Sql Translator::EmitMomentary(const std::string& op, Sql a, Sql b, int position) {
  const bool dateA = IsMoment(a.type.kind), dateB = IsMoment(b.type.kind);
  if (dateA && dateB && a.type.kind != b.type.kind)
    for (Sql* x : {&a, &b})
      if (x->type.kind == Kind::TimestampLtz) *x = Convert(*x, Kind::TimestampTz);
  if (a.type.IsText()) a = Convert(a, Kind::Number);
  if (b.type.IsText()) b = Convert(b, Kind::Number);
  Type t;
  if (dateA && dateB) {
    if (op != "-") Raise(975, position);
    t = a.type.kind == Kind::Date && b.type.kind == Kind::Date ? NumberType() : TypeOf(Kind::IntervalDs);
    if (t.kind == Kind::IntervalDs) t.precision = 9;
  } else if (dateA || dateB) {
    if (op != "+" && op != "-") Raise(932, position);
    const Type &date = dateA ? a.type : b.type, &other = dateA ? b.type : a.type;
    t = IsInterval(other.kind) || other.kind == Kind::Null ? date : TypeOf(Kind::Date);
  } else {
    t = IsInterval(a.type.kind) ? a.type : b.type;
    t.precision = 9;
  }
  return {"momentary('" + op + "'," + a.text + "," + KindCode(a.type.kind) + "," + b.text + "," +
              KindCode(b.type.kind) + "," + KindCode(t.kind) + ")",
          t};
}

// ---- CASE, CAST and subqueries

Translator::Sql Translator::EmitCase(const Expr& e, const Scope& scope) {
  std::vector<Sql> conditions, values;
  const bool simple = e.name == "SIMPLE";
  const Sql subject = simple ? Emit(*e.args[0], scope) : Sql();
  size_t i = simple;
  for (; i + 1 < e.args.size(); i += 2) {
    conditions.push_back(Truth(simple ? Compare(subject, "=", Emit(*e.args[i], scope), e.position)
                                      : EmitCondition(*e.args[i], scope)));
    values.push_back(Emit(*e.args[i + 1], scope));
  }
  if (i < e.args.size()) values.push_back(Emit(*e.args[i], scope));
  return Branches(conditions, values);
}

// The type of a CASE of which one more value has the type `v`.
static void Widen(Type& t, const Type& v) {
  int chars = std::max(t.chars, v.chars);
  const bool nullable = t.nullable || v.nullable;
  if (t.kind == Kind::Null || (t.kind == Kind::Number && IsFloat(v.kind))) {
    t = v;
  } else if (t.kind == Kind::Number && v.kind == Kind::Number) {
    if (t.precision != v.precision || t.scale != v.scale) t = NumberType();
  } else if (t.IsText()) {
    if (!v.IsText())
      chars = std::max(chars, 40);
    else if (t.kind != v.kind || (t.kind == Kind::Char && t.chars != v.chars))
      t.kind = Kind::Varchar;
  }
  t.chars = chars;
  t.nullable = nullable;
}

// The values get one type, that of the first that is not NULL.
Translator::Sql Translator::Branches(const std::vector<Sql>& conditions, const std::vector<Sql>& values) {
  Type t;
  t.nullable = values.size() == conditions.size();
  for (auto& v : values) {
    if (v.type.kind == Kind::Null)
      t.nullable = true;
    else
      Widen(t, v.type);
  }
  std::string text = "CASE";
  for (size_t i = 0; i < values.size(); ++i) {
    const std::string v = t.kind == Kind::Boolean ? values[i].text : Convert(values[i], t.kind).text;
    text += i < conditions.size() ? " WHEN " + conditions[i].text + " THEN " + v : " ELSE " + v;
  }
  return {text + " END", t};
}

Translator::Sql Translator::EmitCast(const Expr& e, const Scope& scope) {
  const Sql a = Emit(*e.args[0], scope);
  Sql out = Convert(a, e.type.kind, e.position);
  if (e.type.IsLob()) return out;
  out = {Store(out, Object(), {"CAST", e.type}, e.position), e.type};
  out.type.nullable = a.type.nullable;
  return out;
}

// The query's address: it is opened when the row is sent, and cannot use the row's columns.
Translator::Sql Translator::EmitCursor(const Expr& e) {
  const Select* const query = e.query.get();
  Type t = TypeOf(Kind::Cursor);
  t.nullable = false;
  return {QuoteBytes({reinterpret_cast<const char*>(&query), sizeof query}), t};
}

Translator::Sql Translator::EmitSubquery(const Expr& e, const Scope& scope) {
  Block b = EmitSelect(*e.query, &scope, true);
  if (b.columns.size() != 1) Raise(913, e.position);
  Type t = b.columns[0].type;
  t.nullable = true;
  return {"(" + b.sql + ")", t};
}

}  // namespace tervak::standin

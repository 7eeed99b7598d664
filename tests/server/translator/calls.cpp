// Calls of functions: those whose SQL or type depends on their arguments stand in a table here, the others in the one
// of functions/functions.cpp.
#include <algorithm>

#include "server/catalogue/subprograms.h"
#include "server/functions/functions.h"
#include "server/translator/hierarchies.h"
#include "server/translator/translation.h"
#include "server/values/formats.h"
#include "server/values/objects.h"

namespace tervak::standin {

struct Translator::Calls {
  Translator& t;
  const Expr& e;
  const Scope& scope;

  struct Entry {
    size_t least, most;  // arguments
    Sql (Calls::*emit)();
  };
  static const std::map<std::string_view, Entry>& Table();

  size_t Count() const { return e.args.size(); }
  Sql Arg(size_t i) { return t.Emit(*e.args[i], scope); }
  Sql IsNot(const Sql& value) const { return Truth("(" + value.text + ") IS NOT NULL"); }

  // A value WITH LOCAL TIME ZONE in the session's zone.
  Sql Moment(const Sql& value) {
    return value.type.kind == Kind::TimestampLtz ? t.Convert(value, Kind::TimestampTz) : value;
  }

  Sql Constant() { return Truth(e.name == "TRUE" ? "1" : "0"); }
  Sql Misplaced() { Raise(936, e.position); }
  Sql HierarchyPath() { return HierarchyOf(e, scope).Path(*e.args[0], *e.args[1]); }

  // NVL, COALESCE
  Sql FirstValue() {
    std::vector<Sql> conditions, values;
    for (size_t i = 0; i < Count(); ++i) {
      values.push_back(Arg(i));
      if (i + 1 < Count()) conditions.push_back(IsNot(values.back()));
    }
    bool nullable = values.back().type.nullable;
    Sql out = t.Branches(conditions, values);
    out.type.nullable = nullable;
    return out;
  }
  Sql Nvl2() { return t.Branches({IsNot(Arg(0))}, {Arg(1), Arg(2)}); }
  Sql NullIf() {
    Sql a = Arg(0);
    return t.Branches({Truth(t.Compare(a, "<>", Arg(1), e.position) + " OR (" + Arg(1).text + ") IS NULL")},
                      {a});
  }
  Sql Decode() {
    Sql a = Arg(0);
    std::vector<Sql> conditions, values;
    size_t i = 1;
    for (; i + 1 < Count(); i += 2) {
      Sql b = Arg(i);
      conditions.push_back(
          Truth(b.type.kind == Kind::Null ? "(" + a.text + ") IS NULL" : t.Compare(a, "IS", b, e.position)));
      values.push_back(Arg(i + 1));
    }
    if (i < Count()) values.push_back(Arg(i));
    // It gives VARCHAR2, whatever literals it holds.
    for (auto& v : values)
      if (v.type.kind == Kind::Char) v.type.kind = Kind::Varchar;
    return t.Branches(conditions, values);
  }
  // GREATEST, LEAST
  Sql Extreme() {
    Sql best = Arg(0);
    for (size_t i = 1; i < Count(); ++i) {
      Sql next = t.Convert(Arg(i), best.type.kind == Kind::Char ? Kind::Varchar : best.type.kind);
      int chars = std::max(best.type.chars, next.type.chars);
      best.text = (e.name == "LEAST" ? "min(" : "max(") + best.text + "," + next.text + ")";
      best.type.chars = chars;
      if (best.type.kind == Kind::Char) best.type.kind = Kind::Varchar;
    }
    best.literal = false;
    best.rowid.clear();
    return best;
  }

  // TO_CHAR, TO_NCHAR, TO_CLOB, TO_NCLOB
  Sql ToText() {
    Sql a = Moment(Arg(0));
    Sql out;
    if (Count() == 1 || a.type.IsText()) {
      out = t.Convert(a, Kind::Varchar, e.position);
      if (a.type.kind == Kind::Null) out.type = TextType(1);
    } else {
      out = {"tochar(" + a.text + "," + KindCode(a.type.kind) + "," + t.Convert(Arg(1), Kind::Varchar).text +
                 ")",
             TextType(75)};
      if (e.args[1]->op == Expr::String)
        out.type.chars =
            a.type.kind == Kind::Number
                ? static_cast<int>(CharCount(e.args[1]->name)) + 1
                : static_cast<int>(
                      FormatMoment(standin::Moment{2000, 9, 6, 0, 0, 0, 0, 0}, e.args[1]->name).size());
    }
    out.type.national = e.name == "TO_NCHAR" || e.name == "TO_NCLOB";
    out.literal = false;
    out.rowid.clear();
    if (e.name.find("CLOB") == std::string::npos) return out;
    if (a.type.kind == Kind::Clob) return a;
    bool national = out.type.national;
    out = t.Convert(out, Kind::Clob);
    out.type.national = national;
    return out;
  }

  // TO_DATE and its like: by the session's formats, or by the one that is given.
  template <Kind kind>
  Sql Parsed() {
    Sql a = Arg(0);
    if (Count() == 1 || a.type.kind == Kind::Null) {
      Sql out = t.Convert(a, kind, e.position);
      if (a.type.kind == Kind::Null) out.type = TypeOf(kind);
      if (kind == Kind::Raw) out.type.chars = std::max(1, a.type.chars / 2);
      return out;
    }
    return {"parse(" + t.Convert(a, Kind::Varchar).text + "," + t.Convert(Arg(1), Kind::Varchar).text + "," +
                KindCode(kind) + ")",
            TypeOf(kind)};
  }
  // RAWTOHEX, ROWIDTOCHAR
  Sql Plain() {
    Sql out = t.Convert(Arg(0), Kind::Varchar);
    out.rowid.clear();
    return out;
  }
  // ROUND, TRUNC
  Sql Rounded() {
    Sql a = Arg(0);
    std::string f = Lower(e.name);
    if (IsMoment(a.type.kind))
      return {f + "date(" + t.Convert(a, Kind::Date).text + "," + (Count() > 1 ? Arg(1).text : "'DD'") + ")",
              TypeOf(Kind::Date)};
    return {f + "num(" + t.Convert(a, Kind::Number, e.position).text + "," +
                (Count() > 1 ? t.Whole(Arg(1)) : "0") + ")",
            NumberType()};
  }
  Sql AtTimeZone() {
    Sql a = t.Convert(Arg(0), Kind::TimestampTz);
    a.text = "atzone(" + a.text + "," + Arg(1).text + ")";
    return a;
  }
  template <Kind kind>
  Sql EmptyLob() {
    return {"newlob(" + KindCode(kind) + ")", TypeOf(kind)};
  }
  Sql Length() {
    Sql a = Arg(0);
    if (a.type.IsLob()) return {"lobsize(" + a.text + "," + KindCode(a.type.kind) + ")", NumberType()};
    return Known(*FindFunction("LENGTH"));
  }
  Sql Xml() { return t.Convert(Arg(0), Kind::Xml, e.position); }

  // ---- objects

  // The source that REF(x) and VALUE(x) name: an object table.
  const Source& ObjectRow(ObjectPtr& table) {
    const Expr& name = *e.args[0];
    for (const Scope* s = &scope; s; s = s->outer)
      for (auto& source : s->sources)
        if (name.op == Expr::Column && name.qualifier.empty() && source.alias == name.name && source.id) {
          table = t.FCatalogue->ById(source.id);
          if (table->rowType) return source;
        }
    UnknownName(name.name, name.position);
  }
  Sql Ref() {
    ObjectPtr table;
    const Source& source = ObjectRow(table);
    Type type = TypeOf(Kind::Ref);
    type.object = table->rowType;
    return {"makeref(" + std::to_string(table->id) + "," + source.prefix + "rowid)", type};
  }
  Sql Value() {
    ObjectPtr table;
    const Source& source = ObjectRow(table);
    return RowObject(*table, source.prefix);
  }
  Sql RowObject(const Object& table, const std::string& prefix) {
    Type type = TypeOf(Kind::Object);
    type.object = table.rowType;
    std::string parts;
    for (auto& c : table.columns) parts += "," + prefix + Quote(c.name);
    return {"makeobject(0" + parts + ")", type};
  }
  // The row of whatever object table the REF leads to; null when it is gone.
  Sql Deref() {
    Sql ref = Arg(0);
    if (ref.type.kind != Kind::Ref) Mismatch(TypeOf(Kind::Ref), ref.type, e.position);
    std::string rows;
    for (auto& [id, o] : t.FCatalogue->byId)
      if (o->rowType && t.FCatalogue->IsA(o->rowType, ref.type.object))
        rows += (rows.empty() ? "(SELECT " : " UNION ALL SELECT ") + RowObject(*o, "").text + " FROM " +
                Quote(o->Table()) + " WHERE rowid = refrow(" + ref.text + "," + std::to_string(id) + ")";
    Type type = TypeOf(Kind::Object);
    type.object = ref.type.object;
    return {rows.empty() ? "NULL" : rows + ")", type};
  }

  Sql Constructor(const Object& type) {
    bool collection = type.limit >= 0;
    if (!collection) Needs(type.columns.size(), type.columns.size());
    if (type.limit > 0 && Count() > static_cast<size_t>(type.limit))
      throw OraError(22909, "exceeded maximum VARRAY limit", e.position);
    std::string parts;
    for (size_t i = 0; i < Count(); ++i)
      parts += "," + t.Store(Arg(i), type, type.columns[collection ? 0 : i], e.position);
    Type made = TypeOf(Kind::Object);
    made.object = type.id;
    return {"makeobject(" + std::to_string(type.super ? type.id : 0) + parts + ")", made};
  }
  // ANYDATA.CONVERT...
  Sql AnyValue() {
    Needs(1, 1);
    Sql value = Arg(0);
    std::string name = AnyTypeName(e.name.substr(7));
    if (value.type.kind == Kind::Object) {
      ObjectPtr held = t.FCatalogue->ById(value.type.object);
      name = held->owner + "." + held->name;
    }
    return {"makeobject(0," + QuoteText(name) + "," + value.text + ")", TypeOf(Kind::Any)};
  }
  // The GETCLOBVAL() and GETSTRINGVAL() of a column or variable.
  Sql XmlText() {
    Needs(0, 0);
    Expr value = e;
    value.op = Expr::Column;
    const size_t dot = e.qualifier.rfind('.');
    value.name = e.qualifier.substr(dot + 1);
    value.qualifier = dot == std::string::npos ? "" : e.qualifier.substr(0, dot);
    return t.Convert(t.EmitColumn(value, scope), e.name == "GETCLOBVAL" ? Kind::Clob : Kind::Varchar,
                     e.position);
  }

  // A function written in PL/SQL.
  Sql Stored(const Object& function) {
    const std::vector<Subprogram> found = SubprogramsOf(*t.FCatalogue, function);
    const Type type = found.at(0).header.type;
    std::string args;
    for (size_t i = 0; i < Count(); ++i) {
      const Sql a = Arg(i);
      args += "," + KindCode(a.type.kind) + "," + a.text;
    }
    return {"stored(" + QuoteText(function.owner) + "," + QuoteText(function.name) + "," +
                KindCode(type.kind) + args + ")",
            type.IsText() ? TextType(4000) : type};
  }

  void Needs(size_t least, size_t most) const {
    if (Count() < least || Count() > most) Raise(Count() < least ? 938 : 939, e.position);
  }

  // A function of the other table: its arguments are converted to what it takes.
  Sql Known(const FunctionInfo& f) {
    std::string text = RegisteredName(f) + "(";
    size_t i = 0;
    int chars = 0;
    bool national = false;
    for (const char* p = f.args; *p; ++p) {
      if (*p == '*') {
        --p, --p;
        if (i >= Count()) break;
        continue;
      }
      if (i >= Count()) {
        if (islower(static_cast<uint8_t>(*p))) Raise(938, e.position);
        break;
      }
      Sql a = Arg(i);
      char code = static_cast<char>(tolower(*p));
      if (code == 'n') a = t.Convert(a, Kind::Number, e.position);
      if (code == 't') a = t.Convert(a, Kind::Varchar, e.position);
      if (code == 'd') a = t.Convert(a, Kind::Date, e.position);
      if (code == 'r') a = t.Convert(a, Kind::Raw, e.position);
      if (i == 0) chars = a.type.chars, national = a.type.national;
      text += (i ? "," : "") + a.text;
      ++i;
    }
    if (i < Count()) Raise(939, e.position);
    static const std::map<char, Kind> results = {
        {'d', Kind::Date},  {'s', Kind::TimestampTz}, {'r', Kind::Raw},       {'l', Kind::Clob},
        {'f', Kind::Bfile}, {'b', Kind::Boolean},     {'i', Kind::IntervalDs}};
    auto kind = results.find(f.result);
    Type type = f.result == 'n'         ? NumberType()
                : kind != results.end() ? TypeOf(kind->second)
                                        : TextType(f.chars ? f.chars : std::max(chars, 1));
    if (type.kind == Kind::Varchar) type.national = national;
    return {text + ")", type};
  }
};

const std::map<std::string_view, Translator::Calls::Entry>& Translator::Calls::Table() {
  using C = Calls;
  static const std::map<std::string_view, Entry> table = {
      {"TRUE", {0, 0, &C::Constant}},
      {"FALSE", {0, 0, &C::Constant}},
      {"DEFAULT", {0, 0, &C::Misplaced}},
      {"NVL", {2, 2, &C::FirstValue}},
      {"COALESCE", {2, 100, &C::FirstValue}},
      {"NVL2", {3, 3, &C::Nvl2}},
      {"NULLIF", {2, 2, &C::NullIf}},
      {"DECODE", {3, 255, &C::Decode}},
      {"GREATEST", {1, 255, &C::Extreme}},
      {"LEAST", {1, 255, &C::Extreme}},
      {"TO_CHAR", {1, 3, &C::ToText}},
      {"TO_NCHAR", {1, 3, &C::ToText}},
      {"TO_CLOB", {1, 3, &C::ToText}},
      {"TO_NCLOB", {1, 3, &C::ToText}},
      {"TO_DATE", {1, 3, &C::Parsed<Kind::Date>}},
      {"TO_TIMESTAMP", {1, 3, &C::Parsed<Kind::Timestamp>}},
      {"TO_TIMESTAMP_TZ", {1, 3, &C::Parsed<Kind::TimestampTz>}},
      {"TO_NUMBER", {1, 3, &C::Parsed<Kind::Number>}},
      {"TO_BINARY_DOUBLE", {1, 3, &C::Parsed<Kind::BinaryDouble>}},
      {"TO_BINARY_FLOAT", {1, 3, &C::Parsed<Kind::BinaryFloat>}},
      {"TO_YMINTERVAL", {1, 3, &C::Parsed<Kind::IntervalYm>}},
      {"TO_DSINTERVAL", {1, 3, &C::Parsed<Kind::IntervalDs>}},
      {"HEXTORAW", {1, 3, &C::Parsed<Kind::Raw>}},
      {"CHARTOROWID", {1, 3, &C::Parsed<Kind::Rowid>}},
      {"TO_BLOB", {1, 3, &C::Parsed<Kind::Blob>}},
      {"RAWTOHEX", {1, 1, &C::Plain}},
      {"ROWIDTOCHAR", {1, 1, &C::Plain}},
      {"ROUND", {1, 2, &C::Rounded}},
      {"TRUNC", {1, 2, &C::Rounded}},
      {"AT TIME ZONE", {2, 2, &C::AtTimeZone}},
      {"SYS_CONNECT_BY_PATH", {2, 2, &C::HierarchyPath}},
      {"EMPTY_CLOB", {0, 0, &C::EmptyLob<Kind::Clob>}},
      {"EMPTY_BLOB", {0, 0, &C::EmptyLob<Kind::Blob>}},
      {"LENGTH", {1, 1, &C::Length}},
      {"XMLTYPE", {1, 1, &C::Xml}},
      {"REF", {1, 1, &C::Ref}},
      {"VALUE", {1, 1, &C::Value}},
      {"DEREF", {1, 1, &C::Deref}}};
  return table;
}

const FunctionInfo* KnownFunction(const Expr& e) {
  std::string name = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  const FunctionInfo* f = FindFunction(name);
  return f || !name.starts_with("SYS.") ? f : FindFunction(name.substr(4));
}

Translator::Sql Translator::EmitCall(const Expr& e, const Scope& scope) {
  Calls call{*this, e, scope};
  if (e.qualifier.empty()) {
    if (IsAggregate(e.name)) return EmitAggregate(e, scope);
    auto special = Calls::Table().find(e.name);
    if (special != Calls::Table().end()) {
      call.Needs(special->second.least, special->second.most);
      return (call.*special->second.emit)();
    }
    if (e.name.starts_with("EXTRACT ")) {
      Sql a = call.Moment(call.Arg(0));
      return {"extract_(" + a.text + "," + KindCode(a.type.kind) + "," + QuoteText(e.name.substr(8)) + ")",
              NumberType()};
    }
  }
  if (e.qualifier == "DBMS_LOB" && e.name == "GETLENGTH" && call.Count() == 1 && call.Arg(0).type.IsLob())
    return call.Length();
  if (const FunctionInfo* f = KnownFunction(e)) return call.Known(*f);
  ObjectPtr type = FCatalogue->Find(e.qualifier, e.name, FSchema);
  if (type && type->kind == "TYPE" && type->owner != "SYS") return call.Constructor(*type);
  if ((e.qualifier == "SYS.ANYDATA" || e.qualifier == "ANYDATA") && e.name.starts_with("CONVERT"))
    return call.AnyValue();
  if (e.qualifier == "SYS" && e.name == "XMLTYPE" && call.Count() == 1) return call.Xml();
  if ((e.name == "GETCLOBVAL" || e.name == "GETSTRINGVAL") && !e.qualifier.empty()) return call.XmlText();
  // In a query its arguments may be columns; elsewhere the interpreter calls it.
  const bool stored = type && type->kind == "FUNCTION";
  if (stored && !scope.sources.empty()) return call.Stored(*type);
  Type t;
  if (FNames.TypeOfFunction(e, t)) return {Parameter({-1, "", &e}), t};
  if (stored) return call.Stored(*type);
  UnknownName(e.name, e.position);
}

}  // namespace tervak::standin

// PL/SQL: names, variables and cursors.
#include <algorithm>

#include "server/objects.h"
#include "server/plsql.h"

namespace tervak::standin {

Type Interpreter::TypeOfBind(int index) const {
  if (index < 0 || index >= static_cast<int>(FBinds.size())) Raise(1008);
  return FBinds[index].type;
}

bool Interpreter::TypeOfVariable(const std::string& name, Type& type) const {
  if (name == "SQLCODE") return type = NumberType(), true;
  if (name == "SQLERRM") return type = TextType(512), true;
  if (name == "DBMS_PIPE.NEXT_ITEM_TYPE") return type = NumberType(), true;
  SlotPtr s = Find(name);
  if (!s || s->record || s->type.kind == Kind::Table || s->type.kind == Kind::Cursor) return false;
  type = s->type;
  return true;
}

bool Interpreter::TypeOfFunction(const Expr& e, Type& type) const {
  if (e.op == Expr::Bind) {
    type = TypeOfBind(e.index);
    return true;
  }
  if (e.op == Expr::Attribute) {
    if (e.name == "%ROWCOUNT")
      type = NumberType();
    else if (e.name[0] == '%')
      type = TypeOf(Kind::Boolean);
    else if (SlotPtr s = const_cast<Interpreter*>(this)->Element(*e.args[0], false)) {
      auto f = s->fields.find(e.name.substr(1));
      if (f == s->fields.end()) return false;
      type = f->second->type;
    }
    return true;
  }
  std::string name = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  if (e.name == "COUNT" || e.name == "FIRST" || e.name == "LAST" || e.name == "EXISTS") {
    SlotPtr t = Find(e.qualifier);
    if (t && t->type.kind == Kind::Table)
      return type = e.name == "EXISTS" ? TypeOf(Kind::Boolean) : NumberType(), true;
  }
  if (SlotPtr any = Find(e.qualifier); any && any->type.kind == Kind::Any) {
    static const std::map<std::string, Kind> kinds = {{"ACCESSNUMBER", Kind::Number},
                                                      {"ACCESSDATE", Kind::Date},
                                                      {"ACCESSTIMESTAMP", Kind::Timestamp},
                                                      {"ACCESSRAW", Kind::Raw},
                                                      {"ACCESSCLOB", Kind::Clob},
                                                      {"ACCESSBDOUBLE", Kind::BinaryDouble},
                                                      {"ACCESSBFLOAT", Kind::BinaryFloat},
                                                      {"ACCESSBLOB", Kind::Blob},
                                                      {"ACCESSBFILE", Kind::Bfile},
                                                      {"ACCESSTIMESTAMPTZ", Kind::TimestampTz},
                                                      {"ACCESSTIMESTAMPLTZ", Kind::TimestampLtz},
                                                      {"ACCESSINTERVALYM", Kind::IntervalYm},
                                                      {"ACCESSINTERVALDS", Kind::IntervalDs}};
    auto k = kinds.find(e.name);
    type = e.name.compare(0, 4, "GETO") == 0 || e.name.compare(0, 4, "GETC") == 0 ? NumberType()
           : k == kinds.end()                                                     ? TextType(4000)
                                                                                  : TypeOf(k->second);
    return true;
  }
  SlotPtr t = Find(name);
  if (t && t->type.kind == Kind::Table && !e.args.empty()) return type = t->element, true;
  if (name == "SQLERRM") return type = TextType(512), true;
  if (e.qualifier == "DBMS_PIPE") return type = NumberType(), true;
  const Variable* header = nullptr;
  Code body;
  if (FindSubprogram(e, header, body, FHold)) return type = header->type, type.kind != Kind::Null;
  return false;
}

SlotPtr Interpreter::Find(const std::string& name) const {
  size_t dot = name.find('.');
  std::string first = name.substr(0, dot);
  for (Frame* f = FFrame; f; f = f->outer) {
    auto found = f->slots.find(first);
    if (found == f->slots.end()) continue;
    if (dot == std::string::npos) return found->second;
    auto field = found->second->fields.find(name.substr(dot + 1));
    return field == found->second->fields.end() ? nullptr : field->second;
  }
  return nullptr;
}

Datum Interpreter::ValueOfParam(const Translated::Param& p) {
  if (p.bind >= 0) return FBinds[p.bind].value;
  if (p.call) return CallFunction(*p.call);
  if (p.variable == "SQLCODE")
    return Decimal(FErrors.empty() ? 0 : FErrors.back().code == 1403 ? 100 : -FErrors.back().code).Wire();
  if (p.variable == "SQLERRM")
    return std::string(FErrors.empty() ? "ORA-0000: normal, successful completion" : FErrors.back().what());
  if (p.variable == "DBMS_PIPE.NEXT_ITEM_TYPE") {
    Kind kind = FEngine.FReceived.empty() ? Kind::Null : FEngine.FReceived.front().kind;
    return Decimal(kind == Kind::Number ? 6 : kind == Kind::Varchar ? 9 : kind == Kind::Date ? 12 : 0).Wire();
  }
  return Find(p.variable)->value;
}

ValueOf Interpreter::Values() {
  return [this](const Translated::Param& p) { return ValueOfParam(p); };
}

bool Interpreter::True(const Expr& e) {
  Type t;
  Datum v = Evaluate(e, &t);
  return v && *v == "1";
}

int64_t Interpreter::Integer(const Expr& e) {
  Type t;
  Datum v = Evaluate(e, &t);
  if (!v) Raise(6502);
  return Decimal::FromWire(ConvertValue(*v, t.kind, Kind::Number, FEngine)).Rounded(0).Int();
}

std::string Interpreter::Text(const Expr& e) {
  Type t;
  Datum v = Evaluate(e, &t);
  return v ? ConvertValue(*v, t.kind, Kind::Varchar, FEngine) : std::string();
}

void Interpreter::Declare(const Variable& v) {
  if (v.isType) {
    FFrame->types[v.name] = &v;
    return;
  }
  auto s = std::make_shared<Slot>();
  s->type = v.type;
  s->element = v.element;
  s->query = v.cursor;
  s->parameters = v.parameters;
  if (!v.like.empty()) Like(*s, v);
  if (v.initial) Put(*s, Evaluate(*v.initial, &FType), FType);
  FFrame->slots[v.name] = s;
}

void Interpreter::Like(Slot& s, const Variable& v) {
  std::string name = v.like;
  if (name.back() == '%') {
    name.pop_back();
    if (SlotPtr other = Find(name)) {
      s.type = other->type;
      return;
    }
    size_t dot = name.rfind('.');
    std::string table = name.substr(0, dot), owner;
    size_t first = table.find('.');
    if (first != std::string::npos) owner = table.substr(0, first), table.erase(0, first + 1);
    ObjectPtr o = FEngine.database().Current()->Find(owner, table, FEngine.schema);
    const Column* c = o && dot != std::string::npos ? o->Find(name.substr(dot + 1)) : nullptr;
    if (!c) throw OraError(904, "identifier '" + name + "' must be declared");
    s.type = c->type;
    return;
  }
  if (v.row) {
    s.record = true;
    if (SlotPtr cursor = Find(name)) return;  // its fields come with the first row
    size_t dot = name.find('.');
    ObjectPtr o = FEngine.database().Current()->Find(dot == std::string::npos ? "" : name.substr(0, dot),
                                                     name.substr(dot == std::string::npos ? 0 : dot + 1),
                                                     FEngine.schema);
    if (!o) throw OraError(942, "table or view does not exist");
    for (auto& c : o->columns) {
      auto f = std::make_shared<Slot>();
      f->type = c.type;
      s.fields[c.name] = f;
    }
    return;
  }
  for (Frame* f = FFrame; f; f = f->outer) {
    auto t = f->types.find(name);
    if (t == f->types.end()) continue;
    s.type = t->second->type;
    s.element = t->second->element;
    if (s.type.kind == Kind::Table && !t->second->like.empty()) {
      Slot element;
      Like(element, *t->second);
      s.element = element.type;
    }
    return;
  }
  if (name == "DBMS_SQL.VARCHAR2_TABLE" || name == "DBMS_SQL.VARCHAR2A")
    return s.type = TypeOf(Kind::Table), s.element = TextType(32767), (void)0;
  if (name == "DBMS_SQL.NUMBER_TABLE") return s.type = TypeOf(Kind::Table), s.element = NumberType(), (void)0;
  if (FEngine.database().Current()->Resolve(name, FEngine.schema, s.type)) return;
  throw OraError(904, "identifier '" + name + "' must be declared");
}

void Interpreter::Put(Slot& s, const Datum& v, const Type& from) {
  if (!v) {
    s.value.reset();
    return;
  }
  Kind to = s.type.kind == Kind::Null ? from.kind : s.type.kind;
  if (s.type.kind == Kind::Null) s.type = from;
  std::string converted = to == Kind::Boolean ? *v : ConvertValue(*v, from.kind, to, FEngine);
  if (s.type.IsText() && s.type.chars && CharCount(converted) > static_cast<size_t>(s.type.chars) &&
      s.type.kind != Kind::Rowid)
    throw OraError(6502, "PL/SQL: numeric or value error: character string buffer too small");
  if (s.type.IsText() && converted.empty())
    s.value.reset();
  else
    s.value = converted;
}

SlotPtr Interpreter::Element(const Expr& e, bool make) {
  std::string name = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  SlotPtr t = Find(name);
  if (!t || t->type.kind != Kind::Table || e.args.size() != 1) return nullptr;
  int64_t i = Integer(*e.args[0]);
  auto found = t->items.find(i);
  if (found != t->items.end()) return found->second;
  if (!make) Raise(1403);
  auto item = std::make_shared<Slot>();
  item->type = t->element;
  return t->items[i] = item;
}

void Interpreter::Assign(const Expr& target, const Datum& v, const Type& from) {
  if (target.op == Expr::Bind) {
    BindValue& b = FBinds[target.index];
    b.changed = true;
    Slot s;
    s.type = b.type;
    if (b.type.IsText()) s.type.chars = b.type.chars;
    Put(s, v, from);
    if (!target.args.empty()) {
      auto i = static_cast<size_t>(Integer(*target.args[0]));
      if (i < 1 || i > std::max<size_t>(b.capacity, 1))
        throw OraError(6513, "PL/SQL: index for PL/SQL table out of range for host language array");
      if (b.items.size() < i) b.items.resize(i);
      b.items[i - 1] = s.value;
    } else {
      b.value = s.value;
    }
    return;
  }
  SlotPtr s;
  if (target.op == Expr::Call)
    s = Element(target, true);
  else if (target.op == Expr::Column)
    s = Find((target.qualifier.empty() ? "" : target.qualifier + ".") + target.name);
  if (!s) throw OraError(904, "identifier '" + target.name + "' must be declared", target.position);
  Put(*s, v, from);
}

bool Interpreter::AssignWhole(const Expr& target, const Expr& value) {
  auto table = [&](const Expr& e) {
    return e.op == Expr::Column ? Find((e.qualifier.empty() ? "" : e.qualifier + ".") + e.name) : nullptr;
  };
  SlotPtr from = table(value), to = table(target);
  if (from && from->type.kind == Kind::Table) {
    if (target.op == Expr::Bind) {
      BindValue& b = FBinds[target.index];
      b.changed = true;
      b.items.clear();
      for (auto& [i, item] : from->items) {
        Slot s;
        s.type = b.type;
        Put(s, item->value, item->type);
        b.items.push_back(s.value);
      }
      if (b.items.size() > b.capacity)
        throw OraError(6513, "PL/SQL: index for PL/SQL table out of range for host language array");
      return true;
    }
    if (to) {
      to->items.clear();
      for (auto& [i, item] : from->items) to->items[i] = std::make_shared<Slot>(*item);
      return true;
    }
  }
  if (value.op == Expr::Bind && FBinds[value.index].array && to) {
    to->items.clear();
    int64_t i = 0;
    for (auto& item : FBinds[value.index].items) {
      auto s = std::make_shared<Slot>();
      s->type = to->element;
      Put(*s, item, FBinds[value.index].type);
      to->items[++i] = s;
    }
    return true;
  }
  if (from && to && (from->record || from->type.kind == Kind::Cursor)) {
    for (auto& [name, f] : from->fields) to->fields[name] = std::make_shared<Slot>(*f);
    to->rows = from->rows;
    return true;
  }
  if (from && from->type.kind == Kind::Cursor && target.op == Expr::Bind) {
    FBinds[target.index].cursor = from->rows;
    FBinds[target.index].changed = true;
    return true;
  }
  return false;
}

// --- Cursors

std::shared_ptr<Rows>* Interpreter::CursorOf(const Expr& e, SlotPtr* slot) {
  if (e.op == Expr::Bind) return &FBinds[e.index].cursor;
  SlotPtr s = Find(e.name);
  if (!s || s->type.kind != Kind::Cursor) Raise(1001, e.position);
  if (slot) *slot = s;
  return &s->rows;
}

std::shared_ptr<Rows> Interpreter::OpenQuery(const Select& query) {
  Translated t = FEngine.Translate(query, *this);
  return std::shared_ptr<Rows>(FEngine.Open(t, *this, Values()));
}

std::shared_ptr<Rows> Interpreter::OpenDeclared(const Slot& cursor, const std::vector<ExprPtr>& args) {
  Frame frame;
  for (size_t i = 0; i < cursor.parameters.size(); ++i) {
    auto s = std::make_shared<Slot>();
    s->type = cursor.parameters[i].type;
    const ExprPtr& value = i < args.size() ? args[i] : cursor.parameters[i].initial;
    if (!value) Raise(6502);
    Type t;
    Datum v = Evaluate(*value, &t);
    Put(*s, v, t);
    frame.slots[cursor.parameters[i].name] = s;
  }
  const InFrame here(FFrame, frame);
  if (!cursor.query) Raise(1001);
  return OpenQuery(*cursor.query);
}

std::shared_ptr<Rows> Interpreter::OpenText(const std::string& text, const std::vector<ExprPtr>& usings) {
  ParsedPtr p = Parse(text);
  if (p->kind != Parsed::Query) Raise(900);
  BindNames names;
  std::vector<Datum> values;
  for (auto& u : usings) {
    Type t;
    values.push_back(Evaluate(*u, &t));
    names.types.push_back(t);
  }
  Translated t = FEngine.Translate(*p->query, names);
  return std::shared_ptr<Rows>(
      FEngine.Open(t, names, [&](const Translated::Param& x) { return values[x.bind]; }));
}

void Interpreter::Store(Rows& rows, const std::vector<ExprPtr>& into) {
  if (into.size() == 1 && into[0]->op == Expr::Column) {
    SlotPtr record = Find((into[0]->qualifier.empty() ? "" : into[0]->qualifier + ".") + into[0]->name);
    if (record && record->record) return Record(*record, rows);
  }
  if (into.size() != rows.columns.size()) Raise(into.size() < rows.columns.size() ? 913 : 947);
  for (size_t i = 0; i < into.size(); ++i)
    Assign(*into[i], rows.Value(static_cast<int>(i)), rows.columns[i].type);
}

void Interpreter::Record(Slot& record, Rows& rows) {
  record.record = true;
  std::vector<std::string> names;
  for (size_t i = 0; i < rows.columns.size(); ++i) {
    auto& f = record.fields[rows.columns[i].name];
    if (!f) f = std::make_shared<Slot>(), f->type = rows.columns[i].type;
    if (f->type.kind == Kind::Null) f->type = rows.columns[i].type;
    f->value = rows.Value(static_cast<int>(i));
  }
}

void Interpreter::Collect(Rows& rows, const std::vector<ExprPtr>& into, int64_t most) {
  std::vector<SlotPtr> tables;
  for (auto& e : into) {
    SlotPtr t = Find(e->name);
    if (!t || t->type.kind != Kind::Table) Raise(6502, e->position);
    t->items.clear();
    tables.push_back(t);
  }
  if (tables.size() != rows.columns.size()) Raise(913);
  for (int64_t n = 1; n <= most && rows.Next(); ++n)
    for (size_t i = 0; i < tables.size(); ++i) {
      auto s = std::make_shared<Slot>();
      s->type = tables[i]->element;
      Put(*s, rows.Value(static_cast<int>(i)), rows.columns[i].type);
      tables[i]->items[n] = s;
    }
}

}  // namespace tervak::standin

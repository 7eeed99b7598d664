// PL/SQL: names and variables.
#include <algorithm>

#include "server/plsql/interpreter.h"

namespace tervak::standin {

// ---- what expressions read

Type Interpreter::TypeOfBind(int index) const {
  if (index < 0 || index >= static_cast<int>(FBinds.size())) Raise(1008);
  return FBinds[index].type;
}

bool Interpreter::TypeOfVariable(const std::string& name, Type& type) const {
  if (name == "SQLCODE" || name == "DBMS_PIPE.NEXT_ITEM_TYPE") return type = NumberType(), true;
  if (name == "SQLERRM") return type = TextType(512), true;
  const SlotPtr s = Find(name);
  if (!s || s->record || s->type.kind == Kind::Table || s->type.kind == Kind::Cursor) return false;
  type = s->type;
  return true;
}

Datum Interpreter::ValueOfParam(const Translated::Param& p) {
  if (p.bind >= 0) return FBinds[p.bind].value;
  if (p.call) return CallFunction(*p.call);
  if (p.variable == "SQLCODE")
    return Decimal(FErrors.empty() ? 0 : FErrors.back().code == 1403 ? 100 : -FErrors.back().code).Wire();
  if (p.variable == "SQLERRM")
    return std::string(FErrors.empty() ? "ORA-0000: normal, successful completion" : FErrors.back().what());
  if (p.variable == "DBMS_PIPE.NEXT_ITEM_TYPE") {
    const Kind kind = FEngine.FReceived.empty() ? Kind::Null : FEngine.FReceived.front().kind;
    return Decimal(kind == Kind::Number ? 6 : kind == Kind::Varchar ? 9 : kind == Kind::Date ? 12 : 0).Wire();
  }
  return Find(p.variable)->value;
}

bool Interpreter::True(const Expr& e) { return Evaluate(e).value == "1"; }

int64_t Interpreter::Integer(const Expr& e) {
  const Typed v = Evaluate(e);
  if (!v.value) Raise(6502);
  return Decimal::FromWire(ConvertValue(*v.value, v.type.kind, Kind::Number, FEngine)).Rounded(0).Int();
}

std::string Interpreter::Text(const Expr& e) {
  const Typed v = Evaluate(e);
  return v.value ? ConvertValue(*v.value, v.type.kind, Kind::Varchar, FEngine) : std::string();
}

SlotPtr Interpreter::Find(const std::string& name) const {
  const size_t dot = name.find('.');
  for (Frame* f = FFrame; f; f = f->outer) {
    auto found = f->slots.find(name.substr(0, dot));
    if (found == f->slots.end()) continue;
    if (dot == std::string::npos) return found->second;
    auto field = found->second->fields.find(name.substr(dot + 1));
    return field == found->second->fields.end() ? nullptr : field->second;
  }
  return nullptr;
}

// ---- declarations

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
  s->error = v.error;
  if (!v.like.empty()) Like(*s, v);
  if (v.initial && !AssignMade(*v.initial, *s)) Put(*s, Evaluate(*v.initial));
  FFrame->slots[v.name] = s;
}

void Interpreter::Like(Slot& s, const Variable& v) const {
  if (v.like.back() == '%')
    LikeColumn(s, v.like.substr(0, v.like.size() - 1));
  else if (v.row)
    LikeRow(s, v.like);
  else
    LikeType(s, v.like);
}

// Of a variable, or [owner .] table . column
void Interpreter::LikeColumn(Slot& s, const std::string& name) const {
  if (SlotPtr other = Find(name)) {
    s.type = other->type;
    return;
  }
  const size_t dot = name.rfind('.');
  ObjectPtr o = dot == std::string::npos
                    ? nullptr
                    : FEngine.database().Current()->Find(name.substr(0, dot), FEngine.schema);
  const Column* c = o ? o->Find(name.substr(dot + 1)) : nullptr;
  if (!c) Undeclared(name);
  s.type = c->type;
}

void Interpreter::LikeRow(Slot& s, const std::string& name) const {
  s.record = true;
  if (Find(name)) return;  // a cursor: its fields come with the first row
  ObjectPtr o = FEngine.database().Current()->Find(name, FEngine.schema);
  if (!o) Raise(942);
  for (auto& c : o->columns) {
    auto& f = s.fields[c.name] = std::make_shared<Slot>();
    f->type = c.type;
  }
}

void Interpreter::LikeType(Slot& s, const std::string& name) const {
  for (Frame* f = FFrame; f; f = f->outer) {
    auto found = f->types.find(name);
    if (found == f->types.end()) continue;
    const Variable& t = *found->second;
    s.type = t.type;
    s.element = t.element;
    s.record = !t.parameters.empty();
    for (auto& field : t.parameters) {
      auto& f = s.fields[field.name] = std::make_shared<Slot>();
      f->type = field.type;
      if (!field.like.empty()) Like(*f, field);
    }
    if (s.type.kind == Kind::Table && !t.like.empty()) {
      Slot element;
      Like(element, t);
      s.element = element.type;
    }
    return;
  }
  static const std::map<std::string, Type> kTables = {{"DBMS_SQL.VARCHAR2_TABLE", TextType(32767)},
                                                      {"DBMS_SQL.VARCHAR2A", TextType(32767)},
                                                      {"DBMS_SQL.NUMBER_TABLE", NumberType()}};
  if (auto table = kTables.find(name); table != kTables.end()) {
    s.type = TypeOf(Kind::Table);
    s.element = table->second;
  } else if (!FEngine.database().Current()->Resolve(name, FEngine.schema, s.type)) {
    Undeclared(name);
  }
}

// ---- assignments

void Interpreter::Put(Slot& s, const Typed& v) const {
  s.value.reset();
  if (!v.value) return;
  if (s.type.kind == Kind::Null) s.type = v.type;
  const Kind to = s.type.kind;
  std::string converted = to == Kind::Boolean ? *v.value : ConvertValue(*v.value, v.type.kind, to, FEngine);
  if (s.type.IsText() && to != Kind::Rowid && s.type.chars &&
      CharCount(converted) > static_cast<size_t>(s.type.chars))
    throw OraError(6502, "PL/SQL: numeric or value error: character string buffer too small");
  if (!s.type.IsText() || !converted.empty()) s.value = std::move(converted);
}

SlotPtr Interpreter::Element(const Expr& e, bool make) {
  const SlotPtr t = Find(e);
  if (!t || t->type.kind != Kind::Table || e.args.size() != 1) return nullptr;
  const int64_t i = Integer(*e.args[0]);
  auto found = t->items.find(i);
  if (found != t->items.end()) return found->second;
  if (!make) Raise(1403);
  auto item = std::make_shared<Slot>();
  item->type = t->element;
  return t->items[i] = item;
}

void Interpreter::Assign(const Expr& target, const Typed& v) {
  if (target.op == Expr::Bind) return AssignBind(target, v);
  const SlotPtr s = target.op == Expr::Call     ? Element(target, true)
                    : target.op == Expr::Column ? Find(target)
                                                : nullptr;
  if (!s) Undeclared(target.name, target.position);
  Put(*s, v);
}

Datum Interpreter::ForBind(const BindValue& b, const Typed& v) const {
  Slot s;
  s.type = b.type;
  Put(s, v);
  return s.value;
}

void Interpreter::AssignBind(const Expr& target, const Typed& v) {
  BindValue& b = FBinds[target.index];
  b.changed = true;
  const Datum value = ForBind(b, v);
  if (target.args.empty()) {
    b.value = value;
    return;
  }
  const auto i = static_cast<size_t>(Integer(*target.args[0]));
  if (i < 1 || i > std::max<size_t>(b.capacity, 1)) Raise(6513);
  if (b.items.size() < i) b.items.resize(i);
  b.items[i - 1] = value;
}

void Interpreter::AssignTable(const Slot& from, BindValue& to) const {
  to.changed = true;
  to.items.clear();
  for (auto& [i, item] : from.items) to.items.push_back(ForBind(to, {item->value, item->type}));
  if (to.items.size() > to.capacity) Raise(6513);
}

bool Interpreter::AssignMade(const Expr& made, Slot& to) {
  if (made.op != Expr::Call || !made.qualifier.empty() || to.type.kind != Kind::Table) return false;
  const Frame* f = FFrame;
  while (f && !f->types.count(made.name)) f = f->outer;
  if (!f) return false;
  to.items.clear();
  for (auto& item : made.args) {
    auto s = std::make_shared<Slot>();
    s->type = to.element;
    Put(*s, Evaluate(*item));
    to.items[static_cast<int64_t>(to.items.size()) + 1] = s;
  }
  return true;
}

bool Interpreter::AssignWhole(const Expr& target, const Expr& value) {
  const SlotPtr from = value.op == Expr::Column ? Find(value) : nullptr,
                to = target.op == Expr::Column ? Find(target) : nullptr;
  BindValue* const toBind = target.op == Expr::Bind ? &FBinds[target.index] : nullptr;
  if (from && from->type.kind == Kind::Table && (to || toBind)) {
    if (toBind) return AssignTable(*from, *toBind), true;
    to->items.clear();
    for (auto& [i, item] : from->items) to->items[i] = std::make_shared<Slot>(*item);
    return true;
  }
  if (to && AssignMade(value, *to)) return true;
  if (to && value.op == Expr::Bind && FBinds[value.index].array) {
    const BindValue& b = FBinds[value.index];
    to->items.clear();
    for (size_t i = 0; i < b.items.size(); ++i) {
      auto& s = to->items[static_cast<int64_t>(i) + 1] = std::make_shared<Slot>();
      s->type = to->element;
      Put(*s, {b.items[i], b.type});
    }
    return true;
  }
  const bool cursor = from && from->type.kind == Kind::Cursor;
  if (to && (cursor || (from && from->record))) {
    for (auto& [name, f] : from->fields) to->fields[name] = std::make_shared<Slot>(*f);
    to->rows = from->rows;
    return true;
  }
  if (!cursor || !toBind) return false;
  toBind->cursor = from->rows;
  toBind->changed = true;
  return true;
}

}  // namespace tervak::standin

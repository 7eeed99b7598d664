// PL/SQL: subprograms, stored and local ones, and what looks like a function.
#include "server/language/parser.h"
#include "server/plsql/interpreter.h"

namespace tervak::standin {

// ---- subprograms

RoutinePtr Interpreter::FindRoutine(const Expr& e) const {
  if (e.qualifier.empty())
    for (Frame* f = FFrame; f; f = f->outer) {
      auto found = f->subprograms.find(e.name);
      if (found != f->subprograms.end()) return found->second;
    }
  ObjectPtr o = FEngine.database().Current()->Find(e.qualifier, e.name, FEngine.schema);
  if (!o || (o->kind != "FUNCTION" && o->kind != "PROCEDURE")) return nullptr;
  Parser p(o->text);
  p.FPlsql = true;
  return p.ParseRoutine();
}

// The arguments in the order of the parameters; null where one is left out.
static std::vector<const Expr*> InOrder(const Expr& call, const std::vector<Variable>& parameters) {
  std::vector<const Expr*> args(parameters.size());
  for (size_t i = 0; i < call.args.size(); ++i) {
    size_t at = i;
    if (!call.argNames[i].empty())
      for (at = 0; at < args.size() && parameters[at].name != call.argNames[i];) ++at;
    if (at >= args.size()) WrongArguments(call);
    args[at] = call.args[i].get();
  }
  for (size_t i = 0; i < args.size(); ++i)
    if (!args[i] && !parameters[i].initial) WrongArguments(call);
  return args;
}

void Interpreter::PassArguments(const Variable& header, const std::vector<const Expr*>& args, Frame& frame) {
  for (size_t i = 0; i < args.size(); ++i) {
    const Variable& p = header.parameters[i];
    auto s = frame.slots[p.name] = std::make_shared<Slot>();
    s->type = p.type;
    if (!p.like.empty()) Like(*s, p);
    if (s->type.kind != Kind::Cursor && p.mode != 1) Put(*s, Evaluate(args[i] ? *args[i] : *p.initial));
  }
}

void Interpreter::TakeArguments(const Variable& header, const std::vector<const Expr*>& args, Frame& frame) {
  for (size_t i = 0; i < args.size(); ++i) {
    const Variable& p = header.parameters[i];
    if (p.mode == 0 || !args[i]) continue;
    const Slot& s = *frame.slots[p.name];
    if (s.type.kind != Kind::Cursor) {
      Assign(*args[i], {s.value, s.type});
      continue;
    }
    *CursorOf(*args[i]) = s.rows;
    if (args[i]->op == Expr::Bind) FBinds[args[i]->index].changed = true;
  }
}

Typed Interpreter::CallRoutine(const Expr& e) {
  const RoutinePtr routine = FindRoutine(e);
  if (!routine) Undeclared(e.name, e.position);
  const Variable& header = routine->header;
  const auto args = InOrder(e, header.parameters);
  Frame frame;
  frame.calls = 1;
  PassArguments(header, args, frame);
  Frame* around = nullptr;  // a local one sees what surrounds it
  for (Frame* f = FFrame; f; f = f->outer)
    if (f->subprograms.count(e.name)) around = f;
  FReturned = Typed();
  {
    const InFrame here(FFrame, frame, around);
    if (frame.calls > 50) throw OraError(36, "maximum number of recursive SQL levels (50) exceeded");
    RunBlock(*routine->body);
  }
  const Typed returned = FReturned;
  TakeArguments(header, args, frame);
  Slot result;
  result.type = ResultType(header);
  if (result.type.kind == Kind::Null) return {};
  if (result.type.IsText()) result.type.chars = 0;
  Put(result, returned);
  return {result.value, ResultType(header)};
}

Datum Engine::CallStored(const std::string& owner, const std::string& name, const std::vector<Typed>& args) {
  std::vector<BindValue> binds(args.size());
  std::vector<std::shared_ptr<Rows>> results;
  Expr call;
  call.op = Expr::Call;
  call.qualifier = owner;
  call.name = name;
  call.argNames.resize(args.size());
  for (size_t i = 0; i < args.size(); ++i) {
    binds[i].type = args[i].type;
    binds[i].value = args[i].value;
    call.args.push_back(MakeExpr(Expr::Bind, 0));
    call.args.back()->index = static_cast<int>(i);
  }
  struct Counted {
    int& calls;
    explicit Counted(int& c) : calls(++c) {}
    ~Counted() { --calls; }
  } counted(FCalls);
  try {
    return Interpreter(*this, binds, results).CallRoutine(call).value;
  } catch (const OraError& e) {
    if (e.code == 1403) return {};  // to a query it is a null
    throw;
  } catch (const UserException&) {
    Raise(6510);
  }
}

Type Interpreter::ResultType(const Variable& header) const {
  if (header.like.empty()) return header.type;
  Slot s;
  Like(s, header);
  return s.type;
}

// ---- functions in expressions

static bool IsTableFunction(const std::string& name) {
  return name == "COUNT" || name == "FIRST" || name == "LAST" || name == "EXISTS";
}

bool Interpreter::TypeOfFunction(const Expr& e, Type& type) const {
  if (e.op == Expr::Bind) return type = TypeOfBind(e.index), true;
  if (e.op == Expr::Attribute) return TypeOfAttribute(e, type);
  const SlotPtr owner = Find(e.qualifier);
  if (owner && owner->type.kind == Kind::Table && IsTableFunction(e.name))
    return type = e.name == "EXISTS" ? TypeOf(Kind::Boolean) : NumberType(), true;
  if (owner && owner->type.kind == Kind::Any) return type = TypeOfAny(e.name), true;
  const SlotPtr table = Find(e);
  if (table && table->type.kind == Kind::Table && !e.args.empty()) return type = table->element, true;
  if (FullName(e) == "SQLERRM") return type = TextType(512), true;
  if (e.qualifier == "DBMS_PIPE") return type = NumberType(), true;
  const RoutinePtr routine = FindRoutine(e);
  if (!routine) return false;
  type = ResultType(routine->header);
  return type.kind != Kind::Null;
}

bool Interpreter::TypeOfAttribute(const Expr& e, Type& type) const {
  if (e.name[0] == '%') {
    type = e.name == "%ROWCOUNT" ? NumberType() : TypeOf(Kind::Boolean);
    return true;
  }
  const SlotPtr element = const_cast<Interpreter*>(this)->Element(*e.args[0], false);
  if (!element) return false;
  auto field = element->fields.find(e.name.substr(1));
  if (field == element->fields.end()) return false;
  type = field->second->type;
  return true;
}

static std::string Flag(bool b) { return b ? "1" : "0"; }

Datum Interpreter::CallFunction(const Expr& e) {
  if (e.op == Expr::Bind) {
    const auto i = static_cast<size_t>(Integer(*e.args[0]));
    const BindValue& b = FBinds[e.index];
    if (i < 1 || i > b.items.size()) Raise(1403);
    return b.items[i - 1];
  }
  if (e.op == Expr::Attribute) return AttributeOf(e);
  if (e.qualifier == "DBMS_PIPE") return CallPipe(e);
  const SlotPtr owner = Find(e.qualifier);
  if (owner && owner->type.kind == Kind::Table) return CallTable(*owner, e);
  if (owner && owner->type.kind == Kind::Any) return CallAny(e, owner->value);
  if (SlotPtr item = Element(e, false)) return item->value;
  return CallRoutine(e).value;
}

// A field of a table's element, or what became of SQL or a cursor.
Datum Interpreter::AttributeOf(const Expr& e) {
  if (e.name[0] == '.') return Element(*e.args[0], false)->fields[e.name.substr(1)]->value;
  const Expr& c = *e.args[0];
  if (c.name == "SQL" && c.op == Expr::Column) {
    if (e.name == "%ROWCOUNT") return Decimal(FCount).Wire();
    return Flag(e.name == "%FOUND" ? FCount > 0 : e.name == "%NOTFOUND" && FCount == 0);
  }
  SlotPtr slot;
  const std::shared_ptr<Rows>& rows = *CursorOf(c, &slot);
  if (e.name == "%ISOPEN") return Flag(rows != nullptr);
  if (!rows) Raise(1001);
  if (e.name == "%ROWCOUNT") return Decimal(rows->fetched).Wire();
  if (slot && !slot->fetched) return {};
  return Flag(slot && slot->found == (e.name == "%FOUND"));
}

Datum Interpreter::CallTable(const Slot& table, const Expr& e) {
  if (e.name == "COUNT") return Decimal(static_cast<int64_t>(table.items.size())).Wire();
  if (e.name == "EXISTS") return Flag(table.items.count(Integer(*e.args[0])));
  if (table.items.empty()) return {};
  return Decimal(e.name == "FIRST" ? table.items.begin()->first : table.items.rbegin()->first).Wire();
}

}  // namespace tervak::standin

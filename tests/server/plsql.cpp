#include "server/plsql.h"
#include "server/parser.h"

#include <algorithm>
#include <set>

#include "server/objects.h"

namespace tervak::standin {

// Exceptions with a name of their own.
static const std::map<std::string, int> knownExceptions = {
    {"NO_DATA_FOUND", 1403}, {"TOO_MANY_ROWS", 1422},  {"DUP_VAL_ON_INDEX", 1}, {"ZERO_DIVIDE", 1476},
    {"VALUE_ERROR", 6502},   {"INVALID_NUMBER", 1722}, {"INVALID_CURSOR", 1001}};

// --- Statements

Flow Interpreter::RunBlock(const Code& block) {
  Frame frame;
  const InFrame here(FFrame, frame);
  for (auto& [v, body] : block.subprograms) frame.subprograms[v.name] = {&v, body};
  for (auto& v : block.variables) Declare(v);
  try {
    return RunList(block.body);
  } catch (const OraError& e) {
    if (const auto* handler = Handler(block, e.code, "")) {
      FErrors.push_back(e);
      Flow flow = RunList(*handler);
      FErrors.pop_back();
      return flow;
    }
    throw;
  } catch (const UserException& e) {
    if (const auto* handler = Handler(block, 0, e.name)) return RunList(*handler);
    throw;
  }
}

const std::vector<CodePtr>* Interpreter::Handler(const Code& block, int code, const std::string& name) {
  if (code == 1013) return nullptr;
  for (auto& [names, body] : block.handlers)
    for (auto& n : names) {
      auto k = knownExceptions.find(n);
      if (n == "OTHERS" || (name.empty() && k != knownExceptions.end() && k->second == code) ||
          (!name.empty() && n == name))
        return &body;
    }
  return nullptr;
}

Flow Interpreter::RunList(const std::vector<CodePtr>& list) {
  for (auto& c : list) {
    if (FEngine.Interrupted()) Raise(1013);
    FPosition = c->position;
    Flow f = Run(*c);
    if (f != Flow::Next) return f;
  }
  return Flow::Next;
}

bool Interpreter::Turn(const Code& c, Flow& result) {
  Flow f = RunList(c.body);
  if (f == Flow::Return) result = f;
  return f == Flow::Next || f == Flow::Continue;
}

Flow Interpreter::RunRange(const Code& c) {
  Flow result = Flow::Next;
  int64_t from = Integer(*c.value), to = Integer(*c.limit);
  Frame frame;
  auto s = frame.slots[c.name] = std::make_shared<Slot>();
  s->type = NumberType();
  const InFrame here(FFrame, frame);
  for (int64_t i = from; i <= to; ++i) {
    s->value = Decimal(c.reverse ? to - (i - from) : i).Wire();
    if (!Turn(c, result)) break;
  }
  return result;
}

Flow Interpreter::RunRows(const Code& c) {
  Flow result = Flow::Next;
  std::shared_ptr<Rows> rows;
  if (c.query) {
    rows = OpenQuery(*c.query);
  } else {
    SlotPtr cursor = Find(c.value->name);
    if (!cursor || !cursor->query)
      throw OraError(904, "identifier '" + c.value->name + "' must be declared", c.value->position);
    rows = OpenDeclared(*cursor, c.value->args);
  }
  Frame frame;
  auto record = frame.slots[c.name] = std::make_shared<Slot>();
  const InFrame here(FFrame, frame);
  while (rows->Next()) {
    record->fields.clear();
    Record(*record, *rows);
    if (!Turn(c, result)) break;
  }
  return result;
}

void Interpreter::RunForall(const Code& c) {
  Frame frame;
  auto s = frame.slots[c.name] = std::make_shared<Slot>();
  s->type = NumberType();
  int64_t from = Integer(*c.value), to = Integer(*c.limit), all = 0;
  const InFrame here(FFrame, frame);
  for (int64_t i = from; i <= to; ++i) {
    s->value = Decimal(i).Wire();
    Run(*c.body[0]);
    all += FCount;
  }
  FCount = all;
}

void Interpreter::ExecuteText(const Code& c) {
  std::string text = Text(*c.value);
  ParsedPtr p = Parse(text);
  if (p->kind == Parsed::Ddl) return FEngine.RunDdl(*p);
  if (p->kind == Parsed::Control) return FEngine.RunControl(*p);
  if (p->kind == Parsed::Query) {
    auto rows = OpenText(text, c.usings);
    if (c.into.empty()) return;
    if (!rows->Next()) Raise(1403);
    Store(*rows, c.into);
    return;
  }
  std::vector<BindValue> binds;
  for (auto& u : c.usings) {
    BindValue b;
    b.value = Evaluate(*u, &b.type);
    binds.push_back(b);
  }
  if (p->kind == Parsed::Block) {
    tervak::standin::RunBlock(FEngine, *p, binds, FResults);
    for (size_t i = 0; i < binds.size(); ++i)
      if (binds[i].changed) Assign(*c.usings[i], binds[i].value, binds[i].type);
    return;
  }
  BindNames names;
  for (auto& b : binds) names.types.push_back(b.type);
  FCount = FEngine
               .Run(FEngine.Translate(*p->change, names), names,
                    [&](const Translated::Param& x) { return binds[x.bind].value; })
               .count;
}

void Interpreter::RaiseNamed(const std::string& name) const {
  if (name.empty()) {
    if (FErrors.empty()) Raise(6510);
    throw OraError(FErrors.back());
  }
  auto k = knownExceptions.find(name);
  if (k != knownExceptions.end()) Raise(k->second);
  throw UserException{name};
}

void Interpreter::RunChange(const Code& c) {
  Translated t = FEngine.Translate(*c.change, *this);
  struct Change done = FEngine.Run(t, *this, Values());
  FCount = done.count;
  if (c.change->into.empty()) return;
  std::deque<std::vector<Datum>> returned(done.returned.begin(), done.returned.end());
  Rows rows(FEngine, done.columns, returned);
  if (c.change->bulk) {
    Collect(rows, c.change->into, INT64_MAX);
  } else if (done.returned.size() > 1) {
    Raise(1422);
  } else if (rows.Next()) {
    Store(rows, c.change->into);
  }
}

Flow Interpreter::Run(const Code& c) {
  Flow result = Flow::Next;
  switch (c.kind) {
    case Code::Block:
      return RunBlock(c);
    case Code::Null:
      break;
    case Code::Assign: {
      if (AssignWhole(*c.target, *c.value)) break;
      Type t;
      Datum v = Evaluate(*c.value, &t);
      Assign(*c.target, v, t);
      break;
    }
    case Code::If:
      for (auto& [condition, body] : c.branches)
        if (True(*condition)) return RunList(body);
      return RunList(c.body);
    case Code::Loop:
      while (Turn(c, result)) {
      }
      return result;
    case Code::While:
      while (True(*c.value) && Turn(c, result)) {
      }
      return result;
    case Code::ForRange:
      return RunRange(c);
    case Code::ForQuery:
      return RunRows(c);
    case Code::Exit:
      return !c.value || True(*c.value) ? Flow::Exit : Flow::Next;
    case Code::Continue:
      return !c.value || True(*c.value) ? Flow::Continue : Flow::Next;
    case Code::Return:
      if (c.value) FReturned = Evaluate(*c.value, &FReturnType);
      return Flow::Return;
    case Code::Query: {
      auto rows = OpenQuery(*c.query);
      if (c.query->bulk) {
        Collect(*rows, c.query->into, INT64_MAX);
        break;
      }
      FCount = 0;
      if (!rows->Next()) Raise(1403);
      Store(*rows, c.query->into);
      FCount = 1;
      if (rows->Next()) Raise(1422);
      break;
    }
    case Code::Change:
      RunChange(c);
      break;
    case Code::Forall:
      RunForall(c);
      break;
    case Code::Open: {
      SlotPtr slot;
      std::shared_ptr<Rows>& rows = *CursorOf(*c.target, &slot);
      if (slot) slot->fetched = false;
      if (c.query)
        rows = OpenQuery(*c.query);
      else if (c.value)
        rows = OpenText(Text(*c.value), c.usings);
      else if (slot)
        rows = OpenDeclared(*slot, c.target->args);
      if (c.target->op == Expr::Bind) FBinds[c.target->index].changed = true;
      break;
    }
    case Code::Fetch: {
      SlotPtr slot;
      std::shared_ptr<Rows> rows = *CursorOf(*c.target, &slot);
      if (!rows) Raise(1001);
      if (c.bulk) {
        Collect(*rows, c.into, c.limit ? Integer(*c.limit) : INT64_MAX);
        break;
      }
      bool found = rows->Next();
      if (slot) slot->found = found, slot->fetched = true;
      if (found) Store(*rows, c.into);
      break;
    }
    case Code::Close: {
      std::shared_ptr<Rows>& rows = *CursorOf(*c.target);
      if (!rows) Raise(1001);
      rows.reset();
      break;
    }
    case Code::Execute:
      ExecuteText(c);
      break;
    case Code::Call:
      CallProcedure(*c.value);
      break;
    case Code::Raise:
      RaiseNamed(c.name);
    case Code::Commit:
      FEngine.Commit();
      break;
    case Code::Rollback:
      c.name.empty() ? FEngine.Rollback() : FEngine.RollbackTo(c.name);
      break;
    case Code::Savepoint:
      FEngine.Savepoint(c.name);
      break;
    case Code::SetTransaction:
      break;
  }
  return result;
}

// --- Subprograms

bool Interpreter::FindSubprogram(const Expr& e, const Variable*& header, Code& body,
                                 std::vector<std::shared_ptr<Variable>>& hold) const {
  if (e.qualifier.empty())
    for (Frame* f = FFrame; f; f = f->outer) {
      auto found = f->subprograms.find(e.name);
      if (found == f->subprograms.end()) continue;
      header = found->second.first;
      body = *found->second.second;
      return true;
    }
  ObjectPtr o = FEngine.database().Current()->Find(e.qualifier, e.name, FEngine.schema);
  if (!o || (o->kind != "FUNCTION" && o->kind != "PROCEDURE")) return false;
  auto v = std::make_shared<Variable>();
  Parser p(o->text);
  p.FPlsql = true;
  p.Take();
  p.ParseTableName();
  v->name = o->name;
  v->parameters = p.ParseParameters();
  if (p.Accept("RETURN")) v->type = p.ParseType(&v->like, &v->row);
  while (!p.AtEnd() && !p.Is("IS") && !p.Is("AS")) p.Take();
  p.Take();
  auto block = std::make_shared<Code>();
  block->kind = Code::Block;
  p.ParseDeclarations(*block);
  CodePtr inner = p.ParseBlock();
  inner->variables = block->variables;
  inner->subprograms = block->subprograms;
  body = *inner;
  hold.push_back(v);
  header = v.get();
  return true;
}

Datum Interpreter::CallSubprogram(const Expr& e, Type* type) {
  const Variable* header = nullptr;
  Code body;
  std::vector<std::shared_ptr<Variable>> hold;
  if (!FindSubprogram(e, header, body, hold))
    throw OraError(904, "identifier '" + e.name + "' must be declared", e.position);
  if (++FDepth > 50) throw OraError(36, "maximum number of recursive SQL levels (50) exceeded");
  Frame frame;
  std::vector<const Expr*> args(header->parameters.size());
  for (size_t i = 0; i < e.args.size(); ++i) {
    size_t at = i;
    if (!e.argNames[i].empty())
      for (at = 0; at < args.size() && header->parameters[at].name != e.argNames[i];) ++at;
    if (at >= args.size())
      throw OraError(6550, "PLS-00306: wrong number or types of arguments in call to '" + e.name + "'",
                     e.position);
    args[at] = e.args[i].get();
  }
  for (size_t i = 0; i < args.size(); ++i) {
    const Variable& p = header->parameters[i];
    auto s = std::make_shared<Slot>();
    s->type = p.type;
    if (!p.like.empty()) Like(*s, p);
    const Expr* value = args[i] ? args[i] : p.initial.get();
    if (!value)
      throw OraError(6550, "PLS-00306: wrong number or types of arguments in call to '" + e.name + "'",
                     e.position);
    if (s->type.kind != Kind::Cursor && p.mode != 1) {
      Type t;
      Datum v = Evaluate(*value, &t);
      Put(*s, v, t);
    }
    frame.slots[p.name] = s;
  }
  Frame* caller = FFrame;
  frame.outer = nullptr;
  for (Frame* f = FFrame; f; f = f->outer)
    if (f->subprograms.count(e.name)) frame.outer = f;  // a local one sees what surrounds it
  FFrame = &frame;
  FReturned.reset();
  FReturnType = Type();
  try {
    RunBlock(body);
  } catch (...) {
    FFrame = caller;
    --FDepth;
    throw;
  }
  FFrame = caller;
  --FDepth;
  Datum result = FReturned;
  Type resultType = FReturnType;
  for (size_t i = 0; i < args.size(); ++i) {
    const Variable& p = header->parameters[i];
    SlotPtr s = frame.slots[p.name];
    if (p.mode == 0 || !args[i]) continue;
    if (s->type.kind == Kind::Cursor) {
      SlotPtr slot;
      *CursorOf(*args[i], &slot) = s->rows;
      if (args[i]->op == Expr::Bind) FBinds[args[i]->index].changed = true;
    } else {
      Assign(*args[i], s->value, s->type);
    }
  }
  if (type && header->type.kind != Kind::Null) {
    *type = header->type;
    Slot s;
    s.type = header->type;
    if (s.type.IsText()) s.type.chars = 0;
    Put(s, result, resultType);
    return s.value;
  }
  return result;
}

Datum Interpreter::CallFunction(const Expr& e) {
  auto flag = [](bool b) { return std::string(b ? "1" : "0"); };
  if (e.op == Expr::Bind) {
    auto i = static_cast<size_t>(Integer(*e.args[0]));
    const BindValue& b = FBinds[e.index];
    if (i < 1 || i > b.items.size()) Raise(1403);
    return b.items[i - 1];
  }
  if (e.op == Expr::Attribute) {
    if (e.name[0] == '.') return Element(*e.args[0], false)->fields[e.name.substr(1)]->value;
    const Expr& c = *e.args[0];
    if (c.name == "SQL" && c.op == Expr::Column) {
      if (e.name == "%ROWCOUNT") return Decimal(FCount).Wire();
      return flag(e.name == "%FOUND" ? FCount > 0 : e.name == "%NOTFOUND" ? FCount == 0 : false);
    }
    SlotPtr slot;
    std::shared_ptr<Rows>& rows = *CursorOf(c, &slot);
    if (e.name == "%ISOPEN") return flag(rows != nullptr);
    if (!rows) Raise(1001);
    if (e.name == "%ROWCOUNT") return Decimal(rows->fetched).Wire();
    if (slot && !slot->fetched) return {};
    return flag(slot && slot->found == (e.name == "%FOUND"));
  }
  if (e.qualifier == "DBMS_PIPE") return CallPipe(e);
  SlotPtr t = Find(e.qualifier);
  if (t && t->type.kind == Kind::Table) {
    if (e.name == "COUNT") return Decimal(static_cast<int64_t>(t->items.size())).Wire();
    if (e.name == "EXISTS") return flag(t->items.count(Integer(*e.args[0])));
    if (t->items.empty()) return {};
    return Decimal(e.name == "FIRST" ? t->items.begin()->first : t->items.rbegin()->first).Wire();
  }
  if (t && t->type.kind == Kind::Any) return CallAny(e, t->value);
  if (SlotPtr item = Element(e, false)) return item->value;
  Type type;
  return CallSubprogram(e, &type);
}

// --- Whole blocks

// Binds that a block may set, whatever way it takes.
static std::set<int> Targets(const Code& c) {
  std::set<int> found;
  auto add = [&](const ExprPtr& e) {
    if (e && e->op == Expr::Bind) found.insert(e->index);
  };
  auto below = [&](const std::vector<CodePtr>& list) {
    for (auto& inner : list) found.merge(Targets(*inner));
  };
  if (c.kind == Code::Assign || c.kind == Code::Open) add(c.target);
  for (auto& e : c.into) add(e);
  if (c.query)
    for (auto& e : c.query->into) add(e);
  if (c.change)
    for (auto& e : c.change->into) add(e);
  below(c.body);
  for (auto& [condition, list] : c.branches) below(list);
  for (auto& [names, list] : c.handlers) below(list);
  return found;
}

void RunBlock(Engine& engine, const Parsed& block, std::vector<BindValue>& binds,
              std::vector<std::shared_ptr<Rows>>& implicitResults) {
  Engine::Statement statement(engine);
  Interpreter i(engine, binds, implicitResults);
  for (int target : Targets(*block.block)) binds.at(target).changed = true;
  try {
    i.RunBlock(*block.block);
    statement.Done();
  } catch (const OraError& e) {
    if (e.code == 1013 || e.code == 6550 || e.code == 3001) throw;
    const Place place(block.text, e.position ? e.position : i.FPosition);
    // What a server finds while it compiles.
    if ((e.code >= 900 && e.code < 1000 && e.code != 911) || e.code == 1747 || e.code == 2289)
      throw OraError(6550, place.Text() + ":\nPL/SQL: " + e.what(), e.position);
    throw OraError(e.code, e.Text() + "\nORA-06512: at line " + std::to_string(place.line), e.position);
  } catch (const UserException&) {
    throw OraError(6510, "PL/SQL: unhandled user-defined exception");
  }
}

}  // namespace tervak::standin

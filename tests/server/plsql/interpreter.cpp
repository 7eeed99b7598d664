#include "server/plsql/interpreter.h"

#include <algorithm>
#include <set>

namespace tervak::standin {

// Exceptions with a name of their own.
static const std::map<std::string, int> kExceptions = {
    {"NO_DATA_FOUND", 1403},  {"TOO_MANY_ROWS", 1422},  {"DUP_VAL_ON_INDEX", 1},
    {"ZERO_DIVIDE", 1476},    {"VALUE_ERROR", 6502},    {"INVALID_NUMBER", 1722},
    {"INVALID_CURSOR", 1001}, {"CASE_NOT_FOUND", 6592}, {"CURSOR_ALREADY_OPEN", 6511},
    {"LOGIN_DENIED", 1017}};

// What a server finds while it compiles a block, so that no handler sees it.
static bool IsCompilation(const OraError& e) {
  return !e.dynamic && ((e.code >= 900 && e.code < 1000 && e.code != 911) || e.code == 1747 ||
                        e.code == 2289 || e.code == 6550);
}

// ---- blocks and exceptions

Flow Interpreter::RunBlock(const Code& block) {
  Frame frame;
  const InFrame here(FFrame, frame);
  for (auto& s : block.subprograms) frame.subprograms[s->header.name] = s;
  for (auto& v : block.variables) Declare(v);
  try {
    return RunList(block.body);
  } catch (const OraError& e) {
    const CodeList* handler = IsCompilation(e) ? nullptr : HandlerOf(block, e.code, "");
    if (!handler) throw;
    FErrors.push_back(e);
    Flow flow = RunList(*handler);
    FErrors.pop_back();
    return flow;
  } catch (const UserException& e) {
    const CodeList* handler = HandlerOf(block, 0, e.name);
    if (!handler) throw;
    return RunList(*handler);
  }
}

const CodeList* Interpreter::HandlerOf(const Code& block, int code, const std::string& name) const {
  if (code == 1013) return nullptr;
  auto handles = [&](const std::string& n) {
    if (n == "OTHERS") return true;
    if (!name.empty()) return n == name;
    return ErrorOf(n) == code;
  };
  for (auto& h : block.handlers)
    if (std::any_of(h.names.begin(), h.names.end(), handles)) return &h.body;
  return nullptr;
}

int Interpreter::ErrorOf(const std::string& exception) const {
  if (SlotPtr declared = Find(exception)) return declared->error;
  auto known = kExceptions.find(exception);
  return known == kExceptions.end() ? 0 : known->second;
}

void Interpreter::RaiseNamed(const std::string& name) const {
  if (name.empty()) {
    if (FErrors.empty()) Raise(6510);
    throw OraError(FErrors.back());
  }
  if (const int error = ErrorOf(name)) Raise(error);
  throw UserException{name};
}

// ---- statements

Flow Interpreter::RunList(const CodeList& list) {
  for (auto& c : list) {
    if (FEngine.Interrupted()) Raise(1013);
    FPosition = c->position;
    Flow f = Run(*c);
    if (f != Flow::Next) return f;
  }
  return Flow::Next;
}

Flow Interpreter::Run(const Code& c) {
  switch (c.kind) {
    case Code::Block:
      return RunBlock(c);
    case Code::If:
      return RunIf(c);
    case Code::Loop:
    case Code::While:
      return RunLoop(c);
    case Code::ForRange:
      return RunRange(c);
    case Code::ForQuery:
      return RunRows(c);
    case Code::Exit:
      return !c.value || True(*c.value) ? Flow::Exit : Flow::Next;
    case Code::Continue:
      return !c.value || True(*c.value) ? Flow::Continue : Flow::Next;
    case Code::Return:
      if (c.value) FReturned = Evaluate(*c.value);
      return Flow::Return;
    case Code::Raise:
      RaiseNamed(c.name);
    case Code::Null:
    case Code::SetTransaction:
      return Flow::Next;
    case Code::Assign:
      return RunAssign(c), Flow::Next;
    case Code::Query:
      return RunQuery(c), Flow::Next;
    case Code::Change:
      return RunChange(c), Flow::Next;
    case Code::Forall:
      return RunForall(c), Flow::Next;
    case Code::Open:
      return c.value ? RunDynamic(c) : RunOpen(c), Flow::Next;
    case Code::Fetch:
      return RunFetch(c), Flow::Next;
    case Code::Close:
      return RunClose(c), Flow::Next;
    case Code::Execute:
      return RunDynamic(c), Flow::Next;
    case Code::Call:
      return CallProcedure(*c.value), Flow::Next;
    case Code::Commit:
      return FEngine.Commit(), Flow::Next;
    case Code::Rollback:
      return c.name.empty() ? FEngine.Rollback() : FEngine.RollbackTo(c.name), Flow::Next;
    case Code::Savepoint:
      return FEngine.Savepoint(c.name), Flow::Next;
  }
  return Flow::Next;
}

void Interpreter::RunAssign(const Code& c) {
  if (!AssignWhole(*c.target, *c.value)) Assign(*c.target, Evaluate(*c.value));
}

Flow Interpreter::RunIf(const Code& c) {
  for (auto& [condition, body] : c.branches)
    if (True(*condition)) return RunList(body);
  return RunList(c.body);
}

// ---- loops

bool Interpreter::Turn(const Code& c, Flow& result) {
  Flow f = RunList(c.body);
  if (f == Flow::Return) result = f;
  return f == Flow::Next || f == Flow::Continue;
}

Flow Interpreter::RunLoop(const Code& c) {
  Flow result = Flow::Next;
  while ((c.kind == Code::Loop || True(*c.value)) && Turn(c, result)) {
  }
  return result;
}

Flow Interpreter::RunRange(const Code& c) {
  Flow result = Flow::Next;
  const int64_t from = Integer(*c.value), to = Integer(*c.limit);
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
    if (!cursor || !cursor->query) Undeclared(c.value->name, c.value->position);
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
  const int64_t from = Integer(*c.value), to = Integer(*c.limit);
  int64_t all = 0;
  const InFrame here(FFrame, frame);
  for (int64_t i = from; i <= to; ++i) {
    s->value = Decimal(i).Wire();
    Run(*c.body[0]);
    all += FCount;
  }
  FCount = all;
}

// ---- SQL

void Interpreter::RunQuery(const Code& c) {
  auto rows = OpenQuery(*c.query);
  if (c.query->bulk) return Collect(*rows, c.query->into, INT64_MAX);
  FCount = 0;
  if (!rows->Next()) Raise(1403);
  Store(*rows, c.query->into);
  FCount = 1;
  if (rows->Next()) Raise(1422);
}

void Interpreter::RunChange(const Code& c) {
  struct Change done = FEngine.Run(FEngine.Translate(*c.change, *this), *this, Values());
  FCount = done.count;
  const auto& into = c.change->into;
  if (into.empty()) return;
  const size_t count = done.returned.size();
  Rows rows(FEngine, done.columns, {done.returned.begin(), done.returned.end()});
  if (c.change->bulk) return Collect(rows, into, INT64_MAX);
  if (count > 1) Raise(1422);
  if (rows.Next()) Store(rows, into);
}

void Interpreter::RunDynamic(const Code& c) {
  try {
    c.kind == Code::Open ? RunOpen(c) : RunText(c);
  } catch (OraError& e) {
    e.dynamic = true;
    throw;
  }
}

void Interpreter::RunText(const Code& c) {
  const std::string text = Text(*c.value);
  const ParsedPtr p = Parse(text);
  if (p->kind == Parsed::Ddl) return FEngine.RunDdl(*p);
  if (p->kind == Parsed::Control) return FEngine.RunControl(*p);
  if (p->kind == Parsed::Query) {
    auto rows = OpenText(text, c.usings);
    if (c.into.empty()) return;
    if (!rows->Next()) Raise(1403);
    return Store(*rows, c.into);
  }
  std::vector<BindValue> binds;
  BindNames names;
  for (auto& u : c.usings) {
    Typed v = Evaluate(*u);
    BindValue& b = binds.emplace_back();
    b.type = v.type;
    b.value = v.value;
    names.types.push_back(v.type);
  }
  if (p->kind == Parsed::Change) {
    auto value = [&](const Translated::Param& x) { return binds[x.bind].value; };
    FCount = FEngine.Run(FEngine.Translate(*p->change, names), names, value).count;
    return;
  }
  standin::RunBlock(FEngine, *p, binds, FResults);
  for (size_t i = 0; i < binds.size(); ++i)
    if (binds[i].changed) Assign(*c.usings[i], {binds[i].value, binds[i].type});
}

// ---- whole blocks

// Binds that a block may set, whatever way it takes.
static std::set<int> Targets(const Code& c) {
  std::set<int> found;
  auto add = [&](const ExprPtr& e) {
    if (e && e->op == Expr::Bind) found.insert(e->index);
  };
  auto below = [&](const CodeList& list) {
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
  for (auto& h : c.handlers) below(h.body);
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
    const Place place(block.text, e.position ? e.position : i.Position());
    if (IsCompilation(e)) throw OraError(6550, place.Text() + ":\nPL/SQL: " + e.what(), e.position);
    throw OraError(e.code, e.Text() + "\nORA-06512: at line " + std::to_string(place.line), e.position);
  } catch (const UserException&) {
    Raise(6510);
  }
}

}  // namespace tervak::standin

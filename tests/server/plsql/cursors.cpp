// PL/SQL: cursors, and rows into variables.
#include "server/plsql/interpreter.h"

namespace tervak::standin {

std::shared_ptr<Rows>* Interpreter::CursorOf(const Expr& e, SlotPtr* slot) {
  if (e.op == Expr::Bind) return &FBinds[e.index].cursor;
  SlotPtr s = Find(e.name);
  if (!s || s->type.kind != Kind::Cursor) Raise(1001, e.position);
  if (slot) *slot = s;
  return &s->rows;
}

// ---- OPEN, FETCH, CLOSE

void Interpreter::RunOpen(const Code& c) {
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
}

void Interpreter::RunFetch(const Code& c) {
  SlotPtr slot;
  const std::shared_ptr<Rows> rows = *CursorOf(*c.target, &slot);
  if (!rows) Raise(1001);
  if (c.bulk) return Collect(*rows, c.into, c.limit ? Integer(*c.limit) : INT64_MAX);
  const bool found = rows->Next();
  if (slot) slot->found = found, slot->fetched = true;
  if (found) Store(*rows, c.into);
}

void Interpreter::RunClose(const Code& c) {
  std::shared_ptr<Rows>& rows = *CursorOf(*c.target);
  if (!rows) Raise(1001);
  rows.reset();
}

std::shared_ptr<Rows> Interpreter::OpenQuery(const Select& query) {
  return FEngine.Open(FEngine.Translate(query, *this), *this, Values());
}

std::shared_ptr<Rows> Interpreter::OpenDeclared(const Slot& cursor, const std::vector<ExprPtr>& args) {
  Frame frame;
  for (size_t i = 0; i < cursor.parameters.size(); ++i) {
    const Variable& p = cursor.parameters[i];
    const ExprPtr& value = i < args.size() ? args[i] : p.initial;
    if (!value) Raise(6502);
    auto& s = frame.slots[p.name] = std::make_shared<Slot>();
    s->type = p.type;
    Put(*s, Evaluate(*value));
  }
  const InFrame here(FFrame, frame);
  if (!cursor.query) Raise(1001);
  return OpenQuery(*cursor.query);
}

std::shared_ptr<Rows> Interpreter::OpenText(const std::string& text, const std::vector<ExprPtr>& usings) {
  const ParsedPtr p = Parse(text);
  if (p->kind != Parsed::Query) Raise(900);
  BindNames names;
  std::vector<Datum> values;
  for (auto& u : usings) {
    Typed v = Evaluate(*u);
    values.push_back(v.value);
    names.types.push_back(v.type);
  }
  return FEngine.Open(FEngine.Translate(*p->query, names), names,
                      [&](const Translated::Param& x) { return values[x.bind]; });
}

// ---- rows into variables

static Typed Cell(const Rows& rows, size_t column) {
  return {rows.Value(static_cast<int>(column)), rows.columns[column].type};
}

void Interpreter::Store(Rows& rows, const std::vector<ExprPtr>& into) {
  if (into.size() == 1 && into[0]->op == Expr::Column)
    if (SlotPtr record = Find(*into[0]); record && record->record) return Record(*record, rows);
  if (into.size() != rows.columns.size()) Raise(into.size() < rows.columns.size() ? 913 : 947);
  for (size_t i = 0; i < into.size(); ++i) Assign(*into[i], Cell(rows, i));
}

void Interpreter::Record(Slot& record, Rows& rows) {
  record.record = true;
  for (size_t i = 0; i < rows.columns.size(); ++i) {
    auto& f = record.fields[rows.columns[i].name];
    if (!f) f = std::make_shared<Slot>();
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
      auto& s = tables[i]->items[n] = std::make_shared<Slot>();
      s->type = tables[i]->element;
      Put(*s, Cell(rows, i));
    }
}

}  // namespace tervak::standin

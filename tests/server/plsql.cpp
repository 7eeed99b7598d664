// The PL/SQL interpreter: walks a block's tree; every expression is a small query.
#include <unistd.h>

#include <algorithm>
#include <set>
#include <utility>

#include "server/engine.h"
#include "server/logon.h"
#include "server/objects.h"
#include "server/subprograms.h"

namespace tervak::standin {

namespace {

struct Slot {
  Type type;
  Datum value;
  std::map<std::string, std::shared_ptr<Slot>> fields;  // of a record
  std::map<int64_t, std::shared_ptr<Slot>> items;       // of a table
  Type element;
  bool record = false;
  std::shared_ptr<Rows> rows;  // of a cursor
  bool found = false;
  bool fetched = false;
  SelectPtr query;
  std::vector<Variable> parameters;
};
using SlotPtr = std::shared_ptr<Slot>;

struct Frame {
  Frame* outer = nullptr;
  std::map<std::string, SlotPtr> slots;
  std::map<std::string, std::pair<const Variable*, CodePtr>> subprograms;
  std::map<std::string, const Variable*> types;
};

enum class Flow { Next, Exit, Continue, Return };

struct UserException {
  std::string name;
};

class Interpreter final : public Names {
 public:
  Interpreter(Engine& engine, std::vector<BindValue>& binds, std::vector<std::shared_ptr<Rows>>& results)
      : FEngine(engine), FBinds(binds), FResults(results) {}

  Flow RunBlock(const Code& block) {
    Frame frame;
    frame.outer = FFrame;
    FFrame = &frame;
    struct Leave {
      Interpreter* i;
      Frame* outer;
      ~Leave() { i->FFrame = outer; }
    } leave{this, frame.outer};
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

  // ---- Names

  Type TypeOfBind(int index) const override {
    if (index < 0 || index >= static_cast<int>(FBinds.size())) Raise(1008);
    return FBinds[index].type;
  }
  bool TypeOfVariable(const std::string& name, Type& type) const override {
    if (name == "SQLCODE") return type = NumberType(), true;
    if (name == "SQLERRM") return type = TextType(512), true;
    if (name == "DBMS_PIPE.NEXT_ITEM_TYPE") return type = NumberType(), true;
    SlotPtr s = Find(name);
    if (!s || s->record || s->type.kind == Kind::Table || s->type.kind == Kind::Cursor) return false;
    type = s->type;
    return true;
  }
  bool TypeOfFunction(const Expr& e, Type& type) const override {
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

 private:
  SlotPtr Find(const std::string& name) const {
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

  Datum ValueOfParam(const Translated::Param& p) {
    if (p.bind >= 0) return FBinds[p.bind].value;
    if (p.call) return CallFunction(*p.call);
    if (p.variable == "SQLCODE")
      return Decimal(FErrors.empty() ? 0 : FErrors.back().code == 1403 ? 100 : -FErrors.back().code).Wire();
    if (p.variable == "SQLERRM")
      return std::string(FErrors.empty() ? "ORA-0000: normal, successful completion" : FErrors.back().what());
    if (p.variable == "DBMS_PIPE.NEXT_ITEM_TYPE") {
      Kind kind = FEngine.FReceived.empty() ? Kind::Null : FEngine.FReceived.front().kind;
      return Decimal(kind == Kind::Number    ? 6
                     : kind == Kind::Varchar ? 9
                     : kind == Kind::Date    ? 12
                                             : 0)
          .Wire();
    }
    return Find(p.variable)->value;
  }
  ValueOf Values() {
    return [this](const Translated::Param& p) { return ValueOfParam(p); };
  }
  Datum Evaluate(const Expr& e, Type* type = nullptr) { return FEngine.Evaluate(e, *this, Values(), type); }
  bool True(const Expr& e) {
    Type t;
    Datum v = Evaluate(e, &t);
    return v && *v == "1";
  }
  int64_t Integer(const Expr& e) {
    Type t;
    Datum v = Evaluate(e, &t);
    if (!v) Raise(6502);
    return Decimal::FromWire(ConvertValue(*v, t.kind, Kind::Number, FEngine)).Rounded(0).Int();
  }
  std::string Text(const Expr& e) {
    Type t;
    Datum v = Evaluate(e, &t);
    return v ? ConvertValue(*v, t.kind, Kind::Varchar, FEngine) : std::string();
  }

  void Declare(const Variable& v) {
    if (v.mode == -1) {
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

  // %TYPE, %ROWTYPE and declared types.
  void Like(Slot& s, const Variable& v) {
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
    if (name == "DBMS_SQL.NUMBER_TABLE")
      return s.type = TypeOf(Kind::Table), s.element = NumberType(), (void)0;
    if (FEngine.database().Current()->Resolve(name, FEngine.schema, s.type)) return;
    throw OraError(904, "identifier '" + name + "' must be declared");
  }

  void Put(Slot& s, const Datum& v, const Type& from) {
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

  // The element of a table that t(i) names; made when missing and `make`.
  SlotPtr Element(const Expr& e, bool make) {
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

  void Assign(const Expr& target, const Datum& v, const Type& from) {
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

  // Tables and records as a whole; false when it is none of them.
  bool AssignWhole(const Expr& target, const Expr& value) {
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

  // ---- cursors

  std::shared_ptr<Rows>* CursorOf(const Expr& e, SlotPtr* slot = nullptr) {
    if (e.op == Expr::Bind) return &FBinds[e.index].cursor;
    SlotPtr s = Find(e.name);
    if (!s || s->type.kind != Kind::Cursor) Raise(1001, e.position);
    if (slot) *slot = s;
    return &s->rows;
  }

  std::shared_ptr<Rows> OpenQuery(const Select& query) {
    Translated t = FEngine.Translate(query, *this);
    return std::shared_ptr<Rows>(FEngine.Open(t, *this, Values()));
  }
  std::shared_ptr<Rows> OpenDeclared(const Slot& cursor, const std::vector<ExprPtr>& args) {
    Frame frame;
    frame.outer = FFrame;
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
    FFrame = &frame;
    struct Leave {
      Interpreter* i;
      Frame* outer;
      ~Leave() { i->FFrame = outer; }
    } leave{this, frame.outer};
    if (!cursor.query) Raise(1001);
    return OpenQuery(*cursor.query);
  }
  std::shared_ptr<Rows> OpenText(const std::string& text, const std::vector<ExprPtr>& usings) {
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

  void Store(Rows& rows, const std::vector<ExprPtr>& into) {
    if (into.size() == 1 && into[0]->op == Expr::Column) {
      SlotPtr record = Find((into[0]->qualifier.empty() ? "" : into[0]->qualifier + ".") + into[0]->name);
      if (record && record->record) return Record(*record, rows);
    }
    if (into.size() != rows.columns.size()) Raise(into.size() < rows.columns.size() ? 913 : 947);
    for (size_t i = 0; i < into.size(); ++i)
      Assign(*into[i], rows.Value(static_cast<int>(i)), rows.columns[i].type);
  }
  void Record(Slot& record, Rows& rows) {
    record.record = true;
    std::vector<std::string> names;
    for (size_t i = 0; i < rows.columns.size(); ++i) {
      auto& f = record.fields[rows.columns[i].name];
      if (!f) f = std::make_shared<Slot>(), f->type = rows.columns[i].type;
      if (f->type.kind == Kind::Null) f->type = rows.columns[i].type;
      f->value = rows.Value(static_cast<int>(i));
    }
  }
  void Collect(Rows& rows, const std::vector<ExprPtr>& into, int64_t most) {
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

  // ---- subprograms

  bool FindSubprogram(const Expr& e, const Variable*& header, Code& body,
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
    block->variables = p.ParseDeclarations(block);
    CodePtr inner = p.ParseBlock();
    inner->variables = block->variables;
    inner->subprograms = block->subprograms;
    body = *inner;
    hold.push_back(v);
    header = v.get();
    return true;
  }

  Datum CallSubprogram(const Expr& e, Type* type) {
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

  Datum CallFunction(const Expr& e) {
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

  // GETTYPENAME, ACCESS..., GETOBJECT and GETCOLLECTION of an ANYDATA value.
  Datum CallAny(const Expr& e, const Datum& any) {
    if (!any) return {};
    auto parts = Unpack(*any);
    if (e.name == "GETTYPENAME") return parts.at(0);
    if (e.name.compare(0, 6, "ACCESS") == 0)
      return parts.at(0) == AnyTypeName(e.name.substr(6)) ? parts.at(1) : Datum();
    Assign(*e.args.at(0), parts.at(1), TypeOfBind(e.args[0]->index));
    return Decimal(0).Wire();
  }

  // Waits until `take` has something; false when the time is over. A time without limit is cut.
  bool Wait(int64_t seconds, const std::function<bool()>& take) {
    for (int64_t left = std::min<int64_t>(seconds, 600) * 500; !take(); --left) {
      if (FEngine.Interrupted()) Raise(1013);
      if (left <= 0) return false;
      usleep(2000);
    }
    return true;
  }

  Datum CallPipe(const Expr& e) {
    Events& events = FEngine.database().FEvents;
    std::string pipe = Upper(Text(*e.args.at(0)));
    if (e.name == "SEND_MESSAGE") {
      events.Send(pipe, std::exchange(FEngine.FPacked, {}));
      return Decimal(0).Wire();
    }
    if (e.name != "RECEIVE_MESSAGE") throw OraError(904, "identifier '" + e.name + "' must be declared");
    bool received = Wait(e.args.size() > 1 ? Integer(*e.args[1]) : INT64_MAX, [&] {
      auto message = events.Receive(pipe);
      if (message) FEngine.FReceived.assign(message->begin(), message->end());
      return message.has_value();
    });
    return Decimal(received ? 0 : 1).Wire();
  }

  // True when it was one of theirs.
  bool CallEvents(const std::string& name, const Expr& e) {
    Events& events = FEngine.database().FEvents;
    if (name == "DBMS_ALERT.REGISTER") return events.Register(&FEngine, Upper(Text(*e.args.at(0)))), true;
    if (name == "DBMS_ALERT.REMOVE") return events.Remove(&FEngine, Upper(Text(*e.args.at(0)))), true;
    if (name == "DBMS_ALERT.SIGNAL")
      return FEngine.FSignalled.push_back({Upper(Text(*e.args.at(0))), Text(*e.args.at(1))}), true;
    if (name == "DBMS_ALERT.WAITANY") {
      std::optional<Alert> alert;
      Wait(Integer(*e.args.at(3)), [&] { return (alert = events.Take(&FEngine)).has_value(); });
      Assign(*e.args[0], alert ? Datum(alert->name) : Datum(), TextType(30));
      Assign(*e.args[1], alert ? Datum(alert->message) : Datum(), TextType(1800));
      Assign(*e.args[2], Decimal(alert ? 0 : 1).Wire(), NumberType());
      return true;
    }
    if (name == "DBMS_PIPE.PACK_MESSAGE") {
      Type t;
      Datum v = Evaluate(*e.args.at(0), &t);
      Kind kind = t.kind == Kind::Number || t.kind == Kind::Date ? t.kind : Kind::Varchar;
      if (v) FEngine.FPacked.push_back({kind, ConvertValue(*v, t.kind, kind, FEngine)});
      return true;
    }
    if (name == "DBMS_PIPE.UNPACK_MESSAGE") {
      if (FEngine.FReceived.empty())
        throw OraError(6556, "the pipe is empty, cannot fulfill the unpack_message request");
      PipeItem item = FEngine.FReceived.front();
      FEngine.FReceived.pop_front();
      Assign(*e.args.at(0), item.value, item.kind == Kind::Varchar ? TextType(4000) : TypeOf(item.kind));
      return true;
    }
    return false;
  }

  // DBMS_DESCRIBE.DESCRIBE_PROCEDURE: the parameters of a stored subprogram as twelve arrays.
  void Describe(const Expr& e) {
    std::string name = Upper(Text(*e.args[0]));
    while (!name.empty() && (name.back() == '\0' || name.back() == ' ')) name.pop_back();
    const CataloguePtr catalogue = FEngine.database().Current();
    const std::vector<Argument> rows = ArgumentsOf(Subprograms(*catalogue, name));
    if (rows.empty()) throw OraError(4043, "object " + name + " does not exist");
    for (size_t column = 3; column < 15; ++column) {
      const Expr& target = *e.args[column];
      if (target.op != Expr::Bind) Raise(6502, e.position);
      BindValue& b = FBinds[target.index];
      b.changed = true;
      b.items.clear();
      for (auto& [p, overload, position, level] : rows) {
        const bool number = p.type.kind == Kind::Number;
        const int64_t numbers[] = {overload,
                                   position,
                                   level,
                                   0,
                                   DescribedType(*catalogue, p.type),
                                   p.initial != nullptr,
                                   p.mode,
                                   0,
                                   number ? p.type.precision : 0,
                                   number ? p.type.scale : 0,
                                   0,
                                   0};
        const bool text = column == 6;
        Slot s;
        s.type = b.type;
        Put(s, text ? p.name : Decimal(numbers[column - 3]).Wire(), text ? TextType(128) : NumberType());
        b.items.push_back(s.value);
      }
      if (b.items.size() > b.capacity) Raise(6513);
    }
  }

  // Those of a name: PROCEDURE, PACKAGE.PROCEDURE, with or without the owner.
  std::vector<Subprogram> Subprograms(const Catalogue& catalogue, const std::string& name) const {
    const size_t dot = name.rfind('.');
    const std::string last = name.substr(dot + 1),
                      first = dot == std::string::npos ? "" : name.substr(0, dot);
    const size_t owner = first.find('.');
    ObjectPtr package = owner == std::string::npos
                            ? catalogue.Find("", first, FEngine.schema)
                            : catalogue.Find(first.substr(0, owner), first.substr(owner + 1), FEngine.schema);
    if (package && package->kind == "PACKAGE") {
      std::vector<Subprogram> all = SubprogramsOf(catalogue, *package);
      std::erase_if(all, [&](const Subprogram& s) { return s.header.name != last; });
      return all;
    }
    ObjectPtr alone = catalogue.Find(first, last, FEngine.schema);
    return alone && alone->kind != "PACKAGE" ? SubprogramsOf(catalogue, *alone) : std::vector<Subprogram>();
  }

  void CallProcedure(const Expr& e) {
    std::string name = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
    if (name.compare(0, 4, "SYS.") == 0) name.erase(0, 4);
    size_t n = e.args.size();
    auto lob = [&](size_t i) {
      Type t;
      Datum v = Evaluate(*e.args.at(i), &t);
      if (!v || !t.IsLob()) Raise(22275);
      return std::make_pair(*v, t.kind == Kind::Clob ? 2 : 1);
    };
    auto needs = [&](size_t least) {
      if (n < least)
        throw OraError(6550, "PLS-00306: wrong number or types of arguments in call to '" + e.name + "'",
                       e.position);
    };
    if (name == "RAISE_APPLICATION_ERROR") {
      needs(2);
      int64_t code = -Integer(*e.args[0]);
      if (code < 20000 || code > 20999)
        throw OraError(21000, "error number argument to raise_application_error of " + std::to_string(-code) +
                                  " is out of range");
      throw OraError(static_cast<int>(code), Text(*e.args[1]));
    }
    if (name == "DBMS_OUTPUT.PUT_LINE") return needs(1), FEngine.output.push_back(Text(*e.args[0]));
    if (name == "DBMS_OUTPUT.ENABLE" || name == "DBMS_OUTPUT.DISABLE") return FEngine.output.clear();
    if (name == "DBMS_OUTPUT.GET_LINE") {
      needs(2);
      bool none = FEngine.output.empty();
      Assign(*e.args[0], none ? Datum() : Datum(FEngine.output.front()), TextType(32767));
      Assign(*e.args[1], Decimal(none).Wire(), NumberType());
      if (!none) FEngine.output.erase(FEngine.output.begin());
      return;
    }
    if (name == "DBMS_SESSION.SET_IDENTIFIER")
      return needs(1), (void)(FEngine.clientIdentifier = Text(*e.args[0]));
    if (name == "DBMS_APPLICATION_INFO.SET_MODULE")
      return needs(2), FEngine.module = Text(*e.args[0]), (void)(FEngine.action = Text(*e.args[1]));
    if (name == "DBMS_APPLICATION_INFO.SET_CLIENT_INFO") return needs(1);
    if (name == "DBMS_SQL.RETURN_RESULT") {
      needs(1);
      SlotPtr slot;
      FResults.push_back(*CursorOf(*e.args[0], &slot));
      slot->rows.reset();
      return;
    }
    if (name == "DBMS_LOCK.SLEEP" || name == "DBMS_SESSION.SLEEP") {
      needs(1);
      Type t;
      Datum seconds = Evaluate(*e.args[0], &t);
      for (double left = Decimal::FromWire(*seconds).Double(); left > 0; left -= 0.005) {
        if (FEngine.Interrupted()) Raise(1013);
        usleep(5000);
      }
      return;
    }
    if (name.starts_with("DBMS_ALERT.") || name.starts_with("DBMS_PIPE."))
      if (CallEvents(name, e)) return;
    if (name == "DBMS_DESCRIBE.DESCRIBE_PROCEDURE") return needs(15), Describe(e);
    Lobs& lobs = *FEngine.lobs;
    if (name == "DBMS_LOB.TRIM") {
      needs(2);
      auto [id, unit] = lob(0);
      lobs.Trim(id, Integer(*e.args[1]) * unit);
      return;
    }
    if (name == "DBMS_LOB.CREATETEMPORARY") {
      needs(1);
      Type t = e.args[0]->op == Expr::Bind ? TypeOfBind(e.args[0]->index) : Find(e.args[0]->name)->type;
      return Assign(*e.args[0], lobs.Create(t.kind, {}, true), t);
    }
    if (name == "DBMS_LOB.FREETEMPORARY") return needs(1), lobs.Free(lob(0).first);
    if (name == "DBMS_LOB.READ") {  // lob, amount in out, offset, buffer out
      needs(4);
      auto [id, unit] = lob(0);
      std::string data = lobs.Read(id, (Integer(*e.args[2]) - 1) * unit, Integer(*e.args[1]) * unit);
      if (data.empty()) Raise(1403);
      Assign(*e.args[1], Decimal(static_cast<int64_t>(data.size()) / unit).Wire(), NumberType());
      return unit == 2 ? Assign(*e.args[3], Utf8(data), TextType(32767))
                       : Assign(*e.args[3], data, TypeOf(Kind::Raw));
    }
    if (name == "DBMS_LOB.WRITE" || name == "DBMS_LOB.WRITEAPPEND") {  // lob, amount, [offset,] buffer
      bool append = name.size() > 14;
      needs(append ? 3 : 4);
      auto [id, unit] = lob(0);
      Type t;
      Datum v = Evaluate(*e.args[append ? 2 : 3], &t);
      if (!v) Raise(6502);
      std::string data = unit == 2 ? Utf16(ConvertValue(*v, t.kind, Kind::Varchar, FEngine))
                                   : ConvertValue(*v, t.kind, Kind::Raw, FEngine);
      data.resize(std::min<size_t>(data.size(), Integer(*e.args[1]) * unit));
      return lobs.Write(id, append ? lobs.Size(id) : (Integer(*e.args[2]) - 1) * unit, data);
    }
    if (name == "DBMS_LOB.APPEND") {
      needs(2);
      auto [id, unit] = lob(0);
      std::string other = lob(1).first;
      return lobs.Write(id, lobs.Size(id), lobs.Read(other, 0, lobs.Size(other)));
    }
    if (name == "DBMS_LOB.OPEN" || name == "DBMS_LOB.CLOSE") return (void)lob(0);
    SlotPtr t = Find(e.qualifier);
    if (t && t->type.kind == Kind::Table) {
      if (e.name == "DELETE") return n ? (void)t->items.erase(Integer(*e.args[0])) : t->items.clear();
      if (e.name == "EXTEND")
        return (void)(t->items[t->items.empty() ? 1 : t->items.rbegin()->first + 1] = [&] {
          auto s = std::make_shared<Slot>();
          s->type = t->element;
          return s;
        }());
    }
    CallSubprogram(e, nullptr);
  }

  // ---- statements

  const std::vector<CodePtr>* Handler(const Code& block, int code, const std::string& name) {
    static const std::map<std::string, int> known = {
        {"NO_DATA_FOUND", 1403}, {"TOO_MANY_ROWS", 1422},  {"DUP_VAL_ON_INDEX", 1}, {"ZERO_DIVIDE", 1476},
        {"VALUE_ERROR", 6502},   {"INVALID_NUMBER", 1722}, {"INVALID_CURSOR", 1001}};
    if (code == 1013) return nullptr;
    for (auto& [names, body] : block.handlers)
      for (auto& n : names) {
        auto k = known.find(n);
        if (n == "OTHERS" || (name.empty() && k != known.end() && k->second == code) ||
            (!name.empty() && n == name))
          return &body;
      }
    return nullptr;
  }

  Flow RunList(const std::vector<CodePtr>& list) {
    for (auto& c : list) {
      if (FEngine.Interrupted()) Raise(1013);
      FPosition = c->position;
      Flow f = Run(*c);
      if (f != Flow::Next) return f;
    }
    return Flow::Next;
  }

  // Runs a loop's body once; false when the loop ends.
  bool Turn(const Code& c, Flow& result) {
    Flow f = RunList(c.body);
    if (f == Flow::Return) result = f;
    return f == Flow::Next || f == Flow::Continue;
  }

  Flow Run(const Code& c) {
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
      case Code::ForRange: {
        int64_t from = Integer(*c.value), to = Integer(*c.limit);
        Frame frame;
        frame.outer = FFrame;
        auto s = frame.slots[c.name] = std::make_shared<Slot>();
        s->type = NumberType();
        FFrame = &frame;
        struct Leave {
          Interpreter* i;
          Frame* outer;
          ~Leave() { i->FFrame = outer; }
        } leave{this, frame.outer};
        for (int64_t i = from; i <= to; ++i) {
          s->value = Decimal(c.reverse ? to - (i - from) : i).Wire();
          if (!Turn(c, result)) break;
        }
        return result;
      }
      case Code::ForQuery: {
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
        frame.outer = FFrame;
        auto record = frame.slots[c.name] = std::make_shared<Slot>();
        FFrame = &frame;
        struct Leave {
          Interpreter* i;
          Frame* outer;
          ~Leave() { i->FFrame = outer; }
        } leave{this, frame.outer};
        while (rows->Next()) {
          record->fields.clear();
          Record(*record, *rows);
          if (!Turn(c, result)) break;
        }
        return result;
      }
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
      case Code::Change: {
        Translated t = FEngine.Translate(*c.change, *this);
        struct Change done = FEngine.Run(t, *this, Values());
        FCount = done.count;
        if (c.change->into.empty()) break;
        std::deque<std::vector<Datum>> returned(done.returned.begin(), done.returned.end());
        Rows rows(FEngine, done.columns, returned);
        if (c.change->bulk) {
          Collect(rows, c.change->into, INT64_MAX);
        } else if (done.returned.size() > 1) {
          Raise(1422);
        } else if (rows.Next()) {
          Store(rows, c.change->into);
        }
        break;
      }
      case Code::Forall: {
        Frame frame;
        frame.outer = FFrame;
        auto s = frame.slots[c.name] = std::make_shared<Slot>();
        s->type = NumberType();
        int64_t from = Integer(*c.value), to = Integer(*c.limit), all = 0;
        FFrame = &frame;
        struct Leave {
          Interpreter* i;
          Frame* outer;
          ~Leave() { i->FFrame = outer; }
        } leave{this, frame.outer};
        for (int64_t i = from; i <= to; ++i) {
          s->value = Decimal(i).Wire();
          Run(*c.body[0]);
          all += FCount;
        }
        FCount = all;
        break;
      }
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
        if (c.reverse) {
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
      case Code::Execute: {
        std::string text = Text(*c.value);
        ParsedPtr p = Parse(text);
        if (p->kind == Parsed::Ddl) {
          FEngine.RunDdl(*p);
          break;
        }
        if (p->kind == Parsed::Control) {
          FEngine.RunControl(*p);
          break;
        }
        if (p->kind == Parsed::Query) {
          auto rows = OpenText(text, c.usings);
          if (c.into.empty()) break;
          if (!rows->Next()) Raise(1403);
          Store(*rows, c.into);
          break;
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
          break;
        }
        BindNames names;
        for (auto& b : binds) names.types.push_back(b.type);
        FCount = FEngine
                     .Run(FEngine.Translate(*p->change, names), names,
                          [&](const Translated::Param& x) { return binds[x.bind].value; })
                     .count;
        break;
      }
      case Code::Call:
        CallProcedure(*c.value);
        break;
      case Code::Raise: {
        static const std::map<std::string, int> known = {{"NO_DATA_FOUND", 1403},
                                                         {"TOO_MANY_ROWS", 1422},
                                                         {"DUP_VAL_ON_INDEX", 1},
                                                         {"ZERO_DIVIDE", 1476},
                                                         {"VALUE_ERROR", 6502}};
        if (c.name.empty()) {
          if (FErrors.empty()) Raise(6510);
          throw OraError(FErrors.back());
        }
        auto k = known.find(c.name);
        if (k != known.end()) Raise(k->second);
        throw UserException{c.name};
      }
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

 public:
  int FPosition = 0;

 private:
  Engine& FEngine;
  std::vector<BindValue>& FBinds;
  std::vector<std::shared_ptr<Rows>>& FResults;
  Frame* FFrame = nullptr;
  std::vector<OraError> FErrors;
  Datum FReturned;
  Type FReturnType, FType;
  int64_t FCount = 0;
  int FDepth = 0;
  mutable std::vector<std::shared_ptr<Variable>> FHold;
};

}  // namespace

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
  auto place = [&](int position) {
    const std::string& t = block.text;
    size_t at = std::min<size_t>(position, t.size());
    auto line = std::count(t.begin(), t.begin() + static_cast<long>(at), '\n') + 1;
    size_t start = at ? t.rfind('\n', at - 1) : std::string::npos;
    return std::make_pair(line, start == std::string::npos ? at + 1 : at - start);
  };
  try {
    i.RunBlock(*block.block);
    statement.Done();
  } catch (const OraError& e) {
    if (e.code == 1013 || e.code == 6550 || e.code == 3001) throw;
    auto [line, column] = place(e.position ? e.position : i.FPosition);
    // What a server finds while it compiles.
    if ((e.code >= 900 && e.code < 1000 && e.code != 911) || e.code == 1747 || e.code == 2289)
      throw OraError(
          6550,
          "line " + std::to_string(line) + ", column " + std::to_string(column) + ":\nPL/SQL: " + e.what(),
          e.position);
    std::string text = e.what();
    throw OraError(e.code, text.substr(text.find(": ") + 2) + "\nORA-06512: at line " + std::to_string(line),
                   e.position);
  } catch (const UserException&) {
    throw OraError(6510, "PL/SQL: unhandled user-defined exception");
  }
}

}  // namespace tervak::standin

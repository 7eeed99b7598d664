// PL/SQL: the packages that a server has, as far as clients call them.
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "server/logon.h"
#include "server/objects.h"
#include "server/plsql.h"

namespace tervak::standin {

Datum Interpreter::CallAny(const Expr& e, const Datum& any) {
  if (!any) return {};
  auto parts = Unpack(*any);
  if (e.name == "GETTYPENAME") return parts.at(0);
  if (e.name.compare(0, 6, "ACCESS") == 0)
    return parts.at(0) == AnyTypeName(e.name.substr(6)) ? parts.at(1) : Datum();
  Assign(*e.args.at(0), parts.at(1), TypeOfBind(e.args[0]->index));
  return Decimal(0).Wire();
}

// --- Alerts and pipes

bool Interpreter::Wait(int64_t seconds, const std::function<bool()>& take) {
  for (int64_t left = std::min<int64_t>(seconds, 600) * 500; !take(); --left) {
    if (FEngine.Interrupted()) Raise(1013);
    if (left <= 0) return false;
    usleep(2000);
  }
  return true;
}

Datum Interpreter::CallPipe(const Expr& e) {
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

bool Interpreter::CallEvents(const std::string& name, const Expr& e) {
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

// --- DBMS_DESCRIBE

void Interpreter::Describe(const Expr& e) {
  const std::string name = Text(*e.args[0]);
  const CataloguePtr catalogue = FEngine.database().Current();
  const auto [object, member] = FindSubprogram(*catalogue, name);
  std::vector<Subprogram> subprograms =
      object ? SubprogramsOf(*catalogue, *object) : std::vector<Subprogram>();
  std::erase_if(subprograms,
                [&, &only = member](const Subprogram& s) { return !only.empty() && s.header.name != only; });
  const std::vector<Argument> rows = ArgumentsOf(subprograms);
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

// The parts of a name such as SCOTT."My Package".P
static std::vector<std::string> NameParts(const std::string& name) {
  std::vector<std::string> parts(1);
  bool quoted = false;
  for (const char c : name)
    if (c == '"')
      quoted = !quoted;
    else if (c == '.' && !quoted)
      parts.emplace_back();
    else if (quoted || (c != ' ' && c != '\0'))
      parts.back() += quoted ? std::string(1, c) : Upper(std::string(1, c));
  return parts;
}

std::pair<ObjectPtr, std::string> Interpreter::FindSubprogram(const Catalogue& catalogue,
                                                              const std::string& name) const {
  std::vector<std::string> parts = NameParts(name);
  const std::string last = parts.back();
  parts.pop_back();
  const std::string owner = parts.size() > 1 ? parts[0] : "";
  if (ObjectPtr package = parts.empty() ? nullptr : catalogue.Find(owner, parts.back(), FEngine.schema);
      package && package->kind == "PACKAGE")
    return {package, last};
  ObjectPtr alone = catalogue.Find(parts.empty() ? "" : parts[0], last, FEngine.schema);
  return {alone && alone->kind != "PACKAGE" ? alone : nullptr, ""};
}

// name, context, schema out, part1 out, part2 out, dblink out, part1_type out, object_number out
void Interpreter::ResolveName(const Expr& e) {
  const auto [object, member] = FindSubprogram(*FEngine.database().Current(), Text(*e.args[0]));
  if (!object) throw OraError(6564, "object " + Text(*e.args[0]) + " does not exist");
  const bool packaged = !member.empty();
  const Datum texts[] = {object->owner, packaged ? Datum(object->name) : Datum(),
                         packaged ? member : object->name, Datum()};
  for (size_t i = 0; i < 4; ++i) Assign(*e.args[2 + i], texts[i], TextType(128));
  const int kind = packaged ? 9 : object->kind == "FUNCTION" ? 8 : 7;
  Assign(*e.args[6], Decimal(kind).Wire(), NumberType());
  Assign(*e.args[7], Decimal(object->id).Wire(), NumberType());
}

// --- Procedures

static void NeedArguments(const Expr& e, size_t least) {
  if (e.args.size() < least)
    throw OraError(6550, "PLS-00306: wrong number or types of arguments in call to '" + e.name + "'",
                   e.position);
}

void Interpreter::CallLobs(const std::string& name, const Expr& e) {
  auto lob = [&](size_t i) {
    Type t;
    Datum v = Evaluate(*e.args.at(i), &t);
    if (!v || !t.IsLob()) Raise(22275);
    return std::make_pair(*v, t.kind == Kind::Clob ? 2 : 1);
  };
  const auto needs = [&](size_t least) { NeedArguments(e, least); };
  Lobs& lobs = *FEngine.lobs;
  if (name == "TRIM") {
    needs(2);
    auto [id, unit] = lob(0);
    lobs.Trim(id, Integer(*e.args[1]) * unit);
    return;
  }
  if (name == "CREATETEMPORARY") {
    needs(1);
    Type t = e.args[0]->op == Expr::Bind ? TypeOfBind(e.args[0]->index) : Find(e.args[0]->name)->type;
    return Assign(*e.args[0], lobs.Create(t.kind, {}, true), t);
  }
  if (name == "FREETEMPORARY") return needs(1), lobs.Free(lob(0).first);
  if (name == "READ") {  // lob, amount in out, offset, buffer out
    needs(4);
    auto [id, unit] = lob(0);
    std::string data = lobs.Read(id, (Integer(*e.args[2]) - 1) * unit, Integer(*e.args[1]) * unit);
    if (data.empty()) Raise(1403);
    Assign(*e.args[1], Decimal(static_cast<int64_t>(data.size()) / unit).Wire(), NumberType());
    return unit == 2 ? Assign(*e.args[3], Utf8(data), TextType(32767))
                     : Assign(*e.args[3], data, TypeOf(Kind::Raw));
  }
  if (name == "WRITE" || name == "WRITEAPPEND") {  // lob, amount, [offset,] buffer
    bool append = name == "WRITEAPPEND";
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
  if (name == "APPEND") {
    needs(2);
    auto [id, unit] = lob(0);
    std::string other = lob(1).first;
    return lobs.Write(id, lobs.Size(id), lobs.Read(other, 0, lobs.Size(other)));
  }
  if (name == "OPEN" || name == "CLOSE") return (void)lob(0);
  throw OraError(904, "identifier '" + e.name + "' must be declared", e.position);
}

void Interpreter::CallProcedure(const Expr& e) {
  std::string name = (e.qualifier.empty() ? "" : e.qualifier + ".") + e.name;
  if (name.compare(0, 4, "SYS.") == 0) name.erase(0, 4);
  size_t n = e.args.size();
  const auto needs = [&](size_t least) { NeedArguments(e, least); };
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
  if (name == "DBMS_UTILITY.NAME_RESOLVE") return needs(8), ResolveName(e);
  if (name.starts_with("DBMS_LOB.")) return CallLobs(name.substr(9), e);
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

}  // namespace tervak::standin

// PL/SQL: the packages that a server has, as far as clients call them. Each procedure is a row of the table at the end.
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "server/catalogue/subprograms.h"
#include "server/plsql/interpreter.h"
#include "server/values/objects.h"

namespace tervak::standin {

// ---- ANYDATA

Type Interpreter::TypeOfAny(const std::string& method) {
  static const std::map<std::string, Kind> kKinds = {{"ACCESSNUMBER", Kind::Number},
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
                                                     {"ACCESSINTERVALDS", Kind::IntervalDs},
                                                     {"GETOBJECT", Kind::Number},
                                                     {"GETCOLLECTION", Kind::Number}};
  auto known = kKinds.find(method);
  return known == kKinds.end() ? TextType(4000) : TypeOf(known->second);
}

Datum Interpreter::CallAny(const Expr& e, const Datum& any) {
  if (!any) return {};
  const auto parts = Unpack(*any);
  if (e.name == "GETTYPENAME") return parts.at(0);
  if (e.name.starts_with("ACCESS"))
    return parts.at(0) == AnyTypeName(e.name.substr(6)) ? parts.at(1) : Datum();
  Assign(*e.args.at(0), {parts.at(1), TypeOfBind(e.args[0]->index)});
  return Decimal(0).Wire();
}

// ---- functions of DBMS_PIPE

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
  const std::string pipe = Upper(Text(*e.args.at(0)));
  if (e.name == "SEND_MESSAGE") {
    events.Send(pipe, std::exchange(FEngine.FPacked, {}));
    return Decimal(0).Wire();
  }
  if (e.name != "RECEIVE_MESSAGE") Undeclared(e.name);
  const bool received = Wait(e.args.size() > 1 ? Integer(*e.args[1]) : INT64_MAX, [&] {
    auto message = events.Receive(pipe);
    if (message) FEngine.FReceived.assign(message->begin(), message->end());
    return message.has_value();
  });
  return Decimal(received ? 0 : 1).Wire();
}

// ---- procedures

// One call of a procedure. In comments the parameters.
struct Interpreter::Packages {
  Interpreter& i;
  const Expr& e;
  Engine& engine = i.FEngine;

  struct Procedure {
    size_t least;  // arguments
    void (Packages::*run)();
  };
  static const std::map<std::string_view, Procedure>& Table();

  Typed Value(size_t n) { return i.Evaluate(*e.args[n]); }
  std::string Text(size_t n) { return i.Text(*e.args[n]); }
  int64_t Integer(size_t n) { return i.Integer(*e.args[n]); }
  void Put(size_t n, const Datum& value, const Type& type) { i.Assign(*e.args[n], {value, type}); }
  void Put(size_t n, int64_t value) { Put(n, Decimal(value).Wire(), NumberType()); }

  void Ignore() {}

  void RaiseApplicationError() {  // number, text
    const int64_t code = -Integer(0);
    if (code < 20000 || code > 20999)
      throw OraError(21000, "error number argument to raise_application_error of " + std::to_string(-code) +
                                " is out of range");
    throw OraError(static_cast<int>(code), Text(1));
  }

  // --- DBMS_OUTPUT
  void PutPart() { engine.outputLine += Text(0); }
  void NewLine() { engine.output.push_back(std::exchange(engine.outputLine, {})); }
  void PutLine() { PutPart(), NewLine(); }
  void ClearOutput() { engine.output.clear(); }
  void GetLine() {  // line out, status out
    const bool none = engine.output.empty();
    Put(0, none ? Datum() : Datum(engine.output.front()), TextType(32767));
    Put(1, none);
    if (!none) engine.output.erase(engine.output.begin());
  }

  // --- sessions
  void SetIdentifier() { engine.clientIdentifier = Text(0); }
  void SetModule() { engine.module = Text(0), engine.action = Text(1); }
  void SetAction() { engine.action = Text(0); }
  void Sleep() {
    const double seconds = Decimal::FromWire(Value(0).value.value()).Double();
    for (double left = seconds; left > 0; left -= 0.005) {
      if (engine.Interrupted()) Raise(1013);
      usleep(5000);
    }
  }
  void ReturnResult() {  // DBMS_SQL: a cursor for the client
    SlotPtr slot;
    i.FResults.push_back(*i.CursorOf(*e.args[0], &slot));
    slot->rows.reset();
  }

  // --- DBMS_ALERT
  void Register() { engine.database().FEvents.Register(&engine, Upper(Text(0))); }
  void Unregister() { engine.database().FEvents.Remove(&engine, Upper(Text(0))); }
  void Signal() { engine.FSignalled.push_back({Upper(Text(0)), Text(1)}); }
  void WaitAny() {  // name out, message out, status out, seconds
    std::optional<Alert> alert;
    i.Wait(Integer(3), [&] { return (alert = engine.database().FEvents.Take(&engine)).has_value(); });
    Put(0, alert ? Datum(alert->name) : Datum(), TextType(30));
    Put(1, alert ? Datum(alert->message) : Datum(), TextType(1800));
    Put(2, alert ? 0 : 1);
  }

  // --- DBMS_PIPE
  void Pack() {
    const Typed v = Value(0);
    const Kind kind = v.type.kind == Kind::Number || v.type.kind == Kind::Date ? v.type.kind : Kind::Varchar;
    if (v.value) engine.FPacked.push_back({kind, ConvertValue(*v.value, v.type.kind, kind, engine)});
  }
  void Unpack() {
    if (engine.FReceived.empty())
      throw OraError(6556, "the pipe is empty, cannot fulfill the unpack_message request");
    const PipeItem item = engine.FReceived.front();
    engine.FReceived.pop_front();
    Put(0, item.value, item.kind == Kind::Varchar ? TextType(4000) : TypeOf(item.kind));
  }

  // --- DBMS_LOB; offsets count from 1, in characters or bytes
  struct Lob {
    std::string id;
    int64_t unit;  // bytes
  };
  Lob LobOf(size_t n) {
    const Typed v = Value(n);
    if (!v.value || !v.type.IsLob()) Raise(22275);
    return {*v.value, v.type.kind == Kind::Clob ? 2 : 1};
  }
  // As much of a text or RAW as it is to write.
  std::string DataFor(const Lob& lob, size_t amount, size_t buffer) {
    const Typed v = Value(buffer);
    if (!v.value) Raise(6502);
    std::string data = ConvertValue(*v.value, v.type.kind, lob.unit == 2 ? Kind::Varchar : Kind::Raw, engine);
    if (lob.unit == 2) data = Utf16(data);
    data.resize(std::min<size_t>(data.size(), Integer(amount) * lob.unit));
    return data;
  }
  void CheckLob() { LobOf(0); }
  void TrimLob() {  // lob, length
    const Lob lob = LobOf(0);
    engine.lobs->Trim(lob.id, Integer(1) * lob.unit);
  }
  void CreateTemporary() {
    const Expr& target = *e.args[0];
    const Type t = target.op == Expr::Bind ? i.TypeOfBind(target.index) : i.Find(target.name)->type;
    Put(0, engine.lobs->Create(t.kind, {}, true), t);
  }
  void FreeTemporary() { engine.lobs->Free(LobOf(0).id); }
  void ReadLob() {  // lob, amount in out, offset, buffer out
    const Lob lob = LobOf(0);
    const std::string data = engine.lobs->Read(lob.id, (Integer(2) - 1) * lob.unit, Integer(1) * lob.unit);
    if (data.empty()) Raise(1403);
    Put(1, static_cast<int64_t>(data.size()) / lob.unit);
    lob.unit == 2 ? Put(3, Utf8(data), TextType(32767)) : Put(3, data, TypeOf(Kind::Raw));
  }
  void WriteLob() {  // lob, amount, offset, buffer
    const Lob lob = LobOf(0);
    const std::string data = DataFor(lob, 1, 3);
    engine.lobs->Write(lob.id, (Integer(2) - 1) * lob.unit, data);
  }
  void WriteAppend() {  // lob, amount, buffer
    const Lob lob = LobOf(0);
    const std::string data = DataFor(lob, 1, 2);
    engine.lobs->Write(lob.id, engine.lobs->Size(lob.id), data);
  }
  void AppendLob() {  // lob, lob
    const Lob lob = LobOf(0), other = LobOf(1);
    engine.lobs->Write(lob.id, engine.lobs->Size(lob.id),
                       engine.lobs->Read(other.id, 0, engine.lobs->Size(other.id)));
  }

  // --- names and parameters of stored subprograms
  std::pair<ObjectPtr, std::string> FindSubprogram(const std::string& name) const;
  struct Remote {
    std::vector<std::string> parts;  // of its name, two or three
    std::string link;
  };
  std::optional<Remote> FindRemote(const std::string& name) const;
  void ResolveName();
  void Describe();
};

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

// Of PROCEDURE or PACKAGE.PROCEDURE, with or without the owner: the subprogram, or the package and the member's name.
// Null when there is none.
std::pair<ObjectPtr, std::string> Interpreter::Packages::FindSubprogram(const std::string& name) const {
  const CataloguePtr catalogue = engine.database().Current();
  std::vector<std::string> parts = NameParts(name);
  const std::string last = parts.back();
  parts.pop_back();
  const std::string owner = parts.size() > 1 ? parts[0] : "";
  if (ObjectPtr package = parts.empty() ? nullptr : catalogue->Find(owner, parts.back(), engine.schema);
      package && package->kind == "PACKAGE")
    return {package, last};
  ObjectPtr alone = catalogue->Find(parts.empty() ? "" : parts[0], last, engine.schema);
  return {alone && alone->kind != "PACKAGE" ? alone : nullptr, ""};
}

// Of name@link, or by a synonym for such a name. Nothing when it is a name of this server.
std::optional<Interpreter::Packages::Remote> Interpreter::Packages::FindRemote(
    const std::string& name) const {
  const size_t at = name.find('@');
  std::vector<std::string> parts = NameParts(name.substr(0, at));
  if (at != std::string::npos) return Remote{parts, NameParts(name.substr(at + 1))[0]};
  const CataloguePtr catalogue = engine.database().Current();
  for (size_t i = 0; i < std::min<size_t>(parts.size(), 2); ++i) {
    const ObjectPtr synonym = catalogue->Exact(i ? parts[0] : engine.schema, parts[i]);
    if (!synonym || synonym->link.empty()) continue;
    parts[i] = synonym->targetName;
    parts.erase(parts.begin(), parts.begin() + static_cast<std::ptrdiff_t>(i));
    if (!synonym->targetOwner.empty()) parts.insert(parts.begin(), synonym->targetOwner);
    return Remote{parts, synonym->link};
  }
  return std::nullopt;
}

// DBMS_UTILITY.NAME_RESOLVE, of subprograms: name, context, schema out, part1 out, part2 out, dblink out, part1_type out,
// object_number out
void Interpreter::Packages::ResolveName() {
  if (auto remote = FindRemote(Text(0))) {  // only the server behind the link knows what the parts are
    remote->parts.insert(remote->parts.begin(), 3 - std::min<size_t>(remote->parts.size(), 3), "");
    for (size_t n = 0; n < 3; ++n)
      Put(2 + n, remote->parts[n].empty() ? Datum() : Datum(remote->parts[n]), TextType(128));
    return Put(5, remote->link, TextType(128));
  }
  const auto [object, member] = FindSubprogram(Text(0));
  if (!object) throw OraError(6564, "object " + Text(0) + " does not exist");
  const bool packaged = !member.empty();
  const Datum texts[] = {object->owner, packaged ? Datum(object->name) : Datum(),
                         packaged ? member : object->name, Datum()};
  for (size_t n = 0; n < 4; ++n) Put(2 + n, texts[n], TextType(128));
  Put(6, packaged ? 9 : object->kind == "FUNCTION" ? 8 : 7);
  Put(7, object->id);
}

// DBMS_DESCRIBE.DESCRIBE_PROCEDURE: name, two that are not used, and the parameters of the subprogram as twelve arrays.
void Interpreter::Packages::Describe() {
  const std::string name = Text(0);
  if (FindRemote(name)) throw OraError(20002, "ORU-10033: object " + name + " is remote, cannot describe");
  const CataloguePtr catalogue = engine.database().Current();
  const auto [object, member] = FindSubprogram(name);
  std::vector<Subprogram> subprograms =
      object ? SubprogramsOf(*catalogue, *object) : std::vector<Subprogram>();
  std::erase_if(subprograms,
                [&, &only = member](const Subprogram& s) { return !only.empty() && s.header.name != only; });
  const std::vector<Argument> rows = ArgumentsOf(subprograms);
  if (rows.empty()) throw OraError(4043, "object " + name + " does not exist");
  constexpr size_t kFirst = 3, kNames = 6, kEnd = 15;
  for (size_t column = kFirst; column < kEnd; ++column) {
    const Expr& target = *e.args[column];
    if (target.op != Expr::Bind) Raise(6502, e.position);
    BindValue& b = i.FBinds[target.index];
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
      b.items.push_back(column == kNames
                            ? i.ForBind(b, {p.name, TextType(128)})
                            : i.ForBind(b, {Decimal(numbers[column - kFirst]).Wire(), NumberType()}));
    }
    if (b.items.size() > b.capacity) Raise(6513);
  }
}

const std::map<std::string_view, Interpreter::Packages::Procedure>& Interpreter::Packages::Table() {
  using P = Packages;
  static const std::map<std::string_view, Procedure> table = {
      {"RAISE_APPLICATION_ERROR", {2, &P::RaiseApplicationError}},
      {"DBMS_OUTPUT.PUT_LINE", {1, &P::PutLine}},
      {"DBMS_OUTPUT.PUT", {1, &P::PutPart}},
      {"DBMS_OUTPUT.NEW_LINE", {0, &P::NewLine}},
      {"DBMS_OUTPUT.ENABLE", {0, &P::ClearOutput}},
      {"DBMS_OUTPUT.DISABLE", {0, &P::ClearOutput}},
      {"DBMS_OUTPUT.GET_LINE", {2, &P::GetLine}},
      {"DBMS_SESSION.SET_IDENTIFIER", {1, &P::SetIdentifier}},
      {"DBMS_SESSION.SLEEP", {1, &P::Sleep}},
      {"DBMS_LOCK.SLEEP", {1, &P::Sleep}},
      {"DBMS_APPLICATION_INFO.SET_MODULE", {2, &P::SetModule}},
      {"DBMS_APPLICATION_INFO.SET_ACTION", {1, &P::SetAction}},
      {"DBMS_APPLICATION_INFO.SET_CLIENT_INFO", {1, &P::Ignore}},
      {"DBMS_SQL.RETURN_RESULT", {1, &P::ReturnResult}},
      {"DBMS_ALERT.REGISTER", {1, &P::Register}},
      {"DBMS_ALERT.REMOVE", {1, &P::Unregister}},
      {"DBMS_ALERT.SIGNAL", {2, &P::Signal}},
      {"DBMS_ALERT.WAITANY", {4, &P::WaitAny}},
      {"DBMS_PIPE.PACK_MESSAGE", {1, &P::Pack}},
      {"DBMS_PIPE.UNPACK_MESSAGE", {1, &P::Unpack}},
      {"DBMS_DESCRIBE.DESCRIBE_PROCEDURE", {15, &P::Describe}},
      {"DBMS_UTILITY.NAME_RESOLVE", {8, &P::ResolveName}},
      {"DBMS_LOB.TRIM", {2, &P::TrimLob}},
      {"DBMS_LOB.CREATETEMPORARY", {1, &P::CreateTemporary}},
      {"DBMS_LOB.FREETEMPORARY", {1, &P::FreeTemporary}},
      {"DBMS_LOB.READ", {4, &P::ReadLob}},
      {"DBMS_LOB.WRITE", {4, &P::WriteLob}},
      {"DBMS_LOB.WRITEAPPEND", {3, &P::WriteAppend}},
      {"DBMS_LOB.APPEND", {2, &P::AppendLob}},
      {"DBMS_LOB.OPEN", {1, &P::CheckLob}},
      {"DBMS_LOB.CLOSE", {1, &P::CheckLob}}};
  return table;
}

void Interpreter::CallProcedure(const Expr& e) {
  std::string name = FullName(e);
  if (name.starts_with("SYS.")) name.erase(0, 4);
  auto known = Packages::Table().find(name);
  if (known != Packages::Table().end()) {
    if (e.args.size() < known->second.least) WrongArguments(e);
    Packages call{*this, e};
    return (call.*known->second.run)();
  }
  const SlotPtr t = Find(e.qualifier);
  if (t && t->type.kind == Kind::Table && e.name == "DELETE")
    return e.args.empty() ? t->items.clear() : (void)t->items.erase(Integer(*e.args[0]));
  if (t && t->type.kind == Kind::Table && e.name == "EXTEND") {
    auto& item = t->items[t->items.empty() ? 1 : t->items.rbegin()->first + 1] = std::make_shared<Slot>();
    item->type = t->element;
    return;
  }
  CallRoutine(e);
}

}  // namespace tervak::standin

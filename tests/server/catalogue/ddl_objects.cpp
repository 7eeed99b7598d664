// Types, views, indexes, sequences, synonyms, users and stored subprograms; comments and rights.
#include <algorithm>
#include <map>

#include "server/catalogue/ddl.h"
#include "server/translator/sql_text.h"

namespace tervak::standin {

// ---- types and views

void Ddl::CreateType() {
  auto t = Make("TYPE");
  if (!FParser.Accept("AS")) FParser.Accept("IS");
  const bool under = FParser.Accept("UNDER");
  if (under) {
    const int at = FParser.Peek().position;
    ObjectPtr super = Existing();
    if (super->kind != "TYPE" || super->limit >= 0) Raise(902, at);
    if (super->final) throw OraError(22371, "the type " + super->name + " is final", at);
    t->super = super->id;
    t->columns = super->columns;
  }
  if (under || FParser.Accept("OBJECT")) {
    FParser.Expect("(", 906);
    do {
      if (FParser.IsAny({"MEMBER", "STATIC"})) {
        const std::string rest = FParser.TextFrom(FParser.Peek().position);
        FParser.Take();
        FParser.FPlsql = true;
        FParser.ParseHead();
        FParser.FPlsql = false;
        t->text += rest.substr(0, rest.size() - FParser.TextFrom(FParser.Peek().position).size()) + ";";
        continue;
      }
      std::string name = FParser.Identifier(904);
      t->columns.push_back({name, ColumnType()});
    } while (FParser.Accept(","));
    FParser.Expect(")", 907);
    t->final = !FParser.Accept("NOT FINAL");
  } else {
    t->limit = 0;
    if (!FParser.Accept("TABLE")) {
      FParser.Expect("VARRAY");
      FParser.Expect("(", 906);
      t->limit = FParser.Integer();
      FParser.Expect(")", 907);
    }
    FParser.Expect("OF");
    t->columns.push_back({"ELEMENT", ColumnType()});
  }
  FParser.ExpectEnd();
  FNext->Put(t);
}

void Ddl::CreateView() {
  auto v = Make("VIEW");
  std::vector<std::string> names;
  if (FParser.Accept("(")) names = FParser.Names();
  FParser.Expect("AS");
  v->text = FParser.TextFrom(FParser.Peek().position);
  const size_t with = Upper(v->text).rfind("WITH READ ONLY");
  if (with != std::string::npos) v->text.resize(with);
  NoBinds none;
  v->columns = Translator(FNext, v->owner, none).Query(*Parser(v->text).ParseSelect()).columns;
  if (!names.empty() && names.size() != v->columns.size()) Raise(1730);
  for (size_t i = 0; i < names.size(); ++i) v->columns[i].name = names[i];
  FNext->Put(v);
}

// ---- indexes

template <bool unique>
void Ddl::CreateIndex() {
  auto i = Make("INDEX");
  i->unique = unique;
  FParser.Expect("ON");
  ObjectPtr t = Table();
  i->targetOwner = t->owner;
  i->targetName = t->name;
  FParser.Expect("(", 906);
  do {
    if (FParser.Is("(", 1))
      throw OraError(3001, "unimplemented feature: indexes on expressions", FParser.Peek().position);
    i->indexColumns.push_back(ExistingColumn(*t).name);
    if (!FParser.Accept("ASC")) FParser.Accept("DESC");
  } while (FParser.Accept(","));
  FParser.Expect(")", 907);
  CreateIndexStorage(*i);
  FNext->Put(i);
}
template void Ddl::CreateIndex<false>();
template void Ddl::CreateIndex<true>();

void Ddl::CreateIndexStorage(const Object& i) {
  std::string columns;
  for (auto& c : i.indexColumns) Append(columns, Quote(c));
  FEngine.Exec("CREATE " + std::string(i.unique ? "UNIQUE " : "") + "INDEX " + Quote("i:" + i.Table()) +
               " ON " + Quote(i.targetOwner + "." + i.targetName) + " (" + columns + ")");
}

void Ddl::DropIndex() {
  ObjectPtr i = Named("INDEX", 1418);
  FParser.ExpectEnd();
  FEngine.Exec("DROP INDEX " + Quote("i:" + i->Table()));
  FNext->Remove(*i);
}

// ---- sequences and synonyms

void Ddl::CreateSequence() {
  auto s = Make("SEQUENCE");
  int64_t start = 1, step = 1;
  auto number = [&] {
    const int sign = FParser.Accept("-") ? -1 : 1;
    return sign * atoll(FParser.Take().text.c_str());
  };
  while (!FParser.AtEnd()) {
    if (FParser.Accept("START WITH"))
      start = number();
    else if (FParser.Accept("INCREMENT BY"))
      step = number();
    else if (FParser.Is(";"))
      FParser.Fail(911);
    else
      FParser.Take();
  }
  FEngine.database().SetSequence(s->Table(), start, step);
  FNext->Put(s);
}

void Ddl::CreateSynonym() { FinishSynonym(Make("SYNONYM")); }

void Ddl::CreatePublicSynonym() {
  auto s = NewObject("PUBLIC", FParser.Identifier(), "SYNONYM");
  if (!FReplace && FNext->Exact(s->owner, s->name)) Raise(955);
  FinishSynonym(s);
}

void Ddl::FinishSynonym(const std::shared_ptr<Object>& s) {
  FParser.Expect("FOR");
  From f = FParser.ParseTableName();
  s->targetOwner = f.schema.empty() && f.link.empty() ? FEngine.schema : f.schema;
  s->targetName = f.name;
  s->link = f.link;
  FNext->Put(s);
}

void Ddl::DropPublicSynonym() {
  ObjectPtr s = FNext->Exact("PUBLIC", FParser.Identifier());
  if (!s) throw OraError(1432, "public synonym to be dropped does not exist");
  FNext->Remove(*s);
}

// ---- users

void Ddl::SetPassword(const std::string& user) {
  FParser.Expect("IDENTIFIED BY", 922);
  const Token password = FParser.Take();
  std::lock_guard lock(FEngine.database().FUsersLock);
  FEngine.database().FUsers[user] =
      password.kind == Token::Name ? FParser.TextSince(password.position) : password.text;
}

void Ddl::CreateUser() {
  const std::string name = FParser.Identifier();
  if (std::count(FNext->users.begin(), FNext->users.end(), name))
    throw OraError(1920, "user name '" + name + "' conflicts with another user or role name");
  SetPassword(name);
  FNext->users.push_back(name);
}

void Ddl::AlterUser() { SetPassword(FParser.Identifier()); }

void Ddl::DropUser() {
  const std::string name = FParser.Identifier();
  if (!std::erase(FNext->users, name)) throw OraError(1918, "user '" + name + "' does not exist");
  std::lock_guard lock(FEngine.database().FUsersLock);
  FEngine.database().FUsers.erase(name);
}

// ---- stored subprograms, and what else is only a row of the catalogue

void Ddl::CreateSource() {
  if (FVerb.text == "PACKAGE" && FParser.Is("BODY"))
    throw OraError(3001, "unimplemented feature: package bodies", FVerb.position);
  auto p = Make(FVerb.text);
  p->text = FParser.TextFrom(FVerb.position);
  FNext->Put(p);
}

void Ddl::DropObject() {
  static const std::map<std::string, int> kMissing = {{"VIEW", 942}, {"SEQUENCE", 2289}, {"SYNONYM", 1434}};
  auto missing = kMissing.find(FVerb.text);
  ObjectPtr o = Named(FVerb.text, missing == kMissing.end() ? 4043 : missing->second);
  FParser.Accept("FORCE");
  FParser.ExpectEnd();
  for (auto& [id, other] : FNext->byId)
    if (other->super == o->id || other->rowType == o->id ||
        std::any_of(other->columns.begin(), other->columns.end(),
                    [&](auto& c) { return c.type.object == o->id; }))
      throw OraError(2303, "cannot drop or replace a type with type or table dependents");
  FNext->Remove(*o);
}

void Ddl::Comment() {
  const bool column = FParser.Accept("COLUMN");
  if (!column) FParser.Expect("TABLE");
  std::vector<std::string> path = {FParser.Identifier()};
  while (FParser.Accept(".")) path.push_back(FParser.Identifier());
  std::string name;
  if (column && path.size() > 1) name = path.back(), path.pop_back();
  ObjectPtr o = FNext->Find(path.size() > 1 ? path[0] : "", path.back(), FEngine.schema);
  if (!o) Raise(942);
  if (column && !o->Find(name)) RaiseNamed(904, Quote(name));
  FParser.Expect("IS");
  auto changed = std::make_shared<Object>(*o);
  (column ? changed->columnComments[name] : changed->comment) = FParser.Take().text;
  FNext->Put(changed);
}

// Everybody may do everything here; what is named must exist.
void Ddl::Grant() {
  while (!FParser.AtEnd() && !FParser.IsAny({"ON", "TO", "FROM"})) FParser.Take();
  if (FParser.Accept("ON")) Existing();
  if (FParser.AtEnd()) FParser.Fail(905);
}

}  // namespace tervak::standin

#include "server/catalogue/ddl.h"

#include <algorithm>
#include <set>

#include "server/catalogue/dictionary.h"
#include "server/translator/sql_text.h"

namespace tervak::standin {

void Ddl::Choose(std::span<const Choice> choices, int error) {
  FVerb = FParser.Peek();
  for (auto& c : choices)
    if (FParser.Accept(c.words)) return (this->*c.run)();
  FParser.Fail(error);
}

void Ddl::Run() {
  static constexpr Choice kStatements[] = {
      {"CREATE", &Ddl::Create},     {"DROP", &Ddl::Drop},           {"ALTER", &Ddl::Alter},
      {"TRUNCATE", &Ddl::Truncate}, {"RENAME", &Ddl::RenameObject}, {"COMMENT ON", &Ddl::Comment},
      {"GRANT", &Ddl::Grant},       {"REVOKE", &Ddl::Grant},        {"ANALYZE TABLE", &Ddl::Analyze}};
  Choose(kStatements, 900);
}

void Ddl::Create() {
  static constexpr Choice kObjects[] = {{"TABLE", &Ddl::CreateTable},
                                        {"GLOBAL TEMPORARY TABLE", &Ddl::CreateTable},
                                        {"TYPE", &Ddl::CreateType},
                                        {"VIEW", &Ddl::CreateView},
                                        {"INDEX", &Ddl::CreateIndex<false>},
                                        {"BITMAP INDEX", &Ddl::CreateIndex<false>},
                                        {"UNIQUE INDEX", &Ddl::CreateIndex<true>},
                                        {"SEQUENCE", &Ddl::CreateSequence},
                                        {"SYNONYM", &Ddl::CreateSynonym},
                                        {"PUBLIC SYNONYM", &Ddl::CreatePublicSynonym},
                                        {"USER", &Ddl::CreateUser},
                                        {"PROCEDURE", &Ddl::CreateSource},
                                        {"FUNCTION", &Ddl::CreateSource},
                                        {"PACKAGE", &Ddl::CreateSource}};
  FReplace = FParser.Accept("OR REPLACE");
  FParser.Accept("FORCE");
  Choose(kObjects, 901);
}

void Ddl::Drop() {
  static constexpr Choice kObjects[] = {
      {"TABLE", &Ddl::DropTable},     {"INDEX", &Ddl::DropIndex},
      {"USER", &Ddl::DropUser},       {"PUBLIC SYNONYM", &Ddl::DropPublicSynonym},
      {"VIEW", &Ddl::DropObject},     {"SEQUENCE", &Ddl::DropObject},
      {"SYNONYM", &Ddl::DropObject},  {"PROCEDURE", &Ddl::DropObject},
      {"FUNCTION", &Ddl::DropObject}, {"PACKAGE", &Ddl::DropObject},
      {"TYPE", &Ddl::DropObject}};
  Choose(kObjects, 950);
}

void Ddl::Alter() {
  static constexpr Choice kObjects[] = {
      {"TABLE", &Ddl::AlterTable},   {"USER", &Ddl::AlterUser},    {"SEQUENCE", &Ddl::AlterNothing},
      {"INDEX", &Ddl::AlterNothing}, {"PROCEDURE", &Ddl::Compile}, {"FUNCTION", &Ddl::Compile},
      {"PACKAGE", &Ddl::Compile},    {"VIEW", &Ddl::Compile},      {"TRIGGER", &Ddl::Compile}};
  Choose(kObjects, 940);
}

// ---- objects by their names

ObjectPtr Ddl::Existing() {
  From f = FParser.ParseTableName();
  ObjectPtr o = FNext->Find(f.schema, f.name, FEngine.schema);
  if (!o) Raise(942, f.position);
  return o;
}

ObjectPtr Ddl::Table() {
  const int at = FParser.Peek().position;
  ObjectPtr o = Existing();
  if (o->kind != "TABLE" || o->owner == "SYS") Raise(942, at);
  return o;
}

ObjectPtr Ddl::Named(const std::string& kind, int error) {
  From f = FParser.ParseTableName();
  ObjectPtr o = FNext->Exact(f.schema.empty() ? FEngine.schema : f.schema, f.name);
  if (o && o->kind == kind) return o;
  if (error == 4043) throw OraError(4043, "object " + f.name + " does not exist");
  Raise(error, f.position);
}

std::shared_ptr<Object> Ddl::NewObject(const std::string& owner, const std::string& name,
                                       const std::string& kind) {
  auto o = std::make_shared<Object>();
  o->owner = owner;
  o->name = name;
  o->kind = kind;
  o->created = o->changed = Moment::Now();
  o->id = ++FEngine.database().FNextId;
  return o;
}

std::shared_ptr<Object> Ddl::Make(const std::string& kind) {
  From f = FParser.ParseTableName();
  auto o = NewObject(f.schema.empty() ? FEngine.schema : f.schema, f.name, kind);
  if (!std::count(FNext->users.begin(), FNext->users.end(), o->owner))
    throw OraError(1918, "user '" + o->owner + "' does not exist");
  if (ObjectPtr old = FNext->Exact(o->owner, o->name)) {
    if (!FReplace || old->kind != kind) Raise(955, f.position);
    o->created = old->created;
  }
  return o;
}

const Column& Ddl::ExistingColumn(const Object& table) {
  const int at = FParser.Peek().position;
  const std::string name = FParser.Identifier();
  const Column* c = table.Find(name);
  if (!c) throw OraError(904, Quote(name) + ": invalid identifier", at);
  return *c;
}

void Ddl::Items(const std::function<void()>& item) {
  const bool several = FParser.Accept("(");
  do item();
  while (several && FParser.Accept(","));
  if (several) FParser.Expect(")", 907);
}

// ---- the engine's part

void Engine::RunDdl(const Parsed& statement) {
  // These leave the catalogue as it is.
  static const std::set<std::string> kWithoutTrace = {"TRUNCATE", "GRANT", "REVOKE", "ANALYZE"};
  std::lock_guard lock(FDatabase->FDdl);
  Commit();
  ReadAhead();
  struct WithoutKeys {  // tables are dropped and made again
    Engine& engine;
    explicit WithoutKeys(Engine& e) : engine(e) { engine.Exec("PRAGMA foreign_keys=OFF"); }
    ~WithoutKeys() { sqlite3_exec(engine.FDb, "PRAGMA foreign_keys=ON", nullptr, nullptr, nullptr); }
  } keys(*this);
  Begin();
  try {
    Ddl ddl(*this, statement.text);
    ddl.Run();
    std::shared_ptr<Catalogue> next = ddl.FinishedCatalogue();
    const bool changed = !kWithoutTrace.count(statement.word);
    if (changed) FillDictionary(FDb, *next, FDatabase->FOptions);
    Commit();
    if (changed) FDatabase->Publish(next);
  } catch (...) {
    Rollback();
    throw;
  }
}

}  // namespace tervak::standin

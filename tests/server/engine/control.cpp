// Statements that are no queries, changes or definitions: transactions, locks, session settings.
#include <algorithm>

#include "server/engine/engine.h"
#include "server/engine/explain.h"
#include "server/language/parser.h"
#include "server/values/formats.h"

namespace tervak::standin {

void Engine::RunControl(const Parsed& statement) {
  Parser p(statement.text);
  std::string savepoint;
  if (p.Accept("COMMIT")) {
    p.Accept("WORK");
    p.ExpectEnd();
    return Commit();
  }
  if (p.Accept("ROLLBACK")) {
    p.Accept("WORK");
    if (p.Accept("TO")) p.Accept("SAVEPOINT"), savepoint = p.Identifier();
    p.ExpectEnd();
    return savepoint.empty() ? Rollback() : RollbackTo(savepoint);
  }
  if (p.Accept("SAVEPOINT")) {
    savepoint = p.Identifier();
    p.ExpectEnd();
    return Savepoint(savepoint);
  }
  if (p.Accept("SET")) {
    if (p.Accept("ROLE")) return;
    p.Expect("TRANSACTION", 922);
    if (p.AtEnd()) p.Fail(900);
    return;
  }
  if (p.Accept("LOCK")) {
    p.Expect("TABLE");
    From t = p.ParseTableName();
    if (!FDatabase->Current()->Find(t.schema, t.name, schema)) Raise(942, t.position);
    return Begin();
  }
  if (p.Accept("EXPLAIN")) return ExplainPlan(*this, p);
  p.Expect("ALTER SESSION", 900);
  p.Expect("SET", 922);
  AlterSession(p);
}

void Engine::AlterSession(Parser& p) {
  if (p.AtEnd()) p.Fail(2248);
  while (!p.AtEnd()) {
    const int at = p.Peek().position;
    const std::string name = p.Identifier(2248);
    p.Expect("=", 927);
    const Token value = p.Take();
    if (value.kind == Token::End) Raise(2248, at);
    const bool ignored =
        name == "OPTIMIZER_MODE" || name == "SQL_TRACE" || name == "ISOLATION_LEVEL" || name == "EVENTS";
    if (name == "CURRENT_SCHEMA")
      SetSchema(value.text);
    else if (nls.count(name))
      SetNls(name, value.text);
    else if (!ignored)
      Raise(2248, at);
    while (ignored && !p.AtEnd() && p.Peek(1).text != "=") p.Take();
    FSessionChanges.push_back(name);
  }
}

void Engine::SetSchema(const std::string& name) {
  auto& users = FDatabase->Current()->users;
  if (std::find(users.begin(), users.end(), name) == users.end()) Raise(1435);
  schema = name;
}

void Engine::SetNls(const std::string& name, const std::string& value) {
  if (name.ends_with("_FORMAT")) FormatMoment(Moment::Now(), value);  // raises for a bad model
  const bool place = name == "NLS_TERRITORY" || name == "NLS_LANGUAGE";
  nls[name] = place ? Upper(value) : value;
  if (name == "NLS_LANGUAGE") nls["NLS_DATE_LANGUAGE"] = nls[name];
}

}  // namespace tervak::standin

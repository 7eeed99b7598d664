// Transactions and savepoints of a session.
#include <algorithm>

#include "server/engine/engine.h"
#include "server/translator/sql_text.h"

namespace tervak::standin {

void Engine::Begin() {
  if (!sqlite3_get_autocommit(FDb)) return;
  ReadAhead();
  Exec("BEGIN IMMEDIATE");
  for (const std::string& name : FSavepoints) Exec("SAVEPOINT " + Quote(name));
  FEarlySavepoints = FSavepoints.size();
  NeedTransactionId();
}
void Engine::Commit() {
  ++FTransactions;
  transactionId.clear();
  FSavepoints.clear();
  if (!sqlite3_get_autocommit(FDb)) Exec("COMMIT");
  for (auto& alert : FSignalled) FDatabase->FEvents.Signal(alert);
  FSignalled.clear();
}
void Engine::Rollback() {
  ++FTransactions;
  FSignalled.clear();
  Undo();
}
void Engine::Undo() {
  transactionId.clear();
  FSavepoints.clear();
  if (sqlite3_get_autocommit(FDb)) return;
  ReadAhead();
  Exec("ROLLBACK");
}
void Engine::Savepoint(const std::string& name) {
  if (InTransaction())
    Exec("SAVEPOINT " + Quote(name));  // else the first change makes it; this one locks nothing
  FSavepoints.push_back(name);
}
void Engine::RollbackTo(const std::string& name) {
  if (std::find(FSavepoints.begin(), FSavepoints.end(), name) == FSavepoints.end())
    throw OraError(1086, "savepoint '" + name + "' never established in this session or is invalid");
  while (FSavepoints.back() != name) FSavepoints.pop_back();
  if (!InTransaction()) return;
  ReadAhead();
  // SQLite's own keeps the locks.
  Exec(FSavepoints.size() <= FEarlySavepoints ? "ROLLBACK" : "ROLLBACK TO " + Quote(name));
}

void Engine::Step(const std::string& sql) {
  sqlite3_stmt* s = Prepare(sql);
  const int rc = sqlite3_step(s);
  Release(s);
  if (rc != SQLITE_DONE) Fail();
}

Engine::Statement::Statement(Engine& engine)
    : FEngine(engine),
      FInside(engine.InTransaction()),
      FTransaction(engine.FTransactions),
      FSavepoints(engine.FSavepoints.size()),
      FSignals(engine.FSignalled.size()) {
  if (FInside) engine.Step("SAVEPOINT \"$statement\"");
}

void Engine::Statement::Done() {
  FDone = true;
  // Savepoints that the statement made stand behind it, and would go with it.
  if (FInside && Same() && FEngine.FSavepoints.size() == FSavepoints) FEngine.Step("RELEASE \"$statement\"");
}

Engine::Statement::~Statement() {
  if (FDone || !Same()) return;
  FEngine.FSignalled.resize(FSignals);
  try {
    if (!FInside) {  // not Rollback: to a block around this statement, no transaction has ended
      std::vector<std::string> savepoints(std::move(FEngine.FSavepoints));
      FEngine.Undo();
      savepoints.resize(FSavepoints);
      FEngine.FSavepoints = std::move(savepoints);
      return;
    }
    FEngine.ReadAhead();
    FEngine.Step("ROLLBACK TO \"$statement\"");
    FEngine.Step("RELEASE \"$statement\"");
    FEngine.FSavepoints.resize(FSavepoints);
  } catch (const OraError&) {  // the transaction is gone already
  }
}

}  // namespace tervak::standin

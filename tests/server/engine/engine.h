// Executing SQL for one session, without a wire. The database is shared, each session has an SQLite connection.
//
// engine.cpp runs queries and changes; transactions.cpp, control.cpp, sqlite_errors.cpp and catalogue/ddl.cpp do the rest.
#pragma once

#include <sqlite3.h>

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "server/engine/database.h"
#include "server/engine/result_rows.h"
#include "server/language/statement.h"
#include "server/translator/translator.h"

namespace tervak::standin {

struct Change {
  int64_t count = 0;
  std::string rowid;                         // of the last row, as text; empty when none
  std::vector<Column> columns;               // RETURNING
  std::vector<std::vector<Datum>> returned;  // one entry a row
};

// Names without PL/SQL: binds by place.
struct BindNames : Names {
  std::vector<Type> types;
  Type TypeOfBind(int index) const override {
    if (index < 0 || index >= static_cast<int>(types.size())) Raise(1008);
    return types[index];
  }
};
using ValueOf = std::function<Datum(const Translated::Param&)>;

class Parser;

class Engine final : public Context {
 public:
  Engine(std::shared_ptr<Database> database, const std::string& user, std::function<bool()> interrupted);
  ~Engine() override;

  Translated Translate(const Select& select, const Names& names);
  Translated Translate(const Dml& change, const Names& names);
  std::unique_ptr<Rows> Open(const Translated& query, const Names& names, const ValueOf& value);
  Change Run(const Translated& change, const Names& names, const ValueOf& value);
  Typed Evaluate(const Expr& e, const Names& names, const ValueOf& value);
  void RunDdl(const Parsed& statement);
  void RunControl(const Parsed& statement);  // COMMIT, ROLLBACK, SAVEPOINT, ALTER SESSION ...

  void Begin();  // a transaction, when none is open
  void Commit();
  void Rollback();
  void Savepoint(const std::string& name);
  void RollbackTo(const std::string& name);
  // What a statement did is undone unless it says that it is done; what it committed stays.
  class Statement {
   public:
    explicit Statement(Engine& engine);
    ~Statement();
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;
    void Done();

   private:
    bool Same() const { return FEngine.FTransactions == FTransaction; }
    Engine& FEngine;
    const bool FInside;  // a transaction that was open before
    const int FTransaction;
    const size_t FSavepoints, FSignals;
    bool FDone = false;
  };
  bool InTransaction() const { return !sqlite3_get_autocommit(FDb); }

  int64_t Sequence(const std::string& name, bool next) override;
  Datum CallStored(const std::string& owner, const std::string& name,
                   const std::vector<Typed>& args) override;
  std::string KeepLobs(std::string_view object, int type) override;
  Database& database() { return *FDatabase; }
  sqlite3* Connection() { return FDb; }
  void Exec(const std::string& sql);
  [[noreturn]] void Fail(const Object* table = nullptr);  // SQLite's error as the server's
  bool Interrupted() const { return FInterrupted && FInterrupted(); }
  std::vector<std::string> FSessionChanges;  // NLS settings changed by the last call
  std::vector<Alert> FSignalled;             // alerts that go out with the commit
  std::vector<PipeItem> FPacked;             // the message that is being put together
  std::deque<PipeItem> FReceived;            // what is left of the last one

 private:
  friend class Rows;
  sqlite3_stmt* Prepare(const std::string& sql);
  void Release(sqlite3_stmt* statement);
  void BindParams(sqlite3_stmt* statement, const Translated& t, const Names& names, const ValueOf& value);
  void ReadAhead();
  void Step(const std::string& sql);
  void Undo();  // what the open transaction did
  void AlterSession(Parser& settings);
  void SetSchema(const std::string& name);
  void SetNls(const std::string& name, const std::string& value);

  std::shared_ptr<Database> FDatabase;
  sqlite3* FDb;
  std::function<bool()> FInterrupted;
  int FCalls = 0;        // of stored functions by queries that run; these must not write
  bool FNoWait = false;  // the statement that begins does not wait for locks
  std::vector<Rows*> FOpen;
  std::map<std::string, int64_t> FCurrent;  // sequences
  std::vector<std::string> FSavepoints;
  size_t FEarlySavepoints = 0;  // so many of them stand in front of all changes
  int FTransactions = 0;        // that have ended
  std::multimap<std::string, sqlite3_stmt*> FCache;
  std::unique_ptr<Lobs> FLobs;
};

// A database with SYS's objects, and SCOTT.MANY_ROWS when the options ask for it.
std::shared_ptr<Database> MakeDatabase(const StandInServer::Options& options);

void MakeLobTables(Engine& engine);
std::unique_ptr<Lobs> MakeLobs(sqlite3* db);

// Runs a PL/SQL block. `binds` come in with the client's values and go out with the block's.
struct BindValue {
  Type type;
  Datum value;
  bool array = false;
  size_t capacity = 0;
  std::vector<Datum> items;
  std::shared_ptr<Rows> cursor;
  bool changed = false;
};
void RunBlock(Engine& engine, const Parsed& block, std::vector<BindValue>& binds,
              std::vector<std::shared_ptr<Rows>>& implicitResults);

}  // namespace tervak::standin

// Executing SQL for one session, without a wire. The database is shared, each session has an SQLite
// connection.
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

#include "server/catalogue.h"
#include "server/events.h"
#include "server/functions.h"
#include "server/parser.h"
#include "server/server.h"
#include "server/syntax.h"
#include "server/translator.h"

namespace tervak::standin {

using Datum = std::optional<std::string>;

// The tables live in a file in memory (/dev/shm) that is gone with this object.
class Database {
 public:
  explicit Database(const StandInServer::Options& options);
  ~Database();
  sqlite3* Open(Context* context);
  CataloguePtr Current() const;
  void Publish(std::shared_ptr<Catalogue> next);
  int64_t Sequence(const std::string& name, bool next, std::map<std::string, int64_t>& current);
  void SetSequence(const std::string& name, int64_t start, int64_t increment);

  const StandInServer::Options FOptions;
  std::recursive_mutex FDdl;  // one DDL statement at a time
  std::atomic<int> FNextId{70000};
  std::atomic<int64_t> FCalls{0};  // of all sessions
  Events FEvents;
  std::mutex FUsersLock;
  std::map<std::string, std::string> FUsers;

 private:
  std::string FFolder;
  mutable std::mutex FLock;
  CataloguePtr FCatalogue;
  struct Counter {
    int64_t next, step;
  };
  std::map<std::string, Counter> FSequences;
};

struct Parsed {
  enum Kind { Query, Change, Block, Ddl, Control } kind = Control;
  std::string text;
  std::string word;  // first word
  SelectPtr query;
  std::shared_ptr<Dml> change;
  CodePtr block;
  std::vector<std::string> binds;  // one for each value that the client sends or gets
  std::vector<int> returned;       // those that RETURNING fills
  int type = 0;                    // as the end of a call reports it
};
using ParsedPtr = std::shared_ptr<const Parsed>;
ParsedPtr Parse(const std::string& text);

class Engine;

// The rows of a query. Before the session writes, open ones are read ahead, so that they keep what they saw.
class Rows {
 public:
  Rows(Engine& engine, sqlite3_stmt* statement, std::vector<Column> columns);
  Rows(Engine& engine, std::vector<Column> columns, std::deque<std::vector<Datum>> rows);
  ~Rows();
  bool Next();  // raises what the server would raise
  bool Null(int column) const;
  std::string_view Bytes(int column) const;
  Datum Value(int column) const { return Null(column) ? Datum() : Datum(std::string(Bytes(column))); }
  void ReadAhead();
  const std::vector<Column> columns;
  int64_t fetched = 0;

 private:
  Engine& FEngine;
  sqlite3_stmt* FStatement;
  bool FBuffered = false;
  bool FStarted = false;
  std::deque<std::vector<Datum>> FAhead;
  std::vector<Datum> FRow;
};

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

class Engine final : public Context {
 public:
  Engine(std::shared_ptr<Database> database, const std::string& user, std::function<bool()> interrupted);
  ~Engine() override;

  Translated Translate(const Select& select, const Names& names);
  Translated Translate(const Dml& change, const Names& names);
  std::unique_ptr<Rows> Open(const Translated& query, const Names& names, const ValueOf& value);
  Change Run(const Translated& change, const Names& names, const ValueOf& value);
  Datum Evaluate(const Expr& e, const Names& names, const ValueOf& value, Type* type = nullptr);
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
    const size_t FSavepoints;
    bool FDone = false;
  };
  bool InTransaction() const { return !sqlite3_get_autocommit(FDb); }

  int64_t Sequence(const std::string& name, bool next) override;
  Database& database() { return *FDatabase; }
  void Exec(const std::string& sql);
  void Build(Catalogue& catalogue);  // an empty database: SYS's objects and the generated table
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
  void Explain(Parser& statement);

  std::shared_ptr<Database> FDatabase;
  sqlite3* FDb;
  std::function<bool()> FInterrupted;
  bool FNoWait = false;  // the statement that begins does not wait for locks
  std::vector<Rows*> FOpen;
  std::map<std::string, int64_t> FCurrent;  // sequences
  std::vector<std::string> FSavepoints;
  int FTransactions = 0;  // that have ended
  std::multimap<std::string, sqlite3_stmt*> FCache;
  std::unique_ptr<Lobs> FLobs;
};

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

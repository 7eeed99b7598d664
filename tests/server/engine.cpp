#include "server/engine.h"
#include "server/sql_text.h"
#include "server/parser.h"

#include <dirent.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "server/ages.h"
#include "server/formats.h"

namespace tervak::standin {

// ---- Database

Database::Database(const StandInServer::Options& options) : FOptions(OfAge(options)), FUsers(options.users) {
  std::string folder = access("/dev/shm", W_OK) == 0 ? "/dev/shm" : "/tmp";
  folder += "/tervak-server-XXXXXX";
  if (!mkdtemp(folder.data())) throw std::runtime_error("no room for the server's tables: " + folder);
  FFolder = folder;
  auto c = std::make_shared<Catalogue>();
  for (auto& [user, password] : options.users) c->users.push_back(user);
  FCatalogue = c;
}

Database::~Database() {
  if (DIR* d = opendir(FFolder.c_str())) {
    while (dirent* e = readdir(d))
      if (e->d_name[0] != '.') unlink((FFolder + "/" + e->d_name).c_str());
    closedir(d);
  }
  rmdir(FFolder.c_str());
}

sqlite3* Database::Open(Context* context) {
  sqlite3* db = nullptr;
  if (sqlite3_open_v2((FFolder + "/tables").c_str(), &db,
                      SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr) != SQLITE_OK)
    throw std::runtime_error("cannot open the server's tables");
  sqlite3_exec(db,
               "PRAGMA journal_mode=WAL; PRAGMA synchronous=OFF; PRAGMA foreign_keys=ON; PRAGMA "
               "case_sensitive_like=ON;"
               "PRAGMA legacy_alter_table=ON; PRAGMA temp_store=MEMORY; PRAGMA cache_size=-32000",
               nullptr, nullptr, nullptr);
  RegisterFunctions(db, context);
  return db;
}

CataloguePtr Database::Current() const {
  std::lock_guard lock(FLock);
  return FCatalogue;
}
void Database::Publish(std::shared_ptr<Catalogue> next) {
  std::lock_guard lock(FLock);
  next->version = FCatalogue->version + 1;
  FCatalogue = std::move(next);
}
int64_t Database::Sequence(const std::string& name, bool next, std::map<std::string, int64_t>& current) {
  if (!next) {
    auto found = current.find(name);
    if (found == current.end())
      throw OraError(8002, "sequence " + name + ".CURRVAL is not yet defined in this session");
    return found->second;
  }
  std::lock_guard lock(FLock);
  auto found = FSequences.find(name);
  if (found == FSequences.end()) Raise(2289);
  int64_t value = found->second.next;
  found->second.next += found->second.step;
  return current[name] = value;
}
void Database::SetSequence(const std::string& name, int64_t start, int64_t increment) {
  std::lock_guard lock(FLock);
  FSequences[name] = {start, increment};
}

// ---- parsing

ParsedPtr Parse(const std::string& text) {
  auto p = std::make_shared<Parsed>();
  p->text = text;
  Parser parser(text);
  if (parser.AtEnd()) Raise(900);
  p->word = parser.Peek().text;
  const std::string& w = p->word;
  struct {
    const char* word;
    int type;
  } const types[] = {{"SELECT", 3},  {"WITH", 3},   {"INSERT", 2},   {"UPDATE", 6},    {"DELETE", 7},
                     {"MERGE", 189}, {"BEGIN", 47}, {"DECLARE", 47}, {"CALL", 170},    {"CREATE", 1},
                     {"DROP", 12},   {"ALTER", 15}, {"COMMIT", 44},  {"ROLLBACK", 45}, {"EXPLAIN", 50}};
  for (auto& t : types)
    if (w == t.word) p->type = t.type;
  if (w == "SELECT" || w == "WITH" || w == "(") {
    p->kind = Parsed::Query;
    p->type = 3;
    p->query = parser.ParseSelect();
    parser.ExpectEnd();
    if (!p->query->into.empty()) throw OraError(905, "missing keyword");
  } else if (w == "INSERT" || w == "UPDATE" || w == "DELETE" || w == "MERGE") {
    p->kind = Parsed::Change;
    p->change = parser.ParseDml();
    parser.ExpectEnd();
    for (auto& e : p->change->into) {
      if (e->op != Expr::Bind) Raise(904, e->position);
      p->returned.push_back(e->index);
    }
  } else if (w == "BEGIN" || w == "DECLARE" || w == "CALL" || w == "<<") {
    p->kind = Parsed::Block;
    parser.FPlsql = true;
    auto refuse = [&](int position, const std::string& why) {
      auto at = static_cast<size_t>(position);
      size_t line = std::count(text.begin(), text.begin() + position, '\n') + 1,
             start = at ? text.rfind('\n', at - 1) : std::string::npos;
      size_t column = start == std::string::npos ? at + 1 : at - start;
      throw OraError(6550,
                     "line " + std::to_string(line) + ", column " + std::to_string(column) + ":\n" + why,
                     position);
    };
    try {
      if (w == "CALL") {
        // CALL f(...) [INTO :x]
        parser.Take();
        auto block = std::make_shared<Code>();
        block->kind = Code::Block;
        auto call = std::make_shared<Code>();
        call->kind = Code::Call;
        call->value = parser.ParseExpr();
        if (parser.Accept("INTO")) call->kind = Code::Assign, call->target = parser.ParseExpr();
        block->body.push_back(call);
        p->block = block;
      } else {
        p->block = parser.ParseBlock();
      }
      if (!parser.AtEnd()) parser.Fail(900);
    } catch (const OraError& e) {
      if (e.code == 3001) throw;
      std::string symbol = parser.AtEnd() ? "end-of-file" : parser.Peek().text;
      refuse(parser.Peek().position, "PLS-00103: Encountered the symbol \"" + symbol + "\"");
    }
  } else if (w == "COMMIT" || w == "ROLLBACK" || w == "SAVEPOINT" || w == "SET" || w == "LOCK" ||
             w == "EXPLAIN" || parser.Is("ALTER SESSION")) {
    p->kind = Parsed::Control;
  } else if (w == "CREATE" || w == "DROP" || w == "ALTER" || w == "TRUNCATE" || w == "COMMENT" ||
             w == "GRANT" || w == "REVOKE" || w == "RENAME" || w == "ANALYZE") {
    p->kind = Parsed::Ddl;
  } else {
    Raise(900);
  }
  if (p->kind != Parsed::Ddl && p->kind != Parsed::Control) p->binds = parser.FBinds;
  return p;
}

// ---- Rows

Rows::Rows(Engine& engine, sqlite3_stmt* statement, std::vector<Column> c)
    : columns(std::move(c)), FEngine(engine), FStatement(statement) {
  engine.FOpen.push_back(this);
}
Rows::Rows(Engine& engine, std::vector<Column> c, std::deque<std::vector<Datum>> rows)
    : columns(std::move(c)), FEngine(engine), FStatement(nullptr), FBuffered(true), FAhead(std::move(rows)) {}

Rows::~Rows() {
  if (FStatement) FEngine.Release(FStatement);
  auto& open = FEngine.FOpen;
  open.erase(std::remove(open.begin(), open.end(), this), open.end());
}

bool Rows::Next() {
  FStarted = true;
  if (FBuffered) {
    if (FAhead.empty()) return false;
    FRow = std::move(FAhead.front());
    FAhead.pop_front();
    ++fetched;
    return true;
  }
  if (!FStatement) return false;
  int rc = sqlite3_step(FStatement);
  if (rc == SQLITE_ROW) {
    ++fetched;
    return true;
  }
  if (rc != SQLITE_DONE) {
    std::string keep = sqlite3_errmsg(sqlite3_db_handle(FStatement));
    FEngine.Fail();
  }
  FEngine.Release(FStatement);
  FStatement = nullptr;
  return false;
}

void Rows::ReadAhead() {
  if (FBuffered || !FStatement) return;
  std::vector<Datum> current;
  if (FStarted)
    for (size_t i = 0; i < columns.size(); ++i) current.push_back(Value(static_cast<int>(i)));
  std::deque<std::vector<Datum>> ahead;
  while (sqlite3_step(FStatement) == SQLITE_ROW) {
    std::vector<Datum> row;
    for (size_t i = 0; i < columns.size(); ++i) row.push_back(Value(static_cast<int>(i)));
    ahead.push_back(std::move(row));
  }
  FEngine.Release(FStatement);
  FStatement = nullptr;
  FBuffered = true;
  FAhead = std::move(ahead);
  FRow = std::move(current);
}

bool Rows::Null(int column) const {
  return FBuffered ? !FRow[column] : sqlite3_column_type(FStatement, column) == SQLITE_NULL;
}
std::string_view Rows::Bytes(int column) const {
  if (FBuffered) return FRow[column] ? std::string_view(*FRow[column]) : std::string_view();
  const void* p = sqlite3_column_blob(FStatement, column);
  return {static_cast<const char*>(p), static_cast<size_t>(sqlite3_column_bytes(FStatement, column))};
}

// ---- Engine

Engine::Engine(std::shared_ptr<Database> database, const std::string& u, std::function<bool()> interrupted)
    : FDatabase(std::move(database)), FInterrupted(std::move(interrupted)) {
  user = schema = u;
  nls = {{"NLS_LANGUAGE", "AMERICAN"},
         {"NLS_TERRITORY", "AMERICA"},
         {"NLS_CURRENCY", "$"},
         {"NLS_ISO_CURRENCY", "AMERICA"},
         {"NLS_NUMERIC_CHARACTERS", ".,"},
         {"NLS_CALENDAR", "GREGORIAN"},
         {"NLS_DATE_FORMAT", "DD-MON-RR"},
         {"NLS_DATE_LANGUAGE", "AMERICAN"},
         {"NLS_SORT", "BINARY"},
         {"NLS_TIME_FORMAT", "HH.MI.SSXFF AM"},
         {"NLS_TIMESTAMP_FORMAT", "DD-MON-RR HH.MI.SSXFF AM"},
         {"NLS_TIME_TZ_FORMAT", "HH.MI.SSXFF AM TZR"},
         {"NLS_TIMESTAMP_TZ_FORMAT", "DD-MON-RR HH.MI.SSXFF AM TZR"},
         {"NLS_DUAL_CURRENCY", "$"},
         {"NLS_COMP", "BINARY"},
         {"NLS_LENGTH_SEMANTICS", "CHAR"},
         {"NLS_NCHAR_CONV_EXCP", "FALSE"},
         {"TIME_ZONE", "+00:00"}};
  FDb = FDatabase->Open(this);
  FLobs = MakeLobs(FDb);
  lobs = FLobs.get();
  if (FInterrupted) {
    sqlite3_progress_handler(
        FDb, 20000, [](void* e) { return static_cast<Engine*>(e)->Interrupted() ? 1 : 0; }, this);
    sqlite3_busy_handler(
        FDb,
        [](void* e, int tries) {
          usleep(2000);
          const auto* engine = static_cast<Engine*>(e);
          return !engine->FNoWait && !engine->Interrupted() && tries < 5000 ? 1 : 0;
        },
        this);
  } else {
    sqlite3_busy_timeout(FDb, 10000);
  }
}

Engine::~Engine() {
  FDatabase->FEvents.Remove(this, "");
  for (auto& [sql, s] : FCache) sqlite3_finalize(s);
  FLobs.reset();
  sqlite3_close_v2(FDb);
}

int64_t Engine::Sequence(const std::string& name, bool next) {
  return FDatabase->Sequence(name, next, FCurrent);
}

void Engine::Fail(const Object* table) {
  std::string m = sqlite3_errmsg(FDb);
  int code = sqlite3_errcode(FDb) & 0xff;
  if (code == SQLITE_INTERRUPT) Raise(1013);
  if (code == SQLITE_BUSY || code == SQLITE_LOCKED) Raise(Interrupted() ? 1013 : FNoWait ? 54 : 30006);
  if (m.compare(0, 4, "ORA-") == 0)
    throw OraError(atoi(m.c_str() + 4), m.substr(std::min(m.size(), m.find(": ") + 2)));
  if (code == SQLITE_CONSTRAINT) {
    std::string what = m.substr(std::min(m.size(), m.find("failed") + 6));
    what.erase(0, std::min(what.size(), size_t{2}));
    if (m.compare(0, 8, "NOT NULL") == 0) {
      std::string name = "\"";
      for (char c : what) name += c == '.' ? "\".\"" : std::string(1, c);
      throw OraError(1400, "cannot insert NULL into (" + name + "\")");
    }
    if (m.compare(0, 5, "CHECK") == 0) throw OraError(2290, "check constraint (" + what + ") violated");
    std::string name = what;
    CataloguePtr c = FDatabase->Current();
    if (m.compare(0, 6, "UNIQUE") == 0) {
      // "OWNER.TABLE.COLUMN, OWNER.TABLE.COLUMN"
      std::vector<std::string> columns;
      std::string owner, tableName;
      for (size_t at = 0; at < what.size();) {
        size_t end = std::min(what.find(", ", at), what.size());
        std::string one = what.substr(at, end - at);
        size_t a = one.find('.'), b = one.find('.', a + 1);
        if (b != std::string::npos)
          owner = one.substr(0, a), tableName = one.substr(a + 1, b - a - 1),
          columns.push_back(one.substr(b + 1));
        at = end + 2;
      }
      if (ObjectPtr o = c->Exact(owner, tableName))
        for (auto& k : o->constraints)
          if ((k.type == 'P' || k.type == 'U') && k.columns == columns) name = owner + "." + k.name;
      for (auto& [key, o] : c->objects)
        if (o->kind == "INDEX" && o->unique && o->targetOwner == owner && o->targetName == tableName &&
            o->indexColumns == columns && name == what)
          name = o->owner + "." + o->name;
      throw OraError(1, "unique constraint (" + name + ") violated");
    }
    if (m.compare(0, 7, "FOREIGN") == 0) {
      bool child = table && std::any_of(table->constraints.begin(), table->constraints.end(),
                                        [](auto& k) { return k.type == 'R'; });
      if (child)
        for (auto& k : table->constraints)
          if (k.type == 'R')
            throw OraError(2291, "integrity constraint (" + table->owner + "." + k.name +
                                     ") violated - parent key not found");
      for (auto& [key, o] : c->objects)
        for (auto& k : o->constraints)
          if (table && k.type == 'R' && k.refOwner == table->owner && k.refTable == table->name)
            throw OraError(
                2292, "integrity constraint (" + o->owner + "." + k.name + ") violated - child record found");
      Raise(2291);
    }
  }
  throw OraError(600, "internal error code, arguments: [" + m + "]");
}

void Engine::Exec(const std::string& sql) {
  if (sqlite3_exec(FDb, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) Fail();
}

sqlite3_stmt* Engine::Prepare(const std::string& sql) {
  auto found = FCache.find(sql);
  if (found != FCache.end()) {
    sqlite3_stmt* s = found->second;
    FCache.erase(found);
    return s;
  }
  sqlite3_stmt* s = nullptr;
  if (sqlite3_prepare_v2(FDb, sql.c_str(), static_cast<int>(sql.size()), &s, nullptr) != SQLITE_OK) Fail();
  return s;
}

void Engine::Release(sqlite3_stmt* s) {
  sqlite3_reset(s);
  sqlite3_clear_bindings(s);
  if (FCache.size() > 60) {
    sqlite3_finalize(FCache.begin()->second);
    FCache.erase(FCache.begin());
  }
  FCache.emplace(sqlite3_sql(s), s);
}

Translated Engine::Translate(const Select& select, const Names& names) {
  return Translator(FDatabase->Current(), schema, names).Query(select);
}
Translated Engine::Translate(const Dml& change, const Names& names) {
  return Translator(FDatabase->Current(), schema, names).Change(change);
}

void Engine::BindParams(sqlite3_stmt* s, const Translated& t, const Names& names, const ValueOf& value) {
  int n = sqlite3_bind_parameter_count(s);
  for (int i = 0; i < n && i < static_cast<int>(t.params.size()); ++i) {
    const Translated::Param& p = t.params[i];
    Datum v = value(p);
    Type type;
    if (p.bind >= 0)
      type = names.TypeOfBind(p.bind);
    else if (p.call)
      names.TypeOfFunction(*p.call, type);
    else
      names.TypeOfVariable(p.variable, type);
    if (!v || (type.IsText() && v->empty()))
      sqlite3_bind_null(s, i + 1);
    else if (type.kind == Kind::Boolean)
      sqlite3_bind_int(s, i + 1, (*v)[0] == '1');
    else if (type.IsText() || type.kind == Kind::Null)
      sqlite3_bind_text64(s, i + 1, v->data(), v->size(), SQLITE_TRANSIENT, SQLITE_UTF8);
    else
      sqlite3_bind_blob64(s, i + 1, v->data(), v->size(), SQLITE_TRANSIENT);
  }
}

void Engine::ReadAhead() {
  for (Rows* r : std::vector<Rows*>(FOpen)) r->ReadAhead();
}

std::unique_ptr<Rows> Engine::Open(const Translated& query, const Names& names, const ValueOf& value) {
  if (query.forUpdate) {
    struct Wait {
      bool& flag;
      ~Wait() { flag = false; }
    } wait{FNoWait};
    FNoWait = query.noWait;
    Begin();
  }
  sqlite3_stmt* s = Prepare(query.sql);
  try {
    BindParams(s, query, names, value);
  } catch (...) {
    Release(s);
    throw;
  }
  return std::make_unique<Rows>(*this, s, query.columns);
}

Change Engine::Run(const Translated& change, const Names& names, const ValueOf& value) {
  Begin();
  ReadAhead();
  Statement statement(*this);
  Change result;
  result.columns = change.returnsRowid ? std::vector<Column>() : change.columns;
  int64_t lastRow = -1;
  for (const std::string* sql : {&change.sql, &change.second}) {
    if (sql->empty()) continue;
    sqlite3_stmt* s = Prepare(*sql);
    struct Guard {
      Engine* e;
      sqlite3_stmt* s;
      ~Guard() { e->Release(s); }
    } guard{this, s};
    BindParams(s, change, names, value);
    int rc;
    int64_t rows = 0;
    while ((rc = sqlite3_step(s)) == SQLITE_ROW) {
      ++rows;
      if (change.returnsRowid) {
        lastRow = sqlite3_column_int64(s, 0);
        continue;
      }
      std::vector<Datum> row;
      for (size_t i = 0; i < change.columns.size(); ++i) {
        int c = static_cast<int>(i);
        if (sqlite3_column_type(s, c) == SQLITE_NULL)
          row.emplace_back();
        else
          row.emplace_back(
              std::string(static_cast<const char*>(sqlite3_column_blob(s, c)), sqlite3_column_bytes(s, c)));
      }
      result.returned.push_back(std::move(row));
    }
    if (rc != SQLITE_DONE) Fail(change.table.get());
    result.count += change.returnsRowid || !change.columns.empty() ? rows : sqlite3_changes64(FDb);
  }
  statement.Done();
  if (lastRow >= 0 && change.table) result.rowid = RowidText(change.table->id, lastRow);
  return result;
}

Datum Engine::Evaluate(const Expr& e, const Names& names, const ValueOf& value, Type* type) {
  Translated t = Translator(FDatabase->Current(), schema, names).Value(e);
  if (type) *type = t.columns[0].type;
  auto rows = Open(t, names, value);
  return rows->Next() ? rows->Value(0) : Datum();
}

// ---- transactions

void Engine::Begin() {
  if (!sqlite3_get_autocommit(FDb)) return;
  ReadAhead();
  Exec("BEGIN IMMEDIATE");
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
  transactionId.clear();
  FSavepoints.clear();
  if (sqlite3_get_autocommit(FDb)) return;
  ReadAhead();
  Exec("ROLLBACK");
}
void Engine::Savepoint(const std::string& name) {
  Begin();
  Exec("SAVEPOINT " + Quote(name));
  FSavepoints.push_back(name);
}
void Engine::RollbackTo(const std::string& name) {
  if (std::find(FSavepoints.begin(), FSavepoints.end(), name) == FSavepoints.end())
    throw OraError(1086, "savepoint '" + name + "' never established in this session or is invalid");
  ReadAhead();
  Exec("ROLLBACK TO " + Quote(name));
  while (FSavepoints.back() != name) FSavepoints.pop_back();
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
      FSavepoints(engine.FSavepoints.size()) {
  if (FInside) engine.Step("SAVEPOINT \"$statement\"");
}

void Engine::Statement::Done() {
  FDone = true;
  // Savepoints that the statement made stand behind it, and would go with it.
  if (FInside && Same() && FEngine.FSavepoints.size() == FSavepoints) FEngine.Step("RELEASE \"$statement\"");
}

Engine::Statement::~Statement() {
  if (FDone || !Same()) return;
  try {
    if (!FInside) {
      FEngine.Rollback();
      return;
    }
    FEngine.ReadAhead();
    FEngine.Step("ROLLBACK TO \"$statement\"");
    FEngine.Step("RELEASE \"$statement\"");
    FEngine.FSavepoints.resize(FSavepoints);
  } catch (const OraError&) {  // the transaction is gone already
  }
}

// EXPLAIN PLAN [SET STATEMENT_ID = '...'] [INTO table] FOR statement: a row for the statement and one for each table
// of a query. Placeholders in it need no values.
void Engine::Explain(Parser& p) {
  p.Expect("PLAN", 905);
  std::string id, table = "PLAN_TABLE";
  if (p.Accept("SET")) {
    p.Expect("STATEMENT_ID", 905);
    p.Expect("=", 905);
    id = p.Take().text;
  }
  if (p.Accept("INTO")) {
    From into = p.ParseTableName();
    table = (into.schema.empty() ? "" : Quote(into.schema) + ".") + Quote(into.name);
  }
  p.Expect("FOR", 905);
  const int start = p.Peek().position;
  ParsedPtr statement;
  BindNames names;
  try {
    statement = Parse(p.TextFrom(start));
    names.types.resize(statement->binds.size(), TextType(4000));
    if (statement->kind == Parsed::Query)
      Translate(*statement->query, names);
    else if (statement->kind == Parsed::Change)
      Translate(*statement->change, names);
    else
      throw OraError(905, "missing keyword");
  } catch (const OraError& e) {
    std::string text = e.what();
    throw OraError(e.code, e.Text(), e.position + start);
  }
  int line = 0;
  auto row = [&](const std::string& operation, const std::string& options, const std::string& object) {
    ParsedPtr insert =
        Parse("insert into " + table +
              " (statement_id, timestamp, operation, options, object_name, id, parent_id, position) "
              "values (" +
              QuoteText(id) + ", sysdate, " + QuoteText(operation) + ", " + QuoteText(options) + ", " +
              QuoteText(object) + ", " + std::to_string(line) + ", " + (line ? "0" : "null") + ", " +
              std::to_string(std::max(line, 1)) + ")");
    BindNames none;
    Run(Translate(*insert->change, none), none, [](const Translated::Param&) { return Datum(); });
    ++line;
  };
  row(statement->word + " STATEMENT", "", "");
  if (statement->query)
    for (auto& from : statement->query->from)
      if (!from.name.empty()) row("TABLE ACCESS", "FULL", from.name);
}

void Engine::RunControl(const Parsed& statement) {
  Parser p(statement.text);
  if (p.Accept("COMMIT")) {
    p.Accept("WORK");
    p.ExpectEnd();
    return Commit();
  }
  if (p.Accept("ROLLBACK")) {
    p.Accept("WORK");
    if (p.Accept("TO")) {
      p.Accept("SAVEPOINT");
      std::string name = p.Identifier();
      p.ExpectEnd();
      return RollbackTo(name);
    }
    p.ExpectEnd();
    return Rollback();
  }
  if (p.Accept("SAVEPOINT")) {
    std::string name = p.Identifier();
    p.ExpectEnd();
    return Savepoint(name);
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
  if (p.Accept("EXPLAIN")) return Explain(p);
  p.Expect("ALTER SESSION", 900);
  p.Expect("SET", 922);
  if (p.AtEnd()) p.Fail(2248);
  while (!p.AtEnd()) {
    int at = p.Peek().position;
    std::string name = p.Identifier(2248);
    p.Expect("=", 927);
    Token value = p.Take();
    if (value.kind == Token::End) Raise(2248, at);
    if (name == "CURRENT_SCHEMA") {
      auto& users = FDatabase->Current()->users;
      if (std::find(users.begin(), users.end(), value.text) == users.end()) Raise(1435);
      schema = value.text;
    } else if (name == "OPTIMIZER_MODE" || name == "SQL_TRACE" || name == "ISOLATION_LEVEL" ||
               name == "EVENTS") {
      while (!p.AtEnd() && p.Peek(1).text != "=") p.Take();
    } else if (nls.count(name)) {
      if (name.find("_FORMAT") != std::string::npos)
        FormatMoment(Moment::Now(), value.text);  // raises for a bad model
      nls[name] = value.text;
      if (name == "NLS_TERRITORY" || name == "NLS_LANGUAGE") nls[name] = Upper(value.text);
      if (name == "NLS_LANGUAGE") nls["NLS_DATE_LANGUAGE"] = nls[name];
    } else {
      throw OraError(2248, "invalid option for ALTER SESSION", at);
    }
    FSessionChanges.push_back(name);
  }
}

}  // namespace tervak::standin

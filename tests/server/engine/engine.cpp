#include "server/engine/engine.h"

#include <unistd.h>

#include <algorithm>

#include "server/values/rowid.h"

namespace tervak::standin {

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
  if (FCalls) Raise(14551);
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
  ReadAhead();
  Statement statement(*this);  // comes first, so that the transaction ends with it when it fails
  Begin();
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

Typed Engine::Evaluate(const Expr& e, const Names& names, const ValueOf& value) {
  Translated t = Translator(FDatabase->Current(), schema, names).Value(e);
  auto rows = Open(t, names, value);
  return {rows->Next() ? rows->Value(0) : Datum(), t.columns[0].type};
}

}  // namespace tervak::standin

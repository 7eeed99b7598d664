#include "server/engine/result_rows.h"

#include <algorithm>

#include "server/engine/engine.h"

namespace tervak::standin {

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

}  // namespace tervak::standin

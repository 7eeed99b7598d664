// The rows that a query gives.
#pragma once

#include <sqlite3.h>

#include <deque>
#include <string>
#include <vector>

#include "server/catalogue/catalogue.h"

namespace tervak::standin {

class Engine;

// Before the session writes, open ones are read ahead, so that they keep what they saw.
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

}  // namespace tervak::standin

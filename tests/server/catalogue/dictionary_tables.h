// The tables behind the ALL_ views and their like: for each its columns, and what writes its rows.
#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include "server/catalogue/catalogue.h"
#include "server/server.h"

namespace tervak::standin {

// A value as SQLite takes it.
struct Cell {
  std::string text;
  bool null = true;
  bool blob = false;
  Cell() = default;
  Cell(const std::string& t) : text(t), null(t.empty()) {}               // NOLINT: cells convert
  Cell(const char* t) : Cell(std::string(t)) {}                          // NOLINT
  Cell(int64_t n) : text(Decimal(n).Wire()), null(false), blob(true) {}  // NOLINT
  Cell(int n) : Cell(static_cast<int64_t>(n)) {}                         // NOLINT
  Cell(const Moment& m) : text(m.Date()), null(false), blob(true) {}     // NOLINT
  static Cell Raw(const std::string& bytes) {
    Cell c(bytes);
    c.blob = true;
    return c;
  }
};

class CellWriter {
 public:
  virtual ~CellWriter() = default;
  virtual void Row(std::initializer_list<Cell> cells) = 0;
};

struct DictionaryTable {
  const char* name;
  const char*
      columns;  // NAME and a letter: v text of 128, t text of 4000, 1 of 1, n number, d date, l LONG, r RAW
  // None: its rows do not follow from the catalogue.
  void (*fill)(const Catalogue& catalogue, const StandInServer::Options& options, CellWriter& rows) = nullptr;

  std::vector<Column> Columns() const;
};
std::span<const DictionaryTable> DictionaryTables();

}  // namespace tervak::standin

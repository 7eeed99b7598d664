// generated_rows(n): rows of eight columns out of nothing, to try how fast they travel.
#include <charconv>
#include <cstdint>
#include <iterator>

#include "server/functions/functions.h"

namespace tervak::standin {

namespace {

struct RowsCursor {
  sqlite3_vtab_cursor base;
  int64_t row, most;
};
struct RowsTable {
  sqlite3_vtab base;
  int64_t most;
};

void PutNumber(sqlite3_context* c, uint64_t v, int hundredths = 0) {
  // Fast road to the wire form of v + hundredths / 100.
  char b[12];
  uint8_t digits[11];
  int n = 0;
  for (uint64_t r = v; r; r /= 100) digits[n++] = static_cast<uint8_t>(r % 100);
  if (n == 0 && hundredths == 0) return sqlite3_result_blob(c, "\x80", 1, SQLITE_TRANSIENT);
  b[0] = static_cast<char>(0xc0 + n);
  int size = 1;
  for (int i = n; i-- > 0;) b[size++] = static_cast<char>(digits[i] + 1);
  if (hundredths) b[size++] = static_cast<char>(hundredths + 1);
  while (size > 1 && b[size - 1] == 1) --size;
  sqlite3_result_blob(c, b, size, SQLITE_TRANSIENT);
}

int RowsConnect(sqlite3* db, void*, int argc, const char* const* argv, sqlite3_vtab** out, char**) {
  auto* t = new RowsTable{};
  t->most = argc > 3 ? atoll(argv[3]) : 0;
  *out = &t->base;
  return sqlite3_declare_vtab(db, "CREATE TABLE x(ID,NAME,CODE,AMOUNT,CREATED,NOTE,RATIO,DATA,most HIDDEN)");
}
int RowsDisconnect(sqlite3_vtab* t) {
  delete reinterpret_cast<RowsTable*>(t);
  return SQLITE_OK;
}
int RowsBest(sqlite3_vtab*, sqlite3_index_info* info) {
  for (int i = 0; i < info->nConstraint; ++i)
    if (info->aConstraint[i].iColumn == 8 && info->aConstraint[i].usable &&
        info->aConstraint[i].op == SQLITE_INDEX_CONSTRAINT_EQ) {
      info->aConstraintUsage[i].argvIndex = 1;
      info->aConstraintUsage[i].omit = 1;
      info->idxNum = 1;
    }
  info->estimatedCost = 1e6;
  return SQLITE_OK;
}
int RowsOpen(sqlite3_vtab*, sqlite3_vtab_cursor** out) {
  *out = &(new RowsCursor{})->base;
  return SQLITE_OK;
}
int RowsClose(sqlite3_vtab_cursor* c) {
  delete reinterpret_cast<RowsCursor*>(c);
  return SQLITE_OK;
}
int RowsFilter(sqlite3_vtab_cursor* cur, int index, const char*, int, sqlite3_value** v) {
  auto* c = reinterpret_cast<RowsCursor*>(cur);
  c->row = 1;
  c->most = index ? sqlite3_value_int64(v[0]) : reinterpret_cast<RowsTable*>(cur->pVtab)->most;
  return SQLITE_OK;
}
int RowsNext(sqlite3_vtab_cursor* c) {
  ++reinterpret_cast<RowsCursor*>(c)->row;
  return SQLITE_OK;
}
int RowsEof(sqlite3_vtab_cursor* cur) {
  auto* c = reinterpret_cast<RowsCursor*>(cur);
  return c->row > c->most;
}
int RowsId(sqlite3_vtab_cursor* c, sqlite3_int64* id) {
  *id = reinterpret_cast<RowsCursor*>(c)->row;
  return SQLITE_OK;
}
// ---- the columns, each out of the row's number

void PutName(sqlite3_context* c, int64_t row) {
  static const char* const names[] = {"Anders", "Beatrix",   "Chloé", "Dmitri",
                                      "Émile",  "Françoise", "Gül",   "Håkon"};
  sqlite3_result_text(c, names[row & 7], -1, SQLITE_STATIC);
}

void PutCode(sqlite3_context* c, int64_t row) {
  char text[8];
  auto v = static_cast<uint32_t>(row * 2654435761u);
  for (char& letter : text) letter = static_cast<char>('A' + (v & 15)), v >>= 4;
  sqlite3_result_text(c, text, sizeof text, SQLITE_TRANSIENT);
}

void PutCreated(sqlite3_context* c, int64_t row) {
  const char date[7] = {120,
                        static_cast<char>(100 + row % 30),
                        static_cast<char>(row % 12 + 1),
                        static_cast<char>(row % 28 + 1),
                        static_cast<char>(row % 24 + 1),
                        static_cast<char>(row % 60 + 1),
                        1};
  sqlite3_result_blob(c, date, sizeof date, SQLITE_TRANSIENT);
}

void PutNote(sqlite3_context* c, int64_t row) {
  if (row % 5 == 0) return;  // null
  char text[40] = "a note on row ";
  const char* end = std::to_chars(text + 14, std::end(text), row).ptr;
  sqlite3_result_text(c, text, static_cast<int>(end - text), SQLITE_TRANSIENT);
}

void PutData(sqlite3_context* c, int64_t row) {
  const uint64_t v = row * 0x9e3779b97f4a7c15ull;
  sqlite3_result_blob(c, &v, sizeof v, SQLITE_TRANSIENT);
}

constexpr void (*kColumns[])(sqlite3_context*, int64_t) = {
    [](sqlite3_context* c, int64_t row) { PutNumber(c, row); },
    PutName,
    PutCode,
    [](sqlite3_context* c, int64_t row) { PutNumber(c, row * 37 % 1000000, static_cast<int>(row % 100)); },
    PutCreated,
    PutNote,
    [](sqlite3_context* c, int64_t row) { PutNumber(c, row % 10, static_cast<int>(row * 7 % 100)); },
    PutData};

int RowsColumn(sqlite3_vtab_cursor* cursor, sqlite3_context* c, int column) {
  if (column < static_cast<int>(std::size(kColumns)))
    kColumns[column](c, reinterpret_cast<RowsCursor*>(cursor)->row);
  return SQLITE_OK;
}

const sqlite3_module kRowsModule = [] {
  sqlite3_module m{};
  m.xCreate = RowsConnect;
  m.xConnect = RowsConnect;
  m.xBestIndex = RowsBest;
  m.xDisconnect = RowsDisconnect;
  m.xDestroy = RowsDisconnect;
  m.xOpen = RowsOpen;
  m.xClose = RowsClose;
  m.xFilter = RowsFilter;
  m.xNext = RowsNext;
  m.xEof = RowsEof;
  m.xColumn = RowsColumn;
  m.xRowid = RowsId;
  return m;
}();

}  // namespace

void RegisterGeneratedRows(sqlite3* db) {
  sqlite3_create_module(db, "generated_rows", &kRowsModule, nullptr);
}

}  // namespace tervak::standin

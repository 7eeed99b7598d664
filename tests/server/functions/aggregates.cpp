// SUM and its like over exact numbers, and LISTAGG.
#include <algorithm>
#include <cmath>
#include <deque>

#include "server/functions/functions.h"

namespace tervak::standin {

namespace {

// SUM, AVG, STDDEV, VARIANCE, MEDIAN: also over windows, so that values can be taken back.
struct Sums {
  Decimal sum, squares;
  int64_t count = 0;
  std::vector<Decimal>* all = nullptr;
};
enum Aggregate { kSum, kAvg, kStddev, kVariance, kMedian };

Sums* State(sqlite3_context* c, bool make) {
  return static_cast<Sums*>(sqlite3_aggregate_context(c, make ? sizeof(Sums) : 0));
}

template <Aggregate A, int Sign>
void Step(sqlite3_context* c, int, sqlite3_value** v) {
  if (sqlite3_value_type(v[0]) == SQLITE_NULL) return;
  Sums* s = State(c, true);
  Decimal d = Decimal::FromWire(
      {static_cast<const char*>(sqlite3_value_blob(v[0])), static_cast<size_t>(sqlite3_value_bytes(v[0]))});
  s->count += Sign;
  s->sum = Sign > 0 ? s->sum + d : s->sum - d;
  if (A == kStddev || A == kVariance) s->squares = Sign > 0 ? s->squares + d * d : s->squares - d * d;
  if (A == kMedian) {
    if (!s->all) s->all = new std::vector<Decimal>;
    s->all->push_back(d);
  }
}
template <Aggregate A>
void Result(sqlite3_context* c) {
  Sums* s = State(c, false);
  if (!s || s->count == 0) return sqlite3_result_null(c);
  Decimal out, n(s->count);
  if (A == kSum) out = s->sum;
  if (A == kAvg) out = s->sum / n;
  if (A == kStddev || A == kVariance) {
    out = s->count < 2 ? Decimal() : (s->squares - s->sum * s->sum / n) / Decimal(s->count - 1);
    if (A == kStddev) out = Decimal::FromDouble(std::sqrt(out.Double()));
  }
  if (A == kMedian) {
    auto& all = *s->all;
    std::sort(all.begin(), all.end(), [](auto& a, auto& b) { return Compare(a, b) < 0; });
    size_t m = all.size() / 2;
    out = all.size() % 2 ? all[m] : (all[m - 1] + all[m]) / Decimal(2);
  }
  try {
    std::string wire = out.Wire();
    sqlite3_result_blob(c, wire.data(), static_cast<int>(wire.size()), SQLITE_TRANSIENT);
  } catch (const OraError& e) {  // overflow
    sqlite3_result_error(c, e.what(), -1);
  }
}
template <Aggregate A>
void Final(sqlite3_context* c) {
  Result<A>(c);
  if (Sums* s = State(c, false)) delete s->all;
}
template <Aggregate A>
void AddAggregate(sqlite3* db, const char* name) {
  sqlite3_create_window_function(db, name, 1, SQLITE_UTF8, nullptr, Step<A, 1>, Final<A>, Result<A>,
                                 Step<A, -1>, nullptr);
}

// ---- LISTAGG: value, separator, key, 1 when descending

struct List {
  struct Item {
    std::string key, value;
  };
  std::deque<Item> items;
  std::string separator;
  bool descending = false;
};
std::string Bytes(sqlite3_value* v) {
  const void* p = sqlite3_value_blob(v);
  return std::string(static_cast<const char*>(p ? p : ""), sqlite3_value_bytes(v));
}
void ListStep(sqlite3_context* c, int, sqlite3_value** v) {
  if (sqlite3_value_type(v[0]) == SQLITE_NULL) return;
  auto*& l = *static_cast<List**>(sqlite3_aggregate_context(c, sizeof(List*)));
  if (!l) l = new List{{}, Bytes(v[1]), sqlite3_value_int(v[3]) != 0};
  l->items.push_back({Bytes(v[2]), Bytes(v[0])});
}
void ListInverse(sqlite3_context* c, int, sqlite3_value** v) {  // the oldest one leaves the window
  if (sqlite3_value_type(v[0]) == SQLITE_NULL) return;
  (*static_cast<List**>(sqlite3_aggregate_context(c, sizeof(List*))))->items.pop_front();
}
void ListValue(sqlite3_context* c) {
  auto** l = static_cast<List**>(sqlite3_aggregate_context(c, 0));
  if (!l || !*l || (*l)->items.empty()) return sqlite3_result_null(c);
  std::vector<List::Item> items((*l)->items.begin(), (*l)->items.end());
  std::stable_sort(items.begin(), items.end(),
                   [&](auto& a, auto& b) { return (*l)->descending ? a.key > b.key : a.key < b.key; });
  std::string out;
  for (auto& item : items) out += (&item == &items[0] ? "" : (*l)->separator) + item.value;
  sqlite3_result_text(c, out.data(), static_cast<int>(out.size()), SQLITE_TRANSIENT);
}
void ListFinal(sqlite3_context* c) {
  ListValue(c);
  if (auto** l = static_cast<List**>(sqlite3_aggregate_context(c, 0))) delete *l;
}

}  // namespace

void RegisterAggregates(sqlite3* db) {
  AddAggregate<kSum>(db, "sum_");
  AddAggregate<kAvg>(db, "avg_");
  AddAggregate<kStddev>(db, "stddev_");
  AddAggregate<kVariance>(db, "variance_");
  AddAggregate<kMedian>(db, "median_");
  sqlite3_create_window_function(db, "listagg", 4, SQLITE_UTF8, nullptr, ListStep, ListFinal, ListValue,
                                 ListInverse, nullptr);
}

}  // namespace tervak::standin

// SUM and its like over exact numbers, and LISTAGG.
#include <algorithm>
#include <cmath>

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

struct List {
  std::vector<std::pair<std::string, std::string>>* items;
  std::string* separator;
  bool descending;
};
void ListStep(sqlite3_context* c, int, sqlite3_value** v) {
  if (sqlite3_value_type(v[0]) == SQLITE_NULL) return;
  auto* l = static_cast<List*>(sqlite3_aggregate_context(c, sizeof(List)));
  auto bytes = [](sqlite3_value* x) {
    const void* p = sqlite3_value_blob(x);
    return std::string(static_cast<const char*>(p ? p : ""), sqlite3_value_bytes(x));
  };
  if (!l->items)
    l->items = new std::vector<std::pair<std::string, std::string>>,
    l->separator = new std::string(bytes(v[1]));
  l->descending = sqlite3_value_int(v[3]);
  l->items->emplace_back(bytes(v[2]), bytes(v[0]));
}
void ListFinal(sqlite3_context* c) {
  auto* l = static_cast<List*>(sqlite3_aggregate_context(c, 0));
  if (!l || !l->items) return sqlite3_result_null(c);
  std::stable_sort(l->items->begin(), l->items->end(),
                   [&](auto& a, auto& b) { return l->descending ? a.first > b.first : a.first < b.first; });
  std::string out;
  for (auto& [key, value] : *l->items) out += (&key == &l->items->front().first ? "" : *l->separator) + value;
  delete l->items;
  delete l->separator;
  sqlite3_result_text(c, out.data(), static_cast<int>(out.size()), SQLITE_TRANSIENT);
}

}  // namespace

void RegisterAggregates(sqlite3* db) {
  AddAggregate<kSum>(db, "sum_");
  AddAggregate<kAvg>(db, "avg_");
  AddAggregate<kStddev>(db, "stddev_");
  AddAggregate<kVariance>(db, "variance_");
  AddAggregate<kMedian>(db, "median_");
  sqlite3_create_function(db, "listagg", 4, SQLITE_UTF8, nullptr, nullptr, ListStep, ListFinal);
}

}  // namespace tervak::standin

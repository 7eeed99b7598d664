// Filling, walking and sorting a store of eight mixed fields.
//   build/.../bench_recordstore_records
// Allocations are counted: a walk makes none, and `bytes/row` is all the memory that a row takes.
#include <benchmark/benchmark.h>

#include <malloc.h>

#include <cstdlib>
#include <new>

#include "tervak/common/memory.h"
#include "tervak/recordstore/mem_data.h"

static size_t allocations = 0;

[[gnu::noinline]] void* operator new(size_t size) {
  ++allocations;
  if (void* p = std::malloc(size)) return p;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* p) noexcept { std::free(p); }
[[gnu::noinline]] void operator delete(void* p, size_t) noexcept { std::free(p); }

namespace tervak {
namespace {

class Store : public TMemData {
 public:
  void CreateFieldDescs() override {
    const struct {
      const char16_t* Name;
      TDataTypeCode Type;
      int Length;
    } columns[] = {{u"ID", dtInt32, 0},     {u"NAME", dtString, 20},  {u"CITY", dtExtString, 200},
                   {u"AMOUNT", dtFloat, 0}, {u"BORN", dtDateTime, 0}, {u"NOTE", dtWideString, 10},
                   {u"BIG", dtInt64, 0},    {u"DEPT", dtInt32, 0}};
    for (const auto& column : columns) {
      Own<TFieldDesc> field = CreateFieldDesc();
      field->SetName(column.Name);
      field->SetActualName(column.Name);
      field->SetDataType(column.Type);
      field->Length = static_cast<uint16_t>(column.Length);
      field->Size = RecordSetClass().GetBufferSize(column.Type, column.Length);
      field->FieldNo = static_cast<uint16_t>(Fields().Count() + 1);
      Fields().Add(std::move(field));
    }
  }
  void InternalOpen(bool) override { InitFields(); }

  void Fill(int rows) {
    Open();
    const RecBufHolder record(*this);
    const TFieldDescs& f = Fields();
    uint32_t random = 1;
    for (int i = 0; i < rows; ++i) {
      random = random * 1664525 + 1013904223;
      InitRecord(record);
      char name[21];
      const int length = std::snprintf(name, sizeof name, "name %u", (random >> 8) % 50000);
      const double amount = random / 7.0, born = 6.3e13 + random;
      const int64_t big = int64_t{random} * random;
      const auto dept = static_cast<int32_t>(random >> 25);
      PutField(f[0], record, &i, 0);
      PutField(f[1], record, name, static_cast<uint16_t>(length));
      PutField(f[2], record, "Springfield", 11);
      PutField(f[3], record, &amount, 0);
      PutField(f[4], record, &born, 0);
      PutField(f[5], record, u"note", 4);
      PutField(f[6], record, &big, 0);
      if (random & 256) PutField(f[7], record, &dept, 0);
      AppendRecord(record);
    }
  }

  int64_t Walk() {
    int64_t sum = 0;
    const TFieldDesc *id = Fields()[0], *name = Fields()[1];
    const RecBufHolder record(*this);
    uint16_t length;
    char text[32];
    int32_t number;
    SetToBegin();
    for (GetNextRecord(record); !GetEOF(); GetNextRecord(record)) {
      GetField(id, record, &number, length);
      GetField(name, record, text, length);
      sum += number + length;
    }
    return sum;
  }

  int64_t CountNulls(int times) {
    int64_t nulls = 0;
    uint8_t* record = FirstItem()->Record();
    for (int i = 0; i < times; ++i)
      for (const TFieldDesc* field : Fields()) nulls += GetNull(field, record);
    return nulls;
  }
};

void Append(benchmark::State& state) {
  const auto rows = static_cast<int>(state.range(0));
  for (auto _ : state) {
    const size_t before = mallinfo2().uordblks;
    Made<Store> store;
    store.Fill(rows);
    state.counters["bytes/row"] = static_cast<double>(mallinfo2().uordblks - before) / rows;
    state.counters["layout"] = static_cast<double>(sizeof(TItemHeader)) + store.DataSize() + 16 + 6;
  }
  state.SetItemsProcessed(state.iterations() * rows);
}

void Walk(benchmark::State& state) {
  const auto rows = static_cast<int>(state.range(0));
  Made<Store> store;
  store.Fill(rows);
  const size_t before = allocations;
  for (auto _ : state) benchmark::DoNotOptimize(store.Walk());
  // One record buffer a walk.
  state.counters["allocations/walk"] =
      static_cast<double>(allocations - before) / static_cast<double>(state.iterations());
  state.SetItemsProcessed(state.iterations() * rows);
}

void Sort(benchmark::State& state, const char16_t* order) {
  const auto rows = static_cast<int>(state.range(0));
  Made<Store> store;
  store.Fill(rows);
  for (auto _ : state) {
    store.SetIndexFieldNames(order);
    state.PauseTiming();
    store.SetIndexFieldNames(u"");
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * rows);
}

void Null(benchmark::State& state) {
  Made<Store> store;
  store.Fill(1);
  for (auto _ : state) benchmark::DoNotOptimize(store.CountNulls(1000));
  state.SetItemsProcessed(state.iterations() * 8000);
}

void FindByName(benchmark::State& state) {
  Made<Store> store;
  store.Open();
  for (auto _ : state) benchmark::DoNotOptimize(store.FieldByName(u"amount"));
}

BENCHMARK(Append)->Arg(20000)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(Walk)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Sort, integers, u"DEPT")->Arg(20000)->Arg(200000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Sort, texts, u"NAME")->Arg(200000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Sort, binary, u"NAME BIN")->Arg(200000)->Unit(benchmark::kMillisecond);
BENCHMARK(Null);
BENCHMARK(FindByName);

}  // namespace
}  // namespace tervak

BENCHMARK_MAIN();

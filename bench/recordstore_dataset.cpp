// Reading through a dataset: a million rows of eight fields.
#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "tervak/recordstore/mem_data_set.h"

#pragma GCC diagnostic ignored "-Wmismatched-new-delete"  // both are replaced
static std::atomic<size_t> Allocations;
void* operator new(size_t size) {
  ++Allocations;
  if (void* p = std::malloc(size)) return p;
  throw std::bad_alloc();
}
void operator delete(void* p) noexcept { std::free(p); }
void operator delete(void* p, size_t) noexcept { std::free(p); }

namespace tervak {
namespace {

constexpr int RowCount = 1000000;

class TRowStore : public TMemData {
 protected:
  void CreateFieldDescs() override {
    const struct {
      const char16_t* Name;
      TDataTypeCode Type;
      int Length;
    } columns[] = {{u"ID", dtInt32, 0},         {u"NAME", dtString, 30}, {u"AMOUNT", dtFloat, 0},
                   {u"MADE", dtDateTime, 0},    {u"KIND", dtInt16, 0},   {u"NOTE", dtExtString, 4000},
                   {u"CITY", dtWideString, 20}, {u"N", dtInt64, 0}};
    for (auto& column : columns) {
      Own<TFieldDesc> field = CreateFieldDesc();
      field->SetName(column.Name);
      field->SetDataType(column.Type);
      field->Length = static_cast<uint16_t>(column.Length);
      field->Size = RecordSetClass().GetBufferSize(column.Type, column.Length);
      field->FieldNo = static_cast<uint16_t>(Fields().Count() + 1);
      Fields().Add(std::move(field));
    }
  }
  void InternalOpen(bool) override {
    InitFields();
    const auto hook = std::exchange(OnPerformAppend, nullptr);
    const RecBufHolder record(*this);
    for (int i = 0; i < RowCount; ++i) {
      InitRecord(record);
      const double amount = i;
      PutField(Fields()[0], record, &i, 4);
      PutField(Fields()[1], record, "some name", 9);
      PutField(Fields()[2], record, &amount, 8);
      AppendRecord(record);
    }
    OnPerformAppend = hook;
    SetToBegin();
  }
};

TMemDataSet& Data() {
  static Made<TMemDataSet> data;
  if (!data.Data()) {
    data.SetData(New<TRowStore>());
    data.Open();
  }
  return data;
}

void Walk(benchmark::State& state) {
  TMemDataSet& data = Data();
  TField &id = data.FieldByName(u"ID"), &name = data.FieldByName(u"NAME");
  String text;
  text.reserve(100);
  int64_t sum = 0;
  data.First();
  name.ReadText(text);
  size_t allocations = 0;
  for (auto _ : state) {
    data.First();
    const size_t before = Allocations;
    for (; !data.Eof(); data.Next()) {
      sum += id.AsInteger();
      name.ReadText(text);
      sum += static_cast<int64_t>(text.size());
    }
    allocations += Allocations - before;
  }
  benchmark::DoNotOptimize(sum);
  state.SetItemsProcessed(state.iterations() * RowCount);
  state.counters["allocations"] = static_cast<double>(allocations);
}
BENCHMARK(Walk)->Unit(benchmark::kMillisecond);

// 20,000 records are looked for in a list of 2,000 texts, of which the last one matches.
void FilterByList(benchmark::State& state) {
  TMemDataSet& data = Data();
  String filter = u"NAME IN (";
  for (int i = 0; i < 1999; ++i) filter += u"'other name " + IntToStr(i) + u"', ";
  filter += u"'some name')";
  data.SetFilter(u"ID < 20000 AND " + filter);
  size_t shown = 0;
  for (auto _ : state) {
    data.SetFiltered(true);
    shown = static_cast<size_t>(data.GetRecordCount());
    state.PauseTiming();
    data.SetFiltered(false);
    state.ResumeTiming();
  }
  if (shown != 20000) state.SkipWithError("the filter shows other records");
  state.SetItemsProcessed(state.iterations() * 20000);
}
BENCHMARK(FilterByList)->Unit(benchmark::kMillisecond);

void FieldByName(benchmark::State& state) {
  TMemDataSet& data = Data();
  for (auto _ : state) benchmark::DoNotOptimize(&data.FieldByName(u"amount"));
}
BENCHMARK(FieldByName);

}  // namespace
}  // namespace tervak

BENCHMARK_MAIN();

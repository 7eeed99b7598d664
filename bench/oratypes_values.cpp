// NUMBER and DATE values on their way to text and to the program's own types.
// Instructions a value: valgrind --tool=callgrind --toggle-collect='*Measured*' bench_oratypes_values NAME
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>

#include "tervak/oratypes/datetime_format.h"
#include "tervak/oratypes/number.h"

namespace tervak {
namespace {

constexpr int kCount = 1000;

std::vector<TOCINumberValue> Numbers() {
  std::vector<TOCINumberValue> values;
  for (int i = 0; i < kCount; ++i) {
    const String text = IntToStr(i * 7919 % 100000) + u"." + IntToStr(10 + i % 90);
    values.push_back(TOCINumber::Parse(text));
  }
  return values;
}

std::vector<TOCIDateTime> Dates() {
  std::vector<TOCIDateTime> values(kCount);
  for (int i = 0; i < kCount; ++i)
    values[static_cast<size_t>(i)].Construct(2000 + i % 30, 1 + i % 12, 1 + i % 28, i % 24, i % 60, i % 59,
                                             0);
  return values;
}

// Every routine handles kCount values.
[[gnu::noinline]] void MeasuredNumberText(const std::vector<TOCINumberValue>& values) {
  char16_t text[TOCINumber::MaxTextLength];
  for (const auto& value : values) benchmark::DoNotOptimize(TOCINumber::ToText(value.Bytes(), text));
}
[[gnu::noinline]] void MeasuredNumberReal(const std::vector<TOCINumberValue>& values) {
  for (const auto& value : values) benchmark::DoNotOptimize(TOCINumber::ToReal(value.Bytes()));
}
[[gnu::noinline]] void MeasuredNumberInt(const std::vector<TOCINumberValue>& values) {
  for (const auto& value : values) benchmark::DoNotOptimize(TOCINumber::ToInt(value.Bytes()));
}
[[gnu::noinline]] void MeasuredNumberParse(const std::vector<String>& texts) {
  for (const auto& text : texts) benchmark::DoNotOptimize(TOCINumber::Parse(text));
}
[[gnu::noinline]] void MeasuredDateText(const std::vector<TOCIDateTime>& values,
                                        const TDateTimeFormat& format, String& text) {
  for (const auto& value : values) {
    text.clear();
    format.AppendText(value.Value(), 0, text);
    benchmark::DoNotOptimize(text.data());
  }
}
[[gnu::noinline]] void MeasuredDateFields(const std::vector<TOCIDateTime>& values) {
  int year, month, day;
  for (const auto& value : values) {
    value.GetDate(year, month, day);
    benchmark::DoNotOptimize(year + month + day);
  }
}

void NumberText(benchmark::State& state) {
  for (const auto values = Numbers(); auto _ : state) MeasuredNumberText(values);
  state.SetItemsProcessed(state.iterations() * kCount);
}
void NumberReal(benchmark::State& state) {
  for (const auto values = Numbers(); auto _ : state) MeasuredNumberReal(values);
  state.SetItemsProcessed(state.iterations() * kCount);
}
void NumberInt(benchmark::State& state) {
  for (const auto values = Numbers(); auto _ : state) MeasuredNumberInt(values);
  state.SetItemsProcessed(state.iterations() * kCount);
}
void NumberParse(benchmark::State& state) {
  std::vector<String> texts;
  for (const auto& value : Numbers()) texts.push_back(TOCINumber::ToString(value.Bytes()));
  for (auto _ : state) MeasuredNumberParse(texts);
  state.SetItemsProcessed(state.iterations() * kCount);
}
void DateText(benchmark::State& state) {
  const TDateTimeFormat format(u"YYYY-MM-DD HH24:MI:SS");
  String text(40, u' ');
  for (const auto values = Dates(); auto _ : state) MeasuredDateText(values, format, text);
  state.SetItemsProcessed(state.iterations() * kCount);
}
void DateFields(benchmark::State& state) {
  for (const auto values = Dates(); auto _ : state) MeasuredDateFields(values);
  state.SetItemsProcessed(state.iterations() * kCount);
}
BENCHMARK(NumberText);
BENCHMARK(NumberReal);
BENCHMARK(NumberInt);
BENCHMARK(NumberParse);
BENCHMARK(DateText);
BENCHMARK(DateFields);

}  // namespace
}  // namespace tervak

BENCHMARK_MAIN();

// Values of the runtime on their way to text.
#include <benchmark/benchmark.h>

#include "tervak/runtime/datetime.h"

namespace tervak {
namespace {

[[gnu::noinline]] void MeasuredDateTime(TDateTime value, String& text) {
  text.clear();
  AppendDateTime(text, u"yyyy-mm-dd hh:nn:ss", value);
}
void DateTime(benchmark::State& state) {
  String text(40, u' ');
  TDateTime value = 45000.25;
  for (auto _ : state) MeasuredDateTime(value += 1.0 / 7, text);
}
[[gnu::noinline]] void MeasuredFloat(double value) { benchmark::DoNotOptimize(FloatToStr(value)); }
void Float(benchmark::State& state) {
  double value = 1.25;
  for (auto _ : state) MeasuredFloat(value += 0.37);
}
[[gnu::noinline]] void MeasuredUtf8(const String& text, AnsiString& into) {
  into.clear();
  AppendUtf8(into, text);
}
void Utf8(benchmark::State& state) {
  const String text = u"a text of forty characters, all of them a";
  AnsiString into;
  for (auto _ : state) MeasuredUtf8(text, into);
}
BENCHMARK(DateTime);
BENCHMARK(Float);
BENCHMARK(Utf8);

}  // namespace
}  // namespace tervak

BENCHMARK_MAIN();

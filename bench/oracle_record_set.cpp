// A query from the socket to readable fields: 100,000 rows of eight columns through the record set, each
// value read once. `wait` is the share of the time in which the client waits for the server. To count
// instructions instead, run under callgrind with --separate-threads=yes: the server has threads of its own.
#include <benchmark/benchmark.h>

#include "server/server.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "timed_handler.h"

namespace tervak {
namespace {

// Arguments: rows a block; whether everything is fetched first and kept.
void Query(benchmark::State& state) {
  constexpr int64_t kRows = 100'000;
  StandInServer::Options options;
  options.manyRows = kRows;
  StandInServer server(options);
  Made<TTimedHandler> handler(nullptr);

  Made<TOCIConnection> connection;
  connection.SetProp(prDirect, true);
  connection.SetProp(prUseUnicode, true);
  connection.IOHandler = &handler;
  connection.SetUsername(u"scott");
  connection.SetPassword(u"tiger");
  connection.SetServer(FromUtf8(server.Address()));
  connection.Connect();

  Clock::duration total{};
  Waited = {};
  for (auto _ : state) {
    const auto start = Clock::now();
    const auto data = TOCIRecordSetClass::Get().Make();
    data->SetConnection(&connection);
    data->SetProp(prFetchRows, state.range(0));
    data->SetProp(prFlatBuffers, false);
    data->SetProp(prUniDirectional, !state.range(1));
    data->SetProp(prFetchAll, state.range(1) != 0);
    data->SetCommandSQL(u"select * from many_rows");
    data->Open();
    int64_t rows = 0, length = 0;
    alignas(8) uint8_t value[1000];
    for (data->GetNextRecord(nullptr); !data->GetEOF(); data->GetNextRecord(nullptr), ++rows) {
      uint8_t* const record = data->CurrentItem()->Record();
      for (const TFieldDesc* field : data->Fields()) {
        uint16_t size;
        if (data->GetField(field, record, value, size)) length += size;
      }
    }
    data->Close();
    benchmark::DoNotOptimize(length);
    if (rows != kRows) return state.SkipWithError("rows are missing");
    total += Clock::now() - start;
  }
  state.SetItemsProcessed(state.iterations() * kRows);
  state.counters["wait"] = std::chrono::duration<double>(Waited) / std::chrono::duration<double>(total);
}
BENCHMARK(Query)->Args({25, 0})->Args({100, 0})->Args({25, 1})->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tervak

BENCHMARK_MAIN();

// A whole fetch through the table of calls, from the stand-in server on the loopback: 25 rows a call, the
// default, and larger blocks. `wait` is the share of the time that the client spends in reading the socket;
// the server's own work is in it.
#include <benchmark/benchmark.h>

#include "server/server.h"
#include "tervak/oranet/net_handle.h"
#include "tervak/oranet/value_buffer.h"
#include "timed_handler.h"

namespace tervak {
namespace {

void Fetch(benchmark::State& state) {
  constexpr int64_t kRows = 100'000;
  // id, name, code, amount, created, note, ratio, data
  static constexpr struct {
    uint16_t Type;
    int32_t Size;
  } kColumns[] = {{otFloat, 8}, {otVarchar, 120}, {otChar, 32}, {otFloat, 8},
                  {otDate, 7},  {otVarchar, 240}, {otFloat, 8}, {otRaw, 8}};
  const auto block = static_cast<uint32_t>(state.range(0));
  StandInServer::Options options;
  options.manyRows = kRows;
  StandInServer server(options);
  const AnsiString address = server.Address();
  Made<TTimedHandler> handler(nullptr);

  const TOCI8API& api = DirectAPI();
  OCIHandle env, error, svcCtx, attached, session, stmt;
  api.OCIEnvNlsCreate(&env, OCI_DEFAULT, nullptr, nullptr, nullptr, nullptr, 0, nullptr, csUtf8, csUtf8);
  api.OCIHandleAlloc(env, &error, OCI_HTYPE_ERROR, 0, nullptr);
  api.OCIHandleAlloc(env, &svcCtx, OCI_HTYPE_SVCCTX, 0, nullptr);
  api.OCIHandleAlloc(env, &attached, OCI_HTYPE_SERVER, 0, nullptr);
  api.OCIHandleAlloc(env, &session, OCI_HTYPE_SESSION, 0, nullptr);
  api.OCIServerAttach(attached, error, address.data(), static_cast<int32_t>(address.size()), 0);
  api.OCIAttrSet(svcCtx, 0, attached, 0, OCI_ATTR_SERVER, error);
  api.OCIAttrSet(svcCtx, 0, &handler, 0, OCI_ATTR_IO_HANDLER, error);
  api.OCIAttrSet(session, 0, "scott", 5, OCI_ATTR_USERNAME, error);
  api.OCIAttrSet(session, 0, "tiger", 5, OCI_ATTR_PASSWORD, error);
  if (api.OCISessionBegin(svcCtx, error, session, OCI_CRED_RDBMS, 0) != OCI_SUCCESS)
    return state.SkipWithError("no logon");

  std::vector<Bytes> memory(std::size(kColumns), Bytes(size_t{240} * block));
  std::vector<int16_t> nulls(block);
  std::vector<uint16_t> lengths(block);
  Clock::duration total{};
  Waited = {};
  for (auto _ : state) {
    const auto start = Clock::now();
    api.OCIStmtPrepare2(svcCtx, &stmt, error, "select * from many_rows", 23, nullptr, 0, OCI_NTV_SYNTAX, 0);
    const uint32_t prefetch = std::min(block + 1, 101u);
    api.OCIAttrSet(stmt, 0, &prefetch, 0, OCI_ATTR_PREFETCH_ROWS, error);
    api.OCIStmtExecute(svcCtx, stmt, error, 0, 0, nullptr, nullptr, 0);
    for (uint32_t i = 0; i < std::size(kColumns); ++i) {
      OCIHandle define;
      api.OCIDefineByPos(stmt, &define, error, i + 1, memory[i].data(), kColumns[i].Size, kColumns[i].Type,
                         nulls.data(), lengths.data(), nullptr, 0);
    }
    int32_t status;
    while ((status = api.OCIStmtFetch2(stmt, error, block, OCI_FETCH_NEXT, 0, 0)) == OCI_SUCCESS) {
    }
    uint32_t rows = 0;
    api.OCIAttrGet(stmt, 0, &rows, nullptr, OCI_ATTR_ROW_COUNT, error);
    api.OCIStmtRelease(stmt, error, nullptr, 0, OCI_DEFAULT);
    if (status != OCI_NO_DATA || rows != kRows) return state.SkipWithError("rows are missing");
    total += Clock::now() - start;
  }
  state.SetItemsProcessed(state.iterations() * kRows);
  state.counters["wait"] = std::chrono::duration<double>(Waited) / std::chrono::duration<double>(total);
  for (OCIHandle handle : {session, attached, svcCtx, error, env}) api.OCIHandleFree(handle, 0);
}
BENCHMARK(Fetch)->Arg(25)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tervak

BENCHMARK_MAIN();

// Rows from packets in memory into define buffers: eight columns, a hundred rows an answer, as a fetch of the
// default size gets them. The time is for one answer.
#include <benchmark/benchmark.h>

#include <cstring>

#include "tervak/oranet/answer.h"
#include "tervak/oranet/message_writer.h"
#include "tervak/oratypes/number.h"

namespace tervak {
namespace {

constexpr int kRows = 100;

// Accepts the connection, then sends the same answer for ever.
class EndlessServer : public TCRVio {
 public:
  explicit EndlessServer(std::span<const uint8_t> answer) {
    constexpr size_t kPart = 8182;
    FBytes = {0, 32, 0, 0, 2, 0, 0, 0, 1, 0x39, 0, 0, 0x20, 0, 0x7F, 0xFF, 0, 1, 0, 0, 0, 32, 4, 4};
    FBytes.resize(32);
    FLoop = FBytes.size();
    for (; !answer.empty(); answer = answer.subspan(std::min(kPart, answer.size()))) {
      const size_t length = std::min(kPart, answer.size()) + 10;
      const uint8_t head[10] = {static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length), 0, 0, 6};
      FBytes.insert(FBytes.end(), head, head + 10);
      FBytes.insert(FBytes.end(), answer.begin(), answer.begin() + static_cast<ptrdiff_t>(length - 10));
    }
  }
  void Connect() override {}
  void Close() noexcept override {}
  void Abort() noexcept override {}
  bool GetConnected() const override { return true; }
  size_t Read(uint8_t* buffer, size_t count) override {
    if (FPos == FBytes.size()) FPos = FLoop;
    count = std::min(count, FBytes.size() - FPos);
    std::memcpy(buffer, FBytes.data() + FPos, count);
    FPos += count;
    return count;
  }

 protected:
  size_t DoWrite(const uint8_t*, size_t count) override { return count; }

 private:
  Bytes FBytes;
  size_t FPos = 0, FLoop;
};

struct TBenchColumn {
  uint16_t Type;
  uint32_t Size;
  uint16_t BufferType;
  uint32_t BufferSize;
};
constexpr TBenchColumn kColumns[] = {{otNumber, 22, otInteger, 4},   {otVarchar, 40, otVarchar, 80},
                                     {otVarchar, 20, otVarchar, 40}, {otNumber, 22, otNativeDouble, 8},
                                     {otDate, 7, otDate, 7},         {otNumber, 22, otVarNum, 22},
                                     {otChar, 10, otChar, 20},       {otRaw, 16, otRaw, 16}};

Bytes Answer() {
  TMessageWriter writer;
  for (int row = 0; row < kRows; ++row) {
    writer.Byte(7);
    writer.Value(TOCINumber::FromInt(row * 7919).Bytes());
    writer.Value("The quick brown fox jumps");
    writer.Value(row % 3 ? "Zürich" : "");
    writer.Value(TOCINumber::FromReal(row * 12.25).Bytes());
    writer.Value(Bytes{120, 124, 2, 29, 12, 30, 1});
    writer.Value(TOCINumber::FromInt(row).Bytes());
    writer.Value("ABCDEFGHIJ");
    writer.Value(Bytes(16, 0xA5));
  }
  writer.Byte(9);  // the end
  writer.Int(1);
  writer.Int(3);
  return {writer.Data().begin(), writer.Data().end()};
}

void FetchRows(benchmark::State& state) {
  TNetPacketStream stream;
  stream.ConnectToAddress(std::make_unique<EndlessServer>(Answer()), "", false);
  TMessageReader reader(stream);

  TCursor cursor;
  std::vector<Bytes> memory;
  std::vector<std::vector<int16_t>> indicators(8, std::vector<int16_t>(kRows));
  std::vector<std::vector<uint16_t>> lengths(8, std::vector<uint16_t>(kRows));
  std::vector<TValueBuffer> defines;
  for (const TBenchColumn& column : kColumns) {
    TColumn& described = cursor.Columns.emplace_back();
    described.Type = column.Type;
    described.Size = column.Size;
    memory.emplace_back(column.BufferSize * kRows);
    TValueBuffer& define = defines.emplace_back();
    define.Type = column.BufferType;
    define.Value = memory.back().data();
    define.Size = column.BufferSize;
    define.Indicator = indicators[defines.size() - 1].data();
    define.Length = lengths[defines.size() - 1].data();
    define.Charset = csUtf16;
  }
  cursor.Rows = std::make_unique<TRowSet>();
  cursor.Rows->SetColumns(cursor.Columns);
  cursor.Rows->Define(defines);

  for (auto _ : state) {
    reader.Begin(cursor.Rows->Begin());
    TAnswer answer(reader, TCallKind::Execute, &cursor);
    answer.Read();
    cursor.Rows->End(reader.TakeBuffer());
    cursor.Rows->Deliver(0, cursor.Rows->Available());
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}
BENCHMARK(FetchRows);

}  // namespace
}  // namespace tervak

BENCHMARK_MAIN();

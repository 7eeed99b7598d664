// Anything a server may send, fed to the code that reads it. The first byte chooses the answer that is
// expected, the second the agreed protocol level; the rest are packets. fuzz_corpus_test.cpp replays a few
// inputs; `make fuzz` looks for new ones.
#include <cstring>

#include "tervak/oranet/bind_list.h"
#include "tervak/oranet/negotiation.h"
#include "tervak/oranet/network_services.h"

namespace tervak {
namespace {

class Feed : public TCRVio {
 public:
  explicit Feed(std::span<const uint8_t> bytes) : FBytes(bytes) {}
  void Connect() override {}
  void Close() noexcept override {}
  void Abort() noexcept override {}
  bool GetConnected() const override { return true; }
  size_t Read(uint8_t* buffer, size_t count) override {
    count = std::min(count, FBytes.size());
    if (count) std::memcpy(buffer, FBytes.data(), count);
    FBytes = FBytes.subspan(count);
    return count;
  }

 protected:
  size_t DoWrite(const uint8_t*, size_t count) override { return count; }

 private:
  std::span<const uint8_t> FBytes;
};

class Ignore : public TCellObjects {
 public:
  void StoreBytes(void*, uint32_t, std::span<const uint8_t> data) override { Look(data); }
  void StoreLob(void*, uint32_t, const TLobValue& lob) override { Look(lob.Locator); }
  void StoreCursor(void*, uint32_t, TCursor&&) override {}
  std::span<const uint8_t> Load(void*, uint32_t) override { return {}; }

 private:
  void Look(std::span<const uint8_t> data) {
    for (const uint8_t b : data) FSum = static_cast<uint8_t>(FSum + b);
  }
  volatile uint8_t FSum = 0;
};

uint16_t BufferType(uint16_t type) {
  switch (type) {
    case otNumber:
      return otNativeDouble;
    case otLong:
    case otLongRaw:
    case otClob:
    case otBlob:
    case otBFile:
      return otLong;
    case otDate:
      return otDate;
    case otTimestamp:
    case otTimestampTZ:
    case otTimestampLTZ:
      return otTimestampDescriptor;
    case otIntervalYM:
      return otIntervalYMDescriptor;
    case otIntervalDS:
      return otIntervalDSDescriptor;
    case otCursor:
      return otResultSet;
    default:
      return otVarchar;
  }
}

void ReadRows(TMessageReader& reader) {
  constexpr uint32_t kSize = 64, kRows = 4;
  TCursor cursor;
  cursor.Rows = std::make_unique<TRowSet>();
  Ignore objects;
  Bytes memory(kSize * kRows);
  int16_t indicators[kRows];
  for (int answers = 0; answers < 3; ++answers) {
    reader.Begin(cursor.Rows->Begin());
    TAnswer answer(reader, TCallKind::Execute, &cursor);
    answer.Read();
    cursor.Rows->End(reader.TakeBuffer());
    std::vector<TValueBuffer> defines;
    for (const TColumn& column : cursor.Columns) {
      TValueBuffer& define = defines.emplace_back();
      define.Type = BufferType(column.Type);
      define.Value = memory.data();
      define.Size = define.Type == otNativeDouble ? 8 : kSize;
      define.Indicator = indicators;
      define.Charset = csUtf16;
      define.Objects = &objects;
    }
    cursor.Rows->Define(defines);
    while (const uint32_t rows = std::min(cursor.Rows->Available(), kRows)) cursor.Rows->Deliver(0, rows);
  }
}

void ReadBinds(TMessageReader& reader) {
  char text[2][32];
  int32_t number = 5;
  int16_t indicators[2] = {};
  uint32_t elements = 1;
  TBind table, value, returned;
  table.Type = otVarchar;
  table.Value = text;
  table.Size = sizeof text[0];
  table.MaxElements = 2;
  table.Elements = &elements;
  value.Type = returned.Type = otInteger;
  value.Value = returned.Value = &number;
  value.Size = returned.Size = sizeof number;
  returned.Returning = true;
  table.Indicator = value.Indicator = returned.Indicator = indicators;
  TBind* binds[] = {&table, &value, &returned};
  const TExecuteRequest request{.Sql = u"x", .Class = TStatementClass::Block, .Binds = binds};
  TBindList list(request, 4000);
  TCursor cursor;
  cursor.Rows = std::make_unique<TRowSet>();
  reader.Begin(cursor.Rows->Begin());
  TAnswer answer(reader, TCallKind::Execute, &cursor, &list);
  answer.Read();
  list.RaiseFailure();
}

void ReadAnswer(uint8_t kind, uint8_t level, std::span<const uint8_t> packets) {
  TNetPacketStream stream;
  if (stream.ConnectToAddress(std::make_unique<Feed>(packets), "(X=)", false)) return;
  TMessageReader reader(stream);
  reader.Level = level % 32;
  reader.LongPieces = level & 0x80;
  reader.Begin({});
  Bytes locator(40), data;
  switch (kind % 7) {
    case 0:
      return ReadRows(reader);
    case 1:
      return ReadBinds(reader);
    case 2:
      return TAnswer(reader, TCallKind::Logon).Read();
    case 3:
      return TAnswer(reader, TCallKind::Plain).Read();
    case 4: {
      TAnswer answer(reader, TCallKind::Lob);
      answer.Lob.Locator = &locator;
      answer.Lob.Data = &data;
      answer.Lob.IsNew = answer.Lob.WithFlag = level & 0x40;
      answer.Lob.WithAmount = level & 0x20;
      return answer.Read();
    }
    case 5: {
      ReadProtocolAnswer(reader);
      return ReadDataTypesAnswer(reader);
    }
    case 6: {
      TWireBuffer answer;
      stream.ReadData(answer);
      const std::span<const uint8_t> view(answer.Data(), answer.Size());
      ServicesLength(view);
      return CheckServicesAnswer(view);
    }
  }
}

}  // namespace
}  // namespace tervak

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  try {
    tervak::ReadAnswer(data[0], data[1], {data + 2, size - 2});
  } catch (const tervak::TNetError&) {
  } catch (const tervak::TAnswerRestarted&) {
    // Only outside an answer: a break during the negotiation
  }
  return 0;
}

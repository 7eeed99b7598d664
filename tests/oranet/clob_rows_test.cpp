// Queries of a recorded client against a server 11.2: CLOBs come with their rows.
#include <gtest/gtest.h>

#include "oranet/recordings.h"
#include "tervak/common/memory.h"
#include "tervak/oranet/lob_locator.h"
#include "tervak/oranet/requests.h"

namespace tervak {
namespace {

class Clobs : public TCellObjects {
 public:
  void StoreBytes(void*, uint32_t, std::span<const uint8_t>) override { Texts.emplace_back(); }
  void StoreLob(void*, uint32_t, const TLobValue& lob) override {
    String text(lob.Data.size() / 2, 0);
    CopySwapUnicodeBytes(lob.Data.data(), text.data(), lob.Data.size());
    Texts.push_back(text);
    Incomplete += !lob.IsWhole();
    Temporary += IsTemporaryLocator(lob.Locator);
  }
  std::span<const uint8_t> Load(void*, uint32_t) override { return {}; }

  std::vector<String> Texts;
  int Incomplete = 0, Temporary = 0;
};

class ClobRows : public testing::Test {
 protected:
  void SetUp() override {
    FMessages = ReadRecording("11.2-thin-clob-with-data.txt");
    Bytes accept(32);
    accept[1] = 32;
    accept[4] = 2;
    accept[8] = 1;
    accept[9] = 0x39;
    accept[12] = 0x20;  // SDU
    std::vector<TRecordedPacket> packets{{true, accept}};
    for (const TRecordedPacket& message : FMessages) {
      if (!message.FromServer || &message == &FMessages.front()) continue;
      const size_t length = message.Data.size() + 10;
      Bytes packet{static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length), 0, 0, 6, 0, 0, 0, 0, 0};
      packet.insert(packet.end(), message.Data.begin(), message.Data.end());
      packets.push_back({true, packet});
    }
    FScript = std::make_unique<TScript>(packets);
    ASSERT_FALSE(FStream.ConnectToAddress(std::make_unique<TScriptedStream>(*FScript), "(X=)", false));
    FReader.Level = FWriter.Level = 6;
  }
  void ReadRows() {
    FReader.Begin(FCursor.Rows->Begin());
    TAnswer answer(FReader, TCallKind::Execute, &FCursor);
    answer.Read();
    EXPECT_TRUE(FReader.Empty());
    FCursor.Rows->End(FReader.TakeBuffer());
    FCursor.Id = answer.End.Cursor;
  }
  void ReadStatus() {
    FReader.Begin({});
    TAnswer(FReader, TCallKind::Plain).Read();
  }
  // What we would send instead of a recorded message, whose sequence numbers are 0.
  void ExpectRequest(size_t message) {
    const Bytes& theirs = FMessages[message].Data;
    const char call[] = "\x03\x5E";
    const auto begin = std::search(theirs.begin(), theirs.end(), call, call + 2);
    Bytes ours(FWriter.Data().begin(), FWriter.Data().end());
    ours.at(2) = 0;
    EXPECT_EQ(BinToHex(ours), BinToHex(Bytes(begin, theirs.end())));
    FWriter.Clear();
  }
  void ExpectQuery(size_t message, const String& sql) {
    const TExecuteRequest request{.Sql = sql, .Class = TStatementClass::Query, .Prefetch = 50};
    FWriter.Execute(request, 0, ToUtf8(sql), TBindList(request, 4000));
    ExpectRequest(message);
  }

  std::vector<TRecordedPacket> FMessages;
  std::unique_ptr<TScript> FScript;
  TNetPacketStream FStream;
  TMessageReader FReader{FStream};
  TRequestWriter FWriter;
  TCursor FCursor;
};

TEST_F(ClobRows, AreAskedForAndReadAsRecorded) {
  ExpectQuery(1, u"select filename, xmlserialize(content xmldata as clob) xmldata from xxxxxxx.xmltest_1");
  FCursor.Rows = std::make_unique<TRowSet>();
  ReadRows();
  ASSERT_EQ(FCursor.Columns.size(), 2u);
  EXPECT_EQ(FCursor.Rows->Available(), 0u);
  FWriter.FetchWithDefines(FCursor.Id, FCursor.Columns, 50);
  ExpectRequest(3);
  ReadRows();
  ASSERT_EQ(FCursor.Rows->Available(), 17u);

  Clobs clobs;
  TValueBuffer defines[2];
  defines[1].Type = otClob;
  defines[1].Objects = &clobs;
  FCursor.Rows->Define(defines);
  FCursor.Rows->Deliver(0, 17);
  ASSERT_EQ(clobs.Texts.size(), 17u);
  for (const String& text : clobs.Texts) EXPECT_TRUE(text.starts_with(u"<?")) << ToUtf8(text);
  EXPECT_EQ(clobs.Texts[0].size(), 400u);
  EXPECT_EQ(clobs.Incomplete, 0);
  EXPECT_EQ(clobs.Temporary, 17);

  const uint8_t unchanged = 0;  // the next answer repeats the last row
  FReader.Begin(FCursor.Rows->Begin());
  FCursor.Rows->SentColumns({&unchanged, 1});
  FCursor.Rows->ReadRow(FReader);
  FCursor.Rows->End(FReader.TakeBuffer());
  FCursor.Rows->Deliver(0, 1);
  EXPECT_EQ(clobs.Texts.at(17), clobs.Texts[16]);

  ReadStatus();  // two pings
  ReadStatus();
  const String indent(5, u'\t'), hint = u"/*+ no_sql_translation */\n" + indent;
  ExpectQuery(9, hint + u"SELECT 1 FROM dual\n" + indent);
  ReadRows();
  EXPECT_EQ(FCursor.Rows->Available(), 1u);
  ReadRows();
  ReadStatus();
  EXPECT_TRUE(FScript->AllRead());
}

}  // namespace
}  // namespace tervak

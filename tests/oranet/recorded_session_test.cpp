// Two sessions between a real server and its own client, read with the client's code. They use another form
// of numbers, and structures laid out as in memory; only this test knows that form.
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "runtime/hex.h"
#include "oranet/answer.h"
#include "oranet/negotiation.h"
#include "oranet/network_services.h"
#include "runtime/text.h"

namespace tervak {
namespace {

const char kFolder[] = "../shared/recordings/";

// What the server sent, whatever is asked.
class Replay : public TCRVio {
 public:
  explicit Replay(Bytes bytes) : FBytes(std::move(bytes)) {}
  void Connect() override {}
  void Close() noexcept override {}
  void Abort() noexcept override {}
  bool GetConnected() const override { return true; }
  size_t Read(uint8_t* buffer, size_t count) override {
    count = std::min(count, FBytes.size() - FPos);
    std::memcpy(buffer, FBytes.data() + FPos, count);
    FPos += count;
    return count;
  }

 protected:
  size_t DoWrite(const uint8_t*, size_t count) override { return count; }

 private:
  Bytes FBytes;
  size_t FPos = 0;
};

class NativeReader : public TMessageReader {
 public:
  using TMessageReader::TMessageReader;

  int64_t Int(int width) override {
    uint64_t value = 0;
    for (int i = 0; i < width; ++i) value |= uint64_t{Byte()} << (8 * i);
    return static_cast<int64_t>(value);
  }
  void ReadColumnType(TColumn& column) override {
    const uint8_t* p = Structure(32);
    column.Type = p[0];
    column.Precision = p[2];
    column.Scale = static_cast<int8_t>(p[3]);
    column.Size = Get<uint32_t>(p + 4);
    column.Charset = Get<uint16_t>(p + 24);
    column.Form = p[26];
    column.CharSize = Get<uint32_t>(p + 28);
  }
  void ReadRowHeader(TRowHeader& header) override {
    const uint8_t* p = Structure(32);
    header.Flags = p[0];
    header.Columns = Get<uint16_t>(p + 2);
  }
  void ReadEndOfCall(TEndOfCall& end) override {
    const uint8_t* p = Structure(88);
    end.Rows = Get<uint32_t>(p);
    end.Error = Get<uint16_t>(p + 4);
    end.Cursor = Get<uint16_t>(p + 10);
    end.StatementKind = p[14];
    end.Sequence = p[41];
  }

 private:
  template <class T>
  static T Get(const uint8_t* p) {
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
  }
  const uint8_t* Structure(size_t size) {
    EXPECT_EQ(Byte(), 1);
    return At(Raw(size));
  }
};

class RecordedSession : public testing::Test {
 protected:
  // Up to the answer to the first half of the logon.
  void Open(const char* name) {
    if (!std::filesystem::exists(kFolder)) GTEST_SKIP() << "no recordings here";
    std::ifstream file(std::string(kFolder) + name);
    Bytes sent;
    for (std::string line; std::getline(file, line);) {
      std::istringstream words(line);
      std::string side, type, hex;
      words >> side >> type >> hex;
      if (side != "S") continue;
      const Bytes packet = HexToBin(FromUtf8(hex));
      sent.insert(sent.end(), packet.begin(), packet.end());
    }
    ASSERT_FALSE(FStream.ConnectToAddress(std::make_unique<Replay>(std::move(sent)), "(X=)", false));
    ASSERT_TRUE(FStream.ServicesWanted());
    TWireBuffer services;
    ASSERT_TRUE(FStream.ReadData(services));
    ASSERT_EQ(services.Size(), ServicesLength({services.Data(), services.Size()}));
    CheckServicesAnswer({services.Data(), services.Size()});
    ASSERT_TRUE(FStream.ReadData(services));  // an authentication method that our client does not offer

    FReader.Begin({});
    const TServerTraits traits = ReadProtocolAnswer(FReader);
    EXPECT_EQ(traits.Level, 4);
    EXPECT_FALSE(traits.LongPieces);
    EXPECT_EQ(traits.Charset, 35);
    EXPECT_EQ(traits.NationalCharset, 2000);
    FReader.Level = traits.Level;
    EXPECT_TRUE(FReader.Empty());
    ASSERT_TRUE(FStream.ReadData(services));  // data types: a time zone instead of the table

    TAnswer name1(FReader, TCallKind::Logon);
    Read(name1, 2);
    ASSERT_EQ(name1.Pairs.size(), 2u);
    EXPECT_EQ(name1.Pairs[0].Key, "AUTH_SESSKEY");
    EXPECT_EQ(name1.Pairs[0].Value.size(), 64u);
    EXPECT_EQ(name1.Pairs[1].Key, "AUTH_VFR_DATA");
    EXPECT_EQ(name1.Pairs[1].Flag, 0x939u);
  }
  void Read(TAnswer& answer, int sequence) {
    FReader.Begin({});
    answer.Read();
    EXPECT_EQ(answer.End.Sequence, sequence);
    EXPECT_TRUE(FReader.Empty());
  }

  TNetPacketStream FStream;
  NativeReader FReader{FStream};
};

TEST_F(RecordedSession, LogsOnAndSelects) {
  Open("10g-login-select.txt");
  if (IsSkipped() || HasFatalFailure()) return;
  TAnswer logon(FReader, TCallKind::Logon);
  Read(logon, 3);
  ASSERT_EQ(logon.Pairs.size(), 21u);
  EXPECT_EQ(logon.Pairs[3].Key, "AUTH_VERSION_NO");
  EXPECT_EQ(logon.Pairs[3].Value, "169869568");
  EXPECT_EQ(logon.Pairs[20].Key, "AUTH_SVR_RESPONSE");
  EXPECT_EQ(logon.Pairs[20].Value.size(), 96u);

  TAnswer version(FReader, TCallKind::Version);
  Read(version, 0);  // ends without the structure that holds the number
  EXPECT_TRUE(version.Banner.starts_with("Oracle Database 10g Enterprise Edition Release 10.2.0.1.0 - "));
  EXPECT_EQ(version.Version, 0x0A200100u);

  TCursor cursor;
  cursor.Rows = std::make_unique<TRowSet>();
  FReader.Begin(cursor.Rows->Begin());
  TAnswer query(FReader, TCallKind::Execute, &cursor);
  query.Read();
  EXPECT_TRUE(FReader.Empty());
  cursor.Rows->End(FReader.TakeBuffer());
  EXPECT_EQ(query.End.Sequence, 6);
  EXPECT_EQ(query.End.Cursor, 1u);
  EXPECT_EQ(query.End.StatementKind, 3);
  ASSERT_EQ(cursor.Columns.size(), 1u);
  EXPECT_EQ(cursor.Columns[0].Name, u"USER");
  EXPECT_EQ(cursor.Columns[0].Type, otVarchar);
  EXPECT_EQ(cursor.Columns[0].Size, 30u);
  EXPECT_TRUE(cursor.Columns[0].Nullable);

  char16_t text[30];
  uint16_t length = 0;
  TValueBuffer define;
  define.Type = otVarchar;
  define.Value = text;
  define.Size = sizeof text;
  define.Length = &length;
  define.Charset = csUtf16;
  cursor.Rows->Define({&define, 1});
  ASSERT_EQ(cursor.Rows->Available(), 1u);
  cursor.Rows->Deliver(0, 1);
  EXPECT_EQ(String(text, length), u"ONEGIN");
}

TEST_F(RecordedSession, RefusesAWrongPassword) {
  Open("10g-login-refused.txt");
  if (IsSkipped() || HasFatalFailure()) return;
  TAnswer logon(FReader, TCallKind::Logon);
  Read(logon, 3);
  EXPECT_EQ(logon.End.Error, 1017);
  EXPECT_EQ(logon.End.Text, "ORA-01017: invalid username/password; logon denied");
}

}  // namespace
}  // namespace tervak

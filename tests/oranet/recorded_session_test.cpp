// Sessions between servers and their own clients, read with this client's code. They use another form of
// numbers, and some lay the structures out as in memory; only this test knows that form.
#include <gtest/gtest.h>

#include "oranet/recordings.h"
#include "tervak/oranet/answer.h"
#include "tervak/oranet/negotiation.h"
#include "tervak/oranet/object_image.h"

namespace tervak {
namespace {

// Sizes of the structures where they are memory images, and offsets in them. Size 0: field by field.
struct TImages {
  size_t Column = 0, RowHeader = 0, End = 0;
  size_t Charset = 0, Sequence = 0;
};
constexpr TImages kFieldByField{}, kSmall{32, 32, 88, 24, 41}, kLarge{40, 48, 128, 28, 41};

class NativeReader : public TMessageReader {
 public:
  NativeReader(TNetPacketStream& stream, const TImages& images) : TMessageReader(stream), FImages(images) {}

  int64_t Int(int width) override {
    uint64_t value = 0;
    for (int i = 0; i < width; ++i) value |= uint64_t{Byte()} << (8 * i);
    return static_cast<int64_t>(value);
  }
  void ReadColumnType(TColumn& column) override {
    if (!IsImage(FImages.Column)) return TMessageReader::ReadColumnType(column);
    const uint8_t* p = At(Raw(FImages.Column));
    column.Type = p[0];
    column.Precision = p[2];
    column.Scale = static_cast<int8_t>(p[3]);
    column.Size = Get<uint32_t>(p + 4);
    column.Charset = Get<uint16_t>(p + FImages.Charset);
    column.Form = p[FImages.Charset + 2];
    column.CharSize = Get<uint32_t>(p + FImages.Charset + 4);
  }
  void ReadRowHeader(TRowHeader& header) override {
    if (!IsImage(FImages.RowHeader)) return TMessageReader::ReadRowHeader(header);
    const uint8_t* p = At(Raw(FImages.RowHeader));
    header.Flags = p[0];
    header.Columns = Get<uint16_t>(p + 2);
  }
  void ReadEndOfCall(TEndOfCall& end) override {
    if (!IsImage(FImages.End)) return TMessageReader::ReadEndOfCall(end);
    const uint8_t* p = At(Raw(FImages.End + (Level >= 7 ? 8 : 0)));
    end.Rows = Get<uint32_t>(p);
    end.Error = Get<uint16_t>(p + 4);
    end.Cursor = Get<uint16_t>(p + 10);
    end.Sequence = p[FImages.Sequence];
  }

 private:
  template <class T>
  static T Get(const uint8_t* p) {
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
  }
  bool IsImage(size_t size) { return size != 0 && Byte() == 1; }

  const TImages& FImages;
};

class Ignored : public TOutputBinds {
 public:
  void SetDirections(std::vector<uint8_t> directions) override { Directions = std::move(directions); }
  void ReadRow(TMessageReader&) override { ADD_FAILURE() << "there are only inputs"; }
  void Restart() override {}
  std::vector<uint8_t> Directions;
};

// Function and sequence number of the call in a packet; none in a packet of the negotiation.
std::optional<std::pair<uint8_t, uint8_t>> CallIn(const Bytes& packet) {
  size_t at = 10;
  while (at + 3 < packet.size() && packet[at] == 0x11)
    at += packet[at + 1] == 0x6B ? 3 + 12 : 3 + 8 + 4 + size_t{4} * packet[at + 11];
  if (at + 2 >= packet.size() || packet[4] != 6 || packet[at] != 3) return {};
  return std::pair(packet[at + 1], packet[at + 2]);
}

// Whether the answer to a call begins with the directions of its binds.
bool HasDirections(const std::vector<TRecordedPacket>& packets, const TRecordedPacket* call) {
  return call + 1 < packets.data() + packets.size() && call[1].Data.size() > 10 && call[1].Data[10] == 0x0B;
}

struct TNativeSession {
  const char* File;
  size_t First, Last;  // packets
  TImages Images;
  int Level;
  std::vector<int> Errors;  // of its calls
  size_t Rows;              // of all queries
};

class NativeSession : public testing::TestWithParam<TNativeSession> {};

TEST_P(NativeSession, IsReadToTheLastByte) {
  const TNativeSession& session = GetParam();
  std::vector<TRecordedPacket> fromServer, packets = ReadRecording(session.File);
  packets.resize(std::min(packets.size(), session.Last));
  packets.erase(packets.begin(), packets.begin() + static_cast<ptrdiff_t>(session.First));
  for (const TRecordedPacket& packet : packets) {
    const bool skipped =
        packet.Data[4] == 6 && packet.Data.size() > 10 && (packet.Data[10] == 0xDE || packet.Data[10] == 2);
    if (!packet.FromServer || skipped) continue;  // services, and another table of types
    Bytes& data = fromServer.emplace_back(packet).Data;
    if (session.Images.Column != kSmall.Column && data[4] == 6 && data.size() > 10 && data[10] == 0x10) {
      // The length of a description's identity takes 4 bytes there, not 1.
      data.erase(data.begin() + 12, data.begin() + 15);
      uint8_t& low = data[data[0] || data[1] ? 1 : 3];
      ASSERT_GE(low, 3);
      low -= 3;
    }
  }
  TScript script(fromServer);
  TNetPacketStream stream;
  ASSERT_FALSE(stream.ConnectToAddress(std::make_unique<TScriptedStream>(script), "(X=)", false));
  NativeReader reader(stream, session.Images);
  reader.Begin({});
  reader.Level = std::min(ReadProtocolAnswer(reader).Level, session.Level);
  EXPECT_EQ(reader.Level, session.Level);

  std::vector<int> errors;
  size_t rows = 0;
  TCursor cursor;
  cursor.Rows = std::make_unique<TRowSet>();
  for (const TRecordedPacket& packet : packets) {
    const auto call = packet.FromServer ? std::nullopt : CallIn(packet.Data);
    if (!call) continue;
    const auto [function, sequence] = *call;
    SCOPED_TRACE(testing::Message() << "call " << int{sequence});
    const bool query = function == 0x5E || function == 0x05;
    const bool logon = function == 0x73 || function == 0x76;
    reader.Begin(query ? cursor.Rows->Begin() : TWireBuffer());
    if (function == 0x3B) {  // the version
      reader.Raw(3);
      reader.Value();
      reader.Int(4);
    }
    Ignored binds;
    TAnswer answer(reader,
                   logon   ? TCallKind::Logon
                   : query ? TCallKind::Execute
                           : TCallKind::Plain,
                   query ? &cursor : nullptr, query && HasDirections(packets, &packet) ? &binds : nullptr);
    ASSERT_NO_THROW(answer.Read());
    EXPECT_TRUE(reader.Empty());
    if (query || logon) {
      EXPECT_EQ(answer.End.Sequence, sequence);
      errors.push_back(answer.End.Error);
    }
    if (query) {
      cursor.Rows->End(reader.TakeBuffer());
      rows += cursor.Rows->Available();
    }
  }
  EXPECT_TRUE(script.AllRead());
  EXPECT_EQ(errors, session.Errors);
  EXPECT_EQ(rows, session.Rows);
}

INSTANTIATE_TEST_SUITE_P(
    Recordings, NativeSession,
    testing::Values(TNativeSession{"10g-login-select.txt", 0, 99, kSmall, 4, {0, 0, 0}, 1},
                    TNativeSession{"10g-login-refused.txt", 0, 99, kSmall, 4, {0, 1017}, 0},
                    TNativeSession{"11.1-native-blocks-with-binds.txt",
                                   0,
                                   99,
                                   kFieldByField,
                                   5,
                                   {0, 0, 0, 1403, 0, 1403, 1403, 0, 1403},
                                   2},
                    TNativeSession{
                        "11.2-native-sysdba.txt", 0, 31, kFieldByField, 6, {1017, 1031, 1017, 1031}, 0},
                    TNativeSession{"11.2-native-sysdba.txt", 31, 99, kFieldByField, 6, {0, 0}, 0},
                    TNativeSession{"19.3-native-level7-session.txt", 0, 99, kLarge, 7, {0, 0, 0, 1403}, 1}));

class Images : public TCellObjects {
 public:
  void StoreBytes(void*, uint32_t, std::span<const uint8_t> data) override {
    All.emplace_back(data.begin(), data.end());
  }
  std::span<const uint8_t> Load(void*, uint32_t) override { return {}; }
  std::vector<Bytes> All;
};

// A query and its fetch, messages without packets around them. The XML is stored in binary.
TEST(NativeMessages, XmlTypeValuesAreObjects) {
  const std::vector<TRecordedPacket> messages = ReadRecording("11.2-native-xmltype-and-block.txt");
  std::vector<TRecordedPacket> packets{{true, Bytes(32)}};
  packets[0].Data[1] = 32;
  packets[0].Data[4] = 2;
  packets[0].Data[8] = 1;
  packets[0].Data[9] = 0x39;
  packets[0].Data[12] = 0x20;
  for (const TRecordedPacket& message : messages) {
    if (message.Data[0] != 0x10 && message.Data[0] != 6) continue;
    Bytes packet(10);
    packet.insert(packet.end(), message.Data.begin(), message.Data.end());
    if (message.Data[0] == 0x10) packet.erase(packet.begin() + 12, packet.begin() + 15);
    packet[0] = static_cast<uint8_t>(packet.size() >> 8);
    packet[1] = static_cast<uint8_t>(packet.size());
    packet[4] = 6;
    packets.push_back({true, packet});
  }
  TScript script(packets);
  TNetPacketStream stream;
  ASSERT_FALSE(stream.ConnectToAddress(std::make_unique<TScriptedStream>(script), "(X=)", false));
  NativeReader reader(stream, kLarge);
  reader.Level = 6;
  TCursor cursor;
  cursor.Rows = std::make_unique<TRowSet>();
  for (int i = 0; i < 2; ++i) {
    reader.Begin(cursor.Rows->Begin());
    TAnswer(reader, TCallKind::Execute, &cursor).Read();
    EXPECT_TRUE(reader.Empty());
    cursor.Rows->End(reader.TakeBuffer());
  }
  ASSERT_EQ(cursor.Columns.size(), 2u);
  EXPECT_EQ(cursor.Columns[1].TypeName, u"XMLTYPE");
  ASSERT_EQ(cursor.Rows->Available(), 106u);
  Images images;
  TValueBuffer defines[2];
  defines[1].Type = otNamedObject;
  defines[1].Objects = &images;
  cursor.Rows->Define(defines);
  cursor.Rows->Deliver(0, 106);
  for (const Bytes& image : images.All) EXPECT_THROW(ReadXmlImage(image), TNetError);
}

}  // namespace
}  // namespace tervak

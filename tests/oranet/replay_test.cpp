// Whole recorded sessions, played against the client: every answer is read to its last byte, and every
// request is compared with what the recorded client sent.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/rand.h>

#include <deque>

#include "oranet/recordings.h"
#include "oranet/session_fixture.h"
#include "tervak/crypto/logon_keys.h"
#include "tervak/runtime/hex.h"

namespace tervak {
namespace {

// The random bytes of a recorded client, as far as they are known.
class FixedRandom {
 public:
  explicit FixedRandom(std::deque<Bytes> bytes) : FOld(RAND_get_rand_method()) {
    Queue = std::move(bytes);
    static constexpr RAND_METHOD kMethod = {nullptr, Fill, nullptr, nullptr, Fill, [] { return 1; }};
    RAND_set_rand_method(&kMethod);
  }
  ~FixedRandom() { RAND_set_rand_method(FOld); }

 private:
  static int Fill(unsigned char* to, int count) {
    if (Queue.empty() || Queue.front().size() != static_cast<size_t>(count)) return 0;
    std::copy(Queue.front().begin(), Queue.front().end(), to);
    Queue.pop_front();
    return 1;
  }
  static inline std::deque<Bytes> Queue;
  const RAND_METHOD* FOld;
};

// A message's fields in the universal form, as simple as they can be read.
struct TFields {
  const Bytes& Data;
  size_t At;

  uint64_t Int() {
    uint64_t value = 0;
    for (size_t count = Byte(); count > 0; --count) value = value << 8 | Byte();
    return value;
  }
  uint8_t Byte() { return Data.at(At++); }
  AnsiString Text() {
    if (Int() == 0) return {};
    return Bare(Byte());
  }
  AnsiString Bare(size_t length) {
    AnsiString text;
    while (length-- > 0) text += static_cast<char>(Byte());
    return text;
  }
};

struct TPair {
  AnsiString Key, Value;
  uint64_t Flag;
  size_t ValueAt;  // where its bytes begin
};

size_t Find(const Bytes& data, AnsiView text) {
  return static_cast<size_t>(std::search(data.begin(), data.end(), text.begin(), text.end()) - data.begin());
}

std::vector<TPair> Pairs(const Bytes& packet, AnsiView firstKey, size_t count) {
  std::vector<TPair> pairs;
  for (TFields fields{packet, Find(packet, firstKey) - 3}; count > 0; --count) {
    TPair& pair = pairs.emplace_back();
    pair.Key = fields.Text();
    pair.Value = fields.Text();
    pair.ValueAt = fields.At - pair.Value.size();
    pair.Flag = fields.Int();
  }
  return pairs;
}

const TPair& Pair(const std::vector<TPair>& pairs, AnsiView key) {
  for (const TPair& pair : pairs)
    if (pair.Key == key) return pair;
  throw std::out_of_range(std::string(key));
}

std::string Hex(std::span<const uint8_t> bytes) { return ToUtf8(BinToHex(bytes)); }

struct TRecordedSession {
  const char* File;
  size_t Packets;            // the recording goes on with other sessions
  const char16_t* Password;  // nullptr: not known, and what depends on it was replaced
  std::vector<int> Errors;   // of its statements
  std::string Rows;          // of its query
};

class Replay : public testing::TestWithParam<TRecordedSession> {
 protected:
  void Prepare() {
    FPackets = ReadRecording(GetParam().File);
    if (FPackets.empty()) return;
    FPackets.resize(std::min(FPackets.size(), GetParam().Packets));

    std::vector<size_t> logon;  // phase one's answer, phase two, its answer
    for (size_t i = 0; i < FPackets.size(); ++i)
      if (Find(FPackets[i].Data, "AUTH_SESSKEY") < FPackets[i].Data.size() ||
          Find(FPackets[i].Data, "AUTH_SVR_RESPONSE") < FPackets[i].Data.size())
        logon.push_back(i);
    ASSERT_EQ(logon.size(), 3u);
    const auto asked = Pairs(FPackets[logon[0]].Data, "AUTH_SESSKEY", 5);
    const auto sent = Pairs(FPackets[logon[1]].Data, "AUTH_PASSWORD", 14);
    TLogonChallenge challenge;
    challenge.Verifier = static_cast<uint32_t>(Pair(asked, "AUTH_VFR_DATA").Flag);
    challenge.Salt = FromHex(Pair(asked, "AUTH_VFR_DATA").Value);
    challenge.SessionKey = FromHex(Pair(asked, "AUTH_SESSKEY").Value);
    challenge.MixingSalt = FromHex(Pair(asked, "AUTH_PBKDF2_CSK_SALT").Value);

    TFields fields{FPackets[logon[1]].Data, Find(FPackets[logon[1]].Data, "\x03\x73") + 5};
    const uint64_t length = fields.Int();
    fields.At += 8 - 1;
    User = FromUtf8(fields.Bare(length));
    Password = GetParam().Password ? GetParam().Password : u"unknown";
    const Bytes clientKey =
        TLogonKeys::PlainKey(challenge, User, Password, FromHex(Pair(sent, "AUTH_SESSKEY").Value));
    TLogonKeys keys(challenge, User, Password, clientKey);
    Bytes password(16), speedy(16);
    if (GetParam().Password) {
      password = keys.Decrypt(Pair(sent, "AUTH_PASSWORD").Value);
      speedy = keys.Decrypt(Pair(sent, "AUTH_PBKDF2_SPEEDY_KEY").Value);
      password.resize(16);
      speedy.resize(16);
    } else {
      Bytes& answer = FPackets[logon[2]].Data;
      const size_t key = Find(answer, "AUTH_SVR_RESPONSE");
      const AnsiString proof = keys.EncryptPassword(u"SERVER_TO_CLIENT", Bytes(16, 1));
      std::copy(proof.begin(), proof.end(), answer.begin() + static_cast<ptrdiff_t>(key + 17 + 3));
    }
    Random = {Bytes(8, 9), clientKey, password, speedy};
    Script = std::make_unique<TScript>(FPackets);
  }

  // Runs the statement of a recorded request, on the same cursor and with the same options.
  int Run(TTCSession& session, const Bytes& request, std::string& rows) {
    TFields fields{request, 10};
    if (fields.Byte() == 0x11) {  // a closed cursor
      TCursor closed;
      closed.Id = request.at(18);
      session.CloseCursor(closed);
    }
    fields.At = Find(request, "\x03\x5E") + 4;
    const uint64_t options = fields.Int();
    FCursor.Id = static_cast<uint32_t>(fields.Int());
    FCursor.Parsed = false;
    fields.Byte();
    const uint64_t length = fields.Int();
    fields.At += 5;
    const bool ahead = fields.Int() != 0;
    const auto prefetch = static_cast<uint32_t>(fields.Int());
    const size_t verb =
        std::min({Find(request, "INSERT"), Find(request, "UPDATE"), Find(request, "DELETE ")});
    const String sql = FromUtf8(SqlOf(request, length));
    TExecuteRequest execute{.Sql = sql,
                            .Class = ahead                   ? TStatementClass::Query
                                     : verb < request.size() ? TStatementClass::Dml
                                                             : TStatementClass::Other,
                            .Prefetch = prefetch,
                            .CommitOnSuccess = (options & 0x100) != 0};
    const int error = ErrorOf([&] { session.Execute(FCursor, execute); }).first;
    if (!error && ahead) rows = Rows(session, FCursor);
    return error;
  }
  static AnsiString SqlOf(const Bytes& request, size_t length) {
    size_t at = request.size();  // the vector behind the text has no letters
    while (request[at - 1] < ' ' || request[at - 1] >= 0x80) --at;
    return {request.begin() + static_cast<ptrdiff_t>(at - length),
            request.begin() + static_cast<ptrdiff_t>(at)};
  }

  std::vector<TRecordedPacket> FPackets;
  std::unique_ptr<TScript> Script;
  std::deque<Bytes> Random;
  String User, Password;
  TCursor FCursor;
};

TEST_P(Replay, SaysAndUnderstandsWhatWasRecorded) {
  Prepare();
  FixedRandom random(Random);
  Made<TScriptedHandler> handler(*Script);
  TConnectSettings settings;
  settings.Server = u"localhost:1521:" + String(200, u'x');  // so long that it takes a packet of its own
  settings.IOHandler = &handler;
  TTCSession session;
  session.Connect(settings);
  session.Logon({.Username = User, .Password = Password});
  EXPECT_TRUE(session.ServerBanner().starts_with(u"Oracle Database Release 2"))
      << ToUtf8(session.ServerBanner());

  std::vector<int> errors;
  std::string rows;
  for (size_t i = 0; i < FPackets.size(); ++i) {
    const Bytes& request = FPackets[i].Data;
    if (!FPackets[i].FromServer && Find(request, "\x03\x5E") < request.size())
      errors.push_back(Run(session, request, rows));
  }
  EXPECT_EQ(errors, GetParam().Errors);
  EXPECT_EQ(rows, GetParam().Rows);
  if (!FPackets.back().FromServer) session.Logoff();  // one recording ends earlier
  EXPECT_TRUE(Script->AllRead());

  // Names, hosts and keys differ, and so do the lengths that count them.
  const auto part = [](const Bytes& packet, size_t from, size_t count) {
    return Hex(std::span(packet).subspan(from, count));
  };
  bool negotiated = false;
  for (size_t i = 0; i < Script->Sent.size(); ++i) {
    SCOPED_TRACE(testing::Message() << "packet " << i);
    const Bytes &ours = Script->Sent[i], &theirs = Script->Recorded(i);
    const auto has = [&](AnsiView text) { return Find(ours, text) < ours.size(); };
    if (ours[4] == 1) {
      Bytes expected = theirs;
      expected[12] &= ~4;  // no breaks by urgent data,
      expected[73] = 0;    // and no test of them
      EXPECT_EQ(part(ours, 8, 16), part(expected, 8, 16));
      EXPECT_EQ(part(ours, 26, 8), part(expected, 26, 8));
      EXPECT_EQ(part(ours, 58, 16), part(expected, 58, 16));
    } else if (has("AUTH_PASSWORD")) {
      auto expected = Pairs(theirs, "AUTH_PASSWORD", 14);
      std::erase_if(expected,
                    [](const TPair& pair) { return pair.Key == "AUTH_COPYRIGHT"; });  // of another product
      TFields head{ours, Find(ours, "\x03\x73") + 5};
      head.Int();  // length of the name
      head.Int();  // mode
      head.Byte();
      const auto sent = Pairs(ours, "AUTH_PASSWORD", head.Int());
      if (sent.size() < expected.size())
        std::erase_if(expected, [](const TPair& pair) { return pair.Key == "AUTH_CONNECT_STRING"; });
      ASSERT_EQ(sent.size(), expected.size());
      for (size_t p = 0; p < sent.size(); ++p) {
        EXPECT_EQ(sent[p].Key, expected[p].Key);
        EXPECT_EQ(sent[p].Flag, expected[p].Flag);
        if ((p < 3 && GetParam().Password) || sent[p].Key == "SESSION_CLIENT_LOBATTR" ||
            sent[p].Key == "AUTH_ACL") {
          EXPECT_EQ(sent[p].Value, expected[p].Value) << sent[p].Key;
        }
      }
    } else if (has("AUTH_TERMINAL")) {
      const auto sent = Pairs(ours, "AUTH_TERMINAL", 5), expected = Pairs(theirs, "AUTH_TERMINAL", 5);
      for (size_t p = 0; p < sent.size(); ++p) EXPECT_EQ(sent[p].Key, expected[p].Key);
      const size_t at = Find(ours, "\x69\x03\x69\x03"), there = Find(theirs, "\x69\x03\x69\x03");
      negotiated = part(ours, at, 2781) == part(theirs, there, 2781);  // capabilities and all types
    } else if (has("\x03\x5E")) {
      EXPECT_EQ(Hex(ours), Hex(theirs));
    }
  }
  // The other two recorded clients sent other capabilities.
  if (GetParam().Rows.size()) {
    EXPECT_TRUE(negotiated);
  }
}

TEST_P(Replay, PassesOverAnUnknownMessage) {
  Prepare();
  for (TRecordedPacket& packet : FPackets)
    if (const size_t at = Find(packet.Data, "\x17\x05\x01\x01\x10");
        packet.FromServer && at < packet.Data.size())
      packet.Data[at + 1] = 0x77;
  TScript script(FPackets);
  FixedRandom random(Random);
  Made<TScriptedHandler> handler(script);
  TConnectSettings settings;
  settings.Server = u"localhost:1521:" + String(200, u'x');
  settings.IOHandler = &handler;
  TTCSession session;
  session.Connect(settings);
  session.Logon({.Username = User, .Password = Password});
}

INSTANTIATE_TEST_SUITE_P(
    Recordings, Replay,
    testing::Values(TRecordedSession{"23ai-dml-and-query.txt",
                                     99,
                                     nullptr,
                                     {0, 0, 0, 1, 0, 0, 904, 0, 900},
                                     "1|Alice|5000\n2|Bob|3000\n"},
                    TRecordedSession{"23ai-ddl-grants.txt", 99, nullptr, {0, 1918, 0, 0, 0, 0, 0, 0}, ""},
                    TRecordedSession{"23ai-logon-known-password-1.txt", 15, u"testuser00001", {0}, ""}));

}  // namespace
}  // namespace tervak

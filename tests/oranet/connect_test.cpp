// What happens before a session stands, and when a server falls silent.
#include <gtest/gtest.h>

#include <cerrno>
#include <deque>

#include "oranet/recordings.h"
#include "oranet/session_fixture.h"
#include "tervak/oranet/answer.h"

namespace tervak {
namespace {

std::string TextOf(const Bytes& packet, size_t from) {
  return {packet.begin() + static_cast<ptrdiff_t>(from), packet.end()};
}

struct TListenerCase {
  const char* File;
  int Error;
  int Connects;    // attempts at an address
  int Handshakes;  // TLS
};

class Listener : public testing::TestWithParam<TListenerCase> {};

TEST_P(Listener, IsUnderstood) {
  TScript script(ReadRecording(GetParam().File));
  Made<TScriptedHandler> handler(script);
  TNetPacketStream stream;
  int connects = 0;
  AnsiString data(240, 'x');
  const int error = ErrorOf([&] {
                      for (bool again = true; again;) {
                        const auto redirect =
                            stream.ConnectToAddress(handler.Open(u"", 0, 0), data, connects++ > 0, &handler);
                        again = redirect.has_value();
                        if (redirect) {
                          EXPECT_TRUE(redirect->Address.starts_with("(DESCRIPTION=")) << redirect->Address;
                          if (!redirect->ConnectData.empty()) data = redirect->ConnectData;
                        }
                      }
                    }).first;
  EXPECT_EQ(error, GetParam().Error);
  EXPECT_EQ(connects, GetParam().Connects);
  EXPECT_EQ(handler.Handshakes, GetParam().Handshakes);
  if (connects == 2 && data[0] == '(') {  // what the listener said goes to the next one
    const Bytes& sent = script.Sent.back();
    const std::string text = TextOf(sent, 10);
    const size_t without = text.size() - 3;  // the recorded client adds an id
    EXPECT_EQ(text.substr(0, without),
              TextOf(script.Recorded(script.Sent.size() - 1), 10).substr(0, without));
    EXPECT_EQ(script.Sent[script.Sent.size() - 2][5], 4);
  }
}

INSTANTIATE_TEST_SUITE_P(Recordings, Listener,
                         testing::Values(TListenerCase{"refuse.txt", 12514, 1, 0},
                                         TListenerCase{"refuse-11.2.txt", 12514, 1, 0},
                                         TListenerCase{"redirect-then-refuse.txt", 12514, 2, 0},
                                         TListenerCase{"tls-resend-08.txt", 3113, 1, 1}));

TEST(IOHandler, MayNotKnowHowToStartTlsAnew) {
  class Handler : public TCRIOHandler {
    std::unique_ptr<TCRVio> Open(const String&, int, int) override { return nullptr; }
  };
  Made<Handler> handler;
  TScript none({});
  TScriptedStream stream(none);
  EXPECT_THROW(handler.NewHandshake(stream), SocketException);
}

// Gives its pieces one by one, and nothing for a long time where one is empty.
class Halting : public TCRVio {
 public:
  explicit Halting(std::deque<Bytes> pieces) : FPieces(std::move(pieces)) {}
  void Connect() override {}
  void Close() noexcept override {}
  void Abort() noexcept override {}
  bool GetConnected() const override { return true; }
  size_t Read(uint8_t* buffer, size_t) override {
    if (FPieces.empty()) return 0;
    const Bytes piece = std::move(FPieces.front());
    FPieces.pop_front();
    if (piece.empty()) throw SocketException(u"timed out", ETIMEDOUT);
    std::copy(piece.begin(), piece.end(), buffer);
    return piece.size();
  }

 protected:
  size_t DoWrite(const uint8_t*, size_t count) override { return count; }

 private:
  std::deque<Bytes> FPieces;
};

TEST(Silence, EndsTheConnectionWithinAMessageOnly) {
  const Bytes accept{0, 32, 0, 0, 2, 0, 0, 0, 1, 0x39, 0, 0, 8, 0, 0x7F, 0xFF, 1, 0, 0, 0, 0, 32, 0x41, 0x41};
  const auto read = [&](Bytes first, Bytes second) {
    Bytes whole = accept;
    whole.resize(32);
    TNetPacketStream stream;
    EXPECT_FALSE(stream.ConnectToAddress(
        std::make_unique<Halting>(std::deque<Bytes>{whole, {}, {}, first, {}, second}), "(X=)", false));
    TMessageReader reader(stream);
    reader.Begin({});
    TAnswer answer(reader, TCallKind::Plain);
    return ErrorOf([&] { answer.Read(); });
  };
  const Bytes flush{0, 11, 0, 0, 6, 0, 0, 0, 0, 0, 0x13}, end{0, 15, 0, 0, 6, 0, 0, 0, 0, 0, 9, 1, 1, 1, 2};
  EXPECT_EQ(read(flush, end).first, 0);  // the server works
  const Bytes control{0, 10, 0, 0, 14, 0, 0, 0, 0, 9};
  const Bytes withId{0, 20, 0, 0, 6, 0, 0, 0, 0, 0, 0x17, 7, 1, 1, 1, 0xAB, 9, 1, 1, 0};
  EXPECT_EQ(read(control, withId).first, 0);  // a commit whose transaction has an id
  const Bytes half{0, 13, 0, 0, 6, 0, 0, 0, 0, 0, 9, 1, 1}, rest{0, 12, 0, 0, 6, 0, 0, 0, 0, 0, 1, 2};
  const auto [code, text] = read(half, rest);
  EXPECT_EQ(code, 3113);
  EXPECT_NE(text.find("in the middle of an answer"), std::string::npos) << text;
}

// A listener that accepts, and then does as the test wants.
class Accepting : public TCRIOHandler {
 public:
  explicit Accepting(std::function<size_t(uint8_t*, size_t)> then) : TCRIOHandler(nullptr), Then(then) {}
  std::unique_ptr<TCRVio> Open(const String&, int, int) override {
    struct TStream : TScriptedStream {
      explicit TStream(Accepting& owner) : TScriptedStream(owner.Script), Owner(owner) {}
      size_t Read(uint8_t* buffer, size_t count) override {
        const size_t got = TScriptedStream::Read(buffer, count);
        return got ? got : Owner.Then(buffer, count);
      }
      Accepting& Owner;
    };
    return std::make_unique<TStream>(*this);
  }
  std::function<size_t(uint8_t*, size_t)> Then;
  TScript Script{{{true, {0, 32, 0, 0, 2, 0,  0, 0, 1, 0x39, 0, 0, 8, 0, 0x7F, 0xFF,
                          1, 0,  0, 0, 0, 32, 4, 4, 0, 0,    0, 0, 0, 0, 0,    0}}}};
};

TEST(Silence, EndsTheConnectionBeforeTheLogon) {
  int waits = 0;
  Made<Accepting> handler([&](uint8_t*, size_t) -> size_t {
    throw SocketException(u"timed out", ++waits < 5 ? ETIMEDOUT : ECONNRESET);
  });
  TConnectSettings settings;
  settings.IOHandler = &handler;
  EXPECT_EQ(ErrorOf([&] { TTCSession().Connect(settings); }).first, 12170);
  EXPECT_EQ(waits, 1);
}

TEST(Answers, AreShortBeforeTheLogon) {
  const size_t packet = 32768;
  size_t sent = 0;
  Made<Accepting> handler([&](uint8_t* buffer, size_t count) -> size_t {
    if (sent > 64 << 20) return 0;
    static constexpr uint8_t kHead[] = {packet >> 8, packet & 0xFF, 0, 0, 6, 0, 0, 0, 0, 0, 1, 6, 0};
    for (size_t i = 0; i < count; ++i, ++sent) {
      const size_t at = sent % packet, head = sent < packet ? sizeof kHead : sizeof kHead - 3;
      buffer[i] = at < head ? kHead[at] : 'x';
    }
    return count;
  });
  TConnectSettings settings;
  settings.IOHandler = &handler;
  const auto error = ErrorOf([&] { TTCSession().Connect(settings); });
  EXPECT_NE(error.second.find("too long"), std::string::npos) << error.second;
}

}  // namespace
}  // namespace tervak

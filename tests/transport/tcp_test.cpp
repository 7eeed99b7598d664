#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <thread>

#include "tervak/runtime/text.h"
#include "tervak/transport/vio.h"

namespace tervak {
namespace {

// Takes one connection on a loopback port and plays a script: awaits the bytes of each step, then answers.
class ScriptedPeer {
 public:
  struct Step {
    std::string Expected, Answer;
  };

  explicit ScriptedPeer(std::vector<Step> script = {}) : FListener(::socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (bind(FListener, reinterpret_cast<sockaddr*>(&address), size) || listen(FListener, 1)) abort();
    getsockname(FListener, reinterpret_cast<sockaddr*>(&address), &size);
    FPort = ntohs(address.sin_port);
    const timeval patience{10, 0};
    setsockopt(FListener, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    FThread = std::thread([this, script = std::move(script), patience] {
      const int peer = accept(FListener, nullptr, nullptr);
      if (peer < 0) return;
      setsockopt(peer, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
      for (const Step& step : script) {
        std::string got(step.Expected.size(), '\0');
        const ssize_t count = recv(peer, got.data(), got.size(), MSG_WAITALL);
        if (count != static_cast<ssize_t>(got.size()) || got != step.Expected) {
          ADD_FAILURE() << "the peer received "
                        << testing::PrintToString(got.substr(0, std::max<ssize_t>(count, 0)));
          break;
        }
        send(peer, step.Answer.data(), step.Answer.size(), MSG_NOSIGNAL);
      }
      ::close(peer);
    });
  }
  ~ScriptedPeer() {
    FThread.join();
    ::close(FListener);
  }
  int Port() const { return FPort; }

 private:
  int FListener, FPort;
  std::thread FThread;
};

std::string ReadAll(TCRVio& stream) {
  std::string all;
  uint8_t buffer[64];
  while (const size_t got = stream.Read(buffer, sizeof buffer)) all.append(buffer, buffer + got);
  return all;
}

TEST(TcpStream, TalksAndEnds) {
  ScriptedPeer peer(std::vector<ScriptedPeer::Step>{{"hello", "world"}});
  TCRVioTcp stream(u"", 0, TIPVersion::ivIPv4);
  stream.SetHost(u"localhost");
  stream.SetPort(peer.Port());
  stream.SetSendTimeout(5);
  ASSERT_TRUE(stream.TryConnect());
  EXPECT_THROW(stream.SetPort(1), SocketException);
  const uint8_t text[] = "--hello";
  EXPECT_EQ(stream.Write(text, 2, 5), 5u);
  EXPECT_EQ(ReadAll(stream), "world");
  stream.Close();
  stream.Close();
  EXPECT_FALSE(stream.GetConnected());
  EXPECT_EQ(stream.Write(text, 0, 1), 0u);
  EXPECT_FALSE(stream.LastError().empty());
}

TEST(TcpStream, FailureNamesTheServer) {
  int port;
  {
    ScriptedPeer peer;
    port = peer.Port();
    TCRVioTcp(u"127.0.0.1", port, TIPVersion::ivIPv4).TryConnect();
  }
  TCRVioTcp stream(u"127.0.0.1", port, TIPVersion::ivIPv4);
  EXPECT_FALSE(stream.TryConnect());
  EXPECT_EQ(stream.LastErrorCode(), ECONNREFUSED);
  EXPECT_NE(stream.LastError().find(u"127.0.0.1"), String::npos);
}

TEST(TcpStream, ConnectTimeoutHolds) {
  // A full backlog answers nobody.
  const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(listener, 0), 0);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  std::vector<std::unique_ptr<TCRVioTcp>> streams;
  bool timedOut = false;
  for (int i = 0; i < 4 && !timedOut; ++i) {
    auto& stream = streams.emplace_back(
        std::make_unique<TCRVioTcp>(u"127.0.0.1", ntohs(address.sin_port), TIPVersion::ivIPv4));
    stream->SetConnectTimeout(1);
    timedOut = !stream->TryConnect();
    if (timedOut) {
      EXPECT_EQ(stream->LastErrorCode(), ETIMEDOUT);
    }
  }
  EXPECT_TRUE(timedOut);
  ::close(listener);
}

TEST(Proxy, CarriesTheConnection) {
  using std::string;
  using namespace std::string_literals;
  const struct {
    const char* Name;
    TCRSocksVersion Version;
    bool ResolveDNS;
    const char16_t* User;
    std::vector<ScriptedPeer::Step> Script;
    const char* Rest;  // what the server behind it says at once; null: the proxy refuses
  } cases[] = {
      {"socks 4",
       TCRSocksVersion::svSocks4,
       false,
       u"me",
       {{"\x04\x01\x05\xF1\x7F\0\0\x01me\0"s, "\0\x5A\0\0\0\0\0\0data"s}},
       "data"},
      {"socks 4 name",
       TCRSocksVersion::svSocks4,
       true,
       u"",
       {{"\x04\x01\x05\xF1\0\0\0\x01\0"
         "127.0.0.1\0"s,
         "\0\x5B\0\0\0\0\0\0"s}},
       nullptr},
      {"socks 5",
       TCRSocksVersion::svSocks5,
       false,
       u"me",
       {{"\x05\x02\0\x02"s, "\x05\x02"s},
        {"\x01\x02me\x02pw"s, "\x01\0"s},
        {"\x05\x01\0\x01\x7F\0\0\x01\x05\xF1"s, "\x05\0\0\x01\0\0\0\0\0\0data"s}},
       "data"},
      {"socks 5 name",
       TCRSocksVersion::svSocks5,
       true,
       u"",
       {{"\x05\x01\0"s, "\x05\0"s},
        {"\x05\x01\0\x03\x09"
         "127.0.0.1\x05\xF1"s,
         "\x05\0\0\x03\x01x\0\0data"s}},
       "data"},
      {"socks 5 from an IPv6 address",
       TCRSocksVersion::svSocks5,
       false,
       u"",
       {{"\x05\x01\0"s, "\x05\0"s},
        {"\x05\x01\0\x01\x7F\0\0\x01\x05\xF1"s, "\x05\0\0\x04"s + string(18, '\0') + "data"}},
       "data"},
      {"socks 5 password",
       TCRSocksVersion::svSocks5,
       false,
       u"me",
       {{"\x05\x02\0\x02"s, "\x05\x02"s}, {"\x01\x02me\x02pw"s, "\x01\x01"s}},
       nullptr},
      {"http",
       TCRSocksVersion::svHttpConnect,
       true,
       u"me",
       {{"CONNECT 127.0.0.1:1521 HTTP/1.1\r\nHost: 127.0.0.1:1521\r\n"
         "Proxy-Authorization: Basic bWU6cHc=\r\n\r\n",
         "HTTP/1.1 200 OK\r\nX: y\r\n\r\ndata"}},
       "data"},
      {"http refused",
       TCRSocksVersion::svHttpConnect,
       true,
       u"",
       {{"CONNECT 127.0.0.1:1521 HTTP/1.1\r\nHost: 127.0.0.1:1521\r\n\r\n",
         "HTTP/1.1 403 Forbidden\r\n\r\n"}},
       nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Name);
    ScriptedPeer peer(c.Script);
    TCRVioTcp stream(u"127.0.0.1", 1521, TIPVersion::ivIPv4);
    TProxyOptions proxy;
    proxy.Hostname = u"127.0.0.1";
    proxy.Port = peer.Port();
    proxy.Username = c.User;
    proxy.Password = u"pw";
    proxy.SocksVersion = c.Version;
    proxy.ResolveDNS = c.ResolveDNS;
    stream.SetProxy(proxy);
    EXPECT_EQ(stream.TryConnect(), c.Rest != nullptr) << ToUtf8(stream.LastError());
    if (stream.GetConnected()) {
      EXPECT_EQ(ReadAll(stream), c.Rest ? c.Rest : "");
    } else {
      EXPECT_TRUE(stream.LastError().starts_with(u"Proxy: "));
    }
  }
}

}  // namespace
}  // namespace tervak

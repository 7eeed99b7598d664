#include "tervak/components/sql_monitor.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include "components_fixture.h"

namespace tervak {
namespace {

class TTestMonitor : public TCustomDASQLMonitor {
 public:
  static TCustomDASQLMonitor* Get() { return Current; }

 protected:
  void AfterConstruction() override {
    TCustomDASQLMonitor::AfterConstruction();
    Current = this;
  }
  void BeforeDestruction() noexcept override {
    Current = nullptr;
    TCustomDASQLMonitor::BeforeDestruction();
  }

 private:
  static inline TTestMonitor* Current = nullptr;
};

class TMonitoredConnection : public TTestConnection {
 public:
  TSQLMonitorClass GetSQLMonitorClass() const override { return &TTestMonitor::Get; }
};

class MonitorTest : public ComponentsTest {
 protected:
  MonitorTest() {
    FMonitored.SetName(u"Main");
    FMonitored.SetUsername(u"scott");
    FMonitored.SetServer(u"db1");
    FStatement.SetConnection(&FMonitored);
    FMonitor->OnSQL = [&](const TObject*, const String& text, TDATraceFlag) { FHeard.push_back(text); };
  }
  String ParamText(const std::function<void(TDAParam&)>& set) {
    FStatement.SetSQL(u"DELETE FROM EMP WHERE ID = :P");
    TDAParam& param = FStatement.Params()[0];
    param.ParamType = ptInput;
    set(param);
    FHeard.clear();
    FStatement.Execute();
    FStatement.SetSQL(u"");
    return FHeard.empty() ? String()
                          : StringReplace(FHeard.back(), u"DELETE FROM EMP WHERE ID = :P\r\n", u"");
  }

  std::vector<String> FHeard;
  Made<TMonitoredConnection> FMonitored;
  Own<TTestMonitor> FMonitor = New<TTestMonitor>();
};

TEST_F(MonitorTest, OnSQLGetsWhatTheFlagsSay) {
  FMonitor->SetOptions(0);
  FStatement.SetSQL(u"DELETE FROM EMP ");
  const auto run = [&] {
    FMonitored.StartTransaction();
    FStatement.Prepare();
    FStatement.Execute();
    FMonitored.Savepoint(u"A");
    FMonitored.Commit();
    FServer.Fail(u"execute", {.Message = u"No table"});
    EXPECT_THROW(FStatement.Execute(), EDAError);
    FStatement.UnPrepare();
  };
  FMonitored.Connect();
  run();
  EXPECT_EQ(FHeard, (std::vector<String>{u"Connect: scott@db1", u"Start: ", u"Prepare: DELETE FROM EMP",
                                         u"DELETE FROM EMP", u"Savepoint A ", u"Commit: ", u"DELETE FROM EMP",
                                         u"Error: No table"}));
  FHeard.clear();
  FMonitor->TraceFlags = tfTransact;
  FMonitor->SetOptions(moHandled);
  run();
  ASSERT_EQ(FHeard.size(), 3u);
  EXPECT_TRUE(FHeard[0].starts_with(u"Start:  [$")) << ToUtf8(FHeard[0]);
  FMonitor->SetActive(false);
  run();
  EXPECT_EQ(FHeard.size(), 3u);
}

TEST_F(MonitorTest, ParametersAsText) {
  FMonitor->SetOptions(0);
  const struct {
    std::function<void(TDAParam&)> Set;
    StringView Text;
  } cases[] = {
      {[](auto& p) { p.SetAsInteger(5); }, u":P(Integer,IN)=5"},
      {[](auto& p) { p.SetAsAnsiString("abc"); }, u":P(String[3],IN)='abc'"},
      {[](auto& p) { p.SetDataType(ftInteger), p.Clear(); }, u":P(Integer,IN)=<NULL>"},
      {[](auto& p) { p.SetAsBlob(Bytes(100)); }, u":P(Blob,IN)=<BLOB:100>"},
      {[](auto& p) { p.SetDataType(ftInteger), p.SetArraySize(10); }, u":P(Integer,IN)=<ARRAY[10]>"},
      {[](auto& p) { p.SetAsBytes(Bytes(7)), p.ParamType = ptUnknown; }, u":P(Bytes)=<BLOB:7>"},
      {[](auto& p) { p.SetAsAnsiString("x"), p.Encryptor = [](const Variant& plain) { return plain; }; },
       u":P(String,IN)=<ENCRYPTED>"},
  };
  for (const auto& test : cases) EXPECT_EQ(ParamText(test.Set), String(test.Text));
}

// --- The monitoring application

class TListener {
 public:
  TListener() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (bind(FSocket, reinterpret_cast<sockaddr*>(&address), size) || listen(FSocket, 5)) abort();
    getsockname(FSocket, reinterpret_cast<sockaddr*>(&address), &size);
    Port = ntohs(address.sin_port);
    const timeval patience{10, 0};
    setsockopt(FSocket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  }
  ~TListener() { close(FSocket); }
  std::string Receive() const {  // all that one connection sent
    std::string all;
    char buffer[4096];
    const int peer = accept(FSocket, nullptr, nullptr);
    const timeval patience{10, 0};
    setsockopt(peer, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    for (ssize_t got; (got = recv(peer, buffer, sizeof buffer, 0)) > 0;)
      all.append(buffer, static_cast<size_t>(got));
    close(peer);
    return all;
  }
  int Port = 0;

 private:
  int FSocket = socket(AF_INET, SOCK_STREAM, 0);
};

class TReader : public TMessageFields {
 public:
  explicit TReader(std::string data) : FData(std::move(data)) {}
  void Integer(int32_t& value) override {
    value = 0;
    for (const char c : Take(4)) value = value << 8 | static_cast<uint8_t>(c);
  }
  void Text(String& value) override {
    int32_t length;
    Integer(length);
    value = FromUtf8(Take(static_cast<size_t>(length)));
  }
  bool IsAtEnd() const { return FPos >= FData.size(); }

 private:
  std::string Take(size_t count) {
    Assert(count <= FData.size() - FPos, "The message is cut off");
    FPos += count;
    return FData.substr(FPos - count, count);
  }
  std::string FData;
  size_t FPos = 0;
};

TEST_F(MonitorTest, TheApplicationGetsPacketsInOrder) {
  TListener application;
  FMonitor->SetTraceClientOptions({.Port = application.Port});
  const String longText = u"DELETE FROM EMP WHERE ID = :ID AND NAME = '" + String(50000, u'ё') + u"'";
  FStatement.SetSQL(longText);
  FStatement.ParamByName(u"ID").SetAsInteger(5);
  FStatement.Execute();
  FMonitor.reset();

  const std::string packets = application.Receive();
  ASSERT_GT(packets.size(), 100000u);
  const std::string text = "DataAccess monitoring is started";
  const std::string start = packets.substr(0, 4) + packets.substr(8, 8) + packets.substr(16, text.size());
  EXPECT_EQ(start, std::string("\0\0\0\2\0\0\0\0\0\0\0\x20", 12) + text);

  TReader reader(packets);
  String types;
  int32_t started = 0;
  while (!reader.IsAtEnd()) {
    int32_t type;
    reader.Integer(type);
    if (type == 6) continue;
    const std::unique_ptr<TEventMessage> message =
        type == 2   ? std::make_unique<TStartupMessage>()
        : type == 4 ? std::unique_ptr<TEventMessage>(new TEventStartMessage)
        : type == 5 ? std::unique_ptr<TEventMessage>(new TEventEndMessage)
                    : std::make_unique<TEventMessage>();
    ASSERT_EQ(message->MessageType, type);
    message->Fields(reader);
    types += IntToStr(type) + u":" + IntToStr(message->EventType) + u" ";
    if (auto* begin = dynamic_cast<TEventStartMessage*>(message.get())) {
      started = begin->EventID;
      if (begin->EventType == teExecute) {
        EXPECT_EQ(begin->SQL, longText);
        EXPECT_EQ(begin->Object.Type, 3);
        EXPECT_EQ(begin->Parent.Name, u"Main");
        ASSERT_EQ(begin->Params.size(), 1u);
        EXPECT_EQ(begin->Params[0].Name + u"=" + begin->Params[0].Value, u"ID=5");
      }
    } else if (auto* end = dynamic_cast<TEventEndMessage*>(message.get())) {
      EXPECT_EQ(end->EventID, started);
    }
  }
  EXPECT_EQ(types, u"2:0 4:2 5:2 4:10 5:10 1:1 ");
}

TEST_F(MonitorTest, NobodyWaitsForAnApplicationThatIsNotThere) {
  int port;
  {
    TListener gone;
    port = gone.Port;
  }
  FMonitor->SetTraceClientOptions({.Port = port});
  FStatement.SetSQL(u"DELETE FROM EMP");
  const uint32_t start = GetTickCount();
  for (int i = 0; i < 1000; ++i) FStatement.Execute();
  FMonitor.reset();
  EXPECT_LT(GetTickCount() - start, 5000u);
}

TEST_F(MonitorTest, NobodyWaitsForAnApplicationThatDoesNotRead) {
  const TListener silent;
  FMonitor->SetTraceClientOptions({.Port = silent.Port, .SendTimeout = 500});
  FStatement.SetSQL(u"DELETE FROM EMP WHERE NAME = '" + String(1000000, u'x') + u"'");
  for (int i = 0; i < 20; ++i) FStatement.Execute();
  const uint32_t start = GetTickCount();
  FMonitor.reset();
  EXPECT_LT(GetTickCount() - start, 4000u);
}

}  // namespace
}  // namespace tervak

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tervak/universal/ora_pool.h"
#include "universal_fixture.h"

namespace tervak {

class PooledTest : public TUniversalTest {
 protected:
  PooledTest() { Connection.SetPooling(true); }
  ~PooledTest() override {
    Connection.Disconnect();
    TOraConnectionPoolManager::Get().Clear();
    EXPECT_TRUE(WaitForSessions(0));  // which the next test counts
  }
  // A session ends when the server hears of it.
  static bool WaitForSessions(int count) {
    for (int i = 0; i < 500 && Server->Sessions() > count; ++i) WaitMainQueue(20);
    return Server->Sessions() == count;
  }
  // Of a client library.
  static std::shared_ptr<TOraConnectionParameters> Parameters(TOraPoolingType type, const String& user,
                                                              const String& password) {
    const auto parameters = std::make_shared<Made<TOraConnectionParameters>>();
    parameters->Username = user;
    parameters->Password = password;
    parameters->Server = FromUtf8(Server->Address());
    parameters->MaxPoolSize = 1;
    parameters->SetProp(prHomeName, FromUtf8(CLIENT_HOME));
    parameters->SetProp(prPoolingType, type);
    return parameters;
  }
};

TEST_F(PooledTest, SessionsAreSharedUntilTheServerDropsThem) {
  Made<TUniSQLMonitor> monitor;
  monitor.SetOptions(0);
  monitor.TraceFlags = tfPool;
  String heard;
  monitor.OnSQL = [&](const TObject*, const String& text, TDATraceFlag) { heard += text + u"\n"; };
  const String session = u"select dummy from dual";
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Rows(session), u"X");
    Connection.Disconnect();
    EXPECT_EQ(Server->Sessions(), 1);
  }
  EXPECT_EQ(heard.substr(0, heard.find(u". ")), u"Connection pool created\nConnection created in pool");

  Connection.PoolingOptions.Validate = true;  // another pool
  EXPECT_EQ(Rows(session), u"X");
  Connection.Disconnect();
  EXPECT_EQ(Server->Sessions(), 2);
  Server->DropSessions();
  EXPECT_EQ(Rows(session), u"X");
}

class TPlainHandler : public TCRIOHandler {
 public:
  std::unique_ptr<TCRVio> Open(const String& host, int port, int) override {
    auto stream = std::make_unique<TCRVioTcp>(host, port, TIPVersion::ivIPv4);
    stream->Connect();
    return stream;
  }
};

TEST_F(PooledTest, SessionsOfAHandlerEndWithIt) {
  auto handler = New<TPlainHandler>();
  Connection.SetIOHandler(handler.get());
  for (int i = 0; i < 3; ++i) {
    Connection.Connect();
    Connection.Disconnect();
    EXPECT_EQ(Server->Sessions(), 1);
  }
  Connection.Connect();  // comes back while the handler is ending
  handler.reset();
  EXPECT_FALSE(Connection.Connected());
  EXPECT_TRUE(WaitForSessions(0));
}

TEST_F(PooledTest, ADateFormatStaysWithItsOwner) {
  Connection.SpecificOptions.SetValue(u"DateFormat", u"YYYY");
  Statement.SetSQL(u"begin null; end;");
  Statement.Execute();
  Connection.Disconnect();
  Connection.SpecificOptions.SetValue(u"DateFormat", u"");
  Statement.Execute();
  EXPECT_EQ(Server->Sessions(), 2);
}

TEST_F(PooledTest, TheNextUserFindsNothingOfTheLastOne) {
  Server->Execute("create table handed_on (n number)");
  for (const char16_t* direct : {u"True", u"False"}) {
    Connection.SpecificOptions.SetValue(u"Direct", direct);
    Connection.SpecificOptions.SetValue(u"HomeName", FromUtf8(CLIENT_HOME));
    Connection.SpecificOptions.SetValue(u"PoolingType", direct[0] == u'F' ? u"optOCI" : u"optLocal");
    Connection.SetAutoCommit(false);
    Connection.ExecuteSQL(u"insert into handed_on values (1)");
    Connection.ExecuteSQL(u"alter session set current_schema = hr");
    Connection.Disconnect();
    const int sessions = Server->Sessions();
    Connection.ExecuteSQL(u"rollback");
    EXPECT_EQ(Rows(u"select sys_context('userenv', 'current_schema') from dual"), u"SCOTT");
    EXPECT_EQ(Rows(u"select count(*) from handed_on"), direct[0] == u'F' ? u"2" : u"1");
    EXPECT_EQ(Server->Sessions(), sessions);
    Connection.Disconnect();
  }
}

TEST_F(PooledTest, SessionsOfAClientLibraryAreReused) {
  const int others = Server->Sessions();
  Connection.SpecificOptions.SetValue(u"PoolingType", u"optOCI");
  Connection.SpecificOptions.SetValue(u"Direct", u"False");
  Connection.SpecificOptions.SetValue(u"HomeName", FromUtf8(CLIENT_HOME));
  Connection.SpecificOptions.SetValue(u"StatementCache", u"True");
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Rows(u"select dummy from dual"), u"X");
    Connection.Disconnect();
    EXPECT_EQ(Server->Sessions(), others + 1);
  }
}

TEST_F(PooledTest, APoolOfAClientLibraryHasSessionsOfAllUsers) {
  TOraConnectionPoolManager& manager = TOraConnectionPoolManager::Get();
  const auto hr = Parameters(optOCI, u"hr", u"hr");
  for (const auto& parameters : {Parameters(optOCI, u"scott", u"tiger"), hr}) {
    Own<TCRConnection> connection = manager.GetConnection(parameters);
    EXPECT_EQ(static_cast<TOCIConnection&>(*connection).GetCurrentUser(),
              AnsiUpperCase(parameters->Username));
    EXPECT_EQ(manager.GetPoolCount(), 1);
    ReturnToPool(std::move(connection));
  }
}

// Users of the application have sessions of their own, and the pool's user keeps the one that let them in.
TEST_F(PooledTest, ASessionOfThePoolLetsOthersIn) {
  for (const TOraPoolingType type : {optLocal, optOCI}) {
    const auto parameters = Parameters(type, u"scott", u"tiger");
    TOraConnectionPoolManager& manager = TOraConnectionPoolManager::Get();
    Own<TCRConnection> plain = manager.GetConnection(parameters);
    const int sessions = Server->Sessions();
    ReturnToPool(std::move(plain));

    parameters->ProxyUserName = u"nobody";
    EXPECT_THROW(manager.GetConnection(parameters), EOraError);
    for (int i = 0; i < 2; ++i) {
      parameters->ProxyUserName = u"scott";
      Own<TCRConnection> connection = manager.GetConnection(parameters);
      EXPECT_EQ(static_cast<TOCIConnection&>(*connection).GetCurrentUser(), u"SCOTT");
      ReturnToPool(std::move(connection));
      EXPECT_TRUE(WaitForSessions(sessions));
    }
  }
}

TEST_F(PooledTest, PoolsOfAClientLibraryAreRefusedInDirectMode) {
  Connection.SpecificOptions.SetValue(u"PoolingType", u"optOCI");
  EXPECT_EQ(MessageOf([&] { Connection.Connect(); }), u"OCI pooling is not supported in Direct mode");
  Connection.SpecificOptions.SetValue(u"PoolingType", u"optMTS");
  EXPECT_EQ(MessageOf([&] { Connection.Connect(); }), u"MTS pooling is not supported in Direct mode");
}

TEST(UniSQLMonitor, OnlyTheFirstIsTold) {
  auto first = New<TUniSQLMonitor>();
  const Made<TUniSQLMonitor> second;
  EXPECT_EQ(TUniSQLMonitor::GetActiveMonitor(), first.get());
  first.reset();
  EXPECT_EQ(TUniSQLMonitor::GetActiveMonitor(), nullptr);
}

TEST(OraServerEnumerator, ListsTheNamesOfTheFileAndItsIncludes) {
  namespace fs = std::filesystem;
  const fs::path folder = testing::TempDir() + "tns" + std::to_string(getpid());
  fs::create_directories(folder / "more");
  std::ofstream(folder / "tnsnames.ora") << "# IFILE=no.ora\n"
                                            "first.example-1.com, alias = (DESCRIPTION=(HOST=h)(PORT=1521))\n"
                                            "IFILE=tnsnames.ora\n"
                                            "IFILE = more/a.ora\n"
                                            "ifile=missing.ora\n"
                                            "IFILE=more/a.ora\n"
                                            "last = (ADDRESS=(HOST=x)) # comment = y\n";
  std::ofstream(folder / "more/a.ora") << "IFILE=more/b.ora\ninner=(A=B)\n";
  std::ofstream(folder / "more/b.ora") << "innermost=(A=B)\n";
  setenv("TNS_ADMIN", folder.c_str(), 1);

  const TUniProvider& provider = TUniProviders::Get().CheckProvider(u"Oracle");
  const Own<TCRServerEnumerator> enumerator = provider.CreateServerEnumerator();
  TStrings list{u"old"};
  provider.SetObjectProps(*enumerator, {});
  enumerator->GetServerList(list);
  EXPECT_EQ(list.Text(), u"first.example-1.com\r\nalias\r\ninnermost\r\ninner\r\nlast\r\n");
  provider.SetObjectProps(*enumerator, {u"Oracle.Direct=True"});
  enumerator->GetServerList(list);
  EXPECT_EQ(list.Count(), 0u);
  unsetenv("TNS_ADMIN");
  fs::remove_all(folder);
}

}  // namespace tervak

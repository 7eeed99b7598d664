#include "tervak/provider/connection_pool.h"

#include <gtest/gtest.h>

#include "fake_provider/fake_provider.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

class ConnectionPoolTest : public testing::Test {
 protected:
  static std::shared_ptr<TCRConnectionParameters> Parameters(const String& user = u"scott") {
    std::shared_ptr<TCRConnectionParameters> parameters = New<TCRConnectionParameters>();
    parameters->Username = user;
    parameters->Password = u"tiger";
    parameters->Server = u"db1";
    return parameters;
  }
  Own<TCRConnection> Take() { return Manager.GetConnection(Key); }
  // `count` idle connections
  void Fill(int count) {
    std::vector<Own<TCRConnection>> taken;
    for (int i = 0; i < count; ++i) taken.push_back(Take());
    for (auto& connection : taken) ReturnToPool(std::move(connection));
  }

  fake::TServer Server;
  std::shared_ptr<TCRConnectionParameters> Key = Parameters();
  Made<TCRConnectionPoolManager> Manager{fake::ConnectionClass()};
};

TEST_F(ConnectionPoolTest, OnlyEqualParametersShare) {
  const struct {
    const char* Change;
    std::function<void(TCRConnectionParameters&)> Apply;
    bool Shares;
  } cases[] = {
      {"nothing", [](auto&) {}, true},
      {"case of user and server", [](auto& p) { p.Username = u"SCOTT", p.Server = u"DB1"; }, true},
      {"case of the password", [](auto& p) { p.Password = u"Tiger"; }, false},
      {"size", [](auto& p) { p.MaxPoolSize = 5; }, false},
      {"an option", [](auto& p) { p.SetProp(prSSLCA, u"ca.pem"); }, false},
      {"who resolves names", [](auto& p) { p.SetProp(prProxyResolveDNS, true); }, true},
  };
  Key->SetProp(prSSLCA, u"");
  Key->SetProp(prProxyResolveDNS, false);
  ReturnToPool(Take());
  for (const auto& test : cases) {
    auto other = Parameters();
    other->SetProp(prSSLCA, u"");
    other->SetProp(prProxyResolveDNS, false);
    test.Apply(*other);
    const int before = Server.Count(u"connect");
    ReturnToPool(Manager.GetConnection(other));
    EXPECT_EQ(Server.Count(u"connect") == before, test.Shares) << test.Change;
  }
  EXPECT_FALSE(Parameters(u"\"Bob\"")->Equals(*Parameters(u"\"bob\"")));  // two accounts
  EXPECT_THROW(Key->SetProp(prUseSSL, true), EAssertionFailed);
}

TEST_F(ConnectionPoolTest, WaitsForAPlaceAndLosesNone) {
  Key->MaxPoolSize = 1;
  Manager.WaitTimeout = std::chrono::milliseconds(50);
  for (int i = 0; i < 3; ++i) {
    Server.Fail(u"connect");
    EXPECT_THROW(Take(), fake::TError);
  }
  Own<TCRConnection> first = Take();
  EXPECT_THROW(Take(), Exception);
  first.reset();  // ended by its owner, not returned
  first = Take();
  const TCRConnection* const plain = first.get();

  Manager.WaitTimeout = std::chrono::seconds(10);
  std::thread returning([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    ReturnToPool(std::move(first));
  });
  const Own<TCRConnection> second = Take();
  returning.join();
  EXPECT_EQ(second.get(), plain);
}

TEST_F(ConnectionPoolTest, ComesBackWithoutItsOwnerOrNotAtAll) {
  const struct {
    const char* Why;
    std::function<void(TCRConnection&)> Spoil;
    bool Stays;
  } cases[] = {
      {"sound", [](auto&) {}, true},
      {"lost", [](auto& c) { c.IsValid = false; }, false},
      {"closed", [](auto& c) { c.Disconnect(); }, false},
      {"too old", [](auto& c) { c.ConnectTickCount -= 70000; }, false},
      {"checked", [](auto& c) { c.PoolPlace->Pool->RequestValidation(); }, true},
      {"checked and dead", [&](auto& c) { c.PoolPlace->Pool->RequestValidation(), Server.Fail(u"ping"); },
       false},
      {"invalidated", [](auto& c) { c.PoolPlace->Pool->Invalidate(); }, false},
  };
  Key->ConnectionLifeTime = 60000;
  for (const auto& test : cases) {
    Own<TCRConnection> connection = Take();
    connection->OnReconnectError = [] {};
    test.Spoil(*connection);
    const auto pool = connection->PoolPlace->Pool;
    ReturnToPool(std::move(connection));
    EXPECT_EQ(pool->GetTotalConnections(), test.Stays) << test.Why;
    connection = Take();
    EXPECT_FALSE(connection->OnReconnectError) << test.Why;
    ReturnToPool(std::move(connection));
  }
}

TEST_F(ConnectionPoolTest, ChecksBeforeUseWhenToldTo) {
  ReturnToPool(Take());
  ReturnToPool(Take());
  EXPECT_EQ(Server.Count(u"ping"), 0);
  Own<TCRConnection> other = Take();
  const auto pool = other->PoolPlace->Pool;
  ReturnToPool(std::move(other));
  pool->RequestValidation();
  Server.Fail(u"ping");
  ReturnToPool(Take());
  EXPECT_EQ(Server.Count(u"ping"), 1);
  EXPECT_EQ(Server.Count(u"connect"), 2);
}

// Each look ("pass") that the manager's thread takes: what it asks the server, and what it leaves.
TEST_F(ConnectionPoolTest, ClosesWhatIsNotNeeded) {
  Key->MinPoolSize = 2;
  Fill(10);
  const auto pool = [&] {
    Own<TCRConnection> one = Take();
    auto found = one->PoolPlace->Pool;
    ReturnToPool(std::move(one));
    return found;
  }();
  const struct { int Pings, Left; } looks[] = {{0, 10}, {10, 9}, {9, 8}};
  for (const auto& look : looks) {
    Server.Log.clear();
    pool->Validate();
    EXPECT_EQ(Server.Count(u"ping"), look.Pings);
    EXPECT_EQ(pool->GetIdleConnections(), look.Left);
  }
  for (int i = 0; i < 6; ++i) pool->Validate();
  EXPECT_EQ(pool->GetTotalConnections(), 0);  // nobody needed them for eight looks
}

TEST_F(ConnectionPoolTest, ThreadsShareTheirPlaces) {
  Key->MaxPoolSize = 3;
  std::atomic<int> taken = 0, most = 0, running = 5;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 5; ++i)
    threads.emplace_back([&] {
      for (int round = 0; round < 200; ++round) {
        Own<TCRConnection> connection = Take();
        const int now = ++taken;
        for (int old = most; now > old && !most.compare_exchange_weak(old, now);) {
        }
        EXPECT_TRUE(connection->GetConnected());
        --taken;
        if (round % 10) ReturnToPool(std::move(connection));
      }
      --running;
    });
  while (running > 0) Manager.Validate();
  threads.clear();
  EXPECT_LE(most, 3);
  Manager.Clear();
  EXPECT_EQ(Manager.GetPoolCount(), 0);
  EXPECT_EQ(Server.Count(u"connect"), Server.Count(u"disconnect"));
}

TEST_F(ConnectionPoolTest, EmptyPoolsGoAndTheirUsersAreToldOfAll) {
  std::vector<String> heard;
  Key->OnMessage = [&](const TCRConnectionPool&, const String& text, bool, bool) { heard.push_back(text); };
  ReturnToPool(Take());
  Manager.Validate();
  EXPECT_EQ(Manager.GetPoolCount(), 1);
  Own<TCRConnection> taken = Take();
  Manager.Clear();
  EXPECT_EQ(Manager.GetPoolCount(), 1);
  ReturnToPool(std::move(taken));
  Manager.Clear();
  EXPECT_EQ(Manager.GetPoolCount(), 0);
  EXPECT_EQ(Server.Count(u"disconnect"), 1);
  const std::vector<String> expected{u"Connection pool created",      u"Connection created in pool",
                                     u"Connection taken from pool",   u"Connection returned to pool",
                                     u"Connection taken from pool",   u"Connection returned to pool",
                                     u"Connection destroyed in pool", u"Connection pool destroyed"};
  EXPECT_EQ(heard, expected);
}

}  // namespace
}  // namespace tervak

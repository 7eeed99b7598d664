// Components whose provider connections come from a pool.
#include "components_fixture.h"

namespace tervak {
namespace {

class TPoolingConnection : public TTestConnection {
 public:
  explicit TPoolingConnection(TCRConnectionPoolManager& manager) : FManager(manager) { SetPooling(true); }
  TCRConnectionPoolManager* GetConnectionPoolManager() const override { return &FManager; }

 private:
  TCRConnectionPoolManager& FManager;
};

class PoolingTest : public ComponentsTest {
 protected:
  PoolingTest() {
    FQuery.SetConnection(&FFirst);
    FStatement.SetConnection(&FFirst);
    FStatement.SetSQL(u"DELETE FROM EMP");
  }
  Made<TCRConnectionPoolManager> FManager{fake::ConnectionClass()};
  Made<TPoolingConnection> FFirst{FManager}, FSecond{FManager};
};

TEST_F(PoolingTest, ConnectionsTakeTurns) {
  for (int i = 0; i < 3; ++i) {
    FQuery.Open();
    EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 1);
    FFirst.StartTransaction();
    FFirst.Disconnect();
    EXPECT_FALSE(FFirst.Connected());
    FSecond.Connect();
    EXPECT_FALSE(FSecond.GetInTransaction());
    FSecond.Disconnect();
  }
  EXPECT_EQ(FServer.Count(u"connect"), 1);
  EXPECT_EQ(FServer.Count(u"rollback"), 3);
  EXPECT_EQ(FServer.Count(u"disconnect"), 0);

  FSecond.SetPassword(u"other");
  FSecond.Connect();
  EXPECT_EQ(FServer.Count(u"connect"), 2);
  FSecond.SetPooling(false);
  FSecond.Connect();
  FSecond.Disconnect();
  EXPECT_EQ(FServer.Count(u"disconnect"), 1);
}

TEST_F(PoolingTest, DisconnectedModeGivesItBackBehindEveryUse) {
  FFirst.Options.SetDisconnectedMode(true);
  FQuery.Open();
  while (!FQuery.Eof()) FQuery.Next();
  EXPECT_FALSE(FFirst.Connected());
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 60);
  FStatement.Execute();
  FQuery.Refresh();
  EXPECT_EQ(FServer.Count(u"connect"), 1);
}

// A lost connection does not come back, and leaves room for others; those that it lay with are checked.
TEST_F(PoolingTest, ALostConnectionLeavesThePool) {
  FFirst.PoolingOptions.MaxPoolSize = FSecond.PoolingOptions.MaxPoolSize = 2;
  FFirst.Connect();
  FSecond.Connect();
  FSecond.Disconnect();
  FFirst.StartTransaction();  // so that there is no reconnect
  FServer.Fail(u"execute", {.Fatal = true});
  EXPECT_THROW(FStatement.Execute(), EDAError);
  EXPECT_FALSE(FFirst.Connected());
  FServer.Fail(u"ping");
  FSecond.Connect();
  EXPECT_EQ(FServer.Count(u"connect"), 3);
  FStatement.Execute();
  EXPECT_TRUE(FFirst.Connected());
  EXPECT_EQ(FServer.Count(u"connect"), 4);
}

TEST_F(PoolingTest, AFailedConnectIsToldAndRaised) {
  FFirst.PoolingOptions.MaxPoolSize = 1;
  int errors = 0;
  FFirst.OnError = [&](auto&, EDAError&, bool&) { ++errors; };
  for (int i = 0; i < 2; ++i) {
    FServer.Fail(u"connect", {.Fatal = true});
    EXPECT_THROW(FFirst.Connect(), EDAError);
    EXPECT_FALSE(FFirst.Connected());
  }
  EXPECT_EQ(errors, 2);
  FFirst.Connect();
  EXPECT_EQ(FFirst.ConnectCount(), 1);
}

}  // namespace
}  // namespace tervak

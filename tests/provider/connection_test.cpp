#include <gtest/gtest.h>

#include "fake_provider/fake_provider.h"

namespace tervak {
namespace {

class ConnectionTest : public testing::Test {
 protected:
  ConnectionTest() { FConnection->Connect(); }
  void Ping() { FConnection->Ping(); }

  fake::TServer FServer;
  Own<TCRConnection> FConnection = fake::ConnectionClass().Make();
};

TEST_F(ConnectionTest, FailoverDoesWhatTheOwnerAnswers) {
  struct TCase {
    const char* Name;
    int FailedConnects;  // before one succeeds
    int Attempts;        // the owner asks for
    bool Reexecute;
    bool Fail;  // what the owner leaves of the error
    enum { kError, kFailOver, kAbort } Outcome;
    int Connects;
    bool ConnectedAfter;
  };
  const TCase cases[] = {
      {"back, and repeated", 0, 1, true, false, TCase::kFailOver, 1, true},
      {"back at the third attempt", 2, 9, true, true, TCase::kFailOver, 3, true},
      {"back, the error is reported", 0, 1, false, true, TCase::kError, 1, true},
      {"given up after two attempts", 9, 2, true, true, TCase::kError, 2, false},
      {"not asked for", 0, 0, false, true, TCase::kError, 0, true},
      {"swallowed", 0, 0, false, false, TCase::kAbort, 0, true},
  };
  for (const TCase& c : cases) {
    SCOPED_TRACE(c.Name);
    if (!FConnection->GetConnected()) FConnection->Connect();
    FServer.Log.clear();
    FServer.Fail(u"ping", {.Code = 3113, .Fatal = true});
    FServer.Fail(u"connect", {.Code = 12541, .Times = c.FailedConnects});
    int leftDown = 0;
    FConnection->OnError = [&](EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int attempt,
                               TConnLostCause& cause) {
      EXPECT_EQ(error.ErrorCode, 3113);  // errors of the attempts themselves do not come here
      reconnect = attempt < c.Attempts;
      reexecute = c.Reexecute;
      fail = c.Fail;
      cause = clOpen;
    };
    FConnection->OnReconnectError = [&] {
      EXPECT_TRUE(FConnection->GetConnected());
      ++leftDown;
    };
    try {
      Ping();
      ADD_FAILURE();
    } catch (const EFailOver& e) {
      EXPECT_EQ(c.Outcome, TCase::kFailOver);
      EXPECT_EQ(e.ConnLostCause, clOpen);
    } catch (const EAbort&) {
      EXPECT_EQ(c.Outcome, TCase::kAbort);
    } catch (const EDAError& e) {
      EXPECT_EQ(c.Outcome, TCase::kError);
      EXPECT_TRUE(e.IsFatalError());
    }
    EXPECT_EQ(FServer.Count(u"connect"), c.Connects);
    EXPECT_EQ(FConnection->GetConnected(), c.ConnectedAfter);
    EXPECT_EQ(leftDown, c.ConnectedAfter ? 0 : 1);
    FServer.ForgetFailures();
  }
}

TEST_F(ConnectionTest, InternalCommandIsKeptForTheNextCaller) {
  Made<TComponent> owner;
  TCRCommand* first;
  {
    auto a = FConnection->GetInternalCommand();
    auto b = FConnection->GetInternalCommand();
    first = a.get();
    EXPECT_NE(first, b.get());
    b.reset();  // kept
    first = FConnection->GetInternalCommand().get();
  }  // `a` ends: one is enough
  FConnection->Component = &owner;
  auto again = FConnection->GetInternalCommand();
  EXPECT_EQ(again.get(), first);
  EXPECT_EQ(again->Component, &owner);
}

TEST_F(ConnectionTest, PropertiesKeepTheirKindsAndAreCopied) {
  const std::pair<int, Variant> values[] = {{prUsername, u"SCOTT"}, {prHttpUrl, u"http://gate"},
                                            {prProxyPort, 3128},    {prProxySocksVersion, 2},
                                            {prSSLCert, u"me.pem"}, {prSSLTrustServerCertificate, true}};
  for (const auto& [id, value] : values) FConnection->SetProp(id, value);
  Own<TCRConnection> copy = fake::ConnectionClass().Make();
  copy->Assign(*FConnection);
  for (const auto& [id, value] : values) {
    Variant read;
    EXPECT_TRUE(copy->GetProp(id, read));
    EXPECT_EQ(read, value) << id;
  }
  try {
    FConnection->SetProp(prMaxStringSize, 1);  // to be read only
    ADD_FAILURE();
  } catch (const EAssertionFailed& e) {
    EXPECT_EQ(e.Message(), u"26");
  }
}

}  // namespace
}  // namespace tervak

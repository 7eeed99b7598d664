#include "components_fixture.h"
#include "tervak/components/alerter.h"
#include "tervak/recordstore/application_hooks.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {
namespace {

using ConnectionTest = ComponentsTest;

TEST_F(ConnectionTest, ConnectsOnceAndCountsItsUses) {
  String events;
  FConnection.BeforeConnect = [&](auto& connection) { connection.Connect(); };
  EXPECT_EQ(MessageOf([&] { FConnection.Connect(); }), u"BeforeConnect leads back to itself");
  FConnection.BeforeConnect = [&](auto&) { events += u"<"; };
  FConnection.AfterConnect = [&](auto&) { events += u"("; };
  FConnection.BeforeDisconnect = [&](auto&) { events += u")"; };
  FConnection.AfterDisconnect = [&](auto&) { events += u">"; };
  FConnection.Disconnect();
  FConnection.Connect();
  FConnection.Connect();
  EXPECT_EQ(FConnection.ConnectCount(), 1);
  FConnection.InternalConnect();
  EXPECT_EQ(FConnection.ConnectCount(), 2);
  FConnection.SetUsername(FConnection.Username());
  EXPECT_TRUE(FConnection.Connected());
  FConnection.SetUsername(u"scott");
  EXPECT_FALSE(FConnection.Connected());
  EXPECT_EQ(FConnection.ConnectCount(), 0);
  EXPECT_EQ(events, u"<()>");
}

TEST_F(ConnectionTest, DisconnectedModeClosesBehindTheLastUse) {
  FConnection.Options.SetDisconnectedMode(true);
  int prompts = 0;
  FConnection.OnLogin = [&](auto&, TStrings& params) {
    ++prompts;
    EXPECT_EQ(params.Text(), u"SERVER=\r\nUSERNAME=\r\nPASSWORD=\r\n");
    params.SetValue(u"PASSWORD", u"tiger");
  };
  FQuery.Open();
  EXPECT_TRUE(FConnection.Connected());  // rows are left
  EXPECT_EQ(FConnection.Password(), u"tiger");
  while (!FQuery.Eof()) FQuery.Next();
  EXPECT_FALSE(FConnection.Connected());
  EXPECT_EQ(FQuery.GetRecordCount(), 60);
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 60);
  FStatement.SetSQL(u"DELETE FROM EMP");
  FStatement.Execute();
  EXPECT_FALSE(FConnection.Connected());
  EXPECT_EQ(FServer.Count(u"connect"), 2);
  EXPECT_EQ(prompts, 1);

  FConnection.StartTransaction();  // keeps it open
  FStatement.Execute();
  EXPECT_TRUE(FConnection.Connected());
  FConnection.Commit();
  EXPECT_FALSE(FConnection.Connected());
}

TEST_F(ConnectionTest, ADatabaseWithoutEventsSaysSo) {
  Made<TDAAlerter> alerter;
  alerter.SetConnection(&FConnection);
  alerter.SetEvents(u"A");
  const StringView refusal = u"Event notification is not supported by DBMS or provider";
  EXPECT_EQ(MessageOf([&] { alerter.Start(); }), refusal);
  EXPECT_EQ(MessageOf([&] { alerter.SendEvent(u"A", u""); }), refusal);
  EXPECT_EQ(FConnection.ConnectCount(), 0);
}

// Whatever fails, and wherever: no use of the connection is left over.
TEST_F(ConnectionTest, UsesBalanceAfterEveryFailure) {
  FStatement.SetSQL(u"DELETE FROM EMP");
  const auto open = [&] { FQuery.Open(); };
  const auto execute = [&] { FStatement.Execute(); };
  const auto prepare = [&] { FStatement.Prepare(); };
  const auto prepareQuery = [&] { FQuery.Prepare(); };
  const auto refresh = [&] {
    FQuery.Open();
    FQuery.Refresh();
  };
  const struct {
    String Step;
    int Skip;
    std::function<void()> Operation;
  } cases[] = {{u"connect", 0, open},         {u"connect", 0, execute}, {u"execute", 0, open},
               {u"fetch", 0, open},           {u"execute", 0, execute}, {u"prepare", 0, prepare},
               {u"prepare", 0, prepareQuery}, {u"execute", 1, refresh}, {u"fetch", 1, refresh}};
  for (const bool disconnectedMode : {false, true}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(ToUtf8(c.Step) + " " + std::to_string(c.Skip) + (disconnectedMode ? " disconnected" : ""));
      FConnection.Disconnect();
      FConnection.Options.SetDisconnectedMode(disconnectedMode);
      FServer.ForgetFailures();
      FServer.Fail(c.Step, {.Skip = c.Skip});
      EXPECT_THROW(c.Operation(), EDAError);
      EXPECT_FALSE(FQuery.Active());
      EXPECT_EQ(FConnection.ConnectCount(), 0);
      EXPECT_FALSE(disconnectedMode && FConnection.Connected());
      c.Operation();  // and everything still works
      FQuery.Close();
      FQuery.UnPrepare();
      FStatement.UnPrepare();
      EXPECT_EQ(FConnection.ConnectCount(), 0);
    }
  }
  FStatement.BeforeExecute = [](auto&) { throw Exception(u"no"); };
  EXPECT_EQ(MessageOf(execute), u"no");
  EXPECT_EQ(FConnection.ConnectCount(), 0);
}

TEST_F(ConnectionTest, LostConnectionFollowsItsHandler) {
  struct TCase {
    const char* Name;
    bool LocalFailover;
    bool Open;  // else execute
    std::optional<TRetryMode> Answer;
    bool Fails;
    bool Connected;
    int Asked;
  };
  const TCase cases[] = {
      {"without failover it comes back, but the error is raised", false, true, {}, true, true, 0},
      {"a query is opened again", true, true, {}, false, true, 1},
      {"a statement is not executed twice unasked", true, false, {}, true, false, 1},
      {"unless the handler wants it", true, false, rmReconnectExecute, false, true, 1},
      {"reconnected only", true, true, rmReconnect, true, true, 1},
      {"given up", true, true, rmRaise, true, false, 1},
  };
  FStatement.SetSQL(u"DELETE FROM EMP");
  for (const TCase& c : cases) {
    SCOPED_TRACE(c.Name);
    FQuery.Close();
    FConnection.Disconnect();
    FConnection.Options.LocalFailover = c.LocalFailover;
    int asked = 0;
    FConnection.OnConnectionLost = [&](auto&, TComponent* component, TConnLostCause cause, TRetryMode& mode) {
      ++asked;
      EXPECT_EQ(cause, c.Open ? clOpen : clExecute);
      EXPECT_EQ(component, c.Open ? static_cast<TComponent*>(&FQuery) : &FStatement);
      EXPECT_EQ(mode, c.Open ? rmReconnectExecute : rmRaise);
      if (c.Answer) mode = *c.Answer;
    };
    FServer.ForgetFailures();
    FServer.Fail(u"execute", {.Fatal = true});
    bool failed = false;
    try {
      c.Open ? FQuery.Open() : FStatement.Execute();
    } catch (const EDAError&) {
      failed = true;
    }
    EXPECT_EQ(failed, c.Fails);
    EXPECT_EQ(FConnection.Connected(), c.Connected);
    EXPECT_EQ(asked, c.Asked);
    if (c.Open && !failed) {
      while (!FQuery.Eof()) FQuery.Next();
      EXPECT_EQ(FQuery.GetRecordCount(), 60);
    }
    FQuery.Close();
    EXPECT_EQ(FConnection.ConnectCount(), 0);
  }
}

TEST_F(ConnectionTest, ReconnectsUntilTheHandlerGivesUp) {
  FConnection.Options.LocalFailover = true;
  FConnection.Connect();
  int asked = 0;
  FConnection.OnConnectionLost = [&](auto&, auto, auto, TRetryMode& mode) {
    if (++asked == 4) mode = rmRaise;
  };
  FServer.Fail(u"execute", {.Fatal = true});
  FServer.Fail(u"connect", {.Fatal = true, .Times = -1});
  EXPECT_THROW(FQuery.Open(), EDAError);
  EXPECT_EQ(asked, 4);
  EXPECT_FALSE(FConnection.Connected());
  FServer.ForgetFailures();
  FQuery.Open();
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 1);
}

TEST_F(ConnectionTest, NothingIsLostByAReconnect) {
  FConnection.Options.LocalFailover = true;
  bool asked = false;
  FConnection.OnConnectionLost = [&](auto&, auto, auto, auto&) { asked = true; };
  FServer.Fail(u"execute", {.Fatal = true, .Skip = 1, .Times = -1});

  Made<TCustomDADataSet> other;  // has rows on the server
  other.SetConnection(&FConnection);
  other.SetSQL(u"SELECT * FROM EMP");
  other.Open();
  FQuery.SetSQL(u"SELECT * FROM EMP");
  EXPECT_THROW(FQuery.Open(), EDAError);
  EXPECT_FALSE(other.Active());

  FServer.ForgetFailures();
  FConnection.Connect();
  FConnection.StartTransaction();
  FServer.Fail(u"execute", {.Fatal = true});
  EXPECT_THROW(FQuery.Open(), EDAError);
  EXPECT_FALSE(FConnection.GetInTransaction());
  EXPECT_FALSE(FConnection.Connected());
  EXPECT_FALSE(asked);
}

TEST_F(ConnectionTest, EndsBeforeItsComponents) {
  auto connection = New<TTestConnection>();
  auto transaction = New<TDATransaction>();
  FQuery.SetConnection(connection.get());
  FStatement.SetConnection(connection.get());
  connection->SetDefaultTransaction(transaction.get());
  FQuery.Open();
  transaction->StartTransaction();
  connection.reset();
  EXPECT_EQ(FServer.Log[FServer.Log.size() - 2], u"rollback");
  EXPECT_EQ(FServer.Log.back(), u"disconnect");
  EXPECT_FALSE(FQuery.Active());
  EXPECT_EQ(FQuery.Connection(), nullptr);
  EXPECT_EQ(transaction->GetConnectionsCount(), 0);
  EXPECT_EQ(MessageOf([&] { FQuery.Open(); }), u"Connection is not defined");
  EXPECT_EQ(MessageOf([&] { FStatement.Execute(); }), u"Connection is not defined");
}

TEST_F(ConnectionTest, StoredPasswords) {
  const String text = u"t\u00E4ger \U0001F405";
  EXPECT_EQ(TCustomDAConnection::EncodePassword(u"tA"), u"74004100");
  EXPECT_EQ(TCustomDAConnection::DecodePassword(TCustomDAConnection::EncodePassword(text)), text);
  EXPECT_EQ(TCustomDAConnection::DecodePassword(u"7400 410"), u"t");
}

TEST_F(ConnectionTest, RulesReachTheProvider) {
  FConnection.Connect();
  FConnection.DataTypeMap().AddRule(u"ID", ftString, 20);
  EXPECT_FALSE(FConnection.Connected());
  FConnection.Connect();
  ASSERT_EQ(FConnection.InternalConnection()->GetMapRules().Count(), 1u);
  EXPECT_EQ(FConnection.InternalConnection()->GetMapRules().GetItem(0).FieldType, dtString);

  const struct {
    TFieldType Type;
    int Length, Scale;
    String Error;
  } cases[] = {
      {ftString, 20, -1, u""},
      {ftBCD, 10, 2, u""},
      {ftString, 20, 2, u"Scale can't be specified for the \"String\" field type"},
      {ftInteger, 4, -1, u"Length can't be specified for the \"Integer\" field type"},
      {ftUnknown, -1, -1, u"Field type is not defined"},
      {ftAutoInc, -1, -1, u"Unsupported field type: 14"},
  };
  for (const auto& c : cases) {
    const auto error = FieldTypeInfos().CheckFieldType(c.Type, c.Length, c.Scale);
    EXPECT_EQ(error ? error->Message() : String(), c.Error);
  }
}

// --- Transactions

TEST_F(ConnectionTest, TransactionsTurnAutoCommitOffMeanwhile) {
  FConnection.Connect();
  FConnection.StartTransaction();
  Variant autoCommit;
  FConnection.InternalConnection()->GetProp(prAutoCommit, autoCommit);
  EXPECT_FALSE(autoCommit.ToBoolean());

  FServer.Fail(u"commit");
  EXPECT_THROW(FConnection.Commit(), EDAError);
  EXPECT_TRUE(FConnection.GetInTransaction());
  FConnection.Savepoint(u"A");
  FConnection.RollbackToSavepoint(u"A");
  FConnection.Commit();
  EXPECT_FALSE(FConnection.GetInTransaction());
  FConnection.InternalConnection()->GetProp(prAutoCommit, autoCommit);
  EXPECT_TRUE(autoCommit.ToBoolean());

  {
    Made<TDATransaction> second;
    second.SetDefaultConnection(&FConnection);
    second.StartTransaction();
    EXPECT_EQ(MessageOf([&] { FConnection.StartTransaction(); }),
              u"Multiple transactions are not supported by the database");
    EXPECT_EQ(MessageOf([&] { second.SetReadOnly(true); }), u"Can't perform operation on active transaction");
  }
  EXPECT_EQ(FServer.Log.back(), u"rollback");
  EXPECT_FALSE(FConnection.GetInTransaction());

  FConnection.Disconnect();
  EXPECT_EQ(MessageOf([&] { FConnection.StartTransaction(); }),
            u"One of the connections in the transaction is not active");
}

TEST_F(ConnectionTest, StatementsHaveTransactionsOfTheirOwn) {
  FConnection.SeveralTransactions = true;
  Made<TDATransaction> transaction;
  transaction.SetDefaultConnection(&FConnection);
  FStatement.SetTransaction(&transaction);
  FStatement.SetSQL(u"DELETE FROM EMP");
  FStatement.SetAutoCommit(true);
  FConnection.Connect();
  FServer.Log.clear();
  FStatement.Execute();
  EXPECT_EQ(FServer.Log, (std::vector<String>{u"start", u"execute DELETE FROM EMP", u"commit"}));
  FStatement.SetAutoCommit(false);
  FStatement.Execute();
  EXPECT_TRUE(transaction.Active());
  EXPECT_EQ(FConnection.ConnectCount(), 1);

  int told = 0;
  transaction.OnCommitRetaining = transaction.OnRollbackRetaining = [&](auto&) { ++told; };
  FServer.Log.clear();
  transaction.CommitRetaining();
  transaction.RollbackRetaining();
  EXPECT_EQ(FServer.Log, (std::vector<String>{u"commit, retaining", u"rollback, retaining"}));
  EXPECT_EQ(told, 2);
  EXPECT_TRUE(transaction.Active());
  transaction.Rollback();
  EXPECT_EQ(MessageOf([&] { transaction.CommitRetaining(); }),
            u"Can't perform operation on inactive transaction");
}

TEST_F(ConnectionTest, WorkInTheBackgroundEndsWhenItsCommitFails) {
  FConnection.SeveralTransactions = true;
  FConnection.Connect();
  const auto fails = [&](auto& component) {
    component.SetNonBlocking(true);
    component.SetAutoCommit(true);
    component.SetSQL(u"DELETE FROM EMP");
    component.Execute();
    EXPECT_EQ(FConnection.ConnectCount(), 2);
    FServer.Fail(u"commit");
    EXPECT_THROW(ProcessMainQueue(), fake::TError);
    EXPECT_EQ(FConnection.ConnectCount(), 1);
  };
  fails(FStatement);
  fails(FQuery);
  EXPECT_FALSE(FQuery.ControlsDisabled());
}

TEST_F(ConnectionTest, AnApplicationHearsWhenItWaits) {
  int depth = 0, starts = 0;
  ApplicationHooks().OperationStarts = [&] { ++starts, ++depth; };
  ApplicationHooks().OperationEnds = [&] { --depth; };
  const Finally reset([] { ApplicationHooks() = {}; });
  const auto waits = [&](auto&& call) {
    starts = 0;
    MessageOf(call);
    EXPECT_EQ(depth, 0);
    return starts > 0;
  };
  EXPECT_TRUE(waits([&] { FConnection.Connect(); }));
  EXPECT_TRUE(waits([&] { FQuery.Open(); }));
  EXPECT_TRUE(waits([&] {
    while (!FQuery.Eof()) FQuery.Next();
  }));
  FStatement.SetSQL(u"DELETE FROM EMP");
  for (const char16_t* step : {u"nothing", u"execute"}) {
    FServer.Fail(step);
    EXPECT_TRUE(waits([&] { FStatement.Execute(); }));
  }
}

TEST_F(ConnectionTest, AUseEndsWhatItBegan) {
  FConnection.Connect();
  TImplicitUse old(&FConnection);
  FConnection.Disconnect();
  FConnection.Connect();
  old.End();  // the disconnect has ended it
  EXPECT_EQ(FConnection.ConnectCount(), 1);
  FConnection.Disconnect();

  FConnection.SeveralTransactions = true;
  Made<TDATransaction> first, second;
  for (TDATransaction* transaction : {&first, &second}) transaction->SetDefaultConnection(&FConnection);
  FConnection.Options.SetDisconnectedMode(true);
  FQuery.SetTransaction(&first);
  FQuery.Prepare();
  EXPECT_TRUE(first.Active());
  second.BeginImplicit();
  FQuery.SetTransaction(&second);
  FQuery.UnPrepare();
  EXPECT_FALSE(first.Active());
  EXPECT_TRUE(second.Active());
  second.EndImplicit();
  EXPECT_EQ(FConnection.ConnectCount(), 0);
}

}  // namespace
}  // namespace tervak

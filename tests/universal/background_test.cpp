// Statements and datasets that run while the program goes on.
#include "tervak/runtime/threads.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class BackgroundTest : public TUniversalTest {
 protected:
  BackgroundTest() {
    Connection.Options.SetDisconnectedMode(true);
    Statement.SpecificOptions.SetValue(u"Oracle.NonBlocking", u"True");
    Query.SpecificOptions.SetValue(u"NonBlocking", u"True");
  }
  template <class F>
  static void WaitFor(F&& done) {
    for (int i = 0; i < 2000 && !done(); ++i) {
      ProcessMainQueue();
      usleep(5000);
    }
    EXPECT_TRUE(done());
  }
};

TEST_F(BackgroundTest, EveryEndGivesBackItsUse) {
  Server->Execute("create table steps (id number primary key)");
  int ended = 0, failed = 0;
  Statement.AfterExecute = [&](auto&, bool result) { ++(result ? ended : failed); };
  Query.AfterExecute = [&](auto&, bool result) { ++(result ? ended : failed); };
  const auto run = [&](auto& component, const String& sql, int iters, bool fails) {
    SCOPED_TRACE(ToUtf8(sql));
    ended = failed = 0;
    component.SetSQL(sql);
    if (iters > 1) {
      TDAParam& id = component.ParamByName(u"id");
      id.SetDataType(ftInteger);
      id.SetArraySize(iters);
      for (int i = 0; i < iters; ++i) id.Values(i).SetAsInteger(100 + i);
    }
    component.ExecuteIters(iters, 0);
    WaitFor([&] { return ended + failed > 0; });
    ProcessMainQueue();
    EXPECT_EQ(ended, fails ? 0 : 1);
    EXPECT_EQ(failed, fails ? 1 : 0);
    EXPECT_EQ(Connection.ConnectCount(), 0);
    EXPECT_FALSE(Connection.Connected());
  };
  run(Statement, u"insert into steps values (1)", 1, false);
  EXPECT_TRUE(Statement.NonBlocking());
  run(Statement, u"insert into steps values (1)", 1, true);
  run(Query, u"update steps set id = 2", 1, false);
  EXPECT_EQ(Query.RowsAffected(), 1);
  run(Query, u"insert into steps values (2)", 1, true);
  run(Statement, u"insert into steps values (:id)", 3, false);
  run(Statement, u"insert into steps values (:id)", 3, true);

  Query.AfterExecute = nullptr;
  Query.SetFetchRows(2);
  Query.SetSQL(u"select * from steps order by id");
  for (const String order : {u"", u"ID DESC"}) {
    Query.SetIndexFieldNames(order);
    String ids;
    for (Query.Open(); !Query.Eof(); Query.Next()) ids += Query.Fields()[0]->AsString() + u" ";
    EXPECT_EQ(ids, order.empty() ? u"2 100 101 102 " : u"102 101 100 2 ");
    Query.Close();
  }
  EXPECT_EQ(Connection.ConnectCount(), 0);
}

// Those who follow a dataset hear nothing of it until the work in the background has come to its end, whichever
// that is.
TEST_F(BackgroundTest, ControlsWaitForTheEnd) {
  Server->Execute("create table waits (id number primary key)");
  Connection.Options.SetDisconnectedMode(false);
  Connection.Options.LocalFailover = true;
  const std::pair<const char*, std::function<void()>> ends[] = {
      {"success", [] {}},
      {"break", [&] { Query.BreakExec(); }},
      {"unprepare", [&] { Query.UnPrepare(); }},
      {"another text", [&] { Query.SetSQL(u"delete from waits"); }},
      {"disconnect", [&] { Connection.Disconnect(); }},
      {"lost", [&] { Server->DropSessions(); }},
  };
  for (const char* sql : {"update waits set id = 1", "update waits set missing = 1"}) {
    for (const auto& [name, end] : ends) {
      SCOPED_TRACE(std::string(sql) + ", " + name);
      StandInServer::Faults slow;
      slow.delayMs = 20;
      Server->SetFaults(slow);
      Connection.Disconnect();
      Connection.Connect();
      Server->SetFaults({});
      Query.SetSQL(FromUtf8(sql));
      Query.Execute();
      EXPECT_TRUE(Query.ControlsDisabled());
      end();
      if (std::string_view(name) == "another text") {
        EXPECT_FALSE(Query.IsExecuting());
      }
      WaitFor([&] { return !Query.IsExecuting(); });
      ProcessMainQueue();
      EXPECT_FALSE(Query.ControlsDisabled());
    }
  }

  bool waited = false;
  Query.AfterExecute = [&](auto&, bool) { waited = Query.ControlsDisabled(); };
  Query.SetSQL(u"select * from emp");
  Connection.Connect();
  Server->DropSessions();
  Query.Open();  // again, after the connection came back
  EXPECT_TRUE(waited);
  EXPECT_FALSE(Query.ControlsDisabled());
  EXPECT_FALSE(Query.IsEmpty());
  Query.SetSQL(u"select missing from emp");
  EXPECT_THROW(Query.Open(), EDAError);
  EXPECT_FALSE(Query.ControlsDisabled());
}

// Nobody else would tell a worker thread of the end.
TEST_F(BackgroundTest, AWorkerThreadWaitsItself) {
  Server->Execute("create table worked (id number)");
  std::atomic<bool> done = false;
  std::string error;
  std::thread worker([&] {
    try {
      for (int i = 1; i <= 20; ++i) {
        Statement.SetSQL(u"insert into worked values (1)");
        Statement.Execute();
        EXPECT_EQ(Rows(u"select count(*) from worked"), IntToStr(i));
      }
    } catch (const std::exception& e) {
      error = e.what();
    }
    done = true;
  });
  WaitFor([&] { return done.load(); });
  worker.join();
  EXPECT_EQ(error, "");
}

TEST_F(BackgroundTest, AFilteredDatasetCountsWhatItShows) {
  Query.SetFetchAll(true);
  Query.SetFetchRows(3);
  Query.SetFilter(u"deptno = 10");
  Query.SetFiltered(true);
  Query.SetSQL(u"select * from emp");
  Query.Open();
  Query.Refresh();
  Query.Last();
  EXPECT_EQ(Query.GetRecordCount(), 3);
  EXPECT_EQ(Query.GetRecNo(), 3);
}

// Whatever it is doing: sending the rows, or taking them back because one was refused.
TEST_F(BackgroundTest, AStoppedBatchLeavesNoRows) {
  Server->Execute("create table batch (id number primary key)");
  Server->Execute("insert into batch values (3)");
  StandInServer::Faults slow;
  slow.delayMs = 40;
  Server->SetFaults(slow);
  Connection.Connect();
  Server->SetFaults({});
  Connection.StartTransaction();
  for (int ms = 20; ms < 240; ms += 40) {
    auto batch = New<TUniSQL>();
    batch->SetConnection(&Connection);
    batch->SpecificOptions.SetValue(u"NonBlocking", u"True");
    batch->SetSQL(u"insert into batch values (:id)");
    TDAParam& id = batch->ParamByName(u"id");
    id.SetDataType(ftInteger);
    id.SetArraySize(3);
    for (int i = 0; i < 3; ++i) id.Values(i).SetAsInteger(i + 1);
    batch->ExecuteIters(3, 0);
    usleep(1000 * ms);
    batch = nullptr;
    EXPECT_EQ(Connection.ExecuteSQL(u"begin select count(*) into :result from batch; end;").ToInt32(), 1)
        << ms;
  }
  Connection.Rollback();
}

// Then the rows that are there stay, and no more come. It may also close the dataset.
TEST_F(BackgroundTest, AHandlerMayDisconnectBetweenTheBlocks) {
  for (const char16_t* inBackground : {u"True", u"False"}) {
    Query.SpecificOptions.SetValue(u"NonBlocking", inBackground);
    Query.SetFetchRows(3);
    int fetches = 0;
    Query.BeforeFetch = [&](auto&, bool&) {
      if (++fetches == 2) Connection.Disconnect();
    };
    Query.SetSQL(u"select * from emp");
    Query.Open();
    Query.Last();
    EXPECT_TRUE(Query.Active());
    EXPECT_LT(Query.GetRecordCount(), 14);
    EXPECT_FALSE(Query.FieldByName(u"ENAME").IsNull());
    Query.Close();

    fetches = 0;
    Query.AfterFetch = [&](auto&) {
      if (++fetches == 2) Query.Close();
    };
    Query.BeforeFetch = nullptr;
    EXPECT_THROW((Query.Open(), Query.Last()), Exception);
    EXPECT_FALSE(Query.Active());
    Query.AfterFetch = nullptr;

    Query.Open();
    Query.BeforeExecute = [&](auto&) { Query.Close(); };
    EXPECT_THROW(Query.Refresh(), Exception);
    Query.BeforeExecute = nullptr;

    // A fetch that is given up in the same moment leaves nothing behind, either.
    Query.BeforeFetch = [&](auto&, bool& cancel) {
      Connection.Disconnect();
      cancel = true;
    };
    Quietly([&] { Query.Open(), Query.Last(); });
    Query.BeforeFetch = nullptr;
    Query.Close();
    Query.Open();
    EXPECT_FALSE(Query.IsEmpty());
    Query.Close();
  }
}

// At any moment of an execution, the component may go, its connection may close, or its text may change.
TEST_F(BackgroundTest, ItCanBeLeftAtAnyMoment) {
  Connection.Options.SetDisconnectedMode(false);
  for (int round = 0; round < 60; ++round) {
    Connection.Connect();
    auto statement = New<TUniSQL>();
    statement->SetConnection(&Connection);
    statement->SpecificOptions.SetValue(u"NonBlocking", u"True");
    statement->SetSQL(u"begin null; end;");
    auto query = New<TUniQuery>();
    query->SetConnection(&Connection);
    query->SpecificOptions.SetValue(u"NonBlocking", u"True");
    query->SetSQL(round % 2 ? u"select * from emp" : u"update emp set sal = sal");
    statement->Execute();
    usleep(round * 37 % 1600);
    if (round % 4 == 1) Connection.Disconnect();
    if (round % 4 == 2) statement->SetSQL(u"begin null; null; end;");
    if (round % 4 == 3) statement->UnPrepare();
    statement = nullptr;
    query->Execute();
    usleep(round * 53 % 1600);
    if (round % 3 == 1) Connection.Disconnect();
    if (round % 3 == 2) query->Close();
    query = nullptr;
    ProcessMainQueue();
    EXPECT_LE(Connection.ConnectCount(), 1) << round;  // that of Connect
  }
  EXPECT_EQ(Connection.ExecuteSQL(u"begin :result := 1 + 1; end;").ToInt32(), 2);
}

}  // namespace
}  // namespace tervak

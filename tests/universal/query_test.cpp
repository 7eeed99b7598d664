#include <thread>

#include "tervak/universal/errors.h"
#include "tervak/universal/loader.h"
#include "tervak/universal/transaction.h"
#include "universal_fixture.h"

namespace tervak {

TEST_F(TUniversalTest, QueryWithAParameterUsedTwice) {
  Query.SetSQL(u"select ename from emp where deptno = :dept or :DEPT = 0 order by ename");
  ASSERT_EQ(Query.Params().Count(), 1u);  // before there is a connection, and after
  Query.ParamByName(u"Dept").SetAsInteger(10);
  Query.Open();
  EXPECT_EQ(Query.Params().Count(), 1u);
  EXPECT_EQ(Query.Fields()[0]->AsString(), u"CLARK");
  Query.Close();
  Query.ParamByName(u"dept").SetAsInteger(0);
  Query.Execute();
  EXPECT_EQ(Query.Fields()[0]->AsString(), u"ADAMS");
}

TEST_F(TUniversalTest, ParametersOfATextWithoutConnection) {
  Made<TUniSQL> statement;
  statement.SetSQL(u"select :a, :@b, :\"Name\", ':y', x::z, /* :c */ :A from t where v := 1");
  String names;
  for (size_t i = 0; i < statement.Params().Count(); ++i)
    names += statement.Params()[static_cast<int>(i)].Name + u" ";
  EXPECT_EQ(names, u"a @b Name ");
}

TEST_F(TUniversalTest, ErrorsKeepWhatTheProviderKnows) {
  Server->Execute("create table one_key (id number primary key)");
  Statement.SetSQL(u"insert into one_key values (1)");
  Statement.Execute();
  EXPECT_EQ(Statement.RowsAffected(), 1);
  try {
    Statement.Execute();
    FAIL();
  } catch (const EUniError& error) {
    EXPECT_EQ(error.ErrorCode, 1);
    EXPECT_TRUE(error.IsKeyViolation());
    EXPECT_NE(dynamic_cast<const EDAError*>(&error.InnerError()), nullptr);
  }
  const int uses = Connection.ConnectCount();
  Query.SetSQL(u"select * from nowhere");
  EXPECT_THROW(Query.Open(), EUniError);
  EXPECT_THROW(Query.Execute(), EUniError);

  Server->Execute("create table gone (id number(4) primary key)");
  Server->Execute("insert into gone values (1)");
  Query.SetSQL(u"select * from gone");
  Query.Open();
  Server->Execute("drop table gone");
  Query.Edit();
  Query.FieldByName(u"ID").SetValue(2);
  EXPECT_THROW(Query.Post(), EUniError);
  Query.Cancel();
  EXPECT_THROW(Query.Delete(), EUniError);
  EXPECT_THROW(Query.Refresh(), EUniError);
  EXPECT_EQ(Connection.ConnectCount(), uses);

  Connection.SetPassword(u"s3cret");
  const String message = MessageOf([&] { Connection.Connect(); });
  EXPECT_EQ(message.find(u"s3cret"), String::npos);
  EXPECT_NE(message.find(u"01017"), String::npos) << ToUtf8(message);
}

TEST_F(TUniversalTest, ChangedMacrosReachPreparedStatements) {
  TUniMacro& macro = Connection.Macros().Add(u"NAME", u"ename");
  Query.SetSQL(u"select {fn LOWER({NAME})} from emp where empno = :no");
  Query.ParamByName(u"no").SetAsInteger(7839);
  Query.Prepare();
  Query.Open();
  EXPECT_EQ(Query.Fields()[0]->AsString(), u"king");
  Query.Close();
  macro.SetValue(u"job");
  Query.Open();
  EXPECT_EQ(Query.Fields()[0]->AsString(), u"president");
}

// Preparing, executing and reading again must neither parse an unchanged text anew nor pile anything up.
TEST_F(TUniversalTest, RepeatedUseOfAStatement) {
  Server->Execute("create table numbers (n number, t clob)");
  Connection.Connect();
  const int uses = Connection.ConnectCount();
  Statement.SetSQL(u"insert into numbers values (:n, :t)");
  Statement.Prepare();
  for (int i = 0; i < 50; ++i) {
    Statement.ParamByName(u"n").SetAsInteger(i);
    Statement.ParamByName(u"t").SetDataType(ftOraClob);
    Statement.ParamByName(u"t").ParamType = ptInput;
    Statement.ParamByName(u"t").SetAsString(u"Größe " + IntToStr(i));
    Statement.Execute();
  }
  Statement.UnPrepare();
  Query.SetSQL(u"select n, t from numbers where n = :n");
  for (int i = 0; i < 50; ++i) {
    Query.ParamByName(u"n").SetAsInteger(i);
    Query.Open();
    ASSERT_EQ(Query.Fields()[1]->AsString(), u"Größe " + IntToStr(i));
    Query.Close();
  }
  EXPECT_EQ(Connection.ConnectCount(), uses);
}

TEST_F(TUniversalTest, AQueryNoticesThatItsTableHasChanged) {
  Server->Execute("create table grows (a number)");
  Query.SetSQL(u"select * from grows");
  Query.Open();
  for (const bool prepared : {false, true}) {
    Server->Execute(prepared ? "alter table grows add c number" : "alter table grows add b number");
    const String message = MessageOf([&] { prepared ? Query.Open() : Query.Refresh(); });
    EXPECT_NE(message.find(u"a table has changed"), String::npos) << ToUtf8(message);
    Query.Close();
    Query.UnPrepare();
    Query.Open();
    EXPECT_EQ(Query.Fields().Count(), prepared ? 3u : 2u);
    Query.Close();
    Query.Prepare();
  }
}

TEST_F(TUniversalTest, BatchesAndTransactions) {
  Server->Execute("create table batch (n number, b blob)");
  Statement.SetSQL(u"insert into batch values (:n, :b)");
  Statement.ParamByName(u"b").SetDataType(ftOraBlob);
  Statement.ParamByName(u"b").ParamType = ptInput;
  for (TDAParam* param : {&Statement.ParamByName(u"n"), &Statement.ParamByName(u"b")}) param->SetArraySize(3);
  for (int i = 0; i < 3; ++i) {
    Statement.ParamByName(u"n").Values(i).SetAsInteger(i);
    Statement.ParamByName(u"b").Values(i).SetAsBytes(Bytes(static_cast<size_t>(i + 1), 0x41));
  }
  Connection.Connect();
  Connection.StartTransaction();
  Statement.ExecuteIters(3, 0);
  EXPECT_TRUE(Connection.GetInTransaction());
  Connection.Rollback();
  EXPECT_EQ(Rows(u"select count(*) from batch"), u"0");
  Connection.StartTransaction();
  Statement.ExecuteIters(3, 0);
  Connection.Commit();
  Connection.Commit();  // nothing to end
  EXPECT_EQ(Rows(u"select n, dbms_lob.getlength(b) from batch order by n"), u"0,1;1,2;2,3");
}

TEST_F(TUniversalTest, ATransactionTellsOfItsErrors) {
  Connection.Connect();
  Made<TUniTransaction> transaction;
  transaction.SetDefaultConnection(&Connection);
  bool raises = true;
  std::vector<int> codes;
  transaction.OnError = [&](TDATransaction&, EDAError& error, bool& fail) {
    codes.push_back(error.ErrorCode);
    fail = raises;
  };
  transaction.StartTransaction();
  EXPECT_THROW(transaction.RollbackToSavepoint(u"nowhere"), EDAError);
  raises = false;
  EXPECT_THROW(transaction.RollbackToSavepoint(u"nowhere"), EAbort);
  EXPECT_TRUE(transaction.Active());
  Server->DropSessions();
  EXPECT_THROW(transaction.Commit(), EAbort);
  EXPECT_FALSE(transaction.Active());
  EXPECT_EQ(codes, (std::vector{1086, 1086, 3113}));
}

TEST_F(TUniversalTest, OutputParametersAndCursors) {
  Statement.SetSQL(u"begin :r := :a * 2; open :c for select dname from dept where deptno = :a; end;");
  Statement.ParamByName(u"a").SetAsInteger(20);
  Statement.ParamByName(u"r").SetDataType(ftInteger);
  Statement.ParamByName(u"r").ParamType = ptOutput;
  Statement.ParamByName(u"c").SetDataType(ftCursor);
  Statement.ParamByName(u"c").ParamType = ptOutput;
  Statement.Execute();
  EXPECT_EQ(Statement.ParamByName(u"r").AsInteger(), 40);
  Query.SetCursor(dynamic_cast<TCRCursor*>(Statement.ParamByName(u"c").GetParamObject()));
  Query.Open();
  EXPECT_EQ(Query.Fields()[0]->AsString(), u"RESEARCH");
}

TEST_F(TUniversalTest, EachExecutionOpensACursorOfItsOwn) {
  Statement.SetSQL(u"begin open :c for select :a + level from dual connect by level < 30; end;");
  Statement.ParamByName(u"c").SetDataType(ftCursor);
  Statement.ParamByName(u"c").ParamType = ptOutput;
  const auto cursor = [&] { return dynamic_cast<TCRCursor*>(Statement.ParamByName(u"c").GetParamObject()); };
  Made<TUniQuery> second;
  second.SetConnection(&Connection);
  Query.SetCursor(cursor());  // before there are rows
  Statement.ParamByName(u"a").SetAsInteger(100);
  for (TUniQuery* query : {&Query, &second}) {
    Statement.Execute();
    query->SetCursor(cursor());
    query->SetFetchRows(5);
    query->Open();
    Statement.ParamByName(u"a").SetAsInteger(500);
  }
  for (; !Query.Eof(); Query.Next()) EXPECT_EQ(Query.Fields()[0]->AsInteger(), 100 + Query.GetRecNo());
  Query.Close();
  second.Last();
  EXPECT_EQ(second.GetRecNo(), 29);
  EXPECT_EQ(second.Fields()[0]->AsInteger(), 529);

  // One that the application has given serves every time.
  const Ref<TSharedObject> given = Statement.ParamByName(u"c").CreateParamObject();
  Statement.ParamByName(u"c").SetParamObject(given.Get());
  for (int i = 0; i < 2; ++i) Statement.Execute();
  EXPECT_EQ(Statement.ParamByName(u"c").GetParamObject(), given.Get());
}

TEST_F(TUniversalTest, CursorsOfPreparedBlocksAndOfRows) {
  Query.SetSQL(u"begin open :c for select 1 from dual union all select 2 from dual; end;");
  Query.ParamByName(u"c").SetDataType(ftCursor);
  Query.ParamByName(u"c").ParamType = ptOutput;
  Query.Prepare();
  for (int i = 0; i < 2; ++i) {  // the block runs each time
    Query.Open();
    EXPECT_EQ(Query.GetRecordCount(), 2);
    Query.Close();
  }
  Query.UnPrepare();

  Query.SetSQL(
      u"select level, cursor(select 'x' from dual connect by level < 4) c from dual connect by level < 3");
  int rows = 0;
  for (Query.Open(); !Query.Eof(); Query.Next()) {
    const Variant cursor = Query.FieldByName(u"C").Value();
    Made<TUniQuery> inner;
    inner.SetConnection(&Connection);
    inner.SetCursor(dynamic_cast<TCRCursor*>(cursor.Object()));
    for (inner.Open(); !inner.Eof(); inner.Next()) ++rows;
  }
  EXPECT_EQ(rows, 6);
}

TEST_F(TUniversalTest, NumbersNameMacrosInTheFirstText) {
  Query.SetSQL(u"select &1 from dual");  // before the connection is used
  Made<TUniSQL> early;
  early.SetSQL(u"select &1 from dual");  // and before there is one
  early.SetConnection(&Connection);
  for (TMacros* macros : {&Query.Macros(), &early.Macros()}) {
    ASSERT_EQ(macros->Count(), 1u);
    EXPECT_EQ(macros->GetItem(0).Name, u"1");
  }
  Query.Macros().GetItem(0).SetValue(u"7 * 6");
  Query.Open();
  EXPECT_EQ(Query.Fields()[0]->AsInteger(), 42);
}

TEST_F(TUniversalTest, RefreshOutlivesALostConnection) {
  Connection.Options.LocalFailover = true;
  for (const int rows : {25, 5}) {  // all are there, or some are left on the server
    Query.Close();
    Query.SetFetchRows(rows);
    Query.SetSQL(u"select * from emp order by empno");
    Query.Open();
    Query.MoveBy(6);  // into the second block
    Query.MoveBy(-5);
    Server->DropSessions();
    Query.Refresh();
    EXPECT_TRUE(Query.Active());
    EXPECT_EQ(Query.FieldByName(u"EMPNO").AsInteger(), 7499);
  }
  Query.SetFetchAll(true);
  Query.Open();
  Server->DropSessions();
  Query.RefreshRecord();  // which first asks for the key of the table
  EXPECT_TRUE(Query.Active());
}

TEST_F(TUniversalTest, AStatementOutlivesItsSession) {
  Connection.OnConnectionLost = [](auto&, TComponent*, TConnLostCause, TRetryMode& mode) {
    mode = rmReconnectExecute;
  };
  Statement.SetSQL(u"update emp set ename = ename where empno = 7839");
  for (const bool failover : {false, true})
    for (const bool prepared : {false, true}) {
      SCOPED_TRACE((failover ? "failover" : "") + std::string(prepared ? " prepared" : ""));
      Connection.Options.LocalFailover = failover;
      Connection.Connect();
      if (prepared) Statement.Prepare();
      Server->DropSessions();
      if (failover && !prepared)
        Statement.Execute();
      else
        EXPECT_THROW(Statement.Execute(), EUniError);
      Statement.Execute();
      EXPECT_EQ(Statement.RowsAffected(), 1);
      Statement.UnPrepare();
    }
}

// To read times in the session's zone takes a call of its own before the first rows.
TEST_F(TUniversalTest, AnOpeningDatasetMayFindTheConnectionLost) {
  Server->Execute("create table stamps (l timestamp with local time zone)");
  Server->Execute("insert into stamps values (systimestamp)");
  Query.SetSQL(u"select * from stamps");
  Query.DataTypeMap().AddRule(u"L", ftTimeStampTZ);
  for (const char16_t* background : {u"False", u"True"}) {
    Query.SpecificOptions.SetValue(u"NonBlocking", background);
    int connected = 0, opened = 0;
    for (int sent = 3000; sent < 20000 && !opened; sent += 30) {
      Server->SetFaults({.cutAfterBytes = sent});
      Connection.Disconnect();
      try {
        Connection.Connect();
        ++connected;
        Query.Open();
        Query.Last();
        ++opened;
      } catch (const EUniError&) {
      }
      Query.Close();
    }
    EXPECT_EQ(opened, 1);
    EXPECT_GT(connected, 1);
  }
  Server->SetFaults({});
}

// The connection's answer to the error may close the dataset that is fetching.
TEST_F(TUniversalTest, AFetchMayFindTheConnectionLost) {
  for (const bool failover : {false, true}) {
    Connection.Options.LocalFailover = failover;
    Query.SetSQL(u"select * from emp");
    Query.SetFetchRows(2);
    Query.Open();
    Query.Next();
    Server->DropSessions();
    EXPECT_THROW(Query.Next(), EUniError);
    Query.Close();
    EXPECT_EQ(Rows(u"select dummy from dual"), u"X");
  }
}

static int CodeOf(const std::function<void()>& step) {
  try {
    step();
  } catch (const EUniError& error) {
    return error.ErrorCode;
  }
  return 0;
}

TEST_F(TUniversalTest, ErrorsComeTheSameWayFromEverywhere) {
  Server->Execute("create table documents (id number primary key)");
  Connection.Connect();
  EXPECT_EQ(CodeOf([&] { Connection.RollbackToSavepoint(u"nowhere"); }), 1086);

  Made<TUniLoader> loader;
  loader.SetConnection(&Connection);
  loader.SpecificOptions.SetValue(u"DirectPath", u"False");
  loader.TableName = u"DOCUMENTS";
  loader.OnPutData = [](TDALoader& l) {
    for (int row = 1; row <= 2; ++row) l.PutColumnData(0, row, 1);
  };
  EXPECT_EQ(CodeOf([&] { loader.Load(); }), 1);

  // A value that is too long to come with its row.
  Server->Execute("create table letters (t clob)");
  Server->Execute("insert into letters values ('" + std::string(5000, 'x') + "')");
  Connection.Options.LocalFailover = true;
  std::vector<std::string> heard;
  Connection.OnConnectionLost = [&](auto&, TComponent* component, auto&&...) {
    EXPECT_EQ(component, &Query);
    heard.push_back("lost");
  };
  Connection.OnError = [&](auto&&...) { heard.push_back("error"); };
  Query.SpecificOptions.SetValue(u"DeferredLobRead", u"True");
  Query.SetSQL(u"select t from letters");
  Query.Open();
  Server->DropSessions();
  EXPECT_GT(CodeOf([&] { Query.Fields()[0]->AsString(); }), 3000);
  EXPECT_EQ(heard, (std::vector<std::string>{"lost", "error"}));
  Query.Close();
  Query.Open();
  EXPECT_EQ(Query.Fields()[0]->AsString(), String(5000, u'x'));
}

TEST_F(TUniversalTest, ABreakBetweenTwoBlocksIsNoEnd) {
  Query.SetFetchRows(3);
  Query.SetSQL(u"select empno from emp order by empno");
  Query.Open();
  Query.BreakExec();
  EXPECT_EQ(CodeOf([&] { Query.Last(); }), 1013);
  EXPECT_FALSE(Query.IsAllFetched());
  Query.Close();
  Query.Open();
  Query.Last();
  EXPECT_EQ(Query.GetRecordCount(), 14);
}

TEST_F(TUniversalTest, ABreakHitsNobodyElse) {
  Query.SetSQL(u"select * from emp");
  Query.SetFetchRows(2);
  Query.Open();  // and waits
  const auto breakWhenItRuns = [](auto& component) {
    Server->TakeStatements();
    return std::jthread([&component] {
      for (int i = 0; i < 1000 && Server->TakeStatements().empty(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      component.BreakExec();
    });
  };
  Statement.SetSQL(u"begin dbms_lock.sleep(0.3); end;");
  {
    const auto breaker = breakWhenItRuns(Query);
    Statement.Execute();
  }
  Statement.SetSQL(u"begin dbms_lock.sleep(3); end;");
  const auto breaker = breakWhenItRuns(Statement);
  EXPECT_EQ(CodeOf([&] { Statement.Execute(); }), 1013);
}

TEST_F(TUniversalTest, ReadingALargeValueCanBeStopped) {
  Server->Execute("create table long_texts (t clob)");
  Statement.SetSQL(u"insert into long_texts values (:t)");
  Statement.ParamByName(u"t").SetDataType(ftOraClob);
  Statement.ParamByName(u"t").ParamType = ptInput;
  Statement.ParamByName(u"t").SetAsString(String(4'000'000, u'x'));
  Statement.Execute();
  Connection.Disconnect();
  Server->SetFaults({.delayMs = 40});
  Connection.Connect();
  Server->SetFaults({});
  Query.SpecificOptions.SetValue(u"DeferredLobRead", u"True");
  Query.SetSQL(u"select t from long_texts");
  Query.Open();
  const std::jthread breaker([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    Query.BreakExec();
  });
  EXPECT_EQ(MessageOf([&] { Query.Fields()[0]->AsString(); }).substr(0, 9), u"ORA-01013");
  EXPECT_EQ(Query.Fields()[0]->AsString().size(), 4'000'000u);
}

// Between two uses nothing is lost but the connection.
TEST_F(TUniversalTest, AServerMayBeAwayBetweenTwoUses) {
  for (const bool pooling : {false, true}) {
    SCOPED_TRACE(pooling);
    auto server = std::make_unique<StandInServer>();
    StandInServer::Options options;
    options.port = server->Port();
    Connection.SetPooling(pooling);
    Connection.SetServer(FromUtf8(server->Address()));
    Connection.Options.SetDisconnectedMode(true);
    Connection.Options.LocalFailover = true;
    int asked = 0;
    Connection.OnConnectionLost = [&](auto&, TComponent*, TConnLostCause cause, TRetryMode& mode) {
      EXPECT_EQ(cause, pooling ? clExecute : clConnect);  // the pool has not seen it yet
      if (++asked == 2) server = std::make_unique<StandInServer>(options);
      mode = asked < 5 ? rmReconnectExecute : rmRaise;
    };
    Statement.SetSQL(u"begin null; end;");
    Statement.Execute();
    server = nullptr;
    Statement.Execute();
    EXPECT_EQ(asked, 2);
    Connection.Disconnect();
  }
}

// All datasets meet the new session, not only the one that found the old one lost.
TEST_F(TUniversalTest, DetailsOutliveALostConnectionThatTheirMasterFinds) {
  Connection.Options.LocalFailover = true;
  Made<TUniQuery> master;
  master.SetConnection(&Connection);
  master.SetSQL(u"select deptno from dept order by deptno");
  Made<TDataSource> source;
  source.SetDataSet(&master);
  Query.SetSQL(u"select ename from emp where deptno = :deptno order by ename");
  Query.SetMasterSource(&source);
  master.Open();
  Query.Open();
  Server->DropSessions();
  master.Refresh();
  master.Next();
  EXPECT_EQ(Query.Fields()[0]->AsString(), u"ADAMS");
}

TEST_F(TUniversalTest, AnOperationThatCostsTheConnectionIsRepeatedWithPauses) {
  Connection.Options.LocalFailover = true;
  StandInServer::Faults faults;
  faults.cutAfterRows = 3;
  Server->SetFaults(faults);
  int connects = 0;
  Connection.AfterConnect = [&](auto&) {
    if (++connects == 3) Server->SetFaults({});  // the next one will hold
  };
  const auto start = std::chrono::steady_clock::now();
  Query.SetSQL(u"select * from emp");
  Query.Open();
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
  EXPECT_LE(connects, 5);
}

TEST_F(TUniversalTest, ParametersWithoutATypeBringBackTheirValues) {
  Statement.SetSQL(u"begin :r := :a + 1; end;");
  Statement.ParamByName(u"a").SetAsInteger(4);
  Statement.Execute();
  EXPECT_EQ(Statement.ParamByName(u"r").AsString(), u"5");
}

TEST_F(TUniversalTest, BookmarksOutliveTheirRows) {
  Query.SetFetchRows(3);
  Query.SetSQL(u"select empno from emp order by empno");
  Query.Open();
  Query.SetRecNo(9);
  const TBookmark place = Query.GetBookmark();
  const String ninth = Query.Fields()[0]->AsString();
  Query.Refresh();
  const auto reopen = [&] {
    Query.Close();
    Query.Open();
  };
  for (const bool again : {false, true}) {
    if (again) reopen();
    Query.First();
    Query.GotoBookmark(place);
    EXPECT_EQ(Query.Fields()[0]->AsString(), ninth);
  }
}

// Their rows come from no one table.
// Neither those that do not fit nor those of a row too many leave a change.
TEST_F(TUniversalTest, ReturnedValuesThatCannotBeTakenUndoTheStatement) {
  Server->Execute("create table returned (id number, name varchar2(20))");
  Server->Execute("insert into returned values (1, 'one')");
  Server->Execute("insert into returned values (2, 'two')");
  const struct {
    const char16_t* Sql;
    TFieldType Type;
    int Size;
  } cases[] = {
      {u"update returned set name = 'new' returning name into :n", ftUnknown, 0},
      {u"update returned set name = 'new' where id = 1 returning name into :n", ftString, 2},
      {u"update returned set id = 1.5 where id = 1 returning id into :n", ftInteger, 0},
      {u"insert into returned values (3, 'three') returning name into :n", ftString, 2},
      {u"delete from returned returning name into :n", ftUnknown, 0},
      {u"delete from returned where id = 1 returning name into :n", ftString, 2},
      {u"begin update returned set id = 1.5 where id = 1 returning id into :n; end;", ftInteger, 0},
  };
  for (const bool inTransaction : {false, true})
    for (const auto& c : cases) {
      if (inTransaction && StringView(c.Sql).starts_with(u"begin"))
        continue;  // which may have savepoints itself
      SCOPED_TRACE(ToUtf8(c.Sql));
      if (inTransaction) Connection.StartTransaction();
      Statement.SetSQL(c.Sql);
      Statement.ParamByName(u"n").SetDataType(c.Type);
      Statement.ParamByName(u"n").Size = c.Size;
      EXPECT_THROW(Statement.Execute(), Exception);
      if (inTransaction) Connection.Commit();
      EXPECT_EQ(Rows(u"select id, name from returned order by id"), u"1,one;2,two");
    }
  Made<TUniSQL> remove;
  remove.SetConnection(&Connection);
  remove.SetSQL(u"delete from returned where id = :id returning name into :n");
  remove.ParamByName(u"id").SetAsInteger(2);
  remove.Execute();
  EXPECT_EQ(remove.ParamByName(u"n").AsString(), u"two");
  Server->Execute("drop table returned");
}

TEST_F(TUniversalTest, TextsOfAnArrayTakeWhatTheLongestNeeds) {
  Server->Execute("create table texts (t varchar2(200))");
  Statement.SetSQL(u"insert into texts values (:t)");
  TDAParam& text = Statement.ParamByName(u"t");
  text.SetDataType(ftString);
  text.SetArraySize(3);
  for (const int length : {1, 100, 3}) {
    text.Values(0).SetAsString(u"é");
    text.Values(1).Clear();
    text.Values(2).SetAsString(String(static_cast<size_t>(length), u'é'));
    Statement.ExecuteIters(3, 0);
    EXPECT_EQ(Statement.Command()->Params[0].GetSize(), 2 * length);
  }
  EXPECT_EQ(Rows(u"select length(t), count(*) from texts group by length(t) order by 1"),
            u"1,4;3,1;100,1;,3");
  Server->Execute("drop table texts");
}

TEST_F(TUniversalTest, LinesThatAreAddedBringParametersAndMacros) {
  Query.SetSQL(u"select :a");
  Query.ParamByName(u"a").SetAsInteger(1);
  TDAParams& params = Query.Params();
  Query.SQL().Add(u"+ :b");
  EXPECT_EQ(params.ParamByName(u"b").DataType(), ftUnknown);
  Query.SQL().Add(u"+ &m");
  Query.SQL().Add(u"+ :c from dual -- ':d");
  ASSERT_EQ(Query.Params().Count(), 3u);
  Query.ParamByName(u"b").SetAsInteger(20);
  Query.ParamByName(u"c").SetAsInteger(300);
  Query.Macros().MacroByName(u"m").SetValue(u"4000");
  Query.Open();
  EXPECT_EQ(Query.Fields()[0]->AsInteger(), 4321);
  Query.SQL().Add(u"where 1 = 0");  // which ends with the comment no more
  EXPECT_FALSE(Query.Active());
  Query.Open();
  EXPECT_TRUE(Query.Eof());
}

TEST_F(TUniversalTest, SetQueriesAreReadOnly) {
  Query.SetSQL(
      u"select empno, ename from emp where deptno = 10 union all select deptno, dname from dept order by 1");
  Query.SetKeyFields(u"EMPNO");
  for (const bool setFieldsReadOnly : {true, false}) {
    Query.Options.SetSetFieldsReadOnly(setFieldsReadOnly);
    Query.Open();
    const String expected =
        setFieldsReadOnly ? u"Cannot modify a read-only dataset" : u"The query names no table to write to";
    const auto edit = [&] {
      Query.Edit();
      Query.Fields()[1]->SetAsString(u"x");
      Query.Post();
    };
    EXPECT_EQ(MessageOf(edit), expected);
    Query.Cancel();
    EXPECT_EQ(MessageOf([&] { Query.Delete(); }), expected);
    Query.SetFilterSQL(u"ename like '%A%'");
    EXPECT_EQ(Query.GetRecordCount(), 5);
    Server->Execute("update dept set dname = 'SALE' where deptno = 30");
    Query.Locate(u"EMPNO", 30);
    Query.RefreshRecord();
    EXPECT_EQ(Query.Fields()[1]->AsString(), u"SALE");
    Server->Execute("update dept set dname = 'SALES' where deptno = 30");
    Query.SetFilterSQL({});
    Query.Close();
  }
}

TEST_F(TUniversalTest, ExpressionsAreNotAskedOfTheTable) {
  Query.SetSQL(
      u"select e.*, 'a b', case when sal > 10 then 1 end, level, systimestamp, interval '1' day "
      u"from emp e connect by 1 = 0 fetch first 3 rows only");
  Query.Options.SetFullRefresh(false);
  Query.Open();
  Server->Execute("update emp set ename = 'NEW' where empno = " +
                  ToUtf8(Query.FieldByName(u"EMPNO").AsString()));
  const String name = Query.FieldByName(u"ENAME").AsString();
  Query.RefreshRecord();
  EXPECT_EQ(Query.FieldByName(u"ENAME").AsString(), u"NEW");
  Query.Edit();
  Query.FieldByName(u"ENAME").SetAsString(name);
  Query.Post();
  Query.SetFilterSQL(u"sal > 2900");
  EXPECT_EQ(Query.GetRecordCount(), 3);
}

TEST_F(TUniversalTest, QuotedNamesLinkDetailsToTheirMaster) {
  Server->Execute("create table id_links (\"Id\" number, \"of\" number)");
  Server->Execute("insert into id_links values (1, 0)");
  Server->Execute("insert into id_links values (2, 1)");
  Made<TUniQuery> master;
  master.SetConnection(&Connection);
  master.SetSQL(u"select \"Id\" from id_links order by 1");
  Made<TDataSource> source;
  source.SetDataSet(&master);
  Query.SetSQL(u"select * from id_links");
  Query.SetMasterSource(&source);
  Query.SetMasterFields(u"\"Id\"");
  Query.SetDetailFields(u"\"of\"");
  master.Open();
  Query.Open();
  EXPECT_EQ(Query.GetRecordCount(), 1);
  EXPECT_NE(Query.GetFinalSQL().find(u"\"of\" = :\"Id\""), String::npos);
  Query.Edit();
  Query.FieldByName(u"of").SetValue(2);
  Query.Post();
  EXPECT_EQ(Query.GetRecordCount(), 0) << "it is another master's now";
  Query.Close();
}

}  // namespace tervak

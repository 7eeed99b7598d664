#include "components_fixture.h"

namespace tervak {
namespace {

class DataSetTest : public ComponentsTest {
 protected:
  std::vector<int> Ids() {
    std::vector<int> ids;
    for (FQuery.First(); !FQuery.Eof(); FQuery.Next()) ids.push_back(FQuery.FieldByName(u"ID").AsInteger());
    return ids;
  }
};

TEST_F(DataSetTest, UsesTheConnectionWhileRowsAreLeft) {
  FConnection.Connect();
  FQuery.Open();
  EXPECT_EQ(FServer.Count(u"fetch"), 1);
  EXPECT_EQ(FConnection.ConnectCount(), 2);
  EXPECT_FALSE(FQuery.IsAllFetched());
  EXPECT_EQ(Ids().size(), 60u);
  EXPECT_TRUE(FQuery.IsAllFetched());
  EXPECT_EQ(FConnection.ConnectCount(), 1);
  FQuery.Close();

  FQuery.Prepare();
  FQuery.Open();
  EXPECT_EQ(FConnection.ConnectCount(), 3);
  FQuery.Close();  // rows are left on the server
  EXPECT_EQ(FConnection.ConnectCount(), 2);
  FQuery.UnPrepare();
  EXPECT_EQ(FConnection.ConnectCount(), 1);

  FQuery.SetFetchAll(true);
  FQuery.Open();
  EXPECT_EQ(FConnection.ConnectCount(), 1);
  FQuery.SetUniDirectional(false);
  EXPECT_TRUE(FQuery.FetchAll());
  FConnection.Disconnect();
  EXPECT_FALSE(FQuery.Active());
}

TEST_F(DataSetTest, ReadsForwardsInConstantMemory) {
  FQuery.SetUniDirectional(true);
  FQuery.SetFetchRows(10);
  FQuery.Open();
  std::vector<int> ids;
  for (; !FQuery.Eof(); FQuery.Next()) {
    ids.push_back(FQuery.FieldByName(u"ID").AsInteger());
    int blocks = 0;
    for (auto* b = FQuery.RecordSet()->BlockManager().FirstBlock(); b; b = b->Next) ++blocks;
    ASSERT_LE(blocks, 2);
  }
  EXPECT_EQ(ids.size(), 60u);
  EXPECT_EQ(ids.back(), 60);
  FQuery.First();  // asks anew
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 1);
  EXPECT_THROW(FQuery.SetFetchRows(5), EDatabaseError);
}

TEST_F(DataSetTest, TheLastRecordStaysReadableBehindTheCursor) {
  fake::TResult result{{{u"NOTE", dtMemo}}, {}};
  for (int i = 0; i < 10; ++i) result.Rows.push_back({u"note " + IntToStr(i)});
  FServer.Results[u"SELECT NOTE"] = result;
  FQuery.SetSQL(u"SELECT NOTE");
  FQuery.SetUniDirectional(true);
  FQuery.SetFetchRows(5);
  for (FQuery.Open(); !FQuery.Eof();) FQuery.Next();
  EXPECT_EQ(FQuery.FieldByName(u"NOTE").AsString(), u"note 9");
  EXPECT_EQ(FQuery.FieldByName(u"NOTE").OldValue(), Variant(u"note 9"));
}

TEST_F(DataSetTest, ExecutesWhatItIsGiven) {
  std::vector<bool> results;
  FQuery.AfterExecute = [&](auto&, bool result) { results.push_back(result); };
  FQuery.Execute();
  EXPECT_TRUE(FQuery.Active());
  EXPECT_EQ(FServer.Count(u"execute"), 1);

  FServer.Results[u"DELETE FROM EMP WHERE ID = :ID"].RowsProcessed = 7;
  FQuery.SetSQL(u"DELETE FROM EMP WHERE ID = :ID");
  FQuery.ParamByName(u"id").SetAsInteger(3);
  FQuery.Execute();
  EXPECT_FALSE(FQuery.Active());
  EXPECT_EQ(FQuery.RowsAffected(), 7);
  EXPECT_EQ(FServer.Executed.back().Params, fake::TRow{3});
  FServer.Fail(u"execute");
  EXPECT_THROW(FQuery.Execute(), EDAError);
  EXPECT_EQ(results, (std::vector<bool>{true, true, false}));
  EXPECT_EQ(FConnection.ConnectCount(), 0);
}

TEST_F(DataSetTest, RefreshComesBackToItsRecord) {
  FQuery.SetKeyFields(u"ID");
  FQuery.Open();
  FQuery.MoveBy(40);
  FServer.Results[u"SELECT * FROM EMP"].Rows.erase(FServer.Results[u"SELECT * FROM EMP"].Rows.begin());
  FQuery.Refresh();
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 41);
  EXPECT_EQ(FQuery.GetRecNo(), 40);

  auto& rows = FServer.Results[u"SELECT * FROM EMP"].Rows;
  rows.erase(rows.begin() + 39);  // the record itself
  FQuery.Refresh();
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 2);
  EXPECT_EQ(FServer.Count(u"execute"), 3);

  FServer.Fail(u"execute");
  EXPECT_THROW(FQuery.Refresh(), EDAError);
  EXPECT_FALSE(FQuery.Active());
  EXPECT_EQ(FConnection.ConnectCount(), 0);
}

TEST_F(DataSetTest, FilterKeepsTheRecord) {
  FQuery.Open();
  FQuery.MoveBy(10);
  FServer.Log.clear();
  FQuery.SetFilter(u"ID > 5");
  FQuery.SetFiltered(true);
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 11);
  FQuery.SetFiltered(false);
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 11);
  FQuery.SetFilter(u"ID <> 11");
  FQuery.SetFiltered(true);
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 1);
  EXPECT_EQ(FServer.Log, std::vector<String>());  // the server has nothing to do with it
}

TEST_F(DataSetTest, FindCountsTheRecordsThatItFetches) {
  FQuery.SetFetchRows(10);
  FQuery.Open();
  FQuery.SetFilter(u"ID = 33");
  EXPECT_TRUE(FQuery.FindFirst());
  EXPECT_EQ(FQuery.GetRecNo(), 33);
  EXPECT_EQ(FQuery.GetRecordCount(), 40);
}

TEST_F(DataSetTest, FinalTextHasTheFilterThenTheMaster) {
  Made<TDataSource> source;
  FQuery.SetSQL(u"SELECT * FROM EMP WHERE A = 1 OR B = 2");
  FQuery.SetFilterSQL(u"SAL > 1000");
  FQuery.SetMasterSource(&source);
  FQuery.SetMasterFields(u"DEPTNO;B");
  FQuery.SetDetailFields(u"DEPTNO");
  const String base = u"SELECT * FROM EMP WHERE ((A = 1 OR B = 2) AND SAL > 1000) AND ";
  EXPECT_EQ(Trim(FQuery.GetFinalSQL()), base + u"DEPTNO = :DEPTNO");
  FQuery.Options.SetMasterFieldsNullable(true);
  EXPECT_EQ(Trim(FQuery.GetFinalSQL()), base +
                                            u" ( ( DEPTNO = :DEPTNO ) OR ( ( DEPTNO IS NULL ) AND ( "
                                            u":DEPTNO IS NULL ) ) )");
}

TEST_F(DataSetTest, DetailFollowsItsMaster) {
  FServer.Results[u"SELECT * FROM DEPT"] = {{{u"DEPTNO", dtInt32}, {u"DNAME", dtString, 20}},
                                            {{10, u"A"}, {20, u"B"}, {20, u"C"}}};
  FServer.OnExecute = [](TCRCommand& command) {
    fake::TResult result{{{u"ID", dtInt32}, {u"DEPTNO", dtInt32}}, {}};
    for (int i = 0; i < 3; ++i) result.Rows.push_back({i, command.Params[0].GetValue()});
    return result;
  };
  Made<TCustomDADataSet> master;
  Made<TDataSource> source;
  source.SetDataSet(&master);
  master.SetConnection(&FConnection);
  master.SetSQL(u"SELECT * FROM DEPT");
  FQuery.SetSQL(u"SELECT * FROM EMP E");
  FQuery.SetMasterSource(&source);
  FQuery.SetMasterFields(u"DEPTNO");
  FQuery.SetDetailFields(u"DEPTNO");
  master.Open();
  FQuery.Open();
  const auto shown = [&] { return FQuery.FieldByName(u"DEPTNO").AsInteger(); };
  EXPECT_EQ(shown(), 10);
  FQuery.Next();
  master.Next();
  EXPECT_EQ(shown(), 20);
  EXPECT_EQ(FQuery.FieldByName(u"ID").AsInteger(), 0);
  const int executions = FServer.Count(u"execute");
  master.Next();  // the same department
  EXPECT_EQ(FServer.Count(u"execute"), executions);
  FQuery.Close();
  FQuery.SetMasterSource(nullptr);
}

TEST_F(DataSetTest, ConditionsAreAddedToTheText) {
  FQuery.Conditions().AddCondition(u"a", u"A=1");
  FQuery.Conditions().AddCondition(u"b", u"B=2 OR B=3");
  FQuery.Conditions().AddCondition(u"c", u"C=3", false);
  SetEmployees(u"SELECT * FROM EMP\r\nWHERE (A=1)\r\nAND\r\n(B=2 OR B=3)", 2);
  FQuery.Open();
  FQuery.Conditions().Apply();
  EXPECT_TRUE(FQuery.Active());
  EXPECT_EQ(Trim(FQuery.SQL().Text()), u"SELECT * FROM EMP\r\nWHERE (A=1)\r\nAND\r\n(B=2 OR B=3)");
  EXPECT_EQ(Trim(FQuery.BaseSQL()), u"SELECT * FROM EMP");
  FQuery.Conditions().GetItem(0).SetEnabled(false);
  EXPECT_EQ(Trim(FQuery.SQL().Text()), u"SELECT * FROM EMP\r\nWHERE (B=2 OR B=3)");
  FQuery.SetSQL(u"SELECT * FROM DEPT");  // the application's new text stays
  FQuery.Conditions().GetItem(0).SetEnabled(true);
  FQuery.Conditions().GetItem(1).SetEnabled(false);
  EXPECT_EQ(Trim(FQuery.SQL().Text()), u"SELECT * FROM DEPT");
  FQuery.Conditions().Apply();
  EXPECT_EQ(Trim(FQuery.SQL().Text()), u"SELECT * FROM DEPT\r\nWHERE (A=1)");
}

TEST_F(DataSetTest, MacroValuesReachTheServer) {
  FQuery.SetSQL(u"SELECT * FROM &TAB -- &none");
  ASSERT_EQ(FQuery.Macros().Count(), 1u);
  FQuery.Macros().MacroByName(u"tab").SetValue(u"EMP");
  SetEmployees(u"SELECT * FROM EMP -- &none", 3);
  SetEmployees(u"SELECT * FROM EMP2 -- &none", 4);
  FQuery.Open();
  EXPECT_EQ(Ids().size(), 3u);
  FQuery.Macros().MacroByName(u"TAB").SetValue(u"EMP2");
  EXPECT_FALSE(FQuery.Active());
  FQuery.Open();
  EXPECT_EQ(Ids().size(), 4u);
}

TEST_F(DataSetTest, RefusesWhatItCannotWrite) {
  FQuery.Open();
  EXPECT_FALSE(FQuery.CanModify());
  EXPECT_THROW(FQuery.Edit(), EDatabaseError);
  FQuery.SetLocalUpdate(true);
  FQuery.Edit();
  FQuery.FieldByName(u"NAME").SetAsString(u"new");
  FQuery.Post();
  EXPECT_EQ(FQuery.FieldByName(u"NAME").AsString(), u"new");
  FQuery.Close();

  FQuery.SetLocalUpdate(false);
  FQuery.SetCachedUpdates(true);
  FQuery.OnUpdateRecord = [](auto&, auto, TUpdateAction& action) { action = uaDefault; };
  FQuery.Open();
  FQuery.Delete();
  EXPECT_EQ(MessageOf([&] { FQuery.ApplyUpdates(); }), u"Update failed. Found 0 records");
  FQuery.OnUpdateRecord = [](auto&, auto, TUpdateAction& action) { action = uaApplied; };
  FQuery.ApplyUpdates();
  FQuery.CommitUpdates();
}

TEST_F(DataSetTest, DescribesItsFields) {
  FServer.Results[u"SELECT * FROM EMP"].Columns[0].Required = true;
  FQuery.Options.SetFieldOrigins(foTableAndField);
  FQuery.FieldDefs.Update();
  ASSERT_EQ(FQuery.FieldDefs.Count(), 3u);
  EXPECT_FALSE(FQuery.Active());
  EXPECT_EQ(FConnection.ConnectCount(), 0);
  FQuery.Open();
  EXPECT_TRUE(FQuery.FieldByName(u"ID").Required);
  EXPECT_EQ(FQuery.TableName(), u"EMP");
  EXPECT_THROW(FQuery.Options.SetLongStrings(false), EDatabaseError);
  EXPECT_TRUE(FQuery.Options.LongStrings());
}

// --- Statements

TEST_F(DataSetTest, ParametersOutliveAChangeOfTheText) {
  FStatement.SetSQL(u"UPDATE EMP SET A = :A, B = :B WHERE C = ':no'");
  ASSERT_EQ(FStatement.Params().Count(), 2u);
  FStatement.ParamByName(u"A").SetValue(Variant::Array{1, 2, 3});
  FStatement.ParamByName(u"B").SetValue(Variant::Array{u"x", u"y", u"z"});
  FStatement.SetSQL(u"UPDATE EMP SET B = :b WHERE A = :A");
  FStatement.ExecuteIters(2, 1);
  ASSERT_EQ(FServer.Executed.size(), 2u);
  EXPECT_EQ(FServer.Executed[0].Params, (fake::TRow{u"y", 2}));
  EXPECT_EQ(FServer.Executed[1].Params, (fake::TRow{u"z", 3}));

  FStatement.SetParamCheck(false);
  FStatement.SetSQL(u"COMMIT");
  EXPECT_EQ(FStatement.Params().Count(), 2u);
}

TEST_F(DataSetTest, OutputValuesComeBack) {
  FServer.Results[u"BEGIN P(:A, :B); END;"].OutParams = {{u"B", 42}};
  FStatement.SetSQL(u"BEGIN P(:A, :B); END;");
  FStatement.ParamByName(u"A").SetAsString(u"in");
  FStatement.ParamByName(u"A").ParamType = ptInput;
  FStatement.ParamByName(u"B").SetDataType(ftInteger);
  FStatement.ParamByName(u"B").ParamType = ptOutput;
  FStatement.Execute();
  EXPECT_EQ(FStatement.ParamByName(u"B").AsInteger(), 42);
  EXPECT_EQ(FStatement.ParamByName(u"A").AsString(), u"in");
  EXPECT_EQ(FStatement.Command()->Params[0].GetSize(), 2);

  FStatement.InternalCreateProcCall(u"P", false);
  EXPECT_EQ(Trim(FStatement.SQL().Text()), u"BEGIN P(:A, :B); END;");
  EXPECT_EQ(FStatement.StoredProcName(), u"P");
  FStatement.SetSQL(u"COMMIT");
  EXPECT_EQ(FStatement.StoredProcName(), u"");
}

TEST_F(DataSetTest, LoopsNeitherParseNorPrepareAnew) {
  FStatement.SetSQL(u"INSERT INTO EMP VALUES (:ID)");
  FStatement.Prepare();
  const TParamDesc* const desc = &FStatement.Command()->Params[0];
  for (int i = 0; i < 100; ++i) {
    FStatement.SetSQL(u"INSERT INTO EMP VALUES (:ID)");
    FStatement.ParamByName(u"ID").SetAsInteger(i);
    FStatement.Execute();
  }
  EXPECT_EQ(&FStatement.Command()->Params[0], desc);
  EXPECT_EQ(FServer.Count(u"prepare"), 1);
  EXPECT_EQ(FServer.Executed.back().Params, fake::TRow{99});
  EXPECT_EQ(FConnection.ConnectCount(), 1);
}

TEST_F(DataSetTest, ACancelledFetchEndsTheRows) {
  FQuery.SetFetchRows(5);
  int blocks = 0;
  FQuery.BeforeFetch = [&](auto&, bool& cancel) { cancel = ++blocks > 1; };
  int rows = 0;
  for (FQuery.Open(); !FQuery.Eof() && rows < 20; FQuery.Next()) ++rows;
  EXPECT_EQ(rows, 5);
}

TEST_F(DataSetTest, AssignCopiesTheProcedureAndTheSettings) {
  FQuery.Statement().InternalCreateProcCall(u"PP", false, true);
  FQuery.SetFetchRows(7);
  FQuery.SetReadOnly(true);
  FQuery.Options.SetTrimFixedChar(false);
  FQuery.Options.UpdateBatchSize = 9;
  Made<TCustomDADataSet> copy;
  copy.Assign(FQuery);
  EXPECT_EQ(copy.Statement().StoredProcName(), u"PP");
  EXPECT_TRUE(copy.Statement().StoredProcIsQuery());
  EXPECT_EQ(copy.FetchRows(), 7);
  EXPECT_TRUE(copy.ReadOnly());
  EXPECT_FALSE(copy.Options.TrimFixedChar());
  EXPECT_EQ(copy.Options.UpdateBatchSize, 9);
}

TEST_F(DataSetTest, ARefusedDetailLeavesNoPendingChange) {
  FServer.Results[u"SELECT * FROM DEPT"] = {{{u"DEPTNO", dtInt32}}, {{10}}};
  FServer.OnExecute = [](TCRCommand&) {
    return fake::TResult{{{u"ID", dtInt32}, {u"DEPTNO", dtInt32}}, {{1, 10}}};
  };
  Made<TCustomDADataSet> master;
  master.SetConnection(&FConnection);
  master.SetSQL(u"SELECT * FROM DEPT");
  Made<TDataSource> source;
  source.SetDataSet(&master);
  FQuery.SetSQL(u"SELECT * FROM EMP E");
  FQuery.SetMasterSource(&source);
  FQuery.SetMasterFields(u"DEPTNO");
  FQuery.SetDetailFields(u"DEPTNO");
  FQuery.SetLocalUpdate(true);
  FQuery.SetCachedUpdates(true);
  master.Open();
  FQuery.Open();
  FQuery.Edit();
  FQuery.FieldByName(u"DEPTNO").SetValue(99);
  EXPECT_EQ(MessageOf([&] { FQuery.Post(); }), u"Can not use Master/Detail with CachedUpdates");
  FQuery.Cancel();
  EXPECT_EQ(FQuery.FieldByName(u"DEPTNO").AsInteger(), 10);
  EXPECT_FALSE(FQuery.UpdatesPending());
  FQuery.Close();
  FQuery.SetMasterSource(nullptr);
}

}  // namespace
}  // namespace tervak

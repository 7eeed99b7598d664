// What a connection does without a dataset or statement of the user's.
#include "tervak/oracle/ora_object.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class TConnectionOperations : public TUniversalTest {
 protected:
  static String Joined(const TStrings& list) {
    String text;
    for (size_t i = 0; i < list.Count(); ++i) text += (i ? u"," : u"") + list[i];
    return text;
  }
};

TEST_F(TConnectionOperations, Statements) {
  Server->Execute("create table ops (id number, t varchar2(20))");
  EXPECT_TRUE(Connection.ExecuteSQL(u"insert into ops values (:a, :b)", {1, u"one", u"too many"}).IsEmpty());
  Connection.ExecuteSQLNamed(u"insert into ops values (:a, :b)",
                             {{u"b", u"two"}, {u"a", int64_t{4000000000}}});
  EXPECT_EQ(Rows(u"select * from ops order by id"), u"1,one;4000000000,two");
  EXPECT_EQ(Connection.ExecuteSQL(u"begin :result := 6 * :x; end;", {Variant(), 7}).ToInt32(), 42);
  EXPECT_EQ(Connection.ExecuteSQLNamed(u"begin :result := :a || :b; end;", {{u"a", u"x"}, {u"b", u"y"}}),
            u"xy");
  EXPECT_EQ(Connection.ExecuteSQL(u"begin :result := 4000000000; end;").ToInt64(), 4000000000);
  EXPECT_THROW(Connection.ExecuteSQLNamed(u"begin null; end;", {{u"x", 1}}), Exception);
}

TEST_F(TConnectionOperations, WholeNumbersWithoutATypeMakeRoomForOthers) {
  EXPECT_EQ(Connection.ExecuteSQL(u"begin :result := 5 / 2; end;", {0}), 2.5);
  EXPECT_EQ(Connection.ExecuteSQL(u"begin :result := 5 + 2; end;", {0}).Type(), varInteger);
  Server->Execute("create table grown (v number)");
  Statement.SetSQL(u"insert into grown values (:v)");
  for (const Variant& value : {Variant(7), Variant(2.5), Variant(8)}) {
    Statement.ParamByName(u"v").SetValue(value);
    Statement.Execute();
  }
  Statement.ParamByName(u"v").SetValue(Variant::Array{1, int64_t{5000000000}, 3, 0.25, 4});
  Statement.ExecuteIters(5, 0);
  EXPECT_EQ(Rows(u"select v from grown"), u"7;2.5;8;1;5000000000;3;0.25;4");
}

TEST_F(TConnectionOperations, Procedures) {
  Server->Execute(
      "create function twice (n in number, m in number default 1) return number is begin return n * 2 * m; "
      "end;");
  EXPECT_EQ(Connection.ExecuteStoredProc(u"twice", {21}).ToInt32(), 42);
  EXPECT_EQ(Connection.ExecuteStoredProcNamed(u"twice", {{u"m", 10}, {u"n", 1}}).ToInt32(), 20);
  EXPECT_EQ(Connection.ExecuteStoredProc(u"twice", {u"6172839450617283945061728394506172839"}).ToString(),
            u"12345678901234567890123456789012345678");
}

TEST_F(TConnectionOperations, ProceduresGiveObjectsAndZonedTimes) {
  for (const char* sql :
       {"create type both_t as object (a number, b varchar2(10))",
        "create function join_up (a number, b nvarchar2) return both_t is begin return "
        "both_t(a, b); end;",
        "create function same (t timestamp with time zone) return timestamp with time zone is "
        "begin return t; end;"})
    Server->Execute(sql);
  const Variant both = Connection.ExecuteStoredProc(u"join_up", {7, u"Ω"});
  EXPECT_EQ(both.ObjectAs<TOraObject>()->ReadString(u"B"), u"Ω");

  Connection.ExecuteSQL(u"alter session set time_zone = '+02:00'");
  const std::pair<Variant, const char16_t*> times[] = {
      {TSQLTimeStampOffset{2024, 2, 29, 13, 45, 59, 0, 5, 30}, u"2024-02-29 13:45:59 +05:30"},
      {TSQLTimeStamp{2024, 2, 29, 13, 45, 59, 0}, u"2024-02-29 13:45:59 +02:00"},
      {u"2024-02-29 13:45:59", u"2024-02-29 13:45:59 +02:00"}};
  for (const auto& [time, given] : times)
    EXPECT_EQ(Connection.ExecuteStoredProc(u"same", {time}).ToString(), given);
}

TEST_F(TConnectionOperations, Names) {
  Server->Execute(
      "create table \"Odd Name\" (\"First Key\" number, b number, c number, primary key (\"First Key\", b))");
  const String tables = Joined(Connection.GetTableNames());
  EXPECT_NE(tables.find(u"EMP"), String::npos);
  EXPECT_NE(tables.find(u"\"Odd Name\""), String::npos);
  EXPECT_NE(Joined(Connection.GetTableNames(true)).find(u"SCOTT.EMP"), String::npos);
  Server->Execute("create package tools is procedure mend(s varchar2); procedure mend(n number); end;");
  const String procedures = u',' + Joined(Connection.GetStoredProcNames()) + u',';
  for (const char16_t* name : {u",TOOLS.MEND:1,", u",TOOLS.MEND:2,"})
    EXPECT_NE(procedures.find(name), String::npos) << ToUtf8(procedures);
  EXPECT_NE(Joined(Connection.GetStoredProcNames(true)).find(u"SCOTT.TOOLS.MEND:1"), String::npos);
  EXPECT_EQ(Joined(Connection.GetFieldNames(u"DEPT")), u"DEPTNO,DNAME,LOC");
  EXPECT_EQ(Joined(Connection.GetKeyFieldNames(u"\"Odd Name\"")), u"\"First Key\",B");
  EXPECT_EQ(Connection.GetKeyFieldNames(u"SALGRADE").Count(), 0u);
}

TEST_F(TConnectionOperations, RecordCountIsKnownBeforeAllRowsAre) {
  Query.SetSQL(u"select * from emp where sal > :sal order by ename for update");
  Query.ParamByName(u"sal").SetAsInteger(1000);
  Query.Options.QueryRecCount = true;
  Query.SetFetchRows(3);
  Query.Open();
  EXPECT_EQ(Query.GetRecordCount(), 12);
  EXPECT_EQ(Query.RecordSet()->FetchedRows(), 3);
}

TEST_F(TConnectionOperations, NextResults) {
  Query.SetSQL(u"begin open :a for select dname from dept; open :b for select ename, job from emp; end;");
  for (const char16_t* name : {u"a", u"b"}) {
    Query.ParamByName(name).SetDataType(ftCursor);
    Query.ParamByName(name).ParamType = ptOutput;
  }
  Query.Open();
  EXPECT_EQ(Query.Fields().Count(), 1u);
  EXPECT_TRUE(Query.Service()->OpenNext());
  EXPECT_EQ(Query.Fields().Count(), 2u);
  EXPECT_EQ(Query.Fields()[0]->AsString(), u"SMITH");
  EXPECT_FALSE(Query.Service()->OpenNext());
}

// Has its handler before anybody can know it.
class TCounter : public TUniSQLMonitor {
 public:
  explicit TCounter(std::atomic<int>& heard) {
    SetOptions(0);
    OnSQL = [&](const TObject*, const String&, TDATraceFlag) { ++heard; };
  }
};

// Also between the question whether there is one and the report.
TEST_F(TUniversalTest, AMonitorEndsWhileOthersWork) {
  std::atomic<bool> stop = false;
  std::atomic<int> heard = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      while (!stop) {
        const TSQLMonitorClass monitor = &TUniSQLMonitor::GetActiveMonitor;
        if (monitor.HasMonitor()) monitor.DBError(Exception(u"an error"));
      }
    });
  for (int i = 0; i < 100; ++i) {
    const Made<TCounter> monitor(heard);
    for (int told = heard, tries = 0; heard == told && tries < 1000; ++tries) std::this_thread::yield();
  }
  stop = true;
  threads.clear();
  EXPECT_GT(heard, 0);
}

TEST(DatasetService, FindsAnIndexInASchemaThatNeedsQuotes) {
  StandInServer::Options options;
  options.users["Mixed"] = "m";
  StandInServer server(options);
  Made<TUniConnection> connection;
  connection.SetProviderName(u"Oracle");
  connection.SpecificOptions.Add(u"Direct=True");
  connection.SetUsername(u"\"Mixed\"");
  connection.SetPassword(u"m");
  connection.SetServer(FromUtf8(server.Address()));
  connection.ExecuteSQL(u"create table keyed (b number, a number, constraint pk_keyed primary key (b, a))");
  Made<TUniQuery> query;
  query.SetConnection(&connection);
  query.SetSQL(u"select * from keyed");
  query.Open();
  EXPECT_EQ(query.Service()->GetDBKeyList(u"keyed", u"pk_keyed"), u"B;A");
  EXPECT_EQ(query.Service()->GetDBKeyList(u"keyed", {}), u"B;A");
}

}  // namespace
}  // namespace tervak

#include <chrono>

#include "universal_fixture.h"

namespace tervak {

class ScriptTest : public TUniversalTest {
 protected:
  std::vector<String> Split(const String& text) {
    Script.SetSQL(text);
    std::vector<String> result;
    TDAStatements& statements = Script.GetStatements();
    for (size_t i = 0; i < statements.Count(); ++i)
      result.push_back(StringReplace(statements.GetItem(static_cast<int>(i)).GetSQL(), u"\n", u"|"));
    return result;
  }
};

TEST_F(ScriptTest, SplitsWhereStatementsEnd) {
  const std::pair<const char16_t*, std::vector<String>> cases[] = {
      {u"a; b ;;\n\n c\n", {u"a", u"b ", u"c"}},
      {u"select ';', \";\", q'[;]' /* ; */ from t -- ;\n; x",
       {u"select ';', \";\", q'[;]' /* ; */ from t -- ;|", u"x"}},
      {u"select a / b\n/c\n/\nx\n  /  \ny", {u"select a / b|/c|", u"x|  ", u"y"}},
      {u"begin x; end;\n/\ndeclare y; begin null; end;\n/",
       {u"begin x; end;|", u"declare y; begin null; end;|"}},
      {u"create or replace editionable procedure p as begin x; end;\n/\na",
       {u"create or replace editionable procedure p as begin x; end;|", u"a"}},
      {u"create type t as object (a int); create type body t as x; end;\n/",
       {u"create type t as object (a int)", u"create type body t as x; end;|"}},
      {u"create or replace and compile java source named x as class Y { int a; }\n/\nb",
       {u"create or replace and compile java source named x as class Y { int a; }|", u"b"}},
      {u"<<outer>>\nbegin delete from t; end;\n/\nb", {u"<<outer>>|begin delete from t; end;|", u"b"}},
      {u"with function f return int is begin return 1; end;\nselect f from dual\n/\nwith function_x as (a) "
       u"b; c",
       {u"with function f return int is begin return 1; end;|select f from dual|",
        u"with function_x as (a) b", u"c"}},
      {u"drop type body t; select java, type body from t; audit create procedure; drop java class x; b",
       {u"drop type body t", u"select java, type body from t", u"audit create procedure",
        u"drop java class x", u"b"}},
      {u"rem don't stop; delete from t\nprompt /* it's\nexit\ngrant x to y; revoke x from y",
       {u"rem don't stop; delete from t", u"prompt /* it's", u"exit", u"grant x to y", u"revoke x from y"}},
      {u"host don't\nconn a/b'c\nlist\nundef x\ndisc\nhost ls; a",
       {u"host don't", u"conn a/b'c", u"list", u"undef x", u"disc", u"host ls", u"a"}},
      {u"exec p(1); -- note\na; set define off\nset role x;",
       {u"exec p(1); -- note", u"a", u"set define off", u"set role x"}},
      {u"-- a\nspool c:\\x.log\n@@b.sql\nset echo on\nset pagesize 0 head off; prompt New\nset constraints "
       u"all\ndeferred; update t\nset a\n= "
       u"1",
       {u"-- a|spool c:\\x.log", u"@@b.sql", u"set echo on", u"set pagesize 0 head off", u"prompt New",
        u"set constraints all|deferred", u"update t|set a|= 1"}},
      {u"create package body p wrapped\na000000\nit's /* ;\n  /  \nselect wrapped from t; b",
       {u"create package body p wrapped|a000000|it's /* ;", u"select wrapped from t", u"b"}},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Split(text), expected);

  Script.SetDelimiter(u"GO");
  EXPECT_EQ(Split(u"a; go b GO c"), (std::vector<String>{u"a; go b ", u"c"}));
  Script.SetDelimiter(u"@@");
  EXPECT_EQ(Split(u"a; @ b@@ c@@@@"), (std::vector<String>{u"a; @ b", u"c"}));

  const TStatementPlace& place = Script.GetStatements().GetItem(0).Place;
  EXPECT_EQ(place.StartPos, 0);
  EXPECT_EQ(place.EndPos, 5);
}

TEST_F(ScriptTest, TakesTimeInProportionToItsLength) {
  const auto measure = [&](int statements) {
    String text;
    for (int i = 0; i < statements; ++i) text += u"insert into t\r\nvalues ('a', 1);\r\n";
    const auto start = std::chrono::steady_clock::now();
    Script.SetSQL(text);
    size_t length = 0;
    for (int i = 0; i < statements; ++i) length += Script.GetStatements().GetItem(i).GetSQL().size();
    EXPECT_EQ(length, static_cast<size_t>(statements) * 30);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  measure(1000);
  EXPECT_LT(measure(80000), 40 * std::max(measure(8000), 0.001));  // a square would give 100
}

TEST_F(ScriptTest, RunsStatementsAndCommands) {
  Script.SetSQL(
      u"create table log (n number, t varchar2(20));\n"
      u"define what = 'two words'\n"
      u"insert into log values (1, &what); insert into log values (2, {fn UPPER('x')});\n"
      u"begin insert into log values (3, null); end;\n/\n"
      u"exec insert into log values (4, 'exec')\n"
      u"-- nothing\n;prompt done\ncommit;");
  Script.Execute();
  EXPECT_EQ(Rows(u"select n, t from log order by n"), u"1,two words;2,X;3,;4,exec");
  EXPECT_EQ(Connection.ConnectCount(), 0);

  Script.SetSQL(u"define = 10");
  EXPECT_EQ(MessageOf([&] { Script.Execute(); }),
            u"Invalid lexem \"=\" at position 8 in statement:\r\ndefine = 10");

  Script.SetSQL(u"connect hr/hr@" + FromUtf8(Server->Address()) + u"\nselect 1 from dual; disconnect");
  Script.Execute();
  EXPECT_EQ(Connection.Username(), u"hr");
  EXPECT_FALSE(Connection.Connected());
  Script.SetSQL(u"connect scott/tiger");  // where it was before
  Script.Execute();
  EXPECT_TRUE(Connection.Connected());
}

TEST_F(ScriptTest, HandlersDecideAboutErrors) {
  String log;
  TErrorAction wanted = eaContinue;
  Script.OnError = [&](TDAScript& script, Exception&, const String& sql, TErrorAction& action) {
    log += u"error " + sql + u" at " + IntToStr(script.ErrorOffset()) + u";";
    action = wanted;
  };
  Script.AfterExecute = [&](TDAScript&, const String& sql) { log += Trim(sql) + u";"; };
  Script.SetSQL(u"wrong;\nselect 1 from dual;");
  Script.Execute();
  EXPECT_EQ(log, u"error wrong at 0;wrong;select 1 from dual;");
  log.clear();
  wanted = eaAbort;
  Script.Execute();
  EXPECT_EQ(log, u"error wrong at 0;wrong;");
  wanted = eaFail;
  EXPECT_THROW(Script.Execute(), EUniError);
  Script.OnError = nullptr;
  EXPECT_THROW(Script.Execute(), EUniError);
}

// A handler may change or stop the script at any point, whether it runs from its text or from a parsed list.
TEST_F(ScriptTest, HandlersMayChangeTheScript) {
  const std::function<void()> changes[] = {[&] { Script.SetSQL(u"select 5 from dual"); },
                                           [&] { Script.BreakExec(); }, [&] { Script.SQL().Clear(); }};
  for (const bool parsed : {false, true}) {
    for (const auto& change : changes) {
      for (const bool before : {false, true}) {
        int runs = 0;
        Script.BeforeExecute = [&](TDAScript&, String&, bool&) {
          if (before) change();
        };
        Script.AfterExecute = [&](TDAScript&, const String&) {
          ++runs;
          if (!before) change();
        };
        Script.SetSQL(u"select 1 from dual; select 2 from dual; select 3 from dual");
        if (parsed) Script.GetStatements();
        Script.Execute();
        EXPECT_EQ(runs, 1);
        Script.SetSQL(u"select 4 from dual;");
        Script.GetStatements().GetItem(0).Execute();
        EXPECT_EQ(runs, 2);
      }
    }
  }
}

TEST_F(ScriptTest, ARefusedLogonIsNotTriedAgain) {
  int logons = 0;
  String errors;
  Connection.BeforeConnect = [&](TComponent&) { ++logons; };
  Script.OnError = [&](TDAScript&, Exception& error, const String&, TErrorAction& action) {
    errors += error.Message().substr(0, 13) + u";";
    action = eaContinue;
  };
  Connection.Connect();
  Script.SetSQL(
      u"connect scott/wrong\ndelete from emp; delete from dept; connect scott/tiger\nselect 1 from dual;");
  Script.Execute();
  EXPECT_EQ(errors, u"ORA-01017: in;Not connected;Not connected;");
  EXPECT_EQ(logons, 3);
  EXPECT_EQ(Rows(u"select count(*) from emp"), u"14");
}

// A new session would not have what the script has set in the old one.
TEST_F(ScriptTest, ALostSessionIsNotReplaced) {
  String ran;
  Script.OnError = [&](TDAScript&, Exception&, const String&, TErrorAction& action) { action = eaContinue; };
  Connection.Connect();
  Script.BeforeExecute = [&](TDAScript&, const String& sql, bool&) {
    if (sql == u"select 2 from dual") Server->DropSessions();
  };
  for (const bool readFirst : {false, true}) {
    Script.SetSQL(
        u"create table lost (n number); alter session set current_schema = hr; select 2 from dual; create "
        u"table lost "
        u"(n number); connect scott/tiger\ninsert into lost values (1); drop table lost;");
    if (readFirst) {
      TDAStatements& statements = Script.GetStatements();
      for (size_t i = 0; i < statements.Count(); ++i) statements.GetItem(static_cast<int>(i)).Execute();
    } else {
      Script.Execute();
    }
    EXPECT_EQ(Rows(u"select count(*) from all_tables where table_name = 'LOST'"), u"0");
  }
}

// What was lost before a run concerns it no more.
TEST_F(ScriptTest, ALossStopsOnlyItsOwnRun) {
  const auto lose = [&] {
    Connection.Connect();
    Server->DropSessions();
    EXPECT_THROW(Connection.ExecuteSQL(u"begin null; end;"), EUniError);
  };
  Connection.Connect();
  Script.SetSQL(u"/* first */ select 1 from dual; select 2 from dual;");
  lose();
  EXPECT_TRUE(Script.ExecuteNext());
  lose();
  EXPECT_THROW(Script.ExecuteNext(), EDatabaseError) << "it has begun in another session";
  while (Script.ExecuteNext()) {
  }
  TDAStatement& statement = Script.GetStatements().GetItem(1);
  for (int i = 0; i < 2; ++i) {
    lose();
    statement.Execute();
    Server->DropSessions();
    EXPECT_THROW(statement.Execute(), EUniError);
    statement.Execute();
  }
}

TEST_F(ScriptTest, LineFeedsInLiteralsStay) {
  const String insert = u"insert into lines values ('a\nb\r\nc')";
  Script.SetSQL(u"create table lines (t varchar2(10));\n" + insert + u";\n");
  Script.Execute();
  Statement.SetSQL(insert);
  Statement.Execute();
  EXPECT_EQ(Rows(u"select count(*) from lines where t = 'a' || chr(10) || 'b' || chr(13) || chr(10) || 'c'"),
            u"2");
}

TEST_F(ScriptTest, ParametersOfAScriptEndWithIt) {
  Server->Execute("create table said (t varchar2(20))");
  for (const bool dataSet : {false, true}) {
    Script.SetDataSet(dataSet ? &Query : nullptr);
    Script.ScanParams = true;
    Script.SetSQL(u"insert into said values (:a);");
    const std::shared_ptr<TDAParams> values = Statement.CreateParams();
    values->CreateParam(ftString, u"a", ptInput).SetAsString(u"x");
    Script.GetStatements().GetItem(0).Params = values;
    Script.Execute();
    Script.ScanParams = false;
    Script.SetSQL(u"insert into said values ('y');");
    Script.Execute();
  }
  EXPECT_EQ(Rows(u"select count(*) from said"), u"4");
}

}  // namespace tervak

// The commands as a user types them, against the stand-in server.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "console_fixture.h"
#include "server/server.h"
#include "tervak/tool/application.h"
#include "tervak/tool/command_handler.h"
#include "tervak/tool/data_operator.h"

namespace tervak {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

class SessionTest : public ConsoleTest {
 protected:
  SessionTest() {
    char folder[] = "/tmp/tervak-test-XXXXXX";
    Folder = mkdtemp(folder);
    Run({"connect scott/tiger@" + Server.Address() + ";"});
  }
  ~SessionTest() override {
    TDataOperator::Close();
    std::filesystem::remove_all(Folder);
  }

  AnsiString Run(std::deque<AnsiString> lines) {
    Typed = std::move(lines);
    Written.clear();
    TCommandHandler().Start();
    return Written;
  }
  AnsiString Select(const AnsiString& query) { return Run({"select " + query + "/1h;"}); }
  AnsiString File(const AnsiString& name) const { return Folder + "/" + name; }
  void Write(const AnsiString& name, const AnsiString& text) const { std::ofstream(File(name)) << text; }
  AnsiString Read(const AnsiString& name) const {
    std::ifstream file(File(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  StandInServer Server;
  AnsiString Folder;
};

TEST_F(SessionTest, Connecting) {
  EXPECT_THAT(Written, HasSubstr("Database connected.  Oracle version: Oracle"));
  const AnsiString host = "127.0.0.1:" + std::to_string(Server.Port());
  EXPECT_THAT(Run({"disconnect;"}), HasSubstr("Disconnected from " + host + ":orcl"));
  struct {
    AnsiString logon, answer;
  } cases[] = {
      {"scott/wrong@" + host + ":orcl", "ORA-01017"},
      {"scott/tiger@" + host + ":nosuch", "Try 3: "},
      {"scott/tiger@" + host, "List index out of bounds (2)"},
      {"scott/tiger@127.0.0.1:1:orcl", "127.0.0.1:1"},
  };
  for (auto& c : cases) {
    EXPECT_THAT(Run({"connect " + c.logon + ";", "select 1 from dual;"}), HasSubstr(c.answer));
    EXPECT_THAT(Written, HasSubstr("Please logon before execute sql."));
    EXPECT_THAT(Written, Not(HasSubstr("tiger")));
  }
  EXPECT_THAT(Run({"connect sys/oracle@" + host + ":orcl as sysdba;", "select user from dual/1h;"}),
              HasSubstr("SYS"));
}

TEST_F(SessionTest, StatementsAndTheirAnswers) {
  EXPECT_THAT(Select("hextoraw('00ff') r from dual"), HasSubstr("00FF"));
  Run({"create table t (id number(38), s varchar2(10));"});
  EXPECT_THAT(Written, HasSubstr("Table created."));
  EXPECT_THAT(Run({"insert into t values (12345678901234567890123456789012345678, 'ééééééééé1');"}),
              HasSubstr("1 row created."));
  EXPECT_THAT(Select("* from t"), HasSubstr("12345678901234567890123456789012345678  ééééééééé1  \n"));
  EXPECT_THAT(Run({"select id, s from t \\G;"}),
              HasSubstr("ID: 12345678901234567890123456789012345678\n S: ééé"));
  EXPECT_THAT(Run({"select * from nosuch;"}), HasSubstr("ORA-00942"));
  EXPECT_THAT(Run({"select ename from emp where deptno = &dept and job = '&job'/1h;", "10", "CLERK"}),
              HasSubstr("Enter value for dept : "));
  EXPECT_THAT(Run({"grant select on emp to hr;"}), HasSubstr("Grant succeeded."));
  EXPECT_THAT(Run({"desc emp;"}), HasSubstr("VARCHAR2(10)"));
  EXPECT_THAT(Written, HasSubstr("8 rows selected"));
  EXPECT_THAT(
      Run({"begin", "  insert into t values (1, 'x');", "  insert into t values (2, 'y');", "end;", "/"}),
      Not(HasSubstr("ORA-")));
  EXPECT_THAT(Select("count(*) from t"), HasSubstr("3"));
}

TEST_F(SessionTest, StatementsArriveAsTyped) {
  Run({"create table t (s varchar2(100))", "/"});
  EXPECT_THAT(Written, HasSubstr("Table created."));
  Write("s.sql", "insert into t values ('a \r\n\t  b');\n");
  Run({"  insert into t values ('a ", "\t  b');", "@" + File("s.sql") + ";",
       "select count(*) c from t where s = 'a ' || chr(10) || chr(9) || '  b'/1h;"});
  EXPECT_THAT(Written, HasSubstr("\n2 "));
}

TEST_F(SessionTest, TimeStampsKeepTheirDigitsAndZone) {
  const AnsiString times =
      "timestamp '2024-01-02 00:00:00' a, timestamp '2024-01-02 03:04:05.123456789 -02:30' b";
  EXPECT_THAT(Select(times + " from dual"), HasSubstr("2024-01-02 00:00:00.000000000 "));
  EXPECT_THAT(Written, HasSubstr(" 2024-01-02 03:04:05.123456789 -02:30  \n"));
  Run({"unload query=\"select " + times +
       ", cast(null as timestamp) c from dual\" quote=' quotestringonly=y;"});
  EXPECT_THAT(Written,
              HasSubstr("\n2024-01-02 00:00:00.000000000,2024-01-02 03:04:05.123456789 -02:30,Unload"));
}

TEST_F(SessionTest, DatesAndTextsAsTheirFieldsReadThem) {
  Run(
      {"unload query=\"select date '2024-02-29' a, cast('é' as char(3)) b, -.5 c, 'it''s' d, cast(null as "
       "date) e, "
       "to_date('0001-12-31 00:00:01', 'YYYY-MM-DD HH24:MI:SS') f from dual\" quote=' "
       "quotestringonly=y;"});
  EXPECT_THAT(Written, HasSubstr("\n2024-02-29,'é',-0.5,'it''s',,0001-12-31 00:00:01Unload"));
}

TEST_F(SessionTest, AServerThatGoesAwayInMidFetch) {
  StandInServer::Faults faults;
  faults.cutAfterRows = 30;
  Server.SetFaults(faults);
  const AnsiString logon = "connect scott/tiger@" + Server.Address() + ";";
  Run({logon, "select a.empno from emp a, emp b/1h;", logon, "desc emp;"});
  EXPECT_THAT(Written, HasSubstr("ORA-03113"));
  EXPECT_THAT(Written, HasSubstr("8 rows selected"));
}

TEST_F(SessionTest, Scripts) {
  Write("s.sql",
        "rem don't stop\ncreate table s (n number);\ninsert into s values (1);\ninsert into nosuch values "
        "(1);\n"
        "/* again */ connect scott/tiger@" +
            Server.Address() + "\nselect n from s;\n");
  Run({"@" + File("s.sql") + ";"});
  EXPECT_THAT(Written, HasSubstr("insert into s values (1)\nScript executed\n\n"));
  EXPECT_THAT(Written, HasSubstr("ORA-00942"));
  EXPECT_THAT(Written, HasSubstr("connect s****/******@"));
  EXPECT_THAT(Written, Not(HasSubstr("tiger")));
  EXPECT_THAT(Written, HasSubstr("1 rows selected"));
  EXPECT_THAT(Run({"@nosuch.sql;"}), HasSubstr("File \"nosuch.sql\" not exists"));
}

TEST_F(SessionTest, ScriptsThatCannotGoOn) {
  Write("s.sql", "connect scott/wrong@" + Server.Address() +
                     "\nselect 1 from dual;\ninsert into dept (deptno) values (50);\nconnect scott/tiger@" +
                     Server.Address() + "\nselect count(*) n from dept;\n");
  Run({"@" + File("s.sql") + ";"});
  EXPECT_THAT(Written, HasSubstr("ORA-01017"));
  EXPECT_EQ(Written.find("ORA-01017"), Written.rfind("ORA-01017"));
  EXPECT_THAT(Written, HasSubstr("values (50)\nNot connected"));
  EXPECT_THAT(Written, HasSubstr("\n4 "));

  Write("s.sql", "delete from emp;\ninsert into dept (dname) values ('\xFC');\n");
  EXPECT_THAT(Run({"@" + File("s.sql") + ";"}),
              HasSubstr("is not valid text in the system's code page: line 2."));
  EXPECT_THAT(Select("count(*) n from emp"), HasSubstr("\n14 "));
}

TEST_F(SessionTest, EveryColumnGetsItsOwnField) {
  Server.Execute(
      "create table t (p3 number, p1 number, \"SIZE\" number, id number generated always as identity, \"1\" "
      "number, "
      "c char(2) not null, s number generated always as (p1 + p3) virtual)");
  Write("in", "1,2,3,98,4, ,99\n5,6,7,99,8,x,99\n");
  Run({"load table=t delimiter=, datafile=" + File("in") + ";",
       "unload table=t datafile=" + File("out") + ";"});
  EXPECT_THAT(Written, HasSubstr("Load succeeded."));
  EXPECT_EQ(Read("out"), "1,2,3,1,4, ,3\r\n5,6,7,2,8,x,11");
  EXPECT_THAT(Written,
              HasSubstr("numbers column ID. To load the numbers of the file, run before the load: ALTER "
                        "TABLE t MODIFY (ID GENERATED BY DEFAULT AS IDENTITY);"));

  // Numbers of the database find their rows, and make none: the next line would find that.
  Write("in", "p1,id,c\n8,2,y\n9,7,z\n7,3,x\n");
  Run({"load table=t loadtype=update updatekey=id header=y delimiter=, datafile=" + File("in") + ";"});
  EXPECT_THAT(Select("listagg(id || c || p1, ';') within group (order by id) l from t"),
              HasSubstr("\n1  2;2y 8 "));
  EXPECT_THAT(Run({"insert into t (id, c) values (1, 'z');"}), HasSubstr("ORA-32795"));

  Write("in", "id\n7\n");
  EXPECT_THAT(Run({"load table=t header=y delimiter=, datafile=" + File("in") + ";"}),
              HasSubstr("only columns that the database fills"));
}

TEST_F(SessionTest, LoadsByTheGregorianCalendar) {
  Server.Execute(
      "create table t (d date, calendar varchar2(20) default nls_value('NLS_CALENDAR'), mark varchar2(2) "
      "default "
      "nls_value('NLS_NUMERIC_CHARACTERS'))");
  Write("in", "d\n2024-02-29\nwrong\n");
  Run(
      {"alter session set nls_calendar = 'Thai Buddha' nls_numeric_characters = ',.' nls_date_format = "
       "'DD/MM';",
       "load table=t header=y delimiter=, datafile=" + File("in") + ";", "select calendar || mark m from t;",
       "select nls_value('NLS_CALENDAR') || nls_value('NLS_NUMERIC_CHARACTERS') || "
       "nls_value('NLS_DATE_FORMAT') f "
       "from dual;"});
  EXPECT_THAT(Written, HasSubstr("GREGORIAN,."));
  EXPECT_THAT(Written, HasSubstr("Thai Buddha,.DD/MM"));
}

TEST_F(SessionTest, XmlLoadsBackUnchanged) {
  Server.Execute("create table t (id number, doc xmltype)");
  Write("in", "1,<a/>\n2,\n3,<a>" + AnsiString(40000, 'x') + "</a>\n4,<b/>\n");
  Run({"load table=t delimiter=, datafile=" + File("in") + ";",
       "unload table=t exportclob=y datafile=" + File("out") + ";"});
  EXPECT_THAT(Written, HasSubstr("Load succeeded."));
  EXPECT_EQ(StringReplace(FromUtf8(Read("out")), u"\r", u"") + u"\n", FromUtf8(Read("in")));
}

TEST_F(SessionTest, LocalTimesAreTheSameMomentElsewhere) {
  Server.Execute("create table t (l timestamp(9) with local time zone)");
  // The hour comes twice.
  Server.Execute("insert into t values (timestamp '2024-10-27 00:30:00.500000001 +00:00')");
  for (const AnsiString format : {"", " timestampformat=\"YYYY-MM-DD HH24:MI:SS.FF9 TZH:TZM\""}) {
    Run({"alter session set time_zone = 'Europe/Berlin';",
         "unload table=t datafile=" + File("f") + format + ";", "alter session set time_zone = '-08:00';",
         "load table=t loadtype=replace delimiter=, datafile=" + File("f") + format + ";"});
    EXPECT_THAT(Read("f"), HasSubstr("2024-10-27 02:30:00.500000001 +02:00"));
    EXPECT_THAT(Select("to_char(l at time zone 'UTC', 'YYYY-MM-DD HH24:MI:SS.FF9') l from t"),
                HasSubstr("2024-10-27 00:30:00.500000001"));
  }
  EXPECT_THAT(Select("l from t"),
              HasSubstr("2024-10-26 16:30:00.500000001   \n"));  // at the prompt: the session's
  EXPECT_THAT(Run({"unload query=\"select l from t\";"}), HasSubstr("2024-10-26 16:30:00.500000001 -08:00"));
}

TEST_F(SessionTest, UnloadedDataLoadsBackUnchanged) {
  const AnsiString columns =
      " (id number(38), n number, f binary_double, c char(5), v varchar2(60), nv nvarchar2(40), r raw(16), d "
      "date,"
      " ts timestamp, tz timestamp with time zone, iy interval year to month, ids interval day to second, cl "
      "clob, fl float, t0 timestamp(0) with time zone)";
  Server.Execute("create table a" + columns);
  Server.Execute("create table b" + columns);
  Server.Execute(
      "insert into a values (12345678901234567890123456789012345678, 0.1234567890123456789012345678901234567,"
      " 0.1234567890123456789, 'ab', ' a \"quoted\", b ', '日本語 текст', hextoraw('00FF10'),"
      " to_date('2024-02-29 13:14:15','YYYY-MM-DD HH24:MI:SS'), timestamp '2024-02-29 13:14:15.123456',"
      " timestamp '2024-02-29 13:14:15.123456 +02:00', interval '1-2' year to month,"
      " interval '3 04:05:06.789' day to second, 'a, \"clob\"' || chr(13) || chr(10) || chr(10) || 'of "
      "lines', 1234567890123456789.0123456789,"
      " timestamp '2024-02-29 13:14:15 -03:30')");
  Server.Execute(
      "insert into a (id, n, v, f, c) values (2, -0.00001, '(null', 1.7976931348623157e308d, 'z' || "
      "chr(0))");
  for (const AnsiString formats :
       {"", " dateformat=\"YYYY-MM-DD HH24:MI:SS\" timestampformat=\"DD.MM.YYYY HH24:MI:SS.FF9 TZH:TZM\""}) {
    Server.Execute("delete from b");
    const AnsiString form = " quote=chr(34) header=y" + formats;
    Run({"unload table=a exportclob=y datafile=" + File("a") + form + ";",
         "load table=b delimiter=, datafile=" + File("a") + form + ";",
         "unload table=b exportclob=y datafile=" + File("b") + form + ";"});
    EXPECT_THAT(Written, HasSubstr("2 records\nLoad succeeded."));
    EXPECT_THAT(
        Read("a"),
        HasSubstr("\"12345678901234567890123456789012345678\",\"0.1234567890123456789012345678901234567\","
                  "\"0.12345678901234568\",\"ab\",\" a \"\"quoted\"\", b \",\"日本語 текст\",\"00FF10\","));
    EXPECT_THAT(Read("a"), HasSubstr(AnsiString("\"z\0\"", 4)));
    EXPECT_THAT(Read("a"), HasSubstr("of lines\",\"1234567890123456789.0123456789\","));
    EXPECT_EQ(Read("a"), Read("b"));
  }
  Run({"unload table=a datafile=" + File("c") + ";"});
  EXPECT_THAT(Read("c"), HasSubstr(",2024-02-29 13:14:15.123456,2024-02-29 13:14:15.123456 +02:00,"));

  Server.Execute("delete from a");
  Server.Execute(
      "insert into a (d, ts) values (to_date('-0044-03-15', 'SYYYY-MM-DD'),"
      " to_timestamp('-4712-01-01 01:02:03.5', 'SYYYY-MM-DD HH24:MI:SS.FF'))");
  Run({"unload table=a delimiter=\"||\" datafile=" + File("a") + ";",
       "load table=b delimiter=\"||\" loadtype=replace datafile=" + File("a") + ";",
       "unload table=b delimiter=\"||\" datafile=" + File("b") + ";"});
  EXPECT_THAT(Read("a"), HasSubstr("-0044-03-15||-4712-01-01 01:02:03.500000"));
  EXPECT_EQ(Read("a"), Read("b"));

  Run(
      {"unload query=\"select ename, sal from emp where deptno=10\" quote=' quotestringonly=y "
       "recorddelimiter=cr;"});
  EXPECT_THAT(Written, HasSubstr("'CLARK',2450\r'KING',5000\r'MILLER',1300Unload succeeded. 3 records."));
  Run({"unload query=\"select dname from dept where deptno<30\" recorddelimiter=LF;"});
  EXPECT_THAT(Written, HasSubstr("ACCOUNTING\nRESEARCHUnload succeeded. 2 records."));
}

TEST_F(SessionTest, RowsTravelInLargeBlocksAndClobsWithThem) {
  Server.Execute("create table c (id number, body clob, words varchar2(20))");
  Server.Execute("insert into c select rownum, 'é text of row ' || rownum, 'w' from emp a, emp b, emp c");
  const auto calls = [&](const AnsiString& line) {
    const int64_t before = Server.Calls();
    Run({line});
    return Server.Calls() - before;
  };
  EXPECT_LT(calls("unload table=c exportclob=y datafile=" + File("c") + ";"), 25);
  EXPECT_THAT(Written, HasSubstr("2744 records"));
  EXPECT_THAT(Read("c"), HasSubstr("\r\n2744,é text of row 2744,w"));
  EXPECT_LT(calls("select * from c/1h;"), 15);
  EXPECT_THAT(Written, HasSubstr("2744 rows selected"));
  EXPECT_GT(calls("unload table=c buffer=100 datafile=" + File("c") + ";"), 27);  // as it is told
  EXPECT_THAT(Written, HasSubstr("2744 records.\nLeft out: BODY. With exportclob=y, "));

  Server.Execute("insert into c values (0, rpad('x', 3000, 'é') || rpad('y', 3000, 'z'), 'long')");
  Run({"unload query=\"select * from c where id = 0\" exportclob=y datafile=" + File("c") + ";"});
  EXPECT_EQ(FromUtf8(Read("c")).size(), 6000 + 7u);
  EXPECT_THAT(Written, Not(HasSubstr("Left out")));
  Run(
      {"unload query=\"select to_blob(hextoraw('00')) b, id, to_blob(hextoraw('00')) d from c where id = 0\" "
       "exportclob=y;"});
  EXPECT_THAT(Written, HasSubstr("\n,0,Unload succeeded. 1 records.\nLeft out: B, D.\n"));
}

TEST_F(SessionTest, NamesThatNeedQuotesUnloadAndLoad) {
  Server.Execute("create table \"Mixed\" (\"Id\" number, \"USER\" varchar2(10), plain varchar2(10))");
  Server.Execute("insert into \"Mixed\" values (1, 'me', 'x')");
  Server.Execute("create table \"a/b\" (n number)");  // a "/" is no part of a file's name
  Server.Execute("create table \"a_b\" (n number)");
  Server.Execute("insert into \"a/b\" values (1)");
  Server.Execute("insert into \"a_b\" values (2)");
  std::filesystem::create_directory(File("all"));
  Run({"unload table=all header=y folder=" + File("all") + ";"});
  EXPECT_EQ(Read("all/Mixed.txt"), "Id,USER,PLAIN\r\n1,me,x");
  EXPECT_EQ(Read("all/a_b.txt") + Read("all/a_b_.txt"), "N\r\n1N\r\n2");
  Run({"load table=\"\"\"Mixed\"\"\" header=y delimiter=, loadtype=update updatekey=id datafile=" +
       File("all/Mixed.txt") + ";"});
  EXPECT_THAT(Written, HasSubstr("Load succeeded."));
  EXPECT_THAT(Select("* from \"Mixed\""), HasSubstr("me"));
  EXPECT_THAT(Written, HasSubstr("1 rows selected"));
}

TEST_F(SessionTest, BatchJobsTakeTheirArgumentsAsTheyAre) {
  Server.Execute("create table \"Mixed\" (id number, name varchar2(10), body clob)");
  for (const char* row : {"1, 'NAME'", "2, 'OTHER'"})
    Server.Execute(AnsiString("insert into \"Mixed\" values (") + row + ", 'text')");
  const auto run = [&](std::vector<String> arguments) {
    arguments.insert(arguments.begin(),
                     {u"tervak", u"userid=scott/tiger@" + FromUtf8(Server.Address()), u"quit=y"});
    Written.clear();
    RunTervak(arguments);
    return Written;
  };
  const String folder = u"folder=" + FromUtf8(File("out"));
  EXPECT_THAT(run({u"task=exportlob", u"table=\"Mixed\"", u"lobfield=body", folder,
                   u"where=id<6 and \"NAME\"='NAME'"}),
              HasSubstr("Export succeeded. 1 records."));
  EXPECT_THAT(run({u"task=unload", u"table=\"Mixed\"", u"delimiter=\"|\""}), HasSubstr("1|NAME|"));
  EXPECT_THAT(run({u"desc=\"Mixed\""}), HasSubstr("3 rows selected"));
}

TEST_F(SessionTest, RowsWithinRowsShowAsAWord) {
  EXPECT_THAT(Select("deptno, cursor(select ename from emp) c from dept"), HasSubstr("[ROWS]"));
  EXPECT_THAT(Run({"unload query=\"select deptno, cursor(select ename from emp) c from dept\";"}),
              HasSubstr("40,[ROWS]Unload succeeded. 4 records."));
}

TEST_F(SessionTest, EveryTaskReadsTableNamesAlike) {
  Server.Execute("create table \"sp ace\" (id varchar2(10), body clob)");
  Server.Execute("insert into \"sp ace\" values ('a', 'text')");
  std::filesystem::create_directory(File("out"));
  const AnsiString table = " table=\"scott.\"\"sp ace\"\"\" ",
                   lob = table + "lobfield=body namefield=id folder=";
  EXPECT_THAT(Run({"desc scott.\"sp ace\";"}), HasSubstr("2 rows selected"));
  EXPECT_THAT(Run({"unload" + table + "exportclob=y datafile=" + File("f") + ";"}), HasSubstr(" 1 records."));
  EXPECT_THAT(Run({"load" + table + "delimiter=, datafile=" + File("f") + ";"}),
              HasSubstr("Load succeeded."));
  EXPECT_THAT(Run({"exportlob" + lob + File("out") + ";"}), HasSubstr("Export succeeded. 2 records."));
  EXPECT_EQ(Read("out/a"), "text");
  EXPECT_THAT(Run({"importlob" + lob + File("out") + ";"}), HasSubstr("Total 2 records. Error 0 records."));
}

TEST_F(SessionTest, PipedStatementsDoNotGoOnInAnotherSession) {
  Server.Execute("create table hr.emp (n number)");
  const AnsiString logon = "connect scott/tiger@" + Server.Address() + ";";
  Run({"alter session set current_schema = hr;"});
  Server.DropSessions();
  Run({"select 'lost' from dual;", "delete from emp;", "disconnect;", "delete from emp;", logon,
       "select count(*) || 'x' c from emp;"});
  EXPECT_THAT(Written, HasSubstr("The session was lost."));
  EXPECT_THAT(Written, HasSubstr("Please logon"));
  EXPECT_THAT(Written, Not(HasSubstr("deleted")));
  EXPECT_THAT(Written, HasSubstr("14x"));

  Server.DropSessions();
  Run({"select 'lost' from dual;", "delete from emp;", logon, "select count(*) || 'x' c from emp;"});
  EXPECT_THAT(Written, HasSubstr("14x"));
}

TEST_F(SessionTest, LinesThatTheServerRefuses) {
  Server.Execute("create table t (n number, s varchar2(3))");
  Write("in", "1,a\nbad,b\n3,c\n4,\xFF\n5\n6,too long\n7,g\n");
  Write("bad", "of an earlier run\n");
  const AnsiString load = "load table=t delimiter=, datafile=" + File("in") + " badfile=" + File("bad");
  Run({load + ";"});
  EXPECT_THAT(Written, HasSubstr("7 records\n4 of them rejected\nLoad succeeded."));
  EXPECT_THAT(Written, HasSubstr("Field data is not enough:  5"));
  EXPECT_EQ(Read("bad"), "bad,b\r\n4,\xFF\r\n6,too long\r\n");
  EXPECT_THAT(Select("listagg(n, ';') within group (order by n) l from t"), HasSubstr("1;3;7"));

  Run({load + " errors=1 loadtype=replace;"});
  EXPECT_THAT(Written,
              HasSubstr("Maxinum error count exceeded.\n\n4 records\n2 of them rejected\nLoad failed."));
  EXPECT_THAT(Select("listagg(n, ';') within group (order by n) l from t"), HasSubstr("1;3"));

  Write("in", "1,a\nbad,b\nbad,c\n4,d\n");  // the limit is reached before the last line
  Run({load + " errors=1;"});
  EXPECT_THAT(Written,
              HasSubstr("Maxinum error count exceeded.\n\n3 records\n2 of them rejected\nLoad failed."));

  Write("in", "bad,a\n");
  EXPECT_THAT(Run({load + ";"}), HasSubstr("1 records\n1 of them rejected\nLoad failed."));
  EXPECT_THAT(Run({"load table=t delimiter=, datafile=" + File("in") + " badfile=" + File("./in") + ";"}),
              HasSubstr("badfile is the data file itself."));
  EXPECT_EQ(Read("in"), "bad,a\n");
}

TEST_F(SessionTest, ValuesOfAnyLengthLoadWhole) {
  Server.Execute("create table t (id number, c clob, b blob, v varchar2(10))");
  const size_t lengths[] = {3, 4000, 4002, 32767, 32768, 65536, 70000, 3000000};
  AnsiString lines;
  for (const size_t length : lengths)
    lines += std::to_string(length) + "," + AnsiString(length - 2, 'x') + "\xC3\xA9," +
             AnsiString(length / 2 * 2, 'A') + ",v\n";
  Write("in",
        lines + "1,c,0g,v\n2,c," + AnsiString(5000, 'g') + ",v\n5,c,00," + AnsiString(5000, 'v') + "\n");
  for (const char* type : {"append", "update updatekey=id"}) {
    Server.Execute("delete from t");
    Run({AnsiString("load table=t delimiter=, loadtype=") + type + " datafile=" + File("in") + ";"});
    EXPECT_THAT(Written, HasSubstr("11 records\n3 of them rejected\nLoad succeeded.")) << type;
    for (const size_t length : lengths)
      EXPECT_THAT(
          Select("length(c) || ';' || length(b) || ';' || v r from t where id = " + std::to_string(length)),
          HasSubstr("\n" + std::to_string(length - 1) + ";" + std::to_string(length / 2) + ";v"));
  }
}

TEST_F(SessionTest, UnicodeFilesAreNotLoadedAsBytes) {
  Run({"unload table=dept unicode=y datafile=" + File("f") + ";",
       "load table=dept delimiter=, datafile=" + File("f") + ";"});
  EXPECT_THAT(Written, HasSubstr("The data file is UTF-16 text"));
  EXPECT_THAT(Written, HasSubstr("Load failed."));
}

TEST_F(SessionTest, PipesAreReadOnce) {
  Server.Execute("create table t (n number, s varchar2(20))");
  ASSERT_EQ(mkfifo(File("in").c_str(), 0600), 0);
  AnsiString lines = "\xEF\xBB\xBFs,n\n\"a\nb\",1\n\"open,2\n";
  for (int i = 0; i < 100; ++i) lines += AnsiString(50000, ' ') + "c,3\n";
  std::thread writer([&] { Write("in", lines); });
  Run({"load table=t delimiter=, quote=chr(34) header=y datafile=" + File("in") + ";"});
  writer.join();
  EXPECT_THAT(Written, HasSubstr("102 records\n1 of them rejected\nLoad succeeded."));
  EXPECT_THAT(Select("count(*) || min(s) || sum(n) r from t"), HasSubstr("101a\nb301"));
}

TEST_F(SessionTest, LinesWithMoreFieldsThanColumnsAreTold) {
  Server.Execute("create table t (n number, s varchar2(9))");
  Write("in", "n,s\n1,a,, ,\n2,\"b\nb\"\n3,\"c\nc\",\"d\"\n4,e,f,\n5,g\n");
  Run({"load table=t delimiter=, quote=chr(34) header=y datafile=" + File("in") + ";"});
  EXPECT_THAT(Written,
              HasSubstr("5 records\nMore fields than the 2 columns: 2 records, the first in line 5 "));
  EXPECT_THAT(Written, HasSubstr("needs a quote.\nLoad succeeded."));
  EXPECT_THAT(Select("sum(n) n from t"), HasSubstr("\n15 "));
}

TEST_F(SessionTest, QuotesThatNeverClose) {
  Server.Execute("create table t (n number, s varchar2(20))");
  Write("in", "1,\"a\nb\"\n4,\"5\" pipe\n2,\"open\n3,c\n");
  Run({"load table=t delimiter=, quote=chr(34) datafile=" + File("in") + " badfile=" + File("bad") + ";"});
  EXPECT_THAT(Written, HasSubstr("The quotes that open in line 4 are never closed."));
  EXPECT_THAT(Written, HasSubstr("Text follows on closing quotes"));
  EXPECT_EQ(Read("bad"), "4,\"5\" pipe\r\n2,\"open\r\n");
  EXPECT_THAT(Select("listagg(n || replace(s, chr(10), '/'), ';') within group (order by n) l from t"),
              HasSubstr("1a/b;3c"));
}

TEST_F(SessionTest, ALoadThatBreaksOffTellsWhatIsIn) {
  Server.Execute("create table t (n number)");
  AnsiString lines;
  for (int i = 0; i < 5000; ++i) lines += "1\n";
  Write("in", lines);
  for (int64_t cut = 8000; cut < 8200; cut += 40) {  // also where the answer to a commit is lost
    Server.Execute("delete from t");
    StandInServer::Faults faults;
    faults.cutAfterBytes = cut;
    Server.SetFaults(faults);
    Run({"connect scott/tiger@" + Server.Address() + ";",
         "load table=t delimiter=, buffer=10 datafile=" + File("in") + ";"});
    EXPECT_THAT(Written, HasSubstr("\nORA-03113"));
    Server.SetFaults({});
    const size_t at = Written.find("taken back, ");
    ASSERT_NE(at, AnsiString::npos) << Written;
    const bool certain = Written.find("may have been taken back") == AnsiString::npos;
    const int committed = std::stoi(Written.substr(at + 12));
    Run({"connect scott/tiger@" + Server.Address() + ";"});
    EXPECT_THAT(Select("count(*) c from t"),
                ::testing::AnyOf(HasSubstr("\n" + std::to_string(committed) + " "),
                                 HasSubstr("\n" + std::to_string(committed + (certain ? 0 : 10)) + " ")));
  }
}

TEST_F(SessionTest, AFullDiskUnderTheLogFileEndsTheLoad) {
  Server.Execute("create table t (n number)");
  AnsiString lines = "1\n";
  for (int i = 0; i < 500; ++i) lines += AnsiString(200, 'x') + "\n";
  Write("in", lines);
  ::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  ::getrlimit(RLIMIT_FSIZE, &before);
  const rlimit small = {100000, before.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &small);
  RunTervak({u"tervak", u"userid=scott/tiger@" + FromUtf8(Server.Address()), u"log=" + FromUtf8(File("log")),
             u"task=load", u"table=t", u"delimiter=,", u"errors=0", u"quit=y",
             u"datafile=" + FromUtf8(File("in"))});
  ::setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_THAT(Written, HasSubstr("1 records were taken back, 0 had been committed.\nLoad failed."));
  Run({"insert into t values (2);", "connect scott/tiger@" + Server.Address() + ";"});
  EXPECT_THAT(Select("n from t"), HasSubstr("\n2 "));  // what is typed afterwards is committed
}

TEST_F(SessionTest, AReplacingLoadThatBringsNothingInLeavesTheTable) {
  Server.Execute("create table t (n number, s varchar2(3))");
  Server.Execute("insert into t values (1, 'old')");
  Write("header", "n,nosuch\n2,b\n");
  Write("refused", "x,b\ny,c\n");
  for (const char* file : {"header", "refused"}) {
    const AnsiString header = AnsiString(file) == "header" ? " header=y" : "";
    Run({"load table=t loadtype=replace delimiter=, datafile=" + File(file) + header + ";"});
    EXPECT_THAT(Written, HasSubstr("Load failed.")) << file;
    EXPECT_THAT(Select("s from t"), HasSubstr("old")) << file;
  }
}

TEST_F(SessionTest, LoadUpdatesRowsByKey) {
  Server.Execute("create table t (n char(5) primary key, s varchar2(3), kept varchar2(9))");
  Server.Execute("create table child (n char(5) references t on delete cascade)");
  Server.Execute("insert into t values ('1', 'old', 'here')");
  Server.Execute("insert into child values ('1')");
  Write("in", "N , S\n2,(null)\n1,a\n3,c\ntoo long,d\n1,new\n4,long\n5,e\n");
  const AnsiString load =
      "load table=t loadtype=update delimiter=, header=y datafile=" + File("in") + " updatekey=";
  Run({load + "n;"});
  EXPECT_THAT(Written, HasSubstr("7 records\n2 of them rejected\nLoad succeeded."));
  EXPECT_THAT(Select("listagg(trim(n) || s || kept, ';') within group (order by n) l from t"),
              HasSubstr("1newhere;2;3c;5e"));
  EXPECT_THAT(Select("count(*) from child"), HasSubstr("\n1 "));
  EXPECT_THAT(Run({load + "other;"}), HasSubstr("Load failed."));
  EXPECT_THAT(Select("count(*) from t"), HasSubstr("\n4 "));

  AnsiString lines = "n\n";  // nothing but the key
  for (int i = 1; i <= 2000; ++i) lines += std::to_string(i) + "\n";
  Write("in", lines);
  const int64_t before = Server.Calls();
  Run({load + "n;"});
  EXPECT_LT(Server.Calls() - before, 80);
  EXPECT_THAT(Select("count(*) || max(kept) r from t"), HasSubstr("\n2000here"));
}

TEST_F(SessionTest, QueriesFromFiles) {
  Write("q.sql", "rem one\nselect ename from emp\nwhere empno = 7788; -- him\n");
  EXPECT_THAT(Run({"unload prompt=n sqlfile=" + File("q.sql") + ";"}),
              HasSubstr("SCOTTUnload succeeded. 1 records."));
  EXPECT_THAT(Written, Not(HasSubstr("valid parameter")));
  EXPECT_THAT(Run({"unload script=" + File("none") + ";"}), HasSubstr("Unload failed. \n0 h  0 m  0 s"));
}

TEST_F(SessionTest, ANullAloneOnItsLineLoadsBack) {
  Server.Execute("create table t (c clob)");
  Server.Execute("create table u (c clob)");
  for (const char* value : {"null", "'a'", "null"})
    Server.Execute(AnsiString("insert into t values (") + value + ")");
  for (const char* clob : {"y", "n"}) {
    Run({"unload table=t exportclob=" + AnsiString(clob) + " datafile=" + File("f") + ";",
         "load table=u loadtype=replace delimiter=, datafile=" + File("f") + ";"});
    EXPECT_THAT(Written, HasSubstr("3 records\nLoad succeeded."));
    EXPECT_EQ(Read("f"), *clob == 'y' ? ",\r\na\r\n," : ",\r\n,\r\n,");
  }
}

TEST_F(SessionTest, TextFilesAsClobs) {
  Server.Execute("create table docs (id varchar2(20), body clob)");
  std::filesystem::create_directory(File("in"));
  Write("in/1", "\xC3\xA9"), Write("in/2", {"\xFF\xFE\xE9\0", 4}), Write("in/3", {"\xFE\xFF\0\xE9", 4}),
      Write("in/4", "\xE9"), Write("in/\xE9", "\xEF\xBB\xBF\xC3\xA9");
  ASSERT_EQ(mkfifo(File("in/pipe").c_str(), 0600), 0);  // is passed over
  const AnsiString load = "importlob table=docs lobfield=body namefield=id folder=";
  Run({load + File("in") + ";"});
  EXPECT_THAT(Written, HasSubstr("/4 can not import: not valid text in the system's code page"));
  EXPECT_THAT(Written, HasSubstr("Total 5 records. Error 1 records."));
  EXPECT_THAT(Select("count(*) || max(id) c from docs where to_char(body) = 'é'"), HasSubstr("\n4é "));
  EXPECT_THAT(Run({load + File("none") + ";"}), HasSubstr("none not exist."));
}

TEST_F(SessionTest, ALostConnectionEndsAnImport) {
  Server.Execute("create table docs (id varchar2(20), body blob)");
  std::filesystem::create_directory(File("in"));
  for (int i = 0; i < 100; ++i) Write("in/" + std::to_string(i), "x");
  StandInServer::Faults faults;
  faults.cutAfterBytes = 10000;
  Server.SetFaults(faults);
  Run({"connect scott/tiger@" + Server.Address() + ";",
       "importlob table=docs lobfield=body namefield=id folder=" + File("in") + ";"});
  EXPECT_THAT(Written, ::testing::ContainsRegex("\nImport failed. [0-9]+ of 100 files were imported."));
  EXPECT_EQ(Written.find(" can not import"), Written.rfind(" can not import"));
}

TEST_F(SessionTest, LargeObjectsAsFiles) {
  Server.Execute("create table docs (id varchar2(20), body blob)");
  std::filesystem::create_directory(File("in"));
  std::filesystem::create_directory(File("in/sub"));
  AnsiString big(300000, '\0');
  for (size_t i = 0; i < big.size(); ++i) big[i] = static_cast<char>(i * 7 + i / 256);
  Write("in/1.pdf", big), Write("in/2.pdf", ""), Write("in/sub/3.x.PDF", "three"), Write("in/4.txt", "no");
  Run({"importlob table=docs lobfield=body namefield=id fileext=pdf recursive=true folder=" + File("in") +
       ";"});
  EXPECT_THAT(Written, HasSubstr("Import completed. Total 3 records. Error 0 records."));
  Server.Execute("update docs set id = '../' || id where id = '3'");
  Run({"exportlob table=docs lobfield=body namefield=id fileext=pdf folder=" + File("out") + ";"});
  EXPECT_THAT(Written, HasSubstr("Export succeeded. 3 records."));
  EXPECT_TRUE(Read("out/1.pdf") == big);
  EXPECT_EQ(Read("out/.._3.pdf"), "three");
  Run({"exportlob table=docs lobfield=body where=\"id='1' or id='2'\" countpersub=1 folder=" + File("out") +
       ";"});
  EXPECT_TRUE(Read("out/1-1/1") == big);
  EXPECT_TRUE(std::filesystem::exists(File("out/2-2/2")));
}

TEST_F(SessionTest, RowsThatShareANameExportToFilesOfTheirOwn) {
  Server.Execute("create table docs (id number, name varchar2(20), body clob)");
  const char* names[] = {"a", "a", "a_2", "", "", "a/b", "a_b"};
  for (int i = 0; i < 7; ++i)
    Server.Execute("insert into docs values (" + std::to_string(i) + ", '" + names[i] + "', 'text " +
                   std::to_string(i) + "')");
  Run({"exportlob table=docs lobfield=body namefield=name fileext=txt where=\"1=1 order by id\" folder=" +
       File("out") + ";"});
  EXPECT_THAT(Written, HasSubstr("Export succeeded. 7 records."));
  const char* files[] = {"a", "a_2", "a_2_2", "_", "__2", "a_b", "a_b_2"};
  for (int i = 0; i < 7; ++i)
    EXPECT_EQ(Read(AnsiString("out/") + files[i] + ".txt"), "text " + std::to_string(i)) << files[i];
}

TEST_F(SessionTest, OneShotRunKeepsThePasswordOutOfTheLog) {
  Write("t.csv", "1\n");
  RunTervak({u"tervak", u"userid=scott/tiger@" + FromUtf8(Server.Address()), u"quit=y",
             u"log=" + FromUtf8(File("log")), u"sql=select ename from emp where empno=7788/1h"});
  EXPECT_THAT(Written, HasSubstr("SCOTT"));
  EXPECT_THAT(Read("log"), HasSubstr("userid=s****/******@"));
  EXPECT_THAT(Read("log") + Written, Not(HasSubstr("tiger")));
  RunTervak({u"tervak", u"userid=scott/secret@" + FromUtf8(Server.Address()), u"quit=y", u"prompt=n",
             u"log=" + FromUtf8(File("log"))});
  EXPECT_THAT(Read("log"), HasSubstr("] ORA-01017"));
  EXPECT_THAT(Read("log"), Not(HasSubstr("secret")));
  Written.clear();
  RunTervak({u"tervak", u"userid=scott/tiger@" + FromUtf8(Server.Address()), u"quit=y", u"log=/dev/full"});
  EXPECT_THAT(Written, HasSubstr("Database connected."));
  EXPECT_THAT(Written, Not(HasSubstr("should be")));
}

}  // namespace
}  // namespace tervak

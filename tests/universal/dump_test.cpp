// Whole schemas as dumps: keys, names, and types of every kind.
#include <unistd.h>

#include <fstream>

#include "tervak/runtime/scoped_value.h"
#include "tervak/universal/ora_dump.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class DumpTest : public TUniversalTest {
 protected:
  DumpTest() { Dump.SetConnection(&Connection); }
  void Run(std::initializer_list<StringView> statements) {
    for (const StringView sql : statements) {
      Statement.SetSQL(String(sql));
      Statement.Execute();
    }
  }
  String DisabledKeys() { return Rows(u"select count(*) from user_constraints where status <> 'ENABLED'"); }

  StandInServer OwnServer;  // a schema of this test alone
  Made<TOraDump> Dump;
};

// Departments have a head, who is an employee of one; employees have a boss, and notes go with them.
class DumpOfKeys : public DumpTest {
 protected:
  DumpOfKeys() {
    Connection.SetServer(FromUtf8(OwnServer.Address()));
    Run(
        {u"create table \"Note\" (id number generated always as identity, who number, \"DATE\" date, "
         u"twice number generated always as (who * 2) virtual)",
         u"create table worker (id number primary key, boss number references worker, unit number)",
         u"create table unit (id number primary key, head number constraint fk_head references worker on "
         u"delete "
         u"cascade)",
         u"alter table worker add constraint fk_unit foreign key (unit) references unit",
         u"alter table \"Note\" add foreign key (who) references worker on delete cascade",
         u"insert into unit values (1, null)", u"insert into worker values (9, null, 1)",
         u"insert into worker values (2, 9, 1)", u"insert into unit values (2, 9)",
         u"update unit set head = 2 where id = 1",
         u"insert into \"Note\" (who, \"DATE\") values (9, date '2024-02-29')"});
  }
  String All() {
    return Rows(u"select * from worker order by id") + u"|" + Rows(u"select * from unit order by id") + u"|" +
           Rows(u"select * from \"Note\"") + u"|" + Rows(u"select count(*) from emp, dept");
  }
};

TEST_F(DumpOfKeys, RestoresRowsThatReferToEachOther) {
  const String before = All();
  Dump.Backup();
  Run({u"update worker set boss = null", u"delete from \"Note\""});
  Dump.Restore();
  EXPECT_EQ(All(), before);
  EXPECT_EQ(DisabledKeys(), u"0");

  // A table alone: what refers to it stays.
  Dump.TableNames.Add(u"unit");
  Dump.Backup();
  Dump.Restore();
  EXPECT_EQ(All(), before);
  EXPECT_EQ(DisabledKeys(), u"0");
}

TEST_F(DumpOfKeys, LeavesTheTablesWhenItFails) {
  Dump.TableNames.SetText(u"worker\nunit");
  Dump.Backup();
  const String text = Dump.SQL.Text();
  Run({u"insert into worker values (3, 2, 2)"});
  const String before = All();

  // A statement that the server refuses, and a row whose parent is missing.
  for (const StringView wrong :
       {u"INSERT INTO UNIT VALUES ('x', NULL);", u"INSERT INTO UNIT VALUES (7, 77);"}) {
    const size_t behind = text.find(u"DECLARE");
    Dump.SQL.SetText(text.substr(0, behind) + String(wrong) + u"\r\n" + text.substr(behind));
    EXPECT_THROW(Dump.Restore(), EUniError);
    EXPECT_EQ(All(), before);
    EXPECT_EQ(DisabledKeys(), u"0");
  }

  Dump.SQL.SetText(text);
  bool dropped = false;
  Dump.OnRestoreProgress = [&](TDADump&, int) {
    if (!dropped && DisabledKeys() != u"0") dropped = true, OwnServer.DropSessions();
  };
  EXPECT_THROW(Dump.Restore(), Exception);
  EXPECT_TRUE(dropped);
  EXPECT_EQ(All(), before);
  EXPECT_EQ(DisabledKeys(), u"0");
}

TEST_F(DumpOfKeys, KeepsToATransactionOfTheApplication) {
  Dump.TableNames.Add(u"emp");
  Dump.Backup();
  Dump.SQL.SetText(StringReplace(Dump.SQL.Text(), u"SCOTT", u"OTHER"));
  Connection.Connect();
  Connection.StartTransaction();
  Run({u"update dept set loc = 'HERE'"});
  Dump.Restore();
  Connection.Rollback();
  EXPECT_EQ(Rows(u"select count(*) from emp where ename = 'OTHER'"), u"0");
  EXPECT_EQ(Rows(u"select count(*) from dept where loc = 'HERE'"), u"0");
}

// Columns that the database numbers keep their numbers, as other tables may refer to them.
TEST_F(DumpTest, KeepsTheNumbersOfIdentities) {
  Connection.SetServer(FromUtf8(OwnServer.Address()));
  Run({u"create table ticket (id number generated always as identity primary key, name varchar2(10))",
       u"create table guest (ticket number references ticket)", u"insert into ticket (name) values ('gone')",
       u"insert into ticket (name) values ('a')", u"delete from ticket where id = 1",
       u"insert into guest values (2)"});
  const String insert = u"insert into ticket (id, name) values (7, 'x')";
  const auto all = [&] { return Rows(u"select * from ticket") + u"|" + Rows(u"select * from guest"); };
  Dump.TableNames.SetText(u"ticket\nguest");
  Dump.Backup();
  const String text = Dump.SQL.Text();
  Dump.Restore();
  EXPECT_EQ(all(), u"2,a|2");
  EXPECT_NE(MessageOf([&] { Run({insert}); }).find(u"ORA-32795"), String::npos);

  // A restore that fails leaves the column, and the next number.
  Run({u"insert into ticket (name) values ('b')", u"delete from ticket where name = 'b'"});
  Dump.SQL.SetText(StringReplace(text, u"'a'", u"'a name that is too long'"));
  EXPECT_THROW(Dump.Restore(), EUniError);
  EXPECT_EQ(all(), u"2,a|2");
  EXPECT_NE(MessageOf([&] { Run({insert}); }).find(u"ORA-32795"), String::npos);
  Run({u"insert into ticket (name) values ('c')"});
  EXPECT_EQ(Rows(u"select id from ticket where name = 'c'"), u"4");

  // The same from a file with other line ends, within a transaction.
  const std::string file = testing::TempDir() + "dump" + std::to_string(getpid()) + ".sql";
  const Finally remove([&] { std::remove(file.c_str()); });
  std::ofstream(file) << ToUtf8(StringReplace(Dump.SQL.Text(), u"\r", u""));
  Connection.StartTransaction();
  EXPECT_THROW(Dump.RestoreFromFile(FromUtf8(file)), EUniError);
  Connection.Commit();
  EXPECT_EQ(all(), u"2,a;4,c|2");
  EXPECT_NE(MessageOf([&] { Run({insert}); }).find(u"ORA-32795"), String::npos);

  // Somebody else may change the rows, but not the table.
  Dump.TableNames.SetText(u"scott.ticket");
  Dump.Backup();
  Connection.Disconnect();
  Connection.SetUsername(u"hr");
  Connection.SetPassword(u"hr");
  EXPECT_NE(MessageOf([&] { Dump.Restore(); }).find(u"takes the right to alter table SCOTT.TICKET"),
            String::npos);
  EXPECT_EQ(Rows(u"select count(*) from scott.ticket"), u"2");

  // Rows without the numbers need no such right.
  Dump.AddDrop = false;
  Dump.BackupQuery(u"select name from scott.ticket where id = 2");
  Dump.Restore();
  EXPECT_EQ(Rows(u"select id, name from scott.ticket order by id"), u"2,a;4,c;5,a");
}

TEST_F(DumpTest, KeepsValuesOfEveryType) {
  Connection.SetServer(FromUtf8(OwnServer.Address()));
  Run({u"alter session set time_zone = 'Europe/Berlin'",
       u"create table \"all.of it\" (\"SIZE\" number, \"p 1\" varchar2(40), c char(5) not null, nc nchar(5), "
       u"nv "
       u"nvarchar2(2000), cl clob, ncl nclob, b blob, r raw(20), f float, bf binary_float, bd binary_double, "
       u"d date, "
       u"ts timestamp(9), tz timestamp with time zone, tl timestamp(6) with local time zone, ym interval "
       u"year to "
       u"month, ds interval day to second)",
       u"insert into \"all.of it\" values (0.1, 'a' || chr(0) || chr(13) || 'b', ' ', unistr('\\0416') || "
       u"chr(0), "
       u"rpad(unistr('\\0416\\005C'), 1900, 'x'), 'it''s', unistr('\\D83D\\DE00'), hextoraw('00ff'), "
       u"hextoraw('01'), 0.1, binary_float_infinity, 1.7976931348623157e308d, date '2024-02-29', timestamp "
       u"'2024-02-29 01:02:03.123456789', "
       u"timestamp '2024-02-29 01:02:03 -03:30', timestamp '2024-10-27 00:30:00.5 +00:00', interval '1-2' "
       u"year "
       u"to month, interval '3 04:05:06.789' day to second)"});
  const String all =
      u"select \"SIZE\", rawtohex(utl_raw.cast_to_raw(\"p 1\")), c || '|', nc || '|', nv, cl, ncl, "
      u"rawtohex(r), f, "
      u"bf, bd, "
      u"to_char(ts, 'YYYY-MM-DD HH24:MI:SS.FF9'), to_char(tz, 'YYYY-MM-DD HH24:MI:SS.FF TZH:TZM'), "
      u"to_char(tl at "
      u"time zone 'UTC', 'YYYY-MM-DD HH24:MI:SS.FF'), ym, ds from \"all.of it\"";
  const String before = Rows(all);
  Dump.TableNames.Add(u"\"all.of it\"");
  Dump.Backup();
  EXPECT_EQ(Rows(u"select sessiontimezone from dual"), u"Europe/Berlin");
  Run({u"alter session set time_zone = '-08:00'", u"delete from \"all.of it\""});
  Dump.Restore();
  EXPECT_EQ(Rows(all), before);
  EXPECT_EQ(Rows(u"select count(*) from \"all.of it\" where b is not null and c is not null"), u"1");
}

TEST_F(DumpTest, LeavesTheFormatsOfTheSession) {
  Connection.SetServer(FromUtf8(OwnServer.Address()));
  Run(
      {u"create table moments (id number primary key, d date, calendar varchar2(20) default "
       u"nls_value('NLS_CALENDAR'))",
       u"insert into moments (id, d) values (1, date '2024-02-29')",
       u"alter session set nls_calendar = 'Thai Buddha' nls_numeric_characters = ',.' nls_date_format = "
       u"'DD/MM/YYYY' "
       u"nls_timestamp_format = 'DD/MM/YYYY HH24:MI'"});
  const String formats = u"select value from nls_session_parameters order by parameter",
               before = Rows(formats);
  for (const bool header : {true, false}) {
    Dump.GenerateHeader = header;
    Dump.BackupQuery(u"select id, d from moments");
    EXPECT_EQ(Rows(formats), before);
    if (!header) Dump.SQL.SetText(StringReplace(Dump.SQL.Text(), u"2024-02-29 00:00:00", u"29/02/2024"));
    Dump.Restore();
    EXPECT_EQ(Rows(u"select to_char(d, 'YYYY'), calendar from moments"), u"2024,GREGORIAN");
    EXPECT_EQ(Rows(formats), before);
  }
  Dump.SQL.Add(u"insert into nowhere values (1);");
  EXPECT_THROW(Dump.Restore(), EUniError);
  EXPECT_EQ(Rows(formats), before);
}

TEST_F(DumpTest, KeepsXml) {
  Connection.SetServer(FromUtf8(OwnServer.Address()));
  Run({u"create table papers (id number, doc xmltype, twice number generated always as (id * 2) virtual)",
       u"insert into papers (id, doc) values (1, xmltype('<a b=\"1\">€''</a>'))",
       u"insert into papers (id) values (2)"});
  Statement.SetSQL(u"insert into papers (id, doc) values (3, xmltype(:doc))");
  Statement.ParamByName(u"doc").ParamType = ptInput;
  Statement.ParamByName(u"doc").SetDataType(ftOraClob);
  Statement.ParamByName(u"doc").SetAsWideString(u"<a>" + String(70000, u'ü') + u"</a>");
  Statement.Execute();
  const String all = u"select p.id, p.doc, p.twice from papers p order by id", before = Rows(all);
  ASSERT_GT(before.size(), 70000u);
  Dump.TableNames.Add(u"papers");
  Dump.Backup();
  Run({u"update papers set doc = null"});
  Dump.Restore();
  EXPECT_EQ(Rows(all), before);
}

TEST_F(DumpTest, RefusesAFileThatIsNoText) {
  const std::string file = testing::TempDir() + "dump" + std::to_string(getpid()) + ".sql";
  const Finally remove([&] { std::remove(file.c_str()); });
  std::ofstream(file) << "delete from emp;\ninsert into dept values (50, 'B\xFCro', null);\n";
  EXPECT_EQ(MessageOf([&] { Dump.RestoreFromFile(FromUtf8(file)); }),
            u"File \"" + FromUtf8(file) + u"\" is not valid text in the system's code page: line 2.");
  EXPECT_EQ(Rows(u"select count(*) from emp"), u"14");
}

}  // namespace
}  // namespace tervak

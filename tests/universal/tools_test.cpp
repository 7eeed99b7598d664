// Metadata, dumps, loaders and alerters on a universal connection.
#include <unistd.h>

#include <span>

#include "tervak/components/alerter.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/timestamp_offset.h"
#include "tervak/universal/loader.h"
#include "tervak/universal/metadata_dataset.h"
#include "tervak/universal/ora_dump.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class UniversalTools : public TUniversalTest {
 protected:
  void Run(const String& sql) {
    Statement.SetSQL(sql);
    Statement.Execute();
  }
  // Calls `load` for the direct path, too, which needs the client library. The table is empty each time.
  template <class F>
  void ForBothPaths(const String& table, F&& load) {
    for (const bool directPath : {false, true}) {
      Connection.Disconnect();
      Connection.SpecificOptions.SetValue(u"Direct", directPath ? u"False" : u"True");
      if (directPath) Connection.SpecificOptions.SetValue(u"HomeName", FromUtf8(CLIENT_HOME));
      Made<TUniLoader> loader;
      loader.SetConnection(&Connection);
      loader.SpecificOptions.SetValue(u"DirectPath", directPath ? u"True" : u"False");
      loader.TableName = table;
      load(loader);
      Run(u"delete from " + table);
    }
  }
  // A row for each value: its number, and the value in all other columns.
  static void PutRows(TDALoader& loader, std::span<const Variant> values) {
    for (int row = 1; row <= static_cast<int>(values.size()); ++row) {
      loader.PutColumnData(0, row, row);
      for (int column = 1; column < static_cast<int>(loader.Columns().Count()); ++column)
        loader.PutColumnData(column, row, values[row - 1]);
    }
  }
};

TEST_F(UniversalTools, MetaDataIsADataSet) {
  Run(u"create table shelf (id number(4) primary key, \"Title\" varchar2(40))");
  Made<TUniMetaData> metaData;
  EXPECT_EQ(MessageOf([&] { metaData.Open(); }), u"Connection is not defined");
  metaData.SetConnection(&Connection);
  metaData.Open();
  EXPECT_EQ(metaData.Fields()[0]->AsString(), u"Columns");
  metaData.SetMetaDataKind(u" columns");
  EXPECT_FALSE(metaData.Active());
  metaData.Restrictions().SetValue(u"TABLE_NAME", u"SHELF");
  metaData.Open();
  EXPECT_EQ(metaData.GetRecordCount(), 2);
  EXPECT_TRUE(metaData.Locate(u"COLUMN_NAME", u"Title"));
  EXPECT_EQ(metaData.FieldByName(u"POSITION").AsInteger(), 2);
  EXPECT_FALSE(metaData.CanModify());
  metaData.Restrictions().SetValue(u"COLUMN_NAME", u"ID");
  EXPECT_FALSE(metaData.Active());
  metaData.Open();
  EXPECT_EQ(metaData.GetRecordCount(), 1);
  Connection.Disconnect();
  EXPECT_FALSE(metaData.Active());
  metaData.SetMetaDataKind(u"roles");
  EXPECT_EQ(MessageOf([&] { metaData.Open(); }), u"Unsupported metadata kind");

  Connection.Options.SetDisconnectedMode(true);
  metaData.SetMetaDataKind(u"columns");
  metaData.Open();
  EXPECT_FALSE(Connection.Connected());
  EXPECT_EQ(metaData.GetRecordCount(), 1);
}

TEST_F(UniversalTools, ADumpPutsTheRowsBack) {
  Run(u"create table goods (id number, name varchar2(60), made date, seen timestamp, data raw(20), \"Size\" "
      u"binary_double, note clob)");
  Run(u"insert into goods values (12345678901234567890.123, 'it''s; R&D :x' || chr(10) || '/' || chr(10) || "
      u"'ü', date "
      u"'2021-03-05', timestamp '2021-03-05 10:11:12.005', hextoraw('00ff'), 2.5, 'a €')");
  Run(u"insert into goods (id) values (-0.5)");
  Statement.SetSQL(u"update goods set note = :note where id < 0");
  Statement.ParamByName(u"note").SetAsMemo(String(1999, u'€') + u"\U0001F600'\r\nend");
  Statement.Execute();
  const String all =
      u"select to_char(id), name, to_char(made, 'YYYY-MM-DD HH24:MI:SS'), to_char(seen, 'YYYY-MM-DD "
      u"HH24:MI:SS.FF3'), rawtohex(data), \"Size\", note from goods order by id";
  const String before = Rows(all);

  Made<TOraDump> dump;
  EXPECT_EQ(MessageOf([&] { dump.Backup(); }), u"Connection is not defined");
  dump.SetConnection(&Connection);
  dump.TableNames.Add(u"goods");
  int percent = 0;
  dump.OnBackupProgress = [&](TDADump&, const String& table, int number, int count, int done) {
    EXPECT_EQ(table, u"GOODS");
    EXPECT_EQ(number * count, 1);
    percent = done;
  };
  dump.Backup();
  EXPECT_EQ(percent, 100);
  const size_t lines = dump.SQL.Count();
  EXPECT_EQ(dump.SQL[lines - 4], u"");
  EXPECT_EQ(dump.SQL[lines - 3], u"DELETE FROM GOODS;");
  EXPECT_EQ(dump.SQL[lines - 2],
            u"INSERT INTO GOODS VALUES (12345678901234567890.123, 'it''s; R&D :x' || CHR(10) || '/' || "
            u"CHR(10) || 'ü', '2021-03-05 00:00:00', "
            u"'2021-03-05 10:11:12.005', '00FF', 2.5, 'a €');");
  EXPECT_NE(
      dump.SQL[lines - 1].find(u"  INSERT INTO GOODS VALUES (-0.5, NULL, NULL, NULL, NULL, NULL, LONG1);"),
      String::npos);

  Run(u"update goods set name = 'other', note = null");
  dump.OnRestoreProgress = [&](TDADump&, int done) { percent = done; };
  percent = 0;
  dump.Restore();
  EXPECT_EQ(percent, 100);
  EXPECT_EQ(Rows(all), before);

  const String file = FromUtf8(testing::TempDir() + "goods" + std::to_string(getpid()) + ".sql");
  const Finally remove([&] { std::remove(ToUtf8(file).c_str()); });
  dump.BackupToFile(file);
  Run(u"delete from goods");
  dump.RestoreFromFile(file);
  EXPECT_EQ(Rows(all), before);

  dump.GenerateHeader = dump.AddDrop = false;
  dump.BackupQuery(u"select \"Size\" s, id from goods where id > 0");
  ASSERT_EQ(dump.SQL.Count(), 2u);
  EXPECT_EQ(dump.SQL[1], u"INSERT INTO GOODS(\"Size\", ID) VALUES (2.5, 12345678901234567890.123);");
  EXPECT_EQ(MessageOf([&] { dump.BackupQuery(u"select 1 x from goods, dual"); }),
            u"Query must contain one table");
  dump.TableNames.Add(u"emp");
  EXPECT_EQ(MessageOf([&] { dump.BackupQuery(u"select 1 x from goods"); }),
            u"To execute BackupQuery TableNames must have not more than one table");
}

TEST_F(UniversalTools, ComponentsTakeTheSettingsOfOthers) {
  Statement.SetSQL(u"delete from emp where empno = :empno and &cond");
  Statement.ParamByName(u"empno").SetAsInteger(7);
  Statement.Macros().MacroByName(u"cond").SetValue(u"1 = 1");
  Statement.SpecificOptions.Add(u"Oracle.CommandTimeout=5");
  Made<TUniSQL> statement;
  statement.Assign(Statement);
  EXPECT_EQ(statement.GetFinalSQL(), Statement.GetFinalSQL());
  EXPECT_EQ(statement.ParamByName(u"empno").AsInteger(), 7);
  EXPECT_EQ(statement.SpecificOptions.Text(), Statement.SpecificOptions.Text());

  Query.SetSQL(u"select ename from emp where sal > 0");
  Query.Conditions().AddCondition(u"dept", u"deptno = 10");
  Query.Conditions().Apply();
  Made<TUniQuery> query;
  query.Assign(Query);
  query.Open();
  EXPECT_EQ(query.GetRecordCount(), 3);
  query.Conditions().GetItem(0).SetEnabled(false);
  EXPECT_EQ(query.GetRecordCount(), 14);
  EXPECT_TRUE(Query.Conditions().GetItem(0).Enabled());

  Script.SetSQL(u"select &what from dual");
  Script.Macros().MacroByName(u"what").SetValue(u"2");
  Script.SetDelimiter(u"!");
  Made<TUniScript> script;
  script.Assign(Script);
  EXPECT_EQ(script.Connection(), &Connection);
  EXPECT_EQ(script.Macros().MacroByName(u"what").Value(), u"2");
  EXPECT_EQ(script.Delimiter(), u"!");

  Made<TUniLoader> loader, otherLoader;
  loader.SetConnection(&Connection);
  loader.TableName = u"dept";
  loader.CreateColumns();
  otherLoader.Assign(loader);
  ASSERT_EQ(otherLoader.Columns().Count(), 3u);
  EXPECT_EQ(otherLoader.Column(1).Name, u"DNAME");
  EXPECT_EQ(otherLoader.Column(1).FieldType, loader.Column(1).FieldType);

  Made<TOraDump> dump, otherDump;
  dump.SetConnection(&Connection);
  dump.TableNames.Add(u"dept");
  dump.AddDrop = dump.GenerateHeader = false;
  otherDump.Assign(dump);
  otherDump.Backup();
  dump.Backup();
  EXPECT_EQ(otherDump.SQL.Text(), dump.SQL.Text());
  EXPECT_EQ(dump.SQL.Count(), 5u);

  EXPECT_THROW(dump.Assign(loader), EConvertError);
}

TEST_F(UniversalTools, ADumpKeepsEveryDigit) {
  const std::pair<const char16_t*, const char16_t*> values[] = {
      {u"number", u"99999999999999999999999999999999999999"},
      {u"number", u"0.1"},
      {u"number", u"1.234567890123456789e-100"},
      {u"number", u"9.99e125"},
      {u"number", u"-1e125"},
      {u"number", u"1.5e-130"},
      {u"number", u"1.2345678901234567e125"},
      {u"float", u"7.1e125"},
      {u"binary_double", u"1e125d"},
      {u"binary_double", u"9.999999999999999e125d"},
      {u"binary_double", u"1e126d"},
      {u"binary_double", u"1e-130d"},
      {u"binary_double", u"4.9e-324d"},
      {u"binary_double", u"0.12345678901234568"},
      {u"binary_double", u"-2.5e300d"},
      {u"timestamp(9)", u"timestamp '2021-03-05 10:11:12.123456789'"},
      {u"timestamp(6) with time zone", u"timestamp '2021-03-05 10:11:12.000001 -03:30'"},
      {u"date", u"to_date('-4712-01-01 01:02:03', 'SYYYY-MM-DD HH24:MI:SS')"},
      {u"timestamp(3)", u"to_timestamp('-0044-03-15 12:00:00', 'SYYYY-MM-DD HH24:MI:SS')"},
      {u"timestamp(9) with time zone",
       u"to_timestamp_tz('-0044-03-15 12:00:00.5 -03:30', 'SYYYY-MM-DD HH24:MI:SS.FF TZH:TZM')"},
      {u"interval day(3) to second(6)", u"interval '-100 02:03:04.5' day(3) to second(6)"}};
  Made<TOraDump> dump;
  dump.SetConnection(&Connection);
  dump.TableNames.Add(u"exact");
  for (const auto& [type, value] : values) {
    SCOPED_TRACE(ToUtf8(type));
    Run(u"create table exact (v " + String(type) + u")");
    Run(u"insert into exact values (" + String(value) + u")");
    dump.Backup();
    Run(u"insert into exact values (null)");
    dump.Restore();
    EXPECT_EQ(Rows(u"select count(*), count(v) from exact where v = " + String(value)), u"1,1")
        << ToUtf8(dump.SQL[dump.SQL.Count() - 1]);
    EXPECT_EQ(Rows(u"select count(*) from exact"), u"1");
    Run(u"drop table exact");
  }
}

TEST_F(UniversalTools, ADumpRefusesWhatNoInsertHolds) {
  Run(u"create type spot as object (x number, y number)");
  Run(u"create table spots (id number, place spot)");
  Made<TOraDump> dump;
  dump.SetConnection(&Connection);
  dump.TableNames.Add(u"spots");
  EXPECT_EQ(MessageOf([&] { dump.Backup(); }), u"A dump cannot hold the values of column PLACE");
  Run(u"drop table spots");
  Run(u"drop type spot");
}

TEST_F(UniversalTools, ADumpHasLobsOfAnyLength) {
  Run(u"create table files (id number, b blob, note varchar2(20), t clob)");
  Query.SetSQL(u"select * from files");
  Query.Open();
  const int sizes[] = {0, 1000, 1001, 2001, 40000, 300000, 600000};
  const auto bytes = [](int size) {
    Bytes data(static_cast<size_t>(size));
    for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<uint8_t>(i * i >> 3);
    return data;
  };
  const auto text = [](int size) {
    String data(static_cast<size_t>(size), u'€');
    for (size_t i = 7; i < data.size(); i += 50) data[i] = i % 3 ? u'\n' : u'\'';
    return data;
  };
  for (const int size : sizes) {
    Run(Format(u"insert into files values (%d, empty_blob(), 'it''s; / here', empty_clob())", size));
    if (size == 0) continue;
    Query.Refresh();
    Query.Last();
    Query.Edit();
    Query.FieldByName(u"B").SetValue(bytes(size));
    Query.FieldByName(u"T").SetAsString(text(size));
    Query.Post();
  }
  Made<TOraDump> dump;
  dump.SetConnection(&Connection);
  dump.TableNames.Add(u"files");
  dump.Backup();
  Run(u"delete from files");
  dump.Restore();
  Query.Refresh();
  EXPECT_EQ(Query.GetRecordCount(), 7);
  Query.First();
  for (const int size : sizes) {
    SCOPED_TRACE(size);
    EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), size);
    EXPECT_FALSE(Query.FieldByName(u"B").IsNull() || Query.FieldByName(u"T").IsNull());
    EXPECT_EQ(Query.FieldByName(u"B").AsBytes(), bytes(size));
    EXPECT_EQ(Query.FieldByName(u"T").AsString(), text(size));
    Query.Next();
  }
  const auto longest = [&] {
    size_t most = 0;
    for (size_t i = 0; i < dump.SQL.Count(); ++i) most = std::max(most, dump.SQL[i].size());
    return most;
  };
  EXPECT_LT(longest(), 700000u);  // of one statement, however long the value is

  // A row that could not be inserted takes no pieces with it into another one.
  dump.SQL.SetText(StringReplace(dump.SQL.Text(), u"VALUES (600000,", u"VALUES ('x',"));
  int errors = 0;
  dump.OnError = [&](TDADump&, Exception&, const String&, TErrorAction& action) {
    ++errors;
    action = eaContinue;
  };
  dump.Restore();
  EXPECT_GT(errors, 3);
  EXPECT_EQ(Rows(u"select count(*), max(dbms_lob.getlength(b)), max(dbms_lob.getlength(t)) from files"),
            u"6,300000,300000");

  // What the server checks while it inserts is there as a whole.
  Run(u"alter table files add constraint is_full check (dbms_lob.getlength(t) in (0, id))");
  dump.Backup();
  errors = 0;
  dump.Restore();
  EXPECT_EQ(errors, 0);
  EXPECT_GT(longest(), 900000u);
}

TEST_F(UniversalTools, ALoaderTakesColumnsOfEveryType) {
  Run(u"create type sight_t as object (at number)");
  Run(u"create table moments (at timestamp(3), seen sight_t, first ref sight_t)");
  Made<TUniLoader> loader;
  loader.SetConnection(&Connection);
  loader.SpecificOptions.SetValue(u"DirectPath", u"False");
  loader.TableName = u"moments";
  loader.CreateColumns();
  loader.Column(0).FieldType = ftDateTime;
  loader.OnPutData = [](TDALoader& l) {
    l.PutColumnData(0, 1, Variant::Date(EncodeDate(2024, 2, 29) + EncodeTime(13, 45, 59, 125)));
  };
  loader.Load();
  EXPECT_EQ(Rows(u"select to_char(at, 'HH24:MI:SS.FF3'), seen from moments"), u"13:45:59.125,");
}

TEST_F(UniversalTools, ALoaderNamesColumnsAsTheTableDoes) {
  Run(u"create table parts (\"SIZE\" number, \"Note\" number, \"a.b\" number, p1 number)");
  ForBothPaths(u"parts", [&](TUniLoader& loader) {
    loader.CreateColumns();
    loader.OnPutData = [&](TDALoader& l) {
      for (int column = 0; column < 4; ++column) l.PutColumnData(column, 1, column);
    };
    loader.Load();
    EXPECT_EQ(Rows(u"select * from parts"), u"0,1,2,3");
  });
}

TEST_F(UniversalTools, ALoaderKeepsTheZonesOfTimes) {
  Run(u"create table flights (id number(1), z timestamp with time zone, l timestamp with local time zone)");
  const Variant times[] = {StrToSQLTimeStampOffset(u"2024-02-29 13:45:59 +05:30", 3),
                           u"2024-02-29 13:45:59 +05:30", u"2024-02-29 13:45:59.123456789 +05:30",
                           u"2024-02-29 08:15:59"};
  ForBothPaths(u"flights", [&](TUniLoader& loader) {
    Run(u"alter session set time_zone = '+02:00'");  // of times without a zone
    loader.OnPutData = [&](TDALoader& l) { PutRows(l, times); };
    loader.Load();
    EXPECT_EQ(Rows(u"select to_char(z, 'HH24:MI TZH:TZM'), to_char(l, 'HH24:MI') from flights order by id"),
              u"13:45 +05:30,10:15;13:45 +05:30,10:15;13:45 +05:30,10:15;08:15 +02:00,08:15");
  });
}

// The session's zone may be a region; then each value has the offset of its own date.
TEST_F(UniversalTools, TimesWithoutAZoneFollowTheSummerTimeOfTheSession) {
  Run(u"create table seasons (id number(1), z timestamp with time zone, l timestamp with local time zone)");
  const Variant times[] = {u"2024-01-15 12:00:00", Variant::Date(EncodeDate(2024, 7, 15) + 0.5)};
  ForBothPaths(u"seasons", [&](TUniLoader& loader) {
    Run(u"alter session set time_zone = 'Europe/Berlin'");
    loader.OnPutData = [&](TDALoader& l) { PutRows(l, times); };
    loader.Load();
    EXPECT_EQ(Rows(u"select to_char(z, 'HH24:MI TZH:TZM'), to_char(l, 'HH24:MI') from seasons order by id"),
              u"12:00 +01:00,12:00;12:00 +02:00,12:00");
    Query.SetSQL(u"select l from seasons order by id");
    Query.Open();
    for (; !Query.Eof(); Query.Next())
      EXPECT_EQ(Query.Fields()[0]->AsString().substr(11, 5), u"12:00") << Query.GetRecNo();
    Query.Close();
  });
}

TEST_F(UniversalTools, ALoaderReadsTextForBytesAsHexadecimal) {
  Run(u"create table keys (id number(1), k raw(4))");
  ForBothPaths(u"keys", [&](TUniLoader& loader) {
    const Variant values[] = {u"00fF", Bytes{0x31, 0x32}, u""};
    loader.OnPutData = [&](TDALoader& l) {
      PutRows(l, values);
      EXPECT_EQ(MessageOf([&] { l.PutColumnData(1, 3, u"word"); }), u"Cannot convert data for K column");
    };
    loader.Load();
    EXPECT_EQ(Rows(u"select rawtohex(k) from keys order by id"), u"00FF;3132;");
  });
}

TEST_F(UniversalTools, ALoaderKeepsEveryDigit) {
  Run(u"create table amounts (n number, f float, i integer, d binary_double)");
  const String digits = u"12345678901234567890123456789012345678";
  Made<TUniLoader> loader;
  loader.SetConnection(&Connection);
  loader.SpecificOptions.SetValue(u"DirectPath", u"False");
  loader.TableName = u"amounts";
  loader.OnPutData = [&](TDALoader& l) {
    l.PutColumnData(0, 1, digits);
    l.PutColumnData(1, 1, StrToBcd(digits));
    l.PutColumnData(2, 1, UINT64_MAX);
    l.PutColumnData(3, 1, 0.1 + 0.2);
  };
  loader.Load();
  EXPECT_EQ(Rows(u"select to_char(n), to_char(f), to_char(i) from amounts where d = 0.1d + 0.2d"),
            digits + u"," + digits + u",18446744073709551615");
}

TEST_F(UniversalTools, ALoaderAsksForRows) {
  Run(u"create table stock (id number(6), name varchar2(30), worth number)");
  Made<TUniLoader> loader;
  EXPECT_EQ(MessageOf([&] { loader.Load(); }), u"Connection is not defined");
  loader.SetConnection(&Connection);
  loader.TableName = u"stock";
  EXPECT_EQ(MessageOf([&] { loader.Load(); }), u"Direct path loading is not supported in Direct mode");
  loader.SpecificOptions.SetValue(u"DirectPath", u"False");
  int endAt = 0;  // the column at which the fourth row turns out not to be there
  loader.OnGetColumnData = [&](TDALoader&, TDAColumn& column, int row, Variant& value, bool& eof) {
    eof = row == 4 && column.Index() == endAt;
    if (column.Name == u"ID")
      value = row;
    else if (column.Name == u"WORTH")
      value = u"12345678901234567890";
    else if (row == 2)
      value = u"two";
  };
  loader.Load();
  EXPECT_EQ(loader.Columns().Count(), 3u);
  EXPECT_EQ(loader.Column(1).FieldType, ftString);
  EXPECT_EQ(Rows(u"select id, name from stock order by id"), u"1,;2,two;3,");
  endAt = 1;
  loader.Load();
  EXPECT_EQ(Rows(u"select count(*), max(id), to_char(sum(worth)) from stock"), u"6,3,74074073407407407340");

  loader.AutoCommit = false;
  loader.OnPutData = [](TDALoader& l) { l.PutColumnData(0, 1, 9); };
  loader.Load();
  Connection.Rollback();
  EXPECT_EQ(Rows(u"select count(*) from stock"), u"6");
  EXPECT_EQ(MessageOf([&] { loader.PutColumnData(0, 1, 9); }),
            u"The PutColumnData method must be called from the OnPutData event only");
}

TEST_F(UniversalTools, AnAlerterFollowsItsConnection) {
  Made<TDAAlerter> alerter;
  EXPECT_EQ(MessageOf([&] { alerter.Start(); }), u"Events names are not defined");
  alerter.SetEvents(u"A; B,C");
  EXPECT_EQ(alerter.Events(), u"A;B;C");
  EXPECT_EQ(MessageOf([&] { alerter.Start(); }), u"Connection is not defined");
  alerter.SetConnection(&Connection);
  alerter.SetAutoStart(true);
  EXPECT_FALSE(alerter.Active());
  Connection.Connect();
  EXPECT_TRUE(alerter.Active());
  EXPECT_EQ(Connection.ConnectCount(), 2);
  String heard;
  alerter.OnEvent = [&](TDAAlerter&, const String& name, const String& message) { heard = name + message; };
  alerter.SendEvent(u"B", u"1");
  for (int i = 0; i < 100 && heard.empty(); ++i) WaitMainQueue(50), ProcessMainQueue();
  EXPECT_EQ(heard, u"B1");
  alerter.SetEvents(u"A;B;C");
  EXPECT_TRUE(alerter.Active());
  alerter.SetEvents(u"A");
  EXPECT_FALSE(alerter.Active());
  EXPECT_EQ(Connection.ConnectCount(), 1);

  alerter.Start();
  bool ended = false;
  alerter.OnError = [&](TDAAlerter&, const Exception&) { ended = true; };
  Server->DropSessions();
  for (int i = 0; i < 100 && !ended; ++i) WaitMainQueue(50), ProcessMainQueue();
  EXPECT_TRUE(ended);
  EXPECT_FALSE(alerter.Active());
}

}  // namespace
}  // namespace tervak

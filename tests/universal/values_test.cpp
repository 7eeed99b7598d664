// Values reach the database as they were given, or end in an error.
#include <cmath>

#include "tervak/universal/loader.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

TEST_F(TUniversalTest, ACommaIsNoDecimalPoint) {
  Server->Execute("create table amounts (n number)");
  Statement.SetSQL(u"insert into amounts values (:n)");
  for (const TFieldType type : {ftFloat, ftBCD, ftFMTBcd, ftCurrency}) {
    Statement.Params()[0].SetDataType(type);
    Statement.Params()[0].SetValue(u"1,5");
    EXPECT_EQ(MessageOf([&] { Statement.Execute(); }), u"'1,5' is not a valid Oracle Number value") << type;
  }
  EXPECT_EQ(Rows(u"select n from amounts"), u"");
}

TEST_F(TUniversalTest, TimesInArraysKeepTheirFractions) {
  Server->Execute("create table ticks (id number(4), t timestamp(9), z timestamp(9) with time zone)");
  Statement.SetSQL(u"insert into ticks values (:id, :t, :z)");
  Statement.ParamByName(u"id").SetValue(Variant::Array{1, 2});
  for (const auto& [name, type] : {std::pair{u"t", ftTimeStamp}, {u"z", ftTimeStampTZ}}) {
    TDAParam& param = Statement.ParamByName(name);
    param.SetDataType(type);
    param.SetArraySize(2);
    for (int i = 0; i < 2; ++i)
      param.Values(i).SetValue(u"2024-02-29 13:45:59.123456789" +
                               String(type == ftTimeStampTZ ? u" +05:30" : u""));
  }
  Statement.ExecuteIters(2, 0);
  EXPECT_EQ(
      Rows(u"select to_char(t, 'SS.FF9'), to_char(z, 'HH24:MI:SS.FF9 TZH:TZM') from ticks where id = 2"),
      u"59.123456789,13:45:59.123456789 +05:30");
}

TEST_F(TUniversalTest, TimesInArraysKeepTheirOffsets) {
  Server->Execute("create table stops (id number(4), z timestamp with time zone, t timestamp)");
  Statement.SetSQL(u"insert into stops values (:id, :z, :t)");
  Statement.ParamByName(u"id").SetValue(Variant::Array{1, 2, 3});
  for (const char16_t* name : {u"z", u"t"}) {
    TDAParam& param = Statement.ParamByName(name);
    param.SetDataType(ftTimeStamp);
    param.SetArraySize(3);
    param.Values(0).SetValue(u"2024-02-29 13:45:59 +05:30");
    param.Values(1).SetValue(u"2024-02-29 13:45:59");
    param.Values(2).Clear();
  }
  Statement.ExecuteIters(3, 0);
  EXPECT_EQ(Rows(u"select to_char(z, 'HH24:MI TZH:TZM'), to_char(t, 'HH24:MI') from stops order by id"),
            u"13:45 +05:30,13:45;13:45 +00:00,13:45;,");
}

// Trimmed to nothing they would be nulls, which no key finds.
TEST_F(TUniversalTest, TextsOfBlanksAloneAreNoNulls) {
  Server->Execute(
      "create table flags (k char(3), n nchar(2), l char(300), v varchar2(10), primary key (k, n))");
  for (const char16_t* unicode : {u"False", u"True"}) {
    SCOPED_TRACE(ToUtf8(unicode));
    Connection.Disconnect();
    Connection.SpecificOptions.SetValue(u"UseUnicode", unicode);
    Server->Execute("insert into flags values (' ', ' ', ' ', 'a')");
    Query.SetSQL(u"select * from flags");
    Query.Open();
    for (const char16_t* name : {u"K", u"N", u"L"}) EXPECT_EQ(Query.FieldByName(name).AsString(), u" ");
    Query.Options.UpdateAllFields = true;
    Query.Edit();
    Query.FieldByName(u"V").SetValue(u"b");
    Query.Post();
    Query.RefreshRecord();
    EXPECT_EQ(Query.FieldByName(u"V").AsString(), u"b");
    EXPECT_TRUE(Query.Locate(u"K;N", Variant::Array{u" ", u"  "}));
    Query.SetFiltered(true);
    for (const char16_t* filter : {u"K = ' '", u"K = ''", u"N = '  '", u"L IN (' ', 'x')"}) {
      Query.SetFilter(filter);
      EXPECT_EQ(Query.GetRecordCount(), 1) << ToUtf8(filter);
    }
    Query.SetFiltered(false);
    Made<TUniQuery> block;
    block.SetConnection(&Connection);
    block.SetSQL(u"begin select k, n into :k, :n from flags where l = ' '; end;");
    for (const auto& [name, type] : {std::pair{u"k", ftFixedChar}, {u"n", ftFixedWideChar}}) {
      block.ParamByName(name).SetDataType(type);
      block.ParamByName(name).ParamType = ptOutput;
    }
    block.Execute();
    EXPECT_EQ(block.ParamByName(u"k").AsString(), u" ");
    EXPECT_EQ(block.ParamByName(u"n").AsString(), u" ");
    Query.Delete();
    Query.Close();
    EXPECT_EQ(Rows(u"select count(*) from flags"), u"0");
  }
}

TEST_F(TUniversalTest, NaNLiesAboveAllNumbers) {
  Server->Execute("create table readings (id number(4) primary key, d binary_double, f binary_float)");
  for (const char* row : {"1, 5, 5", "2, 1, 1", "3, 7, 7"})
    Server->Execute(std::string("insert into readings values (") + row + ")");
  Query.SetSQL(u"select * from readings order by id");
  Query.Open();
  for (const char16_t* name : {u"D", u"F"}) {
    SCOPED_TRACE(ToUtf8(name));
    const auto set = [&](double value) {
      Query.Locate(u"ID", 2);
      Query.Edit();
      Query.FieldByName(name).SetValue(value);
      Query.Post();
    };
    set(std::nan(""));
    for (const String& order : {String(), String(name)}) {
      Query.SetIndexFieldNames(order);
      for (const auto& [value, id] : {std::pair{5.0, 1}, {std::nan(""), 2}, {7.0, 3}}) {
        EXPECT_TRUE(Query.Locate(name, value));
        EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), id);
      }
    }
    Query.Last();
    EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 2);
    set(4);
  }
  EXPECT_EQ(RowsBeside(Connection, u"select d, f from readings where id = 2"), u"4,4");
}

TEST_F(TUniversalTest, MoneyIsRounded) {
  Server->Execute("create table prices (id number(4) primary key, p number(12,4))");
  Server->Execute("insert into prices values (1, 0)");
  Query.Options.SetEnableBCD(true);
  Query.SetSQL(u"select id, p from prices");
  Query.Open();
  ASSERT_EQ(Query.FieldByName(u"P").DataType(), ftBCD);
  Query.Edit();
  Query.FieldByName(u"P").SetAsString(u"-1.23455");
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"P").AsString(), u"-1.2346");
  EXPECT_EQ(Rows(u"select to_char(p) from prices"), u"-1.2346");
}

TEST_F(TUniversalTest, AGuidIsCheckedBeforeItsBytesAreWritten) {
  Server->Execute("create table things (id number(4) primary key, g raw(16))");
  Server->Execute("insert into things values (1, hextoraw('00112233445566778899AABBCCDDEEFF'))");
  Query.DataTypeMap().AddRule(u"G", ftGuid);
  Query.SetSQL(u"select id, g from things");
  Query.Open();
  Query.Edit();
  TField& guid = Query.FieldByName(u"G");
  EXPECT_EQ(MessageOf([&] { guid.SetAsString(u"no guid"); }),
            u"Field: G\r\nno guid is an invalid GUID value");
  guid.SetAsString(u"11112233-4455-6677-8899-aabbccddeeff");
  Query.Post();
  EXPECT_EQ(Rows(u"select rawtohex(g) from things"), u"11112233445566778899AABBCCDDEEFF");
}

TEST_F(TUniversalTest, XmlAsTextIsWritten) {
  Server->Execute("create table papers_x (id number(4) primary key, d xmltype)");
  Server->Execute("insert into papers_x values (1, xmltype('<a/>'))");
  Query.DataTypeMap().AddRule(u"D", ftWideString, 100);
  Query.SetSQL(u"select id, d from papers_x");
  for (const bool cached : {false, true}) {
    Query.SetCachedUpdates(cached);
    for (const char16_t* text : {u"<b/>", u"", u"<a/>"}) {
      Query.Open();
      Query.Edit();
      Query.FieldByName(u"D").SetAsString(text);
      Query.Post();
      if (cached) Query.ApplyUpdates();
      Query.Close();
      Query.Open();
      EXPECT_EQ(Query.FieldByName(u"D").AsString(), text);
      Query.Close();
    }
  }
}

class TExactTimesTest : public TUniversalTest {
 protected:
  void SetUp() override {
    Server->Execute(
        "create table visits (t timestamp(6) primary key, z timestamp with time zone, n number(4))");
    Server->Execute(
        "insert into visits values (timestamp '2024-02-29 13:45:59.123456', "
        "timestamp '2024-02-29 12:30:00 +03:00', 1)");
    Query.SetSQL(u"select t, z, n from visits");
  }
  void TearDown() override {
    Connection.Disconnect();
    Server->Execute("drop table visits");
  }
  String Stored() {
    return Rows(u"select to_char(t, 'SS.FF6'), to_char(z, 'HH24:MI:SS.FF6 TZH:TZM'), n from visits");
  }
};

TEST_F(TExactTimesTest, AreKeysInEveryType) {
  for (const TFieldType type : {ftUnknown, ftTimeStamp, ftTimeStampTZ, ftDateTime, ftWideString}) {
    Query.DataTypeMap().Clear();
    if (type != ftUnknown) Query.DataTypeMap().AddRule(u"T", type, type == ftWideString ? 40 : -1);
    Query.Open();
    Query.Edit();
    Query.FieldByName(u"N").SetValue(int{type});
    Query.Post();
    Query.RefreshRecord();
    Query.Close();
    Query.DataTypeMap().Clear();
    EXPECT_EQ(Stored(), u"59.123456,12:30:00.000000 +03:00," + IntToStr(type));
    Query.SetSQL(u"select t, z, n from visits");
  }
}

TEST_F(TExactTimesTest, KeepTheirOffset) {
  for (const TFieldType type : {ftTimeStamp, ftDateTime}) {
    Query.DataTypeMap().AddRule(u"Z", type);
    Query.Open();
    Query.Edit();
    Query.FieldByName(u"Z").SetAsString(u"2024-02-29 12:31:00");
    Query.Post();
    Query.Close();
    Query.DataTypeMap().Clear();
    EXPECT_EQ(Stored(), u"59.123456,12:31:00.000000 +03:00,1") << type;
    Statement.SetSQL(u"update visits set z = timestamp '2024-02-29 12:30:00 +03:00'");
    Statement.Execute();
    Query.SetSQL(u"select t, z, n from visits");
  }
}

TEST_F(TExactTimesTest, AreTakenWithEveryDigit) {
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"T").SetAsString(u"2024-02-29 13:45:59.123999");
  Query.FieldByName(u"Z").SetAsString(u"2024-02-29 12:30:00 -05:30");
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"T").AsString(), u"2024-02-29 13:45:59.123");
  Query.Edit();
  Query.FieldByName(u"Z").SetAsString(u"2024-02-29 12:30:00.000001");
  Query.Post();
  Query.Close();
  EXPECT_EQ(Stored(), u"59.123999,12:30:00.000001 -05:30,1");
}

TEST_F(TExactTimesTest, AreWrittenWhenOnlyWhatIsNotShownChanges) {
  for (const auto& [value, stored] : {std::pair{u"2024-02-29 09:30:00 +00:00", u"09:30:00.000000 +00:00"},
                                      {u"2024-02-29 09:30:00.000007 +00:00", u"09:30:00.000007 +00:00"},
                                      {u"2024-02-29 10:30:00.000007 +01:00", u"10:30:00.000007 +01:00"}}) {
    Query.DataTypeMap().AddRule(u"Z", ftTimeStampTZ);
    Query.Open();
    Query.Edit();
    Query.FieldByName(u"Z").SetAsString(value);
    Query.Post();
    Query.Close();
    Query.DataTypeMap().Clear();
    EXPECT_EQ(Stored(), u"59.123456," + String(stored) + u",1");
    Query.SetSQL(u"select t, z, n from visits");
  }
}

TEST_F(TExactTimesTest, AreCopiedWhole) {
  Query.Open();
  Statement.SetSQL(u"insert into visits values (:t, :z, 2)");
  for (const int i : {0, 1}) {
    TDAParam& param = Statement.Params()[i];
    const String name = param.Name;
    param.AssignField(Query.FieldByName(u"Z"));
    param.Name = name;
  }
  Statement.Execute();
  Made<TUniLoader> loader;
  loader.SetConnection(&Connection);
  loader.SpecificOptions.SetValue(u"DirectPath", u"False");
  loader.TableName = u"VISITS";
  loader.OnPutData = [&](TDALoader& l) {
    l.PutColumnData(0, 1, u"2024-03-01 00:00:00");
    l.PutColumnData(1, 1, Query.FieldByName(u"Z").Value());
  };
  loader.Load();
  Made<TUniQuery> copy;
  copy.SetConnection(&Connection);
  copy.SetSQL(u"select t, z, n from visits");
  copy.Open();
  copy.Append();
  copy.FieldByName(u"T").SetAsString(u"2024-03-02 00:00:01");
  copy.FieldByName(u"Z").Assign(Query.FieldByName(u"Z"));
  copy.Post();
  copy.Close();
  Query.Close();
  EXPECT_EQ(Rows(u"select to_char(t, 'SS.FF6'), to_char(z, 'HH24:MI TZH:TZM') from visits order by t"),
            u"00.000000,12:30 +03:00;59.123456,12:30 +03:00;00.000000,12:30 +03:00;01.000000,12:30 +03:00");
}

TEST_F(TExactTimesTest, AreAssignedWithEveryDigit) {
  Server->Execute("update visits set z = timestamp '2024-02-29 12:30:00.000456 +03:00'");
  Made<TUniQuery> copy;
  copy.SetConnection(&Connection);
  copy.SetSQL(u"select t, z, n from visits");
  for (const TFieldType type : {ftTimeStamp, ftTimeStampTZ}) {
    Query.DataTypeMap().Clear();
    Query.DataTypeMap().AddRule(u"Z", type);
    Query.Open();
    Statement.SetSQL(u"delete from visits");
    Statement.Execute();
    copy.Open();
    copy.Append();
    for (const char16_t* name : {u"T", u"Z", u"N"}) copy.FieldByName(name).Assign(Query.FieldByName(name));
    copy.Post();
    copy.Close();
    Query.Close();
    EXPECT_EQ(Stored(), u"59.123456,12:30:00.000456 +03:00,1") << type;
    Query.SetSQL(u"select t, z, n from visits");
  }
}

TEST_F(TUniversalTest, OptionsReachAPreparedQuery) {
  Server->Execute("create table settings (n number(10,2), r raw(2))");
  Server->Execute("insert into settings values (1.5, hextoraw('0AFF'))");
  Query.SetSQL(u"select n, r from settings");
  Query.Prepare();
  const auto types = [&] {
    Query.Open();
    const std::pair<int, int> result{Query.FieldByName(u"N").DataType(), Query.FieldByName(u"R").DataType()};
    EXPECT_EQ(Query.FieldByName(u"R").AsString(), u"0AFF");
    Query.Close();
    return result;
  };
  using TTypes = std::pair<int, int>;
  EXPECT_EQ(types(), (TTypes{ftFloat, ftVarBytes}));
  Query.Options.SetEnableBCD(true);
  EXPECT_EQ(types(), (TTypes{ftBCD, ftVarBytes}));
  Query.SpecificOptions.SetValue(u"RawAsString", u"True");
  EXPECT_EQ(types(), (TTypes{ftBCD, ftString}));
  Query.DataTypeMap().AddRule(u"N", ftInteger, -1, -1, true);
  EXPECT_EQ(types(), (TTypes{ftInteger, ftString}));
  EXPECT_TRUE(Query.Prepared());
}

TEST_F(TUniversalTest, LargeValuesAreFoundAndHaveOldOnes) {
  Server->Execute("create table pictures (id number(4) primary key, b blob, f binary_float)");
  Server->Execute("insert into pictures values (1, null, 0.3)");
  Server->Execute("insert into pictures values (2, hextoraw('00FF80'), 0.1)");
  Query.SetSQL(u"select id, b, f from pictures order by id");
  Query.Open();
  TField &id = Query.FieldByName(u"ID"), &b = Query.FieldByName(u"B"), &f = Query.FieldByName(u"F");
  Query.Last();
  const Variant bytes = b.Value();
  const String shown = f.AsString();
  Query.First();
  EXPECT_TRUE(Query.Locate(u"B", bytes));
  EXPECT_EQ(id.AsInteger(), 2);
  EXPECT_FALSE(Query.Locate(u"B", Bytes{0, 0xFF}));
  for (const char16_t* order : {u"", u"F"}) {
    Query.SetIndexFieldNames(order);
    Query.Locate(u"ID", 1);
    EXPECT_TRUE(Query.Locate(u"F", shown)) << ToUtf8(shown);
    EXPECT_EQ(id.AsInteger(), 2);
  }
  Query.Locate(u"ID", 1);
  Query.Edit();
  b.SetValue(bytes);
  EXPECT_EQ(b.OldValue(), Variant::Null());
  EXPECT_EQ(b.Value(), bytes);
  Query.Cancel();
  EXPECT_TRUE(b.IsNull());
}

TEST_F(TUniversalTest, WhatEndedWithItsSessionSaysSo) {
  Server->Execute("create table notes (id number(4), t clob, b blob)");
  Server->Execute("insert into notes values (1, 'text', hextoraw('00FF80'))");
  Server->Execute(
      "create procedure give_notes(c out sys_refcursor) is begin open c for select id from notes; end;");
  Connection.Options.SetDisconnectedMode(true);
  Query.SpecificOptions.SetValue(u"DeferredLobRead", u"True");
  Query.SetSQL(u"select id, t, b from notes");
  Query.Open();
  for (const char16_t* name : {u"T", u"B"})
    EXPECT_EQ(
        MessageOf([&] { Query.FieldByName(name).AsString(); }),
        u"The large value was not read before its connection closed. Read it earlier, or open the dataset "
        u"without DeferredLobRead");
  Query.Close();

  Statement.SetSQL(u"begin give_notes(:c); end;");
  Statement.ParamByName(u"c").SetDataType(ftCursor);
  Statement.ParamByName(u"c").ParamType = ptOutput;
  Statement.Execute();
  Query.SetCursor(dynamic_cast<TCRCursor*>(Statement.ParamByName(u"c").GetParamObject()));
  EXPECT_EQ(MessageOf([&] { Query.Open(); }),
            u"The cursor was closed with its session. Run the statement that opens it again");
}

}  // namespace
}  // namespace tervak

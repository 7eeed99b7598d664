// Rules on Oracle's columns: what they are fetched as, and how their values look and are changed.
#include "tervak/oracle/ora_data_types.h"
#include "universal_fixture.h"

namespace tervak {

TEST_F(TUniversalTest, RulesChangeTheTypesOfColumns) {
  const struct {
    const char16_t *Type, *Value;
    TFieldType Wanted;
    const char16_t *Shown, *Changed;
    int Length = -1, Scale = -1;
    const char16_t* Format = u"";
  } cases[] = {
      {u"number(3)", u"1", ftBoolean, u"True", u"False"},
      {u"number(9)", u"-77", ftShortint, u"-77", u"5"},
      {u"number(38)", u"12345678901234567", ftLargeint, u"12345678901234567", u"-5"},
      {u"number", u"12345678901234567", ftLargeint, u"12345678901234567", u"-5"},
      {u"float", u"12345678901234567", ftLargeint, u"12345678901234567", u"-5"},
      {u"number(38)", u"12345678901234567890123456789012345678", ftFMTBcd,
       u"12345678901234567890123456789012345678", u"-5"},
      {u"number(12,2)", u"1234.5", ftBCD, u"1234.5", u"0.25", 12, 2},
      {u"number(30,10)", u"12345678901234567890.5", ftFMTBcd, u"12345678901234567890.5", u"0.25", 30, 10},
      {u"number(38)", u"12345678901234567890123", ftString, u"12345678901234567890123",
       u"98765432109876543210"},
      {u"number", u"2.5", ftWideString, u"2.5", u"-0.75"},
      {u"varchar2(20)", u"'42'", ftInteger, u"42", u"43"},
      {u"varchar2(20 char)", u"'Größe'", ftString, u"Größe", u"süßer", 5},
      {u"varchar2(30)", u"'2024-02-29 10:00:00 +02:00'", ftTimeStampTZ, u"2024-02-29 10:00:00 +02:00",
       u"2024-03-01 10:00:00 -00:30"},
      {u"date", u"date '2024-02-29'", ftString, u"29.02.2024", u"01.03.2024", 10, -1, u"dd.mm.yyyy"},
      {u"timestamp(3)", u"timestamp '2024-02-29 13:45:59.125'", ftWideString, u"2024-02-29 13:45:59.125",
       u"2024-03-01 00:00:00.500", 30, -1, u"yyyy-mm-dd hh:nn:ss.zzz"},
      {u"timestamp(3)", u"timestamp '2024-02-29 13:45:59.125'", ftDateTime, u"2024-02-29 13:45:59",
       u"2024-03-01 10:00:00"},
      {u"timestamp with time zone", u"timestamp '2024-02-29 13:45:59 +05:30'", ftDateTime,
       u"2024-02-29 13:45:59", u"2024-03-01 10:00:00"},
      {u"interval day to second", u"interval '1 02:03:04.5' day to second", ftString, u"+01 02:03:04.500000",
       u"+02 00:00:00.000000"},
      {u"raw(16)", u"hextoraw('00112233445566778899AABBCCDDEEFF')", ftGuid,
       u"{00112233-4455-6677-8899-AABBCCDDEEFF}", u"{FF112233-4455-6677-8899-AABBCCDDEEFF}"},
      {u"clob", u"'größer'", ftWideString, u"größer", u"klein", 6},
      {u"clob", u"'größer'", ftWideMemo, u"größer", u"klein"},
  };
  Query.SetLocalUpdate(true);
  for (const bool unicode : {false, true}) {
    Connection.Disconnect();
    Connection.SpecificOptions.SetValue(u"Oracle.UseUnicode", unicode ? u"True" : u"False");
    for (const auto& c : cases) {
      SCOPED_TRACE(ToUtf8(c.Type) + " as " + std::to_string(c.Wanted) + (unicode ? ", UTF-16" : ""));
      const String table = u"create table mapped (v " + String(c.Type) + u")";
      Server->Execute(ToUtf8(table));
      Server->Execute(ToUtf8(u"insert into mapped values (" + String(c.Value) + u")"));
      Server->Execute("insert into mapped values (null)");
      Query.DataTypeMap().Clear();
      Query.DataTypeMap().AddRule(u"V", c.Wanted, c.Length, c.Scale, false, c.Format);
      Query.SetSQL(u"select v from mapped");
      EXPECT_EQ(MessageOf([&] {
                  Query.Open();
                  TField& field = Query.FieldByName(u"V");
                  EXPECT_EQ(field.DataType(), c.Wanted);
                  EXPECT_EQ(field.AsString(), c.Shown);
                  Query.Edit();
                  field.SetAsString(c.Changed);
                  Query.Post();
                  EXPECT_EQ(field.AsString(), c.Changed);
                  Query.Next();
                  EXPECT_TRUE(field.IsNull());
                  EXPECT_EQ(field.AsString(), u"");
                }),
                u"(nothing was raised)");
      Query.Close();
      Server->Execute("drop table mapped");
    }
  }
}

TEST_F(TUniversalTest, RulesByDatabaseType) {
  Query.SetSQL(u"select cast(7 as number(4)) n, sysdate d from dual");
  const auto typeOfN = [&] {
    Query.Open();
    return Query.FieldByName(u"N").DataType();
  };
  Connection.DataTypeMap().AddDBTypeRule(odNumber, 1, 4, -1, -1, ftString);
  EXPECT_EQ(typeOfN(), ftString);
  Query.DataTypeMap().AddDBTypeRule(odNumber, -1, -1, -1, -1, ftFMTBcd);  // goes before the connection's
  EXPECT_EQ(typeOfN(), ftFMTBcd);
  Query.DataTypeMap().AddDBTypeRule(odDate, 1, -1, -1, -1, ftString);
  EXPECT_EQ(MessageOf(typeOfN), u"Length can't be specified for the \"Date\" database type");
  Query.DataTypeMap().Clear();
  Query.DataTypeMap().AddRule(u"N", ftGuid);
  EXPECT_EQ(MessageOf(typeOfN), u"Unsupported data type mapping: \"Number(4)\" to \"Guid\"");
}

TEST_F(TUniversalTest, ValuesThatTheirFieldCannotShowAreErrors) {
  const struct {
    const char16_t* Value;
    TFieldType Wanted;
    const char16_t* Message;
  } cases[] = {
      {u"12345678901234567890123", ftLargeint, u"Field: V\r\nValue is out of range: 12345678901234567890123"},
      {u"12345678901234567890123", ftInteger, u"Field: V\r\nValue is out of range: 12345678901234567890123"},
      {u"2.5", ftInteger, u"Field: V\r\nFractional part was truncated: 2.5"},
      {u"cast(hextoraw('0AFF') as raw(2))", ftDateTime, u"Field: V\r\nInvalid binary value: 0AFF"},
      {u"cast(hextoraw('0AFF') as raw(2))", ftBlob, u"Unsupported data type mapping: \"Raw(2)\" to \"Blob\""},
      {u"systimestamp", ftAutoInc, u"Unsupported field type: 14"},
  };
  for (const auto& c : cases) {
    Query.DataTypeMap().Clear();
    Query.DataTypeMap().AddRule(u"V", c.Wanted);
    Query.SetSQL(u"select " + String(c.Value) + u" v from dual");
    EXPECT_EQ(MessageOf([&] {
                Query.Open();
                Query.FieldByName(u"V").AsString();
              }),
              c.Message);
    Query.Close();
  }
}

TEST_F(TUniversalTest, ZonedValuesAreOneInstantInEveryForm) {
  Server->Execute("create table zoned (z timestamp with time zone, l timestamp with local time zone)");
  Query.SetSQL(u"insert into zoned values (:z, :z)");
  Query.ParamByName(u"z").SetAsSQLTimeStampOffset({2024, 2, 29, 13, 45, 59, 0, 5, 30});
  Query.Execute();
  EXPECT_EQ(Rows(u"select to_char(z, 'HH24:MI TZH:TZM') from zoned"), u"13:45 +05:30");
  Query.SetSQL(u"update zoned set l = :l");
  Query.ParamByName(u"l").SetDataType(ftTimeStamp);  // which has no offset itself
  Query.ParamByName(u"l").SetValue(TSQLTimeStampOffset{2024, 2, 29, 13, 45, 59, 0, 5, 30});
  Query.Execute();
  for (const TFieldType type : {ftUnknown, ftTimeStamp, ftDateTime, ftWideString}) {
    Statement.SetSQL(u"alter session set time_zone = '+02:00'");
    Statement.Execute();
    Query.DataTypeMap().Clear();
    if (type != ftUnknown) {
      const String format = type == ftWideString ? u"yyyy-mm-dd hh:nn:ss" : u"";
      Query.DataTypeMap().AddDBTypeRule(odTimeStampTZ, -1, -1, -1, -1, type, -1, -1, false, format);
      Query.DataTypeMap().AddDBTypeRule(odTimeStampLTZ, -1, -1, -1, -1, type, -1, -1, false, format);
    }
    Query.SetSQL(u"select z, l from zoned");
    Query.Open();
    EXPECT_EQ(Query.FieldByName(u"Z").AsString().substr(0, 19), u"2024-02-29 13:45:59") << type;
    EXPECT_EQ(Query.FieldByName(u"L").AsString().substr(0, 19), u"2024-02-29 10:15:59") << type;
    Query.Close();
  }
  Query.DataTypeMap().Clear();
  Query.DataTypeMap().AddRule(u"Z", ftTimeStampTZ);
  Query.DataTypeMap().AddRule(u"L", ftTimeStampTZ);
  Query.SetLocalUpdate(false);
  Query.SetSQL(u"select z, l from zoned");
  Query.Open();
  EXPECT_EQ(Query.FieldByName(u"Z").AsString(), u"2024-02-29 13:45:59 +05:30");
  EXPECT_EQ(Query.FieldByName(u"L").AsString(), u"2024-02-29 10:15:59 +02:00");
  Query.Edit();
  Query.FieldByName(u"Z").SetAsString(u"2024-03-01 10:00:00 -03:30");
  Query.Post();
  EXPECT_EQ(Rows(u"select to_char(z, 'HH24:MI TZH:TZM') from zoned"), u"10:00 -03:30");
  Server->Execute("drop table zoned");
}

}  // namespace tervak

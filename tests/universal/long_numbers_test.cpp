// Numbers of more than 15 digits in the fields that they have by default, which are doubles.
#include "tervak/runtime/scoped_value.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class TLongNumbersTest : public TUniversalTest {
 protected:
  void SetUp() override {
    Server->Execute("create table ids (id number(20) primary key, v number, next number(20))");
    for (const char* row : {"12345678901234567891, 1/3, 12345678901234567892",
                            "12345678901234567890, 1.234567890123456789e-100, 12345678901234567891",
                            "12345678901234567892, 99999999999999999999999999999999999999, null"})
      Server->Execute("insert into ids values (" + std::string(row) + ")");
  }
  void TearDown() override {
    Connection.Disconnect();
    Server->Execute("drop table ids");
  }
  void Open(const String& sql = u"select * from ids order by id") {
    Query.Close();
    Query.SetSQL(sql);
    Query.Open();
  }
  TField& Field(StringView name) { return Query.FieldByName(name); }
};

TEST_F(TLongNumbersTest, AreReadWithAllTheirDigits) {
  for (const bool uniDirectional : {false, true}) {
    Query.Close();
    Query.SetUniDirectional(uniDirectional);
    Query.SetFetchRows(1);
    Open();
    EXPECT_EQ(Field(u"ID").DataType(), ftFloat);
    EXPECT_EQ(Field(u"ID").AsString(), u"12345678901234567890");
    EXPECT_EQ(Field(u"V").AsString(), u"0." + String(99, u'0') + u"1234567890123456789");
    EXPECT_EQ(Field(u"V").AsFloat(), 1.234567890123456789e-100);
    Query.Next();
    EXPECT_EQ(Field(u"ID").Value(), Variant(StrToBcd(u"12345678901234567891")));
    EXPECT_EQ(Field(u"V").AsString(), u"0." + String(40, u'3'));
    static_cast<TFloatField&>(Field(u"V")).Precision = 4;
    EXPECT_EQ(Field(u"V").AsString(), u"0.3333");
    Query.Next();
    EXPECT_EQ(BcdToStr(Field(u"V").AsBCD()), String(38, u'9'));
  }
  Query.Close();
  Query.SetUniDirectional(false);
  Open(u"select 9007199254740993 n from dual");
  EXPECT_EQ(Field(u"N").AsLargeInt(), 9007199254740993);
}

TEST_F(TLongNumbersTest, OthersAreDoubles) {
  for (const char16_t* number : {u"1.23456789012345E-20", u"-12345678901234", u"-1.2345678901234E30"}) {
    Open(u"select to_number('" + String(number) + u"') n from dual");
    EXPECT_EQ(Field(u"N").AsString(), number);
    EXPECT_TRUE(Field(u"N").Value().IsFloat());
  }
}

TEST_F(TLongNumbersTest, GoIntoXmlWithAllTheirDigits) {
  const ScopedValue separator(FormatSettings.DecimalSeparator, u',');
  Open();
  Query.Next();
  const auto xml = [&](StringView name) {
    return Query.DataSetService()->GetFieldXMLValue(Field(name), *Query.GetFieldDesc(Field(name)));
  };
  EXPECT_EQ(xml(u"ID"), u"12345678901234567891");
  EXPECT_EQ(xml(u"V"), u"0." + String(40, u'3'));
}

TEST_F(TLongNumbersTest, AreFoundFilteredAndSortedByAllTheirDigits) {
  Open(u"select * from ids");
  for (const bool sorted : {false, true}) {
    Query.SetIndexFieldNames(sorted ? u"ID" : u"");
    for (const char16_t* id : {u"12345678901234567890", u"12345678901234567892", u"12345678901234567891"}) {
      EXPECT_TRUE(Query.Locate(u"ID", String(id)));
      EXPECT_EQ(Field(u"ID").AsString(), id);
    }
    EXPECT_FALSE(Query.Locate(u"ID", u"12345678901234567893"));
  }
  String order;
  for (Query.First(); !Query.Eof(); Query.Next()) order += Field(u"ID").AsString().back();
  EXPECT_EQ(order, u"012");
  Query.SetFilter(u"ID > 12345678901234567890 and ID <> 12345678901234567892");
  Query.SetFiltered(true);
  EXPECT_EQ(Query.GetRecordCount(), 1);
  EXPECT_EQ(Field(u"ID").AsString(), u"12345678901234567891");
  Query.SetFiltered(false);
}

TEST_F(TLongNumbersTest, LinkDetailsToTheirMaster) {
  Open();
  Made<TDataSource> source;
  source.SetDataSet(&Query);
  for (const bool local : {false, true}) {
    Query.First();
    Made<TUniQuery> details;
    details.SetConnection(&Connection);
    details.Options.SetLocalMasterDetail(local);
    details.SetSQL(local ? u"select id, next from ids" : u"select id, next from ids where next = :id");
    details.SetMasterSource(&source);
    if (local) details.SetMasterFields(u"ID"), details.SetDetailFields(u"NEXT");
    details.Open();
    EXPECT_EQ(details.GetRecordCount(), 0);
    Query.Next();
    ASSERT_EQ(details.GetRecordCount(), 1);
    EXPECT_EQ(details.FieldByName(u"ID").AsString(), u"12345678901234567890");
  }
}

TEST_F(TLongNumbersTest, AreWrittenWithAllTheirDigits) {
  Open();
  Field(u"ID").OnValidate = [](TField& field) {
    if (field.AsString().ends_with(u'9')) throw Exception(u"no");
  };
  Query.Edit();
  EXPECT_EQ(MessageOf([&] { Field(u"ID").SetAsString(u"12345678901234567899"); }), u"no");
  EXPECT_EQ(Field(u"ID").AsString(),
            u"12345678901234567890");  // not the refused one, though alike as a double
  Field(u"ID").SetAsString(u"12345678901234567895");
  EXPECT_EQ(Field(u"ID").OldValue().ToString(), u"12345678901234567890");
  Field(u"V").SetValue(int64_t{9007199254740993});
  Field(u"NEXT").Assign(Field(u"ID"));
  Query.Post();
  EXPECT_EQ(Field(u"ID").AsString(), u"12345678901234567895");
  Query.Edit();
  Field(u"V").SetAsString(u"0.3");
  Query.Cancel();
  EXPECT_EQ(Field(u"V").AsString(), u"9007199254740993");
  EXPECT_EQ(Rows(u"select to_char(id), to_char(v), to_char(next) from ids where next = id"),
            u"12345678901234567895,9007199254740993,12345678901234567895");
  Open(u"select * from ids where next = id");
  for (const char16_t* number : {u"-5404324661.3672566393308763", u"4646.838707468440161687495450991"}) {
    Query.Edit();
    Field(u"V").SetAsString(number);
    Query.Post();
    Query.Refresh();
    EXPECT_EQ(Field(u"V").AsString(), number);
    EXPECT_TRUE(Query.Locate(u"V", StrToBcd(number)));
  }
}

}  // namespace
}  // namespace tervak

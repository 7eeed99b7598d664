// Records whose keys come first and whose other fields follow when they are read.
#include "universal_fixture.h"

namespace tervak {
namespace {

class TSmartFetchTest : public TUniversalTest {
 protected:
  void SetUp() override {
    Server->Execute("create table t (id number(4) primary key, name varchar2(60), c clob, n number)");
    for (int i = 1; i <= 30; ++i)
      Server->Execute("insert into t values (" + std::to_string(i) + ", rpad('name', 40, '" +
                      std::to_string(i % 10) + "'), 'text " + std::to_string(i) + "', " +
                      (i % 2 ? "null" : std::to_string(i * i)) + ")");
    Query.SetSQL(u"select * from t where id > :least order by id");
    Query.ParamByName(u"least").SetAsInteger(0);
    Query.SetFetchRows(10);
    Query.SmartFetch.SetEnabled(true);
  }
  void TearDown() override {
    Query.Close();
    Connection.Disconnect();
    Server->Execute("drop table t");
  }
  size_t Queries() {  // sent since the last call
    size_t count = 0;
    for (const std::string& text : Server->TakeStatements()) count += text.starts_with("select");
    return count;
  }
  String Text() { return Query.FieldByName(u"C").AsString(); }
};

TEST_F(TSmartFetchTest, TheRestComesWithItsNeighbours) {
  Query.SmartFetch.SetPrefetchedFields(u"NAME");
  Query.Open();
  EXPECT_EQ(Query.GetRecordCount(), 30);
  Queries();
  int sum = 0;
  for (; !Query.Eof(); Query.Next()) sum += Query.FieldByName(u"ID").AsInteger();
  EXPECT_EQ(sum, 465);
  EXPECT_TRUE(Query.Locate(u"NAME", Query.FieldByName(u"NAME").Value()));
  EXPECT_EQ(Queries(), 0u);  // these fields are there

  for (const bool liveBlock : {true, false}) {
    Query.Close();
    Query.SmartFetch.SetLiveBlock(liveBlock);
    Query.Open();
    Queries();
    String numbers;
    for (int i = 1; !Query.Eof(); Query.Next(), ++i) {
      ASSERT_EQ(Text(), u"text " + IntToStr(i));
      numbers += Query.FieldByName(u"N").IsNull() ? u"-" : u"+";
    }
    EXPECT_EQ(numbers.substr(0, 6), u"-+-+-+");
    EXPECT_EQ(Queries(), 3u);
    EXPECT_EQ(Text(), u"text 30");
    Query.First();
    EXPECT_EQ(Text(), u"text 1");
    EXPECT_EQ(Queries(), liveBlock ? 1u : 0u);
  }
}

TEST_F(TSmartFetchTest, WhatIsGoneLeavesTheDataset) {
  Query.Open();
  Server->Execute("delete from t where id in (1, 2, 5, 30)");
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 3);
  EXPECT_EQ(Query.GetRecordCount(), 27);  // the last record was not looked for yet
  Query.Last();
  EXPECT_TRUE(Query.Eof());
  EXPECT_EQ(Text(), u"text 29");
  EXPECT_EQ(Query.GetRecordCount(), 26);
  Server->Execute("delete from t");
  Query.First();
  Query.MoveBy(14);
  EXPECT_EQ(Text(), u"");
}

TEST_F(TSmartFetchTest, RecordsAreEditedFilteredAndRefreshed) {
  Query.Open();
  Query.MoveBy(20);
  Query.Edit();
  Query.FieldByName(u"C").SetAsString(u"changed");
  Query.Post();
  Query.First();
  EXPECT_EQ(Text(), u"text 1");
  Query.MoveBy(20);
  EXPECT_EQ(Text(), u"changed");
  Query.SetFilter(u"N > 100");
  Query.SetFiltered(true);
  EXPECT_EQ(Query.GetRecordCount(), 10);
  Query.First();
  EXPECT_EQ(Text(), u"text 12");
  Query.SetFiltered(false);
  Query.Refresh();
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 12);
  Query.Append();
  Query.FieldByName(u"ID").SetValue(99);
  Query.Post();
  EXPECT_EQ(Query.GetRecordCount(), 31);
  Query.Delete();
  EXPECT_EQ(Text(), u"text 30");
}

TEST_F(TSmartFetchTest, RefusesWhatDoesNotGoTogether) {
  EXPECT_EQ(MessageOf([&] { Query.Prepare(); }), u"Prepare can't be called in the SmartFetch mode");
  EXPECT_EQ(MessageOf([&] { Query.SetIndexFieldNames(u"N"); }),
            u"IndexFieldNames must be empty when LiveBlock is True in SmartFetch mode");
  Query.SmartFetch.SetPrefetchedFields(u"NOTHING");
  EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"Field NOTHING not found");
  Query.SmartFetch.SetPrefetchedFields({});
  Query.SetSQL(u"select name from t");
  EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"Key fields not found");
  Query.SmartFetch.SetEnabled(false);
  Query.Open();
  EXPECT_EQ(Query.GetRecordCount(), 10);
}

}  // namespace
}  // namespace tervak

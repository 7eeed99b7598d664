// What is posted is checked before it counts: an error means that nothing was stored.
#include "universal_fixture.h"

namespace tervak {
namespace {

class TCheckedUpdateTest : public TUniversalTest {
 protected:
  void OpenTable(const std::string& columns, const std::vector<std::string>& rows, const String& sql) {
    Server->Execute("create table t (" + columns + ")");
    for (const std::string& row : rows) Server->Execute("insert into t values (" + row + ")");
    Query.SetSQL(sql);
    Query.Open();
  }
  void TearDown() override {
    Query.Close();
    Connection.Disconnect();
    Server->Execute("drop table t");
  }
  void Set(const String& field, const Variant& value) { Query.FieldByName(field).SetValue(value); }
  String Stored() {  // by another session
    Made<TUniConnection> other;
    other.Assign(Connection);
    return RowsBeside(other, u"select * from t order by 1, 2");
  }
};

TEST_F(TCheckedUpdateTest, ARecordThatLeavesTheResult) {
  Query.Options.SetFullRefresh(true);
  Query.RefreshOptions = roAfterUpdate | roAfterInsert;
  OpenTable("id number(4) primary key, s varchar2(10)", {"1, 'open'", "2, 'open'"},
            u"select * from t where s = 'open' order by id");
  Query.Edit();
  Set(u"S", u"done");
  Query.Post();
  EXPECT_EQ(Query.GetRecordCount(), 1);
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 2);
  Query.Append();
  Set(u"ID", 3);
  Set(u"S", u"new");
  Query.Post();
  EXPECT_EQ(Query.GetRecordCount(), 1);
  EXPECT_EQ(Stored(), u"1,done;2,open;3,new");
}

TEST_F(TCheckedUpdateTest, SeveralEqualRows) {
  OpenTable("name varchar2(10), n number(4)", {"'a', 1", "'a', 1", "'a', 1", "'b', 2"},
            u"select * from t order by name");
  const auto refuse = [&] {
    EXPECT_EQ(MessageOf([&] { Query.Delete(); }), u"Update failed. Found 3 records");
    Query.Edit();
    Set(u"NAME", u"c");
    EXPECT_EQ(MessageOf([&] { Query.Post(); }), u"Update failed. Found 3 records");
    Query.Cancel();
    EXPECT_EQ(Query.GetRecordCount(), 4);
  };
  refuse();
  EXPECT_EQ(Stored(), u"a,1;a,1;a,1;b,2");
  // What was done before in a transaction stays.
  Connection.StartTransaction();
  Connection.ExecuteSQL(u"update t set n = 3 where name = 'b'");
  refuse();
  Connection.Commit();
  EXPECT_EQ(Stored(), u"a,1;a,1;a,1;b,3");
  // Changes commit themselves again.
  Query.Last();
  Query.RefreshOptions = roAfterUpdate;
  Query.Refresh();
  Query.Last();
  Query.Edit();
  Set(u"N", 4);
  Query.Post();
  EXPECT_EQ(Stored(), u"a,1;a,1;a,1;b,4");
}

TEST_F(TCheckedUpdateTest, NullsInAUniqueKey) {
  OpenTable("id number(4) unique, n number(4)", {"null, 0", "null, 1"}, u"select * from t order by n");
  Query.Edit();
  Set(u"N", 9);
  EXPECT_EQ(MessageOf([&] { Query.Post(); }), u"Update failed. Found 2 records");
  Query.Cancel();
  EXPECT_EQ(Stored(), u",0;,1");
}

TEST_F(TCheckedUpdateTest, ValuesOfARowThatIsGone) {
  Query.DMLRefresh = true;
  Query.Options.StrictUpdate = false;
  OpenTable("id number(4) primary key, name varchar2(10)", {"1, 'a'"}, u"select * from t");
  Server->Execute("delete from t");
  Query.Edit();
  Set(u"NAME", u"b");
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"ID").AsString() + Query.FieldByName(u"NAME").AsString(), u"1b");
}

TEST_F(TCheckedUpdateTest, ABatchMeetsEveryRowOrNone) {
  Query.SetCachedUpdates(true);
  Query.Options.UpdateBatchSize = 10;
  OpenTable("id number(4) primary key, name varchar2(10)", {"1, 'a'", "2, 'b'", "3, 'c'"},
            u"select * from t order by id");
  for (; !Query.Eof(); Query.Next()) {
    Query.Edit();
    Set(u"NAME", u"new");
    Query.Post();
  }
  Server->Execute("delete from t where id = 2");
  EXPECT_NE(MessageOf([&] { Query.ApplyUpdates(); }).find(u"Update failed. Found 0 records"), String::npos);
  EXPECT_TRUE(Query.UpdatesPending());
  EXPECT_EQ(Stored(), u"1,a;3,c");
  Query.Options.StrictUpdate = false;
  Query.ApplyUpdates();
  EXPECT_EQ(Stored(), u"1,new;3,new");
}

TEST_F(TCheckedUpdateTest, NewRecordsAreFoundAgain) {
  OpenTable("id number(4) primary key, name varchar2(10), c clob", {},
            u"select t.rowid r, t.* from t order by id");
  const auto add = [&](int id) {
    Query.Append();
    Set(u"ID", id);
    Set(u"NAME", u"a");
    Set(u"C", u"text");
    Query.Post();
  };
  const auto change = [&] {
    Query.Edit();
    Set(u"NAME", Query.FieldByName(u"NAME").AsString() + u"b");
    Query.Post();
  };
  add(1);
  EXPECT_FALSE(Query.FieldByName(u"R").IsNull());
  change();
  Query.Close();
  Query.SetCachedUpdates(true);
  Query.Options.UpdateBatchSize = 10;
  Query.Open();
  add(2);
  Query.ApplyUpdates();
  Query.CommitUpdates();
  for (const int size : {10, 1}) {  // by its key, until its ROWID is known
    Query.Options.UpdateBatchSize = size;
    change();
    Query.ApplyUpdates();
    Query.CommitUpdates();
  }
  EXPECT_FALSE(Query.FieldByName(u"R").IsNull());
  EXPECT_EQ(Stored(), u"1,ab,text;2,abb,text");

  Query.Close();
  Server->Execute("drop table t");
  OpenTable("name varchar2(10)", {}, u"select t.rowid, t.* from t");
  Query.Options.UpdateBatchSize = 10;
  Query.Append();
  Set(u"NAME", u"a");
  Query.Post();
  Query.ApplyUpdates();
  Query.CommitUpdates();
  EXPECT_EQ(MessageOf([&] { Query.RefreshRecord(); }), u"Record has no ROWID yet: refresh the dataset first");
}

TEST_F(TCheckedUpdateTest, ARefreshMayBringOtherColumns) {
  Server->Execute("create table t (id number(4), a varchar2(10), b varchar2(10))");
  Server->Execute("insert into t values (1, 'one', 'two')");
  Query.SetSQL(u"begin open :x for select id, a from t; open :y for select id as no, b from t; end;");
  for (const char16_t* name : {u"x", u"y"}) {
    Query.ParamByName(name).SetDataType(ftCursor);
    Query.ParamByName(name).ParamType = ptOutput;
  }
  Query.Open();
  ASSERT_TRUE(Query.Service()->OpenNext());
  EXPECT_EQ(Query.FieldByName(u"B").AsString(), u"two");
  EXPECT_TRUE(Query.FieldByName(u"B").ReadOnly);  // nobody knows whose rows these are
  Query.Refresh();
  EXPECT_EQ(Query.FieldByName(u"A").AsString(), u"one");
  EXPECT_EQ(Query.FindField(u"B"), nullptr);
}

}  // namespace
}  // namespace tervak

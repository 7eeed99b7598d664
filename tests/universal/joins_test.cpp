// Edits of queries that read several tables: each value goes to the table that it came from, or nowhere.
#include "universal_fixture.h"

namespace tervak {
namespace {

class TJoinTest : public TUniversalTest {
 protected:
  void SetUp() override {
    Server->Execute("create table a (id number(4) primary key, name varchar2(10), b_id number(4))");
    Server->Execute("create table b (id number(4) primary key, name varchar2(10), city varchar2(10))");
    Server->Execute("insert into a values (1, 'a1', 2)");
    Server->Execute("insert into a values (2, 'a2', 1)");
    Server->Execute("insert into b values (1, 'b1', 'Bonn')");
    Server->Execute("insert into b values (2, 'b2', 'Bern')");
  }
  void TearDown() override {
    Query.Close();
    Connection.Disconnect();
    Server->Execute("drop table a");
    Server->Execute("drop table b");
  }
  String Stored() {  // the names of a, then the names and cities of b
    return StringReplace(RowsBeside(Connection, u"select name from a order by id"), u";", u",") + u";" +
           StringReplace(RowsBeside(Connection, u"select name || city from b order by id"), u";", u",");
  }
};

TEST_F(TJoinTest, ValuesReachTheTableTheyCameFrom) {
  const struct {
    const char16_t* Query;
    const char16_t* Table;
    const char16_t* Field;
    const char16_t* Expected;  // null: the field cannot be modified
  } cases[] = {
      {u"select * from a, b where a.b_id = b.id order by a.id", u"", u"NAME", u"new,a2;b1Bonn,b2Bern"},
      {u"select * from a, b where a.b_id = b.id order by a.id", u"", u"NAME_1", nullptr},
      {u"select * from a, b where a.b_id = b.id order by a.id", u"b", u"NAME", nullptr},
      // By the key of b, whose column is called like that of a.
      {u"select * from a, b where a.b_id = b.id order by a.id", u"b", u"NAME_1", u"a1,a2;b1Bonn,newBern"},
      {u"select a.*, b.name from a, b where a.b_id = b.id order by a.id", u"", u"NAME",
       u"new,a2;b1Bonn,b2Bern"},
      {u"select a.*, b.name from a, b where a.b_id = b.id order by a.id", u"", u"NAME_1", nullptr},
      {u"select a.*, b.* from a, b where a.b_id = b.id order by a.id", u"", u"CITY", nullptr},
      {u"select b.id, a.*, b.* from a, b where a.b_id = b.id order by a.id", u"b", u"NAME_1",
       u"a1,a2;b1Bonn,newBern"},
      {u"select b_id, city from a, b where a.b_id = b.id order by a.id", u"", u"CITY", nullptr},
      {u"select b.id, b_id, city c from a, b where a.b_id = b.id order by a.id", u"b", u"C",
       u"a1,a2;b1Bonn,b2new"},
      {u"select * from a, (select id as n, city from b) s where a.b_id = n order by a.id", u"", u"CITY",
       nullptr},
      {u"select * from a, (select id as n, city from b) s where a.b_id = n order by a.id", u"", u"NAME",
       u"new,a2;b1Bonn,b2Bern"},
      {u"select * from (select id as n, city from b) s, a where a.b_id = n order by a.id", u"", u"CITY",
       nullptr},
      {u"select * from a join b using (id) order by id", u"", u"NAME", u"new,a2;b1Bonn,b2Bern"},
      {u"select * from a join b using (id) order by id", u"b", u"CITY", u"a1,a2;b1new,b2Bern"},
      // Without a table in the text, the application names it.
      {u"select * from (select a.id, a.name, city from a, b where a.b_id = b.id) order by id", u"a", u"NAME",
       u"new,a2;b1Bonn,b2Bern"},
      {u"select * from (select a.id, a.name, city from a, b where a.b_id = b.id) order by id", u"a", u"CITY",
       nullptr},
      {u"select id as no, name as n, upper(name) as x from a where id = 1 union all select id, name, name "
       u"from a where id "
       u"> 1",
       u"a", u"N", u"new,a2;b1Bonn,b2Bern"},
      {u"select id as no, name as n, upper(name) as x from a where id = 1 union all select id, name, name "
       u"from a where id "
       u"> 1",
       u"a", u"X", nullptr},
      {u"select rowid, name from a order by id", u"", u"NAME", u"new,a2;b1Bonn,b2Bern"},
      // A key under another column's name.
      {u"select b_id as id, id as b_id, name from a order by a.id", u"", u"NAME", u"new,a2;b1Bonn,b2Bern"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.Query) + " " + ToUtf8(c.Table) + " " + ToUtf8(c.Field));
    Query.SetUpdatingTable({});
    Query.SetSQL(c.Query);
    Query.SetUpdatingTable(c.Table);
    Query.Open();
    const String message = MessageOf([&] {
      Query.Edit();
      Query.FieldByName(c.Field).SetAsString(u"new");
      Query.Post();
    });
    EXPECT_EQ(message,
              c.Expected ? u"(nothing was raised)" : Format(u"Field '%s' cannot be modified", c.Field));
    if (!c.Expected) {
      Query.Close();
      EXPECT_EQ(Stored(), u"a1,a2;b1Bonn,b2Bern");
      continue;
    }
    EXPECT_EQ(Stored(), c.Expected);
    for (const bool full : {false, true}) {
      Query.Options.SetFullRefresh(full);
      if (full && String(c.Query).find(u"using") != String::npos) continue;
      EXPECT_EQ(MessageOf([&] { Query.RefreshRecord(); }), u"(nothing was raised)");
      EXPECT_EQ(Query.FieldByName(c.Field).AsString(), u"new");
      EXPECT_EQ(MessageOf([&] { Query.RefreshQuick(true); }), u"(nothing was raised)");
      EXPECT_EQ(Query.GetRecordCount(), 2);
    }
    Query.Options.SetFullRefresh(false);
    Query.Close();
    Server->Execute("update a set name = 'a' || id");
    Server->Execute("update b set name = 'b' || id, city = decode(id, 1, 'Bonn', 'Bern')");
  }
}

TEST_F(TJoinTest, RecordsAreLockedAndAdded) {
  Query.LockMode = lmPessimistic;
  Query.SetSQL(u"select a.id, b_id, a.name, city from a, b where a.b_id = b.id order by a.id");
  Server->TakeStatements();
  Query.Open();
  long questions = 0;
  for (const std::string& sql : Server->TakeStatements())
    questions += sql.find("sys.all_") != std::string::npos;
  EXPECT_EQ(questions, 0);  // who only reads does not pay for it
  Query.RefreshRecord();
  Query.Edit();
  Query.FieldByName(u"NAME").SetAsString(u"new");
  Query.Post();
  Query.Append();
  EXPECT_TRUE(Query.FieldByName(u"CITY").ReadOnly);
  Query.FieldByName(u"ID").SetValue(3);
  Query.FieldByName(u"NAME").SetAsString(u"a3");
  Query.Post();
  EXPECT_EQ(Stored(), u"new,a2,a3;b1Bonn,b2Bern");
}

TEST_F(TJoinTest, WhoWritesHimselfMayEditRowsOfNoTable) {
  Statement.SetSQL(u"begin open :c for select id, name from a order by id; end;");
  Statement.ParamByName(u"c").SetDataType(ftCursor);
  const auto openCursor = [&] {
    Statement.Execute();
    Query.SetCursor(dynamic_cast<TCRCursor*>(Statement.ParamByName(u"c").GetParamObject()));
    Query.Open();
  };
  const auto edit = [&] {
    Query.Edit();
    Query.FieldByName(u"NAME").SetAsString(u"new");
    Query.Post();
    return Query.FieldByName(u"NAME").AsString();
  };
  for (const char16_t* sql : {u"select id, name from a union select 3, 'a3' from dual order by 1",
                              u"select * from (select * from a) order by id", u""}) {
    SCOPED_TRACE(ToUtf8(sql));
    const auto open = [&] {
      Query.SetSQL(sql);
      *sql ? Query.Open() : openCursor();
    };
    open();
    EXPECT_EQ(MessageOf(edit), u"Cannot modify a read-only dataset");
    Query.SetLocalUpdate(true);
    EXPECT_EQ(edit(), u"new");
    Query.SetLocalUpdate(false);
    EXPECT_EQ(MessageOf(edit), u"Field 'NAME' cannot be modified");
    Query.Cancel();

    Query.Close();
    Query.SetCachedUpdates(true);
    int updates = 0;
    Query.OnUpdateRecord = [&](auto&, auto, TUpdateAction& action) {
      action = uaApplied;
      ++updates;
    };
    open();
    EXPECT_EQ(edit(), u"new");
    Query.ApplyUpdates();
    EXPECT_EQ(updates, 1);
    Query.Close();
    Query.OnUpdateRecord = nullptr;
    Query.SetCachedUpdates(false);

    Query.UpdateSQL(TStatementType::stUpdate)->SetText(u"update a set name = :name where id = :old_id");
    open();
    edit();
    EXPECT_EQ(Stored(), u"new,a2;b1Bonn,b2Bern");
    Query.Close();
    Query.UpdateSQL(TStatementType::stUpdate)->Clear();
    Server->Execute("update a set name = 'a' || id");
  }
}

TEST_F(TJoinTest, ChangesThatGoNowhereAreRefused) {
  Query.Options.SetSetFieldsReadOnly(false);
  Query.SetSQL(
      u"select 0 as mark, a.id, a.name, city, cursor(select 1 from dual) c from a, b where a.b_id = b.id "
      u"order by 2");
  Query.Open();
  Query.Edit();
  Query.Post();  // nothing changed
  const auto edit = [&](const char16_t* field) {
    Query.Edit();
    Query.FieldByName(field).SetAsString(u"new");
    Query.Post();
  };
  EXPECT_EQ(MessageOf([&] { edit(u"CITY"); }), u"Field 'CITY' is no column of A that can be written");
  Query.Cancel();
  edit(u"NAME");
  EXPECT_EQ(Stored(), u"new,a2;b1Bonn,b2Bern");
  Query.Edit();
  Query.FieldByName(u"MARK").SetValue(1);  // of no table, so it is the application's
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"MARK").AsInteger(), 1);
}

}  // namespace
}  // namespace tervak

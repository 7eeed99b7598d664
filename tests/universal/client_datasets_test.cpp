// Datasets through a client library, where they can do more than in Direct mode.
#include "universal_fixture.h"

namespace tervak {

class ClientDatasets : public TUniversalTest {
 protected:
  ClientDatasets() {
    Connection.SpecificOptions.SetValue(u"Oracle.Direct", u"False");
    Connection.SpecificOptions.SetValue(u"Oracle.HomeName", FromUtf8(CLIENT_HOME));
  }
};

TEST_F(ClientDatasets, AScrollableOneGoesEverywhereWithOneBlockOfRows) {
  Statement.SetSQL(u"create table scrolled (id number(6), t varchar2(20))");
  Statement.Execute();
  Statement.SetSQL(u"insert into scrolled values (:id, 'row ' || :id)");
  for (int i = 1; i <= 60; ++i) {
    Statement.Params().ParamByName(u"id").SetAsInteger(i);
    Statement.Execute();
  }
  Query.SetSQL(u"select * from scrolled order by id");
  Query.SpecificOptions.SetValue(u"Oracle.ScrollableCursor", u"True");
  Query.SetFetchRows(7);
  Query.Open();
  const auto id = [&] { return Query.Fields()[0]->AsInteger(); };
  int expected = 1;
  for (; !Query.Eof(); Query.Next()) ASSERT_EQ(id(), expected++);
  EXPECT_EQ(expected, 61);
  for (; !Query.Bof(); Query.Prior()) ASSERT_EQ(id(), --expected);
  EXPECT_EQ(expected, 1);
  Query.Last();
  EXPECT_EQ(id(), 60);
  const auto bookmark = Query.GetBookmark();
  Query.MoveBy(-30);
  EXPECT_EQ(Query.Fields()[1]->AsString(), u"row 30");
  Query.First();
  EXPECT_EQ(id(), 1);
  Query.GotoBookmark(bookmark);
  EXPECT_EQ(id(), 60);
  Query.SetRecNo(25);
  EXPECT_EQ(id(), 25);
  Query.Close();
}

}  // namespace tervak

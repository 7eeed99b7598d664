#include <gtest/gtest.h>

#include "tervak/common/sql_text.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

const TSQLParserClass kParser = &TSQLParser::Class;

TEST(SqlText, ReadsClauses) {
  const String nested = u"SELECT a FROM t WHERE x = (SELECT 1 FROM u WHERE y) GROUP BY a";
  EXPECT_EQ(GetWhere(nested, kParser, true, u"&"), u"x = (SELECT 1 FROM u WHERE y)");
  EXPECT_EQ(GetFrom(nested, kParser, true, u"&"), u"t");
  const String with = u"WITH q AS (SELECT b FROM c) SELECT a FROM q r WHERE(a=1)ORDER BY a DESC FOR UPDATE;";
  EXPECT_EQ(GetFrom(with, kParser, true, u"&"), u"q r");
  EXPECT_EQ(GetWhere(with, kParser, true, u"&"), u"(a=1)");
  EXPECT_EQ(GetOrderBy(with, kParser), u"a DESC FOR UPDATE;");
  EXPECT_EQ(GetFrom(u"SELECT f(a) WITHIN GROUP (ORDER BY b) FROM t GROUP BY c", kParser, true, u"&"), u"t");
  EXPECT_EQ(GetWhere(u"SELECT a FROM t &WHERE x", kParser, true, u"&"), u"");
  EXPECT_EQ(GetOrderBy(u"SELECT a FROM t ORDER a", kParser), u"");
  EXPECT_EQ(GetFrom(u"DELETE FROM t", kParser, true, u"&"), u"");
}

TEST(SqlText, RewritesClauses) {
  enum { Add, Set, Order };
  const struct {
    int What;
    const char16_t *Sql, *Text, *Result;
  } cases[] = {
      {Add, u"SELECT * FROM t WHERE a=1 ORDER BY x", u"b=2",
       u"SELECT * FROM t WHERE (a=1) AND b=2  ORDER BY x"},
      {Add, u"SELECT * FROM t", u"b=2", u"SELECT * FROM t\r\nWHERE b=2 "},
      {Add, u"SELECT * FROM t;", u"b=2", u"SELECT * FROM t\r\nWHERE b=2 ;"},
      {Add, u"SELECT * FROM t WHERE a=1", u"b=2 OR c=3", u"SELECT * FROM t WHERE (a=1) AND (b=2 OR c=3) "},
      {Add, u"SELECT * FROM t WHERE\"A\"=1", u"b=2", u"SELECT * FROM t WHERE(\"A\"=1) AND b=2 "},
      {Add, u"SELECT * FROM t WHERE a=1 -- x", u"b=2", u"SELECT * FROM t WHERE (a=1) AND b=2  -- x"},
      {Add, u"SELECT * FROM t WHERE a=1 ORDER BY x", u"b=2 OR c=3 -- y",
       u"SELECT * FROM t WHERE (a=1) AND (b=2 OR c=3 -- y\r\n)  ORDER BY x"},
      {Add, u"SELECT * FROM t", u" ", u"SELECT * FROM t"},
      {Add, u"BEGIN p; END;", u"b=2", u"BEGIN p; END;"},
      {Set, u"SELECT * FROM t WHERE a=1 ORDER BY x", u"b=2", u"SELECT * FROM t WHERE b=2 ORDER BY x"},
      {Set, u"SELECT * FROM t WHERE a=1 ORDER BY x", u"", u"SELECT * FROM t ORDER BY x"},
      {Set, u"SELECT * FROM t WHERE(a=1)ORDER BY x", u"b=2", u"SELECT * FROM t WHERE b=2 ORDER BY x"},
      {Set, u"SELECT * FROM t;", u"b=2", u"SELECT * FROM t WHERE b=2;"},
      {Order, u"SELECT * FROM t ORDER BY x", u"a;b DESC", u"SELECT * FROM t ORDER BY a,b DESC"},
      {Order, u"SELECT * FROM t ORDER BY x DESC, CASE WHEN a THEN 1 END FOR UPDATE", u"a",
       u"SELECT * FROM t ORDER BY a FOR UPDATE"},
      {Order, u"SELECT * FROM t ORDER BY (a)FOR UPDATE", u"b", u"SELECT * FROM t ORDER BY b FOR UPDATE"},
      {Order, u"SELECT * FROM t ORDER BY x;", u"", u"SELECT * FROM t;"},
      {Order, u"SELECT *\r\nFROM t;", u"a", u"SELECT *\r\nFROM t\r\n  ORDER BY a;"},
      // Limits come last.
      {Add, u"SELECT * FROM t FETCH FIRST 3 ROWS ONLY", u"b=2",
       u"SELECT * FROM t\r\nWHERE b=2  FETCH FIRST 3 ROWS ONLY"},
      {Add, u"SELECT * FROM t WHERE offset=1 AND x<fetch OFFSET 2 ROWS", u"b=2",
       u"SELECT * FROM t WHERE (offset=1 AND x<fetch) AND b=2  OFFSET 2 ROWS"},
      {Add, u"SELECT * FROM t WHERE d>{date '2020-01-01'} ORDER BY x", u"b=2",
       u"SELECT * FROM t WHERE (d>{date '2020-01-01'}) AND b=2  ORDER BY x"},
      {Order, u"SELECT * FROM {T} ORDER BY x", u"a", u"SELECT * FROM {T} ORDER BY a"},
      {Order, u"SELECT * FROM t OFFSET 2 ROWS", u"a", u"SELECT * FROM t ORDER BY a OFFSET 2 ROWS"},
      {Order, u"SELECT * FROM t ORDER BY t.offset, x+fetch FETCH NEXT ROW ONLY", u"a",
       u"SELECT * FROM t ORDER BY a FETCH NEXT ROW ONLY"},
      {Order, u"SELECT * FROM t ORDER SIBLINGS BY x", u"a", u"SELECT * FROM t ORDER SIBLINGS BY a"},
      // What is added to a set query concerns the whole.
      {Add, u"SELECT a FROM t UNION SELECT a FROM u ORDER BY a; -- x", u"a=1",
       u"SELECT * FROM (\r\nSELECT a FROM t UNION SELECT a FROM u ORDER BY a\r\n)\r\nWHERE a=1 "},
      {Add, u"(SELECT a FROM t)", u"a=1", u"SELECT * FROM (\r\n(SELECT a FROM t)\r\n)\r\nWHERE a=1 "},
      {Set, u"SELECT a FROM t WHERE x=1 INTERSECT SELECT a FROM u", u"",
       u"SELECT a FROM t WHERE x=1 INTERSECT SELECT a FROM u"},
      {Order, u"SELECT a FROM t EXCEPT SELECT a FROM u", u"a",
       u"SELECT a FROM t EXCEPT SELECT a FROM u ORDER BY a"},
  };
  for (const auto& c : cases) {
    const String result = c.What == Add   ? AddWhere(c.Sql, c.Text, kParser, true, u"&")
                          : c.What == Set ? SetWhere(c.Sql, c.Text, kParser, true)
                                          : SetOrderBy(c.Sql, c.Text, kParser);
    EXPECT_EQ(ToUtf8(result), ToUtf8(c.Result)) << ToUtf8(c.Sql) << " / " << ToUtf8(c.Text);
  }
  // With the comments kept, what is added must not end up in the last one.
  EXPECT_EQ(AddWhere(u"SELECT * FROM t WHERE a=1 -- x", u"b=2", kParser, false, u"&"),
            u"SELECT * FROM t WHERE (a=1 -- x\r\n) AND b=2 ");
}

}  // namespace
}  // namespace tervak

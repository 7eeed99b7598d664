#include <gtest/gtest.h>

#include "tervak/oracle/oci_sql_info.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

TEST(OracleSQLInfo, NormalizesNames) {
  const struct {
    const char16_t *Name, *Plain, *Quoted, *UnQuoted;
  } cases[] = {
      {u"scott.emp", u"SCOTT.EMP", u"\"scott\".\"emp\"", u"SCOTT.EMP"},
      {u"\"Scott\".emp@r.x", u"\"Scott\".EMP@R.X", u"\"Scott\".\"emp\"@\"r\".\"x\"", u"Scott.EMP@R.X"},
      {u"my table", u"\"MY TABLE\"", u"\"my table\"", u"MY TABLE"},
      {u"emp#1", u"EMP#1", u"\"emp#1\"", u"EMP#1"},
      {u"1abc", u"\"1ABC\"", u"\"1abc\"", u"1ABC"},
      {u"\"a.b\".c", u"\"a.b\".C", u"\"a.b\".\"c\"", u"a.b.C"}};
  for (const auto& c : cases) {
    EXPECT_EQ(ToUtf8(OracleSQLInfo().NormalizeName(c.Name)), ToUtf8(c.Plain));
    EXPECT_EQ(ToUtf8(OracleSQLInfo().NormalizeName(c.Name, true, false)), ToUtf8(c.Quoted));
    EXPECT_EQ(ToUtf8(OracleSQLInfo().NormalizeName(c.Name, false, true)), ToUtf8(c.UnQuoted));
  }
}

TEST(OracleSQLInfo, SplitsNames) {
  const struct {
    const char16_t *Text, *Name, *Schema, *Link;
  } names[] = {{u"scott.emp@db.link", u"emp", u"scott", u"db.link"},
               {u"a.b.c", u"c", u"b", u""},
               {u"\"a.b\".c", u"c", u"\"a.b\"", u""}};
  for (const auto& c : names) {
    TSQLObjectInfo info;
    OracleSQLInfo().SplitObjectName(c.Text, info);
    EXPECT_EQ(info.Name, c.Name);
    EXPECT_EQ(info.Schema, c.Schema);
    EXPECT_EQ(info.DBLink, c.Link);
  }
  const struct {
    const char16_t *Text, *Name;
    int Overload;
    bool Valid;
  } procedures[] = {{u"pkg.proc:2", u"pkg.proc", 2, true},
                    {u"pkg.proc", u"pkg.proc", 0, true},
                    {u"proc:x", u"proc:x", 0, false},
                    {u"a:1:2", u"a:1:2", 0, false},
                    {u"\"a:1\".p", u"\"a:1\".p", 0, true}};
  for (const auto& c : procedures) {
    String name;
    int overload;
    EXPECT_EQ(TOCISQLInfo::ParseSPName(c.Text, name, overload), c.Valid);
    EXPECT_EQ(name, c.Name);
    EXPECT_EQ(overload, c.Overload);
  }
}

TEST(OracleSQLInfo, ReadsLinksAndPartitions) {
  TCRTablesInfo tables;
  OracleSQLInfo().ParseTablesInfo(u"SELECT * FROM emp@remote.x e, sales PARTITION (p(1)) s, t WHERE a=1",
                                  tables);
  ASSERT_EQ(tables.Count(), 3);
  EXPECT_EQ(tables[0].TableName, u"EMP@REMOTE.X");
  EXPECT_EQ(tables[0].TableAlias, u"E");
  EXPECT_EQ(tables[1].TableName, u"SALES");
  EXPECT_EQ(tables[1].TableAlias, u"S");
  EXPECT_EQ(tables[2].TableName, u"T");

  for (const char16_t* moment : {u"scn 5", u"scn :s", u"timestamp systimestamp - interval '1' hour",
                                 u"timestamp to_timestamp('2024', 'yyyy')"}) {
    TCRTablesInfo past;
    OracleSQLInfo().ParseTablesInfo(u"select * from emp as of " + String(moment) + u" e, dept", past);
    ASSERT_EQ(past.Count(), 2) << ToUtf8(moment);
    EXPECT_EQ(past[0].TableAlias, u"E") << ToUtf8(moment);
  }
}

}  // namespace
}  // namespace tervak

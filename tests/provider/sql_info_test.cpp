#include <gtest/gtest.h>

#include "tervak/provider/sql_info.h"

namespace tervak {
namespace {

class TUpper : public TSQLInfo {
 public:
  using TSQLInfo::TSQLInfo;
  TIdentCase IdentCase() const override { return icUpper; }
};
const TUpper Info(&TSQLParser::Class);

TEST(SQLInfo, NormalizesNames) {
  struct TCase {
    const char16_t *Name, *Plain, *Quoted, *UnQuoted;
  };
  const TCase cases[] = {
      {u"emp", u"EMP", u"\"emp\"", u"EMP"},
      {u"my table", u"\"MY TABLE\"", u"\"my table\"", u"MY TABLE"},
      {u"\"Emp\"", u"\"Emp\"", u"\"Emp\"", u"Emp"},
      {u"scott.emp", u"SCOTT.EMP", u"\"scott\".\"emp\"", u"SCOTT.EMP"},
      {u"\"a.b\".c", u"\"a.b\".C", u"\"a.b\".\"c\"", u"a.b.C"},
      {u"", u"", u"", u""},
  };
  for (const TCase& c : cases) {
    EXPECT_EQ(Info.NormalizeName(c.Name), c.Plain);
    EXPECT_EQ(Info.NormalizeName(c.Name, true), c.Quoted);
    EXPECT_EQ(Info.NormalizeName(c.Name, false, true), c.UnQuoted);
  }
  TSQLObjectInfo object;
  Info.SplitObjectName(u"x.c.\"s.t\".n", object);
  EXPECT_EQ(object.Name + u"|" + object.Schema + u"|" + object.Catalog, u"n|\"s.t\"|c");
  TStrings names;
  Info.NamesToList(u" a; ,\"b\" , c;", names, true);
  EXPECT_EQ(Info.NamesFromList(names, false, u"+"), u"A+b+C");
}

TEST(SQLInfo, FindsTheTablesOfASelect) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"SELECT * FROM emp", u"EMP:"},
      {u"SELECT * FROM emp e, scott.dept AS \"D\" WHERE e.x = d.x", u"EMP:E SCOTT.DEPT:\"D\""},
      {u"SELECT * FROM a LEFT OUTER JOIN b x ON (a.i = x.i AND a.j IN (SELECT j FROM z)) INNER JOIN c ON 1 = "
       u"1",
       u"A: B:X C:"},
      {u"SELECT (SELECT 1 FROM no) FROM (SELECT * FROM inner1) q, t2 w, f(1) v, (t3 JOIN t4 k ON 1 = 1)",
       u"T2:W T3: T4:K"},
      {u"WITH q AS (SELECT * FROM deep) SELECT * FROM q CROSS JOIN r GROUP BY s", u"Q: R:"},
      {u"SELECT * FROM a, a b, a b", u"A: A:B"},
      {u"SELECT * FROM t /* , u */ ORDER BY v", u"T:"},
      {u"SELECT * FROM a JOIN b USING (x) JOIN c k USING (x)", u"A: B: C:K"},
      {u"DELETE FROM t", u""},
      {u"SELECT * FROM", u""},
      {u"SELECT * FROM (", u""},
  };
  for (const auto& [sql, expected] : cases) {
    TCRTablesInfo tables;
    Info.ParseTablesInfo(sql, tables);
    String found;
    for (int i = 0; i < tables.Count(); ++i)
      found += (i ? u" " : u"") + tables[i].TableName + u":" + tables[i].TableAlias;
    EXPECT_EQ(found, expected) << ToUtf8(sql);
  }
}

TEST(SQLInfo, FindsTheColumnsOfASelect) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"SELECT DISTINCT a, t.b, s.t.c AS x, d \"Y\" FROM t", u"A||| B|T|| C|S.T||X D|||Y"},
      {u"SELECT *, t.* FROM t", u"*||| *|T||"},
      {u"SELECT a + 1, COUNT(*) n, f(a, b) AS g, 'x' s, 5, NULL FROM t",
       u"||a+1| ||COUNT(*)|N ||f(a,b)|G ||'x'|S ||5| ||NULL|"},
      {u"SELECT CASE WHEN a = 1 THEN b ELSE c END k, (SELECT z FROM y) FROM t",
       u"||CASEWHENa=1THENbELSEcEND|K ||(SELECTzFROMy)|"},
      {u"WITH q AS (SELECT no FROM t) SELECT yes FROM q", u"YES|||"},
      {u"SELECT t.order x, t.group FROM t", u"ORDER|T||X GROUP|T||"},
      {u"SELECT a", u"A|||"},
  };
  for (const auto& [sql, expected] : cases) {
    TCRColumnsInfo columns;
    Info.ParseColumnsInfo(sql, columns);
    String found;
    for (const TCRColumnInfo& column : columns)
      found += (found.empty() ? u"" : u" ") + column.Name + u"|" + column.Table + u"|" + column.Expr + u"|" +
               column.Alias;
    EXPECT_EQ(found, expected) << ToUtf8(sql);
  }
}

}  // namespace
}  // namespace tervak

#include "tervak/oranet/sql_scan.h"

#include <gtest/gtest.h>

#include "tervak/runtime/text.h"

namespace tervak {

// Kind and placeholders as one text: "4 A >B" is an INSERT with an input and a returning bind.
static AnsiString Scan(const char16_t* sql) {
  const TSqlScan scan = ScanSql(sql);
  AnsiString text = std::to_string(scan.Type) + (scan.Call ? "c" : "");
  for (const TPlaceholder& p : scan.Placeholders) text += (p.Returning ? " >" : " ") + ToUtf8(p.Name);
  return text;
}

TEST(SqlScan, FindsKindAndPlaceholders) {
  static constexpr struct {
    const char16_t* Sql;
    const char* Expected;
  } kCases[] = {
      {u"select :a, :A, :b from dual", "1 A A B"},
      {u"/* :x */ -- :y\n (with q as (select 1 from dual) select :1 from q)", "1 1"},
      {u"select ':no', 'it''s :no', q'[it's :no]', nq'!:no'!', \":no\", :yes from t", "1 YES"},
      {u"select seq'x' || :a from t", "1 A"},
      {u"insert into t(a, b) values (:a, :b) returning id, c into :id, :c", "4 A B >ID >C"},
      {u"update t set a = :a where b = :\"Mixed\" return a into :r", "2 A Mixed >R"},
      {u"merge into t using u on (t.a = :k) when matched then update set b = 1", "2 K"},
      {u"<<outer>> begin :x := :y; :X := f(:y); end;", "8 X Y"},
      {u"declare n number; begin select 1 into n from dual returning; :a:=n; end;", "9 A"},
      {u"create trigger t before insert on e for each row begin :new.id := 1; end;", "5"},
      {u"call p(:a, :b, :a)", "0c A B"},
      {u"explain plan for select * from t where a = :a", "14 A"},
      {u"select 'never closed :a", "1"},
      {u"select json {'a':1, \"b\" : :b, 'c' /* ' */ :c} from t -- 'x'\n where a = -- 'y'\n :d", "1 B D"},
      {u"", "0"},
      {u"select :größe from t", "1 GRÖßE"},
  };
  for (const auto& c : kCases) EXPECT_EQ(Scan(c.Sql), c.Expected) << ToUtf8(c.Sql);
}

}  // namespace tervak

#include "tervak/universal/ora_sql_formatter.h"

#include "tervak/universal/macros.h"
#include "universal_fixture.h"

namespace tervak {

static String Expand(String sql, const TUniMacros& macros = Made<TUniMacros>()) {
  TOraSqlFormatter formatter;
  macros.Resolve(formatter);
  try {
    formatter.Expand(sql);
  } catch (const Exception& error) {
    return u"! " + error.Message();
  }
  return sql;
}

TEST(SqlFormatter, TranslatesEscapes) {
  constexpr const char16_t* cases[][2] = {
      {u"select '{fn X}', \"{\" from t", u"select '{fn X}', \"{\" from t"},
      {u"a {fn UPPER({fn lower(x)})} b", u"a UPPER(LOWER(x)) b"},
      {u"{fn CONCAT(a, b)}", u"a ||  b"},
      {u"{fn LOCATE('a,b)', f(x, y))}", u"INSTR( f(x, y), 'a,b)')"},
      {u"{fn USER} {fn USER()}", u"USER USER"},
      {u"{date '2024-01-31'}", u"TO_DATE('2024-01-31', 'yyyy-mm-dd')"},
      {u"{fn TODATE('2024-01-31 13:00:00')}", u"TO_DATE('2024-01-31 13:00:00', 'yyyy-mm-dd hh24:mi:ss')"},
      {u"x - {fn DATEADD(hour,2,d)} - {fn DATEADD(day,1,d)}", u"x - (d + (2)/24) - (d + 1)"},
      {u"10 - {fn DATEDIFF(minute,a,b)}", u"10 - (((b) - (a))*1440)"},
      {u"x {VARCHAR}(10) {NOTHING} y", u"x VARCHAR2(10)  y"},
      {u"1 -- one\n, {fn CHAR(2)}", u"1 -- one\n, CHR(2)"},
      {u"pattern (a{2} b{,3} {- c -}) ", u"pattern (a{2} b{,3} {- c -}) "},
      {u"{fn UPPER(json {'a':{\"b\":1}})} ", u"UPPER(json {'a':{\"b\":1}}) "},
      {u"{if ORACLE}a{else}b{endif}{if MySQL}{fn NONE(x)}{if ORACLE}c{endif}{else}d{endif}", u"ad"},
      {u"{fn UPPER(x)", u"UPPER(x)"},
  };
  for (const auto& [sql, expected] : cases) EXPECT_EQ(Expand(sql), expected);
}

TEST(SqlFormatter, RefusesWrongEscapes) {
  constexpr const char16_t* cases[][2] = {
      {u"{fn NONE(x)} ", u"Unknown function: NONE"},
      {u"{fn } ", u"Unknown function: "},
      {u"{fn UPPER((a)} ", u"Invalid bracket count in function call"},
      {u"{fn UPPER(a))} ", u"Invalid bracket count in function call"},
      {u"{fn DATEADD(hour,1)} ", u"Wrong argument count for function: DATEADD"},
      {u"{fn DATEADD( day,1,d)} ", u"Unknown datepart:  day"},
      {u"{date 2024-01-31} ", u"Invalid year-month-day string. The format is {date 'yyyy-mm-dd'}"},
      {u"{if A} ", u"{if} statement not completed"},
      {u"{if A}{else}{else}{endif} ", u"Unexpected {else}"},
      {u"{endif} ", u"Unexpected {endif}"},
  };
  for (const auto& [sql, message] : cases) EXPECT_EQ(Expand(sql), String(u"! ") + message);
}

TEST(SqlFormatter, MacrosWithConditions) {
  Made<TUniMacros> macros;
  macros.Add(u"tab", u"t1");
  macros.Add(u"TAB", u"t2", u"oracle");
  macros.Add(u"TAB", u"t3", u"LATER");
  macros.Add(u"OTHER", u"no", u"MYSQL");
  macros.Add(u"Later", u"{fn UPPER({TAB})}");
  macros.Add(u"noted", u"a -- note");
  EXPECT_EQ(Expand(u"{noted}, b", macros), u"a -- note\n, b");
  EXPECT_EQ(Expand(u"{Tab} [{other}] {LATER}", macros), u"t2 [] UPPER(t2)");

  Made<TUniMacros> cyclic;
  cyclic.Add(u"A", u"{B}");
  cyclic.Add(u"B", u"{A}");
  EXPECT_EQ(Expand(u"{A} ", cyclic), u"! Cyclic macros conditions");
  cyclic.GetItem(0).SetCondition(u"B");
  cyclic.GetItem(1).SetCondition(u"A");
  EXPECT_THROW(Expand(u"{A} ", cyclic), Exception);
}

}  // namespace tervak

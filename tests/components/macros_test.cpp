#include "tervak/components/macros.h"

#include <gtest/gtest.h>

namespace tervak {
namespace {

class TNumericNames : public TSQLParser {
 public:
  static const TSQLParserClass::Record Class;
  using TSQLParser::TSQLParser;
  bool IsNumericMacroNameAllowed() const override { return true; }
};
const TSQLParserClass::Record TNumericNames::Class{"TNumericNames", &TSQLParser::Class,
                                                   &MakeSQLParser<TNumericNames>};

TEST(Macros, FindsAndReplacesReferences) {
  const struct {
    String SQL, Names, Expanded;  // every macro gets "<name>"
    bool Numeric = false;
  } cases[] = {
      {u"select 1", u"", u"select 1"},
      {u"SELECT * FROM &tab  WHERE a = '&b' /* &c */ and \"&d\" = 1 -- &e\r\n &where", u"tab,where,",
       u"SELECT * FROM <tab>  WHERE a = '&b' /* &c */ and \"&d\" = 1 -- &e\r\n <where>"},
      {u"&x&X.&y", u"x,y,", u"<x><x>.<y>"},
      {u"a & b && c &", u"", u"a & b && c &"},
      {u"f(&1)", u"", u"f(&1)"},
      {u"f(&1, &1st,&2&3) ", u"1,1st,2,3,", u"f(<1>, <1st>,<2><3>) ", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.SQL));
    Made<TMacros> macros;
    if (c.Numeric) macros.SetParserClass(&TNumericNames::Class);
    macros.Scan(c.SQL);
    String names;
    for (int i = 0; i < static_cast<int>(macros.Count()); ++i) {
      TMacro& macro = macros.GetItem(i);
      names += macro.Name + u",";
      macro.SetValue(u"<" + macro.Name + u">");
    }
    EXPECT_EQ(names, c.Names);
    EXPECT_EQ(macros.Expand(c.SQL), c.Expanded);
  }
}

TEST(Macros, KeepValuesAndTellOfChanges) {
  std::vector<String> changes;
  Made<TMacros> macros(nullptr, [&](TMacro* macro) { changes.push_back(macro ? macro->Name : u"*"); });
  macros.Scan(u"&a &b");
  macros.MacroByName(u"A").SetValue(u"1");
  macros.MacroByName(u"a").SetValue(u"1");
  macros.Scan(u"&A, &B");  // the same ones
  EXPECT_EQ(changes, (std::vector<String>{u"*", u"a"}));
  macros.Scan(u"&c &a");
  EXPECT_EQ(macros.Expand(u"&c&a&gone;"), u"1;");
  macros.MacroByName(u"a").SetActive(false);
  EXPECT_EQ(macros.Expand(u"x &a y"), u"x  y");
  EXPECT_EQ(changes, (std::vector<String>{u"*", u"a", u"*", u"a"}));
  EXPECT_THROW(macros.MacroByName(u"b"), EDatabaseError);

  EXPECT_TRUE(TMacros::HasReference(u"select * from &TAB", u"tab"));
  EXPECT_FALSE(TMacros::HasReference(u"select tab & x", u"tab"));
}

}  // namespace
}  // namespace tervak

#include "tervak/oranet/ora_parser.h"

#include <gtest/gtest.h>

#include "tervak/common/sql_text.h"

namespace tervak {
namespace {

TEST(OraParser, AlternativeQuoting) {
  const struct {
    const char16_t *Text, *Content;
  } cases[] = {{u"q'[it's]' x", u"it's"}, {u"nq'(it's)' x", u"it's"}, {u"Q'<a>b>' x", u"a>b"},
               {u"q'!a'b!' x", u"a'b"},   {u"q'{\n}' x", u"\n"},      {u"q'[]' x", u""}};
  for (const auto& c : cases) {
    TOraParser parser(c.Text);
    String lexem;
    EXPECT_EQ(parser.GetNext(lexem), lcString);
    EXPECT_EQ(lexem, c.Content);
    parser.GetNext(lexem);
    EXPECT_EQ(lexem, u"x");
  }
  for (const char16_t* text : {u"q'[open", u"q'", u"q'["}) {
    TOraParser parser(text);
    EXPECT_EQ(parser.GetNextCode(), lcString);
    EXPECT_EQ(parser.GetNextCode(), lcEnd);
  }
}

TEST(OraParser, WrappedBodyIsOneString) {
  const String body = u"\na000000\n/b+=\na / b\n/ c\n/\n";
  for (const bool omitBlank : {false, true}) {
    TOraParser parser(u"create or replace procedure s.p wrapped" + body + u"select wrapped from t");
    parser.OmitBlank = omitBlank;
    String lexem;
    EXPECT_EQ(parser.FindLexemText(u"p"), true);
    while (parser.GetNext(lexem) == lcBlank) {
    }
    EXPECT_EQ(lexem, u"WRAPPED");
    EXPECT_FALSE(parser.IsMacroAllowed(lcIdent));
    EXPECT_EQ(parser.GetNext(lexem), lcString);
    EXPECT_EQ(lexem, body);
    EXPECT_TRUE(parser.IsMacroAllowed(lcIdent));
    EXPECT_EQ(parser.GetNext(lexem), lxSELECT);
    while (parser.GetNext(lexem) == lcBlank) {
    }
    EXPECT_EQ(lexem, u"WRAPPED");
    while (parser.GetNext(lexem) == lcBlank) {
    }
    EXPECT_EQ(lexem, u"FROM");  // here it is a column
  }
}

TEST(OraParser, KnowsTheClauses) {
  const TSQLParserClass parser = &TOraParser::Class;
  const String sql =
      u"SELECT * FROM t WHERE a=1 START WITH b=2 CONNECT BY PRIOR c=d ORDER BY type FOR UPDATE";
  EXPECT_EQ(GetWhere(sql, parser, true, u"&"), u"a=1");
  EXPECT_EQ(GetOrderBy(sql, parser), u"type");
  EXPECT_EQ(SetOrderBy(u"SELECT * FROM t FOR UPDATE", u"a", parser),
            u"SELECT * FROM t ORDER BY a FOR UPDATE");
  EXPECT_EQ(SetOrderBy(u"SELECT * FROM t ORDER BY type, b FOR UPDATE", u"a", parser),
            u"SELECT * FROM t ORDER BY a FOR UPDATE");
}

TEST(TNSParser, NumberSignBeginsAComment) {
  TTNSParser parser(u"a = (b='#') # c\n//d");
  parser.OmitComment = true;
  String all, lexem;
  while (parser.GetNext(lexem) != lcEnd) all += lexem + u" ";
  EXPECT_EQ(all, u"a = ( b = # ) / / d ");
}

}  // namespace
}  // namespace tervak

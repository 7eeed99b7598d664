#include <gtest/gtest.h>

#include "tervak/common/sql_parser.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

// "code:text" of every lexeme, joined with "|".
std::string All(TParser& parser) {
  std::string result;
  String lexem;
  for (int code; (code = parser.GetNext(lexem)) != lcEnd;)
    result += (result.empty() ? "" : "|") + std::to_string(code) + ":" + ToUtf8(lexem);
  return result;
}

TEST(Parser, SqlLexemes) {
  const struct {
    const char16_t* Text;
    const char* Lexemes;
  } cases[] = {
      {u"select a.b# from \"From\" -- rest",
       "147:SELECT|-103:a|14:.|-103:b#|116:FROM|-103:\"From\"|-108:-- rest"},
      {u"1.5 1. -2", "-105:1.5|-105:1|14:.|-102:-|-105:2"},
      {u"'a''b'", "-106:a|-106:b"},
      {u"/* open", "-108:/* open"},
      {u"'open", "-106:open"},
      {u"a<>:b", "-103:a|-102:<|-102:>|16::|-103:b"},
      {u"x/**/y", "-103:x|-108:/**/|-103:y"},
  };
  for (const auto& c : cases) {
    TSQLParser parser(c.Text);
    EXPECT_EQ(All(parser), c.Lexemes) << ToUtf8(c.Text);
  }
  TSQLParser parser(u"/*a*/ Select 'x' \r\n");
  parser.OmitBlank = false;
  parser.OmitComment = parser.QuotedString = true;
  parser.Uppered = false;
  EXPECT_EQ(All(parser), "-107: |147:Select|-107: |-106:'x'|-107: \r\n");
  parser.OmitKeywords = parser.OmitBlank = true;
  parser.ToBegin();
  EXPECT_EQ(All(parser), "-103:Select|-106:'x'");
}

TEST(Parser, CountsLinesAndStepsBack) {
  TParser parser(u"a\r\n\n  b 'x\ny' c\v");
  parser.TrackLinesInQuotes = true;
  parser.GetNextCode();
  EXPECT_EQ(parser.GetNextCode(), lcIdent);
  EXPECT_EQ(parser.CurrLine(), 2);
  EXPECT_EQ(parser.CurrCol(), 3);
  parser.Back();
  EXPECT_EQ(parser.CurrLine(), 0);
  parser.GetNextCode();
  EXPECT_EQ(parser.Lexem(), u"b");
  parser.GetNextCode();
  EXPECT_EQ(parser.CurrLine(), 3);
  parser.GetNextCode();
  try {
    parser.GetNextCode();
    FAIL();
  } catch (const Exception& e) {
    EXPECT_EQ(e.Message(), u"Parser: The unknown symbol $000B  '\v'");
  }
}

// Blocks end inside characters, comments and words; what was read is dropped on the way.
TEST(Parser, ReadsStreamsInBlocks) {
  String text;
  for (int i = 0; i < 30000; ++i) text += u"word" + IntToStr(i) + u" 'äöü€\U0001F600' /* è\n */ ";
  for (const Encoding* encoding : {&Encoding::UTF8(), &Encoding::Unicode(), &Encoding::BigEndianUnicode(),
                                   &Encoding::GetEncoding(54936)}) {
    TMemoryStream stream(encoding->GetBytes(text));
    TParser fromStream(TParserInput(stream, -1, *encoding)), fromText(text);
    fromText.TrackLinesInQuotes = true;
    for (int round = 0; round < 2; ++round) {
      for (int code = lcBlank; code != lcEnd;) {
        code = fromText.GetNextCode();
        ASSERT_EQ(fromStream.GetNextCode(), code);
        ASSERT_EQ(fromStream.Lexem(), fromText.Lexem());
        ASSERT_EQ(fromStream.CurrPos(), fromText.CurrPos());
        ASSERT_EQ(fromStream.CopyText(fromStream.PrevPos(), fromStream.CurrPos()),
                  fromText.CopyText(fromText.PrevPos(), fromText.CurrPos()));
      }
      EXPECT_EQ(fromStream.CurrLine(), 30000);
      fromStream.ToBegin();
      fromText.ToBegin();
    }
  }
}

}  // namespace
}  // namespace tervak

#include "tervak/runtime/text.h"

#include <gtest/gtest.h>

namespace tervak {
namespace {

struct CodePage {
  explicit CodePage(int codePage) { SetSystemCodePage(codePage); }
  ~CodePage() { SetSystemCodePage(65001); }
};

TEST(Text, Utf8ThereAndBack) {
  const String text = u"a long run of ASCII \u00e4 \u20ac \U0001F600 and the end";
  EXPECT_EQ(FromUtf8(ToUtf8(text)), text);
  EXPECT_EQ(AnsiLength(text), ToUtf8(text).size());
  EXPECT_EQ(ToUtf8(u"\u00e4\u20ac\U0001F600"), "\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80");
  EXPECT_EQ(Utf16Length(ToUtf8(u"ab\u00e4\u20ac\U0001F600")), 6u);
  String appended = u"x";
  AppendFromUtf8(appended, "\xC3\xA4");
  EXPECT_EQ(appended, u"x\u00e4");
}

TEST(Text, MalformedInputBecomesTheReplacementCharacter) {
  const std::pair<AnsiString, String> cases[] = {
      {"a\xFFz", u"a\uFFFDz"},
      {"\xC3", u"\uFFFD"},
      {"\xE2\x82z", u"\uFFFDz"},
      {"\xC0\x80", u"\uFFFD\uFFFD"},
      {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},
  };
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(ToUtf8(FromUtf8(bytes)), ToUtf8(text));
    AnsiString clean = "x";
    AppendCleanUtf8(clean, bytes);
    EXPECT_EQ(clean, "x" + ToUtf8(text));
  }
  EXPECT_EQ(ToUtf8(String(1, 0xD800) + u"z"), "\xEF\xBF\xBDz");
}

TEST(Text, AnsiTextIsCutBetweenCharacters) {
  EXPECT_EQ(AnsiCut("a\xE2\x82\xAC", 2), 1u);
  EXPECT_EQ(AnsiCut("a\xE2\x82\xAC", 3), 1u);
  EXPECT_EQ(AnsiCut("a\xE2\x82\xAC", 4), 4u);
  EXPECT_EQ(AnsiCut("abc", 2), 2u);
  CodePage japanese(932);
  const AnsiString text = WideToAnsi(u"a\u3042\u3044");
  EXPECT_EQ(text.size(), 5u);
  EXPECT_EQ(AnsiCut(text, 4), 3u);
}

TEST(Text, OtherCodePages) {
  CodePage western(1252);
  EXPECT_EQ(WideToAnsi(u"\u20ac\u00e4\u3042"), "\x80\xE4?");
  EXPECT_EQ(AnsiToWide("\x80\xE4"), u"\u20ac\u00e4");
  EXPECT_EQ(AnsiLength(u"\u20ac"), 1u);
}

TEST(Text, Case) {
  EXPECT_TRUE(UpperCase(u"a\u00e4") == u"A\u00e4");
  EXPECT_TRUE(AnsiUpperCase(u"a\u00e4\u0151") == u"A\u00c4\u0150");
  EXPECT_FALSE(SameText(u"\u00e4", u"\u00c4"));
  EXPECT_TRUE(AnsiSameText(u"na\u00efVE", u"NA\u00cfve"));
  EXPECT_EQ(HashText(u"na\u00efVE"), HashText(u"NA\u00cfve"));
  EXPECT_EQ(CompareText(u"abc", u"ABD"), -1);
  EXPECT_LT(LocaleCompare(u"\u00e4pfel", u"Zebra", false), 0);
  EXPECT_NE(LocaleCompare(u"abc", u"ABC", false), 0);
  EXPECT_EQ(LocaleCompare(u"abc", u"ABC", true), 0);
}

TEST(Text, Pieces) {
  EXPECT_EQ(Pos(u"b", u"abcb"), 2u);
  EXPECT_EQ(Pos(u"b", u"abcb", 3), 4u);
  EXPECT_EQ(Pos(u"x", u"abc"), 0u);
  EXPECT_TRUE(Copy(u"abc", 2, 9) == u"bc");
  EXPECT_TRUE(Copy(u"abc", 7).empty());
  EXPECT_TRUE(StringReplace(u"aXbxc", u"x", u"--", true, true) == u"a--b--c");
  EXPECT_TRUE(StringReplace(u"xx", u"x", u"xx", false) == u"xxx");
  EXPECT_TRUE(DequotedStr(QuotedStr(u"it's")) == u"it's");
  EXPECT_TRUE(DequotedStr(u"'open") == u"'open");
}

TEST(Text, Format) {
  const std::pair<String, const char*> cases[] = {
      {Format(u"%s-%d", u"a", -5), "a--5"},
      {Format(u"%1:s%0:s", u"a", u"b"), "ba"},
      {Format(u"[%5s|%-5s]", u"ab", u"cd"), "[   ab|cd   ]"},
      {Format(u"%.4d %.2x 100%%", -7, 10), "-0007 0A 100%"},
      {Format(u"%.2s", u"abc"), "ab"},
      {Format(u"%n %.1f %g", 1234567.891, 0.25, 0.5), "1,234,567.89 0.2 0.5"},
      {Format(u"%d", INT64_MIN), "-9223372036854775808"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(ToUtf8(text), expected);
  EXPECT_THROW(Format(u"%s"), EConvertError);
  EXPECT_THROW(Format(u"%d", u"a"), EConvertError);
}

TEST(Text, Integers) {
  EXPECT_EQ(TryStrToInt(u" -2147483648"), INT32_MIN);
  EXPECT_EQ(TryStrToInt(u"$FFFFFFFF"), -1);
  EXPECT_EQ(TryStrToInt64(u"0x10"), 16);
  EXPECT_EQ(TryStrToInt64(u"-x10"), -16);
  for (const char16_t* bad : {u"", u"-", u"$", u"2147483648", u"1 ", u"1a", u"0x"})
    EXPECT_FALSE(TryStrToInt(bad)) << ToUtf8(bad);
  EXPECT_FALSE(TryStrToInt64(u"9223372036854775808"));
  EXPECT_EQ(StrToIntDef(u"?", 7), 7);
  EXPECT_TRUE(IntToHex(10, 4) == u"000A");
  EXPECT_EQ(TryStrToBool(u"tRUE"), true);
  EXPECT_EQ(TryStrToBool(u"0.0"), false);
  EXPECT_FALSE(TryStrToBool(u"yes"));
}

}  // namespace
}  // namespace tervak

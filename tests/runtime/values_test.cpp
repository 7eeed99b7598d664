// Numbers, dates and variants.
#include <gtest/gtest.h>

#include <cmath>

#include "tervak/runtime/variant.h"

namespace tervak {
namespace {

TEST(Numbers, FloatTexts) {
  const std::pair<double, const char*> cases[] = {
      {0.1, "0.1"},
      {-1.5, "-1.5"},
      {0.0001, "0.0001"},
      {0.00001, "1E-5"},
      {1.5e-7, "1.5E-7"},
      {1e15, "1E15"},
      {123456789012345, "123456789012345"},
      {1.0 / 3, "0.333333333333333"},
      {-1.0 / 0.0, "-INF"},
      {0, "0"},
  };
  for (const auto& [value, text] : cases) EXPECT_EQ(ToUtf8(FloatToStr(value)), text);
  EXPECT_EQ(ToUtf8(FloatToFixed(-0.001, 2)), "0.00");
  EXPECT_EQ(ToUtf8(FloatToFixed(2.5, 3)), "2.500");
}

TEST(Numbers, TextsToFloat) {
  const std::pair<const char16_t*, std::optional<double>> cases[] = {
      {u" -12.5e1 ", -125.0}, {u".", 0.0},
      {u"E5", 0.0},           {u"1e400", std::nullopt},
      {u"1e-400", 0.0},       {u"", std::nullopt},
      {u"-", std::nullopt},   {u"1,5", std::nullopt},
      {u"1 2", std::nullopt}, {u"inf", std::nullopt},
      {u"0.1", 0.1},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(TryStrToFloat(text), value) << ToUtf8(text);
}

TEST(Numbers, Decimals) {
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"0", "0"},
      {u"-0.0", "0"},
      {u"1200", "1200"},
      {u"0012.3400", "12.34"},
      {u"-0.05", "-0.05"},
      {u"1.5E-7", "0.00000015"},
      {u"1E15", "1000000000000000"},
      {u"", "0"},
      {u"1234567890123456789012345678901234567890.123456789012345678901234999",
       "1234567890123456789012345678901234567890.123456789012345678901234"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(ToUtf8(BcdToStr(StrToBcd(text))), expected);
  EXPECT_FALSE(TryStrToBcd(String(65, u'9')));
  EXPECT_FALSE(TryStrToBcd(u"1x"));
  EXPECT_EQ(BcdToDouble(StrToBcd(u"-123.456")), -123.456);
  EXPECT_EQ(BcdToInt64(IntToBcd(INT64_MIN)), INT64_MIN);
  EXPECT_THROW(BcdToInt64(StrToBcd(u"9223372036854775808")), ERangeError);

  const String ordered[] = {u"-12", u"-1.5", u"-0.1", u"0", u"0.05", u"0.1", u"9", u"10.0"};
  for (size_t i = 0; i < std::size(ordered); ++i)
    for (size_t j = 0; j < std::size(ordered); ++j)
      EXPECT_EQ(BcdCompare(StrToBcd(ordered[i]), StrToBcd(ordered[j])), i < j ? -1 : i > j) << i << " " << j;
}

TEST(Numbers, CurrencyIsExact) {
  const Currency value = StrToCurr(u"-922337203685477.5807");
  EXPECT_EQ(value.Scaled, -INT64_MAX);
  EXPECT_EQ(ToUtf8(CurrToStr(value)), "-922337203685477.5807");
  const TBcd bcd = CurrToBcd(value);
  EXPECT_EQ(bcd.Precision, 32);
  EXPECT_EQ(bcd.Scale(), 4);
  Currency back;
  ASSERT_TRUE(BcdToCurr(bcd, back));
  EXPECT_EQ(back, value);
  EXPECT_FALSE(BcdToCurr(StrToBcd(u"922337203685478"), back));
}

TEST(Dates, EveryDayHasItsNumber) {
  int year = 1, month = 1, day = 1;
  for (int number = 1; number <= 3652059; ++number) {
    const TDateTime date = number - DateDelta;
    int y, m, d;
    DecodeDate(date, y, m, d);
    ASSERT_TRUE(y == year && m == month && d == day) << number;
    ASSERT_EQ(EncodeDate(y, m, d), date);
    if (++day > DaysInMonth(year, month)) {
      day = 1;
      if (++month > 12) month = 1, ++year;
    }
  }
  EXPECT_THROW(EncodeDate(1900, 2, 29), EConvertError);
}

TEST(Dates, YearsBeforeTheFirst) {
  for (const char16_t* text : {u"-4712-01-01 00:00:01", u"-0400-02-29 13:14:15", u"-0001-12-31 23:59:59"}) {
    const TDateTime value = StrToDateTime(text);
    EXPECT_EQ(ToUtf8(DateTimeToStr(value)), ToUtf8(text));
    EXPECT_EQ(TimeStampToDateTime(MSecsToTimeStamp(TimeStampToMSecs(DateTimeToTimeStamp(value)))), value);
    EXPECT_LT(value, EncodeDate(1, 1, 1));
    EXPECT_EQ(ToUtf8(Variant(DateTimeToSQLTimeStamp(value)).ToString()), ToUtf8(text));
  }
  for (const char16_t* text : {u"0000-01-01", u"-4713-12-31", u"-44-03-15", u"-03-15"})
    EXPECT_FALSE(TryStrToDate(text)) << ToUtf8(text);
  for (const int day : {0, -365, -2000000}) EXPECT_THROW(TimeStampToDateTime({0, day}), EConvertError);
}

TEST(Dates, BeforeDayZeroTheTimeCountsAway) {
  const TDateTime value = -1.25;  // 1899-12-29 06:00
  EXPECT_EQ(ToUtf8(DateTimeToStr(value)), "1899-12-29 06:00:00");
  EXPECT_EQ(StrToDateTime(u"1899-12-29 06:00:00"), value);
  EXPECT_EQ(TimeStampToDateTime(DateTimeToTimeStamp(value)), value);
}

TEST(Dates, Formats) {
  const TDateTime value = EncodeDate(2024, 2, 9) + EncodeTime(13, 4, 5, 60);
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"dd/mm/yy", "09-02-24"},
      {u"d mmm yyyy, dddd", "9 Feb 2024, Friday"},
      {u"h:mm:ss.zzz am/pm", "1:04:05.060 pm"},
      {u"aaa aaaa", "Fri Friday"},
      {u"hh:nn AMPM \"at\"", "01:04 PM at"},
      {u"c", "2024-02-09 13:04:05"},
  };
  for (const auto& [format, text] : cases) EXPECT_EQ(ToUtf8(FormatDateTime(format, value)), text);
}

TEST(Dates, TimeStampsKeepTheirFractions) {
  const std::tuple<uint32_t, const char16_t*, const char*> cases[] = {
      {123456789, u"ss.zzz", "05.123"}, {66036, u"zzzzzzz", "0066036"}, {7, u"zzz", "007"}, {7, u"z", "7"}};
  for (const auto& [fractions, format, text] : cases)
    EXPECT_EQ(ToUtf8(SQLTimeStampToStr(format, {2024, 2, 9, 13, 4, 5, fractions})), text);
  EXPECT_EQ(ToUtf8(Variant(TSQLTimeStamp{2024, 2, 9, 0, 0, 0, 5}).ToString()), "2024-02-09 00:00:00.005");
}

TEST(Dates, Texts) {
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"2024-02-09", "2024-02-09 00:00:00.000"},
      {u" 2024-2-9 1:02 PM ", "2024-02-09 13:02:00.000"},
      {u"2024-02-09 12:00:01.5 am", "2024-02-09 00:00:01.500"},
      {u"13:05", "1899-12-30 13:05:00.000"},
      {u"2024-02-30", ""},
      {u"2024-02-09 25:00", ""},
      {u"2024-02-09 x", ""},
      {u"", ""},
  };
  for (const auto& [text, expected] : cases) {
    const auto value = TryStrToDateTime(text);
    EXPECT_EQ(value ? ToUtf8(FormatDateTime(u"yyyy-mm-dd hh:nn:ss.zzz", *value)) : "", expected)
        << ToUtf8(text);
  }
  TFormatSettings settings;
  settings.ShortDateFormat = u"dd.mm.yyyy";
  settings.DateSeparator = u'.';
  EXPECT_EQ(TryStrToDate(u"09.02.24", settings), EncodeDate(2024, 2, 9));
}

TEST(Variants, Conversions) {
  static_assert(!std::is_constructible_v<Variant, char> && !std::is_constructible_v<Variant, char16_t>);
  EXPECT_EQ(Variant(7788LL), Variant(7788ULL));
  EXPECT_EQ(Variant().ToInt32(), 0);
  EXPECT_TRUE(Variant::Null().ToString().empty());
  EXPECT_THROW(Variant::Null().ToInt32(), EVariantError);
  EXPECT_EQ(Variant(2.5).ToInt32(), 2);
  EXPECT_EQ(Variant(u"3.5").ToInt32(), 4);
  EXPECT_EQ(Variant(StrToBcd(u"-2.51")).ToInt32(), -3);
  EXPECT_EQ(Variant(StrToCurr(u"2.5")).ToInt32(), 2);
  EXPECT_THROW(Variant(3e9).ToInt32(), EVariantError);
  EXPECT_THROW(Variant(u"abc").ToInt32(), EConvertError);
  EXPECT_THROW(Variant(-1).ToUInt64(), EVariantError);
  EXPECT_EQ(Variant(u"18446744073709551615").ToUInt64(), UINT64_MAX);
  EXPECT_EQ(Variant(UINT64_MAX).ToString(), u"18446744073709551615");
  EXPECT_EQ(Variant(u"2024-02-09").ToDate(), EncodeDate(2024, 2, 9));
  EXPECT_EQ(Variant(0.1f).ToString(), u"0.1");
  EXPECT_EQ(Variant(300).ChangeType(varInt64).Type(), varInt64);
  EXPECT_THROW(Variant(300).ChangeType(varByte), EVariantError);
}

TEST(Variants, Comparisons) {
  EXPECT_FALSE(Variant::Null() == Variant(0));
  EXPECT_TRUE(Variant::Null() == Variant::Null());
  EXPECT_TRUE(Variant(5) == Variant(5.0));
  EXPECT_TRUE(Variant(u"5") == Variant(5));
  EXPECT_TRUE(Variant(AnsiString("x")) == Variant(u"x"));
  EXPECT_FALSE(Variant(UINT64_MAX) == Variant(int64_t{-1}));
  EXPECT_EQ(Variant(StrToBcd(u"1.1")).Compare(Variant(1)), 1);
  EXPECT_TRUE(Variant(Bytes{1, 2}) == Variant(Bytes{1, 2}));
  EXPECT_FALSE(Variant(Bytes{1, 2}) == Variant(5));
}

}  // namespace
}  // namespace tervak

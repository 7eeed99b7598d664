#include "tervak/oratypes/interval.h"

#include <gtest/gtest.h>

namespace tervak {
namespace {

std::string Hex(std::span<const uint8_t> bytes) {
  std::string text;
  for (uint8_t byte : bytes) text += ToUtf8(IntToHex(byte, 2));
  return text;
}

template <class Interval>
std::string Parsed(StringView text, int scale = 6) {
  Interval value;
  try {
    value.Parse(text);
  } catch (const Exception& e) {
    return ToUtf8(e.Message()).substr(0, 9);
  }
  return ToUtf8(value.ToString(2, scale));
}

TEST(Interval, YearToMonth) {
  TOCIIntervalYM value;
  value.SetYearMonth(2, 6);
  EXPECT_EQ(Hex(value.Value()), "8000000242");
  EXPECT_EQ(ToUtf8(value.ToString(3)), "+002-06");
  value.SetYearMonth(-2, -6);
  EXPECT_EQ(Hex(value.Value()), "7FFFFFFE36");
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"  -1-6", "-01-06"}, {u"99-11", "+99-11"},  {u"100-0", "ORA-01873"}, {u"1-12", "ORA-01843"},
      {u"1", "ORA-01867"},   {u"1-x", "ORA-01867"}, {u"-0-1", "-00-01"},     {u"99999999999-0", "ORA-01873"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Parsed<TOCIIntervalYM>(text), expected);
}

TEST(Interval, DayToSecond) {
  TOCIIntervalDS value;
  value.SetDaySecond(1, 2, 3, 4, 500000000);
  EXPECT_EQ(Hex(value.Value()), "800000013E3F409DCD6500");
  EXPECT_EQ(ToUtf8(value.ToString(2, 3)), "+01 02:03:04.500");
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"1 02:03:04.5", "+01 02:03:04.500000"},
      {u"-0 00:00:01.123456789", "-00 00:00:01.123456"},
      {u"1 02:03:04", "ORA-01867"},
      {u"1 24:00:00.0", "ORA-01850"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Parsed<TOCIIntervalDS>(text), expected);
}

TEST(Interval, Check) {
  const std::tuple<int, int, uint32_t> years[] = {
      {100, 0, 0x10}, {-100, 0, 0x30}, {0, 12, 0x04}, {1, -1, 0x04}, {9, 9, 0}};
  for (const auto& [year, month, bits] : years) {
    TOCIIntervalYM value;
    value.SetYearMonth(year, month);
    EXPECT_EQ(value.Check(), bits);
  }
  const std::tuple<int, int, uint32_t> days[] = {{0, 25, 0x40}, {1, -1, 0x40}, {-1, -1, 0}, {100, 1, 0x01}};
  for (const auto& [day, hour, bits] : days) {
    TOCIIntervalDS value;
    value.SetDaySecond(day, hour, 0, 0, 0);
    EXPECT_EQ(value.Check(), bits);
  }
}

TEST(Interval, CompareAndValues) {
  TOCIIntervalDS a, b;
  a.SetDaySecond(-1, 0, 0, 0, 0);
  b.SetDaySecond(1, 0, 0, 0, 0);
  EXPECT_EQ(a.Compare(b), -1);
  EXPECT_THROW(a.Compare(TOCIIntervalYM()), Exception);
  EXPECT_THROW(a.SetValue(Bytes(5)), Exception);
  EXPECT_TRUE(a.IsNull());
  b.Assign(a);
  EXPECT_TRUE(b.IsNull());
}

}  // namespace
}  // namespace tervak

#include <gtest/gtest.h>

#include <random>

#include "tervak/oratypes/datetime_format.h"
#include "tervak/oratypes/time_zone_table.h"
#include "tervak/oratypes/zones.h"

namespace tervak {
namespace {

struct LocalOffset {
  explicit LocalOffset(int minutes) { SetLocalUtcOffset(minutes); }
  ~LocalOffset() { SetLocalUtcOffset(std::nullopt); }
};

std::string Hex(std::span<const uint8_t> bytes) {
  std::string text;
  for (uint8_t byte : bytes) text += ToUtf8(IntToHex(byte, 2));
  return text;
}

TOCIDateTime Value(StringView text, uint32_t type = dtypeTimestamp) {
  TOCIDateTime value(type);
  value.Parse(text,
              type == dtypeTimestampTZ ? u"SYYYY-MM-DD HH24:MI:SS.FF TZH:TZM" : u"SYYYY-MM-DD HH24:MI:SS.FF");
  return value;
}

template <class F>
std::string ErrorOf(F call) {
  try {
    call();
  } catch (const Exception& e) {
    return ToUtf8(e.Message()).substr(0, 9);
  }
  return "";
}

TEST(DateTime, Bytes) {
  TOCIDateTime value;
  value.Construct(2024, 2, 29, 12, 30, 45, 500000000);
  EXPECT_EQ(Hex(value.Value()), "787C021D0D1F2E1DCD6500");
  value.Construct(2024, 2, 29, 12, 30, 45, 0);
  EXPECT_EQ(Hex(value.Value()), "787C021D0D1F2E");
  value.Construct(-4712, 1, 1, 0, 0, 0, 0);
  EXPECT_EQ(Hex(value.Value()), "35580101010101");
  int year, month, day;
  value.GetDate(year, month, day);
  EXPECT_EQ(year, -4712);
}

TEST(DateTime, Zones) {
  const std::tuple<const char16_t*, const char*, const char*> cases[] = {
      {u"+05:30", "787C0101051F0100000000195A", "+05:30"},
      {u"-00:30", "787C01010B1F0100000000141E", "-00:30"},
      {u"+13:00",
       "787B0C1F1601010000000021"
       "3C",
       "+13:00"},
  };
  for (const auto& [zone, bytes, name] : cases) {
    TOCIDateTime value(dtypeTimestampTZ);
    value.Construct(2024, 1, 1, 10, 0, 0, 0, zone);
    EXPECT_EQ(Hex(value.Value()), bytes);
    EXPECT_EQ(ToUtf8(value.GetTimeZoneName()), name);
    EXPECT_EQ(ToUtf8(value.ToString(u"YYYY-MM-DD HH24:MI", 0)), "2024-01-01 10:00");
    EXPECT_EQ(value.Check(), 0u);
  }
  TOCIDateTime value(dtypeTimestampTZ);
  auto construct = [&](const char16_t* zone) {
    return ErrorOf([&] { value.Construct(2024, 1, 1, 10, 0, 0, 0, zone); });
  };
  EXPECT_EQ(construct(u"14:00"), "ORA-01874");
  EXPECT_EQ(construct(u"-13:00"), "ORA-01874");
  EXPECT_EQ(construct(u"05-30"), "ORA-01821");
}

TEST(DateTime, LocalTimeIsTheMachines) {
  LocalOffset offset(-210);
  TOCIDateTime value(dtypeTimestampLTZ);
  value.Construct(2024, 1, 1, 3, 0, 0, 0);
  EXPECT_EQ(Hex(value.Value()), "787C0101071F01");
  EXPECT_EQ(ToUtf8(value.ToString(u"YYYY-MM-DD HH24:MI TZR", 0)), "2024-01-01 03:00 -03:30");
  value.Parse(u"2024-01-01 03:00", u"YYYY-MM-DD HH24:MI");
  EXPECT_EQ(Hex(value.Value()), "787C0101071F01");
}

TEST(DateTime, Check) {
  const std::tuple<int, int, int, int, uint32_t> cases[] = {
      {2023, 2, 29, 0, 0x01}, {2024, 2, 29, 0, 0},   {1900, 2, 29, 0, 0x01}, {1500, 2, 29, 0, 0},
      {2024, 0, 15, 0, 0x0D}, {2024, 1, 0, 0, 0x03}, {0, 1, 1, 0, 0x2000},   {-4713, 1, 1, 0, 0x30},
      {2024, 1, 1, 24, 0x40}, {-4712, 2, 29, 0, 0},
  };
  for (const auto& [year, month, day, hour, bits] : cases) {
    TOCIDateTime value;
    value.Construct(year, month, day, hour, 0, 0, 0);
    EXPECT_EQ(value.Check(), bits) << year << "-" << month << "-" << day;
  }
  const uint8_t zone15[] = {120, 124, 1, 1, 1, 1, 1, 0, 0, 0, 0, 35, 60};
  TOCIDateTime value(dtypeTimestampTZ);
  value.SetValue(zone15);
  EXPECT_EQ(value.Check(), 0x4000u);
}

TEST(DateTime, Compare) {
  EXPECT_EQ(Value(u"2024-01-01 10:00:00.0").Compare(Value(u"2024-01-01 10:00:00.000000001")), -1);
  EXPECT_EQ(Value(u"2024-01-01 10:00:00.0 +01:00", dtypeTimestampTZ)
                .Compare(Value(u"2024-01-01 10:00:00.0 +02:00", dtypeTimestampTZ)),
            1);
  EXPECT_EQ(ErrorOf([] { Value(u"2024-01-01 10:00:00.0").Compare(TOCIDateTime()); }), "ORA-01870");
}

TEST(DateTimeFormat, ToString) {
  const TOCIDateTime value = Value(u"2024-03-05 14:07:09.123456789");
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"YYYY-MM-DD HH24:MI:SS.FF3", "2024-03-05 14:07:09.123"},
      {u"DD-MON-RR HH.MI.SSXFF AM", "05-MAR-24 02.07.09.123456 PM"},
      {u"FMDD/FMMM", "5/03"},
      {u"Month|", nullptr},
      {u"Month,", "March    ,"},
      {u"fmMonth Day", "March Tuesday"},
      {u"month mon dy DAY", "march     mar tue TUESDAY  "},
      {u"Q J D DDD W", "1 2460375 3 065 1"},
      {u"RM rm", "III iii"},
      {u"YYYY\"T\"HH24 a.m.", "2024T14 p.m."},
      {u"Y,YYY YYY YY Y SYYYY CC BC", "2,024 024 24 4  2024 21 AD"},
      {u"SSSSS", "50829"},
      {u"%", nullptr},
  };
  for (const auto& [format, text] : cases) {
    if (text)
      EXPECT_EQ(ToUtf8(value.ToString(format, 6)), text);
    else
      EXPECT_EQ(ErrorOf([&] { value.ToString(format, 6); }), "ORA-01821");
  }
  EXPECT_EQ(ToUtf8(Value(u"-0044-03-15 00:00:00.0").ToString(u"YYYY B.C. SYYYY", 0)), "0044 B.C. -0044");
}

TEST(DateTimeFormat, WeekOfYear) {
  const std::tuple<int, int, int, int> cases[] = {
      {2023, 1, 2, 1}, {2023, 1, 1, 1}, {2024, 12, 31, 1}, {2020, 12, 31, 53}};
  for (const auto& [year, month, day, week] : cases)
    EXPECT_EQ(WeekOfYearNumber(EncodeDate(year, month, day)), week) << year;
}

TEST(DateTimeFormat, Parse) {
  int year, month, day;
  DecodeDate(Today(), year, month, day);
  const String thisYear = Format(u"%.4d", year), thisMonth = Format(u"%.2d", month);
  const std::tuple<const char16_t*, const char16_t*, String> cases[] = {
      {u"05-MAR-2024", u"DD-MON-YYYY", u"2024-03-05 00:00:00"},
      {u"05 march 2024", u"DD MONTH YYYY", u"2024-03-05 00:00:00"},
      {u"Friday", u"DAY", u"ORA-01835"},
      {u"Tuesday, 5.III.2024", u"DAY, DD.RM.YYYY", u"2024-03-05 00:00:00"},
      {u"05-03-99", u"DD-MM-RR", u"1999-03-05 00:00:00"},
      {u"05-03-49", u"DD-MM-RR", u"2049-03-05 00:00:00"},
      {u"31-04-2024", u"DD-MM-YYYY", u"ORA-01839"},
      {u"29-02-1900", u"DD-MM-YYYY", u"ORA-01839"},
      {u"2024 060", u"YYYY DDD", u"2024-02-29 00:00:00"},
      {u"A.D. 2024-01", u"A.D. YYYY-MM", u"2024-01-01 00:00:00"},
      {u"2024-01-01 10:30 P.M.", u"YYYY-MM-DD HH:MI P.M.", u"2024-01-01 22:30:00"},
      {u"2024-01-01 12:30 am", u"YYYY-MM-DD HH12:MI AM", u"2024-01-01 00:30:00"},
      {u"2024-01-01 12:30 PM", u"YYYY-MM-DD HH12:MI AM", u"2024-01-01 12:30:00"},
      {u"05-03-2024", u"DD-MM-SYYYY", u"2024-03-05 00:00:00"},
      {u"x", u"DD", u"ORA-01858"},
      {u"2024", u"YYYY", u"2024-" + thisMonth + u"-01 00:00:00"},
      {u"2024", u"YYYY-MM", u"ORA-01858"},
      {u"03-05", u"MM-DD", thisYear + u"-03-05 00:00:00"},
      {u"2024-03-05 10:00", u"YYYY-MM-DD", u"ORA-01830"},
      {u"2024x", u"YYYY\"y\"", u"ORA-01861"},
      {u"10 AM", u"HH24 AM", u"ORA-01818"},
      {u"+01", u"TZH", u"ORA-01821"},
  };
  for (const auto& [text, format, expected] : cases) {
    TOCIDateTime value;
    const std::string error = ErrorOf([&] { value.Parse(text, format); });
    EXPECT_EQ(error.empty() ? ToUtf8(value.ToString(u"YYYY-MM-DD HH24:MI:SS", 0)) : error, ToUtf8(expected))
        << ToUtf8(text);
  }
  TOCIDateTime zoned(dtypeTimestampTZ);
  for (const char16_t* zone : {u" -05:00", u" +05:30", u" -00:30"}) {
    zoned.Parse(String(u"2024-01-01 12:00") + zone, u"YYYY-MM-DD HH24:MI TZH:TZM");
    EXPECT_EQ(ToUtf8(zoned.ToString(u"YYYY-MM-DD HH24:MI TZR", 0)),
              ToUtf8(String(u"2024-01-01 12:00") + zone));
  }
}

// What a format prints, it reads back.
TEST(DateTimeFormat, RoundTrip) {
  std::mt19937 random(3);
  const char16_t* formats[] = {
      u"SYYYY-MM-DD HH24:MI:SS.FF",
      u"DD-MON-YYYY AD HH12:MI:SSXFF9 AM",
      u"Day, DD MonthYYYY a.d. HH.MI.SS.FF P.M.",
      u"\"on\" DDD/YYYY BC, fmHH24:MI:SSfm.FF",
      u"YYYY B.C. RM DD HH24MISSFF",
  };
  for (int i = 0; i < 5000; ++i) {
    TOCIDateTime value, back;
    int year = static_cast<int>(random() % 14000) - 4700;
    if (year == 0) year = 1;
    value.Construct(year, 1 + static_cast<int>(random() % 12), 1 + static_cast<int>(random() % 28),
                    static_cast<int>(random() % 24), static_cast<int>(random() % 60),
                    static_cast<int>(random() % 60), random() % 1000000000);
    for (const char16_t* format : formats) {
      const String text = value.ToString(format, 9);
      ASSERT_EQ(ErrorOf([&] { back.Parse(text, format); }), "") << ToUtf8(text);
      ASSERT_EQ(Hex(back.Value()), Hex(value.Value())) << ToUtf8(text) << " by " << ToUtf8(format);
    }
  }
}

Bytes Utc(int year, int month, int day, int hour, int minute, uint8_t zone1, uint8_t zone2) {
  Bytes value(13);
  EncodeDateTime(value, {year, month, day, hour, minute});
  value[11] = zone1, value[12] = zone2;
  return value;
}

TEST(Zones, RegionOffsets) {
  const std::tuple<const char*, int, int, int, int> cases[] = {
      {"America/New_York", 100, 2024, 7, -240},
      {"America/New_York", 100, 2024, 1, -300},
      {"America/New_York", 100, 2060, 7, -300},
      {"America/New_York", 100, 1700, 1, -296},
      {"Asia/Kolkata", 772, 2024, 1, 330},
      {"Asia/Kathmandu", 797, 2024, 1, 345},
      {"UTC", 5121, 2024, 1, 0},
      {"Africa/Algiers", 30, 2024, 1, 60},
  };
  for (const auto& [name, id, year, month, offset] : cases) {
    const uint8_t zone1 = static_cast<uint8_t>(0x80 | id >> 6), zone2 = static_cast<uint8_t>(id << 2);
    const int region = FindTimeZone(zone1, zone2);
    ASSERT_GE(region, 0) << name;
    EXPECT_STREQ(ZoneRegions[region].Name, name);
    EXPECT_EQ(GetRegionOffset(Utc(year, month, 1, 12, 0, zone1, zone2), region), offset) << name << year;
  }
  EXPECT_EQ(FindTimeZone(0xFF, 0xFC), -1);
  // The change itself: 2024-03-10 07:00 UTC.
  const int newYork = FindTimeZone(0x81, 0x90);
  EXPECT_EQ(GetRegionOffset(Utc(2024, 3, 10, 6, 59, 0, 0), newYork), -300);
  EXPECT_EQ(GetRegionOffset(Utc(2024, 3, 10, 7, 0, 0, 0), newYork), -240);
}

TEST(Zones, ValuesInLocalFormAreTheSameInstant) {
  const struct {
    Bytes Value;
    const char *Shown, *AsTimeStamp;
  } cases[] = {
      {Utc(2024, 1, 1, 4, 30, 25, 90), "2024-01-01 10:00 +05:30", "787C01010B010100000000"},
      {Utc(2024, 1, 1, 10, 0, 25 | 0x40, 90), "2024-01-01 10:00 +05:30", "787C01010B010100000000"},
      {Utc(2024, 1, 1, 22, 0, 16 | 0x40, 30), "2024-01-01 22:00 -04:30", "787C010117010100000000"},
      {Utc(2024, 7, 1, 12, 0, 0x81, 0x90), "2024-07-01 08:00 -04:00", "787C070109010100000000"},  // New York
      {Utc(2024, 7, 1, 8, 0, 0x81, 0x93), "2024-07-01 08:00 -04:00", "787C070109010100000000"},
      {Utc(2024, 3, 10, 3, 0, 0x81, 0x93), "2024-03-10 03:00 -04:00", "787C030A04010100000000"},
  };
  for (const auto& c : cases) {
    TOCIDateTime value(dtypeTimestampTZ);
    value.SetValue(c.Value);
    EXPECT_EQ(ToUtf8(value.ToString(u"YYYY-MM-DD HH24:MI TZH:TZM", 0)), c.Shown);
    EXPECT_EQ(Hex(ConvertTZToTimeStamp(c.Value)), c.AsTimeStamp);
  }
}

// Whatever a server sends, reading stays inside the bytes; an error is an Exception.
TEST(DateTime, HostileBytes) {
  std::mt19937 random(4);
  for (int i = 0; i < 100000; ++i) {
    Bytes bytes(random() % 15);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
    for (uint32_t type : {dtypeTimestamp, dtypeTimestampTZ}) {
      try {
        TOCIDateTime value(type);
        value.SetValue(bytes);
        value.Check();
        value.ToString(u"YYYY-MM-DD HH24:MI:SS.FF DAY MONTH RM Q W J TZR", 9);
      } catch (const Exception&) {
      }
    }
    for (auto convert : {ConvertTZToTimeStamp, ConvertTZToUtcForm}) {
      try {
        convert(bytes);
      } catch (const Exception&) {
      }
    }
  }
}

}  // namespace
}  // namespace tervak

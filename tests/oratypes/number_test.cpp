#include "tervak/oratypes/number.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace tervak {
namespace {

String Hex(std::span<const uint8_t> bytes) {
  String text;
  for (uint8_t byte : bytes) text += (text.empty() ? u"" : u" ") + IntToHex(byte, 2);
  return text;
}
std::string Bytes8(const TOCINumberValue& value) { return ToUtf8(Hex(value.Bytes())); }
std::string Text(const TOCINumberValue& value) { return ToUtf8(TOCINumber::ToString(value.Bytes())); }

TEST(Number, Integers) {
  const std::pair<int64_t, const char*> cases[] = {
      {0, "80"},
      {1, "C1 02"},
      {10, "C1 0B"},
      {100, "C2 02"},
      {123, "C2 02 18"},
      {-1, "3E 64 66"},
      {-100, "3D 64 66"},
      {-123, "3D 64 4E 66"},
      {INT64_MAX, "CA 0A 17 22 49 04 45 37 4E 3B 08"},
      {INT64_MIN, "35 5C 4F 44 1D 62 21 2F 18 2B 5D 66"},
  };
  for (const auto& [number, bytes] : cases) {
    const TOCINumberValue value = TOCINumber::FromInt(number);
    EXPECT_EQ(Bytes8(value), bytes);
    EXPECT_EQ(TOCINumber::ToInt(value.Bytes()), number);
    EXPECT_EQ(Text(value), std::to_string(number));
  }
}

TEST(Number, IntegersAreCutAndBounded) {
  const std::tuple<const char16_t*, int64_t, bool> cases[] = {
      {u"12.99", 12, true},
      {u"-12.99", -12, true},
      {u".99", 0, true},
      {u"9223372036854775807.5", INT64_MAX, true},
      {u"9223372036854775808", INT64_MAX, false},
      {u"-9223372036854775809", INT64_MIN, false},
      {u"1000000000000000000000000000000", INT64_MAX, false},
  };
  for (const auto& [text, expected, fits] : cases) {
    int64_t value;
    EXPECT_EQ(TOCINumber::TryToInt(TOCINumber::Parse(text).Bytes(), value), fits) << ToUtf8(text);
    EXPECT_EQ(value, expected) << ToUtf8(text);
  }
}

TEST(Number, Reals) {
  const std::pair<double, const char*> cases[] = {
      {0.1 + 0.2, "C0 1F"},
      {0.7999999999999999, "C0 51"},
      {1e-130, "80 02"},
      {1.0 / 3, "C0 22 22 22 22 22 22 22 22"},
      {1.0000000000000002, "C1 02"},
      {1e28, "CF 02"},
      {0.01, "C0 02"},
      {-0.5, "3F 33 66"},
      {INFINITY, "FF 65"},
      {-INFINITY, "00"},
      {1e-140, "80"},
  };
  for (const auto& [number, bytes] : cases) EXPECT_EQ(Bytes8(TOCINumber::FromReal(number)), bytes);
  EXPECT_THROW(TOCINumber::FromReal(1e126), ERangeError);
  EXPECT_THROW(TOCINumber::FromReal(NAN), ERangeError);
  for (double number :
       {0.1, -12.5, 1e100, 1e-100, 123456789012345.0, 5e-7, 99999.99, 1e125, -1.2345e-125, 1.7e45})
    EXPECT_EQ(TOCINumber::ToReal(TOCINumber::FromReal(number).Bytes()), number);
  for (const char16_t* number :
       {u"-5404324661.3672566393308763", u"9876543210123456", u"99.99999999999999999999999999999",
        u"12345678901234567890123456789012345678"})
    EXPECT_EQ(TOCINumber::ToReal(TOCINumber::Parse(number).Bytes()), StrToFloat(number)) << ToUtf8(number);
}

TEST(Number, Texts) {
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"", "0"},
      {u"  -12.50 ", "-12.5"},
      {u"-0.000", "0"},
      {u"+00100", "100"},
      {u"0.5", ".5"},
      {u"-0.05", "-.05"},
      {u"1234567890123456789012345678901234567890", "1234567890123456789012345678901234567890"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Text(TOCINumber::Parse(text)), expected);
  for (const char16_t* bad :
       {u"abc", u"12abc", u"1.2.3", u"0.0.5", u"1E5", u"$5", u"- 12", u"1 2", u"-", u"."})
    EXPECT_THROW(TOCINumber::Parse(bad), EConvertError) << ToUtf8(bad);
  EXPECT_THROW(TOCINumber::Parse(String(41, u'1')), EConvertError);
  EXPECT_THROW(TOCINumber::Parse(u'1' + String(126, u'0')), EConvertError);
}

// Values of every size keep their digits on every road, and their bytes order as they do.
TEST(Number, RandomValuesSurviveAndOrder) {
  std::mt19937 random(1);
  std::vector<TOCINumberValue> values;
  for (int i = 0; i < 20000; ++i) {
    String digits;
    for (unsigned n = 1 + random() % 39; n > 0; --n) digits += static_cast<char16_t>(u'0' + random() % 10);
    if (digits.front() == u'0') digits.front() = u'7';
    if (digits.back() == u'0') digits.back() = u'3';
    const int zeros = static_cast<int>(random() % 80);
    String text;
    switch (random() % 3) {
      case 0:
        text = digits + String(static_cast<size_t>(zeros), u'0');
        break;
      case 1:
        text = u"." + String(static_cast<size_t>(zeros), u'0') + digits;
        break;
      default:
        text = digits.substr(0, digits.size() / 2) + u"." + digits.substr(digits.size() / 2);
    }
    if (random() % 2) text.insert(0, 1, u'-');
    const TOCINumberValue value = TOCINumber::Parse(text);
    ASSERT_EQ(ToUtf8(text), Text(value));
    values.push_back(value);
    if (zeros < 24) {
      const TBcd bcd = TOCINumber::ToBCD(value.Bytes());
      ASSERT_EQ(Bytes8(TOCINumber::FromBCD(bcd)), Bytes8(value)) << ToUtf8(text);
    }
    if (i > 0) {
      const TOCINumberValue& before = values[values.size() - 2];
      const double a = TOCINumber::ToReal(before.Bytes()), b = TOCINumber::ToReal(value.Bytes());
      if (std::fabs(a - b) > 1e-9 * std::fabs(a)) {
        ASSERT_EQ(TOCINumber::Compare(before.Bytes(), value.Bytes()), a < b ? -1 : 1);
      }
    }
  }
  const TOCINumberValue ordered[] = {TOCINumber::FromReal(-INFINITY), TOCINumber::Parse(u"-5.1"),
                                     TOCINumber::FromInt(-5),         TOCINumber::FromInt(0),
                                     TOCINumber::FromInt(5),          TOCINumber::Parse(u"5.1"),
                                     TOCINumber::FromReal(INFINITY)};
  for (size_t i = 0; i < std::size(ordered); ++i)
    for (size_t j = 0; j < std::size(ordered); ++j)
      EXPECT_EQ(TOCINumber::Compare(ordered[i].Bytes(), ordered[j].Bytes()), i < j ? -1 : i > j);
}

TEST(Number, Decimals) {
  const std::tuple<const char16_t*, int, int> cases[] = {{u"0.05", 2, 2}, {u"500", 3, 0}, {u"12.5", 3, 1}};
  for (const auto& [text, precision, scale] : cases) {
    const TBcd bcd = TOCINumber::ToBCD(TOCINumber::Parse(text).Bytes());
    EXPECT_EQ(bcd.Precision, precision);
    EXPECT_EQ(bcd.Scale(), scale);
  }
  EXPECT_THROW(TOCINumber::ToBCD(TOCINumber::Parse(u"." + String(69, u'0') + u"1").Bytes()), Exception);
  // More digits than a NUMBER holds are cut, and stay inside its 21 bytes.
  EXPECT_EQ(Text(TOCINumber::FromBCD(StrToBcd(String(64, u'9')))),
            std::string(40, '9') + std::string(24, '0'));
}

// Whatever a server sends, reading stays inside the bytes and the text inside its buffer.
TEST(Number, HostileBytes) {
  std::mt19937 random(2);
  for (int i = 0; i < 100000; ++i) {
    std::vector<uint8_t> bytes(random() % 30);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
    char16_t text[TOCINumber::MaxTextLength];
    ASSERT_LE(TOCINumber::ToText(bytes, text), TOCINumber::MaxTextLength);
    int64_t whole;
    TOCINumber::TryToInt(bytes, whole);
    TOCINumber::ToReal(bytes);
    try {
      TOCINumber::ToBCD(bytes);
    } catch (const Exception&) {
    }
  }
}

}  // namespace
}  // namespace tervak

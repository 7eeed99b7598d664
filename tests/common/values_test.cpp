// The small helpers for values: decimals, offsets, hexadecimal text, hashes, compression.
#include <gtest/gtest.h>

#include "tervak/common/compress.h"
#include "tervak/common/decimals.h"
#include "tervak/common/guid.h"
#include "tervak/common/memory.h"
#include "tervak/common/variant_equal.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/timestamp_offset.h"

namespace tervak {
namespace {

TEST(Decimals, DigitsAndScale) {
  const struct {
    const char16_t* Text;
    int Digits, Scale;
  } cases[] = {{u"1200", 2, 0}, {u"12.340", 4, 2}, {u"0.100", 1, 1}, {u"0", 0, 0}, {u"-1.5", 2, 1}};
  for (const auto& c : cases) {
    const TBcd value = StrToBcd(c.Text);
    EXPECT_EQ(GetBcdSignificantDigits(value), c.Digits) << ToUtf8(c.Text);
    EXPECT_EQ(GetBcdScale(value), c.Scale) << ToUtf8(c.Text);
    EXPECT_EQ(IsBcdInteger(value), c.Scale == 0) << ToUtf8(c.Text);
  }
  TBcd dest;
  EXPECT_TRUE(NormalizeBcd(StrToBcd(u"-123.45"), dest, 6, 3));
  EXPECT_EQ(BcdToStr(dest), u"-123.45");
  EXPECT_EQ(dest.Scale(), 3);
  EXPECT_FALSE(NormalizeBcd(StrToBcd(u"123.45"), dest, 4, 1));
  EXPECT_EQ(BcdToStr(dest), u"123.4");
  EXPECT_FALSE(NormalizeBcd(StrToBcd(u"123.45"), dest, 4, 2));
  EXPECT_EQ(BcdToStr(dest), u"23.45");
  EXPECT_FALSE(NormalizeBcd(StrToBcd(u"1"), dest, 65, 0));
  EXPECT_EQ(BcdToStr(dest), u"23.45");
}

TEST(TimeStampOffset, ParsesAndConvertsToUtc) {
  const struct {
    const char16_t* Text;
    int Hour, Minute;  // of the offset
    const char16_t* Utc;
  } cases[] = {
      {u"2021-01-01 01:00:00 +02:00", 2, 0, u"2020-12-31 23:00"},
      {u"2021-12-31 23:30:00 -01:00", -1, 0, u"2022-01-01 00:30"},
      {u"2021-03-04 05:06:07 -05:30", -5, 30, u"2021-03-04 10:36"},
      {u"2021-03-04 05:06:07 +00:30", 0, 30, u"2021-03-04 04:36"},
      {u"2021-03-04 05:06:07 -00:30", 0, -30, u"2021-03-04 05:36"},
      {u"2021-03-04 05:06:07", 0, 0, u"2021-03-04 05:06"},
      {u"2021-03-04 -08:00", -8, 0, u"2021-03-04 08:00"},
      {u"2021-03-04 05:06:07 PM +02:00", 2, 0, u"2021-03-04 15:06"},
  };
  for (const auto& c : cases) {
    const auto value = StrToSQLTimeStampOffset(c.Text, 3);
    EXPECT_EQ(value.TimeZoneHour, c.Hour) << ToUtf8(c.Text);
    EXPECT_EQ(value.TimeZoneMinute, c.Minute) << ToUtf8(c.Text);
    const auto utc = SQLTimeStampOffsetToUTC(value);
    EXPECT_EQ(SQLTimeStampToStr(u"yyyy-mm-dd hh:nn", utc), c.Utc) << ToUtf8(c.Text);
  }
  EXPECT_EQ(CompareSQLTimeStampOffset(StrToSQLTimeStampOffset(u"2021-01-01 01:00:00 +02:00", 3),
                                      StrToSQLTimeStampOffset(u"2020-12-31 18:00:00 -05:00", 3)),
            0);
  EXPECT_THROW(StrToSQLTimeStampOffset(u"2021-01-01 01:00:00 +15:00", 3), EConvertError);
  EXPECT_EQ(ParseTimeFractions(u"2021-01-01 01:02:03.12", FormatSettings, 6), 120000u);
  // Less than a millisecond is none, not so many of them.
  EXPECT_EQ(StrToSQLTimeStampOffset(u"2021-01-01 01:02:03.0001234 +02:00", 3).Fractions, 0u);
  EXPECT_EQ(Variant(StrToSQLTimeStampOffset(u"2021-03-04 05:06:07 -00:30", 3)).ToString(),
            u"2021-03-04 05:06:07 -00:30");
}

TEST(Helpers, HexGuidHashAndEquality) {
  EXPECT_EQ(BinToHex(Bytes{0x0A, 0xFF}), u"0AFF");
  EXPECT_EQ(HexToBin(u"0aFf"), (Bytes{0x0A, 0xFF}));
  EXPECT_EQ(HexToBin(u"1G"), Bytes{0x10});
  EXPECT_EQ(HexToBin(u"1g"), Bytes{});

  const String guid = u"{01234567-89AB-CDEF-0123-456789ABCDEF}";
  EXPECT_EQ(GuidToString(TryStrToGuid(guid).value()), guid);
  EXPECT_FALSE(TryStrToGuid(guid.substr(1)));
  EXPECT_FALSE(TryStrToGuid(u"{01234567-89AB-CDEF-0123-456789ABCDEG}"));

  // The published value of this text; its start value there adds the length once, here four times.
  const AnsiString text = "Four score and seven years ago";
  EXPECT_EQ(Lookup3Hash(text.data(), text.size(), 0u - 3 * 30), 0x17770551u);
  EXPECT_EQ(Lookup3Hash(nullptr, 0, 0), 0xDEADBEEFu);

  EXPECT_TRUE(VarEqual(u"a", AnsiString("a")));
  EXPECT_TRUE(VarEqual(Variant::Null(), Variant::Null()));
  EXPECT_FALSE(VarEqual(u"", Variant::Null()));
  EXPECT_FALSE(VarEqual(u"", 0));
  EXPECT_FALSE(VarEqual(Bytes{1, 2}, Bytes{1}));
  EXPECT_TRUE(VarEqual(1, 1.0));
}

TEST(Compress, RoundTripsAndChecksTheRoom) {
  const Bytes source(10000, 'x');
  Bytes packed(1000), unpacked(20000);
  const size_t size = ZCompressBuffer(packed.data(), packed.size(), source.data(), source.size());
  EXPECT_EQ(ZUncompressBuffer(unpacked.data(), unpacked.size(), packed.data(), size), source.size());
  EXPECT_TRUE(std::equal(source.begin(), source.end(), unpacked.begin()));
  EXPECT_THROW(ZCompressBuffer(packed.data(), 4, source.data(), source.size()), EZLibError);
  EXPECT_THROW(ZUncompressBuffer(unpacked.data(), 100, packed.data(), size), EZDecompressionError);
  packed[5] ^= 0xFF;
  EXPECT_THROW(ZUncompressBuffer(unpacked.data(), unpacked.size(), packed.data(), size), EZLibError);
}

}  // namespace
}  // namespace tervak

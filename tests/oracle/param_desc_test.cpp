// Values of parameters on their way to the server and back.
#include "oracle_fixture.h"
#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_time.h"

namespace tervak {
namespace {

class OraParamDesc : public TOracleTest {};

TEST_F(OraParamDesc, EveryTypeComesBackFromABlock) {
  TSQLTimeStamp stamp{2024, 2, 29, 13, 45, 59, 125};
  const struct {
    TDataTypeCode Type;
    Variant Value;
    std::string Expected;
  } cases[] = {
      {dtString, AnsiString("Größe€"), "Größe€"},
      {dtWideString, u"Größe€\U0001F600", "Größe€\U0001F600"},
      {dtInt16, -12, "-12"},
      {dtInt32, u"123456", "123456"},
      {dtInt64, int64_t{1} << 60, "1152921504606846976"},
      {dtUInt64, ~uint64_t{0}, "18446744073709551615"},
      {dtFloat, 12.5, "12.5"},
      {dtBCD, Currency{123456}, "12.3456"},
      {dtFMTBCD, u"12345678901234567890.12345", "12345678901234567890.12345"},
      {dtNumber, u"1e-30", "0.000000000000000000000000000001"},
      {dtDateTime, Variant::Date(EncodeDate(2024, 2, 29) + 0.5), "2024-02-29 12:00:00"},
      {dtSQLTimeStamp, stamp, ""},
      {dtTimeStampTZ, stamp, "2024-02-29 13:45:59"},
      {dtIntervalYM, u"+02-06", "+02-06"},
      {dtIntervalDS, u"1 02:03:04.5", "+01 02:03:04.500000"},
      {dtVarBytes, Bytes{0, 255}, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Type);
    auto command = NewCommand(u"begin :r := :v; end;");
    TParamDesc &result = command->Params[0], &value = command->Params[1];
    for (TParamDesc* param : {&result, &value}) {
      param->SetDataType(c.Type);
      param->SetSize(100);
    }
    result.SetParamType(pdOutput);
    value.SetParamType(pdInput);
    value.SetValue(c.Value);
    EXPECT_FALSE(value.GetNull());
    command->Prepare();
    command->Execute();
    ASSERT_FALSE(result.GetNull());
    if (c.Expected.empty())
      EXPECT_EQ(result.GetValue(), c.Value);
    else
      EXPECT_EQ(ToUtf8(result.GetValue().ToString()), c.Expected);
    value.SetNull(true);
    command->Execute();
    EXPECT_TRUE(result.GetNull());
    EXPECT_TRUE(result.GetValue().IsNull());
  }
}

TEST_F(OraParamDesc, ALongerTextKeepsTheOtherRowsOfABatch) {
  Run(u"create table batch (id number(4), v varchar2(100))");
  auto command = NewCommand(u"insert into batch values (:id, :v)");
  TParamDesc &id = command->Params[0], &text = command->Params[1];
  Variant::Array ids{1, 2, 3, 4};
  id.SetValue(Variant(ids));
  text.SetDataType(dtWideString);
  text.SetSize(2);
  text.SetArraySize(4);
  text.SetItemValue(0, u"ab");
  text.SetItemValue(1, u"longer than two");
  text.SetItemValue(3, u"");
  EXPECT_EQ(text.GetItemValue(0), Variant(u"ab"));
  command->ExecuteBatch(4);
  EXPECT_EQ(Select(u"select count(*) into :r from batch where v in ('ab', 'longer than two')"), u"2");
  EXPECT_EQ(Select(u"select count(*) into :r from batch where v is null"), u"2");
  Run(u"drop table batch");

  try {
    text.SetItemValue(2, String(40000, u'x'));
    FAIL();
  } catch (const Exception& e) {
    EXPECT_EQ(e.Message(), u"Parameter 'v': value  is too long");
  }
  EXPECT_EQ(text.GetItemValue(1), Variant(u"longer than two"));
}

TEST_F(OraParamDesc, AValueThatDoesNotFitRaisesWhateverTheSize) {
  const struct {
    TDataTypeCode Type;
    size_t Longest;
  } cases[] = {{dtString, 65534}, {dtWideString, 32767}, {dtVarBytes, 65534}};
  for (const auto& c : cases)
    for (const int size : {10, 131072}) {
      Made<TOraParamDesc> param;
      param.SetDataType(c.Type);
      param.SetSize(size);
      const auto set = [&](size_t length) { param.SetItemValue(0, AnsiString(length, 'x')); };
      set(c.Longest);
      EXPECT_EQ(param.GetItemValue(0).ToBytes().size(), c.Longest) << c.Type;
      EXPECT_THROW(set(c.Longest + 1), Exception) << c.Type;
      EXPECT_THROW(set(70000), Exception) << c.Type;
    }
}

TEST(OraParamValues, RefusedValuesLeaveTheOldOne) {
  const struct {
    TDataTypeCode Type;
    Variant Good, Bad;
  } cases[] = {{dtInt32, 5, u"five"},
               {dtInt8, 5, 300},
               {dtInt32, 5, 2.5},
               {dtUInt64, uint64_t{5}, StrToBcd(u"18446744073709551614.5")},
               {dtInt64, int64_t{5}, Variant(true)},
               {dtFloat, 5.5, u"x"},
               {dtNumber, u"5", u"5x"},
               {dtDateTime, Variant::Date(5), u"yesterday"},
               {dtIntervalYM, u"+01-02", u"+01-13"},
               {dtBoolean, true, u"true"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Type);
    Made<TOraParamDesc> param;
    param.SetDataType(c.Type);
    param.SetValue(c.Good);
    const Variant before = param.GetValue();
    EXPECT_THROW(param.SetValue(c.Bad), Exception);
    EXPECT_EQ(param.GetValue(), before);
  }
}

TEST(OraNumber, TakesAndGivesEveryDigit) {
  const struct {
    const char16_t *Text, *Expected;
  } cases[] = {{u"-1.5E-3", u"-0.0015"},  {u"1e5", u"100000"}, {u"12.5e1", u"125"},
               {u"-1,234.5", u"-1234.5"}, {u"~", u"~"},        {u"-~", u"-~"},
               {u".5", u"0.5"},           {u"", u""},          {u"1.5e-1", u"0.15"}};
  for (const auto& c : cases) {
    Made<TOraNumber> number;
    number.SetAsString(c.Text);
    EXPECT_EQ(ToUtf8(number.GetAsString()), ToUtf8(c.Expected));
    EXPECT_EQ(number.GetIsNull(), !*c.Text);
  }
}

TEST(OraTime, TimeStampsInNanosecondsHaveAllOfTheFraction) {
  Made<TOraTimeStamp> time(dtTimeStampTZ);
  EXPECT_EQ(time.GetAsTimeStamp(), TSQLTimeStamp());
  time.SetAsString(u"");
  time.Value().Construct(2024, 2, 29, 13, 45, 59, 123456789, u"+05:30");
  EXPECT_EQ(time.GetTimeZone(), u"+05:30");
  const TSQLTimeStamp stamp = time.GetAsTimeStamp();
  EXPECT_EQ(stamp.Fractions, 123456789u);
  EXPECT_EQ(time.GetAsSQLTimeStamp().Fractions, 123u);
  Made<TOraTimeStamp> other(dtTimeStamp);
  other.SetAsTimeStamp(stamp);
  EXPECT_EQ(other.GetAsTimeStamp(), stamp);
}

TEST(OraTime, ZonesAndYearsKeepTheirSigns) {
  Made<TOraTimeStamp> time(dtTimeStampTZ);
  const std::tuple<int16_t, int16_t, int16_t> cases[] = {
      {2024, 5, 30}, {2024, -3, 30}, {2024, 0, -30}, {2024, 0, 0}, {-44, -3, 30}};
  for (const auto& [year, zoneHour, zoneMinute] : cases) {
    const TSQLTimeStampOffset value{year, 1, 1, 0, 15, 0, 5, zoneHour, zoneMinute};
    time.SetAsSQLTimeStampOffset(value);
    EXPECT_EQ(time.GetAsSQLTimeStampOffset(), value) << year << " " << zoneHour;
    const String text = time.GetAsString();
    time.SetAsString(text);
    EXPECT_EQ(time.GetAsString(), text);
  }
}

}  // namespace
}  // namespace tervak

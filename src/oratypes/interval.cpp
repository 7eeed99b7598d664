#include "tervak/oratypes/interval.h"

#include <algorithm>
#include <cstdlib>

namespace tervak {
namespace {

[[noreturn]] void NotComparable() {
  throw Exception(u"ORA-01870 the intervals or datetimes are not mutually comparable");
}
[[noreturn]] void Invalid() { throw Exception(u"ORA-01867: the interval is invalid"); }

void PutInt(uint8_t* p, int value) {
  const uint32_t biased = static_cast<uint32_t>(value) + 0x80000000u;
  for (int i = 0; i < 4; ++i) p[i] = static_cast<uint8_t>(biased >> (24 - 8 * i));
}
int GetInt(const uint8_t* p) {
  const uint32_t biased = uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
  return static_cast<int>(biased - 0x80000000u);
}
int GetSmall(uint8_t byte) { return byte - 60; }
uint8_t PutSmall(int value) {
  if (value < -60 || value > UINT8_MAX - 60) Invalid();
  return static_cast<uint8_t>(value + 60);
}

int Limit(int precision) {  // the largest number of so many digits
  int limit = 9;
  for (int i = std::min(precision, 9); i > 1; --i) limit = limit * 10 + 9;
  return limit;
}
int Digits(int precision) { return std::clamp(precision, 1, 9); }

int Sign(int value) { return (value > 0) - (value < 0); }

class Reader {
 public:
  explicit Reader(StringView text) : FText(text) {
    Blanks();
    Negative = FAt < FText.size() && FText[FAt] == u'-';
    if (Negative || (FAt < FText.size() && FText[FAt] == u'+')) ++FAt;
  }

  // The digits up to the delimiter, or to the end of the text without one.
  StringView Field(char16_t delimiter = 0) {
    Blanks();
    const size_t end = delimiter ? FText.find(delimiter, FAt) : FText.size();
    if (end == StringView::npos) Invalid();
    StringView field = FText.substr(FAt, end - FAt);
    FAt = end + (delimiter != 0);
    while (!field.empty() && field.back() <= u' ') field.remove_suffix(1);
    if (field.empty() || field.find_first_not_of(u"0123456789") != StringView::npos) Invalid();
    return field;
  }

  int Number(char16_t delimiter, int max, const char16_t* message) {
    int64_t value = 0;
    for (char16_t c : Field(delimiter)) value = std::min<int64_t>(value * 10 + (c - u'0'), INT32_MAX);
    if (value > max) throw Exception(message);
    return static_cast<int>(Negative ? -value : value);
  }

  int Fraction() {
    const StringView field = Field();
    int value = 0;
    for (size_t i = 0; i < 9; ++i) value = value * 10 + (i < field.size() ? field[i] - u'0' : 0);
    return Negative ? -value : value;
  }

  bool Negative;

 private:
  void Blanks() {
    while (FAt < FText.size() && FText[FAt] == u' ') ++FAt;
  }
  StringView FText;
  size_t FAt = 0;
};

class Writer {
 public:
  void Add(int value, int digits, const char16_t* suffix) {
    CheckSign(value);
    FText += Format(u"%." + IntToStr(digits) + u"d", std::abs(int64_t{value})) + suffix;
  }
  void AddFraction(int value, int digits) {
    CheckSign(value);
    FText += Format(u"%.9d", std::abs(int64_t{value})).substr(0, static_cast<size_t>(digits));
  }
  String Text() const { return (FSign < 0 ? u"-" : u"+") + FText; }

 private:
  void CheckSign(int value) {
    if (FSign == 0) FSign = Sign(value);
    Assert(FSign * Sign(value) >= 0, "Fields of an interval with different signs");
  }
  String FText;
  int FSign = 0;
};

constexpr auto kLeadTooSmall = u"ORA-01873: the leading pricision of interval is too small";

}  // namespace

void TOCIInterval::SetValue(std::span<const uint8_t> value) {
  FNull = value.empty();
  if (FNull) return;
  if (value.size() != Size()) {
    FNull = true;
    Invalid();
  }
  std::copy(value.begin(), value.end(), FValue.begin());
}

void TOCIInterval::Assign(const TOCIInterval& other) {
  if (Size() != other.Size()) NotComparable();
  FValue = other.FValue, FNull = other.FNull;
  LeadPrecision = other.LeadPrecision, FracPrecision = other.FracPrecision;
}

int TOCIInterval::Compare(const TOCIInterval& other) const {
  if (Size() != other.Size() || FNull || other.FNull) NotComparable();
  const auto order = FValue <=> other.FValue;
  return order < 0 ? -1 : order > 0;
}

void TOCIIntervalYM::SetYearMonth(int year, int month) {
  const uint8_t months = PutSmall(month);
  FValue.fill(0);
  PutInt(FValue.data(), year);
  FValue[4] = months;
  FNull = false;
}

void TOCIIntervalYM::GetYearMonth(int& year, int& month) const {
  year = FNull ? 0 : GetInt(FValue.data());
  month = FNull ? 0 : GetSmall(FValue[4]);
}

uint32_t TOCIIntervalYM::Check() const {
  int year, month;
  GetYearMonth(year, month);
  const int limit = Limit(LeadPrecision);
  uint32_t bad = 0;
  if (year > limit || year < -limit) bad |= 0x10;
  if (year < -limit) bad |= 0x20;
  if (Sign(year) * Sign(month) < 0 || std::abs(month) > 11) bad |= 0x04;
  return bad;
}

void TOCIIntervalYM::Parse(StringView text) {
  Reader reader(text);
  const int year = reader.Number(u'-', Limit(LeadPrecision), kLeadTooSmall);
  const int month = reader.Number(0, 11, u"ORA-01843: not a valid month");
  SetYearMonth(year, month);
}

String TOCIIntervalYM::ToString(int precision, int) const {
  if (FNull) return {};
  int year, month;
  GetYearMonth(year, month);
  Writer writer;
  writer.Add(year, Digits(precision), u"-");
  writer.Add(month, 2, u"");
  return writer.Text();
}

void TOCIIntervalDS::SetDaySecond(int day, int hour, int minute, int second, int nanoseconds) {
  const uint8_t time[] = {PutSmall(hour), PutSmall(minute), PutSmall(second)};
  PutInt(FValue.data(), day);
  std::copy(std::begin(time), std::end(time), FValue.begin() + 4);
  PutInt(FValue.data() + 7, nanoseconds);
  FNull = false;
}

void TOCIIntervalDS::GetDaySecond(int& day, int& hour, int& minute, int& second, int& nanoseconds) const {
  day = hour = minute = second = nanoseconds = 0;
  if (FNull) return;
  day = GetInt(FValue.data());
  hour = GetSmall(FValue[4]);
  minute = GetSmall(FValue[5]);
  second = GetSmall(FValue[6]);
  nanoseconds = GetInt(FValue.data() + 7);
}

uint32_t TOCIIntervalDS::Check() const {
  int day, hour, minute, second, nanoseconds;
  GetDaySecond(day, hour, minute, second, nanoseconds);
  const int limit = Limit(LeadPrecision);
  uint32_t bad = 0;
  if (day > limit || day < -limit) bad |= 0x01;
  if (day < -limit) bad |= 0x02;
  int sign = Sign(day);
  auto test = [&](int value, int max, uint32_t bit) {
    if (sign * Sign(value) < 0 || std::abs(int64_t{value}) > max) bad |= bit;
    if (sign == 0) sign = Sign(value);
  };
  test(hour, 23, 0x40);
  test(minute, 59, 0x100);
  test(second, 59, 0x400);
  test(nanoseconds, INT32_MAX, 0x1000);
  return bad;
}

void TOCIIntervalDS::Parse(StringView text) {
  Reader reader(text);
  const int day = reader.Number(u' ', Limit(LeadPrecision), kLeadTooSmall);
  const int hour = reader.Number(u':', 23, u"ORA-01850 hour must be between 0 and 23");
  const int minute = reader.Number(u':', 59, u"ORA-01851 minutes must be between 0 and 59");
  const int second = reader.Number(u'.', 59, u"ORA-01852 seconds must be between 0 and 59");
  SetDaySecond(day, hour, minute, second, reader.Fraction());
}

String TOCIIntervalDS::ToString(int precision, int scale) const {
  if (FNull) return {};
  int day, hour, minute, second, nanoseconds;
  GetDaySecond(day, hour, minute, second, nanoseconds);
  Writer writer;
  writer.Add(day, Digits(precision), u" ");
  writer.Add(hour, 2, u":");
  writer.Add(minute, 2, u":");
  writer.Add(second, 2, u".");
  writer.AddFraction(nanoseconds, Digits(scale));
  return writer.Text();
}

}  // namespace tervak

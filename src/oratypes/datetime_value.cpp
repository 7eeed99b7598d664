#include "tervak/oratypes/datetime_value.h"

#include <algorithm>
#include <cstdlib>

#include "tervak/oratypes/datetime_format.h"
#include "tervak/oratypes/zones.h"
#include "tervak/runtime/timestamp_offset.h"

namespace tervak {
namespace {

constexpr auto kBadHour = u"ORA-01874 time zone hour must be between -12 and 13";
constexpr auto kBadMinute = u"ORA-01875 time zone minute must be between -59 and 59";

// "+05:30" in minutes.
int ParseOffset(StringView text) {
  size_t at = 0;
  const bool negative = text[0] == u'-';
  if (negative || text[0] == u'+') ++at;
  const int hour = ReadFieldNumber(text, at, 2, 0, negative ? 12 : 13, kBadHour);
  if (at >= text.size() || text[at] != u':') throw Exception(u"ORA-01821 date format not recognized");
  ++at;
  if (at < text.size() && (text[at] == u'-' || text[at] == u'+')) ++at;
  const int minutes = hour * 60 + ReadFieldNumber(text, at, 2, 0, 59, kBadMinute);
  return negative ? -minutes : minutes;
}

// Values of a column come with one format: the last one is kept.
const TDateTimeFormat& CompiledFormat(StringView format) {
  thread_local String text;
  thread_local std::optional<TDateTimeFormat> compiled;
  if (!compiled || text != format) {
    compiled.emplace(format);
    text = format;
  }
  return *compiled;
}

}  // namespace

void TOCIDateTime::SetValue(std::span<const uint8_t> value) {
  if (value.size() != 0 && value.size() != 7 && value.size() != 11 && value.size() != 13)
    throw Exception(Format(u"A date and time value cannot have %d bytes", value.size()));
  FValue.fill(0);
  if (value.size() == 13 && (value[11] & 0xC0))
    std::ranges::copy(ConvertTZToUtcForm(value), FValue.begin());
  else
    std::ranges::copy(value, FValue.begin());
  FLength = static_cast<uint8_t>(value.size());
}

void TOCIDateTime::Resize(size_t length) {
  std::fill(FValue.begin() + static_cast<ptrdiff_t>(std::min<size_t>(length, FLength)), FValue.end(),
            uint8_t{0});
  FLength = static_cast<uint8_t>(length);
}

int TOCIDateTime::Compare(const TOCIDateTime& other) const {
  if (FDescriptorType != other.FDescriptorType || IsNull() || other.IsNull())
    throw Exception(u"ORA-01870 the intervals or datetimes are not mutually comparable");
  const auto order = FValue <=> other.FValue;  // the bytes beyond a value's length are 0
  return order < 0 ? -1 : order > 0;
}

uint32_t TOCIDateTime::Check() const {
  const TDateTimeFields f = DecodeDateTime(Value());
  uint32_t bad = 0;
  if (FDescriptorType == dtypeTimestampTZ && FLength >= 13 && !(FValue[11] & 0x80)) {
    const int zoneHour = FValue[11] - 20, zoneMinute = FValue[12] - 60;
    if (zoneHour < -12 || zoneHour > 14 || std::abs(zoneMinute) > 59 || zoneHour * zoneMinute < 0)
      bad |= BadZone;
  }
  if (f.Year < -4712 || f.Year > 9999) bad |= BadYear;
  if (f.Year < -4712) bad |= YearBelow;
  if (f.Year == 0) bad |= YearZero;
  if (f.Month < 1 || f.Month > 12) bad |= BadMonth;
  if (f.Month < 1) bad |= MonthBelow;
  if (f.Day < 1 || f.Day > DaysInServerMonth(f.Year, f.Month)) bad |= BadDay;
  if (f.Day < 1) bad |= DayBelow;
  if (f.Hour > 23) bad |= BadHour;
  if (f.Minute > 59) bad |= BadMinute;
  if (f.Second > 59) bad |= BadSecond;
  return bad;
}

int TOCIDateTime::ZoneMinutes() const {
  if (FDescriptorType == dtypeTimestamp) return 0;
  int hour, minute;
  GetTimeZoneOffset(hour, minute);
  return hour * 60 + minute;
}

void TOCIDateTime::Construct(int year, int month, int day, int hour, int minute, int second,
                             uint32_t nanoseconds, StringView timeZone) {
  const bool given = FDescriptorType == dtypeTimestampTZ && !timeZone.empty();
  Construct(year, month, day, hour, minute, second, nanoseconds,
            given ? ParseOffset(timeZone) : LocalUtcOffset());
}

void TOCIDateTime::Construct(int year, int month, int day, int hour, int minute, int second,
                             uint32_t nanoseconds, int zoneMinutes) {
  const int zone = FDescriptorType == dtypeTimestamp ? 0 : zoneMinutes;
  TDateTimeFields fields{year, month, day, hour, minute, second, nanoseconds};
  fields.Shift(-zone);
  Resize(FDescriptorType == dtypeTimestampTZ ? 13 : nanoseconds ? 11 : 7);
  EncodeDateTime({FValue.data(), FLength}, fields);
  if (FDescriptorType == dtypeTimestampTZ) SetTimeZoneOffset(zone / 60, zone % 60);
}

TDateTimeFields TOCIDateTime::Fields() const {
  TDateTimeFields fields = DecodeDateTime(Value());
  fields.Shift(ZoneMinutes());
  return fields;
}

void TOCIDateTime::GetDate(int& year, int& month, int& day) const {
  const TDateTimeFields fields = Fields();
  year = fields.Year, month = fields.Month, day = fields.Day;
}

void TOCIDateTime::GetTime(int& hour, int& minute, int& second, uint32_t& nanoseconds) const {
  const TDateTimeFields fields = Fields();
  hour = fields.Hour, minute = fields.Minute, second = fields.Second, nanoseconds = fields.Nanoseconds;
}

void TOCIDateTime::GetTimeZoneOffset(int& hour, int& minute) const {
  if (FDescriptorType == dtypeTimestamp)
    throw Exception(u"ORA-01878 specified field not found in datetime or interval");
  int minutes = 0;
  if (FDescriptorType == dtypeTimestampLTZ) {
    if (!IsNull()) minutes = LocalUtcOffset();
  } else if (FLength >= 13) {
    if (FValue[11] & 0x80) {
      const int region = FindTimeZone(FValue[11], FValue[12]);
      if (region >= 0) minutes = GetRegionOffset(Value(), region);
    } else {
      minutes = (FValue[11] - 20) * 60 + FValue[12] - 60;
    }
  }
  hour = minutes / 60;
  minute = minutes % 60;
}

void TOCIDateTime::SetTimeZoneOffset(int hour, int minute) {
  if (FDescriptorType != dtypeTimestampTZ) return;
  Resize(13);
  FValue[11] = static_cast<uint8_t>(hour + 20);
  FValue[12] = static_cast<uint8_t>(minute + 60);
}

String TOCIDateTime::GetTimeZoneName() const {
  int hour, minute;
  GetTimeZoneOffset(hour, minute);
  return UtcOffsetToStr(hour * 60 + minute);
}

void TOCIDateTime::Parse(StringView text, StringView format) { CompiledFormat(format).Parse(text, *this); }

String TOCIDateTime::ToString(StringView format, int fractionDigits) const {
  String text;
  CompiledFormat(format).AppendText(*this, fractionDigits, text);
  return text;
}

}  // namespace tervak

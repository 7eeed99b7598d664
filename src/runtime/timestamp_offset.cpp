#include "runtime/timestamp_offset.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>

namespace tervak {

namespace {

int OffsetMinutes(const TSQLTimeStampOffset& value) {
  const int minutes = 60 * std::abs(value.TimeZoneHour) + std::abs(value.TimeZoneMinute);
  const int sign = value.TimeZoneHour ? value.TimeZoneHour : value.TimeZoneMinute;
  return sign < 0 ? -minutes : minutes;
}

bool IsDigit(char16_t c) { return c >= '0' && c <= '9'; }

}  // namespace

int CompareSQLTimeStamp(const TSQLTimeStamp& a, const TSQLTimeStamp& b) {
  const auto key = [](const TSQLTimeStamp& t) {
    return std::tie(t.Year, t.Month, t.Day, t.Hour, t.Minute, t.Second, t.Fractions);
  };
  return key(a) < key(b) ? -1 : key(b) < key(a) ? 1 : 0;
}

int CompareSQLTimeStampOffset(const TSQLTimeStampOffset& a, const TSQLTimeStampOffset& b) {
  return CompareSQLTimeStamp(SQLTimeStampOffsetToUTC(a), SQLTimeStampOffsetToUTC(b));
}

TSQLTimeStamp SQLTimeStampOffsetToUTC(const TSQLTimeStampOffset& value) {
  TSQLTimeStamp result{value.Year,   value.Month,  value.Day,      value.Hour,
                       value.Minute, value.Second, value.Fractions};
  const int offset = OffsetMinutes(value);
  if (offset == 0) return result;
  int minutes = 60 * value.Hour + value.Minute - offset;
  if (minutes < 0 || minutes >= 1440) {
    const int days = minutes < 0 ? -1 : 1;
    int year, month, day;
    DecodeDate(EncodeDate(value.Year, value.Month, value.Day) + days, year, month, day);
    result.Year = static_cast<int16_t>(year);
    result.Month = static_cast<uint16_t>(month);
    result.Day = static_cast<uint16_t>(day);
    minutes -= 1440 * days;
  }
  result.Hour = static_cast<uint16_t>(minutes / 60);
  result.Minute = static_cast<uint16_t>(minutes % 60);
  return result;
}

bool IsValidSQLTimeStampOffset(const TSQLTimeStampOffset& value) {
  return value.Month >= 1 && value.Month <= 12 && value.Day >= 1 &&
         value.Day <= DaysInMonth(value.Year, value.Month) && value.Hour <= 23 && value.Minute < 60 &&
         value.Second < 60 && value.TimeZoneHour >= -12 && value.TimeZoneHour <= 14 &&
         std::abs(value.TimeZoneMinute) < 60 && (value.TimeZoneHour != 14 || value.TimeZoneMinute <= 0);
}

bool TryStrToSQLTimeStampOffset(StringView text, TSQLTimeStampOffset& into, int fractionDigits) {
  if (text.empty()) return false;
  StringView dateTime = text, offset;
  bool negative = false;
  if (const size_t separator = text.find(FormatSettings.TimeSeparator); separator != StringView::npos) {
    const size_t blank = text.find(u' ', separator);
    const size_t sign = blank == StringView::npos ? blank : text.find_first_not_of(u' ', blank);
    if (sign != StringView::npos) {
      dateTime = text.substr(0, blank);
      negative = text[sign] == '-';
      offset = text.substr(sign + 1);
    }
  }
  const auto parsed = TryStrToDateTime(dateTime);
  into = {};
  if (!parsed) return false;
  TSQLTimeStampOffset value = DateTimeToSQLTimeStampOffset(*parsed);
  if (value.Fractions == 0) value.Fractions = ParseTimeFractions(dateTime, FormatSettings, fractionDigits);
  int hour = 0, minute = 0, second, ms;
  if (!offset.empty()) DecodeTime(StrToTime(offset), hour, minute, second, ms);
  value.TimeZoneHour = static_cast<int16_t>(negative ? -hour : hour);
  value.TimeZoneMinute = static_cast<int16_t>(negative && hour == 0 ? -minute : minute);
  if (!IsValidSQLTimeStampOffset(value)) return false;
  into = value;
  return true;
}

TSQLTimeStampOffset StrToSQLTimeStampOffset(StringView text, int fractionDigits) {
  TSQLTimeStampOffset result;
  if (!TryStrToSQLTimeStampOffset(text, result, fractionDigits))
    throw EConvertError(u"Could not parse SQL TimeStamp Offset string");
  return result;
}

uint32_t ParseTimeFractions(StringView text, const TFormatSettings& settings, int fractionDigits) {
  // Behind hour, minute and second comes one separator, whichever it is, and then the digits.
  size_t at = text.find(settings.TimeSeparator);
  if (at != StringView::npos) at = text.find(settings.TimeSeparator, at + 1);
  if (at == StringView::npos) return 0;
  ++at;
  while (at < text.size() && IsDigit(text[at])) ++at;
  const int wanted = std::min(fractionDigits, 9);
  uint32_t result = 0;
  int digits = 0;
  for (++at; at < text.size() && IsDigit(text[at]) && digits < wanted; ++at, ++digits)
    result = result * 10 + (text[at] - u'0');
  if (digits == 0) return 0;
  for (; digits < wanted; ++digits) result *= 10;
  return result;
}

}  // namespace tervak

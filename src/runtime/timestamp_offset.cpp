#include "tervak/runtime/timestamp_offset.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>

namespace tervak {

namespace {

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
  TSQLTimeStamp result = value.Local();
  const int offset = value.Offset();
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

std::optional<int> TakeUtcOffset(StringView& text) {
  const size_t sign = text.find_last_of(u"+-");  // a date may have some of its own
  if (sign == StringView::npos || sign == 0 || text[sign - 1] != u' ') return std::nullopt;
  const StringView offset = text.substr(sign + 1);
  const size_t colon = std::min(offset.find(u':'), offset.size());
  const auto hours = TryStrToInt(offset.substr(0, colon));
  const auto minutes = colon < offset.size() ? TryStrToInt(offset.substr(colon + 1)) : 0;
  if (!hours || !minutes || *hours < 0 || *hours > 14 || *minutes < 0 || *minutes > 59) return std::nullopt;
  const int total = *hours * 60 + *minutes;
  const bool west = text[sign] == u'-';
  text = text.substr(0, sign - 1);
  return west ? -total : total;
}

bool TryStrToSQLTimeStampOffset(StringView text, TSQLTimeStampOffset& into, int fractionDigits) {
  if (text.empty()) return false;
  const int offset = TakeUtcOffset(text).value_or(0);
  const auto parsed = TryStrToDateTime(text);
  into = {};
  if (!parsed) return false;
  TSQLTimeStampOffset value = DateTimeToSQLTimeStampOffset(*parsed);
  if (value.Fractions == 0) value.Fractions = ParseTimeFractions(text, FormatSettings, fractionDigits);
  value.SetOffset(offset);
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

String UtcOffsetToStr(int minutes) {
  const int hour = std::abs(minutes) / 60, minute = std::abs(minutes) % 60;
  String text = minutes < 0 ? u"-" : u"+";
  for (const int digit : {hour / 10, hour % 10, -1, minute / 10, minute % 10})
    text += digit < 0 ? u':' : static_cast<char16_t>(u'0' + digit);
  return text;
}

void AppendSQLTimeStampOffset(String& into, const TSQLTimeStampOffset& value) {
  AppendSQLTimeStamp(into, value.Local());
  into.append(1, u' ').append(UtcOffsetToStr(value.Offset()));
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

// Dates and times. A TDateTime counts days since 1899-12-30; before that day the time fraction counts
// away from zero. The calendar is the proleptic Gregorian one, years -4712 to 9999. Years before the first are
// negative; there is no year 0, but its days are counted.
#pragma once

#include <cstdlib>
#include <optional>

#include "tervak/runtime/format_settings.h"
#include "tervak/runtime/numbers.h"

namespace tervak {

using TDateTime = double;

struct TTimeStamp {  // milliseconds of the day; day number with 0001-01-01 = 1
  int32_t Time = 0;
  int32_t Date = 0;
};
constexpr int DateDelta = 693594;  // the day number of 1899-12-30
bool IsDayNumber(int64_t number);  // of a day in some year

struct TSQLTimeStamp {  // 16 bytes; Fractions are milliseconds
  int16_t Year = 0;
  uint16_t Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0;
  uint32_t Fractions = 0;
  bool operator==(const TSQLTimeStamp&) const = default;
};
struct TSQLTimeStampOffset {  // 20 bytes
  int16_t Year = 0;
  uint16_t Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0;
  uint32_t Fractions = 0;
  int16_t TimeZoneHour = 0, TimeZoneMinute = 0;

  TSQLTimeStamp Local() const { return {Year, Month, Day, Hour, Minute, Second, Fractions}; }
  // Minutes east of UTC. The minute's sign counts where the hour is 0; beside an hour it may have that one's.
  int Offset() const {
    const int minutes = 60 * std::abs(TimeZoneHour) + std::abs(TimeZoneMinute);
    return (TimeZoneHour ? TimeZoneHour : TimeZoneMinute) < 0 ? -minutes : minutes;
  }
  void SetOffset(int minutes) {
    TimeZoneHour = static_cast<int16_t>(minutes / 60);
    TimeZoneMinute = static_cast<int16_t>(TimeZoneHour ? std::abs(minutes % 60) : minutes);
  }
  bool operator==(const TSQLTimeStampOffset&) const = default;
};
static_assert(sizeof(TSQLTimeStamp) == 16 && sizeof(TSQLTimeStampOffset) == 20);

constexpr bool IsLeapYear(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }
int DaysInMonth(int year, int month);
std::optional<TDateTime> TryEncodeDate(int year, int month, int day);
std::optional<TDateTime> TryEncodeTime(int hour, int minute, int second, int ms);
TDateTime EncodeDate(int year, int month, int day);              // "Invalid argument to date encode"
TDateTime EncodeTime(int hour, int minute, int second, int ms);  // "Invalid argument to time encode"
void DecodeDate(TDateTime value, int& year, int& month, int& day);
void DecodeTime(TDateTime value, int& hour, int& minute, int& second, int& ms);
int DayOfWeek(TDateTime value);  // 1 = Sunday

TTimeStamp DateTimeToTimeStamp(TDateTime value);
TDateTime TimeStampToDateTime(TTimeStamp value);  // "'%d.%d' is not a valid timestamp"
double TimeStampToMSecs(TTimeStamp value);
TTimeStamp MSecsToTimeStamp(double ms);
std::optional<TTimeStamp> TryMSecsToTimeStamp(double ms);

TDateTime Now();  // local time
TDateTime Today();
int LocalUtcOffset();                                // minutes east of UTC now, daylight saving included
void SetLocalUtcOffset(std::optional<int> minutes);  // for tests; nullopt = the system's

// Letters: y m d h n s z, m after h = minutes, am/pm, a/p, ampm, "quoted", / and : = the separators, c.
void AppendDateTime(String& into, StringView format, TDateTime value,
                    const TFormatSettings& settings = FormatSettings);
String FormatDateTime(StringView format, TDateTime value, const TFormatSettings& settings = FormatSettings);
String DateToStr(TDateTime value, const TFormatSettings& settings = FormatSettings);
String TimeToStr(TDateTime value, const TFormatSettings& settings = FormatSettings);
String DateTimeToStr(TDateTime value,
                     const TFormatSettings& settings = FormatSettings);  // no time when it is 0
std::optional<TDateTime> TryStrToDate(StringView text, const TFormatSettings& settings = FormatSettings);
std::optional<TDateTime> TryStrToTime(StringView text, const TFormatSettings& settings = FormatSettings);
std::optional<TDateTime> TryStrToDateTime(StringView text, const TFormatSettings& settings = FormatSettings);
TDateTime StrToDate(StringView text,
                    const TFormatSettings& settings = FormatSettings);  // "'%s' is not a valid date"
TDateTime StrToTime(StringView text,
                    const TFormatSettings& settings = FormatSettings);  // "'%s' is not a valid time"
TDateTime StrToDateTime(StringView text, const TFormatSettings& settings =
                                             FormatSettings);  // "'%s' is not a valid date and time"

TSQLTimeStamp DateTimeToSQLTimeStamp(TDateTime value);
TDateTime SQLTimeStampToDateTime(const TSQLTimeStamp& value);  // all zero gives 0; raises on bad fields
String SQLTimeStampToStr(StringView format, const TSQLTimeStamp& value,
                         const TFormatSettings& settings = FormatSettings);
// Date, time, and fractions when there are any.
void AppendSQLTimeStamp(String& into, const TSQLTimeStamp& value);
TSQLTimeStamp StrToSQLTimeStamp(StringView text, const TFormatSettings& settings = FormatSettings);
TSQLTimeStampOffset WithOffset(const TSQLTimeStamp& local, int minutes);
TSQLTimeStampOffset DateTimeToSQLTimeStampOffset(TDateTime value);  // takes the local offset

}  // namespace tervak

#include "tervak/runtime/datetime.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <ctime>

namespace tervak {
namespace {

constexpr int64_t kMsPerDay = 86400000;

constexpr int kFirstYear = -4712, kLastYear = 9999;

// The calendar repeats after 400 years. So many of these rounds make every year and day number positive.
constexpr int kRounds = 12, kRoundYears = 400, kRoundDays = 146097;

// Day number with 0001-01-01 = 1.
constexpr int kDaysBefore[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};  // each month
constexpr int DayNumber(int year, int month, int day) {
  const int y = year - 1 + kRounds * kRoundYears;
  return y * 365 + y / 4 - y / 100 + y / 400 + kDaysBefore[month - 1] + (month > 2 && IsLeapYear(year)) +
         day - kRounds * kRoundDays;
}
constexpr int kFirstDay = DayNumber(kFirstYear, 1, 1), kLastDay = DayNumber(kLastYear, 12, 31);

struct Fields {
  int Year = 0, Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0, Ms = 0;
  bool IsStamp = false;        // Ms are the fractions of a time stamp, of any number of digits
  bool WithFractions = false;  // fractions stand behind the seconds without being asked for
};

void SplitDay(int date, int& year, int& month, int& day) {
  if (date < kFirstDay || date > kLastDay) {
    year = month = day = 0;
    return;
  }
  // Years that begin in March put the leap day at their end.
  const int z = date + 305 + kRounds * kRoundDays;
  const int round = z / kRoundDays, dayOfRound = z % kRoundDays;
  const int yearOfRound = (dayOfRound - dayOfRound / 1460 + dayOfRound / 36524 - dayOfRound / 146096) / 365;
  const int dayOfYear = dayOfRound - (365 * yearOfRound + yearOfRound / 4 - yearOfRound / 100);
  const int m = (5 * dayOfYear + 2) / 153;
  day = dayOfYear - (153 * m + 2) / 5 + 1;
  month = m < 10 ? m + 3 : m - 9;
  year = yearOfRound + (round - kRounds) * kRoundYears + (month <= 2);
}

void SplitTime(int time, int& hour, int& minute, int& second, int& ms) {
  ms = time % 1000, time /= 1000;
  second = time % 60, time /= 60;
  minute = time % 60, hour = time / 60;
}

Fields Split(TDateTime value) {
  const TTimeStamp stamp = DateTimeToTimeStamp(value);
  Fields f;
  SplitDay(stamp.Date, f.Year, f.Month, f.Day);
  SplitTime(stamp.Time, f.Hour, f.Minute, f.Second, f.Ms);
  return f;
}

[[noreturn]] void BadTimeStamp(int64_t date, int64_t time) {
  throw EConvertError(Format(u"'%d.%d' is not a valid timestamp", date, time));
}

void CheckTimeStamp(TTimeStamp value) {
  if (!IsDayNumber(value.Date) || value.Time < 0 || value.Time >= kMsPerDay)
    BadTimeStamp(value.Date, value.Time);
}

TDateTime Join(TDateTime date, TDateTime time) { return date < 0 ? date - time : date + time; }

void Pad(String& into, int value, int digits) {
  char16_t text[10];
  char16_t* p = std::end(text);
  for (; value > 0 || digits > 0; value /= 10, --digits) *--p = static_cast<char16_t>(u'0' + value % 10);
  into.append(p, static_cast<size_t>(std::end(text) - p));
}

// True when an AM/PM mark follows somewhere: then hours count to 12.
bool HasHalfDayMark(StringView format) {
  char16_t quote = 0;
  for (size_t i = 0; i < format.size(); ++i) {
    const char16_t c = format[i];
    if (quote) {
      if (c == quote) quote = 0;
    } else if (c == u'"' || c == u'\'') {
      quote = c;
    } else if ((c | 32) == u'a') {
      const StringView rest = format.substr(i);
      if (StartsWithText(rest, u"am/pm") || StartsWithText(rest, u"a/p") || StartsWithText(rest, u"ampm"))
        return true;
    }
  }
  return false;
}

void AppendFormatted(String& into, StringView format, TDateTime value, const Fields& f,
                     const TFormatSettings& s, int depth = 0) {
  if (depth > 2) return;  // a format setting that refers to itself
  const auto dayName = [&](bool isLong) -> const String& {
    return (isLong ? s.LongDayNames : s.ShortDayNames)[static_cast<size_t>(DayOfWeek(value) - 1)];
  };
  char16_t last = 0;  // the letter before, for the minutes written as m
  for (size_t i = 0; i < format.size();) {
    const char16_t c = format[i];
    if (c == u'"' || c == u'\'') {
      const size_t end = std::min(format.find(c, i + 1), format.size());
      into += format.substr(i + 1, end - i - 1);
      i = end + 1;
      continue;
    }
    const char16_t letter = c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 32) : c;
    const StringView rest = format.substr(i);
    if (letter == u'a') {
      size_t length = 0;
      if (StartsWithText(rest, u"am/pm")) {
        into += rest.substr(f.Hour < 12 ? 0 : 3, 2), length = 5;
      } else if (StartsWithText(rest, u"a/p")) {
        into += rest[f.Hour < 12 ? 0 : 2], length = 3;
      } else if (StartsWithText(rest, u"ampm")) {
        into += f.Hour < 12 ? s.TimeAMString : s.TimePMString, length = 4;
      } else if (StartsWithText(rest, u"aaa")) {
        const bool isLong = StartsWithText(rest, u"aaaa");
        into += dayName(isLong), length = isLong ? 4 : 3;
      }
      if (length) {
        i += length;
        continue;
      }
    }
    size_t count = 1;
    if (letter >= u'a' && letter <= u'z')
      while (count < rest.size() && (rest[count] == letter || rest[count] == letter - 32)) ++count;
    i += count;
    const int width = count == 1 ? 1 : 2;
    switch (letter) {
      case u'y':
        if (count > 2 && f.Year < 0) into += u'-';
        count <= 2 ? Pad(into, std::abs(f.Year) % 100, 2) : Pad(into, std::abs(f.Year), 4);
        break;
      case u'm':
        if (last == u'h') {
          Pad(into, f.Minute, width);
        } else if (count <= 2) {
          Pad(into, f.Month, width);
        } else if (f.Month > 0) {
          into += (count == 3 ? s.ShortMonthNames : s.LongMonthNames)[static_cast<size_t>(f.Month - 1)];
        }
        break;
      case u'd':
        if (count <= 2) {
          Pad(into, f.Day, width);
        } else if (count <= 4) {
          into += dayName(count == 4);
        } else {
          AppendFormatted(into, count == 5 ? s.ShortDateFormat : s.LongDateFormat, value, f, s, depth + 1);
        }
        break;
      case u'h':
        Pad(into, !HasHalfDayMark(format) ? f.Hour : f.Hour % 12 == 0 ? 12 : f.Hour % 12, width);
        break;
      case u'n':
        Pad(into, f.Minute, width);
        break;
      case u's':
        Pad(into, f.Second, width);
        if (f.WithFractions && f.Ms) {
          into += s.DecimalSeparator;
          Pad(into, f.Ms, 3);
        }
        break;
      case u'z':
        if (f.IsStamp) {
          const size_t start = into.size(), digits = std::min<size_t>(count, 7);
          Pad(into, f.Ms, static_cast<int>(digits));
          into.resize(start + digits);
        } else {
          Pad(into, f.Ms, count == 1 ? 1 : 3);
        }
        break;
      case u't':
        AppendFormatted(into, count == 1 ? s.ShortTimeFormat : s.LongTimeFormat, value, f, s, depth + 1);
        break;
      case u'c':
        AppendFormatted(into, s.ShortDateFormat, value, f, s, depth + 1);
        if (f.Hour | f.Minute | f.Second | f.Ms) {
          into += u' ';
          AppendFormatted(into, s.LongTimeFormat, value, f, s, depth + 1);
        }
        break;
      case u'/':
        into += s.DateSeparator;
        break;
      case u':':
        into += s.TimeSeparator;
        break;
      default:
        into.append(rest.substr(0, count));
        break;
    }
    if (letter >= u'a' && letter <= u'z') last = letter;
  }
}

class Scanner {
 public:
  Scanner(StringView text, const TFormatSettings& settings) : FText(text), FSettings(settings) {}

  bool AtEnd() {
    Blanks();
    return FAt == FText.size();
  }

  std::optional<TDateTime> Date() {
    // The order of the three numbers is that of the letters in the format.
    String order;
    for (char16_t c : FSettings.ShortDateFormat) {
      c |= 32;
      if ((c == u'y' || c == u'm' || c == u'd') && order.find(c) == String::npos) order += c;
    }
    for (char16_t c : {u'm', u'd', u'y'})
      if (order.find(c) == String::npos) order += c;
    int numbers[3] = {}, digits = 0, yearDigits = 0, year = 0, month = 0, day = 0;
    Blanks();
    int count = 0;
    bool separated = false, beforeFirst = false;  // a year with a sign, which has all its digits
    while (count < 3) {
      const bool isYear = order[static_cast<size_t>(count)] == u'y';
      beforeFirst |= isYear && Char(u'-');
      if (!Number(numbers[count], digits)) break;
      if (isYear) yearDigits = digits;
      ++count;
      separated = Char(FSettings.DateSeparator);
      if (!separated) break;
    }
    if (count < 2 || (count == 2 && separated) || (beforeFirst && yearDigits < 4)) return std::nullopt;
    if (count == 2) {  // without a year: this one
      order.erase(order.find(u'y'), 1);
      int m, d;
      DecodeDate(Today(), year, m, d);
    }
    for (int i = 0; i < count; ++i)
      (order[static_cast<size_t>(i)] == u'y'   ? year
       : order[static_cast<size_t>(i)] == u'm' ? month
                                               : day) = numbers[i];
    if (count == 3 && yearDigits <= 2) {
      int thisYear, m, d;
      DecodeDate(Today(), thisYear, m, d);
      const int window = FSettings.TwoDigitYearCenturyWindow;
      const int base = thisYear - window;
      year += base / 100 * 100;
      if (window > 0 && year < base) year += 100;
    }
    return TryEncodeDate(beforeFirst ? -year : year, month, day);
  }

  std::optional<TDateTime> Time() {
    Blanks();
    int half = HalfDay();
    Blanks();
    int hour = 0, minute = 0, second = 0, ms = 0, digits;
    if (!Number(hour, digits)) return std::nullopt;
    if (Char(FSettings.TimeSeparator)) {
      if (!Number(minute, digits)) return std::nullopt;
      if (Char(FSettings.TimeSeparator)) {
        if (!Number(second, digits)) return std::nullopt;
        if (Char(FSettings.DecimalSeparator)) ms = Milliseconds();
      }
    }
    Blanks();
    if (half < 0) half = HalfDay();
    if (half >= 0) {
      if (hour < 1 || hour > 12) return std::nullopt;
      hour = hour % 12 + half;
    }
    return TryEncodeTime(hour, minute, second, ms);
  }

 private:
  void Blanks() {
    while (FAt < FText.size() && FText[FAt] <= u' ') ++FAt;
  }
  bool Char(char16_t c) {
    const size_t start = FAt;
    if (c != u' ') Blanks();
    if (FAt < FText.size() && FText[FAt] == c) {
      ++FAt;
      return true;
    }
    FAt = start;
    return false;
  }
  bool Number(int& value, int& digits) {
    Blanks();
    value = digits = 0;
    for (; FAt < FText.size() && FText[FAt] >= u'0' && FText[FAt] <= u'9' && digits < 9; ++FAt, ++digits)
      value = value * 10 + (FText[FAt] - u'0');
    return digits > 0;
  }
  int Milliseconds() {
    int value = 0, digits = 0;
    for (; FAt < FText.size() && FText[FAt] >= u'0' && FText[FAt] <= u'9'; ++FAt, ++digits)
      if (digits < 3) value = value * 10 + (FText[FAt] - u'0');
    for (; digits < 3; ++digits) value *= 10;
    return value;
  }
  int HalfDay() {  // 0 or 12, -1 without a mark
    const StringView rest = FText.substr(FAt);
    for (const auto& [mark, hours] : {std::pair<StringView, int>{FSettings.TimeAMString, 0},
                                      {FSettings.TimePMString, 12},
                                      {u"AM", 0},
                                      {u"PM", 12}}) {
      if (!mark.empty() && StartsWithText(rest, mark)) {
        FAt += mark.size();
        return hours;
      }
    }
    return -1;
  }

  StringView FText;
  const TFormatSettings& FSettings;
  size_t FAt = 0;
};

constexpr int kSystemOffset = INT32_MIN;
std::atomic<int> fixedOffset = kSystemOffset;

}  // namespace

int DaysInMonth(int year, int month) {
  static constexpr uint8_t days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (month < 1 || month > 12) return 0;
  return days[month - 1] + (month == 2 && IsLeapYear(year));
}

std::optional<TDateTime> TryEncodeDate(int year, int month, int day) {
  if (year < kFirstYear || year > kLastYear || year == 0) return std::nullopt;
  if (day < 1 || day > DaysInMonth(year, month)) return std::nullopt;
  return DayNumber(year, month, day) - DateDelta;
}

std::optional<TDateTime> TryEncodeTime(int hour, int minute, int second, int ms) {
  if (hour < 0 || hour > 23 || minute < 0 || minute > 59 || second < 0 || second > 59 || ms < 0 || ms > 999)
    return std::nullopt;
  return static_cast<double>(((hour * 60 + minute) * 60 + second) * 1000 + ms) / kMsPerDay;
}

TDateTime EncodeDate(int year, int month, int day) {
  if (const auto value = TryEncodeDate(year, month, day)) return *value;
  throw EConvertError(u"Invalid argument to date encode");
}

TDateTime EncodeTime(int hour, int minute, int second, int ms) {
  if (const auto value = TryEncodeTime(hour, minute, second, ms)) return *value;
  throw EConvertError(u"Invalid argument to time encode");
}

void DecodeDate(TDateTime value, int& year, int& month, int& day) {
  SplitDay(DateTimeToTimeStamp(value).Date, year, month, day);
}

void DecodeTime(TDateTime value, int& hour, int& minute, int& second, int& ms) {
  SplitTime(DateTimeToTimeStamp(value).Time, hour, minute, second, ms);
}

bool IsDayNumber(int64_t number) {
  return number > 0 ? number <= INT32_MAX : number <= DayNumber(-1, 12, 31) && number >= kFirstDay;
}

int DayOfWeek(TDateTime value) {
  const int rest = DateTimeToTimeStamp(value).Date % 7;
  return (rest + 7) % 7 + 1;
}

TTimeStamp DateTimeToTimeStamp(TDateTime value) {
  if (!(std::fabs(value) < 1e7)) throw EConvertError(u"Invalid date and time value");
  const int64_t ms = RoundHalfEven(value * kMsPerDay);
  return {static_cast<int32_t>(std::abs(ms) % kMsPerDay), static_cast<int32_t>(ms / kMsPerDay + DateDelta)};
}

TDateTime TimeStampToDateTime(TTimeStamp value) {
  CheckTimeStamp(value);
  return Join(value.Date - DateDelta, static_cast<double>(value.Time) / kMsPerDay);
}

double TimeStampToMSecs(TTimeStamp value) {
  CheckTimeStamp(value);
  return static_cast<double>(value.Date) * kMsPerDay + value.Time;
}

TTimeStamp MSecsToTimeStamp(double ms) {
  if (const auto value = TryMSecsToTimeStamp(ms)) return *value;
  const int64_t count = std::fabs(ms) < 1e17 ? static_cast<int64_t>(ms) : 0;
  BadTimeStamp(count / kMsPerDay, count % kMsPerDay);
}

std::optional<TTimeStamp> TryMSecsToTimeStamp(double ms) {
  if (!(std::fabs(ms) < 1e17)) return std::nullopt;
  const int64_t count = static_cast<int64_t>(ms);
  int64_t day = count / kMsPerDay, time = count % kMsPerDay;
  if (time < 0) --day, time += kMsPerDay;
  if (!IsDayNumber(day)) return std::nullopt;
  return TTimeStamp{static_cast<int32_t>(time), static_cast<int32_t>(day)};
}

TDateTime Now() {
  using namespace std::chrono;
  const int64_t utc = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
  return 25569 + static_cast<double>(utc + LocalUtcOffset() * 60000) / kMsPerDay;
}

TDateTime Today() { return std::floor(Now()); }

int LocalUtcOffset() {
  if (const int fixed = fixedOffset; fixed != kSystemOffset) return fixed;
  const time_t now = std::time(nullptr);
  tm local{};
  localtime_r(&now, &local);
  return static_cast<int>(local.tm_gmtoff / 60);
}

void SetLocalUtcOffset(std::optional<int> minutes) { fixedOffset = minutes.value_or(kSystemOffset); }

void AppendDateTime(String& into, StringView format, TDateTime value, const TFormatSettings& settings) {
  AppendFormatted(into, format.empty() ? u"c" : format, value, Split(value), settings);
}

String FormatDateTime(StringView format, TDateTime value, const TFormatSettings& settings) {
  String text;
  AppendDateTime(text, format, value, settings);
  return text;
}

String DateToStr(TDateTime value, const TFormatSettings& settings) {
  return FormatDateTime(settings.ShortDateFormat, value, settings);
}

String TimeToStr(TDateTime value, const TFormatSettings& settings) {
  return FormatDateTime(settings.LongTimeFormat, value, settings);
}

String DateTimeToStr(TDateTime value, const TFormatSettings& settings) {
  return FormatDateTime(u"c", value, settings);
}

std::optional<TDateTime> TryStrToDate(StringView text, const TFormatSettings& settings) {
  Scanner scanner(text, settings);
  const auto date = scanner.Date();
  return scanner.AtEnd() ? date : std::nullopt;
}

std::optional<TDateTime> TryStrToTime(StringView text, const TFormatSettings& settings) {
  Scanner scanner(text, settings);
  const auto time = scanner.Time();
  return scanner.AtEnd() ? time : std::nullopt;
}

std::optional<TDateTime> TryStrToDateTime(StringView text, const TFormatSettings& settings) {
  Scanner scanner(text, settings);
  const auto date = scanner.Date();
  if (!date) return TryStrToTime(text, settings);
  if (scanner.AtEnd()) return date;
  const auto time = scanner.Time();
  if (!time || !scanner.AtEnd()) return std::nullopt;
  return Join(*date, *time);
}

TDateTime StrToDate(StringView text, const TFormatSettings& settings) {
  if (const auto value = TryStrToDate(text, settings)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid date", text));
}

TDateTime StrToTime(StringView text, const TFormatSettings& settings) {
  if (const auto value = TryStrToTime(text, settings)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid time", text));
}

TDateTime StrToDateTime(StringView text, const TFormatSettings& settings) {
  if (const auto value = TryStrToDateTime(text, settings)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid date and time", text));
}

TSQLTimeStamp DateTimeToSQLTimeStamp(TDateTime value) {
  const Fields f = Split(value);
  TSQLTimeStamp stamp;
  stamp.Year = static_cast<int16_t>(f.Year);
  stamp.Month = static_cast<uint16_t>(f.Month), stamp.Day = static_cast<uint16_t>(f.Day);
  stamp.Hour = static_cast<uint16_t>(f.Hour), stamp.Minute = static_cast<uint16_t>(f.Minute);
  stamp.Second = static_cast<uint16_t>(f.Second), stamp.Fractions = static_cast<uint32_t>(f.Ms);
  return stamp;
}

TDateTime SQLTimeStampToDateTime(const TSQLTimeStamp& value) {
  if (value == TSQLTimeStamp()) return 0;
  return Join(EncodeDate(value.Year, value.Month, value.Day),
              EncodeTime(value.Hour, value.Minute, value.Second, value.Fractions & 0xFFFF));
}

namespace {

void AppendStamp(String& into, StringView format, const TSQLTimeStamp& value, bool withFractions,
                 const TFormatSettings& settings) {
  if (value == TSQLTimeStamp()) return AppendDateTime(into, format, 0, settings);
  EncodeTime(value.Hour, value.Minute, value.Second, 0);  // raises for what is no time
  const Fields fields = {value.Year,
                         value.Month,
                         value.Day,
                         value.Hour,
                         value.Minute,
                         value.Second,
                         static_cast<int>(std::min<uint32_t>(value.Fractions, INT32_MAX)),
                         true,
                         withFractions};
  AppendFormatted(into, format.empty() ? u"c" : format, EncodeDate(value.Year, value.Month, value.Day),
                  fields, settings);
}

}  // namespace

String SQLTimeStampToStr(StringView format, const TSQLTimeStamp& value, const TFormatSettings& settings) {
  String text;
  AppendStamp(text, format, value, false, settings);
  return text;
}

void AppendSQLTimeStamp(String& into, const TSQLTimeStamp& value) {
  AppendStamp(into, {}, value, FormatSettings.LongTimeFormat.find_first_of(u"zZ") == String::npos,
              FormatSettings);
}

TSQLTimeStamp StrToSQLTimeStamp(StringView text, const TFormatSettings& settings) {
  return DateTimeToSQLTimeStamp(StrToDateTime(text, settings));
}

TSQLTimeStampOffset WithOffset(const TSQLTimeStamp& v, int minutes) {
  TSQLTimeStampOffset result{v.Year, v.Month, v.Day, v.Hour, v.Minute, v.Second, v.Fractions};
  result.SetOffset(minutes);
  return result;
}

TSQLTimeStampOffset DateTimeToSQLTimeStampOffset(TDateTime value) {
  return WithOffset(DateTimeToSQLTimeStamp(value), LocalUtcOffset());
}

}  // namespace tervak

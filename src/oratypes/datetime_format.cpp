#include "tervak/oratypes/datetime_format.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace tervak {
namespace {

enum Kind : uint8_t {
  kLiteral,      // "quoted" text
  kPunctuation,  // the same, but any punctuation matches it
  kEra,
  kDottedEra,
  kHalfDay,
  kDottedHalfDay,
  kCentury,
  kDayOfWeek,
  kDay,
  kDayOfYear,
  kShortDayName,
  kLongDayName,
  kFraction,
  kHour24,
  kHour12,
  kIsoYear,
  kWeekOfYear,
  kJulianDay,
  kMinute,
  kMonth,
  kShortMonthName,
  kLongMonthName,
  kQuarter,
  kRomanMonth,
  kRoundedYear,
  kSecond,
  kSecondOfDay,
  kSignedYear,
  kZoneHour,
  kZoneMinute,
  kZone,
  kZoneName,
  kWeekOfMonth,
  kSeparator,
  kYearWithComma,
  kYear,
  kFillMode,
  kNothing
};

// The longer of two that begin alike comes first. Digits: the width of a number.
struct Name {
  const char16_t* Text;
  Kind Is;
  uint8_t Digits = 0;
};
constexpr Name kNames[] = {
    {u"A.D.", kDottedEra},     {u"A.M.", kDottedHalfDay},   {u"AD", kEra},
    {u"AM", kHalfDay},         {u"B.C.", kDottedEra},       {u"BC", kEra},
    {u"CC", kCentury, 2},      {u"DAY", kLongDayName},      {u"DDD", kDayOfYear, 3},
    {u"DD", kDay, 2},          {u"DY", kShortDayName},      {u"D", kDayOfWeek, 1},
    {u"FF", kFraction},        {u"FM", kFillMode},          {u"FX", kNothing},
    {u"HH24", kHour24, 2},     {u"HH12", kHour12, 2},       {u"HH", kHour12, 2},
    {u"IYYY", kIsoYear, 4},    {u"IYY", kIsoYear, 3},       {u"IY", kIsoYear, 2},
    {u"IW", kWeekOfYear, 2},   {u"I", kIsoYear, 1},         {u"J", kJulianDay, 7},
    {u"MI", kMinute, 2},       {u"MM", kMonth, 2},          {u"MONTH", kLongMonthName},
    {u"MON", kShortMonthName}, {u"P.M.", kDottedHalfDay},   {u"PM", kHalfDay},
    {u"Q", kQuarter, 1},       {u"RM", kRomanMonth},        {u"RRRR", kRoundedYear, 4},
    {u"RR", kRoundedYear, 2},  {u"SSSSS", kSecondOfDay, 5}, {u"SYYYY", kSignedYear, 4},
    {u"SS", kSecond, 2},       {u"TZH", kZoneHour, 2},      {u"TZM", kZoneMinute, 2},
    {u"TZR", kZone},           {u"TZD", kZoneName},         {u"WW", kWeekOfYear, 2},
    {u"W", kWeekOfMonth, 1},   {u"X", kSeparator},          {u"Y,YYY", kYearWithComma},
    {u"YYYY", kYear, 4},       {u"YYY", kYear, 3},          {u"YY", kYear, 2},
    {u"Y", kYear, 1},
};

const std::array<String, 12> kRomanMonths = {u"I",   u"II",   u"III", u"IV", u"V",  u"VI",
                                             u"VII", u"VIII", u"IX",  u"X",  u"XI", u"XII"};

constexpr int kPowers[] = {1, 10, 100, 1000, 10000, 100000, 1000000, 10000000, 100000000, 1000000000};

bool IsPunctuation(char16_t c) { return StringView(u" -+/,.;:'").find(c) != StringView::npos; }
bool IsLower(char16_t c) { return c >= u'a' && c <= u'z'; }

// Collects a text on the stack, to grow the caller's only once.
class Output {
 public:
  explicit Output(String& into) : FInto(into) {}
  void Put(char16_t c) {
    Reserve(1);
    FText[FLength++] = c;
  }
  void Put(StringView text) {
    if (text.size() > std::size(FText)) {
      Flush();
      FInto += text;
      return;
    }
    Reserve(text.size());
    for (char16_t c : text) FText[FLength++] = c;
  }
  void Number(unsigned value, int digits) {
    Reserve(10);
    if (digits == 2 && value < 100) {
      Two(value);
      return;
    }
    if (digits == 4 && value < 10000) {
      Two(value / 100);
      Two(value % 100);
      return;
    }
    if (value >= static_cast<unsigned>(kPowers[digits]))
      for (digits = 1; digits < 9 && value >= static_cast<unsigned>(kPowers[digits]);) ++digits;
    char16_t* p = FText + (FLength += static_cast<size_t>(digits));
    for (; digits > 0; --digits, value /= 10) *--p = static_cast<char16_t>(u'0' + value % 10);
  }
  void Cased(StringView text, bool lowerFirst, bool lowerRest) {
    bool lower = lowerFirst;
    for (char16_t c : text) {
      if (c >= 0x80)
        c = (lower ? AnsiLowerCase({&c, 1}) : AnsiUpperCase({&c, 1}))[0];
      else if (lower ? c >= u'A' && c <= u'Z' : IsLower(c))
        c = static_cast<char16_t>(c ^ 32);
      Put(c);
      lower = lowerRest;
    }
  }
  void Flush() {
    FInto.append(FText, FLength);
    FLength = 0;
  }

 private:
  void Two(unsigned value) {
    FText[FLength] = static_cast<char16_t>(u'0' + value / 10);
    FText[FLength + 1] = static_cast<char16_t>(u'0' + value % 10);
    FLength += 2;
  }
  void Reserve(size_t length) {
    if (FLength + length > std::size(FText)) [[unlikely]]
      Flush();
  }

  String& FInto;
  char16_t FText[64];
  size_t FLength = 0;
};

TDateTime StartOfYearDate(TDateTime value) {
  int year, month, day;
  DecodeDate(value, year, month, day);
  return EncodeDate(year, 1, 1);
}

int MondayBased(TDateTime value) { return (DayOfWeek(value) + 5) % 7; }

}  // namespace

int WeekOfYearNumber(TDateTime value) {
  TDateTime start = StartOfYearDate(value);
  int weekday = MondayBased(start);
  if (weekday > 3 && value - start < 6 - weekday) {  // before the year's first week
    start = StartOfYearDate(value - 7);
    weekday = MondayBased(start);
  }
  start -= weekday + 1 + (weekday <= 3 ? 7 : 0);
  const int week = static_cast<int>((value - start) / 7);
  if (week > 52) {
    const TDateTime next = StartOfYearDate(start + 400);
    const int nextWeekday = MondayBased(next);
    if (nextWeekday <= 3 && next - value < nextWeekday) return 1;
  }
  return week;
}

TDateTimeFormat::TDateTimeFormat(StringView format) {
  const String upper = UpperCase(format);
  bool fill = true;
  for (size_t i = 0; i < format.size();) {
    Element e{};
    e.Start = static_cast<uint16_t>(FLiterals.size());
    const char16_t c = format[i];
    if (c == u'"') {
      const size_t end = std::min(format.find(u'"', i + 1), format.size());
      e.Kind = kLiteral;
      FLiterals += format.substr(i + 1, end - i - 1);
      i = end + 1;
    } else if (IsPunctuation(c)) {
      e.Kind = kPunctuation;
      while (i < format.size() && IsPunctuation(format[i])) FLiterals += format[i++];
    } else {
      const auto name = std::find_if(std::begin(kNames), std::end(kNames), [&](const Name& n) {
        return StringView(upper).substr(i).starts_with(n.Text);
      });
      if (name == std::end(kNames) || FLiterals.size() > 60000)
        throw Exception(u"ORA-01821 date format not recognized");
      const size_t length = StringView(name->Text).size();
      e.Kind = name->Is;
      e.Digits = name->Digits;
      e.Width = fill ? e.Digits : 1;
      e.Fill = fill;
      e.LowerFirst = IsLower(c);
      e.LowerRest = e.LowerFirst || (length > 1 && IsLower(format[i + 1]));
      i += length;
      if (e.Kind == kFraction && i < format.size() && format[i] >= u'1' && format[i] <= u'9')
        e.Digits = static_cast<uint8_t>(format[i++] - u'0');
      if (e.Kind == kFillMode) fill = !fill;
      if (e.Kind == kFillMode || e.Kind == kNothing) continue;
    }
    e.Length = static_cast<uint16_t>(FLiterals.size() - e.Start);
    FElements.push_back(e);
  }
}

void TDateTimeFormat::AppendText(const TOCIDateTime& value, int fractionDigits, String& into) const {
  if (value.IsNull()) return;
  std::optional<int> zone;
  if (value.DescriptorType() != dtypeTimestamp) {
    int hour, minute;
    value.GetTimeZoneOffset(hour, minute);
    zone = hour * 60 + minute;
  }
  Append(value.Value(), zone, fractionDigits, into);
}

void TDateTimeFormat::AppendText(std::span<const uint8_t> dateOrTimestamp, int fractionDigits,
                                 String& into) const {
  if (!dateOrTimestamp.empty()) Append(dateOrTimestamp, std::nullopt, fractionDigits, into);
}

void TDateTimeFormat::Append(std::span<const uint8_t> value, std::optional<int> zone, int fractionDigits,
                             String& into) const {
  TDateTimeFields f = DecodeDateTime(value);
  if (zone) f.Shift(*zone);
  const int absYear = std::abs(f.Year);

  auto date = [&] { return EncodeDate(f.Year, f.Month, f.Day); };
  auto dateTime = [&] { return date() + (f.Hour * 60 + f.Minute) / 1440.0 + f.Second / 86400.0; };
  auto zoneMinutes = [&] { return zone ? *zone : LocalUtcOffset(); };
  auto month0 = [&] {
    if (f.Month < 1 || f.Month > 12) throw Exception(u"ORA-01843 not a valid month");
    return static_cast<size_t>(f.Month - 1);
  };

  Output out(into);
  for (const Element& e : FElements) {
    auto number = [&](int n) { out.Number(static_cast<unsigned>(n), e.Width); };
    auto name = [&](const String& text, size_t width) {
      out.Cased(text, e.LowerFirst, e.LowerRest);
      if (e.Fill)
        for (size_t i = text.size(); i < width; ++i) out.Put(u' ');
    };
    auto mark = [&](const char16_t* text) { out.Cased(text, e.LowerFirst, e.LowerFirst); };
    switch (e.Kind) {
      case kLiteral:
      case kPunctuation:
        if (e.Length == 1)
          out.Put(FLiterals[e.Start]);
        else
          out.Put({FLiterals.data() + e.Start, e.Length});
        break;
      case kEra:
        mark(f.Year < 0 ? u"BC" : u"AD");
        break;
      case kDottedEra:
        mark(f.Year < 0 ? u"B.C." : u"A.D.");
        break;
      case kHalfDay:
        mark(f.Hour > 11 ? u"PM" : u"AM");
        break;
      case kDottedHalfDay:
        mark(f.Hour > 11 ? u"P.M." : u"A.M.");
        break;
      case kCentury:
        number((absYear - 1) / 100 + 1);
        break;
      case kDayOfWeek:
        number(DayOfWeek(date()));
        break;
      case kDay:
        number(f.Day);
        break;
      case kDayOfYear: {
        int days = f.Day;
        for (int m = 1; m < f.Month; ++m) days += DaysInServerMonth(f.Year, m);
        number(days);
        break;
      }
      case kShortDayName:
        name(FormatSettings.ShortDayNames[static_cast<size_t>(DayOfWeek(date()) - 1)], 0);
        break;
      case kLongDayName:
        name(FormatSettings.LongDayNames[static_cast<size_t>(DayOfWeek(date()) - 1)], 9);
        break;
      case kFraction: {
        const int digits = std::clamp(e.Digits ? e.Digits : fractionDigits, 0, 9);
        if (digits > 0)
          out.Number(f.Nanoseconds % 1000000000 / static_cast<unsigned>(kPowers[9 - digits]), digits);
        break;
      }
      case kHour24:
        number(f.Hour);
        break;
      case kHour12:
        number((f.Hour + 11) % 12 + 1);
        break;
      case kIsoYear:
      case kYear:
      case kRoundedYear:
        number(absYear % kPowers[e.Digits]);
        break;
      case kWeekOfYear:
        number(WeekOfYearNumber(dateTime()));
        break;
      case kJulianDay:
        number(static_cast<int>(date()) + 2415019);
        break;
      case kMinute:
        number(f.Minute);
        break;
      case kMonth:
        number(f.Month);
        break;
      case kShortMonthName:
        name(FormatSettings.ShortMonthNames[month0()], 0);
        break;
      case kLongMonthName:
        name(FormatSettings.LongMonthNames[month0()], 9);
        break;
      case kQuarter:
        number((f.Month - 1) / 3 + 1);
        break;
      case kRomanMonth:
        name(kRomanMonths[month0()], 0);
        break;
      case kSecond:
        number(f.Second);
        break;
      case kSecondOfDay:
        number((f.Hour * 60 + f.Minute) * 60 + f.Second);
        break;
      case kSignedYear:
        out.Put(f.Year < 0 ? u'-' : u' ');
        number(absYear);
        break;
      case kZoneHour:
        out.Put(zoneMinutes() < 0 ? u'-' : u'+');
        number(std::abs(zoneMinutes()) / 60);
        break;
      case kZoneMinute:
        number(std::abs(zoneMinutes()) % 60);
        break;
      case kZone:
        out.Put(zoneMinutes() < 0 ? u'-' : u'+');
        out.Number(static_cast<unsigned>(std::abs(zoneMinutes()) / 60), 2);
        out.Put(u':');
        out.Number(static_cast<unsigned>(std::abs(zoneMinutes()) % 60), 2);
        break;
      case kWeekOfMonth:
        number((f.Day - 1) / 7 + 1);
        break;
      case kSeparator:
        out.Put(FormatSettings.DecimalSeparator);
        break;
      case kYearWithComma:
        out.Number(static_cast<unsigned>(absYear / 1000), 1);
        out.Put(u',');
        out.Number(static_cast<unsigned>(absYear % 1000), 3);
        break;
      default:
        break;
    }
  }
  out.Flush();
}

namespace {

// Reads the text of a date element by element. Fields that no element gave stay unset.
class Reader {
 public:
  explicit Reader(StringView text) : FText(text) { DecodeDate(Today(), FThisYear, FThisMonth, FThisDay); }

  // `min` characters must be left; the texts are tried without regard to case, the longest match counts.
  template <class Texts>
  int OneOf(const Texts& texts, size_t min, const char16_t* message, bool padded = false) {
    if (FText.size() - FAt < min) throw Exception(u"ORA-01840 input value not long enough for date format");
    int best = -1;
    size_t length = 0;
    for (size_t i = 0; i < std::size(texts); ++i) {
      const StringView text = texts[i];
      if (text.size() > length && AnsiSameText(FText.substr(FAt, text.size()), text))
        best = static_cast<int>(i), length = text.size();
    }
    if (best < 0) throw Exception(message);
    FAt += length;
    if (padded)
      while (FAt < FText.size() && FText[FAt] == u' ') ++FAt;
    return best;
  }

  int Number(int digits, int min, int max, const char16_t* message) {
    return ReadFieldNumber(FText, FAt, digits, min, max, message);
  }

  void Literal(StringView text) {
    for (size_t i = 0; i < text.size() && FAt < FText.size(); ++i, ++FAt)
      if (!AnsiSameText(text.substr(i, 1), FText.substr(FAt, 1)))
        throw Exception(u"ORA-01861 literal does not match format string");
  }

  // Any punctuation matches any other, and any number of it. A "-" that the format does not account for is
  // the sign of what follows.
  void Punctuation(StringView format) {
    const size_t start = FAt;
    while (FAt < FText.size() && IsPunctuation(FText[FAt])) ++FAt;
    const bool minus = FAt > start && FText[FAt - 1] == u'-';
    FExtraMinus = minus && FAt - start > format.size();
    FMinus = FExtraMinus || (minus && !format.ends_with(u'-'));
  }

  void Era(std::span<const StringView> texts) {
    if (FSignedYear) throw Exception(u"ORA-01819 signed year precludes use of BC/AD");
    FEra = OneOf(texts, texts[0].size(), u"ORA-01856 BC/B.C. or AD/A.D. required");
  }

  void HalfDay(std::span<const StringView> texts) {
    if (FHours == 24) throw Exception(u"ORA-01818 'HH24' precludes use of meridian indicator");
    FHours = 12;
    FHalfDay = OneOf(texts, texts[0].size(), u"ORA-01855 AM/A.M. or PM/P.M. required");
  }

  void Hour(bool all24) {
    if (all24 && FHours == 12) throw Exception(u"ORA-01818 'HH24' precludes use of meridian indicator");
    FHours = all24 ? 24 : 12;
    FHour = all24 ? Number(2, 0, 23, u"ORA-01850 hour must be between 0 and 23")
                  : Number(2, 0, 12, u"ORA-01849 hour must be between 1 and 12");
  }

  void Year(Kind kind, int digits) {
    if (kind == kSignedYear) {
      if (FEra >= 0) throw Exception(u"ORA-01819 signed year precludes use of BC/AD");
      FSignedYear = true;
      if (FAt < FText.size() && StringView(u" +-").find(FText[FAt]) != StringView::npos)
        FExtraMinus = FText[FAt++] == u'-';
      const auto message = u"ORA-01841 (full) year must be between -4713 and +9999, and not be 0";
      FYear = Number(4, 0, 9999, message);
      if (FExtraMinus) FYear = -*FYear;
      if (*FYear < -4713) throw Exception(message);
      return;
    }
    const bool wide = kind == kRoundedYear || digits == 2;
    const int value = Number(wide ? 4 : digits, 0, 9999, u"");
    if (kind == kRoundedYear && value < 100) {  // the nearest year that ends so, with 50 as the turn
      const int rest = FThisYear % 100;
      FYear = (FThisYear / 100 + (value < 50 && rest >= 50) - (value >= 50 && rest < 50)) * 100 + value;
    } else if (wide && value >= 100) {
      FYear = value;
    } else {
      FYear = digits == 4 ? value : FThisYear / kPowers[digits] * kPowers[digits] + value;
    }
  }

  void Fraction(int digits) {
    if (!FFractionDue) return;
    if (digits == 0) digits = 9;
    const size_t start = FAt;
    const int value = Number(digits, 0, 999999999, u"");
    if (FAt < FText.size() && FText[FAt] >= u'0' && FText[FAt] <= u'9')
      throw Exception(u"ORA-01880 the fractional seconds must be between 0 and 999999999");
    Nanoseconds = static_cast<uint32_t>(value * kPowers[9 - (FAt - start)]);
  }

  void Separator() {
    size_t at = FAt;
    while (at < FText.size() && IsPunctuation(FText[at]) && FText[at] != FormatSettings.DecimalSeparator)
      ++at;
    FFractionDue = at < FText.size() && FText[at] == FormatSettings.DecimalSeparator;
    if (!FFractionDue) return;
    FAt = at + 1;
    Punctuation({});
  }

  void ZoneHour() {
    if (FAt < FText.size() && (FText[FAt] == u'-' || FText[FAt] == u'+')) FMinus = FText[FAt++] == u'-';
    FZoneMinus = std::exchange(FMinus, false);
    FZone = FZone.value_or(0) % 60 +
            60 * ZoneNumber(FZoneMinus ? 12 : 13, u"ORA-01874 time zone hour must be between -12 and 13");
  }

  void ZoneMinute() {
    if (FAt < FText.size() && (FText[FAt] == u'-' || FText[FAt] == u'+')) ++FAt;
    FZone = FZone.value_or(0) / 60 * 60 +
            ZoneNumber(59, u"ORA-01875 time zone minute must be between -59 and 59");
  }

  void Zone() {
    const bool blank = FAt == FText.size() || FText[FAt] == u' ';
    ZoneHour();
    if (blank) return;
    if (FAt == FText.size() || FText[FAt] != u':') throw Exception(u"ORA-01821 date format not recognized");
    ++FAt;
    ZoneMinute();
  }

  void Finish(TOCIDateTime& into) {
    while (FAt < FText.size() && FText[FAt] <= u' ') ++FAt;
    if (FAt < FText.size())
      throw Exception(u"ORA-01830 date format picture ends before converting entire input string");
    int year = FYear.value_or(FThisYear);
    if (FEra == 1) year = -year;
    if (DayOfYear) {
      if (*DayOfYear > DaysInServerYear(year))
        throw Exception(u"ORA-01848 day of year must be between 1 and 365 (366 for leap year)");
      int month = 1, day = *DayOfYear;
      for (int days; day > (days = DaysInServerMonth(year, month)); day -= days) ++month;
      if (Month.value_or(month) != month) throw Exception(u"ORA-01833 month conflicts with Julian date");
      if (Day.value_or(day) != day) throw Exception(u"ORA-01834 day of month conflicts with Julian date");
      Month = month, Day = day;
    }
    const int month = Month.value_or(FThisMonth), day = Day.value_or(1);
    if (day > DaysInServerMonth(year, month))
      throw Exception(u"ORA-01839 date not valid for month specified");
    if (year == 0) throw Exception(u"ORA-01841 (full) year must be between -4713 and +9999, and not be 0");
    if (Weekday && *Weekday != DayOfWeek(EncodeDate(year, month, day)))
      throw Exception(u"ORA-01835 day of week conflicts with Julian date");
    const int hour = FHours == 12 ? FHour % 12 + (FHalfDay == 1 ? 12 : 0) : FHour;
    const int zone = FZone ? (FZoneMinus ? -*FZone : *FZone) : LocalUtcOffset();
    into.Construct(year, month, day, hour, Minute, Second, Nanoseconds, zone);
  }

  std::optional<int> Month, Day, DayOfYear, Weekday;
  int Minute = 0, Second = 0;
  uint32_t Nanoseconds = 0;

 private:
  int ZoneNumber(int max, const char16_t* message) {
    if (FAt == FText.size() || FText[FAt] == u' ') return 0;
    return Number(2, 0, max, message);
  }

  StringView FText;
  size_t FAt = 0;
  int FThisYear, FThisMonth, FThisDay;
  std::optional<int> FYear, FZone;  // the zone's minutes, without the sign
  int FHour = 0, FHours = 0;        // FHours: 12 or 24 once the clock is known
  int FEra = -1, FHalfDay = -1;     // 1: BC, PM
  bool FSignedYear = false, FFractionDue = true;
  bool FMinus = false, FExtraMinus = false;  // see Punctuation
  bool FZoneMinus = false;
};

}  // namespace

void TDateTimeFormat::Parse(StringView text, TOCIDateTime& into) const {
  static constexpr StringView eras[] = {u"AD", u"BC"}, dottedEras[] = {u"A.D.", u"B.C."};
  static constexpr StringView halves[] = {u"AM", u"PM"}, dottedHalves[] = {u"A.M.", u"P.M."};
  static constexpr auto badMonth = u"ORA-01843 not a valid month";
  static constexpr auto badWeekday = u"ORA-01846 not a valid day of the week";
  Reader r(text);
  for (const Element& e : FElements) {
    switch (e.Kind) {
      case kLiteral:
        r.Literal(StringView(FLiterals).substr(e.Start, e.Length));
        break;
      case kPunctuation:
        r.Punctuation(StringView(FLiterals).substr(e.Start, e.Length));
        break;
      case kEra:
        r.Era(eras);
        break;
      case kDottedEra:
        r.Era(dottedEras);
        break;
      case kHalfDay:
        r.HalfDay(halves);
        break;
      case kDottedHalfDay:
        r.HalfDay(dottedHalves);
        break;
      case kDayOfWeek:
        r.Weekday = r.Number(1, 1, 7, badWeekday);
        break;
      case kShortDayName:
        r.Weekday = r.OneOf(FormatSettings.ShortDayNames, 3, badWeekday) + 1;
        break;
      case kLongDayName:
        r.Weekday = r.OneOf(FormatSettings.LongDayNames, 1, badWeekday, true) + 1;
        break;
      case kDay:
        r.Day = r.Number(2, 1, 31, u"ORA-01847 day of month must be between 1 and last day of month");
        break;
      case kDayOfYear:
        r.DayOfYear =
            r.Number(3, 1, 366, u"ORA-01848 day of year must be between 1 and 365 (366 for leap year)");
        break;
      case kFraction:
        r.Fraction(e.Digits);
        break;
      case kHour24:
      case kHour12:
        r.Hour(e.Kind == kHour24);
        break;
      case kMinute:
        r.Minute = r.Number(2, 0, 59, u"ORA-01851 minutes must be between 0 and 59");
        break;
      case kSecond:
        r.Second = r.Number(2, 0, 59, u"ORA-01852 seconds must be between 0 and 59");
        break;
      case kMonth:
        r.Month = r.Number(2, 1, 12, badMonth);
        break;
      case kShortMonthName:
        r.Month = r.OneOf(FormatSettings.ShortMonthNames, 3, badMonth) + 1;
        break;
      case kLongMonthName:
        r.Month = r.OneOf(FormatSettings.LongMonthNames, 1, badMonth, true) + 1;
        break;
      case kRomanMonth:
        r.Month = r.OneOf(kRomanMonths, 1, badMonth) + 1;
        break;
      case kYear:
      case kRoundedYear:
      case kSignedYear:
        r.Year(static_cast<Kind>(e.Kind), e.Digits);
        break;
      case kSeparator:
        r.Separator();
        break;
      case kCentury:
      case kZoneName:
        break;
      case kZoneHour:
      case kZoneMinute:
      case kZone:
        if (into.DescriptorType() == dtypeTimestampTZ) {
          e.Kind == kZoneHour ? r.ZoneHour() : e.Kind == kZoneMinute ? r.ZoneMinute() : r.Zone();
          break;
        }
        [[fallthrough]];
      default:
        throw Exception(u"ORA-01821 date format not recognized");
    }
  }
  r.Finish(into);
}

}  // namespace tervak

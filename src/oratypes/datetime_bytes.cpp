#include "tervak/oratypes/datetime_bytes.h"

#include "tervak/runtime/datetime.h"

namespace tervak {

TDateTimeFields DecodeDateTime(std::span<const uint8_t> value) {
  TDateTimeFields f;
  if (value.size() < 4) return f;
  f.Year = value[0] * 100 + value[1] - 10100;
  f.Month = value[2];
  f.Day = value[3];
  if (value.size() < 7) return f;
  f.Hour = static_cast<uint8_t>(value[4] - 1);
  f.Minute = static_cast<uint8_t>(value[5] - 1);
  f.Second = static_cast<uint8_t>(value[6] - 1);
  if (value.size() < 11) return f;
  f.Nanoseconds = uint32_t{value[7]} << 24 | uint32_t{value[8]} << 16 | uint32_t{value[9]} << 8 | value[10];
  return f;
}

void EncodeDateTime(std::span<uint8_t> value, const TDateTimeFields& f) {
  const int bytes[] = {f.Year / 100 + 100, f.Year % 100 + 100, f.Month,     f.Day,
                       f.Hour + 1,         f.Minute + 1,       f.Second + 1};
  for (size_t i = 0; i < 7; ++i) value[i] = static_cast<uint8_t>(bytes[i]);
  if (value.size() >= 11)
    for (size_t i = 0; i < 4; ++i) value[7 + i] = static_cast<uint8_t>(f.Nanoseconds >> (24 - 8 * i));
}

void TDateTimeFields::Shift(int minutes) {
  if (minutes == 0) return;
  if (Month == 0 && Day == 0) {  // a time without a date counts from the day before the first
    Month = Day = 1;
    minutes -= 1440;
  }
  const int total = Hour * 60 + Minute + minutes;
  const int days = total >= 0 ? total / 1440 : -((1439 - total) / 1440);
  const TDateTime date = EncodeDate(Year, Month, Day);
  if (days != 0) {
    DecodeDate(date + days, Year, Month, Day);
    if (Month == 0) throw EConvertError(u"The time zone takes the date out of the calendar");
    if (Year == 0) Year = days > 0 ? 1 : -1;  // there is none between them
  }
  Hour = (total - days * 1440) / 60;
  Minute = (total - days * 1440) % 60;
}

int DaysInServerYear(int year) {
  const bool leap = year > 1582 ? IsLeapYear(year) : year % 4 == 0;
  return leap ? 366 : 365;
}

int DaysInServerMonth(int year, int month) {
  if (month == 2) return DaysInServerYear(year) - 337;
  return DaysInMonth(2001, month);
}

int ReadFieldNumber(StringView text, size_t& position, int maxDigits, int min, int max,
                    const char16_t* message) {
  int value = 0, digits = 0;
  for (; digits < maxDigits && position < text.size() && text[position] >= u'0' && text[position] <= u'9';
       ++position, ++digits)
    value = value * 10 + (text[position] - u'0');
  if (digits == 0)
    throw Exception(u"ORA-01858 a non-numeric character was found where a numeric was expected");
  if (value < min || value > max) throw Exception(message);
  return value;
}

}  // namespace tervak

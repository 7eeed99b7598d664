#include "oratypes/datetime_bytes.h"

#include "runtime/datetime.h"

namespace tervak {

void EncodeDatePart(std::span<uint8_t> value, int year, int month, int day) {
  value[0] = static_cast<uint8_t>(year / 100 % 100 + 100);
  value[1] = static_cast<uint8_t>(year % 100 + 100);
  value[2] = static_cast<uint8_t>(month);
  value[3] = static_cast<uint8_t>(day);
}

void DecodeDatePart(std::span<const uint8_t> value, int& year, int& month, int& day) {
  if (value.size() < 4) {
    year = month = day = 0;
    return;
  }
  year = value[0] * 100 + value[1] - 10100;
  month = value[2];
  day = value[3];
}

void EncodeTimePart(std::span<uint8_t> value, int hour, int minute, int second, uint32_t nanoseconds) {
  value[4] = static_cast<uint8_t>(hour + 1);
  value[5] = static_cast<uint8_t>(minute + 1);
  value[6] = static_cast<uint8_t>(second + 1);
  if (value.size() >= 11)
    for (size_t i = 0; i < 4; ++i) value[7 + i] = static_cast<uint8_t>(nanoseconds >> (24 - 8 * i));
}

void DecodeTimePart(std::span<const uint8_t> value, int& hour, int& minute, int& second,
                    uint32_t& nanoseconds) {
  hour = minute = second = 0, nanoseconds = 0;
  if (value.size() < 7) return;
  hour = static_cast<uint8_t>(value[4] - 1);
  minute = static_cast<uint8_t>(value[5] - 1);
  second = static_cast<uint8_t>(value[6] - 1);
  if (value.size() >= 11)
    nanoseconds = uint32_t{value[7]} << 24 | uint32_t{value[8]} << 16 | uint32_t{value[9]} << 8 | value[10];
}

void ShiftDateFields(int& year, int& month, int& day, int& hour, int& minute, int minutes) {
  if (month == 0 && day == 0) {  // a time without a date counts from the day before the first
    month = day = 1;
    minutes -= 1440;
  }
  // 4000 years keep weekdays and leap years, and bring early years into the range of the calendar.
  const int raised = year > 1900 ? 0 : (1900 - year) / 4000 * 4000 + 4000;
  const int total = hour * 60 + minute + minutes;
  const int days = total >= 0 ? total / 1440 : -((1439 - total) / 1440);
  const TDateTime date = EncodeDate(year + raised, month, day) + days;
  DecodeDate(date, year, month, day);
  year -= raised;
  hour = (total - days * 1440) / 60;
  minute = (total - days * 1440) % 60;
}

size_t GetValueLength(std::span<const uint8_t> value, uint32_t descriptorType) {
  if (value.size() < 11) return 7;
  if (value.size() >= 13 && (value[11] || value[12] || descriptorType == dtypeTimestampTZ)) return 13;
  return value[7] || value[8] || value[9] || value[10] ? 11 : 7;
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

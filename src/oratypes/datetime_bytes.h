// The bytes of DATE and TIMESTAMP values.
//
//   0  century + 100     (years are signed: -4712 is 53, 88)
//   1  year of the century + 100
//   2  month
//   3  day
//   4  hour + 1
//   5  minute + 1
//   6  second + 1
//   7  nanoseconds, 4 bytes, big endian; absent in a DATE, and in a TIMESTAMP when 0
//  11  zone of a TIMESTAMP WITH TIME ZONE, 2 bytes; the rest of the value is then in UTC
//      hours + 20, minutes + 60; or, with bit 7 set, a region: see zones.h
#pragma once

#include <span>

#include "tervak/runtime/text.h"

namespace tervak {

enum TDescriptorType : uint32_t { dtypeTimestamp = 68, dtypeTimestampTZ = 69, dtypeTimestampLTZ = 70 };

struct TDateTimeFields {
  int Year = 0, Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0;
  uint32_t Nanoseconds = 0;

  void Shift(int minutes);  // raises EConvertError for fields that are no date
};

// Values may have any length when they are read: fields that are not there are 0. Written are 7, 11 or 13 bytes;
// those of the zone stay as they are.
TDateTimeFields DecodeDateTime(std::span<const uint8_t> value);
void EncodeDateTime(std::span<uint8_t> value, const TDateTimeFields& fields);

// The server's calendar: Julian up to 1582.
int DaysInServerMonth(int year, int month);
int DaysInServerYear(int year);

// Reads up to maxDigits digits at `position` and moves it. Raises ORA-01858 without a digit, and `message`
// outside min..max.
int ReadFieldNumber(StringView text, size_t& position, int maxDigits, int min, int max,
                    const char16_t* message);

}  // namespace tervak

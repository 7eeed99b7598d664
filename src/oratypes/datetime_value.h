// One TIMESTAMP, with or without a zone: what a date-time descriptor holds.
#pragma once

#include <array>

#include "tervak/oratypes/datetime_bytes.h"
#include "tervak/runtime/format_settings.h"

namespace tervak {

class TOCIDateTime {
 public:
  explicit TOCIDateTime(uint32_t descriptorType = dtypeTimestamp) : FDescriptorType(descriptorType) {}

  std::span<const uint8_t> Value() const { return {FValue.data(), FLength}; }  // empty: null
  // A DATE too; raises when it is neither. Zoned values in local form become those in UTC.
  void SetValue(std::span<const uint8_t> value);
  bool IsNull() const { return FLength == 0; }
  void Clear() { FLength = 0; }
  uint32_t DescriptorType() const { return FDescriptorType; }

  // Raises ORA-01870 for different kinds of values and for null. Values order by their instant.
  int Compare(const TOCIDateTime& other) const;

  enum : uint32_t {  // what Check() finds wrong
    BadDay = 0x1,
    DayBelow = 0x2,
    BadMonth = 0x4,
    MonthBelow = 0x8,
    BadYear = 0x10,
    YearBelow = 0x20,
    BadHour = 0x40,
    BadMinute = 0x100,
    BadSecond = 0x400,
    YearZero = 0x2000,
    BadZone = 0x4000
  };
  uint32_t Check() const;

  // The fields are those of the value's own zone: "+05:30", "-00:30"; empty is the machine's.
  void Construct(int year, int month, int day, int hour, int minute, int second, uint32_t nanoseconds,
                 StringView timeZone = {});
  void Construct(int year, int month, int day, int hour, int minute, int second, uint32_t nanoseconds,
                 int zoneMinutes);
  TDateTimeFields Fields() const;  // zeros for null
  void GetDate(int& year, int& month, int& day) const;
  void GetTime(int& hour, int& minute, int& second, uint32_t& nanoseconds) const;

  // Hour and minute carry the same sign. ORA-01878 for a TIMESTAMP without a zone.
  void GetTimeZoneOffset(int& hour, int& minute) const;
  int ZoneMinutes() const;                       // 0 for a TIMESTAMP without a zone
  void SetTimeZoneOffset(int hour, int minute);  // the instant stays; only for WITH TIME ZONE
  String GetTimeZoneName() const;                // "+05:30"

  // By Oracle's format models: see datetime_format.h.
  void Parse(StringView text, StringView format);  // a text that does not fit leaves the value as it was
  String ToString(StringView format, int fractionDigits) const;

 private:
  void Resize(size_t length);

  std::array<uint8_t, 13> FValue{};
  uint8_t FLength = 0;
  uint32_t FDescriptorType;
};

}  // namespace tervak

#include "tervak/oratypes/zones.h"

#include <algorithm>
#include <array>

#include "tervak/oratypes/datetime_bytes.h"
#include "tervak/oratypes/time_zone_table.h"
#include "tervak/runtime/datetime.h"

namespace tervak {
namespace {

int RegionId(uint8_t zoneByte1, uint8_t zoneByte2) { return (zoneByte1 & 0x7F) << 6 | zoneByte2 >> 2; }

// The row of a region by its 13-bit id.
int FindRow(int id) {
  static const std::array<int16_t, 8192> rows = [] {
    std::array<int16_t, 8192> result;
    result.fill(-1);
    for (int i = 0; i < ZoneRegionCount; ++i) result[ZoneRegions[i].Code] = static_cast<int16_t>(i);
    return result;
  }();
  return rows[static_cast<size_t>(id)];
}

uint64_t Period(int index) {
  uint64_t value = 0;
  for (const char *p = ZonePeriods + index * 6, *end = p + 6; p < end; ++p)
    value = value << 6 | static_cast<uint64_t>(*p - '0');
  return value;
}

// The value in `length` bytes, moved by some minutes; seconds and fraction are copied.
Bytes Shifted(std::span<const uint8_t> value, size_t length, int minutes) {
  Bytes result(length);
  std::copy_n(value.begin(), std::min(length, value.size()), result.begin());
  if (minutes == 0) return result;
  TDateTimeFields fields = DecodeDateTime(value);
  fields.Shift(minutes);
  EncodeDateTime(result, fields);
  return result;
}

Bytes Copy(std::span<const uint8_t> value) { return {value.begin(), value.end()}; }

}  // namespace

int FindTimeZone(uint8_t zoneByte1, uint8_t zoneByte2) {
  const int row = FindRow(RegionId(zoneByte1, zoneByte2));
  return row >= 0 && ZoneRegions[row].PeriodCount > 0 ? row : -1;
}

int FindTimeZone(StringView name) {
  for (int i = 0; i < ZoneRegionCount; ++i)
    if (ZoneRegions[i].PeriodCount > 0 && SameText(FromUtf8(ZoneRegions[i].Name), name)) return i;
  return -1;
}

int GetRegionOffset(std::span<const uint8_t> utc, int region) {
  const TDateTimeFields f = DecodeDateTime(utc);
  // The last period that starts at or before the value.
  int first = ZoneRegions[region].FirstPeriod;
  int last = first + ZoneRegions[region].PeriodCount - 1;
  if (f.Year < 1800) last = first;
  if (f.Year > 2100) first = last;
  if (first < last) {
    constexpr int from1800 = -36522;
    const int64_t minutes =
        (static_cast<int64_t>(EncodeDate(f.Year, f.Month, f.Day)) - from1800) * 1440 + f.Hour * 60 + f.Minute;
    while (first < last) {
      const int middle = (first + last + 1) / 2;
      if (static_cast<int64_t>(Period(middle) >> 9) <= minutes)
        first = middle;
      else
        last = middle - 1;
    }
  }
  return ZoneOffsets[Period(first) & 0x1FF];
}

int GetLocalRegionOffset(std::span<const uint8_t> local, int region) {
  const int guess = GetRegionOffset(local, region);
  return GetRegionOffset(Shifted(local, local.size(), -guess), region);
}

Bytes ConvertTZToUtcForm(std::span<const uint8_t> value) {
  Bytes result = Copy(value);
  if (value.size() < 13) return result;
  if (value[11] & 0x80) {
    const int region = FindTimeZone(value[11], value[12]);
    // Unsure: which region values a server marks as local.
    if (region >= 0 && value[12] & 3) {
      result = Shifted(value, value.size(), -GetLocalRegionOffset(value, region));
      result[12] &= 0xFC;
    }
    const int row = region >= 0 ? -1 : FindRow(RegionId(value[11], value[12]));
    if (row < 0 || ZoneRegions[row].FixedOffset == kNoOffset) return result;
    result[11] = static_cast<uint8_t>(ZoneRegions[row].FixedOffset / 60 + 20);
    result[12] = static_cast<uint8_t>(ZoneRegions[row].FixedOffset % 60 + 60);
  } else if (value[11] & 0x40) {
    const uint8_t hours = value[11] & 0x3F;
    result = Shifted(value, value.size(), -((hours - 20) * 60 + value[12] - 60));
    result[11] = hours;
  }
  return result;
}

Bytes ConvertTZToTimeStamp(std::span<const uint8_t> value) {
  if (value.size() < 13) return Copy(value);
  const Bytes utc = ConvertTZToUtcForm(value);
  int minutes = (utc[11] - 20) * 60 + utc[12] - 60;
  if (utc[11] & 0x80) {
    const int region = FindTimeZone(utc[11], utc[12]);
    minutes = region < 0 ? 0 : GetRegionOffset(utc, region);
  }
  return Shifted(utc, 11, minutes);
}

}  // namespace tervak

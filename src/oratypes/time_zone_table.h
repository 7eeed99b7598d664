// The table behind zones.h, made by scripts/make-time-zone-table.
#pragma once

#include <cstdint>

namespace tervak {

constexpr int16_t kNoOffset = INT16_MIN;

struct TZoneRegion {
  uint16_t Code;
  int16_t FixedOffset;  // minutes, for regions without a history
  uint16_t FirstPeriod, PeriodCount;
  const char* Name;  // "": without a history
};
extern const TZoneRegion ZoneRegions[];
extern const int ZoneRegionCount;

// A period is six characters, '0' to 'o' with 6 bits each: 27 bits of minutes from 1800-01-01 UTC to its
// start, 9 bits of index into ZoneOffsets. The first one of a region starts at 0.
extern const char ZonePeriods[];
extern const int16_t ZoneOffsets[];  // minutes east of UTC

}  // namespace tervak

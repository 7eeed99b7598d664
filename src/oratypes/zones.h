// Time-zone regions, and whole values carried from one zone to another.
//
// The two zone bytes of a region hold bit 7 and a 13-bit id: 7 bits in the first byte, 6 in the upper bits
// of the second. Values with a zone travel in two forms: with their date and time in UTC, or in "local
// form" with local ones, marked by bit 6 of the first zone byte (offsets) or bits 0 and 1 of the second
// (regions).
#pragma once

#include <span>

#include "tervak/runtime/text.h"

namespace tervak {

int FindTimeZone(uint8_t zoneByte1, uint8_t zoneByte2);         // in ZoneRegions; -1: unknown
int FindTimeZone(StringView name);                              // likewise
int GetRegionOffset(std::span<const uint8_t> utc, int region);  // minutes east of UTC at that time
// The same for a date and time of the region itself. In the hour that an autumn repeats the later one counts.
int GetLocalRegionOffset(std::span<const uint8_t> local, int region);

// Both give a new value.
Bytes ConvertTZToUtcForm(std::span<const uint8_t> value);
Bytes ConvertTZToTimeStamp(std::span<const uint8_t> value);  // the local date and time, without the zone

}  // namespace tervak

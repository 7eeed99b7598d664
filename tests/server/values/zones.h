// Time zones: offsets, and a few regions by their names and numbers.
//
// The two zone bytes of a TIMESTAMP WITH TIME ZONE: hour + 20 and minute + 60; or of a region 80 + the upper bits of
// its number, and its lower six bits * 4. Date and time before them are UTC, unless 40 is set in the first byte of an
// offset, or 3 in the second of a region: then they are local.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tervak::standin {

struct Region {
  int number;
  std::string_view name;
  int minutes;          // east of UTC
  bool summer = false;  // an hour more from the last Sunday of March to that of October, at 1:00 UTC

  int OffsetAt(int64_t utcSeconds) const;
};
const Region* FindRegion(std::string_view name);
const Region* FindRegion(int number);  // nullptr for 0, raises for an unknown one

// A session's time zone, "+05:30" or a region's name, in minutes at this time.
int ZoneMinutes(std::string_view zone, int64_t utcSeconds);

// The same value with local date and time.
std::string LocalForm(std::string_view zoned);

}  // namespace tervak::standin

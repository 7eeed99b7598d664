#include "server/values/zones.h"

#include <cstdio>

#include "server/values/values.h"

namespace tervak::standin {

static constexpr Region kRegions[] = {{5121, "UTC", 0},
                                      {61, "Africa/Casablanca", 60},
                                      {267, "Asia/Tokyo", 540},
                                      {772, "Asia/Kolkata", 330},
                                      {383, "Europe/Berlin", 60, true}};

int Region::OffsetAt(int64_t utcSeconds) const {
  if (!summer) return minutes;
  Moment m = Moment::FromSeconds(utcSeconds);
  auto lastSunday = [&](int month) {
    Moment end;
    end.year = m.year, end.month = month, end.day = 31, end.hour = 1;
    int64_t weekday = ((end.Days() + 4) % 7 + 7) % 7;  // Sunday 0
    return end.Seconds() - weekday * 86400;
  };
  return utcSeconds >= lastSunday(3) && utcSeconds < lastSunday(10) ? minutes + 60 : minutes;
}

const Region* FindRegion(std::string_view name) {
  for (auto& r : kRegions)
    if (Upper(r.name) == Upper(name)) return &r;
  return nullptr;
}

const Region* FindRegion(int number) {
  if (number == 0) return nullptr;
  for (auto& r : kRegions)
    if (r.number == number) return &r;
  throw OraError(1882, "timezone region not found");
}

int ZoneMinutes(std::string_view zone, int64_t utcSeconds) {
  if (const Region* region = FindRegion(zone)) return region->OffsetAt(utcSeconds);
  int hours = 0, minutes = 0;
  if (sscanf(std::string(zone).c_str(), "%d:%d", &hours, &minutes) != 2) return 0;
  return hours * 60 + (zone[0] == '-' ? -minutes : minutes);
}

std::string LocalForm(std::string_view zoned) {
  Moment m = Moment::FromWire(zoned);
  std::string out = m.Stamp() + std::string(zoned.substr(11));
  if (m.region)
    out[12] = static_cast<char>(out[12] | 3);
  else
    out[11] = static_cast<char>(out[11] | 0x40);
  return out;
}

}  // namespace tervak::standin

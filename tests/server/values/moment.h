// Dates, time stamps and intervals.
//
//   DATE       century + 100, year of century + 100, month, day, hour + 1, minute + 1, second + 1
//   TIMESTAMP  DATE, nanoseconds (4, big endian); with time zone, in UTC: hour + 20, minute + 60
//   INTERVAL   year or day + 80000000 (4), then month + 60, or hour, minute, second + 60, nanoseconds + 80000000
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tervak::standin {

struct Moment {
  int year = 1, month = 1, day = 1, hour = 0, minute = 0, second = 0;
  int nanos = 0;
  int zone = 0;    // minutes east of UTC
  int region = 0;  // the zone's number, when it has a name

  static Moment FromWire(std::string_view bytes);  // zoned values come out in their own zone
  static Moment FromSeconds(int64_t sinceEpoch);
  Moment At(int minutes, int itsRegion = 0) const;  // the same instant in another zone
  static Moment Now();
  std::string Date() const;
  std::string Stamp() const;
  std::string Zoned() const;
  int64_t Days() const;  // since 1970-01-01
  int64_t Seconds() const { return Days() * 86400 + hour * 3600 + minute * 60 + second; }
  void Check() const;  // raises for an impossible date
};
int DaysInMonth(int year, int month);
Moment AddMonths(Moment m, int64_t months);  // the last day of a month stays one
Moment Shift(const Moment& m, int64_t seconds, int64_t nanos);

struct Interval {     // all parts share the sign
  int64_t major = 0;  // months, or seconds
  int nanos = 0;
  static Interval Ym(std::string_view wire);
  static Interval Ds(std::string_view wire);
  std::string YmWire() const;
  std::string DsWire() const;
};

}  // namespace tervak::standin

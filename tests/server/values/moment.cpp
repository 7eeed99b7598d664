#include "server/values/moment.h"

#include <algorithm>
#include <ctime>

#include "server/values/errors.h"
#include "server/values/zones.h"

namespace tervak::standin {

static int64_t DaysFromCivil(int64_t y, int m, int d) {
  y -= m <= 2;
  int64_t era = (y >= 0 ? y : y - 399) / 400;
  int64_t yoe = y - era * 400, doy = (153 * (m + (m > 2 ? -3 : 9)) + 2) / 5 + d - 1;
  return era * 146097 + yoe * 365 + yoe / 4 - yoe / 100 + doy - 719468;
}

int DaysInMonth(int year, int month) {
  static const int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
  return month == 2 && leap ? 29 : days[month - 1];
}

void Moment::Check() const {
  if (month < 1 || month > 12) Raise(1843);
  if (day < 1 || day > 31) Raise(1847);
  if (day > DaysInMonth(year, month)) Raise(1839);
  if (hour < 0 || hour > 23) Raise(1850);
  if (minute < 0 || minute > 59) Raise(1851);
  if (second < 0 || second > 59) Raise(1852);
  if (year < -4712 || year > 9999 || year == 0)
    throw OraError(1841, "(full) year must be between -4713 and +9999, and not be 0");
}

int64_t Moment::Days() const { return DaysFromCivil(year, month, day); }

Moment Moment::FromSeconds(int64_t s) {
  int64_t days = s / 86400, rest = s % 86400;
  if (rest < 0) rest += 86400, --days;
  int64_t z = days + 719468, era = (z >= 0 ? z : z - 146096) / 146097, doe = z - era * 146097;
  int64_t yoe = (doe - doe / 1460 + doe / 36524 - doe / 146096) / 365,
          doy = doe - (365 * yoe + yoe / 4 - yoe / 100);
  int64_t mp = (5 * doy + 2) / 153;
  Moment m;
  m.day = static_cast<int>(doy - (153 * mp + 2) / 5 + 1);
  m.month = static_cast<int>(mp < 10 ? mp + 3 : mp - 9);
  m.year = static_cast<int>(yoe + era * 400 + (m.month <= 2));
  m.hour = static_cast<int>(rest / 3600);
  m.minute = static_cast<int>(rest / 60 % 60);
  m.second = static_cast<int>(rest % 60);
  return m;
}

Moment Moment::Now() {
  timespec t;
  clock_gettime(CLOCK_REALTIME, &t);
  Moment m = FromSeconds(t.tv_sec);
  m.nanos = static_cast<int>(t.tv_nsec / 1000 * 1000);
  return m;
}

Moment Moment::FromWire(std::string_view b) {
  if (b.size() < 7) Raise(1843);
  auto at = [&](size_t i) { return static_cast<uint8_t>(b[i]); };
  Moment m;
  m.year = (at(0) - 100) * 100 + at(1) - 100;
  m.month = at(2);
  m.day = at(3);
  m.hour = at(4) - 1;
  m.minute = at(5) - 1;
  m.second = at(6) - 1;
  m.Check();
  if (b.size() >= 11) m.nanos = static_cast<int>(at(7) << 24 | at(8) << 16 | at(9) << 8 | at(10));
  if (b.size() >= 13) {
    const Region* region = at(11) & 0x80 ? FindRegion((at(11) & 0x7f) << 6 | at(12) >> 2) : nullptr;
    const bool local = region ? at(12) & 3 : at(11) & 0x40;
    int zone = region ? region->OffsetAt(m.Seconds()) : ((at(11) & 0x3f) - 20) * 60 + at(12) - 60;
    if (region && local) zone = region->OffsetAt(m.Seconds() - zone * 60);
    if (!local) m = m.At(zone);
    m.zone = zone;
    m.region = region ? region->number : 0;
  }
  return m;
}

std::string Moment::Date() const {
  char c[7] = {static_cast<char>(year / 100 + 100),
               static_cast<char>(year % 100 + 100),
               static_cast<char>(month),
               static_cast<char>(day),
               static_cast<char>(hour + 1),
               static_cast<char>(minute + 1),
               static_cast<char>(second + 1)};
  return std::string(c, 7);
}
std::string Moment::Stamp() const {
  std::string out = Date();
  for (int shift = 24; shift >= 0; shift -= 8) out += static_cast<char>(nanos >> shift);
  return out;
}
std::string Moment::Zoned() const {
  std::string out = At(0).Stamp();
  out += static_cast<char>(region ? 0x80 | region >> 6 : zone / 60 + 20);
  out += static_cast<char>(region ? (region & 63) << 2 : zone % 60 + 60);
  return out;
}

Moment Moment::At(int minutes, int itsRegion) const {
  Moment out = FromSeconds(Seconds() + (minutes - zone) * 60);
  out.nanos = nanos;
  out.zone = minutes;
  out.region = itsRegion;
  return out;
}

Moment AddMonths(Moment m, int64_t months) {
  bool last = m.day == DaysInMonth(m.year, m.month);
  int64_t all = m.year * 12LL + m.month - 1 + months;
  m.year = static_cast<int>(all / 12);
  m.month = static_cast<int>(all % 12 + 1);
  int most = DaysInMonth(m.year, m.month);
  m.day = last ? most : std::min(m.day, most);
  m.Check();
  return m;
}

Moment Shift(const Moment& m, int64_t seconds, int64_t nanos) {
  int64_t all = m.nanos + nanos;
  int64_t carry = all >= 0 ? all / 1000000000 : -((999999999 - all) / 1000000000);
  Moment out = Moment::FromSeconds(m.Seconds() + seconds + carry);
  out.nanos = static_cast<int>(all - carry * 1000000000);
  out.zone = m.zone;
  out.region = m.region;
  out.Check();
  return out;
}

// ---- intervals

static int64_t Excess(std::string_view b, size_t at) {
  uint32_t v = 0;
  for (size_t i = 0; i < 4; ++i) v = v << 8 | static_cast<uint8_t>(b[at + i]);
  return static_cast<int64_t>(v) - 0x80000000LL;
}
static std::string PutExcess(int64_t value) {
  uint32_t v = static_cast<uint32_t>(value + 0x80000000LL);
  std::string out;
  for (int shift = 24; shift >= 0; shift -= 8) out += static_cast<char>(v >> shift);
  return out;
}

Interval Interval::Ym(std::string_view b) {
  if (b.size() != 5) Raise(1867);
  return {Excess(b, 0) * 12 + static_cast<uint8_t>(b[4]) - 60, 0};
}
Interval Interval::Ds(std::string_view b) {
  if (b.size() != 11) Raise(1867);
  auto part = [&](int i) { return static_cast<uint8_t>(b[i]) - 60; };
  return {Excess(b, 0) * 86400 + part(4) * 3600 + part(5) * 60 + part(6), static_cast<int>(Excess(b, 7))};
}
std::string Interval::YmWire() const { return PutExcess(major / 12) + static_cast<char>(major % 12 + 60); }
std::string Interval::DsWire() const {
  std::string out = PutExcess(major / 86400);
  out += static_cast<char>(major % 86400 / 3600 + 60);
  out += static_cast<char>(major % 3600 / 60 + 60);
  out += static_cast<char>(major % 60 + 60);
  return out + PutExcess(nanos);
}

}  // namespace tervak::standin

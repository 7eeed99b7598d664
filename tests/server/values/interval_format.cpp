// Intervals as text: +01-02 or +03 04:05:06.000000.
#include <cstdio>
#include <cstdlib>

#include "server/values/errors.h"
#include "server/values/formats.h"

namespace tervak::standin {

std::string FormatInterval(std::string_view wire) {
  char text[64];
  if (wire.size() == 5) {
    int64_t months = Interval::Ym(wire).major;
    snprintf(text, sizeof text, "%c%02lld-%02lld", months < 0 ? '-' : '+', std::llabs(months) / 12,
             std::llabs(months) % 12);
  } else {
    Interval i = Interval::Ds(wire);
    int64_t s = std::llabs(i.major);
    snprintf(text, sizeof text, "%c%02lld %02d:%02d:%02d.%06d", i.major < 0 || i.nanos < 0 ? '-' : '+',
             static_cast<long long>(s / 86400), static_cast<int>(s % 86400 / 3600),
             static_cast<int>(s % 3600 / 60), static_cast<int>(s % 60), std::abs(i.nanos) / 1000);
  }
  return text;
}

std::string ParseIntervalYm(std::string_view text) {
  std::string t(text);
  int years = 0, months = 0, used = 0;
  const char* at = t.c_str();
  while (*at == ' ') ++at;
  bool negative = *at == '-';
  if (*at == '-' || *at == '+') ++at;
  if (sscanf(at, "%d-%d%n", &years, &months, &used) != 2 || at[used] || months > 11) Raise(1867);
  int64_t all = years * 12LL + months;
  return Interval{negative ? -all : all, 0}.YmWire();
}

std::string ParseIntervalDs(std::string_view text) {
  std::string t(text);
  const char* at = t.c_str();
  while (*at == ' ') ++at;
  bool negative = *at == '-';
  if (*at == '-' || *at == '+') ++at;
  int days = 0, h = 0, m = 0, s = 0, used = 0;
  if (sscanf(at, "%d %d:%d:%d%n", &days, &h, &m, &s, &used) != 4 || h > 23 || m > 59 || s > 59) Raise(1867);
  at += used;
  int nanos = 0;
  if (*at == '.') {
    int digits = 0;
    while (isdigit(static_cast<uint8_t>(*++at)))
      if (digits < 9) nanos = nanos * 10 + *at - '0', ++digits;
    while (digits++ < 9) nanos *= 10;
  }
  if (*at) Raise(1867);
  int64_t all = days * 86400LL + h * 3600 + m * 60 + s;
  return Interval{negative ? -all : all, negative ? -nanos : nanos}.DsWire();
}

}  // namespace tervak::standin

// TO_CHAR, TO_DATE and their like: values to text and back by a format model.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "server/values.h"

#include "server/zones.h"

namespace tervak::standin {

namespace {

const char* const kMonths[] = {"JANUARY", "FEBRUARY", "MARCH",     "APRIL",   "MAY",      "JUNE",
                               "JULY",    "AUGUST",   "SEPTEMBER", "OCTOBER", "NOVEMBER", "DECEMBER"};
const char* const kDays[] = {"SUNDAY", "MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY", "SATURDAY"};

enum Item {
  kText,
  kSyyyy,
  kYyyy,
  kYyy,
  kYy,
  kY,
  kRrrr,
  kRr,
  kIyyy,
  kMonth,
  kMon,
  kPlain,
  kDdd,
  kDay,
  kDy,
  kD,
  kHh12,
  kSssss,
  kFf,
  kAm,
  kTzh,
  kTzm,
  kTzr,
  kQ,
  kWw,
  kIw,
  kW,
  kJ,
  kCc,
  kX,
  kFm,
  kFx
};
// Two digits that stand for a part of the moment as it is.
using Part = int Moment::*;

// Longer names first.
struct {
  const char* name;
  Item item;
  Part part = nullptr;
} const kItems[] = {{"SYYYY", kSyyyy},
                    {"YYYY", kYyyy},
                    {"YYY", kYyy},
                    {"YY", kYy},
                    {"RRRR", kRrrr},
                    {"RR", kRr},
                    {"IYYY", kIyyy},
                    {"MONTH", kMonth},
                    {"MON", kMon},
                    {"MM", kPlain, &Moment::month},
                    {"MI", kPlain, &Moment::minute},
                    {"DDD", kDdd},
                    {"DD", kPlain, &Moment::day},
                    {"DAY", kDay},
                    {"DY", kDy},
                    {"HH24", kPlain, &Moment::hour},
                    {"HH12", kHh12},
                    {"HH", kHh12},
                    {"SSSSS", kSssss},
                    {"SS", kPlain, &Moment::second},
                    {"FF", kFf},
                    {"A.M.", kAm},
                    {"P.M.", kAm},
                    {"AM", kAm},
                    {"PM", kAm},
                    {"TZH", kTzh},
                    {"TZM", kTzm},
                    {"TZR", kTzr},
                    {"WW", kWw},
                    {"IW", kIw},
                    {"CC", kCc},
                    {"FM", kFm},
                    {"FX", kFx},
                    {"Y", kY},
                    {"D", kD},
                    {"Q", kQ},
                    {"W", kW},
                    {"J", kJ},
                    {"X", kX}};

struct Piece {
  Item item;
  std::string_view text;  // as written: its case decides about names
  int digits = 0;
  Part part = nullptr;

  // Times may be missing at a text's end.
  bool IsTime() const {
    return item == kPlain ? part != &Moment::month && part != &Moment::day : item >= kHh12 && item <= kFf;
  }
};

Piece Next(std::string_view& model) {
  char c = model[0];
  if (c == '"') {
    size_t end = model.find('"', 1);
    if (end == std::string_view::npos) Raise(1821);
    Piece p{kText, model.substr(1, end - 1)};
    model.remove_prefix(end + 1);
    return p;
  }
  if (!isalnum(static_cast<uint8_t>(c))) {
    Piece p{kText, model.substr(0, 1)};
    model.remove_prefix(1);
    return p;
  }
  for (auto& item : kItems) {
    std::string_view name = item.name;
    if (model.size() < name.size()) continue;
    if (!std::equal(name.begin(), name.end(), model.begin(), [](char a, char b) { return a == toupper(b); }))
      continue;
    Piece p{item.item, model.substr(0, name.size()), 0, item.part};
    model.remove_prefix(name.size());
    if (item.item == kFf && !model.empty() && model[0] >= '1' && model[0] <= '9') {
      p.digits = model[0] - '0';
      model.remove_prefix(1);
    }
    return p;
  }
  Raise(1821);
}

std::string Cased(std::string name, std::string_view written) {
  bool first = islower(static_cast<uint8_t>(written[0]));
  bool second = written.size() > 1 && islower(static_cast<uint8_t>(written[1]));
  if (first) return Lower(name);
  if (second) return name.substr(0, 1) + Lower(name.substr(1));
  return name;
}

std::string Digits(int64_t value, int width, bool fill) {
  std::string text = std::to_string(std::llabs(value));
  if (fill && static_cast<int>(text.size()) < width) text.insert(0, width - text.size(), '0');
  return (value < 0 ? "-" : "") + text;
}

int IsoWeek(const Moment& m, int* isoYear) {
  int64_t days = m.Days();
  int weekday = static_cast<int>(((days + 3) % 7 + 7) % 7);  // Monday 0
  Moment thursday = Moment::FromSeconds((days - weekday + 3) * 86400);
  Moment first = thursday;
  first.month = first.day = 1;
  if (isoYear) *isoYear = thursday.year;
  return static_cast<int>((thursday.Days() - first.Days()) / 7 + 1);
}

}  // namespace

std::string FormatMoment(const Moment& m, std::string_view model) {
  std::string out;
  bool fill = true;
  Moment january = m;
  january.month = january.day = 1;
  int dayOfYear = static_cast<int>(m.Days() - january.Days()) + 1;
  int weekday = static_cast<int>(((m.Days() + 4) % 7 + 7) % 7);
  while (!model.empty()) {
    Piece p = Next(model);
    auto number = [&](int64_t v, int width) { out += Digits(v, width, fill); };
    auto name = [&](std::string text, size_t width) {
      text = Cased(text, p.text);
      if (fill && text.size() < width) text.resize(width, ' ');
      out += text;
    };
    switch (p.item) {
      case kText:
        out += p.text;
        break;
      case kSyyyy:
        out += m.year < 0 ? "" : fill ? " " : "";
        number(m.year, 4);
        break;
      case kYyyy:
      case kRrrr:
        number(std::abs(m.year), 4);
        break;
      case kYyy:
        number(std::abs(m.year) % 1000, 3);
        break;
      case kYy:
      case kRr:
        number(std::abs(m.year) % 100, 2);
        break;
      case kY:
        number(std::abs(m.year) % 10, 1);
        break;
      case kIyyy: {
        int year;
        IsoWeek(m, &year);
        number(year, 4);
        break;
      }
      case kMonth:
        name(kMonths[m.month - 1], 9);
        break;
      case kMon:
        name(std::string(kMonths[m.month - 1], 3), 3);
        break;
      case kPlain:
        number(m.*p.part, 2);
        break;
      case kDdd:
        number(dayOfYear, 3);
        break;
      case kDay:
        name(kDays[weekday], 9);
        break;
      case kDy:
        name(std::string(kDays[weekday], 3), 3);
        break;
      case kD:
        number(weekday + 1, 1);
        break;
      case kHh12:
        number((m.hour + 11) % 12 + 1, 2);
        break;
      case kSssss:
        number(m.hour * 3600 + m.minute * 60 + m.second, 5);
        break;
      case kFf:
        out += Digits(m.nanos, 9, true).substr(0, p.digits ? p.digits : 6);
        break;
      case kAm: {
        std::string half = m.hour < 12 ? "AM" : "PM";
        if (p.text.size() == 4) half = half.substr(0, 1) + ".M.";
        out += Cased(half, p.text);
        break;
      }
      case kTzh:
        out += m.zone < 0 ? "-" : "+";
        number(std::abs(m.zone) / 60, 2);
        break;
      case kTzm:
        number(std::abs(m.zone) % 60, 2);
        break;
      case kTzr:
        if (const Region* region = FindRegion(m.region)) {
          out += region->name;
          break;
        }
        out += (m.zone < 0 ? "-" : "+") + Digits(std::abs(m.zone) / 60, 2, true) + ":" +
               Digits(std::abs(m.zone) % 60, 2, true);
        break;
      case kQ:
        number((m.month + 2) / 3, 1);
        break;
      case kWw:
        number((dayOfYear + 6) / 7, 2);
        break;
      case kIw:
        number(IsoWeek(m, nullptr), 2);
        break;
      case kW:
        number((m.day + 6) / 7, 1);
        break;
      case kJ:
        number(m.Days() + 2440588, 7);
        break;
      case kCc:
        number((m.year + 99) / 100, 2);
        break;
      case kX:
        out += '.';
        break;
      case kFm:
        fill = !fill;
        break;
      case kFx:
        break;
    }
  }
  return out;
}

Moment ParseMoment(std::string_view text, std::string_view model) {
  Moment now = Moment::Now(), m;
  m.year = now.year;
  m.month = now.month;
  bool pm = false, am = false, negativeZone = false;
  int64_t julian = -1;
  const Region* region = nullptr;
  int dayOfYear = 0, secondsOfDay = -1;
  std::string_view rest = text;
  auto number = [&](int most) {
    while (!rest.empty() && rest[0] == ' ') rest.remove_prefix(1);
    if (rest.empty()) Raise(1840);
    int64_t value = 0;
    int n = 0;
    while (n < most && !rest.empty() && isdigit(static_cast<uint8_t>(rest[0]))) {
      value = value * 10 + rest[0] - '0';
      rest.remove_prefix(1);
      ++n;
    }
    if (n == 0) Raise(1858);
    return value;
  };
  auto name = [&](const char* const* names, int count, size_t shortest, int error) {
    for (int i = 0; i < count; ++i) {
      std::string_view full = names[i];
      for (size_t length : {full.size(), shortest})
        if (rest.size() >= length && Upper(rest.substr(0, length)) == full.substr(0, length)) {
          rest.remove_prefix(length);
          return i + 1;
        }
    }
    Raise(error);
  };
  auto century = [&](int64_t y) {  // RR: the century that lies nearest
    int base = now.year / 100 * 100;
    if (y < 50 && now.year % 100 >= 50) base += 100;
    if (y >= 50 && now.year % 100 < 50) base -= 100;
    return static_cast<int>(base + y);
  };
  while (!model.empty()) {
    Piece p = Next(model);
    if (rest.empty() && p.item != kFm && p.item != kFx) {
      // The rest of the model may be missing when only times follow.
      if (p.item == kText || p.IsTime()) continue;
      Raise(1840);
    }
    switch (p.item) {
      case kText:
        if (p.text.size() == 1 && !isalnum(static_cast<uint8_t>(p.text[0]))) {
          if (rest[0] == p.text[0] || (ispunct(static_cast<uint8_t>(rest[0])) && p.text[0] != ' '))
            rest.remove_prefix(1);
          else if (!isdigit(static_cast<uint8_t>(rest[0])) && rest[0] != ' ')
            Raise(1861);
        } else if (rest.substr(0, p.text.size()) == p.text) {
          rest.remove_prefix(p.text.size());
        } else {
          Raise(1861);
        }
        break;
      case kSyyyy: {
        while (!rest.empty() && rest[0] == ' ') rest.remove_prefix(1);
        bool negative = !rest.empty() && rest[0] == '-';
        if (negative) rest.remove_prefix(1);
        m.year = static_cast<int>(number(4)) * (negative ? -1 : 1);
        break;
      }
      case kYyyy:
      case kIyyy:
        m.year = static_cast<int>(number(4));
        break;
      case kRrrr: {
        size_t before = rest.size();
        m.year = static_cast<int>(number(4));
        if (before - rest.size() <= 2) m.year = century(m.year);
        break;
      }
      case kYyy:
        m.year = static_cast<int>(now.year / 1000 * 1000 + number(3));
        break;
      case kYy: {
        size_t before = rest.size();
        int64_t y = number(4);
        m.year = static_cast<int>(before - rest.size() > 2 ? y : now.year / 100 * 100 + y);
        break;
      }
      case kRr: {
        size_t before = rest.size();
        int64_t y = number(4);
        m.year = before - rest.size() > 2 ? static_cast<int>(y) : century(y);
        break;
      }
      case kY:
        m.year = static_cast<int>(now.year / 10 * 10 + number(1));
        break;
      case kPlain:
        if (p.part == &Moment::month && isalpha(static_cast<uint8_t>(rest[0])))
          m.month = name(kMonths, 12, 3, 1843);
        else
          m.*p.part = static_cast<int>(number(2));
        break;
      case kMonth:
      case kMon:
        m.month = name(kMonths, 12, 3, 1843);
        break;
      case kDdd:
        dayOfYear = static_cast<int>(number(3));
        break;
      case kDay:
      case kDy:
        name(kDays, 7, 3, 1846);
        break;
      case kD:
        number(1);
        break;
      case kHh12:
        m.hour = static_cast<int>(number(2));
        break;
      case kSssss:
        secondsOfDay = static_cast<int>(number(5));
        break;
      case kFf: {
        size_t before = rest.size();
        int64_t value = number(p.digits ? p.digits : 9);
        for (size_t n = before - rest.size(); n < 9; ++n) value *= 10;
        m.nanos = static_cast<int>(value);
        break;
      }
      case kAm: {
        if (rest.size() < p.text.size()) Raise(1855);
        (toupper(rest[0]) == 'P' ? pm : am) = true;
        rest.remove_prefix(p.text.size());
        break;
      }
      case kTzh:
      case kTzr:
        while (!rest.empty() && rest[0] == ' ') rest.remove_prefix(1);
        if (p.item == kTzr && !rest.empty() && isalpha(static_cast<uint8_t>(rest[0]))) {
          const size_t length = std::min(rest.find(' '), rest.size());
          region = FindRegion(rest.substr(0, length));
          if (!region) throw OraError(1882, "timezone region not found");
          rest.remove_prefix(length);
          break;
        }
        if (!rest.empty() && (rest[0] == '+' || rest[0] == '-'))
          negativeZone = rest[0] == '-', rest.remove_prefix(1);
        m.zone = static_cast<int>(number(2)) * (negativeZone ? -60 : 60);
        if (p.item == kTzr && !rest.empty() && rest[0] == ':') {
          rest.remove_prefix(1);
          m.zone += static_cast<int>(number(2)) * (negativeZone ? -1 : 1);
        }
        break;
      case kTzm:
        m.zone += static_cast<int>(number(2)) * (negativeZone ? -1 : 1);
        break;
      case kJ:
        julian = number(7);
        break;
      case kX:
        if (rest[0] == '.') rest.remove_prefix(1);
        break;
      case kFm:
      case kFx:
        break;
      default:
        Raise(1821);
    }
  }
  while (!rest.empty() && rest[0] == ' ') rest.remove_prefix(1);
  if (!rest.empty()) Raise(1830);
  if (pm && m.hour < 12) m.hour += 12;
  if (am && m.hour == 12) m.hour = 0;
  if (secondsOfDay >= 0)
    m.hour = secondsOfDay / 3600, m.minute = secondsOfDay / 60 % 60, m.second = secondsOfDay % 60;
  if (dayOfYear > 0) {
    m.month = m.day = 1;
    int zone = m.zone, nanos = m.nanos;
    m = Moment::FromSeconds(m.Seconds() + (dayOfYear - 1) * 86400LL);
    m.zone = zone, m.nanos = nanos;
  }
  if (julian >= 0) {
    Moment d = Moment::FromSeconds((julian - 2440588) * 86400);
    m.year = d.year, m.month = d.month, m.day = d.day;
  }
  m.Check();
  if (region) {
    m.region = region->number;
    m.zone = region->OffsetAt(m.Seconds() - region->minutes * 60);
  }
  return m;
}

// ---- numbers

std::string FormatNumber(const Decimal& number, std::string_view model) {
  std::string m = Upper(model);
  bool fill = true, dollar = false, minusBehind = false, signFront = false, signBehind = false,
       brackets = false;
  auto cut = [&](const char* word, bool front) {
    std::string_view w = word;
    size_t at = front ? 0 : m.size() - std::min(m.size(), w.size());
    if (m.compare(at, w.size(), w) != 0) return false;
    m.erase(at, w.size());
    return true;
  };
  if (cut("FM", true)) fill = false;
  if (m == "TM" || m == "TM9") return number.Text();
  if (cut("MI", false)) minusBehind = true;
  if (cut("PR", false)) brackets = true;
  if (cut("S", true)) signFront = true;
  if (cut("S", false)) signBehind = true;
  if (cut("$", true) || cut("L", true)) dollar = true;
  bool scientific = cut("EEEE", false);
  if (!m.empty() && m.find_first_not_of('X') == std::string::npos) {
    char text[32];
    snprintf(text, sizeof text, "%llX", static_cast<long long>(number.Rounded(0).Int()));
    std::string t = text;
    if (t.size() > m.size()) return std::string(m.size() + 1, '#');
    return fill ? std::string(m.size() + 1 - t.size(), ' ') + t : t;
  }
  size_t point = m.find_first_of(".D");
  std::string whole = m.substr(0, point), fraction = point == std::string::npos ? "" : m.substr(point + 1);
  for (char c : whole + fraction)
    if (!strchr("90,G", c)) throw OraError(1481, "invalid number format model");
  if (scientific) {
    char text[64];
    snprintf(text, sizeof text, "%.*E", static_cast<int>(fraction.size()), number.Double());
    return (fill && !number.Negative() ? "  " : fill ? " " : "") + std::string(text);
  }
  Decimal rounded = number.Rounded(static_cast<int>(fraction.size()));
  bool negative = rounded.Negative();
  std::string digits = (negative ? -rounded : rounded).Plain();
  size_t dot = digits.find('.');
  std::string tail = dot == std::string::npos ? "" : digits.substr(dot + 1);
  digits = digits.substr(0, dot);
  if (digits == "0") digits.clear();
  size_t places = 0;
  for (char c : whole) places += c == '9' || c == '0';
  size_t width = m.size() + 1 + dollar + (brackets ? 1 : 0);
  if (digits.size() > places) return std::string(width, '#');
  // Fill the whole part from the right.
  std::string out;
  size_t firstZero = whole.find('0');
  size_t next = digits.size();
  for (size_t i = whole.size(); i-- > 0;) {
    char c = whole[i];
    if (c == ',' || c == 'G') {
      if (next > 0 || (firstZero != std::string::npos && firstZero < i)) out.insert(0, ",");
    } else if (next > 0) {
      out.insert(0, 1, digits[--next]);
    } else if (firstZero != std::string::npos && firstZero <= i) {
      out.insert(0, "0");
    }
  }
  if (point != std::string::npos) {
    tail.resize(fraction.size(), '0');
    if (!fill) {
      size_t keep = fraction.rfind('0') == std::string::npos ? 0 : fraction.rfind('0') + 1;
      while (tail.size() > keep && tail.back() == '0') tail.pop_back();
    }
    out += "." + tail;
  } else if (out.empty()) {
    out = "0";
  }
  if (dollar) out.insert(0, "$");
  if (brackets)
    out = negative ? "<" + out + ">" : fill ? " " + out + " " : out;
  else if (signBehind)
    out += negative ? "-" : "+";
  else if (minusBehind)
    out += negative ? "-" : fill ? " " : "";
  else if (negative)
    out.insert(0, "-");
  else if (signFront)
    out.insert(0, "+");
  if (fill && out.size() < width) out.insert(0, width - out.size(), ' ');
  return out;
}

Decimal ParseNumber(std::string_view text, std::string_view model) {
  bool hex = !model.empty() && Upper(model).find_first_not_of('X') == std::string::npos;
  std::string plain;
  bool negative = false;
  for (char c : text) {
    if (c == ',' || c == '$' || c == ' ') continue;
    if (c == '-' || c == '<') {
      negative = true;
      continue;
    }
    if (c == '+' || c == '>') continue;
    plain += c;
  }
  Decimal d;
  if (hex) {
    for (char c : plain) {
      if (!isxdigit(static_cast<uint8_t>(c))) Raise(1722);
      d = d * Decimal(16) + Decimal(isdigit(static_cast<uint8_t>(c)) ? c - '0' : toupper(c) - 'A' + 10);
    }
  } else if (!Decimal::Parse(plain, d)) {
    Raise(1722);
  }
  return negative ? -d : d;
}

// ---- intervals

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

// Operators and what else translated statements need for values, as SQLite has no types of Oracle's.
#include <algorithm>

#include "server/functions/function_call.h"
#include "server/values/formats.h"
#include "server/values/zones.h"

namespace tervak::standin {

namespace {

constexpr int64_t kNanos = 1000000000;

// ---- numbers

void Float(Call& c) {  // operator, values
  const double a = FromDoubleWire(c.Bytes(1)), b = FromDoubleWire(c.Bytes(2));
  const char op = c.Bytes(0)[0];
  const double result = op == '+' ? a + b : op == '-' ? a - b : op == '*' ? a * b : a / b;
  c.PutBytes(RealWire(result, c.Bytes(1).size() == 4 ? Kind::BinaryFloat : Kind::BinaryDouble));
}

// ---- dates and intervals with + - * /: operator, value, kind, value, kind, kind of the result

void Difference(Call& c) {
  const Moment x = c.Date(1), y = c.Date(3);
  int64_t seconds = x.Seconds() - x.zone * 60 - y.Seconds() + y.zone * 60;
  if (c.KindOf(5) == Kind::Number) return c.Put(Decimal(seconds) / Decimal(86400));
  int64_t nanos = x.nanos - y.nanos;
  if (seconds > 0 && nanos < 0) --seconds, nanos += kNanos;
  if (seconds < 0 && nanos > 0) ++seconds, nanos -= kNanos;
  c.PutBytes(Interval{seconds, static_cast<int>(nanos)}.DsWire());
}

// A date and an interval or a number of days, at these arguments.
void Move(Call& c, int date, int by) {
  const int sign = c.Bytes(0)[0] == '-' ? -1 : 1;
  Moment m = c.Date(date);
  const Kind kind = c.KindOf(by + 1);
  if (kind == Kind::IntervalYm) {
    const int day = m.day;
    m.day = 1;
    m = AddMonths(m, Interval::Ym(c.Bytes(by)).major * sign);
    m.day = day;
    m.Check();
  } else if (kind == Kind::IntervalDs) {
    const Interval i = Interval::Ds(c.Bytes(by));
    m = Shift(m, i.major * sign, i.nanos * sign);
  } else {
    m = Shift(m, (c.Number(by) * Decimal(86400)).Rounded(0).Int() * sign, 0);
  }
  c.PutBytes(MomentWire(m, c.KindOf(5)));
}

void Intervals(Call& c) {
  const char op = c.Bytes(0)[0];
  const bool months = c.KindOf(5) == Kind::IntervalYm;
  auto read = [&](int i) { return months ? Interval::Ym(c.Bytes(i)) : Interval::Ds(c.Bytes(i)); };
  auto put = [&](const Interval& i) { c.PutBytes(months ? i.YmWire() : i.DsWire()); };
  if (c.KindOf(2) == c.KindOf(4)) {
    auto nanos = [](const Interval& i) { return static_cast<__int128>(i.major) * kNanos + i.nanos; };
    const __int128 sum = nanos(read(1)) + (op == '-' ? -nanos(read(3)) : nanos(read(3)));
    return put({static_cast<int64_t>(sum / kNanos), static_cast<int>(sum % kNanos)});
  }
  const int interval = c.KindOf(4) == Kind::Number ? 1 : 3;
  const Interval x = read(interval);
  const Decimal factor = c.Number(4 - interval),
                whole = Decimal(x.major) + Decimal(x.nanos) / Decimal(kNanos);
  const Decimal y = op == '/' ? whole / factor : whole * factor, seconds = y.Truncated(0);
  put({seconds.Int(), static_cast<int>(((y - seconds) * Decimal(kNanos)).Int())});
}

void Momentary(Call& c) {
  const bool a = IsMoment(c.KindOf(2)), b = IsMoment(c.KindOf(4));
  if (a && b) return Difference(c);
  if (a || b) return Move(c, a ? 1 : 3, a ? 3 : 1);
  Intervals(c);
}

Moment TruncateDate(Moment m, std::string model, bool round) {
  model = Upper(model);
  m.nanos = 0;
  auto is = [&](std::initializer_list<const char*> names) {
    return std::any_of(names.begin(), names.end(), [&](auto n) { return model == n; });
  };
  if (is({"YYYY", "YEAR", "SYYYY", "YY", "Y", "YYY"})) {
    if (round && m.month > 6) ++m.year;
    m.month = m.day = 1;
  } else if (is({"MM", "MONTH", "MON", "RM"})) {
    bool up = round && m.day > 15;
    m.day = 1;
    if (up) m = AddMonths(m, 1);
  } else if (is({"Q"})) {
    m.month = (m.month - 1) / 3 * 3 + 1;
    m.day = 1;
  } else if (is({"HH24", "HH", "HH12"})) {
    if (round && m.minute >= 30) m = Shift(m, 3600, 0);
    m.minute = m.second = 0;
    return m;
  } else if (is({"MI"})) {
    if (round && m.second >= 30) m = Shift(m, 60, 0);
    m.second = 0;
    return m;
  } else if (is({"IW", "DAY", "DY", "D"})) {
    int64_t days = m.Days(), monday = ((days + 3) % 7 + 7) % 7;
    m = Moment::FromSeconds((days - (model == "IW" ? monday : (monday + 1) % 7)) * 86400);
  } else if (is({"DD", "DDD", "J"})) {
    if (round && m.hour >= 12) m = Shift(m, 86400, 0);
  } else {
    throw OraError(1898, "too many precision specifiers");
  }
  m.hour = m.minute = m.second = 0;
  return m;
}

void Extract(Call& c) {  // value, kind, part
  const std::string part = c.Text(2);
  const Kind k = c.KindOf(1);
  if (k == Kind::IntervalYm) {
    const int64_t months = Interval::Ym(c.Bytes(0)).major;
    return c.Put(part == "YEAR" ? months / 12 : months % 12);
  }
  if (k == Kind::IntervalDs) {
    const int64_t s = Interval::Ds(c.Bytes(0)).major;
    return c.Put(part == "DAY"      ? s / 86400
                 : part == "HOUR"   ? s % 86400 / 3600
                 : part == "MINUTE" ? s % 3600 / 60
                                    : s % 60);
  }
  const Moment m = c.Date(0);
  if (part == "SECOND") return c.Put(Decimal(m.second) + Decimal(m.nanos) / Decimal(kNanos));
  c.Put(part == "YEAR"            ? m.year
        : part == "MONTH"         ? m.month
        : part == "DAY"           ? m.day
        : part == "HOUR"          ? m.hour
        : part == "MINUTE"        ? m.minute
        : part == "TIMEZONE_HOUR" ? m.zone / 60
                                  : m.zone % 60);
}

void AtZone(Call& c) {
  const Moment utc = c.Date(0).At(0);
  const Region* region = FindRegion(c.Text(1));
  c.PutBytes(utc.At(ZoneMinutes(c.Text(1), utc.Seconds()), region ? region->number : 0).Zoned());
}

// ---- text

bool Like(std::string_view text, std::string_view pattern, char escape) {
  size_t t = 0, p = 0, starP = std::string_view::npos, starT = 0;
  auto step = [&](size_t at) {
    ++at;
    while (at < text.size() && (text[at] & 0xc0) == 0x80) ++at;
    return at;
  };
  while (t < text.size()) {
    if (p < pattern.size() && escape && pattern[p] == escape && p + 1 < pattern.size()) {
      if (text[t] == pattern[p + 1]) {
        ++t, p += 2;
        continue;
      }
    } else if (p < pattern.size() && pattern[p] == '%') {
      starP = p++;
      starT = t;
      continue;
    } else if (p < pattern.size() && pattern[p] == '_') {
      t = step(t), ++p;
      continue;
    } else if (p < pattern.size() && pattern[p] == text[t]) {
      ++t, ++p;
      continue;
    }
    if (starP == std::string_view::npos) return false;
    p = starP + 1;
    t = starT = step(starT);
  }
  while (p < pattern.size() && pattern[p] == '%') ++p;
  return p == pattern.size();
}

void Convert(Call& c) {  // value, kind, wanted kind
  const Kind to = c.KindOf(2);
  const std::string v = ConvertValue(c.Bytes(0), c.KindOf(1), to, c.context);
  IsText(to) ? c.PutText(v) : c.PutBytes(v);
}

void Format(Call& c) {  // value, kind, model
  const Kind k = c.KindOf(1);
  const std::string model = c.Text(2);
  if (k == Kind::Number) return c.PutText(FormatNumber(c.Number(0), model));
  if (IsFloat(k)) return c.PutText(FormatNumber(Decimal::FromDouble(FromDoubleWire(c.Bytes(0))), model));
  if (IsMoment(k)) return c.PutText(FormatMoment(c.Date(0), model));
  c.PutText(ConvertValue(c.Bytes(0), k, Kind::Varchar, c.context));
}

void Parse(Call& c) {  // text, model, kind
  const Kind k = c.KindOf(2);
  if (k == Kind::Number) return c.Put(ParseNumber(c.Text(0), c.Text(1)));
  c.PutBytes(MomentWire(ParseMoment(c.Text(0), c.Text(1)), k));
}

int Places(const Call& c) { return static_cast<int>(c.Int(1)); }

const LocalFunction kFunctions[] = {
    {"num", 1, [](Call& c) { c.Put(c.Int(0)); }},  // between NUMBER and SQLite's integers
    {"toint", 1, [](Call& c) { c.PutInt(c.Number(0).Truncated(0).Int()); }},
    {"plus", 2, [](Call& c) { c.Put(c.Number(0) + c.Number(1)); }},
    {"minus", 2, [](Call& c) { c.Put(c.Number(0) - c.Number(1)); }},
    {"times", 2, [](Call& c) { c.Put(c.Number(0) * c.Number(1)); }},
    {"over_", 2, [](Call& c) { c.Put(c.Number(0) / c.Number(1)); }},
    {"float", 3, Float},
    {"truncnum", 2, [](Call& c) { c.Put(c.Number(0).Truncated(Places(c))); }},
    {"roundnum", 2, [](Call& c) { c.Put(c.Number(0).Rounded(Places(c))); }},
    {"momentary", 6, Momentary},
    {"truncdate", 2, [](Call& c) { c.PutBytes(TruncateDate(c.Date(0), c.Text(1), false).Date()); }},
    {"rounddate", 2, [](Call& c) { c.PutBytes(TruncateDate(c.Date(0), c.Text(1), true).Date()); }},
    {"extract_", 3, Extract},
    {"atzone", 2, AtZone},
    {"like_", -1,
     [](Call& c) { c.PutInt(Like(c.Bytes(0), c.Bytes(1), c.Count() > 2 ? c.Bytes(2)[0] : '\0')); }},
    {"cv", 3, Convert},
    {"tochar", 3, Format},
    {"parse", 3, Parse}};

}  // namespace

std::span<const LocalFunction> OperatorFunctions() { return kFunctions; }

}  // namespace tervak::standin

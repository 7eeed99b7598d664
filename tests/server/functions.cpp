#include "server/functions.h"
#include "server/objects.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <memory>
#include <set>

#include "server/logon.h"
#include "server/wire.h"
#include "server/zones.h"

namespace tervak::standin {

namespace {

// ---- the arguments and the result of one call

class Call {
 public:
  Call(sqlite3_context* c, int count, sqlite3_value** values, Context* session)
      : context(*session), FContext(c), FCount(count), FValues(values) {}
  int Count() const { return FCount; }
  bool Null(int i) const { return i >= FCount || sqlite3_value_type(FValues[i]) == SQLITE_NULL; }
  bool AnyNull() const {
    for (int i = 0; i < FCount; ++i)
      if (Null(i)) return true;
    return false;
  }
  std::string_view Bytes(int i) const {
    if (Null(i)) return {};
    const void* p = sqlite3_value_blob(FValues[i]);
    return {static_cast<const char*>(p), static_cast<size_t>(sqlite3_value_bytes(FValues[i]))};
  }
  std::string Text(int i) const { return std::string(Bytes(i)); }
  Decimal Number(int i) const { return Decimal::FromWire(Bytes(i)); }
  int64_t Int(int i) const { return sqlite3_value_int64(FValues[i]); }
  Kind KindOf(int i) const { return static_cast<Kind>(Int(i)); }
  Moment Date(int i) const { return Moment::FromWire(Bytes(i)); }

  void Put(const Decimal& d) { PutBytes(d.Wire()); }
  void PutBytes(std::string_view b) { sqlite3_result_blob64(FContext, b.data(), b.size(), SQLITE_TRANSIENT); }
  void PutText(std::string_view t) {
    if (t.empty()) return sqlite3_result_null(FContext);
    sqlite3_result_text64(FContext, t.data(), t.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  }
  void PutInt(int64_t v) { sqlite3_result_int64(FContext, v); }
  void PutArgument(int i) { sqlite3_result_value(FContext, FValues[i]); }
  void PutNull() { sqlite3_result_null(FContext); }

  Context& context;

 private:
  sqlite3_context* FContext;
  int FCount;
  sqlite3_value** FValues;
};

bool Textual(Kind k) { return k == Kind::Varchar || k == Kind::Char || k == Kind::Long || k == Kind::Rowid; }

std::string DateModel(Kind k, const Context& c) {
  return c.Nls(k == Kind::Date          ? "NLS_DATE_FORMAT"
               : k == Kind::TimestampTz ? "NLS_TIMESTAMP_TZ_FORMAT"
                                        : "NLS_TIMESTAMP_FORMAT");
}

std::string MomentWire(const Moment& m, Kind k) {
  return k == Kind::Date ? m.Date() : k == Kind::TimestampTz ? m.Zoned() : m.Stamp();
}

// An instant in UTC, in the session's zone.
Moment InSession(const Moment& utc, const Context& c) {
  const std::string zone = c.Nls("TIME_ZONE");
  const Region* region = FindRegion(zone);
  return utc.At(ZoneMinutes(zone, utc.Seconds()), region ? region->number : 0);
}

// Between the date and time of a day and what a column of this kind holds: WITH LOCAL TIME ZONE keeps UTC.
Moment FromStored(std::string_view v, Kind kind, const Context& c) {
  Moment m = Moment::FromWire(v);
  return kind == Kind::TimestampLtz ? InSession(m, c) : m;
}
std::string Stored(Moment m, Kind kind, bool zoned, const Context& c) {
  if (!zoned && (kind == Kind::TimestampTz || kind == Kind::TimestampLtz)) {
    Moment session = InSession(m, c);  // right but for the hour in which summer time begins or ends
    m.zone = session.zone, m.region = session.region;
  }
  return kind == Kind::TimestampLtz ? m.At(0).Stamp() : MomentWire(m, kind);
}

struct Local {  // a function of translated statements
  const char* name;
  int args;  // -1: any number
  void (*run)(Call&);
  bool pure = true;
};

void Arithmetic(Call& c, const std::function<Decimal(const Decimal&, const Decimal&)>& f) {
  if (c.AnyNull()) return c.PutNull();
  c.Put(f(c.Number(0), c.Number(1)));
}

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

// Dates, intervals and numbers with + - * /.
void Momentary(Call& c) {
  if (c.Null(1) || c.Null(3)) return c.PutNull();
  char op = c.Text(0)[0];
  Kind ka = c.KindOf(2), kb = c.KindOf(4), result = c.KindOf(5);
  auto isMoment = [](Kind k) {
    return k == Kind::Date || k == Kind::Timestamp || k == Kind::TimestampTz || k == Kind::TimestampLtz;
  };
  int a = 1, b = 3;
  if (isMoment(ka) && isMoment(kb)) {
    Moment x = c.Date(a), y = c.Date(b);
    int64_t seconds = x.Seconds() - x.zone * 60 - y.Seconds() + y.zone * 60;
    if (result == Kind::Number) return c.Put(Decimal(seconds) / Decimal(86400));
    int64_t nanos = x.nanos - y.nanos;
    if (seconds > 0 && nanos < 0) --seconds, nanos += 1000000000;
    if (seconds < 0 && nanos > 0) ++seconds, nanos -= 1000000000;
    return c.PutBytes(Interval{seconds, static_cast<int>(nanos)}.DsWire());
  }
  if (isMoment(kb)) std::swap(a, b), std::swap(ka, kb);
  int sign = op == '-' ? -1 : 1;
  if (isMoment(ka)) {
    Moment m = c.Date(a);
    if (kb == Kind::IntervalYm) {
      int64_t months = Interval::Ym(c.Bytes(b)).major * sign;
      int day = m.day;
      m.day = 1;
      m = AddMonths(m, months);
      m.day = day;
      m.Check();
    } else if (kb == Kind::IntervalDs) {
      Interval i = Interval::Ds(c.Bytes(b));
      m = Shift(m, i.major * sign, i.nanos * sign);
    } else {
      Decimal seconds = (c.Number(b) * Decimal(86400)).Rounded(0);
      m = Shift(m, seconds.Int() * sign, 0);
    }
    return c.PutBytes(MomentWire(m, result));
  }
  auto wire = [&](const Interval& i) { return result == Kind::IntervalYm ? i.YmWire() : i.DsWire(); };
  auto read = [&](int i) {
    return result == Kind::IntervalYm ? Interval::Ym(c.Bytes(i)) : Interval::Ds(c.Bytes(i));
  };
  if (ka == kb) {
    Interval x = read(a), y = read(b);
    __int128 sum = static_cast<__int128>(x.major) * 1000000000 + x.nanos +
                   sign * (static_cast<__int128>(y.major) * 1000000000 + y.nanos);
    return c.PutBytes(wire({static_cast<int64_t>(sum / 1000000000), static_cast<int>(sum % 1000000000)}));
  }
  if (kb != Kind::Number) std::swap(a, b);
  Interval x = read(a);
  Decimal factor = c.Number(b), whole = Decimal(x.major) + Decimal(x.nanos) / Decimal(1000000000);
  Decimal y = op == '/' ? whole / factor : whole * factor;
  Decimal seconds = y.Truncated(0);
  c.PutBytes(wire({seconds.Int(), static_cast<int>(((y - seconds) * Decimal(1000000000)).Int())}));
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

// 18 characters of base 64: object (6), file (3), block (6), row in the block (3).
const char k64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
std::string Base64(uint64_t value, int width) {
  std::string out(width, 'A');
  for (int i = width; i-- > 0; value >>= 6) out[i] = k64[value & 63];
  return out;
}

void FitText(Call& c) {
  if (c.Null(0)) return c.PutNull();
  std::string_view t = c.Bytes(0);
  auto most = static_cast<size_t>(c.Int(1));
  size_t n = CharCount(t);
  if (n > most)
    throw OraError(12899, "value too large for column " + c.Text(3) + " (actual: " + std::to_string(n) +
                              ", maximum: " + std::to_string(most) + ")");
  if (!c.Int(2) || n == most) return c.PutArgument(0);
  c.PutText(std::string(t) + std::string(most - n, ' '));
}

const Local kLocals[] = {
    {"num", 1, [](Call& c) { c.Null(0) ? c.PutNull() : c.Put(Decimal(c.Int(0))); }},
    {"toint", 1, [](Call& c) { c.Null(0) ? c.PutNull() : c.PutInt(c.Number(0).Truncated(0).Int()); }},
    {"plus", 2, [](Call& c) { Arithmetic(c, [](auto& a, auto& b) { return a + b; }); }},
    {"minus", 2, [](Call& c) { Arithmetic(c, [](auto& a, auto& b) { return a - b; }); }},
    {"times", 2, [](Call& c) { Arithmetic(c, [](auto& a, auto& b) { return a * b; }); }},
    {"over_", 2, [](Call& c) { Arithmetic(c, [](auto& a, auto& b) { return a / b; }); }},
    {"float", 3,
     [](Call& c) {
       if (c.AnyNull()) return c.PutNull();
       double a = FromDoubleWire(c.Bytes(1)), b = FromDoubleWire(c.Bytes(2));
       char op = c.Text(0)[0];
       double r = op == '+' ? a + b : op == '-' ? a - b : op == '*' ? a * b : a / b;
       c.PutBytes(c.Bytes(1).size() == 4 ? FloatWire(static_cast<float>(r)) : DoubleWire(r));
     }},
    {"momentary", 6, Momentary},
    {"cv", 3,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       Kind to = c.KindOf(2);
       std::string v = ConvertValue(c.Bytes(0), c.KindOf(1), to, c.context);
       Textual(to) ? c.PutText(v) : c.PutBytes(v);
     }},
    {"tochar", 3,
     [](Call& c) {
       if (c.AnyNull()) return c.PutNull();
       Kind k = c.KindOf(1);
       if (k == Kind::Number) return c.PutText(FormatNumber(c.Number(0), c.Text(2)));
       if (k == Kind::BinaryDouble || k == Kind::BinaryFloat)
         return c.PutText(FormatNumber(Decimal::FromDouble(FromDoubleWire(c.Bytes(0))), c.Text(2)));
       if (k == Kind::IntervalYm || k == Kind::IntervalDs) return c.PutText(FormatInterval(c.Bytes(0)));
       if (k == Kind::Raw) return c.PutText(Hex(c.Bytes(0)));
       c.PutText(FormatMoment(c.Date(0), c.Text(2)));
     }},
    {"parse", 3,
     [](Call& c) {
       if (c.AnyNull()) return c.PutNull();
       Kind k = c.KindOf(2);
       if (k == Kind::Number) return c.Put(ParseNumber(c.Text(0), c.Text(1)));
       c.PutBytes(MomentWire(ParseMoment(c.Text(0), c.Text(1)), k));
     }},
    {"truncnum", 2,
     [](Call& c) { c.AnyNull() ? c.PutNull() : c.Put(c.Number(0).Truncated(static_cast<int>(c.Int(1)))); }},
    {"roundnum", 2,
     [](Call& c) { c.AnyNull() ? c.PutNull() : c.Put(c.Number(0).Rounded(static_cast<int>(c.Int(1)))); }},
    {"truncdate", 2,
     [](Call& c) {
       c.AnyNull() ? c.PutNull() : c.PutBytes(TruncateDate(c.Date(0), c.Text(1), false).Date());
     }},
    {"rounddate", 2,
     [](Call& c) {
       c.AnyNull() ? c.PutNull() : c.PutBytes(TruncateDate(c.Date(0), c.Text(1), true).Date());
     }},
    {"extract_", 3,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       std::string part = c.Text(2);
       Kind k = c.KindOf(1);
       if (k == Kind::IntervalYm) {
         int64_t months = Interval::Ym(c.Bytes(0)).major;
         return c.Put(part == "YEAR" ? months / 12 : months % 12);
       }
       if (k == Kind::IntervalDs) {
         int64_t s = Interval::Ds(c.Bytes(0)).major;
         return c.Put(part == "DAY"      ? s / 86400
                      : part == "HOUR"   ? s % 86400 / 3600
                      : part == "MINUTE" ? s % 3600 / 60
                                         : s % 60);
       }
       Moment m = c.Date(0);
       if (part == "SECOND") return c.Put(Decimal(m.second) + Decimal(m.nanos) / Decimal(1000000000));
       c.Put(part == "YEAR"            ? m.year
             : part == "MONTH"         ? m.month
             : part == "DAY"           ? m.day
             : part == "HOUR"          ? m.hour
             : part == "MINUTE"        ? m.minute
             : part == "TIMEZONE_HOUR" ? m.zone / 60
                                       : m.zone % 60);
     }},
    {"atzone", 2,
     [](Call& c) {
       if (c.AnyNull()) return c.PutNull();
       Moment utc = c.Date(0).At(0);
       const Region* region = FindRegion(c.Text(1));
       c.PutBytes(utc.At(ZoneMinutes(c.Text(1), utc.Seconds()), region ? region->number : 0).Zoned());
     }},
    {"like_", -1,
     [](Call& c) {
       if (c.AnyNull()) return c.PutNull();
       c.PutInt(Like(c.Bytes(0), c.Bytes(1), c.Count() > 2 ? c.Text(2)[0] : '\0'));
     }},
    {"rowtext", 2,
     [](Call& c) {
       if (c.Null(1)) return c.PutNull();
       c.PutText(RowidText(c.Int(0), c.Int(1)));
     }},
    {"rowno", 1,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       std::string_view t = c.Bytes(0);
       if (t.size() != 18) throw OraError(1410, "invalid ROWID");
       auto part = [&](size_t at, size_t width) {
         int64_t v = 0;
         for (size_t i = at; i < at + width; ++i) {
           const char* found = strchr(k64, t[i]);
           if (!found || !t[i]) throw OraError(1410, "invalid ROWID");
           v = v << 6 | (found - k64);
         }
         return v;
       };
       c.PutInt((part(9, 6) - 1) * 4096 + part(15, 3));
     }},
    {"fittext", 4, FitText},
    {"fitraw", 3,
     [](Call& c) {
       if (c.Null(0) || c.Bytes(0).empty()) return c.PutNull();
       auto n = static_cast<int64_t>(c.Bytes(0).size());
       if (n > c.Int(1))
         throw OraError(12899, "value too large for column " + c.Text(2) + " (actual: " + std::to_string(n) +
                                   ", maximum: " + std::to_string(c.Int(1)) + ")");
       c.PutArgument(0);
     }},
    {"fitnum", 3,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       int precision = static_cast<int>(c.Int(1)), scale = static_cast<int>(c.Int(2));
       Decimal d = c.Number(0);
       if (scale == -127) {  // FLOAT: binary digits
         int digits = static_cast<int>(std::ceil(precision * 0.30103));
         return c.Put(d.Rounded(digits - d.WholeDigits()));
       }
       d = d.Rounded(scale);
       if (d.WholeDigits() > precision - scale) Raise(1438);
       c.Put(d);
     }},
    {"fitstamp", 2,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       int scale = static_cast<int>(c.Int(1));
       std::string b = c.Text(0);
       if (scale >= 9 || b.size() < 11) return c.PutArgument(0);
       int64_t unit = 1;
       for (int i = scale; i < 9; ++i) unit *= 10;
       Moment m = c.Date(0);
       int64_t rounded = (m.nanos + unit / 2) / unit * unit;
       m = Shift(m, 0, rounded - m.nanos);
       c.PutBytes(b.size() == 13 ? m.Zoned() : m.Stamp());
     }},
    {"sequence", 2, [](Call& c) { c.Put(c.context.Sequence(c.Text(0), c.Int(1))); }, false},
    {"newlob", 1, [](Call& c) { c.PutBytes(c.context.lobs->Create(c.KindOf(0), {}, true)); }, false},
    {"keeplob", 1, [](Call& c) { c.Null(0) ? c.PutNull() : c.PutBytes(c.context.lobs->Copy(c.Bytes(0))); },
     false},
    {"putlob", 3,
     [](Call& c) {  // text or bytes into a LOB column
       if (c.Null(0)) return c.PutNull();
       bool text = c.KindOf(2) == Kind::Clob;
       std::string v = ConvertValue(c.Bytes(0), c.KindOf(1), text ? Kind::Varchar : Kind::Raw, c.context);
       c.PutBytes(c.context.lobs->Create(c.KindOf(2), text ? Utf16(v) : v, false));
     },
     false},
    {"makeobject", -1,
     [](Call& c) {
       std::vector<Datum> parts;
       for (int i = 1; i < c.Count(); ++i) parts.push_back(c.Null(i) ? Datum() : Datum(c.Text(i)));
       c.PutBytes(Pack(parts, static_cast<int>(c.Int(0))));
     }},
    {"makeref", 2,
     [](Call& c) {
       if (c.Null(1)) return c.PutNull();
       c.PutBytes(MakeRef(static_cast<int>(c.Int(0)), c.Int(1)));
     }},
    {"refrow", 2,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       c.PutInt(RowOfRef(c.Bytes(0), static_cast<int>(c.Int(1))));
     }},
    {"objectpart", 2,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       Datum part = Unpack(c.Bytes(0)).at(c.Int(1));
       part ? c.PutBytes(*part) : c.PutNull();
     }},
    {"lobsize", 2,
     [](Call& c) {
       if (c.Null(0)) return c.PutNull();
       int64_t n = c.context.lobs->Size(c.Bytes(0));
       c.Put(c.KindOf(1) == Kind::Clob ? n / 2 : n);
     },
     false},
};

// ---- functions with names of their own in SQL

double Real(const Call& c, int i) { return c.Number(i).Double(); }

std::string Pad(const Call& c, bool left) {
  std::string text = c.Text(0), fill = c.Null(2) ? " " : c.Text(2);
  int64_t width = c.Number(1).Int();
  if (width <= 0) return {};
  auto n = static_cast<int64_t>(CharCount(text));
  if (n >= width) return text.substr(0, CharOffset(text, width));
  std::string padding;
  auto missing = static_cast<size_t>(width - n);
  for (size_t have = 0, step = CharCount(fill); have < missing; have += step) padding += fill;
  padding.resize(CharOffset(padding, missing));
  return left ? padding + text : text + padding;
}

std::string TrimSet(const Call& c, bool left, bool right) {
  std::string text = c.Text(0);
  std::set<std::string> set;
  std::string chars = c.Count() > 1 ? c.Text(1) : " ";
  for (size_t i = 0; i < chars.size();) {
    size_t n = CharOffset(std::string_view(chars).substr(i), 1);
    set.insert(chars.substr(i, n));
    i += n;
  }
  while (left && !text.empty()) {
    size_t n = CharOffset(text, 1);
    if (!set.count(text.substr(0, n))) break;
    text.erase(0, n);
  }
  while (right && !text.empty()) {
    size_t at = text.size() - 1;
    while (at > 0 && (text[at] & 0xc0) == 0x80) --at;
    if (!set.count(text.substr(at))) break;
    text.resize(at);
  }
  return text;
}

void Substr(Call& c, bool bytes) {
  if (c.Null(0) || c.Null(1) || (c.Count() > 2 && c.Null(2))) return c.PutNull();
  std::string_view t = c.Bytes(0);
  auto n = static_cast<int64_t>(bytes ? t.size() : CharCount(t));
  int64_t from = c.Number(1).Int(), count = c.Count() > 2 ? c.Number(2).Int() : n;
  if (from == 0) from = 1;
  if (from < 0) from = n + from + 1;
  if (from < 1 || from > n || count < 1) return c.PutNull();
  count = std::min(count, n - from + 1);
  if (bytes) return c.PutText(t.substr(from - 1, count));
  size_t start = CharOffset(t, from - 1);
  t.remove_prefix(start);
  c.PutText(t.substr(0, CharOffset(t, count)));
}

std::string Replace(const std::string& text, const std::string& what, const std::string& with) {
  if (what.empty()) return text;
  std::string out;
  size_t at = 0;
  for (size_t found; (found = text.find(what, at)) != std::string::npos; at = found + what.size())
    out.append(text, at, found - at).append(with);
  return out.append(text, at, std::string::npos);
}

std::string SysContext(Context& c, const std::string& space, const std::string& name) {
  if (Upper(space) != "USERENV") return {};
  std::string n = Upper(name);
  if (n == "CURRENT_SCHEMA") return c.schema;
  if (n == "SESSION_USER" || n == "CURRENT_USER") return c.user;
  if (n == "SID" || n == "SESSIONID") return std::to_string(c.sid);
  if (n == "DB_NAME" || n == "SERVICE_NAME" || n == "INSTANCE_NAME") return "orcl";
  if (n == "CLIENT_IDENTIFIER") return c.clientIdentifier;
  if (n == "MODULE") return c.module;
  if (n == "ACTION") return c.action;
  if (n == "ISDBA") return c.user == "SYS" ? "TRUE" : "FALSE";
  if (n == "LANGUAGE") return "AMERICAN_AMERICA.AL32UTF8";
  if (n == "LANG") return "US";
  if (n == "HOST" || n == "IP_ADDRESS") return "127.0.0.1";
  throw OraError(2003, "invalid USERENV parameter");
}

std::string CharsetName(int id) {
  return id == 873    ? "AL32UTF8"
         : id == 871  ? "UTF8"
         : id == 2000 ? "AL16UTF16"
         : id == 1    ? "US7ASCII"
         : id == 31   ? "WE8ISO8859P1"
         : id == 178  ? "WE8MSWIN1252"
                      : "";
}

struct Named {
  FunctionInfo info;
  void (*run)(Call&);
  bool pure = true;
};

#define STRICT \
  if (c.AnyNull()) return c.PutNull()
const Named kNamed[] = {
    {{"SYSDATE", "", 'd', 0}, [](Call& c) { c.PutBytes(Moment::Now().Date()); }, false},
    {{"CURRENT_DATE", "", 'd', 0}, [](Call& c) { c.PutBytes(Moment::Now().Date()); }, false},
    {{"SYSTIMESTAMP", "", 's', 0}, [](Call& c) { c.PutBytes(Moment::Now().Zoned()); }, false},
    {{"CURRENT_TIMESTAMP", "", 's', 0},
     [](Call& c) { c.PutBytes(InSession(Moment::Now(), c.context).Zoned()); },
     false},
    {{"LOCALTIMESTAMP", "", 's', 0},
     [](Call& c) { c.PutBytes(InSession(Moment::Now(), c.context).Zoned()); },
     false},
    {{"SESSIONTIMEZONE", "", 't', 75}, [](Call& c) { c.PutText(c.context.Nls("TIME_ZONE")); }},
    {{"DBTIMEZONE", "", 't', 6}, [](Call& c) { c.PutText("+00:00"); }},
    {{"USER", "", 't', 30}, [](Call& c) { c.PutText(c.context.user); }},
    {{"UID", "", 'n', 0}, [](Call& c) { c.Put(Decimal(c.context.user == "SYS" ? 0 : 84)); }},
    {{"SYS_GUID", "", 'r', 16}, [](Call& c) { c.PutBytes(RandomBytes(16)); }, false},
    {{"USERENV", "t", 't', 64}, [](Call& c) { c.PutText(SysContext(c.context, "USERENV", c.Text(0))); }},
    {{"SYS_CONTEXT", "ttN", 't', 256},
     [](Call& c) { c.PutText(SysContext(c.context, c.Text(0), c.Text(1))); },
     false},
    {{"NLS_VALUE", "t", 't', 64}, [](Call& c) { c.PutText(c.context.Nls(c.Text(0))); }, false},
    {{"NLS_CHARSET_ID", "t", 'n', 0},
     [](Call& c) {
       for (int id : {873, 871, 2000, 1, 31, 178})
         if (CharsetName(id) == Upper(c.Text(0))) return c.Put(Decimal(id));
       c.PutNull();
     }},
    {{"NLS_CHARSET_NAME", "n", 't', 30},
     [](Call& c) {
       STRICT;
       c.PutText(CharsetName(static_cast<int>(c.Number(0).Int())));
     }},
    {{"UPPER", "t", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Upper(c.Bytes(0)));
     }},
    {{"LOWER", "t", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Lower(c.Bytes(0)));
     }},
    {{"NLS_UPPER", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Upper(c.Bytes(0)));
     }},
    {{"NLS_LOWER", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(Lower(c.Bytes(0)));
     }},
    {{"INITCAP", "t", 't', 0},
     [](Call& c) {
       STRICT;
       std::string t = Lower(c.Bytes(0));
       bool inside = false;
       for (char& x : t) {
         bool letter = isalnum(static_cast<uint8_t>(x)) || (x & 0x80);
         if (letter && !inside) x = static_cast<char>(toupper(static_cast<uint8_t>(x)));
         inside = letter;
       }
       c.PutText(t);
     }},
    {{"SUBSTR", "tnN", 't', 0}, [](Call& c) { Substr(c, false); }},
    {{"SUBSTRB", "tnN", 't', 0}, [](Call& c) { Substr(c, true); }},
    {{"INSTR", "ttNN", 'n', 0},
     [](Call& c) {
       STRICT;
       std::string t = c.Text(0), what = c.Text(1);
       int64_t from = c.Count() > 2 ? c.Number(2).Int() : 1, nth = c.Count() > 3 ? c.Number(3).Int() : 1;
       size_t at = std::string::npos;
       if (from > 0) {
         size_t start = CharOffset(t, from - 1);
         for (at = t.find(what, start); at != std::string::npos && --nth > 0;) at = t.find(what, at + 1);
       } else if (from < 0) {
         size_t start = CharOffset(t, std::max<int64_t>(0, static_cast<int64_t>(CharCount(t)) + from));
         for (at = t.rfind(what, start); at != std::string::npos && --nth > 0;)
           at = at ? t.rfind(what, at - 1) : std::string::npos;
       }
       c.Put(Decimal(at == std::string::npos ? 0 : static_cast<int64_t>(CharCount(t.substr(0, at))) + 1));
     }},
    {{"LENGTH", "t", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<int64_t>(CharCount(c.Bytes(0)))));
     }},
    {{"LENGTHB", "a", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<int64_t>(c.Bytes(0).size())));
     }},
    {{"VSIZE", "a", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<int64_t>(c.Bytes(0).size())));
     }},
    {{"LPAD", "tnT", 't', 4000},
     [](Call& c) {
       STRICT;
       c.PutText(Pad(c, true));
     }},
    {{"RPAD", "tnT", 't', 4000},
     [](Call& c) {
       STRICT;
       c.PutText(Pad(c, false));
     }},
    {{"LTRIM", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(TrimSet(c, true, false));
     }},
    {{"RTRIM", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(TrimSet(c, false, true));
     }},
    {{"TRIM", "tT", 't', 0},
     [](Call& c) {
       STRICT;
       c.PutText(TrimSet(c, true, true));
     }},
    {{"CONCAT", "tt", 't', 4000}, [](Call& c) { c.PutText(c.Text(0) + c.Text(1)); }},
    {{"REPLACE", "ttT", 't', 4000},
     [](Call& c) { c.Null(0) ? c.PutNull() : c.PutText(Replace(c.Text(0), c.Text(1), c.Text(2))); }},
    {{"TRANSLATE", "ttt", 't', 0},
     [](Call& c) {
       STRICT;
       std::string t = c.Text(0), from = c.Text(1), to = c.Text(2), out;
       for (char x : t) {
         size_t at = from.find(x);
         if (at == std::string::npos)
           out += x;
         else if (at < to.size())
           out += to[at];
       }
       c.PutText(out);
     }},
    {{"CHR", "n", 't', 1},
     [](Call& c) {  // the code's bytes, high byte first; none where the code is no character
       STRICT;
       int64_t code = c.Number(0).Int();
       std::string out;
       for (; code > 0; code >>= 8) out.insert(0, 1, static_cast<char>(code));
       c.PutText(out.empty() ? std::string(1, '\0') : out);
     }},
    {{"ASCII", "t", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(static_cast<uint8_t>(c.Bytes(0)[0])));
     }},
    {{"ABS", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0);
       c.Put(d.Negative() ? -d : d);
     }},
    {{"SIGN", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0);
       c.Put(Decimal(d.IsZero() ? 0 : d.Negative() ? -1 : 1));
     }},
    {{"CEIL", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0), t = d.Truncated(0);
       c.Put(Compare(d, t) > 0 ? t + Decimal(1) : t);
     }},
    {{"FLOOR", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal d = c.Number(0), t = d.Truncated(0);
       c.Put(Compare(d, t) < 0 ? t - Decimal(1) : t);
     }},
    {{"MOD", "nn", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal a = c.Number(0), b = c.Number(1);
       c.Put(b.IsZero() ? a : a - b * (a / b).Truncated(0));
     }},
    {{"POWER", "nn", 'n', 0},
     [](Call& c) {
       STRICT;
       Decimal base = c.Number(0), e = c.Number(1);
       if (Compare(e, e.Truncated(0)) == 0 && !e.Negative() && Compare(e, Decimal(200)) <= 0) {
         Decimal r(1);
         for (int64_t i = e.Int(); i > 0; --i) r = r * base;
         return c.Put(r);
       }
       c.Put(Decimal::FromDouble(std::pow(base.Double(), e.Double())));
     }},
    {{"SQRT", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::sqrt(Real(c, 0))));
     }},
    {{"EXP", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::exp(Real(c, 0))));
     }},
    {{"LN", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::log(Real(c, 0))));
     }},
    {{"LOG", "nn", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::log(Real(c, 1)) / std::log(Real(c, 0))));
     }},
    {{"SIN", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::sin(Real(c, 0))));
     }},
    {{"COS", "n", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal::FromDouble(std::cos(Real(c, 0))));
     }},
    {{"ADD_MONTHS", "dn", 'd', 0},
     [](Call& c) {
       STRICT;
       c.PutBytes(AddMonths(c.Date(0), c.Number(1).Truncated(0).Int()).Date());
     }},
    {{"LAST_DAY", "d", 'd', 0},
     [](Call& c) {
       STRICT;
       Moment m = c.Date(0);
       m.day = DaysInMonth(m.year, m.month);
       c.PutBytes(m.Date());
     }},
    {{"NEXT_DAY", "dt", 'd', 0},
     [](Call& c) {
       STRICT;
       Moment m = c.Date(0);
       std::string want = Upper(c.Text(1)).substr(0, 3);
       for (int i = 0; i < 7; ++i) {
         m = Shift(m, 86400, 0);
         if (FormatMoment(m, "DY") == want) return c.PutBytes(m.Date());
       }
       throw OraError(1846, "not a valid day of the week");
     }},
    {{"MONTHS_BETWEEN", "dd", 'n', 0},
     [](Call& c) {
       STRICT;
       Moment a = c.Date(0), b = c.Date(1);
       Decimal months((a.year - b.year) * 12LL + a.month - b.month);
       bool whole =
           a.day == b.day || (a.day == DaysInMonth(a.year, a.month) && b.day == DaysInMonth(b.year, b.month));
       if (!whole) {
         auto inMonth = [](const Moment& m) {
           return m.day * 86400LL + m.hour * 3600 + m.minute * 60 + m.second;
         };
         months = months + Decimal(inMonth(a) - inMonth(b)) / Decimal(86400 * 31);
       }
       c.Put(months);
     }},
    {{"NUMTODSINTERVAL", "nt", 't', 64},
     [](Call& c) {
       STRICT;
       std::string unit = Upper(c.Text(1));
       Decimal s = c.Number(0) * Decimal(unit == "DAY"      ? 86400
                                         : unit == "HOUR"   ? 3600
                                         : unit == "MINUTE" ? 60
                                                            : 1);
       c.PutText(FormatInterval(Interval{s.Truncated(0).Int(),
                                         static_cast<int>(((s - s.Truncated(0)) * Decimal(1000000000)).Int())}
                                    .DsWire()));
     }},
    {{"UTL_RAW.CAST_TO_VARCHAR2", "r", 't', 4000},
     [](Call& c) {
       STRICT;
       c.PutText(c.Bytes(0));
     }},
    {{"UTL_RAW.CAST_TO_RAW", "t", 'r', 0},
     [](Call& c) {
       STRICT;
       c.PutBytes(c.Bytes(0));
     }},
    {{"DBMS_LOB.SUBSTR", "aNN", 't', 4000},
     [](Call& c) {
       STRICT;
       int64_t count = c.Count() > 1 ? c.Number(1).Int() : 4000, from = c.Count() > 2 ? c.Number(2).Int() : 1;
       c.PutText(Utf8(c.context.lobs->Read(c.Bytes(0), (from - 1) * 2, count * 2)));
     },
     false},
    {{"BFILENAME", "tt", 'f', 0}, [](Call& c) { c.PutBytes(c.Text(0) + '\0' + c.Text(1)); }},
    {{"DBMS_TRANSACTION.LOCAL_TRANSACTION_ID", "A", 't', 64},
     [](Call& c) {
       if (c.Count() && c.Int(0)) c.context.NeedTransactionId();
       c.PutText(c.context.transactionId);
     },
     false},
    {{"DIUTIL.INT_TO_BOOL", "n", 'b', 0},
     [](Call& c) {
       STRICT;
       c.PutInt(!c.Number(0).IsZero());
     }},
    {{"DIUTIL.BOOL_TO_INT", "a", 'n', 0},
     [](Call& c) {
       STRICT;
       c.Put(Decimal(c.Int(0)));
     }},
};
#undef STRICT

// ---- registration

struct Binding {
  Context* context;
  void (*run)(Call&);
};

void Run(sqlite3_context* c, int count, sqlite3_value** values) {
  auto* b = static_cast<Binding*>(sqlite3_user_data(c));
  Call call(c, count, values, b->context);
  try {
    b->run(call);
  } catch (const std::exception& e) {
    sqlite3_result_error(c, e.what(), -1);
  }
}

}  // namespace

std::string RowidText(int64_t object, int64_t row) {
  return Base64(object, 6) + Base64(4, 3) + Base64(row / 4096 + 1, 6) + Base64(row % 4096, 3);
}

const FunctionInfo* FindFunction(const std::string& name) {
  static const std::map<std::string_view, const FunctionInfo*> all = [] {
    std::map<std::string_view, const FunctionInfo*> m;
    for (auto& n : kNamed) m[n.info.name] = &n.info;
    return m;
  }();
  auto found = all.find(name);
  return found == all.end() ? nullptr : found->second;
}

void RegisterFunctions(sqlite3* db, Context* context) {
  auto add = [&](const char* name, int args, void (*run)(Call&), bool pure) {
    sqlite3_create_function_v2(db, name, args, SQLITE_UTF8 | (pure ? SQLITE_DETERMINISTIC : 0),
                               new Binding{context, run}, Run, nullptr, nullptr,
                               [](void* b) { delete static_cast<Binding*>(b); });
  };
  for (auto& l : kLocals) add(l.name, l.args, l.run, l.pure);
  for (auto& n : kNamed) {
    std::string name = "o_" + std::string(n.info.name);
    std::replace(name.begin(), name.end(), '.', '_');
    add(name.c_str(), -1, n.run, n.pure);
  }
  RegisterAggregates(db);
  RegisterGeneratedRows(db);
}

std::string ConvertValue(std::string_view v, Kind from, Kind to, Context& c) {
  auto moment = [](Kind k) {
    return k == Kind::Date || k == Kind::Timestamp || k == Kind::TimestampTz || k == Kind::TimestampLtz;
  };
  auto real = [](Kind k) { return k == Kind::BinaryDouble || k == Kind::BinaryFloat; };
  if (from == to || from == Kind::Null) return std::string(v);
  if (Textual(from)) {
    std::string text(v);
    if (Textual(to)) return text;
    if (text.empty()) return text;
    switch (to) {
      case Kind::Number: {
        Decimal d;
        if (!Decimal::Parse(text, d)) Raise(1722);
        return d.Wire();
      }
      case Kind::BinaryDouble:
      case Kind::BinaryFloat: {
        char* end;
        double d = strtod(text.c_str(), &end);
        if (*end) Raise(1722);
        return to == Kind::BinaryDouble ? DoubleWire(d) : FloatWire(static_cast<float>(d));
      }
      case Kind::IntervalYm:
        return ParseIntervalYm(text);
      case Kind::IntervalDs:
        return ParseIntervalDs(text);
      case Kind::Raw:
      case Kind::LongRaw:
        return Unhex(text);
      case Kind::Clob:
        return c.lobs->Create(Kind::Clob, Utf16(text), true);
      case Kind::Blob:
        return c.lobs->Create(Kind::Blob, Unhex(text), true);
      case Kind::Xml:
        if (text.find_first_not_of(" \t\r\n") != text.find('<') || text.find('>') == std::string::npos)
          throw OraError(31011, "XML parsing failed");
        return text;
      default:
        if (moment(to)) return Stored(ParseMoment(text, DateModel(to, c)), to, to == Kind::TimestampTz, c);
    }
  } else if (from == Kind::Xml && (Textual(to) || to == Kind::Clob)) {
    return ConvertValue(v, Kind::Varchar, to, c);
  } else if (from == Kind::Clob) {
    std::string text = Utf8(c.lobs->Read(v, 0, c.lobs->Size(v)));
    return Textual(to) ? text : ConvertValue(text, Kind::Varchar, to, c);
  } else if (from == Kind::Raw || from == Kind::LongRaw) {
    if (to == Kind::Raw || to == Kind::LongRaw) return std::string(v);
    if (to == Kind::Blob) return c.lobs->Create(Kind::Blob, v, true);
    if (Textual(to)) return Hex(v);
  } else if (from == Kind::Blob && (to == Kind::Raw || to == Kind::LongRaw)) {
    return c.lobs->Read(v, 0, c.lobs->Size(v));
  } else if (Textual(to) || to == Kind::Clob) {
    std::string text;
    if (from == Kind::Number)
      text = Decimal::FromWire(v).Text();
    else if (real(from))
      text = Decimal::FromDouble(FromDoubleWire(v), from == Kind::BinaryFloat ? 9 : 17).Text();
    else if (moment(from))
      text = FormatMoment(FromStored(v, from, c), DateModel(from, c));
    else if (from == Kind::IntervalYm || from == Kind::IntervalDs)
      text = FormatInterval(v);
    else
      Raise(932);
    return to == Kind::Clob ? c.lobs->Create(Kind::Clob, Utf16(text), true) : text;
  } else if (moment(from) && moment(to)) {
    const bool zoned = from == Kind::TimestampTz || from == Kind::TimestampLtz;
    return Stored(FromStored(v, from, c), to, zoned, c);
  } else if (from == Kind::Number && real(to)) {
    double d = Decimal::FromWire(v).Double();
    return to == Kind::BinaryDouble ? DoubleWire(d) : FloatWire(static_cast<float>(d));
  } else if (real(from) && to == Kind::Number) {
    return Decimal::FromDouble(FromDoubleWire(v), from == Kind::BinaryFloat ? 9 : 17).Wire();
  } else if (real(from) && real(to)) {
    double d = FromDoubleWire(v);
    return to == Kind::BinaryDouble ? DoubleWire(d) : FloatWire(static_cast<float>(d));
  }
  Raise(932);
}

}  // namespace tervak::standin

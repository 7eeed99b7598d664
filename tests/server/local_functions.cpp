// The functions that translated statements need, as SQLite has no types of Oracle's.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>

#include "server/formats.h"
#include "server/function_call.h"
#include "server/objects.h"
#include "server/wire.h"
#include "server/zones.h"

namespace tervak::standin {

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

namespace {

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

// Dates, intervals and numbers with + - * /.
void Momentary(Call& c) {
  if (c.Null(1) || c.Null(3)) return c.PutNull();
  char op = c.Text(0)[0];
  Kind ka = c.KindOf(2), kb = c.KindOf(4), result = c.KindOf(5);
  int a = 1, b = 3;
  if (IsMoment(ka) && IsMoment(kb)) {
    Moment x = c.Date(a), y = c.Date(b);
    int64_t seconds = x.Seconds() - x.zone * 60 - y.Seconds() + y.zone * 60;
    if (result == Kind::Number) return c.Put(Decimal(seconds) / Decimal(86400));
    int64_t nanos = x.nanos - y.nanos;
    if (seconds > 0 && nanos < 0) --seconds, nanos += 1000000000;
    if (seconds < 0 && nanos > 0) ++seconds, nanos -= 1000000000;
    return c.PutBytes(Interval{seconds, static_cast<int>(nanos)}.DsWire());
  }
  if (IsMoment(kb)) std::swap(a, b), std::swap(ka, kb);
  int sign = op == '-' ? -1 : 1;
  if (IsMoment(ka)) {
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
       IsText(to) ? c.PutText(v) : c.PutBytes(v);
     }},
    {"tochar", 3,
     [](Call& c) {
       if (c.AnyNull()) return c.PutNull();
       Kind k = c.KindOf(1);
       if (k == Kind::Number) return c.PutText(FormatNumber(c.Number(0), c.Text(2)));
       if (IsFloat(k))
         return c.PutText(FormatNumber(Decimal::FromDouble(FromDoubleWire(c.Bytes(0))), c.Text(2)));
       if (IsInterval(k)) return c.PutText(FormatInterval(c.Bytes(0)));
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

}  // namespace

std::span<const Local> LocalFunctions() { return kLocals; }

std::string RowidText(int64_t object, int64_t row) {
  return Base64(object, 6) + Base64(4, 3) + Base64(row / 4096 + 1, 6) + Base64(row % 4096, 3);
}

}  // namespace tervak::standin

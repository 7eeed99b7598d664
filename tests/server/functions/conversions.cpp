// A value of one type as another.
#include <cstdlib>

#include "server/functions/function_call.h"
#include "server/values/bytes.h"
#include "server/values/formats.h"
#include "server/values/zones.h"

namespace tervak::standin {

std::string MomentWire(const Moment& m, Kind k) {
  return k == Kind::Date ? m.Date() : k == Kind::TimestampTz ? m.Zoned() : m.Stamp();
}

Moment InSession(const Moment& utc, const Context& c) {
  const std::string zone = c.Nls("TIME_ZONE");
  const Region* region = FindRegion(zone);
  return utc.At(ZoneMinutes(zone, utc.Seconds()), region ? region->number : 0);
}

namespace {

std::string DateModel(Kind k, const Context& c) {
  return c.Nls(k == Kind::Date          ? "NLS_DATE_FORMAT"
               : k == Kind::TimestampTz ? "NLS_TIMESTAMP_TZ_FORMAT"
                                        : "NLS_TIMESTAMP_FORMAT");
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

std::string FromText(const std::string& text, Kind to, Context& c) {
  if (IsText(to) || text.empty()) return text;
  if (IsMoment(to)) return Stored(ParseMoment(text, DateModel(to, c)), to, to == Kind::TimestampTz, c);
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
      return RealWire(d, to);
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
      Raise(932);
  }
}

Decimal NumberOf(std::string_view real, Kind kind) {
  return Decimal::FromDouble(FromDoubleWire(real), kind == Kind::BinaryFloat ? 9 : 17);
}

std::string ToText(std::string_view v, Kind from, Context& c) {
  if (from == Kind::Number) return Decimal::FromWire(v).Text();
  if (IsFloat(from)) return NumberOf(v, from).Text();
  if (IsMoment(from)) return FormatMoment(FromStored(v, from, c), DateModel(from, c));
  if (IsInterval(from)) return FormatInterval(v);
  Raise(932);
}

bool IsRaw(Kind k) { return k == Kind::Raw || k == Kind::LongRaw; }

std::string Whole(Lobs& lobs, std::string_view id) { return lobs.Read(id, 0, lobs.Size(id)); }

}  // namespace

std::string ConvertValue(std::string_view v, Kind from, Kind to, Context& c) {
  const bool toText = IsText(to) || to == Kind::Clob;
  if (from == to || from == Kind::Null) return std::string(v);
  if (IsText(from) || (from == Kind::Xml && toText)) return FromText(std::string(v), to, c);
  if (from == Kind::Clob) return FromText(Utf8(Whole(*c.lobs, v)), to, c);
  if (from == Kind::Blob && IsRaw(to)) return Whole(*c.lobs, v);
  if (IsRaw(from)) {
    if (IsRaw(to)) return std::string(v);
    if (to == Kind::Blob) return c.lobs->Create(Kind::Blob, v, true);
    if (IsText(to)) return Hex(v);
    Raise(932);
  }
  if (toText) return FromText(ToText(v, from, c), to, c);
  if (IsMoment(from) && IsMoment(to)) {
    const bool zoned = from == Kind::TimestampTz || from == Kind::TimestampLtz;
    return Stored(FromStored(v, from, c), to, zoned, c);
  }
  if (from == Kind::Number && IsFloat(to)) return RealWire(Decimal::FromWire(v).Double(), to);
  if (IsFloat(from) && to == Kind::Number) return NumberOf(v, from).Wire();
  if (IsFloat(from) && IsFloat(to)) return RealWire(FromDoubleWire(v), to);
  Raise(932);
}

}  // namespace tervak::standin

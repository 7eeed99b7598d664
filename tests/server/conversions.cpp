// A value of one type as another.
#include <cstdlib>

#include "server/formats.h"
#include "server/function_call.h"
#include "server/logon.h"
#include "server/wire.h"
#include "server/zones.h"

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

}  // namespace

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

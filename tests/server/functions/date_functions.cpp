// SQL functions of dates, time stamps and intervals.
#include "server/functions/function_call.h"
#include "server/values/formats.h"

namespace tervak::standin {

namespace {

std::string Today() { return Moment::Now().Date(); }

std::string NextDay(Moment m, std::string_view name) {
  const std::string wanted = Upper(name).substr(0, 3);
  for (int i = 0; i < 7; ++i) {
    m = Shift(m, 86400, 0);
    if (FormatMoment(m, "DY") == wanted) return m.Date();
  }
  Raise(1846);
}

// Whole between the same days or two last ones; the rest counts in months of 31 days.
Decimal MonthsBetween(const Moment& a, const Moment& b) {
  const Decimal months((a.year - b.year) * 12LL + a.month - b.month);
  auto last = [](const Moment& m) { return m.day == DaysInMonth(m.year, m.month); };
  if (a.day == b.day || (last(a) && last(b))) return months;
  auto seconds = [](const Moment& m) { return m.day * 86400LL + m.hour * 3600 + m.minute * 60 + m.second; };
  return months + Decimal(seconds(a) - seconds(b)) / Decimal(86400 * 31);
}

std::string DaysToSeconds(const Decimal& number, std::string_view unit) {
  const std::string u = Upper(unit);
  const Decimal s = number * Decimal(u == "DAY" ? 86400 : u == "HOUR" ? 3600 : u == "MINUTE" ? 60 : 1);
  const Decimal fraction = (s - s.Truncated(0)) * Decimal(1000000000);
  return Interval{s.Truncated(0).Int(), static_cast<int>(fraction.Int())}.DsWire();
}

constexpr auto kToday = [](Call& c) { c.PutBytes(Today()); };
constexpr auto kInSession = [](Call& c) { c.PutBytes(InSession(Moment::Now(), c.context).Zoned()); };

const NamedFunction kFunctions[] = {
    {{"SYSDATE", "", 'd', 0}, kToday, kVaries},
    {{"CURRENT_DATE", "", 'd', 0}, kToday, kVaries},
    {{"SYSTIMESTAMP", "", 's', 0}, [](Call& c) { c.PutBytes(Moment::Now().Zoned()); }, kVaries},
    {{"CURRENT_TIMESTAMP", "", 's', 0}, kInSession, kVaries},
    {{"LOCALTIMESTAMP", "", 's', 0}, kInSession, kVaries},
    {{"SESSIONTIMEZONE", "", 't', 75}, [](Call& c) { c.PutText(c.context.Nls("TIME_ZONE")); }, kVaries},
    {{"DBTIMEZONE", "", 't', 6}, [](Call& c) { c.PutText("+00:00"); }},
    {{"ADD_MONTHS", "dn", 'd', 0},
     [](Call& c) { c.PutBytes(AddMonths(c.Date(0), c.Number(1).Truncated(0).Int()).Date()); }},
    {{"LAST_DAY", "d", 'd', 0},
     [](Call& c) {
       Moment m = c.Date(0);
       m.day = DaysInMonth(m.year, m.month);
       c.PutBytes(m.Date());
     }},
    {{"NEXT_DAY", "dt", 'd', 0}, [](Call& c) { c.PutBytes(NextDay(c.Date(0), c.Bytes(1))); }},
    {{"MONTHS_BETWEEN", "dd", 'n', 0}, [](Call& c) { c.Put(MonthsBetween(c.Date(0), c.Date(1))); }},
    {{"NUMTODSINTERVAL", "nt", 'i', 0}, [](Call& c) { c.PutBytes(DaysToSeconds(c.Number(0), c.Bytes(1))); }}};

}  // namespace

std::span<const NamedFunction> DateFunctions() { return kFunctions; }

}  // namespace tervak::standin

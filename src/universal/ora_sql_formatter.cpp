#include "tervak/universal/ora_sql_formatter.h"

#include "tervak/oranet/ora_parser.h"

namespace tervak {

namespace {

constexpr TUniSqlFormatter::TEntry kFunctions[] = {{u"USER", u"USER"},
                                                   {u"CHAR_LENGTH", u"LENGTH(%s)"},
                                                   {u"LOCATE", u"INSTR(%1:s, %0:s)"},
                                                   {u"SUBSTRING", u"SUBSTR(%s, %s, %s)"},
                                                   {u"CONCAT", u"%s || %s"},
                                                   {u"CHAR", u"CHR(%s)"},
                                                   {u"TRIM", u"TRIM(%s)"},
                                                   {u"TRUNCATE", u"TRUNC(%s, %s)"},
                                                   {u"CEILING", u"CEIL(%s)"},
                                                   {u"UPPER", u"UPPER(%s)"},
                                                   {u"LOWER", u"LOWER(%s)"},
                                                   {u"CURRENT_DATE", u"CURRENT_DATE"},
                                                   {u"YEAR", u"EXTRACT(YEAR FROM %s)"},
                                                   {u"MONTH", u"EXTRACT(MONTH FROM %s)"},
                                                   {u"DAY", u"EXTRACT(DAY FROM %s)"},
                                                   {u"__timestamp", u"TO_DATE(%s, 'yyyy-mm-dd hh24:mi:ss')"},
                                                   {u"__date", u"TO_DATE(%s, 'yyyy-mm-dd')"},
                                                   {u"__time", u"TO_DATE(%s, 'hh24:mi:ss')"},
                                                   {u"TODATE", u"TO_DATE(%s, 'yyyy-mm-dd hh24:mi:ss')"},
                                                   {u"TONUMBER", u"TO_NUMBER(%s)"},
                                                   {u"TOCHAR", u"TO_CHAR(%s)"}};
constexpr TUniSqlFormatter::TEntry kMacros[] = {{u"PROVIDER", u"Oracle"},
                                                {u"ORACLE", u""},
                                                {u"DATETIME", u"DATE"},
                                                {u"DOUBLE", u"NUMBER"},
                                                {u"VARCHAR", u"VARCHAR2"}};

// Parts of a date that DATEADD and DATEDIFF know, by how many make a day.
struct TDatePart {
  StringView Name, PerDay;
};
constexpr TDatePart kDateParts[] = {
    {u"hour", u"24"}, {u"minute", u"1440"}, {u"second", u"86400"}, {u"millisecond", u"86400000"}};

StringView PerDay(const String& datePart) {
  for (const TDatePart& part : kDateParts)
    if (part.Name == datePart) return part.PerDay;
  throw Exception(u"Unknown datepart: " + datePart);
}

String DateAdd(const String& datePart, const String& number, const String& date) {
  if (datePart == u"year") return u" ADD_MONTHS(" + date + u", (" + number + u")*12)";
  if (datePart == u"month") return u" ADD_MONTHS(" + date + u", " + number + u")";
  if (datePart == u"day") return u"(" + date + u" + " + number + u")";
  return Format(u"(%s + (%s)/%s)", date, number, PerDay(datePart));
}

String DateDiff(const String& datePart, const String& start, const String& end) {
  constexpr StringView months =
      u"((EXTRACT(YEAR FROM (%1:s)) - EXTRACT(YEAR FROM (%0:s)))*12 + "
      u"EXTRACT(MONTH FROM (%1:s)) - EXTRACT(MONTH FROM (%0:s)))";
  if (datePart == u"year") return u"FLOOR(" + Format(months, start, end) + u"/12)";
  if (datePart == u"month") return Format(months, start, end);
  if (datePart == u"day") return Format(u"FLOOR((%1:s) - (%0:s))", start, end);
  return Format(u"(((%1:s) - (%0:s))*%2:s)", start, end, PerDay(datePart));
}

}  // namespace

TOraSqlFormatter::TOraSqlFormatter() : TUniSqlFormatter(kFunctions, kMacros, &TOraParser::Class) {}

String TOraSqlFormatter::ProcessUnmappedFunction(const String& name, std::span<const String> args) const {
  const bool isDateAdd = SameText(name, u"DATEADD");
  if (!isDateAdd && !SameText(name, u"DATEDIFF"))
    return TUniSqlFormatter::ProcessUnmappedFunction(name, args);
  if (args.size() != 3) RaiseArgumentCount(isDateAdd ? u"DATEADD" : u"DATEDIFF");
  return (isDateAdd ? DateAdd : DateDiff)(LowerCase(args[0]), args[1], args[2]);
}

}  // namespace tervak

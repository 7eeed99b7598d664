#include "tervak/universal/ora_session_formats.h"

#include "tervak/components/sql_statement.h"
#include "tervak/universal/ora_dictionary.h"

namespace tervak {

static constexpr StringView kGregorian = u"GREGORIAN";

TSessionFormats::TSessionFormats(TCustomDAConnection& connection, TDecimalMark mark)
    : FConnection(connection), FLostSessions(connection.LostSessions()) {
  ForEachRow(
      connection,
      u"SELECT PARAMETER, VALUE FROM SYS.NLS_SESSION_PARAMETERS WHERE PARAMETER IN ('NLS_CALENDAR', "
      u"'NLS_NUMERIC_CHARACTERS', 'NLS_DATE_FORMAT', 'NLS_TIMESTAMP_FORMAT', 'NLS_TIMESTAMP_TZ_FORMAT')",
      [&](const std::vector<String>& row) {
        if (row[0] == u"NLS_CALENDAR")
          FCalendar = row[1];
        else if (row[0] == u"NLS_NUMERIC_CHARACTERS")
          FNumericCharacters = row[1];
        else
          FFormats += u" " + row[0] + u" = " + QuotedStr(row[1]);
      });
  const String characters = mark == dmPoint ? u".," : FNumericCharacters;
  if (FCalendar != kGregorian || characters != FNumericCharacters) Set(String(kGregorian), characters);
}

TSessionFormats::~TSessionFormats() {
  // A new session has formats of its own.
  if (FConnection.Freed() || !FConnection.Connected() || FConnection.LostSessions() != FLostSessions) return;
  Quietly([&] { Set(FCalendar, FNumericCharacters); });
}

// The calendar goes first: with it come formats.
void TSessionFormats::Set(const String& calendar, const String& numericCharacters) {
  const Own<TCustomDASQL> statement = FConnection.CreateSQL();
  const auto run = [&](const String& settings) {
    statement->SetSQL(u"ALTER SESSION SET" + settings);
    statement->Execute();
  };
  if (FCalendar != kGregorian) run(u" NLS_CALENDAR = " + QuotedStr(calendar));
  run(u" NLS_NUMERIC_CHARACTERS = " + QuotedStr(numericCharacters) + FFormats);
}

}  // namespace tervak

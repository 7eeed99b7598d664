// Time stamps with an offset from UTC: checks, comparison, parsing.
#pragma once

#include "runtime/datetime.h"

namespace tervak {

int CompareSQLTimeStamp(const TSQLTimeStamp& a, const TSQLTimeStamp& b);                    // -1, 0, 1
int CompareSQLTimeStampOffset(const TSQLTimeStampOffset& a, const TSQLTimeStampOffset& b);  // as instants

// The sign of the offset is the hour's, or the minute's when the hour is 0; a minute that carries the sign of
// the hour as well is understood.
TSQLTimeStamp SQLTimeStampOffsetToUTC(const TSQLTimeStampOffset& value);
bool IsValidSQLTimeStampOffset(const TSQLTimeStampOffset& value);

int UtcOffsetMinutes(const TSQLTimeStampOffset& value);
void SetUtcOffset(TSQLTimeStampOffset& value, int minutes);
String UtcOffsetToStr(int minutes);  // "+02:00"
// Cuts an offset like " +02:00" off the end, and gives its minutes. Null when there is none.
std::optional<int> TakeUtcOffset(StringView& text);

// "date time [+|-]hh:mm" by the process-wide format settings; no offset means 0. Fractions that are no
// milliseconds come out with `fractionDigits` digits.
bool TryStrToSQLTimeStampOffset(StringView text, TSQLTimeStampOffset& into, int fractionDigits);
TSQLTimeStampOffset StrToSQLTimeStampOffset(StringView text, int fractionDigits);  // raises EConvertError
uint32_t ParseTimeFractions(StringView text, const TFormatSettings& settings, int fractionDigits);

}  // namespace tervak

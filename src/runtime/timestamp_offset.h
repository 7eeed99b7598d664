// Time stamps with an offset from UTC: checks, comparison, parsing.
#pragma once

#include "tervak/runtime/datetime.h"

namespace tervak {

int CompareSQLTimeStamp(const TSQLTimeStamp& a, const TSQLTimeStamp& b);                    // -1, 0, 1
int CompareSQLTimeStampOffset(const TSQLTimeStampOffset& a, const TSQLTimeStampOffset& b);  // as instants

TSQLTimeStamp SQLTimeStampOffsetToUTC(const TSQLTimeStampOffset& value);
bool IsValidSQLTimeStampOffset(const TSQLTimeStampOffset& value);

String UtcOffsetToStr(int minutes);  // "+02:00"
// Cuts an offset like " +02:00" off the end, and gives its minutes. Null when there is none.
std::optional<int> TakeUtcOffset(StringView& text);

// "date time [+|-]hh:mm" by the process-wide format settings; no offset means 0. Fractions that are no
// milliseconds come out with `fractionDigits` digits.
bool TryStrToSQLTimeStampOffset(StringView text, TSQLTimeStampOffset& into, int fractionDigits);
TSQLTimeStampOffset StrToSQLTimeStampOffset(StringView text, int fractionDigits);  // raises EConvertError
void AppendSQLTimeStampOffset(String& into, const TSQLTimeStampOffset& value);     // "... -05:30"
uint32_t ParseTimeFractions(StringView text, const TFormatSettings& settings, int fractionDigits);

}  // namespace tervak

// DATE values as they lie in records and parameters: 7 bytes, see oratypes/datetime_bytes.h. Bytes that are
// no date raise EConvertError.
#pragma once

#include "runtime/datetime.h"

namespace tervak {

TTimeStamp OraDateToTimeStamp(const void* date);
TDateTime OraDateToDateTime(const void* date);
double OraDateToMSecs(const void* date);              // since 0001-01-01, that day being 1
void DateTimeToOraDate(TDateTime value, void* date);  // without milliseconds
void MSecsToOraDate(double ms, void* date);

}  // namespace tervak

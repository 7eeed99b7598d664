// DATE values as they lie in records and parameters: 7 bytes, see oratypes/datetime_bytes.h. Bytes that are
// no date raise EConvertError.
#pragma once

#include "tervak/runtime/datetime.h"

namespace tervak {

TTimeStamp OraDateToTimeStamp(const void* date);
TDateTime OraDateToDateTime(const void* date);
void DateTimeToOraDate(TDateTime value, void* date);  // without milliseconds
void MSecsToOraDate(double ms, void* date);

}  // namespace tervak

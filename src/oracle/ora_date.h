// DATE values as they lie in records and parameters: 7 bytes, see oratypes/datetime_bytes.h. Bytes that are
// no date raise EConvertError.
#pragma once

#include "runtime/datetime.h"

namespace tervak {

// Dates and times of the program have no years before the first: they lose their sign there. Texts have it.
inline bool IsBeforeYearOne(const void* date) {
  const auto* b = static_cast<const uint8_t*>(date);
  return b[0] < 100 || b[1] < 100;
}
TTimeStamp OraDateToTimeStamp(const void* date);
TDateTime OraDateToDateTime(const void* date);
void DateTimeToOraDate(TDateTime value, void* date);  // without milliseconds
void MSecsToOraDate(double ms, void* date);

}  // namespace tervak

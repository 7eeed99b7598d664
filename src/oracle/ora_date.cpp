#include "tervak/oracle/ora_date.h"

#include <cmath>

namespace tervak {

TTimeStamp OraDateToTimeStamp(const void* date) {
  const auto* b = static_cast<const uint8_t*>(date);
  const double day = EncodeDate((b[0] - 100) * 100 + (b[1] - 100), b[2], b[3]);
  const int hour = b[4] - 1, minute = b[5] - 1, second = b[6] - 1;
  EncodeTime(hour, minute, second, 0);  // raises for what is no time
  return {((hour * 60 + minute) * 60 + second) * 1000, DateDelta + static_cast<int>(day)};
}

TDateTime OraDateToDateTime(const void* date) { return TimeStampToDateTime(OraDateToTimeStamp(date)); }

void DateTimeToOraDate(TDateTime value, void* date) {
  int year, month, day, hour, minute, second, ms;
  DecodeDate(value, year, month, day);
  DecodeTime(value, hour, minute, second, ms);
  const int bytes[7] = {year / 100 + 100, year % 100 + 100, month, day, hour + 1, minute + 1, second + 1};
  auto* to = static_cast<uint8_t*>(date);
  for (int i = 0; i < 7; ++i) to[i] = static_cast<uint8_t>(bytes[i]);
}

void MSecsToOraDate(double ms, void* date) {
  DateTimeToOraDate(TimeStampToDateTime(MSecsToTimeStamp(std::trunc(ms))), date);
}

}  // namespace tervak

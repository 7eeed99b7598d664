// Dates, times and intervals for callers who want text: as the server would write them in this session.
#pragma once

#include "tervak/oranet/cursor.h"
#include "tervak/oratypes/datetime_format.h"

namespace tervak {

// The session's formats; each is a model as NLS_DATE_FORMAT has it.
struct TTimeFormats {
  String Date, Timestamp, TimestampTZ;
};

class TTemporalText {
 public:
  static bool IsTemporal(uint16_t columnType);
  static bool NeedsFormat(uint16_t columnType);  // intervals have one form only

  TTemporalText(const TColumn& column, const TTimeFormats& formats);
  uint16_t BufferType() const;  // under which the session hands out the bytes
  void Append(std::span<const uint8_t> value, String& into) const;

 private:
  uint16_t FType;
  int FPrecision, FScale;
  std::optional<TDateTimeFormat> FFormat;
};

}  // namespace tervak

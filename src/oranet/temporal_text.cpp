#include "tervak/oranet/temporal_text.h"

#include "tervak/oranet/value_types.h"
#include "tervak/oratypes/interval.h"

namespace tervak {

bool TTemporalText::NeedsFormat(uint16_t type) {
  return type == otDate || type == otTimestamp || type == otTimestampTZ || type == otTimestampLTZ;
}

bool TTemporalText::IsTemporal(uint16_t type) {
  return NeedsFormat(type) || type == otIntervalYM || type == otIntervalDS;
}

TTemporalText::TTemporalText(const TColumn& column, const TTimeFormats& formats)
    : FType(column.Type), FPrecision(column.Precision), FScale(column.Scale) {
  if (NeedsFormat(FType))
    FFormat.emplace(FType == otDate          ? formats.Date
                    : FType == otTimestampTZ ? formats.TimestampTZ
                                             : formats.Timestamp);
}

uint16_t TTemporalText::BufferType() const {
  const bool isLocal = FType == otDate || FType == otTimestampLTZ;
  return isLocal ? uint16_t{otTimestampDescriptor} : FindValueType(FType)->Buffer;
}

void TTemporalText::Append(std::span<const uint8_t> value, String& into) const {
  if (FFormat) {
    TOCIDateTime time(FType == otTimestampTZ ? dtypeTimestampTZ : dtypeTimestamp);
    time.SetValue(value);
    FFormat->AppendText(time, FScale, into);
  } else if (FType == otIntervalYM) {
    TOCIIntervalYM interval;
    interval.SetValue(value);
    into += interval.ToString(FPrecision);
  } else {
    TOCIIntervalDS interval;
    interval.SetValue(value);
    into += interval.ToString(FPrecision, FScale);
  }
}

}  // namespace tervak

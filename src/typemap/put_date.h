// From a date and time that a converter has read to any kind of date.
#pragma once

#include "tervak/common/memory.h"
#include "tervak/typemap/converter_types.h"

namespace tervak {

struct TDateRead {
  TTimeStamp Stamp = {0, DateDelta};  // what stands for a value that is no date
  TConvertStatus Status = csSuccess;
};

// Dates without a day, like times of day, lie on DateDelta.
template <TDataTypeCode D>
TConvertStatus PutDate(TConvertInfo& info, const TDateRead& date) {
  const TTimeStamp stamp = date.Stamp;
  TConvertStatus status = date.Status;
  const bool cut = (D == dtDate && stamp.Time != 0) || (D == dtTime && stamp.Date != DateDelta);
  if (cut && status == csSuccess) status = csDataTruncated;
  if (status != csSuccess && !info.IgnoreConvertErrors) return status;
  if constexpr (D == dtDate)
    Marshal::WriteInt32(info.Dest, 0, stamp.Date);
  else if constexpr (D == dtTime)
    Marshal::WriteInt32(info.Dest, 0, stamp.Time);
  else if constexpr (D == dtDateTime)
    Marshal::Write<double>(info.Dest, 0, TimeStampToMSecs(stamp));
  else if constexpr (D == dtSQLTimeStamp)
    Marshal::Write<TSQLTimeStamp>(info.Dest, 0, DateTimeToSQLTimeStamp(TimeStampToDateTime(stamp)));
  else
    Marshal::Write<TSQLTimeStampOffset>(info.Dest, 0,
                                        DateTimeToSQLTimeStampOffset(TimeStampToDateTime(stamp)));
  return status;
}

}  // namespace tervak

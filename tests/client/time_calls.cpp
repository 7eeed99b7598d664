// Descriptors of times and intervals, which the network client does without.
#include "client_calls.h"
#include "tervak/oranet/net_time.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

static int32_t AllocDescriptor(OCIHandle parent, OCIHandle* handle, uint32_t type, size_t extraSize,
                               void** extra) {
  TNetHandle* const under = ObjectOf(parent);
  TNetHandle* made;
  switch (type) {
    case OCI_DTYPE_TIMESTAMP:
    case OCI_DTYPE_TIMESTAMP_TZ:
      made = new TNetDateTime(under, type);
      break;
    case OCI_DTYPE_INTERVAL_YM:
      made = new TNetIntervalOf<TOCIIntervalYM>(under);
      break;
    case OCI_DTYPE_INTERVAL_DS:
      made = new TNetIntervalOf<TOCIIntervalDS>(under);
      break;
    default:
      return DirectAPI().OCIDescriptorAlloc(parent, handle, type, extraSize, extra);
  }
  *handle = HandleOf(made);
  return OCI_SUCCESS;
}

template <class F>
static int32_t OnTime(OCIHandle handle, F&& call) {
  return On<TNetDateTime>(handle, [&](TNetDateTime& time) {
    call(time.Value);
    return OCI_SUCCESS;
  });
}
template <class T, class F>
static int32_t OnInterval(OCIHandle handle, F&& call) {
  return On<TNetInterval>(handle, [&](TNetInterval& interval) {
    call(dynamic_cast<T&>(interval.Value()));
    return OCI_SUCCESS;
  });
}

void InstallTimes(TOCI8API& api) {
  api.OCIDescriptorAlloc = AllocDescriptor;
  api.OCIDateTimeConstruct = [](OCIHandle env, OCIHandle, OCIHandle time, int16_t year, uint8_t month,
                                uint8_t day, uint8_t hour, uint8_t minute, uint8_t second,
                                uint32_t nanoseconds, const void* zone, size_t zoneLength) {
    return OnTime(time, [&](TOCIDateTime& value) {
      const String text = OCITextToStringLen(zone, zoneLength, ObjectOf(env)->Utf16());
      int offset = 0;
      if (!text.empty()) {
        offset = StrToInt(text.substr(1, 2)) * 60 + StrToInt(text.substr(4, 2));
        if (text[0] == u'-') offset = -offset;
      }
      value.Construct(year, month, day, hour, minute, second, nanoseconds, offset);
    });
  };
  api.OCIDateTimeGetDate = [](OCIHandle, OCIHandle, OCIHandle time, int16_t* year, uint8_t* month,
                              uint8_t* day) {
    return OnTime(time, [&](TOCIDateTime& value) {
      int y, m, d;
      value.GetDate(y, m, d);
      *year = static_cast<int16_t>(y), *month = static_cast<uint8_t>(m), *day = static_cast<uint8_t>(d);
    });
  };
  api.OCIDateTimeGetTime = [](OCIHandle, OCIHandle, OCIHandle time, uint8_t* hour, uint8_t* minute,
                              uint8_t* second, uint32_t* nanoseconds) {
    return OnTime(time, [&](TOCIDateTime& value) {
      int h, m, s;
      value.GetTime(h, m, s, *nanoseconds);
      *hour = static_cast<uint8_t>(h), *minute = static_cast<uint8_t>(m), *second = static_cast<uint8_t>(s);
    });
  };
  api.OCIDateTimeGetTimeZoneOffset = [](OCIHandle, OCIHandle, OCIHandle time, int8_t* hour, int8_t* minute) {
    return OnTime(time, [&](TOCIDateTime& value) {
      int h, m;
      value.GetTimeZoneOffset(h, m);
      *hour = static_cast<int8_t>(h), *minute = static_cast<int8_t>(m);
    });
  };
  api.OCIIntervalSetYearMonth = [](OCIHandle, OCIHandle, int32_t year, int32_t month, OCIHandle interval) {
    return OnInterval<TOCIIntervalYM>(interval, [&](auto& value) { value.SetYearMonth(year, month); });
  };
  api.OCIIntervalGetYearMonth = [](OCIHandle, OCIHandle, int32_t* year, int32_t* month, OCIHandle interval) {
    return OnInterval<TOCIIntervalYM>(interval, [&](auto& value) { value.GetYearMonth(*year, *month); });
  };
  api.OCIIntervalSetDaySecond = [](OCIHandle, OCIHandle, int32_t day, int32_t hour, int32_t minute,
                                   int32_t second, int32_t nanoseconds, OCIHandle interval) {
    return OnInterval<TOCIIntervalDS>(
        interval, [&](auto& value) { value.SetDaySecond(day, hour, minute, second, nanoseconds); });
  };
  api.OCIIntervalGetDaySecond = [](OCIHandle, OCIHandle, int32_t* day, int32_t* hour, int32_t* minute,
                                   int32_t* second, int32_t* nanoseconds, OCIHandle interval) {
    return OnInterval<TOCIIntervalDS>(
        interval, [&](auto& value) { value.GetDaySecond(*day, *hour, *minute, *second, *nanoseconds); });
  };
}

}  // namespace tervak

#include <algorithm>

#include "common/memory.h"
#include "oranet/direct_api.h"
#include "oranet/net_descriptors.h"
#include "oranet/net_time.h"
#include "oratypes/number.h"
#include "runtime/text.h"

namespace tervak {

namespace {

bool Wide(OCIHandle error) { return error && error->Utf16(); }

// --- Numbers. The caller's 22 bytes need no alignment, and may be fewer when the number is short.

std::span<const uint8_t> NumberAt(const void* number) {
  const auto* p = static_cast<const uint8_t*>(number);
  return {p + 1, std::min<size_t>(p[0], 21)};
}

int32_t PutNumber(const TOCINumberValue& value, void* into) {
  CopyBuffer(&value, into, value.Length + 1);
  return OCI_SUCCESS;
}

int64_t ReadInteger(const void* from, uint32_t length, bool isSigned) {
  switch (length) {
    case 1:
      return isSigned ? Marshal::Read<int8_t>(from) : Marshal::Read<uint8_t>(from);
    case 2:
      return isSigned ? Marshal::Read<int16_t>(from) : Marshal::Read<uint16_t>(from);
    case 4:
      return isSigned ? Marshal::Read<int32_t>(from) : int64_t{Marshal::Read<uint32_t>(from)};
    default:
      return Marshal::Read<int64_t>(from);
  }
}

void InstallNumbers(TOCI8API& api) {
  api.OCINumberAssign = [](OCIHandle, const void* from, void* to) -> int32_t {
    CopyBuffer(from, to, static_cast<ptrdiff_t>(NumberAt(from).size()) + 1);
    return OCI_SUCCESS;
  };
  api.OCINumberCmp = [](OCIHandle, const void* a, const void* b, int32_t* result) -> int32_t {
    *result = TOCINumber::Compare(NumberAt(a), NumberAt(b));
    return OCI_SUCCESS;
  };
  api.OCINumberFromInt = [](OCIHandle, const void* integer, uint32_t length, uint32_t flag, void* number) {
    return PutNumber(TOCINumber::FromInt(ReadInteger(integer, length, flag == OCI_NUMBER_SIGNED)), number);
  };
  api.OCINumberFromReal = [](OCIHandle, const void* real, uint32_t length, void* number) {
    const double value = length == 4 ? Marshal::Read<float>(real) : Marshal::Read<double>(real);
    return PutNumber(TOCINumber::FromReal(value), number);
  };
  api.OCINumberFromText = [](OCIHandle error, const void* text, uint32_t length, const void*, uint32_t,
                             const void*, uint32_t, void* number) {
    return PutNumber(TOCINumber::Parse(NetTextToString(Wide(error), text, length)), number);
  };
  api.OCINumberToInt = [](OCIHandle, const void* number, uint32_t length, uint32_t, void* into) -> int32_t {
    const int64_t value = TOCINumber::ToInt(NumberAt(number));
    CopyBuffer(&value, into, std::min<uint32_t>(length, 8));
    return OCI_SUCCESS;
  };
  api.OCINumberToReal = [](OCIHandle, const void* number, uint32_t length, void* into) -> int32_t {
    const double value = TOCINumber::ToReal(NumberAt(number));
    if (length == 4)
      Marshal::Write<float>(into, 0, static_cast<float>(value));
    else
      Marshal::Write<double>(into, 0, value);
    return OCI_SUCCESS;
  };
  api.OCINumberToText = [](OCIHandle error, const void* number, const void*, uint32_t, const void*, uint32_t,
                           uint32_t* size, void* buffer) -> int32_t {
    const String text = TOCINumber::ToString(NumberAt(number));
    *size = static_cast<uint32_t>(NetStringToText(text, buffer, *size, Wide(error)));
    return OCI_SUCCESS;
  };
}

// --- Times

void CheckSameKind(const TOCIDateTime& a, const TOCIDateTime& b) {
  if (a.DescriptorType() != b.DescriptorType())
    throw Exception(u"ORA-01870 the intervals or datetimes are not mutually comparable");
}

template <class F>
int32_t OnTime(OCIHandle time, F&& call) {
  return On<TNetDateTime>(time, [&](TNetDateTime& object) -> int32_t {
    call(object.Value);
    return OCI_SUCCESS;
  });
}

void InstallTimes(TOCI8API& api) {
  api.OCIDateTimeAssign = [](OCIHandle, OCIHandle, OCIHandle from, OCIHandle to) {
    return On<TNetDateTime, TNetDateTime>(from, to, [](TNetDateTime& a, TNetDateTime& b) -> int32_t {
      CheckSameKind(a.Value, b.Value);
      b.Value = a.Value;
      return OCI_SUCCESS;
    });
  };
  api.OCIDateTimeCheck = [](OCIHandle, OCIHandle, OCIHandle time, uint32_t* invalidFields) {
    return OnTime(time, [&](TOCIDateTime& value) { *invalidFields = value.Check(); });
  };
  api.OCIDateTimeCompare = [](OCIHandle, OCIHandle, OCIHandle a, OCIHandle b, int32_t* result) {
    return On<TNetDateTime, TNetDateTime>(a, b, [&](TNetDateTime& first, TNetDateTime& second) -> int32_t {
      *result = first.Value.Compare(second.Value);
      return OCI_SUCCESS;
    });
  };
  api.OCIDateTimeConstruct = [](OCIHandle, OCIHandle error, OCIHandle time, int16_t year, uint8_t month,
                                uint8_t day, uint8_t hour, uint8_t minute, uint8_t second,
                                uint32_t nanoseconds, const void* zone, size_t zoneLength) {
    return OnTime(time, [&](TOCIDateTime& value) {
      value.Construct(year, month, day, hour, minute, second, nanoseconds,
                      NetTextToString(Wide(error), zone, zoneLength));
    });
  };
  api.OCIDateTimeFromText = [](OCIHandle, OCIHandle error, const void* text, size_t length,
                               const void* format, uint8_t formatLength, const void*, size_t,
                               OCIHandle time) {
    return OnTime(time, [&](TOCIDateTime& value) {
      value.Parse(NetTextToString(Wide(error), text, length),
                  NetTextToString(Wide(error), format, formatLength));
    });
  };
  api.OCIDateTimeToText = [](OCIHandle, OCIHandle error, OCIHandle time, const void* format,
                             uint8_t formatLength, uint8_t precision, const void*, size_t, uint32_t* size,
                             void* buffer) -> int32_t {
    try {
      return OnTime(time, [&](TOCIDateTime& value) {
        const String text = value.ToString(NetTextToString(Wide(error), format, formatLength), precision);
        *size = static_cast<uint32_t>(NetStringToText(text, buffer, *size, Wide(error)));
      });
    } catch (const EConvertError&) {
      if (auto* handle = ErrorOf(error))
        handle->Set(1877, u"ORA-01877: string is too long for internal buffer\n");
      return OCI_ERROR;
    }
  };
  api.OCIDateTimeGetDate = [](OCIHandle, OCIHandle, OCIHandle time, int16_t* year, uint8_t* month,
                              uint8_t* day) {
    return OnTime(time, [&](TOCIDateTime& value) {
      int y, m, d;
      value.GetDate(y, m, d);
      *year = static_cast<int16_t>(y);
      *month = static_cast<uint8_t>(m);
      *day = static_cast<uint8_t>(d);
    });
  };
  api.OCIDateTimeGetTime = [](OCIHandle, OCIHandle, OCIHandle time, uint8_t* hour, uint8_t* minute,
                              uint8_t* second, uint32_t* nanoseconds) {
    return OnTime(time, [&](TOCIDateTime& value) {
      int h, m, s;
      value.GetTime(h, m, s, *nanoseconds);
      *hour = static_cast<uint8_t>(h);
      *minute = static_cast<uint8_t>(m);
      *second = static_cast<uint8_t>(s);
    });
  };
  api.OCIDateTimeGetTimeZoneOffset = [](OCIHandle, OCIHandle, OCIHandle time, int8_t* hour, int8_t* minute) {
    return OnTime(time, [&](TOCIDateTime& value) {
      int h, m;
      value.GetTimeZoneOffset(h, m);
      *hour = static_cast<int8_t>(h);
      *minute = static_cast<int8_t>(m);
    });
  };
  api.OCIDateTimeGetTimeZoneName = [](OCIHandle, OCIHandle error, OCIHandle time, void* buffer,
                                      uint32_t* size) {
    return OnTime(time, [&](TOCIDateTime& value) {
      *size = static_cast<uint32_t>(NetStringToText(value.GetTimeZoneName(), buffer, *size, Wide(error)));
    });
  };
}

// --- Intervals

template <class F>
int32_t OnInterval(OCIHandle interval, F&& call) {
  return On<TNetInterval>(interval, [&](TNetInterval& object) -> int32_t {
    call(object.Value());
    return OCI_SUCCESS;
  });
}

template <class T, class F>
int32_t OnIntervalOf(OCIHandle interval, F&& call) {
  return OnInterval(interval, [&](TOCIInterval& value) {
    auto* kind = dynamic_cast<T*>(&value);
    if (!kind) throw EInvalidCast(u"Invalid class typecast");
    call(*kind);
  });
}

void InstallIntervals(TOCI8API& api) {
  api.OCIIntervalAssign = [](OCIHandle, OCIHandle, OCIHandle from, OCIHandle to) {
    return On<TNetInterval, TNetInterval>(from, to, [](TNetInterval& a, TNetInterval& b) -> int32_t {
      b.Value().Assign(a.Value());
      return OCI_SUCCESS;
    });
  };
  api.OCIIntervalCheck = [](OCIHandle, OCIHandle, OCIHandle interval, uint32_t* invalidFields) {
    return OnInterval(interval, [&](TOCIInterval& value) { *invalidFields = value.Check(); });
  };
  api.OCIIntervalCompare = [](OCIHandle, OCIHandle, OCIHandle a, OCIHandle b, int32_t* result) {
    return On<TNetInterval, TNetInterval>(a, b, [&](TNetInterval& first, TNetInterval& second) -> int32_t {
      *result = first.Value().Compare(second.Value());
      return OCI_SUCCESS;
    });
  };
  api.OCIIntervalFromText = [](OCIHandle, OCIHandle error, const void* text, size_t length,
                               OCIHandle interval) {
    return OnInterval(interval,
                      [&](TOCIInterval& value) { value.Parse(NetTextToString(Wide(error), text, length)); });
  };
  api.OCIIntervalToText = [](OCIHandle, OCIHandle error, OCIHandle interval, uint8_t leadPrecision,
                             uint8_t fractionPrecision, void* buffer, size_t size, size_t* written) {
    return OnInterval(interval, [&](TOCIInterval& value) {
      *written = NetStringToText(value.ToString(leadPrecision, fractionPrecision), buffer, size, Wide(error));
    });
  };
  api.OCIIntervalSetYearMonth = [](OCIHandle, OCIHandle, int32_t year, int32_t month, OCIHandle interval) {
    return OnIntervalOf<TOCIIntervalYM>(interval, [&](TOCIIntervalYM& v) { v.SetYearMonth(year, month); });
  };
  api.OCIIntervalGetYearMonth = [](OCIHandle, OCIHandle, int32_t* year, int32_t* month, OCIHandle interval) {
    return OnIntervalOf<TOCIIntervalYM>(interval, [&](TOCIIntervalYM& v) { v.GetYearMonth(*year, *month); });
  };
  api.OCIIntervalSetDaySecond = [](OCIHandle, OCIHandle, int32_t day, int32_t hour, int32_t minute,
                                   int32_t second, int32_t nanoseconds, OCIHandle interval) {
    return OnIntervalOf<TOCIIntervalDS>(
        interval, [&](TOCIIntervalDS& v) { v.SetDaySecond(day, hour, minute, second, nanoseconds); });
  };
  api.OCIIntervalGetDaySecond = [](OCIHandle, OCIHandle, int32_t* day, int32_t* hour, int32_t* minute,
                                   int32_t* second, int32_t* nanoseconds, OCIHandle interval) {
    return OnIntervalOf<TOCIIntervalDS>(
        interval, [&](TOCIIntervalDS& v) { v.GetDaySecond(*day, *hour, *minute, *second, *nanoseconds); });
  };
  api.OCIIntervalFromNumber = [](OCIHandle, OCIHandle, OCIHandle, const void*) -> int32_t {
    return OCI_SUCCESS;
  };
}

// --- ROWID and strings

int32_t StringAssignText(OCIHandle env, OCIHandle, const void* text, uint32_t length, OCIHandle* string) {
  if (!*string) *string = new TNetString(env);
  return On<TNetString>(*string, [&](TNetString& value) -> int32_t {
    value.AssignText(text, length);
    return OCI_SUCCESS;
  });
}

void InstallStrings(TOCI8API& api) {
  api.OCIRowidToChar = [](OCIHandle rowid, char* buffer, uint16_t* size, OCIHandle) {
    return On<TNetRowid>(rowid, [&](TNetRowid& value) -> int32_t {
      *size = static_cast<uint16_t>(NetStringToText(FromUtf8(value.Text), buffer, *size, false));
      return OCI_SUCCESS;
    });
  };
  api.OCIStringAllocSize = [](OCIHandle, OCIHandle, OCIHandle string, uint32_t* size) {
    return On<TNetString>(string, [&](TNetString& value) -> int32_t {
      *size = value.GetAllocSize();
      return OCI_SUCCESS;
    });
  };
  api.OCIStringAssign = [](OCIHandle, OCIHandle, OCIHandle from, OCIHandle* to) {
    return On<TNetString, TNetString>(from, *to, [](TNetString& a, TNetString& b) -> int32_t {
      b.Assign(a);
      return OCI_SUCCESS;
    });
  };
  api.OCIStringAssignText = StringAssignText;
  api.OCIStringPtr = [](OCIHandle, OCIHandle string) -> void* {
    auto* value = dynamic_cast<TNetString*>(string);
    return value ? value->GetPtr() : nullptr;
  };
  api.OCIStringResize = [](OCIHandle, OCIHandle, uint32_t size, OCIHandle* string) {
    return On<TNetString>(*string, [&](TNetString& value) -> int32_t {
      value.SetAllocSize(size);
      return OCI_SUCCESS;
    });
  };
  api.OCIStringSize = [](OCIHandle, OCIHandle string) -> uint32_t {
    auto* value = dynamic_cast<TNetString*>(string);
    return value ? value->GetSize() : 0;
  };
}

}  // namespace

void InstallValueCalls(TOCI8API& api) {
  InstallNumbers(api);
  InstallTimes(api);
  InstallIntervals(api);
  InstallStrings(api);
}

}  // namespace tervak

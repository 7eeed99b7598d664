#include "tervak/oracle/ora_time.h"

#include "tervak/oracle/ora_error.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/timestamp_offset.h"

namespace tervak {

// --- TOraDescriptorValue

// A client library takes the values of its own descriptors only.
void TOraDescriptorValue::SetOCISvcCtx(Ref<TOCISvcCtx> value) {
  if (!value || value->Home().IsDirect())
    FDescriptor.Free();
  else if (!FDescriptor || &FDescriptor.Environment() != &value->Environment())
    FDescriptor.Alloc(Ref(&value->Environment()));
}

// --- TOraTimeStamp

static uint32_t TimeDescriptorType(TDataTypeCode dataType) {
  switch (dataType) {
    case dtSQLTimeStamp:
    case dtTimeStamp:
    case dtTimeStampLTZ:  // the server sends them in the session's zone, without one
      return dtypeTimestamp;
    case dtTimeStampTZ:
    case dtSQLTimeStampOffset:
      return dtypeTimestampTZ;
    default:
      AssertionFailed("The data type is no time stamp");
  }
}

TOraTimeStamp::TOraTimeStamp(TDataTypeCode dataType)
    : TOraDescriptorValue(TimeDescriptorType(dataType)), FDateTime(nullptr, TimeDescriptorType(dataType)) {
  FHandle = HandleOf(&FDateTime);
}

template <class F>
static void CallOn(const TOCIDescriptor& descriptor, F&& call) {
  const TOCIEnvironment& environment = descriptor.Environment();
  TOraError::Check(call(environment.OCI8(), environment.hOCIEnv(), environment.hOCIError()), environment);
}

void TOraTimeStamp::WriteDescriptor() {
  const TDateTimeFields f = Value().Fields();
  const String zone = HasZone() ? GetTimeZone() : String();
  const StringToOCIText text(zone, FDescriptor.Environment().UnicodeEnv());
  const auto part = [](int value) { return static_cast<uint8_t>(value); };
  CallOn(FDescriptor, [&](const TOCI8API& api, OCIHandle env, OCIHandle error) {
    return api.OCIDateTimeConstruct(env, error, FDescriptor.Handle(), static_cast<int16_t>(f.Year),
                                    part(f.Month), part(f.Day), part(f.Hour), part(f.Minute), part(f.Second),
                                    f.Nanoseconds, zone.empty() ? nullptr : text.Ptr(), text.Size());
  });
}

void TOraTimeStamp::ReadDescriptor() {
  int16_t year = 0;
  uint8_t month = 0, day = 0, hour = 0, minute = 0, second = 0;
  uint32_t nanoseconds = 0;
  int8_t zoneHour = 0, zoneMinute = 0;
  const OCIHandle time = FDescriptor.Handle();
  CallOn(FDescriptor, [&](const TOCI8API& api, OCIHandle env, OCIHandle error) {
    int32_t status = api.OCIDateTimeGetDate(env, error, time, &year, &month, &day);
    if (!status) status = api.OCIDateTimeGetTime(env, error, time, &hour, &minute, &second, &nanoseconds);
    if (!status && HasZone())
      status = api.OCIDateTimeGetTimeZoneOffset(env, error, time, &zoneHour, &zoneMinute);
    return status;
  });
  Value().Construct(year, month, day, hour, minute, second, nanoseconds, zoneHour * 60 + zoneMinute);
}

void TOraTimeStamp::Assign(const TOraTimeStamp& source) {
  Value() = source.Value();
  Format = source.Format;
  Precision = source.Precision;
}

void TOraTimeStamp::TakeHandle(TNetHandle& source) { Value() = dynamic_cast<TNetDateTime&>(source).Value; }

int TOraTimeStamp::Compare(const TOraTimeStamp& other) const { return Value().Compare(other.Value()); }

String TOraTimeStamp::FormatInUse(bool signedYear) const {
  if (!Format.empty()) return Format;
  const String format = HasZone() ? GetOraTimeStampTZFormat(Precision) : GetOraTimeStampFormat(Precision);
  return signedYear ? StringReplace(format, u"YYYY", u"SYYYY", false) : format;
}

String TOraTimeStamp::GetAsString() const {
  if (Value().IsNull()) return {};
  return Value().ToString(FormatInUse(Format.empty() && Value().Fields().Year < 0), Precision);
}

void TOraTimeStamp::SetAsString(StringView text) {
  if (text.empty()) return SetNull();
  Value().Parse(text, FormatInUse(true));
}

TDateTime TOraTimeStamp::GetAsDateTime() const {
  return Value().IsNull() ? 0 : SQLTimeStampToDateTime(GetAsSQLTimeStamp());
}

void TOraTimeStamp::SetAsDateTime(TDateTime value) { SetAsSQLTimeStamp(DateTimeToSQLTimeStamp(value)); }

static TSQLTimeStamp WithNanoseconds(const TOCIDateTime& value) {
  const TDateTimeFields f = value.Fields();
  const auto part = [](int number) { return static_cast<uint16_t>(number); };
  return {static_cast<int16_t>(f.Year),
          part(f.Month),
          part(f.Day),
          part(f.Hour),
          part(f.Minute),
          part(f.Second),
          f.Nanoseconds};
}

TSQLTimeStamp ToSQLTimeStamp(const TOCIDateTime& value) {
  TSQLTimeStamp result = WithNanoseconds(value);
  result.Fractions /= 1000000;
  return result;
}

TSQLTimeStamp TOraTimeStamp::GetAsTimeStamp() const { return WithNanoseconds(Value()); }

void TOraTimeStamp::SetAsTimeStamp(const TSQLTimeStamp& v) {
  if (v == TSQLTimeStamp()) return SetNull();
  Value().Construct(v.Year, v.Month, v.Day, v.Hour, v.Minute, v.Second, v.Fractions);
}

void TOraTimeStamp::SetAsSQLTimeStamp(const TSQLTimeStamp& v) {
  if (v == TSQLTimeStamp()) return SetNull();
  Value().Construct(v.Year, v.Month, v.Day, v.Hour, v.Minute, v.Second, v.Fractions * 1000000);
}

TSQLTimeStampOffset TOraTimeStamp::GetAsSQLTimeStampOffset() const {
  return WithOffset(GetAsSQLTimeStamp(), HasZone() ? Value().ZoneMinutes() : 0);
}

void TOraTimeStamp::SetAsSQLTimeStampOffset(const TSQLTimeStampOffset& v) {
  if (v.Local() == TSQLTimeStamp()) return SetNull();
  Value().Construct(v.Year, v.Month, v.Day, v.Hour, v.Minute, v.Second, v.Fractions * 1000000, v.Offset());
}

void TOraTimeStamp::SetAsVariant(const Variant& value) {
  switch (value.Type()) {
    case varDate:
      return SetAsDateTime(value.ToDate());
    case varSQLTimeStamp:
      return SetAsSQLTimeStamp(value.ToSQLTimeStamp());
    case varSQLTimeStampOffset:
      return SetAsSQLTimeStampOffset(value.ToSQLTimeStampOffset());
    default:
      if (!value.IsStr()) throw EConvertError(u"Cannot convert type");
  }
  // With more digits than the types of the program have: "2024-02-29 13:45:59.123456789 +05:30".
  constexpr size_t kFraction = 19;
  const String text = value.ToString();
  const size_t sign = text.starts_with(u'-');  // of a year before the first
  if (text.size() > sign + kFraction + 4 && text[sign + 4] == u'-' && text[sign + kFraction] == u'.') {
    const String model = sign ? u"SYYYY-MM-DD HH24:MI:SS.FF" : u"YYYY-MM-DD HH24:MI:SS.FF";
    StringView local = text;
    return Value().Parse(text, HasZone() && TakeUtcOffset(local) ? model + u" TZH:TZM" : model);
  }
  if (HasZone())
    SetAsSQLTimeStampOffset(value.ToSQLTimeStampOffset());
  else
    SetAsSQLTimeStamp(StrToSQLTimeStamp(text));
}

// --- TOraInterval

TOraInterval::TOraInterval(TDataTypeCode dataType)
    : TOraDescriptorValue(dataType == dtIntervalYM ? OCI_DTYPE_INTERVAL_YM : OCI_DTYPE_INTERVAL_DS) {
  if (dataType == dtIntervalYM) {
    FHandle = HandleOf(&FInterval.emplace<1>(nullptr));
  } else {
    Assert(dataType == dtIntervalDS, "The data type is no interval");
    FHandle = HandleOf(&FInterval.emplace<2>(nullptr));
  }
}

void TOraInterval::WriteDescriptor() {
  int a = 0, b = 0, c = 0, d = 0, e = 0;
  const bool months = FInterval.index() == 1;
  months ? GetYearMonth(a, b) : GetDaySecond(a, b, c, d, e);
  CallOn(FDescriptor, [&](const TOCI8API& api, OCIHandle env, OCIHandle error) {
    const OCIHandle interval = FDescriptor.Handle();
    return months ? api.OCIIntervalSetYearMonth(env, error, a, b, interval)
                  : api.OCIIntervalSetDaySecond(env, error, a, b, c, d, e, interval);
  });
}

void TOraInterval::ReadDescriptor() {
  int32_t a = 0, b = 0, c = 0, d = 0, e = 0;
  const bool months = FInterval.index() == 1;
  CallOn(FDescriptor, [&](const TOCI8API& api, OCIHandle env, OCIHandle error) {
    const OCIHandle interval = FDescriptor.Handle();
    return months ? api.OCIIntervalGetYearMonth(env, error, &a, &b, interval)
                  : api.OCIIntervalGetDaySecond(env, error, &a, &b, &c, &d, &e, interval);
  });
  months ? SetYearMonth(a, b) : SetDaySecond(a, b, c, d, e);
}

void TOraInterval::Assign(const TOraInterval& source) {
  Value().Assign(source.Value());
  Value().LeadPrecision = source.Value().LeadPrecision;
  Value().FracPrecision = source.Value().FracPrecision;
}

void TOraInterval::TakeHandle(TNetHandle& source) {
  Value().Assign(dynamic_cast<TNetInterval&>(source).Value());
}

int TOraInterval::Compare(const TOraInterval& other) const { return Value().Compare(other.Value()); }

String TOraInterval::GetAsString() const {
  const TOCIInterval& value = Value();
  return value.ToString(value.LeadPrecision, value.FracPrecision);
}

void TOraInterval::SetAsString(StringView text) {
  if (text.empty()) return SetNull();
  Value().Parse(text);
}

template <class T, class Interval>
static T& Kind(Interval& value) {
  auto* const kind = dynamic_cast<T*>(&value);
  if (!kind) throw EInvalidCast(u"Invalid class typecast");
  return *kind;
}

void TOraInterval::GetYearMonth(int& year, int& month) const {
  Kind<const TOCIIntervalYM>(Value()).GetYearMonth(year, month);
}
void TOraInterval::SetYearMonth(int year, int month) {
  Kind<TOCIIntervalYM>(Value()).SetYearMonth(year, month);
}
void TOraInterval::GetDaySecond(int& day, int& hour, int& minute, int& second, int& nanoseconds) const {
  Kind<const TOCIIntervalDS>(Value()).GetDaySecond(day, hour, minute, second, nanoseconds);
}
void TOraInterval::SetDaySecond(int day, int hour, int minute, int second, int nanoseconds) {
  Kind<TOCIIntervalDS>(Value()).SetDaySecond(day, hour, minute, second, nanoseconds);
}

}  // namespace tervak

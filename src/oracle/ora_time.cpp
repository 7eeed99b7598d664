#include "oracle/ora_time.h"

#include "oranet/oci_text.h"

namespace tervak {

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

TOraTimeStamp::TOraTimeStamp(TDataTypeCode dataType) : FDateTime(nullptr, TimeDescriptorType(dataType)) {}

void TOraTimeStamp::Assign(const TOraTimeStamp& source) {
  Value() = source.Value();
  Format = source.Format;
  Precision = source.Precision;
}

void TOraTimeStamp::TakeHandle(TNetHandle& source) { Value() = dynamic_cast<TNetDateTime&>(source).Value; }

int TOraTimeStamp::Compare(const TOraTimeStamp& other) const { return Value().Compare(other.Value()); }

String TOraTimeStamp::FormatInUse() const {
  if (!Format.empty()) return Format;
  return HasZone() ? GetOraTimeStampTZFormat(Precision) : GetOraTimeStampFormat(Precision);
}

String TOraTimeStamp::GetAsString() const {
  return Value().IsNull() ? String() : Value().ToString(FormatInUse(), Precision);
}

void TOraTimeStamp::SetAsString(StringView text) {
  if (text.empty()) return SetNull();
  Value().Parse(text, FormatInUse());
}

TDateTime TOraTimeStamp::GetAsDateTime() const {
  return Value().IsNull() ? 0 : SQLTimeStampToDateTime(GetAsSQLTimeStamp());
}

void TOraTimeStamp::SetAsDateTime(TDateTime value) { SetAsSQLTimeStamp(DateTimeToSQLTimeStamp(value)); }

TSQLTimeStamp ToSQLTimeStamp(const TOCIDateTime& value) {
  if (value.IsNull()) return {};
  int year, month, day, hour, minute, second;
  uint32_t nanoseconds;
  value.GetDate(year, month, day);
  value.GetTime(hour, minute, second, nanoseconds);
  const auto part = [](int value) { return static_cast<uint16_t>(value); };
  return {static_cast<int16_t>(year), part(month), part(day), part(hour), part(minute), part(second),
          nanoseconds / 1000000};
}

void TOraTimeStamp::SetAsSQLTimeStamp(const TSQLTimeStamp& v) {
  if (v == TSQLTimeStamp()) return SetNull();
  Value().Construct(v.Year, v.Month, v.Day, v.Hour, v.Minute, v.Second, v.Fractions * 1000000);
}

TSQLTimeStampOffset TOraTimeStamp::GetAsSQLTimeStampOffset() const {
  if (Value().IsNull()) return {};
  const TSQLTimeStamp v = GetAsSQLTimeStamp();
  int hour = 0, minute = 0;
  if (HasZone()) Value().GetTimeZoneOffset(hour, minute);
  // Half an hour west of UTC keeps its sign, which no hour can carry.
  return {v.Year,
          v.Month,
          v.Day,
          v.Hour,
          v.Minute,
          v.Second,
          v.Fractions,
          static_cast<int16_t>(hour),
          static_cast<int16_t>(hour < 0 ? -minute : minute)};
}

void TOraTimeStamp::SetAsSQLTimeStampOffset(const TSQLTimeStampOffset& v) {
  if (TSQLTimeStamp{v.Year, v.Month, v.Day, v.Hour, v.Minute, v.Second, v.Fractions} == TSQLTimeStamp())
    return SetNull();
  const bool west = v.TimeZoneHour < 0 || (v.TimeZoneHour == 0 && v.TimeZoneMinute < 0);
  const int zone = std::abs(v.TimeZoneHour) * 60 + std::abs(v.TimeZoneMinute);
  Value().Construct(v.Year, v.Month, v.Day, v.Hour, v.Minute, v.Second, v.Fractions * 1000000,
                    west ? -zone : zone);
}

// --- TOraInterval

TOraInterval::TOraInterval(TDataTypeCode dataType) {
  if (dataType == dtIntervalYM) {
    FHandle = &FInterval.emplace<1>(nullptr);
  } else {
    Assert(dataType == dtIntervalDS, "The data type is no interval");
    FHandle = &FInterval.emplace<2>(nullptr);
  }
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

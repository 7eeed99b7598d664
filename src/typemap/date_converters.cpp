#include <cmath>

#include "tervak/recordstore/blob.h"
#include "tervak/runtime/timestamp_offset.h"
#include "tervak/typemap/put_date.h"

namespace tervak {

namespace {

constexpr int kMsPerDay = 86400000;
constexpr TDateRead kNoDate = {{0, DateDelta}, csInvalidDateTimeValue};

TDateRead ReadSQLTimeStamp(const TSQLTimeStamp& value) {
  if (!TDataConverters::IsValidSQLTimeStamp(value) || value.Fractions > 999)
    return {{0, DateDelta}, csInvalidSQLTimeStampValue};
  const auto date = TryEncodeDate(value.Year, value.Month, value.Day);  // none: a time of day
  const int time = ((value.Hour * 60 + value.Minute) * 60 + value.Second) * 1000;
  return {{time + static_cast<int>(value.Fractions), DateDelta + static_cast<int>(date.value_or(0))}};
}

// The local time of the instant.
TDateRead ReadSQLTimeStampOffset(const TSQLTimeStampOffset& value) {
  TDateRead date = ReadSQLTimeStamp(value.Local());
  if (date.Status != csSuccess) return date;
  if (std::abs(value.TimeZoneMinute) > 59) return {{0, DateDelta}, csInvalidSQLTimeStampValue};
  const int shift = LocalUtcOffset() - value.Offset();
  const auto local = TryMSecsToTimeStamp(TimeStampToMSecs(date.Stamp) + shift * 60000.0);
  return local ? TDateRead{*local} : TDateRead{{0, DateDelta}, csInvalidSQLTimeStampValue};
}

template <TDataTypeCode S>
TDateRead ReadDate(const void* source) {
  if constexpr (S == dtDate) {
    const int day = Marshal::ReadInt32(source);
    return IsDayNumber(day) ? TDateRead{{0, day}} : kNoDate;
  } else if constexpr (S == dtTime) {
    const int time = Marshal::ReadInt32(source);
    return time >= 0 ? TDateRead{{time % kMsPerDay, DateDelta + time / kMsPerDay}} : kNoDate;
  } else if constexpr (S == dtDateTime) {
    const auto value = Marshal::Read<double>(source);
    if (value >= 0.5 && value < kMsPerDay - 0.5) return {{static_cast<int>(RoundHalfEven(value)), DateDelta}};
    const auto stamp = TryMSecsToTimeStamp(std::nearbyint(value));
    return stamp ? TDateRead{*stamp} : kNoDate;
  } else if constexpr (S == dtSQLTimeStamp) {
    return ReadSQLTimeStamp(Marshal::Read<TSQLTimeStamp>(source));
  } else {
    return ReadSQLTimeStampOffset(Marshal::Read<TSQLTimeStampOffset>(source));
  }
}

// A format whose end has no room loses that end, when it is one that can be missed.
StringView FittingFormat(StringView format, int room) {
  const auto size = static_cast<size_t>(std::max(room, 0));
  if (format.size() <= size) return format;
  for (const StringView half : {StringView(u"AM/PM"), StringView(u"AMPM"), StringView(u"A/P")})
    if (format.size() > half.size() && format.ends_with(half)) {
      format.remove_suffix(half.size());
      while (!format.empty() && format.back() <= u' ') format.remove_suffix(1);
      return format;
    }
  while (format.size() > size && format.ends_with(u'z')) format.remove_suffix(1);
  if (format.ends_with(u'.')) format.remove_suffix(1);
  return format;
}

template <TDataTypeCode S>
TConvertStatus DateToText(TConvertInfo& info, TDataTypeCode dest) {
  TDateRead date;
  String zone;
  if constexpr (S == dtSQLTimeStampOffset) {
    const auto value = Marshal::Read<TSQLTimeStampOffset>(info.Source);
    date = ReadSQLTimeStamp(value.Local());
    zone.append(1, u' ').append(UtcOffsetToStr(value.Offset()));
  } else {
    date = ReadDate<S>(info.Source);
  }
  String text;
  if (date.Status == csSuccess) {
    StringView format = FittingFormat(info.Format, info.DestLen);
    if (format.empty() && S == dtDate) format = FormatSettings.ShortDateFormat;
    if (format.empty() && S == dtTime) format = FormatSettings.LongTimeFormat;
    if (format.empty()) date.Stamp.Time -= date.Stamp.Time % 1000;  // not shown: they make no time of day
    text = FormatDateTime(format, TimeStampToDateTime(date.Stamp)) + zone;
  }
  const TConvertStatus status = TDataConverters::WriteText(info, dest, text);
  if (date.Status != csSuccess) return date.Status;
  return status == csStringTruncated ? csValueOverflow : status;
}

template <TDataTypeCode S, TDataTypeCode D>
TConvertStatus DateTo(TConvertInfo& info) {
  constexpr TTypeKind to = KindOf(D);
  if constexpr (to == tkDate) {
    return PutDate<D>(info, ReadDate<S>(info.Source));
  } else if constexpr (to == tkText) {
    return DateToText<S>(info, D);
  } else if constexpr (to == tkVariant) {
    const TDateRead date = ReadDate<S>(info.Source);
    if (date.Status != csSuccess && !info.IgnoreConvertErrors) return date.Status;
    static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(info.Dest))->Value =
        Variant::Date(TimeStampToDateTime(date.Stamp));
    return date.Status;
  } else if constexpr (to == tkBlob) {
    return TDataConverters::WriteBlob(info, info.Source, FixedSize(S));
  } else {
    return TDataConverters::Write(info, D, info.Source, FixedSize(S));
  }
}

}  // namespace

TConvertProc FindDateConverter(TDataTypeCode source, TDataTypeCode dest) {
  return ForType(source, [dest](auto s) {
    return ForType(dest, [](auto d) -> TConvertProc {
      if constexpr (KindOf(decltype(s)::value) == tkDate && CanConvert(decltype(s)::value, d))
        return DateTo<decltype(s)::value, d>;
      else
        return nullptr;
    });
  });
}

}  // namespace tervak

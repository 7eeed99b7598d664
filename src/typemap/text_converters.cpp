#include "tervak/common/guid.h"
#include "tervak/recordstore/blob.h"
#include "tervak/runtime/timestamp_offset.h"
#include "tervak/typemap/put_date.h"
#include "tervak/typemap/put_number.h"

namespace tervak {

namespace {

// --- Numbers

template <TDataTypeCode D>
TConvertStatus TextToWhole(TConvertInfo& info, StringView text) {
  if (const auto whole = TryStrToInt64(text)) return PutNumber<D>(info, Wide{*whole});
  const auto real = TryStrToFloat(text);
  if (!real) return PutNumber<D>(info, Wide{0}, csInvalidIntegerValue);
  if (D == dtUInt64 && *real < 0) return PutNumber<D>(info, Wide{0}, csValueOutOfRange);
  const auto digits = TryStrToBcd(text);  // more of them than a double has
  if (!digits) return PutNumber<D>(info, *real);
  TConvertStatus status = csSuccess;
  const Wide whole = WholePart(*digits, false, status);
  if (D == dtUInt64 ? FitsInto<uint64_t>(whole) : FitsInto<int64_t>(whole))
    return PutNumber<D>(info, whole, status);
  return PutNumber<D>(info, Wide{0}, csValueOutOfRange);
}

template <TDataTypeCode D>
TConvertStatus TextToNumber(TConvertInfo& info, StringView text) {
  text = text.substr(0, text.find(u'\0'));
  if constexpr (D == dtBoolean) {
    const auto value = TryStrToBool(text);
    return PutNumber<D>(info, Wide{value.value_or(false)}, value ? csSuccess : csInvalidBooleanValue);
  } else if constexpr (IsDecimal(D)) {
    const auto value = TryStrToBcd(text);
    return PutNumber<D>(info, value.value_or(IntToBcd(0)), value ? csSuccess : csInvalidNumericValue);
  } else if constexpr (std::is_floating_point_v<TStoredNumber<D>>) {
    const auto value = TryStrToFloat(text);
    return PutNumber<D>(info, value.value_or(0), value ? csSuccess : csInvalidNumericValue);
  } else {
    return TextToWhole<D>(info, text);
  }
}

// --- Dates

// What reads the texts that a format writes.
TFormatSettings SettingsFor(StringView format, TDataTypeCode dest) {
  TFormatSettings settings = FormatSettings;
  const auto has = [&](char16_t c) { return format.find(c) != StringView::npos; };
  if (!has(u'/')) settings.DateSeparator = has(u'-') ? u'-' : u'.';  // "/" is the one of the settings
  settings.DecimalSeparator = u'.';
  const size_t blank = dest == dtDate ? StringView::npos : format.find(u' ');
  if (dest != dtTime) settings.ShortDateFormat = format.substr(0, blank);
  return settings;
}

template <TDataTypeCode D>
TConvertStatus TextToDate(TConvertInfo& info, StringView text) {
  std::optional<int> offset;
  if constexpr (D == dtSQLTimeStampOffset) offset = TakeUtcOffset(text);
  const auto value =
      info.Format.empty() ? TryStrToDateTime(text) : TryStrToDateTime(text, SettingsFor(info.Format, D));
  TDateRead date;
  if (value)
    date.Stamp = DateTimeToTimeStamp(*value);
  else
    date.Status = csInvalidDateTimeValue;
  if (D == dtTime) date.Stamp.Date = DateDelta;  // texts of times may have a date
  const TConvertStatus status = PutDate<D>(info, date);
  if (offset && status == csSuccess) {
    auto stamp = Marshal::Read<TSQLTimeStampOffset>(info.Dest);
    stamp.SetOffset(*offset);
    Marshal::Write<TSQLTimeStampOffset>(info.Dest, 0, stamp);
  }
  return status;
}

// --- GUIDs

TConvertStatus TextToGuid(TConvertInfo& info, String text) {
  text = InBraces(std::move(text));
  const TConvertStatus status = TryStrToGuid(text) ? csSuccess : csInvalidGUIDValue;
  if (status != csSuccess) {
    if (!info.IgnoreConvertErrors) return status;
    text = GuidToString({});
  }
  info.DestLen = 38;
  TDataConverters::WriteText(info, dtString, text);
  return status;
}

// --- Large values

template <class Char>
TConvertStatus TextToBlob(TConvertInfo& info, TDataTypeCode dest, const Char* text, size_t length) {
  auto& blob = static_cast<TBlob&>(*Marshal::ReadPtr<TSharedObject>(info.Dest));
  if (dest != dtBlob && blob.GetSize() == 0) blob.SetIsUnicode(dest == dtWideMemo);
  Assert(dest == dtBlob || blob.IsUnicode() == (dest == dtWideMemo), "A memo holds text of another kind");
  return TDataConverters::WriteBlob(info, text, static_cast<int>(length), sizeof(Char), csStringTruncated);
}

template <TDataTypeCode S, TDataTypeCode D>
TConvertStatus TextTo(TConvertInfo& info) {
  constexpr bool wide = IsWideText(S);
  constexpr TTypeKind to = KindOf(D);
  const void* chars = info.Source;
  if constexpr (S == dtExtString || S == dtExtWideString) chars = Marshal::ReadPtr<const void>(info.Source);
  size_t length = chars ? static_cast<size_t>(std::max(info.SourceLen, 0)) : 0;
  if (chars && info.SourceLen < 0)
    while (wide ? Marshal::ReadInt16(chars, 2 * static_cast<ptrdiff_t>(length))
                : Marshal::ReadByte(chars, static_cast<ptrdiff_t>(length)))
      ++length;

  // As it is
  if constexpr (to == tkText && wide == IsWideText(D))
    return TDataConverters::Write(info, D, chars, static_cast<int>(length));
  if constexpr (to & (tkBytes | tkExtBytes))
    return TDataConverters::Write(info, D, chars, static_cast<int>(length) * (wide ? 2 : 1));
  if constexpr (to == tkBlob || (D == dtMemo && !wide) || (D == dtWideMemo && wide)) {
    using Char = std::conditional_t<wide, char16_t, char>;
    return TextToBlob(info, D, static_cast<const Char*>(chars), length);
  }

  const auto text = [&] {
    std::conditional_t<wide, String, AnsiString> copy(length, 0);
    CopyBuffer(chars, copy.data(), static_cast<ptrdiff_t>(length) * (wide ? 2 : 1));
    return copy;
  }();
  const auto unicode = [&]() -> String {
    if constexpr (wide)
      return text;
    else
      return AnsiToWide(text);
  };
  if constexpr (to == tkText) return TDataConverters::WriteText(info, D, unicode());
  if constexpr (to == tkNumber) return TextToNumber<D>(info, Trim(unicode()));
  if constexpr (to == tkDate) return TextToDate<D>(info, Trim(unicode()));
  if constexpr (to == tkGuid) return TextToGuid(info, Trim(unicode()));
  if constexpr (to == tkMemo) {
    if constexpr (wide) {
      const AnsiString ansi = WideToAnsi(text);
      return TextToBlob(info, D, ansi.data(), ansi.size());
    } else {
      const String converted = unicode();
      return TextToBlob(info, D, converted.data(), converted.size());
    }
  }
  if constexpr (to == tkVariant)
    static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(info.Dest))->Value = text;
  return csSuccess;
}

}  // namespace

TConvertProc FindTextConverter(TDataTypeCode source, TDataTypeCode dest) {
  return ForType(source, [dest](auto s) {
    return ForType(dest, [](auto d) -> TConvertProc {
      if constexpr (KindOf(decltype(s)::value) == tkText && CanConvert(decltype(s)::value, d))
        return TextTo<decltype(s)::value, d>;
      else
        return nullptr;
    });
  });
}

}  // namespace tervak

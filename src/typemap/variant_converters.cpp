#include "tervak/recordstore/blob.h"
#include "tervak/typemap/put_date.h"
#include "tervak/typemap/put_number.h"

namespace tervak {

namespace {

// Null when the Variant cannot be converted so.
template <class Convert>
auto Try(Convert convert) -> std::optional<decltype(convert())> {
  try {
    return convert();
  } catch (const Exception&) {
    return std::nullopt;
  }
}

template <TDataTypeCode D>
TConvertStatus VariantToNumber(TConvertInfo& info, const Variant& value) {
  if constexpr (D == dtBoolean) {
    const auto boolean = Try([&] { return value.ToBoolean(); });
    return PutNumber<D>(info, Wide{boolean.value_or(false)}, boolean ? csSuccess : csInvalidBooleanValue);
  } else if constexpr (std::is_integral_v<TStoredNumber<D>>) {
    const auto whole = Try([&] {
      if constexpr (D == dtUInt64)
        return Wide{value.ToUInt64()};
      else if constexpr (D == dtInt64 || D == dtUInt32)
        return Wide{value.ToInt64()};
      else
        return Wide{value.ToInt32()};
    });
    return PutNumber<D>(info, whole.value_or(0), whole ? csSuccess : csInvalidIntegerValue);
  } else if constexpr (IsDecimal(D)) {
    if (const auto exact = value.Type() == varFMTBcd || value.Type() == varCurrency
                               ? Try([&] { return value.ToBcd(); })
                               : std::nullopt)
      return PutNumber<D>(info, *exact);
    const auto real = Try([&] { return value.ToDouble(); });
    return PutNumber<D>(info, real.value_or(0), real ? csSuccess : csInvalidNumericValue);
  } else {
    const auto real = Try([&] { return value.ToDouble(); });
    if (!real && !info.IgnoreConvertErrors) return csInvalidNumericValue;
    Marshal::Write<TStoredNumber<D>>(info.Dest, 0, static_cast<TStoredNumber<D>>(real.value_or(0)));
    return real ? csSuccess : csInvalidNumericValue;
  }
}

template <TDataTypeCode D>
TConvertStatus VariantToDate(TConvertInfo& info, const Variant& value) {
  const auto stamp = Try([&] { return DateTimeToTimeStamp(value.ToDouble()); });
  TDateRead date;
  if (stamp && stamp->Date > 0)
    date.Stamp = *stamp;
  else
    date.Status = csInvalidDateTimeValue;
  return PutDate<D>(info, date);
}

// The bytes of the value, in memory order; text has a NUL at its end.
bool BytesOf(const Variant& value, Bytes& bytes) {
  const auto take = [&](const auto& plain) {
    bytes = BufferToBytes(&plain, sizeof plain);
    return true;
  };
  switch (value.Type()) {
    case varEmpty:
    case varNull:
      return true;
    case varSmallint:
    case varWord:
      return take(static_cast<int16_t>(value.ToInt64()));
    case varInteger:
    case varLongWord:
      return take(static_cast<int32_t>(value.ToInt64()));
    case varSingle:
      return take(static_cast<float>(value.ToDouble()));
    case varDouble:
    case varDate:
      return take(value.ToDouble());
    case varCurrency:
      return take(value.ToCurrency().Scaled);
    case varInt64:
      return take(value.ToInt64());
    case varUInt64:
      return take(value.ToUInt64());
    case varBoolean:
    case varShortInt:
    case varByte:
      return take(static_cast<uint8_t>(value.ToInt64()));
    case varOleStr:
    case varUString: {
      const String text = value.ToString();
      bytes = BufferToBytes(text.c_str(), 2 * text.size() + 2);
      return true;
    }
    case varString: {
      const AnsiString text = value.ToAnsi();
      bytes = BufferToBytes(text.c_str(), text.size() + 1);
      return true;
    }
    case varByteArray:
      bytes = value.ByteArray();
      return true;
    default:
      return false;
  }
}

template <TDataTypeCode D>
TConvertStatus VariantTo(TConvertInfo& info) {
  constexpr TTypeKind to = KindOf(D);
  const Variant& value = static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(info.Source))->Value;
  if constexpr (to == tkNumber) {
    return VariantToNumber<D>(info, value);
  } else if constexpr (to == tkDate) {
    return VariantToDate<D>(info, value);
  } else if constexpr (to == tkText) {
    const auto text = Try([&] { return value.ToString(); });
    if (!text && !info.IgnoreConvertErrors) return csInvalidDataMapping;
    return TDataConverters::WriteText(info, D, text.value_or(String()));
  } else {
    Bytes bytes;
    if (!BytesOf(value, bytes)) {
      info.DestLen = 0;
      return csInvalidDataMapping;
    }
    const int length = static_cast<int>(bytes.size());
    return to == tkBlob ? TDataConverters::WriteBlob(info, bytes.data(), length)
                        : TDataConverters::Write(info, D, bytes.data(), length);
  }
}

}  // namespace

TConvertProc FindVariantConverter(TDataTypeCode dest) {
  return ForType(dest, [](auto d) -> TConvertProc {
    if constexpr (CanConvert(dtVariant, d))
      return VariantTo<d>;
    else
      return nullptr;
  });
}

}  // namespace tervak

#include "tervak/recordstore/blob.h"
#include "tervak/typemap/put_number.h"

namespace tervak {

namespace {

String TextOf(bool value) { return BoolToStr(value); }
String TextOf(Wide value) {
  return value > INT64_MAX ? UIntToStr(static_cast<uint64_t>(value)) : IntToStr(static_cast<int64_t>(value));
}
String TextOf(double value) { return FloatToStr(value); }
String TextOf(const TBcd& value) { return BcdToStr(value); }
String TextOf(Currency value) { return BcdToStr(CurrToBcd(value)); }

template <class T>
auto Widened(const T& value) {
  if constexpr (std::is_integral_v<T>)
    return Wide{value};
  else if constexpr (std::is_same_v<T, float>)
    return double{value};
  else
    return value;
}

template <TDataTypeCode S, TDataTypeCode D>
TConvertStatus NumberTo(TConvertInfo& info) {
  constexpr TTypeKind to = KindOf(D);
  TStoredNumber<S> value;
  if constexpr (S == dtBoolean)
    value = Marshal::ReadInt16(info.Source) != 0;
  else
    value = Marshal::Read<TStoredNumber<S>>(info.Source);

  if constexpr (S == dtCurrency && D == dtBCD) {
    TConvertStatus status = csSuccess;
    const int64_t scaled = ScaledOf(value, status, 900);
    return PutNumber<D>(info, Currency{scaled}, status);
  } else if constexpr (to == tkNumber) {
    return PutNumber<D>(info, Widened(value));
  } else if constexpr (to == tkText) {
    if constexpr (S == dtBoolean)
      return TDataConverters::WriteNumberText(info, D, TextOf(value));
    else
      return TDataConverters::WriteNumberText(info, D, TextOf(Widened(value)));
  } else if constexpr (to == tkVariant) {
    Variant& variant = static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(info.Dest))->Value;
    if constexpr (std::is_integral_v<TStoredNumber<S>>)
      variant = value;
    else
      variant = RealOf(Widened(value));
    return csSuccess;
  } else {
    // The bytes of the value; of a Boolean, those of 0 or 1.
    int16_t boolean = 0;
    if constexpr (S == dtBoolean) boolean = value;
    const void* const bytes = S == dtBoolean ? &boolean : info.Source;
    return to == tkBlob ? TDataConverters::WriteBlob(info, bytes, FixedSize(S))
                        : TDataConverters::Write(info, D, bytes, FixedSize(S));
  }
}

}  // namespace

TConvertProc FindNumberConverter(TDataTypeCode source, TDataTypeCode dest) {
  return ForType(source, [dest](auto s) {
    return ForType(dest, [](auto d) -> TConvertProc {
      if constexpr (KindOf(decltype(s)::value) == tkNumber && CanConvert(decltype(s)::value, d))
        return NumberTo<decltype(s)::value, d>;
      else
        return nullptr;
    });
  });
}

}  // namespace tervak

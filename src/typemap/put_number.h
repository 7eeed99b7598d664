// From a number that a converter has read, as a whole number, a double or a decimal, to any kind of number.
//
// A value may come with the status of its reading. That one is the answer then, and without
// IgnoreConvertErrors nothing is written.
#pragma once

#include <cmath>
#include <limits>

#include "tervak/common/decimals.h"
#include "tervak/common/memory.h"
#include "tervak/typemap/converter_types.h"

namespace tervak {

using Wide = __int128;  // holds every 64-bit integer, signed or not

template <class T>
constexpr bool FitsInto(Wide value) {
  return value >= std::numeric_limits<T>::min() && value <= std::numeric_limits<T>::max();
}

// --- The whole part of a number. What is cut off, or lies beyond the bounds, is told in `status`.

inline Wide WholePart(Wide value, bool, TConvertStatus&) { return value; }

// `isUnsigned`: the bounds are those of a UInt64, not of an Int64. Beyond them, the answer is 0.
inline Wide WholePart(double value, bool isUnsigned, TConvertStatus& status) {
  if (!(isUnsigned ? value >= 0 && value < 0x1p64 : value >= -0x1p63 && value < 0x1p63)) {
    status = csValueOutOfRange;
    return 0;
  }
  if (std::trunc(value) != value) status = csFractionTruncated;
  return static_cast<Wide>(value);
}

inline Wide WholePart(Currency value, bool, TConvertStatus& status) {
  if (value.Scaled % 10000) status = csFractionTruncated;
  return value.Scaled / 10000;
}

inline Wide WholePart(const TBcd& value, bool, TConvertStatus& status) {
  if (!IsBcdInteger(value)) status = csFractionTruncated;
  constexpr Wide kEnough = Wide{1} << 100;
  Wide whole = 0;
  for (int i = 0; i < value.Precision - value.Scale() && whole < kEnough; ++i)
    whole = whole * 10 + value.Digit(i);
  return value.IsNegative() ? -whole : whole;
}

// --- Other forms

inline double RealOf(Wide value) { return static_cast<double>(value); }
inline double RealOf(double value) { return value; }
inline double RealOf(Currency value) { return value.ToDouble(); }
inline double RealOf(const TBcd& value) { return BcdToDouble(value); }

inline TBcd BcdOf(Wide value, TConvertStatus&) {
  return value > INT64_MAX ? UIntToBcd(static_cast<uint64_t>(value)) : IntToBcd(static_cast<int64_t>(value));
}
inline TBcd BcdOf(double value, TConvertStatus& status) {  // the 15 digits that its text shows
  if (std::isfinite(value))
    if (const auto bcd = TryStrToBcd(FloatToStr(value))) return *bcd;
  status = csValueOutOfRange;
  return {};
}
inline TBcd BcdOf(Currency value, TConvertStatus&) { return CurrToBcd(value); }
inline const TBcd& BcdOf(const TBcd& value, TConvertStatus&) { return value; }

// Times 10,000. Whole numbers beyond this bound have no room for their decimals.
constexpr int64_t MaxScaledWhole = 922337203685477;

inline int64_t ScaledOf(Wide value, TConvertStatus& status) {
  if (value < -MaxScaledWhole || value > MaxScaledWhole) {
    status = csValueOutOfRange;
    value = value < 0 ? -MaxScaledWhole : MaxScaledWhole;
  }
  return static_cast<int64_t>(value) * 10000;
}
// `tolerance`: of what is cut off, in units of 1e-8. A sum of doubles is rarely exact to the last digit.
inline int64_t ScaledOf(double value, TConvertStatus& status, int tolerance = 0) {
  if (!(std::fabs(value) <= static_cast<double>(MaxScaledWhole))) {
    status = csValueOutOfRange;
    value = std::isnan(value) ? 0 : std::copysign(static_cast<double>(MaxScaledWhole), value);
  }
  const double whole = std::trunc(value);
  const int64_t fraction = RoundHalfEven((value - whole) * 1e8);
  if (status == csSuccess && std::abs(fraction % 10000) > tolerance) status = csFractionTruncated;
  return static_cast<int64_t>(whole) * 10000 + fraction / 10000;
}
inline int64_t ScaledOf(Currency value, TConvertStatus&) { return value.Scaled; }
inline int64_t ScaledOf(TBcd value, TConvertStatus& status) {
  if (GetBcdScale(value) > 4) {
    status = csFractionTruncated;
    const TBcd whole = value;
    NormalizeBcd(whole, value, std::max(whole.Precision - whole.Scale(), 0) + 4, 4);
  }
  Currency result;
  if (BcdToCurr(value, result)) return result.Scaled;
  status = csValueOutOfRange;
  return value.IsNegative() ? INT64_MIN : INT64_MAX;
}

// --- The destination

template <TDataTypeCode D, class V>
TConvertStatus PutNumber(TConvertInfo& info, const V& value, TConvertStatus status = csSuccess) {
  using T = TStoredNumber<D>;
  const auto given = [&](T result) {
    if (status == csSuccess || info.IgnoreConvertErrors) Marshal::Write<T>(info.Dest, 0, result);
    return status;
  };
  if constexpr (D == dtBoolean) {
    bool isTrue;
    if constexpr (std::is_same_v<V, double>)
      isTrue = value != 0;
    else
      isTrue = WholePart(value, false, status) != 0;
    if (status == csSuccess || info.IgnoreConvertErrors) Marshal::WriteInt16(info.Dest, 0, isTrue ? -1 : 0);
    return status;
  } else if constexpr (std::is_integral_v<T>) {
    const Wide whole = WholePart(value, D == dtUInt64, status);
    if (FitsInto<T>(whole)) return given(static_cast<T>(whole));
    if (status == csSuccess) status = csValueOutOfRange;
    return given(whole < 0 ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max());
  } else if constexpr (D == dtSingle) {
    double real = RealOf(value);
    if constexpr (std::is_same_v<V, double>) {
      constexpr double kBound = 3.4e38;
      if (std::fabs(real) > kBound) {
        status = csValueOutOfRange;
        real = std::copysign(kBound, real);
      }
    }
    return given(static_cast<float>(real));
  } else if constexpr (std::is_same_v<T, double>) {
    return given(RealOf(value));
  } else {
    const auto decimal = [&] {
      if constexpr (D == dtBCD)
        return ScaledOf(value, status);
      else
        return BcdOf(value, status);
    }();
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    TConvertStatus fit;
    if constexpr (D == dtBCD)
      fit = TDataConverters::WriteBCD(info, decimal);
    else
      fit = TDataConverters::WriteFMTBCD(info, decimal);
    return status != csSuccess ? status : fit;
  }
}

}  // namespace tervak

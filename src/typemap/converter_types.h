// How the converter templates see data types, and how one of their instances is found.
#pragma once

#include <iterator>
#include <type_traits>
#include <utility>

#include "tervak/typemap/data_converters.h"

namespace tervak {

enum TTypeKind : uint16_t {  // flags
  tkNumber = 1,              // with Boolean and the decimals
  tkDate = 2,
  tkText = 4,
  tkBytes = 8,
  tkExtBytes = 16,  // bytes in the string heap that know no length
  tkMemo = 32,
  tkBlob = 64,
  tkVariant = 128,
  tkGuid = 256
};

inline constexpr TDataTypeCode PlainTypes[] = {
    dtBoolean,  dtInt8,          dtUInt8,       dtInt16,  dtUInt16,       dtInt32,
    dtUInt32,   dtInt64,         dtUInt64,      dtSingle, dtFloat,        dtCurrency,
    dtExtended, dtBCD,           dtFMTBCD,      dtDate,   dtTime,         dtDateTime,
    dtString,   dtWideString,    dtExtString,   dtMemo,   dtSQLTimeStamp, dtSQLTimeStampOffset,
    dtWideMemo, dtExtWideString, dtBlob,        dtBytes,  dtVarBytes,     dtExtBytes,
    dtVariant,  dtGuid,          dtExtVarBytes,
};

constexpr TTypeKind KindOf(TDataTypeCode type) {
  switch (type) {
    case dtString:
    case dtExtString:
    case dtWideString:
    case dtExtWideString:
      return tkText;
    case dtDate:
    case dtTime:
    case dtDateTime:
    case dtSQLTimeStamp:
    case dtSQLTimeStampOffset:
      return tkDate;
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes:
      return tkBytes;
    case dtExtBytes:
      return tkExtBytes;
    case dtMemo:
    case dtWideMemo:
      return tkMemo;
    case dtBlob:
      return tkBlob;
    case dtVariant:
      return tkVariant;
    case dtGuid:
      return tkGuid;
    default:
      return tkNumber;
  }
}

constexpr bool IsDecimal(TDataTypeCode type) { return type == dtBCD || type == dtFMTBCD; }

// Whether a field may show a stored `source` as `dest`.
constexpr bool CanShowAs(TDataTypeCode source, TDataTypeCode dest) {
  const TTypeKind from = KindOf(source), to = KindOf(dest);
  const auto dests = [](TTypeKind kind) {
    switch (kind) {
      case tkNumber:
        return tkNumber | tkText | tkBytes | tkVariant;
      case tkDate:
        return tkDate | tkText | tkBytes | tkVariant;
      case tkText:
        return tkNumber | tkDate | tkText | tkBytes | tkVariant | tkGuid;
      case tkBytes:
      case tkExtBytes:
        return tkNumber | tkDate | tkText | tkBytes | tkExtBytes | tkVariant | tkBlob | tkGuid;
      case tkMemo:
        return tkText | tkMemo | tkBytes;
      case tkBlob:
        return tkNumber | tkDate | tkText | tkMemo | tkBytes | tkVariant;
      case tkVariant:
        return tkNumber | tkDate | tkText | tkBytes;
      case tkGuid:
        return tkText | tkBytes;
    }
    return 0;
  };
  if (!(dests(from) & to)) return false;
  if (from == tkMemo && to == tkBytes) return dest == dtBytes;
  if ((source == dtDate && dest == dtTime) || (source == dtTime && dest == dtDate)) return false;
  // A rule may change only the length of a type that has one.
  return source != dest || IsDecimal(source) || (from & (tkText | tkBytes | tkExtBytes));
}

constexpr bool CanConvert(TDataTypeCode source, TDataTypeCode dest) {
  return CanShowAs(source, dest) || CanShowAs(dest, source);
}

// Numbers: the type that a value has in a record.
template <TDataTypeCode T>
constexpr auto StoredNumber() {
  if constexpr (T == dtInt8) return int8_t{};
  if constexpr (T == dtUInt8) return uint8_t{};
  if constexpr (T == dtInt16) return int16_t{};
  if constexpr (T == dtUInt16) return uint16_t{};
  if constexpr (T == dtInt32) return int32_t{};
  if constexpr (T == dtUInt32) return uint32_t{};
  if constexpr (T == dtInt64) return int64_t{};
  if constexpr (T == dtUInt64) return uint64_t{};
  if constexpr (T == dtSingle) return float{};
  if constexpr (T == dtFloat || T == dtCurrency || T == dtExtended) return double{};
  if constexpr (T == dtBCD) return Currency{};
  if constexpr (T == dtFMTBCD) return TBcd{};
  if constexpr (T == dtBoolean) return bool{};  // in 2 bytes
}
template <TDataTypeCode T>
using TStoredNumber = decltype(StoredNumber<T>());

constexpr int FixedSize(TDataTypeCode type) {
  switch (type) {
    case dtInt8:
    case dtUInt8:
      return 1;
    case dtInt16:
    case dtUInt16:
    case dtBoolean:
      return 2;
    case dtInt32:
    case dtUInt32:
    case dtSingle:
    case dtDate:
    case dtTime:
      return 4;
    case dtFMTBCD:
      return sizeof(TBcd);
    case dtSQLTimeStamp:
      return sizeof(TSQLTimeStamp);
    case dtSQLTimeStampOffset:
      return sizeof(TSQLTimeStampOffset);
    default:
      return 8;
  }
}

template <TDataTypeCode T>
using TType = std::integral_constant<TDataTypeCode, T>;

// make(TType<type>()) for a type of PlainTypes that is known only now.
template <class Make>
TConvertProc ForType(TDataTypeCode type, Make make) {
  TConvertProc result = nullptr;
  [&]<size_t... I>(std::index_sequence<I...>) {
    (void)((type == PlainTypes[I] && (result = make(TType<PlainTypes[I]>()), true)) || ...);
  }
  (std::make_index_sequence<std::size(PlainTypes)>());
  return result;
}

// The instance of each kind of source.
TConvertProc FindNumberConverter(TDataTypeCode source, TDataTypeCode dest);
TConvertProc FindDateConverter(TDataTypeCode source, TDataTypeCode dest);
TConvertProc FindTextConverter(TDataTypeCode source, TDataTypeCode dest);
TConvertProc FindBinaryConverter(TDataTypeCode source, TDataTypeCode dest);  // bytes and blobs
TConvertProc FindGuidConverter(TDataTypeCode dest);
TConvertProc FindVariantConverter(TDataTypeCode dest);

}  // namespace tervak

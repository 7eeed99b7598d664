// The one comparison of field values: for sorting, searching, filters and master/detail links.
#include <algorithm>
#include <cmath>

#include "tervak/common/memory.h"
#include "tervak/recordstore/data.h"
#include "tervak/recordstore/integer_values.h"
#include "tervak/runtime/order.h"
#include "tervak/runtime/timestamp_offset.h"

namespace tervak {

double SingleTolerance = 0, DoubleTolerance = 0;

namespace {

constexpr double kDateTolerance = 1.15e-8;  // about a millisecond

int OrderReals(double a, double b, double tolerance) {
  return tolerance > 0 && std::fabs(a - b) <= tolerance ? 0 : Order(a, b);
}

bool IsAscii(AnsiView text) {
  return std::none_of(text.begin(), text.end(), [](char c) { return c & 0x80; });
}

template <class View>
bool Contains(View part, View text) {
  return text.find(part) != View::npos;
}

int CompareWhole(StringView a, StringView b, TValueCompareOptions options) {
  if (options & vcBinary) return Order(a.compare(b), 0);
  return a == b ? 0 : LocaleCompare(a, b, options & vcCaseInsensitive);
}

int CompareWhole(AnsiView a, AnsiView b, TValueCompareOptions options) {
  if (options & vcBinary) return Order(a.compare(b), 0);
  if (a == b) return 0;
  // Two buffers a thread: sorting must not allocate.
  thread_local String wideA, wideB;
  const auto widen = [](AnsiView text, String& into) {
    if (IsAscii(text)) {
      into.resize(text.size());
      std::copy(text.begin(), text.end(), into.begin());
    } else {
      into = AnsiToWide(text);
    }
  };
  widen(a, wideA);
  widen(b, wideB);
  return LocaleCompare(wideA, wideB, options & vcCaseInsensitive);
}

}  // namespace

int CompareTexts(AnsiView a, AnsiView b, TValueCompareOptions options) {
  if (options & vcContains) {
    if (options & vcCaseInsensitive)
      return Contains<StringView>(AnsiUpperCase(AnsiToWide(a)), AnsiUpperCase(AnsiToWide(b))) ? 0 : 1;
    return Contains(a, b) ? 0 : 1;
  }
  if (options & vcPartialKey) {
    if (!IsAscii(a) || !IsAscii(b)) {  // characters, not bytes
      if (!a.empty()) return CompareTexts(StringView(AnsiToWide(a)), StringView(AnsiToWide(b)), options);
    }
    if (b.size() < a.size()) return 1;
    if (!a.empty()) b = b.substr(0, a.size());
  }
  return CompareWhole(a, b, options);
}

int CompareTexts(StringView a, StringView b, TValueCompareOptions options) {
  if (options & vcContains) {
    if (options & vcCaseInsensitive) return Contains<StringView>(AnsiUpperCase(a), AnsiUpperCase(b)) ? 0 : 1;
    return Contains(a, b) ? 0 : 1;
  }
  if (options & vcPartialKey) {
    if (b.size() < a.size()) return 1;
    b = b.substr(0, a.size());
  }
  return CompareWhole(a, b, options);
}

int CompareByteStrings(std::span<const uint8_t> a, std::span<const uint8_t> b, TValueCompareOptions options) {
  if (options & vcContains)
    return std::search(b.begin(), b.end(), a.begin(), a.end()) != b.end() || a.empty() ? 0 : 1;
  if (options & vcPartialKey) {
    if (b.size() < a.size()) return 1;
    b = b.first(a.size());
  }
  const size_t common = std::min(a.size(), b.size());
  const int order = common ? std::memcmp(a.data(), b.data(), common) : 0;
  return order ? Order(order, 0) : Order(a.size(), b.size());
}

int CompareVariantValues(const Variant& a, const Variant& b, TValueCompareOptions options) {
  if (a.Type() == varByteArray || b.Type() == varByteArray) {
    if (b.IsNull()) return 1;
    if (a.IsNull()) return -1;
    if (a.Type() != b.Type()) return Order<int>(a.Type(), b.Type());
    const Bytes &bytesA = a.ByteArray(), &bytesB = b.ByteArray();
    if (bytesA.size() != bytesB.size() && !(options & (vcContains | vcPartialKey)))
      return Order(bytesA.size(), bytesB.size());
    return CompareByteStrings(bytesA, bytesB, options);
  }
  Assert(!a.IsArray(), "Invalid v1.VType");
  Assert(!b.IsArray(), "Invalid v2.VType");
  if (a.IsStr() || b.IsStr()) {
    if (a.IsClear() || b.IsClear()) return Order(!a.IsClear(), !b.IsClear());
    return CompareTexts(StringView(a.ToString()), StringView(b.ToString()), options);
  }
  if (a.Type() == b.Type() || (a.IsNumeric() && b.IsNumeric())) return a.Compare(b);
  return Order<int>(a.Type(), b.Type());
}

namespace {

// Integers of all widths as one; unsigned 64-bit ones above the signed range keep their order.
__int128 ReadInteger(const TFieldValue& value) {
  return VisitInteger(value.DataType, value.Data, [](auto integer) -> __int128 { return integer; });
}

TDateTime ReadDate(const TRecordSetClass& recordSet, const TFieldValue& value) {
  TDateTime date;
  recordSet.GetDateFromBuf(value.Data, &date, value.HasParent, dfDateTime);
  return date;
}

double ReadReal(const TRecordSetClass& recordSet, const TFieldValue& value) {
  switch (value.DataType) {
    case dtSingle:
      return Marshal::Read<float>(value.Data);
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      return Marshal::Read<double>(value.Data);
    case dtBCD:
      return Currency{Marshal::ReadInt64(value.Data)}.ToDouble();
    case dtFMTBCD:
      return BcdToDouble(Marshal::Read<TBcd>(value.Data));
    default:
      if (IsDateType(value.DataType)) return ReadDate(recordSet, value);
      return static_cast<double>(ReadInteger(value));
  }
}

const uint8_t* Bytewise(const TFieldValue& value) {
  return IsHeapType(value.DataType) ? Marshal::ReadPtr<const uint8_t>(value.Data) : value.Data;
}

bool IsAnsiText(TDataTypeCode type) { return type == dtString || type == dtExtString || type == dtGuid; }

AnsiView AnsiOf(const TFieldValue& value) {
  const uint8_t* data = Bytewise(value);
  return data ? AnsiView(reinterpret_cast<const char*>(data), value.Len) : AnsiView();
}

// UTF-16 text where it lies; copied when it lies at an odd address.
StringView WideOf(const TFieldValue& value, String& copy) {
  const uint8_t* data = Bytewise(value);
  if (!data) return {};
  if (reinterpret_cast<uintptr_t>(data) % alignof(char16_t) == 0)
    return {reinterpret_cast<const char16_t*>(data), value.Len};
  copy.resize(value.Len);
  CopyBuffer(data, copy.data(), 2 * value.Len);
  return copy;
}

template <class View>
View Trimmed(View text) {
  return text.substr(0, TrimmedLength(text.data(), text.size()));
}

}  // namespace

// A value of any type as the text that it is compared as.
String TData::ComparedText(const TFieldValue& value) {
  switch (value.DataType) {
    case dtDate:
      return DateToStr(ReadDate(RecordSetClass(), value));
    case dtTime:
      return TimeToStr(ReadDate(RecordSetClass(), value));
    case dtDateTime:
      return DateTimeToStr(ReadDate(RecordSetClass(), value));
    case dtSQLTimeStamp: {
      const auto stamp = Marshal::Read<TSQLTimeStamp>(value.Data);
      String format = FormatSettings.ShortDateFormat + u" " + FormatSettings.LongTimeFormat;
      if (stamp.Fractions) format += String(1, FormatSettings.DecimalSeparator) + u"zzz";
      return SQLTimeStampToStr(format, stamp);
    }
    case dtSQLTimeStampOffset:
    case dtVariant:
    case dtBCD:
    case dtFMTBCD:
      return GetDataAsVariant(value).ToString();
    default:
      break;
  }
  if (IsAnsiText(value.DataType)) return AnsiToWide(AnsiOf(value));
  if (IsWideText(value.DataType)) {
    String copy;
    return String(WideOf(value, copy));
  }
  if (IsIntegerType(value.DataType)) return GetDataAsVariant(value).ToString();
  if (IsRealType(value.DataType))
    return FloatToStr(ReadReal(RecordSetClass(), value), value.DataType == dtSingle ? 7 : 15);
  if (RecordSetClass().IsBlobDataType(value.DataType))
    return static_cast<TBlob*>(Marshal::ReadPtr<TSharedObject>(value.Data))->GetAsWideString();
  throw EConvertError(u"Cannot convert type");
}

int TData::CompareValues(const TFieldValue& a, const TFieldValue& b, TValueCompareOptions options) {
  const TRecordSetClass& recordSet = RecordSetClass();
  const bool trim = b.Fixed ? FTrimFixedChar : FTrimVarChar;
  const TDataTypeCode type = a.DataType;
  if (IsIntegerType(type)) {
    if (IsIntegerType(b.DataType)) return Order(ReadInteger(a), ReadInteger(b));
    return OrderReals(ReadReal(recordSet, a), ReadReal(recordSet, b), DoubleTolerance);
  }
  if (IsAnsiText(type)) {
    AnsiView textA = AnsiOf(a);
    if (IsAnsiText(b.DataType)) {
      AnsiView textB = AnsiOf(b);
      if (trim) textA = Trimmed(textA), textB = Trimmed(textB);
      if (b.DataType == dtGuid) options = options | vcCaseInsensitive;
      return CompareTexts(textA, textB, options);
    }
    if (b.DataType == dtBCD || b.DataType == dtFMTBCD) options = options | vcCaseInsensitive;
    if (b.DataType == dtBlob) options = options | vcBinary;  // bytes, not letters of a language
  }
  if (IsAnsiText(type) || IsWideText(type)) {
    String copyA, copyB;
    StringView textA, textB;
    if (IsWideText(type)) {
      if (b.DataType == dtGuid) throw EConvertError(u"Cannot convert type");
      textA = WideOf(a, copyA);
    } else {
      textA = copyA = AnsiToWide(AnsiOf(a));
    }
    if (IsWideText(b.DataType)) {
      textB = WideOf(b, copyB);
    } else {
      textB = copyB = ComparedText(b);
    }
    if (trim) textA = Trimmed(textA), textB = Trimmed(textB);
    return CompareTexts(textA, textB, options);
  }
  switch (type) {
    case dtSingle:
      return OrderReals(ReadReal(recordSet, a), ReadReal(recordSet, b), SingleTolerance);
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      return OrderReals(ReadReal(recordSet, a), ReadReal(recordSet, b),
                        IsDateType(b.DataType) ? kDateTolerance : DoubleTolerance);
    case dtBCD:
      return Order(Marshal::ReadInt64(a.Data), Marshal::ReadInt64(b.Data));
    case dtFMTBCD:
      return BcdCompare(Marshal::Read<TBcd>(a.Data), Marshal::Read<TBcd>(b.Data));
    case dtDate:
    case dtTime:
    case dtDateTime:
      return OrderReals(ReadDate(recordSet, a), ReadDate(recordSet, b), kDateTolerance);
    case dtSQLTimeStamp:
      return CompareSQLTimeStamp(Marshal::Read<TSQLTimeStamp>(a.Data), Marshal::Read<TSQLTimeStamp>(b.Data));
    case dtSQLTimeStampOffset:
      return CompareSQLTimeStampOffset(Marshal::Read<TSQLTimeStampOffset>(a.Data),
                                       Marshal::Read<TSQLTimeStampOffset>(b.Data));
    case dtBoolean:
      return Order(Marshal::ReadInt16(a.Data) != 0, Marshal::ReadInt16(b.Data) != 0);
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes: {
      std::span<const uint8_t> bytesA(Bytewise(a), a.Len), bytesB(Bytewise(b), b.Len);
      if (type == dtBytes) {  // zeros at the end only fill the column
        const auto cut = [](std::span<const uint8_t>& longer, size_t shorter) {
          while (longer.size() > shorter && longer.back() == 0) longer = longer.first(longer.size() - 1);
        };
        cut(bytesA, bytesB.size());
        cut(bytesB, bytesA.size());
      }
      return CompareByteStrings(bytesA, bytesB, options);
    }
    case dtVariant:
      return CompareVariantValues(
          static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(a.Data))->Value,
          static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(b.Data))->Value, options);
    default:
      Assert(recordSet.IsBlobDataType(type), "Values of this type cannot be compared");
      return CompareTexts(StringView(ComparedText(a)), StringView(ComparedText(b)), options);
  }
}

int TData::CompareFieldValue(const TFieldValue& value, const TFieldDesc* field, uint8_t* recBuf,
                             TValueCompareOptions options, bool useMapped) {
  if (field->DataType() == dtFloat && (IsAnsiText(value.DataType) || IsWideText(value.DataType)))
    if (const Variant number = GetLongNumber(field, recBuf); !number.IsEmpty()) {
      const String text = number.ToString();
      return CompareValues(value, {text.data(), static_cast<int>(text.size()), dtWideString}, options);
    }
  return CompareValues(value, useMapped ? GetMappedValue(field, recBuf) : GetFieldValue(field, recBuf),
                       options);
}

// Nothing for a text that is no number, and for what has no room in a decimal.
static std::optional<TBcd> DecimalOf(const Variant& value) {
  if (!value.IsFloat() && !value.IsStr())
    return value.IsNumeric() ? std::optional(value.ToBcd()) : std::nullopt;
  const auto decimal = TryStrToBcd(value.ToString());
  return decimal && BcdToDouble(*decimal) == value.ToDouble() ? decimal : std::nullopt;
}

static int CompareDecimals(const Variant& a, const Variant& b) {
  const auto decimalA = DecimalOf(a), decimalB = DecimalOf(b);
  return decimalA && decimalB ? BcdCompare(*decimalA, *decimalB) : 0;
}

int TData::CompareDigits(const Variant& value, const TFieldDesc* field, uint8_t* recBuf) {
  if (field->DataType() != dtFloat || value.IsFloat()) return 0;
  return CompareDecimals(value, GetFieldAsVariant(field, recBuf));
}

int TData::CompareFields(const TFieldDesc* field, uint8_t* a, uint8_t* b, TValueCompareOptions options) {
  const int order = CompareValues(GetFieldValue(field, a), GetFieldValue(field, b), options);
  if (order != 0 || field->DataType() != dtFloat) return order;
  if (!MayHaveLongNumber(field, a) && !MayHaveLongNumber(field, b)) return 0;
  if (const auto digits = CompareLongNumbers(field, a, b)) return *digits;
  return CompareDecimals(GetFieldAsVariant(field, a), GetFieldAsVariant(field, b));
}

TValueCompareOptions TData::GetSortOptions(TSortType type) {
  return type == stCaseInsensitive ? vcCaseInsensitive : type == stBinary ? vcBinary : vcNone;
}

}  // namespace tervak

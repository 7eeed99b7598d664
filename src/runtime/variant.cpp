#include "tervak/runtime/variant.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "tervak/runtime/order.h"
#include "tervak/runtime/timestamp_offset.h"

namespace tervak {
namespace {

String TypeName(TVarType type) {
  static const std::pair<TVarType, const char16_t*> names[] = {
      {varEmpty, u"Empty"},
      {varNull, u"Null"},
      {varSmallint, u"Smallint"},
      {varInteger, u"Integer"},
      {varSingle, u"Single"},
      {varDouble, u"Double"},
      {varCurrency, u"Currency"},
      {varDate, u"Date"},
      {varOleStr, u"OleStr"},
      {varBoolean, u"Boolean"},
      {varVariant, u"Variant"},
      {varShortInt, u"ShortInt"},
      {varByte, u"Byte"},
      {varWord, u"Word"},
      {varLongWord, u"LongWord"},
      {varInt64, u"Int64"},
      {varUInt64, u"UInt64"},
      {varString, u"String"},
      {varUString, u"UnicodeString"},
      {varFMTBcd, u"FMTBcd"},
      {varSQLTimeStamp, u"SQLTimeStamp"},
      {varSQLTimeStampOffset, u"SQLTimeStampOffset"},
      {varByteArray, u"Array Byte"},
      {varVariantArray, u"Array Variant"},
      {varVariantArrayRef, u"Array Variant"},
      {varObject, u"Object"},
  };
  for (const auto& [code, name] : names)
    if (code == type) return name;
  return u"$" + IntToHex(type, 4);
}

[[noreturn]] void CannotConvert(TVarType from, TVarType to) {
  throw EVariantError(
      Format(u"Could not convert variant of type (%s) into type (%s)", TypeName(from), TypeName(to)));
}

[[noreturn]] void Overflow(TVarType from, TVarType to) {
  throw EVariantError(
      Format(u"Overflow while converting variant of type (%s) into type (%s)", TypeName(from), TypeName(to)));
}

using Wide = __int128;  // holds every 64-bit integer, signed or not

Wide RoundToWide(double value, TVarType from, TVarType to) {
  const double rounded = std::nearbyint(value);
  if (!(std::fabs(rounded) < 0x1p100)) Overflow(from, to);
  return static_cast<Wide>(rounded);
}

// The integer that a value rounds to; `to` only for the message.
Wide ToWide(const Variant& v, TVarType to) {
  switch (v.Type()) {
    case varSmallint:
    case varInteger:
    case varBoolean:
    case varShortInt:
    case varByte:
    case varWord:
    case varLongWord:
    case varInt64:
      return v.ToInt64();
    case varUInt64:
      return v.ToUInt64();
    case varCurrency: {
      const int64_t scaled = v.ToCurrency().Scaled;
      const int64_t whole = scaled / 10000, rest = std::abs(scaled % 10000);
      const bool away = rest > 5000 || (rest == 5000 && whole % 2 != 0);
      return whole + (away ? (scaled < 0 ? -1 : 1) : 0);
    }
    case varFMTBcd: {
      const TBcd bcd = v.ToBcd();
      const int64_t whole = BcdToInt64(bcd);
      const String text = BcdToStr(bcd);
      const size_t point = text.find(FormatSettings.DecimalSeparator);
      if (point == String::npos) return whole;
      // The text ends in a digit that is not zero, so more than one digit after a 5 is above the half.
      const bool away =
          text[point + 1] > u'5' || (text[point + 1] == u'5' && (text.size() > point + 2 || whole % 2 != 0));
      return Wide{whole} + (away ? (bcd.IsNegative() ? -1 : 1) : 0);
    }
    case varOleStr:
    case varString:
    case varUString: {
      const String text = v.ToString();
      if (const auto value = TryStrToInt64(text)) return *value;
      if (const auto value = TryStrToBcd(text); value && !Trim(text).empty()) return ToWide(*value, to);
      CannotConvert(v.Type(), to);
    }
    default:
      return RoundToWide(v.ToDouble(), v.Type(), to);
  }
}

template <class T>
T Narrow(const Variant& v, TVarType to) {
  const Wide value = ToWide(v, to);
  if (value < std::numeric_limits<T>::min() || value > std::numeric_limits<T>::max()) Overflow(v.Type(), to);
  return static_cast<T>(value);
}

}  // namespace

Variant Variant::Null() {
  Variant v;
  v.FType = varNull;
  return v;
}

Variant Variant::Date(TDateTime value) {
  Variant v(value);
  v.FType = varDate;
  return v;
}

Variant Variant::ArrayRef(Array* array) {
  Variant v;
  v.FType = varVariantArrayRef;
  v.FValue = array;
  return v;
}

bool Variant::IsOrdinal() const {
  return FType == varSmallint || FType == varInteger || FType == varBoolean ||
         (FType >= varShortInt && FType <= varUInt64);
}

bool Variant::IsNumeric() const {
  return IsOrdinal() || IsFloat() || FType == varCurrency || FType == varFMTBcd;
}

int32_t Variant::ToInt32() const { return Narrow<int32_t>(*this, varInteger); }

int64_t Variant::ToInt64() const {
  if (IsOrdinal() && FType != varUInt64) return std::get<int64_t>(FValue);
  return Narrow<int64_t>(*this, varInt64);
}

uint64_t Variant::ToUInt64() const {
  if (FType == varUInt64) return static_cast<uint64_t>(std::get<int64_t>(FValue));
  if (IsStr()) {  // the upper half of the range is no Int64
    const String text = Trim(ToString());
    if (text.size() == 20 && text.find_first_not_of(u"0123456789") == String::npos) {
      uint64_t value = 0;
      bool fits = true;
      for (char16_t c : text)
        fits = fits && !__builtin_mul_overflow(value, uint64_t{10}, &value) &&
               !__builtin_add_overflow(value, uint64_t{c} - u'0', &value);
      if (!fits) Overflow(FType, varUInt64);
      return value;
    }
  }
  return Narrow<uint64_t>(*this, varUInt64);
}

double Variant::ToDouble() const {
  switch (FType) {
    case varEmpty:
      return 0;
    case varSingle:
    case varDouble:
    case varDate:
      return std::get<double>(FValue);
    case varCurrency:
      return ToCurrency().ToDouble();
    case varFMTBcd:
      return BcdToDouble(std::get<TBcd>(FValue));
    case varUInt64:
      return static_cast<double>(ToUInt64());
    case varOleStr:
    case varString:
    case varUString:
      return StrToFloat(ToString());
    case varSQLTimeStamp:
    case varSQLTimeStampOffset:
      return SQLTimeStampToDateTime(ToSQLTimeStamp());
    default:
      if (IsOrdinal()) return static_cast<double>(std::get<int64_t>(FValue));
      CannotConvert(FType, varDouble);
  }
}

Currency Variant::ToCurrency() const {
  if (FType == varCurrency) return {std::get<int64_t>(FValue)};
  if (IsStr()) return StrToCurr(ToString());
  if (IsOrdinal() || FType == varFMTBcd) {
    Currency value;
    if (!BcdToCurr(ToBcd(), value)) Overflow(FType, varCurrency);
    return value;
  }
  const double value = ToDouble() * 10000;
  if (!(std::fabs(value) < 0x1p63)) Overflow(FType, varCurrency);
  return {RoundHalfEven(value)};
}

TDateTime Variant::ToDate() const {
  if (!IsStr()) return ToDouble();
  const String text = ToString();
  if (const auto value = TryStrToDateTime(text)) return *value;
  if (const auto value = TryStrToFloat(text)) return *value;
  return StrToDateTime(text);  // raises
}

bool Variant::ToBoolean() const {
  if (IsOrdinal()) return std::get<int64_t>(FValue) != 0;
  if (IsStr()) return StrToBool(ToString());
  return ToDouble() != 0;
}

String Variant::ToString() const {
  switch (FType) {
    case varEmpty:
    case varNull:
      return {};
    case varOleStr:
    case varUString:
      return std::get<String>(FValue);
    case varString:
      return AnsiToWide(std::get<AnsiString>(FValue));
    case varBoolean:
      return BoolToStr(ToBoolean());
    case varSingle:
      return FloatToStr(ToDouble(), 7);
    case varDouble:
      return FloatToStr(ToDouble());
    case varDate:
      return DateTimeToStr(ToDouble());
    case varCurrency:
      return CurrToStr(ToCurrency());
    case varUInt64:
      return UIntToStr(ToUInt64());
    case varFMTBcd:
      return BcdToStr(std::get<TBcd>(FValue));
    case varSQLTimeStamp:
    case varSQLTimeStampOffset: {
      String text;
      if (FType == varSQLTimeStamp)
        AppendSQLTimeStamp(text, std::get<TSQLTimeStamp>(FValue));
      else
        AppendSQLTimeStampOffset(text, std::get<TSQLTimeStampOffset>(FValue));
      return text;
    }
    default:
      if (IsOrdinal()) return IntToStr(std::get<int64_t>(FValue));
      CannotConvert(FType, varUString);
  }
}

AnsiString Variant::ToAnsi() const {
  if (FType == varString) return std::get<AnsiString>(FValue);
  return WideToAnsi(ToString());
}

size_t Variant::AnsiSize() const {
  if (const auto* text = std::get_if<String>(&FValue)) return AnsiLength(*text);
  if (const auto* text = std::get_if<AnsiString>(&FValue)) return text->size();
  return ToAnsi().size();
}

TBcd Variant::ToBcd() const {
  switch (FType) {
    case varFMTBcd:
      return std::get<TBcd>(FValue);
    case varUInt64:
      return UIntToBcd(ToUInt64());
    case varCurrency:
      return CurrToBcd(ToCurrency());
    case varOleStr:
    case varString:
    case varUString:
      return StrToBcd(ToString());
    default:
      return IsOrdinal() ? IntToBcd(std::get<int64_t>(FValue)) : DoubleToBcd(ToDouble());
  }
}

TSQLTimeStamp Variant::ToSQLTimeStamp() const {
  if (FType == varSQLTimeStamp) return std::get<TSQLTimeStamp>(FValue);
  if (FType == varSQLTimeStampOffset) return std::get<TSQLTimeStampOffset>(FValue).Local();
  return DateTimeToSQLTimeStamp(ToDate());
}

TSQLTimeStampOffset Variant::ToSQLTimeStampOffset() const {
  if (FType == varSQLTimeStampOffset) return std::get<TSQLTimeStampOffset>(FValue);
  if (IsStr()) {  // "... +02:00"; without an offset the local one holds
    const String text = ToString();
    StringView local = text;
    TSQLTimeStampOffset stamp;
    if (TakeUtcOffset(local) && TryStrToSQLTimeStampOffset(text, stamp, 3)) return stamp;
  }
  return DateTimeToSQLTimeStampOffset(ToDate());
}

Bytes Variant::ToBytes() const {
  if (FType == varByteArray) return std::get<Bytes>(FValue);
  if (FType == varNull || !(IsStr() || IsEmpty())) CannotConvert(FType, varByteArray);
  const AnsiString text = ToAnsi();
  return {text.begin(), text.end()};
}

Variant Variant::ChangeType(TVarType type) const {
  if (type == FType) return *this;
  switch (type) {
    case varEmpty:
      return {};
    case varNull:
      return Null();
    case varSmallint:
      return Narrow<int16_t>(*this, type);
    case varInteger:
      return ToInt32();
    case varSingle:
      return static_cast<float>(ToDouble());
    case varDouble:
      return ToDouble();
    case varCurrency:
      return ToCurrency();
    case varDate:
      return Date(ToDate());
    case varOleStr: {
      Variant text(ToString());
      text.FType = varOleStr;
      return text;
    }
    case varBoolean:
      return ToBoolean();
    case varShortInt:
      return Narrow<int8_t>(*this, type);
    case varByte:
      return Narrow<uint8_t>(*this, type);
    case varWord:
      return Narrow<uint16_t>(*this, type);
    case varLongWord:
      return Narrow<uint32_t>(*this, type);
    case varInt64:
      return ToInt64();
    case varUInt64:
      return ToUInt64();
    case varString:
      return ToAnsi();
    case varUString:
      return ToString();
    case varFMTBcd:
      return ToBcd();
    case varSQLTimeStamp:
      return ToSQLTimeStamp();
    case varSQLTimeStampOffset:
      return ToSQLTimeStampOffset();
    case varByteArray:
      return ToBytes();
    default:
      CannotConvert(FType, type);
  }
}

TSharedObject* Variant::Object() const {
  if (FType != varObject) CannotConvert(FType, varObject);
  return std::get<Ref<TSharedObject>>(FValue).Get();
}

const Bytes& Variant::ByteArray() const {
  if (FType != varByteArray) CannotConvert(FType, varByteArray);
  return std::get<Bytes>(FValue);
}

Bytes& Variant::ByteArray() { return const_cast<Bytes&>(std::as_const(*this).ByteArray()); }

const Variant::Array& Variant::Items() const {
  if (FType == varVariantArrayRef) return *std::get<Array*>(FValue);
  if (FType != varVariantArray) CannotConvert(FType, varVariantArray);
  return std::get<Array>(FValue);
}

Variant::Array& Variant::Items() { return const_cast<Array&>(std::as_const(*this).Items()); }

bool Variant::operator==(const Variant& other) const {
  if (IsClear() || other.IsClear()) return FType == other.FType;
  if (IsObject() || other.IsObject()) return FType == other.FType && Object() == other.Object();
  if (IsArray() || other.IsArray()) {
    if (FType == varByteArray || other.FType == varByteArray)
      return FType == other.FType && ByteArray() == other.ByteArray();
    return IsArray() && other.IsArray() && Items() == other.Items();
  }
  return Compare(other) == 0;
}

int Variant::Compare(const Variant& other) const {
  if (IsClear() || other.IsClear())
    return Order(std::min(FType, varSmallint), std::min(other.FType, varSmallint));
  if (IsStr() && other.IsStr()) return Order(ToString(), other.ToString());
  const bool eitherStamp = FType == varSQLTimeStamp || FType == varSQLTimeStampOffset ||
                           other.FType == varSQLTimeStamp || other.FType == varSQLTimeStampOffset;
  if (FType == varSQLTimeStampOffset && other.FType == varSQLTimeStampOffset)
    return CompareSQLTimeStampOffset(std::get<TSQLTimeStampOffset>(FValue),
                                     std::get<TSQLTimeStampOffset>(other.FValue));
  if (eitherStamp || FType == varDate || other.FType == varDate) return Order(ToDate(), other.ToDate());
  if (FType == varBoolean || other.FType == varBoolean) {
    if (IsStr() || other.IsStr()) return Order(ToBoolean(), other.ToBoolean());
  }
  if (IsOrdinal() && other.IsOrdinal()) return Order(ToWide(*this, varInt64), ToWide(other, varInt64));
  if (IsFloat() || other.IsFloat()) return Order(ToDouble(), other.ToDouble());
  if ((IsNumeric() || IsStr()) && (other.IsNumeric() || other.IsStr()))
    return BcdCompare(ToBcd(), other.ToBcd());
  CannotConvert(other.FType, FType);
}

}  // namespace tervak

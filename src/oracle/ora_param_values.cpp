// The values of parameters.
#include <algorithm>

#include "tervak/common/memory.h"
#include "tervak/oracle/ora_date.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oracle/ora_param_desc.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/provider/command.h"
#include "tervak/recordstore/line_breaks.h"

namespace tervak {

namespace {

[[noreturn]] void CannotConvert() { throw EConvertError(u"Cannot convert type"); }

bool IsNumber(const Variant& value) { return value.IsNumeric() && value.Type() != varBoolean; }

double ToReal(const Variant& value) {
  if (value.IsStr()) return StrToFloat(value.ToString());
  if (!IsNumber(value)) CannotConvert();
  return value.ToDouble();
}

// A NUMBER as a whole one; raises for a fraction, and for what the type has no room for.
template <class T>
Variant WholeNumber(std::span<const uint8_t> number) {
  int64_t whole;
  if (TOCINumber::TryToInt(number, whole) && std::in_range<T>(whole)) {
    if (TOCINumber::Compare(TOCINumber::FromInt(whole).Bytes(), number) == 0) return static_cast<T>(whole);
    throw ERangeError(u"Value is no whole number: " + OraNumberToStr(number));
  }
  const String text = OraNumberToStr(number);
  if (std::is_same_v<T, uint64_t> && whole > 0 && text.find(FormatSettings.DecimalSeparator) == String::npos)
    return Variant(text).ToUInt64();
  throw ERangeError(u"Value is out of range: " + text);
}

// In the kind of Variant that the type has; as a decimal where that would lose digits.
Variant NumberValue(TDataTypeCode type, std::span<const uint8_t> number) {
  switch (type) {
    case dtInt8:
      return WholeNumber<int8_t>(number);
    case dtInt16:
      return WholeNumber<int16_t>(number);
    case dtInt32:
      return WholeNumber<int32_t>(number);
    case dtInt64:
      return WholeNumber<int64_t>(number);
    case dtUInt8:
      return WholeNumber<uint8_t>(number);
    case dtUInt16:
      return WholeNumber<uint16_t>(number);
    case dtUInt32:
      return WholeNumber<uint32_t>(number);
    case dtUInt64:
      return WholeNumber<uint64_t>(number);
    case dtFMTBCD:
      return TOCINumber::ToBCD(number);
    case dtBCD: {
      const Variant decimal = OraNumberToDecimal(number);
      Currency value;
      const bool fits = !decimal.IsStr() && BcdToCurr(decimal.ToBcd(), value) && Variant(value) == decimal;
      return fits ? Variant(value) : decimal;
    }
    default: {
      const Variant real = OraNumberToVariant(number);
      return real.IsFloat() ? real : OraNumberToDecimal(number);
    }
  }
}

TOCINumberValue ToNumber(const Variant& value, TDataTypeCode type) {
  if (!IsNumber(value) && !value.IsStr()) CannotConvert();
  const bool isWhole = IsIntegerType(type);
  TOCINumberValue number;
  if (value.IsFloat())
    number = TOCINumber::FromReal(value.ToDouble());
  else if (value.IsStr() && isWhole && type != dtUInt64)
    number = TOCINumber::FromInt(StrToInt64(value.ToString()));
  else if (value.IsOrdinal() && value.Type() != varUInt64)
    number = TOCINumber::FromInt(value.ToInt64());
  else if (value.Type() == varFMTBcd)
    number = TOCINumber::FromBCD(value.ToBcd());
  else
    number = StrToOraNumber(value.ToString());
  if (isWhole) NumberValue(type, number.Bytes());
  return number;
}

TDateTime ToDate(const Variant& value) {
  if (value.IsStr()) return StrToDateTime(value.ToString());
  if (value.IsFloat() || value.Type() == varCurrency || value.Type() == varDate ||
      value.Type() == varSQLTimeStamp || value.Type() == varSQLTimeStampOffset)
    return value.ToDate();
  CannotConvert();
}

void PutBlob(TBlob& blob, const Variant& value) {
  if (value.Type() == varByteArray)
    blob.SetAsBytes(value.ByteArray());
  else if (value.Type() == varString)
    blob.SetAsAnsiString(value.ToAnsi());
  else if (value.IsStr())
    blob.SetAsWideString(value.ToString());
  else
    CannotConvert();
}

void PutIntoObject(TSharedObject& object, TDataTypeCode dataType, const Variant& value) {
  if (auto* time = dynamic_cast<TOraTimeStamp*>(&object)) return time->SetAsVariant(value);
  if (auto* blob = dynamic_cast<TBlob*>(&object)) return PutBlob(*blob, value);
  if (auto* xml = dynamic_cast<TOraXML*>(&object)) return xml->SetAsString(value.ToString());
  if (auto* any = dynamic_cast<TOraAnyData*>(&object)) return any->SetAsVariant(value);
  if (auto* number = dynamic_cast<TOraNumber*>(&object)) {
    if (value.IsStr()) return number->SetAsString(value.ToString());
    number->Value = ToNumber(value, dataType);
    return;
  }
  auto* const interval = dynamic_cast<TOraInterval*>(&object);
  if (!interval || !value.IsStr()) CannotConvert();
  interval->SetAsString(value.ToString());
}

// The type of a parameter that has none, from its first value.
TDataTypeCode TypeForValue(const Variant& value) {
  switch (value.Type()) {
    case varSmallint:
    case varInteger:
    case varShortInt:
    case varByte:
    case varWord:
      return dtInt32;
    case varSingle:
      return dtSingle;
    case varDouble:
    case varCurrency:
      return dtFloat;
    case varDate:
      return dtDateTime;
    case varLongWord:
    case varInt64:
    case varUInt64:
      return dtInt64;
    case varString:
      return dtString;
    case varOleStr:
    case varUString:
      return dtWideString;
    default:
      throw EConvertError(u"Unknown data type");
  }
}

}  // namespace

// --- As a whole

void TOraParamDesc::SetValue(const Variant& value) {
  const bool bytes = FDataType == dtBytes || FDataType == dtVarBytes;
  if (!value.IsArray() || value.Type() == varByteArray || (bytes && value.IsStr())) {
    ResetArraySize();
    SetItemValue(0, value);
  } else {
    Variant copy = value;
    SetValueArr(&copy.Items());
  }
}

static bool HasOffset(const Variant& time) {
  const bool isGiven = time.IsStr() ? !time.ToString().empty() : time.Type() == varSQLTimeStampOffset;
  return isGiven && !TSessionZone::IsWithoutOffset(time);
}

void TOraParamDesc::SetValueArr(Variant::Array* values) {
  SetArraySize(static_cast<int>(values->size()));
  FSessionZone.reset();
  // As a single time does, those of an array go to the server with their offsets; without one, in the session's.
  if (IsTime() && IsInput() && !IsOutput() && std::ranges::any_of(*values, HasOffset))
    SetDataType(dtSQLTimeStampOffset);
  const bool asTheyAre = IsText() && !IsWideText() && !FEncryptor;
  for (int i = 0; i < FArraySize; ++i) {
    const Variant& value = (*values)[static_cast<size_t>(i)];
    if (const AnsiString* text = asTheyAre ? value.AnsiText() : nullptr)
      PutText(i, text->data(), text->size(), CollapseLineBreaksA);
    else
      SetItemValue(i, value);
  }
}

Variant TOraParamDesc::GetValue() const {
  if (FArraySize < 2) return GetItemValue(0);
  Variant::Array values;
  for (int i = 0; i < FArraySize; ++i) values.push_back(GetItemValue(i));
  return values;
}

// --- Texts and bytes

template <class Char, class Collapse>
void TOraParamDesc::PutText(int index, const Char* text, size_t length, Collapse collapse) {
  CheckArrayIndex(index);
  Reserve(length, sizeof(Char));
  uint8_t* const to = ItemData(index);
  if (FConvertEOL)
    length = collapse(text, length, to, length);
  else
    CopyBuffer(text, to, static_cast<ptrdiff_t>(length * sizeof(Char)));
  FillBuffer(to + length * sizeof(Char), sizeof(Char), 0);
  FLengths[static_cast<size_t>(index)] = static_cast<uint16_t>(length);
  FIndicators[static_cast<size_t>(index)] = length ? 0 : -1;
}

void TOraParamDesc::SetItemText(int index, AnsiView text) {
  if (IsWideText()) return SetItemText(index, AnsiToWide(text));
  if (!IsText()) SetDataType(dtString);
  if (IsWideText()) return SetItemText(index, AnsiToWide(text));
  PutText(index, text.data(), text.size(), CollapseLineBreaksA);
}

void TOraParamDesc::SetItemText(int index, StringView text) {
  if (IsText() && !IsWideText()) return SetItemText(index, WideToAnsi(text));
  if (!IsWideText()) SetDataType(dtWideString);
  PutText(index, text.data(), text.size(), CollapseLineBreaksW);
}

void TOraParamDesc::SetItemBytes(int index, const void* bytes, size_t count) {
  if (FDataType != dtBytes && FDataType != dtVarBytes) SetDataType(dtVarBytes);
  CheckArrayIndex(index);
  Reserve(count, 1);
  CopyBuffer(bytes, ItemData(index), static_cast<ptrdiff_t>(count));
  FLengths[static_cast<size_t>(index)] = static_cast<uint16_t>(count);
  FIndicators[static_cast<size_t>(index)] = count ? 0 : -1;
}

Variant TOraParamDesc::GetItemText(int index) const {
  const auto get = [&](auto text, auto expand) {
    using Char = typename decltype(text)::value_type;
    const size_t length = FLengths[static_cast<size_t>(index)];
    text.resize(FConvertEOL ? 2 * length + 1 : length);
    if (FConvertEOL)
      text.resize(expand(ItemData(index), length, text.data(), 2 * length));
    else
      CopyBuffer(ItemData(index), text.data(), static_cast<ptrdiff_t>(length * sizeof(Char)));
    return text;
  };
  if (IsWideText()) return get(String(), ExpandLineBreaksW);
  return get(AnsiString(), ExpandLineBreaksA);
}

// --- Items

Variant TOraParamDesc::GetItemValue(int index) const {
  if (GetItemNull(index)) return FDataType == dtUnknown ? Variant() : Variant::Null();
  const uint8_t* const data = ItemData(index);
  TSharedObject* const object = GetItemObject(index);
  if (IsText()) return GetItemText(index);
  if (auto* file = dynamic_cast<TOraFile*>(object)) return file->GetAsBytes();
  if (auto* blob = dynamic_cast<TBlob*>(object)) {
    if (FDataType == dtBlob || FDataType == dtOraBlob) return blob->GetAsBytes();
    return blob->IsUnicode() ? Variant(blob->GetAsWideString()) : Variant(blob->GetAsAnsiString());
  }
  if (IsBoundAsNumber() && !object) {
    const auto number = Marshal::Read<TOCINumberValue>(data);
    try {
      return NumberValue(FDataType, number.Bytes());
    } catch (const ERangeError&) {
      if (!TakesAnyNumber) throw;
      return NumberValue(dtFloat, number.Bytes());
    }
  }
  switch (FDataType) {
    case dtSingle:
      return double{Marshal::Read<float>(data)};
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      return Marshal::Read<double>(data);
    case dtNumber:
      return static_cast<TOraNumber*>(object)->GetAsString();
    case dtDate:
    case dtTime:
    case dtDateTime:
      return Variant::Date(OraDateToDateTime(data));
    case dtTimeStamp:
    case dtTimeStampTZ:
    case dtTimeStampLTZ:
      return Variant::Date(static_cast<TOraTimeStamp*>(object)->GetAsDateTime());
    case dtSQLTimeStamp:
      return static_cast<TOraTimeStamp*>(object)->GetAsSQLTimeStamp();
    case dtSQLTimeStampOffset:
      return static_cast<TOraTimeStamp*>(object)->GetAsSQLTimeStampOffset();
    case dtIntervalYM:
    case dtIntervalDS:
      return static_cast<TOraInterval*>(object)->GetAsString();
    case dtBoolean:
      return Marshal::ReadInt32(data) != 0;
    case dtBytes:
    case dtVarBytes:
      return BufferToBytes(data, FLengths[static_cast<size_t>(index)]);
    case dtXML:
      return static_cast<TOraXML*>(object)->GetAsString();
    case dtAnyData:
      return static_cast<TOraAnyData*>(object)->GetAsVariant();
    default:
      return Variant::Null();  // cursors and objects are read as objects
  }
}

bool TOraParamDesc::IsTime() const {
  return IsOraTime(FDataType) || FDataType == dtSQLTimeStamp || FDataType == dtSQLTimeStampOffset;
}

// A single time goes to the server with its offset, or without one, whatever the type of the parameter: only the
// server knows the zone that it is wanted in.
void TOraParamDesc::PutTime(const Variant& value) {
  const TDataTypeCode type = TSessionZone::IsWithoutOffset(value) ? dtTimeStamp : dtTimeStampTZ;
  Ref<TSharedObject> time = OraValueForm(type).Make(type, {.SvcCtx = SvcCtx()});
  PutIntoObject(*time, type, value);
  PutObject(0, std::move(time), type);
}

void TOraParamDesc::SetItemValue(int index, const Variant& plain) {
  CheckArrayIndex(index);
  if (plain.IsClear()) return SetItemNull(index, true);
  if (FDataType == dtUnknown) SetDataType(TypeForValue(plain));
  const Variant encrypted = FEncryptor ? EncryptValue(EncryptedType(), plain) : Variant();
  const Variant& value = FEncryptor ? encrypted : plain;

  if (IsWideText()) return SetItemText(index, StringView(value.ToString()));
  if (IsText()) return SetItemText(index, AnsiView(value.ToAnsi()));
  if (FDataType == dtBytes || FDataType == dtVarBytes) {
    const Bytes bytes = value.ToBytes();
    return SetItemBytes(index, bytes.data(), bytes.size());
  }
  AllocBuffer();
  if (value.IsObject()) return SetItemObject(index, value.Object());
  if (IsTime() && FArraySize == 1 && IsInput() && !IsOutput()) return PutTime(value);
  const bool takesZone = OraValueForm(FDataType).BufferType == otTimestampTZDescriptor;
  if (takesZone && SvcCtx() && TSessionZone::IsWithoutOffset(value)) {
    if (!FSessionZone) FSessionZone = TSessionZone::Read(*Command->GetConnection());
    return PutIntoObject(*ItemObject(index), FDataType, FSessionZone->ApplyTo(value));
  }
  if (!FObjects.empty()) return PutIntoObject(*ItemObject(index), FDataType, value);

  uint8_t* const data = ItemData(index);
  if (IsBoundAsNumber()) {
    Marshal::Write<TOCINumberValue>(data, 0, ToNumber(value, FDataType));
    FIndicators[static_cast<size_t>(index)] = 0;
    return;
  }
  switch (FDataType) {
    case dtSingle:
      Marshal::Write<float>(data, 0, static_cast<float>(ToReal(value)));
      break;
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      Marshal::Write<double>(data, 0, ToReal(value));
      break;
    case dtDate:
    case dtTime:
    case dtDateTime:
      DateTimeToOraDate(ToDate(value), data);
      break;
    case dtBoolean:
      if (!value.IsNumeric()) CannotConvert();
      Marshal::WriteInt32(data, 0, value.ToBoolean());
      break;
    default:
      CannotConvert();
  }
  FIndicators[static_cast<size_t>(index)] = 0;
}

TDataTypeCode TOraParamDesc::EncryptedType() const {
  return IsWideText() ? TDataTypeCode{dtWideString}
         : IsText()   ? TDataTypeCode{dtString}
                      : PlainType(FDataType);
}

}  // namespace tervak

// The values of parameters.
#include "common/memory.h"
#include "oracle/ora_date.h"
#include "oracle/ora_lob.h"
#include "oracle/ora_number.h"
#include "oracle/ora_object.h"
#include "oracle/ora_param_desc.h"
#include "oracle/ora_time.h"
#include "recordstore/line_breaks.h"

namespace tervak {

namespace {

[[noreturn]] void CannotConvert() { throw EConvertError(u"Cannot convert type"); }

bool IsNumber(const Variant& value) { return value.IsNumeric() && value.Type() != varBoolean; }

int64_t ToInteger(const Variant& value) {
  if (value.IsStr()) return StrToInt64(value.ToString());
  if (!IsNumber(value)) CannotConvert();
  return value.ToInt64();
}

double ToReal(const Variant& value) {
  if (value.IsStr()) return StrToFloat(value.ToString());
  if (!IsNumber(value)) CannotConvert();
  return value.ToDouble();
}

TOCINumberValue ToNumber(const Variant& value, TDataTypeCode dataType) {
  if (!IsNumber(value) && !value.IsStr()) CannotConvert();
  switch (dataType) {
    case dtInt64:
      return TOCINumber::FromInt(ToInteger(value));
    case dtUInt64:
      return StrToOraNumber(UIntToStr(value.ToUInt64()));
    case dtBCD:
      return TOCINumber::FromBCD(CurrToBcd(value.IsStr() ? StrToCurr(value.ToString()) : value.ToCurrency()));
    case dtFMTBCD:
      return value.IsStr() ? StrToOraNumber(value.ToString()) : TOCINumber::FromBCD(value.ToBcd());
    default:
      return value.IsFloat() ? TOCINumber::FromReal(value.ToDouble()) : StrToOraNumber(value.ToString());
  }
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

void TOraParamDesc::SetValueArr(Variant::Array* values) {
  SetArraySize(static_cast<int>(values->size()));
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
  const auto number = [&] { return Marshal::Read<TOCINumberValue>(data); };
  switch (FDataType) {
    case dtInt8:
      return Marshal::Read<int8_t>(data);
    case dtInt16:
      return Marshal::Read<int16_t>(data);
    case dtInt32:
      return Marshal::Read<int32_t>(data);
    case dtUInt8:
      return Marshal::Read<uint8_t>(data);
    case dtUInt16:
      return Marshal::Read<uint16_t>(data);
    case dtUInt32:
      return Marshal::Read<uint32_t>(data);
    case dtInt64:
      return TOCINumber::ToInt(number().Bytes());
    case dtUInt64:
      return Variant(OraNumberToStr(number().Bytes())).ToUInt64();
    case dtSingle:
      return double{Marshal::Read<float>(data)};
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      return Marshal::Read<double>(data);
    case dtBCD:
      return StrToCurr(OraNumberToStr(number().Bytes()));
    case dtFMTBCD:
      return TOCINumber::ToBCD(number().Bytes());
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
  if (!FObjects.empty()) return PutIntoObject(*ItemObject(index), FDataType, value);

  uint8_t* const data = ItemData(index);
  const auto putInteger = [&]<class T>(T) {
    const int64_t whole = ToInteger(value);
    if (whole != static_cast<T>(whole)) throw ERangeError(Format(u"Value is out of range: %d", whole));
    Marshal::Write<T>(data, 0, static_cast<T>(whole));
  };
  switch (FDataType) {
    case dtInt8:
      putInteger(int8_t{});
      break;
    case dtUInt8:
      putInteger(uint8_t{});
      break;
    case dtInt16:
      putInteger(int16_t{});
      break;
    case dtUInt16:
      putInteger(uint16_t{});
      break;
    case dtInt32:
      putInteger(int32_t{});
      break;
    case dtUInt32:
      putInteger(uint32_t{});
      break;
    case dtInt64:
    case dtUInt64:
    case dtBCD:
    case dtFMTBCD:
      Marshal::Write<TOCINumberValue>(data, 0, ToNumber(value, FDataType));
      break;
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

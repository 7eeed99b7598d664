// The attributes of objects: as plain values, and in the form that they have in records.
#include "tervak/common/memory.h"
#include "tervak/oracle/ora_date.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/recordstore/unpadded_text.h"
#include "tervak/runtime/hex.h"

namespace tervak {

namespace {

using TDateBytes = std::array<uint8_t, 7>;

bool IsBinary(const TAttribute& attribute) { return IsBinaryReal(attribute.SubDataType); }
bool IsNumber(const TAttribute& attribute) {
  return attribute.DataType == dtInt32 || attribute.DataType == dtInt64 || attribute.DataType == dtFloat;
}
bool IsRaw(const TAttribute& attribute) { return attribute.SubDataType == 0; }  // of texts: shown as digits

void Check(bool isOfKind, const char16_t* kind) {
  if (!isOfKind) throw EConvertError(String(u"Cannot convert type to ") + kind);
}
void CheckNumber(const TAttribute& attribute) { Check(IsNumber(attribute), u"OCINumber"); }
void CheckDate(const TAttribute& attribute) { Check(attribute.DataType == dtDateTime, u"OCIDate"); }
void CheckText(const TAttribute& attribute) {
  Check(IsNumber(attribute) || attribute.DataType == dtString || attribute.DataType == dtWideString,
        u"OCIString");
}

}  // namespace

// --- One attribute

TOraValue& TOraObject::ChildValue(TSharedObject& child) { return dynamic_cast<TOraValue&>(child); }

bool TOraObject::TPlace::IsNull() const {
  TSharedObject* const child = Holder->FindChild(Index);
  return child ? ChildValue(*child).GetIsNull() : IsPlainNull();
}

double TOraObject::TPlace::ReadFloat() const {
  CheckNumber(*Attribute);
  if (IsPlainNull()) return 0;
  if (Attribute->SubDataType == dtBinaryFloat) return Slot->Get<float>();
  if (IsBinary(*Attribute)) return Slot->Get<double>();
  return TOCINumber::ToReal(Slot->Get<TOCINumberValue>().Bytes());
}

int64_t TOraObject::TPlace::ReadLargeInt() const {
  CheckNumber(*Attribute);
  if (IsPlainNull()) return 0;
  if (!IsBinary(*Attribute)) return TOCINumber::ToInt(Slot->Get<TOCINumberValue>().Bytes());
  const double value = ReadFloat();
  constexpr double kBound = 0x1p63;
  if (!(value >= -kBound && value < kBound))
    throw ERangeError(u"Value is out of range: " + FloatToStr(value));
  return static_cast<int64_t>(value);
}

TDateTime TOraObject::TPlace::ReadDateTime() const {
  CheckDate(*Attribute);
  return IsPlainNull() ? 0 : OraDateToDateTime(Slot->Get<TDateBytes>().data());
}

String TOraObject::TPlace::ReadString(bool trimFixedChar) const {
  const bool isRef = Attribute->DataType == dtReference;
  if (!isRef) CheckText(*Attribute);
  if (IsPlainNull()) return {};
  if (isRef) return static_cast<TOraRef*>(Object())->GetAsHex();
  if (IsBinary(*Attribute)) return FloatToStr(ReadFloat());
  if (IsNumber(*Attribute)) return OraNumberToStr(Slot->Get<TOCINumberValue>().Bytes());
  TNetString& text = *Slot->As<TNetString>();
  if (IsRaw(*Attribute)) return BinToHex({static_cast<const uint8_t*>(text.GetPtr()), text.GetSize()});
  String value = text.GetText();
  if (Attribute->Fixed)
    value.resize(trimFixedChar ? UnpaddedLength<char16_t>(value.data(), value.size(), true)
                               : std::max<size_t>(value.size(), Attribute->CharLength),
                 u' ');
  return value;
}

void TOraObject::TPlace::WriteFloat(double value) const {
  CheckNumber(*Attribute);
  if (Attribute->SubDataType == dtBinaryFloat)
    Slot->Put(static_cast<float>(value));
  else if (IsBinary(*Attribute))
    Slot->Put(value);
  else
    Slot->Put(TOCINumber::FromReal(value));
}

void TOraObject::TPlace::WriteLargeInt(int64_t value) const {
  if (IsBinary(*Attribute)) return WriteFloat(static_cast<double>(value));
  CheckNumber(*Attribute);
  Slot->Put(TOCINumber::FromInt(value));
}

void TOraObject::TPlace::WriteDateTime(TDateTime value) const {
  CheckDate(*Attribute);
  TDateBytes date;
  DateTimeToOraDate(value, date.data());
  Slot->Put(date);
}

void TOraObject::TPlace::WriteString(StringView value) const {
  CheckText(*Attribute);
  if (value.empty()) return Slot->SetNull(true);  // as the server has it
  if (IsBinary(*Attribute)) return WriteFloat(StrToFloat(value));
  if (IsNumber(*Attribute)) return Slot->Put(StrToOraNumber(value));
  TNetString& text = *Slot->As<TNetString>();
  const auto bytes = IsRaw(*Attribute) ? TryFromHex(value) : Bytes();
  if (!bytes) throw EConvertError(u"Invalid binary value: " + String(value));
  Slot->SetNull(false);
  if (!IsRaw(*Attribute)) return text.SetText(value);
  text.AssignText(bytes->data(), static_cast<uint32_t>(bytes->size()));
}

// --- By path

bool TOraObject::GetAttrIsNull(StringView path) { return Locate(path, false).IsNull(); }
TSharedObject* TOraObject::AttributeObject(StringView path) { return Locate(path, false).Object(); }

double TOraObject::ReadFloat(StringView path) { return Locate(path, false).ReadFloat(); }
int64_t TOraObject::ReadLargeInt(StringView path) { return Locate(path, false).ReadLargeInt(); }
TDateTime TOraObject::ReadDateTime(StringView path) { return Locate(path, false).ReadDateTime(); }
String TOraObject::ReadString(StringView path) { return Locate(path, false).ReadString(TrimFixedChar); }
void TOraObject::WriteFloat(StringView path, double value) { Locate(path, true).WriteFloat(value); }
void TOraObject::WriteLargeInt(StringView path, int64_t value) { Locate(path, true).WriteLargeInt(value); }
void TOraObject::WriteDateTime(StringView path, TDateTime value) { Locate(path, true).WriteDateTime(value); }
void TOraObject::WriteString(StringView path, StringView value) { Locate(path, true).WriteString(value); }

// --- The forms of records

size_t RecordTextLength(const TAttribute& attribute) {
  if (attribute.DataType == dtReference) return kMostRefDigits;
  if (IsOraInterval(attribute.DataType)) return kMostIntervalText;
  return IsNumber(attribute) ? TOCINumber::MaxTextLength : attribute.Length;
}

// Forms other than the attribute's object.
static bool IsPlainForm(TDataTypeCode type) {
  switch (type) {
    case dtString:
    case dtWideString:
    case dtVarBytes:
    case dtInt32:
    case dtInt64:
    case dtFloat:
    case dtBCD:
    case dtFMTBCD:
    case dtDateTime:
    case dtSQLTimeStamp:
    case dtSQLTimeStampOffset:
      return true;
    default:
      return false;
  }
}

void TOraObject::GetAttributeValue(StringView path, TFieldValue& value) {
  const TPlace place = Locate(path, false);
  value.Data = nullptr;
  value.Len = 0;
  value.IsNull = place.IsNull();
  const auto give = [&]<class T>(T plain) {
    value.Buffer.resize(sizeof plain);
    Marshal::Write<T>(value.Buffer.data(), 0, plain);
    value.Data = value.Buffer.data();
  };
  const auto giveText = [&](const auto& text) {
    if (text.size() > RecordTextLength(*place.Attribute))
      throw EDatabaseError(Format(u"Value of %s is too long", path));
    const size_t unit = sizeof text[0];
    value.Buffer.resize((text.size() + 1) * unit);  // with a NUL
    CopyBuffer(text.c_str(), value.Buffer.data(), std::ssize(value.Buffer));
    value.Data = value.Buffer.data();
    value.Len = static_cast<uint16_t>(text.size());
  };
  if (value.DataType == dtMemo || value.DataType == dtWideMemo)
    return give(static_cast<TSharedObject*>(
        &dynamic_cast<TOraXML&>(*place.Object()).Memo(value.DataType == dtWideMemo)));
  if (!IsPlainForm(value.DataType)) return give(place.Object());
  if (value.IsNull) return;
  const bool isInterval = IsOraInterval(place.Attribute->DataType);
  const auto text = [&] {
    return isInterval ? static_cast<TOraInterval*>(place.Object())->GetAsString()
                      : place.ReadString(TrimFixedChar);
  };
  switch (value.DataType) {
    case dtString:
      return giveText(WideToAnsi(text()));
    case dtWideString:
      return giveText(text());
    case dtVarBytes: {
      TNetString& bytes = *place.Slot->As<TNetString>();
      value.Buffer = BufferToBytes(bytes.GetPtr(), bytes.GetSize());
      value.Data = value.Buffer.data();
      value.Len = static_cast<uint16_t>(value.Buffer.size());
      return;
    }
    case dtSQLTimeStamp:
      return give(dynamic_cast<TOraTimeStamp&>(*place.Object()).GetAsSQLTimeStamp());
    case dtSQLTimeStampOffset:
      return give(dynamic_cast<TOraTimeStamp&>(*place.Object()).GetAsSQLTimeStampOffset());
    case dtInt32:
      return give(ToInt32(place.ReadLargeInt()));
    case dtInt64:
      return give(place.ReadLargeInt());
    case dtFloat:
      return give(place.ReadFloat());
    case dtBCD:
      return give(StrToCurr(place.ReadString(false)).Scaled);
    case dtFMTBCD:
      return give(StrToBcd(place.ReadString(false)));
    default:
      return give(place.ReadDateTime());
  }
}

void TOraObject::SetAttributeValue(StringView path, const TFieldValue& value) {
  const TPlace place = Locate(path, true);
  if (!value.Data) {
    if (TSharedObject* const child = place.Holder->FindChild(place.Index)) ChildValue(*child).SetNull();
    return place.Slot->SetNull(true);
  }
  const auto write = [&](const String& text) {
    if (!IsOraInterval(place.Attribute->DataType)) return place.WriteString(text);
    static_cast<TOraInterval*>(place.Object())->SetAsString(text);
  };
  switch (value.DataType) {
    case dtString:
      return write(AnsiToWide({reinterpret_cast<const char*>(value.Data), value.Len}));
    case dtWideString: {
      String text(value.Len, u'\0');
      CopyBuffer(value.Data, text.data(), 2 * ptrdiff_t{value.Len});
      return write(text);
    }
    case dtVarBytes:
      return place.WriteString(BinToHex({value.Data, value.Len}));
    case dtMemo:
    case dtWideMemo:
      return;  // XML, which was changed in its place
    case dtSQLTimeStamp:
      return dynamic_cast<TOraTimeStamp&>(*place.Object())
          .SetAsSQLTimeStamp(Marshal::Read<TSQLTimeStamp>(value.Data));
    case dtSQLTimeStampOffset:
      return dynamic_cast<TOraTimeStamp&>(*place.Object())
          .SetAsSQLTimeStampOffset(Marshal::Read<TSQLTimeStampOffset>(value.Data));
    case dtInt32:
      return place.WriteLargeInt(Marshal::ReadInt32(value.Data));
    case dtInt64:
      return place.WriteLargeInt(Marshal::ReadInt64(value.Data));
    case dtFloat:
      return place.WriteFloat(Marshal::Read<double>(value.Data));
    case dtBCD:
      return place.WriteString(CurrToStr({Marshal::ReadInt64(value.Data)}));
    case dtFMTBCD:
      return place.WriteString(BcdToStr(Marshal::Read<TBcd>(value.Data)));
    case dtDateTime:
      return place.WriteDateTime(Marshal::Read<TDateTime>(value.Data));
    default:
      TSharedObject* const source = Marshal::ReadPtr<TSharedObject>(value.Data);
      if (!source) throw EConvertError(u"Cannot convert type");
      ChildValue(*place.Object()).CopyFrom(*source);
  }
}

}  // namespace tervak

// The types that Oracle's values have in records, and their conversions.
#include "tervak/common/memory.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/ora_date.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oratypes/zones.h"

namespace tervak {

namespace {

bool IsValueObject(TDataTypeCode type) { return type >= dtTimeStamp && type <= dtNumber; }
bool KnowsNull(TDataTypeCode type) { return IsValueObject(type) || IsObjectType(type); }

template <class T>
T& ObjectAt(const uint8_t* data) {
  return static_cast<T&>(*Marshal::ReadPtr<TSharedObject>(data));
}

}  // namespace

// --- The class

const TOCIRecordSetClass& TOCIRecordSetClass::Get() {
  static const auto& record = *new TOCIRecordSetClass;
  return record;
}

Own<TCRRecordSet> TOCIRecordSetClass::Make() const { return New<TOCIRecordSet>(); }
Own<TFieldDesc> TOCIRecordSetClass::CreateFieldDesc() const { return New<TOCIFieldDesc>(*this); }

int TOCIRecordSetClass::GetBufferSize(TDataTypeCode type, int length) const {
  return IsOraDate(type) ? 7 : type == dtUndefined ? length : TCRRecordSetClass::GetBufferSize(type, length);
}

bool TOCIRecordSetClass::IsBlobDataType(TDataTypeCode type) const {
  return (type >= dtOraBlob && type <= dtCFile) || type == dtNClob || TCRRecordSetClass::IsBlobDataType(type);
}

bool TOCIRecordSetClass::IsVariantDataType(TDataTypeCode type) const {
  return type == dtAnyData || TCRRecordSetClass::IsVariantDataType(type);
}

bool TOCIRecordSetClass::IsSharedObjectDataType(TDataTypeCode type) const {
  return type == dtCursor || IsValueObject(type) || TCRRecordSetClass::IsSharedObjectDataType(type);
}

// Dates in records are the server's. Bytes that are no date read as the day on which dates begin.
void TOCIRecordSetClass::GetDateFromBuf(const void* buf, void* date, bool hasParent,
                                        TDateFormat format) const {
  if (hasParent) return TCRRecordSetClass::GetDateFromBuf(buf, date, hasParent, format);
  TTimeStamp stamp{0, format == dfMSecs ? 1 : DateDelta};
  try {
    stamp = OraDateToTimeStamp(buf);
  } catch (const EConvertError&) {
  }
  switch (format) {
    case dfMSecs:
      Marshal::Write<double>(date, 0, TimeStampToMSecs(stamp));
      break;
    case dfDateTime:
      Marshal::Write<TDateTime>(date, 0, TimeStampToDateTime(stamp));
      break;
    case dfTime:
      Marshal::WriteInt32(date, 0, stamp.Time);
      break;
    case dfDate:
      Marshal::WriteInt32(date, 0, stamp.Date);
      break;
  }
}

void TOCIRecordSetClass::PutDateToBuf(void* buf, const void* date, bool hasParent, TDateFormat format) const {
  if (hasParent) return TCRRecordSetClass::PutDateToBuf(buf, date, hasParent, format);
  switch (format) {
    case dfMSecs:
      MSecsToOraDate(Marshal::Read<double>(date), buf);
      break;
    case dfDateTime:
      DateTimeToOraDate(Marshal::Read<TDateTime>(date), buf);
      break;
    case dfTime:
      DateTimeToOraDate(TimeStampToDateTime({Marshal::ReadInt32(date), DateDelta}), buf);
      break;
    case dfDate:
      DateTimeToOraDate(TimeStampToDateTime({0, Marshal::ReadInt32(date)}), buf);
      break;
  }
}

// --- Exact values

namespace {

constexpr int kDoubleDigits = 15;

// A byte has two digits, and the first one is the exponent. The exact count only matters near the limit.
bool IsLong(const TOCINumberValue& number) {
  return number.Length > 1 + kDoubleDigits / 2 && TOCINumber::Digits(number.Bytes()) > kDoubleDigits;
}

uint32_t NanosecondsBelowMs(const TOCIDateTime& time) {
  return DecodeDateTime(time.Value()).Nanoseconds % 1000000;
}

bool LosesDigits(const TCRFieldDesc& field) {
  if (field.DataType() == dtFloat)
    return (field.DBType == odNumber || field.DBType == odFloat) && field.DBLength > kDoubleDigits;
  const bool isTime = field.DataType() == dtSQLTimeStamp || field.DataType() == dtSQLTimeStampOffset;
  return isTime &&
         (field.DBScale > 3 || (field.DBType == odTimeStampTZ && field.DataType() == dtSQLTimeStamp));
}

}  // namespace

void TOCIRecordSet::KeepExactValue(const TOCIFieldDesc& field, uint8_t* recBuf,
                                   const TOCINumberValue& value) {
  if (!IsLong(value)) return;
  const auto rounded = Marshal::Read<double>(recBuf, field.DataOffset);
  Marshal::Write<uint32_t>(recBuf, field.ExactOffset, FExactNumbers.Add({value, rounded}));
}

void TOCIRecordSet::KeepExactValue(const TOCIFieldDesc& field, uint8_t* recBuf, const TOCIDateTime& value) {
  const bool losesZone = value.DescriptorType() == dtypeTimestampTZ && field.DataType() == dtSQLTimeStamp;
  if (losesZone || NanosecondsBelowMs(value) != 0)
    Marshal::Write<uint32_t>(recBuf, field.ExactOffset, FExactTimes.Add(value));
}

// The object has every digit itself.
std::optional<TOCINumberValue> TOCIRecordSet::AttributeNumber(const TOCIFieldDesc& field,
                                                              const uint8_t* recBuf) {
  if (field.DBType != odNumber) return std::nullopt;
  TFieldValue text;
  text.DataType = dtWideString;
  GetChildField(&field, const_cast<uint8_t*>(recBuf), text);
  if (text.IsNull || !text.Data) return std::nullopt;
  const TOCINumberValue number = StrToOraNumber({reinterpret_cast<const char16_t*>(text.Data), text.Len});
  return IsLong(number) ? std::optional(number) : std::nullopt;
}

std::optional<TOCINumberValue> TOCIRecordSet::ExactNumber(const TOCIFieldDesc& field, const uint8_t* recBuf) {
  if (field.HasParent()) return AttributeNumber(field, recBuf);
  if (field.ExactOffset < 0) return std::nullopt;
  const auto value = FExactNumbers.Find(Marshal::Read<uint32_t>(recBuf, field.ExactOffset));
  if (!value || value->Rounded != Marshal::Read<double>(recBuf, field.DataOffset)) return std::nullopt;
  return value->Number;
}

static void SetTime(TOCIDateTime& time, const TSQLTimeStamp& local, uint32_t nanosecondsBelowMs, int offset) {
  time.Construct(local.Year, local.Month, local.Day, local.Hour, local.Minute, local.Second,
                 local.Fractions * 1000000 + nanosecondsBelowMs, offset);
}

static TOCIDateTime MakeTime(const TSQLTimeStamp& local, uint32_t nanosecondsBelowMs,
                             std::optional<int> offset) {
  TOCIDateTime time(offset ? dtypeTimestampTZ : dtypeTimestamp);
  SetTime(time, local, nanosecondsBelowMs, offset.value_or(0));
  return time;
}

// Another date and time in the zone of a value.
static TOCIDateTime InZoneOf(const TOCIDateTime& value, const TSQLTimeStamp& local) {
  const std::span<const uint8_t> bytes = value.Value();
  const int region = bytes[11] & 0x80 ? FindTimeZone(bytes[11], bytes[12]) : -1;
  return MakeTime(
      local, 0,
      region < 0 ? value.ZoneMinutes() : GetLocalRegionOffset(MakeTime(local, 0, 0).Value(), region));
}

TOraTimeStamp* TOCIRecordSet::AttributeTime(const TOCIFieldDesc& field, const uint8_t* recBuf) {
  TFieldValue value;
  value.DataType = dtTimeStamp;  // the object itself
  GetChildField(&field, const_cast<uint8_t*>(recBuf), value);
  return value.IsNull ? nullptr : &ObjectAt<TOraTimeStamp>(value.Data);
}

// With what the record has no room for. A date and time that was set without an offset keeps the one of the value
// before.
std::optional<TOCIDateTime> TOCIRecordSet::ExactTime(const TOCIFieldDesc& field, const uint8_t* recBuf) {
  if (field.HasParent()) {
    const TOraTimeStamp* const time = AttributeTime(field, recBuf);
    return time ? std::optional(time->Value()) : std::nullopt;
  }
  const auto kept = field.ExactOffset < 0
                        ? std::nullopt
                        : FExactTimes.Find(Marshal::Read<uint32_t>(recBuf, field.ExactOffset));
  const auto shown = Marshal::Read<TSQLTimeStamp>(recBuf, field.DataOffset);
  const bool isSame = kept && ToSQLTimeStamp(*kept) == shown;
  if (field.DataType() == dtSQLTimeStampOffset)
    return MakeTime(shown, isSame ? NanosecondsBelowMs(*kept) : 0,
                    Marshal::Read<TSQLTimeStampOffset>(recBuf, field.DataOffset).Offset());
  if (isSame || !kept) return kept;
  return kept->DescriptorType() == dtypeTimestampTZ ? std::optional(InZoneOf(*kept, shown)) : std::nullopt;
}

std::optional<int> TOCIRecordSet::GetUtcOffset(const TFieldDesc* desc, const uint8_t* recBuf) {
  const auto& field = static_cast<const TOCIFieldDesc&>(*desc);
  if (field.DataType() != dtSQLTimeStamp || field.DBType != odTimeStampTZ) return {};
  const auto time = ExactTime(field, recBuf);
  return time ? std::optional(time->ZoneMinutes()) : std::nullopt;
}

uint32_t TOCIRecordSet::GetNanosecondsBelowMs(const TFieldDesc* field, const uint8_t* recBuf) {
  const auto time = ExactTime(static_cast<const TOCIFieldDesc&>(*field), recBuf);
  return time ? NanosecondsBelowMs(*time) : 0;
}

void TOCIRecordSet::PutTimeDetails(const TFieldDesc* desc, uint8_t* recBuf, std::optional<int> offset,
                                   uint32_t nanosecondsBelowMs) {
  const auto& field = static_cast<const TOCIFieldDesc&>(*desc);
  if (field.HasParent()) {
    if (TOraTimeStamp* const object = AttributeTime(field, recBuf)) {
      TOCIDateTime& time = object->Value();
      SetTime(time, ToSQLTimeStamp(time), nanosecondsBelowMs, time.ZoneMinutes());
    }
    return;
  }
  if (field.ExactOffset < 0) return;
  if (field.DBType != odTimeStampTZ)
    offset.reset();
  else if (!offset)
    offset = GetUtcOffset(desc, recBuf);
  const auto shown = Marshal::Read<TSQLTimeStamp>(recBuf, field.DataOffset);
  Marshal::Write<uint32_t>(recBuf, field.ExactOffset,
                           FExactTimes.Add(MakeTime(shown, nanosecondsBelowMs, offset)));
}

bool TOCIRecordSet::MayHaveLongNumber(const TFieldDesc* desc, const uint8_t* recBuf) {
  const auto& field = static_cast<const TOCIFieldDesc&>(*desc);
  return field.ExactOffset >= 0 ? Marshal::Read<uint32_t>(recBuf, field.ExactOffset) != 0 : field.HasParent();
}

std::optional<int> TOCIRecordSet::CompareLongNumbers(const TFieldDesc* desc, const uint8_t* a,
                                                     const uint8_t* b) {
  const auto& field = static_cast<const TOCIFieldDesc&>(*desc);
  const auto numberA = ExactNumber(field, a), numberB = ExactNumber(field, b);
  if (!numberA || !numberB) return std::nullopt;
  return TOCINumber::Compare(numberA->Bytes(), numberB->Bytes());
}

Variant TOCIRecordSet::GetLongNumber(const TFieldDesc* field, const uint8_t* recBuf) {
  const auto number = ExactNumber(static_cast<const TOCIFieldDesc&>(*field), recBuf);
  return number ? OraNumberToDecimal(number->Bytes()) : Variant();
}

// Of a value that is no double from the start.
static std::optional<TOCINumberValue> NumberOf(const Variant& value) {
  if (value.IsFloat() || !(value.IsNumeric() || value.IsStr())) return std::nullopt;
  try {
    return value.IsStr() ? StrToOraNumber(value.ToString()) : TOCINumber::FromBCD(value.ToBcd());
  } catch (const EConvertError&) {
    return std::nullopt;  // a double that is no NUMBER: the server will say so
  }
}

void TOCIRecordSet::KeepLongNumber(const TFieldDesc* desc, uint8_t* recBuf, const Variant& value) {
  const auto& field = static_cast<const TOCIFieldDesc&>(*desc);
  if (field.HasParent()) return PutAttributeNumber(field, recBuf, value);
  if (field.ExactOffset < 0) return;
  Marshal::Write<uint32_t>(recBuf, field.ExactOffset, 0);
  const auto number = NumberOf(value);
  // Else the field has rounded it to the column's scale.
  if (number && TOCINumber::ToReal(number->Bytes()) == Marshal::Read<double>(recBuf, field.DataOffset))
    KeepExactValue(field, recBuf, *number);
}

void TOCIRecordSet::PutAttributeNumber(const TOCIFieldDesc& field, uint8_t* recBuf, const Variant& value) {
  const auto number = field.DBType == odNumber ? NumberOf(value) : std::nullopt;
  if (!number) return;
  const TOCINumberValue rounded = TOCINumber::FromReal(TOCINumber::ToReal(number->Bytes()));  // is there now
  if (TOCINumber::ToReal(rounded.Bytes()) != Marshal::Read<double>(GetFieldValue(&field, recBuf).Data))
    return;
  const String text = OraNumberToStr(number->Bytes());
  PutChildField(&field, recBuf, {text.data(), static_cast<int>(text.size()), dtWideString});
}

static TCRRecordSet::TExactValue ExactTimeText(const TOCIDateTime& value) {
  const bool zoned = value.DescriptorType() == dtypeTimestampTZ;
  return {TrimLeft(
              value.ToString(zoned ? u"SYYYY-MM-DD HH24:MI:SS.FF TZH:TZM" : u"SYYYY-MM-DD HH24:MI:SS.FF", 9)),
          zoned ? dtSQLTimeStampOffset : dtSQLTimeStamp};
}

TCRRecordSet::TExactValue TOCIRecordSet::GetExactValue(const TFieldDesc* desc, const uint8_t* recBuf) {
  const auto& field = static_cast<const TOCIFieldDesc&>(*desc);
  const TDataTypeCode type = field.DataType();
  const bool isObject = !field.HasParent() && (type == dtNumber || IsOraTime(type));
  const bool isTime = type == dtSQLTimeStampOffset || (type == dtSQLTimeStamp && field.HasParent());
  if ((!isObject && !isTime && field.ExactOffset < 0) || GetNull(desc, const_cast<uint8_t*>(recBuf)))
    return {};
  if (isObject) {
    const uint8_t* const value = recBuf + field.DataOffset;
    if (type == dtNumber) return {ObjectAt<TOraNumber>(value).GetAsString(), dtFMTBCD};
    return ExactTimeText(ObjectAt<TOraTimeStamp>(value).Value());
  }
  if (type == dtFloat) {
    const auto number = ExactNumber(field, recBuf);
    return number ? TExactValue{OraNumberToStr(number->Bytes()), dtFMTBCD} : TExactValue();
  }
  const auto time = ExactTime(field, recBuf);
  return time ? ExactTimeText(*time) : TExactValue();
}

void TOCIRecordSet::TakeField(const TFieldDesc* field, uint8_t* recBuf, TCRRecordSet& source,
                              const TFieldDesc* column, uint8_t* row) {
  TCRRecordSet::TakeField(field, recBuf, source, column, row);
  const auto& to = static_cast<const TOCIFieldDesc&>(*field);
  if (to.ExactOffset < 0 || field->DataType() == dtFloat) return;
  Marshal::Write<uint32_t>(recBuf, to.ExactOffset, 0);
  auto* const other = dynamic_cast<TOCIRecordSet*>(&source);
  const int offset = static_cast<const TOCIFieldDesc*>(column)->ExactOffset;
  if (!other || column->DataType() != field->DataType() || offset < 0) return;
  if (const auto time = other->FExactTimes.Find(Marshal::Read<uint32_t>(row, offset)))
    KeepExactValue(to, recBuf, *time);
}

void TOCIRecordSet::FreeData() {
  TCRRecordSet::FreeData();
  FExactNumbers.Clear();
  FExactTimes.Clear();
}

// --- Nulls. Time stamps, intervals, numbers and objects know it themselves.

void TOCIRecordSet::InitRecordSize() {
  TCRRecordSet::InitRecordSize();
  for (TFieldDesc* field : *FFields)
    if (KnowsNull(field->DataType())) field->NullOffset = -1;
  for (TFieldDesc* desc : *FFields) {
    auto& field = static_cast<TOCIFieldDesc&>(*desc);
    field.ExactOffset = -1;
    if (field.FieldDescKind != fdkData || field.HasParent() || !LosesDigits(field)) continue;
    field.ExactOffset = FDataSize;
    FDataSize += static_cast<int>(sizeof(uint32_t));
  }
}

void TOCIRecordSet::InitRecord(uint8_t* recBuf) {
  TCRRecordSet::InitRecord(recBuf);
  for (const TFieldDesc* field : *FFields)
    if (const int offset = static_cast<const TOCIFieldDesc*>(field)->ExactOffset; offset >= 0)
      Marshal::Write<uint32_t>(recBuf, offset, 0);
}

bool TOCIRecordSet::TestNull(const TFieldDesc* field, uint8_t* recBuf) {
  if (IsPartial(recBuf)) EnsureRecordFetched(recBuf, field);
  if (field->HasParent()) return GetChildFieldIsNull(field, recBuf);
  const TDataTypeCode type = field->DataType();
  if (KnowsNull(type)) {
    TSharedObject* const object = GetFieldObject(field, recBuf);
    if (!object) return true;
    return OraValueForm(type).Value(*object).GetIsNull();
  }
  return Marshal::ReadInt16(recBuf, IndicatorOffset(field)) != 0 && CheckBlobNull(field, recBuf);
}

void TOCIRecordSet::SetNull(const TFieldDesc* field, uint8_t* recBuf, bool value) {
  if (field->HasParent()) return TCRRecordSet::SetNull(field, recBuf, value);
  Marshal::WriteInt16(recBuf, IndicatorOffset(field), value ? -1 : 0);
  SetEncrypted(field, recBuf, !value);
  if (!value || !field->IsSharedObject()) return;
  TSharedObject* const object = GetFieldObject(field, recBuf);
  const TDataTypeCode type = field->DataType();
  if (!object) return;
  if (field->IsBlob())
    static_cast<TBlob*>(object)->Clear();
  else if (KnowsNull(type))
    OraValueForm(type).Value(*object).SetNull();
}

// --- Objects

void TOCIRecordSet::CreateComplexField(uint8_t* recBuf, const TFieldDesc* field) {
  const TOraValueForm& form = OraValueForm(field->DataType());
  if (!form.Value) return TCRRecordSet::CreateComplexField(recBuf, field);
  const auto* connection = static_cast<const TOCIConnection*>(FCommand->GetConnection());
  Ref<TSharedObject> object =
      form.Make(field->DataType(),
                {connection ? connection->SvcCtx() : nullptr, static_cast<TOraType*>(field->ObjectType()),
                 field->SubDataType() == dtNClob, field->Length, field->Scale});
  if (field->IsBlob()) {
    auto& lob = static_cast<TOraLob&>(*object);
    lob.SetCached(Command().Options().CacheLobs);
    const uint8_t mode = Command().GetCompressBlobMode();
    lob.MayBeCompressed = field->DataType() == dtOraBlob && (mode == cbServer || mode == cbClientServer);
    lob.EnableRollback();
  }
  Marshal::WritePtr(recBuf, field->DataOffset, object.Detach());
}

void TOCIRecordSet::CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc* field) {
  const TDataTypeCode type = field->DataType();
  if (!KnowsNull(type) && type != dtCursor) return TCRRecordSet::CopyComplexField(source, dest, field);
  TSharedObject* const from = GetFieldObject(field, source);
  if (!from) return;
  if (type == dtCursor) {
    FreeComplexField(dest, field);
    Marshal::WritePtr(dest, field->DataOffset, Ref(from).Detach());
  } else {
    OraValueForm(type).Value(*GetFieldObject(field, dest)).CopyFrom(*from);
  }
}

// --- Variants

Variant TOCIRecordSet::GetDataAsVariant(const TFieldValue& value, bool useRollback) {
  const TDataTypeCode type = value.DataType;
  if (IsOraTime(type)) return Variant::Date(ObjectAt<TOraTimeStamp>(value.Data).GetAsDateTime());
  if (IsOraInterval(type)) return ObjectAt<TOraInterval>(value.Data).GetAsString();
  if (type == dtNumber) return OraNumberToVariant(ObjectAt<TOraNumber>(value.Data).Value.Bytes());
  if (type == dtXML) return ObjectAt<TOraXML>(value.Data).GetAsString();
  if (type == dtAnyData) return ObjectAt<TOraAnyData>(value.Data).GetAsFieldValue();
  if (IsObjectType(type)) return SharedObjectToVariant(&ObjectAt<TSharedObject>(value.Data));
  if (PlainType(type) == type) return TCRRecordSet::GetDataAsVariant(value, useRollback);
  TFieldValue plain = value;
  plain.DataType = PlainType(type);
  return TCRRecordSet::GetDataAsVariant(plain, useRollback);
}

void TOCIRecordSet::GetFieldData(const TFieldDesc* field, const uint8_t* data, uint16_t& dataLen, void* dest,
                                 bool needConvert) {
  if (field->DataType() != dtAnyData)
    return TCRRecordSet::GetFieldData(field, data, dataLen, dest, needConvert);
  *static_cast<Variant*>(dest) = ObjectAt<TOraAnyData>(data).GetAsFieldValue();
}

void TOCIRecordSet::PutFieldData(const TFieldDesc* field, const TFieldSlot& slot, const void* source,
                                 uint16_t len, bool needConvert, bool isDatabaseValue) {
  if (field->DataType() != dtAnyData)
    return TCRRecordSet::PutFieldData(field, slot, source, len, needConvert, isDatabaseValue);
  ObjectAt<TOraAnyData>(slot.Data).SetAsVariant(*static_cast<const Variant*>(source));
}

void TOCIRecordSet::PutDataAsVariant(const TFieldSlot& slot, const Variant& value, bool isDatabaseValue) {
  const TDataTypeCode type = slot.DataType;
  if (type == dtNumber) {
    auto& number = ObjectAt<TOraNumber>(slot.Data);
    if (value.IsOrdinal() && value.Type() < varLongWord && value.Type() != varBoolean)
      number.SetAsLargeInt(value.ToInt64());
    else if (value.IsFloat() || value.Type() == varCurrency || value.IsStr())
      number.SetAsString(value.ToString());
    else
      throw EConvertError(u"Cannot convert type");
  } else if (IsOraTime(type)) {
    auto& time = ObjectAt<TOraTimeStamp>(slot.Data);
    if (value.IsStr())
      time.SetAsString(value.ToString());
    else if (value.Type() == varSQLTimeStamp)
      time.SetAsSQLTimeStamp(value.ToSQLTimeStamp());
    else if (value.Type() == varSQLTimeStampOffset)
      time.SetAsSQLTimeStampOffset(value.ToSQLTimeStampOffset());
    else
      time.SetAsDateTime(value.ToDate());
  } else if (IsOraInterval(type)) {
    ObjectAt<TOraInterval>(slot.Data).SetAsString(value.ToString());
  } else if (type == dtXML) {
    ObjectAt<TOraXML>(slot.Data).SetAsString(value.ToString());
  } else if (type == dtAnyData) {
    ObjectAt<TOraAnyData>(slot.Data).SetAsVariant(value);
  } else if (IsObjectType(type)) {
    auto* const source = value.IsObject() ? dynamic_cast<TOraObject*>(value.Object()) : nullptr;
    if (!source) throw EConvertError(u"Cannot convert type");
    ObjectAt<TOraObject>(slot.Data).Assign(*source);
  } else {
    TFieldSlot plain = slot;
    plain.DataType = PlainType(type);
    TCRRecordSet::PutDataAsVariant(plain, value, isDatabaseValue);
  }
}

TDataTypeCode TOCIRecordSet::GetDecryptDataType(TDataTypeCode type) const {
  return type == dtBFile || type == dtCFile ? type : PlainType(type);
}

// --- Order

int TOCIRecordSet::CompareValues(const TFieldValue& a, const TFieldValue& b, TValueCompareOptions options) {
  const TDataTypeCode type = b.DataType;
  if (type == dtAnyData || a.DataType == dtAnyData)
    throw Exception(u"Values of type ANYDATA cannot be compared");
  if (type == dtXML || a.DataType == dtXML) {
    const auto text = [&](const TFieldValue& value, String& into) {
      into = GetDataAsVariant(value).ToString();
      return TFieldValue(into.data(), static_cast<int>(into.size()), dtWideString);
    };
    String textA, textB;
    return TCRRecordSet::CompareValues(text(a, textA), text(b, textB), options);
  }
  if (!IsValueObject(type)) {
    if (IsValueObject(a.DataType)) return -CompareValues(b, a, vcNone);
    TFieldValue plainA = a, plainB = b;
    plainA.DataType = PlainType(a.DataType);
    plainB.DataType = PlainType(type);
    return TCRRecordSet::CompareValues(plainA, plainB, options);
  }
  if (IsOraTime(type)) {
    const auto& time = ObjectAt<TOraTimeStamp>(b.Data);
    if (a.DataType == type) return ObjectAt<TOraTimeStamp>(a.Data).Compare(time);
    const Made<TOraTimeStamp> other(type);
    TFieldSlot slot;
    TSharedObject* object = const_cast<Made<TOraTimeStamp>*>(&other);
    slot.Data = reinterpret_cast<uint8_t*>(&object);
    slot.DataType = type;
    PutDataAsVariant(slot, GetDataAsVariant(a));
    return other.Compare(time);
  }
  if (IsOraInterval(type)) {
    const auto& interval = ObjectAt<TOraInterval>(b.Data);
    if (a.DataType == type) return ObjectAt<TOraInterval>(a.Data).Compare(interval);
    Made<TOraInterval> other(type);
    other.Value().LeadPrecision = 9;
    other.SetAsString(GetDataAsVariant(a).ToString());
    return other.Compare(interval);
  }
  const auto& number = ObjectAt<TOraNumber>(b.Data);
  if (a.DataType == type) return ObjectAt<TOraNumber>(a.Data).Compare(number);
  const Variant value = GetDataAsVariant(a);
  Made<TOraNumber> other;
  if (value.IsFloat())
    other.SetAsFloat(value.ToDouble());
  else
    other.SetAsString(value.ToString());
  return other.Compare(number);
}

}  // namespace tervak

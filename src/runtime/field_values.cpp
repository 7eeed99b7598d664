// How the field classes read and write their values.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <utility>

#include "tervak/runtime/dataset.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/timestamp_offset.h"

namespace tervak {

namespace {

template <class T>
void PutInteger(String& into, T value) {
  char text[24];
  const auto end = std::to_chars(text, text + sizeof(text), value).ptr;
  into.assign(text, end);
}

template <class T>
[[noreturn]] void RaiseRange(const TField& field, const T& value, const T& low, const T& high) {
  const auto text = [](const T& v) { return Variant(v).ToString(); };
  DatabaseError(Format(u"%s is not a valid value for field '%s'. The allowed range is %s to %s", text(value),
                       field.DisplayName(), text(low), text(high)),
                field.DataSet());
}

size_t CharacterCount(StringView text) {
  size_t count = text.size();
  for (char16_t c : text) count -= (c & 0xFC00) == 0xDC00;
  return count;
}

}  // namespace

// --- Text

void TTextField::Bind(const TFieldDef* def) {
  const TFieldType column = def ? def->DataType : DataType();
  FWide = column == ftWideString || column == ftFixedWideChar;
  FixedChar = def && def->Attributes & faFixed;
}

bool TTextField::ReadText(String& into) {
  into.clear();
  uint16_t length = 0;
  uint8_t* const data = Scratch();
  if (!GetData(data, length)) return false;
  const AnsiView text(reinterpret_cast<const char*>(data), length);
  if (FWide)
    into.assign(reinterpret_cast<const char16_t*>(data), length);
  else if (SystemCodePage() == 65001)
    AppendFromUtf8(into, text);
  else
    into = AnsiToWide(text);
  return true;
}

Variant TTextField::Value() {
  String text;
  return ReadText(text) ? Variant(std::move(text)) : Variant::Null();
}

void TTextField::SetVarValue(const Variant& value) {
  const String text = value.ToString();
  if (Size() > 0 && CharacterCount(text) > static_cast<size_t>(Size())) RaiseTooLong();
  const auto set = [&](const auto& stored) {
    if (stored.size() > UINT16_MAX) RaiseTooLong();
    SetData(stored.c_str(), static_cast<uint16_t>(stored.size()));
  };
  FWide ? set(text) : set(WideToAnsi(text));
}

// --- Whole numbers

void TIntegralField::Bind(const TFieldDef* def) {
  FColumnType = def ? def->DataType : DataType();
  FUnsigned = def && def->Attributes & faUnsigned;
}

// Calls `visit` with a zero of the type that the column's values have.
template <class Visit>
void TIntegralField::InColumnType(Visit visit) const {
  switch (FColumnType) {
    case ftShortint:
      return visit(int8_t{});
    case ftByte:
      return visit(uint8_t{});
    case ftSmallint:
      return visit(int16_t{});
    case ftWord:
      return visit(uint16_t{});
    case ftLongWord:
      return visit(uint32_t{});
    case ftLargeint:
      return FUnsigned ? visit(uint64_t{}) : visit(int64_t{});
    default:
      return visit(int32_t{});
  }
}

// False for a null.
template <class Visit>
bool TIntegralField::Read(Visit visit) {
  uint64_t data;
  if (!GetData(&data)) return false;
  InColumnType([&](auto value) {
    std::memcpy(&value, &data, sizeof(value));
    visit(value);
  });
  return true;
}

bool TIntegralField::ReadText(String& into) {
  if (Read([&](auto value) { PutInteger(into, value); })) return true;
  into.clear();
  return false;
}

int64_t TIntegralField::AsLargeInt() {
  int64_t result = 0;
  Read([&](auto value) {
    if (!std::in_range<int64_t>(value))
      throw ERangeError(Format(u"The value of field '%s' is too large for an integer", DisplayName()));
    result = static_cast<int64_t>(value);
  });
  return result;
}

double TIntegralField::AsFloat() {
  double result = 0;
  Read([&](auto value) { result = static_cast<double>(value); });
  return result;
}

Variant TIntegralField::Value() {
  Variant result = Variant::Null();
  Read([&](auto value) { result = value; });
  return result;
}

void TIntegralField::SetVarValue(const Variant& value) {
  InColumnType([&](auto stored) {
    using T = decltype(stored);
    using Wide = std::conditional_t<std::is_same_v<T, uint64_t>, uint64_t, int64_t>;
    Wide number, low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
    if constexpr (std::is_same_v<T, uint64_t>)
      number = value.ToUInt64();
    else
      number = value.ToInt64();
    if (MinValue != 0 || MaxValue != 0) {
      if (std::cmp_greater(MinValue, low)) low = static_cast<Wide>(MinValue);
      if (std::cmp_less(MaxValue, high)) high = static_cast<Wide>(MaxValue);
    }
    if (number < low || number > high) RaiseRange(*this, number, low, high);
    stored = static_cast<T>(number);
    uint64_t data = 0;
    std::memcpy(&data, &stored, sizeof(T));
    SetData(&data, sizeof(T));
  });
}

// --- Real numbers

// For a value that was read with this length; empty when a double holds all of it.
static Variant LongNumber(TField& field, uint16_t length) {
  const bool mayHave = length == sizeof(TLongNumber) && field.DataType() == ftFloat;
  return mayHave ? field.DataSet()->GetLongNumber(field) : Variant();
}

template <class T, TFieldType Type>
double TRealFieldOf<T, Type>::AsFloat() {
  T value;
  return GetData(&value) ? value : 0;
}

template <class T, TFieldType Type>
int64_t TRealFieldOf<T, Type>::AsLargeInt() {
  T value;
  uint16_t length = 0;
  if (!GetData(&value, length)) return 0;
  if (const Variant number = LongNumber(*this, length); !number.IsEmpty()) return number.ToInt64();
  return RoundHalfEven(value);
}

template <class T, TFieldType Type>
bool TRealFieldOf<T, Type>::ReadText(String& into) {
  T value;
  uint16_t length = 0;
  if (!GetData(&value, length)) {
    into.clear();
    return false;
  }
  if (Precision >= 15)
    if (const Variant number = LongNumber(*this, length); !number.IsEmpty()) {
      into = number.ToString();
      return true;
    }
  // Most columns hold whole numbers; their text needs no memory of its own.
  static constexpr double limits[] = {1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                      1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  if (value == std::trunc(value) && std::fabs(value) < limits[std::clamp(Precision, 0, 15)])
    PutInteger(into, static_cast<int64_t>(value));
  else
    into = FloatToStr(value, Precision);
  return true;
}

template <class T, TFieldType Type>
Variant TRealFieldOf<T, Type>::Value() {
  T value;
  uint16_t length = 0;
  if (!GetData(&value, length)) return Variant::Null();
  if (Variant number = LongNumber(*this, length); !number.IsEmpty()) return number;
  return value;
}

template <class T, TFieldType Type>
void TRealFieldOf<T, Type>::SetVarValue(const Variant& value) {
  const double number = value.ToDouble();
  if ((MinValue != 0 || MaxValue != 0) && !(number >= MinValue && number <= MaxValue))
    RaiseRange(*this, number, MinValue, MaxValue);
  const T stored = static_cast<T>(number);
  if (std::isinf(stored) && !std::isinf(number))
    RaiseRange(*this, number, double{std::numeric_limits<T>::lowest()},
               double{std::numeric_limits<T>::max()});
  if (Type != ftFloat || value.IsFloat()) return SetData(&stored, sizeof(T));
  const TLongNumber decimal{number, &value};
  SetData(&decimal, sizeof(decimal));
}

template class TRealFieldOf<float, ftSingle>;
template class TRealFieldOf<double, ftFloat>;
template class TRealFieldOf<double, ftCurrency>;
template class TRealFieldOf<double, ftExtended>;

// --- Values that travel as they are

bool TBCDField::ReadText(String& into) {
  Currency value;
  if (!GetData(&value)) {
    into.clear();
    return false;
  }
  if (value.Scaled % 10000 == 0)
    PutInteger(into, value.Scaled / 10000);
  else
    into = CurrToStr(value);
  return true;
}

void TDecimalField::Bind(const TFieldDef* def) {
  if (def) Precision = def->Precision;
}

bool TFMTBCDField::ReadText(String& into) {
  TBcd value;
  if (!GetData(&value)) {
    into.clear();
    return false;
  }
  into = BcdToStr(value);
  return true;
}

Variant TBooleanField::Value() {
  int16_t value;
  return GetData(&value) ? Variant(value != 0) : Variant::Null();
}

void TBooleanField::SetVarValue(const Variant& value) {
  const int16_t truth = value.ToBoolean();
  SetData(&truth, sizeof(truth));
}

bool TSQLTimeStampField::ReadText(String& into) {
  into.clear();
  TSQLTimeStamp value;
  if (!GetData(&value)) return false;
  AppendSQLTimeStamp(into, value);
  return true;
}

bool TSQLTimeStampOffsetField::ReadText(String& into) {
  into.clear();
  TSQLTimeStampOffset value;
  if (!GetData(&value)) return false;
  AppendSQLTimeStampOffset(into, value);
  return true;
}

Variant TVariantField::Value() {
  Variant value;
  if (!GetData(&value) || value.IsEmpty()) return Variant::Null();
  return value;
}

void TVariantField::SetVarValue(const Variant& value) { SetData(&value, sizeof(value)); }

// --- Dates

bool TDateTimeField::Read(TDateTime& value) {
  union {
    int32_t Number;
    double MSecs;
  } data;
  if (!GetData(&data)) return false;
  if (DataType() == ftDate)
    value = TimeStampToDateTime({0, data.Number});
  else if (DataType() == ftTime)
    value = TimeStampToDateTime({data.Number, DateDelta});
  else
    value = TimeStampToDateTime(MSecsToTimeStamp(data.MSecs));
  return true;
}

bool TDateTimeField::ReadText(String& into) {
  into.clear();
  TDateTime value;
  if (!Read(value)) return false;
  AppendDateTime(into,
                 DataType() == ftDate   ? StringView(FormatSettings.ShortDateFormat)
                 : DataType() == ftTime ? StringView(FormatSettings.LongTimeFormat)
                                        : StringView(u"c"),
                 value);
  return true;
}

Variant TDateTimeField::Value() {
  TDateTime value;
  return Read(value) ? Variant::Date(value) : Variant::Null();
}

double TDateTimeField::AsFloat() {
  TDateTime value;
  return Read(value) ? value : 0;
}

void TDateTimeField::SetVarValue(const Variant& value) {
  const TDateTime time = !value.IsStr()         ? value.ToDate()
                         : DataType() == ftDate ? StrToDate(value.ToString())
                         : DataType() == ftTime ? StrToTime(value.ToString())
                                                : StrToDateTime(value.ToString());
  const TTimeStamp stamp = DateTimeToTimeStamp(time);
  const double ms = TimeStampToMSecs(stamp);
  if (DataType() == ftDate)
    SetData(&stamp.Date, 4);
  else if (DataType() == ftTime)
    SetData(&stamp.Time, 4);
  else
    SetData(&ms, 8);
}

// --- Bytes

void TBytesField::Bind(const TFieldDef* def) { FPrefixed = (def ? def->DataType : DataType()) == ftVarBytes; }

bool TBytesField::Read(std::span<const uint8_t>& bytes) {
  uint16_t length = 0;
  const uint8_t* data = Scratch();
  if (!GetData(Scratch(), length)) return false;
  if (FPrefixed) {
    std::memcpy(&length, data, 2);
    data += 2;
  }
  bytes = {data, length};
  return true;
}

Variant TBytesField::Value() {
  std::span<const uint8_t> bytes;
  return Read(bytes) ? Variant(Bytes(bytes.begin(), bytes.end())) : Variant::Null();
}

bool TBytesField::ReadText(String& into) {
  into.clear();
  std::span<const uint8_t> bytes;
  if (!Read(bytes)) return false;
  AppendHex(into, bytes);
  return true;
}

Bytes TBytesField::FromText(const String& text) const {
  if (auto bytes = TryFromHex(text)) return *std::move(bytes);
  DatabaseError(Format(u"'%s' is not a valid hexadecimal value for field '%s'", text, DisplayName()),
                DataSet());
}

void TBytesField::SetVarValue(const Variant& value) {
  Bytes bytes = value.IsStr() ? FromText(value.ToString()) : value.ToBytes();
  if (Size() > 0 && bytes.size() > static_cast<size_t>(Size())) RaiseTooLong();
  const uint16_t length = static_cast<uint16_t>(bytes.size());
  if (FPrefixed) {
    const uint8_t* prefix = reinterpret_cast<const uint8_t*>(&length);
    bytes.insert(bytes.begin(), prefix, prefix + 2);
  }
  bytes.push_back(0);  // so that an empty value has an address
  SetData(bytes.data(), length);
}

// --- Large values

bool TBlobField::IsText() const {
  return DataType() == ftMemo || DataType() == ftFmtMemo || DataType() == ftWideMemo ||
         DataType() == ftOraClob;
}

namespace {

AnsiString ReadAll(TBlobField& field) {
  AnsiString bytes;
  if (!field.DataSet()) return bytes;
  const auto stream = field.DataSet()->CreateBlobStream(field, bmRead);
  bytes.resize(static_cast<size_t>(stream->Size()));
  bytes.resize(stream->Read(bytes.data(), bytes.size()));
  return bytes;
}

}  // namespace

bool TBlobField::ReadText(String& into) {
  into.clear();
  if (IsNull()) return false;
  const AnsiString bytes = ReadAll(*this);
  if (DataType() != ftWideMemo)
    into = AnsiToWide(bytes);
  else {
    into.resize(bytes.size() / 2);
    std::memcpy(into.data(), bytes.data(), into.size() * 2);
  }
  return true;
}

Variant TBlobField::Value() {
  if (IsNull()) return Variant::Null();
  if (IsText()) return AsString();
  const AnsiString bytes = ReadAll(*this);
  return Bytes(bytes.begin(), bytes.end());
}

void TBlobField::SetVarValue(const Variant& value) {
  const auto stream = DataSet()->CreateBlobStream(*this, bmWrite);
  if (DataType() == ftWideMemo) {
    const String text = value.ToString();
    stream->WriteExact(text.data(), text.size() * 2);
  } else {
    const Bytes bytes = value.ToBytes();
    stream->WriteExact(bytes.data(), bytes.size());
  }
}

int64_t TBlobField::BlobSize() { return DataSet()->CreateBlobStream(*this, bmRead)->Size(); }

void TBlobField::SaveToStream(TStream& stream) {
  const auto source = DataSet()->CreateBlobStream(*this, bmRead);
  stream.CopyFrom(*source);
}

void TBlobField::LoadFromStream(TStream& stream) {
  const auto target = DataSet()->CreateBlobStream(*this, bmWrite);
  target->CopyFrom(stream);
}

void TBlobField::SaveToFile(const String& name) {
  TFileStream file(name, TFileMode::Create);
  SaveToStream(file);
}

void TBlobField::LoadFromFile(const String& name) {
  TFileStream file(name, TFileMode::Read);
  LoadFromStream(file);
}

// --- Objects

Variant TObjectField::Value() {
  if (IsNull()) return Variant::Null();
  String text = u"(", part;
  for (TField* field : FFields) {
    if (text.size() > 1) text += u", ";
    field->ReadText(part);
    text += part;
  }
  return text + u")";
}

void TObjectField::SetVarValue(const Variant&) {
  DatabaseError(Format(u"Field '%s' holds an object: set its attributes", DisplayName()), DataSet());
}

}  // namespace tervak

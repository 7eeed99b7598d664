#pragma once

#include "tervak/oracle/ora_value.h"
#include "tervak/oratypes/number.h"
#include "tervak/runtime/variant.h"

namespace tervak {

inline int32_t ToInt32(int64_t value) {
  if (value != static_cast<int32_t>(value)) throw ERangeError(Format(u"Value is out of range: %d", value));
  return static_cast<int32_t>(value);
}

// The value of dtNumber fields and parameters: a NUMBER with all its digits, or null. Null reads as "" and 0.
class TOraNumber : public TSharedObject, public TOraValue {
 public:
  TOraNumber() = default;
  explicit TOraNumber(const TOCINumberValue& value) : Value(value) {}

  OCIHandle* OCIHandlePtr() override { return nullptr; }
  bool GetIsNull() override { return Value.Length == 0; }
  void SetNull() override { Value = {}; }
  void CopyFrom(TSharedObject& source) override { Assign(SameKind<TOraNumber>(source)); }
  void Assign(const TOraNumber& source) { Value = source.Value; }
  int Compare(const TOraNumber& other) const {
    return TOCINumber::Compare(Value.Bytes(), other.Value.Bytes());
  }

  String GetAsString() const;  // every digit, no exponent; "~" and "-~" are the infinities
  // Also takes an exponent, and marks between thousands. "" is null; what is no number raises and leaves the
  // value as it was.
  void SetAsString(StringView text);
  // Both without the fraction; ERangeError when they have no room.
  int64_t GetAsLargeInt() const { return TOCINumber::ToInt(Value.Bytes()); }
  void SetAsLargeInt(int64_t value) { Value = TOCINumber::FromInt(value); }
  int32_t GetAsInteger() const { return ToInt32(GetAsLargeInt()); }
  void SetAsInteger(int32_t value) { SetAsLargeInt(value); }
  double GetAsFloat() const { return TOCINumber::ToReal(Value.Bytes()); }
  void SetAsFloat(double value) { Value = TOCINumber::FromReal(value); }
  TBcd GetAsBCD() const { return TOCINumber::ToBCD(Value.Bytes()); }
  void SetAsBCD(const TBcd& value) { Value = TOCINumber::FromBCD(value); }

  TOCINumberValue Value;  // binds and defines work on it directly, as external type 6
};

// The texts of TOraNumber for a value that has no object. None is read with marks between thousands, where a
// comma for the decimal point would be lost.
String OraNumberToStr(std::span<const uint8_t> number);
TOCINumberValue StrToOraNumber(StringView text);
Variant OraNumberToDecimal(std::span<const uint8_t> number);  // a TBcd; its text when that has too few digits
Variant OraNumberToVariant(std::span<const uint8_t> number);  // a double; its text when that has more digits

}  // namespace tervak

#pragma once

#include "oratypes/number.h"
#include "runtime/object.h"

namespace tervak {

// The value of dtNumber fields and parameters: a NUMBER with all its digits, or null. Null reads as "" and 0.
class TOraNumber : public TSharedObject {
 public:
  TOraNumber() = default;
  explicit TOraNumber(const TOCINumberValue& value) : Value(value) {}

  bool GetIsNull() const { return Value.Length == 0; }
  void SetNull() { Value = {}; }
  void Assign(const TOraNumber& source) { Value = source.Value; }
  int Compare(const TOraNumber& other) const {
    return TOCINumber::Compare(Value.Bytes(), other.Value.Bytes());
  }

  String GetAsString() const;  // every digit, no exponent; "~" and "-~" are the infinities
  // Also takes an exponent. "" is null; what is no number raises and leaves the value as it was.
  void SetAsString(StringView text);
  int64_t GetAsLargeInt() const { return TOCINumber::ToInt(Value.Bytes()); }
  void SetAsLargeInt(int64_t value) { Value = TOCINumber::FromInt(value); }
  int32_t GetAsInteger() const { return static_cast<int32_t>(GetAsLargeInt()); }  // the low 32 bits
  void SetAsInteger(int32_t value) { SetAsLargeInt(value); }
  double GetAsFloat() const { return TOCINumber::ToReal(Value.Bytes()); }
  void SetAsFloat(double value) { Value = TOCINumber::FromReal(value); }
  TBcd GetAsBCD() const { return TOCINumber::ToBCD(Value.Bytes()); }
  void SetAsBCD(const TBcd& value) { Value = TOCINumber::FromBCD(value); }

  TOCINumberValue Value;  // binds and defines work on it directly, as external type 6
};

// The texts of TOraNumber for a value that has no object.
String OraNumberToStr(std::span<const uint8_t> number);
TOCINumberValue StrToOraNumber(StringView text);

}  // namespace tervak

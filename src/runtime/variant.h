// A value that carries its kind. The codes are part of the contract: callers order and test by them.
// Not for work per row and field: read those through typed accessors.
#pragma once

#include <variant>

#include "tervak/runtime/datetime.h"
#include "tervak/runtime/numbers.h"
#include "tervak/runtime/object.h"

namespace tervak {

enum TVarType : uint16_t {
  varEmpty = 0,
  varNull = 1,
  varSmallint = 2,
  varInteger = 3,
  varSingle = 4,
  varDouble = 5,
  varCurrency = 6,
  varDate = 7,
  varOleStr = 8,
  varBoolean = 11,
  varVariant = 12,
  varShortInt = 16,
  varByte = 17,
  varWord = 18,
  varLongWord = 19,
  varInt64 = 20,
  varUInt64 = 21,
  varString = 0x100,   // 8-bit text
  varUString = 0x102,  // UTF-16 text
  varFMTBcd = 0x110,
  varSQLTimeStamp = 0x111,
  varSQLTimeStampOffset = 0x112,
  varArray = 0x2000,   // flag
  varObject = 0x4000,  // a counted object
  varByteArray = 0x2011,
  varVariantArray = 0x200C,
  varVariantArrayRef = 0x600C  // a pointer to the caller's array of Variants
};

class Variant {
 public:
  using Array = std::vector<Variant>;

  Variant() = default;
  Variant(bool v) : FType(varBoolean), FValue(int64_t{v}) {}
  Variant(int8_t v) : FType(varShortInt), FValue(int64_t{v}) {}
  Variant(uint8_t v) : FType(varByte), FValue(int64_t{v}) {}
  Variant(int16_t v) : FType(varSmallint), FValue(int64_t{v}) {}
  Variant(uint16_t v) : FType(varWord), FValue(int64_t{v}) {}
  Variant(int32_t v) : FType(varInteger), FValue(int64_t{v}) {}
  Variant(uint32_t v) : FType(varLongWord), FValue(int64_t{v}) {}
  Variant(long v) : FType(varInt64), FValue(int64_t{v}) {}
  Variant(unsigned long v) : FType(varUInt64), FValue(static_cast<int64_t>(v)) {}
  Variant(long long v) : FType(varInt64), FValue(int64_t{v}) {}
  Variant(unsigned long long v) : FType(varUInt64), FValue(static_cast<int64_t>(v)) {}
  Variant(float v) : FType(varSingle), FValue(double{v}) {}
  Variant(double v) : FType(varDouble), FValue(v) {}
  Variant(Currency v) : FType(varCurrency), FValue(v.Scaled) {}
  Variant(String v) : FType(varUString), FValue(std::move(v)) {}
  Variant(const char16_t* v) : Variant(String(v)) {}
  Variant(AnsiString v) : FType(varString), FValue(std::move(v)) {}
  Variant(const TBcd& v) : FType(varFMTBcd), FValue(v) {}
  Variant(const TSQLTimeStamp& v) : FType(varSQLTimeStamp), FValue(v) {}
  Variant(const TSQLTimeStampOffset& v) : FType(varSQLTimeStampOffset), FValue(v) {}
  Variant(Bytes v) : FType(varByteArray), FValue(std::move(v)) {}
  Variant(Array v) : FType(varVariantArray), FValue(std::move(v)) {}
  template <class T>
  Variant(Ref<T> v) : FType(varObject), FValue(Ref<TSharedObject>(std::move(v))) {}
  // A letter must not become its number.
  Variant(char) = delete;
  Variant(wchar_t) = delete;
  Variant(char8_t) = delete;
  Variant(char16_t) = delete;
  Variant(char32_t) = delete;
  Variant(const void*) = delete;  // a stray pointer must not become a Boolean
  static Variant Null();
  static Variant Date(TDateTime value);
  static Variant ArrayRef(Array* array);  // the array stays the caller's

  TVarType Type() const { return FType; }
  bool IsEmpty() const { return FType == varEmpty; }
  bool IsNull() const { return FType == varNull; }
  bool IsClear() const { return FType <= varNull; }  // empty or null
  bool IsStr() const { return FType == varOleStr || FType == varString || FType == varUString; }
  bool IsArray() const { return FType & varArray; }
  bool IsObject() const { return FType == varObject; }
  bool IsOrdinal() const;  // integers and Boolean
  bool IsNumeric() const;  // ordinals, reals, currency and decimals
  bool IsFloat() const { return FType == varSingle || FType == varDouble; }
  void Clear() { *this = Variant(); }
  // Assign a copy that uses the room of the present text or bytes. Copying a whole Variant does so, too.
  void Store(const String& v) { FValue = v, FType = varUString; }
  void Store(AnsiView v) {  // no part of the present text
    if (auto* text = std::get_if<AnsiString>(&FValue))
      text->clear(), text->append(v);
    else
      FValue = AnsiString(v);
    FType = varString;
  }
  void Store(const Bytes& v) { FValue = v, FType = varByteArray; }

  // Conversions. Empty gives 0 or "". Null raises EVariantError, except to text (""). Reals round half to
  // even; text is parsed; what does not fit raises.
  int32_t ToInt32() const;
  int64_t ToInt64() const;
  uint64_t ToUInt64() const;
  double ToDouble() const;
  Currency ToCurrency() const;
  TDateTime ToDate() const;
  bool ToBoolean() const;
  String ToString() const;
  AnsiString ToAnsi() const;
  size_t AnsiSize() const;  // bytes of ToAnsi()
  TBcd ToBcd() const;
  TSQLTimeStamp ToSQLTimeStamp() const;
  TSQLTimeStampOffset ToSQLTimeStampOffset() const;
  Bytes ToBytes() const;  // a byte array; text gives its 8-bit form
  Variant ChangeType(TVarType type) const;

  const String* WideText() const { return std::get_if<String>(&FValue); }          // null: of another kind
  const AnsiString* AnsiText() const { return std::get_if<AnsiString>(&FValue); }  // null: of another kind

  // The content itself; a wrong kind raises.
  TSharedObject* Object() const;
  template <class T>
  T* ObjectAs() const {
    return dynamic_cast<T*>(Object());
  }
  const Bytes& ByteArray() const;
  Bytes& ByteArray();
  const Array& Items() const;  // follows an array reference
  Array& Items();

  // Null equals only Null; numbers compare across kinds; text with a number converts the text.
  bool operator==(const Variant& other) const;
  int Compare(const Variant& other) const;  // -1, 0, 1; raises when the kinds cannot be ordered

 private:
  TVarType FType = varEmpty;
  std::variant<std::monostate, int64_t, double, String, AnsiString, TBcd, TSQLTimeStamp, TSQLTimeStampOffset,
               Bytes, Array, Ref<TSharedObject>, Array*>
      FValue;
};

}  // namespace tervak

// The fields of a dataset: each reads and writes its column in the record that the dataset stands on.
//
// For work per row take the field once, then ReadText, AsInteger, AsLargeInt, AsFloat and IsNull: they
// allocate nothing (ReadText, once `into` has the room).
//
// Between a field and its dataset a value has this form (GetFieldData, SetFieldData):
//   ftString, ftFixedChar, ftGuid  8-bit text and a NUL; length in bytes
//   ftWideString, ftFixedWideChar  UTF-16 text and a NUL; length in units
//   ftBytes, ftVarBytes            length in 2 bytes, only for ftVarBytes; the bytes
//   whole numbers                  their own width; 2 bytes are copied for 1-byte types
//   ftFloat, ftCurrency, ftExtended, ftSingle    double; float. Also TLongNumber, when a value is set;
//                                  its length beside a double that is read: see GetLongNumber
//   ftBCD, ftFMTBcd                Currency; TBcd
//   ftDate, ftTime, ftDateTime     int32 day (1 = 0001-01-01); int32 ms of the day; double ms since that day
//   ftTimeStamp, ftTimeStampTZ     TSQLTimeStamp; TSQLTimeStampOffset
//   ftBoolean                      int16, not 0 = True
//   ftVariant                      Variant
//   blobs and objects              a pointer; values only through CreateBlobStream
#pragma once

#include <span>
#include <unordered_map>

#include "tervak/runtime/component.h"
#include "tervak/runtime/field_types.h"
#include "tervak/runtime/handler.h"
#include "tervak/runtime/streams.h"
#include "tervak/runtime/variant.h"

namespace tervak {

class TDataSet;
class TFieldDef;
class TFields;

class TField : public TPersistent {
 public:
  explicit TField(TFieldType type) : FDataType(type) {}

  TDataSet* DataSet() const { return FDataSet; }
  TField* ParentField() const { return FParent; }  // the object field that this is an attribute of
  const String& FieldName() const { return FFieldName; }
  void SetFieldName(String name);
  String FullName() const;                  // with the names of the parents
  String DisplayName() const;               // for messages
  int FieldNo() const { return FFieldNo; }  // the column, from 1; 0 or less for calculated and lookup fields
  int Index() const;
  TFieldType DataType() const { return FDataType; }
  int Size() const { return FSize; }  // characters, bytes, or the scale of decimals
  virtual void SetSize(int size) { FSize = size; }
  virtual bool IsBlob() const { return false; }
  virtual bool IsText() const { return false; }
  virtual TFields* ChildFields() { return nullptr; }

  // --- The value in the dataset's current record
  virtual bool IsNull();
  void Clear() { SetData(nullptr, 0); }
  virtual bool ReadText(String& into);  // false for a null, which gives an empty text
  int32_t AsInteger();                  // a null gives 0, False and empty values, here and below
  virtual int64_t AsLargeInt();
  virtual double AsFloat();

  virtual Variant Value() = 0;
  void SetValue(const Variant& value);  // empty and null clear the field
  String AsString();
  Currency AsCurrency();
  TBcd AsBCD();
  bool AsBoolean();
  TDateTime AsDateTime();
  TSQLTimeStamp AsSQLTimeStamp();
  Bytes AsBytes();
  void SetAsString(const String& text) {
    SetValue(text);
  }  // an empty text is none for other than text fields
  virtual void Assign(const TPersistent& source) override;  // a field's value

  Variant OldValue();  // before the edit, or before cached changes
  Variant NewValue();
  void SetNewValue(const Variant& value);

  bool CanModify() const;

  // --- Settings
  TFieldKind FieldKind = fkData;
  bool ReadOnly = false;
  bool Required = false;
  bool Visible = true;
  uint8_t ProviderFlags = pfInUpdate | pfInWhere;
  TAutoGenerateValue AutoGenerateValue = arNone;
  String Origin;             // the column's name in its table
  String DefaultExpression;  // for new records
  String CustomConstraint, ConstraintErrorMessage;
  // A lookup field shows LookupResultField of the record of LookupDataSet whose LookupKeyFields equal
  // KeyFields.
  TDataSet* LookupDataSet = nullptr;
  String KeyFields, LookupKeyFields, LookupResultField;

  THandler<void(TField&)> OnValidate;  // raises to refuse the new value
  THandler<void(TField&)> OnChange;

  void Validate() {
    if (OnValidate) OnValidate(*this);
  }

 protected:
  void SetDataType(TFieldType type) { FDataType = type; }
  virtual void SetVarValue(const Variant& value) = 0;  // neither empty nor null

  bool GetData(void* buffer, uint16_t& length);
  bool GetData(void* buffer) {
    uint16_t length;
    return GetData(buffer, length);
  }
  void SetData(const void* buffer, uint16_t length);
  [[noreturn]] void RaiseTooLong() const;
  // Room for a value of this field, terminator and length included; kept from call to call.
  uint8_t* Scratch();
  virtual void Bind(const TFieldDef*) {}  // takes what only the column knows

 private:
  friend class TDataSet;
  friend class TFields;

  TDataSet* FDataSet = nullptr;
  TField* FParent = nullptr;
  TFields* FList = nullptr;
  String FFieldName;
  TFieldType FDataType;
  int FFieldNo = 0;
  int FSize = 0;
  size_t FDataSize = 0;
  std::vector<uint64_t> FScratch;
};

using TFieldClass = ClassRef<TField>;
TFieldClass DefaultFieldClass(TFieldType type);  // null when the type has none
const char* FieldTypeName(TFieldType type);      // "String", "Smallint"

// Holds its fields.
class TFields {
 public:
  explicit TFields(TDataSet* dataSet, TField* parent = nullptr) : FDataSet(dataSet), FParent(parent) {}
  TFields(const TFields&) = delete;
  TFields& operator=(const TFields&) = delete;

  size_t Count() const { return FItems.size(); }
  TField* operator[](size_t index) const { return FItems[index].get(); }
  TField* Add(Own<TField> field);
  void Remove(TField* field);
  void Clear();
  std::vector<Own<TField>> Release();  // all of them, for the caller to hold

  // Ignore case; a field's own name goes before the full name of an attribute. One look-up in a hash table.
  TField* FindField(StringView name) const;
  TField& FieldByName(StringView name) const;         // raises "Field '%s' not found"
  TField* FieldByNumber(int fieldNo) const;           // attributes included
  std::vector<TField*> List(StringView names) const;  // of names separated by ";"

  class Iterator {
   public:
    explicit Iterator(const Own<TField>* at) : FAt(at) {}
    TField* operator*() const { return FAt->get(); }
    Iterator& operator++() { return ++FAt, *this; }
    bool operator!=(const Iterator& other) const { return FAt != other.FAt; }

   private:
    const Own<TField>* FAt;
  };
  Iterator begin() const { return Iterator(FItems.data()); }
  Iterator end() const { return Iterator(FItems.data() + FItems.size()); }

 private:
  friend class TField;
  struct Hash {
    using is_transparent = void;
    size_t operator()(StringView text) const { return HashText(text); }
  };
  struct Equal {
    using is_transparent = void;
    bool operator()(StringView a, StringView b) const { return AnsiSameText(a, b); }
  };
  void NamesChanged();
  void AddNames(const TFields& fields) const;
  void Attach(TField& field);

  TDataSet* FDataSet;
  TField* FParent;
  std::vector<Own<TField>> FItems;
  mutable std::unordered_map<String, TField*, Hash, Equal> FNames;  // empty = to be built
};

// --- Text

class TTextField : public TField {
 public:
  bool IsText() const override { return true; }
  bool ReadText(String& into) override;
  Variant Value() override;
  bool FixedChar = false;

 protected:
  using TField::TField;
  void SetVarValue(const Variant& value) override;
  void Bind(const TFieldDef* def) override;

 private:
  bool FWide = false;  // the column holds UTF-16 text, whatever the field's own type
};

class TStringField : public TTextField {
 public:
  explicit TStringField(TFieldType type = ftString) : TTextField(type) {}
};

class TGuidField : public TStringField {
 public:
  TGuidField() : TStringField(ftGuid) {}
};

class TWideStringField : public TTextField {
 public:
  explicit TWideStringField(TFieldType type = ftWideString) : TTextField(type) {}
};

// --- Numbers

class TNumericField : public TField {
 public:
  using TField::TField;
};

// Every whole number. A field that the user made may be of another width than its column; the column's counts.
class TIntegralField : public TNumericField {
 public:
  bool ReadText(String& into) override;
  int64_t AsLargeInt() override;
  double AsFloat() override;
  Variant Value() override;
  int64_t MinValue = 0, MaxValue = 0;  // both 0: what the column holds

 protected:
  explicit TIntegralField(TFieldType type) : TNumericField(type), FColumnType(type) {}
  void SetVarValue(const Variant& value) override;
  void Bind(const TFieldDef* def) override;

 private:
  template <class Visit>
  bool Read(Visit visit);
  template <class Visit>
  void InColumnType(Visit visit) const;

  TFieldType FColumnType;
  bool FUnsigned = false;  // an ftLargeint without negative numbers
};

template <TFieldType Type>
class TIntegerFieldOf : public TIntegralField {
 public:
  TIntegerFieldOf() : TIntegralField(Type) {}
};
using TShortintField = TIntegerFieldOf<ftShortint>;
using TByteField = TIntegerFieldOf<ftByte>;
using TSmallintField = TIntegerFieldOf<ftSmallint>;
using TWordField = TIntegerFieldOf<ftWord>;
using TIntegerField = TIntegerFieldOf<ftInteger>;
using TAutoIncField = TIntegerFieldOf<ftAutoInc>;
using TLongWordField = TIntegerFieldOf<ftLongWord>;
using TLargeintField = TIntegerFieldOf<ftLargeint>;

// A new value with the decimal that it was made from, for stores that keep the digits a double has no room for.
struct TLongNumber {
  double Value;
  const Variant* Decimal;
};

// Every binary floating-point number. Where the store knows more digits than a double has, Value, the text and
// the whole number have them all; AsFloat rounds.
class TRealField : public TNumericField {
 public:
  using TNumericField::TNumericField;
  double MinValue = 0, MaxValue = 0;  // both 0: no range
  int Precision = 15;                 // digits of the text; fewer of them shorten long numbers, too
};

template <class T, TFieldType Type>
class TRealFieldOf : public TRealField {
 public:
  TRealFieldOf() : TRealField(Type) {
    if (sizeof(T) == 4) Precision = 7;
  }
  bool ReadText(String& into) override;
  int64_t AsLargeInt() override;
  double AsFloat() override;
  Variant Value() override;

 protected:
  void SetVarValue(const Variant& value) override;
};
using TSingleField = TRealFieldOf<float, ftSingle>;
using TFloatField = TRealFieldOf<double, ftFloat>;
using TCurrencyField = TRealFieldOf<double, ftCurrency>;
using TExtendedField = TRealFieldOf<double, ftExtended>;

// Whose values travel as a T, which Convert makes from a Variant.
template <class Base, class T, T (Variant::*Convert)() const>
class TPlainField : public Base {
 public:
  using Base::Base;
  Variant Value() override {
    T value;
    return this->GetData(&value) ? Variant(value) : Variant::Null();
  }

 protected:
  void SetVarValue(const Variant& value) override {
    const T converted = (value.*Convert)();
    this->SetData(&converted, sizeof(T));
  }
};

class TDecimalField : public TNumericField {
 public:
  using TNumericField::TNumericField;
  int Precision = 0;

 protected:
  void Bind(const TFieldDef* def) override;
};

class TBCDField : public TPlainField<TDecimalField, Currency, &Variant::ToCurrency> {  // four decimals
 public:
  TBCDField() : TPlainField(ftBCD) {}
  bool ReadText(String& into) override;
};

class TFMTBCDField : public TPlainField<TDecimalField, TBcd, &Variant::ToBcd> {
 public:
  TFMTBCDField() : TPlainField(ftFMTBcd) {}
  bool ReadText(String& into) override;
};

class TBooleanField : public TField {
 public:
  TBooleanField() : TField(ftBoolean) {}
  Variant Value() override;

 protected:
  void SetVarValue(const Variant& value) override;
};

// --- Dates and times

class TDateTimeField : public TField {  // also dates and times of day, each in its own form
 public:
  explicit TDateTimeField(TFieldType type = ftDateTime) : TField(type) {}
  bool ReadText(String& into) override;
  Variant Value() override;
  double AsFloat() override;

 protected:
  void SetVarValue(const Variant& value) override;
  bool Read(TDateTime& value);
};
class TDateField : public TDateTimeField {
 public:
  TDateField() : TDateTimeField(ftDate) {}
};
class TTimeField : public TDateTimeField {
 public:
  TTimeField() : TDateTimeField(ftTime) {}
};

class TSQLTimeStampField : public TPlainField<TField, TSQLTimeStamp, &Variant::ToSQLTimeStamp> {
 public:
  TSQLTimeStampField() : TPlainField(ftTimeStamp) {}
  bool ReadText(String& into) override;
};

class TSQLTimeStampOffsetField
    : public TPlainField<TField, TSQLTimeStampOffset, &Variant::ToSQLTimeStampOffset> {
 public:
  explicit TSQLTimeStampOffsetField(TFieldType type = ftTimeStampTZ) : TPlainField(type) {}
  bool ReadText(String& into) override;
};

// --- Bytes and large values

class TBytesField : public TField {
 public:
  explicit TBytesField(TFieldType type = ftBytes) : TField(type) {}
  bool ReadText(String& into) override;  // hexadecimal; a text that is set is read the same way
  Variant Value() override;

 protected:
  void SetVarValue(const Variant& value) override;
  void Bind(const TFieldDef* def) override;

 private:
  bool Read(std::span<const uint8_t>& bytes);  // valid until the next value is read
  Bytes FromText(const String& text) const;
  bool FPrefixed = false;  // the column's values begin with their length
};
class TVarBytesField : public TBytesField {
 public:
  TVarBytesField() : TBytesField(ftVarBytes) {}
};

class TBlobField : public TField {
 public:
  explicit TBlobField(TFieldType type = ftBlob) : TField(type) {}
  bool IsBlob() const override { return true; }
  bool IsText() const override;  // a memo of any kind
  bool ReadText(String& into) override;
  Variant Value() override;
  int64_t BlobSize();
  void SaveToStream(TStream& stream);  // piece by piece
  void LoadFromStream(TStream& stream);
  void SaveToFile(const String& name);
  void LoadFromFile(const String& name);
  bool Modified = false;  // in the present edit

 protected:
  void SetVarValue(const Variant& value) override;
};
class TMemoField : public TBlobField {
 public:
  explicit TMemoField(TFieldType type = ftMemo) : TBlobField(type) {}
};
class TWideMemoField : public TBlobField {
 public:
  TWideMemoField() : TBlobField(ftWideMemo) {}
};
class TGraphicField : public TBlobField {
 public:
  TGraphicField() : TBlobField(ftGraphic) {}
};

// --- The rest

class TVariantField : public TField {
 public:
  TVariantField() : TField(ftVariant) {}
  Variant Value() override;

 protected:
  void SetVarValue(const Variant& value) override;
};

// A column with an object, a collection or a reference. Its own value is "(a, b)", the attributes' texts.
class TObjectField : public TField {
 public:
  explicit TObjectField(TFieldType type) : TField(type), FFields(nullptr, this) {}
  TFields* ChildFields() override { return &FFields; }
  TFields& Fields() { return FFields; }
  Variant Value() override;
  String ObjectType;  // the type's name in the database

 protected:
  void SetVarValue(const Variant& value) override;  // raises

 private:
  TFields FFields;
};
template <TFieldType Type>
class TObjectFieldOf : public TObjectField {
 public:
  TObjectFieldOf() : TObjectField(Type) {}
};
using TADTField = TObjectFieldOf<ftADT>;
using TArrayField = TObjectFieldOf<ftArray>;
using TReferenceField = TObjectFieldOf<ftReference>;
using TDataSetField = TObjectFieldOf<ftDataSet>;

}  // namespace tervak

// The parameters of a statement, as an application sets and reads them.
//
// A parameter holds one value, or an array of them for a batch (every parameter as many as it has rows).
// Large values, cursors and a provider's objects are counted objects: the value object of the parameter or of
// the element. A value given to a parameter without a type gives it one.
#pragma once

#include "components/da_types.h"
#include "runtime/fields.h"

namespace tervak {

class TDAParamValue;

class TDAParam : public TCollectionItem {
 public:
  explicit TDAParam(TCollection* collection);

  // --- Description
  String Name;
  TParamType ParamType = ptUnknown;
  bool Bound = true;  // False: the statement runs without a value of its own for it
  int Size = 0;       // of texts and bytes; 0 = by the value, or the most there is
  int Precision = 0, NumericScale = 0;
  bool National = false;  // text in the national character set
  TParamDesc::TEncryptor Encryptor;
  TFieldType DataType() const { return FDataType; }
  virtual void SetDataType(TFieldType value);
  TDataTypeCode SubDataType = 0;  // a provider's refinement; 0 whenever the data type changes

  // --- One value. Getters of a null give "", 0 and False; of an array they raise. Setters end an array.
  Variant Value() const;  // an array as an array of Variants
  void SetValue(const Variant& value);
  virtual bool IsNull() const;
  virtual void Clear();  // null; the type stays

  String AsString() const;
  AnsiString AsAnsiString() const;
  int32_t AsInteger() const;
  int64_t AsLargeInt() const;
  double AsFloat() const;
  bool AsBoolean() const;
  Currency AsCurrency() const;
  TBcd AsFMTBCD() const;
  TDateTime AsDateTime() const;
  TSQLTimeStamp AsSQLTimeStamp() const;
  TSQLTimeStampOffset AsSQLTimeStampOffset() const;
  Bytes AsBytes() const;

  void SetAsString(const String& value);
  void SetAsAnsiString(const AnsiString& value);
  void SetAsWideString(const String& value);
  void SetAsSmallInt(int32_t value);
  void SetAsInteger(int32_t value);
  void SetAsWord(int32_t value);
  void SetAsShortInt(int32_t value);
  void SetAsByte(int32_t value);
  void SetAsLongWord(uint32_t value);
  void SetAsLargeInt(int64_t value);
  void SetAsFloat(double value);
  void SetAsSingle(double value);
  void SetAsBoolean(bool value);
  void SetAsCurrency(Currency value);
  void SetAsBCD(Currency value);
  void SetAsFMTBCD(const TBcd& value);
  void SetAsDate(TDateTime value);
  void SetAsTime(TDateTime value);
  void SetAsDateTime(TDateTime value);
  void SetAsSQLTimeStamp(const TSQLTimeStamp& value);
  void SetAsSQLTimeStampOffset(const TSQLTimeStampOffset& value);
  void SetAsBytes(const Bytes& value);
  void SetAsBlob(const Bytes& value);   // the type becomes ftBlob
  void SetAsMemo(const String& value);  // the type becomes ftMemo
  void LoadFromStream(TStream& stream, TFieldType blobType);
  void LoadFromFile(const String& fileName, TFieldType blobType);
  void AssignFieldValue(const TField& field, const Variant& value);  // with the field's type
  void AssignField(TField& field);                                   // with its name and value, too

  // --- Value objects
  virtual bool IsBlobDataType(TFieldType type) const;
  virtual bool IsObjectDataType(TFieldType type) const { return IsBlobDataType(type); }
  bool IsBlob() const { return IsBlobDataType(FDataType); }
  bool IsObject() const { return IsObjectDataType(FDataType); }
  TSharedObject* GetParamObject();  // makes it for an object type; else null
  void SetParamObject(TSharedObject* object);
  virtual TBlob* AsBlobObject();  // a parameter without a type becomes ftBlob; null when it is no blob
  void SetAsBlobObject(TBlob* blob);
  TBlob* AsMemoObject();
  void SetAsMemoObject(TBlob* blob);  // ftWideMemo when the blob is UTF-16
  virtual Ref<TSharedObject> CreateParamObject();
  // The object that the provider binds in place of the value object.
  virtual TSharedObject* GetNativeParamObject(TSharedObject* object) { return object; }

  // --- An array of values
  int ArraySize() const { return FArraySize; }
  void SetArraySize(int value);  // the first value stays
  TDAParamValue Values(int index);
  Variant::Array& ValueArray() { return FValues; }  // what a batch binds; ArraySize() > 1

  void Assign(const TPersistent& source) override;

 protected:
  void AssignTo(TPersistent& target) const override;  // also to a TField
  virtual bool IsUnicodeBlobType() const { return FDataType == ftWideMemo; }
  void BeforeDestruction() noexcept override;

 private:
  friend class TDAParamValue;
  void CheckArrayType(TFieldType type) const;
  void CheckSingle() const;
  template <class T>
  void SetTyped(TFieldType type, const T& value);

  TFieldType FDataType = ftUnknown;
  int FArraySize = 1;
  Variant FValue;          // of a single value, unless an object has it
  Variant::Array FValues;  // ArraySize() > 1; objects as counted Variants
  Ref<TSharedObject> FParamObject;
};

// One value of a parameter; of a single value, that one. Valid as long as the parameter.
class TDAParamValue {
 public:
  TDAParamValue(TDAParam& param, int index) : FParam(param), FIndex(index) {}

  Variant Value() const;
  void SetValue(const Variant& value);
  bool IsNull() const;
  void Clear();

  String AsString() const;
  AnsiString AsAnsiString() const;
  int32_t AsInteger() const;
  int64_t AsLargeInt() const;
  double AsFloat() const;
  bool AsBoolean() const;
  Currency AsCurrency() const;
  TBcd AsFMTBCD() const;
  TDateTime AsDateTime() const;
  TSQLTimeStamp AsSQLTimeStamp() const;
  TSQLTimeStampOffset AsSQLTimeStampOffset() const;
  Bytes AsBytes() const;

  // The elements of an array have one type: one that does not fit it raises.
  void SetAsString(const String& value);
  void SetAsAnsiString(const AnsiString& value);
  void SetAsWideString(const String& value);
  void SetAsSmallInt(int32_t value);
  void SetAsInteger(int32_t value);
  void SetAsWord(int32_t value);
  void SetAsShortInt(int32_t value);
  void SetAsByte(int32_t value);
  void SetAsLongWord(uint32_t value);
  void SetAsLargeInt(int64_t value);
  void SetAsFloat(double value);
  void SetAsSingle(double value);
  void SetAsBoolean(bool value);
  void SetAsCurrency(Currency value);
  void SetAsBCD(Currency value);
  void SetAsFMTBCD(const TBcd& value);
  void SetAsDate(TDateTime value);
  void SetAsTime(TDateTime value);
  void SetAsDateTime(TDateTime value);
  void SetAsSQLTimeStamp(const TSQLTimeStamp& value);
  void SetAsSQLTimeStampOffset(const TSQLTimeStampOffset& value);
  void SetAsBytes(const Bytes& value);
  void SetAsBlob(const Bytes& value);
  void SetAsMemo(const String& value);

  TSharedObject* GetObject() const;  // null when there is none
  TSharedObject* GetOrCreateObject();
  void SetObject(TSharedObject* object);

 private:
  TDAParam& FParam;
  int FIndex;
};

// How the parameters of a statement find the provider's descriptions at the next execution.
enum TParamBinding : uint8_t {
  pbByPosition,
  pbByName,
  pbByPositionUntilChanged  // by name once the list changes
};

class TDAParams : public TCollection {
 public:
  explicit TDAParams(TCustomDASQL* owner = nullptr);

  TDAParam& GetItem(int index) const { return static_cast<TDAParam&>(*Item(index)); }
  TDAParam& operator[](int index) const { return GetItem(index); }
  virtual TDAParam* FindParam(StringView name) const;  // in any case; null when absent
  TDAParam& ParamByName(StringView name) const;        // raises "Parameter '%s' not found"
  TDAParam& CreateParam(TFieldType dataType, const String& name, TParamType paramType);
  void AssignValues(const TDAParams& source);  // by name; names without a parameter here are left out

  TCustomDASQL* Owner() const { return FOwner; }
  int GetArraySize() const { return Count() ? GetItem(0).ArraySize() : 1; }
  void DisconnectParamObjects();  // they give up what they hold on the server
  TParamBinding Binding = pbByPosition;

 protected:
  TDAParams(TCustomDASQL* owner, Maker maker) : TCollection(std::move(maker)), FOwner(owner) {}
  void Update(TCollectionItem* item) override;

 private:
  TCustomDASQL* FOwner;
};

}  // namespace tervak

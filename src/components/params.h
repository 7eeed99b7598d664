// The parameters of a statement, as an application sets and reads them.
//
// A parameter holds one value, or an array of them for a batch (every parameter as many as it has rows).
// Large values, cursors and a provider's objects are counted objects: the value object of the parameter or of
// the element. A value given to a parameter without a type gives it one; a REF CURSOR that comes back needs
// SetDataType(ftCursor) and ParamType = ptOutput.
#pragma once

#include <concepts>

#include "tervak/components/da_types.h"
#include "tervak/runtime/fields.h"
#include "tervak/runtime/strings.h"

namespace tervak {

class TDAParamValue;

// The accessors that a parameter and an element of its array have in common.
//
// Getters of a null give "", 0 and False. Setters give the parameter the type of the accessor; the elements
// of an array keep theirs, and a value that does not fit it raises.
template <class Self>
class TTypedValue {
 public:
  String AsString() const;
  AnsiString AsAnsiString() const;
  int32_t AsInteger() const { return Get(&Variant::ToInt32); }
  int64_t AsLargeInt() const { return Get(&Variant::ToInt64); }
  double AsFloat() const { return Get(&Variant::ToDouble); }
  bool AsBoolean() const { return Get(&Variant::ToBoolean); }
  Currency AsCurrency() const { return Get(&Variant::ToCurrency); }
  TBcd AsFMTBCD() const { return Get(&Variant::ToBcd); }
  TDateTime AsDateTime() const { return Get(&Variant::ToDate); }
  TSQLTimeStamp AsSQLTimeStamp() const { return Get(&Variant::ToSQLTimeStamp); }
  TSQLTimeStampOffset AsSQLTimeStampOffset() const { return Get(&Variant::ToSQLTimeStampOffset); }
  Bytes AsBytes() const;

  void SetAsString(const String& value) { This().WriteText(value, false); }
  void SetAsWideString(const String& value) { This().WriteText(value, true); }
  void SetAsAnsiString(AnsiView value) { This().WriteAnsi(value); }
  void SetAsSmallInt(int32_t value) { This().Write(ftSmallint, value); }
  void SetAsInteger(int32_t value) { This().Write(ftInteger, value); }
  template <std::integral T>
  requires(sizeof(T) > sizeof(int32_t)) void SetAsInteger(T) = delete;  // it would be cut: SetAsLargeInt
  void SetAsWord(int32_t value) { This().Write(ftWord, value); }
  void SetAsShortInt(int32_t value) { This().Write(ftShortint, value); }
  void SetAsByte(int32_t value) { This().Write(ftByte, value); }
  void SetAsLongWord(uint32_t value) { This().Write(ftLongWord, value); }
  void SetAsLargeInt(int64_t value) { This().Write(ftLargeint, value); }
  void SetAsFloat(double value) { This().Write(ftFloat, value); }
  void SetAsSingle(double value) { This().Write(ftSingle, value); }
  void SetAsBoolean(bool value) { This().Write(ftBoolean, value); }
  void SetAsCurrency(Currency value) { This().Write(ftCurrency, value); }
  void SetAsBCD(Currency value) { This().Write(ftBCD, value); }
  void SetAsFMTBCD(const TBcd& value) { This().Write(ftFMTBcd, value); }
  void SetAsDate(TDateTime value) { This().Write(ftDate, Variant::Date(value)); }
  void SetAsTime(TDateTime value) { This().Write(ftTime, Variant::Date(value)); }
  void SetAsDateTime(TDateTime value) { This().Write(ftDateTime, Variant::Date(value)); }
  void SetAsSQLTimeStamp(const TSQLTimeStamp& value) { This().Write(ftTimeStamp, value); }
  void SetAsSQLTimeStampOffset(const TSQLTimeStampOffset& value) { This().Write(ftTimeStampTZ, value); }
  void SetAsBytes(const Bytes& value) { This().WriteBytes(value); }
  void SetAsBlob(const Bytes& value) { This().BlobToWrite(ftBlob).SetAsBytes(value); }
  void SetAsMemo(const String& value) { This().BlobToWrite(ftMemo).SetAsWideString(value); }

 protected:
  // The value; of a blob its text, put into `buffer`.
  const Variant& Read(Variant& buffer) const;

 private:
  Self& This() { return static_cast<Self&>(*this); }
  const Self& This() const { return static_cast<const Self&>(*this); }
  template <class T>
  T Get(T (Variant::*convert)() const) const {
    Variant buffer;
    const Variant& value = Read(buffer);
    return value.IsClear() ? T() : (value.*convert)();
  }
};

class TDAParam : public TCollectionItem, public TTypedValue<TDAParam> {
 public:
  explicit TDAParam(TCollection* collection) : TCollectionItem(collection) {}

  // --- Description
  String Name;
  TParamType ParamType = ptUnknown;
  bool Bound = true;  // False: the statement runs without a value of its own for it
  int Size = 0;       // of texts and bytes; 0 = by the value, or the most there is
  int Precision = 0, NumericScale = 0;
  bool National = false;  // text in the national character set
  TParamDesc::TEncryptor Encryptor;
  TFieldType DataType() const { return FDataType; }
  void SetDataType(TFieldType value);  // a single value stays
  bool IsWholeByValue() const;    // only a value has made it a whole number; the next may have a fraction
  TDataTypeCode SubDataType = 0;  // a provider's refinement; 0 whenever the data type changes

  // --- One value. Getters of an array raise; setters end it.
  Variant Value() const;  // an array as an array of Variants
  void SetValue(const Variant& value);
  const Variant& ScalarValue() const { return FValue; }  // without a copy; neither array nor object
  virtual bool IsNull() const;
  void Clear();  // null; the type stays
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
  TSharedObject* PresentObject() const { return FParamObject.Get(); }
  bool HasOwnObject() const { return FHasOwnObject; }  // made here for the present statement, not given
  void SetParamObject(TSharedObject* object);
  void SetObjectNull(bool isNull);  // of an object that is no blob
  virtual TBlob* AsBlobObject();    // a parameter without a type becomes ftBlob; null when it is no blob
  void SetAsBlobObject(TBlob* blob) { SetBlob(ftBlob, blob); }
  TBlob* AsMemoObject();
  void SetAsMemoObject(TBlob* blob) { SetBlob(blob && blob->IsUnicode() ? ftWideMemo : ftMemo, blob); }
  virtual Ref<TSharedObject> CreateParamObject();
  // The object that the provider binds in place of the value object.
  virtual TSharedObject* GetNativeParamObject(TSharedObject* object) { return object; }

  // --- An array of values
  int ArraySize() const { return FArraySize; }
  void SetArraySize(int value);  // the first value stays
  TDAParamValue Values(int index);
  Variant::Array& ValueArray() { return FValues; }  // what a batch binds; ArraySize() > 1

  void Assign(const TPersistent& source) override;  // of another parameter: all but a direction it has
  void Assign(const TStrings& lines) { SetAsMemo(lines.Text()); }
  template <class T>
  requires requires(T& source, TStream& stream) { source.SaveToStream(stream); }
  void Assign(T& source) {  // what the object saves, as a blob
    TMemoryStream stream;
    source.SaveToStream(stream);
    LoadFromStream(stream, FDataType == ftGraphic || FDataType == ftOraBlob ? FDataType : ftBlob);
  }

 protected:
  void AssignTo(TPersistent& target) const override;  // also to a TField

 private:
  friend class TDAParamValue;
  friend class TTypedValue<TDAParam>;
  TCustomDASQL* Statement() const;  // null when there is none
  void CheckArrayType(TFieldType type) const;
  void CheckSingle() const;
  void EndArray();  // without a value
  void Retype(TFieldType type);
  void TakeTypeOf(const Variant& value);
  void AdmitElement(TFieldType type);  // raises when it does not fit
  void SetArray(const Variant::Array& values);
  void SetBlob(TFieldType type, TBlob* blob);

  TBlob* PresentBlob() const;  // null when it is none, or was not made yet
  const Variant& Scalar() const;
  void Write(TFieldType type, Variant value);
  void WriteText(const String& value, bool wide);
  void WriteAnsi(AnsiView value);
  void WriteBytes(const Bytes& value);
  TBlob& BlobToWrite(TFieldType type);

  TFieldType FDataType = ftUnknown;
  bool FHasTypeOfValue = false;  // nobody has set the type
  int FArraySize = 1;
  Variant FValue;          // of a single value, unless an object has it
  Variant::Array FValues;  // ArraySize() > 1; objects as counted Variants
  Ref<TSharedObject> FParamObject;
  bool FHasOwnObject = false;
};

// One value of a parameter; of a single value, that one. Valid as long as the parameter.
class TDAParamValue : public TTypedValue<TDAParamValue> {
 public:
  TDAParamValue(TDAParam& param, int index) : FParam(param), FIndex(index) {}

  Variant Value() const;
  void SetValue(const Variant& value);
  bool IsNull() const;
  void Clear();

  TSharedObject* GetObject() const;  // null when there is none
  TSharedObject* GetOrCreateObject();
  void SetObject(TSharedObject* object);

 private:
  friend class TTypedValue<TDAParamValue>;
  bool IsSingle() const { return FParam.FArraySize < 2; }
  Variant& Item() const { return FParam.FValues.at(static_cast<size_t>(FIndex)); }

  TFieldType DataType() const { return FParam.FDataType; }
  TBlob* PresentBlob() const;
  const Variant& Scalar() const { return IsSingle() ? FParam.Scalar() : Item(); }
  void Write(TFieldType type, Variant value);
  void WriteText(const String& value, bool wide);
  void WriteAnsi(AnsiView value);
  void WriteBytes(const Bytes& value);
  TBlob& BlobToWrite(TFieldType type);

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
  // Where the names of a long list stood, by their hash. They are the application's to change, so that each is
  // compared again.
  mutable std::unordered_map<size_t, int> FPlaces;
};

}  // namespace tervak

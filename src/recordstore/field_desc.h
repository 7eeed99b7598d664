// The columns of a record store.
#pragma once

#include "tervak/common/keyed_list.h"
#include "tervak/recordstore/data_types.h"
#include "tervak/runtime/object.h"
#include "tervak/runtime/text.h"

namespace tervak {

class TFieldConstraint;
class TFieldDesc;
class TFieldDescs;
class TObjectType;

// What a record store can be asked without having one: every class of stores has one constant object of
// (a descendant of) this class, and its descriptors keep it.
class TRecordSetClass {
 public:
  constexpr TRecordSetClass() = default;
  virtual ~TRecordSetClass() = default;

  virtual int GetBufferSize(TDataTypeCode type, int length) const;  // bytes of the slot
  virtual bool HasValueLen(TDataTypeCode type) const;               // the slot begins with a 2-byte length
  virtual bool IsBlobDataType(TDataTypeCode type) const;
  virtual bool IsObjectDataType(TDataTypeCode) const { return false; }
  virtual bool IsSharedObjectDataType(TDataTypeCode type) const;
  virtual bool IsVariantDataType(TDataTypeCode type) const { return type == dtVariant; }  // any kind of value
  virtual bool IsComplexDataType(TDataTypeCode type) const;  // needs work when a record is copied or freed

  // Dates between the form in the record and a TDateFormat. `hasParent`: the value lies in an object.
  virtual void GetDateFromBuf(const void* buf, void* date, bool hasParent, TDateFormat format) const;
  virtual void PutDateToBuf(void* buf, const void* date, bool hasParent, TDateFormat format) const;

  virtual Own<TFieldDesc> CreateFieldDesc() const;
};

class TFieldDesc : public TObject {
 public:
  explicit TFieldDesc(const TRecordSetClass& recordSetClass);
  ~TFieldDesc() override;

  const TRecordSetClass& RecordSetClass() const { return *FRecordSetClass; }

  const String& Name() const { return FName; }
  const String& ActualName() const { return FActualName; }  // with the names of the parents
  void SetName(String name);
  void SetActualName(String name);

  TDataTypeCode DataType() const { return FDataType; }
  TDataTypeCode SubDataType() const { return FSubDataType; }  // a provider's refinement, else 0
  virtual void SetDataType(TDataTypeCode type);
  virtual void SetSubDataType(TDataTypeCode type) { FSubDataType = type; }
  // The type and length that the field shows under its type mapping.
  virtual TDataTypeCode GetMapDataType() const { return FDataType; }
  virtual int GetMapLength() const { return Length; }

  TObjectType* ObjectType() const { return FObjectType.Get(); }  // null unless an object of some kind
  void SetObjectType(TObjectType* type);
  TFieldDesc* ParentField() const { return FParentField; }  // the object column of a child field
  bool HasParent() const { return FParentField != nullptr; }
  void SetParentField(TFieldDesc* parent);

  // Answers of the store's class for the data type, kept here.
  bool IsBlob() const { return FFlags.Blob; }
  bool IsObject() const { return FFlags.Object; }
  bool IsSharedObject() const { return FFlags.SharedObject; }
  bool IsComplex() const { return FFlags.Complex; }
  bool HasValueLen() const { return FFlags.ValueLen; }

  uint16_t Length = 0;  // what fits: bytes of 8-bit text, units of UTF-16, bytes, or digits
  uint16_t CharLength =
      0;                 // of text: characters, as the data source declares them and fields show; 0 = Length
  uint16_t Scale = 0;    // decimal digits
  uint16_t FieldNo = 0;  // from 1, the place in the store's list
  int ActualFieldNo = -1;  // the place in the data source's result; from 1 among the calculated ones
  int Size = 0;            // bytes of the slot
  int Offset = 0;          // of the slot in the record
  int DataOffset = 0;      // of the value: behind the length, when there is one
  int NullOffset = -1;     // of a byte that is 0 only when the value is not null; -1 = ask the store

  bool Required = false;
  bool ReadOnly = false;
  bool IsKey = false;
  bool Fixed = false;  // a fixed-length character column
  bool Hidden = false;
  bool IsAutoIncrement = false;
  bool HasDataSetField = true;  // the dataset has a field for it
  TFieldDescKind FieldDescKind = fdkData;
  TFieldConstraint* Constraint = nullptr;  // not owned

 private:
  friend class TFieldDescs;
  struct TypeFlags {
    bool Blob, Object, SharedObject, Complex, ValueLen;
  };

  const TRecordSetClass* FRecordSetClass;
  TFieldDescs* FList = nullptr;
  String FName, FActualName;
  TDataTypeCode FDataType = dtUnknown, FSubDataType = 0;
  Ref<TObjectType> FObjectType;
  TFieldDesc* FParentField = nullptr;
  TypeFlags FFlags{};
};

// Owns its descriptors.
class TFieldDescs {
 public:
  TFieldDescs() = default;
  TFieldDescs(const TFieldDescs&) = delete;
  TFieldDescs& operator=(const TFieldDescs&) = delete;
  ~TFieldDescs() { Clear(); }

  int Count() const { return static_cast<int>(FItems.size()); }
  bool Empty() const { return FItems.empty(); }
  TFieldDesc* operator[](int index) const { return FItems[index].get(); }
  TFieldDesc* Add(Own<TFieldDesc> field);
  void Clear();

  // Ignores case. A top-level field's name wins over a child's name or anybody's full name.
  TFieldDesc* FindField(StringView name) const;
  TFieldDesc* FieldByName(StringView name) const;  // raises "Field %s not found"

  // for (TFieldDesc* field : fields)
  class Iterator {
   public:
    explicit Iterator(const Own<TFieldDesc>* at) : FAt(at) {}
    TFieldDesc* operator*() const { return FAt->get(); }
    Iterator& operator++() { return ++FAt, *this; }
    bool operator!=(const Iterator& other) const { return FAt != other.FAt; }

   private:
    const Own<TFieldDesc>* FAt;
  };
  Iterator begin() const { return Iterator(FItems.data()); }
  Iterator end() const { return Iterator(FItems.data() + FItems.size()); }

 private:
  friend class TFieldDesc;
  std::vector<Own<TFieldDesc>> FItems;
  mutable TNameMap<TFieldDesc*> FNames;  // empty = to be built
};

}  // namespace tervak

// Types with attributes, and values of them. A provider derives its own.
#pragma once

#include "tervak/recordstore/data_types.h"
#include "tervak/runtime/object.h"
#include "tervak/runtime/types.h"

namespace tervak {

class TObjectType;

class TAttribute : public TObject {
 public:
  ~TAttribute() override;
  virtual String GetName() const { return Name; }
  TObjectType* ObjectType() const { return FObjectType.Get(); }  // of an attribute that is an object itself
  void SetObjectType(TObjectType* type);

  String Name;
  TDataTypeCode DataType = dtUnknown, SubDataType = 0;
  uint16_t Length = 0;      // what a value may take in a record: bytes or UTF-16 units
  uint16_t CharLength = 0;  // of text: as declared
  int16_t Scale = 0;
  int Size = 0;              // bytes of a record's slot
  uint16_t AttributeNo = 0;  // from 1
  bool Fixed = false;

 private:
  Ref<TObjectType> FObjectType;
};

// A path such as LINES[3].QTY, taken apart from the outside in.
struct TAttributeStep {
  TAttribute* Attribute;
  int Index = -1;  // of an element
};
using TAttributeChain = std::vector<TAttributeStep>;

class TObjectType : public TSharedObject {
 public:
  String Name;
  TDataTypeCode DataType = dtUnknown;  // dtObject, dtReference, dtArray or dtTable
  int Size = 0;                        // the most elements of a dtArray

  int GetAttributeCount() const { return static_cast<int>(FAttributes.size()); }
  TAttribute* GetAttribute(int index) const { return FAttributes[index].get(); }
  TAttribute* AddAttribute(Own<TAttribute> attribute);

  // Names are compared without case; a collection's elements are its attribute ELEMENT.
  virtual TAttribute* FindAttribute(StringView path) const;   // null when there is none
  TAttributeChain FindAttributeChain(StringView path) const;  // empty when there is none
  TAttributeChain GetAttributeChain(StringView path) const;   // raises "Attribute %s not found"

 private:
  std::vector<Own<TAttribute>> FAttributes;
};

// A value in the form of a record's slot, behind its length.
struct TFieldValue {
  const uint8_t* Data = nullptr;  // for heap texts and shared objects the place of the pointer
  uint16_t Len = 0;               // of types that have a length
  TDataTypeCode DataType = dtUnknown, SubDataType = 0;
  bool HasParent = false;  // it lies in an object
  bool Fixed = false;      // of a fixed-length character column
  bool IsNull = false;
  Bytes Buffer;  // holds the value when it had to be made

  TFieldValue() = default;
  TFieldValue(const void* data, int len, TDataTypeCode type)
      : Data(static_cast<const uint8_t*>(data)), Len(static_cast<uint16_t>(len)), DataType(type) {}
};

class TDBObject : public TSharedObject {
 public:
  TObjectType* ObjectType() const { return FObjectType.Get(); }
  virtual void SetObjectType(TObjectType* type);
  virtual bool GetIsNull() = 0;
  virtual bool HasValueOf(TDBObject& other) { return GetIsNull() == other.GetIsNull(); }  // of the same type

  // Attributes by path. The base has none: every one reads as null, and writes are lost.
  // The value's DataType is the form that the field has, mostly the attribute's own.
  // GetAttributeValue fills Data (in the object, or in value.Buffer), Len and IsNull.
  virtual void GetAttributeValue(StringView path, TFieldValue& value);
  virtual void SetAttributeValue(StringView path, const TFieldValue& value);  // no Data: null
  virtual bool GetAttrIsNull(StringView path);

 private:
  Ref<TObjectType> FObjectType;
};

}  // namespace tervak

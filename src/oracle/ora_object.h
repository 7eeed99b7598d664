// Values of object types: of fields, of parameters, and of attributes of one another.
//
// An attribute is named by its path, as in HOME.STREET or LINES[3].QTY; the elements of a collection are [0],
// [1] and so on. Reading what is not there gives null. Writing makes it, and everything around it, not null.
#pragma once

#include <map>

#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_object_type.h"
#include "tervak/oracle/ora_value.h"
#include "tervak/oranet/net_object.h"
#include "tervak/oratypes/datetime_value.h"
#include "tervak/recordstore/blob.h"
#include "tervak/runtime/datetime.h"
#include "tervak/runtime/variant.h"

namespace tervak {

// What an attribute takes in a field of text: bytes or UTF-16 units.
constexpr size_t kMostRefDigits = 500;
constexpr size_t kMostIntervalText = 30;  // "+123456789 01:02:03.123456789"
size_t RecordTextLength(const TAttribute& attribute);

class TOraObject : public TDBObject, public TOraValue {
 public:
  explicit TOraObject(Ref<TOCISvcCtx> svcCtx = {}, TOraType* type = nullptr);

  TOraType* ObjectType() const { return static_cast<TOraType*>(TDBObject::ObjectType()); }
  void SetObjectType(TObjectType* type) override;  // another one makes the value null
  TOCISvcCtx* OCISvcCtx() const { return FSvcCtx.Get(); }
  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override { FSvcCtx = std::move(value); }
  void Disconnect() override { FSvcCtx = nullptr; }

  // Makes the value in memory, null, unless there is one. "Type of object must be defined"
  void AllocObject();
  void AllocObject(const String& typeName);
  OCIHandle* OCIHandlePtr() override;
  void AdoptInstance(std::unique_ptr<TNetObject> instance);  // of this object's type
  void BeforeBind() override;  // brings what was changed in LOBs, times and so on into the value
  void AfterFetch() override;

  bool GetIsNull() override;
  bool HasValueOf(TDBObject& other) override;
  void SetNull() override { SetIsNull(true); }
  void CopyFrom(TSharedObject& source) override { Assign(SameKind<TOraObject>(source)); }
  virtual void SetIsNull(bool value);  // a new object that is not null has null attributes
  virtual void Assign(TOraObject& source);

  // --- Attributes
  void GetAttributeValue(StringView path, TFieldValue& value) override;
  void SetAttributeValue(StringView path, const TFieldValue& value) override;
  bool GetAttrIsNull(StringView path) override;

  // EConvertError for an attribute of another kind.
  double ReadFloat(StringView path);
  int ReadInteger(StringView path) { return ToInt32(ReadLargeInt(path)); }
  int64_t ReadLargeInt(StringView path);  // without the fraction; ERangeError when there is no room
  TDateTime ReadDateTime(StringView path);
  String ReadString(StringView path);  // of numbers with every digit; of a REF the hexadecimal ones
  void WriteFloat(StringView path, double value);
  void WriteInteger(StringView path, int value) { WriteLargeInt(path, value); }
  void WriteLargeInt(StringView path, int64_t value);
  void WriteDateTime(StringView path, TDateTime value);
  void WriteString(StringView path, StringView value);
  // The object of an attribute that has one: TOraObject, TOraArray, TOraXML, TOraLob, TOraTimeStamp and so
  // on. It belongs to this value, which its changes reach when it is bound.
  template <class T>
  T& ReadObject(StringView path) {
    T* const object = dynamic_cast<T*>(AttributeObject(path));
    if (!object) throw EConvertError(u"Cannot convert type to " + KindName<T>());
    return *object;
  }

  // So that the value can be read when its session is gone: XML, ANYDATA, and times WITH LOCAL TIME ZONE.
  virtual void ReadWhatNeedsTheSession();

  bool TrimFixedChar = true;

 protected:
  void BeforeDestruction() noexcept override;
  TNetObject* Instance() const;
  TNetObject& CheckAlloc();
  TOCISvcCtx& CheckSvcCtx() const;           // "OCISvcCtx is not defined"
  void FreeChildren(int from = 0) noexcept;  // those of the elements from there on
  virtual void CheckType() const;
  virtual void MakeSlot(int) { SetIsNull(false); }       // for an attribute or element that gets a value
  virtual StringView OwnTypeName() const { return {}; }  // of those that can have only one type
  virtual bool LiesInOwner() const { return FOwner; }
  TOraObject* Owner() const { return FOwner; }
  int OwnerIndex() const { return FOwnerIndex; }

 private:
  // An attribute or element. Its operations are those of the object, without a path.
  struct TPlace {
    TSharedObject* Object() const { return Holder->Child(*Attribute, Index); }  // null: a plain value
    bool IsNull() const;
    bool IsPlainNull() const { return !Slot || Slot->IsNull(); }
    double ReadFloat() const;
    int64_t ReadLargeInt() const;
    TDateTime ReadDateTime() const;
    String ReadString(bool trimFixedChar) const;
    void WriteFloat(double value) const;
    void WriteLargeInt(int64_t value) const;
    void WriteDateTime(TDateTime value) const;
    void WriteString(StringView value) const;

    TOraObject* Holder = nullptr;
    const TAttribute* Attribute = nullptr;
    int Index = -1;
    TNetSlot* Slot = nullptr;  // null: there is no such element, or what it lies in is null
  };
  TPlace Locate(StringView path, bool create);
  static TOraValue& ChildValue(TSharedObject& child);
  TSharedObject* AttributeObject(StringView path);
  TSharedObject* Child(const TAttribute& attribute, int index);
  Ref<TSharedObject> MakeChild(const TAttribute& attribute, int index);
  TSharedObject* FindChild(int index) const;
  void ShiftLocalTime(TOCIDateTime& value, bool toSession) const;
  void CopyLobs(TOraObject& source);
  template <class T>
  static String KindName();

  Ref<TOCISvcCtx> FSvcCtx;
  TOraObject* FOwner = nullptr;  // the value is an attribute of it
  int FOwnerIndex = -1;
  std::unique_ptr<TNetObject> FInstance;  // without an owner
  OCIHandle FHandle = nullptr;
  std::map<int, Ref<TSharedObject>> FChildren;  // by attribute or element
};

// A VARRAY, and with its own name a nested table.
class TOraArray : public TOraObject {
 public:
  using TOraObject::TOraObject;
  int GetSize();
  void SetSize(int value);  // new elements are null
  int GetMaxSize();         // 0: without limit
  TDataTypeCode ItemType() const;
  TDataTypeCode ItemSubType() const;
  int AppendItem();            // its index; ORA-22165 when the VARRAY is full
  void InsertItem(int index);  // appends until there is such an element

 protected:
  void MakeSlot(int index) override;
  TNetCollection& Collection() { return dynamic_cast<TNetCollection&>(CheckAlloc()); }
  void CheckType() const override;  // "Type of object must be Array"
};

class TOraNestTable : public TOraArray {
 public:
  using TOraArray::TOraArray;

 protected:
  void CheckType() const override;  // "Type of object must be Table"
};

// Points to a row of an object table. Once it is pinned, its attributes are those of the row.
class TOraRef : public TOraObject {
 public:
  using TOraObject::TOraObject;
  String GetAsHex() const;  // "" for null
  bool RefIsNull() const { return FRef.IsNull(); }
  void Clear();
  // Reads the row. The server follows the REF inside of the object that holds it, so others raise. When the
  // row is gone the value becomes null. "OCIRef is not assigned"
  void Pin();

  OCIHandle* OCIHandlePtr() override { return &FRefHandle; }
  bool GetIsNull() override { return RefIsNull() || FInvalid; }
  void SetIsNull(bool value) override;
  void Assign(TOraObject& source) override;  // another REF, or the row of this one
  void TakeHandle(TNetHandle& source) override;
  void BeforeBind() override {}
  void AfterFetch() override {}

 protected:
  bool LiesInOwner() const override { return false; }

 private:
  bool FollowRef(TOraObject& holder);

  TNetRef FRef{nullptr, nullptr};
  OCIHandle FRefHandle = HandleOf(&FRef);
  bool FInvalid = false;  // there was no such row
};

// An XMLTYPE value: its text. Setting it reaches the server, which checks it, when the value is bound.
class TOraXML : public TOraObject {
 public:
  using TOraObject::TOraObject;
  String GetAsString() const { return FMemo ? FMemo->GetAsWideString() : FText; }
  void SetAsString(String value);
  TBlob& Memo(bool isUnicode);  // the text as a field of an object has it; changes reach the value

  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override;
  void BeforeBind() override;
  void AfterFetch() override;
  bool GetIsNull() override { return FMemo ? FMemo->GetSize() == 0 : FText.empty(); }
  void SetIsNull(bool value) override;
  void Assign(TOraObject& source) override;

 protected:
  void CheckType() const override;  // "Type of object must be XML"
  StringView OwnTypeName() const override { return u"SYS.XMLTYPE"; }

 private:
  String FText;
  Ref<TBlob> FMemo;  // has the text, once somebody has asked for it
  bool FChanged = false;
};

// An ANYDATA value: any value, with its type. What it holds is asked for when somebody reads it.
class TOraAnyData : public TOraObject {
 public:
  using TOraObject::TOraObject;
  TDataTypeCode GetValueType();  // 0 for null
  // With a null value; raises for types that ANYDATA cannot take. For dtObject, dtArray, dtTable and dtXML the
  // value is then made with AllocObject of GetAsObject.
  void SetValueType(TDataTypeCode value);

  double GetAsFloat() { return Content().ReadFloat(kValue); }
  int GetAsInteger() { return Content().ReadInteger(kValue); }
  int64_t GetAsLargeInt() { return Content().ReadLargeInt(kValue); }
  TDateTime GetAsDateTime() { return Content().ReadDateTime(kValue); }
  String GetAsString() { return Content().ReadString(kValue); }
  void SetAsFloat(double value) { NewContent(dtFloat).WriteFloat(kValue, value); }
  void SetAsInteger(int value) { NewContent(dtInt32).WriteInteger(kValue, value); }
  void SetAsLargeInt(int64_t value) { NewContent(dtInt64).WriteLargeInt(kValue, value); }
  void SetAsDateTime(TDateTime value) { NewContent(dtDateTime).WriteDateTime(kValue, value); }
  void SetAsString(StringView value) { NewContent(dtWideString).WriteString(kValue, value); }
  template <class T>  // TOraObject, TOraArray, TOraLob, TOraTimeStamp, TOraInterval
  T& GetAsObject() {
    if (T* const object = dynamic_cast<T*>(FObject.Get())) return *object;
    return Content().ReadObject<T>(kValue);
  }
  Variant GetAsVariant();  // a number with more digits than a double as text
  void SetAsVariant(const Variant& value);
  void ReadWhatNeedsTheSession() override {
    if (!GetIsNull()) Content().ReadWhatNeedsTheSession();
  }
  Variant GetAsFieldValue();  // a value that no Variant holds as "(" and its type's name and ")"

  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override;
  void BeforeBind() override;
  void AfterFetch() override;
  bool GetIsNull() override;
  void SetIsNull(bool value) override;
  void Assign(TOraObject& source) override;

 protected:
  void CheckType() const override;  // "Type of object must be ANYDATA"
  StringView OwnTypeName() const override { return u"SYS.ANYDATA"; }

 private:
  static constexpr StringView kValue = u"VALUE";
  TOraObject& Content();  // raises for a null value
  TOraObject& NewContent(TDataTypeCode type);
  void MakeContent(uint16_t typeCode, bool isNational, const std::shared_ptr<TNetTypeDescriptor>& type);

  Ref<TOraObject> FContent;    // an object with the value as its only attribute
  Ref<TOraObject> FObject;     // to become the content: a value of a type with a name
  TDataTypeCode FSetType = 0;  // as the value was set; the server knows just one kind of number
  bool FChanged = false;
};

Ref<TOraObject> NewOraObject(TDataTypeCode dataType, Ref<TOCISvcCtx> svcCtx, TOraType* type = nullptr);

}  // namespace tervak

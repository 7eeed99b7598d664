// Values of object types in memory.
//
// Every attribute and element has a slot, and every slot the object that its type needs, so that only its
// null state says whether there is a value.
#pragma once

#include <cstring>
#include <deque>

#include "tervak/oranet/net_descriptors.h"
#include "tervak/oranet/net_type.h"
#include "tervak/oratypes/number.h"

namespace tervak {

class TNetObject;

// The value of an attribute or element. By the kind of its type:
//   numbers             a TOCINumberValue
//   DATE                7 bytes, as the server has them
//   BINARY_FLOAT, _DOUBLE  float, double
//   text, RAW           TNetString
//   LOBs, files         TNetLobLocator
//   times, intervals    TNetDateTime, TNetInterval
//   all others          a TNetObject
class TNetSlot {
 public:
  TNetSlot(TNetHandle* parent, const TNetTypeAttribute& attribute);

  bool IsNull() const { return *const_cast<TNetSlot*>(this)->IndicatorPtr() != 0; }
  void SetNull(bool value);                     // True also forgets the value
  int16_t* IndicatorPtr();                      // -1 null; that of an object is its own
  void* ValuePtr();                             // of plain values; else the object itself
  void Assign(const void* value, bool isNull);  // a ValuePtr() of the same type
  void Assign(const TNetSlot& source) { Assign(const_cast<TNetSlot&>(source).ValuePtr(), source.IsNull()); }

  template <class T>
  T Get() const {
    static_assert(sizeof(T) <= sizeof FPlain);
    T value;
    std::memcpy(&value, FPlain, sizeof value);
    return value;
  }
  template <class T>
  void Put(const T& value) {
    static_assert(sizeof(T) <= sizeof FPlain);
    std::memcpy(FPlain, &value, sizeof value);
    FIndicator = 0;
  }
  template <class T>
  T* As() const {
    return dynamic_cast<T*>(FHandle.get());
  }  // null for another kind

 private:
  uint8_t FPlain[sizeof(TOCINumberValue)]{};
  int16_t FIndicator = -1;
  std::unique_ptr<TNetHandle> FHandle;
};

class TNetObject : public TNetHandle {
 public:
  TNetObject(TNetHandle* parent, std::shared_ptr<TNetTypeDescriptor> type)
      : TNetHandle(parent), FType(std::move(type)) {}
  const std::shared_ptr<TNetTypeDescriptor>& Type() const { return FType; }  // null for a REF
  bool IsNull() const { return Indicator != 0; }

  virtual void Clear() { Indicator = -1, IsSubtype = false; }  // null
  virtual void Assign(const TNetObject& source) {              // of the same type
    Indicator = source.Indicator, IsSubtype = source.IsSubtype;
  }
  virtual TNetSlot* SlotAt(int) { return nullptr; }  // null: there is no such attribute or element

  int16_t Indicator = -1;
  // The server's value has attributes that this one has not, so it can be read but not written back.
  bool IsSubtype = false;

 private:
  std::shared_ptr<TNetTypeDescriptor> FType;
};

class TNetAdtInstance : public TNetObject {
 public:
  TNetAdtInstance(TNetHandle* parent, std::shared_ptr<TNetTypeDescriptor> type);
  void Clear() override;
  void Assign(const TNetObject& source) override;
  TNetSlot* SlotAt(int index) override;

 private:
  std::deque<TNetSlot> FSlots;
};

// A VARRAY or a nested table.
class TNetCollection : public TNetObject {
 public:
  using TNetObject::TNetObject;
  void Clear() override;
  void Assign(const TNetObject& source) override;
  TNetSlot* SlotAt(int index) override;

  int GetCount() const { return static_cast<int>(FSlots.size()); }
  int MaxCount() const;       // 0: without limit
  TNetSlot* AppendElement();  // null; no element: the VARRAY is full
  void Trim(int count);       // from the end

 private:
  std::deque<TNetSlot> FSlots;  // the addresses of elements stay while others come and go at the end
};

// A reference to a row of an object table.
class TNetRef : public TNetObject {
 public:
  using TNetObject::TNetObject;
  void Clear() override;
  void Assign(const TNetObject& source) override;
  Bytes Value;
};

// XMLTYPE and ANYDATA. The value is the server's image of it; the text of XML may lie in a LOB there.
class TNetOpaqueInstance : public TNetObject {
 public:
  using TNetObject::TNetObject;
  void Clear() override;
  void Assign(const TNetObject& source) override;
  String GetXmlText() const;  // may ask the server

  Bytes Image;
  std::shared_ptr<TTCSession> Connection;  // that it came on
};

class TNetAnyData : public TNetOpaqueInstance {
 public:
  using TNetOpaqueInstance::TNetOpaqueInstance;
  void Clear() override;
  void Assign(const TNetObject& source) override;
  std::unique_ptr<TNetObject> Content;  // once it was asked for: see any_data.h
};

}  // namespace tervak

// The forms that values have outside the server, one row for each type code: how binds and defines name it,
// what a parameter stores, and the object that holds it where it is more than plain memory.
#pragma once

#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/oracle_home.h"

namespace tervak {

class TNetHandle;
class TOraType;

// What an object with a value of the server can do, be it of a field, a parameter, or an attribute of another
// object.
class TOraValue {
 public:
  // The cell that binds and defines take; it must not outlive the object. Null: the value is plain memory.
  virtual OCIHandle* OCIHandlePtr() = 0;
  virtual bool GetIsNull() = 0;
  virtual void SetNull() = 0;
  virtual void CopyFrom(TSharedObject& source) = 0;  // EConvertError for one of another kind

  virtual void SetOCISvcCtx(Ref<TOCISvcCtx>) {}
  virtual void BeforeBind() {}                       // brings what was changed into the handle
  virtual void BeforeStore() { BeforeBind(); }       // likewise, to become an attribute of an object
  virtual void AfterFetch() {}                       // the handle has another value
  virtual void AfterFetchOfNull() { AfterFetch(); }  // what the handle has may be from before
  // Takes the value of an attribute, which is a handle of the same kind.
  virtual void TakeHandle(TNetHandle&) {}

 protected:
  ~TOraValue() = default;
};

// The source as a T, for CopyFrom.
template <class T>
T& SameKind(TSharedObject& source) {
  T* const same = dynamic_cast<T*>(&source);
  if (!same) throw EConvertError(u"Cannot convert type");
  return *same;
}

enum TOraStorage : uint8_t {  // of a parameter's value
  osNone,                     // it cannot be one
  osFixed,                    // Size bytes
  osText,                     // the next three have a length
  osWideText,
  osBytes,
  osNumber,  // a TOCINumberValue; binary floating point types keep a double
  osHandle,  // of the value's object
  osPieces   // a TBlob, through callbacks
};

struct TOraValueSource {
  Ref<TOCISvcCtx> SvcCtx = {};
  TOraType* ObjectType = nullptr;
  bool National = false;
  int Length = -1, Scale = -1;  // -1: as the type has it
};

struct TOraValueForm {
  TDataTypeCode DataType = 0;
  uint16_t BufferType = 0;  // a TOraValueType; 0: the call interface does not know it
  TOraStorage Storage = osNone;
  uint8_t Size = 0;
  uint16_t TypeCode = 0;  // in an ANYDATA; 0: there is none
  Ref<TSharedObject> (*Make)(TDataTypeCode, const TOraValueSource&) = nullptr;
  TOraValue& (*Value)(TSharedObject&) = nullptr;  // of an object that Make has made
};

const TOraValueForm& OraValueForm(TDataTypeCode dataType);  // all zero for types without a form

}  // namespace tervak

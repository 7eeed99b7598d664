#pragma once

#include "oracle/oracle_home.h"
#include "recordstore/data_types.h"

namespace tervak {

// A value object that calls read and write in place: a number, or the cell of a descriptor, a locator or a
// statement. A parameter with such a value binds its address.
class TOraBoundValue {
 public:
  // Makes what is missing for the session. The address stays the same as long as the object lives.
  virtual void* BindAddress(TOCISvcCtx& svcCtx, TDataTypeCode dataType) = 0;
  virtual int BindSize() const { return sizeof(void*); }

 protected:
  ~TOraBoundValue() = default;
};

}  // namespace tervak

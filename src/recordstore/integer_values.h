#pragma once

#include "tervak/common/memory.h"
#include "tervak/recordstore/data_types.h"
#include "tervak/runtime/exceptions.h"

namespace tervak {

// Calls `visit` with the integer at `data`, in its own width and sign.
template <class F>
auto VisitInteger(TDataTypeCode type, const uint8_t* data, F&& visit) {
  switch (type) {
    case dtInt8:
      return visit(Marshal::Read<int8_t>(data));
    case dtInt16:
      return visit(Marshal::Read<int16_t>(data));
    case dtInt32:
      return visit(Marshal::Read<int32_t>(data));
    case dtInt64:
      return visit(Marshal::Read<int64_t>(data));
    case dtUInt8:
      return visit(Marshal::Read<uint8_t>(data));
    case dtUInt16:
      return visit(Marshal::Read<uint16_t>(data));
    case dtUInt32:
      return visit(Marshal::Read<uint32_t>(data));
    case dtUInt64:
      return visit(Marshal::Read<uint64_t>(data));
    default:
      throw EConvertError(u"Cannot convert type");
  }
}

}  // namespace tervak

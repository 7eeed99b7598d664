#pragma once

#include "tervak/oranet/value_buffer.h"

namespace tervak {

// What the calls need to know of a type of the wire.
struct TValueType {
  uint16_t Wire;
  uint16_t Buffer;        // its number in column descriptions of the call interface, and in binds
  uint16_t BindSize = 0;  // bytes that a bind is described with; 0: by its values
  bool CanDefine = true;  // how its columns are described in a request is known
};
const TValueType* FindValueType(uint16_t wire);            // null: unknown
const TValueType* FindValueTypeOfBuffer(uint16_t buffer);  // likewise

}  // namespace tervak

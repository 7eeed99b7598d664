#include "tervak/oranet/value_types.h"

#include <algorithm>

namespace tervak {

static constexpr uint16_t kLobSize = 4000;

// clang-format off
static constexpr TValueType kTypes[] = {
    {otVarchar,      otVarchar},
    {otChar,         otChar},
    {otNumber,       otNumber,                 22},
    {otDate,         otDate,                   7},
    {otRaw,          otRaw},
    {otBinaryFloat,  otBinaryFloat,            4},
    {otBinaryDouble, otBinaryDouble,           8},
    {otTimestamp,    otTimestampDescriptor,    11},
    {otTimestampTZ,  otTimestampTZDescriptor,  13},
    {otTimestampLTZ, otTimestampLTZDescriptor, 11},
    {otIntervalYM,   otIntervalYMDescriptor,   5},
    {otIntervalDS,   otIntervalDSDescriptor,   11},
    {otClob,         otClob,                   kLobSize},
    {otBlob,         otBlob,                   kLobSize},
    {otBFile,        otBFile,                  kLobSize, false},
    {otCFile,        otCFile,                  kLobSize, false},
    {otCursor,       otCursor,                 4,        false},
    {otURowid,       otRowidDescriptor,        0,        false},
    {otObject,       otNamedObject,            2000,     false},  // as recorded
    {otRef,          otNamedRef,               0,        false},
};
// clang-format on

static const TValueType* Find(uint16_t TValueType::*number, uint16_t type) {
  const auto* const found = std::ranges::find(kTypes, type, number);
  return found == std::end(kTypes) ? nullptr : found;
}

const TValueType* FindValueType(uint16_t wire) { return Find(&TValueType::Wire, wire); }
const TValueType* FindValueTypeOfBuffer(uint16_t buffer) { return Find(&TValueType::Buffer, buffer); }

}  // namespace tervak

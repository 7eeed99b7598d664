// ROWIDs as their text.
#pragma once

#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

// 18 characters; empty when there is none: object 0 or FFFFFFFF, then zeros.
AnsiString RowidToText(uint32_t object, uint32_t file, uint32_t block, uint32_t slot);
// A logical ROWID: "*" and its bytes in base 64.
AnsiString LogicalRowidToText(std::span<const uint8_t> bytes);

}  // namespace tervak

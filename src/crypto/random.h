#pragma once

#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

void FillRandom(std::span<uint8_t> bytes);  // fit for keys; raises when the system has none
Bytes RandomBytes(size_t count);

}  // namespace tervak

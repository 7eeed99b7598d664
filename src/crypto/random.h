#pragma once

#include <span>

#include "runtime/types.h"

namespace tervak {

void FillRandom(std::span<uint8_t> bytes);  // fit for keys; raises when the system has none
Bytes RandomBytes(size_t count);

AnsiString ToHex(std::span<const uint8_t> bytes);  // upper case
Bytes FromHex(AnsiView digits);                    // raises EConvertError

}  // namespace tervak

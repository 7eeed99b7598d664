// Bytes as hexadecimal text: two upper-case digits a byte, in storage order.
#pragma once

#include <span>

#include "runtime/types.h"

namespace tervak {

void AppendHex(String& into, std::span<const uint8_t> bytes);
void AppendHex(AnsiString& into, std::span<const uint8_t> bytes);
String BinToHex(std::span<const uint8_t> bytes);

// Reads up to `room` pairs and stops at a character outside "0".."f" or at half a pair; inside that range
// what is no digit counts as 0. Returns the bytes written.
size_t HexToBin(AnsiView text, uint8_t* into, size_t room);
Bytes HexToBin(StringView text);
bool IsHex(StringView text);  // nothing but the digits of whole bytes

}  // namespace tervak

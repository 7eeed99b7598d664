// Bytes as hexadecimal text: two digits a byte, in storage order; upper case where they are written.
#pragma once

#include <optional>
#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

void AppendHex(String& into, std::span<const uint8_t> bytes);
void AppendHex(AnsiString& into, std::span<const uint8_t> bytes);
String BinToHex(std::span<const uint8_t> bytes);
AnsiString ToHex(std::span<const uint8_t> bytes);

// Nothing but the digits of whole bytes.
std::optional<Bytes> TryFromHex(AnsiView text);
std::optional<Bytes> TryFromHex(StringView text);
Bytes FromHex(AnsiView text);  // raises EConvertError

// Reads up to `room` pairs and stops at a character outside "0".."f" or at half a pair; inside that range
// what is no digit counts as 0. Returns the bytes written.
size_t HexToBin(AnsiView text, uint8_t* into, size_t room);
Bytes HexToBin(StringView text);

}  // namespace tervak

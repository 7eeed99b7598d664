// What the client reads and writes in the bytes of a LOB's locator. The rest is the server's.
//
//   0  length of what follows, 2 bytes, big endian
//   2  version, 2
//   4  kind: 01 BLOB, 02 CLOB, 04 NCLOB, 08 BFILE; 40 and 80: temporary
//   5  08: names or holds something
//   6  80: text of varying width, stored as UTF-16 big endian. Other text travels in the database's character
//      set, or perhaps the session's
//   7  01: temporary; 40: the UTF-16 is little endian
//  16  BFILE only: directory, then file name, each after its length in 2 bytes
//
// Unproven: which of the bits 40 and 80 says "temporary", both bits of byte 7, text that is not UTF-16, and
// the layout of a BFILE's names.
#pragma once

#include <optional>
#include <span>

#include "tervak/common/encoding.h"

namespace tervak {

struct TFileNames {
  AnsiView Directory, Name;
};

bool IsTemporaryLocator(std::span<const uint8_t> locator);
// Of its text on the wire; null: not in Unicode.
const Encoding* LobEncoding(std::span<const uint8_t> locator);
// Appends text that came from the server. Without Unicode, what is valid UTF-8 is taken as that.
void DecodeLobText(std::span<const uint8_t> locator, std::span<const uint8_t> data, uint16_t databaseCharset,
                   String& into);
bool IsUtf8(std::span<const uint8_t> text);
std::optional<TFileNames> ReadFileNames(std::span<const uint8_t> locator);  // none: not a file's locator
// Keeps what the server has put in front of the names.
void WriteFileNames(Bytes& locator, const TFileNames& names);  // each at most 65535 bytes

}  // namespace tervak

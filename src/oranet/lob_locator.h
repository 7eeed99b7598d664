// What the client reads and writes in the bytes of a LOB's locator. The rest is the server's.
//
//   0  length of what follows, 2 bytes, big endian
//   2  version, 2
//   4  kind: 01 BLOB, 02 CLOB, 04 NCLOB, 08 BFILE
//   5  08: names or holds something
//   6  80: text of varying width, stored as UTF-16
//   7  01: temporary
//  16  BFILE only: directory, then file name, each after its length in 2 bytes
//
// Bytes 6 and 7 are certain. The layout of a BFILE's names has not met a real server yet.
#pragma once

#include <optional>
#include <span>

#include "runtime/types.h"

namespace tervak {

struct TFileNames {
  AnsiView Directory, Name;
};

bool IsTemporaryLocator(std::span<const uint8_t> locator);
std::optional<TFileNames> ReadFileNames(std::span<const uint8_t> locator);  // none: not a file's locator
// Keeps what the server has put in front of the names.
void WriteFileNames(Bytes& locator, const TFileNames& names);  // each at most 65535 bytes

}  // namespace tervak

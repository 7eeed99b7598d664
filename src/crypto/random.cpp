#include "tervak/crypto/random.h"

#include <openssl/rand.h>

#include "tervak/runtime/exceptions.h"

namespace tervak {

void FillRandom(std::span<uint8_t> bytes) {
  if (RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) != 1)
    throw Exception(u"The system has no random bytes");
}

Bytes RandomBytes(size_t count) {
  Bytes bytes(count);
  FillRandom(bytes);
  return bytes;
}

}  // namespace tervak

#pragma once

#include <array>
#include <memory>
#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

// AES in counter mode, and an HMAC, under keys of their own that are made from one secret (HKDF). May be used
// from several threads at once.
class TValueCipher {
 public:
  using TBlock = std::array<uint8_t, 16>;

  // `hash`: a name that libcrypto knows. Different ciphers and hashes never share a key.
  TValueCipher(int keyBits, const char* hash, std::span<const uint8_t> secret);
  ~TValueCipher();
  TValueCipher(const TValueCipher&) = delete;
  TValueCipher& operator=(const TValueCipher&) = delete;

  // Encrypts in place, or decrypts: it is the same. No two values may have the same start.
  void Crypt(const TBlock& start, std::span<uint8_t> data) const;
  TBlock Hash(std::span<const uint8_t> data) const;  // the first half of it, or less

 private:
  struct TImpl;
  std::unique_ptr<TImpl> FImpl;
};

bool SameHash(std::span<const uint8_t> a, std::span<const uint8_t> b);  // takes as long for every difference

AnsiString ToBase64(std::span<const uint8_t> bytes);
Bytes FromBase64(AnsiView text);  // raises EConvertError

}  // namespace tervak

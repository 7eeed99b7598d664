// The stored form of an encrypted value:
//
//   0   6  4E F9 02 AF 2A 6D
//   6   1  bits 4 to 7: TEncryptionAlgorithm, bits 0 to 3: THashAlgorithm
//   7  16  the cipher's start; of a searchable value the hash of a zero byte and the plain value
//  23   n  the value, encrypted
//  23+n 16 the hash of all before it
//
// Ciphers, hashes and their keys are those of crypto/value_cipher.h. Of text the UTF-8 form is encrypted, and
// the bytes above are stored as Base64, which every character set takes: it begins with "TvkCrypt". Blanks
// behind it, as fixed-length columns add them, mean nothing. Empty values are not encrypted.
#include "tervak/provider/encryptor.h"

#include <algorithm>

#include "tervak/crypto/random.h"
#include "tervak/crypto/value_cipher.h"

namespace tervak {

namespace {

constexpr uint8_t kTag[] = {0x4E, 0xF9, 0x02, 0xAF, 0x2A, 0x6D};
constexpr StringView kTextTag = u"TvkCrypt";
constexpr size_t kAlgorithms = sizeof kTag, kStart = kAlgorithms + 1;
using TBlock = TValueCipher::TBlock;
constexpr size_t kValue = kStart + sizeof(TBlock);
constexpr size_t kMinSize = kValue + sizeof(TBlock);

constexpr int kKeyBits[] = {128, 192, 256};              // by TEncryptionAlgorithm
constexpr const char* kHashes[] = {"SHA256", "SHA512"};  // by THashAlgorithm

[[noreturn]] void RaiseCorrupt(StringView detail = {}) {
  throw Exception(String(u"Encrypted data is corrupt") + String(detail));
}
void CheckKey(bool present) {
  if (!present) throw Exception(u"The encryptor has no key");
}

}  // namespace

struct TCREncryptor::TKeys {
  explicit TKeys(std::span<const uint8_t> key) {
    for (const int bits : kKeyBits)
      for (const char* hash : kHashes)
        Ciphers.push_back(std::make_unique<const TValueCipher>(bits, hash, key));
  }
  const TValueCipher& Cipher(size_t algorithm, size_t hash) const {
    if (algorithm >= std::size(kKeyBits) || hash >= std::size(kHashes)) RaiseCorrupt();
    return *Ciphers[algorithm * std::size(kHashes) + hash];
  }
  Bytes Encrypt(TEncryptionAlgorithm algorithm, THashAlgorithm hash, bool searchable,
                std::span<const uint8_t> plain) const;
  Bytes Decrypt(std::span<const uint8_t> stored) const;

  std::vector<std::unique_ptr<const TValueCipher>> Ciphers;
};

void TCREncryptor::SetKey(std::span<const uint8_t> key) {
  if (!key.empty() && key.size() < 16) throw Exception(u"An encryption key needs at least 16 bytes");
  FKeys = key.empty() ? nullptr : std::make_shared<const TKeys>(key);
}

Bytes TCREncryptor::TKeys::Encrypt(TEncryptionAlgorithm algorithm, THashAlgorithm hash, bool searchable,
                                   std::span<const uint8_t> plain) const {
  const TValueCipher& cipher = Cipher(algorithm, hash);
  Bytes stored(kMinSize + plain.size());
  std::copy(std::begin(kTag), std::end(kTag), stored.begin());
  stored[kAlgorithms] = static_cast<uint8_t>(algorithm << 4 | hash);
  std::copy(plain.begin(), plain.end(), stored.begin() + kValue);

  TBlock start;
  if (searchable)  // the byte in front is still zero
    start = cipher.Hash(std::span(stored).subspan(kValue - 1, 1 + plain.size()));
  else
    FillRandom(start);
  std::copy(start.begin(), start.end(), stored.begin() + kStart);
  cipher.Crypt(start, std::span(stored).subspan(kValue, plain.size()));
  const TBlock proof = cipher.Hash(std::span(stored).first(kValue + plain.size()));
  std::copy(proof.begin(), proof.end(), stored.end() - sizeof(TBlock));
  return stored;
}

Bytes TCREncryptor::TKeys::Decrypt(std::span<const uint8_t> stored) const {
  if (stored.size() < kMinSize) throw Exception(u"Invalid encrypted data size");
  const TValueCipher& cipher = Cipher(stored[kAlgorithms] >> 4, stored[kAlgorithms] & 15);
  if (!SameHash(cipher.Hash(stored.first(stored.size() - sizeof(TBlock))), stored.last(sizeof(TBlock))))
    RaiseCorrupt(u" - Invalid hash");
  TBlock start;
  std::copy_n(stored.begin() + kStart, start.size(), start.begin());
  Bytes plain(stored.begin() + kValue, stored.end() - sizeof(TBlock));
  cipher.Crypt(start, plain);
  return plain;
}

TParamDesc::TEncryptor TCREncryptor::GetEncryptMethod() const {
  return [keys = FKeys, algorithm = Algorithm, hash = HashAlgorithm,
          searchable = Searchable](const Variant& plain) -> Variant {
    const auto encrypt = [&](std::span<const uint8_t> bytes) {
      CheckKey(keys != nullptr);
      return keys->Encrypt(algorithm, hash, searchable, bytes);
    };
    if (plain.IsClear()) return plain;
    if (plain.Type() == varByteArray) return plain.ByteArray().empty() ? plain : encrypt(plain.ByteArray());
    const AnsiString text = ToUtf8(plain.ToString());
    if (text.empty()) return plain;
    return FromUtf8(ToBase64(encrypt({reinterpret_cast<const uint8_t*>(text.data()), text.size()})));
  };
}

std::optional<Variant> TCREncryptor::DecryptValue(const Variant& stored) const {
  if (stored.IsClear()) return std::nullopt;
  if (stored.Type() == varByteArray) {
    const Bytes& bytes = stored.ByteArray();
    if (bytes.size() < sizeof kTag || !std::equal(std::begin(kTag), std::end(kTag), bytes.begin()))
      return std::nullopt;
    CheckKey(FKeys != nullptr);
    return FKeys->Decrypt(bytes);
  }
  const String text = stored.ToString();
  if (!text.starts_with(kTextTag)) return std::nullopt;
  CheckKey(FKeys != nullptr);
  Bytes bytes;
  try {
    bytes = FromBase64(ToUtf8(TrimRight(text)));
  } catch (const EConvertError&) {
    RaiseCorrupt();
  }
  const Bytes plain = FKeys->Decrypt(bytes);
  return FromUtf8({reinterpret_cast<const char*>(plain.data()), plain.size()});
}

}  // namespace tervak

#include "tervak/crypto/value_cipher.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

#include <algorithm>

#include "tervak/runtime/text.h"

namespace tervak {

namespace {

void Check(bool ok) {
  if (!ok) throw Exception(u"A cipher failed");
}

template <auto Free>
struct TFree {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};
template <class T, auto Free>
using THandle = std::unique_ptr<T, TFree<Free>>;
using TMac = THandle<EVP_MAC_CTX, EVP_MAC_CTX_free>;

// libcrypto counts in int.
constexpr size_t kMostAtOnce = 1 << 28;

}  // namespace

struct TValueCipher::TImpl {
  THandle<EVP_CIPHER, EVP_CIPHER_free> Cipher;
  TMac Mac;  // has its key; copies of it hash
  std::array<uint8_t, 32> Key{};

  ~TImpl() { OPENSSL_cleanse(Key.data(), Key.size()); }
};

TValueCipher::TValueCipher(int keyBits, const char* hash, std::span<const uint8_t> secret)
    : FImpl(std::make_unique<TImpl>()) {
  const AnsiString cipher = "AES-" + std::to_string(keyBits) + "-CTR";
  FImpl->Cipher.reset(EVP_CIPHER_fetch(nullptr, cipher.c_str(), nullptr));

  struct TKeys {
    uint8_t Cipher[32], Mac[32];
    ~TKeys() { OPENSSL_cleanse(this, sizeof *this); }
  } keys;
  const THandle<EVP_KDF, EVP_KDF_free> kdf(EVP_KDF_fetch(nullptr, "HKDF", nullptr));
  const THandle<EVP_KDF_CTX, EVP_KDF_CTX_free> derivation(EVP_KDF_CTX_new(kdf.get()));
  AnsiString info = cipher + " " + hash;
  const OSSL_PARAM how[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(hash), 0),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_KEY, const_cast<uint8_t*>(secret.data()),
                                        secret.size()),
      OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_INFO, info.data(), info.size()),
      OSSL_PARAM_construct_end()};
  Check(FImpl->Cipher && derivation &&
        EVP_KDF_derive(derivation.get(), reinterpret_cast<uint8_t*>(&keys), sizeof keys, how) == 1);
  std::copy(std::begin(keys.Cipher), std::end(keys.Cipher), FImpl->Key.begin());

  const THandle<EVP_MAC, EVP_MAC_free> mac(EVP_MAC_fetch(nullptr, "HMAC", nullptr));
  FImpl->Mac.reset(EVP_MAC_CTX_new(mac.get()));
  const OSSL_PARAM digest[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, const_cast<char*>(hash), 0),
      OSSL_PARAM_construct_end()};
  Check(FImpl->Mac && EVP_MAC_init(FImpl->Mac.get(), keys.Mac, sizeof keys.Mac, digest) == 1);
}

TValueCipher::~TValueCipher() = default;

void TValueCipher::Crypt(const TBlock& start, std::span<uint8_t> data) const {
  const THandle<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> context(EVP_CIPHER_CTX_new());
  Check(context && EVP_EncryptInit_ex2(context.get(), FImpl->Cipher.get(), FImpl->Key.data(), start.data(),
                                       nullptr) == 1);
  while (!data.empty()) {
    const size_t count = std::min(data.size(), kMostAtOnce);
    int done = 0;
    Check(EVP_EncryptUpdate(context.get(), data.data(), &done, data.data(), static_cast<int>(count)) == 1);
    data = data.subspan(count);
  }
}

TValueCipher::TBlock TValueCipher::Hash(std::span<const uint8_t> data) const {
  const TMac mac(EVP_MAC_CTX_dup(FImpl->Mac.get()));
  uint8_t hash[EVP_MAX_MD_SIZE];
  size_t length = 0;
  Check(mac && EVP_MAC_update(mac.get(), data.data(), data.size()) == 1 &&
        EVP_MAC_final(mac.get(), hash, &length, sizeof hash) == 1 && length >= 2 * sizeof(TBlock));
  TBlock block;
  std::copy_n(hash, block.size(), block.begin());
  return block;
}

bool SameHash(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

// --- Base64, in pieces of whole groups

constexpr size_t kGroups = 1 << 20;

AnsiString ToBase64(std::span<const uint8_t> bytes) {
  AnsiString text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // a NUL is written behind it
  size_t length = 0;
  while (!bytes.empty()) {
    const size_t count = std::min(bytes.size(), 3 * kGroups);
    length += static_cast<size_t>(EVP_EncodeBlock(reinterpret_cast<uint8_t*>(text.data() + length),
                                                  bytes.data(), static_cast<int>(count)));
    bytes = bytes.subspan(count);
  }
  text.resize(length);
  return text;
}

Bytes FromBase64(AnsiView text) {
  const auto refuse = [](bool ok) {
    if (!ok) throw EConvertError(u"Not a Base64 text");
  };
  refuse(text.size() % 4 == 0);
  const size_t padding = text.ends_with("==") ? 2 : text.ends_with('=');
  // The decoder would skip blanks around the text.
  refuse(text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/") >=
         text.size() - padding);
  Bytes bytes(text.size() / 4 * 3);
  for (size_t group = 0; group < text.size() / 4; group += kGroups) {
    const size_t count = std::min(text.size() / 4 - group, kGroups);
    refuse(EVP_DecodeBlock(bytes.data() + 3 * group,
                           reinterpret_cast<const uint8_t*>(text.data() + 4 * group),
                           static_cast<int>(4 * count)) == static_cast<int>(3 * count));
  }
  bytes.resize(bytes.size() - padding);
  return bytes;
}

}  // namespace tervak

#include "tervak/crypto/logon_keys.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>
#include <cstring>

#include "tervak/crypto/random.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

constexpr size_t kBlock = 16;
constexpr char kProof[] = "SERVER_TO_CLIENT";
constexpr uint32_t kMostRounds = 100'000;  // a server could otherwise keep the client busy for hours

void Check(bool ok) {
  if (!ok) throw Exception(u"A cipher of the logon failed");
}

struct CipherContext {
  EVP_CIPHER_CTX* Ptr = EVP_CIPHER_CTX_new();
  ~CipherContext() { EVP_CIPHER_CTX_free(Ptr); }
};

// CBC from a zero start vector, without padding: whole blocks in, as many out.
Bytes Crypt(const EVP_CIPHER* cipher, std::span<const uint8_t> key, std::span<const uint8_t> data,
            bool encrypt) {
  CipherContext context;
  static constexpr uint8_t kZero[kBlock] = {};
  Bytes out(data.size() + kBlock);
  int length = 0, tail = 0;
  Check(context.Ptr && EVP_CipherInit_ex(context.Ptr, cipher, nullptr, key.data(), kZero, encrypt) == 1);
  EVP_CIPHER_CTX_set_padding(context.Ptr, 0);
  Check(EVP_CipherUpdate(context.Ptr, out.data(), &length, data.data(), static_cast<int>(data.size())) == 1 &&
        EVP_CipherFinal_ex(context.Ptr, out.data() + length, &tail) == 1);
  out.resize(length + tail);
  return out;
}

Bytes Aes(std::span<const uint8_t> key, std::span<const uint8_t> data, bool encrypt) {
  const EVP_CIPHER* cipher = key.size() == 16   ? EVP_aes_128_cbc()
                             : key.size() == 24 ? EVP_aes_192_cbc()
                                                : EVP_aes_256_cbc();
  return Crypt(cipher, key, data, encrypt);
}

Bytes Digest(const EVP_MD* kind, std::span<const uint8_t> data) {
  Bytes out(EVP_MD_get_size(kind));
  Check(EVP_Digest(data.data(), data.size(), out.data(), nullptr, kind, nullptr) == 1);
  return out;
}

Bytes Pbkdf2(std::span<const uint8_t> secret, std::span<const uint8_t> salt, uint32_t rounds, size_t length) {
  if (rounds < 1 || rounds > kMostRounds)
    throw Exception(u"The server's logon asks for an impossible number of rounds");
  Bytes out(length);
  Check(PKCS5_PBKDF2_HMAC(reinterpret_cast<const char*>(secret.data()), static_cast<int>(secret.size()),
                          salt.data(), static_cast<int>(salt.size()), static_cast<int>(rounds), EVP_sha512(),
                          static_cast<int>(length), out.data()) == 1);
  return out;
}

std::span<const uint8_t> AsBytes(AnsiView text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

Bytes Join(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  Bytes all(a.begin(), a.end());
  all.insert(all.end(), b.begin(), b.end());
  return all;
}

void Wipe(Bytes& secret) { OPENSSL_cleanse(secret.data(), secret.size()); }

size_t KeyLength(const TLogonChallenge& challenge) {  // of both sides' session keys
  switch (challenge.Verifier) {
    case kVerifier10g:
    case kVerifierSha512:
      return 32;
    case kVerifierSha1:
    case kVerifierSha1Old:
      return challenge.MixingSalt.empty() ? 48 : 32;
  }
  throw Exception(Format(u"The server's password verifier 0x%x is not known", challenge.Verifier));
}

// `stretched` receives the PBKDF2 result, which the SHA-512 verifier also sends back.
Bytes PasswordKey(const TLogonChallenge& challenge, const String& username, const String& password,
                  Bytes& stretched) {
  const AnsiString secret = ToUtf8(password);
  switch (challenge.Verifier) {
    case kVerifier10g: {
      const auto hash = OracleHash(username, password);
      Bytes key(hash.begin(), hash.end());
      key.resize(16);
      return key;
    }
    case kVerifierSha1:
    case kVerifierSha1Old: {
      Bytes key = Digest(EVP_sha1(), Join(AsBytes(secret), challenge.Salt));
      key.resize(24);
      return key;
    }
    case kVerifierSha512: {
      stretched = Pbkdf2(AsBytes(secret), Join(challenge.Salt, AsBytes("AUTH_PBKDF2_SPEEDY_KEY")),
                         challenge.PasswordRounds, 64);
      Bytes key = Digest(EVP_sha512(), Join(stretched, challenge.Salt));
      key.resize(32);
      return key;
    }
  }
  throw Exception(Format(u"The server's password verifier 0x%x is not known", challenge.Verifier));
}

Bytes SessionKey(const TLogonChallenge& challenge, const Bytes& client, const Bytes& server) {
  if (challenge.Verifier == kVerifierSha512 || !challenge.MixingSalt.empty()) {
    const size_t length = challenge.Verifier == kVerifierSha512 ? 32
                          : challenge.Verifier == kVerifier10g  ? 16
                                                                : 24;
    const AnsiString both = ToHex(std::span(client).first(length)) + ToHex(std::span(server).first(length));
    return Pbkdf2(AsBytes(both), challenge.MixingSalt, challenge.MixingRounds, length);
  }
  const size_t count = challenge.Verifier == kVerifier10g ? 16 : 24;
  std::array<uint8_t, 24> mixed;
  for (size_t i = 0; i < count; ++i) mixed[i] = client[16 + i] ^ server[16 + i];
  Bytes key = Digest(EVP_md5(), std::span(mixed).first(16));
  if (count == 24) {
    const Bytes second = Digest(EVP_md5(), std::span(mixed).last(8));
    key.insert(key.end(), second.begin(), second.begin() + 8);
  }
  return key;
}

Bytes NewClientKey(const TLogonChallenge& challenge) {
  Bytes key = RandomBytes(KeyLength(challenge));
  if (key.size() == 48) std::fill(key.begin() + 40, key.end(), uint8_t{8});  // 40 bytes, padded
  return key;
}

}  // namespace

std::array<uint8_t, 8> OracleHash(const String& username, const String& password) {
  Bytes text;
  for (char16_t c : AnsiUpperCase(username + password)) {
    text.push_back(static_cast<uint8_t>(c >> 8));
    text.push_back(static_cast<uint8_t>(c));
  }
  if (text.empty()) text.push_back(0);
  text.resize((text.size() + 7) / 8 * 8);

  // Single DES: the triple form with the same key three times, which needs no outdated provider.
  auto lastBlock = [&](const uint8_t* key) {
    uint8_t triple[24];
    for (int i = 0; i < 3; ++i) std::memcpy(triple + 8 * i, key, 8);
    const Bytes out = Crypt(EVP_des_ede3_cbc(), triple, text, true);
    std::array<uint8_t, 8> block;
    std::copy(out.end() - 8, out.end(), block.begin());
    return block;
  };
  static constexpr uint8_t kFirst[8] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF};
  const auto key = lastBlock(kFirst);
  return lastBlock(key.data());
}

TLogonKeys::TLogonKeys(const TLogonChallenge& challenge, const String& username, const String& password)
    : TLogonKeys(challenge, username, password, NewClientKey(challenge)) {}

TLogonKeys::TLogonKeys(const TLogonChallenge& challenge, const String& username, const String& password,
                       Bytes clientKey)
    : FClientKey(std::move(clientKey)) {
  const size_t length = KeyLength(challenge);
  if (challenge.SessionKey.size() != length || FClientKey.size() != length)
    throw Exception(u"The server's session key has a wrong length");
  FPasswordKey = PasswordKey(challenge, username, password, FStretched);
  Bytes serverKey = Aes(FPasswordKey, challenge.SessionKey, false);
  FSessionKey = SessionKey(challenge, FClientKey, serverKey);
  Wipe(serverKey);
}

TLogonKeys::~TLogonKeys() {
  for (Bytes* secret : {&FPasswordKey, &FStretched, &FClientKey, &FSessionKey}) Wipe(*secret);
}

AnsiString TLogonKeys::EncryptedClientKey() const { return ToHex(Aes(FPasswordKey, FClientKey, true)); }

AnsiString TLogonKeys::Encrypt(std::span<const uint8_t> text) {
  const Bytes secret = Aes(FSessionKey, text, true);
  FSent.insert(FSent.end(), secret.begin(), secret.end());
  return ToHex(secret);
}

AnsiString TLogonKeys::SpeedyKey() {
  if (FStretched.empty()) return {};
  return Encrypt(Join(RandomBytes(kBlock), FStretched));
}

AnsiString TLogonKeys::EncryptPassword(const String& password) {
  return EncryptPassword(password, RandomBytes(kBlock));
}

AnsiString TLogonKeys::EncryptPassword(const String& password, std::span<const uint8_t> prefix) {
  AnsiString secret = ToUtf8(password);
  Bytes text = Join(prefix, AsBytes(secret));
  const size_t padding = kBlock - text.size() % kBlock;
  text.insert(text.end(), padding, static_cast<uint8_t>(padding));
  const AnsiString out = Encrypt(text);
  Wipe(text);
  OPENSSL_cleanse(secret.data(), secret.size());
  return out;
}

Bytes TLogonKeys::Decrypt(AnsiView response) const { return Aes(FSessionKey, FromHex(response), false); }

bool TLogonKeys::ServerProved(AnsiView response) const {
  if (response.size() < 64 || response.size() % 32) return false;
  try {
    const Bytes secret = FromHex(response), text = Aes(FSessionKey, secret, false);
    for (size_t at = 0; at < secret.size(); at += kBlock)
      for (size_t sent = 0; sent < FSent.size(); sent += kBlock)
        if (std::memcmp(&secret[at], &FSent[sent], kBlock) == 0) return false;
    return CRYPTO_memcmp(text.data() + kBlock, kProof, sizeof(kProof) - 1) == 0;
  } catch (const EConvertError&) {
    return false;
  }
}

Bytes TLogonKeys::PlainKey(const TLogonChallenge& challenge, const String& username, const String& password,
                           std::span<const uint8_t> encrypted) {
  Bytes stretched;
  return Aes(PasswordKey(challenge, username, password, stretched), encrypted, false);
}

}  // namespace tervak

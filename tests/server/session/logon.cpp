#include "server/session/logon.h"
#include "server/values/bytes.h"

#include <openssl/evp.h>

namespace tervak::standin {

using Verifier = StandInServer::Verifier;

namespace {

const uint8_t* U(const std::string& s) { return reinterpret_cast<const uint8_t*>(s.data()); }

std::string Digest(const EVP_MD* kind, const std::string& data) {
  std::string out(EVP_MAX_MD_SIZE, '\0');
  unsigned size = 0;
  EVP_Digest(data.data(), data.size(), reinterpret_cast<uint8_t*>(out.data()), &size, kind, nullptr);
  out.resize(size);
  return out;
}

std::string Stretch(const std::string& secret, const std::string& salt, int rounds, int size) {
  std::string out(size, '\0');
  PKCS5_PBKDF2_HMAC(secret.data(), static_cast<int>(secret.size()), U(salt), static_cast<int>(salt.size()),
                    rounds, EVP_sha512(), size, reinterpret_cast<uint8_t*>(out.data()));
  return out;
}

// AES in CBC mode with a zero start vector; the key's length chooses the cipher. Without padding.
std::string Aes(const std::string& key, std::string data, bool encrypt) {
  if (data.size() % 16) return {};
  const EVP_CIPHER* cipher = key.size() == 16   ? EVP_aes_128_cbc()
                             : key.size() == 24 ? EVP_aes_192_cbc()
                                                : EVP_aes_256_cbc();
  EVP_CIPHER_CTX* c = EVP_CIPHER_CTX_new();
  const uint8_t zero[16] = {};
  std::string out(data.size() + 16, '\0');
  int size = 0;
  EVP_CipherInit_ex(c, cipher, nullptr, U(key), zero, encrypt);
  EVP_CIPHER_CTX_set_padding(c, 0);
  EVP_CipherUpdate(c, reinterpret_cast<uint8_t*>(out.data()), &size, U(data), static_cast<int>(data.size()));
  EVP_CIPHER_CTX_free(c);
  out.resize(size);
  return out;
}

std::string Padded(std::string data) {
  size_t pad = 16 - data.size() % 16;
  return data + std::string(pad, static_cast<char>(pad));
}

std::string Hash10g(const std::string& user, const std::string& password) {
  std::string text;
  for (char c : user + password) text += '\0', text += static_cast<char>(toupper(static_cast<uint8_t>(c)));
  text.resize((text.size() + 7) / 8 * 8);
  // Single DES as triple DES with three equal keys, which needs no legacy provider.
  auto lastBlock = [&](const std::string& key) {
    std::string triple = key + key + key, out(text.size() + 8, '\0');
    const uint8_t zero[8] = {};
    int size = 0;
    EVP_CIPHER_CTX* c = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(c, EVP_des_ede3_cbc(), nullptr, U(triple), zero);
    EVP_CIPHER_CTX_set_padding(c, 0);
    EVP_EncryptUpdate(c, reinterpret_cast<uint8_t*>(out.data()), &size, U(text),
                      static_cast<int>(text.size()));
    EVP_CIPHER_CTX_free(c);
    return out.substr(text.size() - 8, 8);
  };
  return lastBlock(lastBlock(Unhex("0123456789ABCDEF")));
}

std::string Xor(std::string a, const std::string& b) {
  for (size_t i = 0; i < a.size(); ++i) a[i] = static_cast<char>(a[i] ^ b[i]);
  return a;
}

}  // namespace

LogonKeys::LogonKeys(const StandInServer::Options& options, bool mixed, const std::string& user,
                     const std::string& password)
    : FVerifier(options.verifier), FMixed(mixed || FVerifier == Verifier::Sha512), FPassword(password) {
  auto chosen = [](const std::string& digits, size_t size) {
    return digits.empty() ? RandomBytes(size) : Unhex(digits);
  };
  FKeySalt = chosen(options.keys.mixingSalt, 16);
  FServerKey = RandomBytes(32);
  switch (FVerifier) {
    case Verifier::Sha1:
      FSalt = chosen(options.keys.salt, 10);
      FPasswordKey = Digest(EVP_sha1(), password + FSalt) + std::string(4, '\0');
      if (!FMixed) FServerKey = RandomBytes(40) + std::string(8, '\x08');
      break;
    case Verifier::Sha512:
      FSalt = chosen(options.keys.salt, 16);
      FPasswordHash = Stretch(password, FSalt + "AUTH_PBKDF2_SPEEDY_KEY", kPasswordRounds, 64);
      FPasswordKey = Digest(EVP_sha512(), FPasswordHash + FSalt).substr(0, 32);
      break;
    case Verifier::Hash10g:
      FPasswordKey = Hash10g(user, password) + std::string(8, '\0');
      break;
  }
  if (!options.keys.sessionKey.empty()) FServerKey = Aes(FPasswordKey, Unhex(options.keys.sessionKey), false);
}

int LogonKeys::VerifierNumber() const {
  return FVerifier == Verifier::Sha1 ? 0x1b25 : FVerifier == Verifier::Sha512 ? 0x4815 : 0x939;
}

std::string LogonKeys::EncryptedServerKey() const { return Hex(Aes(FPasswordKey, FServerKey, true)); }

bool LogonKeys::SetClientKey(const std::string& sessionKey) {
  std::string client = Aes(FPasswordKey, Unhex(sessionKey), false);
  if (client.size() != FServerKey.size()) return false;
  if (FMixed) {
    const int size = FVerifier == Verifier::Sha512 ? 32 : FVerifier == Verifier::Sha1 ? 24 : 16;
    // Of both keys as much as the result is to have: proven for Sha512 only, which uses all.
    FSessionKey =
        Stretch(Hex(client.substr(0, size)) + Hex(FServerKey.substr(0, size)), FKeySalt, kKeyRounds, size);
  } else if (FVerifier == Verifier::Sha1) {
    std::string x = Xor(client.substr(16, 24), FServerKey.substr(16, 24));
    FSessionKey = Digest(EVP_md5(), x.substr(0, 16)) + Digest(EVP_md5(), x.substr(16)).substr(0, 8);
  } else {
    FSessionKey = Digest(EVP_md5(), Xor(client.substr(16, 16), FServerKey.substr(16, 16)));
  }
  return true;
}

bool LogonKeys::Decrypt(const std::string& authPassword, std::string& text) const {
  std::string plain = Aes(FSessionKey, Unhex(authPassword), false);
  if (plain.size() < 32) return false;
  size_t pad = static_cast<uint8_t>(plain.back());
  if (pad == 0 || pad > 16) return false;
  if (plain.substr(plain.size() - pad) != std::string(pad, static_cast<char>(pad))) return false;
  text = plain.substr(16, plain.size() - 16 - pad);
  return true;
}

bool LogonKeys::CheckPassword(const std::string& authPassword, const std::string& speedyKey) const {
  std::string text;
  if (!Decrypt(authPassword, text)) return false;
  if (FVerifier == Verifier::Sha512) {
    std::string plain = Aes(FSessionKey, Unhex(speedyKey), false);
    if (plain.size() != 80 || plain.substr(16) != FPasswordHash) return false;
  }
  if (FVerifier != Verifier::Hash10g) return text == FPassword;
  auto upper = [](std::string s) {
    for (char& c : s) c = static_cast<char>(toupper(static_cast<uint8_t>(c)));
    return s;
  };
  return upper(text) == upper(FPassword);
}

std::string LogonKeys::Proof() const {
  return Hex(Aes(FSessionKey, Padded(RandomBytes(16) + "SERVER_TO_CLIENT"), true));
}

}  // namespace tervak::standin

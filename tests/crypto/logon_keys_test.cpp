#include "tervak/crypto/logon_keys.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <sstream>

#include "recording_file.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

TEST(LogonKeys, TenGHashIgnoresCase) {
  const auto hash = OracleHash(u"scott", u"Tiger");
  EXPECT_EQ(ToHex(hash), "F894844C34402B67");
}

// A logon recorded from a server of version 11, whose password is known.
TEST(LogonKeys, Sha1LogonReproducesTheRecordedPassword) {
  TLogonChallenge challenge;
  challenge.Verifier = kVerifierSha1;
  challenge.Salt = FromHex("3D14D54520BC9E6511F4");
  challenge.SessionKey = FromHex(
      "475FEF5BD6E8BCD9972935CE0A857B0B928438B0E4662588384F164801E59373490674B58039AEA2FDBB814C2496EA35");
  const AnsiString recordedKey =
      "80A1EADECBD79D1F70221AD8081FD201B92699151735499F42AD36A028A6A836D46AA81F0E27AC7E68CC66619F1F4D56";
  const AnsiString recordedPassword = "BD0B6E2FD58320CA4B0516A21EF2AF70B61E5ACFC3EE4D5D6E5C492A7932D09C";

  const Bytes clientKey = TLogonKeys::PlainKey(challenge, u"", u"openwall", FromHex(recordedKey));
  TLogonKeys keys(challenge, u"", u"openwall", clientKey);
  EXPECT_EQ(keys.EncryptedClientKey(), recordedKey);
  const Bytes text = keys.Decrypt(recordedPassword);
  EXPECT_EQ(AnsiString(text.begin() + 16, text.end()), "openwall\x08\x08\x08\x08\x08\x08\x08\x08");
  EXPECT_EQ(keys.EncryptPassword(u"openwall", std::span(text).first(16)), recordedPassword);
}

// Accepted logons: a name, then password, salt, both session keys, the encrypted password, the server's proof.
TEST(LogonKeys, RecordedServersProveThePassword) {
  std::ifstream file = OpenRecording("sha1-logon-vectors.txt");
  int logons = 0;
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    std::string name, password, salt, serverKey, clientKey, secret, proof;
    if (line.starts_with('#') ||
        !(words >> name >> password >> salt >> serverKey >> clientKey >> secret >> proof))
      continue;
    SCOPED_TRACE(name);
    TLogonChallenge challenge;
    challenge.Verifier = kVerifierSha1;
    challenge.Salt = FromHex(salt);
    challenge.SessionKey = FromHex(serverKey);
    const String known = FromUtf8(password);
    const TLogonKeys keys(challenge, u"", known,
                          TLogonKeys::PlainKey(challenge, u"", known, FromHex(clientKey)));
    const Bytes text = keys.Decrypt(secret);
    EXPECT_EQ(AnsiString(text.begin() + 16, text.begin() + 16 + static_cast<ptrdiff_t>(password.size())),
              password);
    EXPECT_TRUE(keys.ServerProved(proof));
    ++logons;
  }
  EXPECT_EQ(logons, 6);
}

TEST(LogonKeys, Sha512PasswordKeyIsTheStoredHash) {
  const Bytes stored = FromHex(
      "E3243B98974159CC24FD2C9A8B30BA62E0E83B6CA2FC7C55177C3A7F82602E3BDD17CEB9B9091CF9DAD672B8BE961A9EAC4D34"
      "4"
      "BDBA878EDC5DCB5899F689EBD8DD1BE3F67BFF9813A464382381AB36B");
  TLogonChallenge challenge;
  challenge.Verifier = kVerifierSha512;
  challenge.Salt = Bytes(stored.end() - 16, stored.end());
  const Bytes secret(32, 0x5A);
  Bytes encrypted(48);
  EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
  const uint8_t zero[16] = {};
  int length = 0;
  EVP_EncryptInit_ex(cipher, EVP_aes_256_cbc(), nullptr, stored.data(), zero);
  EVP_EncryptUpdate(cipher, encrypted.data(), &length, secret.data(), 32);
  EVP_CIPHER_CTX_free(cipher);
  encrypted.resize(32);
  EXPECT_EQ(TLogonKeys::PlainKey(challenge, u"", u"epsilon", encrypted), secret);
}

TEST(LogonKeys, RefusesWhatCannotBeAChallenge) {
  TLogonChallenge challenge;
  challenge.Verifier = 0x1234;
  EXPECT_THROW(TLogonKeys(challenge, u"u", u"p"), Exception);
  challenge.Verifier = kVerifierSha1;
  challenge.SessionKey = Bytes(32);
  EXPECT_THROW(TLogonKeys(challenge, u"u", u"p"), Exception);
  challenge.SessionKey = Bytes(48);
  TLogonKeys keys(challenge, u"u", u"p");
  for (const char* response : {"", "00", "zz", "4242"}) EXPECT_FALSE(keys.ServerProved(response));
  EXPECT_FALSE(keys.ServerProved(AnsiString(96, '0')));
  // As long as it has not gone out, it is what a server that knows the key would say.
  TLogonKeys other(challenge, u"u", u"p", Bytes(48, 7)), same(challenge, u"u", u"p", Bytes(48, 7));
  const AnsiString proof = other.EncryptPassword(u"SERVER_TO_CLIENT");
  EXPECT_TRUE(same.ServerProved(proof));
  EXPECT_FALSE(other.ServerProved(proof));

  challenge.Verifier = kVerifierSha512;
  challenge.SessionKey = Bytes(32);
  challenge.PasswordRounds = 50'000'000;
  EXPECT_THROW(TLogonKeys(challenge, u"u", u"p"), Exception);
  challenge.PasswordRounds = 4096;
  challenge.MixingRounds = 50'000'000;
  EXPECT_THROW(TLogonKeys(challenge, u"u", u"p"), Exception);
}

}  // namespace
}  // namespace tervak

// The keys of a logon. The server sends its session key, encrypted with a key made from the password; the
// client answers with its own, and both make from the two the key that protects the password on its way and
// proves to the client that the server knows it too.
//
// Every cipher is AES in CBC mode with a zero start vector; everything travels as upper-case hexadecimal.
// How the password key P and the session key S are made depends on the verifier that the server stores:
//   0x0939          P = the password hash of OracleHash + 8 zero bytes; S = MD5(c[16..31] xor s[16..31])
//   0x1B25, 0xB152  P = SHA-1(password + salt) + 4 zero bytes; S = MD5(x[0..15]) + MD5(x[16..23])[0..7],
//                   x = c[16..39] xor s[16..39]
//   0x4815          P = SHA-512(PBKDF2(password, salt + "AUTH_PBKDF2_SPEEDY_KEY") + salt)[0..31]
// and S = PBKDF2(hex(c[0..n-1] + s[0..n-1]), mixing salt), n bytes long (32 with the last, else 24), wherever a
// mixing salt comes.
// The forms of P, and S and the password's encryption for SHA-1, were checked against recorded logons; the
// rest has not met a real server yet.
#pragma once

#include <array>
#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

constexpr uint32_t kVerifier10g = 0x939;
constexpr uint32_t kVerifierSha1 = 0x1B25;
constexpr uint32_t kVerifierSha1Old = 0xB152;
constexpr uint32_t kVerifierSha512 = 0x4815;

struct TLogonChallenge {  // the server's answer to the user's name, decoded from hexadecimal
  uint32_t Verifier = 0;
  Bytes SessionKey;  // encrypted
  Bytes Salt;
  Bytes MixingSalt;  // AUTH_PBKDF2_CSK_SALT
  uint32_t PasswordRounds = 4096;
  uint32_t MixingRounds = 3;
};

class TLogonKeys {
 public:
  // Raises Exception when the verifier is not known or the challenge's lengths do not fit it.
  TLogonKeys(const TLogonChallenge& challenge, const String& username, const String& password);
  // With a client key that is known already; for replaying a logon.
  TLogonKeys(const TLogonChallenge& challenge, const String& username, const String& password,
             Bytes clientKey);
  TLogonKeys(const TLogonKeys&) = delete;
  ~TLogonKeys();  // wipes the keys

  AnsiString EncryptedClientKey() const;               // AUTH_SESSKEY
  AnsiString SpeedyKey();                              // AUTH_PBKDF2_SPEEDY_KEY, empty with other verifiers
  AnsiString EncryptPassword(const String& password);  // AUTH_PASSWORD, AUTH_NEWPASSWORD
  AnsiString EncryptPassword(const String& password, std::span<const uint8_t> prefix);  // 16 bytes
  Bytes Decrypt(AnsiView response) const;  // what either side encrypted with the session key
  // AUTH_SVR_RESPONSE. What repeats a block that this client has sent proves nothing: of those, others may know
  // the text.
  bool ServerProved(AnsiView response) const;

  static Bytes PlainKey(const TLogonChallenge& challenge, const String& username, const String& password,
                        std::span<const uint8_t> encrypted);  // a session key of either side, decrypted

 private:
  AnsiString Encrypt(std::span<const uint8_t> text);  // with the session key

  Bytes FPasswordKey, FStretched, FClientKey, FSessionKey;
  Bytes FSent;  // what was encrypted with the session key
};

std::array<uint8_t, 8> OracleHash(const String& username, const String& password);  // the 10g verifier

}  // namespace tervak

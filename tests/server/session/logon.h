// Password verifiers and the keys of the two-phase logon, from the server's side.
#pragma once

#include <string>
#include <string_view>

#include "server/server.h"

namespace tervak::standin {

class LogonKeys {
 public:
  // `mixed`: a salt goes into the session key, as servers do from 12.1 on.
  LogonKeys(const StandInServer::Options& options, bool mixed, const std::string& user,
            const std::string& password);

  // Phase one.
  int VerifierNumber() const;
  const std::string& Salt() const { return FSalt; }
  std::string EncryptedServerKey() const;
  bool Mixes() const { return FMixed; }
  const std::string& KeySalt() const { return FKeySalt; }
  static constexpr int kPasswordRounds = 4096;
  static constexpr int kKeyRounds = 3;

  // Phase two; all texts in hexadecimal. False when the key or the password is wrong.
  bool SetClientKey(const std::string& sessionKey);
  bool CheckPassword(const std::string& authPassword, const std::string& speedyKey) const;
  // The text of an AUTH_PASSWORD or AUTH_NEWPASSWORD value; false when it does not decrypt.
  bool Decrypt(const std::string& authPassword, std::string& text) const;
  std::string Proof() const;

 private:
  StandInServer::Verifier FVerifier;
  bool FMixed;
  std::string FPassword;
  std::string FSalt, FKeySalt;
  std::string FPasswordHash;  // Sha512: what the speedy key must hold
  std::string FPasswordKey, FServerKey, FSessionKey;
};

}  // namespace tervak::standin

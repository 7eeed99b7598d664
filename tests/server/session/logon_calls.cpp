// The logon, which takes two calls, and the call for the version.
//
//   logon    user name present (pointer), its length, mode, pairs present (pointer), their number, two pointers for the
//            answer, the name, the pairs
//   pairs    key, value (texts), flags
#include <algorithm>
#include <tuple>

#include "server/ages.h"
#include "server/session/messages.h"
#include "server/session/session.h"
#include "server/values/bytes.h"

namespace tervak::standin {

// Of the second call's mode.
constexpr int64_t kNewPassword = 0x2;
constexpr int64_t kPrivileged =
    0x20 | 0x40 | 0x400000 | 0x1000000 | 0x2000000 | 0x4000000;  // SYSDBA and its like

static std::map<std::string, std::string> ReadPairs(Wire& wire, int64_t count) {
  std::map<std::string, std::string> pairs;
  for (int64_t i = 0; i < count; ++i) {
    std::string key = wire.Text(), value = wire.Text();
    wire.Int();
    while (!value.empty() && value.back() == '\0') value.pop_back();
    pairs[key] = value;
  }
  return pairs;
}

static std::string UserOf(const std::string& name) {
  return name.size() > 1 && name.front() == '"' ? name.substr(1, name.size() - 2) : Upper(name);
}

Session::LogonFields Session::ReadLogon() {
  LogonFields fields;
  bool named = FWire.Pointer();
  int64_t length = FWire.Int();
  fields.mode = FWire.Int();
  FWire.Pointer();
  int64_t count = FWire.Int();
  FWire.Pointer(), FWire.Pointer();
  fields.user = named ? UserOf(ReadName(length)) : FUser;
  fields.pairs = ReadPairs(FWire, count);
  RequestRead();
  return fields;
}

// The user's name comes, salt and server key go.
void Session::LogonOne() {
  FUser = ReadLogon().user;
  if (!FMissing.empty()) FWire.Flush(), throw OraError(3120, "two-task conversion routine: " + FMissing);
  std::string password = Hex(RandomBytes(16));  // for a user that does not exist: nobody can tell
  {
    std::lock_guard lock(FDatabase->FUsersLock);
    auto found = FDatabase->FUsers.find(FUser);
    if (found != FDatabase->FUsers.end()) password = found->second;
  }
  const bool mixed = FOptions.level >= 7;
  FKeys = std::make_unique<LogonKeys>(FOptions, mixed, FUser, password);
  std::vector<std::tuple<std::string, std::string, int>> pairs = {
      {"AUTH_SESSKEY", FKeys->EncryptedServerKey(), 0},
      {"AUTH_VFR_DATA", Hex(FKeys->Salt()), FKeys->VerifierNumber()}};
  if (FKeys->Mixes()) {
    pairs.emplace_back("AUTH_PBKDF2_CSK_SALT", Hex(FKeys->KeySalt()), 0);
    pairs.emplace_back("AUTH_PBKDF2_VGEN_COUNT", std::to_string(LogonKeys::kPasswordRounds), 0);
    pairs.emplace_back("AUTH_PBKDF2_SDER_COUNT", std::to_string(LogonKeys::kKeyRounds), 0);
  }
  FWire.PutByte(mParameters);
  FWire.PutInt(static_cast<int64_t>(pairs.size()));
  for (auto& [key, value, flag] : pairs) FWire.PutText(key), FWire.PutText(value), FWire.PutInt(flag);
  // Some 12.x servers send 147 bytes more here that nobody knows. This code is none of the known ones, so that
  // clients have to look for the end.
  if (FLevel == 11) {
    FWire.PutByte(mServer), FWire.PutByte(0x0c);
    for (int i = 0; i < 145; ++i) FWire.PutByte(i * 37 % 251);
  }
  PutEnd();
}

// True when the client knows the password. Once logged on it need not agree on keys again.
bool Session::CheckPassword(std::map<std::string, std::string>& pairs) {
  const bool keyed = FEngine && !pairs.count("AUTH_SESSKEY");
  try {
    if (!keyed && !FKeys->SetClientKey(pairs["AUTH_SESSKEY"])) return false;
    if (!keyed || pairs.count("AUTH_PBKDF2_SPEEDY_KEY"))
      return FKeys->CheckPassword(pairs["AUTH_PASSWORD"], pairs["AUTH_PBKDF2_SPEEDY_KEY"]);
    std::string old;
    std::lock_guard lock(FDatabase->FUsersLock);
    return FKeys->Decrypt(pairs["AUTH_PASSWORD"], old) && old == FDatabase->FUsers[FUser];
  } catch (const OraError&) {  // not hexadecimal
    return false;
  }
}

void Session::ChangePassword(const std::string& encrypted) {
  std::string next;
  if (!FKeys->Decrypt(encrypted, next) || next.empty()) throw OraError(988, "missing or invalid password(s)");
  std::lock_guard lock(FDatabase->FUsersLock);
  FDatabase->FUsers[FUser] = next;
}

// The client's key and password come; who has them is in. Also changes the password.
void Session::LogonTwo() {
  auto [user, mode, pairs] = ReadLogon();
  if (!FKeys || user != FUser || !CheckPassword(pairs)) Raise(1017);
  if (mode & kNewPassword)
    ChangePassword(pairs["AUTH_NEWPASSWORD"]);
  else if (FFaults.passwordExpiresInDays == 0)
    Raise(28001);
  if (FEngine) {  // only the password was to change
    FWire.PutByte(mParameters);
    FWire.PutInt(0);
    return PutEnd();
  }
  const bool privileged = mode & kPrivileged;
  if (privileged && FUser != "SYS") Raise(1031);
  if (!privileged && FUser == "SYS")
    throw OraError(28009, "connection as SYS should be as SYSDBA or SYSOPER");
  FEngine = std::make_unique<Engine>(FDatabase, FUser, [this] { return FWire.BreakPending(); });
  FEngine->sid = FId;
  if (!pairs["AUTH_ALTER_SESSION"].empty()) FEngine->RunControl(*Parse(pairs["AUTH_ALTER_SESSION"]));
  if (FFaults.passwordExpiresInDays > 0) PutExpiryWarning();
  PutSessionFacts();
  FZoneChanged = true;
  PutEnd();
}

void Session::PutExpiryWarning() {
  const std::string text = "ORA-28002: the password will expire within " +
                           std::to_string(FFaults.passwordExpiresInDays) + " days\n";
  FWire.PutByte(mWarning);
  FWire.PutInt(28002), FWire.PutInt(static_cast<int64_t>(text.size())), FWire.PutInt(0);
  FWire.PutBytes(text);
}

// What a client learns of its session, with the proof that this side knows the password, too.
void Session::PutSessionFacts() {
  std::vector<std::pair<std::string, std::string>> answer = {
      {"AUTH_VERSION_STRING", "- Production"},
      {"AUTH_VERSION_SQL", "24"},
      {"AUTH_XACTION_TRAITS", "3"},
      {"AUTH_VERSION_NO", std::to_string(VersionNumber(FOptions.version))},
      {"AUTH_VERSION_STATUS", "0"},
      {"AUTH_CAPABILITY_TABLE", ""},
      {"AUTH_LAST_LOGIN", "787D0C190A0B0C00000000"},
      {std::string("AUTH_DBNAME\0", FLevel >= 7 ? 12 : 11), Upper(FOptions.sid)},
      {"AUTH_SESSION_ID", std::to_string(FId)},
      {"AUTH_SERIAL_NUM", std::to_string(FId * 7 + 1)},
      {"AUTH_INSTANCE_NO", "1"},
      {"AUTH_SC_SERVER_HOST", "localhost"},
      {"AUTH_SC_SERVICE_NAME", FOptions.service},
      {"AUTH_SC_INSTANCE_NAME", FOptions.sid},
      {"AUTH_INSTANCENAME", FOptions.sid}};
  if (!FFaults.omitProof) {
    std::string proof = FKeys->Proof();
    if (FFaults.wrongProof) proof = Hex(RandomBytes(48));
    answer.emplace_back("AUTH_SVR_RESPONSE", proof);
  }
  FWire.PutByte(mParameters);
  FWire.PutInt(static_cast<int64_t>(answer.size()));
  for (auto& [key, value] : answer) FWire.PutText(key), FWire.PutText(value), FWire.PutInt(0);
}

void Session::SendVersion() {
  FWire.Pointer(), FWire.Int(), FWire.Pointer(), FWire.Pointer();
  RequestRead();
  std::string banner = "Oracle Database Release " + FOptions.version + " - 64bit Production\nStand-in server";
  FWire.PutByte(mParameters);
  FWire.PutInt(static_cast<int64_t>(banner.size()));
  FWire.PutBytes(banner);
  FWire.PutInt(VersionNumber(FOptions.version));
  PutStatus();
}

}  // namespace tervak::standin

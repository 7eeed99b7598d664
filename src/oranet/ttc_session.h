// The protocol's calls on one connection. Calls come from one thread at a time; only Break comes from others.
// Every call raises TNetError, and nothing else, when it fails. An error from the server leaves the session
// usable; a broken connection or an answer that breaks the protocol closes it.
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "tervak/oranet/cursor.h"
#include "tervak/oranet/net_error.h"
#include "tervak/oranet/row_set.h"
#include "tervak/transport/transport_options.h"

namespace tervak {

class TCRIOHandler;

struct TConnectSettings {
  String Server;           // "host:port:sid" and its kin, or a descriptor "(DESCRIPTION=..."
  int ConnectTimeout = 0;  // seconds, also for each answer up to the logon; 0: the system's
  TIPVersion IPVersion = TIPVersion::ivIPv4;
  TCRIOHandler* IOHandler = nullptr;
  TSSLOptions SSL;
  THttpOptions Http;
  TProxyOptions Proxy;
};

enum TLogonMode : uint32_t {  // as the call interface numbers them
  lmNormal = 0,
  lmSysDba = 2,
  lmSysOper = 4,
  lmSysAsm = 0x8000,
  lmSysBackup = 0x20000,
  lmSysDg = 0x40000,
  lmSysKm = 0x80000
};

struct TLogonRequest {
  String Username{}, Password{};
  String ClientIdentifier{};
  uint32_t Mode = lmNormal;
};

enum class TStatementClass : uint8_t { Query, Dml, Block, Other };  // Block: PL/SQL, CALL

struct TExecuteRequest {
  StringView Sql{};  // read only when the cursor is not parsed yet
  TStatementClass Class = TStatementClass::Other;
  // In SQL one for each placeholder, in PL/SQL one for each name, in the text's order; pointers may repeat.
  std::span<TBind* const> Binds{};
  uint32_t FirstRow = 0;      // of the binds' arrays
  uint32_t Iterations = 1;    // rows FirstRow .. FirstRow + Iterations - 1, in one call
  uint32_t Prefetch = 0;      // rows of a query that may come with the answer
  bool DescribeOnly = false;  // columns only; the statement is not run
  bool CommitOnSuccess = false;
  bool BatchErrors = false;  // go on after a failing row; the errors lie in the cursor
};

class TTCSession {
 public:
  TTCSession();
  ~TTCSession();  // closes the connection without logging off

  void Connect(const TConnectSettings& settings);  // up to the data types
  // The server must prove that it knows the password. Returns its warning, if there is one: the password is
  // about to expire.
  std::optional<TNetError> Logon(const TLogonRequest& request);
  void Logoff() noexcept;
  bool Connected() const;

  const String& ServerBanner() const;  // asked for at logon
  uint32_t ServerVersion() const;      // 11.2.0.4 is 0x0B020400

  void Execute(TCursor& cursor, const TExecuteRequest& request);
  // Chooses a decoder for each column; the buffers must stay until the next Define. Fewer buffers than
  // columns skip the last ones.
  void Define(TCursor& cursor, std::span<const TValueBuffer> defines);
  // Hands out up to `rows` rows from the first element of the buffers on. Fewer rows only at the end.
  uint32_t Fetch(TCursor& cursor, uint32_t rows);
  TLocalTimeShift LocalTimeShift();            // rows have it already, values in objects have not
  void CloseCursor(TCursor& cursor) noexcept;  // told to the server with the next call

  void Commit();
  void Rollback();
  // Both from any thread. The running call ends with ORA-01013; False: none runs, or it is broken already.
  bool Break();
  void GiveUp();                       // a server that has not answered the break by now is lost
  void SetAnswerTimeout(int seconds);  // 0: an answer may take as long as it needs

  // LOBs. A call may change the locator. Offsets and lengths count from 1 and in characters (UTF-16 units) or
  // bytes.
  uint64_t LobLength(Bytes& locator);
  // Appends to `into`; character data as UTF-16, native order. Returns the amount read.
  uint64_t LobRead(Bytes& locator, uint16_t type, uint64_t offset, uint64_t amount, Bytes& into);
  void LobWrite(Bytes& locator, uint16_t type, uint64_t offset, std::span<const uint8_t> data,
                uint8_t form = 1);
  Bytes LobCreateTemporary(uint16_t type, uint8_t form, uint32_t duration = 10);
  // Temporary LOBs that came from the server may be shared. Each who keeps one tells it, and gives it up again:
  // the last one frees it, with the next call. What LobCreateTemporary made has one holder.
  void LobReceived(const Bytes& locator);
  void LobFreeTemporary(Bytes& locator) noexcept;
  bool LobFileExists(Bytes& locator);
  void LobFileOpen(Bytes& locator);
  void LobFileClose(Bytes& locator);

 private:
  class Impl;
  std::unique_ptr<Impl> FImpl;
};

}  // namespace tervak

// The stand-in server: speaks the server's side of the protocol on a loopback port and answers SQL from
// SQLite tables that live in memory. It is written independently of the client, so that one mistake is not
// made twice.
//
//   StandInServer server;                      // listens when the constructor returns
//   connect to scott/tiger@127.0.0.1:<server.Port()>:orcl
//
// Every session has a thread of its own; the destructor ends them all.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace tervak {

class StandInServer {
 public:
  enum class Verifier { Sha1, Sha512, Hash10g };

  struct Options {
    uint16_t port = 0;  // 0: any free one
    std::map<std::string, std::string> users = {{"SCOTT", "tiger"}, {"HR", "hr"}, {"SYS", "oracle"}};
    std::string sid = "orcl";
    std::string service = "orcl";
    Verifier verifier = Verifier::Sha512;
    // Protocol level: 4 is a 10.2 server, 6 an 11.2, 7 a 12.1, 8 a 12.2, 11 an 18, 12 a 19.3, 24 a 23.26 one.
    // It decides what is left open below.
    int level = 24;
    int packetVersion = 0;        // highest packet version accepted; from 315 on packet lengths take 4 bytes
    bool shortPieces = false;     // one-byte piece lengths, as old servers have them
    std::string version = {};     // as "12.1.0.2.0"
    bool localZones = false;      // values WITH TIME ZONE are sent with local date and time in place of UTC
    bool columnsAsLater = false;  // level 7 describes columns as level 8 does; which is right, nobody knows
    // AUTH_VFR_DATA, AUTH_PBKDF2_CSK_SALT and AUTH_SESSKEY in place of random ones, so that a recorded logon can be
    // played.
    struct Keys {
      std::string salt, mixingSalt, sessionKey;
    } keys = {};
    // The database's character set is WE8ISO8859P1, in which text of CLOBs travels; its national one is the old
    // UTF8.
    bool singleByte = false;
    std::map<std::string, std::string> files = {};  // what BFILEs read: contents by "DIRECTORY/name"
    int64_t manyRows = 0;  // when set, SCOTT.MANY_ROWS has so many generated rows of eight columns
  };

  // What goes wrong. Sessions that are accepted after SetFaults see the new faults, older ones keep theirs.
  struct Faults {
    int refuse = 0;                  // refuse the connection with this listener error, e.g. 12514
    bool resend = false;             // ask for the connect packet once more
    bool redirect = false;           // send the client to this server's own address once
    bool requireEncryption = false;  // the client offers none, so the connection fails
    bool refuseCombined = false;     // hang up on a first packet that holds negotiation and logon
    bool refuseUnproven = false;     // defines and LOB writes end with ORA-03137
    bool describeInFetch = false;    // the columns come again in the middle of a fetch
    bool omitProof = false;          // log on without proving to know the password
    bool wrongProof = false;
    int delayMs = 0;                    // before each answer
    int64_t cutAfterBytes = -1;         // close the connection after so many bytes were sent
    int64_t garbleAtByte = -1;          // invert the byte sent at this position, counted from the accept on
    int64_t garblePacketAfterRow = -1;  // send an impossible packet instead of the reply holding this row
    int cutAfterRows = -1;              // close the connection in the middle of the fetch that holds this row
    bool forgetLateBreaks = false;      // those that come between two calls
    bool ignoreBreaks = false;          // while a statement runs
    bool plainErrors = false;           // errors without the marker exchange before them
    bool hideTransactions = false;      // the user may not run DBMS_TRANSACTION
    int passwordExpiresInDays = -1;     // 0: expired (error 28001), more: a warning with the logon
  };

  StandInServer();
  explicit StandInServer(Options options);
  ~StandInServer();
  StandInServer(const StandInServer&) = delete;
  StandInServer& operator=(const StandInServer&) = delete;

  uint16_t Port() const;
  // "127.0.0.1:PORT:SID"
  std::string Address() const;
  void SetFaults(const Faults& faults);
  // Runs statements as the given user, each committed; raises std::runtime_error with the server's message.
  void Execute(const std::string& sql, const std::string& user = "SCOTT");
  // The texts of all statements executed so far, in order, and forgets them.
  std::vector<std::string> TakeStatements();
  // Calls answered so far, those of all sessions.
  int64_t Calls() const;
  // Number of sessions that are connected now.
  int Sessions() const;
  // Cuts every connection, as when a server dies. New ones are accepted.
  void DropSessions();
  // Closes the port and ends all sessions. The destructor does it, too.
  void Stop();

 private:
  struct State;
  std::shared_ptr<State> FState;
};

}  // namespace tervak

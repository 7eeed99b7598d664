// One client's session: the conversation on the wire.
//
// connection.cpp and logon_calls.cpp bring it up, calls.cpp has its calls and what ends each; execute.cpp runs statements,
// rows.cpp, object_images.cpp and lob_calls.cpp send and read values.
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "server/engine/engine.h"
#include "server/server.h"
#include "server/session/logon.h"
#include "server/session/wire.h"

namespace tervak::standin {

Kind KindOf(int type);  // a data type's number

class Session {
 public:
  Session(int socket, const std::atomic<bool>& stopping, std::shared_ptr<Database> database,
          const StandInServer::Faults& faults, int id, uint16_t port,
          std::function<void(const std::string&)> log);
  void Run();  // until the client or a fault ends it

 private:
  // What a bind or a define says of its buffer.
  struct Buffer {
    int type = 0, flags = 0, size = 0, most = 0, form = 0, prefetch = 0, object = 0;
    int64_t more = 0;
    Type AsType() const;
    bool Array() const { return flags & 0x40; }
  };
  struct Cursor {
    int id = 0;
    ParsedPtr parsed;  // none after a text that was refused: only a new one helps
    std::vector<Buffer> binds, defines;
    std::shared_ptr<Rows> rows;
    Translated query;      // translated for the binds' types
    uint64_t version = 0;  // of the catalogue it was translated with
    std::string schema;
    std::vector<std::string> last;  // the row before, for the bit vector
    bool ended = false;
    bool refused = false;  // a statement of it was, which the end of each later call tells
  };
  struct BatchError {
    int code, row;
    std::string text;
  };
  // What the end of a call says.
  struct End {
    int64_t rows = 0;
    int error = 0, position = 0, cursor = 0, kind = 0;
    std::string text, rowid;
    int64_t iterations = 0;
    bool parameters = false;   // an error of a change comes behind a message 08
    bool largeValues = false;  // rows with LOBs or XMLTYPE were sent
    std::vector<BatchError> batch;
    std::vector<int64_t> rowsOfIterations;
  };
  struct ExecuteRequest {
    int64_t options = 0, cursor = 0;
    int64_t ahead = 0;  // rows wanted with the description
    std::vector<int64_t> vector;
    int64_t Iterations() const { return vector[1]; }
  };

  bool Connect();
  bool Accept(const Packet& connect);
  std::string ConnectData(const Packet& connect);
  void Refuse(int error);
  bool NetworkServices();
  void Negotiate();
  void ProtocolMessage();
  void DataTypes();
  struct LogonFields {
    std::string user;
    int64_t mode = 0;
    std::map<std::string, std::string> pairs;
  };
  LogonFields ReadLogon();
  void LogonOne();
  void LogonTwo();
  bool CheckPassword(std::map<std::string, std::string>& pairs);
  void ChangePassword(const std::string& encrypted);
  void PutExpiryWarning();
  void PutSessionFacts();
  void SendVersion();

  std::string ReadName(int64_t length);  // the user's name, or a statement
  int ReadSequence();
  void RequestRead();  // refuses what is left of it
  void Piggyback();
  void Call(int function);
  void Execute();
  void ExecuteAgain(bool fetch);
  void Fetch();
  void LobCall(bool answer);
  struct LobRequest;
  LobRequest ReadLobRequest();
  void CallFile(LobRequest& request);
  void CallLob(LobRequest& request);
  void PutLobData(std::string_view data);
  Cursor& ParseCursor(int64_t id, std::string text);
  void ReadExecute(ExecuteRequest& request, Cursor*& cursor);
  void RunCursor(Cursor& cursor, const ExecuteRequest& request);
  void RunQuery(Cursor& cursor, const ExecuteRequest& request, std::vector<BindValue>& values, End& end);
  void RunChange(const Cursor& cursor, std::vector<std::vector<BindValue>>& values, bool collect, End& end);
  void PutReturned(const Cursor& cursor, const std::vector<Change>& changes);
  void RunPlsql(const Cursor& cursor, std::vector<std::vector<BindValue>>& values, bool resultsWanted,
                End& end);
  void ReadValues(const Cursor& cursor, std::vector<std::vector<BindValue>>& all, int64_t iterations);
  Datum ReadValue(const Buffer& buffer);
  std::vector<Buffer> ReadBuffers(int64_t count);

  void PutDescription(const std::vector<Column>& columns, bool whole);
  void PutRows(Cursor& cursor, int64_t most, bool bitVectors, End& end);
  bool NextRow(Cursor& cursor, End& end);
  void PutColumn(const Column& column, int position);
  void PutValue(const Column& column, const Buffer* define, std::string_view value);
  void PutScalar(const Type& type, const Buffer* define, std::string_view value);
  void PutPlain(std::string_view value);
  void PutLong(std::string_view value);
  void PutLob(const Type& type, const Buffer* define, std::string_view value);
  void PutObject(const Type& type, std::string_view value);
  Datum ReadObject(const Type& type);
  std::string PartImage(const Type& type, std::string_view value);
  std::string ReadPart(const Type& type, std::string_view image);
  std::string ReadParts(int type, std::string_view& image);
  void PutOut(const Buffer& buffer, const BindValue& value, const Datum& item, bool cut);
  size_t MarkRepeated(Cursor& cursor, const std::vector<std::string_view>& cells, std::string& bits);
  void FailAfterRow();
  void PutRowid(std::string_view text);
  std::string LogicalRowid(std::string_view text) const;
  void PutNoRowid(const End& end);
  void PutServerMessages();
  void PutSettings(const std::vector<std::pair<std::string, int>>& settings);
  void PutCursor(std::shared_ptr<Rows> rows);
  void PutDirections(const std::vector<int>& directions, int64_t iterations);
  void PutParameters(const std::vector<int64_t>* rowsOfIterations = nullptr);
  std::string ZoneSetting() const;
  void PutEnd(const End& end);
  void PutEnd() { PutEnd(End()); }
  void PutStatus();
  void PutCallStatus();
  void Fail(const OraError& error) { Fail(error, End()); }
  void Fail(const OraError& error, End end);
  void MarkerExchange();

  std::string Locator(std::string_view id, Kind kind) const;
  std::string LobId(std::string_view locator) const;
  std::string FileOf(std::string_view locator) const;  // directory, a zero byte, name
  Cursor& FindCursor(int64_t id);
  Cursor& NewCursor();

  Wire FWire;
  std::shared_ptr<Database> FDatabase;
  const StandInServer::Options& FOptions;
  StandInServer::Faults FFaults;
  int FId;
  uint16_t FPort;
  std::function<void(const std::string&)> FLog;

  int FLevel = 4;
  bool FBareNames = false;  // no length byte before the user's name and statements
  bool FZoneChanged = false;
  uint8_t FCap15 = 0, FCap16 = 0, FCap37 = 0;
  bool FLongStrings = false;
  std::set<int> FTypes;
  std::string FMissing;  // why the data-type table is not enough

  std::string FUser;
  std::unique_ptr<LogonKeys> FKeys;
  std::unique_ptr<Engine> FEngine;
  std::map<int, std::unique_ptr<Cursor>> FCursors;
  int FNextCursor = 0;
  int FSequence = 0;  // of the call
  int FMessages = 0;
  bool FPending = false;  // the client's message was not read to its end
  int64_t FRowsSent = 0;
  int FCurrentCursor = 0, FCurrentKind = 0;
  std::set<std::string> FOpenFiles;
};

}  // namespace tervak::standin

// A session's calls by their numbers, and what ends every answer.
//
//   call        03, function, sequence number, from level 18 a token (0), fields
//   piggy-back  11, function, sequence number, token, fields; the call follows in the same packet
//   end of call 04, status, the server's count, rows, error, 2 array errors, cursor, position, kind, fatal
//               (byte), flags, cursor options, 2 bytes, ROWID (object, file, a byte, block, slot), system error,
//               a byte, the call's sequence number (byte), filler, iterations, logical ROWID (text), 3 lists of
//               batch errors, from level 7 error and rows again, from 14 kind again and 0; the error's text
//   status      09, status, the server's count
#include <algorithm>

#include "server/session/messages.h"
#include "server/session/session.h"
#include "server/values/zones.h"

namespace tervak::standin {

static constexpr int kTimeZoneSetting = 0xa3, kSchemaSetting = 0xa8;

// ---- ends

void Session::MarkerExchange() {
  FWire.Out().clear();
  // Some old servers call a break 3.
  FWire.WritePacket(kMarker,
                    FOptions.level == 6 ? std::string("\x01\0\x03", 3) : std::string("\x01\0\x01", 3));
  FWire.WritePacket(kMarker, std::string("\x01\0\x02", 3));
  for (;;) {  // what the client was still sending is dropped
    Packet p = FWire.ReadPacket();
    if (p.type == kMarker && p.body.size() == 3 && p.body[2] == 2) break;
  }
  FWire.DropInput();
}

void Session::Fail(const OraError& e, End end) {
  if (FPending || (e.code == 1013 ? FWire.BreakPending() : !FFaults.plainErrors)) MarkerExchange();
  FPending = false;
  end.error = e.code;
  end.text = e.what();
  end.position = e.position;
  if (!end.cursor) end.cursor = FCurrentCursor;
  if (!end.kind) end.kind = FCurrentKind;
  if (end.parameters) {
    FWire.PutByte(mParameters);
    FWire.PutInt(6);
    for (int i = 0; i < 10; ++i) FWire.PutInt(0);
  }
  PutEnd(end);
}

// Settings and numbers that some servers send ahead of the end.
void Session::PutServerMessages() {
  if (FLevel >= 12 && FZoneChanged) {
    FWire.PutByte(mServer), FWire.PutByte(5);
    FWire.PutInt(1), FWire.PutByte(0x10);
    FWire.PutInt(1), FWire.PutByte(0x16);
    PutSettings({{ZoneSetting(), kTimeZoneSetting}});
    FWire.PutInt(0);
  }
  FZoneChanged = false;
  if (FLevel == 12) FWire.PutByte(mServer), FWire.PutByte(2), FWire.PutText(std::to_string(82000 + FId));
}

void Session::PutCallStatus() {
  if (FCap15 & 1) FWire.PutInt(FEngine && FEngine->InTransaction() ? 3 : 1);
  if (FCap16 & 0x10) FWire.PutInt(++FMessages & 0xffff);
}

void Session::PutStatus() {
  PutServerMessages();
  FWire.PutByte(mStatus);
  PutCallStatus();
}

void Session::PutEnd(const End& e) {
  Wire& w = FWire;
  PutServerMessages();
  auto cursor = FCursors.find(e.cursor);
  const bool refused = cursor != FCursors.end() && cursor->second->refused;
  w.PutByte(mEndOfCall);
  PutCallStatus();
  w.PutInt(e.rows & 0xffffffff);
  w.PutInt(e.error & 0xffff);
  w.PutInt(0), w.PutInt(0);
  w.PutInt(e.cursor);
  // Not 0 after success either, as servers have it.
  w.PutInt(e.error == 0 && e.kind ? 12 : e.position);
  w.PutByte(e.kind);
  w.PutByte(0);
  w.PutInt(e.largeValues ? 0x20 : 0);
  w.PutInt(refused ? 2 : 0);
  w.PutByte(0), w.PutByte(0);
  if (e.rowid.empty())
    PutNoRowid(e);
  else
    PutRowid(e.rowid);
  w.PutInt(0);
  w.PutByte(0);
  w.PutByte(FSequence);
  w.PutInt(e.error == 3137);
  w.PutInt(e.iterations);
  if (e.rowid.empty())
    w.PutInt(0);
  else
    w.PutText(LogicalRowid(e.rowid));
  const auto count = static_cast<int64_t>(e.batch.size());
  auto list = [&](auto put) {
    w.PutInt(count);
    if (count) w.PutByte(1);
    for (auto& b : e.batch) put(b);
  };
  list([&](const BatchError& b) { w.PutInt(b.code); });
  list([&](const BatchError& b) { w.PutInt(b.row); });
  list([&](const BatchError& b) {
    w.PutInt(static_cast<int64_t>(b.text.size()));
    w.PutBytes(b.text);
    w.PutRaw(std::string(2, '\0'));
  });
  if (FLevel >= 7) w.PutInt(e.error), w.PutInt(e.rows);
  if (FLevel >= 14) w.PutInt(e.kind), w.PutInt(0);
  if (e.error) w.PutBytes(e.text + "\n");
}

// No ROWID is all zeros, or, after errors and queries, has the object FFFFFFFF.
void Session::PutNoRowid(const End& e) {
  const bool ones = e.error || e.kind == kQueryKind;
  FWire.PutInt(ones ? 0xffffffff : 0), FWire.PutInt(0);
  FWire.PutByte(0);
  FWire.PutInt(0), FWire.PutInt(0);
}

// ---- cursors

Session::Cursor& Session::FindCursor(int64_t id) {
  auto found = FCursors.find(static_cast<int>(id));
  if (found == FCursors.end()) Raise(1001);
  return *found->second;
}

Session::Cursor& Session::NewCursor() {
  if (FCursors.size() >= 300) throw OraError(1000, "maximum open cursors exceeded");
  do FNextCursor = FNextCursor % 60000 + 1;
  while (FCursors.count(FNextCursor));
  auto& c = FCursors[FNextCursor] = std::make_unique<Cursor>();
  c->id = FNextCursor;
  return *c;
}

int Session::ReadSequence() {
  int sequence = FWire.Byte();
  if (FLevel >= 18 && FWire.Int() != 0) throw BadField("a token that is not 0");
  return sequence;
}

std::string Session::ReadName(int64_t length) {
  if (length < 0 || length > 64 * 1024 * 1024) throw BadField("a text of " + std::to_string(length));
  if (FBareNames) return FWire.Raw(length);
  std::string name = FWire.Bytes();
  if (static_cast<int64_t>(name.size()) != length)
    throw BadField("a text of " + std::to_string(length) + " with " + std::to_string(name.size()));
  return name;
}

void Session::RequestRead() {
  if (size_t rest = FWire.Unread()) throw BadField(std::to_string(rest) + " bytes too many");
  FPending = false;
}

void Session::Piggyback() {
  int function = FWire.Byte();
  ReadSequence();
  switch (function) {
    case fCloseCursors:
      if (!FWire.Pointer()) throw BadField("no cursors to close");
      for (int64_t n = FWire.Int(); n > 0; --n) {
        int64_t id = FWire.Int();
        if (id == 0) throw BadField("cursor 0 to close");
        if (!FCursors.erase(static_cast<int>(id))) FLog("-- closed an unknown cursor " + std::to_string(id));
      }
      break;
    case fSwitchSession: {
      int64_t id = FWire.Int();
      FWire.Int(), FWire.Int();
      if (id != FId) throw Disconnected("switched to an unknown session");
      break;
    }
    case fClientReport: {
      FWire.Pointer();
      int64_t length = FWire.Int();
      FWire.Int();
      FWire.Raw(length);
      break;
    }
    case fLob:
      LobCall(false);
      break;
    default:
      throw BadField("piggy-back " + std::to_string(function));
  }
}

void Session::Call(int function) {
  if (function == fLogonOne) return LogonOne();
  if (function == fLogonTwo) return LogonTwo();
  if (!FEngine) throw OraError(1012, "not logged on");
  auto plain = [&](auto action) {
    RequestRead();
    action();
    PutStatus();
  };
  switch (function) {
    case fVersion:
      return SendVersion();
    case fExecute:
      return Execute();
    case fExecuteAgain:
      return ExecuteAgain(false);
    case fExecuteAndFetch:
      return ExecuteAgain(true);
    case fFetch:
      return Fetch();
    case fLob:
      return LobCall(true);
    case fRollback:
      return plain([&] { FEngine->Rollback(); });
    case fPing:
      return plain([] {});
    case fCommit:
    case fLogOff:
      return plain([&] { FEngine->Commit(); });
    default:
      throw OraError(3001, "unimplemented feature: call " + std::to_string(function));
  }
}

// ---- settings

// The session's time zone as an INTERVAL DAY TO SECOND.
std::string Session::ZoneSetting() const {
  Interval zone;
  zone.major = ZoneMinutes(FEngine->Nls("TIME_ZONE"), Moment::Now().Seconds()) * 60;
  return zone.DsWire();
}

// Each an empty text, the value and its key.
void Session::PutSettings(const std::vector<std::pair<std::string, int>>& settings) {
  for (auto& [value, key] : settings) FWire.PutText(""), FWire.PutText(value), FWire.PutInt(key);
}

// The answer to a statement: six numbers (change number, 0, cursor, three unknown), an empty text, the session
// settings that changed, 0, and when the client asked for it the rows of each iteration.
void Session::PutParameters(const std::vector<int64_t>* rowsOfIterations) {
  static const std::map<std::string, int> keys = {{"NLS_CURRENCY", 0},
                                                  {"NLS_ISO_CURRENCY", 1},
                                                  {"NLS_NUMERIC_CHARACTERS", 2},
                                                  {"NLS_DATE_FORMAT", 7},
                                                  {"NLS_DATE_LANGUAGE", 8},
                                                  {"NLS_TERRITORY", 9},
                                                  {"NLS_SORT", 0xb},
                                                  {"NLS_CALENDAR", 0xc},
                                                  {"NLS_LANGUAGE", 0x10},
                                                  {"NLS_COMP", 0x32},
                                                  {"NLS_DUAL_CURRENCY", 0x34},
                                                  {"NLS_TIME_FORMAT", 0x39},
                                                  {"NLS_TIMESTAMP_FORMAT", 0x3a},
                                                  {"NLS_TIME_TZ_FORMAT", 0x3b},
                                                  {"NLS_TIMESTAMP_TZ_FORMAT", 0x3c},
                                                  {"NLS_LENGTH_SEMANTICS", 0x3d},
                                                  {"NLS_NCHAR_CONV_EXCP", 0x3e}};
  Wire& w = FWire;
  std::vector<std::pair<std::string, int>> settings;
  for (auto& name : FEngine->FSessionChanges) {
    auto found = keys.find(name);
    if (found != keys.end()) settings.emplace_back(FEngine->Nls(name), found->second);
    if (name == "CURRENT_SCHEMA") settings.emplace_back(FEngine->schema, kSchemaSetting);
    if (name == "TIME_ZONE" && FLevel >= 12) FZoneChanged = true;  // goes with a message of its own
    if (name == "TIME_ZONE" && FLevel < 12) settings.emplace_back(ZoneSetting(), kTimeZoneSetting);
  }
  FEngine->FSessionChanges.clear();
  w.PutByte(mParameters);
  w.PutInt(6);
  for (int64_t v : {204473, 0, FCurrentCursor, 0, 0, 0}) w.PutInt(v);
  w.PutInt(0);
  w.PutInt(static_cast<int64_t>(settings.size()));
  PutSettings(settings);
  w.PutInt(0);
  if (!rowsOfIterations) return;
  w.PutInt(static_cast<int64_t>(rowsOfIterations->size()));
  for (int64_t rows : *rowsOfIterations) w.PutInt(rows);
}

}  // namespace tervak::standin

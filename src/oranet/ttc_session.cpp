#include "tervak/oranet/ttc_session.h"

#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "tervak/crypto/logon_keys.h"
#include "tervak/oranet/client_identity.h"
#include "tervak/oranet/lob_blocks.h"
#include "tervak/oranet/lob_locator.h"
#include "tervak/oranet/negotiation.h"
#include "tervak/oranet/network_services.h"
#include "tervak/oranet/protocol_settings.h"
#include "tervak/oranet/requests.h"
#include "tervak/oranet/server_address.h"
#include "tervak/oranet/temporary_lobs.h"
#include "tervak/oranet/value_types.h"
#include "tervak/oratypes/zones.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"
#include "tervak/transport/io_handler.h"

namespace tervak {
namespace {

constexpr int kNoMoreRows = 1403, kBatchErrors = 24381;
constexpr int kExpiresSoon = 28002, kExpiredInGrace = 28011;  // warnings: the logon has succeeded
constexpr int kNoListener = 12541, kRefusedRequest = 3137;
constexpr int kMaxRedirects = 5;
constexpr int kPingTimeout = 30;  // seconds
enum : uint32_t { lbLogon = 0x1, lbWithPassword = 0x100 };

// Only TNetError leaves a session.
template <class F>
auto AsNetError(F&& step) {
  try {
    return step();
  } catch (const TNetError&) {
    throw;
  } catch (const SocketException& e) {
    throw TNetError(-1, u"NET: " + e.Message());
  } catch (const Exception& e) {
    throw TNetError(-1, e.Message());
  } catch (const TAnswerRestarted&) {
    ThrowProtocolError(u"a break outside a call");
  }
}

uint32_t ModeBits(uint32_t mode) {
  static constexpr uint32_t kBits[][2] = {{lmSysDba, 0x20},     {lmSysOper, 0x40},
                                          {lmSysAsm, 0x400000}, {lmSysBackup, 0x1000000},
                                          {lmSysDg, 0x2000000}, {lmSysKm, 0x4000000}};
  uint32_t bits = 0;
  for (const auto& [own, wire] : kBits)
    if (mode & own) bits |= wire;
  return bits;
}

AnsiString SessionSettings() {
  const time_t now = time(nullptr);
  tm local{};
  localtime_r(&now, &local);
  const long minutes = std::labs(local.tm_gmtoff) / 60;
  char text[128];
  snprintf(text, sizeof text,
           "ALTER SESSION SET TIME_ZONE='%c%02ld:%02ld' NLS_LANGUAGE='AMERICAN' NLS_TERRITORY='AMERICA'",
           local.tm_gmtoff < 0 ? '-' : '+', minutes / 60, minutes % 60);
  return text;
}

std::vector<TLogonPair> ClientPairs() {
  const TClientIdentity& client = ClientIdentity();
  return {{"AUTH_TERMINAL", "unknown", 0},
          {"AUTH_PROGRAM_NM", client.Program, 0},
          {"AUTH_MACHINE", client.Host, 0},
          {"AUTH_PID", std::to_string(getpid()), 0},
          {"AUTH_SID", client.User, 0}};
}

String VersionBanner(uint32_t version, const String& kind) {
  struct TParts {
    int Bits[5];
  };
  const TParts parts = version >> 24 >= 18 ? TParts{{8, 8, 4, 8, 4}} : TParts{{8, 4, 8, 4, 8}};
  String banner = u"Oracle Database Release ";
  int shift = 32;
  for (const int bits : parts.Bits) {
    shift -= bits;
    banner += IntToStr(static_cast<int>(version >> shift & ((1u << bits) - 1))) + (shift ? u"." : u" ");
  }
  return banner + kind;
}

const TLogonPair* FindPair(const std::vector<TLogonPair>& pairs, AnsiView key) {
  const auto found =
      std::find_if(pairs.begin(), pairs.end(), [&](const TLogonPair& p) { return p.Key == key; });
  return found == pairs.end() ? nullptr : &*found;
}

AnsiString ValueOf(const std::vector<TLogonPair>& pairs, AnsiView key) {
  const TLogonPair* pair = FindPair(pairs, key);
  return pair ? pair->Value : AnsiString();
}

uint32_t NumberOf(const std::vector<TLogonPair>& pairs, AnsiView key, uint32_t fallback) {
  const auto number = TryStrToInt64(FromUtf8(ValueOf(pairs, key)));
  return number && *number >= 0 && *number <= 0xFFFFFFFF ? static_cast<uint32_t>(*number) : fallback;
}

TLogonChallenge ChallengeOf(const std::vector<TLogonPair>& pairs) {
  TLogonChallenge challenge;
  const TLogonPair* salt = FindPair(pairs, "AUTH_VFR_DATA");
  if (!salt) ThrowProtocolError(u"a logon without a verifier");
  challenge.Verifier = salt->Flag;
  challenge.Salt = FromHex(salt->Value);
  challenge.SessionKey = FromHex(ValueOf(pairs, "AUTH_SESSKEY"));
  challenge.MixingSalt = FromHex(ValueOf(pairs, "AUTH_PBKDF2_CSK_SALT"));
  challenge.PasswordRounds = NumberOf(pairs, "AUTH_PBKDF2_VGEN_COUNT", challenge.PasswordRounds);
  challenge.MixingRounds = NumberOf(pairs, "AUTH_PBKDF2_SDER_COUNT", challenge.MixingRounds);
  return challenge;
}

// What answers the challenge, in the order of recorded clients.
std::vector<TLogonPair> ProofPairs(TLogonKeys& keys, const String& password,
                                   const std::vector<TLogonPair>& client, const AnsiString& connectData) {
  std::vector<TLogonPair> pairs = {{"AUTH_PASSWORD", keys.EncryptPassword(password), 0}};
  if (const AnsiString speedy = keys.SpeedyKey(); !speedy.empty())
    pairs.push_back({"AUTH_PBKDF2_SPEEDY_KEY", speedy, 0});
  pairs.push_back({"AUTH_SESSKEY", keys.EncryptedClientKey(), 1});
  pairs.insert(pairs.end(), client.begin(), client.end() - 1);  // all but AUTH_SID
  pairs.push_back({"AUTH_ALTER_SESSION", SessionSettings() + '\0', 1});
  pairs.push_back({"SESSION_CLIENT_DRIVER_NAME", "tervak", 0});
  pairs.push_back({"SESSION_CLIENT_VERSION", "387579904", 0});
  pairs.push_back({"SESSION_CLIENT_LOBATTR", "1", 0});
  // Pieces were never recorded in a logon, and this is only for information.
  constexpr size_t kOnePiece = 252;
  if (connectData.size() <= kOnePiece) pairs.push_back({"AUTH_CONNECT_STRING", connectData, 0});
  pairs.push_back({"AUTH_ACL", "4400", 0});
  return pairs;
}

// Whether the columns have CLOBs that can come with the rows, which takes a description of every column.
bool WantsDefines(const std::vector<TColumn>& columns) {
  bool clobs = false;
  for (const TColumn& column : columns) {
    const TValueType* const type = FindValueType(column.Type);
    if (!type || !type->CanDefine) return false;
    clobs |= column.Type == otClob;
  }
  return clobs;
}

// A cursor that a block or a row gave has none yet.
TRowSet& RowsOf(TCursor& cursor) {
  if (!cursor.Rows) {
    if (!cursor.Id || cursor.Columns.empty()) ThrowOracleError(1002);
    cursor.Rows = std::make_unique<TRowSet>();
    cursor.Rows->SetColumns(cursor.Columns);
  }
  return *cursor.Rows;
}

}  // namespace

class TTCSession::Impl {
 public:
  Impl() : Reader(Stream) {}

  // `inOneGo`: the negotiation may wait for the logon, where the server allows it.
  void Connect(const TConnectSettings& settings, bool inOneGo = true);
  std::optional<TNetError> Logon(const TLogonRequest& request);
  bool Execute(TCursor& cursor, const TExecuteRequest& request);  // whether binds have received values
  void FetchCall(TCursor& cursor, uint32_t rows);
  void GiveUpLobs(TCursor& cursor);  // no more rows will come
  TLocalTimeShift LocalTimeShift();

  // Starts a call: what waits to travel along goes first.
  TRequestWriter& Begin();
  // Sends what was written since Begin and reads the answer. Raises the server's error, unless it is
  // `accepted`.
  void Call(TAnswer& answer, int accepted = 0, int alsoAccepted = 0);
  void Discard(uint32_t cursor) {  // of the server: closed with the next call
    if (cursor) ClosedCursors.push_back(cursor);
  }
  void Simple(TFunction function) {
    TAnswer answer(Reader, TCallKind::Plain);
    Reader.Begin({});
    Begin().Call(function);
    Call(answer);
  }

  TAnswer LobCall(Bytes& locator, TLobRequest request, Bytes* data = nullptr, int accepted = 0);

  TNetPacketStream Stream;
  TMessageReader Reader;
  TRequestWriter Writer;
  TServerTraits Traits;
  String Banner;
  uint32_t Version = 0;
  bool LoggedOn = false;
  std::vector<uint32_t> ClosedCursors;
  TTemporaryLobs TemporaryLobs;
  bool WritesLobsByBlock = false;  // the server has refused the protocol's own calls
  std::function<Bytes(const TColumn&, std::span<const uint8_t>)> NewLob;  // a temporary one with a value

 private:
  void Open(const TConnectSettings& settings, const TServerTarget& target);
  void ExchangeServices();
  void Negotiate();
  void Agree();
  void ReadNegotiation();
  std::vector<TLogonPair> SendUser(AnsiView user, uint32_t mode, std::span<const TLogonPair> client);
  void SetClientIdentifier(const AnsiString& identifier);
  bool UsesDefines(const std::vector<TColumn>& columns) const {
    return !Writer.RowsWithLocators && WantsDefines(columns);
  }
  void RunForLocators(TCursor& cursor);
  void ReadFetched(TCursor& cursor, TAnswer& answer);
  void KeepSharedLobs(TCursor& cursor);
  void SettleLateBreak();

  std::optional<TLocalTimeShift> FLocalShift;
  TConnectSettings FSettings;
  AnsiString FConnectData;
  bool FNegotiated = false;
  bool FDefinesWork = false;  // the server is known to take them
  bool FLateBreak = false;    // a break went out when its call had been answered: it may hit the next one
};

// --- Connecting

void TTCSession::Impl::Connect(const TConnectSettings& settings, bool inOneGo) {
  if (Stream.Connected()) throw TNetError(-1, u"The session is connected already");
  if (settings.Http.Enabled)
    throw TNetError(-1, u"NET: Connections through an HTTP tunnel are not supported");
  if (settings.SSL.Enabled && !settings.IOHandler)
    throw TNetError(-1, u"NET: SSL needs an I/O handler that carries the connection");
  constexpr size_t kLongestLogon = 4 << 20;
  Reader.LongestAnswer = kLongestLogon;
  FSettings = settings;
  LoggedOn = false;
  FLateBreak = false;
  FLocalShift.reset();
  ClosedCursors.clear();
  TemporaryLobs = {};
  WritesLobsByBlock = FDefinesWork = false;
  Writer = TRequestWriter();

  const std::vector<TServerTarget> targets = TNetServerAddress::Targets(settings.Server);
  for (size_t i = 0;; ++i) {
    try {
      Open(settings, targets[i]);
      break;
    } catch (const TNetError&) {
      if (i + 1 == targets.size()) throw;
    } catch (const SocketException& e) {
      if (i + 1 == targets.size()) throw TNetError(kNoListener, u"NET: " + e.Message());
    }
  }
  try {
    if (Stream.ServicesWanted()) ExchangeServices();
    FNegotiated = false;
    if (!inOneGo || !Stream.LogonInOneGo()) Negotiate();
  } catch (...) {
    Stream.Close();
    throw;
  }
}

void TTCSession::Impl::Open(const TConnectSettings& settings, const TServerTarget& first) {
  TServerTarget target = first;
  for (int redirects = 0; redirects <= kMaxRedirects; ++redirects) {
    if (!SameText(target.Protocol, u"TCP") && !(SameText(target.Protocol, u"TCPS") && settings.IOHandler))
      throw TNetError(-1, SameText(target.Protocol, u"TCPS")
                              ? String(u"NET: Protocol tcps needs an I/O handler that carries the connection")
                              : Format(u"NET: Protocol %s is not supported", target.Protocol));
    std::unique_ptr<TCRVio> stream;
    if (settings.IOHandler) {
      stream = settings.IOHandler->Open(target.Host, target.Port, settings.ConnectTimeout);
    } else {
      auto tcp = std::make_unique<TCRVioTcp>(target.Host, target.Port, settings.IPVersion);
      tcp->SetConnectTimeout(settings.ConnectTimeout);
      tcp->SetProxy(settings.Proxy);
      tcp->Connect();
      stream = std::move(tcp);
    }
    Stream.SetReadTimeout(settings.ConnectTimeout ? settings.ConnectTimeout : kLongestSilence);
    Stream.SetPeer(Format(u"%s:%d", target.Host, target.Port));
    const auto redirect =
        Stream.ConnectToAddress(std::move(stream), target.ConnectData, redirects > 0, settings.IOHandler);
    FConnectData = target.ConnectData;
    if (!redirect) return;
    TServerTarget next = TNetServerAddress::Targets(FromUtf8(redirect->Address)).front();
    next.ConnectData = redirect->ConnectData.empty() ? target.ConnectData : redirect->ConnectData;
    target = std::move(next);
  }
  throw TNetError(-1, u"NET: The listener redirects the connection again and again");
}

void TTCSession::Impl::ExchangeServices() {
  Stream.WriteMessage(ServicesRequest(), false);
  TWireBuffer answer;
  const auto view = [&] { return std::span<const uint8_t>(answer.Data(), answer.Size()); };
  try {
    while (answer.Size() < 6 || answer.Size() < ServicesLength(view()))
      if (!Stream.ReadData(answer)) answer.Truncate(0);
  } catch (const TNetError& e) {
    if (e.Code() != 3113) throw;
    throw TNetError(3113,
                    e.Message() +
                        u" (while encryption and checksums were agreed on: the server may require them, and "
                        u"this client does not offer them)");
  }
  CheckServicesAnswer(view());
}

void TTCSession::Impl::Negotiate() {
  Writer.Clear();
  WriteProtocolRequest(Writer);
  Stream.WriteMessage(Writer.Data());
  Reader.Begin({});
  Traits = ReadProtocolAnswer(Reader);

  Writer.Clear();
  WriteDataTypes(Writer, Traits.Level);
  Stream.WriteMessage(Writer.Data());
  Reader.Begin({});
  ReadDataTypesAnswer(Reader);
  Agree();
}

void TTCSession::Impl::Agree() {
  Reader.Level = Writer.Level = Traits.Level;
  Reader.LongPieces = Writer.LongPieces = Traits.LongPieces;
  if (Traits.MarkedRequests) Stream.MarkRequests();
  FNegotiated = true;
}

// Where the negotiation travels with the logon, its answers come first.
void TTCSession::Impl::ReadNegotiation() {
  try {
    Traits = ReadProtocolAnswer(Reader);
    ReadDataTypesAnswer(Reader);
  } catch (const TAnswerRestarted&) {  // refused; only the end of the call comes
    Reader.Restart();
  }
  Agree();
}

// --- Calls

TRequestWriter& TTCSession::Impl::Begin() {
  if (!Stream.Connected()) ThrowOracleError(3114);
  if (FLateBreak && LoggedOn) SettleLateBreak();
  Writer.Clear();
  if (!ClosedCursors.empty()) {
    Writer.CloseCursors(ClosedCursors);
    ClosedCursors.clear();
  }
  Bytes freed;
  for (const Bytes& locator : TemporaryLobs.TakeFreed())
    freed.insert(freed.end(), locator.begin(), locator.end());
  if (!freed.empty()) Writer.Lob({.Operation = loFreeList, .Locator = freed}, true);
  return Writer;
}

void TTCSession::Impl::Call(TAnswer& answer, int accepted, int alsoAccepted) {
  answer.Sequence = Writer.Sequence();
  try {
    Stream.BeginCall();
    Stream.WriteMessage(Writer.Data());
    if (!FNegotiated) ReadNegotiation();
    answer.Read();
    FLateBreak = Stream.EndCall();
  } catch (...) {
    Stream.EndCall();
    Stream.Close();
    throw;
  }
  const int error = answer.End.Error;
  if (error && error != accepted && error != alsoAccepted)
    throw TNetError(error, answer.End.Text.empty() ? Format(u"ORA-%.5d", error) : FromUtf8(answer.End.Text));
}

// Whether a server forgets a break that comes between two calls, or breaks off the next one, is unproven. So the
// next one is a ping: unlike a user's statement it can be sent again.
void TTCSession::Impl::SettleLateBreak() {
  TMessageReader reader(Stream);
  reader.Level = Traits.Level;
  reader.LongPieces = Traits.LongPieces;
  TAnswer answer(reader, TCallKind::Plain);
  const auto ping = [&] {
    Writer.Clear();
    Writer.Call(fnPing);
    answer.Sequence = Writer.Sequence();
    reader.Begin({});
    Stream.WriteMessage(Writer.Data());
    answer.Read();
  };
  const int timeout = Stream.ReadTimeout();
  try {
    Stream.SetReadTimeout(kPingTimeout);
    ping();
    if (answer.End.Error == kCancelled) {
      answer.Restart();
      ping();
    }
    Stream.SetReadTimeout(timeout);
  } catch (...) {
    Stream.Close();
    throw;
  }
  FLateBreak = false;
  if (answer.End.Error) throw TNetError(answer.End.Error, FromUtf8(answer.End.Text));
}

// --- Logging on

// Gives back what the server asks of this user. The first packet may hold the whole negotiation, too; a server
// that refuses it gets one thing after the other, on a new connection.
std::vector<TLogonPair> TTCSession::Impl::SendUser(AnsiView user, uint32_t mode,
                                                   std::span<const TLogonPair> client) {
  const bool inOneGo = !FNegotiated;
  try {
    TAnswer answer(Reader, TCallKind::Logon);
    Reader.Begin({});
    Begin();
    if (inOneGo) {
      Writer.Level = kClientLevel;
      WriteWholeNegotiation(Writer);
    }
    Writer.Logon(fnLogonName, user, mode, client);
    Call(answer);
    return std::move(answer.Pairs);
  } catch (const TNetError& e) {
    const bool refused = e.Code() == 3120 || e.Code() == kRefusedRequest ||  // the protocol's own errors
                         (!Stream.Connected() && e.Code() != 12170 && Reader.TakeBuffer().Size() == 0);
    if (!inOneGo || !refused) throw;
  }
  Stream.Close();
  Connect(FSettings, false);
  return SendUser(user, mode, client);
}

std::optional<TNetError> TTCSession::Impl::Logon(const TLogonRequest& request) {
  const AnsiString user = ToUtf8(request.Username);
  const std::vector<TLogonPair> client = ClientPairs();
  const uint32_t mode = lbLogon | ModeBits(request.Mode);

  TLogonKeys keys(ChallengeOf(SendUser(user, mode, client)), request.Username, request.Password);

  TAnswer proof(Reader, TCallKind::Logon);
  Reader.Begin({});
  Begin().Logon(fnLogonKeys, user, mode | lbWithPassword,
                ProofPairs(keys, request.Password, client, FConnectData));
  Call(proof, kExpiresSoon, kExpiredInGrace);
  if (!keys.ServerProved(ValueOf(proof.Pairs, "AUTH_SVR_RESPONSE"))) {
    Stream.Close();
    throw TNetError(-1,
                    u"NET: The server has not proved that it knows the password; the connection is refused");
  }
  LoggedOn = true;
  Reader.LongestAnswer = TMessageReader::kNoLimit;
  Stream.SetReadTimeout(0);

  Version = NumberOf(proof.Pairs, "AUTH_VERSION_NO", 0);
  Banner = VersionBanner(Version, FromUtf8(ValueOf(proof.Pairs, "AUTH_VERSION_STRING")));

  if (!request.ClientIdentifier.empty()) SetClientIdentifier(ToUtf8(request.ClientIdentifier));
  if (proof.End.Error) return TNetError(proof.End.Error, FromUtf8(proof.End.Text));
  if (proof.Warning.Code) return TNetError(proof.Warning.Code, proof.Warning.Text);
  return {};
}

void TTCSession::Impl::SetClientIdentifier(const AnsiString& identifier) {
  TBind bind;
  bind.Type = otVarchar;
  bind.Value = const_cast<char*>(identifier.data());
  bind.Size = static_cast<uint32_t>(identifier.size());
  TBind* binds[] = {&bind};
  TCursor cursor;
  const Finally close([&] { Discard(cursor.Id); });
  Execute(cursor, {.Sql = u"begin dbms_session.set_identifier(:1); end;",
                   .Class = TStatementClass::Block,
                   .Binds = binds});
}

// --- Statements

bool TTCSession::Impl::Execute(TCursor& cursor, const TExecuteRequest& wanted) {
  TExecuteRequest request = wanted;
  if (cursor.Parsed && UsesDefines(cursor.Columns)) request.Prefetch = 0;
  // What is neither query, DML nor block runs while it is parsed: again only with its text.
  const bool known = cursor.Parsed && (request.Class != TStatementClass::Other || request.Sql.empty());
  const AnsiString sql = known ? AnsiString() : ToUtf8(request.Sql);
  if (!known && sql.empty()) throw TNetError(24373, u"ORA-24373: invalid length specified for statement");
  TBindList binds(request, Traits.LongestString, Traits.NationalCharset);
  bool failed = true;
  const Finally freeLobs([&] {
    Quietly([&] {
      for (Bytes& lob : binds.TakeLobs(failed)) TemporaryLobs.GiveUp(std::move(lob));
    });
  });
  binds.MakeLobs(NewLob);
  GiveUpLobs(cursor);
  if (!cursor.Rows) cursor.Rows = std::make_unique<TRowSet>();
  cursor.Rows->ShiftLocalTimes({});
  cursor.Executed = cursor.AtEnd = cursor.LocalTimesMoved = false;
  cursor.ErrorPosition = 0;
  cursor.BatchErrors.clear();
  cursor.ImplicitResults.clear();

  if (request.Class != TStatementClass::Query) FLocalShift.reset();  // it may change the session's zone
  TRequestWriter& writer = Begin();
  writer.Execute(request, cursor.Id, sql, binds);
  Reader.Begin(cursor.Rows->Begin());
  TAnswer answer(Reader, TCallKind::Execute, &cursor,
                 binds.Empty() || request.Class == TStatementClass::Query ? nullptr : &binds);
  answer.HasRowCounts = writer.HasRowCounts(request);
  const auto finish = [&] {
    cursor.Rows->End(Reader.TakeBuffer());
    const TEndOfCall& end = answer.End;
    if (end.Cursor) cursor.Id = end.Cursor;
    cursor.RowsProcessed = end.Rows;
    cursor.AtEnd = end.Error == kNoMoreRows;
    for (TBatchError& error : answer.End.BatchErrors) {
      error.Row += request.FirstRow;
      cursor.BatchErrors.push_back(std::move(error));
    }
  };
  try {
    // In a block it is an error like others. Whether DML without rows ends with it is unproven; that of a
    // trigger names more than one error.
    Call(answer, request.Class == TStatementClass::Block ? 0 : kNoMoreRows,
         request.BatchErrors ? kBatchErrors : 0);
    if (answer.End.Error == kNoMoreRows && answer.End.Text.find('\n') != AnsiString::npos)
      throw TNetError(kNoMoreRows, FromUtf8(answer.End.Text));
  } catch (...) {
    finish();
    // Unproven: that the position counts bytes of the text as it was sent.
    const size_t position = std::min<size_t>(std::max(answer.End.ErrorPosition, 0), sql.size());
    cursor.ErrorPosition = static_cast<int>(FromUtf8(AnsiView(sql).substr(0, position)).size());
    cursor.Rowid.clear();
    cursor.Parsed = false;  // the server has kept the cursor, but not the statement
    throw;
  }
  finish();
  KeepSharedLobs(cursor);
  failed = false;
  cursor.Parsed = true;
  cursor.Rowid = answer.End.Rowid;
  cursor.Executed = !request.DescribeOnly;
  // Error 0 without a row is not the end: there are LOBs.
  cursor.WantsDefines = cursor.Executed && request.Class == TStatementClass::Query && !cursor.AtEnd &&
                        cursor.Rows->Available() == 0 && UsesDefines(cursor.Columns);
  cursor.LocatorRequest.clear();
  if (cursor.WantsDefines && !FDefinesWork) {
    TRequestWriter again;
    again.Level = Writer.Level;
    again.LongPieces = Writer.LongPieces;
    again.RowsWithLocators = true;
    request.Prefetch = std::max(wanted.Prefetch, 1u);
    again.Execute(request, cursor.Id, ToUtf8(request.Sql), binds);
    cursor.LocatorRequest.assign(again.Data().begin() + again.HeadSize(), again.Data().end());
  }
  binds.RaiseFailure();
  return binds.Received();
}

// What turns a TIMESTAMP WITH LOCAL TIME ZONE, as it comes, into the session's time. Whether servers send it
// in the database's zone or the session's is unproven, so known ones are asked for: of a winter and a summer, as
// the session's zone may be a region.
TLocalTimeShift TTCSession::Impl::LocalTimeShift() {
  if (FLocalShift) return *FLocalShift;
  TCursor cursor;
  const Finally close([&] { Discard(cursor.Id); });
  Execute(cursor, {.Sql = u"select cast(timestamp '2000-01-01 00:00:00' as timestamp with local time zone), "
                          u"cast(timestamp '2000-07-01 00:00:00' as timestamp with local time zone), "
                          u"sessiontimezone from dual",
                   .Class = TStatementClass::Query,
                   .Prefetch = 2});
  uint8_t dates[2][7] = {};
  char16_t zone[80] = {};
  uint16_t zoneLength = 0;
  TValueBuffer defines[3];
  for (size_t i = 0; i < 2; ++i) {
    defines[i].Type = otDate;
    defines[i].Value = dates[i];
    defines[i].Size = sizeof dates[i];
  }
  defines[2].Type = otVarchar;
  defines[2].Value = zone;
  defines[2].Size = sizeof zone;
  defines[2].Length = &zoneLength;
  defines[2].Charset = csUtf16;
  cursor.Rows->Define(defines);
  if (cursor.Rows->Available() == 0) FetchCall(cursor, 2);
  cursor.Rows->Deliver(0, 1);

  const auto shift = [](const uint8_t(&sent)[7]) {
    const int minutes = (sent[4] - 1) * 60 + sent[5] - 1;
    return sent[3] == 1 ? -minutes : 24 * 60 - minutes;  // else it is still the month before
  };
  FLocalShift = TLocalTimeShift{.Minutes = shift(dates[0])};
  if (const int region = FindTimeZone(StringView(zone, zoneLength)); region >= 0) {
    constexpr uint8_t winter[] = {120, 100, 1, 1, 1, 1, 1}, summer[] = {120, 100, 7, 1, 1, 1, 1};
    const int toUtc = shift(dates[0]) - GetLocalRegionOffset(winter, region);
    if (toUtc == shift(dates[1]) - GetLocalRegionOffset(summer, region)) FLocalShift = {toUtc, region};
  }
  return *FLocalShift;
}

void TTCSession::Impl::FetchCall(TCursor& cursor, uint32_t rows) {
  TRequestWriter& writer = Begin();
  const bool defines = std::exchange(cursor.WantsDefines, false);
  if (defines)
    writer.FetchWithDefines(cursor.Id, cursor.Columns, rows);
  else
    writer.Fetch(cursor.Id, rows);
  Reader.Begin(cursor.Rows->Begin());
  TAnswer answer(Reader, TCallKind::Execute, &cursor);
  answer.MayDescribe = false;  // the buffers are those of the columns as they were
  try {
    ReadFetched(cursor, answer);
    FDefinesWork |= defines;
  } catch (const TNetError& e) {
    if (e.Code() != kRefusedRequest || !defines || cursor.LocatorRequest.empty()) throw;
    RunForLocators(cursor);
  }
}

// The server has refused defines: it hears no more of them. The query runs again, in a form that was recorded
// with servers of every age.
void TTCSession::Impl::RunForLocators(TCursor& cursor) {
  Writer.RowsWithLocators = true;
  const std::vector<TValueBuffer> defines = cursor.Rows->Defines();
  Begin().Call(fnExecute);
  Writer.Raw(std::exchange(cursor.LocatorRequest, {}));
  Reader.Begin(cursor.Rows->Begin());
  TAnswer answer(Reader, TCallKind::Execute, &cursor);
  ReadFetched(cursor, answer);
  cursor.Rows->Define(defines);
}

void TTCSession::Impl::ReadFetched(TCursor& cursor, TAnswer& answer) {
  try {
    Call(answer, kNoMoreRows);
  } catch (...) {
    cursor.Rows->Restart();
    throw;
  }
  cursor.Rows->End(Reader.TakeBuffer());
  cursor.AtEnd = answer.End.Error == kNoMoreRows;
  cursor.RowsProcessed = answer.End.Rows;
  if (!cursor.AtEnd && cursor.Rows->Available() == 0) {
    Stream.Close();
    ThrowProtocolError(u"neither rows nor their end");
  }
  KeepSharedLobs(cursor);
}

// A LOB of several rows may come again with others, and so may any of the last rows: the cursor holds them, too.
void TTCSession::Impl::KeepSharedLobs(TCursor& cursor) {
  std::map<Bytes, bool> before = std::exchange(cursor.Lobs, {});
  for (Bytes& locator : cursor.Rows->TemporaryLobs()) {
    const auto [lob, isNew] = cursor.Lobs.try_emplace(std::move(locator), false);
    lob->second |= !isNew || before.contains(lob->first);
    if (isNew) TemporaryLobs.Receive(lob->first);
  }
  for (const auto& [locator, isShared] : before)
    if (!isShared || !cursor.Lobs.emplace(locator, true).second) TemporaryLobs.GiveUp(locator);
}

void TTCSession::Impl::GiveUpLobs(TCursor& cursor) {
  for (const auto& [locator, isShared] : std::exchange(cursor.Lobs, {})) TemporaryLobs.GiveUp(locator);
}

// --- LOBs

TAnswer TTCSession::Impl::LobCall(Bytes& locator, TLobRequest request, Bytes* data, int accepted) {
  const Bytes before = locator;
  request.Locator = locator;
  Begin().Lob(request);
  Reader.Begin({});
  TAnswer answer(Reader, TCallKind::Lob);
  answer.Lob.Locator = &locator;
  answer.Lob.Data = data;
  answer.Lob.IsNew = request.NewCharset != 0;
  answer.Lob.WithAmount = request.HasAmount;
  answer.Lob.WithFlag = request.WantsFlag;
  Call(answer, accepted);
  TemporaryLobs.Rename(before, locator);
  return answer;
}

// --- The session

TTCSession::TTCSession() : FImpl(std::make_unique<Impl>()) {
  FImpl->NewLob = [this](const TColumn& column, std::span<const uint8_t> value) {
    Bytes locator = LobCreateTemporary(column.Type, std::max<uint8_t>(column.Form, 1));
    LobWrite(locator, column.Type, 1, value, column.Form);
    return locator;
  };
}
TTCSession::~TTCSession() { FImpl->Stream.Close(); }

void TTCSession::Connect(const TConnectSettings& settings) {
  AsNetError([&] { FImpl->Connect(settings); });
}

std::optional<TNetError> TTCSession::Logon(const TLogonRequest& request) {
  return AsNetError([&] { return FImpl->Logon(request); });
}

void TTCSession::Logoff() noexcept {
  if (!Connected()) return;
  FImpl->Stream.SetReadTimeout(kLongestSilence);
  if (FImpl->LoggedOn) Quietly([&] { FImpl->Simple(fnLogoff); });
  FImpl->Stream.SayGoodbye();
  FImpl->Stream.Close();
  FImpl->LoggedOn = false;
}

bool TTCSession::Connected() const { return FImpl->Stream.Connected(); }
const String& TTCSession::ServerBanner() const { return FImpl->Banner; }
uint32_t TTCSession::ServerVersion() const { return FImpl->Version; }

void TTCSession::Execute(TCursor& cursor, const TExecuteRequest& request) {
  AsNetError([&] {
    if (request.Class != TStatementClass::Block || request.Iterations <= 1) {
      FImpl->Execute(cursor, request);
      return;
    }
    // That an answer can hold the output values of several runs is unproven: a block that gives values back
    // runs once a call. The first run shows it.
    uint64_t rows = 0;
    const Finally sum([&] { cursor.RowsProcessed = rows; });
    TExecuteRequest part = request;
    bool givesBack = true;
    for (uint32_t done = 0; done < request.Iterations; done += part.Iterations) {
      part.FirstRow = request.FirstRow + done;
      part.Iterations = givesBack ? 1 : request.Iterations - done;
      part.CommitOnSuccess = request.CommitOnSuccess && done + part.Iterations == request.Iterations;
      givesBack = FImpl->Execute(cursor, part);
      rows += cursor.RowsProcessed;
    }
  });
}

void TTCSession::Define(TCursor& cursor, std::span<const TValueBuffer> defines) {
  AsNetError([&] {
    TRowSet& rows = RowsOf(cursor);
    const auto isLocal = [](const TColumn& column) { return column.Type == otTimestampLTZ; };
    if (!cursor.LocalTimesMoved && std::ranges::any_of(cursor.Columns, isLocal))
      rows.ShiftLocalTimes(FImpl->LocalTimeShift());
    cursor.LocalTimesMoved = true;
    rows.Define(defines);
  });
}

TLocalTimeShift TTCSession::LocalTimeShift() {
  return AsNetError([&] { return FImpl->LocalTimeShift(); });
}

uint32_t TTCSession::Fetch(TCursor& cursor, uint32_t rows) {
  return AsNetError([&] {
    TRowSet& set = RowsOf(cursor);
    uint32_t done = 0;
    while (done < rows) {
      if (const uint32_t ready = std::min(set.Available(), rows - done)) {
        set.Deliver(done, ready);
        done += ready;
      } else if (cursor.AtEnd) {
        break;
      } else {
        FImpl->FetchCall(cursor, std::max(rows - done, set.NextRows(cursor.ReadAhead)));
      }
    }
    return done;
  });
}

void TTCSession::CloseCursor(TCursor& cursor) noexcept {
  Quietly([&] {
    FImpl->Discard(cursor.Id);
    FImpl->GiveUpLobs(cursor);
  });
  cursor.Id = 0;
  cursor.Parsed = cursor.Executed = false;
}

void TTCSession::Commit() {
  AsNetError([&] { FImpl->Simple(fnCommit); });
}
void TTCSession::Rollback() {
  AsNetError([&] { FImpl->Simple(fnRollback); });
}
bool TTCSession::Break() { return FImpl->Stream.Break(); }
void TTCSession::GiveUp() { FImpl->Stream.GiveUp(); }
void TTCSession::SetAnswerTimeout(int seconds) { FImpl->Stream.SetReadTimeout(seconds); }

uint64_t TTCSession::LobLength(Bytes& locator) {
  return AsNetError([&] {
    const TAnswer answer = FImpl->LobCall(locator, {.Operation = loLength, .HasAmount = true});
    return static_cast<uint64_t>(answer.Lob.Amount);
  });
}

uint64_t TTCSession::LobRead(Bytes& locator, uint16_t type, uint64_t offset, uint64_t amount, Bytes& into) {
  return AsNetError([&]() -> uint64_t {
    if (amount == 0) return 0;
    Bytes data;
    FImpl->LobCall(
        locator,
        {.Operation = loRead, .Offset = offset, .HasAmount = true, .Amount = static_cast<int64_t>(amount)},
        &data, kNoMoreRows);
    if (type != otClob && type != otCFile) {
      into.insert(into.end(), data.begin(), data.end());
      return data.size();
    }
    String text;
    DecodeLobText(locator, data, FImpl->Traits.Charset, text);
    const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
    into.insert(into.end(), bytes, bytes + text.size() * 2);
    return text.size();
  });
}

// Runs `call`, and `block` in its place once the server has refused it.
template <class F, class G>
static auto CallOrBlock(bool& byBlock, F&& call, G&& block) {
  if (!byBlock) {
    try {
      return call();
    } catch (const TNetError& e) {
      if (e.Code() != kRefusedRequest) throw;
      byBlock = true;
    }
  }
  return block();
}

void TTCSession::LobWrite(Bytes& locator, uint16_t type, uint64_t offset, std::span<const uint8_t> data,
                          uint8_t form) {
  AsNetError([&] {
    if (data.empty()) return;
    const Encoding* const unicode = type == otClob ? LobEncoding(locator) : nullptr;
    bool byBlock = type == otClob && !unicode;  // a bound text says which characters it has
    CallOrBlock(
        byBlock ? byBlock : FImpl->WritesLobsByBlock,
        [&] {
          Bytes encoded;
          if (unicode) {
            String text(data.size() / 2, u'\0');
            std::memcpy(text.data(), data.data(), text.size() * 2);
            unicode->Encode(text, encoded);
          }
          FImpl->LobCall(locator, {.Operation = loWrite, .Offset = offset, .Data = unicode ? encoded : data});
        },
        [&] { WriteByBlock(*this, locator, type, form, offset, data); });
  });
}

Bytes TTCSession::LobCreateTemporary(uint16_t type, uint8_t form, uint32_t duration) {
  constexpr size_t kLocatorSize = 40;
  return AsNetError([&] {
    return CallOrBlock(
        FImpl->WritesLobsByBlock,
        [&] {
          Bytes locator(kLocatorSize);
          FImpl->LobCall(locator, {.Operation = loCreateTemporary,
                                   .Offset = form,
                                   .SecondOffset = type,
                                   .SecondLength = duration,
                                   .HasAmount = true,
                                   .WantsFlag = true,
                                   .Amount = duration,
                                   .NewCharset = form == 2 ? csUtf16BE : csUtf8});
          return locator;
        },
        [&] { return CreateTemporaryByBlock(*this, type, form); });
  });
}

void TTCSession::LobReceived(const Bytes& locator) { FImpl->TemporaryLobs.Receive(locator); }

void TTCSession::LobFreeTemporary(Bytes& locator) noexcept {
  Quietly([&] {
    if (!locator.empty()) FImpl->TemporaryLobs.GiveUp(std::move(locator));
  });
  locator.clear();
}

bool TTCSession::LobFileExists(Bytes& locator) {
  return AsNetError(
      [&] { return FImpl->LobCall(locator, {.Operation = loFileExists, .WantsFlag = true}).Lob.Flag; });
}

void TTCSession::LobFileOpen(Bytes& locator) {
  constexpr int64_t kReadOnly = 11;
  AsNetError(
      [&] { FImpl->LobCall(locator, {.Operation = loFileOpen, .HasAmount = true, .Amount = kReadOnly}); });
}

void TTCSession::LobFileClose(Bytes& locator) {
  AsNetError([&] { FImpl->LobCall(locator, {.Operation = loFileClose}); });
}

}  // namespace tervak

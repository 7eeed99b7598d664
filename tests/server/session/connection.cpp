// From the connect packet to a client that both sides know enough of to log on.
//
// Connect (offsets from the packet's start): version 8, lowest version 10, SDU 14, connect data's length 24
// and offset 26, connect flags 32 and 33, wide SDU 58. Accept: version 8, SDU 12, TDU 14, flags 22 and 23,
// wide ones 32, 36; from 319 on 4 bytes of flags at 41 (1: the client tests the connection with a marker;
// 10000000: the logon may begin in one packet) and 16 bytes of an id.
//
// The client begins with protocol, data types and phase one, each answered before the next, or all in one
// packet: 22 01 00 00, protocol, 69 03 01 D0 07 18, data types, phase one; the answers come in one, too.
#include <openssl/evp.h>

#include <algorithm>

#include "server/ages.h"
#include "server/session/messages.h"
#include "server/session/session.h"
#include "server/values/bytes.h"

namespace tervak::standin {

namespace {

// The value of (NAME=...) in a connect descriptor.
std::string Field(const std::string& descriptor, const std::string& name) {
  std::string d = Upper(descriptor), n = "(" + name + "=";
  size_t at = d.find(n);
  if (at == std::string::npos) return {};
  at += n.size();
  return descriptor.substr(at, descriptor.find(')', at) - at);
}

// Types of message structures that a client of the universal number form must list.
const int kStructures[][2] = {{290, 294}, {298, 313}, {315, 323}, {327, 329}, {331, 331},
                              {333, 346}, {348, 349}, {354, 355}, {359, 359}, {363, 363},
                              {380, 391}, {393, 401}, {404, 407}, {413, 427}, {429, 433}};

constexpr size_t kHeader = 8;  // of a packet: offsets count from its start
constexpr int kWideVersion = 315, kCombinedVersion = 319;
constexpr int kAcceptFlags = 0x1a000001;

}  // namespace

Session::Session(int socket, const std::atomic<bool>& stopping, std::shared_ptr<Database> database,
                 const StandInServer::Faults& faults, int id, uint16_t port,
                 std::function<void(const std::string&)> log)
    : FWire(socket, stopping),
      FDatabase(std::move(database)),
      FOptions(FDatabase->FOptions),
      FFaults(faults),
      FId(id),
      FPort(port),
      FLog(std::move(log)) {}

void Session::Refuse(int error) {
  std::string text = "(DESCRIPTION=(TMP=)(VSNNUM=" + std::to_string(VersionNumber(FOptions.version)) +
                     ")(ERR=" + std::to_string(error) +
                     ")(ERROR_STACK=(ERROR=(CODE=" + std::to_string(error) + ")(EMFI=4))))";
  FWire.WritePacket(kRefuse, Big(0x2200, 2) + Big(text.size(), 2) + text);
}

// The connect data: in the packet, or, when it is long, in one of its own.
std::string Session::ConnectData(const Packet& p) {
  const size_t length = ReadBig(p.body, 24 - kHeader, 2), offset = ReadBig(p.body, 26 - kHeader, 2);
  if (offset + length <= p.body.size() + kHeader) return p.body.substr(offset - kHeader, length);
  const Packet more = FWire.ReadPacket();
  if (more.type != kData) throw Disconnected("connect data missing");
  return more.body.substr(2);
}

bool Session::Connect() {
  Packet p = FWire.ReadPacket();
  if (FFaults.resend && p.type == kConnect) {
    FWire.WritePacket(kResend, "");
    p = FWire.ReadPacket();
  }
  if (p.type != kConnect || p.body.size() < 50) throw Disconnected("no connect packet");
  const std::string data = ConnectData(p);
  if (FFaults.refuse) return Refuse(FFaults.refuse), false;
  if (FFaults.redirect && !(p.flags & 4)) {
    const std::string address =
        "(ADDRESS=(PROTOCOL=TCP)(HOST=127.0.0.1)(PORT=" + std::to_string(FPort) + "))";
    FWire.WritePacket(kRedirect, Big(address.size(), 2) + address);
    return false;
  }
  const std::string sid = Field(data, "SID"), service = Field(data, "SERVICE_NAME");
  if (!service.empty() && Lower(service) != Lower(FOptions.service)) return Refuse(12514), false;
  if (service.empty() && Lower(sid) != Lower(FOptions.sid)) return Refuse(12505), false;
  if (static_cast<int>(ReadBig(p.body, 10 - kHeader, 2)) > FOptions.packetVersion)
    return Refuse(12618), false;
  return Accept(p);
}

bool Session::Accept(const Packet& p) {
  auto at = [&](size_t offset, int width) { return ReadBig(p.body, offset - kHeader, width); };
  const int version = std::min(static_cast<int>(at(8, 2)), FOptions.packetVersion);
  const bool services = !((at(32, 1) & 4) && (at(33, 1) & 4)), combined = version >= kCombinedVersion,
             wide = version >= kWideVersion && p.body.size() >= 62;
  const size_t sdu = std::min<size_t>(wide ? at(58, 4) : at(14, 2), 8192);
  if (sdu < 512) throw Disconnected("SDU too small");
  const int flags = !services ? 0x0404 : combined ? 0xc101 : wide ? 0x4101 : 0x6161;
  const int length = combined ? 61 : wide ? 41 : 32;
  std::string accept = Big(version, 2) + Big(wide ? 0x0c41 : 0, 2) + Big(wide ? 0 : sdu, 2) +
                       Big(wide ? 0 : 32767, 2) + std::string("\x01\0", 2) + Big(0, 2) + Big(length, 2) +
                       Big(flags, 2) + std::string(8, '\0');
  if (wide) accept += Big(sdu, 4) + Big(2097152, 4) + std::string(1, '\0');
  if (combined) accept += Big(kAcceptFlags, 4) + RandomBytes(16);
  FWire.FCutAfter = FFaults.cutAfterBytes;
  FWire.FGarbleAt = FFaults.garbleAtByte;
  FWire.WritePacket(kAccept, accept);
  FWire.FWideLengths = wide;
  FWire.FDataSize = sdu;
  return !services || NetworkServices();
}

// The client's offers (supervisor, authentication, encryption, integrity) and the server's choice: nothing.
bool Session::NetworkServices() {
  if (FWire.Raw(4) != "\xde\xad\xbe\xef") throw Disconnected("no network services");
  auto number = [&](int width) { return ReadBig(FWire.Raw(width), 0, width); };
  size_t length = number(2);
  number(4);
  size_t services = number(2), read = 13;
  number(1);
  std::set<int> kinds;
  bool plain = true;
  for (size_t s = 0; s < services; ++s) {
    auto kind = static_cast<int>(number(2));
    size_t fields = number(2);
    number(4);
    read += 8;
    kinds.insert(kind);
    for (size_t f = 0; f < fields; ++f) {
      size_t size = number(2);
      auto type = number(2);
      std::string data = FWire.Raw(size);
      read += 4 + size;
      if ((kind == 2 || kind == 3) && type == 1) plain = plain && data.find('\0') != std::string::npos;
    }
  }
  if (read != length)
    throw Disconnected("network services: length " + std::to_string(length) + ", found " +
                       std::to_string(read));
  if (kinds != std::set<int>{1, 2, 3, 4}) throw Disconnected("network services: four are expected");
  std::string version = Big(VersionNumber(FOptions.version), 4), body;
  auto field = [](int type, const std::string& data) { return Big(data.size(), 2) + Big(type, 2) + data; };
  auto service = [&](int kind, int fields, int error, const std::string& data) {
    body += Big(kind, 2) + Big(fields, 2) + Big(error, 4) + data;
  };
  int refusal = FFaults.requireEncryption || !plain ? 12660 : 0;
  service(4, 3, 0,
          field(5, version) + field(6, Big(0x1f, 2)) +
              field(1, std::string("\xde\xad\xbe\xef\0\x03\0\0\0\x02\0\x04\0\x01", 14)));
  service(1, 2, 0, field(5, version) + field(6, Big(0xfbff, 2)));
  service(2, 2, refusal, field(5, version) + field(2, std::string(1, '\0')));
  service(3, 2, 0, field(5, version) + field(2, std::string(1, '\0')));
  FWire.PutRaw("\xde\xad\xbe\xef");
  FWire.PutRaw(Big(body.size() + 13, 2) + version + Big(4, 2) + Big(0, 1) + body);
  FWire.Flush();
  return refusal == 0;
}

void Session::Negotiate() {
  FWire.BeginMessage();
  const bool combined = FWire.Next() == mCombined;
  if (combined && FFaults.refuseCombined) throw Disconnected("refused on request");
  if (combined && FWire.Raw(4) != std::string_view("\x22\x01\0\0", 4)) throw Disconnected("bad first packet");
  ProtocolMessage();
  if (!combined)
    FWire.Flush(), FWire.BeginMessage();
  else if (FWire.Raw(6) != std::string_view("\x69\x03\x01\xd0\x07\x18", 6))
    throw Disconnected("bad first packet: behind the protocol message");
  DataTypes();
  if (!combined) FWire.Flush();
}

void Session::ProtocolMessage() {
  if (FWire.Byte() != mProtocol) throw Disconnected("no protocol message");
  bool six = false;
  while (uint8_t v = FWire.Byte()) six = six || v == 6;
  if (!six) throw Disconnected("protocol version 6 is not offered");
  while (FWire.Byte()) {
  }
  FWire.PutRaw(std::string("\x01\x06\0Stand-in/Linux\0", 18));
  const int charset = FOptions.singleByte ? 31 : 873;
  FWire.PutByte(charset & 0xff), FWire.PutByte(charset >> 8), FWire.PutByte(1);  // flags
  FWire.PutRaw(std::string("\x02\0", 2));                                        // two elements of 5 bytes
  FWire.PutRaw(std::string(10, '\x01'));
  // F[5] and F[6] say how far the character sets are away.
  std::string f(5, '\x01');
  f += std::string("\x03\x02", 2) + std::string(5, '\0') + Big(charset, 2) +
       Big(FOptions.singleByte ? 871 : 2000, 2) + std::string(4, '\0');
  FWire.PutRaw(Big(f.size(), 2) + f);
  std::string caps(FOptions.level >= 24 ? 54 : FOptions.level >= 7 ? 42 : 39, '\0');
  struct {
    int at;
    uint8_t value;
  } const known[] = {{0, 6},  {1, 1},     {2, 1},     {3, 1},     {4, 0x2f},  {5, 1},
                     {6, 1},  {15, 0x7f}, {16, 0xff}, {17, 3},    {18, 0x0b}, {19, 3},
                     {21, 1}, {23, 0xff}, {24, 1},    {26, 0xff}, {27, 1}};
  for (auto& k : known) caps[k.at] = static_cast<char>(k.value);
  caps[7] = static_cast<char>(FOptions.level == 24 ? 27 : FOptions.level);
  if (FOptions.level >= 7) caps[37] = static_cast<char>(FOptions.shortPieces ? 0x5f : 0x7f);
  // The last byte: 4 for texts of 32767 bytes in SQL, which came with level 7.
  const std::string runtime = std::string("\x02\x01\0\0\x18\0", 6) + (FOptions.level >= 7 ? '\x04' : '\0');
  FWire.PutByte(static_cast<int>(caps.size()));
  FWire.PutRaw(caps);
  FWire.PutByte(static_cast<int>(runtime.size()));
  FWire.PutRaw(runtime);
}

void Session::DataTypes() {
  if (FWire.Byte() != mDataTypes) throw Disconnected("no data-type message");
  std::string charsets = FWire.Raw(4);
  int charset = static_cast<uint8_t>(charsets[0]) | static_cast<uint8_t>(charsets[1]) << 8;
  FBareNames = !(FWire.Byte() & 2);
  std::string compile = FWire.Raw(FWire.Byte()), runtime = FWire.Raw(FWire.Byte());
  if (runtime.size() > 1 && runtime[1] & 1)
    throw Disconnected("only the universal number form is spoken here");
  auto cap = [&](size_t i) { return i < compile.size() ? static_cast<uint8_t>(compile[i]) : 0; };
  FLevel = std::min<int>(FOptions.level, cap(7));
  FCap15 = cap(15) & 0x7f;
  FCap16 = static_cast<uint8_t>(cap(16));
  FCap37 = FOptions.level >= 7 ? cap(37) & (FOptions.shortPieces ? 0x5f : 0x7f) : 0;
  FLongStrings = FOptions.level >= 7 && runtime.size() > 6 && runtime[6] & 4;
  FWire.FLongPieces = FCap37 & 0x20;
  std::string rows;
  auto number = [&] { return static_cast<int>(ReadBig(FWire.Raw(2), 0, 2)); };
  while (int type = number()) {
    int wire = number();
    rows += Big(type, 2) + Big(wire, 2);
    if (wire == 0) continue;
    int representation = number();
    if (number() != 0) throw Disconnected("data-type table: row " + std::to_string(type));
    rows += Big(representation, 2) + Big(0, 2);
    if (representation == 1 || representation == 10) FTypes.insert(type);
  }
  for (auto [from, to] : kStructures)
    for (int t = from; t <= to; ++t)
      if (!FTypes.count(t) && FMissing.empty())
        FMissing = "message structure " + std::to_string(t) + " is not in the client's table";
  if (charset != 873 && charset != 871) FMissing = "client character set " + std::to_string(charset);
  FWire.PutByte(mDataTypes);
  FWire.PutRaw(rows + Big(0, 2));
}

void Session::Run() {
  try {
    if (!Connect()) return;
    FWire.FForgetLateBreaks = FFaults.forgetLateBreaks;
    FWire.FIgnoreBreaks = FFaults.ignoreBreaks;
    Negotiate();
    for (;;) {
      try {
        if (!FWire.BeginMessage()) return;
        FPending = true;
        uint8_t message = FWire.Byte();
        if (message == mPiggyback) {
          Piggyback();
          continue;
        }
        if (message != mCall) throw BadField("message " + std::to_string(message) + " is no call");
        int function = FWire.Byte();
        FSequence = ReadSequence();
        FCurrentCursor = FCurrentKind = 0;
        ++FDatabase->FCalls;
        if (FFaults.delayMs) FWire.Sleep(FFaults.delayMs);
        Call(function);
        if (function == fLogOff) {
          FWire.Flush();
          return;
        }
      } catch (const OraError& e) {
        Fail(e);
      } catch (const BadField& e) {
        FLog(std::string("-- request refused: ") + e.what());
        FPending = true;
        Fail(OraError(3137,
                      std::string("TTC protocol internal error : [") + e.what() + "] [] [] [] [] [] [] []"));
      } catch (const Interrupted&) {
        MarkerExchange();
        FPending = false;
        Fail(OraError(1013, ErrorText(1013)));
      }
      FWire.Flush();
    }
  } catch (const Disconnected& e) {
    FLog(std::string("-- session ended: ") + e.what());
  } catch (const BadField& e) {
    FLog(std::string("-- negotiation failed: ") + e.what());
  }
}

}  // namespace tervak::standin

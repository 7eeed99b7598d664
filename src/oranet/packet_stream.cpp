#include "tervak/oranet/packet_stream.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "tervak/runtime/text.h"
#include "tervak/transport/io_handler.h"

namespace tervak {
namespace {

enum : uint8_t {
  ptConnect = 1,
  ptAccept = 2,
  ptRefuse = 4,
  ptRedirect = 5,
  ptData = 6,
  ptResend = 11,
  ptMarker = 12,
  ptControl = 14
};
enum : uint8_t { mkBreak = 1, mkReset = 2, mkOtherBreak = 3 };

constexpr uint16_t kVersion = 319, kLowestVersion = 300;
constexpr size_t kHeader = 8, kConnectData = 74, kLongestInline = 230;
constexpr size_t kLongestPacket = 1 << 21;
constexpr uint16_t kEndOfConnection = 0x0040, kEndOfRequest = 0x0800;  // data flags
constexpr uint16_t kUrgentBreaks = 0x0400;                             // of a connect packet
constexpr uint32_t kUrgentDataTest = 1, kLogonInOneGo = 0x10000000;    // of an accept
constexpr uint8_t kServicesWanted = 1, kNoServices = 4;
constexpr uint8_t kRedirected = 4, kNewHandshake = 8;  // header flags
constexpr int kMaxResends = 5;

struct TErrorText {
  int Code;
  const char16_t* Text;
};
constexpr TErrorText kErrorTexts[] = {
    {1405, u"ORA-01405: fetched column value is NULL"},
    {1422, u"ORA-01422: exact fetch returns more than requested number of rows"},
    {1406, u"ORA-01406: fetched column value was truncated"},
    {1455, u"ORA-01455: converting column overflows integer datatype"},
    {932, u"ORA-00932: inconsistent datatypes"},
    {1007, u"ORA-01007: variable not in select list"},
    {1002, u"ORA-01002: fetch out of sequence"},
    {3113, u"ORA-03113: end-of-file on communication channel"},
    {3114, u"ORA-03114: not connected to ORACLE"},
    {12505, u"ORA-12505: TNS:listener does not currently know of SID given in connect descriptor"},
    {12514, u"ORA-12514: TNS:listener does not currently know of service requested in connect descriptor"},
    {12521, u"ORA-12521: TNS:listener does not currently know of instance requested in connect descriptor"},
    {12526, u"ORA-12526: TNS:listener: all appropriate instances are in restricted mode"},
    {12529, u"ORA-12529: TNS:connect request rejected based on current filtering rules"},
    {12540, u"ORA-12540: TNS:internal limit restriction exceeded"},
    {12516, u"ORA-12516: TNS:listener could not find available handler with matching protocol stack"},
    {12518, u"ORA-12518: TNS:listener could not hand off client connection"},
    {12519, u"ORA-12519: TNS:no appropriate service handler found"},
    {12520, u"ORA-12520: TNS:listener could not find available handler for requested type of server"},
    {12528, u"ORA-12528: TNS:listener: all appropriate instances are blocking new connections"},
    {12564, u"ORA-12564: TNS:connection refused"},
    {12571, u"ORA-12571: TNS:packet writer failure"},
    {12660, u"ORA-12660: Encryption or crypto-checksumming parameters incompatible"},
};

const char16_t* ErrorText(int code) {
  for (const TErrorText& error : kErrorTexts)
    if (error.Code == code) return error.Text;
  return nullptr;
}

uint16_t Get2(const uint8_t* p) { return static_cast<uint16_t>(p[0] << 8 | p[1]); }
uint32_t Get4(const uint8_t* p) { return static_cast<uint32_t>(Get2(p)) << 16 | Get2(p + 2); }
void Put2(uint8_t* p, size_t value) {
  p[0] = static_cast<uint8_t>(value >> 8);
  p[1] = static_cast<uint8_t>(value);
}
void Put4(uint8_t* p, size_t value) {
  Put2(p, value >> 16);
  Put2(p + 2, value);
}

// The listener's number in "(DESCRIPTION=(TMP=)(VSNNUM=0)(ERR=12505)...".
int RefusalCode(AnsiView text) {
  const size_t at = text.find("(ERR=");
  int code = 0;
  if (at != AnsiView::npos)
    for (size_t i = at + 5; i < text.size() && text[i] >= '0' && text[i] <= '9' && code < 1'000'000; ++i)
      code = code * 10 + (text[i] - '0');
  return code;
}

// Of a connection, by the system's code.
bool IsLoss(int code) {
  constexpr int kLosses[] = {ECONNRESET, EPIPE, EHOSTDOWN, EHOSTUNREACH, ENETDOWN, ENETUNREACH};
  return std::ranges::find(kLosses, code) != std::end(kLosses);
}

[[noreturn]] void ThrowRefusal(const Bytes& body) {
  const AnsiString text(std::find(body.begin(), body.end(), uint8_t{'('}), body.end());
  const int code = RefusalCode(text);
  if (const char16_t* known = ErrorText(code)) throw TNetError(code, known);
  throw TNetError(code ? code : 12564,
                  Format(u"ORA-%.5d: TNS:the listener refused the connection", code ? code : 12564));
}

}  // namespace

void ThrowOracleError(int code) {
  const char16_t* text = ErrorText(code);
  throw TNetError(code, text ? String(text) : Format(u"ORA-%.5d", code));
}

void ThrowProtocolError(const char16_t* what) {
  throw TNetError(-1, String(u"NET: The server's answer cannot be understood: ") + what);
}

TNetPacketStream::TNetPacketStream() : FAhead(65536) {}

void TNetPacketStream::Close() noexcept {
  std::lock_guard lock(FWriteLock);
  FConnected = false;
  if (FStream) FStream->Close();
  FAheadBegin = FAheadEnd = 0;
}

void TNetPacketStream::Garbled(const char16_t* what) {
  Close();
  ThrowProtocolError(what);
}

// --- Connecting

std::optional<TNetPacketStream::TRedirect> TNetPacketStream::ConnectToAddress(std::unique_ptr<TCRVio> stream,
                                                                              AnsiView connectData,
                                                                              bool redirected,
                                                                              TCRIOHandler* handler) {
  Close();
  {
    std::lock_guard lock(FWriteLock);
    FStream = std::move(stream);
    FInCall = FBreakSent = false;
  }
  FLongLength = false;
  FConnected = true;
  SetReadTimeout(FReadTimeout);
  try {
    WriteConnectPacket(connectData, redirected);
    for (int resends = 0;;) {
      const TPacket packet = ReadHeader();
      const Bytes body = ReadBody(packet);
      switch (packet.Type) {
        case ptAccept:
          ReadAccept(body);
          return std::nullopt;
        case ptResend:
          if (++resends > kMaxResends) Garbled(u"it asks for the connect packet again and again");
          if (packet.Flags & kNewHandshake && handler) {
            handler->NewHandshake(*FStream);
            FAheadBegin = FAheadEnd = 0;
          }
          WriteConnectPacket(connectData, redirected);
          break;
        case ptRefuse:
          ThrowRefusal(body);
        case ptRedirect: {
          TRedirect redirect = ReadRedirect(body);
          Close();
          return redirect;
        }
        default:
          Garbled(u"no listener answers there");
      }
    }
  } catch (...) {
    Close();
    throw;
  }
}

TNetPacketStream::TRedirect TNetPacketStream::ReadRedirect(const Bytes& body) {
  if (body.size() < 2) Garbled(u"an empty redirection");
  Bytes text(body.begin() + 2, body.end());
  const size_t length = Get2(body.data());
  while (text.size() < length) {  // the text comes in a data packet of its own
    const TPacket more = ReadHeader();
    const Bytes part = ReadBody(more);
    if (more.Type != ptData || part.size() <= 2) Garbled(u"a redirection without its text");
    text.insert(text.end(), part.begin() + 2, part.end());
  }
  const auto end = text.begin() + static_cast<ptrdiff_t>(length);
  const auto zero = std::find(text.begin(), end, uint8_t{0});
  TRedirect redirect{AnsiString(text.begin(), zero), {}};
  if (zero != end) redirect.ConnectData.assign(zero + 1, end);
  return redirect;
}

void TNetPacketStream::WriteConnectPacket(AnsiView connectData, bool redirected) {
  const bool separate = connectData.size() > kLongestInline;
  Bytes packet(kConnectData);
  if (!separate) packet.insert(packet.end(), connectData.begin(), connectData.end());
  uint8_t* p = packet.data();
  Put2(p, packet.size());
  p[4] = ptConnect;
  p[5] = redirected ? kRedirected : 0;
  // As recorded clients send it, whatever all the bits mean, but without urgent data: Break is a plain marker,
  // and a server that expects urgent data would not look for one before the call has ended.
  Put2(p + 8, kVersion);
  Put2(p + 10, kLowestVersion);
  Put2(p + 12, 0x0C41 & ~kUrgentBreaks);
  Put2(p + 14, kMaxSDU);
  Put2(p + 16, 0xFFFF);
  Put2(p + 18, 0x4F98);
  p[23] = 1;
  Put2(p + 24, connectData.size());
  Put2(p + 26, kConnectData);
  p[32] = p[33] = 0x80 | kServicesWanted;
  Put4(p + 58, kMaxSDU);
  Put4(p + 62, kMaxTDU);
  if (separate) {
    AppendHeader(packet, ptData, 0, connectData.size() + 2);
    packet.insert(packet.end(), 2, uint8_t{0});
    packet.insert(packet.end(), connectData.begin(), connectData.end());
  }
  Send(packet);
}

void TNetPacketStream::ReadAccept(const Bytes& body) {
  if (body.size() < 24 - kHeader) Garbled(u"an accept packet that is too short");
  const uint8_t* p = body.data() - kHeader;  // so that offsets count from the packet's start
  const uint16_t version = Get2(p + 8);
  if (version < kLowestVersion || version > kVersion) Garbled(u"a version that was not offered");
  uint32_t sdu = Get2(p + 12);
  FLongLength = version >= 315;
  if (FLongLength) {
    if (body.size() < 40 - kHeader) Garbled(u"an accept packet that is too short");
    sdu = Get4(p + 32);
  }
  if (sdu < 64) Garbled(u"an impossible packet size");
  FSDU = std::min(kMaxSDU, sdu);
  FServicesWanted = (p[22] & kServicesWanted) && !(p[22] & kNoServices) && !(p[23] & kNoServices);
  const uint32_t flags = body.size() >= 45 - kHeader ? Get4(p + 41) : 0;
  FMarksRequests = version >= 319;
  FLogonInOneGo = flags & kLogonInOneGo;
  if (flags & kUrgentDataTest) SendMarker(mkOtherBreak, 2);
}

// --- Reading

void TNetPacketStream::SetReadTimeout(int seconds) {
  FReadTimeout = seconds;
  if (FStream) FStream->SetReadTimeout(seconds ? seconds : kLongestSilence);
}

void TNetPacketStream::ReadExactly(uint8_t* into, size_t count, bool patient) {
  while (count > 0) {
    if (FAheadBegin < FAheadEnd) {
      const size_t part = std::min(count, FAheadEnd - FAheadBegin);
      std::memcpy(into, FAhead.data() + FAheadBegin, part);
      FAheadBegin += part;
      into += part;
      count -= part;
      continue;
    }
    if (!FConnected) ThrowOracleError(3114);
    size_t got;
    try {
      got = FStream->Read(FAhead.data(), FAhead.size());
    } catch (const SocketException& e) {
      if (e.ErrorCode() == ETIMEDOUT && patient && FConnected) continue;
      Close();
      if (e.ErrorCode() == ETIMEDOUT && FReadTimeout == 0)
        throw TNetError(3113, u"ORA-03113: " + FPeer + u" has stopped in the middle of an answer");
      if (IsLoss(e.ErrorCode())) ThrowOracleError(3113);
      throw TNetError(e.ErrorCode() == ETIMEDOUT ? 12170 : -1, u"NET: " + FPeer + u": " + e.Message());
    }
    if (got == 0) {
      Close();
      ThrowOracleError(3113);
    }
    FAheadBegin = 0;
    FAheadEnd = got;
  }
}

TNetPacketStream::TPacket TNetPacketStream::ReadHeader(bool inMessage) {
  uint8_t header[kHeader];
  ReadExactly(header, 1, FReadTimeout == 0 && !inMessage);
  ReadExactly(header + 1, kHeader - 1);
  const size_t length = FLongLength ? Get4(header) : Get2(header);
  if (length < kHeader || length > kLongestPacket) Garbled(u"a packet with an impossible length");
  return {header[4], header[5], length - kHeader};
}

Bytes TNetPacketStream::ReadBody(const TPacket& packet) {
  Bytes body(packet.Length);
  ReadExactly(body.data(), body.size());
  return body;
}

bool TNetPacketStream::ReadData(TWireBuffer& into, bool inMessage) {
  for (;;) {
    const TPacket packet = ReadHeader(inMessage && !FPacketWasFull);
    if (packet.Type == ptMarker) {
      const Bytes body = ReadBody(packet);
      if (body.size() < 3) Garbled(u"a marker that is too short");
      Reset(body[2]);
      return false;
    }
    if (packet.Type == ptControl) {
      ReadBody(packet);
      continue;
    }
    if (packet.Type != ptData || packet.Length < 2) Garbled(u"an unexpected packet");
    uint8_t flags[2];
    ReadExactly(flags, 2);
    const size_t length = packet.Length - 2;
    FPacketWasFull = length >= FSDU / 2;  // servers leave some room
    if (length > 0) {
      ReadExactly(into.Grow(length), length);
      return true;
    }
    if (Get2(flags) & kEndOfConnection) {
      Close();
      ThrowOracleError(3113);
    }
  }
}

// A break is answered with one reset, then everything up to the server's reset is thrown away. A reset itself
// is never answered.
void TNetPacketStream::Reset(uint8_t code) {
  {
    std::lock_guard lock(FWriteLock);
    FBreakSent = false;
  }
  if (code == mkReset) return;
  SendMarker(mkReset);
  while (code != mkReset) {
    const TPacket packet = ReadHeader();
    const Bytes body = ReadBody(packet);
    if (packet.Type == ptMarker && body.size() >= 3) code = body[2];
  }
}

// --- Writing

void TNetPacketStream::AppendHeader(Bytes& into, uint8_t type, uint8_t flags, size_t body) const {
  const size_t at = into.size();
  into.resize(at + kHeader);
  if (FLongLength)
    Put4(into.data() + at, body + kHeader);
  else
    Put2(into.data() + at, body + kHeader);
  into[at + 4] = type;
  into[at + 5] = flags;
}

void TNetPacketStream::Send(const Bytes& packets) {
  bool written = false;
  {
    std::lock_guard lock(FWriteLock);
    if (FConnected) written = FStream->Write(packets.data(), 0, packets.size()) == packets.size();
  }
  if (!written) {
    const bool connected = FConnected;
    Close();
    ThrowOracleError(connected ? 12571 : 3114);
  }
}

void TNetPacketStream::SendMarker(uint8_t code, uint8_t kind) {
  Bytes packet;
  AppendHeader(packet, ptMarker, 0, 3);
  packet.insert(packet.end(), {kind, 0, code});
  Send(packet);
}

void TNetPacketStream::WriteMessage(std::span<const uint8_t> message, bool isRequest) {
  // Several packets go out with one write, so that a long message does not wait packet by packet.
  constexpr size_t kEnough = 1 << 18;
  const size_t room = FSDU - kHeader - 2;
  FOutput.clear();
  for (size_t at = 0; at < message.size() || at == 0;) {
    const size_t part = std::min(room, message.size() - at);
    AppendHeader(FOutput, ptData, 0, part + 2);
    const bool last = at + part == message.size();
    const uint16_t flags = FMarksRequests && isRequest && last ? kEndOfRequest : 0;
    FOutput.insert(FOutput.end(), {static_cast<uint8_t>(flags >> 8), static_cast<uint8_t>(flags)});
    FOutput.insert(FOutput.end(), message.begin() + at, message.begin() + at + part);
    at += part;
    if (FOutput.size() >= kEnough || at == message.size()) {
      Send(FOutput);
      FOutput.clear();
    }
    if (part == 0) break;
  }
}

void TNetPacketStream::SayGoodbye() noexcept {
  Quietly([this] {
    Bytes packet;
    AppendHeader(packet, ptData, 0, 2);
    packet.insert(packet.end(), {0, kEndOfConnection});
    Send(packet);
  });
}

// --- Breaking a call off

void TNetPacketStream::BeginCall() {
  std::lock_guard lock(FWriteLock);
  FInCall = true;
}

bool TNetPacketStream::EndCall() {
  std::lock_guard lock(FWriteLock);
  FInCall = false;
  return std::exchange(FBreakSent, false);
}

bool TNetPacketStream::Break() {
  Bytes packet;
  AppendHeader(packet, ptMarker, 0, 3);
  packet.insert(packet.end(), {1, 0, mkBreak});
  std::lock_guard lock(FWriteLock);
  if (!FInCall || FBreakSent || !FConnected) return false;
  FBreakSent = true;
  FStream->Write(packet.data(), 0, packet.size());  // a failure shows in the thread that reads
  return true;
}

void TNetPacketStream::GiveUp() {
  std::lock_guard lock(FWriteLock);
  if (FInCall && FBreakSent && FConnected) FStream->Abort();  // the thread that reads closes it
}

}  // namespace tervak

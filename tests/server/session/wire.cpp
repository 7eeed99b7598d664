#include "server/session/wire.h"
#include "server/values/bytes.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

namespace tervak::standin {

namespace {
constexpr int kPollMs = 50;        // how soon a stopped server is noticed
constexpr int kRequestMs = 10000;  // the longest silence in the middle of a request
}  // namespace

void Wire::ReadExactly(char* into, size_t count, bool within) {
  auto last = std::chrono::steady_clock::now() + std::chrono::milliseconds(kRequestMs);
  while (count > 0) {
    if (FStopping) throw Disconnected("server stopped");
    // A client that took a garbled length at its word would wait for ever.
    bool garbled = FGarbleAt >= 0 && FSent > FGarbleAt;
    pollfd p{FSocket, POLLIN, 0};
    int ready = poll(&p, 1, garbled ? kPollMs / 2 : kPollMs);
    if (ready == 0 && garbled) throw Disconnected("garbled on request");
    if (within && ready == 0 && std::chrono::steady_clock::now() > last)
      throw BadField("the request ends too early");
    if (ready == 0 || (ready < 0 && errno == EINTR)) continue;
    ssize_t got = recv(FSocket, into, count, 0);
    if (got <= 0) throw Disconnected("client gone");
    into += got;
    count -= got;
  }
}

Packet Wire::ReadPacket(bool within) {
  std::string header(8, '\0');
  ReadExactly(header.data(), 8, within);
  size_t length = ReadBig(header, 0, FWideLengths ? 4 : 2);
  if (length < 8 || length > 8 * 1024 * 1024) throw Disconnected("impossible packet length");
  Packet packet;
  packet.type = header[4];
  packet.flags = header[5];
  packet.body.resize(length - 8);
  ReadExactly(packet.body.data(), packet.body.size());
  return packet;
}

void Wire::WritePacket(uint8_t type, std::string_view body, uint8_t flags) {
  std::string packet = FWideLengths && type != kResend && type != kAccept
                           ? Big(body.size() + 8, 4)
                           : Big(body.size() + 8, 2) + Big(0, 2);
  packet += static_cast<char>(type);
  packet += static_cast<char>(flags);
  packet += Big(0, 2);
  packet += body;
  Send(std::move(packet));
}

void Wire::Send(std::string data) {
  if (FGarbleAt >= FSent && FGarbleAt < FSent + static_cast<int64_t>(data.size()))
    data[FGarbleAt - FSent] = static_cast<char>(~data[FGarbleAt - FSent]);
  bool cut = FCutAfter >= 0 && FSent + static_cast<int64_t>(data.size()) > FCutAfter;
  if (cut) data.resize(std::max<int64_t>(0, FCutAfter - FSent));
  size_t done = 0;
  while (done < data.size()) {
    if (FStopping) throw Disconnected("server stopped");
    pollfd p{FSocket, POLLOUT, 0};
    int ready = poll(&p, 1, kPollMs);
    if (ready == 0 || (ready < 0 && errno == EINTR)) continue;
    ssize_t sent = send(FSocket, data.data() + done, data.size() - done, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent < 0 && (errno == EAGAIN || errno == EINTR)) continue;
    if (sent <= 0) throw Disconnected("client gone");
    done += sent;
  }
  FSent += data.size();
  if (cut) throw Disconnected("cut off on request");
}

bool Wire::BreakPending() {
  if (FStopping) return true;
  if (FIgnoreBreaks) return false;
  char header[8];
  ssize_t got = recv(FSocket, header, sizeof header, MSG_PEEK | MSG_DONTWAIT);
  return got == 8 && header[4] == kMarker;
}

void Wire::Sleep(int milliseconds) {
  auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
  while (std::chrono::steady_clock::now() < end) {
    if (BreakPending()) throw Interrupted();
    poll(nullptr, 0, std::min(milliseconds, 5));
  }
}

void Wire::Need(size_t count, bool within) {
  while (FIn.size() - FInPos < count) {
    if (within && FRequestEnds) throw BadField("the request ends too early");
    Packet packet = ReadPacket(within);
    if (packet.type == kMarker) {
      if (packet.body.compare(0, 1, "\x02") == 0) continue;  // a test of the connection, behind the accept
      if (FForgetLateBreaks && !within) continue;
      throw Interrupted();
    }
    if (packet.type != kData || packet.body.size() < 2) throw Disconnected("unexpected packet");
    if (packet.body[1] & 0x40) throw Disconnected("closed by the client");
    FRequestEnds = packet.body[0] & 0x08;
    if (FInPos > 0) FIn.erase(0, FInPos), FInPos = 0;
    FIn.append(packet.body, 2);
  }
}

bool Wire::BeginMessage() {
  try {
    Need(1, false);
    return true;
  } catch (const Disconnected&) {
    return false;
  }
}

uint8_t Wire::Byte() {
  Need(1);
  return FIn[FInPos++];
}

std::string Wire::Raw(size_t count) {
  Need(count);
  std::string data = FIn.substr(FInPos, count);
  FInPos += count;
  return data;
}

bool Wire::Pointer() {
  uint8_t value = Byte();
  if (value > 1) throw BadField("a pointer of " + std::to_string(value));
  return value;
}

int64_t Wire::Int() {
  uint8_t length = Byte();
  bool negative = length & 0x80;
  length &= 0x7f;
  if (length > 8) throw BadField("a number of length " + std::to_string(length));
  uint64_t value = 0;
  for (int i = 0; i < length; ++i) value = value << 8 | Byte();
  return negative ? -static_cast<int64_t>(value) : static_cast<int64_t>(value);
}

std::string Wire::Bytes(bool* null) {
  uint8_t length = Byte();
  if (null) *null = length == 0 || length == 0xff;
  if (length == 0xff) return {};
  if (length != 0xfe) return Raw(length);
  std::string data;
  for (;;) {
    size_t piece = FLongPieces ? Int() : Byte();
    if (piece == 0) return data;
    if (data.size() + piece > (size_t{1} << 31)) throw BadField("a value that is too long");
    data += Raw(piece);
  }
}

std::string Wire::Text() {
  int64_t length = Int();
  return length == 0 ? std::string() : Bytes();
}

void Wire::PutInt(int64_t value) {
  uint64_t rest = value < 0 ? -static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
  int width = 0;
  for (uint64_t v = rest; v != 0; v >>= 8) ++width;
  PutByte(width | (value < 0 ? 0x80 : 0));
  for (int i = width; i-- > 0;) PutByte(static_cast<uint8_t>(rest >> (8 * i)));
}

void Wire::PutBytes(std::string_view data) {
  if (data.size() <= 252) {
    PutByte(static_cast<int>(data.size()));
    PutRaw(data);
    return;
  }
  PutByte(0xfe);
  size_t most = FLongPieces ? 32767 : 252;
  for (size_t at = 0; at < data.size(); at += most) {
    size_t piece = std::min(most, data.size() - at);
    if (FLongPieces)
      PutInt(static_cast<int64_t>(piece));
    else
      PutByte(static_cast<int>(piece));
    PutRaw(data.substr(at, piece));
  }
  PutByte(0);
}

void Wire::PutText(std::string_view data) {
  PutInt(static_cast<int64_t>(data.size()));
  if (!data.empty()) PutBytes(data);
}

void Wire::SendData(std::string_view data) {
  std::string body(2, '\0');
  body += data;
  WritePacket(kData, body);
}

void Wire::SendFull() {
  size_t room = FDataSize - 10;
  size_t at = 0;
  for (; FOut.size() - at > room; at += room) SendData(std::string_view(FOut).substr(at, room));
  FOut.erase(0, at);
}

void Wire::Flush() {
  SendFull();
  if (!FOut.empty()) SendData(FOut);
  FOut.clear();
}

}  // namespace tervak::standin

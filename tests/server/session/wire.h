// Packets and the number forms inside them, from the server's side.
//
// A packet: length (2 bytes and 2 zeros, 4 from version 315 on; big endian), type, flags, 2 zeros; a data
// packet goes on with 2 bytes of data flags (0040: the client closes; 0800: its request ends here).
// Messages run across data packets as one stream of bytes.
// Universal numbers: a length byte, then the big-endian bytes without leading zeros; bit 80 of the length:
// negative.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "server/values/bytes.h"

namespace tervak::standin {

enum PacketType : uint8_t {
  kConnect = 1,
  kAccept = 2,
  kRefuse = 4,
  kRedirect = 5,
  kData = 6,
  kResend = 11,
  kMarker = 12
};

// The connection is over: closed by the peer, cut by a fault, or unusable.
struct Disconnected : std::runtime_error {
  using std::runtime_error::runtime_error;
};
// The client sent a break; the call that runs ends with ORA-01013.
struct Interrupted : std::runtime_error {
  Interrupted() : std::runtime_error("interrupted") {}
};

struct Packet {
  uint8_t type = 0;
  uint8_t flags = 0;
  std::string body;  // after the 8-byte header
};

class Wire {
 public:
  Wire(int socket, const std::atomic<bool>& stopping) : FSocket(socket), FStopping(stopping) {}

  // Packets.
  Packet ReadPacket(bool within = false);  // within a request: its rest must come soon
  void WritePacket(uint8_t type, std::string_view body, uint8_t flags = 0);
  // True when the client has sent a break. Never waits. That the client is gone cancels nothing: its statement
  // runs on, and commits if that was asked for.
  bool BreakPending();
  void Sleep(int milliseconds);

  // Reading messages. Every read waits for further data packets as needed.
  // At the start of a call; false when the client has closed the session.
  bool BeginMessage();
  uint8_t Byte();
  std::string Raw(size_t count);
  int64_t Int();
  bool Pointer();  // present or not
  // Length byte and data, or pieces. `null` tells an absent value from an empty one.
  std::string Bytes(bool* null = nullptr);
  std::string Text();  // int4 length, then bytes unless it is 0
  size_t Unread() const { return FIn.size() - FInPos; }
  uint8_t Next() const { return Unread() ? static_cast<uint8_t>(FIn[FInPos]) : 0; }

  // Writing messages.
  void PutByte(int value) { FOut.push_back(static_cast<char>(value)); }
  void PutRaw(std::string_view data) { FOut.append(data); }
  void PutInt(int64_t value);
  void PutBytes(std::string_view data);
  void PutText(std::string_view data);
  void PutNull() { FOut.push_back(0); }
  // Sends what was written, in as many packets as it takes. Long answers may be sent in between.
  void Flush();
  void FlushWhenLarge() {
    if (FOut.size() > 256 * 1024) SendFull();
  }
  std::string& Out() { return FOut; }
  void DropInput() { FIn.clear(), FInPos = 0, FRequestEnds = false; }

  bool FWideLengths = false;  // packet lengths of 4 bytes
  bool FLongPieces = false;   // piece lengths as int4
  size_t FDataSize = 8192;    // largest packet
  bool FForgetLateBreaks = false, FIgnoreBreaks = false;
  int64_t FCutAfter = -1;
  int64_t FGarbleAt = -1;

 private:
  void Need(size_t count, bool within = true);
  void SendFull();
  void SendData(std::string_view data);
  void Send(std::string data);
  void ReadExactly(char* into, size_t count, bool within = false);

  int FSocket;
  const std::atomic<bool>& FStopping;
  std::string FIn;
  size_t FInPos = 0;
  bool FRequestEnds = false;  // with the last packet, the client said
  std::string FOut;
  int64_t FSent = 0;
};

}  // namespace tervak::standin

// Packets: what carries the protocol's messages over a byte stream.
//
// A packet starts with its length (2 bytes, or 4 from version 315 on, once the connection is accepted), a
// checksum (2, zero; absent with the long length), its type, flags, and 2 zero bytes; everything is big
// endian.
//
//   connect  8 version, 10 lowest version, 12 options, 14 SDU, 16 TDU, 18 characteristics, 20 line
//   turnaround,
//            22 the number 1 in the host's order, 24 length and 26 offset of the connect data, 28 the longest
//            answer, 32 and 33 connect flags, 34 to 57 trace items and connection id, 58 SDU and 62 TDU (4
//            bytes each), 66 zeros, 70 the connect data (in a data packet of its own when longer than 230
//            bytes)
//   accept   8 version, 10 options, 12 SDU, 14 TDU, 22 and 23 connect flags; from 315 on 32 SDU, 36 TDU (4
//   each) refuse   8 and 9 reasons, 10 length of the text, 12 the text: (DESCRIPTION=(ERR=12505)...) redirect
//   8 length of the text, 10 the text: an address, then perhaps a zero byte and new connect data data     8
//   flags (0040 ends the connection), 10 a part of a message marker   8: 01 00 and 1 (break) or 2 (reset)
//
// The version and everything up to 314 was seen at work; the long length and the layouts of refuse and
// redirect have not met a real server yet.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <span>

#include "oranet/net_error.h"
#include "oranet/wire_buffer.h"
#include "transport/vio.h"

namespace tervak {

class TNetPacketStream {
 public:
  struct TRedirect {
    AnsiString Address;      // "(ADDRESS=..." or a whole description
    AnsiString ConnectData;  // empty: as before
  };

  TNetPacketStream();

  // Knocks at the listener behind `stream`, which must be connected. Returns where it sends the client
  // instead, if it does; TNetError with the listener's number when it refuses.
  std::optional<TRedirect> ConnectToAddress(std::unique_ptr<TCRVio> stream, AnsiView connectData,
                                            bool redirected);
  void SetPeer(String name) { FPeer = std::move(name); }  // for the texts of errors
  void SetReadTimeout(int seconds) { FStream->SetReadTimeout(seconds); }
  void Close() noexcept;
  void SayGoodbye() noexcept;  // the last packet of an orderly end
  bool Connected() const { return FConnected; }
  bool ServicesWanted() const { return FServicesWanted; }  // the exchange about encryption follows

  // Appends the next packet's part of a message. False when the server has broken the call off: what came of
  // its answer so far is void, and a new one follows.
  bool ReadData(TWireBuffer& into);
  void WriteMessage(std::span<const uint8_t> message);

  // The call that Break may interrupt. EndCall tells whether a break was sent that the server did not answer.
  void BeginCall();
  bool EndCall();
  void Break();  // from any thread; nothing happens outside a call

 private:
  struct TPacket {
    uint8_t Type, Flags;
    size_t Length;  // of what follows the first 8 bytes
  };

  void WriteConnectPacket(AnsiView connectData, bool redirected);
  void ReadAccept(const Bytes& body);
  TPacket ReadHeader();
  Bytes ReadBody(const TPacket& packet);
  void ReadExactly(uint8_t* into, size_t count);
  void AppendHeader(Bytes& into, uint8_t type, uint8_t flags, size_t body) const;
  void Send(const Bytes& packets);
  void SendMarker(uint8_t code);
  void Reset(uint8_t code);
  [[noreturn]] void Garbled(const char16_t* what);

  std::unique_ptr<TCRVio> FStream;
  String FPeer;
  std::atomic<bool> FConnected{false};
  std::mutex FWriteLock;  // a break comes between packets, never into one
  bool FInCall = false, FBreakSent = false;
  bool FLongLength = false, FServicesWanted = false;
  uint32_t FSDU;
  Bytes FAhead;  // read from the stream, not yet asked for
  size_t FAheadBegin = 0, FAheadEnd = 0;
  Bytes FOutput;
};

// Texts of errors that the client itself finds, under the server's numbers.
[[noreturn]] void ThrowOracleError(int code);                // "ORA-03113: ..."
[[noreturn]] void ThrowProtocolError(const char16_t* what);  // an answer that cannot be understood

}  // namespace tervak

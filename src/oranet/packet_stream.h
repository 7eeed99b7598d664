// Packets: what carries the protocol's messages over a byte stream.
//
// A packet starts with its length (2 bytes and 2 zeros, or 4 bytes from version 315 on, once the connection
// is accepted), its type, header flags and 2 zeros. Everything is big endian; offsets count from the packet's
// start.
//
//   01 connect    8 version, 10 lowest version, 12 options, 14 SDU, 16 TDU, 18 characteristics,
//                 20 line turnaround, 22 the number 1, 24 length and 26 offset of the connect data,
//                 28 longest answer (4), 32 and 33 connect flags (1 each), 34 to 57 zeros, 58 SDU (4),
//                 62 TDU (4), 66 zeros (4), 70 a test of urgent data is wanted: 1 (4), 74 the connect data,
//                 in a data packet of its own when longer than 230 bytes
//   02 accept     8 version, 10 options, 12 SDU, 14 TDU, 22 and 23 connect flags (1 each);
//                 from 315 on 32 SDU (4), 36 TDU (4); from 319 on 41 flags (4)
//   04 refuse     8 and 9 reasons, 10 length, 12 the text: (DESCRIPTION=(ERR=12505)...
//   05 redirect   8 length, 10 the text: an address, then perhaps a zero byte and new connect data; the text
//                 may come in a data packet. The next connect packet has header flag 04
//   06 data       8 data flags (0800 the last packet of a request, 0040 the connection ends), 10 a part of a
//                 message
//   0B resend     the connect packet is to come again; header flag 08: after a new TLS handshake
//   0C marker     8 the bytes 01 00 and a code: 1 and 3 break, 2 reset; 02 00 03 answers an accept that has
//                 flag 1
//   0E control    news of the connection, as that urgent data does not get through; passed over
//
// Unproven: the accept's flags: 1 a test of urgent data follows, 10000000 the logon may come with the
// negotiation; that bit 0400 of the connect options offers breaks by urgent data, and 1 at 70 their test; the
// control packets.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <span>

#include "tervak/oranet/net_error.h"
#include "tervak/oranet/protocol_settings.h"
#include "tervak/oranet/wire_buffer.h"
#include "tervak/transport/vio.h"

namespace tervak {

class TCRIOHandler;

class TNetPacketStream {
 public:
  struct TRedirect {
    AnsiString Address;      // "(ADDRESS=..." or a whole description
    AnsiString ConnectData;  // empty: as before
  };

  TNetPacketStream();

  // Knocks at the listener behind `stream`, which must be connected. Returns where it sends the client
  // instead, if it does; TNetError with the listener's number when it refuses. `handler`: made the stream, if
  // any.
  std::optional<TRedirect> ConnectToAddress(std::unique_ptr<TCRVio> stream, AnsiView connectData,
                                            bool redirected, TCRIOHandler* handler = nullptr);
  void SetPeer(String name) { FPeer = std::move(name); }  // for the texts of errors
  // Seconds until a server that says nothing is given up; 0: only when it stops within a message.
  void SetReadTimeout(int seconds);
  int ReadTimeout() const { return FReadTimeout; }
  void Close() noexcept;
  void SayGoodbye() noexcept;  // the last packet of an orderly end
  bool Connected() const { return FConnected; }
  bool ServicesWanted() const { return FServicesWanted; }  // the exchange about encryption follows
  bool LogonInOneGo() const { return FLogonInOneGo; }      // may go out together with the negotiation

  // Appends the next packet's part of a message. False when the server has broken the call off: what came of
  // its answer so far is void, and a new one follows. `inMessage`: a message has begun, and its rest must
  // come soon, unless the server may have filled a packet with what there was.
  bool ReadData(TWireBuffer& into, bool inMessage = false);
  void WriteMessage(std::span<const uint8_t> message, bool isRequest = true);
  void MarkRequests() { FMarksRequests = true; }  // the server relies on the flag of their last packet

  // The call that Break may interrupt. EndCall tells whether a break was sent that the server did not answer.
  void BeginCall();
  bool EndCall();
  bool Break();   // from any thread; False: there is no call, or it has been broken off already
  void GiveUp();  // from any thread: ends the connection when the server has not answered a break

 private:
  struct TPacket {
    uint8_t Type, Flags;
    size_t Length;  // of what follows the first 8 bytes
  };

  void WriteConnectPacket(AnsiView connectData, bool redirected);
  void ReadAccept(const Bytes& body);
  TRedirect ReadRedirect(const Bytes& body);
  TPacket ReadHeader(bool inMessage = false);
  Bytes ReadBody(const TPacket& packet);
  void ReadExactly(uint8_t* into, size_t count, bool patient = false);
  void AppendHeader(Bytes& into, uint8_t type, uint8_t flags, size_t body) const;
  void Send(const Bytes& packets);
  void SendMarker(uint8_t code, uint8_t kind = 1);
  void Reset(uint8_t code);
  [[noreturn]] void Garbled(const char16_t* what);

  std::unique_ptr<TCRVio> FStream;
  String FPeer;
  std::atomic<bool> FConnected{false};
  std::mutex FWriteLock;  // a break comes between packets, never into one
  bool FInCall = false, FBreakSent = false;
  bool FLongLength = false, FServicesWanted = false, FLogonInOneGo = false, FMarksRequests = false;
  int FReadTimeout = 0;
  bool FPacketWasFull = false;  // the last one that came
  uint32_t FSDU = kMaxSDU;
  Bytes FAhead;  // read from the stream, not yet asked for
  size_t FAheadBegin = 0, FAheadEnd = 0;
  Bytes FOutput;
};

// Texts of errors that the client itself finds, under the server's numbers.
[[noreturn]] void ThrowOracleError(int code);                // "ORA-03113: ..."
[[noreturn]] void ThrowProtocolError(const char16_t* what);  // an answer that cannot be understood

}  // namespace tervak

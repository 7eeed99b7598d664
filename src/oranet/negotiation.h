// The two exchanges before the logon: which protocol both sides speak, and how data types travel. (le)
// little, (be) big endian.
//
//   client  01, versions up to 00, any text up to 00
//   server  01, version, 00, platform text up to 00, character set (2 le), flags, count (2 le) and as many
//           elements of 5 bytes, length (2 be) and a table that holds both character sets, compile
//           capabilities and runtime capabilities (each a length byte and bytes)
//   client  02, character set twice (2 le), flags, both capabilities, then the types: type, wire type,
//           representation, 0 (2 be each), or type, 0 for one that is not supported; a type of 0 ends them
//   server  02 and types likewise, in its own order
//
// Where the accept allows it, both go out in one message, and phase one of the logon behind them:
// 22 01 00 00, the first client message, character set (2 le), 01, D007 and the client's level, the second
// one.
//
// Unproven: the capability of marked requests, which only 23ai was seen to have.
#pragma once

#include "tervak/oranet/message_reader.h"
#include "tervak/oranet/message_writer.h"

namespace tervak {

struct TServerTraits {
  int Level = kClientLevel;       // the lower of both sides': decides which fields messages have
  bool LongPieces = false;        // lengths of pieces are ints
  bool MarkedRequests = false;    // the last packet of a request must have its flag
  uint32_t LongestString = 4000;  // bytes of a text in SQL
  uint16_t Charset = 0, NationalCharset = csUtf16BE;
};

void WriteProtocolRequest(TMessageWriter& writer);
void WriteWholeNegotiation(TMessageWriter& writer);
TServerTraits ReadProtocolAnswer(TMessageReader& reader);
void WriteDataTypes(TMessageWriter& writer, int level);  // not above the server's own
void ReadDataTypesAnswer(TMessageReader& reader);

}  // namespace tervak

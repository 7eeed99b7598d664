// The two exchanges before the logon: which protocol both sides speak, and how data types travel.
//
//   client 01, versions up to 00, platform name up to 00
//   server 01, version, 00, platform name up to 00, character set (2, little endian), flags, count (2, little
//          endian) and as many elements of 5 bytes, length (2, big endian) and a table that holds both
//          character sets, compile capabilities and runtime capabilities (each a length byte and bytes)
//   client 02, character set twice (2, little endian), flags, both capabilities, then the types: type, wire
//   type,
//          representation, 0 (2 each, big endian); a type of 0 ends them
//   server 02 and types: type, and unless that is 0 wire type, and unless that is 0 two more numbers
//
// The first three layouts were seen at work; the table of types, without which the server would answer in its
// own memory layout, has not met a real server yet.
#pragma once

#include "oranet/message_reader.h"
#include "oranet/message_writer.h"

namespace tervak {

struct TServerTraits {
  int Level = 7;                  // decides which fields messages have
  bool LongPieces = false;        // lengths of pieces are ints
  uint32_t LongestString = 4000;  // bytes of a text in SQL
  uint16_t Charset = 0, NationalCharset = 0;
};

void WriteProtocolRequest(TMessageWriter& writer);
TServerTraits ReadProtocolAnswer(TMessageReader& reader);
void WriteDataTypes(TMessageWriter& writer);
void ReadDataTypesAnswer(TMessageReader& reader);

}  // namespace tervak

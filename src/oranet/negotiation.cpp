#include "oranet/negotiation.h"

#include <algorithm>

namespace tervak {
namespace {

enum : uint8_t { mtProtocol = 1, mtDataTypes = 2 };

constexpr int kLevel = 7;  // later servers step down to it; a higher one adds fields to most messages

// Places in the compile capabilities.
constexpr size_t cpLogon = 4, cpLevel = 7, cpPieces = 37;
constexpr uint8_t kLongPieces = 0x20;

constexpr uint8_t kCompile[] = {
    6,    1, 1, 1, 0x2F, 1, 1,    kLevel, 1, 1, 1, 1, 1, 1,   1,
    0x29,                          // messages 4 and 9 begin with the call status; bit vectors
    0x90,                          // messages 4 and 9 carry the sequence number
    3,    7, 3, 1, 1,    0, 0xCF,  // LOBs: long sizes, data and length with the row
    1,    7, 4, 1, 0,    0, 0,    0,      0, 0, 0, 0, 0, 0x38};  // implicit results, long pieces, transaction
                                                                 // ids
static_assert(sizeof kCompile == cpPieces + 1 && kCompile[cpLogon] == 0x2F && kCompile[cpLevel] == kLevel);
constexpr uint8_t kRuntime[] = {2, 0, 0, 0, 0, 0, 4};  // the last: strings of 32767 bytes
constexpr size_t rpStrings = 6;
constexpr uint8_t kLongStrings = 4;

enum TRepresentation : uint16_t { rpUniversal = 1, rpOwn = 10 };  // own: the server's form of the value

struct TTypeRange {
  uint16_t First, Last;
  uint16_t Wire;  // 0: the type itself
  TRepresentation Representation;
};
constexpr TTypeRange kTypes[] = {{1, 1, 0, rpUniversal},
                                 {2, 2, 0, rpOwn},
                                 {8, 8, 0, rpUniversal},
                                 {12, 12, 0, rpOwn},
                                 {23, 24, 0, rpUniversal},
                                 {3, 4, 2, rpOwn},
                                 {5, 5, 1, rpUniversal},
                                 {6, 7, 2, rpOwn},
                                 {9, 9, 1, rpUniversal},
                                 {10, 11, 0, rpUniversal},
                                 {15, 15, 23, rpUniversal},
                                 {25, 33, 0, rpUniversal},
                                 {39, 39, 120, rpUniversal},
                                 {40, 41, 0, rpUniversal},
                                 {68, 68, 2, rpOwn},
                                 {91, 91, 2, rpOwn},
                                 {94, 94, 1, rpUniversal},
                                 {95, 95, 23, rpUniversal},
                                 {96, 96, 0, rpUniversal},
                                 {97, 97, 96, rpUniversal},
                                 {100, 102, 0, rpUniversal},
                                 {104, 104, 11, rpUniversal},
                                 {106, 106, 0, rpUniversal},
                                 {108, 108, 109, rpUniversal},
                                 {109, 109, 0, rpUniversal},
                                 {110, 110, 111, rpUniversal},
                                 {111, 115, 0, rpUniversal},
                                 {116, 116, 102, rpUniversal},
                                 {117, 117, 0, rpUniversal},
                                 {119, 120, 0, rpUniversal},
                                 {146, 146, 0, rpUniversal},
                                 {152, 154, 2, rpOwn},
                                 {155, 155, 1, rpUniversal},
                                 {156, 156, 12, rpOwn},
                                 {172, 172, 2, rpOwn},
                                 {178, 183, 0, rpUniversal},
                                 {184, 184, 12, rpOwn},
                                 {185, 185, 178, rpUniversal},
                                 {186, 186, 179, rpUniversal},
                                 {187, 187, 180, rpUniversal},
                                 {188, 188, 181, rpUniversal},
                                 {189, 189, 182, rpUniversal},
                                 {190, 190, 183, rpUniversal},
                                 {195, 195, 112, rpUniversal},
                                 {196, 196, 113, rpUniversal},
                                 {197, 197, 114, rpUniversal},
                                 {208, 208, 0, rpUniversal},
                                 {231, 231, 0, rpUniversal},
                                 {232, 232, 231, rpUniversal},
                                 // The messages' own structures
                                 {290, 294, 0, rpUniversal},
                                 {298, 313, 0, rpUniversal},
                                 {315, 323, 0, rpUniversal},
                                 {327, 329, 0, rpUniversal},
                                 {331, 331, 0, rpUniversal},
                                 {333, 346, 0, rpUniversal},
                                 {348, 349, 0, rpUniversal},
                                 {354, 355, 0, rpUniversal},
                                 {359, 359, 0, rpUniversal},
                                 {363, 363, 0, rpUniversal},
                                 {380, 391, 0, rpUniversal},
                                 {393, 401, 0, rpUniversal},
                                 {404, 407, 0, rpUniversal},
                                 {413, 427, 0, rpUniversal},
                                 {429, 433, 0, rpUniversal},
                                 {435, 467, 0, rpUniversal}};

void Little2(TMessageWriter& writer, uint16_t value) {
  writer.Byte(static_cast<uint8_t>(value));
  writer.Byte(static_cast<uint8_t>(value >> 8));
}

void SkipText(TMessageReader& reader) {
  while (reader.Byte() != 0) {
  }
}

uint16_t Big2(TMessageReader& reader) {
  const uint8_t high = reader.Byte();
  return static_cast<uint16_t>(high << 8 | reader.Byte());
}

void Expect(TMessageReader& reader, uint8_t message) {
  if (reader.Byte() != message) ThrowProtocolError(u"the negotiation goes another way");
}

}  // namespace

void WriteProtocolRequest(TMessageWriter& writer) {
  writer.Byte(mtProtocol);
  writer.Raw(AnsiView("\6\5\4\3\2\1\0", 7));
  writer.Raw(AnsiView("Linux/tervak\0", 13));
}

TServerTraits ReadProtocolAnswer(TMessageReader& reader) {
  TServerTraits traits;
  Expect(reader, mtProtocol);
  reader.Raw(2);
  SkipText(reader);
  reader.Raw(3);  // character set and flags
  const uint8_t low = reader.Byte();
  reader.Raw(size_t{5} * (low | reader.Byte() << 8));
  const std::span<const uint8_t> table = reader.View(reader.Raw(Big2(reader)));
  if (table.size() > 6) {
    const size_t i = size_t{6} + table[5] + table[6];
    if (i + 4 < table.size()) {
      traits.Charset = static_cast<uint16_t>(table[i + 1] << 8 | table[i + 2]);
      traits.NationalCharset = static_cast<uint16_t>(table[i + 3] << 8 | table[i + 4]);
    }
  }
  const TWireSlice compile = reader.Raw(reader.Byte());
  const TWireSlice runtime = reader.Raw(reader.Byte());
  const auto capability = [&](TWireSlice list, size_t place) -> uint8_t {
    return place < list.Length ? reader.At(list)[place] : 0;
  };
  traits.Level = std::min<int>(kLevel, capability(compile, cpLevel));
  traits.LongPieces = capability(compile, cpPieces) & kLongPieces;
  if (capability(runtime, rpStrings) & kLongStrings) traits.LongestString = 32767;
  return traits;
}

void WriteDataTypes(TMessageWriter& writer) {
  constexpr uint8_t kManyByteCharset = 1, kConvertLengths = 2;
  writer.Byte(mtDataTypes);
  Little2(writer, csUtf8);
  Little2(writer, csUtf8);
  writer.Byte(kManyByteCharset | kConvertLengths);
  writer.Byte(sizeof kCompile);
  writer.Raw(kCompile);
  writer.Byte(sizeof kRuntime);
  writer.Raw(kRuntime);
  for (const TTypeRange& range : kTypes) {
    for (uint16_t type = range.First; type <= range.Last; ++type) {
      writer.Big2(type);
      writer.Big2(range.Wire ? range.Wire : type);
      writer.Big2(range.Representation);
      writer.Big2(0);
    }
  }
  writer.Big2(0);
}

void ReadDataTypesAnswer(TMessageReader& reader) {
  Expect(reader, mtDataTypes);
  while (Big2(reader) != 0)
    if (Big2(reader) != 0) reader.Raw(4);
}

}  // namespace tervak

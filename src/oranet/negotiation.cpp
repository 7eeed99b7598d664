#include "tervak/oranet/negotiation.h"

#include <algorithm>

namespace tervak {
namespace {

enum : uint8_t { mtProtocol = 1, mtDataTypes = 2 };

// Places in the capabilities. What the other bytes mean is mostly unknown; a recorded client sent them all.
constexpr size_t cpLevel = 7, cpPieces = 37, cpRequests = 40, rpStrings = 6;
constexpr uint8_t kMarkedRequests = 0x40, kLongPieces = 0x20, kLongStrings = 4;

constexpr uint8_t kCompile[] = {0x06, 0x01, 0x00, 0x00, 0xEA, 0x0C, 0x01, kClientLevel, 0x01, 0x01, 0x01,
                                0x01, 0x01, 0x01, 0x00, 0x29, 0x90, 0x03, 0x07,         0x03, 0x00, 0x01,
                                0x00, 0xCF, 0x01, 0x37, 0x04, 0x01, 0x00, 0x00,         0x00, 0x1C, 0x00,
                                0x00, 0x0B, 0xA0, 0x03, 0xB9, 0x00, 0x0F, 0x56,         0x0D, 0x0D, 0x00,
                                0x28, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,         0x03, 0x35};
constexpr uint8_t kRuntime[] = {2, 0, 0, 0, 0, 0, 5, 0, 2, 0, 0, 0};  // byte 1: no time zone follows

// Of a client that was recorded with servers before 23ai.
constexpr uint8_t kOldCompile[] = {0x06, 0x00, 0x00, 0x00, 0xEA, 0x00, 0x00, 0x09, 0x01, 0x00, 0x00, 0x00,
                                   0x00, 0x00, 0x00, 0x29, 0x90, 0x03, 0x07, 0x03, 0x00, 0x01, 0x00, 0xCF,
                                   0x00, 0x00, 0x04, 0x01, 0x00, 0x00, 0x00, 0x10, 0x00, 0x00, 0x0C, 0x00,
                                   0x00, 0xB0, 0x00, 0x00, 0x04, 0x00, 0x05, 0x00, 0x00};
constexpr uint8_t kOldRuntime[] = {2, 0, 0, 0, 0, 0, 5};

// The table of types, in the order of recorded clients. "a" and "a-b": as themselves, in the universal form
// (1); "a:w/r": wire type w in representation r; "a:-": not supported. From 290 on they are structures of
// messages.
constexpr char kTypes[] =
    "1 2:2/10 252 8 12:12/10 23-33 10-11 40-41 117 120 290-294 298-313 315-323 327-329 331 333-346 348-349 "
    "354-355 359 363 380-391 393-401 404-407 413-427 429-433 449-450 454-463 466-486 490-496 498-502 509-510 "
    "513-514 516-543 560 565 572-576 578 563-564 579-585 3-4:2/10 5:1/1 6-7:2/10 9:1/1 13-14:- 15:23/1 "
    "16-22:- 39:646/1 58:- 68:2/10 69-70:- 74:- 76:- 91:2/10 94:1/1 95:23/1 96 97:96/1 100-102 104:11/1 "
    "105:- 106 108:109/1 109 110:111/1 111-115 116:102/1 118:- 119 121-123:- 127 136:- 146 147:- "
    "152-154:2/10 155:1/1 156:12/10 172:2/10 178-183 184:12/10 185-190 191-192:- 195:112/1 196:113/1 "
    "198:119/1 197:114/1 208 209:- 231 232:231/1 233 241:109/1 515:- 590-592 613-616 647 611 652 648 653 "
    "612 617 656 639 593-605 622-632 637-638 636 663 640 899-901 646 660-661 665";

void WriteTypes(TMessageWriter& writer) {
  const char* at = kTypes;
  const auto number = [&] {
    uint16_t value = 0;
    for (; *at >= '0' && *at <= '9'; ++at) value = static_cast<uint16_t>(value * 10 + (*at - '0'));
    return value;
  };
  const auto skip = [&](char c) { return *at == c && ++at; };
  do {
    const uint16_t first = number(), last = skip('-') ? number() : first;
    uint16_t wire = 0, representation = 1;
    const bool named = skip(':'), supported = !(named && skip('-'));
    if (named && supported) {
      wire = number();
      skip('/');
      representation = number();
    }
    for (uint16_t type = first; type <= last; ++type) {
      writer.Big2(type);
      writer.Big2(!supported ? 0 : named ? wire : type);
      if (!supported) continue;
      writer.Big2(representation);
      writer.Big2(0);
    }
  } while (skip(' '));
  writer.Big2(0);
}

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
  traits.Level = std::min<int>(kClientLevel, capability(compile, cpLevel));
  traits.LongPieces = capability(compile, cpPieces) & kLongPieces;
  traits.MarkedRequests = capability(compile, cpRequests) & kMarkedRequests;
  if (capability(runtime, rpStrings) & kLongStrings) traits.LongestString = 32767;
  return traits;
}

void WriteDataTypes(TMessageWriter& writer, int level) {
  constexpr uint8_t kBareTexts = 1;  // user names and SQL texts come without a length byte (requests.h)
  writer.Byte(mtDataTypes);
  Little2(writer, csUtf8);
  Little2(writer, csUtf8);
  writer.Byte(kBareTexts);
  const bool isOld = level < kClientLevel;
  const std::span<const uint8_t> compile = isOld ? std::span<const uint8_t>(kOldCompile) : kCompile;
  const std::span<const uint8_t> runtime = isOld ? std::span<const uint8_t>(kOldRuntime) : kRuntime;
  writer.Byte(static_cast<uint8_t>(compile.size()));
  writer.Raw(compile.first(cpLevel));
  writer.Byte(static_cast<uint8_t>(level));
  writer.Raw(compile.subspan(cpLevel + 1));
  writer.Byte(static_cast<uint8_t>(runtime.size()));
  writer.Raw(runtime);
  WriteTypes(writer);
}

void WriteWholeNegotiation(TMessageWriter& writer) {
  writer.Raw(AnsiView("\x22\1\0\0", 4));
  WriteProtocolRequest(writer);
  Little2(writer, csUtf8);
  writer.Byte(1);
  writer.Big2(0xD007);
  writer.Byte(kClientLevel);
  WriteDataTypes(writer, kClientLevel);
}

void ReadDataTypesAnswer(TMessageReader& reader) {
  Expect(reader, mtDataTypes);
  while (Big2(reader) != 0)
    if (Big2(reader) != 0) reader.Raw(4);
}

}  // namespace tervak

// Where values come from and go to: the caller's buffers behind binds and defines, described once and then
// filled or read row by row without looking at their type again.
#pragma once

#include <functional>
#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

struct TCursor;

// Type numbers as the wire and the call interface share them. The second group exists only in buffers.
enum TOraValueType : uint16_t {
  otVarchar = 1,
  otNumber = 2,
  otLong = 8,
  otRowid = 11,
  otDate = 12,
  otRaw = 23,
  otLongRaw = 24,
  otChar = 96,
  otBinaryFloat = 100,
  otBinaryDouble = 101,
  otOpaque = 58,
  otCursor = 102,
  otObject = 109,
  otRef = 111,
  otClob = 112,
  otBlob = 113,
  otBFile = 114,
  otCFile = 115,
  otTimestamp = 180,
  otTimestampTZ = 181,
  otIntervalYM = 182,
  otIntervalDS = 183,
  otURowid = 208,
  otTimestampLTZ = 231,

  otInteger = 3,
  otFloat = 4,
  otNullString = 5,
  otVarNum = 6,
  otNativeFloat = 21,
  otNativeDouble = 22,
  otUnsigned = 68,
  otRowidDescriptor = 104,
  otLabel = 106,
  otNamedObject = 108,
  otNamedRef = 110,
  otResultSet = 116,
  otTimestampDescriptor = 187,
  otTimestampTZDescriptor = 188,
  otIntervalYMDescriptor = 189,
  otIntervalDSDescriptor = 190,
  otTimestampLTZDescriptor = 232
};

constexpr uint16_t csSession = 0;  // the session's own: UTF-8 on the wire
constexpr uint16_t csUtf8 = 873;
constexpr uint16_t csOldUtf8 = 871;
constexpr uint16_t csUtf16 = 1000;    // native byte order, lengths count characters
constexpr uint16_t csUtf16BE = 2000;  // national text on the wire

// A LOB as it comes in a row. The pointers live until the next call on the cursor.
struct TLobValue {
  uint16_t Type = 0;  // otClob, otBlob, otBFile
  uint8_t Form = 0;   // 1 database, 2 national character set
  std::span<const uint8_t> Locator;
  int64_t Length = -1;  // characters or bytes; -1: not sent
  uint32_t ChunkSize = 0;
  std::span<const uint8_t> Data;  // what came with the row, from the beginning; UTF-16 big endian
  size_t Unit() const { return Type == otClob ? 2 : 1; }  // bytes of a character or byte in Data
  bool IsWhole() const { return Length >= 0 && Data.size() / Unit() == static_cast<uint64_t>(Length); }
};

// Cells that are not plain memory: descriptors, locators, statements, and values handed over in pieces.
// `cell` is the address that value pointer, row and skip give. One virtual call a cell, for these types only.
class TCellObjects {
 public:
  virtual ~TCellObjects() = default;
  // Times, intervals, ROWIDs (text), LONG, and LONG RAW: the whole value. Text arrives in
  // the buffer's character set. Null comes with a null data pointer.
  virtual void StoreBytes(void* cell, uint32_t row, std::span<const uint8_t> data) = 0;
  // An object's image. `isSubtype`: the value is of a subtype of the column's type.
  virtual void StoreObject(void* cell, uint32_t row, std::span<const uint8_t> image, bool isSubtype);
  virtual void StoreLob(void* cell, uint32_t row, const TLobValue& lob);
  virtual void StoreCursor(void* cell, uint32_t row, TCursor&& cursor);
  // The value to send, in wire form (DATE and TIMESTAMP bytes, a locator, an image), text in the buffer's
  // character set. A null data pointer is null. The bytes live until the next call of Load.
  virtual std::span<const uint8_t> Load(void* cell, uint32_t row) = 0;
  // A LONG or LONG RAW piece by piece, so that nobody holds it once more. It is asked for again when it is sent.
  using TTakePiece = std::function<void(std::span<const uint8_t>)>;
  virtual void LoadPieces(void* cell, uint32_t row, const TTakePiece& take) { take(Load(cell, row)); }
};

// One define, or the memory of one bind. Row i lies at Value + i * ValueSkip, and so on; a skip of 0 for a
// define or an array means Size, sizeof(int16_t) and sizeof(uint16_t).
struct TValueBuffer {
  uint16_t Type = 0;  // TOraValueType of the buffer
  void* Value = nullptr;
  uint32_t Size = 0;             // bytes of one value
  int16_t* Indicator = nullptr;  // -1 null
  uint16_t* Length = nullptr;  // out: bytes, for csUtf16 characters; in: the same, null = Size or to the zero
  uint32_t ValueSkip = 0, IndicatorSkip = 0, LengthSkip = 0;
  uint16_t Charset = csSession;
  uint8_t Form = 1;                 // 2 national
  std::span<const uint8_t> TypeId;  // of objects
  TCellObjects* Objects = nullptr;  // needed by descriptors, LOBs, cursors, objects, LONG and LONG RAW
};

struct TBind : TValueBuffer {
  bool Returning = false;        // stands after RETURNING ... INTO: sends nothing, receives
  uint32_t MaxElements = 0;      // capacity of a PL/SQL table; 0: a plain value
  uint32_t* Elements = nullptr;  // in and out: elements of the table
};

}  // namespace tervak

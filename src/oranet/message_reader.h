// Reads the server's messages, field by field, from the packets of one answer.
//
//   byte    one byte
//   int     a length byte and as many bytes, big endian, without leading zeros; 80 in the length byte:
//           negative. How wide the field is does not matter
//   bytes   a length byte (0 and FF: null) and the bytes; or FE and pieces up to an empty one, whose lengths
//           are bytes or, where both sides can, ints
//   text    an int, then bytes; only the int when it is 0. The int may be larger than the length
//
// Three structures occur in several messages; (n) marks what exists from level n on, which is the lower of
// both sides' levels.
//
//   column       type byte, flags byte, precision byte, scale (below), size int, array size int, further
//                flags int, object id text, version int, character set int, form byte, size in characters
//                int, (8) collation int, null allowed byte, length of the name byte, name text, schema text,
//                type name text, position int, (6) flags int, (17) domain schema text, domain name text,
//                (20) annotations int, (24) vector: dimensions int, format byte, flags byte
//   row header   flags byte, columns int, iteration int, rows wanted int, buffer length int, bit vector text,
//                ROWID text
//   end of call  rows int, error int, array errors 2 ints, cursor int, error position int, statement kind
//                byte, fatal byte, flags int, cursor options int, parameter byte, warning byte,
//                ROWID (object int, file int, a byte, block int, slot int), system's error int, statement
//                number byte, the call's sequence number byte, filler int, iterations int, logical ROWID
//                text, batch errors (codes, rows, texts), (7) error int, rows int, (14) 2 ints.
//                The error's text follows as bytes, when there is an error
//
// Unproven: at which level between 6 and 24 each field begins, but for the end of call's at 7; what stands in
// a scale of a time stamp; annotations that are not 0; batch errors.
#pragma once

#include <functional>
#include <limits>
#include <span>

#include "tervak/oranet/cursor.h"
#include "tervak/oranet/packet_stream.h"

namespace tervak {

// Thrown by a read when the server has broken its answer off: what was read is void and a new answer begins.
struct TAnswerRestarted {};

// A place in the reader's buffer. Stays right while the buffer grows, unlike a pointer.
struct TWireSlice {
  uint32_t Offset = 0, Length = 0;  // length 0: null
};

struct TRowHeader {
  uint8_t Flags = 0;
  uint32_t Columns = 0, Iteration = 0;
  TWireSlice SentColumns;  // a bit a column, or null
};

struct TEndOfCall {
  uint64_t Rows = 0;
  int Error = 0;
  uint32_t Cursor = 0;
  int ErrorPosition = 0;
  uint8_t Warning = 0, Sequence = 0;
  AnsiString Rowid;  // 18 characters, or empty
  AnsiString Text;   // of the error
  std::vector<TBatchError> BatchErrors;
};

class TMessageReader {
 public:
  explicit TMessageReader(TNetPacketStream& stream) : FStream(stream) {}
  virtual ~TMessageReader() = default;

  // What both sides have agreed on.
  int Level = kClientLevel;  // decides which fields exist
  bool LongPieces = false;   // the lengths of pieces are ints

  size_t LongestAnswer = kNoLimit;  // in bytes
  static constexpr size_t kNoLimit = std::numeric_limits<uint32_t>::max();

  // Forgets the last answer. `buffer` may begin with bytes that are kept before the new one.
  void Begin(TWireBuffer buffer);
  void Restart();  // after TAnswerRestarted
  TWireBuffer TakeBuffer() { return std::move(FBuffer); }

  uint8_t Byte() {
    if (FPos == FBuffer.Size()) [[unlikely]]
      More(1);
    return FBuffer.Data()[FPos++];
  }
  virtual int64_t Int(int width);  // width in bytes, 2, 4 or 8: matters to other forms only
  uint32_t Unsigned(int width);    // raises a protocol error when it is negative or too large
  TWireSlice Value() {             // bytes, joined when they come in pieces
    const uint8_t length = Byte();
    if (length >= 0xFE || length == 0) [[unlikely]]
      return length == 0xFE ? JoinPieces() : TWireSlice{};
    return Raw(length);
  }
  TWireSlice Raw(size_t length) {
    if (FBuffer.Size() - FPos < length) [[unlikely]]
      More(length);
    const TWireSlice slice{static_cast<uint32_t>(FPos), static_cast<uint32_t>(length)};
    FPos += length;
    return slice;
  }
  // Up to `count` values one after another, for as long as they are short and have come already. Returns how
  // many.
  size_t ShortValues(TWireSlice* into, size_t count) {
    const uint8_t* const data = FBuffer.Data();
    const size_t size = FBuffer.Size();
    size_t pos = FPos, done = 0;
    for (; done < count && pos < size; ++done) {
      const size_t length = data[pos];
      if (length >= 0xFE || size - pos <= length) break;
      into[done] = {static_cast<uint32_t>(pos + 1), static_cast<uint32_t>(length)};
      pos += length + 1;
    }
    FPos = pos;
    return done;
  }
  TWireSlice Text() { return Int(4) == 0 ? TWireSlice{} : Value(); }

  const uint8_t* At(TWireSlice slice) const { return FBuffer.Data() + slice.Offset; }
  const uint8_t* Data() const { return FBuffer.Data(); }
  std::span<const uint8_t> View(TWireSlice slice) const { return {At(slice), slice.Length}; }
  AnsiString Ansi(TWireSlice slice) const { return {reinterpret_cast<const char*>(At(slice)), slice.Length}; }
  uint8_t Peek(size_t ahead);

  // The type of the next message. Until it comes the server may work for hours; inside a message it may not.
  uint8_t NextMessage() {
    FMessage = FPos;
    return Byte();
  }
  // Looks in what has come for a place from which `read` gets along to the last byte, and goes on behind it.
  // Each place begins after a byte `message`. False, and nothing read, when there is none.
  bool FindMessage(uint8_t message, const std::function<bool()>& read);
  bool Empty() const { return FPos == FBuffer.Size(); }

  // The three structures whose layout depends on the form of numbers.
  virtual void ReadColumnType(TColumn& column);  // up to the size in characters
  virtual void ReadRowHeader(TRowHeader& header);
  virtual void ReadEndOfCall(TEndOfCall& end);  // without the text

  void WriteBack(std::span<const uint8_t> message) { FStream.WriteMessage(message); }

 private:
  void More(size_t needed);
  int8_t ReadScale(uint16_t type);
  bool CollationComes();
  TWireSlice JoinPieces();
  void ReadBatchErrors(TEndOfCall& end);

  TNetPacketStream& FStream;
  TWireBuffer FBuffer;
  size_t FPos = 0, FStart = 0, FMessage = 0;
  bool FHasAll = false;  // no further packet is to be read
};

}  // namespace tervak

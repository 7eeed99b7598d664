#include "tervak/oranet/message_reader.h"

#include <cstring>
#include <limits>

#include "tervak/common/memory.h"
#include "tervak/oranet/rowid_text.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"

namespace tervak {

void TMessageReader::Begin(TWireBuffer buffer) {
  FBuffer = std::move(buffer);
  FPos = FStart = FMessage = FBuffer.Size();
}

void TMessageReader::Restart() {
  FBuffer.Truncate(FStart);
  FPos = FMessage = FStart;
}

void TMessageReader::More(size_t needed) {
  while (FBuffer.Size() - FPos < needed) {
    if (FHasAll) ThrowProtocolError(u"it ends too early");
    if (!FStream.ReadData(FBuffer, FBuffer.Size() > FMessage)) throw TAnswerRestarted();
    if (FBuffer.Size() > LongestAnswer) ThrowProtocolError(u"it is too long");
  }
}

bool TMessageReader::FindMessage(uint8_t message, const std::function<bool()>& read) {
  constexpr size_t kMost = 16384;  // a place is tried by reading it, and there may be many
  const size_t begin = FPos, rest = FBuffer.Size() - begin;
  if (rest > kMost) return false;
  const Bytes kept(FBuffer.Data() + begin, FBuffer.Data() + FBuffer.Size());  // pieces are joined in place
  const ScopedValue all(FHasAll, true);
  for (size_t i = 0; i < rest; ++i) {
    if (kept[i] != message) continue;
    FPos = begin + i + 1;
    try {
      if (read() && Empty()) return true;
    } catch (const TNetError&) {
    }
    CopyBuffer(kept.data(), FBuffer.Data() + begin, static_cast<ptrdiff_t>(rest));
  }
  FPos = begin;
  return false;
}

uint8_t TMessageReader::Peek(size_t ahead) {
  More(ahead + 1);
  return FBuffer.Data()[FPos + ahead];
}

int64_t TMessageReader::Int(int) {
  const uint8_t head = Byte();
  const size_t length = head & 0x7F;
  if (length > 8) ThrowProtocolError(u"a number that is too long");
  const TWireSlice bytes = Raw(length);
  uint64_t value = 0;
  for (const uint8_t b : View(bytes)) value = value << 8 | b;
  return static_cast<int64_t>(head & 0x80 ? 0 - value : value);
}

uint32_t TMessageReader::Unsigned(int width) {
  const int64_t value = Int(width);
  if (value < 0 || value > std::numeric_limits<uint32_t>::max()) ThrowProtocolError(u"a number out of range");
  return static_cast<uint32_t>(value);
}

TWireSlice TMessageReader::JoinPieces() {
  const size_t begin = FPos;
  size_t end = begin;
  for (;;) {
    const size_t length = LongPieces ? Unsigned(4) : Byte();
    if (length == 0) break;
    const TWireSlice piece = Raw(length);
    std::memmove(FBuffer.Data() + end, At(piece), length);  // the lengths between the pieces go
    end += length;
  }
  return {static_cast<uint32_t>(begin), static_cast<uint32_t>(end - begin)};
}

void TMessageReader::ReadColumnType(TColumn& column) {
  column.Type = Byte();
  Byte();  // flags
  column.Precision = Byte();
  column.Scale = ReadScale(column.Type);
  column.Size = Unsigned(4);
  Int(4);  // array size
  Int(4);  // further flags
  const TWireSlice id = Text();
  column.ObjectId.assign(At(id), At(id) + id.Length);
  Int(2);  // version of the object type
  column.Charset = static_cast<uint16_t>(Unsigned(2));
  column.Form = Byte();
  column.CharSize = Unsigned(4);
  if (Level >= 8 || (Level == 7 && CollationComes())) Int(4);
}

// A byte; with bit 80 its low bits count the bytes that follow, and the value is negative. Of time stamps and
// intervals it may be an int: then the size, an int of one byte, comes a byte later.
int8_t TMessageReader::ReadScale(uint16_t type) {
  const bool time = (type >= otTimestamp && type <= otIntervalDS) || type == otTimestampLTZ;
  if (time && Peek(0) == 1 && Peek(2) == 1) return static_cast<int8_t>(Int(2));
  const uint8_t head = Byte();
  if (head < 0x80) return static_cast<int8_t>(head);
  int value = 0;
  for (const uint8_t b : View(Raw(head & 0x7F))) value = b;
  return static_cast<int8_t>(-value);
}

// Whether servers of level 7 send a column's collation is not known. Without it "null allowed" comes next,
// then the length of the name and the name as a text; with it, 00 or 02 3F FE stand before them.
bool TMessageReader::CollationComes() {
  if (const uint8_t next = Peek(0)) return next == 2;
  if (const uint8_t second = Peek(1); second != 1) return second == 0;
  return !(Peek(2) == 1 && Peek(5) != 1);  // else a name of one letter
}

void TMessageReader::ReadRowHeader(TRowHeader& header) {
  header.Flags = Byte();
  header.Columns = Unsigned(2);
  header.Iteration = Unsigned(4);
  Int(4);  // rows
  Int(2);  // buffer length
  header.SentColumns = Text();
  Text();  // ROWID
}

void TMessageReader::ReadEndOfCall(TEndOfCall& end) {
  end.Rows = static_cast<uint64_t>(Int(4));
  end.Error = static_cast<int>(Unsigned(2));
  Int(2);  // array errors, twice
  Int(2);
  end.Cursor = Unsigned(2);
  end.ErrorPosition = static_cast<int>(Int(2));
  Byte();  // statement kind
  Byte();  // fatal
  Int(1);  // flags
  Int(1);  // cursor options
  Byte();  // parameter
  end.Warning = Byte();
  const uint32_t object = Unsigned(4);
  const uint32_t file = Unsigned(2);
  Byte();
  const uint32_t block = Unsigned(4);
  const uint32_t slot = Unsigned(2);
  end.Rowid = RowidToText(object, file, block, slot);
  Int(4);  // error of the operating system
  Byte();  // statement number
  end.Sequence = Byte();
  Int(2);
  Int(4);  // successful iterations
  Text();  // logical ROWID
  ReadBatchErrors(end);
  if (Level >= 7) {
    end.Error = static_cast<int>(Unsigned(4));
    end.Rows = static_cast<uint64_t>(Int(8));
  }
  if (Level >= 14) {
    Int(4);  // the statement kind again
    Int(4);
  }
}

// Three lists: codes, rows and texts. Each begins with a byte when it is not empty; FE means that every code
// and row has an int before it and that a zero byte ends the list.
void TMessageReader::ReadBatchErrors(TEndOfCall& end) {
  const auto list = [&](int countWidth, auto&& item) {
    const uint32_t count = Unsigned(countWidth);
    if (count == 0) return;
    const bool pieces = Byte() == 0xFE;
    for (uint32_t i = 0; i < count; ++i) {
      if (end.BatchErrors.size() <= i) end.BatchErrors.push_back({});  // grows no faster than the answer
      item(end.BatchErrors[i], pieces);
    }
  };
  bool ended = false;
  list(2, [&](TBatchError& error, bool pieces) {
    if (pieces) Int(4), ended = true;
    error.Code = static_cast<int>(Unsigned(2));
  });
  if (std::exchange(ended, false)) Byte();
  list(4, [&](TBatchError& error, bool pieces) {
    if (pieces) Int(4), ended = true;
    error.Row = Unsigned(4);
  });
  if (ended) Byte();
  list(4, [&](TBatchError& error, bool) {
    Int(2);
    error.Text = TrimRight(FromUtf8(Ansi(Value())));
    Byte();
    Byte();
  });
}

}  // namespace tervak

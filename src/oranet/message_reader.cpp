#include "oranet/message_reader.h"

#include <cstring>
#include <limits>

#include "runtime/text.h"

namespace tervak {

void TMessageReader::Begin(TWireBuffer buffer) {
  FBuffer = std::move(buffer);
  FPos = FStart = FBuffer.Size();
}

void TMessageReader::Restart() {
  FBuffer.Truncate(FStart);
  FPos = FStart;
}

void TMessageReader::More(size_t needed) {
  while (FBuffer.Size() - FPos < needed) {
    if (!FStream.ReadData(FBuffer)) throw TAnswerRestarted();
    if (FBuffer.Size() > std::numeric_limits<uint32_t>::max()) ThrowProtocolError(u"it is too long");
  }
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
  // The scale of numbers and times is a byte or an int: the next field, their size, is one byte from 7 on.
  const bool byteScale = column.Type != otNumber && column.Type < otTimestamp;
  if (byteScale || (Peek(1) == 1 && Peek(2) >= 7))
    column.Scale = static_cast<int8_t>(Byte());
  else
    column.Scale = static_cast<int8_t>(Int(2));
  column.Size = Unsigned(4);
  Int(4);  // array size
  Int(8);  // further flags
  const TWireSlice id = Text();
  column.ObjectId.assign(At(id), At(id) + id.Length);
  Int(2);  // version of the object type
  column.Charset = static_cast<uint16_t>(Unsigned(2));
  column.Form = Byte();
  column.CharSize = Unsigned(4);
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
  end.StatementKind = Byte();
  Byte();  // fatal
  Byte();  // flags
  Byte();  // cursor options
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
  list(2, [&](TBatchError& error, bool) {
    Int(2);
    error.Text = TrimRight(FromUtf8(Ansi(Value())));
    Byte();
    Byte();
  });
}

AnsiString RowidToText(uint32_t object, uint32_t file, uint32_t block, uint32_t slot) {
  if (!object && !file && !block && !slot) return {};
  static constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  AnsiString text(18, 'A');
  const auto put = [&](size_t from, size_t count, uint32_t value) {
    while (count-- > 0) {
      text[from + count] = kDigits[value & 63];
      value >>= 6;
    }
  };
  put(0, 6, object);
  put(6, 3, file);
  put(9, 6, block);
  put(15, 3, slot);
  return text;
}

}  // namespace tervak

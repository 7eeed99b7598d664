// Values as they lie in an answer, and the way to the caller's buffers. A value in a row:
//
//   any with size 0 in the description, but for 8, 24, 111 and 208     nothing: null
//   text, numbers, DATE and the like   bytes
//   8, 24 LONG      bytes, indicator int, return code int
//   11 ROWID        a byte (0: null), object int, file int, a byte, block int, slot int
//   208 UROWID      length int (0: null), bytes: 01, object (4), file (2), block (4), slot (2); or a logical
//                   one
//   112, 113 LOB    length of the locator int (0: null), then what the client asked for:
//                     locator bytes
//                     LOB's length int, chunk size int, locator bytes
//                     LOB's length int, chunk size int, of a CLOB a byte, character set int if that is 1, and
//                     form byte; data bytes, perhaps only the beginning; locator bytes
//   114 BFILE       length int (0: null), locator bytes
//   102 cursor      a byte (0: null), columns without their identity (answer.h), cursor int
//   109, 58 object  type id text, object id text, snapshot text, version int, length of the image int, flags
//                   int, image bytes unless its length is 0
//   111 REF         bytes
//
// Unproven: all but text, numbers, 112 and 109; the data of a BLOB.
//
// On the way to the buffers, the pair of column type and buffer type decides once which decoder runs; it then
// takes a whole column of rows at a time.
#pragma once

#include "tervak/common/encoding.h"
#include "tervak/oranet/message_reader.h"

namespace tervak {

// A LOB in a row, its parts still places in the answer.
struct TWireLob {
  uint16_t Type;
  uint8_t Form;
  TWireSlice Locator, Data;
  int64_t Length;
  uint32_t ChunkSize;
  uint16_t Charset = csUtf16BE;  // of Data, when it is text
};

// What does not lie in an answer as plain bytes. The cell's offset is the place in the list, its length 1.
struct TWireObjects {
  std::vector<TWireLob> Lobs;
  std::vector<TCursor> Cursors;
  std::vector<AnsiString> Rowids;
  std::vector<uint32_t> Subtypes;  // offsets of the objects that are of a subtype of their column's type
  void Clear() {
    Lobs.clear();
    Cursors.clear();
    Rowids.clear();
    Subtypes.clear();
  }
};

struct TColumnRun {
  const uint8_t* Answer;
  TWireObjects* Objects;
  const TWireSlice* Cells;  // of the first row
  size_t Stride;            // cells from row to row
  uint32_t FirstRow;        // of the buffer
  uint32_t Rows;
  const TValueBuffer* To;
};
using TDecoder = void (*)(const TColumnRun& run);

// Raises ORA-00932 for types that do not go together.
TDecoder ChooseDecoder(const TColumn& column, const TValueBuffer& buffer);

// Reads one value of a row. `column` needs only Type, Size, Form and ObjectId.
TWireSlice ReadCell(TMessageReader& reader, const TColumn& column, TWireObjects& objects);

const Encoding& EncodingOf(uint16_t charset);  // also of csSession
// Text of the wire in another character set (form 2: UTF-16 big endian, else UTF-8). Returns `text` itself
// where nothing changes.
std::span<const uint8_t> TextToCharset(std::span<const uint8_t> text, uint8_t form, uint16_t charset,
                                       Bytes& scratch);
// And back.
inline bool IsWireText(uint16_t charset, uint8_t form) {  // nothing changes
  return form != 2 && (charset == csSession || charset == csUtf8);
}
std::span<const uint8_t> TextFromCharset(std::span<const uint8_t> text, uint16_t charset, uint8_t form,
                                         Bytes& scratch);

}  // namespace tervak

#include "tervak/oranet/value_decoder.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "tervak/oranet/answer.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/lob_locator.h"
#include "tervak/oranet/ordered_float.h"
#include "tervak/oranet/rowid_text.h"
#include "tervak/oratypes/datetime_value.h"
#include "tervak/oratypes/number.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

using TView = std::span<const uint8_t>;

template <class T>
void Put(void* to, T value) {
  std::memcpy(to, &value, sizeof value);
}

[[noreturn]] void Truncated() { ThrowOracleError(1406); }

// Runs one conversion over a column. It writes a value of at most `size` bytes and returns its length.
template <class Convert>
void DecodeColumn(const TColumnRun& run) {
  const TValueBuffer& to = *run.To;
  const uint32_t size = to.Size;
  const size_t valueSkip = to.ValueSkip ? to.ValueSkip : size;
  const size_t indicatorSkip = to.IndicatorSkip ? to.IndicatorSkip : sizeof(int16_t);
  const size_t lengthSkip = to.LengthSkip ? to.LengthSkip : sizeof(uint16_t);
  auto* value = static_cast<uint8_t*>(to.Value) + run.FirstRow * valueSkip;
  auto* indicator =
      to.Indicator ? reinterpret_cast<uint8_t*>(to.Indicator) + run.FirstRow * indicatorSkip : nullptr;
  auto* length = to.Length ? reinterpret_cast<uint8_t*>(to.Length) + run.FirstRow * lengthSkip : nullptr;
  const TWireSlice* cell = run.Cells;
  for (uint32_t row = 0; row < run.Rows; ++row) {
    size_t written = 0;
    if (cell->Length) {
      written = Convert::One(run, *cell, value, size);
      if (indicator) Put<int16_t>(indicator, 0);
    } else {
      if (!indicator) ThrowOracleError(1405);
      Put<int16_t>(indicator, -1);
    }
    if (length) {
      Put<uint16_t>(length, static_cast<uint16_t>(written));
      length += lengthSkip;
    }
    cell += run.Stride;
    value += valueSkip;
    if (indicator) indicator += indicatorSkip;
  }
}

struct Copy {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    if (cell.Length > size) [[unlikely]]
      Truncated();
    std::memcpy(to, run.Answer + cell.Offset, cell.Length);
    return cell.Length;
  }
};

// N characters at once; False, and nothing written, when one is not ASCII.
template <class Word>
inline bool WidenAscii(const uint8_t* from, uint8_t* to) {
  typedef uint8_t TNarrow __attribute__((vector_size(sizeof(Word))));
  typedef uint16_t TWide __attribute__((vector_size(2 * sizeof(Word))));
  Word word;
  std::memcpy(&word, from, sizeof word);
  if (word & static_cast<Word>(0x8080808080808080)) return false;
  const TWide wide = __builtin_convertvector(std::bit_cast<TNarrow>(word), TWide);
  std::memcpy(to, &wide, sizeof wide);
  return true;
}

// UTF-8 to UTF-16 in native order. The length counts characters.
struct Utf8ToUtf16 {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    const uint8_t* from = run.Answer + cell.Offset;
    const uint32_t length = cell.Length, room = size / 2;
    uint32_t i = 0, written = 0;
    if (length <= room && length >= 4) {
      // The last characters go once more with what stands before them, so that they are a whole word.
      if (length >= 8) {
        while (i + 8 <= length && WidenAscii<uint64_t>(from + i, to + 2 * i)) i += 8;
        if (i + 8 > length && WidenAscii<uint64_t>(from + length - 8, to + 2 * (length - 8))) return length;
      } else if (WidenAscii<uint32_t>(from, to) &&
                 WidenAscii<uint32_t>(from + length - 4, to + 2 * (length - 4))) {
        return length;
      }
    }
    for (written = i; i < length;) {
      if (from[i] < 0x80 && written < room) {
        Put<char16_t>(to + 2 * written++, from[i++]);
        continue;
      }
      UChar32 c;
      U8_NEXT_OR_FFFD(from, i, length, c);
      if (written + (c > 0xFFFF ? 2 : 1) > room) Truncated();
      if (c > 0xFFFF) {
        Put<char16_t>(to + 2 * written++, static_cast<char16_t>(0xD7C0 + (c >> 10)));
        c = 0xDC00 | (c & 0x3FF);
      }
      Put<char16_t>(to + 2 * written++, static_cast<char16_t>(c));
    }
    return written;
  }
};

struct Utf16BEToUtf16 {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    const uint8_t* from = run.Answer + cell.Offset;
    const uint32_t units = cell.Length / 2;
    if (units * 2 > size) Truncated();
    for (uint32_t i = 0; i < units; ++i)
      Put<char16_t>(to + 2 * i, static_cast<char16_t>(from[2 * i] << 8 | from[2 * i + 1]));
    return units;
  }
};

template <uint8_t Form>
struct OtherCharset {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    thread_local Bytes scratch;
    const TView text = TextToCharset({run.Answer + cell.Offset, cell.Length}, Form, run.To->Charset, scratch);
    if (text.size() > size) Truncated();
    std::memcpy(to, text.data(), text.size());
    return text.size();
  }
};

// Any text in ASCII, made by Source, in the buffer's character set.
template <class Source>
struct Ascii {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    char text[TOCINumber::MaxTextLength + 64];
    const size_t length = Source::Text(run, cell, text, sizeof text);
    if (run.To->Charset != csUtf16) {
      if (length > size) Truncated();
      std::memcpy(to, text, length);
      return length;
    }
    if (length * 2 > size) Truncated();
    for (size_t i = 0; i < length; ++i) Put<char16_t>(to + 2 * i, text[i]);
    return length;
  }
};

struct NumberText {
  static size_t Text(const TColumnRun& run, TWireSlice cell, char* text, size_t) {
    return TOCINumber::ToText({run.Answer + cell.Offset, cell.Length}, text);
  }
};

struct RowidText {
  static size_t Text(const TColumnRun& run, TWireSlice cell, char* text, size_t room) {
    const AnsiString& rowid = run.Objects->Rowids[cell.Offset];
    if (rowid.size() > room) Truncated();
    return rowid.copy(text, rowid.size());
  }
};

template <class Float>
Float ReadFloat(const TColumnRun& run, TWireSlice cell) {
  if (cell.Length != sizeof(Float)) ThrowProtocolError(u"a floating-point value with a wrong length");
  return FromOrderedBytes<Float>({run.Answer + cell.Offset, cell.Length});
}
struct FromSingle {
  static double Read(const TColumnRun& run, TWireSlice cell) { return ReadFloat<float>(run, cell); }
};
struct FromDouble {
  static double Read(const TColumnRun& run, TWireSlice cell) { return ReadFloat<double>(run, cell); }
};
struct FromNumber {
  static double Read(const TColumnRun& run, TWireSlice cell) {
    return TOCINumber::ToReal({run.Answer + cell.Offset, cell.Length});
  }
};

template <class Source>
struct RealText {
  static size_t Text(const TColumnRun& run, TWireSlice cell, char* text, size_t room) {
    return static_cast<size_t>(std::to_chars(text, text + room, Source::Read(run, cell)).ptr - text);
  }
};

template <class Source, class Target>
struct ToReal {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t) {
    Put(to, static_cast<Target>(Source::Read(run, cell)));
    return sizeof(Target);
  }
};

struct NumberInteger {
  static int64_t Read(const TColumnRun& run, TWireSlice cell) {
    int64_t value;
    if (!TOCINumber::TryToInt({run.Answer + cell.Offset, cell.Length}, value)) ThrowOracleError(1455);
    return value;
  }
};
template <class Source>
struct RealInteger {
  static int64_t Read(const TColumnRun& run, TWireSlice cell) {
    const double value = Source::Read(run, cell);
    if (!(value >= -0x1p63 && value < 0x1p63)) ThrowOracleError(1455);
    return static_cast<int64_t>(value);
  }
};

template <class Source, class Target>
struct ToInteger {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t) {
    const int64_t value = Source::Read(run, cell);
    const auto narrow = static_cast<Target>(value);
    if (static_cast<int64_t>(narrow) != value || (std::is_unsigned_v<Target> && value < 0))
      ThrowOracleError(1455);
    Put(to, narrow);
    return sizeof(Target);
  }
};

struct ToVarNum {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    if (cell.Length >= size) Truncated();
    *to = static_cast<uint8_t>(cell.Length);
    std::memcpy(to + 1, run.Answer + cell.Offset, cell.Length);
    return size;
  }
};

struct ToDate {  // the first seven bytes of a time stamp are its DATE
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    if (cell.Length < 7) ThrowProtocolError(u"a date that is too short");
    if (size < 7) Truncated();
    std::memcpy(to, run.Answer + cell.Offset, 7);
    return 7;
  }
};

struct ToLocalDate {  // as the value's own zone has it
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    if (size < 7) Truncated();
    TOCIDateTime value(dtypeTimestampTZ);
    value.SetValue({run.Answer + cell.Offset, cell.Length});
    EncodeDateTime({to, 7}, value.Fields());
    return 7;
  }
};

struct RawText {
  static size_t One(const TColumnRun& run, TWireSlice cell, uint8_t* to, uint32_t size) {
    thread_local AnsiString hex;
    hex.clear();
    AppendHex(hex, TView{run.Answer + cell.Offset, cell.Length});
    const bool wide = run.To->Charset == csUtf16;
    if (hex.size() * (wide ? 2 : 1) > size) Truncated();
    if (wide)
      for (size_t i = 0; i < hex.size(); ++i) Put<char16_t>(to + 2 * i, hex[i]);
    else
      std::memcpy(to, hex.data(), hex.size());
    return hex.size();
  }
};

// --- Cells that are objects of the caller

template <class Store>
void DecodeObjects(const TColumnRun& run) {
  const TValueBuffer& to = *run.To;
  const size_t skip = to.ValueSkip ? to.ValueSkip : to.Size;
  for (uint32_t i = 0; i < run.Rows; ++i) {
    const uint32_t row = run.FirstRow + i;
    const TWireSlice cell = run.Cells[i * run.Stride];
    void* const place = to.Value ? static_cast<uint8_t*>(to.Value) + row * skip : nullptr;
    if (to.Indicator)
      Put<int16_t>(reinterpret_cast<uint8_t*>(to.Indicator) +
                       row * (to.IndicatorSkip ? to.IndicatorSkip : sizeof(int16_t)),
                   cell.Length ? 0 : -1);
    if (cell.Length)
      Store::One(run, cell, place, row);
    else
      to.Objects->StoreBytes(place, row, {});
  }
}

struct StorePlain {
  static void One(const TColumnRun& run, TWireSlice cell, void* place, uint32_t row) {
    run.To->Objects->StoreBytes(place, row, {run.Answer + cell.Offset, cell.Length});
  }
};
template <uint8_t Form>
struct StoreText {
  static void One(const TColumnRun& run, TWireSlice cell, void* place, uint32_t row) {
    thread_local Bytes scratch;
    run.To->Objects->StoreBytes(
        place, row, TextToCharset({run.Answer + cell.Offset, cell.Length}, Form, run.To->Charset, scratch));
  }
};
struct StoreRowid {
  static void One(const TColumnRun& run, TWireSlice cell, void* place, uint32_t row) {
    const AnsiString& rowid = run.Objects->Rowids[cell.Offset];
    run.To->Objects->StoreBytes(place, row, {reinterpret_cast<const uint8_t*>(rowid.data()), rowid.size()});
  }
};
struct StoreImage {
  static void One(const TColumnRun& run, TWireSlice cell, void* place, uint32_t row) {
    const std::vector<uint32_t>& subtypes = run.Objects->Subtypes;
    run.To->Objects->StoreObject(place, row, {run.Answer + cell.Offset, cell.Length},
                                 std::ranges::find(subtypes, cell.Offset) != subtypes.end());
  }
};
struct StoreLob {
  static void One(const TColumnRun& run, TWireSlice cell, void* place, uint32_t row) {
    const TWireLob& lob = run.Objects->Lobs[cell.Offset];
    const auto view = [&](TWireSlice slice) { return TView{run.Answer + slice.Offset, slice.Length}; };
    TView data = view(lob.Data);
    thread_local Bytes wide;
    if (lob.Charset != csUtf16BE) {
      thread_local String text;
      text.clear();
      CharsetEncoding(lob.Charset).Decode(data, text);
      wide.clear();
      Encoding::BigEndianUnicode().Encode(text, wide);
      data = wide;
    }
    run.To->Objects->StoreLob(place, row,
                              {lob.Type, lob.Form, view(lob.Locator), lob.Length, lob.ChunkSize, data});
  }
};
struct StoreCursor {
  static void One(const TColumnRun& run, TWireSlice cell, void* place, uint32_t row) {
    run.To->Objects->StoreCursor(place, row, std::move(run.Objects->Cursors[cell.Offset]));
  }
};

template <class Source>
TDecoder IntegerDecoder(const TValueBuffer& buffer) {
  const bool isSigned = buffer.Type == otInteger;
  switch (buffer.Size) {
    case 1:
      return isSigned ? DecodeColumn<ToInteger<Source, int8_t>> : DecodeColumn<ToInteger<Source, uint8_t>>;
    case 2:
      return isSigned ? DecodeColumn<ToInteger<Source, int16_t>> : DecodeColumn<ToInteger<Source, uint16_t>>;
    case 4:
      return isSigned ? DecodeColumn<ToInteger<Source, int32_t>> : DecodeColumn<ToInteger<Source, uint32_t>>;
    case 8:
      return isSigned ? DecodeColumn<ToInteger<Source, int64_t>> : DecodeColumn<ToInteger<Source, uint64_t>>;
  }
  return nullptr;
}

template <class Source>
TDecoder RealDecoder(const TValueBuffer& buffer) {
  if (buffer.Type == otNativeDouble || (buffer.Type == otFloat && buffer.Size >= 8))
    return DecodeColumn<ToReal<Source, double>>;
  return DecodeColumn<ToReal<Source, float>>;
}

bool IsText(uint16_t type) { return type == otVarchar || type == otChar || type == otNullString; }

TDecoder Choose(const TColumn& column, const TValueBuffer& buffer) {
  const uint16_t to = buffer.Type;
  const bool real = to == otFloat || to == otNativeFloat || to == otNativeDouble;
  const bool integer = to == otInteger || to == otUnsigned;
  const bool pieces = to == otLong || to == otLongRaw;
  const bool national = column.WireForm() == 2;
  switch (column.Type) {
    case otVarchar:
    case otChar:
    case otLong:
      if (pieces) return national ? DecodeObjects<StoreText<2>> : DecodeObjects<StoreText<1>>;
      if (to == otRaw) return DecodeColumn<Copy>;
      if (!IsText(to)) return nullptr;
      if (buffer.Charset == csUtf16)
        return national ? DecodeColumn<Utf16BEToUtf16> : DecodeColumn<Utf8ToUtf16>;
      if (national) return DecodeColumn<OtherCharset<2>>;
      if (buffer.Charset == csSession || buffer.Charset == csUtf8) return DecodeColumn<Copy>;
      return DecodeColumn<OtherCharset<1>>;
    case otNumber:
    case otVarNum:
      if (to == otVarNum) return DecodeColumn<ToVarNum>;
      if (to == otNumber) return DecodeColumn<Copy>;
      if (integer) return IntegerDecoder<NumberInteger>(buffer);
      if (real) return RealDecoder<FromNumber>(buffer);
      return IsText(to) ? DecodeColumn<Ascii<NumberText>> : nullptr;
    case otBinaryFloat:
      if (integer) return IntegerDecoder<RealInteger<FromSingle>>(buffer);
      if (real) return RealDecoder<FromSingle>(buffer);
      return IsText(to) ? DecodeColumn<Ascii<RealText<FromSingle>>> : nullptr;
    case otBinaryDouble:
      if (integer) return IntegerDecoder<RealInteger<FromDouble>>(buffer);
      if (real) return RealDecoder<FromDouble>(buffer);
      return IsText(to) ? DecodeColumn<Ascii<RealText<FromDouble>>> : nullptr;
    case otDate:
    case otTimestamp:
    case otTimestampTZ:
    case otTimestampLTZ:
      if (to == otDate)
        return column.Type == otTimestampTZ ? DecodeColumn<ToLocalDate> : DecodeColumn<ToDate>;
      return to == otTimestampDescriptor || to == otTimestampTZDescriptor || to == otTimestampLTZDescriptor
                 ? DecodeObjects<StorePlain>
                 : nullptr;
    case otIntervalYM:
      return to == otIntervalYMDescriptor ? DecodeObjects<StorePlain> : nullptr;
    case otIntervalDS:
      return to == otIntervalDSDescriptor ? DecodeObjects<StorePlain> : nullptr;
    case otRaw:
    case otLongRaw:
      if (pieces) return DecodeObjects<StorePlain>;
      if (to == otRaw) return DecodeColumn<Copy>;
      return IsText(to) ? DecodeColumn<RawText> : nullptr;
    case otRowid:
    case otURowid:
      if (to == otRowidDescriptor) return DecodeObjects<StoreRowid>;
      return IsText(to) ? DecodeColumn<Ascii<RowidText>> : nullptr;
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
      return pieces || (to >= otClob && to <= otCFile) ? DecodeObjects<StoreLob> : nullptr;
    case otCursor:
      return to == otResultSet ? DecodeObjects<StoreCursor> : nullptr;
    case otObject:
      return to == otNamedObject ? DecodeObjects<StoreImage> : nullptr;
    case otRef:  // as its hexadecimal digits
      return IsText(to) ? DecodeColumn<RawText> : nullptr;
  }
  return nullptr;
}

}  // namespace

void TCellObjects::StoreObject(void* cell, uint32_t row, std::span<const uint8_t> image, bool) {
  StoreBytes(cell, row, image);
}
void TCellObjects::StoreLob(void*, uint32_t, const TLobValue&) { ThrowOracleError(932); }
void TCellObjects::StoreCursor(void*, uint32_t, TCursor&&) { ThrowOracleError(932); }

TDecoder ChooseDecoder(const TColumn& column, const TValueBuffer& buffer) {
  const TDecoder decoder = Choose(column, buffer);
  if (!decoder)
    throw TNetError(932, Format(u"ORA-00932: inconsistent datatypes: column type %d, buffer type %d",
                                int{column.Type}, int{buffer.Type}));
  return decoder;
}

// What comes with a LOB shows in the bytes: a locator is longer than 8 bytes and begins with its length - 2.
static bool ReadLob(TMessageReader& reader, TWireLob& lob) {
  const uint32_t locator = reader.Unsigned(4);
  if (locator == 0) return false;
  if (reader.Peek(0) <= 8) {
    lob.Length = reader.Int(8);
    lob.ChunkSize = reader.Unsigned(4);
    const bool isLocator =
        reader.Peek(0) == locator && (reader.Peek(1) << 8 | reader.Peek(2)) == static_cast<int>(locator) - 2;
    if (!isLocator) {
      if (lob.Type == otClob) {
        lob.Charset = reader.Byte() == 1 ? static_cast<uint16_t>(reader.Unsigned(2)) : csSession;
        reader.Byte();  // form
      }
      lob.Data = reader.Value();
      if (lob.Charset == csSession) {
        // Not named. What is not UTF-8 is read by a call, which knows the database's.
        lob.Charset = csUtf8;
        if (!IsUtf8(reader.View(lob.Data))) lob.Data = {};
      }
    }
  }
  lob.Locator = reader.Value();
  return true;
}

TWireSlice ReadCell(TMessageReader& reader, const TColumn& column, TWireObjects& objects) {
  if (column.Size == 0 && column.Type != otLong && column.Type != otLongRaw && column.Type != otURowid &&
      column.Type != otRef)
    return {};
  const auto object = [](auto& list, auto&& item) {
    list.push_back(std::forward<decltype(item)>(item));
    return TWireSlice{static_cast<uint32_t>(list.size() - 1), 1};
  };
  switch (column.Type) {
    default:
      return reader.Value();
    case otLong:
    case otLongRaw: {
      const TWireSlice cell = reader.Value();
      reader.Int(4);  // indicator
      reader.Int(4);  // return code
      return cell;
    }
    case otRowid: {
      if (reader.Byte() == 0) return {};
      const uint32_t id = reader.Unsigned(4), file = reader.Unsigned(2);
      reader.Byte();
      const uint32_t block = reader.Unsigned(4), slot = reader.Unsigned(2);
      return object(objects.Rowids, RowidToText(id, file, block, slot));
    }
    case otURowid: {
      const TWireSlice cell = reader.Text();
      if (!cell.Length) return {};
      const uint8_t* p = reader.At(cell);
      if (p[0] != 1 || cell.Length < 13) {  // a logical ROWID
        return object(objects.Rowids, LogicalRowidToText({p + 1, cell.Length - 1}));
      }
      const auto number = [&](int at, int count) {
        uint32_t value = 0;
        for (int i = 0; i < count; ++i) value = value << 8 | p[at + i];
        return value;
      };
      return object(objects.Rowids, RowidToText(number(1, 4), number(5, 2), number(7, 4), number(11, 2)));
    }
    case otClob:
    case otBlob: {
      TWireLob lob{column.Type, column.Form, {}, {}, -1, 0};
      return ReadLob(reader, lob) ? object(objects.Lobs, lob) : TWireSlice();
    }
    case otBFile:
    case otCFile: {
      if (reader.Int(4) == 0) return {};
      return object(objects.Lobs, TWireLob{column.Type, 0, reader.Value(), {}, -1, 0});
    }
    case otCursor: {
      if (reader.Byte() == 0) return {};
      TCursor cursor;
      ReadDescription(reader, cursor.Columns, false);
      cursor.Id = reader.Unsigned(2);
      cursor.Executed = true;
      if (cursor.Id == 0) return {};
      return object(objects.Cursors, std::move(cursor));
    }
    case otObject: {
      const TWireSlice type = reader.Text();
      for (int i = 0; i < 2; ++i) reader.Text();  // object, snapshot
      reader.Int(2);                              // version
      const bool isNull = reader.Int(4) == 0;     // length of the image
      reader.Int(2);                              // flags
      if (isNull) return {};
      const TWireSlice image = reader.Value();
      constexpr size_t kIdPlace = 4;
      const Bytes& id = column.ObjectId;  // a value of a subtype has another
      if (!id.empty() && type.Length >= kIdPlace + id.size() &&
          !std::equal(id.begin(), id.end(), reader.At(type) + kIdPlace))
        objects.Subtypes.push_back(image.Offset);
      return image;
    }
  }
}

const Encoding& EncodingOf(uint16_t charset) {
  return charset == csSession ? Encoding::UTF8() : CharsetEncoding(charset);
}

std::span<const uint8_t> TextToCharset(std::span<const uint8_t> text, uint8_t form, uint16_t charset,
                                       Bytes& scratch) {
  const bool utf8 = charset == csSession || charset == csUtf8;
  if (form != 2 && utf8) return text;
  thread_local String wide;
  wide.clear();
  if (form == 2)
    for (size_t i = 0; i + 1 < text.size(); i += 2) wide += static_cast<char16_t>(text[i] << 8 | text[i + 1]);
  else
    AppendFromUtf8(wide, {reinterpret_cast<const char*>(text.data()), text.size()});
  scratch.clear();
  EncodingOf(charset).Encode(wide, scratch);
  return scratch;
}

std::span<const uint8_t> TextFromCharset(std::span<const uint8_t> text, uint16_t charset, uint8_t form,
                                         Bytes& scratch) {
  if (text.empty() || IsWireText(charset, form)) return text;
  thread_local String wide;
  wide.clear();
  EncodingOf(charset).Decode(text, wide);
  scratch.clear();
  (form == 2 ? Encoding::BigEndianUnicode() : Encoding::UTF8()).Encode(wide, scratch);
  return scratch;
}

}  // namespace tervak

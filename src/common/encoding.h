// Text to bytes and back, by code page. No encoding writes or strips a byte-order mark.
//
// The objects are shared, live until the process ends and may be used from any thread. Malformed bytes
// decode to U+FFFD; a character that the code page lacks encodes as "?" (U+FFFD in the Unicode forms).
#pragma once

#include <span>

#include "tervak/runtime/exceptions.h"

namespace tervak {

class Encoding {
 public:
  static const Encoding& Default();           // the system's 8-bit code page, whichever it is at the moment
  static const Encoding& Unicode();           // UTF-16, least significant byte first (1200)
  static const Encoding& BigEndianUnicode();  // 1201
  static const Encoding& UTF8();              // 65001
  static const Encoding& GetEncoding(int codePage);  // made on the first request; unknown: EOSError

  // By the byte-order mark, which is taken off the text; null when there is none.
  static const Encoding* TakeMark(AnsiView& text);

  virtual ~Encoding() = default;
  virtual int CodePage() const = 0;
  virtual bool IsSingleByte() const { return false; }

  // These two do the work. They append, so that callers can keep the capacity from value to value.
  virtual void Encode(StringView text, Bytes& into) const = 0;
  virtual void Decode(std::span<const uint8_t> bytes, String& into) const = 0;
  // Bytes at the end that begin a character which the end cuts off: carry them over to the next block.
  virtual size_t IncompleteTail(std::span<const uint8_t> bytes) const = 0;

  virtual size_t GetMaxByteCount(size_t charCount) const = 0;  // an upper bound

  Bytes GetBytes(StringView text) const;
  // Writes at `byteIndex` of `into`, which keeps its size; raises "Invalid buffer length" when they do not
  // fit.
  size_t GetBytes(StringView text, std::span<uint8_t> into, size_t byteIndex = 0) const;
  String GetString(std::span<const uint8_t> bytes) const;
  String GetString(const void* bytes, size_t count) const {
    return GetString({static_cast<const uint8_t*>(bytes), count});
  }

  static Bytes Convert(const Encoding& source, const Encoding& dest, std::span<const uint8_t> bytes);
};

}  // namespace tervak

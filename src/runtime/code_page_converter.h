// Text in a code page of the ICU library, and back.
#pragma once

#include <unicode/ucnv.h>

#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "tervak/runtime/types.h"

namespace tervak {

// One of single bytes becomes two tables; any other is converted under a lock, as a converter has state.
class CodePageConverter {
 public:
  // Made on the first request, and lives until the process ends. Unknown: EOSError.
  static const CodePageConverter& Get(int number);
  explicit CodePageConverter(int number);

  int Number() const { return FNumber; }
  bool IsSingleByte() const { return FMaxCharSize == 1; }
  size_t MaxCharSize() const { return FMaxCharSize; }

  // Both append.
  void Encode(StringView text, Bytes& into) const;
  void Decode(std::span<const uint8_t> bytes, String& into) const;
  // Bytes at the end that begin a character which the end cuts off.
  size_t IncompleteTail(std::span<const uint8_t> bytes) const;

 private:
  struct Close {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
  };
  using Converter = std::unique_ptr<UConverter, Close>;
  static Converter Open(int number);
  void Check(UErrorCode status) const;
  void MakeTables();

  int FNumber;
  Converter FConverter;
  size_t FMaxCharSize = 1;
  char16_t FChars[256] = {};
  std::vector<uint8_t> FBytes;  // by UTF-16 unit
  mutable std::mutex FMutex;
};

}  // namespace tervak

// Text for and from the call interface, character-set arithmetic, and the platform's date formats as Oracle
// format models.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

// Text as the call interface takes it: UTF-16 in a Unicode environment, else the system's 8-bit code page.
// Zero-terminated; Size counts bytes without the terminator. UTF-16 points at the text given, which must live
// as long.
class StringToOCIText {
 public:
  StringToOCIText(const String& text, bool unicode);
  StringToOCIText(const StringToOCIText&) = delete;
  const void* Ptr() const { return FPtr; }
  uint32_t Size() const { return FSize; }

 private:
  AnsiString FOwned;
  const void* FPtr;
  uint32_t FSize;
};

String OCITextToString(const void* text, bool unicode);  // up to the zero
String OCITextToStringLen(const void* text, uint32_t bytes, bool unicode);
inline int GetOCICharSize(bool unicode) { return unicode ? 2 : 1; }

// 11.2.0.4 is 11204. Later versions have higher numbers, or the same: 23.26.1.2 is 23999.
uint16_t OCIVersionToNumber(StringView text);
int GetMaxCharLength(uint16_t charsetId);                      // bytes of one character
uint16_t GetUTF8CharsetId(uint16_t version);                   // 0 when that version knows none
uint16_t CodePageToCharsetId(int codePage, uint16_t version);  // 0 when it has none

String GetOraDateFormat();  // these read the format settings at each call
String GetOraTimeFormat(uint8_t precision);
String GetOraTimeStampFormat(uint8_t precision);
String GetOraTimeStampTZFormat(uint8_t precision);

}  // namespace tervak

#include "tervak/runtime/file_name.h"

#include <unicode/utf8.h>

#include "tervak/runtime/text.h"

namespace tervak {

String FileNameFromBytes(AnsiView bytes) {
  const auto* const units = reinterpret_cast<const uint8_t*>(bytes.data());
  String name;
  size_t copied = 0;
  const auto copyTo = [&](size_t end) { AppendFromUtf8(name, bytes.substr(copied, end - copied)); };
  for (size_t at = 0; at < bytes.size();) {
    const size_t start = at;
    UChar32 c;
    U8_NEXT(units, at, bytes.size(), c);
    if (c >= 0) continue;
    copyTo(start);
    for (copied = start; copied < at; ++copied) name += static_cast<char16_t>(0xDC00 + units[copied]);
  }
  copyTo(bytes.size());
  return name;
}

AnsiString FileNameToBytes(StringView name) {
  AnsiString bytes;
  size_t copied = 0;
  const auto isHigh = [](char16_t c) { return (c & 0xFC00) == 0xD800; };
  for (size_t at = 0; at < name.size(); ++at) {
    if (name[at] < 0xDC80 || name[at] > 0xDCFF || (at > copied && isHigh(name[at - 1]))) continue;
    AppendUtf8(bytes, name.substr(copied, at - copied));
    bytes += static_cast<char>(name[at] - 0xDC00);
    copied = at + 1;
  }
  AppendUtf8(bytes, name.substr(copied));
  return bytes;
}

}  // namespace tervak

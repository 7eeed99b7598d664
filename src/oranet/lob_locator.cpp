#include "tervak/oranet/lob_locator.h"

#include <unicode/utf8.h>

#include "tervak/oranet/charset_names.h"

namespace tervak {

namespace {

constexpr size_t kNames = 16;
constexpr uint8_t kBFileHeader[kNames] = {0, 0, 0, 1, 0x08, 0x08};

void PutLength(uint8_t* at, size_t length) {
  at[0] = static_cast<uint8_t>(length >> 8);
  at[1] = static_cast<uint8_t>(length);
}

bool TakeName(std::span<const uint8_t>& rest, AnsiView& name) {
  if (rest.size() < 2) return false;
  const size_t length = rest[0] << 8 | rest[1];
  if (rest.size() - 2 < length) return false;
  name = {reinterpret_cast<const char*>(rest.data()) + 2, length};
  rest = rest.subspan(2 + length);
  return true;
}

}  // namespace

bool IsTemporaryLocator(std::span<const uint8_t> locator) {
  return locator.size() > 7 && (locator[4] & 0x40 || locator[7] & 1);
}

const Encoding* LobEncoding(std::span<const uint8_t> locator) {
  if (locator.size() <= 7 || !(locator[6] & 0x80)) return nullptr;
  return locator[7] & 0x40 ? &Encoding::Unicode() : &Encoding::BigEndianUnicode();
}

void DecodeLobText(std::span<const uint8_t> locator, std::span<const uint8_t> data, uint16_t databaseCharset,
                   String& into) {
  if (const Encoding* const unicode = LobEncoding(locator)) return unicode->Decode(data, into);
  (databaseCharset && !IsUtf8(data) ? CharsetEncoding(databaseCharset) : Encoding::UTF8()).Decode(data, into);
}

bool IsUtf8(std::span<const uint8_t> text) {
  for (size_t i = 0; i < text.size();) {
    UChar32 c;
    U8_NEXT(text.data(), i, text.size(), c);
    if (c < 0) return false;
  }
  return true;
}

std::optional<TFileNames> ReadFileNames(std::span<const uint8_t> locator) {
  if (locator.size() < kNames) return {};
  auto rest = locator.subspan(kNames);
  TFileNames names;
  if (!TakeName(rest, names.Directory) || !TakeName(rest, names.Name)) return {};
  return names;
}

void WriteFileNames(Bytes& locator, const TFileNames& names) {
  Bytes made(kBFileHeader, kBFileHeader + kNames);
  if (locator.size() >= kNames) made.assign(locator.begin(), locator.begin() + kNames);
  for (AnsiView name : {names.Directory, names.Name}) {
    uint8_t length[2];
    PutLength(length, name.size());
    made.insert(made.end(), length, length + 2);
    made.insert(made.end(), name.begin(), name.end());
  }
  PutLength(made.data(), made.size() - 2);
  locator = std::move(made);
}

}  // namespace tervak

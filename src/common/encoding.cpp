#include "common/encoding.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "common/memory.h"
#include "runtime/text.h"

namespace tervak {

namespace {

constexpr int kUnicode = 1200, kBigEndianUnicode = 1201, kUTF8 = 65001;

const char* Chars(std::span<const uint8_t> bytes) { return reinterpret_cast<const char*>(bytes.data()); }

class UTF8Encoding : public Encoding {
 public:
  int CodePage() const override { return kUTF8; }
  void Encode(StringView text, Bytes& into) const override {
    const auto ascii = std::find_if(text.begin(), text.end(), [](char16_t c) { return c >= 128; });
    into.insert(into.end(), text.begin(), ascii);
    if (ascii == text.end()) return;
    const AnsiString rest = ToUtf8(text.substr(static_cast<size_t>(ascii - text.begin())));
    into.insert(into.end(), rest.begin(), rest.end());
  }
  void Decode(std::span<const uint8_t> bytes, String& into) const override {
    AppendFromUtf8(into, {Chars(bytes), bytes.size()});
  }
  size_t IncompleteTail(std::span<const uint8_t> bytes) const override {
    for (size_t n = 1; n <= std::min<size_t>(bytes.size(), 4); ++n) {
      const uint8_t byte = bytes[bytes.size() - n];
      if (byte < 0x80) return 0;
      if (byte < 0xC0) continue;
      const size_t length = byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
      return n < length ? n : 0;
    }
    return 0;
  }
  size_t GetMaxByteCount(size_t charCount) const override { return 3 * charCount; }
};

template <bool Swapped>
class UnicodeEncoding : public Encoding {
 public:
  int CodePage() const override { return Swapped ? kBigEndianUnicode : kUnicode; }
  void Encode(StringView text, Bytes& into) const override {
    const size_t at = into.size();
    into.resize(at + 2 * text.size());
    Copy(text.data(), into.data() + at, 2 * text.size());
  }
  void Decode(std::span<const uint8_t> bytes, String& into) const override {
    const size_t at = into.size(), units = bytes.size() / 2;
    into.resize(at + units);
    Copy(bytes.data(), into.data() + at, 2 * units);
  }
  size_t IncompleteTail(std::span<const uint8_t> bytes) const override {
    const size_t odd = bytes.size() % 2, whole = bytes.size() - odd;
    const bool halfPair = whole && (bytes[whole - (Swapped ? 2 : 1)] & 0xFC) == 0xD8;
    return odd + (halfPair ? 2 : 0);
  }
  size_t GetMaxByteCount(size_t charCount) const override { return 2 * charCount; }

 private:
  static void Copy(const void* source, void* dest, size_t count) {
    if constexpr (Swapped)
      CopySwapUnicodeBytes(source, dest, count);
    else
      CopyBuffer(source, dest, static_cast<ptrdiff_t>(count));
  }
};

// A code page of the ICU library. One of single bytes becomes two tables; any other is converted under a
// lock, as a converter has state.
class CodePageEncoding : public Encoding {
 public:
  explicit CodePageEncoding(int codePage) : FCodePage(codePage), FConverter(Open(codePage)) {
    UErrorCode status = U_ZERO_ERROR;
    ucnv_setSubstChars(FConverter.get(), "?", 1, &status);
    FMaxCharSize = static_cast<size_t>(ucnv_getMaxCharSize(FConverter.get()));
    if (FMaxCharSize == 1) MakeTables();
  }
  int CodePage() const override { return FCodePage; }
  bool IsSingleByte() const override { return FMaxCharSize == 1; }

  void Encode(StringView text, Bytes& into) const override {
    const size_t at = into.size();
    if (IsSingleByte()) {
      into.reserve(at + text.size());
      for (size_t i = 0; i < text.size(); ++i) {
        const bool pair =
            (text[i] & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
        into.push_back(FBytes[text[i]]);
        i += pair;
      }
      return;
    }
    into.resize(at + text.size() * FMaxCharSize + 8);
    const std::lock_guard lock(FMutex);
    UErrorCode status = U_ZERO_ERROR;
    const int32_t length = ucnv_fromUChars(FConverter.get(), reinterpret_cast<char*>(into.data() + at),
                                           static_cast<int32_t>(into.size() - at), text.data(),
                                           static_cast<int32_t>(text.size()), &status);
    Check(status);
    into.resize(at + static_cast<size_t>(length));
  }

  void Decode(std::span<const uint8_t> bytes, String& into) const override {
    const size_t at = into.size();
    if (IsSingleByte()) {
      into.resize(at + bytes.size());
      std::transform(bytes.begin(), bytes.end(), into.begin() + static_cast<ptrdiff_t>(at),
                     [this](uint8_t b) { return FChars[b]; });
      return;
    }
    into.resize(at + 2 * bytes.size() + 2);
    const std::lock_guard lock(FMutex);
    UErrorCode status = U_ZERO_ERROR;
    const int32_t length =
        ucnv_toUChars(FConverter.get(), into.data() + at, static_cast<int32_t>(into.size() - at),
                      Chars(bytes), static_cast<int32_t>(bytes.size()), &status);
    Check(status);
    into.resize(at + static_cast<size_t>(length));
  }

  size_t IncompleteTail(std::span<const uint8_t> bytes) const override {
    if (IsSingleByte()) return 0;
    String scratch(2 * bytes.size() + 2, u'\0');
    const std::lock_guard lock(FMutex);
    UErrorCode status = U_ZERO_ERROR;
    const char* source = Chars(bytes);
    char16_t* target = scratch.data();
    ucnv_reset(FConverter.get());
    ucnv_toUnicode(FConverter.get(), &target, scratch.data() + scratch.size(), &source, source + bytes.size(),
                   nullptr, false, &status);
    const int32_t pending = ucnv_toUCountPending(FConverter.get(), &status);
    ucnv_reset(FConverter.get());
    return U_SUCCESS(status) && pending > 0 ? static_cast<size_t>(pending) : 0;
  }

  size_t GetMaxByteCount(size_t charCount) const override { return charCount * FMaxCharSize; }

 private:
  struct Close {
    void operator()(UConverter* converter) const { ucnv_close(converter); }
  };
  using Converter = std::unique_ptr<UConverter, Close>;

  static Converter Open(int codePage) {
    const auto number = std::to_string(codePage);
    std::vector<std::string> names;
    static const std::map<int, const char*> known = {
        {10000, "macintosh"}, {20127, "US-ASCII"}, {20866, "KOI8-R"}, {20936, "GB2312"},  {21866, "KOI8-U"},
        {51932, "EUC-JP"},    {51936, "GB2312"},   {51949, "EUC-KR"}, {54936, "GB18030"}, {65000, "UTF-7"}};
    if (const auto found = known.find(codePage); found != known.end())
      names = {found->second};
    else if (codePage > 28590 && codePage <= 28605)
      names = {"ISO-8859-" + std::to_string(codePage - 28590)};
    else
      names = {"windows-" + number, "cp" + number, "ibm-" + number};
    for (const auto& name : names) {
      UErrorCode status = U_ZERO_ERROR;
      if (Converter converter{ucnv_open(name.c_str(), &status)}; U_SUCCESS(status)) return converter;
    }
    throw EOSError(Format(u"Code page %d is not supported", codePage));
  }

  void Check(UErrorCode status) const {
    if (U_FAILURE(status)) throw EOSError(Format(u"Code page %d: %s", FCodePage, u_errorName(status)));
  }

  void MakeTables() {
    FBytes.assign(65536, '?');
    for (int i = 255; i >= 0; --i) {
      const char byte = static_cast<char>(i);
      char16_t out[4] = {};
      UErrorCode status = U_ZERO_ERROR;
      ucnv_toUChars(FConverter.get(), out, 4, &byte, 1, &status);
      FChars[static_cast<size_t>(i)] = out[0];
      if (out[0] != 0xFFFD) FBytes[out[0]] = static_cast<uint8_t>(i);
    }
  }

  int FCodePage;
  Converter FConverter;
  size_t FMaxCharSize = 1;
  char16_t FChars[256] = {};
  std::vector<uint8_t> FBytes;  // by UTF-16 unit
  mutable std::mutex FMutex;
};

const Encoding& CodePageOf(int codePage) {
  if (codePage == kUTF8) return Encoding::UTF8();
  static std::mutex mutex;
  static std::map<int, std::unique_ptr<CodePageEncoding>> cache;
  const std::lock_guard lock(mutex);
  auto& entry = cache[codePage];
  if (!entry) {
    try {
      entry = std::make_unique<CodePageEncoding>(codePage);
    } catch (...) {
      cache.erase(codePage);
      throw;
    }
  }
  return *entry;
}

class ANSIEncoding : public Encoding {
 public:
  int CodePage() const override { return SystemCodePage(); }
  bool IsSingleByte() const override { return Real().IsSingleByte(); }
  void Encode(StringView text, Bytes& into) const override { Real().Encode(text, into); }
  void Decode(std::span<const uint8_t> bytes, String& into) const override { Real().Decode(bytes, into); }
  size_t IncompleteTail(std::span<const uint8_t> bytes) const override {
    return Real().IncompleteTail(bytes);
  }
  size_t GetMaxByteCount(size_t charCount) const override { return Real().GetMaxByteCount(charCount); }

 private:
  static const Encoding& Real() { return CodePageOf(SystemCodePage()); }
};

}  // namespace

const Encoding& Encoding::Default() {
  static const ANSIEncoding encoding;
  return encoding;
}
const Encoding& Encoding::Unicode() {
  static const UnicodeEncoding<false> encoding;
  return encoding;
}
const Encoding& Encoding::BigEndianUnicode() {
  static const UnicodeEncoding<true> encoding;
  return encoding;
}
const Encoding& Encoding::UTF8() {
  static const UTF8Encoding encoding;
  return encoding;
}

const Encoding& Encoding::GetEncoding(int codePage) {
  if (codePage == kUnicode) return Unicode();
  if (codePage == kBigEndianUnicode) return BigEndianUnicode();
  if (codePage == kUTF8) return UTF8();
  return codePage == SystemCodePage() ? Default() : CodePageOf(codePage);
}

Bytes Encoding::GetBytes(StringView text) const {
  Bytes result;
  Encode(text, result);
  return result;
}

size_t Encoding::GetBytes(StringView text, std::span<uint8_t> into, size_t byteIndex) const {
  const Bytes bytes = GetBytes(text);
  if (byteIndex > into.size() || bytes.size() > into.size() - byteIndex)
    throw Exception(u"Invalid buffer length");
  std::copy(bytes.begin(), bytes.end(), into.begin() + static_cast<ptrdiff_t>(byteIndex));
  return bytes.size();
}

String Encoding::GetString(std::span<const uint8_t> bytes) const {
  String result;
  Decode(bytes, result);
  return result;
}

Bytes Encoding::Convert(const Encoding& source, const Encoding& dest, std::span<const uint8_t> bytes) {
  return source.CodePage() == dest.CodePage() ? Bytes(bytes.begin(), bytes.end())
                                              : dest.GetBytes(source.GetString(bytes));
}

}  // namespace tervak

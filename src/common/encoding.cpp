#include "tervak/common/encoding.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "tervak/common/memory.h"
#include "tervak/runtime/code_page_converter.h"
#include "tervak/runtime/text.h"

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

class CodePageEncoding : public Encoding {
 public:
  explicit CodePageEncoding(const CodePageConverter& page) : FPage(page) {}
  int CodePage() const override { return FPage.Number(); }
  bool IsSingleByte() const override { return FPage.IsSingleByte(); }
  void Encode(StringView text, Bytes& into) const override { FPage.Encode(text, into); }
  void Decode(std::span<const uint8_t> bytes, String& into) const override { FPage.Decode(bytes, into); }
  size_t IncompleteTail(std::span<const uint8_t> bytes) const override { return FPage.IncompleteTail(bytes); }
  size_t GetMaxByteCount(size_t charCount) const override { return charCount * FPage.MaxCharSize(); }

 private:
  const CodePageConverter& FPage;
};

const Encoding& CodePageOf(int codePage) {
  if (codePage == kUTF8) return Encoding::UTF8();
  const CodePageConverter& page = CodePageConverter::Get(codePage);
  static std::mutex mutex;
  static auto& encodings = *new std::map<int, CodePageEncoding>;
  const std::lock_guard lock(mutex);
  return encodings.try_emplace(codePage, page).first->second;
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
  static const auto& encoding = *new ANSIEncoding;
  return encoding;
}
const Encoding& Encoding::Unicode() {
  static const auto& encoding = *new UnicodeEncoding<false>;
  return encoding;
}
const Encoding& Encoding::BigEndianUnicode() {
  static const auto& encoding = *new UnicodeEncoding<true>;
  return encoding;
}
const Encoding& Encoding::UTF8() {
  static const auto& encoding = *new UTF8Encoding;
  return encoding;
}

const Encoding& Encoding::GetEncoding(int codePage) {
  if (codePage == kUnicode) return Unicode();
  if (codePage == kBigEndianUnicode) return BigEndianUnicode();
  if (codePage == kUTF8) return UTF8();
  return codePage == SystemCodePage() ? Default() : CodePageOf(codePage);
}

const Encoding* Encoding::TakeMark(AnsiView& text) {
  const Encoding* const marked = text.starts_with("\xEF\xBB\xBF") ? &UTF8()
                                 : text.starts_with("\xFF\xFE")   ? &Unicode()
                                 : text.starts_with("\xFE\xFF")   ? &BigEndianUnicode()
                                                                  : nullptr;
  if (marked) text.remove_prefix(marked == &UTF8() ? 3 : 2);
  return marked;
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

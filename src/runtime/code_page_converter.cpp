#include "tervak/runtime/code_page_converter.h"

#include <algorithm>
#include <map>

#include "tervak/runtime/text.h"

namespace tervak {

const CodePageConverter& CodePageConverter::Get(int number) {
  static std::mutex mutex;
  static auto& pages = *new std::map<int, CodePageConverter>;
  const std::lock_guard lock(mutex);
  return pages.try_emplace(number, number).first->second;
}

CodePageConverter::Converter CodePageConverter::Open(int number) {
  const auto digits = std::to_string(number);
  std::vector<std::string> names;
  static const auto& known = *new std::map<int, const char*>{
      {10000, "macintosh"}, {20127, "US-ASCII"}, {20866, "KOI8-R"}, {20936, "GB2312"},  {21866, "KOI8-U"},
      {51932, "EUC-JP"},    {51936, "GB2312"},   {51949, "EUC-KR"}, {54936, "GB18030"}, {65000, "UTF-7"}};
  if (const auto found = known.find(number); found != known.end())
    names = {found->second};
  else if (number > 28590 && number <= 28605)
    names = {"ISO-8859-" + std::to_string(number - 28590)};
  else
    names = {"windows-" + digits, "cp" + digits, "ibm-" + digits};
  for (const auto& name : names) {
    UErrorCode status = U_ZERO_ERROR;
    if (Converter converter{ucnv_open(name.c_str(), &status)}; U_SUCCESS(status)) return converter;
  }
  throw EOSError(Format(u"Code page %d is not supported", number));
}

CodePageConverter::CodePageConverter(int number) : FNumber(number), FConverter(Open(number)) {
  UErrorCode status = U_ZERO_ERROR;
  ucnv_setSubstChars(FConverter.get(), "?", 1, &status);
  FMaxCharSize = static_cast<size_t>(ucnv_getMaxCharSize(FConverter.get()));
  if (FMaxCharSize == 1) MakeTables();
}

void CodePageConverter::Check(UErrorCode status) const {
  if (U_FAILURE(status)) throw EOSError(Format(u"Code page %d: %s", FNumber, u_errorName(status)));
}

void CodePageConverter::MakeTables() {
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

// --- Text and bytes

void CodePageConverter::Encode(StringView text, Bytes& into) const {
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

void CodePageConverter::Decode(std::span<const uint8_t> bytes, String& into) const {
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
                    reinterpret_cast<const char*>(bytes.data()), static_cast<int32_t>(bytes.size()), &status);
  Check(status);
  into.resize(at + static_cast<size_t>(length));
}

size_t CodePageConverter::IncompleteTail(std::span<const uint8_t> bytes) const {
  if (IsSingleByte()) return 0;
  String scratch(2 * bytes.size() + 2, u'\0');
  const std::lock_guard lock(FMutex);
  UErrorCode status = U_ZERO_ERROR;
  const char* source = reinterpret_cast<const char*>(bytes.data());
  char16_t* target = scratch.data();
  ucnv_reset(FConverter.get());
  ucnv_toUnicode(FConverter.get(), &target, scratch.data() + scratch.size(), &source, source + bytes.size(),
                 nullptr, false, &status);
  const int32_t pending = ucnv_toUCountPending(FConverter.get(), &status);
  ucnv_reset(FConverter.get());
  return U_SUCCESS(status) && pending > 0 ? static_cast<size_t>(pending) : 0;
}

}  // namespace tervak

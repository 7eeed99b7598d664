#include "tervak/runtime/text.h"

#include <unicode/uchar.h>
#include <unicode/ucol.h>
#include <unicode/uloc.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include "tervak/runtime/code_page_converter.h"

namespace tervak {
namespace {

constexpr char16_t kReplacement = 0xFFFD;
constexpr int kUtf8 = 65001;

bool IsHigh(char32_t c) { return (c & 0xFFFFFC00) == 0xD800; }
bool IsLow(char32_t c) { return (c & 0xFFFFFC00) == 0xDC00; }

// Length of the run of ASCII bytes that starts at `p`.
size_t AsciiRun(const char* p, const char* end) {
  const char* start = p;
  for (uint64_t eight; end - p >= 8; p += 8) {
    std::memcpy(&eight, p, 8);
    if (eight & 0x8080808080808080u) break;
  }
  while (p < end && static_cast<signed char>(*p) >= 0) ++p;
  return static_cast<size_t>(p - start);
}

size_t AsciiRun(const char16_t* p, const char16_t* end) {
  const char16_t* start = p;
  for (uint64_t four; end - p >= 4; p += 4) {
    std::memcpy(&four, p, 8);
    if (four & 0xFF80FF80FF80FF80u) break;
  }
  while (p < end && *p < 0x80) ++p;
  return static_cast<size_t>(p - start);
}

// Reads one character that is not ASCII; what is malformed gives U+FFFD for each stretch that could not
// have gone on.
char32_t NextUtf8(const unsigned char*& p, const unsigned char* end) {
  const unsigned lead = *p++;
  int more;
  unsigned low = 0x80, high = 0xBF;
  char32_t c;
  if (lead >= 0xC2 && lead <= 0xDF) {
    more = 1, c = lead & 0x1F;
  } else if ((lead & 0xF0) == 0xE0) {
    more = 2, c = lead & 0x0F;
    if (lead == 0xE0) low = 0xA0;
    if (lead == 0xED) high = 0x9F;
  } else if (lead >= 0xF0 && lead <= 0xF4) {
    more = 3, c = lead & 0x07;
    if (lead == 0xF0) low = 0x90;
    if (lead == 0xF4) high = 0x8F;
  } else {
    return kReplacement;
  }
  for (; more > 0; --more) {
    if (p == end || *p < low || *p > high) return kReplacement;
    c = (c << 6) | (*p++ & 0x3F);
    low = 0x80, high = 0xBF;
  }
  return c;
}

// Copies the ASCII characters at `from`, moves both behind them. Eight at once while there are as many.
template <class From, class To>
void CopyAscii(const From*& from, const From* end, To*& to) {
  typedef From TFrom __attribute__((vector_size(8 * sizeof(From))));
  typedef To TTo __attribute__((vector_size(8 * sizeof(To))));
  constexpr uint64_t others = sizeof(From) == 1 ? 0x8080808080808080u : 0xFF80FF80FF80FF80u;
  for (; end - from >= 8; from += 8, to += 8) {
    TFrom eight;
    std::memcpy(&eight, from, sizeof eight);
    uint64_t words[sizeof(From)], all = 0;
    std::memcpy(words, from, sizeof words);
    for (const uint64_t word : words) all |= word;
    if (all & others) break;
    const TTo converted = __builtin_convertvector(eight, TTo);
    std::memcpy(to, &converted, sizeof converted);
  }
  while (from < end && static_cast<std::make_unsigned_t<From>>(*from) < 0x80)
    *to++ = static_cast<To>(*from++);
}

size_t Utf8Length(StringView text) {
  const char16_t* p = text.data();
  const char16_t* const end = p + text.size();
  size_t length = 0;
  for (;;) {
    const size_t run = AsciiRun(p, end);
    length += run, p += run;
    if (p == end) return length;
    for (; p < end && *p >= 0x80; ++p) {
      if (*p < 0x800) {
        length += 2;
      } else if (IsHigh(*p) && p + 1 < end && IsLow(p[1])) {
        length += 4, ++p;
      } else {
        length += 3;
      }
    }
  }
}

std::atomic<int> systemCodePage = kUtf8;

std::span<const uint8_t> BytesOf(AnsiView text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

char32_t Upper(char32_t c) { return static_cast<char32_t>(u_toupper(static_cast<UChar32>(c))); }
char32_t Lower(char32_t c) { return static_cast<char32_t>(u_tolower(static_cast<UChar32>(c))); }
char32_t Fold(char32_t c) {
  if (c < 0x80) return c >= 'A' && c <= 'Z' ? c + 32 : c;
  return static_cast<char32_t>(u_foldCase(static_cast<UChar32>(c), U_FOLD_CASE_DEFAULT));
}
char16_t AsciiLower(char16_t c) { return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 32) : c; }

char32_t NextUtf16(const char16_t*& p, const char16_t* end) {
  const char32_t c = *p++;
  if (!IsHigh(c) || p == end || !IsLow(*p)) return c;
  return 0x10000 + ((c - 0xD800) << 10) + (*p++ - 0xDC00);
}

// Simple case mappings keep the number of units; the few that would not are left alone.
template <class Map>
String Mapped(StringView text, Map map) {
  String result(text);
  char16_t* out = result.data();
  const char16_t* end = text.data() + text.size();
  for (const char16_t* p = text.data(); p < end;) {
    const char16_t* start = p;
    const char32_t c = map(NextUtf16(p, end));
    const size_t units = static_cast<size_t>(p - start);
    if (units == 1 && c < 0x10000) {
      *out = static_cast<char16_t>(c);
    } else if (units == 2 && c >= 0x10000) {
      out[0] = static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
      out[1] = static_cast<char16_t>(0xDC00 + ((c - 0x10000) & 0x3FF));
    }
    out += units;
  }
  return result;
}

UCollator* OpenCollator(UCollationStrength strength) {
  // The POSIX locale would order by code; its users expect a dictionary's order like everybody else.
  const char* locale = uloc_getDefault();
  if (std::strstr(locale, "POSIX")) locale = "";
  UErrorCode error = U_ZERO_ERROR;
  UCollator* collator = ucol_open(locale, &error);
  if (U_FAILURE(error)) throw EOSError(u"No collation data");
  ucol_setStrength(collator, strength);
  return collator;
}

}  // namespace

void AppendFromUtf8(String& into, AnsiView text) {
  // No text has more UTF-16 units than bytes.
  const size_t old = into.size();
  into.resize(old + text.size());
  char16_t* out = into.data() + old;
  const char* p = text.data();
  const char* end = p + text.size();
  while (p < end) {
    CopyAscii(p, end, out);
    while (p < end && static_cast<signed char>(*p) < 0) {
      const auto* q = reinterpret_cast<const unsigned char*>(p);
      const char32_t c = NextUtf8(q, reinterpret_cast<const unsigned char*>(end));
      p = reinterpret_cast<const char*>(q);
      if (c < 0x10000) {
        *out++ = static_cast<char16_t>(c);
      } else {
        *out++ = static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
        *out++ = static_cast<char16_t>(0xDC00 + ((c - 0x10000) & 0x3FF));
      }
    }
  }
  into.resize(static_cast<size_t>(out - into.data()));
}

void AppendUtf8(AnsiString& into, StringView text) {
  const char16_t* p = text.data();
  const char16_t* end = p + text.size();
  const size_t old = into.size();
  into.resize(old + Utf8Length(text));
  char* out = into.data() + old;
  while (p < end) {
    if (*p < 0x80) {
      CopyAscii(p, end, out);
      continue;
    }
    char32_t c = NextUtf16(p, end);
    if ((c & 0xFFFFF800) == 0xD800) c = kReplacement;
    if (c < 0x800) {
      *out++ = static_cast<char>(0xC0 | (c >> 6));
      *out++ = static_cast<char>(0x80 | (c & 0x3F));
    } else if (c < 0x10000) {
      *out++ = static_cast<char>(0xE0 | (c >> 12));
      *out++ = static_cast<char>(0x80 | ((c >> 6) & 0x3F));
      *out++ = static_cast<char>(0x80 | (c & 0x3F));
    } else {
      *out++ = static_cast<char>(0xF0 | (c >> 18));
      *out++ = static_cast<char>(0x80 | ((c >> 12) & 0x3F));
      *out++ = static_cast<char>(0x80 | ((c >> 6) & 0x3F));
      *out++ = static_cast<char>(0x80 | (c & 0x3F));
    }
  }
}

void AppendCleanUtf8(AnsiString& into, AnsiView text) {
  const char *p = text.data(), *copied = p, *const end = p + text.size();
  while ((p += AsciiRun(p, end)) < end) {
    const auto* next = reinterpret_cast<const unsigned char*>(p);
    const bool malformed = NextUtf8(next, reinterpret_cast<const unsigned char*>(end)) == kReplacement;
    if (malformed) into.append(copied, static_cast<size_t>(p - copied)) += "\xEF\xBF\xBD";
    p = reinterpret_cast<const char*>(next);
    if (malformed) copied = p;
  }
  into.append(copied, static_cast<size_t>(end - copied));
}

size_t Utf16Length(AnsiView text) {
  size_t length = AsciiLength(text);
  for (const char c : text.substr(length)) {
    const auto byte = static_cast<unsigned char>(c);
    length += (byte & 0xC0) != 0x80;
    length += byte >= 0xF0;
  }
  return length;
}

size_t AsciiLength(AnsiView text) { return AsciiRun(text.data(), text.data() + text.size()); }

String FromUtf8(AnsiView text) {
  String result;
  AppendFromUtf8(result, text);
  return result;
}

AnsiString ToUtf8(StringView text) {
  AnsiString result;
  AppendUtf8(result, text);
  return result;
}

int SystemCodePage() { return systemCodePage; }
void SetSystemCodePage(int codePage) { systemCodePage = codePage; }

String AnsiToWide(AnsiView text) {
  if (systemCodePage == kUtf8) return FromUtf8(text);
  String result;
  CodePageConverter::Get(systemCodePage).Decode(BytesOf(text), result);
  return result;
}

AnsiString WideToAnsi(StringView text) {
  if (systemCodePage == kUtf8) return ToUtf8(text);
  Bytes bytes;
  CodePageConverter::Get(systemCodePage).Encode(text, bytes);
  return {bytes.begin(), bytes.end()};
}

size_t ValidAnsiLength(AnsiView text) {
  if (systemCodePage != kUtf8) return text.size();
  const auto* const bytes = reinterpret_cast<const uint8_t*>(text.data());
  for (size_t at = AsciiLength(text); at < text.size(); at += AsciiLength(text.substr(at))) {
    const size_t start = at;
    UChar32 c;
    U8_NEXT(bytes, at, text.size(), c);
    if (c < 0) return start;
  }
  return text.size();
}

size_t AnsiLength(StringView text) {
  return systemCodePage == kUtf8 ? Utf8Length(text) : WideToAnsi(text).size();
}

size_t AnsiCut(AnsiView text, size_t maxBytes) {
  if (text.size() <= maxBytes) return text.size();
  if (systemCodePage == kUtf8) {
    size_t cut = maxBytes;
    while (cut > 0 && maxBytes - cut < 3 && (text[cut] & 0xC0) == 0x80) --cut;
    return (text[cut] & 0xC0) == 0x80 ? maxBytes : cut;  // stray bytes belong to no character
  }
  return maxBytes - CodePageConverter::Get(systemCodePage).IncompleteTail(BytesOf(text.substr(0, maxBytes)));
}

String UpperCase(StringView text) {
  String result(text);
  for (char16_t& c : result)
    if (c >= u'a' && c <= u'z') c = static_cast<char16_t>(c - 32);
  return result;
}

String LowerCase(StringView text) {
  String result(text);
  for (char16_t& c : result) c = AsciiLower(c);
  return result;
}

String AnsiUpperCase(StringView text) {
  if (AsciiRun(text.data(), text.data() + text.size()) == text.size()) return UpperCase(text);
  return Mapped(text, Upper);
}

String AnsiLowerCase(StringView text) {
  if (AsciiRun(text.data(), text.data() + text.size()) == text.size()) return LowerCase(text);
  return Mapped(text, Lower);
}

bool SameText(StringView a, StringView b) {
  if (a.size() != b.size()) return false;
  for (size_t i = 0; i < a.size(); ++i)
    if (a[i] != b[i] && AsciiLower(a[i]) != AsciiLower(b[i])) return false;
  return true;
}

int CompareText(StringView a, StringView b) {
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i) {
    const char16_t x = AsciiLower(a[i]), y = AsciiLower(b[i]);
    if (x != y) return x < y ? -1 : 1;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool StartsWithText(StringView text, StringView start) {
  return text.size() >= start.size() && AnsiSameText(text.substr(0, start.size()), start);
}

int AnsiCompareText(StringView a, StringView b) {
  const char16_t *p = a.data(), *pEnd = p + a.size();
  const char16_t *q = b.data(), *qEnd = q + b.size();
  while (p < pEnd && q < qEnd) {
    if (*p == *q && !IsHigh(*p)) {
      ++p, ++q;
      continue;
    }
    const char32_t x = Fold(NextUtf16(p, pEnd)), y = Fold(NextUtf16(q, qEnd));
    if (x != y) return x < y ? -1 : 1;
  }
  return p < pEnd ? 1 : q < qEnd ? -1 : 0;
}

bool AnsiSameText(StringView a, StringView b) { return a.size() == b.size() && AnsiCompareText(a, b) == 0; }

size_t HashText(StringView text) {
  uint64_t hash = 0xCBF29CE484222325u;
  const char16_t* end = text.data() + text.size();
  for (const char16_t* p = text.data(); p < end;) hash = (hash ^ Fold(NextUtf16(p, end))) * 0x100000001B3u;
  return static_cast<size_t>(hash ^ (hash >> 32));
}

int LocaleCompare(StringView a, StringView b, bool ignoreCase) {
  static UCollator* const exact = OpenCollator(UCOL_TERTIARY);
  static UCollator* const withoutCase = OpenCollator(UCOL_SECONDARY);
  return ucol_strcoll(ignoreCase ? withoutCase : exact, a.data(), static_cast<int32_t>(a.size()), b.data(),
                      static_cast<int32_t>(b.size()));
}

String TrimLeft(StringView text) {
  size_t from = 0;
  while (from < text.size() && text[from] <= u' ') ++from;
  return String(text.substr(from));
}

String TrimRight(StringView text) {
  size_t to = text.size();
  while (to > 0 && text[to - 1] <= u' ') --to;
  return String(text.substr(0, to));
}

String Trim(StringView text) {
  size_t from = 0, to = text.size();
  while (from < to && text[from] <= u' ') ++from;
  while (to > from && text[to - 1] <= u' ') --to;
  return String(text.substr(from, to - from));
}

size_t Pos(StringView part, StringView text, size_t from) {
  if (part.empty() || from == 0) return 0;
  const size_t found = text.find(part, from - 1);
  return found == StringView::npos ? 0 : found + 1;
}

String Copy(StringView text, size_t position, size_t count) {
  if (position == 0) position = 1;
  if (position > text.size()) return {};
  return String(text.substr(position - 1, count));
}

String StringReplace(StringView text, StringView from, StringView to, bool all, bool ignoreCase) {
  if (from.empty()) return String(text);
  const String foldedText = ignoreCase ? Mapped(text, Fold) : String();
  const String foldedFrom = ignoreCase ? Mapped(from, Fold) : String();
  const StringView searched = ignoreCase ? StringView(foldedText) : text;
  const StringView wanted = ignoreCase ? StringView(foldedFrom) : from;
  String result;
  size_t done = 0;
  for (size_t at; (at = searched.find(wanted, done)) != StringView::npos;) {
    result.append(text.substr(done, at - done)).append(to);
    done = at + from.size();
    if (!all) break;
  }
  result.append(text.substr(done));
  return result;
}

String QuotedStr(StringView text, char16_t quote) {
  String result(1, quote);
  for (char16_t c : text) {
    if (c == quote) result += quote;
    result += c;
  }
  result += quote;
  return result;
}

String DequotedStr(StringView text, char16_t quote) {
  if (text.empty() || text[0] != quote) return String(text);
  String result;
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] == quote && (++i == text.size() || text[i] != quote)) return result;
    result += text[i];
  }
  return String(text);  // no closing quote
}

}  // namespace tervak

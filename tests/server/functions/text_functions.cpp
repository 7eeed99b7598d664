// SQL functions of text and bytes.
#include <algorithm>
#include <set>

#include "server/functions/function_call.h"

namespace tervak::standin {

namespace {

std::string Pad(const Call& c, bool left) {
  std::string text = c.Text(0), fill = c.Null(2) ? " " : c.Text(2);
  int64_t width = c.Number(1).Int();
  if (width <= 0) return {};
  auto n = static_cast<int64_t>(CharCount(text));
  if (n >= width) return text.substr(0, CharOffset(text, width));
  std::string padding;
  auto missing = static_cast<size_t>(width - n);
  for (size_t have = 0, step = CharCount(fill); have < missing; have += step) padding += fill;
  padding.resize(CharOffset(padding, missing));
  return left ? padding + text : text + padding;
}

std::string TrimSet(const Call& c, bool left, bool right) {
  std::string text = c.Text(0);
  std::set<std::string> set;
  std::string chars = c.Count() > 1 ? c.Text(1) : " ";
  for (size_t i = 0; i < chars.size();) {
    size_t n = CharOffset(std::string_view(chars).substr(i), 1);
    set.insert(chars.substr(i, n));
    i += n;
  }
  while (left && !text.empty()) {
    size_t n = CharOffset(text, 1);
    if (!set.count(text.substr(0, n))) break;
    text.erase(0, n);
  }
  while (right && !text.empty()) {
    size_t at = text.size() - 1;
    while (at > 0 && (text[at] & 0xc0) == 0x80) --at;
    if (!set.count(text.substr(at))) break;
    text.resize(at);
  }
  return text;
}

void Substr(Call& c, bool bytes) {
  if (c.Null(0) || c.Null(1) || (c.Count() > 2 && c.Null(2))) return c.PutNull();
  std::string_view t = c.Bytes(0);
  auto n = static_cast<int64_t>(bytes ? t.size() : CharCount(t));
  int64_t from = c.Number(1).Int(), count = c.Count() > 2 ? c.Number(2).Int() : n;
  if (from == 0) from = 1;
  if (from < 0) from = n + from + 1;
  if (from < 1 || from > n || count < 1) return c.PutNull();
  count = std::min(count, n - from + 1);
  if (bytes) return c.PutText(t.substr(from - 1, count));
  size_t start = CharOffset(t, from - 1);
  t.remove_prefix(start);
  c.PutText(t.substr(0, CharOffset(t, count)));
}

std::string Replace(const std::string& text, const std::string& what, const std::string& with) {
  if (what.empty()) return text;
  std::string out;
  size_t at = 0;
  for (size_t found; (found = text.find(what, at)) != std::string::npos; at = found + what.size())
    out.append(text, at, found - at).append(with);
  return out.append(text, at, std::string::npos);
}

std::string InitCap(std::string text) {
  bool inside = false;
  for (char& x : text) {
    const bool letter = isalnum(static_cast<uint8_t>(x)) || (x & 0x80);
    if (letter && !inside) x = static_cast<char>(toupper(static_cast<uint8_t>(x)));
    inside = letter;
  }
  return text;
}

// Text, what to find, where to begin (below 0: from the end, backwards), which one.
void InStr(Call& c) {
  const std::string t = c.Text(0), what = c.Text(1);
  const int64_t from = c.Count() > 2 ? c.Number(2).Int() : 1;
  int64_t nth = c.Count() > 3 ? c.Number(3).Int() : 1;
  size_t at = std::string::npos;
  if (from > 0) {
    at = t.find(what, CharOffset(t, from - 1));
    while (at != std::string::npos && --nth > 0) at = t.find(what, at + 1);
  } else if (from < 0) {
    const auto chars = static_cast<int64_t>(CharCount(t));
    at = t.rfind(what, CharOffset(t, std::max<int64_t>(0, chars + from)));
    while (at != std::string::npos && --nth > 0) at = at ? t.rfind(what, at - 1) : std::string::npos;
  }
  c.Put(at == std::string::npos ? 0 : static_cast<int64_t>(CharCount(t.substr(0, at))) + 1);
}

// A character by a character; what has no partner goes.
std::string Translate(std::string_view text, std::string_view from, std::string_view to) {
  std::string out;
  for (char x : text) {
    const size_t at = from.find(x);
    if (at == std::string_view::npos)
      out += x;
    else if (at < to.size())
      out += to[at];
  }
  return out;
}

// The code's bytes, high byte first; none where the code is no character.
std::string Character(int64_t code) {
  std::string out;
  for (; code > 0; code >>= 8) out.insert(0, 1, static_cast<char>(code));
  return out.empty() ? std::string(1, '\0') : out;
}

// \XXXX is a UTF-16 unit, \\ a backslash.
std::string FromEscapes(std::string_view text) {
  std::string units;
  while (!text.empty()) {
    const size_t plain = std::min(text.find('\\'), text.size());
    units += Utf16(text.substr(0, plain));
    text.remove_prefix(plain);
    if (text.empty()) break;
    if (text.starts_with("\\\\")) {
      units += Utf16("\\");
      text.remove_prefix(2);
      continue;
    }
    const std::string digits(text.substr(1, 4));
    char* end = nullptr;
    const unsigned long unit = strtoul(digits.c_str(), &end, 16);
    if (digits.size() < 4 || *end)
      throw OraError(30186, "'\\' must be followed by four hexadecimal characters");
    (units += static_cast<char>(unit >> 8)) += static_cast<char>(unit);
    text.remove_prefix(5);
  }
  return Utf8(units);
}

constexpr auto kUpper = [](Call& c) { c.PutText(Upper(c.Bytes(0))); };
constexpr auto kLower = [](Call& c) { c.PutText(Lower(c.Bytes(0))); };
constexpr auto kSize = [](Call& c) { c.Put(static_cast<int64_t>(c.Bytes(0).size())); };

const NamedFunction kFunctions[] = {
    {{"UPPER", "t", 't', 0}, kUpper},
    {{"LOWER", "t", 't', 0}, kLower},
    {{"NLS_UPPER", "tT", 't', 0}, kUpper},
    {{"NLS_LOWER", "tT", 't', 0}, kLower},
    {{"INITCAP", "t", 't', 0}, [](Call& c) { c.PutText(InitCap(Lower(c.Bytes(0)))); }},
    {{"SUBSTR", "tnN", 't', 0}, [](Call& c) { Substr(c, false); }},
    {{"SUBSTRB", "tnN", 't', 0}, [](Call& c) { Substr(c, true); }},
    {{"INSTR", "ttNN", 'n', 0}, InStr},
    {{"LENGTH", "t", 'n', 0}, [](Call& c) { c.Put(static_cast<int64_t>(CharCount(c.Bytes(0)))); }},
    {{"LENGTHB", "a", 'n', 0}, kSize},
    {{"VSIZE", "a", 'n', 0}, kSize},
    {{"LPAD", "tnT", 't', 4000}, [](Call& c) { c.PutText(Pad(c, true)); }},
    {{"RPAD", "tnT", 't', 4000}, [](Call& c) { c.PutText(Pad(c, false)); }},
    {{"LTRIM", "tT", 't', 0}, [](Call& c) { c.PutText(TrimSet(c, true, false)); }},
    {{"RTRIM", "tT", 't', 0}, [](Call& c) { c.PutText(TrimSet(c, false, true)); }},
    {{"TRIM", "tT", 't', 0}, [](Call& c) { c.PutText(TrimSet(c, true, true)); }},
    {{"CONCAT", "tt", 't', 4000}, [](Call& c) { c.PutText(c.Text(0) + c.Text(1)); }, kTakesNulls},
    {{"REPLACE", "ttT", 't', 4000},
     [](Call& c) { c.PutText(Replace(c.Text(0), c.Text(1), c.Text(2))); },
     kTakesNulls},
    {{"TRANSLATE", "ttt", 't', 0}, [](Call& c) { c.PutText(Translate(c.Bytes(0), c.Bytes(1), c.Bytes(2))); }},
    {{"CHR", "n", 't', 1}, [](Call& c) { c.PutText(Character(c.Number(0).Int())); }},
    {{"UNISTR", "t", 't', 4000}, [](Call& c) { c.PutText(FromEscapes(c.Bytes(0))); }},
    {{"ASCII", "t", 'n', 0}, [](Call& c) { c.Put(static_cast<uint8_t>(c.Bytes(0)[0])); }},
    {{"UTL_RAW.CAST_TO_VARCHAR2", "r", 't', 4000}, [](Call& c) { c.PutText(c.Bytes(0)); }},
    {{"UTL_RAW.CAST_TO_RAW", "t", 'r', 0}, [](Call& c) { c.PutBytes(c.Bytes(0)); }}};

}  // namespace

std::span<const NamedFunction> TextFunctions() { return kFunctions; }

}  // namespace tervak::standin

#include "server/values/text.h"

#include <cctype>
#include <cstdint>

namespace tervak::standin {

size_t CharCount(std::string_view text) {
  size_t n = 0;
  for (char c : text) n += (c & 0xc0) != 0x80;
  return n;
}
size_t CharOffset(std::string_view text, size_t chars) {
  size_t at = 0;
  while (chars > 0 && at < text.size()) {
    ++at;
    while (at < text.size() && (text[at] & 0xc0) == 0x80) ++at;
    --chars;
  }
  return at;
}

std::string Utf16(std::string_view s) {
  std::string out;
  out.reserve(s.size() * 2);
  auto put = [&](uint32_t u) { out += static_cast<char>(u >> 8), out += static_cast<char>(u); };
  for (size_t i = 0; i < s.size();) {
    uint8_t c = s[i];
    int more = c < 0x80 ? 0 : c >= 0xf0 ? 3 : c >= 0xe0 ? 2 : c >= 0xc0 ? 1 : -1;
    if (more < 0 || i + more >= s.size() + (more == 0)) {
      put(0xfffd), ++i;
      continue;
    }
    uint32_t u = more == 0 ? c : c & (0x3f >> more);
    for (int k = 1; k <= more; ++k) u = u << 6 | (s[i + k] & 0x3f);
    i += more + 1;
    if (u >= 0x10000) {
      u -= 0x10000;
      put(0xd800 | u >> 10), put(0xdc00 | (u & 0x3ff));
    } else {
      put(u);
    }
  }
  return out;
}

std::string Latin1(std::string_view b) {
  std::string out;
  for (size_t i = 0; i + 1 < b.size(); i += 2) out += b[i] ? '?' : b[i + 1];
  return out;
}

std::string FromLatin1(std::string_view s) {
  std::string out;
  for (const char c : s) out += '\0', out += c;
  return out;
}

std::string Utf8(std::string_view b) {
  std::string out;
  out.reserve(b.size());
  auto unit = [&](size_t i) {
    return static_cast<uint32_t>(static_cast<uint8_t>(b[i]) << 8 | static_cast<uint8_t>(b[i + 1]));
  };
  for (size_t i = 0; i + 1 < b.size(); i += 2) {
    uint32_t u = unit(i);
    if (u >= 0xd800 && u < 0xdc00 && i + 3 < b.size()) {
      u = 0x10000 + ((u & 0x3ff) << 10 | (unit(i + 2) & 0x3ff));
      i += 2;
    }
    if (u < 0x80) {
      out += static_cast<char>(u);
    } else if (u < 0x800) {
      out += static_cast<char>(0xc0 | u >> 6), out += static_cast<char>(0x80 | (u & 0x3f));
    } else {
      if (u < 0x10000)
        out += static_cast<char>(0xe0 | u >> 12);
      else
        out += static_cast<char>(0xf0 | u >> 18), out += static_cast<char>(0x80 | (u >> 12 & 0x3f));
      out += static_cast<char>(0x80 | (u >> 6 & 0x3f)), out += static_cast<char>(0x80 | (u & 0x3f));
    }
  }
  return out;
}

// Letters of the Latin-1, Greek and Cyrillic blocks change case by a fixed distance.
static std::string ChangeCase(std::string_view text, bool upper) {
  std::string out(text);
  for (size_t i = 0; i < out.size(); ++i) {
    uint8_t c = out[i];
    if (c < 0x80) {
      out[i] = static_cast<char>(upper ? toupper(c) : tolower(c));
    } else if (i + 1 < out.size() && c >= 0xc3 && c <= 0xd1) {
      uint32_t u = (c & 0x1f) << 6 | (out[i + 1] & 0x3f);
      if (upper) {
        if ((u >= 0xe0 && u <= 0xfe && u != 0xf7) || (u >= 0x3b1 && u <= 0x3c9 && u != 0x3c2) ||
            (u >= 0x430 && u <= 0x44f))
          u -= 32;
        else if (u >= 0x450 && u <= 0x45f)
          u -= 80;
      } else {
        if ((u >= 0xc0 && u <= 0xde && u != 0xd7) || (u >= 0x391 && u <= 0x3a9) || (u >= 0x410 && u <= 0x42f))
          u += 32;
        else if (u >= 0x400 && u <= 0x40f)
          u += 80;
      }
      out[i] = static_cast<char>(0xc0 | u >> 6);
      out[++i] = static_cast<char>(0x80 | (u & 0x3f));
    }
  }
  return out;
}
std::string Upper(std::string_view text) { return ChangeCase(text, true); }
std::string Lower(std::string_view text) { return ChangeCase(text, false); }

}  // namespace tervak::standin

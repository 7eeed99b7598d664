#include "oracle/safe_names.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "runtime/text.h"

namespace tervak {

static bool IsPlain(const String& name) {
  const auto isLetter = [](char16_t c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c > 127 && u_isalpha(c));
  };
  return !name.empty() && isLetter(name[0]) && std::ranges::all_of(name, [&](char16_t c) {
    return isLetter(c) || (c >= '0' && c <= '9') || c == '_' || c == '$' || c == '#';
  });
}

static bool IsQuoted(const String& name) {
  return name.size() > 2 && name.find(u'"', 1) == name.size() - 1 && name[0] == u'"';
}

String SafeIdentifier(const String& name) {
  return IsPlain(name) || IsQuoted(name) ? name : QuotedStr(name, u'"');
}

}  // namespace tervak

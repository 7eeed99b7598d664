#include "tervak/tool/line_splitter.h"

#include <cstring>

#include "tervak/runtime/text.h"

namespace tervak {

const std::vector<AnsiView>& TLineSplitter::Split(AnsiView line) {
  const char* at = line.data();
  const char* const end = at + line.size();
  FFields.clear();
  FBlankFields.clear();
  FUnquoted.clear();
  FOpen = FTorn = false;
  auto is = [&](const AnsiString& mark) {
    return at < end && !mark.empty() && *at == mark[0] &&
           (mark.size() == 1 || AnsiView(at, end).starts_with(mark));
  };
  const bool byBlanks = FDelimiter == " ";  // any number of them is one delimiter
  auto skip = [&] {                         // blanks and control characters but for the tab
    const char* const start = at;
    while (at < end && static_cast<uint8_t>(*at) <= 32 && *at != '\t' && (byBlanks || !is(FDelimiter))) ++at;
    return at > start;
  };
  bool skipped = skip();
  while (at < end) {
    if (is(FQuote)) {
      FUnquoted.reserve(line.size());  // so that the fields stay where they are
      const size_t start = FUnquoted.size();
      at += FQuote.size();
      for (FOpen = true; FOpen;) {
        const size_t length = AnsiView(at, end).find(FQuote);
        if (length == AnsiView::npos) {
          FUnquoted.append(at, end);
          at = end;
          break;
        }
        FUnquoted.append(at, length);
        at += length + FQuote.size();
        FOpen = is(FQuote);  // doubled: one of the text
        if (FOpen) FUnquoted += FQuote, at += FQuote.size();
        // A text that ends with a part of the quote runs into the closing one: ~~a~~~.
        const char* closing = at - FQuote.size();
        while (!FOpen && !is(FDelimiter) && AnsiView(closing + 1, end).starts_with(FQuote))
          FUnquoted += *closing++, ++at;
      }
      FFields.push_back(AnsiView(FUnquoted).substr(start));
    } else {
      const char* const start = at;
      for (;; ++at) {
        const void* const found = std::memchr(at, FDelimiter[0], static_cast<size_t>(end - at));
        at = found ? static_cast<const char*>(found) : end;
        if (at == end || is(FDelimiter)) break;  // other characters may share its first byte
      }
      if (at == start && skipped) FBlankFields.push_back(FFields.size());
      FFields.emplace_back(start, at);
    }
    skip();
    if (is(FDelimiter)) {
      at += FDelimiter.size();
      skipped = skip();
      if (at < end) continue;
      if (skipped) FBlankFields.push_back(FFields.size());
      FFields.emplace_back();
    } else if (!byBlanks) {
      FTorn |= at < end;
    }
  }
  return FFields;
}

}  // namespace tervak

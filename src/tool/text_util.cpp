#include "tervak/tool/text_util.h"

#include <cmath>

#include "tervak/common/text_file.h"
#include "tervak/runtime/datetime.h"
#include "tervak/runtime/numbers.h"

namespace tervak {
namespace {

// NUL ends a text; everything else up to the blank is skipped.
bool IsBlank(char16_t c) { return c != 0 && c <= u' '; }

// From `i` on, which goes behind the token; "" when there is none.
String NextToken(StringView text, size_t& i) {
  auto at = [&](size_t k) { return k < text.size() ? text[k] : u'\0'; };
  while (IsBlank(at(i)) || (at(i) == u'"' && at(i + 1) == u'"')) i += at(i) == u'"' ? 2 : 1;
  String token;
  while (at(i) > u' ') {
    if (text[i] != u'"') {
      token += text[i++];
      continue;
    }
    for (bool open = true; open;) {
      const size_t close = std::min(text.find(u'"', i + 1), text.size());
      token += text.substr(i + 1, close - i - 1);
      i = std::min(close + 1, text.size());
      open = at(i) == u'"';  // a doubled one stands for itself
      if (open) token += u'"';
    }
  }
  return token;
}

}  // namespace

std::vector<String> SplitTokens(StringView text) {
  std::vector<String> tokens;
  size_t at = 0;
  for (String token; !(token = NextToken(text, at)).empty();) tokens.push_back(std::move(token));
  return tokens;
}

String JoinTokens(const std::vector<String>& tokens) {
  String line;
  for (const String& token : tokens) {
    if (!line.empty()) line += u' ';
    bool special = false;
    for (char16_t c : token) special |= c <= u' ' || c == u'"';
    // name="value" is as one types it at the prompt.
    const size_t quote = token.find(u'"');
    const bool typed = quote != String::npos && quote > 0 && token[quote - 1] == u'=' &&
                       quote + 1 < token.size() && token.find(u'"', quote + 1) == token.size() - 1;
    line += special && !typed ? QuotedStr(token, u'"') : token;
  }
  return line;
}

std::vector<String> SplitDelimitedText(StringView text, char16_t delimiter, char16_t quote) {
  std::vector<String> fields;
  size_t i = 0;
  auto at = [&](size_t k) { return k < text.size() ? text[k] : u'\0'; };
  auto skipBlanks = [&] {
    while (IsBlank(at(i))) ++i;
  };
  skipBlanks();
  while (at(i) != 0) {
    String field;
    if (text[i] == quote) {
      for (++i; i < text.size(); ++i) {
        if (text[i] == quote) {
          if (at(i + 1) != quote) break;
          ++i;
        }
        field += text[i];
      }
      if (i < text.size()) ++i;
    } else {
      while (at(i) > u' ' && text[i] != delimiter) field += text[i++];
    }
    fields.push_back(std::move(field));
    skipBlanks();
    if (at(i) == delimiter && at(i) != 0) {
      ++i;
      skipBlanks();
      if (at(i) == 0) fields.emplace_back();
    }
  }
  return fields;
}

String SubstrBefore(StringView text, StringView separator) {
  size_t i = text.find(separator);
  return String(i == StringView::npos ? StringView() : text.substr(0, i));
}

String SubstrAfter(StringView text, StringView separator) {
  size_t i = text.find(separator);
  return String(i == StringView::npos ? StringView() : text.substr(i + separator.size()));
}

String DequoteArgument(StringView text) { return DequotedStr(text, u'"'); }
bool ContainsText(StringView text, StringView part) { return text.find(part) != StringView::npos; }

String SafeFileName(const String& name) {
  String safe = name;
  for (char16_t& c : safe)
    if (c == u'/' || c == u'\\' || c == u':' || c < u' ' || c == 0x7F) c = u'_';
  if (safe.empty() || safe == u"." || safe == u"..") safe = String(std::max<size_t>(safe.size(), 1), u'_');
  return safe;
}

String MillisecondsToText(double ms) {
  int64_t hours = static_cast<int64_t>(ms / 3600000);
  ms -= hours * 3600000.0;
  int64_t minutes = static_cast<int64_t>(ms / 60000);
  ms -= minutes * 60000.0;
  return Format(u"%d h  %d m  %d s", hours, minutes, RoundHalfEven(ms / 1000));
}

String FormatDuration(double ms, bool withMilliseconds) {
  int64_t hours = static_cast<int64_t>(std::floor(ms / 3600000));
  ms -= hours * 3600000.0;
  int64_t minutes = static_cast<int64_t>(std::floor(ms / 60000));
  ms -= minutes * 60000.0;
  if (!withMilliseconds) return Format(u"%.2d:%.2d:%.2d", hours, minutes, RoundHalfEven(ms / 1000));
  int64_t seconds = static_cast<int64_t>(std::floor(ms / 1000));
  return Format(u"%.2d:%.2d:%.2d.%.3d", hours, minutes, seconds, RoundHalfEven(ms - seconds * 1000.0));
}

double EstimateRemaining(double elapsed, int64_t done, int64_t total) {
  if (done == 0 || total == 0) return 0;
  return elapsed / (static_cast<double>(done) / static_cast<double>(total)) - elapsed;
}

String ExpandDateMacros(const String& text) {
  if (text.find(u'#') == String::npos) return text;
  static constexpr const char16_t* macros[][2] = {{u"#yyyy#", u"yyyy"}, {u"#mm#", u"mm"}, {u"#dd#", u"dd"},
                                                  {u"#hh#", u"hh"},     {u"#mi#", u"nn"}, {u"#ss#", u"ss"}};
  TDateTime now = Now();
  String result = text;
  for (auto& [macro, format] : macros)
    result = StringReplace(result, macro, FormatDateTime(format, now), true, true);
  return result;
}

int Percent(int64_t done, int64_t total) {
  if (total <= 0) return 0;
  return static_cast<int>(RoundHalfEven(static_cast<double>(done) * 100 / static_cast<double>(total)));
}

String WithLineFeeds(const String& text) {
  if (text.find(u'\r') == String::npos) return text;
  return StringReplace(StringReplace(text, u"\r\n", u"\n"), u"\r", u"\n");
}

String ReadFileText(const String& name) { return WithLineFeeds(TTextFile(name).Text()); }

}  // namespace tervak

#include "tool/text_util.h"

#include <unicode/utf8.h>

#include <cmath>
#include <cstring>

#include "runtime/datetime.h"
#include "runtime/numbers.h"

namespace tervak {
namespace {

// NUL ends a text; everything else up to the blank is skipped.
bool IsBlank(char16_t c) { return c != 0 && c <= u' '; }

}  // namespace

TToken NextToken(StringView text, size_t i) {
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
  return {std::move(token), i};
}

std::vector<String> SplitTokens(StringView text) {
  std::vector<String> tokens;
  for (TToken t = NextToken(text); !t.Text.empty(); t = NextToken(text, t.Next)) tokens.push_back(t.Text);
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

const std::vector<AnsiView>& TLineSplitter::Split(AnsiView line) {
  const char* at = line.data();
  const char* const end = at + line.size();
  FFields.clear();
  FUnquoted.clear();
  FOpen = false;
  auto is = [&](const AnsiString& mark) {
    return at < end && !mark.empty() && *at == mark[0] &&
           (mark.size() == 1 || AnsiView(at, end).starts_with(mark));
  };
  auto skip = [&] {  // blanks and control characters but for the tab
    while (at < end && static_cast<uint8_t>(*at) <= 32 && *at != '\t') ++at;
  };
  skip();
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
      }
      FFields.push_back(AnsiView(FUnquoted).substr(start));
    } else {
      const char* const start = at;
      for (;; ++at) {
        const void* const found = std::memchr(at, FDelimiter[0], static_cast<size_t>(end - at));
        at = found ? static_cast<const char*>(found) : end;
        if (at == end || is(FDelimiter)) break;  // other characters may share its first byte
      }
      FFields.emplace_back(start, at);
    }
    skip();
    if (is(FDelimiter)) {
      at += FDelimiter.size();
      skip();
      if (at == end) FFields.emplace_back();
    }
  }
  return FFields;
}

bool IsValidAnsi(AnsiView text) {
  if (SystemCodePage() != 65001) return true;
  const auto* const bytes = reinterpret_cast<const uint8_t*>(text.data());
  for (size_t at = AsciiLength(text); at < text.size(); at += AsciiLength(text.substr(at))) {
    UChar32 c;
    U8_NEXT(bytes, at, text.size(), c);
    if (c < 0) return false;
  }
  return true;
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
bool StartsWith(StringView text, StringView prefix) { return text.starts_with(prefix); }
bool EndsWith(StringView text, StringView suffix) { return text.ends_with(suffix); }
bool ContainsText(StringView text, StringView part) { return text.find(part) != StringView::npos; }

String SqlIdentifier(const String& name) {
  auto letter = [](char16_t c) { return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z'); };
  bool plain = !name.empty() && letter(name[0]);
  for (char16_t c : name)
    plain &= letter(c) || (c >= u'0' && c <= u'9') || c == u'_' || c == u'$' || c == u'#';
  const bool quoted = name.size() > 2 && name.find(u'"') == 0 && name.find(u'"', 1) == name.size() - 1;
  return plain || quoted ? name : QuotedStr(name, u'"');
}

String SqlName(const String& dictionaryName) {
  static constexpr StringView reserved =
      u" ACCESS ADD ALL ALTER AND ANY AS ASC AUDIT BETWEEN BY CHAR CHECK CLUSTER COLUMN COMMENT COMPRESS "
      u"CONNECT "
      u"CREATE CURRENT DATE DECIMAL DEFAULT DELETE DESC DISTINCT DROP ELSE EXCLUSIVE EXISTS FILE FLOAT FOR "
      u"FROM "
      u"GRANT GROUP HAVING IDENTIFIED IMMEDIATE IN INCREMENT INDEX INITIAL INSERT INTEGER INTERSECT INTO IS "
      u"LEVEL "
      u"LIKE LOCK LONG MAXEXTENTS MINUS MLSLABEL MODE MODIFY NOAUDIT NOCOMPRESS NOT NOWAIT NULL NUMBER OF "
      u"OFFLINE "
      u"ON ONLINE OPTION OR ORDER PCTFREE PRIOR PUBLIC RAW RENAME RESOURCE REVOKE ROW ROWID ROWNUM ROWS "
      u"SELECT "
      u"SESSION SET SHARE SIZE SMALLINT START SUCCESSFUL SYNONYM SYSDATE TABLE THEN TO TRIGGER UID UNION "
      u"UNIQUE "
      u"UPDATE USER VALIDATE VALUES VARCHAR VARCHAR2 VIEW WHENEVER WHERE WITH ";
  const bool plain = AnsiUpperCase(dictionaryName) == dictionaryName &&
                     reserved.find(u' ' + dictionaryName + u' ') == StringView::npos;
  return plain ? SqlIdentifier(dictionaryName) : QuotedStr(dictionaryName, u'"');
}

String SqlLiteral(const String& text) { return QuotedStr(text); }

String SafeFileName(const String& name) {
  String safe = name;
  for (char16_t& c : safe)
    if (c == u'/' || c == u'\\' || c == u':' || c < u' ' || c == 0x7F) c = u'_';
  if (safe.empty() || safe == u"." || safe == u"..") safe = String(std::max<size_t>(safe.size(), 1), u'_');
  return safe;
}

TLogon SplitLogon(const String& text) {
  size_t at = text.rfind(u'@');
  TLogon logon;
  logon.Server = at == String::npos ? String() : text.substr(at + 1);
  String credentials = text.substr(0, at);
  size_t slash = credentials.find(u'/');
  if (slash == String::npos) {
    logon.User = credentials;
    return logon;
  }
  logon.User = credentials.substr(0, slash);
  logon.Password = credentials.substr(slash + 1);
  return logon;
}

String MaskLogon(const String& text) {
  size_t at = text.rfind(u'@');
  String credentials = text.substr(0, at);
  size_t slash = credentials.find(u'/');
  if (slash == String::npos) return text;
  String user = credentials.substr(0, slash);
  if (user.size() > 1) user.replace(1, String::npos, user.size() - 1, u'*');
  return user + u"/******" + (at == String::npos ? String() : text.substr(at));
}

String MaskConnects(const String& text) {
  const String lower = LowerCase(text);
  String shown;
  size_t done = 0;
  for (size_t at = lower.find(u"conn"); at != String::npos; at = lower.find(u"conn", at + 1)) {
    const size_t word = at + (lower.compare(at, 7, u"connect") == 0 ? 7 : 4);
    const size_t logon = lower.find_first_not_of(u" \t", word);
    if (at < done || logon == String::npos || logon == word) continue;
    if (StartsWith(StringView(lower).substr(logon), u"by ")) continue;  // of a query
    const size_t end = std::min(text.find_first_of(u"\r\n", logon), text.size());
    shown += text.substr(done, logon - done) + MaskLogon(text.substr(logon, end - logon));
    done = end;
  }
  return shown + text.substr(done);
}

bool HoldsLogon(const String& text) {
  const String lower = LowerCase(TrimLeft(text));
  if (StartsWith(lower, u"conn") && ContainsText(lower, u"/")) return true;
  for (size_t slash = lower.find(u'/'); slash != String::npos; slash = lower.find(u'/', slash + 1)) {
    const size_t end = lower.find_first_of(u"@ \t\r\n", slash);
    if (end != String::npos && lower[end] == u'@') return true;
  }
  return false;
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

String ReadFileText(const String& name) {
  TStringList lines;
  lines.LoadFromFile(name);
  lines.LineBreak = u"\n";
  return lines.Text();
}

}  // namespace tervak

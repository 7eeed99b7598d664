#include "tervak/tool/logon_text.h"

#include <algorithm>

#include "tervak/tool/text_util.h"

namespace tervak {

// Behind the quoted text that begins there, if one does.
static size_t PassQuotes(StringView text, size_t at) {
  const size_t end = text.substr(std::min(at, text.size())).starts_with(u'"') ? text.find(u'"', at + 1) : at;
  const bool closed = end != StringView::npos && end != at &&
                      (end + 1 == text.size() || ContainsText(u"/@; \t\r\n", text.substr(end + 1, 1)));
  return closed ? end + 1 : at;
}

TLogon SplitLogon(const String& text) {
  const size_t user = PassQuotes(text, 0);
  size_t slash = text.find(u'/', user), at = text.rfind(u'@');
  if (at == String::npos || at < user)
    at = text.size();
  else if (slash != String::npos && at < slash)
    slash = String::npos;  // of the server
  TLogon logon;
  if (slash != String::npos) {
    if (at < PassQuotes(text, slash + 1)) at = text.size();
    logon.HasPassword = true;
    logon.Password = DequoteArgument(text.substr(slash + 1, at - slash - 1));
  }
  logon.User = text.substr(0, std::min(slash, at));
  if (at < text.size()) logon.Server = text.substr(at + 1);
  return logon;
}

String MaskLogon(const String& text) {
  const TLogon logon = SplitLogon(text);
  if (!logon.HasPassword) return text;
  String user = logon.User;
  if (user.size() > 1) user.replace(1, String::npos, user.size() - 1, u'*');
  return user + u"/******" + (logon.Server.empty() ? String() : u"@" + logon.Server);
}

static String MaskConnects(const String& text) {
  const String lower = LowerCase(text);
  String shown;
  size_t done = 0;
  for (size_t at = lower.find(u"conn"); at != String::npos; at = lower.find(u"conn", at + 1)) {
    const size_t word = at + (lower.compare(at, 7, u"connect") == 0 ? 7 : 4);
    const size_t logon = lower.find_first_not_of(u" \t", word);
    if (at < done || logon == String::npos || logon == word) continue;
    const StringView next = StringView(lower).substr(logon);
    if (next.starts_with(u"by ") || next.starts_with(u"nocycle ")) continue;  // of a query
    const size_t end = std::min(text.find_first_of(u"\r\n", logon), text.size());
    shown += text.substr(done, logon - done) + MaskLogon(text.substr(logon, end - logon));
    done = end;
  }
  return shown + text.substr(done);
}

constexpr StringView kBlanks = u" \t\r\n";

// Where the text goes on behind blanks, this word and blanks; npos when it stands not there.
static size_t PassWord(StringView lower, size_t at, StringView word) {
  at = lower.find_first_not_of(kBlanks, at);
  if (at == StringView::npos || !lower.substr(at).starts_with(word)) return StringView::npos;
  const size_t behind = at + word.size(), next = lower.find_first_not_of(kBlanks, behind);
  const bool ends =
      next != StringView::npos && (next > behind || lower[next] == u'"' || lower[next] == u'\'');
  return ends ? next : StringView::npos;
}

// The end of the password or hash that begins there. Inside a literal its quotes are doubled.
static size_t PassPassword(StringView text, size_t at) {
  if (text[at] != u'"' && text[at] != u'\'')
    return std::min(text.find_first_of(u" \t\r\n,;)'\"", at), text.size());
  const size_t begin = std::min(text.find_first_not_of(text[at], at), text.size());
  const size_t end = text.find(text.substr(at, begin - at), begin);
  return end == StringView::npos ? text.size() : end + begin - at;
}

String MaskPasswords(const String& text) {
  constexpr StringView kWord = u"identified";
  const String lower = LowerCase(text);
  String shown;
  size_t done = 0;
  for (size_t at = lower.find(kWord); at != String::npos; at = lower.find(kWord, at + 1)) {
    if (at < done) continue;
    size_t password = PassWord(lower, at + kWord.size(), u"by");
    if (const size_t hash = PassWord(lower, password, u"values"); hash != String::npos) password = hash;
    while (password != String::npos) {
      shown += text.substr(done, password - done) + u"******";
      done = PassPassword(text, password);
      const size_t next = lower.find_first_not_of(kBlanks, done);
      const bool isList = next != String::npos && text[next] == u',';  // of several users
      password = isList ? lower.find_first_not_of(kBlanks, next + 1) : PassWord(lower, done, u"replace");
    }
  }
  return shown + text.substr(done);
}

String MaskSecrets(const String& text) { return MaskConnects(MaskPasswords(text)); }

bool HoldsLogon(const String& text) {
  const String lower = LowerCase(TrimLeft(text));
  if (lower.starts_with(u"conn") && ContainsText(lower, u"/")) return true;
  for (size_t slash = lower.find(u'/'); slash != String::npos; slash = lower.find(u'/', slash + 1)) {
    const size_t end = lower.find_first_of(u"@ \t\r\n", slash);
    if (end != String::npos && lower[end] == u'@') return true;
  }
  return false;
}

}  // namespace tervak

#include "tool/logon_text.h"

#include "tool/text_util.h"

namespace tervak {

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
    if (StringView(lower).substr(logon).starts_with(u"by ")) continue;  // of a query
    const size_t end = std::min(text.find_first_of(u"\r\n", logon), text.size());
    shown += text.substr(done, logon - done) + MaskLogon(text.substr(logon, end - logon));
    done = end;
  }
  return shown + text.substr(done);
}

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

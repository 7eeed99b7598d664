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

String MaskConnects(const String& text) {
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

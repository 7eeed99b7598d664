#include "tervak/oracle/connect_string.h"

#include "tervak/oracle/oci_sql_info.h"
#include "tervak/runtime/text.h"

namespace tervak {

static TConnectMode ParseMode(StringView word) {
  static constexpr struct {
    StringView Name;
    TConnectMode Mode;
  } modes[] = {{u"SYSDBA", cmSysDBA},       {u"SYSOPER", cmSysOper}, {u"SYSASM", cmSysASM},
               {u"SYSBACKUP", cmSysBackup}, {u"SYSDG", cmSysDG},     {u"SYSKM", cmSysKM}};
  for (const auto& mode : modes)
    if (SameText(word, mode.Name)) return mode.Mode;
  throw Exception(u"Invalid connect string");
}

TConnectString ParseConnectString(StringView text) {
  enum { kUser, kPassword, kServer, kMode } part = kUser;
  TConnectString result;
  size_t pos = 0;
  const auto skipBlanks = [&] { pos = std::min(text.find_first_not_of(u' ', pos), text.size()); };
  for (;;) {
    skipBlanks();
    if (pos == text.size()) return result;
    const size_t start = pos;
    if (text[pos] == u'"') {
      pos = text.find(u'"', pos + 1);
      if (pos != StringView::npos) ++pos;
    } else {
      const size_t end = std::min(text.find_first_of(u" \"", pos), text.size());
      // A user name ends at the first "/" or "@". A password may hold both: the last "@" of the word begins the
      // server.
      if (part == kUser) pos = text.find_first_of(u"/@", pos);
      if (part == kPassword) pos = text.substr(0, end).rfind(u'@');
      if (part > kPassword || pos == text.npos || pos < start) pos = end;
      pos = std::min(pos, end);
    }
    pos = std::min(pos, text.size());
    const String token(text.substr(start, pos - start));
    switch (part) {
      case kUser:
        result.User = token;
        break;
      case kPassword:
        result.Password = OracleSQLInfo().UnQuote(token);
        break;
      case kServer:
        result.Server = OracleSQLInfo().UnQuote(token);
        break;
      case kMode:
        result.ConnectMode = ParseMode(token);
        return result;
    }

    const size_t end = pos;
    skipBlanks();
    if (pos == text.size()) return result;
    if (part == kUser && text[pos] == u'/') {
      part = kPassword;
      ++pos;
    } else if (part <= kPassword && text[pos] == u'@') {
      part = kServer;
      ++pos;
    } else if (pos > end && SameText(text.substr(pos, 3), u"AS ")) {
      part = kMode;
      pos += 3;
    } else {
      return result;
    }
  }
}

}  // namespace tervak

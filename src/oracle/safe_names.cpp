#include "tervak/oracle/safe_names.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "tervak/runtime/text.h"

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

bool IsReservedWord(StringView name) {
  static constexpr StringView kReserved =
      u" ACCESS ADD ALL ALTER AND ANY AS ASC AUDIT BETWEEN BY CHAR CHECK CLUSTER COLUMN COMMENT "
      u"COMPRESS CONNECT CREATE CURRENT DATE DECIMAL DEFAULT DELETE DESC DISTINCT DROP ELSE "
      u"EXCLUSIVE EXISTS FILE FLOAT FOR FROM GRANT GROUP HAVING IDENTIFIED IMMEDIATE IN "
      u"INCREMENT INDEX INITIAL INSERT INTEGER INTERSECT INTO IS LEVEL LIKE LOCK LONG "
      u"MAXEXTENTS MINUS MLSLABEL MODE MODIFY NOAUDIT NOCOMPRESS NOT NOWAIT NULL NUMBER OF "
      u"OFFLINE ON ONLINE OPTION OR ORDER PCTFREE PRIOR PUBLIC RAW RENAME RESOURCE REVOKE ROW "
      u"ROWID ROWNUM ROWS SELECT SESSION SET SHARE SIZE SMALLINT START SUCCESSFUL SYNONYM "
      u"SYSDATE TABLE THEN TO TRIGGER UID UNION UNIQUE UPDATE USER VALIDATE VALUES VARCHAR "
      u"VARCHAR2 VIEW WHENEVER WHERE WITH ";
  return kReserved.find(u' ' + String(name) + u' ') != StringView::npos;
}

}  // namespace tervak

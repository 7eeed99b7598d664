#include "tervak/tool/sql_names.h"

#include <algorithm>

#include "tervak/oracle/safe_names.h"
#include "tervak/runtime/strings.h"

namespace tervak {
TTableName::TTableName(StringView typed, const String& owner) : Owner(owner), Table(typed) {
  bool quoted = false;
  for (size_t i = 0; i < typed.size(); ++i) {
    if (typed[i] == u'"') quoted = !quoted;
    if (typed[i] != u'.' || quoted) continue;
    Owner = Trim(typed.substr(0, i));
    Table = Trim(typed.substr(i + 1));
    return;
  }
}

String TTableName::DictionaryOwner() const { return DictionaryName(Owner); }
String TTableName::DictionaryTable() const { return DictionaryName(Table); }

String TTableName::Sql(const String& user) const {
  if (!user.empty() && DictionaryOwner() == DictionaryName(user)) return SqlNameOf(Table);
  return SqlNameOf(Owner) + u"." + SqlNameOf(Table);
}

String DictionaryName(const String& typed) {
  if (typed.size() > 2 && typed.front() == u'"' && SafeIdentifier(typed) == typed)
    return typed.substr(1, typed.size() - 2);
  return SafeIdentifier(typed) == typed ? AnsiUpperCase(typed) : typed;
}

String SqlNameOf(const String& typed) {
  const String exact = SqlName(DictionaryName(typed));
  return exact.front() == u'"' ? exact : SafeIdentifier(typed);
}

String SqlName(const String& dictionaryName) {
  // The server has its own rules for the case of other letters than ASCII's.
  const bool plain = AnsiUpperCase(dictionaryName) == dictionaryName &&
                     std::ranges::all_of(dictionaryName, [](char16_t c) { return c < 128; }) &&
                     !IsReservedWord(dictionaryName);
  return plain ? SafeIdentifier(dictionaryName) : QuotedStr(dictionaryName, u'"');
}

String SqlLiteral(const String& text) { return QuotedStr(text); }

}  // namespace tervak

#include "tool/table_name.h"

#include "tool/text_util.h"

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
  if (typed.size() > 2 && typed.front() == u'"' && SqlIdentifier(typed) == typed)
    return typed.substr(1, typed.size() - 2);
  return SqlIdentifier(typed) == typed ? AnsiUpperCase(typed) : typed;
}

String SqlNameOf(const String& typed) {
  const String exact = SqlName(DictionaryName(typed));
  return exact.front() == u'"' ? exact : SqlIdentifier(typed);
}

}  // namespace tervak

#include "tervak/provider/sql_info.h"

#include "tervak/runtime/text.h"

namespace tervak {

// --- The lists

TCRTableInfo& TCRTablesInfo::Add(String name, String alias) {
  FItems.push_back(std::make_unique<TCRTableInfo>(TCRTableInfo{Count(), std::move(name), std::move(alias)}));
  return *FItems.back();
}

TCRTableInfo& TCRTablesInfo::operator[](int index) const {
  if (index < 0 || index >= Count()) throw EListError(Format(u"List index out of bounds (%d)", index));
  return *FItems[index];
}

int TCRTablesInfo::IndexOf(StringView name) const {
  for (const auto& item : FItems)
    if (Same(item->TableName, name)) return item->Index;
  return -1;
}

int TCRTablesInfo::IndexByAlias(StringView alias) const {
  for (const auto& item : FItems)
    if (Same(item->TableAlias, alias)) return item->Index;
  return -1;
}

TCRTableInfo* TCRTablesInfo::FindByNameAndAlias(StringView name, StringView alias) const {
  for (const auto& item : FItems)
    if (Same(item->TableName, name) && Same(item->TableAlias, alias)) return item.get();
  return nullptr;
}

// --- Quoting

static bool IsLetter(char16_t ch, TIdentCase identCase) {
  return (identCase != icLower && ch >= u'A' && ch <= u'Z') ||
         (identCase != icUpper && ch >= u'a' && ch <= u'z');
}

bool TSQLInfo::FirstCharQuotesNeed(char16_t ch, TIdentCase identCase) const {
  return !IsLetter(ch, identCase);
}

bool TSQLInfo::NextCharQuotesNeed(char16_t ch, TIdentCase identCase) const {
  return !(IsLetter(ch, identCase) || (ch >= u'0' && ch <= u'9') || ch == u'_' || ch == u'$');
}

bool TSQLInfo::QuotesNeeded(StringView name) const {
  if (name.empty()) return false;
  const TIdentCase identCase = IdentCase();
  if (FirstCharQuotesNeed(name[0], identCase)) return true;
  for (char16_t ch : name.substr(1))
    if (NextCharQuotesNeed(ch, identCase)) return true;
  return false;
}

bool TSQLInfo::IsQuoted(StringView name) const {
  return name.size() > 1 && name.front() == LeftQuote() && name.back() == RightQuote();
}

String TSQLInfo::Quote(const String& name, char16_t left, char16_t right) const {
  return IsQuoted(name) ? name : left + name + right;
}

String TSQLInfo::UnQuote(const String& name) const {
  return IsQuoted(name) ? name.substr(1, name.size() - 2) : name;
}

String TSQLInfo::NormalizeName(const String& value, char16_t left, char16_t right, bool quoteNames,
                               bool unQuoteNames) const {
  if (value.empty()) return value;
  size_t dot;
  if (value[0] == left) {
    const char16_t end[] = {right, u'.'};
    dot = value.find(StringView(end, 2), 1);
    if (dot != String::npos) ++dot;
  } else {
    dot = value.find(u'.');
  }
  if (dot != String::npos)
    return NormalizeName(value.substr(0, dot), left, right, quoteNames, unQuoteNames) + u'.' +
           NormalizeName(value.substr(dot + 1), left, right, quoteNames, unQuoteNames);

  String name = value;
  if (!quoteNames && !IsQuoted(name)) {
    if (IdentCase() == icUpper) name = AnsiUpperCase(name);
    if (IdentCase() == icLower) name = AnsiLowerCase(name);
  }
  // The quotes of a quoted name are characters that need quotes: it keeps them.
  if (unQuoteNames || (!quoteNames && !QuotesNeeded(name))) {
    name = UnQuote(name);
    return quoteNames && QuotesNeeded(name) ? Quote(name, left, right) : name;
  }
  return Quote(name, left, right);
}

void TSQLInfo::SplitObjectName(const String& name, TSQLObjectInfo& info) const {
  info = {};
  String* const parts[] = {&info.Name, &info.Schema, &info.Catalog};
  size_t part = 0, end = name.size();
  bool inQuotes = false;
  for (size_t i = name.size(); i-- > 0 && part < std::size(parts);) {
    if (name[i] == (inQuotes ? LeftQuote() : RightQuote())) inQuotes = !inQuotes;
    const bool dot = name[i] == u'.' && !inQuotes;
    if (!dot && i > 0) continue;
    const size_t begin = dot ? i + 1 : 0;
    *parts[part++] = name.substr(begin, end - begin);
    end = i;
  }
}

// --- Lists of names

String TSQLInfo::NamesFromList(const TStrings& list, bool normalize, StringView separator) const {
  String names;
  for (size_t i = 0; i < list.Count(); ++i) {
    if (i > 0) names += separator;
    names += normalize ? NormalizeName(list[i]) : list[i];
  }
  return names;
}

void TSQLInfo::NamesToList(StringView text, TStrings& list, bool normalize) const {
  list.Clear();
  for (size_t begin = 0; begin <= text.size();) {
    const size_t end = std::min(text.find_first_of(u",;", begin), text.size());
    String name = Trim(text.substr(begin, end - begin));
    if (normalize) name = NormalizeName(name, false, true);
    if (!name.empty()) list.Add(name);
    begin = end + 1;
  }
}

const TSQLInfo& DefaultSQLInfo() {
  static const auto& info = *new TSQLInfo;
  return info;
}

}  // namespace tervak

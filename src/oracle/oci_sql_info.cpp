#include "tervak/oracle/oci_sql_info.h"

#include "tervak/oracle/safe_names.h"
#include "tervak/oranet/ora_parser.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

// The first "." or "@" outside quotes.
size_t FindNameSeparator(StringView name) {
  bool quoted = false;
  for (size_t i = 0; i < name.size(); ++i) {
    if (name[i] == '"') quoted = !quoted;
    if (!quoted && (name[i] == '.' || name[i] == '@')) return i;
  }
  return StringView::npos;
}

}  // namespace

const TOCISQLInfo& OracleSQLInfo() {
  static const auto& info = *new TOCISQLInfo(&TOraParser::Class);
  return info;
}

bool TOCISQLInfo::QuotesNeeded(StringView name) const {
  return TSQLInfo::QuotesNeeded(name) || (IsReservedWord(name) && name != u"ROWID" && name != u"ROWNUM");
}

bool TOCISQLInfo::IsParamNameAllowed(StringView name) const {
  return !SameText(name, u"ROWID") && !SameText(name, u"ROWNUM");
}

bool TOCISQLInfo::NextCharQuotesNeed(char16_t ch, TIdentCase identCase) const {
  return ch != '#' && TSQLInfo::NextCharQuotesNeed(ch, identCase);
}

String TOCISQLInfo::NormalizeName(const String& value, char16_t left, char16_t right, bool quoteNames,
                                  bool unQuoteNames) const {
  String result;
  StringView rest = value;
  while (!rest.empty()) {
    const size_t separator = FindNameSeparator(rest);
    const String part(rest.substr(0, separator));
    if (!part.empty()) result += NormalizePart(part, left, right, quoteNames, unQuoteNames);
    if (separator == StringView::npos) break;
    result += rest[separator];
    rest.remove_prefix(separator + 1);
  }
  return result;
}

String TOCISQLInfo::NormalizePart(const String& part, char16_t left, char16_t right, bool quoteNames,
                                  bool unQuoteNames) const {
  const bool quoted = part.size() > 1 && part.front() == left && part.back() == right;
  const String name = quoted || quoteNames ? part : AnsiUpperCase(part);
  const String plain = quoted ? name.substr(1, name.size() - 2) : name;
  if (unQuoteNames || (!quoteNames && !QuotesNeeded(name))) return plain;
  return quoted ? name : left + name + right;
}

void TOCISQLInfo::SplitObjectName(const String& name, TSQLObjectInfo& info) const {
  info = {};
  StringView rest = name;
  for (;;) {
    const size_t separator = FindNameSeparator(rest);
    info.Schema = std::exchange(info.Name, String(rest.substr(0, separator)));
    if (separator == StringView::npos) return;
    const bool isLink = rest[separator] == '@';
    rest.remove_prefix(separator + 1);
    if (!isLink) continue;
    info.DBLink = rest;
    return;
  }
}

void TOCISQLInfo::ParseTableNameExtra(TSQLParser& parser, int& code, String& text, String& name) const {
  const auto isName = [&] { return code == lcIdent || code >= lxALL; };
  if (code == lxAt) {
    code = parser.GetNext(text);
    if (isName()) {
      name += u'@';
      for (bool wantName = true; wantName ? isName() : code == lxDot; wantName = !wantName) {
        name += text;
        code = parser.GetNext(text);
      }
    }
  }
  const auto next = [&] { code = parser.GetNext(text); };
  const auto skipBrackets = [&] {
    if (code != lxLeftBracket) return;
    parser.ToLexem({}, true);
    next();
  };
  if (code == lxPARTITION) {
    next();
    skipBrackets();
  }
  if (code != lxAS) return;
  next();  // OF
  next();  // SCN or TIMESTAMP, and a sum of values: 5, :scn, f(x), systimestamp - interval '1' hour
  do {
    next();
    if (code == lxColon) next();
    const bool isInterval = SameText(text, u"INTERVAL");
    next();
    skipBrackets();
    if (code == lcString) next();
    if (isInterval) next();
  } while (text == u"+" || text == u"-");
}

String AtLink(const String& link) {
  return link.empty() ? String() : u"@" + OracleSQLInfo().NormalizeName(link);
}

bool TOCISQLInfo::ParseSPName(const String& fullName, String& name, int& overload) {
  name = fullName;
  overload = 0;
  const size_t start = fullName.find_last_of(u"\".") + 1;  // 0 without either
  const size_t colon = fullName.find(u':', start);
  if (colon == String::npos) return true;
  const auto number = TryStrToInt(Trim(StringView(fullName).substr(colon + 1)));
  if (!number) return false;  // a second ":" is no number either
  name = Trim(StringView(fullName).substr(0, colon));
  overload = *number;
  return true;
}

}  // namespace tervak

#include "tervak/universal/sql_formatter.h"

#include <algorithm>

namespace tervak {

namespace {

constexpr bool IsName(int code) { return code == lcIdent || code >= lxALL; }

String FormatTemplate(StringView format, std::span<const String> args) {
  switch (args.size()) {
    case 1:
      return Format(format, args[0]);
    case 2:
      return Format(format, args[0], args[1]);
    default:
      return Format(format, args[0], args[1], args[2]);
  }
}

// The arguments of a call, as they are written, blanks included. The parser stands behind the "(".
std::vector<String> ReadArguments(TParser& parser) {
  std::vector<String> args;
  int64_t start = parser.CurrPos();
  for (int depth = 0;;) {
    const int code = parser.GetNextCode();
    if (depth == 0 && (code == lxComma || code == lxRightBracket)) {
      args.push_back(parser.CopyText(start, parser.CurrPos() - 1));
      start = parser.CurrPos();
      if (code == lxRightBracket && parser.GetNextCode() == lcEnd) return args;
    }
    if (code == lxLeftBracket) ++depth;
    if (code == lcEnd || (code == lxRightBracket && --depth < 0))
      throw Exception(u"Invalid bracket count in function call");
  }
}

}  // namespace

const TUniSqlFormatter::TEntry* TUniSqlFormatter::Find(std::span<const TEntry> entries, StringView name) {
  const auto found =
      std::find_if(entries.begin(), entries.end(), [&](const TEntry& e) { return SameText(e.Name, name); });
  return found == entries.end() ? nullptr : &*found;
}

bool TUniSqlFormatter::IsMacroDefined(StringView name) const {
  const String upper = AnsiUpperCase(Trim(name));
  return upper.empty() || UserMacros.IndexOf(upper) >= 0 || Find(FMacros, upper);
}

void TUniSqlFormatter::Expand(String& sql) const {
  // Most texts have nothing to rewrite. A brace at the very end begins nothing.
  const StringView text = StringView(sql).substr(0, sql.empty() ? 0 : sql.size() - 1);
  if (text.find(u'{') == StringView::npos) return;
  TExpanding expanding;
  sql = ParseText(sql, expanding);
}

String TUniSqlFormatter::ParseText(const String& text, TExpanding& expanding) const {
  const Own<TSQLParser> parser = FParserClass.Make(text);
  parser->OmitBlank = false;
  parser->Uppered = false;
  parser->QuotedString = true;
  parser->OmitKeywords = true;
  return Parse(*parser, {}, true, expanding);
}

// Reads up to the end text or the end. While not enabled, the structure is read and nothing comes out.
String TUniSqlFormatter::Parse(TParser& parser, StringView end, bool enabled, TExpanding& expanding) const {
  struct TCondition {
    bool Holds, ElseSeen;
  };
  std::vector<TCondition> conditions;
  bool on = enabled;
  int braces = 0;  // open ones that are text, as in {2} or {'a':1}
  String result, lexem;
  for (;;) {
    int code = parser.GetNext(lexem);
    const bool closesText = lexem == u"}" && braces > 0;
    if (closesText) --braces;
    if (code == lcEnd || (!end.empty() && lexem == end && !closesText)) {
      if (!conditions.empty()) throw Exception(u"{if} statement not completed");
      return result;
    }
    if (lexem != u"{") {
      if (on) result += lexem;
      continue;
    }

    String name;
    if (!IsName(parser.GetNext(name)) || name[0] == u'"') {
      parser.Back();
      ++braces;
      if (on) result += lexem;
      continue;
    }
    code = parser.GetNext(lexem);
    if (code != lcBlank && lexem != u"}") throw Exception(u"Unexpected character");
    const String text = code == lcBlank ? Parse(parser, u"}", on, expanding) : String();

    if (SameText(name, u"if")) {
      conditions.push_back({IsMacroDefined(text), false});
    } else if (SameText(name, u"else")) {
      if (conditions.empty() || conditions.back().ElseSeen) throw Exception(u"Unexpected {else}");
      conditions.back() = {!conditions.back().Holds, true};
    } else if (SameText(name, u"endif")) {
      if (conditions.empty()) throw Exception(u"Unexpected {endif}");
      conditions.pop_back();
    } else if (on) {
      result += ProcessEscape(name, text, expanding);
    }
    on = enabled &&
         std::all_of(conditions.begin(), conditions.end(), [](const TCondition& c) { return c.Holds; });
  }
}

String TUniSqlFormatter::ProcessEscape(const String& name, const String& text, TExpanding& expanding) const {
  if (SameText(name, u"fn")) return ProcessFunction(text);
  for (const StringView kind : {u"date", u"time", u"timestamp"})
    if (SameText(name, kind)) return ProcessLiteral(kind, text);
  return ProcessMacro(name, text, expanding);
}

String TUniSqlFormatter::ProcessFunction(const String& text) const {
  const Own<TSQLParser> parser = FParserClass.Make(text);
  parser->Uppered = false;
  parser->QuotedString = true;
  String name;
  int code = parser->GetNext(name);
  if (code != lcEnd && !IsName(code)) throw Exception(u"Empty function name");

  std::vector<String> args;
  code = parser->GetNextCode();
  if (code == lxLeftBracket)
    args = ReadArguments(*parser);
  else if (code != lcEnd)
    throw Exception(u"Unexpected character");

  const TEntry* function = Find(FFunctions, name);
  if (!function) return ProcessUnmappedFunction(name, args);
  if (args.empty()) return String(function->Text);
  if (args.size() > 3) RaiseArgumentCount(name);
  return FormatTemplate(function->Text, args);
}

String TUniSqlFormatter::ProcessUnmappedFunction(const String& name, std::span<const String>) const {
  throw Exception(u"Unknown function: " + name);
}

void TUniSqlFormatter::RaiseArgumentCount(StringView name) {
  throw Exception(Format(u"Wrong argument count for function: %s", name));
}

String TUniSqlFormatter::ProcessLiteral(StringView kind, const String& text) const {
  const String literal = Trim(text);
  if (literal.size() < 2 || literal.front() != u'\'' || literal.back() != u'\'') {
    if (kind == u"date") throw Exception(u"Invalid year-month-day string. The format is {date 'yyyy-mm-dd'}");
    if (kind == u"time")
      throw Exception(u"Invalid hour-minute-second string. The format is {time 'hh:mm:ss'}");
    throw Exception(u"Invalid timestamp string. The format is {timestamp 'yyyy-mm-dd hh:mm:ss'}");
  }
  const String key = u"__" + String(kind);
  const TEntry* format = Find(FFunctions, key);
  Assert(format, "No template for the literal");
  return Format(format->Text, literal);
}

String TUniSqlFormatter::ProcessMacro(const String& name, const String& text, TExpanding& expanding) const {
  String key = AnsiUpperCase(name);
  if (std::find(expanding.begin(), expanding.end(), key) != expanding.end())
    throw Exception(u"Cyclic macros conditions");

  String result;
  if (const int index = UserMacros.IndexOf(key); index >= 0)
    result = UserMacros.GetValue(static_cast<size_t>(index));
  else if (const TEntry* macro = Find(FMacros, key))
    result = macro->Text;
  if (!text.empty()) result += u" " + text;

  expanding.push_back(std::move(key));  // the value may hold escapes itself
  result = ParseText(result, expanding);
  expanding.pop_back();
  if (result.find(u"--") != String::npos) result += u'\n';  // a comment in it ends with it
  return result;
}

}  // namespace tervak

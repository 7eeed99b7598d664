// The tables and the columns that a SELECT names. Nothing here knows the whole grammar: what is not
// understood is passed over, and what a table or column looks like is taken for one.

#include <algorithm>

#include "tervak/common/sql_text.h"
#include "tervak/provider/sql_info.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

bool IsWord(int code) { return code == lcIdent || code >= lxALL; }

// From behind a "(" to behind the ")" that closes it.
void SkipBrackets(TSQLParser& parser) {
  for (int depth = 1; depth > 0;) {
    const int code = parser.GetNextCode();
    if (code == lcEnd) return;
    if (code == lxLeftBracket) ++depth;
    if (code == lxRightBracket) --depth;
  }
}

bool IsJoin(int code) {
  switch (code) {
    case lxComma:
    case lxFULL:
    case lxINNER:
    case lxJOIN:
    case lxLEFT:
    case lxOUTER:
    case lxRIGHT:
      return true;
  }
  return false;
}

struct TLexeme {
  int Code;
  String Text;
};

// --- What is an alias: a word that begins nothing else, behind a whole table or value.

bool IsTableAlias(const TSQLParser& parser, int code, StringView text) {
  if (!IsWord(code) || IsJoin(code) || code == lxON || code == lxAS || parser.IsClauseLexem(code))
    return false;
  static constexpr StringView others[] = {u"CROSS", u"NATURAL", u"USING",   u"SAMPLE",
                                          u"PIVOT", u"UNPIVOT", u"VERSIONS"};
  return std::ranges::none_of(others, [&](StringView word) { return SameText(text, word); });
}

// `item`: what a select list has between two commas.
bool HasAlias(const std::vector<TLexeme>& item) {
  const size_t count = item.size();
  if (count < 2 || !IsWord(item.back().Code)) return false;
  const int before = item[count - 2].Code;
  if (before == lxAS) return true;
  const auto of = [&](int code) { return std::ranges::count(item, code, &TLexeme::Code); };
  if (item.back().Code == lxEND && of(lxCASE) == of(lxEND)) return false;
  if (before == lcString && count == 3 && SameText(item[0].Text, u"INTERVAL")) return false;  // its unit
  const bool isColumn = IsWord(before) && (count == 2 || item[count - 3].Code == lxDot);
  return isColumn || before == lcIdent || before == lcNumber || before == lcString ||
         before == lxRightBracket || before == lxEND;
}

}  // namespace

Own<TSQLParser> TSQLInfo::MakeParser(const String& sql) const {
  Assert(static_cast<bool>(FParserClass));
  Own<TSQLParser> parser = FParserClass.Make(sql);
  parser->OmitBlank = true;
  parser->OmitComment = true;
  parser->QuotedString = true;
  return parser;
}

void TSQLInfo::ParseTablesInfo(const String& sql, TCRTablesInfo& tables) const {
  const Own<TSQLParser> parser = MakeParser(sql);
  if (IsSetQuery(sql, FParserClass)) return;  // its rows come from no one table
  if (!parser->ToSelect() || parser->ToLexem(lxFROM, true) != lxFROM) return;
  String text;
  int code = parser->GetNext(text);
  ParseTableList(*parser, code, text, false, tables);
}

// `nested`: the list stands in brackets, and ends with the lexer on the ")".
void TSQLInfo::ParseTableList(TSQLParser& parser, int& code, String& text, bool nested,
                              TCRTablesInfo& tables) const {
  const auto ends = [&] {
    return code == lcEnd || code == lxRightBracket || (!nested && parser.IsClauseLexem(code));
  };
  const auto next = [&] { code = parser.GetNext(text); };

  while (!ends()) {
    if (IsJoin(code)) {
      next();
      continue;
    }
    if (code == lxLeftBracket) {
      next();
      if (code == lxSELECT || code == lxWITH) {
        SkipBrackets(parser);
        tables.AddOther();
      } else {
        ParseTableList(parser, code, text, true, tables);
      }
      next();
    } else if (IsWord(code)) {
      String name = text;
      next();
      while (code == lxDot) {
        next();
        name += u'.' + text;
        next();
      }
      const bool isFunction = code == lxLeftBracket;
      if (AliasAsAllowed() && code == lxAS) next();
      ParseTableNameExtra(parser, code, text, name);
      String alias;
      if (IsTableAlias(parser, code, text)) {
        alias = text;
        next();
      }
      if (isFunction) {
        tables.AddOther();
      } else {
        name = NormalizeName(name);
        alias = NormalizeName(alias);
        if (!tables.FindByNameAndAlias(name, alias)) tables.Add(name, alias);
      }
    } else {
      next();
    }

    // What belongs to this table still: conditions, hints, column lists.
    while (!ends() && !IsJoin(code)) {
      if (code == lxLeftBracket) SkipBrackets(parser);
      next();
    }
  }
}

void TSQLInfo::ParseColumnsInfo(const String& sql, TCRColumnsInfo& columns) const {
  const Own<TSQLParser> parser = MakeParser(sql);
  if (!parser->ToSelect()) return;

  std::vector<TLexeme> item;
  const auto addColumn = [&] {
    TCRColumnInfo column;
    size_t count = item.size();
    if (HasAlias(item)) {
      column.Alias = NormalizeName(item.back().Text, false, true);
      count -= item[count - 2].Code == lxAS ? 2 : 1;
    }
    // A column is a name with up to three names and dots before it.
    bool isName = count % 2 == 1 && count <= 7;
    for (size_t i = 0; i < count && isName; ++i)
      isName = i % 2 ? item[i].Code == lxDot
                     : IsWord(item[i].Code) || (item[i].Code == lxAsterisk && i + 1 == count);
    if (isName && count == 1 && parser->IsFunctionOrConst(AnsiUpperCase(item[0].Text))) isName = false;
    if (isName) {
      for (size_t i = 0; i + 2 < count; ++i) column.Table += item[i].Text;
      column.Table = NormalizeName(column.Table, false, true);
      column.Name = NormalizeName(item[count - 1].Text, false, true);
    } else {
      for (size_t i = 0; i < count; ++i) column.Expr += item[i].Text;
    }
    columns.push_back(std::move(column));
    item.clear();
  };

  int depth = 0;
  for (;;) {
    TLexeme lexeme;
    lexeme.Code = parser->GetNext(lexeme.Text);
    if (lexeme.Code == lcEnd || lexeme.Code == lxSemicolon || (lexeme.Code == lxFROM && depth == 0)) break;
    if (lexeme.Code == lxComma && depth == 0) {
      addColumn();
      continue;
    }
    if (item.empty() && parser->IsSelectModifier(lexeme.Code)) continue;
    if (lexeme.Code == lxLeftBracket) ++depth;
    if (lexeme.Code == lxRightBracket) --depth;
    item.push_back(std::move(lexeme));
  }
  if (!item.empty()) addColumn();
}

}  // namespace tervak

#include "tervak/common/sql_parser.h"

#include <algorithm>

namespace tervak {

namespace {

constexpr int kClauses[] = {lxWHERE, lxGROUP,  lxHAVING, lxUNION,  lxINTERSECT,
                            lxMINUS, lxEXCEPT, lxORDER,  lxOFFSET, lxFETCH};

const TLexerRules& SQLRules() {
  static const TLexerRules rules{.Symbols = &TSQLParser::Symbols(),
                                 .Keywords = &TSQLParser::Keywords(),
                                 .ExtraAlpha = u"#$",
                                 .StringQuotes = u"'",
                                 .IdentQuotes = u"\"",
                                 .LineComment = u"--",
                                 .JsonPairs = true};
  return rules;
}

}  // namespace

const TLexemList& TSQLParser::Symbols() {
  static const TLexemList list{
      {u"(", lxLeftBracket}, {u")", lxRightBracket}, {u"*", lxAsterisk}, {u",", lxComma},
      {u".", lxDot},         {u"/", lxSlash},        {u":", lxColon},    {u";", lxSemicolon},
      {u"=", lxEqual},       {u"?", lxQuestion},     {u"@", lxAt}};
  return list;
}

const TLexemList& TSQLParser::Keywords() {
  static const TLexemList list{{u"ALL", lxALL},
                               {u"AND", lxAND},
                               {u"AS", lxAS},
                               {u"BEGIN", lxBEGIN},
                               {u"BY", lxBY},
                               {u"CASE", lxCASE},
                               {u"COMMIT", lxCOMMIT},
                               {u"DELETE", lxDELETE},
                               {u"DESC", lxDESC},
                               {u"DISTINCT", lxDISTINCT},
                               {u"ELSE", lxELSE},
                               {u"END", lxEND},
                               {u"EXCEPT", lxEXCEPT},
                               {u"EXECUTE", lxEXECUTE},
                               {u"FETCH", lxFETCH},
                               {u"FOR", lxFOR},
                               {u"FROM", lxFROM},
                               {u"FULL", lxFULL},
                               {u"GROUP", lxGROUP},
                               {u"HAVING", lxHAVING},
                               {u"INNER", lxINNER},
                               {u"INSERT", lxINSERT},
                               {u"INTERSECT", lxINTERSECT},
                               {u"INTO", lxINTO},
                               {u"IS", lxIS},
                               {u"JOIN", lxJOIN},
                               {u"LEFT", lxLEFT},
                               {u"LIMIT", lxLIMIT},
                               {u"LOCK", lxLOCK},
                               {u"MINUS", lxMINUS},
                               {u"NOT", lxNOT},
                               {u"OFFSET", lxOFFSET},
                               {u"ON", lxON},
                               {u"OR", lxOR},
                               {u"ORDER", lxORDER},
                               {u"OUTER", lxOUTER},
                               {u"RELEASE", lxRELEASE},
                               {u"RETURNING", lxRETURNING},
                               {u"RIGHT", lxRIGHT},
                               {u"ROLLBACK", lxROLLBACK},
                               {u"SAVEPOINT", lxSAVEPOINT},
                               {u"SELECT", lxSELECT},
                               {u"SET", lxSET},
                               {u"THEN", lxTHEN},
                               {u"TO", lxTO},
                               {u"TRANSACTION", lxTRANSACTION},
                               {u"UNION", lxUNION},
                               {u"UPDATE", lxUPDATE},
                               {u"VALUES", lxVALUES},
                               {u"WHEN", lxWHEN},
                               {u"WHERE", lxWHERE},
                               {u"WITH", lxWITH}};
  return list;
}

const TSQLParserClass::Record TSQLParser::Class{"TSQLParser", nullptr, &MakeSQLParser<TSQLParser>};

TSQLParser::TSQLParser(TParserInput input) : TSQLParser(std::move(input), SQLRules(), kClauses) {}

TSQLParser::TSQLParser(TParserInput input, const TLexerRules& rules, std::span<const int> clauses)
    : TParser(std::move(input), rules), FClauses(clauses) {
  DecimalSeparator = '.';
}

bool TSQLParser::IsFunctionOrConst(StringView upperName) const { return upperName == u"NULL"; }

bool TSQLParser::ToSelect() {
  int code = ToLexem({lxWITH, lxSELECT});
  if (code == lxWITH) code = ToLexem(lxSELECT, true);
  return code == lxSELECT;
}

bool TSQLParser::IsClauseLexem(int code) const {
  return std::find(FClauses.begin(), FClauses.end(), code) != FClauses.end();
}

int TSQLParser::CompareClauses(int code1, int code2) const {
  const auto first = std::find(FClauses.begin(), FClauses.end(), code1);
  const auto second = std::find(FClauses.begin(), FClauses.end(), code2);
  if (first == FClauses.end() || second == FClauses.end()) return -2;
  return first < second ? -1 : first > second ? 1 : 0;
}

}  // namespace tervak

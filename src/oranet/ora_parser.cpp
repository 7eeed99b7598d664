#include "tervak/oranet/ora_parser.h"

#include <algorithm>

#include "tervak/runtime/text.h"

namespace tervak {

namespace {

constexpr int kClauses[] = {lxWHERE, lxSTART,  lxCONNECT, lxGROUP,  lxHAVING, lxUNION, lxINTERSECT,
                            lxMINUS, lxEXCEPT, lxORDER,   lxOFFSET, lxFETCH,  lxFOR,   lxEXEC};

const TLexerRules& OraRules() {
  static const TLexemList keywords(TSQLParser::Keywords(), {{u"ALTER", lxALTER},
                                                            {u"BODY", lxBODY},
                                                            {u"CONNECT", lxCONNECT},
                                                            {u"CREATE", lxCREATE},
                                                            {u"DECLARE", lxDECLARE},
                                                            {u"DEFINE", lxDEFINE},
                                                            {u"DISCONNECT", lxDISCONNECT},
                                                            {u"EDITIONABLE", lxEDITIONABLE},
                                                            {u"EXEC", lxEXEC},
                                                            {u"EXIT", lxEXIT},
                                                            {u"EXPLAIN", lxEXPLAIN},
                                                            {u"FUNCTION", lxFUNCTION},
                                                            {u"JAVA", lxJAVA},
                                                            {u"MERGE", lxMERGE},
                                                            {u"NONEDITIONABLE", lxNONEDITIONABLE},
                                                            {u"PACKAGE", lxPACKAGE},
                                                            {u"PARTITION", lxPARTITION},
                                                            {u"PAUSE", lxPAUSE},
                                                            {u"PROCEDURE", lxPROCEDURE},
                                                            {u"PROMPT", lxPROMPT},
                                                            {u"QUIT", lxQUIT},
                                                            {u"REM", lxREM},
                                                            {u"REMARK", lxREMARK},
                                                            {u"REPLACE", lxREPLACE},
                                                            {u"START", lxSTART},
                                                            {u"TRIGGER", lxTRIGGER},
                                                            {u"TYPE", lxTYPE},
                                                            {u"UNDEFINE", lxUNDEFINE},
                                                            {u"WRAPPED", lxWRAPPED},
                                                            {u"ACCEPT", lxACCEPT},
                                                            {u"GRANT", lxGRANT},
                                                            {u"REVOKE", lxREVOKE},
                                                            {u"SOURCE", lxSOURCE},
                                                            {u"RESOURCE", lxRESOURCE},
                                                            {u"CLASS", lxCLASS}});
  static const TLexerRules rules{.Symbols = &TSQLParser::Symbols(),
                                 .Keywords = &keywords,
                                 .ExtraAlpha = u"#$",
                                 .StringQuotes = u"'",
                                 .IdentQuotes = u"\"",
                                 .LineComment = u"--",
                                 .AlternativeQuoting = true,
                                 .JsonPairs = true};
  return rules;
}

bool MayStandInHead(int code) {
  switch (code) {
    case lcBlank:
    case lcComment:
    case lcIdent:
    case lxDot:
    case lxOR:
    case lxREPLACE:
    case lxEDITIONABLE:
    case lxNONEDITIONABLE:
    case lxFUNCTION:
    case lxPROCEDURE:
    case lxPACKAGE:
    case lxBODY:
    case lxTYPE:
      return true;
    default:
      return false;
  }
}

}  // namespace

const TSQLParserClass::Record TOraParser::Class{"TOraParser", &TSQLParser::Class, &MakeSQLParser<TOraParser>};

TOraParser::TOraParser(TParserInput input) : TSQLParser(std::move(input), OraRules(), kClauses) {}

void TOraParser::ToBegin() {
  TSQLParser::ToBegin();
  FInHead = true;
  FInWrapped = false;
}

int TOraParser::GetNext(String& lexem) {
  if (FInWrapped) {
    lexem = ReadWrappedBody();
    FInWrapped = false;
    return lcString;
  }
  const int code = TSQLParser::GetNext(lexem);
  FInWrapped = code == lxWRAPPED && FInHead;
  FInHead = code == lxCREATE || code == lxSemicolon || (FInHead && MayStandInHead(code));
  return code;
}

String TOraParser::ReadWrappedBody() {
  const bool omitBlank = std::exchange(OmitBlank, false);  // line breaks come as blanks
  String body, line;
  for (bool slashSeen = false;;) {
    const int code = GetRestOfLine(line);
    if (code != lcEnd) {
      body += line;
      slashSeen = Trim(line) == u"/";
      GetNextCode();
      body += Lexem();
    }
    if (slashSeen || code == lcEnd) break;
  }
  OmitBlank = omitBlank;
  return body;
}

bool TOraParser::IsFunctionOrConst(StringView upperName) const {
  static constexpr StringView names[] = {u"SYSDATE",
                                         u"SYSTIMESTAMP",
                                         u"CURRENT_DATE",
                                         u"CURRENT_TIMESTAMP",
                                         u"LOCALTIMESTAMP",
                                         u"DBTIMEZONE",
                                         u"SESSIONTIMEZONE",
                                         u"USER",
                                         u"UID",
                                         u"LEVEL",
                                         u"ROWNUM",
                                         u"CONNECT_BY_ISLEAF",
                                         u"CONNECT_BY_ISCYCLE"};
  return TSQLParser::IsFunctionOrConst(upperName) || std::ranges::find(names, upperName) != std::end(names);
}

TTNSParser::TTNSParser(TParserInput input)
    : TParser(std::move(input), [&]() -> const TLexerRules& {
        static const TLexerRules rules = [] {
          TLexerRules tns = DefaultRules();
          tns.LineComment = u"#";
          return tns;
        }();
        return rules;
      }()) {}

}  // namespace tervak

#include "tervak/recordstore/bool_parser.h"

namespace tervak {

namespace {

constexpr StringView kStringQuotes = u"\"'";

const TLexerRules& BoolRules() {
  static const TLexemList symbols{
      {u"=", lxbEqual},      {u">", lxbMore},     {u"<", lxbLess},          {u">=", lxbMoreEqual},
      {u"<=", lxbLessEqual}, {u"<>", lxbNoEqual}, {u"(", lxbLeftBracket},   {u")", lxbRightBracket},
      {u"-", lxbMinus},      {u"+", lxbPlus},     {u"[", lxbLeftSqBracket}, {u"]", lxbRightSqBracket}};
  static const TLexemList keywords{{u"AND", lxbAND},     {u"FALSE", lxbFALSE}, {u"IS", lxbIS},
                                   {u"LIKE", lxbLIKE},   {u"NOT", lxbNOT},     {u"NULL", lxbNULL},
                                   {u"OR", lxbOR},       {u"TRUE", lxbTRUE},   {u"IN", lxbIN},
                                   {u"LOWER", lxbLOWER}, {u"UPPER", lxbUPPER}, {u"BETWEEN", lxbBETWEEN}};
  static const TLexerRules rules{&symbols, &keywords, u"", kStringQuotes, u"", u"//", false, true};
  return rules;
}

}  // namespace

TBoolParser::TBoolParser(TParserInput input) : TParser(std::move(input), BoolRules()) {}

String TBoolParser::ReadBracketedName() {
  OmitBlank = false;
  SetStringQuotes({});
  String name, lexem;
  for (int code; (code = GetNext(lexem)) != lcEnd && code != lxbRightSqBracket;) name += lexem;
  SetStringQuotes(kStringQuotes);
  OmitBlank = true;
  return name;
}

}  // namespace tervak

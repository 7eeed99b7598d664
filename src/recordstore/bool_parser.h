// The lexer for filter expressions, constraints and lists of sort columns.
#pragma once

#include "tervak/common/parser.h"

namespace tervak {

enum TBoolLexemCode : int {  // of this lexer alone
  lxbEqual = 1,
  lxbMore,
  lxbLess,
  lxbMoreEqual,
  lxbLessEqual,
  lxbNoEqual,
  lxbLeftBracket,
  lxbRightBracket,
  lxbMinus,
  lxbPlus,
  lxbLeftSqBracket,
  lxbRightSqBracket,
  lxbAND,
  lxbFALSE,
  lxbIS,
  lxbLIKE,
  lxbNOT,
  lxbNULL,
  lxbOR,
  lxbTRUE,
  lxbIN,
  lxbLOWER,
  lxbUPPER,
  lxbBETWEEN
};

class TBoolParser : public TParser {
 public:
  explicit TBoolParser(TParserInput input);

  // Behind a "[": the name up to the "]", whatever it holds. The next lexeme is the one behind the "]".
  String ReadBracketedName();
};

}  // namespace tervak

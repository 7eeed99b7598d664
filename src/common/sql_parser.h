// The lexer for SQL, and what dialects of it add.
#pragma once

#include "tervak/common/parser.h"
#include "tervak/runtime/object.h"

namespace tervak {

enum TSQLLexemCode : int {
  lxALL = 100,
  lxAND = 101,
  lxAS = 102,
  lxBEGIN = 103,
  lxBY = 104,
  lxCASE = 105,
  lxCOMMIT = 106,
  lxDECLARE = 107,  // in dialects only
  lxDELETE = 108,
  lxDESC = 109,
  lxDISTINCT = 110,
  lxELSE = 111,
  lxEND = 112,
  lxEXECUTE = 113,
  lxFETCH = 114,
  lxFOR = 115,
  lxFROM = 116,
  lxFULL = 117,
  lxGROUP = 118,
  lxHAVING = 119,
  lxINNER = 120,
  lxINSERT = 121,
  lxINTERSECT = 122,
  lxINTO = 123,
  lxIS = 124,
  lxJOIN = 125,
  lxLEFT = 126,
  lxLIMIT = 127,
  lxLOCK = 128,
  lxMINUS = 129,
  lxNOT = 130,
  lxOFFSET = 131,
  lxON = 132,
  lxEXCEPT = 133,
  lxOR = 134,
  lxORDER = 135,
  lxOUTER = 137,
  lxRELEASE = 142,
  lxRETURNING = 143,
  lxRIGHT = 144,
  lxROLLBACK = 145,
  lxSAVEPOINT = 146,
  lxSELECT = 147,
  lxSET = 148,
  lxTHEN = 149,
  lxTO = 150,
  lxTRANSACTION = 151,
  lxUNION = 152,
  lxUPDATE = 153,
  lxWHEN = 154,
  lxWHERE = 155,
  lxWITH = 156,
  lxVALUES = 157
};

class TSQLParser;
using TSQLParserClass = ClassRef<TSQLParser, TParserInput>;
template <class T>
Own<TSQLParser> MakeSQLParser(TParserInput input) {
  return std::make_unique<T>(std::move(input));
}

class TSQLParser : public TParser {
 public:
  static const TSQLParserClass::Record Class;
  static const TLexemList& Symbols();
  static const TLexemList& Keywords();

  explicit TSQLParser(TParserInput input);

  // Whether a lexeme that reads as the macro character may begin a macro.
  virtual bool IsMacroAllowed(int code) const { return code != lcString; }
  virtual bool IsSelectModifier(int code) const { return code == lxALL || code == lxDISTINCT; }
  virtual bool IsNumericMacroNameAllowed() const { return false; }
  virtual bool IsFunctionOrConst(StringView upperName) const;  // names in a select list that are no column

  // Reads on behind the first SELECT, or behind the one that follows a WITH clause; false when there is none.
  bool ToSelect();

  bool IsClauseLexem(int code) const;
  static bool IsSetOperator(int code) {
    return code == lxUNION || code == lxINTERSECT || code == lxMINUS || code == lxEXCEPT;
  }
  // Where code1 stands in a SELECT compared with code2: -1 before, 1 behind, 0 the same clause; -2 when one
  // of them begins no clause.
  int CompareClauses(int code1, int code2) const;

 protected:
  TSQLParser(TParserInput input, const TLexerRules& rules, std::span<const int> clauses);

 private:
  std::span<const int> FClauses;  // the clauses of a SELECT in their order
};

}  // namespace tervak

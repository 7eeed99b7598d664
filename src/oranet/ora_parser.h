// The lexer for Oracle's SQL and PL/SQL, and the one for connect descriptors.
#pragma once

#include "tervak/common/sql_parser.h"

namespace tervak {

enum TOraLexemCode : int {  // DECLARE is lxDECLARE
  lxALTER = 1000,
  lxBODY = 1001,
  lxCONNECT = 1002,
  lxCREATE = 1003,
  lxDEFINE = 1005,
  lxDISCONNECT = 1006,
  lxEDITIONABLE = 1007,
  lxEXEC = 1008,
  lxEXIT = 1009,
  lxEXPLAIN = 1010,
  lxFUNCTION = 1011,
  lxJAVA = 1012,
  lxMERGE = 1013,
  lxNONEDITIONABLE = 1014,
  lxPACKAGE = 1015,
  lxPARTITION = 1016,
  lxPAUSE = 1017,
  lxPROCEDURE = 1018,
  lxPROMPT = 1019,
  lxQUIT = 1020,
  lxREM = 1021,
  lxREMARK = 1022,
  lxREPLACE = 1023,
  lxSTART = 1024,
  lxTRIGGER = 1025,
  lxTYPE = 1026,
  lxUNDEFINE = 1027,
  lxWRAPPED = 1029,
  lxACCEPT = 1030,
  lxGRANT = 1031,
  lxREVOKE = 1032,
  lxSOURCE = 1033,
  lxRESOURCE = 1034,
  lxCLASS = 1035
};

// After the keyword WRAPPED in the head of a unit, the whole obfuscated body comes as one string, up to the
// line that holds nothing but "/", this line and its break included.
class TOraParser : public TSQLParser {
 public:
  static const TSQLParserClass::Record Class;

  explicit TOraParser(TParserInput input);

  void ToBegin() override;
  int GetNext(String& lexem) override;
  bool IsMacroAllowed(int code) const override { return !FInWrapped && TSQLParser::IsMacroAllowed(code); }
  bool IsNumericMacroNameAllowed() const override { return true; }
  bool IsFunctionOrConst(StringView upperName) const override;

 private:
  String ReadWrappedBody();

  bool FInHead = true;  // all since the start of the statement may be the head of a unit
  bool FInWrapped = false;
};

class TTNSParser : public TParser {  // "#" begins a comment
 public:
  explicit TTNSParser(TParserInput input);
};

}  // namespace tervak

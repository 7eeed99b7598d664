// Oracle scripts: PL/SQL units end at a line with "/", and commands of the client are carried out here or
// skipped.
#pragma once

#include "tervak/components/script_processor.h"
#include "tervak/universal/ora_statement_kind.h"

namespace tervak {

class TOraScriptProcessor : public TDAScriptProcessor {
 public:
  static const TDAScriptProcessorClass::Record Class;
  using TDAScriptProcessor::TDAScriptProcessor;
  TSQLParserClass GetParserClass() const override;

  // Whether the first word and the next, "" before it is read, begin a command of other clients, such as SPOOL or
  // SET ECHO. It is not known here, but ends with its line, so that the next statement stays whole.
  static bool IsClientCommand(StringView first, StringView second);

  // From stSkipped on, commands that end with their line.
  enum TOraStatementType {
    stSQL = 100,
    stSkipped = 257,  // PROMPT, REM, EXIT, ...
    stConnect,
    stDisconnect,
    stDefine,
    stExec
  };

 protected:
  void BeforeScan() override;
  int ReadLexem(TSQLParser& parser, String& lexem) override;
  void GetStatementType(int code, int& statementType) override;
  TEnding EndsStatement(int code, String& lexem) override;
  bool IsBlockStatement(int statementType) const override {
    return statementType == stBlock || statementType == stExec;
  }
  bool SlashAfterBlanks() const override { return true; }
  void CheckStatement(String& sql, int statementType, bool& omit) override;

 private:
  int TypeByFirstWord(int code);
  void Connect(const String& sql);
  void Define(const String& sql);

  // Of the statement that is read.
  TOraStatementKind FKind;
  int FStatementType = 0;
  int FWords = 0;  // and symbols so far
  int FFirstCode = 0, FLastCode = 0;
  bool FTakeLine = false;      // the rest of the line is text
  bool FMayHoldQuote = false;  // the rest of the line is text when an apostrophe in it stands alone
  bool FIsClientCommand = false;
};

}  // namespace tervak

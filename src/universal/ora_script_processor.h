// Oracle scripts: PL/SQL units end at a line with "/", and commands of the client are carried out here or
// skipped.
#pragma once

#include "components/script_processor.h"

namespace tervak {

class TOraScriptProcessor : public TDAScriptProcessor {
 public:
  static const TDAScriptProcessorClass::Record Class;
  using TDAScriptProcessor::TDAScriptProcessor;
  TSQLParserClass GetParserClass() const override;

  // What the word behind a first SET makes of the statement. SQL has SET ROLE, SET TRANSACTION and SET
  // CONSTRAINTS; any other sets an option of a client and ends with its line.
  static bool IsClientOption(StringView word);

  // From stSkipped on, commands that end with their line.
  enum TOraStatementType {
    stSQL = 100,
    stSkipped = 257,  // PROMPT, REM, EXIT, ...
    stConnect,
    stDisconnect,
    stDefine,
    stExec,
    stGrant  // ends as other statements do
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
  int FirstWord(int code);
  void Connect(const String& sql);
  void Define(const String& sql);

  int FCodes[3] = {};  // the last three words; the newest last
  int FStatementType = 0;
  bool FTakeLine = false;  // the rest of the line is text
  bool FSetsOption = false;
};

}  // namespace tervak

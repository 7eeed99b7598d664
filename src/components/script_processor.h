// Splits a script into its statements and runs them. A provider derives its own: its lexer, the statements
// that the delimiter does not end, and the commands that never reach the server.
#pragma once

#include "tervak/common/sql_parser.h"
#include "tervak/components/params.h"

namespace tervak {

class TDAScript;
class TDAStatements;

// Where a statement stands: its first and last character, with lines and columns, all from 0. A line break at
// the end of a statement puts EndOffset at -1 of the next line.
struct TStatementPlace {
  int64_t StartPos = 0, EndPos = 0;
  int64_t StartLine = 0, EndLine = 0;
  int64_t StartOffset = 0, EndOffset = 0;
};

// A statement as it stands in the script, without what ends it.
struct TScriptStatement {
  int Type = 0;
  TStatementPlace Place;
  String SQL;
};

class TDAScriptProcessor : public TObject {
 public:
  explicit TDAScriptProcessor(TDAScript& owner) : FOwner(owner) {}

  virtual TSQLParserClass GetParserClass() const = 0;

  void Open(TParserInput script);  // that the next statements come from
  // False when there is none; the script's own text begins anew then.
  bool ReadNext(TScriptStatement& statement);
  // Runs the next statement; False when there is none, or when the script is to stop.
  bool ExecuteNext();
  // Runs one statement, with values for its parameters or null. False: the script is to stop.
  bool ExecuteSQL(String sql, int statementType, bool omit, const TDAParams* params);
  void Parse(TDAStatements& statements);  // all of the script; runs nothing
  void Reset();                           // the next ExecuteNext begins anew

 protected:
  enum : int {
    stEmpty = 0,
    stComment = 2,
    stOther = 3,
    stBlock = 0x8000
  };  // statements; and a provider's own
  enum TEnding { seNone, seBefore, seWith };

  virtual void BeforeScan() {}  // of each statement
  virtual int ReadLexem(TSQLParser& parser, String& lexem) { return parser.GetNext(lexem); }
  virtual void GetStatementType(int code, int& statementType);  // what it is with this lexeme
  // Whether this lexeme ends the statement without a delimiter: it is dropped, or still belongs to it and may
  // be shortened.
  virtual TEnding EndsStatement(int /*code*/, String& /*lexem*/) { return seNone; }
  virtual bool IsBlockStatement(int statementType) const { return statementType == stBlock; }
  virtual bool SlashAfterBlanks() const { return false; }  // "/" may stand behind blanks on its line
  // May rewrite the statement, or run it itself and set `omit`.
  virtual void CheckStatement(String& sql, int statementType, bool& omit);

  TDAScript& FOwner;

 private:
  Own<TSQLParser> CreateParser(TParserInput script) const;
  bool ScanNext(TSQLParser& parser, TScriptStatement& statement);
  bool ScanStatement(TSQLParser& parser, TScriptStatement& statement);
  bool ExecuteParsed();

  Own<TSQLParser> FParser;  // over the script while it runs
  int FNextStatement = 0;   // while parsed statements run
};
using TDAScriptProcessorClass = ClassRef<TDAScriptProcessor, TDAScript&>;

}  // namespace tervak

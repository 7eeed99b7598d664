// Lines as they are typed, until they make a statement.
//
// A block, and a unit of PL/SQL that CREATE makes, holds ";" itself: it ends with "/" behind its last ";", or
// at once when it is whole on its first line. Everything else ends with a line that ends with ";", every other
// CREATE also with one that ends with "/". A line that is only "/" ends whatever is there. In front of a
// statement, lines that begin with REM, PROMPT or SET DEFINE are left out, as in scripts, and
// other commands of clients (SET ECHO ON) are statements of their own.
#pragma once

#include "tervak/universal/ora_statement_kind.h"

namespace tervak {

class TStatementText {
 public:
  enum class TState {
    Open,   // more lines belong to it
    Whole,  // Text() is the statement, without what ended it
    Empty   // there is none, and the line counts for nothing
  };
  TState Add(StringView line);
  void Clear() { *this = {}; }

  // The lines as typed with LF between them; blanks in front of the first word are gone.
  const String& Text() const { return FText; }
  StringView Code() const { return StringView(FText).substr(FCode); }  // from its first word on
  // A line of it may well begin with the words that leave the prompt or ask for help.
  bool IsDefinition() const { return FKind.Kind() > TOraStatementKind::Plain; }

 private:
  bool EndsWith(StringView line) const;
  static bool IsWholeUnit(TOraStatementKind::TKind kind, StringView lower);

  void PassComments();

  String FText;
  size_t FCode = 0;  // in front of it are blanks and comments only
  bool FInComment = false;
  TOraStatementKind FKind;
};

// The statement without the ";" or the line "/" that ends it.
String WithoutEnd(StringView text);

// The text begins with the word, and the word ends there. Both are in lower case.
bool BeginsWithWord(StringView lower, StringView word);

}  // namespace tervak

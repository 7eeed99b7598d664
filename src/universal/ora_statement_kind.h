#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

// What an Oracle statement is, from its first words: whether ";" ends it, or stands inside and a line with "/" is
// its end.
class TOraStatementKind {
 public:
  enum TKind : uint8_t {
    Unknown,     // no word yet
    Plain,       // ends with ";"
    Create,      // the same, and makes an object
    Block,       // from here on they hold ";"; this one is run at once, or is a trigger or Java
    Subprogram,  // a procedure or function
    Package      // or the body of a type
  };

  void Add(StringView word);         // the next one, or a symbol; comments are left out
  void AddWordsOf(StringView text);  // until the kind is decided
  TKind Kind() const { return FKind; }
  bool IsDecided() const { return FDecided; }
  bool HoldsDelimiters() const { return FKind >= Block; }

 private:
  void Decide(TKind kind) {
    FKind = kind;
    FDecided = true;
  }

  TKind FKind = Unknown;
  bool FDecided = false;
  bool FAfterWith = false, FAfterType = false;
};

// The text without the blanks and comments in front of its first word.
StringView CodeOf(StringView text);

}  // namespace tervak

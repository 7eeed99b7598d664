// The symbols and keywords of a lexer with their codes.
#pragma once

#include <initializer_list>
#include <vector>

#include "tervak/runtime/types.h"

namespace tervak {

struct TLexem {
  StringView Text;  // upper case, from a literal
  int Code;         // above 0
};

// Constant once made, so that lexers of all threads can share it. The texts must outlive the list.
class TLexemList {
 public:
  TLexemList(std::initializer_list<TLexem> lexems) : TLexemList(nullptr, lexems) {}
  TLexemList(const TLexemList& base, std::initializer_list<TLexem> more) : TLexemList(&base, more) {}

  const TLexem* Find(StringView text) const;  // folds a-z; null = absent
  size_t MaxLength() const { return FStarts.size() - 2; }

 private:
  TLexemList(const TLexemList* base, std::initializer_list<TLexem> lexems);
  // Never freed: global connections may parse when static objects have ended.
  std::vector<TLexem>& FItems = *new std::vector<TLexem>;  // by length, then by text
  // The first item of each length; one more at the end.
  std::vector<uint32_t>& FStarts = *new std::vector<uint32_t>;
};

}  // namespace tervak

// A statement's text after it was read.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "server/language/syntax.h"

namespace tervak::standin {

struct Parsed {
  enum Kind { Query, Change, Block, Ddl, Control } kind = Control;
  std::string text;
  std::string word;  // first word
  SelectPtr query;
  std::shared_ptr<Dml> change;
  CodePtr block;
  std::vector<std::string> binds;  // one for each value that the client sends or gets
  std::vector<int> returned;       // those that RETURNING fills
  int type = 0;                    // as the end of a call reports it
};
using ParsedPtr = std::shared_ptr<const Parsed>;
ParsedPtr Parse(const std::string& text);

// Where an error of PL/SQL says that it is.
struct Place {
  Place(const std::string& text, int position);
  std::string Text() const;  // line 1, column 7
  int64_t line, column;      // from 1
};

}  // namespace tervak::standin

// The words of a statement.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tervak::standin {

struct Token {
  enum Kind { End, Name, Quoted, Number, String, Bind, Symbol };
  Kind kind = End;
  std::string text;  // names in upper case, strings without their quotes
  int position = 0;  // in bytes
  int end = 0;
};

// Without blanks and comments; the last one is the end.
std::vector<Token> Tokenize(std::string_view text);

}  // namespace tervak::standin

#include "server/language/parser.h"

#include <algorithm>
#include <set>

namespace tervak::standin {

const Token& Parser::Peek(int ahead) const { return FTokens[std::min(FAt + ahead, FTokens.size() - 1)]; }

Token Parser::Take() {
  Token t = Peek();
  if (FAt + 1 < FTokens.size()) ++FAt;
  return t;
}

bool Parser::Is(std::string_view word, int ahead) const {
  size_t blank = word.find(' ');
  const Token& t = Peek(ahead);
  if ((t.kind != Token::Name && t.kind != Token::Symbol) || t.text != word.substr(0, blank)) return false;
  return blank == std::string_view::npos || Is(word.substr(blank + 1), ahead + 1);
}

bool Parser::IsAny(std::initializer_list<std::string_view> words) const {
  return std::any_of(words.begin(), words.end(), [&](auto w) { return Is(w); });
}

bool Parser::Accept(std::string_view word) {
  if (!Is(word)) return false;
  FAt += 1 + std::count(word.begin(), word.end(), ' ');
  return true;
}

void Parser::Expect(std::string_view word, int error) {
  if (!Accept(word)) Fail(error);
}

void Parser::ExpectEnd() {
  if (AtEnd()) return;
  Fail(Is(";") ? 911 : 933);
}

std::string Parser::Identifier(int error) {
  const Token& t = Peek();
  if (t.kind != Token::Quoted && t.kind != Token::Name) Fail(error);
  if (t.text.size() > 128) Fail(972);
  return Take().text;
}

std::vector<std::string> Parser::Names() {
  std::vector<std::string> names;
  do names.push_back(Identifier());
  while (Accept(","));
  Expect(")", 907);
  return names;
}

From Parser::ParseTableName() {
  From f;
  f.position = Peek().position;
  f.name = Identifier();
  if (Accept(".")) f.schema = f.name, f.name = Identifier();
  if (Accept("@")) f.link = Identifier();
  return f;
}

}  // namespace tervak::standin

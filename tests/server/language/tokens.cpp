#include "server/language/tokens.h"

#include <algorithm>
#include <cctype>
#include <cstdint>

#include "server/values/errors.h"
#include "server/values/text.h"

namespace tervak::standin {

namespace {

class Lexer {
 public:
  explicit Lexer(std::string_view text) : FText(text) {}

  std::vector<Token> All() {
    std::vector<Token> tokens;
    do {
      SkipBlanks();
      FToken = Token();
      FToken.position = static_cast<int>(FAt);
      if (FAt < FText.size()) Next();
      FToken.end = static_cast<int>(FAt);
      tokens.push_back(FToken);
    } while (FToken.kind != Token::End);
    return tokens;
  }

 private:
  // Nothing behind the end is a digit, a letter or a symbol.
  char At(size_t i) const { return i < FText.size() ? FText[i] : '\0'; }
  bool IsDigit(size_t i) const { return isdigit(static_cast<uint8_t>(At(i))); }
  bool IsWord(size_t i) const {
    const char c = At(i);
    return isalnum(static_cast<uint8_t>(c)) || c == '_' || c == '$' || c == '#' || c & 0x80;
  }

  void SkipBlanks() {
    for (; FAt < FText.size(); ++FAt) {
      if (FText.compare(FAt, 2, "--") == 0)
        FAt = std::min(FText.find('\n', FAt), FText.size());
      else if (FText.compare(FAt, 2, "/*") == 0)
        FAt = std::min(FText.find("*/", FAt + 2), FText.size() - 1) + 1;
      else if (FText[FAt] && !isspace(static_cast<uint8_t>(FText[FAt])))
        return;
    }
    FAt = FText.size();
  }

  void Next() {
    const char c = FText[FAt];
    const size_t quote = FAt + (c == 'n' || c == 'N');  // N'...' is text of the national character set
    if (toupper(At(quote)) == 'Q' && At(quote + 1) == '\'' && quote + 2 < FText.size())
      AlternativeText(quote);
    else if (At(quote) == '\'')
      PlainText(quote + 1);
    else if (c == '"')
      Quoted(Token::Quoted);
    else if (IsDigit(FAt) || (c == '.' && IsDigit(FAt + 1)))
      Number();
    else if (c == ':' && At(FAt + 1) == '"')
      ++FAt, Quoted(Token::Bind);
    else if (c == ':' && IsWord(FAt + 1))
      ++FAt, Word(Token::Bind);
    else if (IsWord(FAt))
      Word(Token::Name);
    else
      Symbol();
  }

  // Q'[...]'
  void AlternativeText(size_t quote) {
    static constexpr std::string_view kOpen = "[{(<", kClose = "]})>";
    const char open = FText[quote + 2];
    const size_t pair = kOpen.find(open);
    const char end[] = {pair == std::string_view::npos ? open : kClose[pair], '\''};
    const size_t close = FText.find(std::string_view(end, 2), quote + 3);
    if (close == std::string_view::npos) Raise(1756, FToken.position);
    FToken.kind = Token::String;
    FToken.text = FText.substr(quote + 3, close - quote - 3);
    FAt = close + 2;
  }

  void PlainText(size_t start) {
    FToken.kind = Token::String;
    for (FAt = start; At(FAt) != '\'' || At(FAt + 1) == '\''; ++FAt) {
      if (FAt >= FText.size()) Raise(1756, FToken.position);
      if (FText[FAt] == '\'') ++FAt;
      FToken.text += FText[FAt];
    }
    ++FAt;
  }

  void Quoted(Token::Kind kind) {
    const size_t end = FText.find('"', FAt + 1);
    if (end == std::string_view::npos) Raise(1740, FToken.position);
    FToken.kind = kind;
    FToken.text = FText.substr(FAt + 1, end - FAt - 1);
    FAt = end + 1;
  }

  void Word(Token::Kind kind) {
    const size_t start = FAt;
    while (IsWord(FAt)) ++FAt;
    FToken.kind = kind;
    FToken.text = Upper(FText.substr(start, FAt - start));
  }

  void SkipDigits() {
    while (IsDigit(FAt)) ++FAt;
  }

  // With a D or F behind it for BINARY_DOUBLE and BINARY_FLOAT. In "1..5" the points are no part of it.
  void Number() {
    const size_t start = FAt;
    SkipDigits();
    if (At(FAt) == '.' && At(FAt + 1) != '.') ++FAt, SkipDigits();
    const bool sign = At(FAt + 1) == '-' || At(FAt + 1) == '+';
    if (toupper(At(FAt)) == 'E' && IsDigit(FAt + 1 + sign)) FAt += 1 + sign, SkipDigits();
    FToken.kind = Token::Number;
    FToken.text = FText.substr(start, FAt - start);
    const int suffix = toupper(At(FAt));
    if ((suffix == 'D' || suffix == 'F') && !IsWord(FAt + 1)) {
      FToken.text += static_cast<char>(suffix);
      ++FAt;
    }
  }

  void Symbol() {
    FToken.kind = Token::Symbol;
    FToken.text = FText.substr(FAt, 1);
    for (auto two : {":=", "<=", ">=", "<>", "!=", "^=", "||", "=>", "..", "**", "<<", ">>"})
      if (FText.compare(FAt, 2, two) == 0) FToken.text = two;
    FAt += FToken.text.size();
    if (FToken.text == "!=" || FToken.text == "^=") FToken.text = "<>";
  }

  std::string_view FText;
  size_t FAt = 0;
  Token FToken;
};

}  // namespace

std::vector<Token> Tokenize(std::string_view text) { return Lexer(text).All(); }

}  // namespace tervak::standin

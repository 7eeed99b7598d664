#include "tervak/oracle/sql_line_breaks.h"

namespace tervak {

namespace {

// Knows of each character, in order, whether it lies in a literal.
class TLiteralScan {
 public:
  explicit TLiteralScan(StringView sql) : FSql(sql) {}

  bool InLiteral() const { return FState == kLiteral; }

  // Takes the character at `i`, and tells how many it takes at once.
  size_t Next(size_t i) {
    if (FState == kWrapped) return 1;
    const char16_t c = FSql[i], next = i + 1 < FSql.size() ? FSql[i + 1] : u'\0';
    MatchWrapped(i, c, next);
    switch (FState) {
      case kPlain:
        if (c == u'"') FState = kIdentifier;
        if (c == u'-' && next == u'-') FState = kLineComment;
        if (c == u'/' && next == u'*') {
          FState = kBlockComment;
          return 2;
        }
        if (c == u'\'') {
          FState = kLiteral;
          const bool alternative = i > 0 && (FSql[i - 1] == u'q' || FSql[i - 1] == u'Q') && next;
          FClose = alternative ? Closing(next) : u'\0';
          return alternative ? 2 : 1;
        }
        break;
      case kLiteral:
        if (c == u'\'' && (!FClose || FSql[i - 1] == FClose)) FState = kPlain;
        break;
      case kIdentifier:
        if (c == u'"') FState = kPlain;
        break;
      case kLineComment:
        if (c == u'\n') FState = kPlain;
        break;
      case kBlockComment:
        if (c == u'*' && next == u'/') {
          FState = kPlain;
          return 2;
        }
        break;
      case kWrapped:
        break;
    }
    return 1;
  }

 private:
  enum TState { kPlain, kLiteral, kIdentifier, kLineComment, kBlockComment, kWrapped };

  static char16_t Closing(char16_t open) {
    constexpr StringView opening = u"(<[{", closing = u")>]}";
    const size_t i = opening.find(open);
    return i == StringView::npos ? open : closing[i];
  }

  // Behind the word WRAPPED comes obfuscated text, whose quotes mean nothing.
  void MatchWrapped(size_t i, char16_t c, char16_t next) {
    constexpr StringView word = u"WRAPPED";
    const auto separates = [](char16_t ch) { return ch == u'\r' || ch == u'\n' || ch == u' ' || ch == u'/'; };
    const bool eligible = FState == kPlain || FState == kLineComment;
    const bool fits = eligible && (c & ~0x20) == word[FMatched] &&
                      (FMatched > 0 || (i > 0 && FSql[i - 1] != u'\r' && separates(FSql[i - 1])));
    FMatched = fits ? FMatched + 1 : 0;
    if (FMatched < word.size()) return;
    FMatched = 0;
    if (separates(next)) FState = kWrapped;
  }

  StringView FSql;
  TState FState = kPlain;
  char16_t FClose = u'\0';  // of a q'[...]' literal
  size_t FMatched = 0;
};

// Calls visit(position in sql, character) for each character of the normalized text, until it returns false.
template <class Visit>
void Normalize(StringView sql, Visit visit) {
  TLiteralScan scan(sql);
  for (size_t i = 0; i < sql.size();) {
    const bool converts = sql[i] == u'\r' && i + 1 < sql.size() && !scan.InLiteral();
    if (converts && sql[i + 1] == u'\n') {
      if (!visit(i, u'\n')) return;
      scan.Next(i + 1);
      i += 2;
      continue;
    }
    for (size_t end = i + scan.Next(i); i < end; ++i)
      if (!visit(i, converts ? u'\n' : sql[i])) return;
  }
}

}  // namespace

String NormalizeLineBreaks(StringView sql) {
  if (sql.find(u'\r') == StringView::npos) return String(sql);
  String result;
  result.reserve(sql.size());
  Normalize(sql, [&](size_t, char16_t c) {
    result += c;
    return true;
  });
  return result;
}

int OriginalPosition(StringView sql, int normalizedPosition) {
  int position = 0, left = normalizedPosition;
  Normalize(sql, [&](size_t i, char16_t) {
    position = static_cast<int>(i);
    return left-- > 0;
  });
  return position;
}

}  // namespace tervak

#include "tervak/tool/statement_text.h"

#include <algorithm>

#include "tervak/tool/text_util.h"
#include "tervak/universal/ora_script_processor.h"

namespace tervak {
namespace {

bool IsWordChar(char16_t c) {
  return (c >= u'a' && c <= u'z') || (c >= u'0' && c <= u'9') || c == u'_' || c == u'$' || c == u'#' ||
         c > 0x7F;
}

}  // namespace

bool BeginsWithWord(StringView lower, StringView word) {
  return lower.starts_with(word) && (lower.size() == word.size() || !IsWordChar(lower[word.size()]));
}

String WithoutEnd(StringView text) {
  String whole = TrimRight(text);
  if (whole.ends_with(u"\n/")) whole = TrimRight(whole.substr(0, whole.size() - 1));
  TStatementText statement;
  return statement.Add(whole) == TStatementText::TState::Whole ? statement.Text() : whole;
}

// Goes on where the last call ended, however many lines of comments there are.
void TStatementText::PassComments() {
  const auto passTo = [&](StringView end) {
    const size_t found = FText.find(end, FCode);
    FCode = found == String::npos ? FText.size() : found + end.size();
    return found != String::npos;
  };
  while (FCode < FText.size()) {
    const StringView code = Code();
    if (FInComment)
      FInComment = !passTo(u"*/");
    else if (code[0] <= u' ')
      ++FCode;
    else if (code.starts_with(u"--"))
      passTo(u"\n");
    else if (code.starts_with(u"/*"))
      FInComment = true, FCode += 2;
    else
      return;
  }
}

TStatementText::TState TStatementText::Add(StringView line) {
  const String trimmed = Trim(line);
  const bool first = Code().empty();
  const String lower = AnsiLowerCase(trimmed);
  const bool begins = first && !FInComment;
  const std::vector<String> words = begins ? SplitTokens(lower) : std::vector<String>();
  const bool isLine = !words.empty() &&
                      TOraScriptProcessor::IsClientCommand(words[0], words.size() > 1 ? words[1] : String());
  const bool skipped = BeginsWithWord(lower, u"rem") || BeginsWithWord(lower, u"remark") ||
                       BeginsWithWord(lower, u"prompt") || trimmed == u"/" ||
                       (isLine && words[0] == u"set" && words[1] == u"define");
  if (begins && skipped) {
    Clear();
    return TState::Empty;
  }
  const bool begun = std::any_of(FText.begin(), FText.end(), [](char16_t c) { return c > u' '; });
  FText += begun ? String(line) : TrimLeft(line);
  PassComments();
  bool keepsEnd = false;
  if (!FKind.IsDecided()) {
    FKind = {};
    FKind.AddWordsOf(Code());
    keepsEnd = first && FKind.HoldsDelimiters() && IsWholeUnit(FKind.Kind(), Trim(AnsiLowerCase(Code())));
  }
  const bool ended = EndsWith(trimmed);
  if (!keepsEnd && !isLine && !ended) {
    FText += u'\n';
    PassComments();
    return TState::Open;
  }
  FText = TrimRight(FText);
  if (ended && !keepsEnd) FText = TrimRight(FText.substr(0, FText.size() - 1));
  return TState::Whole;
}

bool TStatementText::EndsWith(StringView line) const {
  using K = TOraStatementKind;
  if (FKind.Kind() == K::Unknown) return false;  // there are only comments
  if (line == u"/") return true;
  if (!FKind.HoldsDelimiters() && line.ends_with(u';')) return true;
  if (FKind.Kind() == K::Plain || !line.ends_with(u'/') || line.ends_with(u"*/")) return false;
  // A unit's line may end in the middle of a division.
  return FKind.Kind() == K::Create || TrimRight(line.substr(0, line.size() - 1)).ends_with(u';');
}

// Whether a unit is whole on one line: it closes with END; or END name;, and that END is its own, not one of
// a loop, a condition or a subprogram declared in it.
bool TStatementText::IsWholeUnit(TOraStatementKind::TKind kind, StringView lower) {
  if (!lower.ends_with(u';')) return false;
  int open = kind == TOraStatementKind::Package, bodies = 0, subprograms = 0;
  bool ended = false;  // the text stands behind a closing END and perhaps its name
  for (size_t i = 0; i < lower.size();) {
    if (lower[i] == u'\'') {
      i = std::min(lower.find(u'\'', i + 1), lower.size() - 1) + 1;
      continue;
    }
    const size_t start = i;
    while (i < lower.size() && IsWordChar(lower[i])) ++i;
    if (i == start) {
      ++i;
      continue;
    }
    const StringView word = lower.substr(start, i - start);
    if (word == u"procedure" || word == u"function") ++subprograms;
    if (word == u"begin") ++open, ++bodies;
    if (word == u"case") ++open;
    if (word != u"end") continue;
    String next = TrimLeft(lower.substr(i));
    const bool ofCase = BeginsWithWord(next, u"case");
    if (ofCase || BeginsWithWord(next, u"if") || BeginsWithWord(next, u"loop")) {
      i = lower.size() - next.size() + next.find_first_of(u" ;");
      open -= ofCase;
      ended = false;
      continue;
    }
    --open;
    while (!next.empty() && IsWordChar(next[0])) next.erase(0, 1);
    ended = Trim(next) == u";";
  }
  const bool hasOwnBody =
      kind == TOraStatementKind::Package || bodies > subprograms - (kind == TOraStatementKind::Subprogram);
  return ended && open == 0 && hasOwnBody;
}

}  // namespace tervak

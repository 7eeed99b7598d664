#include "tervak/universal/ora_statement_kind.h"

#include <algorithm>

#include "tervak/runtime/text.h"

namespace tervak {

static bool IsAmong(StringView word, std::initializer_list<StringView> words) {
  return std::any_of(words.begin(), words.end(), [&](StringView each) { return SameText(each, word); });
}

void TOraStatementKind::Add(StringView word) {
  if (FDecided) return;
  if (FKind == Unknown) {
    FAfterWith = SameText(word, u"with");
    if (FAfterWith)
      FKind = Plain;
    else if (SameText(word, u"create"))
      FKind = Create;
    else if (IsAmong(word, {u"begin", u"declare"}) || word.starts_with(u'<'))  // a block may have a label
      Decide(Block);
    else
      Decide(SameText(word, u"replace") ? Create : Plain);
  } else if (FAfterWith) {
    Decide(IsAmong(word, {u"function", u"procedure"}) ? Block : Plain);
  } else if (FAfterType) {
    Decide(SameText(word, u"body") ? Package : Create);
  } else if (IsAmong(word, {u"trigger", u"java"})) {
    Decide(Block);
  } else if (IsAmong(word, {u"procedure", u"function"})) {
    Decide(Subprogram);
  } else if (SameText(word, u"package")) {
    Decide(Package);
  } else if (SameText(word, u"type")) {
    FAfterType = true;
  } else if (!IsAmong(word, {u"or", u"replace", u"editionable", u"noneditionable", u"and", u"resolve",
                             u"compile", u"noforce", u"force", u"if", u"not", u"exists"})) {
    Decide(Create);
  }
}

void TOraStatementKind::AddWordsOf(StringView text) {
  const auto isOfWord = [](char16_t c) {
    return ((c | 0x20) >= u'a' && (c | 0x20) <= u'z') || (c >= u'0' && c <= u'9') || c == u'_' || c == u'$' ||
           c == u'#' || c > 0x7F;
  };
  while (!FDecided && !(text = CodeOf(text)).empty()) {
    size_t length = 0;
    while (length < text.size() && isOfWord(text[length])) ++length;
    length = std::max<size_t>(length, 1);
    Add(text.substr(0, length));
    text.remove_prefix(length);
  }
}

StringView CodeOf(StringView text) {
  while (true) {
    while (!text.empty() && text[0] <= u' ') text.remove_prefix(1);
    const bool line = text.starts_with(u"--");
    if (!line && !text.starts_with(u"/*")) return text;
    const size_t end = line ? text.find(u'\n') : text.find(u"*/", 2);
    if (end == StringView::npos) return {};
    text.remove_prefix(end + (line ? 1 : 2));
  }
}

}  // namespace tervak

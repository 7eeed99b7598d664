#include "tervak/common/lexem_list.h"

#include <algorithm>

namespace tervak {

namespace {

char16_t Upper(char16_t c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }

}  // namespace

TLexemList::TLexemList(const TLexemList* base, std::initializer_list<TLexem> lexems) {
  FItems = lexems;
  if (base) FItems.insert(FItems.end(), base->FItems.begin(), base->FItems.end());
  std::sort(FItems.begin(), FItems.end(), [](const TLexem& a, const TLexem& b) {
    return a.Text.size() != b.Text.size() ? a.Text.size() < b.Text.size() : a.Text < b.Text;
  });
  const size_t longest = FItems.empty() ? 0 : FItems.back().Text.size();
  FStarts.resize(longest + 2, 0);
  for (const TLexem& item : FItems) ++FStarts[item.Text.size() + 1];
  for (size_t i = 1; i < FStarts.size(); ++i) FStarts[i] += FStarts[i - 1];
}

const TLexem* TLexemList::Find(StringView text) const {
  if (text.size() > MaxLength()) return nullptr;
  const auto first = FItems.begin() + FStarts[text.size()], last = FItems.begin() + FStarts[text.size() + 1];
  const auto found = std::lower_bound(first, last, text, [](const TLexem& item, StringView key) {
    for (size_t i = 0; i < key.size(); ++i) {
      const char16_t c = Upper(key[i]);
      if (item.Text[i] != c) return item.Text[i] < c;
    }
    return false;
  });
  if (found == last) return nullptr;
  return std::equal(text.begin(), text.end(), found->Text.begin(),
                    [](char16_t a, char16_t b) { return Upper(a) == b; })
             ? &*found
             : nullptr;
}

}  // namespace tervak

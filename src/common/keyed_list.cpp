#include "tervak/common/keyed_list.h"

namespace tervak {

const TStrValueStringList::Item& TStrValueStringList::At(size_t index) const {
  if (index >= FItems.size()) throw EListError(Format(u"List index out of bounds (%d)", index));
  return FItems[index];
}

int TStrValueStringList::IndexOf(StringView key) const {
  for (size_t i = 0; i < FItems.size(); ++i)
    if (SameText(FItems[i].Key, key)) return static_cast<int>(i);
  return -1;
}

void TStrValueStringList::SetName(StringView key, String value) {
  const int index = IndexOf(key);
  if (index < 0)
    Add(String(key), std::move(value));
  else
    FItems[static_cast<size_t>(index)].Value = std::move(value);
}

size_t TStrValueStringList::Add(String key, String value) {
  FItems.push_back({std::move(key), std::move(value)});
  return FItems.size() - 1;
}

}  // namespace tervak

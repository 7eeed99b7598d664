// Things that are found by a name.
#pragma once

#include <unordered_map>
#include <vector>

#include "tervak/runtime/text.h"

namespace tervak {

// Names in any case, which are not copied.
struct TNameHash {
  size_t operator()(StringView name) const { return HashText(name); }
};
struct TNameEqual {
  bool operator()(StringView a, StringView b) const { return AnsiSameText(a, b); }
};
template <class T>
using TNameMap = std::unordered_map<StringView, T, TNameHash, TNameEqual>;

// Texts under keys, in the order they were added. Keys compare without regard to ASCII case; a search
// finds the first match.
class TStrValueStringList {
 public:
  size_t Count() const { return FItems.size(); }
  const String& GetValue(size_t index) const { return At(index).Value; }
  int IndexOf(StringView key) const;           // -1 = absent
  void SetName(StringView key, String value);  // keeps the spelling of a key that is there
  size_t Add(String key, String value);        // allows duplicates
  void Clear() { FItems.clear(); }

 private:
  struct Item {
    String Key, Value;
  };
  const Item& At(size_t index) const;
  std::vector<Item> FItems;
};

}  // namespace tervak

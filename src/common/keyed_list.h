// Texts under keys, in the order they were added. Keys compare without regard to ASCII case; a search
// finds the first match.
#pragma once

#include <vector>

#include "tervak/runtime/text.h"

namespace tervak {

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

// The value names of an enumeration by ordinal, for what is written as text.
#pragma once

#include <span>

#include "tervak/runtime/text.h"

namespace tervak {

struct TEnumType {
  std::span<const StringView> Names;

  int Find(StringView name) const {  // the ordinal, ignoring case; -1 = absent
    for (size_t i = 0; i < Names.size(); ++i)
      if (SameText(Names[i], name)) return static_cast<int>(i);
    return -1;
  }
};

}  // namespace tervak

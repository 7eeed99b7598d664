#pragma once

#include "tervak/common/memory.h"

namespace tervak {

// The length of a column's text without the blanks and NULs that fill it up. One of them stays of a text of
// nothing else where an empty text is a null: the value would be lost, and as a key it would find no record.
// The text may lie at any address.
template <class Char>
size_t UnpaddedLength(const void* text, size_t length, bool emptyIsNull) {
  for (size_t end = length; end > 0; --end) {
    const auto last = Marshal::Read<Char>(text, static_cast<ptrdiff_t>((end - 1) * sizeof(Char)));
    if (last != ' ' && last != 0) return end;
  }
  return emptyIsNull && length > 0 ? 1 : 0;
}

}  // namespace tervak

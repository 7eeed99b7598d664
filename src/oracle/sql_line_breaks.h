// Line breaks in statements. The server takes a CR in SQL for a wrong character, so every break goes to it as
// LF, but for those inside literals, which are data.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

String NormalizeLineBreaks(StringView sql);

// Where a character of the normalized text stands in `sql`; both from 0. Behind the end is the last one.
int OriginalPosition(StringView sql, int normalizedPosition);

}  // namespace tervak

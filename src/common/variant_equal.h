#pragma once

#include "tervak/runtime/variant.h"

namespace tervak {

// Whether two field or parameter values are the same: texts compare exactly, Null equals only Null, an
// empty text only an empty text, bytes only the same bytes; everything else by value across kinds.
bool VarEqual(const Variant& a, const Variant& b);

}  // namespace tervak

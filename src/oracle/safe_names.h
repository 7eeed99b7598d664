#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

// A name for SQL text that cannot be anything but a name: a plain identifier and a quoted one stay as they
// are, everything else is quoted.
String SafeIdentifier(const String& name);

// A word that names something only in quotes. In upper case, as the dictionary has names.
bool IsReservedWord(StringView name);

}  // namespace tervak

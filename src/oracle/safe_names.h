#pragma once

#include "runtime/types.h"

namespace tervak {

// A name for SQL text that cannot be anything but a name: a plain identifier and a quoted one stay as they
// are, everything else is quoted.
String SafeIdentifier(const String& name);

}  // namespace tervak

// The program from its arguments to its end.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

// Runs what the arguments ask for, then, unless they ask to quit, the prompt. The exit code is 0 whatever the
// commands reported; batch jobs rely on it.
int RunTervak(std::vector<String> arguments);

}  // namespace tervak

#pragma once

#include "provider/errors.h"

namespace tervak {

// Every error that a database reports, whatever the provider and the operation. What is raised is of the provider's own
// class.
using EUniError = EDAError;

}  // namespace tervak

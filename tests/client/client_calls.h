#pragma once

#include "oranet/oci_api.h"

namespace tervak {

// The network client's calls, and stand-ins for those that it lacks.
const TOCI8API& ClientCalls();

}  // namespace tervak

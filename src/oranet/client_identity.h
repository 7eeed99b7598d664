#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

// Who this program is, for the server's and the listener's records. Worked out once, for any thread.
struct TClientIdentity {
  AnsiString Program, Host, User;
};
const TClientIdentity& ClientIdentity();

}  // namespace tervak

#include "tervak/oranet/client_identity.h"

#include <errno.h>
#include <pwd.h>
#include <unistd.h>

namespace tervak {

static TClientIdentity FindIdentity() {
  char host[256] = "", memory[4096];
  gethostname(host, sizeof host - 1);
  passwd entry{};
  passwd* user = nullptr;  // none: a user without an entry, as containers have them
  getpwuid_r(getuid(), &entry, memory, sizeof memory, &user);
  return {program_invocation_short_name, host, user ? user->pw_name : "unknown"};
}

const TClientIdentity& ClientIdentity() {
  static const auto& identity = *new TClientIdentity(FindIdentity());
  return identity;
}

}  // namespace tervak

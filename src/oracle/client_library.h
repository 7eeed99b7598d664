// An Oracle client library: found, loaded, and made a table of calls.
//
// No header of such a library is used: the signatures in oranet/oci_entries.inc follow the published interface.
#pragma once

#include "tervak/oranet/oci_api.h"
#include "tervak/runtime/types.h"

namespace tervak {

// Stays loaded until the process ends, as it may have threads of its own.
class TClientLibrary {
 public:
  // `home`: the full path of the client's folder; empty for $ORACLE_HOME or, without that, wherever the system's
  // loader looks. The current folder is never searched. Raises a message that says where was searched.
  explicit TClientLibrary(const String& home);

  const TOCI8API& API() const { return FAPI; }
  const String& Version() const { return FVersion; }  // 19.3.0.0.0

 private:
  void Load(const String& home);
  void ReadVersion();

  void* FLibrary = nullptr;
  TOCI8API FAPI;
  String FVersion;
};

}  // namespace tervak

// Where a server is: from the short form, or from a descriptor
//   (DESCRIPTION=(ADDRESS_LIST=(ADDRESS=(PROTOCOL=TCP)(HOST=h)(PORT=1521))...)(CONNECT_DATA=(SERVICE_NAME=s)))
#pragma once

#include "tervak/oranet/server_info.h"

namespace tervak {

struct TServerTarget {
  String Protocol, Host;
  int Port;
  AnsiString ConnectData;  // what the listener there is told; empty after a redirection that gives none
};

class TNetServerAddress : public TDirectServerInfo {
 public:
  // Every address in the order in which they are to be tried; never empty. Raises Exception for a text that
  // cannot be read.
  static std::vector<TServerTarget> Targets(const String& server);
};

}  // namespace tervak

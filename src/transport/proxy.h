#pragma once

#include "tervak/transport/vio.h"

namespace tervak {

// Asks the proxy at the other end of `stream` to carry it on to host and port. Raises SocketException when it
// refuses. `ipVersion` matters when the name is looked up here.
void ConnectThroughProxy(TCRVio& stream, const TProxyOptions& proxy, const String& host, int port,
                         TIPVersion ipVersion);

}  // namespace tervak

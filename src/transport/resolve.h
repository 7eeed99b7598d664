#pragma once

#include <sys/socket.h>

#include <vector>

#include "tervak/transport/transport_options.h"

namespace tervak {

struct TSocketAddress {
  sockaddr_storage Address;
  socklen_t Length;
  int Family() const { return Address.ss_family; }
};

// All addresses of a name, or of an address in figures (IPv6 may stand in brackets). Never empty: raises
// SocketException.
std::vector<TSocketAddress> ResolveHost(const String& host, int port, TIPVersion ipVersion);

}  // namespace tervak

#include "tervak/transport/resolve.h"

#include <netdb.h>

#include <cstring>

#include "tervak/runtime/text.h"
#include "tervak/transport/socket_exception.h"

namespace tervak {

std::vector<TSocketAddress> ResolveHost(const String& host, int port, TIPVersion ipVersion) {
  AnsiString name = ToUtf8(host);
  if (name.size() > 2 && name.front() == '[' && name.back() == ']') name = name.substr(1, name.size() - 2);
  if (name.empty()) throw SocketException(u"No host is given");
  if (port < 1 || port > 65535) throw SocketException(Format(u"Invalid port: %d", port));

  addrinfo wanted{}, *found = nullptr;
  const bool isIPv6 = name.find(':') != AnsiString::npos;  // an address, no name: it says itself what it is
  wanted.ai_family = isIPv6                            ? AF_INET6
                     : ipVersion == TIPVersion::ivIPv4 ? AF_INET
                     : ipVersion == TIPVersion::ivIPv6 ? AF_INET6
                                                       : AF_UNSPEC;
  wanted.ai_socktype = SOCK_STREAM;
  const int status = getaddrinfo(name.c_str(), std::to_string(port).c_str(), &wanted, &found);
  if (status != 0) throw SocketException(Format(u"Host %s cannot be found: %s", host, gai_strerror(status)));
  std::vector<TSocketAddress> addresses;
  for (addrinfo* info = found; info; info = info->ai_next) {
    TSocketAddress& address = addresses.emplace_back();
    std::memcpy(&address.Address, info->ai_addr, info->ai_addrlen);
    address.Length = info->ai_addrlen;
  }
  freeaddrinfo(found);
  return addresses;
}

}  // namespace tervak

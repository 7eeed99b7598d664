#include "tervak/transport/proxy.h"

#include <netinet/in.h>
#include <openssl/evp.h>

#include <algorithm>
#include <cstring>

#include "tervak/runtime/text.h"
#include "tervak/transport/resolve.h"

namespace tervak {
namespace {

constexpr size_t kLongestAnswer = 16384;

[[noreturn]] void Refused(const String& why) { throw SocketException(u"Proxy: " + why); }

void Send(TCRVio& stream, const AnsiString& request) {
  if (stream.Write(reinterpret_cast<const uint8_t*>(request.data()), 0, request.size()) != request.size())
    Refused(stream.LastError());
}

Bytes Receive(TCRVio& stream, size_t count) {
  Bytes answer(count);
  for (size_t have = 0; have < count;) {
    const size_t got = stream.Read(answer.data() + have, count - have);
    if (got == 0) Refused(u"the connection was closed");
    have += got;
  }
  return answer;
}

void AppendPort(AnsiString& request, int port) {
  request += static_cast<char>(port >> 8);
  request += static_cast<char>(port);
}

AnsiString ShortText(const String& text, const char16_t* what) {
  AnsiString bytes = ToUtf8(text);
  if (bytes.size() > 255) Refused(String(what) + u" is too long");
  return bytes;
}

void Socks4(TCRVio& stream, const TProxyOptions& proxy, const String& host, int port) {
  AnsiString request = "\x04\x01";
  AppendPort(request, port);
  if (proxy.ResolveDNS) {
    request.append("\0\0\0\1", 4);  // no address: the name follows the user
  } else {
    const auto address = ResolveHost(host, port, TIPVersion::ivIPv4).front();
    const auto& ip = reinterpret_cast<const sockaddr_in&>(address.Address).sin_addr;
    request.append(reinterpret_cast<const char*>(&ip), 4);
  }
  request += ShortText(proxy.Username, u"the user name") + '\0';
  if (proxy.ResolveDNS) request += ShortText(host, u"the host name") + '\0';
  Send(stream, request);
  const Bytes answer = Receive(stream, 8);
  if (answer[0] != 0 || answer[1] != 90) Refused(Format(u"the request was refused (%d)", int{answer[1]}));
}

void Socks5(TCRVio& stream, const TProxyOptions& proxy, const String& host, int port, TIPVersion ipVersion) {
  const bool known = !proxy.Username.empty();
  Send(stream, known ? AnsiString("\x05\x02\x00\x02", 4) : AnsiString("\x05\x01\x00", 3));
  const Bytes method = Receive(stream, 2);
  if (method[0] != 5) Refused(u"it does not speak SOCKS 5");
  if (method[1] == 2 && known) {
    const AnsiString user = ShortText(proxy.Username, u"the user name");
    const AnsiString password = ShortText(proxy.Password, u"the password");
    Send(stream, AnsiString("\x01") + static_cast<char>(user.size()) + user +
                     static_cast<char>(password.size()) + password);
    if (Receive(stream, 2)[1] != 0) Refused(u"user name or password is wrong");
  } else if (method[1] != 0) {
    Refused(u"it asks for another way to log on");
  }

  AnsiString request("\x05\x01\x00", 3);
  if (proxy.ResolveDNS) {
    const AnsiString name = ShortText(host, u"the host name");
    request += '\x03';
    request += static_cast<char>(name.size());
    request += name;
  } else {
    const auto address = ResolveHost(host, port, ipVersion).front();
    if (address.Family() == AF_INET) {
      const auto& ip = reinterpret_cast<const sockaddr_in&>(address.Address).sin_addr;
      request += '\x01';
      request.append(reinterpret_cast<const char*>(&ip), 4);
    } else {
      const auto& ip = reinterpret_cast<const sockaddr_in6&>(address.Address).sin6_addr;
      request += '\x04';
      request.append(reinterpret_cast<const char*>(&ip), 16);
    }
  }
  AppendPort(request, port);
  Send(stream, request);

  static constexpr const char* kReasons[] = {"",
                                             "general failure",
                                             "connection not allowed",
                                             "network unreachable",
                                             "host unreachable",
                                             "connection refused",
                                             "time expired",
                                             "command not supported",
                                             "address type not supported"};
  const Bytes answer = Receive(stream, 4);
  if (answer[1] != 0)
    Refused(answer[1] < std::size(kReasons) ? FromUtf8(kReasons[answer[1]])
                                            : Format(u"the request was refused (%d)", int{answer[1]}));
  const size_t length = answer[3] == 1 ? 4 : answer[3] == 4 ? 16 : answer[3] == 3 ? Receive(stream, 1)[0] : 0;
  Receive(stream, length + 2);  // the address it connects from
}

void HttpConnect(TCRVio& stream, const TProxyOptions& proxy, const String& host, int port) {
  AnsiString name = ToUtf8(host);
  if (std::any_of(name.begin(), name.end(), [](uint8_t c) { return c <= ' ' || c == 127; }))
    Refused(u"the host name holds a blank or a control character");
  if (name.find(':') != AnsiString::npos && name.front() != '[') name = "[" + name + "]";
  const AnsiString target = name + ":" + std::to_string(port);
  AnsiString request = "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\n";
  if (!proxy.Username.empty()) {
    const AnsiString secret = ToUtf8(proxy.Username) + ":" + ToUtf8(proxy.Password);
    AnsiString coded((secret.size() + 2) / 3 * 4 + 1, '\0');
    coded.resize(EVP_EncodeBlock(reinterpret_cast<uint8_t*>(coded.data()),
                                 reinterpret_cast<const uint8_t*>(secret.data()),
                                 static_cast<int>(secret.size())));
    request += "Proxy-Authorization: Basic " + coded + "\r\n";
  }
  Send(stream, request + "\r\n");

  // Byte by byte: what follows the head belongs to the server.
  AnsiString answer;
  while (!answer.ends_with("\r\n\r\n")) {
    if (answer.size() == kLongestAnswer) Refused(u"its answer does not end");
    answer += static_cast<char>(Receive(stream, 1)[0]);
  }
  const AnsiString status = answer.substr(0, answer.find('\r'));
  const size_t code = status.find(' ');
  if (!status.starts_with("HTTP/1.") || code == AnsiString::npos || status.compare(code + 1, 1, "2") != 0)
    Refused(FromUtf8(status));
}

}  // namespace

void ConnectThroughProxy(TCRVio& stream, const TProxyOptions& proxy, const String& host, int port,
                         TIPVersion ipVersion) {
  switch (proxy.SocksVersion) {
    case TCRSocksVersion::svSocks4:
      return Socks4(stream, proxy, host, port);
    case TCRSocksVersion::svSocks5:
      return Socks5(stream, proxy, host, port, ipVersion);
    case TCRSocksVersion::svHttpConnect:
      return HttpConnect(stream, proxy, host, port);
  }
}

}  // namespace tervak

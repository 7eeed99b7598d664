// What a connection may say about the way to its server. Copied by value; the connection keeps one of each.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

enum class TIPVersion : uint8_t { ivIPv4, ivIPv6, ivIPBoth };
enum class TCRSocksVersion : uint8_t { svSocks4, svSocks5, svHttpConnect };

struct TSSLOptions {
  bool Enabled = false;
  String CA, Cert, Key, Cipher, ServerCertDN;
  bool IgnoreServerCertificateValidity = false;
  bool IgnoreServerCertificateConstraints = false;
  bool IgnoreServerCertificateInsecurity = false;
  bool TrustServerCertificate = false;

  void Assign(const TSSLOptions& source) { *this = source; }
  bool Equals(const TSSLOptions* other) const { return other && *this == *other; }
  bool operator==(const TSSLOptions&) const = default;
};

struct TProxyOptions {
  String Hostname;  // empty: no proxy
  int Port = 0;
  String Username, Password;
  TCRSocksVersion SocksVersion = TCRSocksVersion::svSocks5;
  bool ResolveDNS = false;  // the proxy looks the server's name up

  void Assign(const TProxyOptions& source) { *this = source; }
  // Who looks up names does not make two connections different.
  bool Equals(const TProxyOptions* other) const {
    return other && Hostname == other->Hostname && Port == other->Port && Username == other->Username &&
           Password == other->Password && SocksVersion == other->SocksVersion;
  }
};

struct THttpOptions {
  bool Enabled = false;
  String Url, Username, Password;
  bool TrustServerCertificate = false;
  TProxyOptions* ProxyOptions = nullptr;  // the connection's own; not copied

  void Assign(const THttpOptions& source) {
    TProxyOptions* own = ProxyOptions;
    *this = source;
    ProxyOptions = own;
  }
  bool Equals(const THttpOptions* other) const {
    return other && Url == other->Url && Username == other->Username && Password == other->Password &&
           TrustServerCertificate == other->TrustServerCertificate;
  }
};

}  // namespace tervak

#include "universal/ora_connection_string.h"

#include "oracle/ora_properties.h"
#include "universal/ora_options.h"

namespace tervak {

namespace {

enum { cpHost = -101, cpPort = -102, cpSID = -103, cpServiceName = -104 };

}  // namespace

const TConnectionStringBuilderClass::Record TOraConnectionStringBuilder::Class{
    "TOraConnectionStringBuilder", nullptr,
    &MakerOf<TOraConnectionStringBuilder, TConnectionStringBuilder, TGetConnectionParam,
             TSetConnectionParam>};

void TOraConnectionStringBuilder::InitParams() {
  TCRConnectionStringBuilder::InitParams();
  using P = TConnectionStringParam;
  const auto text = [this](int level, String name, std::vector<String> synonyms, int code,
                           const char16_t* byDefault = u"") {
    AddParam({level, std::move(name), std::move(synonyms), code, P::Text, String(byDefault), {}});
  };
  const auto flag = [this](int level, String name, std::vector<String> synonyms, int code) {
    AddParam({level, std::move(name), std::move(synonyms), code, P::Boolean, false, {}});
  };
  const auto number = [this](String name, std::vector<String> synonyms, int code) {
    AddParam({2, std::move(name), std::move(synonyms), code, P::Integer, 0, {}});
  };
  const auto enumeration = [this](String name, std::vector<String> synonyms, int code,
                                  std::span<const StringView> names, String prefix) {
    AddParam({2, std::move(name), std::move(synonyms), code, P::Enumeration, 0, names, std::move(prefix)});
  };

  flag(4, u"Direct", {}, prDirect);
  text(3, u"Data Source", {u"Server"}, prServer);
  text(2, u"Home Name", {u"HomeName", u"Home"}, prHomeName);
  text(2, u"Host", {}, cpHost);
  text(2, u"Port", {}, cpPort, u"1521");
  enumeration(u"IP Version", {u"IPVersion"}, prIPVersion, IPVersionNames, u"iv");
  text(2, u"Service Name", {u"ServiceName"}, cpServiceName);
  text(2, u"SID", {}, cpSID);
  text(2, u"User ID", {u"User", u"UID", u"User Name", u"UserName"}, prUsername);
  text(2, u"Password", {u"PWD"}, prPassword);
  enumeration(u"Connect Mode", {u"ConnectMode"}, prConnectMode, ConnectModeNames, u"cm");
  text(2, u"Schema", {}, prSchema);
  text(2, u"Character Set", {u"CharacterSet", u"Charset"}, prCharset);
  number(u"Connection Timeout", {u"ConnectionTimeout", u"Connect Timeout", u"ConnectTimeout"},
         prConnectionTimeout);
  flag(2, u"Use Unicode", {u"UseUnicode"}, prUseUnicode);
  flag(2, u"Unicode Environment", {u"UnicodeEnvironment"}, prUnicodeEnvironment);
  text(2, u"SSL CA Cert", {u"SSL CACert"}, prSSLCA);
  text(2, u"SSL Cert", {}, prSSLCert);
  text(2, u"SSL Key", {}, prSSLKey);
  text(2, u"SSL Cipher List", {u"SSL Cipher", u"SSL Chipher List", u"SSL CipherList", u"SSL ChipherList"},
       prSSLCipher);
  text(2, u"SSL ServerCertDN", {u"SSL Server CertDN", u"SSL Server Cert DN", u"SSLServerCertDN"},
       prSSLServerCertDN);
  text(2, u"Http Url", {}, prHttpUrl);
  text(2, u"Http User Name", {u"Http Username"}, prHttpUsername);
  text(2, u"Http Password", {}, prHttpPassword);
  flag(2, u"Http Trust Server Certificate", {u"HttpTrustServerCertificate"}, prHttpTrustServerCertificate);
  text(2, u"Proxy Host Name", {u"Proxy Hostname"}, prProxyHostname);
  number(u"Proxy Port", {}, prProxyPort);
  text(2, u"Proxy User Name", {u"Proxy Username"}, prProxyUsername);
  text(2, u"Proxy Password", {}, prProxyPassword);
}

bool TOraConnectionStringBuilder::IsDirect() const { return FGetParam(prDirect).ToBoolean(); }

TDirectServerInfo TOraConnectionStringBuilder::GetServerInfo() const {
  TDirectServerInfo info;
  info.SetServerInfo(FGetParam(prServer).ToString());
  return info;
}

// Null: there is nothing to write.
Variant TOraConnectionStringBuilder::GetParamValue(const TConnectionStringParam& param) {
  const bool isPart = param.Code >= cpServiceName && param.Code <= cpHost;
  if (isPart || param.Code == prServer || param.Code == prIPVersion)
    if (IsDirect() == (param.Code == prServer)) return Variant::Null();
  switch (param.Code) {
    case cpHost:
      return GetServerInfo().Host();
    case cpPort: {
      const String port = GetServerInfo().Port();
      return port.empty() ? Variant::Null() : Variant(port);
    }
    case cpSID:
      return GetServerInfo().SID();
    case cpServiceName:
      return GetServerInfo().ServiceName();
  }
  return TCRConnectionStringBuilder::GetParamValue(param);
}

void TOraConnectionStringBuilder::SetParamValue(const TConnectionStringParam& param, const Variant& value) {
  const bool isPart = param.Code >= cpServiceName && param.Code <= cpHost;
  if (!isPart) return TCRConnectionStringBuilder::SetParamValue(param, value);
  if (!IsDirect()) return;
  TDirectServerInfo info = GetServerInfo();
  const String text = value.ToString();
  switch (param.Code) {
    case cpHost:
      info.SetHost(text);
      break;
    case cpPort:
      info.SetPort(text);
      break;
    case cpSID:
      info.SetSID(text);
      break;
    case cpServiceName:
      info.SetServiceName(text);
      break;
  }
  FSetParam(prServer, info.GetServerInfo());
}

}  // namespace tervak

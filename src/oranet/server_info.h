// The short server string: [protocol://]host[:port][:sid | /service | :SID=sid | :SN=service].
#pragma once

#include "tervak/runtime/exceptions.h"

namespace tervak {

class TDirectServerInfo {
 public:
  virtual ~TDirectServerInfo() = default;
  virtual void Clear();  // everything but the protocol and FullInfo

  void SetServerInfo(StringView value);  // raises "Invalid SID or Service Name"
  String GetServerInfo() const;          // from the parts as set; raises when SID and service name both are

  // With FullInfo, parts that are missing read TCP, localhost, 1521 and, without a service name, SID orcl.
  bool FullInfo() const { return FFullInfo; }
  void SetFullInfo(bool value) { FFullInfo = value; }
  String Protocol() const { return OrDefault(FProtocol, u"TCP"); }
  String Host() const { return OrDefault(FHost, u"localhost"); }
  String Port() const { return OrDefault(FPort, u"1521"); }
  String SID() const { return FServiceName.empty() ? OrDefault(FSID, u"orcl") : FSID; }
  const String& ServiceName() const { return FServiceName; }
  void SetProtocol(String value) { FProtocol = std::move(value); }
  void SetHost(String value) { FHost = std::move(value); }
  void SetPort(String value) { FPort = std::move(value); }
  void SetSID(String value) { FSID = std::move(value); }
  void SetServiceName(String value) { FServiceName = std::move(value); }

 private:
  String OrDefault(const String& value, const char16_t* fallback) const {
    return value.empty() && FFullInfo ? String(fallback) : value;
  }

  bool FFullInfo = false;
  String FProtocol, FHost, FPort, FSID, FServiceName;
};

}  // namespace tervak

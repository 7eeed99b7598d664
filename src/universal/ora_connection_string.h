// The keys of connection strings for Oracle. In direct mode the server is written as its parts (Host, Port,
// SID, Service Name), otherwise as one text (Data Source).
#pragma once

#include "tervak/components/connection_string.h"
#include "tervak/oranet/server_info.h"

namespace tervak {

class TOraConnectionStringBuilder : public TCRConnectionStringBuilder {
 public:
  static const TConnectionStringBuilderClass::Record Class;
  using TCRConnectionStringBuilder::TCRConnectionStringBuilder;

 protected:
  void InitParams() override;
  Variant GetParamValue(const TConnectionStringParam& param) override;
  void SetParamValue(const TConnectionStringParam& param, const Variant& value) override;

 private:
  bool IsDirect() const;
  const TDirectServerInfo& GetServerInfo();

  // The parts that the server text was made of. Read back one by one while keys are applied, a host with
  // colons would lose some of them to the port.
  TDirectServerInfo FServerInfo;
};

}  // namespace tervak

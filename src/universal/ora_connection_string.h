// The keys of connection strings for Oracle. In direct mode the server is written as its parts (Host, Port,
// SID, Service Name), otherwise as one text (Data Source).
#pragma once

#include "components/connection_string.h"
#include "oranet/server_info.h"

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
  TDirectServerInfo GetServerInfo() const;
};

}  // namespace tervak

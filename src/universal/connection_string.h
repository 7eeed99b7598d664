// Connection strings of universal connections: "Provider Name" first, then the provider's own keys.
#pragma once

#include "tervak/components/connection_string.h"

namespace tervak {

constexpr int cpProviderName = -1001;

class TUniConnectionStringBuilder : public TConnectionStringBuilder {
 public:
  using TConnectionStringBuilder::TConnectionStringBuilder;

 protected:
  void InitParams() override;
  void SetParamValue(const TConnectionStringParam& param, const Variant& value) override;
  Own<TConnectionStringBuilder> CreateProviderBuilder() override;
};

}  // namespace tervak

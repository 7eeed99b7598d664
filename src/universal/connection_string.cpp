#include "tervak/universal/connection_string.h"

#include "tervak/universal/provider.h"

namespace tervak {

namespace {

// While no provider is known.
class TUniConnectionDefStringBuilder : public TCRConnectionStringBuilder {
 public:
  using TCRConnectionStringBuilder::TCRConnectionStringBuilder;

 protected:
  void InitParams() override {
    TCRConnectionStringBuilder::InitParams();
    using P = TConnectionStringParam;
    AddParam({2, u"Data Source", {u"Server"}, prServer, P::Text, String(), {}});
    AddParam(
        {2, u"User ID", {u"User", u"UID", u"User Name", u"UserName"}, prUsername, P::Text, String(), {}});
    AddParam({2, u"Password", {u"PWD"}, prPassword, P::Text, String(), {}});
    AddParam({2, u"Database", {}, prDatabase, P::Text, String(), {}});
    AddParam({2, u"Port", {}, prPort, P::Integer, 0, {}});
  }
};

}  // namespace

void TUniConnectionStringBuilder::InitParams() {
  AddParam(
      {4, u"Provider Name", {u"ProviderName"}, cpProviderName, TConnectionStringParam::Text, String(), {}});
}

void TUniConnectionStringBuilder::SetParamValue(const TConnectionStringParam& param, const Variant& value) {
  if (param.Code == cpProviderName) {
    const String name = Trim(value.ToString());
    if (!name.empty()) TUniProviders::Get().CheckProvider(name);
  }
  TConnectionStringBuilder::SetParamValue(param, value);
}

Own<TConnectionStringBuilder> TUniConnectionStringBuilder::CreateProviderBuilder() {
  if (ProviderBuilderClass()) return TConnectionStringBuilder::CreateProviderBuilder();
  return New<TUniConnectionDefStringBuilder>(FGetParam, FSetParam);
}

}  // namespace tervak

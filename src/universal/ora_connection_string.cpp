#include "tervak/universal/ora_connection_string.h"

#include "tervak/oracle/ora_properties.h"
#include "tervak/runtime/dataset.h"
#include "tervak/universal/ora_options.h"

namespace tervak {

const TConnectionStringBuilderClass::Record TOraConnectionStringBuilder::Class{
    "TOraConnectionStringBuilder", nullptr,
    &MakerOf<TOraConnectionStringBuilder, TConnectionStringBuilder, TGetConnectionParam,
             TSetConnectionParam>};

void TOraConnectionStringBuilder::InitParams() {
  TCRConnectionStringBuilder::InitParams();
  using P = TConnectionStringParam;
  for (const TOraOption& option : OraOptions(okConnection)) {
    if (option.Keys.empty()) continue;
    P param{option.KeyLevel, {}, {}, option.PropId, P::Integer, option.Default, option.Values};
    size_t position = 0;
    param.Name = ExtractFieldName(option.Keys, position);
    while (position < option.Keys.size()) param.Synonyms.push_back(ExtractFieldName(option.Keys, position));
    if (!option.Values.empty()) {
      param.Kind = P::Enumeration;
      param.EnumPrefix = option.Values[0].substr(0, 2);
    } else if (option.Default.Type() == varBoolean) {
      param.Kind = P::Boolean;
    } else if (option.Default.IsStr()) {
      param.Kind = P::Text;
    }
    AddParam(std::move(param));
  }
}

bool TOraConnectionStringBuilder::IsDirect() const { return FGetParam(prDirect).ToBoolean(); }

const TDirectServerInfo& TOraConnectionStringBuilder::GetServerInfo() {
  const String text = FGetParam(prServer).ToString();
  if (text != FServerInfo.GetServerInfo()) FServerInfo.SetServerInfo(text);
  return FServerInfo;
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
  FServerInfo = info;
}

}  // namespace tervak

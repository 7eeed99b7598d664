#include "tervak/universal/provider.h"

#include <algorithm>

#include "tervak/provider/loader.h"
#include "tervak/universal/ora_provider.h"

namespace tervak {

namespace {

constexpr StringView kProviderNames[] = {
    u"Access",  u"Advantage",   u"ASE",          u"DB2",           u"DBF",        u"InterBase", u"MySQL",
    u"MongoDB", u"NexusDB",     u"ODBC",         u"Oracle",        u"PostgreSQL", u"Redshift",  u"SQL Server",
    u"SQLite",  u"BigCommerce", u"Dynamics CRM", u"FreshBooks",    u"Magento",    u"MailChimp", u"NetSuite",
    u"OData",   u"QuickBooks",  u"Salesforce",   u"Salesforce MC", u"SugarCRM",   u"Zoho CRM"};

StringView CheckProviderName(StringView name) {
  for (const StringView known : kProviderNames)
    if (SameText(known, name)) return known;
  throw Exception(Format(u"%s is not a valid provider name", name));
}

}  // namespace

// --- A provider

void TUniProvider::AfterConstruction() {
  TObject::AfterConstruction();
  for (size_t kind = 0; kind < FOptions.size(); ++kind) {
    FOptions[kind] = std::make_unique<TOptionsList>(GetProviderName());
    CreateOptions(static_cast<TOptionsKind>(kind), *FOptions[kind]);
  }
}

Ref<TSharedObject> TUniProvider::CreateParamObject(const TDAParam& param, bool isUnicode) const {
  if (!param.IsBlob()) throw Exception(u"Unknown data type");
  return NewShared<TCompressedBlob>(isUnicode);
}

bool TUniProvider::IsParamObject(const TDAParam&, const TSharedObject& object) const {
  return IsExactly<TCompressedBlob>(object);
}

void TUniProvider::SetObjectProps(TObject& object, const TStrings& options) const {
  const auto apply = [&](TOptionsKind kind, auto& target) {
    GetOptions(kind).ApplyOptions(options, target,
                                  [&](int propId, const Variant& value) { target.SetProp(propId, value); });
  };
  if (auto* connection = dynamic_cast<TCRConnection*>(&object)) {
    apply(okConnection, *connection);
  } else if (auto* command = dynamic_cast<TCRCommand*>(&object)) {
    apply(okSQL, *command);
  } else if (auto* recordSet = dynamic_cast<TCRRecordSet*>(&object)) {
    apply(okDataSet, *recordSet);
    apply(okDataSet, recordSet->GetCommand());
  } else if (auto* service = dynamic_cast<TDADataSetService*>(&object)) {
    apply(okDataSet, *service);
  } else if (auto* transaction = dynamic_cast<TCRTransaction*>(&object)) {
    apply(okTransaction, *transaction);
  } else if (auto* loader = dynamic_cast<TCRLoader*>(&object)) {
    apply(okLoader, *loader);
  } else if (auto* parameters = dynamic_cast<TCRConnectionParameters*>(&object)) {
    apply(okConnection, *parameters);
  } else if (auto* enumerator = dynamic_cast<TCRServerEnumerator*>(&object)) {
    apply(okConnection, *enumerator);
  } else if (auto* dialogService = dynamic_cast<TConnectDialogService*>(&object)) {
    apply(okConnection, *dialogService);
  }
}

// --- The registry

TUniProviders& TUniProviders::Get() {
  static auto* providers = new TUniProviders;  // global connections may end later than static objects
  return *providers;
}

TUniProviders::TUniProviders() { RegisterProvider(New<TOracleUniProvider>()); }

void TUniProviders::RegisterProvider(Own<TUniProvider> provider) {
  const TLock lock(FLock);
  const String name = provider->GetProviderName();
  CheckProviderName(name);
  std::erase_if(FProviders, [&](const auto& p) { return SameText(p->GetProviderName(), name); });
  FProviders.push_back(std::move(provider));
}

TUniProvider* TUniProviders::GetProvider(StringView name) const {
  const TLock lock(FLock);
  const auto found = std::find_if(FProviders.begin(), FProviders.end(),
                                  [&](const auto& p) { return SameText(p->GetProviderName(), name); });
  return found == FProviders.end() ? nullptr : found->get();
}

TUniProvider& TUniProviders::CheckProvider(StringView name) const {
  if (TUniProvider* provider = GetProvider(name)) return *provider;
  if (name.empty()) throw EDatabaseError(u"Provider is not defined");
  const StringView known = CheckProviderName(name);
  const String unit = StringReplace(known, u" ", u"") + u"UniProvider";
  throw Exception(
      Format(u"%s provider is not registered. You should add the %s unit to the uses clause of any unit in "
             u"your project or place the T%s component on the form.",
             known, unit, unit));
}

}  // namespace tervak

#include "tervak/universal/specific_options.h"

namespace tervak {

TSpecificOptionsList::TFound TSpecificOptionsList::FindOption(const String& prefix,
                                                              const String& name) const {
  const TUniProvider& provider = prefix.empty() ? FGetProvider() : TUniProviders::Get().CheckProvider(prefix);
  const TOption* option = provider.GetOptions(FKind).FindOption(name);
  if (!option)
    throw Exception(
        Format(u"\"%s\" is not a valid option name for %s UniProvider", name, provider.GetProviderName()));
  return {prefix.empty() ? provider.GetProviderName() : prefix, *option};
}

// The line as it is stored.
String TSpecificOptionsList::Normalize(const TOptionString& line) const {
  const TFound found = FindOption(line.Prefix, line.Name);
  found.Option.Validate(line.Value);
  return found.Prefix + u"." + found.Option.Name + u"=" + line.Value;
}

void TSpecificOptionsList::Put(size_t index, String line) {
  TStrings::Put(index, line.empty() ? line : Normalize(SplitOptionString(line)));
}

void TSpecificOptionsList::InsertItem(size_t index, String line, void* object) {
  if (!line.empty()) {
    TOptionString parts = SplitOptionString(line);
    parts.Prefix = Trim(parts.Prefix);
    parts.Name = Trim(parts.Name);
    line = Normalize(parts);
  }
  TStrings::InsertItem(index, std::move(line), object);
}

int TSpecificOptionsList::IndexOfName(StringView name) const {
  const int index = TStrings::IndexOfName(name);
  if (index >= 0 || name.empty() || name.find(u'.') != StringView::npos) return index;
  return TStrings::IndexOfName(FGetProvider().GetProviderName() + u"." + String(name));
}

String TSpecificOptionsList::GetValue(const String& name) const {
  const int index = IndexOfName(name);
  if (index >= 0) return ValueFromIndex(static_cast<size_t>(index));
  const TOptionString parts = SplitOptionString(name + u"=");
  FindOption(parts.Prefix, parts.Name);
  return {};
}

void TSpecificOptionsList::SetValue(const String& name, const String& value) {
  const TOptionString parts = SplitOptionString(name + u"=");
  FindOption(parts.Prefix, parts.Name).Option.Validate(value);
  TStrings::SetValue(name, value);
}

}  // namespace tervak

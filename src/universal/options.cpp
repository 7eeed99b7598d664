#include "tervak/universal/options.h"

#include <algorithm>

namespace tervak {

void TOption::Validate(const String& text) const {
  if (!CheckValue(text)) throw Exception(u"Invalid value: " + text + u" for option " + Name);
}

bool TIntegerOption::CheckValue(const String& text) const {
  const auto value = TryStrToInt(Trim(text));
  return value && *value != -INT32_MAX;
}

bool TBooleanOption::CheckValue(const String& text) const {
  const String value = Trim(text);
  return SameText(value, u"True") || SameText(value, u"False");
}

void TOptionsList::Add(std::unique_ptr<TOption> option) {
  const auto place =
      std::lower_bound(FOptions.begin(), FOptions.end(), option,
                       [](const auto& a, const auto& b) { return CompareText(a->Name, b->Name) < 0; });
  FOptions.insert(place, std::move(option));
}

const TOption* TOptionsList::FindOption(StringView name) const {
  const auto found =
      std::lower_bound(FOptions.begin(), FOptions.end(), name,
                       [](const auto& option, StringView n) { return CompareText(option->Name, n) < 0; });
  return found != FOptions.end() && SameText((*found)->Name, name) ? found->get() : nullptr;
}

const TOption* TOptionsList::FindOptionById(int propId) const {
  for (const auto& option : FOptions)
    if (option->PropId == propId) return option.get();
  return nullptr;
}

void TOptionsList::ApplyOptions(const TStringList& lines, const TObject& object,
                                const TSetter& setProp) const {
  std::vector<TOptionString> given;
  for (size_t i = 0; i < lines.Count(); ++i) {
    TOptionString line = SplitOptionString(lines[i]);
    if (line.Prefix.empty() || SameText(line.Prefix, FProviderName)) given.push_back(std::move(line));
  }
  for (const auto& option : FOptions) {
    if (std::none_of(option->Classes.begin(), option->Classes.end(),
                     [&](TClassTest isOfClass) { return isOfClass(object); }))
      continue;
    const auto line = std::find_if(given.begin(), given.end(),
                                   [&](const auto& g) { return SameText(g.Name, option->Name); });
    if (line == given.end()) {
      if (!option->RepeatsProperty) setProp(option->PropId, option->Default);
    } else {
      option->Validate(line->Value);
      setProp(option->PropId, option->StrToValue(line->Value));
    }
  }
}

TOptionString SplitOptionString(StringView text) {
  const size_t equals = text.find(u'='), dot = text.find(u'.');
  if (equals == StringView::npos) return {};
  const bool hasPrefix = dot < equals;
  const size_t name = hasPrefix ? dot + 1 : 0;
  return {String(text.substr(0, hasPrefix ? dot : 0)), String(text.substr(name, equals - name)),
          String(text.substr(equals + 1))};
}

}  // namespace tervak

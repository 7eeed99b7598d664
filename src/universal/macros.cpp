#include "tervak/universal/macros.h"

#include <algorithm>

namespace tervak {

void TUniMacro::Set(String& field, const String& value) {
  if (field == value) return;
  field = value;
  Changed();
}

void TUniMacro::AssignTo(TPersistent& target) const {
  auto* macro = dynamic_cast<TUniMacro*>(&target);
  if (!macro) return TCollectionItem::AssignTo(target);
  macro->SetName(FName);
  macro->SetValue(FValue);
  macro->SetCondition(FCondition);
}

TUniMacros::TUniMacros()
    : TCollection(
          [](TCollection* collection) -> Own<TCollectionItem> { return New<TUniMacro>(collection); }) {}

TUniMacro& TUniMacros::Add(const String& name, const String& value, const String& condition) {
  BeginUpdate();
  auto& macro = static_cast<TUniMacro&>(*TCollection::Add());
  macro.SetName(name);
  macro.SetValue(value);
  macro.SetCondition(condition);
  EndUpdate();
  return macro;
}

void TUniMacros::Resolve(TUniSqlFormatter& formatter) const {
  TStrValueStringList& resolved = formatter.UserMacros;
  resolved.Clear();
  std::vector<String> unconditional;  // names whose value came from a macro without a condition
  for (size_t i = 0; i < Count(); ++i) {
    const TUniMacro& macro = GetItem(i);
    const String condition = AnsiUpperCase(Trim(macro.Condition()));
    if (!condition.empty() && !Holds(condition, 1, formatter)) continue;
    String name = AnsiUpperCase(macro.Name());
    const auto replaceable = std::find(unconditional.begin(), unconditional.end(), name);
    if (resolved.IndexOf(name) < 0) {
      resolved.Add(name, macro.Value());
    } else if (!condition.empty() && replaceable != unconditional.end()) {
      resolved.SetName(name, macro.Value());
      unconditional.erase(replaceable);
    }
    if (condition.empty()) unconditional.push_back(std::move(name));
  }
}

bool TUniMacros::Holds(const String& condition, size_t depth, const TUniSqlFormatter& formatter) const {
  if (depth > Count()) throw Exception(u"Cyclic macros conditions");
  if (formatter.IsMacroDefined(condition)) return true;
  for (size_t i = 0; i < Count(); ++i) {
    const TUniMacro& macro = GetItem(i);
    if (AnsiUpperCase(macro.Name()) != condition) continue;
    const String next = AnsiUpperCase(Trim(macro.Condition()));
    if (next.empty() || Holds(next, depth + 1, formatter)) return true;
  }
  return false;
}

}  // namespace tervak

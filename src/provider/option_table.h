// Options that are only stored: a property id and the member that keeps its value.
#pragma once

#include <span>
#include <variant>

#include "tervak/runtime/variant.h"

namespace tervak {

template <class Options>
struct TOptionRow {
  int PropId;
  std::variant<bool Options::*, int Options::*, String Options::*> Member;
};

inline void StoreOption(const Variant& value, bool& into) { into = value.ToBoolean(); }
inline void StoreOption(const Variant& value, int& into) { into = value.ToInt32(); }
inline void StoreOption(const Variant& value, String& into) { into = value.ToString(); }

// Both return false for an id that is not in the table.
template <class Options>
bool SetOption(std::span<const TOptionRow<Options>> table, Options& options, int propId,
               const Variant& value) {
  for (const auto& row : table) {
    if (row.PropId != propId) continue;
    std::visit([&](auto member) { StoreOption(value, options.*member); }, row.Member);
    return true;
  }
  return false;
}

template <class Options>
bool GetOption(std::span<const TOptionRow<Options>> table, const Options& options, int propId,
               Variant& value) {
  for (const auto& row : table) {
    if (row.PropId != propId) continue;
    std::visit([&](auto member) { value = options.*member; }, row.Member);
    return true;
  }
  return false;
}

}  // namespace tervak

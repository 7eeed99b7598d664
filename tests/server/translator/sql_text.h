// Pieces of SQLite's SQL.
#pragma once

#include <string>
#include <string_view>

namespace tervak::standin {

std::string Quote(std::string_view name);        // "NAME"
std::string QuoteText(std::string_view text);    // 'text'
std::string QuoteBytes(std::string_view bytes);  // X'...'

// Adds an item to a list.
inline void Append(std::string& list, std::string_view item, std::string_view separator = ", ") {
  if (!list.empty()) list += separator;
  list += item;
}

// The quoted name of a column that goes by its place, from 0.
inline std::string Place(size_t index) { return "\"$" + std::to_string(index + 1) + "\""; }

}  // namespace tervak::standin

// ROWIDs: 18 characters of base 64 for object (6), file (3), block (6) and row in the block (3).
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tervak::standin {

struct RowAddress {
  explicit RowAddress(std::string_view text);  // raises when it is none
  int64_t object, file, block, row;
};

std::string RowidText(int64_t object, int64_t row);  // of a table's row, by its number
int64_t RowNumber(std::string_view rowid);

}  // namespace tervak::standin

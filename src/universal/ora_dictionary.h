// What several parts ask of Oracle's dictionary.
#pragma once

#include <functional>

#include "tervak/components/connection.h"

namespace tervak {

// Calls `take` with the texts of each row.
void ForEachRow(TCustomDAConnection& connection, const String& sql,
                const std::function<void(const std::vector<String>&)>& take);

// Calls `take` with the owner, table and name of each column whose values the database makes itself: virtual ones,
// and those GENERATED ALWAYS AS IDENTITY. `owners`: literals with commas between them.
void ForEachMadeColumn(TCustomDAConnection& connection, const String& owners,
                       const std::function<void(const std::vector<String>&)>& take);

}  // namespace tervak

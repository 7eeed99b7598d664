// What the data tasks must know of a file before they read it: its lines, how many files a folder holds.
#pragma once

#include <functional>

#include "tervak/runtime/types.h"

namespace tervak {

bool IsRegularFile(const String& name);  // not a pipe or a device

struct TCountLineResult {
  int64_t LineCount = 0;
  bool Estimated = false;  // extrapolated from the first 256 MiB
};
// Lines end with LF; a last line without one counts. 0 for a pipe or a device, of which nothing is read.
TCountLineResult GetFileLineCount(const String& name);

// Files directly in `folder` whose names match: "*.ext" by suffix, ignoring case; "*" and "*.*" match all.
// Calls `each` with the name alone, in the order of the names, until it returns false.
void ForEachFile(const String& folder, const String& mask, const std::function<bool(const String&)>& each);
void ForEachFolder(const String& folder, const std::function<bool(const String&)>& each);  // no links
int GetFileCount(const String& folder, const String& mask, bool recursive);

}  // namespace tervak

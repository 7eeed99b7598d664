// The temporary LOBs that a session has received. Several rows may share one: it is freed when the last who
// received it has given it up.
#pragma once

#include <map>
#include <memory>
#include <set>

#include "tervak/runtime/types.h"

namespace tervak {

class TTemporaryLobs {
 public:
  // Each row or cursor that holds the LOB. One that nobody has received, as it was made here, has one holder.
  void Receive(const Bytes& locator) {
    std::shared_ptr<int>& holders = FHolders[locator];
    if (!holders) holders = std::make_shared<int>(0);
    ++*holders;
  }
  void GiveUp(Bytes locator) {
    if (const auto found = FHolders.find(locator); found != FHolders.end()) {
      if (--*found->second > 0) return;
      if (const auto holders = found->second; holders.use_count() > 2)  // it has other names
        std::erase_if(FHolders, [&](const auto& entry) { return entry.second == holders; });
      else
        FHolders.erase(found);
    }
    FFreed.insert(std::move(locator));
  }
  // A call on the LOB has given it another locator.
  void Rename(const Bytes& from, const Bytes& to) {
    if (from == to) return;
    if (const auto found = FHolders.find(from); found != FHolders.end()) FHolders[to] = found->second;
  }
  std::set<Bytes> TakeFreed() { return std::exchange(FFreed, {}); }  // for the server

 private:
  std::map<Bytes, std::shared_ptr<int>> FHolders;
  std::set<Bytes> FFreed;
};

}  // namespace tervak

// The numbers of the shown records in a long list that changes in many places. Numbers, their records and the place
// of a record in a sorted list are found without walking the list.
//
// The list is cut into short runs of neighbours. While the numbers are kept here, an item's Order holds its run and
// whether it counts as shown; a store that needs no such numbers pays nothing for them.
#pragma once

#include <functional>
#include <vector>

#include "tervak/recordstore/record_blocks.h"

namespace tervak {

class TRecordNumbers {
 public:
  bool InUse() const { return FInUse; }
  // Takes over the Order of every item, which is its number less `offset`, 0 for hidden ones.
  void Take(TItemHeader* first, int offset);
  void GiveBack(TItemHeader* first);  // the items have their numbers as Order again, hidden ones 0
  void Forget();                      // the items are gone

  // The item is in the list by now, and one of its neighbours is known here.
  void Insert(TItemHeader* item, bool shown);
  void Remove(TItemHeader* item);  // it is still in the list
  void SetShown(TItemHeader* item, bool shown);

  static bool IsShown(const TItemHeader* item) { return item->Order & 1; }
  int Count() const { return Through(static_cast<int>(FPlaces.size())); }
  int NumberOf(const TItemHeader* item) const;  // from 1; 0 = hidden
  TItemHeader* At(int number) const;            // null when there is none
  TItemHeader* ShownBehind(const TItemHeader* item) const;
  TItemHeader* ShownBefore(const TItemHeader* item) const;

  // The first item from `first` on of which `belongs` is not true, at the latest `end` (null: the list's end). It is
  // true of all before that one.
  TItemHeader* FindEnd(TItemHeader* first, TItemHeader* end,
                       const std::function<bool(TItemHeader*)>& belongs) const;

 private:
  static constexpr int kMostItems = 64;

  struct TRun {
    TItemHeader* First;
    int Items, Shown;
    int Place;  // among the runs, in the order of the list
  };

  static size_t RunOf(const TItemHeader* item) { return static_cast<size_t>(item->Order >> 1); }
  static void Mark(TItemHeader* item, size_t run, bool shown) {
    item->Order = static_cast<int32_t>(run << 1 | shown);
  }
  const TRun& RunAt(int place) const { return FRuns[FPlaces[static_cast<size_t>(place)]]; }
  void RemoveRun(size_t run);
  void Split(size_t run);
  void Renumber(int place);
  void AddShown(size_t run, int change);
  int Through(int runs) const;  // shown items in so many runs from the start
  int CountBefore(const TItemHeader* item) const;

  std::vector<TRun> FRuns;      // an item names its run by the index
  std::vector<size_t> FPlaces;  // the runs in the order of the list
  std::vector<size_t> FUnused;  // indexes of runs that have ended
  std::vector<int> FSums;  // a binary indexed tree of the shown items, by place; the first one is not used
  unsigned FChanges = 0;
  bool FInUse = false;
  // A walk asks for one number after another.
  mutable const TItemHeader* FLastAsked = nullptr;
  mutable int FLastNumber = 0;
};

}  // namespace tervak

#include "tervak/recordstore/record_numbers.h"

#include <algorithm>
#include <array>
#include <utility>

#include "tervak/runtime/exceptions.h"

namespace tervak {

// --- Begin and end

void TRecordNumbers::Take(TItemHeader* first, int offset) {
  Forget();
  int next = 1 - offset;  // the Order of the next shown item: 0 for one of them when the offset is 1
  int items = kMostItems / 2;
  for (TItemHeader* item = first; item; item = item->Next, ++items) {
    const bool shown =
        item->FilterState == fsUnknown ? item->Order != 0 || next == 0 : item->FilterState == fsShown;
    if (items == kMostItems / 2) {
      if (!FRuns.empty()) FRuns.back().Items = items;
      FRuns.push_back({item, 0, 0, static_cast<int>(FRuns.size())});
      items = 0;
    }
    Mark(item, FRuns.size() - 1, shown);
    FRuns.back().Shown += shown;
    next += shown;
  }
  if (!FRuns.empty()) FRuns.back().Items = items;
  for (size_t run = 0; run < FRuns.size(); ++run) FPlaces.push_back(run);
  Renumber(0);
  FInUse = !FPlaces.empty();
}

void TRecordNumbers::GiveBack(TItemHeader* first) {
  if (!InUse()) return;
  int number = 0;
  for (TItemHeader* item = first; item; item = item->Next) item->Order = IsShown(item) ? ++number : 0;
  Forget();
}

void TRecordNumbers::Forget() {
  ++FChanges;
  FLastAsked = nullptr;
  if (!std::exchange(FInUse, false)) return;
  std::vector<TRun>().swap(FRuns);  // which gives their memory back, too
  std::vector<size_t>().swap(FPlaces);
  std::vector<size_t>().swap(FUnused);
  std::vector<int>().swap(FSums);
}

// --- Changes

void TRecordNumbers::Insert(TItemHeader* item, bool shown) {
  const size_t run = RunOf(item->Prev ? item->Prev : item->Next);
  Mark(item, run, false);
  if (!item->Prev) FRuns[run].First = item;
  ++FRuns[run].Items;
  SetShown(item, shown);
  ++FChanges;
  FLastAsked = nullptr;
  if (FRuns[run].Items > kMostItems) Split(run);
}

void TRecordNumbers::Remove(TItemHeader* item) {
  SetShown(item, false);
  ++FChanges;
  FLastAsked = nullptr;
  TRun& run = FRuns[RunOf(item)];
  if (run.First == item) run.First = item->Next;
  if (--run.Items == 0) RemoveRun(RunOf(item));
}

void TRecordNumbers::SetShown(TItemHeader* item, bool shown) {
  if (IsShown(item) == shown) return;
  const size_t run = RunOf(item);
  Mark(item, run, shown);
  AddShown(run, shown ? 1 : -1);
  FLastAsked = nullptr;
}

// Its second half becomes a run of its own. At the list's end, where records are appended, only its last item does.
void TRecordNumbers::Split(size_t run) {
  const int place = FRuns[run].Place + 1, items = FRuns[run].Items;
  const int kept = place == static_cast<int>(FPlaces.size()) ? items - 1 : items / 2;
  size_t added = FRuns.size();
  if (FUnused.empty()) {
    FRuns.emplace_back();
  } else {
    added = FUnused.back();
    FUnused.pop_back();
  }
  TItemHeader* item = FRuns[run].First;
  for (int i = 0; i < kept; ++i) item = item->Next;
  FRuns[added] = {item, items - kept, 0, place};
  FRuns[run].Items = kept;
  for (int i = kept; i < items; ++i, item = item->Next) {
    FRuns[added].Shown += IsShown(item);
    Mark(item, added, IsShown(item));
  }
  AddShown(run, -FRuns[added].Shown);
  FPlaces.insert(FPlaces.begin() + place, added);
  Renumber(place);
}

void TRecordNumbers::RemoveRun(size_t run) {
  const int place = FRuns[run].Place;
  FPlaces.erase(FPlaces.begin() + place);
  FUnused.push_back(run);
  Renumber(place);
  if (FPlaces.empty()) Forget();
}

// --- Sums

// The runs from `place` on have moved.
void TRecordNumbers::Renumber(int place) {
  FSums.resize(static_cast<size_t>(place) + 1);
  for (size_t i = static_cast<size_t>(place); i < FPlaces.size(); ++i) {
    TRun& run = FRuns[FPlaces[i]];
    run.Place = static_cast<int>(i);
    int sum = run.Shown;  // the node covers as many runs as the lowest bit of its number says
    const size_t node = i + 1;
    for (size_t bit = 1; !(node & bit); bit <<= 1) sum += FSums[node - bit];
    FSums.push_back(sum);
  }
}

void TRecordNumbers::AddShown(size_t run, int change) {
  FRuns[run].Shown += change;
  for (size_t node = static_cast<size_t>(FRuns[run].Place) + 1; node < FSums.size(); node += node & -node)
    FSums[node] += change;
}

int TRecordNumbers::Through(int runs) const {
  int sum = 0;
  for (size_t node = static_cast<size_t>(runs); node; node &= node - 1) sum += FSums[node];
  return sum;
}

// --- Questions

int TRecordNumbers::CountBefore(const TItemHeader* item) const {
  const TRun& run = FRuns[RunOf(item)];
  int count = Through(run.Place);
  for (const TItemHeader* at = run.First; at != item; at = at->Next) count += IsShown(at);
  return count;
}

int TRecordNumbers::NumberOf(const TItemHeader* item) const {
  if (!IsShown(item)) return 0;
  if (FLastAsked != item) {
    if (FLastAsked && FLastAsked == item->Prev)
      ++FLastNumber;
    else if (FLastAsked && FLastAsked == item->Next)
      --FLastNumber;
    else
      FLastNumber = CountBefore(item) + 1;
    FLastAsked = item;
  }
  return FLastNumber;
}

TItemHeader* TRecordNumbers::At(int number) const {
  if (number < 1) return nullptr;
  size_t place = 0, step = 1;
  while (step * 2 < FSums.size()) step *= 2;
  for (; step; step /= 2) {
    if (place + step >= FSums.size() || FSums[place + step] >= number) continue;
    place += step;
    number -= FSums[place];
  }
  if (place == FPlaces.size()) return nullptr;
  TItemHeader* item = FRuns[FPlaces[place]].First;
  while (!IsShown(item) || --number > 0) item = item->Next;
  return item;
}

TItemHeader* TRecordNumbers::ShownBehind(const TItemHeader* item) const {
  return At(CountBefore(item) + IsShown(item) + 1);
}

TItemHeader* TRecordNumbers::ShownBefore(const TItemHeader* item) const { return At(CountBefore(item)); }

TItemHeader* TRecordNumbers::FindEnd(TItemHeader* first, TItemHeader* end,
                                     const std::function<bool(TItemHeader*)>& belongs) const {
  if (first == end) return end;
  const unsigned changes = FChanges;
  const auto test = [&](TItemHeader* item) {
    const bool result = belongs(item);
    Assert(changes == FChanges, "The records changed while they were compared");
    return result;
  };
  // The last run that begins with an item that belongs.
  const int start = FRuns[RunOf(first)].Place;
  int low = start, high = end ? FRuns[RunOf(end)].Place : static_cast<int>(FPlaces.size()) - 1;
  if (end && RunAt(high).First == end) --high;
  while (low < high) {
    const int middle = low + (high - low + 1) / 2;
    if (test(RunAt(middle).First))
      low = middle;
    else
      high = middle - 1;
  }
  std::array<TItemHeader*, kMostItems> items;
  size_t count = 0;
  TItemHeader* item = low == start ? first : RunAt(low).First;
  for (const size_t run = RunOf(item); item && item != end && RunOf(item) == run; item = item->Next)
    items[count++] = item;
  const auto found = std::partition_point(items.begin(), items.begin() + count, test);
  return found == items.begin() + count ? item : *found;
}

}  // namespace tervak

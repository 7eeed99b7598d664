#include "tervak/recordstore/mem_data.h"

#include <atomic>

#include "tervak/common/memory.h"
#include "tervak/recordstore/condition.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

void TMemData::StillFilled::Check() const {
  if (!*this) throw Exception(u"The records were closed while they were in use");
}

void TMemData::AfterConstruction() {
  TData::AfterConstruction();
  InitData();
}

void TMemData::InitData() {
  static std::atomic<int> iterations = 0;
  TData::InitData();
  FFirstItem = FLastItem = FCurrentItem = nullptr;
  FCacheHead = FCacheTail = nullptr;
  FFetchedRows = 0;
  FFetchOrderSaved = false;
  FBlockManager.ForgetFreeItems();
  FRefreshIteration = ++iterations;
  FRecordNoCache.clear();
  FNumbers.Forget();
  FWalked = 0;
}

void TMemData::FreeData() {
  if (!StringHeap.HasLargeBuffers()) StringHeap.Clear();  // all texts at once; their fields are then skipped
  bool oneByOne = StringHeap.HasLargeBuffers();
  for (const TFieldDesc* field : *FFields)
    oneByOne |= field->IsSharedObject() || field->DataType() == dtVariant;
  if (oneByOne && FHasComplexFields) {
    for (TItemHeader* item = FFirstItem; item; item = item->Next) FreeComplexFields(item->Record(), true);
    for (TCacheItem* entry = FCacheHead; entry; entry = entry->Next)
      if (entry->Item->Rollback) FreeComplexFields(entry->Item->Rollback->Record(), true);
  }
  while (FCacheHead) {
    TCacheItem* next = FCacheHead->Next;
    FreeCacheItem(FCacheHead);
    FCacheHead = next;
  }
  StringHeap.Clear();
  FBlockManager.FreeAllBlocks();
  InitData();
}

void TMemData::Reopen() {
  TData::Reopen();
  FRecordNoCache.clear();
  if (!GetFilterText().empty()) FilterUpdated();
  if (HasSortColumns()) SortItems();
}

void TMemData::InitFields() {
  TData::InitFields();
  Assert(FBlockManager.RecordSize == FDataSize || !FBlockManager.FirstBlock(),
         "The layout of records in use cannot change");
  FBlockManager.RecordSize = FDataSize;
  ParseIndexFieldNames();
}

void TMemData::ClearFields() {
  ClearIndexFields();
  TData::ClearFields();
}

// --- Items

void TMemData::InitItem(TItemHeader* item) {
  item->Rollback = nullptr;
  item->Status = usUnmodified;
  item->UpdateResult = uaNotApplied;
  item->Order = 0;
  item->SavedOrder = 0;
  item->Serial = ++FLastSerial;
  item->FilterState = fsUnknown;
}

TItemHeader* TMemData::AppendItem() {
  TItemHeader* item = FBlockManager.AllocItem();
  InitItem(item);
  item->Prev = FLastItem;
  item->Next = nullptr;
  item->Order = FLastItem ? FLastItem->Order + 1 : 1;
  (FLastItem ? FLastItem->Next : FFirstItem) = item;
  FLastItem = item;
  FRecordNoCache.clear();
  if (FNumbers.InUse()) FNumbers.Insert(item, true);
  return item;
}

TItemHeader* TMemData::InsertItem() {
  TItemHeader* next = GetEOF() ? nullptr : FCurrentItem ? FCurrentItem : FFirstItem;
  if (!next) return FCurrentItem = AppendItem();
  TItemHeader* item = FBlockManager.AllocItem();
  InitItem(item);
  item->Next = next;
  item->Prev = next->Prev;
  (next->Prev ? next->Prev->Next : FFirstItem) = item;
  next->Prev = item;
  FRecordNoCache.clear();
  if (FNumbers.InUse()) FNumbers.Insert(item, false);
  return FCurrentItem = item;
}

void TMemData::DeleteItem(TItemHeader* item) {
  if (FNumbers.InUse()) FNumbers.Remove(item);
  TItemHeader* prev = item->Prev;
  TItemHeader* next = item->Next;
  (prev ? prev->Next : FFirstItem) = next;
  (next ? next->Prev : FLastItem) = prev;
  if (FCurrentItem == item) FCurrentItem = next ? next : prev;
  if (!FFirstItem) FBof = FEof = true;
  FRecordNoCache.clear();
  FreeComplexFields(item->Record(), true);
  FBlockManager.FreeItem(item);
}

void TMemData::RecalcRecord(uint8_t* record) {
  if (!OnCalcRecordFields || FCalcDataSize > 0) return;
  const StillFilled filled(*this);
  OnCalcRecordFields(record, nullptr);
  filled.Check();
}

void TMemData::RecalcItems(TItemHeader* from, TItemHeader* to) {
  if (!OnCalcRecordFields || FCalcDataSize > 0) return;
  for (TItemHeader* item = from ? from : FFirstItem; item; item = item->Next) {
    RecalcRecord(item->Record());
    if (item == to) break;
  }
}

// --- Cursor

void TMemData::SetToBegin() {
  FCurrentItem = nullptr;
  FBof = true;
  if (FFirstItem) FEof = false;
}

void TMemData::SetToEnd() {
  FCurrentItem = nullptr;
  FEof = true;
  if (FFirstItem) FBof = false;
}

void TMemData::GetNextRecord(uint8_t* recBuf) {
  if (GetEOF()) return;
  TItemHeader* item = FCurrentItem ? FCurrentItem->Next : FFirstItem;
  while (item && OmitRecord(item)) item = BehindHidden(item);
  FCurrentItem = item;
  FBof = false;
  FEof = !item;
  if (item && recBuf) FBlockManager.GetRecord(item, recBuf);
}

void TMemData::GetPriorRecord(uint8_t* recBuf) {
  if (GetBOF()) return;
  TItemHeader* item = FCurrentItem ? FCurrentItem->Prev : FLastItem;
  while (item && OmitRecord(item)) item = BeforeHidden(item);
  FCurrentItem = item;
  FEof = false;
  FBof = !item;
  if (item && recBuf) FBlockManager.GetRecord(item, recBuf);
}

void TMemData::GetRecord(uint8_t* recBuf) {
  if (GetEOF() || GetBOF()) return;
  if (!FCurrentItem || OmitRecord(FCurrentItem)) {
    GetNextRecord(recBuf);
  } else {
    FBlockManager.GetRecord(FCurrentItem, recBuf);
  }
}

void TMemData::CopyCurrentRecord(uint8_t* recBuf) {
  Assert(FCurrentItem != nullptr, "There is no current record");
  FBlockManager.GetRecord(FCurrentItem, recBuf);
}

void TMemData::PutRecord(uint8_t* recBuf) {
  Assert(FCurrentItem != nullptr, "There is no current record");
  FCurrentItem->FilterState = fsUnknown;
  FBlockManager.PutRecord(FCurrentItem, recBuf);
}

// --- Changes

class TMemData::KeepCursor {
 public:
  explicit KeepCursor(TMemData& data) : FData(data), FFilled(data), FBof(data.FBof), FEof(data.FEof) {
    data.GetBookmark(FPlace);
  }
  ~KeepCursor() {
    if (!FFilled) return;
    FData.FCurrentItem = nullptr;
    if (FPlace.Item) Quietly([&] { FData.SetToBookmark(&FPlace); });
    FData.FBof = FBof;
    FData.FEof = FEof;
  }
  KeepCursor(const KeepCursor&) = delete;
  KeepCursor& operator=(const KeepCursor&) = delete;

 private:
  TMemData& FData;
  const StillFilled FFilled;
  const bool FBof, FEof;
  TRecBookmark FPlace;
};

void TMemData::Perform(const std::function<void()>& hook) {
  const KeepCursor keep(*this);  // handlers may look at other records
  const StillFilled filled(*this);
  Call(hook);
  filled.Check();
}

void TMemData::AppendRecord(uint8_t* recBuf) {
  SetToEnd();
  InsertRecord(recBuf);
}

void TMemData::InsertRecord(uint8_t* recBuf) {
  if (!FCachedUpdates) Perform(OnPerformAppend);
  TItemHeader* old = FCurrentItem;
  InsertItem();
  PutRecord(recBuf);
  CommitBlobs(recBuf);
  if (HasSortColumns())  // without a current record the new one stands at an end of the list
    MoveItem(old ? CompareRecords(recBuf, old->Record()) : FCurrentItem->Next ? 1 : -1);
  if (FCachedUpdates && !LocalUpdate) CacheInsert();
  if (!OmitRecord(FCurrentItem)) ++FRecordCount;
  ReorderItems(FCurrentItem);
}

void TMemData::UpdateRecord(uint8_t* recBuf) {
  Assert(FCurrentItem != nullptr, "There is no current record");
  const bool wasHidden = OmitRecord(FCurrentItem);
  if (!FCachedUpdates) {
    Perform(OnPerformUpdate);
    Assert(FCurrentItem != nullptr, "There is no current record");
  } else if (!LocalUpdate) {
    CacheUpdate();
  }
  PutChangedRecord(recBuf, wasHidden);
}

// The new values may take the current record to another place, and into or out of the filter.
void TMemData::PutChangedRecord(uint8_t* recBuf, bool wasHidden) {
  const int direction = HasSortColumns() ? CompareRecords(recBuf, FCurrentItem->Record()) : 0;
  PutRecord(recBuf);
  if (direction) {
    MoveItem(direction);
    ReorderMoved(wasHidden);
  } else {
    CountHidden(wasHidden);
  }
}

void TMemData::ReorderMoved(bool wasHidden) {
  if (FNumbers.InUse()) return CountHidden(wasHidden);
  ReorderAllItems();
  CountWalk(FRecordCount);
  TakeNumbersIfWorth();
}

// Counts the current record out or in when its verdict is another one than before.
void TMemData::CountHidden(bool wasHidden) {
  const bool hidden = OmitRecord(FCurrentItem);
  if (hidden == wasHidden) return;
  FRecordCount += hidden ? -1 : 1;
  ReorderItems(FCurrentItem);
}

// Large values change in place: the record stays counted as it was until the edit ends.
void TMemData::EditRecord(uint8_t* recBuf) {
  const bool hidden = OmitRecord(FCurrentItem);
  TData::EditRecord(recBuf);
  FCurrentItem->FilterState = hidden ? fsHidden : fsShown;
}

void TMemData::PostRecord(uint8_t* recBuf) {
  if (!OnFilterRecord) {
    TData::PostRecord(recBuf);
    return;
  }
  if (FCurrentItem) OmitRecord(FCurrentItem);  // settles whether it was counted, while the filter is there
  const StillFilled filled(*this);
  {
    const ScopedValue unfiltered(OnFilterRecord, nullptr);
    TData::PostRecord(recBuf);
  }
  filled.Check();
  const bool wasHidden = OmitRecord(FCurrentItem);
  FCurrentItem->FilterState = fsUnknown;
  CountHidden(wasHidden);
}

void TMemData::DeleteRecord() {
  Assert(FCurrentItem != nullptr, "There is no current record");
  if (!FCurrentItem->Next) Fetch(false);
  if (FCachedUpdates && !LocalUpdate) {
    CacheDelete();
    return;
  }
  if (!FCachedUpdates) {
    EnsureRecordFetched(FCurrentItem->Record());
    Perform(OnPerformDelete);
  }
  RemoveRecord();
}

void TMemData::RemoveRecord() {
  Assert(FCurrentItem != nullptr, "There is no current record");
  if (!OmitRecord(FCurrentItem)) --FRecordCount;
  const bool wasChanged = FCurrentItem->Status != usUnmodified;
  if (wasChanged) {
    RemoveCacheItem(FindCacheItem(FCurrentItem));
    FreeItemCopy(FCurrentItem->Rollback);
  }
  DeleteItem(FCurrentItem);
  ReorderItems(FCurrentItem);
  if (wasChanged) Call(OnPerformLock);
}

// --- Filters

bool TMemData::AskFilters(TItemHeader* item) {
  const bool hidden = IsFilteredOut(item);
  if (!FFindRecordMode) item->FilterState = hidden ? fsHidden : fsShown;  // a search has filters of its own
  return hidden;
}

bool TMemData::IsFilteredOut(TItemHeader* item) {
  if (FCachedUpdates && !(FFilterItemTypes & (1 << item->Status))) return true;
  const TExpressionNode* condition = FFilter ? FFilter->Root() : nullptr;
  if (!OnFilterRecord && !OnMasterDetailFilter && !condition) return false;

  const StillFilled filled(*this);
  const ScopedValue asking(FAskingFilters, true);
  uint8_t* record = item->Record();
  if (FCalcDataSize > 0 &&
      (OnFilterRecord || OnMasterDetailFilter || (condition && condition->UseCalculated))) {
    uint8_t* full = SortRecBuf(0);
    if (OnCalcRecordFields) {
      OnCalcRecordFields(full, record);
      filled.Check();
    } else {
      FBlockManager.GetRecord(item, full);
    }
    record = full;
  }
  const auto refuses = [&](const std::function<bool(uint8_t*)>& hook) {
    if (!hook) return false;
    const auto held = hook;  // it may be taken away while it runs
    const bool accepted = held(record);
    filled.Check();
    return !accepted;
  };
  FFilterRecBuf = record;
  if (refuses(OnFilterRecord) || refuses(OnMasterDetailFilter)) return true;
  FFilterRecBuf = record;
  return condition && !EvalCondition(condition);
}

void TMemData::FilterUpdated() {
  for (TItemHeader* item = FFirstItem; item; item = item->Next) item->FilterState = fsUnknown;
  ReorderAllItems();
  FEof = FRecordCount == 0;
}

void TMemData::SetFilterItemTypes(int types) {
  if (types == FFilterItemTypes) return;
  FFilterItemTypes = types;
  if (FActive) FilterUpdated();
}

// --- Record numbers

void TMemData::SaveFetchOrder() {
  if (FFetchOrderSaved) return;
  int order = 0;
  for (TItemHeader* item = FFirstItem; item; item = item->Next) item->SavedOrder = ++order;
  FFetchOrderSaved = true;
}

void TMemData::ReorderAllItems() {
  FNumbers.GiveBack(FFirstItem);
  FRecordNoCache.clear();
  FRecordNoOffset = 0;
  int order = 0;
  for (TItemHeader* item = FFirstItem; item; item = item->Next) item->Order = OmitRecord(item) ? 0 : ++order;
  FRecordCount = order;
  if (order > 0 && GetBOF() && GetEOF()) FEof = false;  // the last look found no record
}

// Only the shorter side is numbered anew; the offset keeps the numbers of the other side right.
void TMemData::ReorderItems(TItemHeader* item) {
  FRecordNoCache.clear();
  if (!item) return;
  if (FNumbers.InUse()) {
    const bool shown = !OmitRecord(item);
    if (FNumbers.InUse()) return FNumbers.SetShown(item, shown);  // a filter's handler may have ended it
  }
  int steps = 0;
  TItemHeader* next = item->Next;
  for (; next && OmitRecord(next); next = next->Next) ++steps;
  if (next && next->Order + FRecordNoOffset <= FRecordCount / 2) {
    int order = next->Order;
    for (TItemHeader* at = next->Prev; at; at = at->Prev, ++steps) at->Order = OmitRecord(at) ? 0 : --order;
    FRecordNoOffset = 1 - order;
  } else {
    TItemHeader* prev = item->Prev;
    for (; prev && OmitRecord(prev); prev = prev->Prev) ++steps;
    if (!prev) FRecordNoOffset = 0;
    int order = prev ? prev->Order : 0;
    for (TItemHeader* at = prev ? prev->Next : FFirstItem; at; at = at->Next, ++steps)
      at->Order = OmitRecord(at) ? 0 : ++order;
  }
  CountWalk(steps);
  TakeNumbersIfWorth();
}

void TMemData::TakeNumbers() {
  if (FNumbers.InUse() || FAskingFilters || !KeepsRecords()) return;
  FNumbers.Take(FFirstItem, FRecordNoOffset);
  FRecordNoOffset = 0;
  FWalked = 0;
}

TItemHeader* TMemData::PassHidden(TItemHeader* item, bool forward) const {
  if (FFindRecordMode) return forward ? item->Next : item->Prev;
  return forward ? FNumbers.ShownBehind(item) : FNumbers.ShownBefore(item);
}

void TMemData::RenumberItems(TItemHeader* item, bool backward) {
  FRecordNoCache.clear();
  if (backward) {
    int order = item->Order;
    for (; item; item = item->Prev)
      if (!OmitRecord(item)) item->Order = order--;
    return;
  }
  TItemHeader* prev = item->Prev;
  while (prev && OmitRecord(prev)) prev = prev->Prev;
  int order = prev ? prev->Order : FRecordCount;  // those that were counted may have left the store
  for (; item; item = item->Next) {
    const bool shown = !OmitRecord(item);
    if (FNumbers.InUse())
      FNumbers.SetShown(item, shown);
    else if (shown)
      item->Order = ++order;
    FRecordCount += shown;
  }
}

void TMemData::AddNumbers(TItemHeader* item) {
  if (!FNumbers.InUse()) return;
  for (; item; item = item->Next) FNumbers.Insert(item, true);
}

size_t TMemData::CountShownRecords() {
  if (FRecordNoCache.empty()) TakeNumbersIfWorth();
  if (FRecordNoCache.empty() && FNumbers.InUse()) return static_cast<size_t>(FNumbers.Count());
  if (FRecordNoCache.empty()) {
    CountWalk(FRecordCount);
    FRecordNoCache.reserve(static_cast<size_t>(FRecordCount));
    for (TItemHeader* item = FFirstItem; item; item = item->Next)
      if (!OmitRecord(item)) FRecordNoCache.push_back(item);
  }
  return FRecordNoCache.size();
}

TItemHeader* TMemData::ShownRecord(size_t number) {
  if (FRecordNoCache.empty() && FNumbers.InUse()) return FNumbers.At(static_cast<int>(number));
  CountShownRecords();  // a handler may have changed the list since
  return FRecordNoCache[number - 1];
}

// Fetches it when it is not here yet, which may end the records that are.
TItemHeader* TMemData::NextItem(TItemHeader* item) {
  if (item->Next) return item->Next;
  if (!Fetch(false)) return nullptr;
  return FBlockManager.IsUsedItem(item) ? item->Next : FFirstItem;
}

void TMemData::VisitRecords(const std::function<bool(TItemHeader& item)>& visit) {
  const KeepCursor keep(*this);
  const StillFilled filled(*this);
  SetToBegin();
  for (TItemHeader* item = FFirstItem || Fetch() ? FFirstItem : nullptr; item; item = NextItem(item)) {
    const bool found = visit(*item);
    filled.Check();
    if (found) return;
  }
}

void TMemData::SetRecordNo(int recNo) {
  if (recNo < 1 || !FFirstItem) return;
  if (static_cast<size_t>(recNo) <= FRecordNoCache.size()) {
    FCurrentItem = FRecordNoCache[static_cast<size_t>(recNo) - 1];
    return;
  }
  TItemHeader* last = FLastItem;
  while (last && OmitRecord(last)) last = BeforeHidden(last);
  if (!last) return;
  TakeNumbersIfWorth();
  if (TItemHeader* const item = FNumbers.InUse() ? FNumbers.At(recNo) : nullptr) {
    FCurrentItem = item;
    return;
  }
  TItemHeader* from = FFirstItem;
  int distance = recNo;
  if (FCurrentItem && !OmitRecord(FCurrentItem) && std::abs(RecordNoOf(FCurrentItem) - recNo) <= distance) {
    from = FCurrentItem;
    distance = std::abs(RecordNoOf(FCurrentItem) - recNo);
  }
  if (std::abs(RecordNoOf(last) - recNo) < distance) from = last;

  CountWalk(distance);
  const bool forward = from == FFirstItem || RecordNoOf(from) < recNo;
  while (from && (OmitRecord(from) || RecordNoOf(from) != recNo))
    from = forward ? NextItem(from) : from->Prev;
  if (from) FCurrentItem = from;
}

// --- Bookmarks. Their item may be gone, and its memory too: the block manager knows.

void TMemData::GetBookmark(TRecBookmark& bookmark) {
  bookmark.RefreshIteration = FRefreshIteration;
  bookmark.Item = FCurrentItem;
  bookmark.Serial = FCurrentItem ? FCurrentItem->Serial : 0;
  bookmark.Order = FCurrentItem ? GetRecordNo() : -1;
}

bool TMemData::HasItem(const TRecBookmark* bookmark) const {
  return bookmark && bookmark->RefreshIteration == FRefreshIteration && bookmark->Item &&
         (bookmark->Item == FCurrentItem || FBlockManager.IsUsedItem(bookmark->Item)) &&
         bookmark->Item->Serial == bookmark->Serial;
}

// A record that has left this filling of the store is no more: its number may be another's by now. Of an earlier
// filling only the number is known.
bool TMemData::GoesByNumber(const TRecBookmark* bookmark) const {
  return bookmark && (IsScrollable() || bookmark->RefreshIteration != FRefreshIteration);
}

void TMemData::SetToBookmark(const TRecBookmark* bookmark) {
  if (HasItem(bookmark)) {
    FCurrentItem = bookmark->Item;
    FBof = FEof = false;
  } else if (GoesByNumber(bookmark)) {
    TData::SetToBookmark(bookmark);
  } else {
    FCurrentItem = nullptr;
  }
}

bool TMemData::BookmarkValid(const TRecBookmark* bookmark) {
  if (HasItem(bookmark)) return !OmitRecord(bookmark->Item);
  return GoesByNumber(bookmark) && bookmark->Order > 0 && bookmark->Order <= FRecordCount;
}

int TMemData::CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) {
  if (HasItem(a) && HasItem(b)) {
    if (a->Item == b->Item) return 0;
    const auto order = [&](const TItemHeader* item) {
      return FNumbers.InUse() ? FNumbers.NumberOf(item) : item->Order;
    };
    return (order(a->Item) > order(b->Item)) - (order(a->Item) < order(b->Item));
  }
  return TData::CompareBookmarks(a, b);
}

}  // namespace tervak

// Changes that wait in the store until ApplyUpdates sends them to the database.
//
// The cache list has an entry for every changed record, in the order of the first changes. A modified
// record keeps its old values in a copy (Rollback) that is not in the record list. Applied changes stay in
// the cache until CommitUpdates settles them, so that they can be pending again when a transaction is rolled back.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <span>

#include "tervak/common/memory.h"
#include "tervak/recordstore/mem_data.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

namespace {

bool IsApplied(const TCacheItem* entry) { return entry->Item->UpdateResult == uaApplied; }

TUpdateKind KindOf(TUpdateStatus status) {
  Assert(status != usUnmodified, "An unchanged record is in the cache");
  return status == usModified ? ukModify : status == usInserted ? ukInsert : ukDelete;
}

}  // namespace

// --- Copies of records

TItemHeader* TMemData::CopyItem(TItemHeader* item) {
  TItemHeader* copy = FBlockManager.AllocItem();
  InitItem(copy);
  FBlockManager.CopyRecord(item, copy);
  AddRefComplexFields(copy->Record());
  return copy;
}

void TMemData::FreeItemCopy(TItemHeader*& copy) {
  if (!copy) return;
  FreeComplexFields(copy->Record(), true);
  FBlockManager.FreeItem(std::exchange(copy, nullptr));
}

// --- The cache list

void TMemData::AddCacheItem(TItemHeader* item) {
  auto* entry = new TCacheItem{item};
  entry->Prev = FCacheTail;
  (FCacheTail ? FCacheTail->Next : FCacheHead) = entry;
  FCacheTail = entry;
  if (!FCacheEntries.empty()) FCacheEntries.emplace(item, entry);
}

// Once a search is long, the entries are found by their items.
TCacheItem* TMemData::FindCacheItem(const TItemHeader* item) {
  constexpr int kLongSearch = 256;
  if (FCacheTail && FCacheTail->Item == item) return FCacheTail;  // mostly it was changed just now
  if (FCacheEntries.empty()) {
    int steps = 0;
    TCacheItem* entry = FCacheHead;
    while (entry && entry->Item != item && ++steps < kLongSearch) entry = entry->Next;
    if (!entry || entry->Item == item) return entry;
    for (entry = FCacheHead; entry; entry = entry->Next) FCacheEntries.emplace(entry->Item, entry);
  }
  const auto found = FCacheEntries.find(item);
  return found == FCacheEntries.end() ? nullptr : found->second;
}

void TMemData::RemoveCacheItem(TCacheItem* entry) {
  if (!entry) return;
  (entry->Prev ? entry->Prev->Next : FCacheHead) = entry->Next;
  (entry->Next ? entry->Next->Prev : FCacheTail) = entry->Prev;
  FreeCacheItem(entry);
}

void TMemData::FreeCacheItem(TCacheItem* entry) {
  ++FCacheChanges;
  if (!FCacheEntries.empty()) FCacheEntries.erase(entry->Item);
  FreeSent(*entry);
  delete entry;
}

void TMemData::FreeSent(TCacheItem& entry, size_t from) {
  for (size_t i = from; i < entry.Sent.size(); ++i) FreeItemCopy(entry.Sent[i].Before);
  entry.Sent.resize(from);
}

// --- Recording changes

void TMemData::CacheInsert() {
  FCurrentItem->Status = usInserted;
  FCurrentItem->UpdateResult = uaNotApplied;
  AddCacheItem(FCurrentItem);
}

// A blob that was edited in place keeps its old value itself: that one goes to the copies of the current record.
void TMemData::SplitBlob(const TFieldDesc* field, TBlob& blob) {
  std::vector<TItemHeader*> copies = {FCurrentItem->Rollback};
  for (const TSentChange& sent : FindCacheItem(FCurrentItem)->Sent)
    if (sent.Before) copies.push_back(sent.Before);
  std::erase_if(copies, [&](const TItemHeader* copy) { return FindBlob(field, copy->Record()) != &blob; });
  if (copies.empty()) return;
  {
    const RollbackUse before(blob, true);
    Quietly([&] { blob.KeepValue(); });  // not read yet, it can still be: without a connection it is lost
  }
  const Ref<TBlob> old = NewShared<TBlob>(blob.IsUnicode());
  old->SetData(blob.Rollback());
  blob.Commit();
  for (TItemHeader* copy : copies) {
    SetBlob(field, copy->Record(), Ref<TBlob>(old));
    blob.Release();
  }
}

void TMemData::CacheUpdate() {
  TItemHeader* const item = FCurrentItem;
  if (item->Status == usUnmodified) AddCacheItem(item);
  if (item->Status != usInserted || item->UpdateResult == uaApplied) {
    item->Status = usModified;
    if (!item->Rollback) item->Rollback = CopyItem(item);
    ForBlobs([&](const TFieldDesc* field) {
      // Not by GetBlob: that would note in the copies, too, that the changed object is no null.
      if (TBlob* const blob = FindBlob(field, item->Record()); blob && blob->HasRollback())
        SplitBlob(field, *blob);
    });
  }
  item->UpdateResult = uaNotApplied;
}

void TMemData::CacheDelete() {
  TItemHeader* const item = FCurrentItem;
  if (item->Status == usDeleted) return;
  const bool shown = !OmitRecord(item), mayMove = item->Status == usModified && HasSortColumns();
  if (item->Status == usInserted && item->UpdateResult != uaApplied) {
    RemoveCacheItem(FindCacheItem(item));
    DeleteItem(item);
    if (shown) --FRecordCount;
  } else {
    if (item->Status == usUnmodified) AddCacheItem(item);
    if (item->Status == usModified) RestoreRollback(item);
    item->Status = usDeleted;
    item->UpdateResult = uaNotApplied;
    item->FilterState = fsUnknown;
    if (shown && OmitRecord(item)) --FRecordCount;
  }
  if (mayMove && !FNumbers.InUse())
    ReorderAllItems();
  else
    ReorderItems(FCurrentItem);
}

// --- Taking changes back

void TMemData::RestoreRollback(TItemHeader* item) {
  TItemHeader* const old = item->Rollback;
  if (!old) return;
  // The record keeps its blob objects and takes over the old values.
  ForBlobs([&](const TFieldDesc* field) {
    TBlob* blob = GetBlob(field, item->Record());
    TBlob* oldBlob = GetBlob(field, old->Record());
    if (blob == oldBlob) return;
    // The next edit works in place, and what was sent before may share the old value.
    if (oldBlob->RefCount() > 1) {
      const Ref<TBlob> own = blob->CreateClone();
      oldBlob->Data()->MoveTo(*own->Data());  // which leaves a copy
      blob->SetData(own->Data());
    } else {
      blob->SetData(oldBlob->Data());
    }
    SetBlob(field, old->Record(), Ref<TBlob>(blob));
    oldBlob->Release();
  });
  const int direction = HasSortColumns() ? CompareRecords(old->Record(), item->Record()) : 0;
  FreeComplexFields(item->Record(), true);
  FBlockManager.CopyRecord(old, item);
  item->Rollback = nullptr;
  FBlockManager.FreeItem(old);
  if (direction != 0) {
    TItemHeader* const current = std::exchange(FCurrentItem, item);
    MoveItem(direction);
    FCurrentItem = current;
  }
}

// Takes back what waits. What was applied stays, and in the cache, too, as long as a rollback can undo it.
void TMemData::RevertItem(TCacheItem* entry) {
  if (IsApplied(entry)) return;
  TItemHeader* const item = entry->Item;
  if (item->Status == usInserted) {
    RemoveCacheItem(entry);
    DeleteItem(item);
  } else {
    if (item->Status == usModified) RestoreRollback(item);
    item->FilterState = fsUnknown;
    if (entry->Sent.empty()) {
      item->Status = usUnmodified;
      item->UpdateResult = uaNotApplied;
      RemoveCacheItem(entry);
    } else {
      item->Status = entry->Sent.back().Status;
      item->UpdateResult = uaApplied;
      if (item->Status == usModified) item->Rollback = CopyItem(item);
    }
  }
}

void TMemData::RevertRecord() {
  TCacheItem* const entry = FindCacheItem(FCurrentItem);
  if (!entry) return;
  RevertItem(entry);
  ReorderAllItems();
  Call(OnPerformLock);
}

void TMemData::CancelUpdates() {
  if (!FCacheHead) return;
  for (TCacheItem *entry = FCacheHead, *next; entry; entry = next) {
    next = entry->Next;
    RevertItem(entry);
  }
  ReorderAllItems();
  Call(OnPerformLock);
}

uint64_t TMemData::NextMoment() {
  static std::atomic<uint64_t> last = 0;
  return ++last;
}

void TMemData::RestoreUpdates(uint64_t moment) {
  bool restored = false;
  for (TCacheItem *entry = FCacheHead, *next; entry; entry = next) {
    next = entry->Next;
    const auto undone = std::ranges::find_if(entry->Sent, [&](auto& sent) { return sent.Moment > moment; });
    if (undone == entry->Sent.end()) continue;
    restored = true;
    TItemHeader* const item = entry->Item;
    const bool wasInserted = undone->Status == usInserted;
    if (wasInserted && item->Status == usDeleted) {  // neither the user nor the database has it
      RemoveCacheItem(entry);
      DeleteItem(item);
      continue;
    }
    item->UpdateResult = uaNotApplied;
    item->FilterState = fsUnknown;
    if (wasInserted || undone->Before) {
      FreeItemCopy(item->Rollback);
      item->Rollback = std::exchange(undone->Before, nullptr);
      if (item->Status == usDeleted)
        RestoreRollback(item);
      else
        item->Status = wasInserted ? usInserted : usModified;
    }
    FreeSent(*entry, static_cast<size_t>(undone - entry->Sent.begin()));
  }
  if (restored) ReorderAllItems();
}

void TMemData::UpdatesCommitted() {
  for (TCacheItem* entry = FCacheHead; entry; entry = entry->Next) FreeSent(*entry);
}

void TMemData::InsertsCommitted(size_t most, const TCountStored& countStored) {
  const StillFilled filled(*this);
  const int changes = FCacheChanges;
  using TEntries = std::span<TCacheItem* const>;
  // `asLast`: with the values that were sent last; else as they were inserted, and then later changes are not stored.
  // False: the cache was changed meanwhile.
  const std::function<bool(TEntries, bool)> settle = [&](TEntries entries, bool asLast) {
    std::vector<TSentRecord> records;
    for (const TCacheItem* entry : entries) {
      const std::vector<TSentChange>& sent = entry->Sent;
      TItemHeader* item = entry->Item->Rollback ? entry->Item->Rollback : entry->Item;
      if (!asLast && sent[1].Before) item = sent[1].Before;
      records.push_back({item->Record(), sent[0].Identity, asLast && sent.size() > 1});
    }
    const size_t stored = countStored(records);
    if (!filled || FCacheChanges != changes) return false;
    if (stored > 0 && stored < entries.size()) {
      const size_t half = entries.size() / 2;
      return settle(entries.first(half), asLast) && settle(entries.subspan(half), asLast);
    }
    if (stored > 0)
      for (TCacheItem* entry : entries)
        asLast ? FreeSent(*entry) : void(entry->Sent.erase(entry->Sent.begin()));
    return true;
  };
  for (const bool asLast : {true, false}) {
    std::vector<TCacheItem*> inserts;
    for (TCacheItem* entry = FCacheHead; entry; entry = entry->Next)
      if (!entry->Sent.empty() && entry->Sent.front().Status == usInserted &&
          (asLast ? entry->Sent.back().Status != usDeleted : entry->Sent.size() > 1))
        inserts.push_back(entry);
    for (TEntries left = inserts; !left.empty();) {
      const size_t count = std::min(most, left.size());
      if (!settle(left.first(count), asLast)) return;
      left = left.subspan(count);
    }
  }
}

void TMemData::RefreshRecord(uint8_t* recBuf) {
  Assert(FCurrentItem, "There is no current record");
  const bool wasHidden = OmitRecord(FCurrentItem);
  const RecBufHolder old(*this);
  FBlockManager.GetRecord(FCurrentItem, old);
  TCacheItem* const entry = FindCacheItem(FCurrentItem);
  const bool mayBeUndone = entry && IsApplied(entry) && !entry->Sent.empty();
  FreeItemCopy(FCurrentItem->Rollback);
  if (!mayBeUndone) {
    RemoveCacheItem(entry);
    FCurrentItem->Status = usUnmodified;
    FCurrentItem->UpdateResult = uaNotApplied;
  }
  PutChangedRecord(recBuf, wasHidden);
  if (FCurrentItem->Status == usModified) FCurrentItem->Rollback = CopyItem(FCurrentItem);
  FreeComplexFields(old, true);
}

// --- Questions

TUpdateStatus TMemData::GetUpdateStatus() { return FCurrentItem ? FCurrentItem->Status : usUnmodified; }
TUpdateAction TMemData::GetUpdateResult() { return FCurrentItem ? FCurrentItem->UpdateResult : uaNotApplied; }

bool TMemData::GetUpdatesPending() {
  for (const TCacheItem* entry = FCacheHead; entry; entry = entry->Next)
    if (!IsApplied(entry)) return true;
  return false;
}

bool TMemData::HasModifiedOrDeleted() {
  for (const TCacheItem* entry = FCacheHead; entry; entry = entry->Next)
    if (!IsApplied(entry) && entry->Item->Status != usInserted) return true;
  return false;
}

void TMemData::GetOldRecord(uint8_t* recBuf) {
  if (!FCurrentItem) return;
  FBlockManager.GetRecord(FCurrentItem->Rollback ? FCurrentItem->Rollback : FCurrentItem, recBuf);
}

void TMemData::SetCacheRecBuf(uint8_t* newRecBuf, uint8_t* oldRecBuf) {
  FNewCacheRecBuf = newRecBuf;
  FOldCacheRecBuf = oldRecBuf;
}

// --- Applying

void TMemData::ApplyUpdates(int kinds) {
  if (!FCachedUpdates) return;
  Assert(FNewCacheRecBuf && FOldCacheRecBuf, "There are no buffers for the records to apply");
  // A hook may close the store, and may take entries out of the cache.
  const StillFilled filled(*this);
  const auto isDue = [&](const TCacheItem* entry) {
    return entry->Step == TCacheItem::Waiting && !IsApplied(entry) &&
           (UpdateKinds(KindOf(entry->Item->Status)) & kinds);
  };
  const auto nextDue = [&](TCacheItem* entry) {
    while (entry && !isDue(entry)) entry = entry->Next;
    return entry;
  };

  for (TCacheItem* entry = FCacheHead; entry; entry = entry->Next) {
    entry->Step = TCacheItem::Waiting;
    if (!IsApplied(entry) && !isDue(entry)) entry->Item->UpdateResult = uaFail;
  }
  TRecBookmark remembered;
  GetBookmark(remembered);
  try {
    for (TCacheItem* entry = nextDue(FCacheHead); entry;) {
      const int changes = FCacheChanges;
      const TUpdateAction action = ApplyItem(entry, !nextDue(entry->Next));
      if (!filled) return;
      const bool fromStart = FCacheChanges != changes || action == uaRetry;
      entry = nextDue(fromStart ? FCacheHead : entry);
    }
    Call(OnApplyUpdatesDone);
    if (filled) SettleBatch(uaApplied);
  } catch (...) {
    if (filled) {  // the failing record stays current
      SettleBatch(uaFail);
      ReorderAllItems();
    }
    throw;
  }
  if (!filled) return;
  if (!remembered.Item || HasItem(&remembered)) FCurrentItem = remembered.Item;
  ReorderAllItems();
  Call(OnPerformUnLock);
}

// Sends one record and notes the outcome.
TUpdateAction TMemData::ApplyItem(TCacheItem* entry, bool isLast) {
  TItemHeader* const item = entry->Item;
  const TUpdateKind kind = KindOf(item->Status);
  const StillFilled filled(*this);
  const int changes = FCacheChanges;
  FCurrentItem = item;
  FBatchSent = false;
  SentIdentity.clear();
  FBlockManager.GetRecord(item, FNewCacheRecBuf);
  FBlockManager.GetRecord(kind == ukModify && item->Rollback ? item->Rollback : item, FOldCacheRecBuf);
  // The hook may write values of its own into the new record, which then become the record's.
  AddRefComplexFields(FNewCacheRecBuf);
  uint8_t* const newRecord = FNewCacheRecBuf;
  std::vector<int> objects;  // where it holds them, should the hook close the store and drop the fields
  for (const TFieldDesc* field : *FFields)
    if ((field->IsSharedObject() || field->DataType() == dtVariant) && !field->HasParent() &&
        field->FieldDescKind != fdkCalculated)
      objects.push_back(field->DataOffset);

  TUpdateAction action = uaFail;
  const auto finish = [&](bool succeeded) {
    if (!filled) {  // the texts went with their heap
      for (const int offset : objects)
        if (auto* object = Marshal::ReadPtr<TSharedObject>(newRecord, offset)) object->Release();
      return;
    }
    bool cached = FCacheChanges == changes;
    for (const TCacheItem* e = cached ? nullptr : FCacheHead; e && !cached; e = e->Next) cached = e == entry;
    if (!cached) {
      // The record was settled by the hook, perhaps with the very contents of the buffer.
      if (!FBlockManager.IsUsedItem(item) ||
          std::memcmp(item->Record(), FNewCacheRecBuf, static_cast<size_t>(FDataSize)) != 0)
        FreeComplexFields(FNewCacheRecBuf, true);
      return;
    }
    if (succeeded && action != uaSkip && kind != ukDelete)
      TakeNewRecord(item, FNewCacheRecBuf);
    else
      FreeComplexFields(FNewCacheRecBuf, true);
    if (FBatchSent && action != uaBatched) SettleBatch(action);
    item->UpdateResult = action;
    if (action == uaApplied) KeepSentValues(entry, std::move(SentIdentity));
    entry->Step = action == uaBatched ? TCacheItem::Held
                  : action == uaRetry ? TCacheItem::Waiting
                                      : TCacheItem::Done;
  };
  try {
    if (OnApplyRecord) OnApplyRecord(kind, action, isLast);
  } catch (...) {
    finish(false);
    throw;
  }
  finish(true);
  return action;
}

void TMemData::TakeNewRecord(TItemHeader* item, uint8_t* newRecord) {
  const int direction = HasSortColumns() ? CompareRecords(newRecord, item->Record()) : 0;
  FreeComplexFields(item->Record(), true);
  FBlockManager.PutRecord(item, newRecord);
  item->FilterState = fsUnknown;
  const ScopedValue current(FCurrentItem, item);
  MoveItem(direction);
}

void TMemData::CompleteSent(const TRecBookmark& record, const std::function<void(uint8_t* recBuf)>& write) {
  if (!HasItem(&record)) return;
  if (FBatchSent && record.Item == FCurrentItem) return write(FNewCacheRecBuf);  // which it takes afterwards
  const RecBufHolder values(*this);
  FBlockManager.GetRecord(record.Item, values);
  AddRefComplexFields(values);
  try {
    write(values);
  } catch (...) {
    FreeComplexFields(values, true);
    throw;
  }
  TakeNewRecord(record.Item, values);
}

// From now on a revert leads back to what was sent, and RestoreUpdates to what was there before.
void TMemData::KeepSentValues(TCacheItem* entry, String identity) {
  TItemHeader* const item = entry->Item;
  entry->Sent.push_back(
      {NextMoment(), item->Status, std::exchange(item->Rollback, nullptr), std::move(identity)});
  if (item->Status == usModified) item->Rollback = CopyItem(item);
}

// The outcome for the records that a batch held.
void TMemData::SettleBatch(TUpdateAction action) {
  for (TCacheItem* entry = FCacheHead; entry; entry = entry->Next) {
    if (entry->Step != TCacheItem::Held) continue;
    entry->Item->UpdateResult = action;
    if (action == uaApplied) KeepSentValues(entry);
    entry->Step = action == uaRetry ? TCacheItem::Waiting : TCacheItem::Done;
  }
}

void TMemData::CommitUpdates() {
  const StillFilled filled(*this);
  if (GetUpdatesPending()) ApplyUpdates(UpdateKinds(ukModify, ukInsert, ukDelete));
  if (filled) SettleApplied();
}

void TMemData::SettleApplied() {
  bool settled = false;
  for (TCacheItem *entry = FCacheHead, *next; entry; entry = next) {
    next = entry->Next;
    if (!IsApplied(entry)) continue;
    TItemHeader* const item = entry->Item;
    FreeItemCopy(item->Rollback);
    if (item->Status == usDeleted) {
      DeleteItem(item);
    } else {
      item->Status = usUnmodified;
      item->UpdateResult = uaNotApplied;
      item->FilterState = fsUnknown;
    }
    RemoveCacheItem(entry);
    settled = true;
  }
  if (settled) ReorderAllItems();
}

}  // namespace tervak

// TMemData, the record store that holds its records in memory: a list of items in the order in which they
// are shown, with a cursor, record numbers, bookmarks, filters, a local sort order and cached updates.
//
// Record number = Order + FRecordNoOffset. Shown items have consecutive numbers from 1; hidden ones have
// Order 0. An item's FilterState keeps the filters' verdict until the record or the filters change.
//
// Single changes number the records anew up to the nearer end of the list. Once many such walks were long, FNumbers
// takes over the numbers, until the next change of the whole list.
#pragma once

#include <unordered_map>

#include "tervak/recordstore/data.h"
#include "tervak/recordstore/record_blocks.h"
#include "tervak/recordstore/record_numbers.h"

namespace tervak {

struct TSortColumn {
  TFieldDesc* FieldDesc = nullptr;
  bool DescendingOrder = false;
  TSortType SortType = stCaseSensitive;
};

struct TSentChange {  // one that was applied and that a rollback can still undo
  uint64_t Moment;    // see TMemData::NextMoment
  TUpdateStatus Status;
  TItemHeader* Before;  // of a modified record: what the database had; owned
  String Identity;      // of an inserted one, see TMemData::SentIdentity
};

struct TSentRecord {  // an inserted record, as it was sent
  uint8_t* Record;
  String Identity;  // see TMemData::SentIdentity
  bool WasEdited;   // and sent again, so that only its values tell whether that is stored, too
};

struct TCacheItem {  // a record with a cached change, in the order of the first changes
  TItemHeader* Item = nullptr;
  std::vector<TSentChange> Sent = {};  // the oldest first
  TCacheItem *Prev = nullptr, *Next = nullptr;
  enum { Waiting, Held, Done } Step = Waiting;  // in the present ApplyUpdates; Held = in a batch
};

class TMemData : public TData {
 public:
  TMemData() = default;

  void InitData() override;
  void FreeData() override;
  void Reopen() override;
  void InitFields() override;
  void ClearFields() override;

  void GetRecord(uint8_t* recBuf) override;
  void GetNextRecord(uint8_t* recBuf) override;
  void GetPriorRecord(uint8_t* recBuf) override;
  void PutRecord(uint8_t* recBuf) override;
  void AppendRecord(uint8_t* recBuf) override;
  void InsertRecord(uint8_t* recBuf) override;
  void UpdateRecord(uint8_t* recBuf) override;
  void DeleteRecord() override;
  void EditRecord(uint8_t* recBuf) override;
  void PostRecord(uint8_t* recBuf) override;
  void RemoveRecord();  // the current record, without the database
  // New contents of the current record, from the database: the record takes over the values in the buffer and
  // gives up its own, and its cached change.
  void RefreshRecord(uint8_t* recBuf);
  bool GetEOF() override { return FEof && !FCurrentItem; }
  bool GetBOF() override { return FBof && !FCurrentItem; }
  void SetToBegin() override;
  void SetToEnd() override;
  int GetRecordNo() override { return FCurrentItem ? RecordNoOf(FCurrentItem) : 0; }
  void SetRecordNo(int recNo) override;  // a number that is not there leaves the cursor

  void GetBookmark(TRecBookmark& bookmark) override;
  void SetToBookmark(const TRecBookmark* bookmark) override;
  bool BookmarkValid(const TRecBookmark* bookmark) override;
  int CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) override;

  void FilterUpdated() override;
  void SetFilterItemTypes(int types) override;
  bool OmitRecord(TItemHeader* item) {  // whether the record is hidden
    if (!item) return true;
    return item->FilterState == fsUnknown || FFindRecordMode ? AskFilters(item)
                                                             : item->FilterState == fsHidden;
  }
  // Calls `visit` with one record after another, hidden ones too, until it answers true. Brings those that are
  // still to come; the cursor ends where it was.
  void VisitRecords(const std::function<bool(TItemHeader& item)>& visit);
  bool IsFilteredOut(TItemHeader* item);  // by what the filters say now

  // --- Cached updates
  TUpdateStatus GetUpdateStatus() override;
  TUpdateAction GetUpdateResult() override;
  bool GetUpdatesPending() override;
  bool HasModifiedOrDeleted() override;
  void SetCacheRecBuf(uint8_t* newRecBuf, uint8_t* oldRecBuf) override;
  void ApplyUpdates(int kinds) override;
  // For OnApplyRecord: the batch that it collected goes out now, so that its answer holds for the records
  // answered with uaBatched before, too. Without this call an answer is for its own record only.
  void BatchSent() { FBatchSent = true; }
  // Lets `write` put values that a batch has returned into one of its records.
  void CompleteSent(const TRecBookmark& record, const std::function<void(uint8_t* recBuf)>& write);
  void CommitUpdates() override;
  void CancelUpdates() override;
  // The database has undone what was applied after a moment: it is pending again.
  void RestoreUpdates(uint64_t moment = 0);
  void UpdatesCommitted();  // no rollback concerns them from now on
  // The same for inserted records that the database has, although it was rolled back. `countStored` says how many of
  // them there are, and is asked for up to `most` at a time.
  using TCountStored = std::function<size_t(const std::vector<TSentRecord>&)>;
  void InsertsCommitted(size_t most, const TCountStored& countStored);
  // For OnApplyRecord: what the database calls the row that it has inserted, when no field takes that.
  String SentIdentity;
  static uint64_t NextMoment();
  void RevertRecord() override;
  void GetOldRecord(uint8_t* recBuf) override;

  // --- Local sorting: "NAME DESC CIS; [ORDER DATE], ID". Raises "Field %s not found" and
  // "Invalid IndexFieldNames format!".
  const String& IndexFieldNames() const { return FIndexFieldNames; }
  virtual void SetIndexFieldNames(const String& value);
  virtual void SortItems();
  int GetIndexFieldCount() const { return static_cast<int>(FIndexFields.size()); }
  const TSortColumn& GetIndexField(int index) const { return FIndexFields[index]; }
  int CompareRecords(uint8_t* a, uint8_t* b);  // by the sort columns

  // --- For datasets and providers
  virtual bool Fetch(bool /*fetchBack*/ = false) { return false; }  // brings further records
  int RefreshIteration() const { return FRefreshIteration; }        // number of this filling of the store
  int FetchedRows() const { return FFetchedRows; }
  TItemHeader* FirstItem() const { return FFirstItem; }
  TItemHeader* CurrentItem() const { return FCurrentItem; }
  void SetCurrentItem(TItemHeader* item) { FCurrentItem = item; }
  TBlockManager& BlockManager() { return FBlockManager; }
  size_t CountShownRecords();               // ready for ShownRecord
  TItemHeader* ShownRecord(size_t number);  // from 1 to their count
  // Computes calculated fields that are kept in the records; null = from the first, to the last.
  void RecalcItems(TItemHeader* from = nullptr, TItemHeader* to = nullptr);
  void RecalcRecord(uint8_t* record);  // the same for one that is about to come into the store

 protected:
  // Hooks may close the store that calls them, and even open it anew. What was in hand is gone then, and nothing
  // of it is touched.
  class StillFilled {
   public:
    explicit StillFilled(const TMemData& data) : FData(data), FIteration(data.FRefreshIteration) {}
    explicit operator bool() const { return FData.FRefreshIteration == FIteration; }
    void Check() const;  // "The records were closed while they were in use"

   private:
    const TMemData& FData;
    const int FIteration;
  };
  class KeepCursor;                                 // puts it back where it stood
  void Perform(const std::function<void()>& hook);  // one that writes a change, and may close the store

  // The cursor also goes back on the server: records that have left the store come again, by their numbers.
  virtual bool IsScrollable() const { return false; }
  virtual bool KeepsRecords() const { return true; }  // until it is closed: no record leaves it to make room

  void AfterConstruction() override;
  void CopyCurrentRecord(uint8_t* recBuf) override;
  virtual void InitItem(TItemHeader* item);
  virtual void DeleteItem(TItemHeader* item);
  TItemHeader* AppendItem();  // not initialised but for its header
  TItemHeader* InsertItem();  // before the current one; becomes current
  // Numbers anew after a change of the list at `item`: an insert, or a removal before or behind it.
  void ReorderItems(TItemHeader* item);
  void ReorderAllItems();  // and counts the shown ones
  void SaveFetchOrder();   // into SavedOrder, from 1; once, before the list is first sorted
  // For items that were linked by a fetch: numbers from `item` on.
  void RenumberItems(TItemHeader* item, bool backward);
  void AddNumbers(TItemHeader* item);  // the same, before their filters are asked: `item` and those behind it
  int RecordNoOf(const TItemHeader* item) const {
    return FNumbers.InUse() ? FNumbers.NumberOf(item) : item->Order + FRecordNoOffset;
  }
  // The next or the previous record to look at after a hidden one. Runs of hidden records are left out, except in a
  // search that asks the filters anew.
  [[gnu::noinline]] TItemHeader* PassHidden(TItemHeader* item,
                                            bool forward) const;  // inlined, it slows every walk
  TItemHeader* BehindHidden(TItemHeader* item) const {
    return FNumbers.InUse() ? PassHidden(item, true) : item->Next;
  }
  TItemHeader* BeforeHidden(TItemHeader* item) const {
    return FNumbers.InUse() ? PassHidden(item, false) : item->Prev;
  }
  bool HasSortColumns() const { return !FIndexFields.empty(); }

  // record_sort.cpp
  virtual void CheckIndexFields() {}  // raises when the store cannot be sorted
  virtual void InitSortColumn(TSortColumn& column);
  void ParseIndexFieldNames();
  void ClearIndexFields();
  void MoveItem(int direction);    // the current item to its place: < 0 towards the start, > 0 the end
  uint8_t* SortRecBuf(int index);  // 0 or 1; DataSize + CalcDataSize bytes, kept until the fields change

  // cached_updates.cpp. The first three do the cached part of a change to the current record.
  void CacheInsert();
  void CacheUpdate();
  void SplitBlob(const TFieldDesc* field, TBlob& blob);
  void CacheDelete();  // includes renumbering
  void AddCacheItem(TItemHeader* item);
  TCacheItem* FindCacheItem(const TItemHeader* item);
  void RemoveCacheItem(TCacheItem* entry);  // null: does nothing
  void FreeCacheItem(TCacheItem* entry);
  void FreeSent(TCacheItem& entry, size_t from = 0);
  void SettleApplied();
  void RestoreRollback(TItemHeader* item);
  void RevertItem(TCacheItem* entry);        // the caller renumbers
  TItemHeader* CopyItem(TItemHeader* item);  // not in the list; holds the values that the record points to
  void FreeItemCopy(TItemHeader*& copy);
  TUpdateAction ApplyItem(TCacheItem* entry, bool isLast);
  void TakeNewRecord(TItemHeader* item, uint8_t* newRecord);
  void KeepSentValues(TCacheItem* entry, String identity = {});  // see SentIdentity
  void SettleBatch(TUpdateAction action);

  TBlockManager FBlockManager;
  TItemHeader* FFirstItem = nullptr;
  TItemHeader* FLastItem = nullptr;
  TItemHeader* FCurrentItem = nullptr;  // null before the first and behind the last
  TCacheItem* FCacheHead = nullptr;
  TCacheItem* FCacheTail = nullptr;
  uint8_t* FNewCacheRecBuf = nullptr;  // not owned
  uint8_t* FOldCacheRecBuf = nullptr;
  std::unordered_map<const TItemHeader*, TCacheItem*> FCacheEntries;  // all or none: see FindCacheItem
  std::vector<TSortColumn> FIndexFields;
  String FIndexFieldNames;
  std::vector<TItemHeader*> FRecordNoCache;  // empty = to be filled
  TRecordNumbers FNumbers;
  Bytes FSortRecBufs[2];
  int FRefreshIteration = 0;
  uint32_t FLastSerial = 0;
  int FFetchedRows = 0;
  bool FFetchOrderSaved = false;
  bool FBatchSent = false;
  int FCacheChanges = 0;  // entries taken out so far

 private:
  bool FAskingFilters = false;  // perhaps for new numbers
  int64_t FWalked = 0;          // items that were passed in long walks, which FNumbers would save

  void CountWalk(int steps) {
    constexpr int kLongWalk = 256;
    if (steps >= kLongWalk) FWalked += steps;
  }
  void TakeNumbersIfWorth() {
    constexpr int kManySteps = 10000;
    if (FWalked >= kManySteps) TakeNumbers();
  }
  void TakeNumbers();
  bool AskFilters(TItemHeader* item);
  void ReorderMoved(bool wasHidden);
  TItemHeader* NextItem(TItemHeader* item);
  void PutChangedRecord(uint8_t* recBuf, bool wasHidden);
  void CountHidden(bool wasHidden);
  bool HasItem(const TRecBookmark* bookmark) const;  // its item is still in use
  bool GoesByNumber(const TRecBookmark* bookmark) const;
};

}  // namespace tervak

// How rows get from a provider's cursor into the record store, a block at a time.

#include "tervak/common/memory.h"
#include "tervak/provider/record_set.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

bool TCRRecordSet::IsFetchIdle() const {
  const TCursorState state = FCommand->GetCursorState();
  return state == csInactive || state == csFetched;
}

void TCRRecordSet::FetchAll() {
  while (Fetch()) {
  }
}

// A record of before a refresh may still have to come.
bool TCRRecordSet::BookmarkValid(const TRecBookmark* bookmark) {
  if (bookmark && bookmark->RefreshIteration != RefreshIteration() && !KeepsOneBlock())
    while (FRecordCount < bookmark->Order && Fetch()) {
    }
  return TMemData::BookmarkValid(bookmark);
}

bool TCRRecordSet::Fetch(bool fetchBack) {
  bool fetched = false;
  const StillFilled filled(*this);
  if (!IsFetchIdle()) {
    TCRConnection* const connection = FCommand->GetConnection();
    const InUse use(*this), session(connection);
    const bool goesOn = CheckFetchBreak();
    filled.Check();
    if (!goesOn || IsFetchIdle()) return false;  // or a handler has disconnected it
    try {
      fetched = InternalFetch(fetchBack);
    } catch (EDAError& error) {
      (fetchBack ? FBof : FEof) = FFetchFailed = true;
      DoAfterFetch();
      // The connection's owner hears of it now that the block is gone; it may close this record set.
      RaiseError(*connection, error);
    } catch (...) {
      (fetchBack ? FBof : FEof) = FFetchFailed = true;
      DoAfterFetch();
      throw;
    }
    DoAfterFetch();
    filled.Check();
  }
  if (FCommand->GetCursorState() == csFetched && AutoClose()) {
    const uint8_t commandType = FCommand->CommandType;  // the result still has rows
    InternalUnPrepare();
    FCommand->CommandType = commandType;
    FPrepared = false;
  }
  return fetched;
}

void TCRRecordSet::RaiseError(TCRConnection& connection, EDAError& error) {
  const auto raise = RaiseAsKnown;
  if (!error.Component) error.Component = FCommand->Component;
  try {
    FCommand->RaiseLate(error, &connection);
  } catch (const EDAError& raised) {
    if (raise) raise(raised);
    throw;
  }
}

bool TCRRecordSet::CheckFetchBreak() {
  if (FFetchBreak) throw Exception(u"Query opening was canceled during data fetching");
  bool cancel = false;
  if (OnBeforeFetch) OnBeforeFetch(cancel);
  if (!cancel) return true;
  const TCursorState state = FCommand->GetCursorState();
  if (state == csFetching || state == csFetchingAll) FCommand->SetCursorState(csFetched);
  return false;
}

void TCRRecordSet::DoAfterFetch() {
  if (OnAfterFetch) OnAfterFetch();
}

void TCRRecordSet::FreeFetchBuffer() {
  Bytes().swap(FFetchBuffer);  // gives its memory back, too
  FFetchBufferRowSize = 0;
}

// --- One block

TBlockHeader* TCRRecordSet::AllocFetchBlock() {
  TBlockHeader* const block = FBlockManager.AllocBlock(FFetchRows);
  for (int i = 0; i < block->ItemCount; ++i) FBlockManager.Item(block, i)->Marker = imUsed;
  try {
    InitFetchedBlock(block);
    if (FFetchBuffer.empty()) AllocFetchBuffer();
  } catch (...) {
    FBlockManager.FreeBlock(block);
    throw;
  }
  return block;
}

void TCRRecordSet::InitFetchedBlock(TBlockHeader* block) {
  if (!FHasComplexFields) return;
  for (int i = 0; i < block->ItemCount; ++i) {
    uint8_t* const record = FBlockManager.Item(block, i)->Record();
    for (const TFieldDesc* field : FComplexFields) FillBuffer(record + field->Offset, field->Size, 0);
  }
}

void TCRRecordSet::FreeBlockComplexFields(TBlockHeader* block) {
  if (!FHasComplexFields) return;
  for (int i = 0; i < block->ItemCount; ++i) {
    TItemHeader* const item = FBlockManager.Item(block, i);
    if (item->Marker == imUsed) FreeComplexFields(item->Record(), true);
  }
}

void TCRRecordSet::GiveBackFetchBlock(TBlockHeader* block) {
  FreeBlockComplexFields(block);
  FBlockManager.FreeBlock(block);
}

void TCRRecordSet::DropRecords(TBlockHeader* except) {
  if (FHasComplexFields && OnDropValues) OnDropValues();
  FBlockManager.ForgetFreeItems();
  for (TBlockHeader* block = FBlockManager.FirstBlock(); block;) {
    TBlockHeader* const next = block->Next;
    if (block != except) GiveBackFetchBlock(block);
    block = next;
  }
  FFirstItem = FLastItem = FCurrentItem = nullptr;
  FRecordNoCache.clear();
  FNumbers.Forget();
}

bool TCRRecordSet::InternalFetch(bool fetchBack) {
  if (FCommand->GetCursorState() < csFetching) FCommand->SetCursorState(csFetching);

  TBlockHeader* block = nullptr;
  int rows = 0;
  try {
    // To make the block may take calls to the server, too.
    const ScopedValue wait(FCommand->GetConnection()->ErrorsWait, true);
    block = AllocFetchBlock();
    rows = FetchBlock(block, fetchBack);
  } catch (...) {
    if (block) GiveBackFetchBlock(block);
    throw;
  }
  return TakeFetchedBlock(block, rows, fetchBack);
}

bool TCRRecordSet::TakeFetchedBlock(TBlockHeader* block, int rows, bool fetchBack) {
  if (rows == 0) {
    GiveBackFetchBlock(block);
    FreeFetchBuffer();
    if (FUniDirectional && KeepsOneBlock()) DropRecords(nullptr);  // the cursor has left them behind
    return false;
  }
  DecryptBlock(block, rows);
  LinkFetchedBlock(block, rows, fetchBack);
  if (IsFetchIdle()) FreeFetchBuffer();
  return true;
}

void TCRRecordSet::LinkFetchedBlock(TBlockHeader* block, int count, bool fetchBack) {
  int order = fetchBack ? (FFirstItem ? FFirstItem->Order - 1 : FRecordCount)
                        : (FLastItem ? FLastItem->Order + 1 : 1);
  if (KeepsOneBlock()) DropRecords(block);

  for (int i = 0; i < count; ++i) {
    TItemHeader* const item = FBlockManager.Item(block, i);
    item->Block = block;
    item->Marker = imUsed;
    TMemData::InitItem(item);
    item->Order = fetchBack ? order - (count - 1 - i) : order + i;
    item->Prev = i > 0 ? FBlockManager.Item(block, i - 1) : nullptr;
    item->Next = i + 1 < count ? FBlockManager.Item(block, i + 1) : nullptr;
    ClearFieldBitmap(item->Record());
  }
  for (int i = count; i < block->ItemCount; ++i) {
    TItemHeader* const item = FBlockManager.Item(block, i);
    if (FHasComplexFields) FreeComplexFields(item->Record(), true);
    FBlockManager.PushFreeItem(block, item);
  }
  block->UsedItems = static_cast<uint16_t>(count);

  TItemHeader* const first = FBlockManager.Item(block, 0);
  TItemHeader* const last = FBlockManager.Item(block, count - 1);
  if (!FFirstItem) {
    FFirstItem = first;
    FLastItem = last;
  } else if (fetchBack) {
    last->Next = FFirstItem;
    FFirstItem->Prev = last;
    FFirstItem = first;
  } else {
    first->Prev = FLastItem;
    FLastItem->Next = first;
    FLastItem = last;
  }
  FRecordNoCache.clear();
  AddNumbers(first);
  RecalcItems(first, last);
  AddFetchedRows(block, count, fetchBack);
  if (!fetchBack) {
    if (!FFetchedToEnd) FFetchedRows += count;
    if (count < block->ItemCount) FFetchedToEnd = true;
  }
}

void TCRRecordSet::AddFetchedRows(TBlockHeader* block, int count, bool fetchBack) {
  const bool filtersLater = FFetchAll && !FCommand->NonBlocking();  // when all are there
  if (HasFilter() && !filtersLater)
    RenumberItems(FBlockManager.Item(block, fetchBack ? count - 1 : 0), fetchBack);
  else if (!fetchBack && !FFetchedToEnd)
    FRecordCount += count;
}

}  // namespace tervak

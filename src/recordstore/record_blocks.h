// The memory of records. An item is a header with the record's bytes behind it; items lie in blocks, one
// behind the other, and a block goes back to the system with its last item.
#pragma once

#include <set>

#include "tervak/runtime/types.h"
#include "tervak/runtime/update_status.h"

namespace tervak {

struct TBlockHeader {
  uint16_t ItemCount;
  uint16_t UsedItems;
  TBlockHeader* Prev;
  TBlockHeader* Next;
};

struct TItemHeader {
  TBlockHeader* Block;
  TItemHeader* Prev;  // in the record list, or in the list of free items
  TItemHeader* Next;
  TItemHeader* Rollback;  // the record before its first cached change
  int32_t Order;          // record number less the store's offset; 0 = hidden. See also TRecordNumbers
  int32_t SavedOrder;     // fetch position, once the records were reordered
  uint32_t Serial;        // another one for every record and copy of a store
  TUpdateStatus Status;
  TUpdateAction UpdateResult;
  uint8_t Marker;
  uint8_t FilterState;

  uint8_t* Record() { return reinterpret_cast<uint8_t*>(this + 1); }
  const uint8_t* Record() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};
static_assert(sizeof(TBlockHeader) == 24 && sizeof(TItemHeader) == 48);

enum : uint8_t { imFree = 0xDD, imUsed = 0xEE };              // TItemHeader::Marker
enum : uint8_t { fsUnknown = 0, fsShown = 1, fsHidden = 2 };  // TItemHeader::FilterState

class TBlockManager {
 public:
  static constexpr int DefaultItemCount = 25;

  TBlockManager() = default;
  TBlockManager(const TBlockManager&) = delete;
  TBlockManager& operator=(const TBlockManager&) = delete;
  ~TBlockManager() { FreeAllBlocks(); }

  int RecordSize = 0;  // bytes of a record; changes only while there are no blocks

  // A new item. Apart from Block and Marker its header and record are undefined.
  TItemHeader* AllocItem();
  void FreeItem(TItemHeader* item);

  // For those who fill whole blocks. The headers of the items are undefined. A stand-alone block is not in
  // the chain: the caller frees it.
  TBlockHeader* AllocBlock(int itemCount, bool standAlone = false);
  void FreeBlock(TBlockHeader* block, bool standAlone = false);
  void FreeAllBlocks();
  TBlockHeader* FirstBlock() const { return FFirstBlock; }    // the newest
  void PushFreeItem(TBlockHeader* block, TItemHeader* item);  // marks the item free
  void ForgetFreeItems() { FFirstFree = nullptr; }

  int ItemSize() const { return static_cast<int>(sizeof(TItemHeader)) + ((RecordSize + 7) & ~7); }
  TItemHeader* Item(TBlockHeader* block, int index) const {
    return reinterpret_cast<TItemHeader*>(reinterpret_cast<uint8_t*>(block + 1) +
                                          static_cast<size_t>(index) * ItemSize());
  }
  // Whether the address is that of an item in use; reads no memory that was given back.
  bool IsUsedItem(const TItemHeader* item) const;

  void GetRecord(const TItemHeader* item, void* buffer) const;
  void PutRecord(TItemHeader* item, const void* buffer) const;
  void CopyRecord(const TItemHeader* source, TItemHeader* dest) const;

 private:
  void AddFreeBlock();
  void UnlinkFree(TItemHeader* item);

  TItemHeader* FFirstFree = nullptr;
  TBlockHeader* FFirstBlock = nullptr;
  std::set<const TBlockHeader*> FLiveBlocks;
};

}  // namespace tervak

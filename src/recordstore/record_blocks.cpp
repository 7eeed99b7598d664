#include "tervak/recordstore/record_blocks.h"

#include "tervak/common/memory.h"
#include "tervak/runtime/exceptions.h"

namespace tervak {

TBlockHeader* TBlockManager::AllocBlock(int itemCount, bool standAlone) {
  Assert(itemCount > 0 && itemCount <= UINT16_MAX, "A block holds 1 to 65535 records");
  const size_t size = sizeof(TBlockHeader) + static_cast<size_t>(itemCount) * ItemSize();
  auto* block = static_cast<TBlockHeader*>(::operator new(size));
  try {
    FLiveBlocks.insert(FLiveBlocks.end(), block);  // most blocks lie behind the older ones
  } catch (...) {
    ::operator delete(block);
    throw;
  }
  *block = {static_cast<uint16_t>(itemCount), 0, nullptr, nullptr};
  if (!standAlone) {
    block->Next = FFirstBlock;
    if (FFirstBlock) FFirstBlock->Prev = block;
    FFirstBlock = block;
  }
  return block;
}

void TBlockManager::FreeBlock(TBlockHeader* block, bool standAlone) {
  if (!standAlone) {
    if (block->Prev) block->Prev->Next = block->Next;
    if (block->Next) block->Next->Prev = block->Prev;
    if (FFirstBlock == block) FFirstBlock = block->Next;
  }
  FLiveBlocks.erase(block);
  ::operator delete(block);
}

void TBlockManager::FreeAllBlocks() {
  while (FFirstBlock) FreeBlock(FFirstBlock);
  FFirstFree = nullptr;
}

void TBlockManager::PushFreeItem(TBlockHeader* block, TItemHeader* item) {
  item->Block = block;
  item->Marker = imFree;
  item->Prev = nullptr;
  item->Next = FFirstFree;
  if (FFirstFree) FFirstFree->Prev = item;
  FFirstFree = item;
}

void TBlockManager::UnlinkFree(TItemHeader* item) {
  if (item->Prev) item->Prev->Next = item->Next;
  if (item->Next) item->Next->Prev = item->Prev;
  if (FFirstFree == item) FFirstFree = item->Next;
}

void TBlockManager::AddFreeBlock() {
  TBlockHeader* block = AllocBlock(DefaultItemCount);
  for (int i = 0; i < DefaultItemCount; ++i) PushFreeItem(block, Item(block, i));
}

TItemHeader* TBlockManager::AllocItem() {
  if (!FFirstFree) AddFreeBlock();
  TItemHeader* item = FFirstFree;
  Assert(item->Marker == imFree, "A free record is in use");
  UnlinkFree(item);
  item->Marker = imUsed;
  ++item->Block->UsedItems;
  return item;
}

void TBlockManager::FreeItem(TItemHeader* item) {
  Assert(item->Marker == imUsed, "A record is freed twice");
  TBlockHeader* block = item->Block;
  if (block->UsedItems > 1) {
    PushFreeItem(block, item);
    --block->UsedItems;
    return;
  }
  item->Marker = imFree;
  for (int i = 0; i < block->ItemCount; ++i) {
    TItemHeader* other = Item(block, i);
    if (other == item) continue;
    Assert(other->Marker == imFree, "A record of a free block is in use");
    UnlinkFree(other);
  }
  FreeBlock(block);
}

bool TBlockManager::IsUsedItem(const TItemHeader* item) const {
  const auto* address = reinterpret_cast<const uint8_t*>(item);
  auto after = FLiveBlocks.upper_bound(reinterpret_cast<const TBlockHeader*>(item));
  if (!item || after == FLiveBlocks.begin()) return false;
  const TBlockHeader* block = *--after;
  const ptrdiff_t offset = address - reinterpret_cast<const uint8_t*>(block + 1);
  return offset >= 0 && offset % ItemSize() == 0 && offset / ItemSize() < block->ItemCount &&
         item->Marker == imUsed;
}

void TBlockManager::GetRecord(const TItemHeader* item, void* buffer) const {
  std::memcpy(buffer, item->Record(), static_cast<size_t>(RecordSize));
}

void TBlockManager::PutRecord(TItemHeader* item, const void* buffer) const {
  std::memmove(item->Record(), buffer, static_cast<size_t>(RecordSize));
}

void TBlockManager::CopyRecord(const TItemHeader* source, TItemHeader* dest) const {
  PutRecord(dest, source->Record());
}

}  // namespace tervak

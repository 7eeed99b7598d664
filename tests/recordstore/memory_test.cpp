// Heap texts and record blocks.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "tervak/common/memory.h"
#include "tervak/recordstore/record_blocks.h"
#include "tervak/recordstore/string_heap.h"
#include "tervak/runtime/exceptions.h"

namespace tervak {
namespace {

TEST(StringHeap, KeepsEveryBufferApartWhateverIsFreedBetween) {
  TStringHeap heap;
  std::mt19937 random(1);
  std::map<uint8_t*, std::pair<int, uint8_t>> live;
  for (int step = 0; step < 60000; ++step) {
    if (live.empty() || random() % 5 < 3) {
      const int size = 1 + static_cast<int>(random() % (random() % 8 ? 120 : 2300));
      uint8_t* buffer = heap.NewBuf(size);
      const auto fill = static_cast<uint8_t>(random());
      std::memset(buffer, fill, static_cast<size_t>(size));
      ASSERT_TRUE(live.emplace(buffer, std::pair(size, fill)).second);
    } else {
      auto at = live.lower_bound(reinterpret_cast<uint8_t*>(live.begin()->first + random() % 4000000));
      if (at == live.end()) at = live.begin();
      const auto [size, fill] = at->second;
      for (int i = 0; i < size; ++i) ASSERT_EQ(at->first[i], fill) << "step " << step;
      heap.DisposeBuf(at->first);
      live.erase(at);
    }
  }
  for (const auto& [buffer, content] : live)
    if (content.first > 2000) heap.DisposeBuf(buffer);  // Clear leaves the large ones to their holders
  heap.Clear();
  EXPECT_TRUE(heap.Empty());
  EXPECT_FALSE(heap.HasLargeBuffers());
}

TEST(StringHeap, CountsHolders) {
  TStringHeap heap;
  EXPECT_EQ(heap.NewBuf(0), nullptr);
  EXPECT_EQ(heap.AllocStr(nullptr), nullptr);
  uint8_t* text = heap.AllocStr("ab");
  TStringHeap::AddRefStr(text);
  heap.DisposeBuf(text);
  EXPECT_STREQ(reinterpret_cast<char*>(text), "ab");
  heap.DisposeBuf(text);
  EXPECT_THROW(heap.DisposeBuf(text), EAssertionFailed);
  EXPECT_EQ(heap.AllocStr("cd"), text) << "a free buffer of the size is used again";
}

TEST(BlockManager, ReturnsEmptyBlocksAndKnowsItsItems) {
  TBlockManager blocks;
  blocks.RecordSize = 13;  // items lie at odd addresses
  std::vector<TItemHeader*> items;
  for (int i = 0; i < 26; ++i) items.push_back(blocks.AllocItem());
  EXPECT_EQ(+blocks.FirstBlock()->UsedItems, 1);
  EXPECT_TRUE(items[25]->Block != items[0]->Block);
  EXPECT_FALSE(blocks.IsUsedItem(reinterpret_cast<TItemHeader*>(items[3]->Record())));

  blocks.FreeItem(items[3]);
  EXPECT_FALSE(blocks.IsUsedItem(items[3]));
  EXPECT_THROW(blocks.FreeItem(items[3]), EAssertionFailed);
  for (int i = 0; i < 25; ++i)
    if (i != 3) blocks.FreeItem(items[i]);
  for (int i = 0; i < 25; ++i) EXPECT_FALSE(blocks.IsUsedItem(items[i])) << "its memory is gone";
  EXPECT_TRUE(blocks.IsUsedItem(items[25]));
  EXPECT_FALSE(blocks.FirstBlock()->Next);
}

}  // namespace
}  // namespace tervak

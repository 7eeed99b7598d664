#include <gtest/gtest.h>

#include <random>

#include "recordstore/test_store.h"

namespace tervak {
namespace {

// A long sorted store whose records are changed everywhere, beside a plain list of what it has to hold.
class RecordNumbersTest : public ::testing::Test {
 protected:
  struct TRow {
    int Id, Key, OldKey;
    bool Inserted = false, Deleted = false;
  };

  RecordNumbersTest() : FStore(std::vector<Column>{{u"ID", dtInt32}, {u"SORTED", dtInt32}}) {
    FStore.Open();
    for (int id = 1; id <= 3000; ++id) {
      FRows.push_back({id, id / 3, id / 3});
      FStore.Add({id, id / 3});
    }
    FStore.SetIndexFieldNames(u"SORTED");
    FStore.SetCachedUpdates(true);
    FStore.OnFilterRecord = [this](uint8_t* record) {
      return FStore.GetFieldAsVariant(FStore.Fields()[1], record).ToInt32() % 10 != 7;
    };
    FStore.FilterUpdated();
  }
  int Random(size_t end) { return static_cast<int>(FRandom() % end); }
  std::vector<size_t> Shown() const {
    std::vector<size_t> shown;
    for (size_t i = 0; i < FRows.size(); ++i)
      if (!FRows[i].Deleted && FRows[i].Key % 10 != 7) shown.push_back(i);
    return shown;
  }
  int Id() { return FStore.Get(0).ToInt32(); }

  // Past the neighbours that sort on the other side; equal ones keep their order.
  void Move(size_t at, int direction) {
    for (; direction < 0 && at > 0 && FRows[at].Key < FRows[at - 1].Key; --at)
      std::swap(FRows[at], FRows[at - 1]);
    for (; direction > 0 && at + 1 < FRows.size() && FRows[at].Key > FRows[at + 1].Key; ++at)
      std::swap(FRows[at], FRows[at + 1]);
  }
  void SetKey(size_t at, int key) {
    const int direction = key - std::exchange(FRows[at].Key, key);
    Move(at, direction);
  }
  void Insert(size_t at, int key) {
    const int id = ++FLastId, direction = key - FRows[at].Key;
    const RecBufHolder record(FStore);
    FStore.Fill(record, {id, key});
    FStore.InsertRecord(record);
    FRows.insert(FRows.begin() + static_cast<ptrdiff_t>(at), {id, key, key, true});
    Move(at, direction);
  }
  void Delete(size_t at) {
    FStore.DeleteRecord();
    if (FRows[at].Inserted) {
      FRows.erase(FRows.begin() + static_cast<ptrdiff_t>(at));
    } else {
      FRows[at].Deleted = true;
      SetKey(at, FRows[at].OldKey);
    }
  }
  void CheckAll() {
    const std::vector<size_t> shown = Shown();
    ASSERT_EQ(FStore.GetRecordCount(), static_cast<int>(shown.size()));
    TRecBookmark previous, bookmark;
    FStore.SetToBegin();
    for (size_t i = 0; i < shown.size(); ++i, previous = bookmark) {
      FStore.GetNextRecord(nullptr);
      ASSERT_EQ(Id(), FRows[shown[i]].Id) << i;
      ASSERT_EQ(FStore.GetRecordNo(), static_cast<int>(i) + 1);
      FStore.GetBookmark(bookmark);
      ASSERT_EQ(i ? FStore.CompareBookmarks(&previous, &bookmark) : -1, -1);
    }
    FStore.GetNextRecord(nullptr);
    ASSERT_TRUE(FStore.GetEOF());
    for (size_t i = shown.size(); i-- > 0;) {
      FStore.GetPriorRecord(nullptr);
      ASSERT_EQ(Id(), FRows[shown[i]].Id) << i;
    }
  }

  Made<TTestStore> FStore;
  std::vector<TRow> FRows;
  std::mt19937 FRandom{1};
  int FLastId = 3000;
};

TEST_F(RecordNumbersTest, StayRightWhileRecordsChangeEverywhere) {
  constexpr int kChanges = 3000;
  for (int change = 0; change < kChanges; ++change) {
    const std::vector<size_t> shown = Shown();
    // Long runs of deleted records grow in the middle and at the ends.
    const int count = static_cast<int>(shown.size()), places[] = {count / 3, count / 3, 1, count};
    const bool crowds = change % 1000 > 800;  // many inserts in one place
    const int number = crowds ? count / 2 : change % 3 ? places[change % 4] : 1 + Random(shown.size());
    const size_t at = shown[static_cast<size_t>(number) - 1];
    FStore.SetRecordNo(number);
    ASSERT_EQ(Id(), FRows[at].Id) << change;
    ASSERT_EQ(FStore.GetRecordNo(), number);
    const int key = change % 2 && !crowds ? Random(1000) : FRows[at].Key + Random(21) - 10;
    if (change % 5 == 1 || crowds) {
      Insert(at, key);
    } else if (change % 5 == 2) {
      FStore.Edit(1, key);
      SetKey(at, key);
    } else {
      Delete(at);
    }
    if (change % 250 == 0) CheckAll();
    if (change == kChanges / 2) FStore.FilterUpdated();  // which numbers the whole list
  }
  CheckAll();
  FStore.CancelUpdates();
  EXPECT_EQ(FStore.GetRecordCount(), 2700);
}

}  // namespace
}  // namespace tervak

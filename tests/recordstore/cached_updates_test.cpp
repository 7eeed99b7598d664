#include <gtest/gtest.h>

#include <random>

#include "recordstore/test_store.h"

namespace tervak {
namespace {

constexpr int kAll = UpdateKinds(ukModify, ukInsert, ukDelete);

class CachedUpdatesTest : public ::testing::Test {
 protected:
  CachedUpdatesTest()
      : FStore(std::vector<Column>{{u"ID", dtInt32}, {u"TEXT", dtExtWideString, 100}, {u"BIG", dtWideMemo}}) {
    FStore.Open();
  }
  void Start(int rows) {
    FStore.SetCachedUpdates(false);
    for (int i = 1; i <= rows; ++i) Add(i);
    FStore.SetCachedUpdates(true);
    FNew.resize(static_cast<size_t>(FStore.DataSize()));
    FOld.resize(FNew.size());
    FStore.SetCacheRecBuf(FNew.data(), FOld.data());
  }
  void Add(int id) { FStore.Add({id, u"t" + IntToStr(id), u"b" + IntToStr(id)}); }
  void GoTo(int id) {
    FStore.SetToBegin();
    do FStore.GetNextRecord(nullptr);
    while (!FStore.GetEOF() && FStore.Get(0).ToInt32() != id);
    ASSERT_FALSE(FStore.GetEOF()) << id;
  }
  static String Text(const Variant& value) { return value.ToString(); }
  String Content() {
    String result;
    int number = 0;
    FStore.SetToBegin();
    for (FStore.GetNextRecord(nullptr); !FStore.GetEOF(); FStore.GetNextRecord(nullptr)) {
      EXPECT_EQ(FStore.GetRecordNo(), ++number);
      result += Text(FStore.Get(0)) + u":" + Text(FStore.Get(1)) + u":" + Text(FStore.Get(2)) + u" ";
    }
    EXPECT_EQ(FStore.GetRecordCount(), number);
    return result;
  }
  // Logs each record sent as "M1" with the kind and its old ID, and answers in turn.
  void Answer(std::vector<int> actions, int batchSentAt = -1) {
    FLog.clear();
    FStore.OnApplyRecord = [this, actions, batchSentAt, n = 0](TUpdateKind kind, TUpdateAction& action,
                                                               bool isLast) mutable {
      FLog += "MID"[kind];
      FLog += std::to_string(FStore.GetFieldAsVariant(FStore.Fields()[0], FOld.data()).ToInt32());
      FLog += isLast ? "." : " ";
      if (n == batchSentAt) FStore.BatchSent();
      const int answer = n < static_cast<int>(actions.size()) ? actions[static_cast<size_t>(n)] : uaApplied;
      ++n;
      if (answer < 0) throw EDatabaseError(u"refused");
      action = static_cast<TUpdateAction>(answer);
    };
  }
  std::string Results() {  // by ID, of the records that are shown
    std::string result;
    FStore.SetToBegin();
    for (FStore.GetNextRecord(nullptr); !FStore.GetEOF(); FStore.GetNextRecord(nullptr))
      result += std::to_string(FStore.GetUpdateResult());
    return result;
  }

  Made<TTestStore> FStore;
  Bytes FNew, FOld;
  std::string FLog;
};

TEST_F(CachedUpdatesTest, RevertAndRefreshForgetTheChange) {
  Start(3);
  GoTo(2);
  FStore.Edit(1, u"x");
  FStore.Edit(1, u"y");
  FStore.Edit(2, u"big");
  EXPECT_EQ(Content(), u"1:t1:b1 2:y:big 3:t3:b3 ");
  GoTo(2);
  FStore.DeleteRecord();
  EXPECT_EQ(Content(), u"1:t1:b1 3:t3:b3 ");
  FStore.SetFilterItemTypes(UpdateKinds(usDeleted));
  EXPECT_EQ(Content(), u"2:t2:b2 ");
  GoTo(2);
  FStore.RevertRecord();
  FStore.SetFilterItemTypes(UpdateKinds(usUnmodified, usModified, usInserted));
  EXPECT_EQ(Content(), u"1:t1:b1 2:t2:b2 3:t3:b3 ");
  EXPECT_FALSE(FStore.GetUpdatesPending());

  Add(4);
  GoTo(4);
  FStore.DeleteRecord();
  EXPECT_FALSE(FStore.GetUpdatesPending());
  EXPECT_EQ(Content(), u"1:t1:b1 2:t2:b2 3:t3:b3 ");
}

TEST_F(CachedUpdatesTest, ApplyCommitRestore) {
  Start(3);
  GoTo(1);
  FStore.Edit(0, 10);
  GoTo(2);
  FStore.DeleteRecord();
  Add(4);
  Answer({});
  FStore.ApplyUpdates(UpdateKinds(ukInsert));
  EXPECT_EQ(FLog, "I4.");
  EXPECT_TRUE(FStore.GetUpdatesPending());
  FStore.ApplyUpdates(kAll);
  EXPECT_EQ(FLog, "I4.M1 D2.");
  EXPECT_FALSE(FStore.GetUpdatesPending());
  FStore.RestoreUpdates();
  EXPECT_TRUE(FStore.GetUpdatesPending());
  Answer({uaSkip, -1});
  EXPECT_THROW(FStore.ApplyUpdates(kAll), EDatabaseError);
  EXPECT_EQ(FLog, "M1 D2 ");
  EXPECT_EQ(FStore.CurrentItem()->Status, usDeleted);
  Answer({uaRetry, uaApplied, uaFail});
  FStore.CommitUpdates();
  EXPECT_EQ(FLog, "M1 M1 D2 I4.");
  Answer({});
  FStore.CommitUpdates();
  EXPECT_EQ(FLog, "D2.");
  FStore.CancelUpdates();
  EXPECT_EQ(Content(), u"10:t1:b1 3:t3:b3 4:t4:b4 ");
}

// What a batch holds is settled when the batch goes out, and only then.
TEST_F(CachedUpdatesTest, BatchesSettleTogether) {
  const struct {
    std::vector<int> Actions;
    int SentAt;
    const char *Log, *Results;
  } cases[] = {
      {{6, 6, 4, 6}, 2, "M1 M2 M3 M4.", "4444"},  {{6, 6, 3}, 2, "M1 M2 M3 M1 M2 M3 M4.", "4444"},
      {{6, 2, 6, 6}, -1, "M1 M2 M3 M4.", "4244"},  // skipped in the middle: the others still go out
      {{6, 6, 0, 6}, 2, "M1 M2 M3 M4.", "0004"},   // the batch failed
      {{6, 6, -1}, 2, "M1 M2 M3 ", "0005"},
  };
  Start(4);
  for (const auto& c : cases) {
    for (int id = 1; id <= 4; ++id) {
      GoTo(id);
      FStore.Edit(1, u"x");
    }
    Answer(c.Actions, c.SentAt);
    try {
      FStore.ApplyUpdates(kAll);
    } catch (const EDatabaseError&) {
    }
    EXPECT_EQ(FLog, c.Log);
    EXPECT_EQ(Results(), c.Results) << c.Log;
    FStore.CancelUpdates();
  }
}

TEST_F(CachedUpdatesTest, HooksMayWriteRevertAndClose) {
  Start(3);
  for (int id = 1; id <= 3; ++id) {
    GoTo(id);
    FStore.Edit(1, u"x");
  }
  FStore.OnApplyRecord = [&](TUpdateKind, TUpdateAction& action, bool) {
    const int id = FStore.Get(0).ToInt32();
    if (id == 1) FStore.PutFieldAsVariant(FStore.Fields()[1], FNew.data(), u"from the server");
    if (id == 2) FStore.RevertRecord();
    action = id == 3 ? uaSkip : uaApplied;
  };
  FStore.ApplyUpdates(kAll);
  EXPECT_EQ(Content(), u"1:from the server:b1 2:t2:b2 3:x:b3 ");
  FStore.OnApplyRecord = [&](TUpdateKind, TUpdateAction&, bool) { FStore.Close(); };
  FStore.ApplyUpdates(kAll);
  EXPECT_FALSE(FStore.Active());
}

// Whatever was done: a cancel brings the old records back, a commit keeps the new ones.
TEST_F(CachedUpdatesTest, RandomChangesCancelAndCommit) {
  std::mt19937 random(7);
  for (const char16_t* order : {u"", u"TEXT DESC, ID"}) {
    FStore.SetIndexFieldNames(order);
    Start(12);
    int nextId = 100;
    for (int round = 0; round < 60; ++round) {
      const String before = Content();
      for (int step = 0; step < 15; ++step) {
        FStore.SetRecordNo(1 + static_cast<int>(random() % static_cast<unsigned>(FStore.GetRecordCount())));
        switch (random() % 6) {
          case 0:
            Add(++nextId);
            break;
          case 1:
            if (FStore.GetRecordCount() > 5) FStore.DeleteRecord();
            break;
          case 2:
            FStore.Edit(2, u"m" + IntToStr(random() % 99));
            break;
          case 3:
            FStore.RevertRecord();
            break;
          default:
            FStore.Edit(1, u"e" + IntToStr(random() % 99));
        }
      }
      const String changed = Content();
      if (random() % 2) {
        FStore.CancelUpdates();
        ASSERT_EQ(Content(), before);
      } else {
        Answer({});
        FStore.CommitUpdates();
        ASSERT_EQ(Content(), changed);
        FStore.CancelUpdates();
        ASSERT_EQ(Content(), changed);
      }
    }
  }
}

}  // namespace
}  // namespace tervak

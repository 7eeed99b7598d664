// The record list: cursor, numbers, bookmarks and filters.
#include <gtest/gtest.h>

#include <random>

#include "recordstore/test_store.h"

namespace tervak {
namespace {

const std::vector<Column> kColumns = {{u"ID", dtInt32}, {u"NAME", dtExtString, 40}, {u"NOTE", dtMemo}};

Variant Name(int id) { return u"name " + IntToStr(id); }

std::vector<int> Walk(TTestStore& data) {
  std::vector<int> ids;
  data.SetToBegin();
  for (data.GetNextRecord(nullptr); !data.GetEOF(); data.GetNextRecord(nullptr)) {
    ids.push_back(data.Get(0).ToInt32());
    EXPECT_EQ(data.GetRecordNo(), static_cast<int>(ids.size()));
  }
  return ids;
}

// Inserts, edits, deletes and moves at random, against a plain vector; the filters hide some of it.
TEST(Records, FollowAPlainList) {
  for (const bool filtered : {false, true}) {
    std::mt19937 random(filtered);
    Made<TTestStore> data(kColumns);
    data.Open();
    const auto shown = [&](int id) { return !filtered || id % 3 != 0; };
    if (filtered) data.OnFilterRecord = [&](uint8_t* r) { return shown(Marshal::ReadInt32(r)); };
    std::vector<int> model;  // of shown records
    const auto place = [&](int recNo) {
      if (recNo == 0) return data.SetToBegin();
      data.SetRecordNo(recNo);
      ASSERT_EQ(data.GetRecordNo(), recNo);
      ASSERT_EQ(data.Get(0).ToInt32(), model[static_cast<size_t>(recNo) - 1]);
    };
    for (int step = 1; step <= 4000; ++step) {
      const auto count = static_cast<int>(model.size());
      const int recNo = count ? 1 + static_cast<int>(random() % model.size()) : 0;
      const auto at = model.begin() + std::max(recNo - 1, 0);
      place(recNo);
      switch (random() % 8) {
        case 0:
        case 1:
        case 2: {
          const RecBufHolder record(data);
          data.Fill(record, {step, Name(step), u"x"});
          data.InsertRecord(record);
          if (shown(step)) model.insert(at, step);
          break;
        }
        case 3:
          data.Add({step, Name(step)});
          if (shown(step)) model.push_back(step);
          break;
        case 4:
        case 5:
          if (!count) break;
          data.DeleteRecord();
          model.erase(at);
          break;
        default:
          if (!count) break;
          data.Edit(1, Name(step));
          data.Edit(0, step);
          if (shown(step))
            *at = step;
          else
            model.erase(at);
      }
      ASSERT_EQ(data.GetRecordCount(), static_cast<int>(model.size())) << "step " << step;
      if (step % 16 == 0) {
        ASSERT_EQ(Walk(data), model) << "step " << step;
      }
    }
    data.SetToEnd();
    data.GetPriorRecord(nullptr);
    EXPECT_EQ(data.Get(0).ToInt32(), model.back());
    data.OnFilterRecord = nullptr;
    data.FilterUpdated();
    EXPECT_GE(data.GetRecordCount(), static_cast<int>(model.size()));
    data.Close();
    EXPECT_EQ(data.GetRecordCount(), 0);
  }
}

TEST(Records, StaleBookmarksTouchNothing) {
  Made<TTestStore> data(kColumns);
  data.Open();
  for (int id = 1; id <= 100; ++id) data.Add({id});
  std::vector<TRecBookmark> marks(101);
  for (int id = 1; id <= 100; ++id) {
    data.SetRecordNo(id);
    data.GetBookmark(marks[static_cast<size_t>(id)]);
  }
  EXPECT_EQ(data.CompareBookmarks(&marks[3], &marks[7]), -1);
  EXPECT_EQ(data.CompareBookmarks(nullptr, &marks[7]), 1);
  data.SetRecordNo(1);
  for (int i = 0; i < 60; ++i) data.DeleteRecord();  // whole blocks go

  data.SetToBookmark(&marks[80]);
  EXPECT_EQ(data.Get(0).ToInt32(), 80);
  EXPECT_FALSE(data.BookmarkValid(&marks[30])) << "another record has its number";
  data.SetToBookmark(&marks[30]);
  EXPECT_EQ(data.CurrentItem(), nullptr);
  EXPECT_EQ(data.CompareBookmarks(&marks[5], &marks[80]), -1);

  data.Reopen();  // now only their numbers count
  data.Add({7});
  EXPECT_TRUE(data.BookmarkValid(&marks[1]));
  EXPECT_FALSE(data.BookmarkValid(&marks[2]));
}

// Whatever the hook is for: closing the store in it ends the call with an error, and the store is usable.
TEST(Records, MayBeClosedByTheirOwnHooks) {
  const auto close = [](TTestStore& data) { data.Close(); };
  const struct {
    const char* Name;
    void (*Install)(TTestStore&, std::function<void()>);
    void (*Run)(TTestStore&);
  } cases[] = {
      {"filter", [](TTestStore& d, auto f) { d.OnFilterRecord = [f](uint8_t*) { return f(), true; }; },
       [](TTestStore& d) { d.FilterUpdated(); }},
      {"filter while moving",
       [](TTestStore& d, auto f) {
         d.FilterUpdated();
         d.BeginFindRecord();
         d.OnMasterDetailFilter = [f](uint8_t*) { return f(), false; };
       },
       [](TTestStore& d) { d.GetNextRecord(nullptr); }},
      {"insert", [](TTestStore& d, auto f) { d.OnPerformAppend = f; }, [](TTestStore& d) { d.Add({9}); }},
      {"update", [](TTestStore& d, auto f) { d.OnPerformUpdate = f; }, [](TTestStore& d) { d.Edit(0, 9); }},
      {"delete", [](TTestStore& d, auto f) { d.OnPerformDelete = f; },
       [](TTestStore& d) { d.DeleteRecord(); }},
      {"calculation",
       [](TTestStore& d, auto f) { d.OnCalcRecordFields = [f](uint8_t*, const uint8_t*) { f(); }; },
       [](TTestStore& d) { d.RecalcItems(); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Name);
    Made<TTestStore> data(std::vector<Column>{{u"ID", dtInt32}});
    data.Open();
    for (int id = 1; id <= 30; ++id) data.Add({id});
    data.SetRecordNo(10);
    c.Install(data, [&] { close(data); });
    EXPECT_THROW(c.Run(data), Exception);
    EXPECT_FALSE(data.Active());
    data.EndFindRecord();
    data.OnFilterRecord = data.OnMasterDetailFilter = nullptr;
    data.OnPerformAppend = nullptr;
    data.Open();
    data.Add({1});
    EXPECT_EQ(data.GetRecordCount(), 1);
  }
}

TEST(Records, AFailingHookLeavesThemUnchanged) {
  Made<TTestStore> data(kColumns);
  data.Open();
  data.Add({1, Name(1), u"note"});
  data.OnPerformUpdate = data.OnPerformDelete = [] { throw EDatabaseError(u"no"); };
  const RecBufHolder record(data);
  data.CopyCurrentRecord(record);
  data.EditRecord(record);
  data.PutFieldAsVariant(data.Fields()[1], record, u"other");
  data.PutFieldAsVariant(data.Fields()[2], record, u"other");
  EXPECT_THROW(data.PostRecord(record), EDatabaseError);
  data.CancelRecord(record);
  EXPECT_THROW(data.DeleteRecord(), EDatabaseError);
  EXPECT_TRUE(data.Get(1) == Name(1));
  EXPECT_TRUE(data.Get(2) == Variant(u"note"));
}

TEST(Records, CompareByTheFirstValuesType) {
  Made<TTestStore> data(std::vector<Column>{{u"I", dtInt32},
                                            {u"S", dtString, 20},
                                            {u"W", dtWideString, 20},
                                            {u"F", dtFloat},
                                            {u"X", dtBytes, 4},
                                            {u"B", dtBoolean},
                                            {u"E", dtExtended}});
  data.Open();
  data.Add({5, u"Smith", u"Smith", 2.5, Bytes{1, 2}, true, 0.5});
  const auto compare = [&](const void* key, int length, TDataTypeCode type, int field,
                           TValueCompareOptions options = vcNone) {
    return data.CompareFieldValue({key, length, type}, data.Fields()[field], data.CurrentItem()->Record(),
                                  options);
  };
  const int32_t four = 4;
  const double half = 0.5;
  const int16_t yes = -1;
  EXPECT_EQ(compare(&four, 0, dtInt32, 0), -1);
  EXPECT_EQ(compare(&four, 0, dtInt32, 3), 1);
  EXPECT_EQ(compare("5", 1, dtString, 0), 0);
  EXPECT_EQ(compare("smith", 5, dtString, 1, vcCaseInsensitive), 0);
  EXPECT_NE(compare("smith", 5, dtString, 1), 0);
  EXPECT_EQ(compare("smith", 5, dtString, 1, vcBinary), 1);
  EXPECT_EQ(compare("Sm", 2, dtString, 1, vcPartialKey), 0);
  EXPECT_EQ(compare("MIT", 3, dtString, 1, vcContains | vcCaseInsensitive), 0);
  EXPECT_NE(compare("", 0, dtString, 1, vcPartialKey), 0) << "an 8-bit empty key finds empty texts only";
  EXPECT_EQ(compare(u"", 0, dtWideString, 2, vcPartialKey), 0);
  EXPECT_EQ(compare("Smith", 5, dtString, 2), 0);
  EXPECT_EQ(compare("\1\2\0\0", 4, dtBytes, 4), 0);
  EXPECT_EQ(compare("\1\2\0\1", 4, dtBytes, 4), 1);
  EXPECT_EQ(compare(&yes, 0, dtBoolean, 5), 0);
  EXPECT_EQ(compare(&half, 0, dtExtended, 6), 0);
}

}  // namespace
}  // namespace tervak

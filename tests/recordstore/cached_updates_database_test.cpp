#include <gtest/gtest.h>

#include <map>
#include <random>

#include "recordstore/test_store.h"

namespace tervak {
namespace {

const std::vector<Column> kColumns = {
    {u"ID", dtInt32}, {u"NAME", dtExtString, 40}, {u"NOTE", dtMemo}, {u"KEY", dtInt32}};

using Rows = std::map<int, std::pair<String, String>>;  // by ID: NAME, NOTE

Rows Contents(TTestStore& data) {
  Rows rows;
  int count = 0;
  data.SetToBegin();
  for (data.GetNextRecord(nullptr); !data.GetEOF(); data.GetNextRecord(nullptr)) {
    rows[data.Get(0).ToInt32()] = {data.Get(1).ToString(), data.Get(2).ToString()};
    EXPECT_EQ(data.GetRecordNo(), ++count);
  }
  EXPECT_EQ(data.GetRecordCount(), count);
  return rows;
}

bool GoTo(TTestStore& data, int id) {
  data.SetToBegin();
  for (data.GetNextRecord(nullptr); !data.GetEOF(); data.GetNextRecord(nullptr))
    if (data.Get(0).ToInt32() == id) return true;
  return false;
}

class CacheBuffers {  // as a dataset lends them
 public:
  explicit CacheBuffers(TTestStore& data) : FNew(data), FOld(data) { data.SetCacheRecBuf(FNew, FOld); }
  uint8_t* New() const { return FNew; }
  uint8_t* Old() const { return FOld; }

 private:
  RecBufHolder FNew, FOld;
};

// Random edits, reverts, cancels, applies, commits and rollbacks; a map plays the database.
TEST(CachedUpdates, BringTheDatabaseToWhatTheStoreShows) {
  for (const char16_t* order : {u"", u"NAME DESC"}) {
    std::mt19937 random(3);
    Made<TTestStore> data(kColumns);
    data.SetIndexFieldNames(order);
    data.Open();
    Rows database, shown;
    const auto name = [](int n) { return u"name " + IntToStr(n); };
    for (int id = 1; id <= 30; ++id) {
      data.Add({id, name(id), name(-id)});
      database[id] = {name(id), name(-id)};
    }
    shown = database;
    Rows committed = database;
    std::optional<std::pair<uint64_t, Rows>> savepoint;
    data.SetCachedUpdates(true);
    const CacheBuffers buffers(data);
    data.OnApplyRecord = [&](TUpdateKind kind, TUpdateAction& action, bool) {
      const auto value = [&](uint8_t* record, int field) {
        return data.GetFieldAsVariant(data.Fields()[field], record);
      };
      const int id = value(buffers.New(), 0).ToInt32();
      if (kind != ukInsert) {
        ASSERT_TRUE(database.count(id)) << "kind " << int{kind} << " of " << id;
        EXPECT_EQ(value(buffers.Old(), 1).ToString(), database[id].first);
        EXPECT_EQ(value(buffers.Old(), 2).ToString(), database[id].second);
      } else {
        ASSERT_FALSE(database.count(id)) << id << " was sent twice";
      }
      if (kind == ukDelete)
        database.erase(id);
      else
        database[id] = {value(buffers.New(), 1).ToString(), value(buffers.New(), 2).ToString()};
      action = uaApplied;
    };
    int nextId = 31;
    for (int step = 0; step < 3000; ++step) {
      const int id =
          shown.empty() ? 0 : std::next(shown.begin(), static_cast<int>(random() % shown.size()))->first;
      switch (random() % 18) {
        case 0:
          data.CancelUpdates();
          shown = database;
          break;
        case 1:
          data.ApplyUpdates(UpdateKinds(ukModify, ukInsert, ukDelete));
          data.UpdatesCommitted();
          if (random() % 2) data.CommitUpdates();
          committed = database;
          savepoint.reset();
          ASSERT_EQ(database, shown) << "step " << step;
          ASSERT_FALSE(data.GetUpdatesPending());
          break;
        case 16:
          data.ApplyUpdates(UpdateKinds(ukModify, ukInsert, ukDelete));
          ASSERT_EQ(database, shown) << "step " << step;
          if (random() % 3 == 0) savepoint = {data.NextMoment(), database};
          break;
        case 17: {
          const bool toSavepoint = random() % 2 && savepoint;
          data.RestoreUpdates(toSavepoint ? savepoint->first : 0);
          database = toSavepoint ? savepoint->second : committed;
          if (!toSavepoint) savepoint.reset();
          break;
        }
        case 2:
        case 3:
          if (!GoTo(data, id)) break;
          data.RevertRecord();
          if (database.count(id))
            shown[id] = database[id];
          else
            shown.erase(id);
          break;
        case 4:
        case 5:
        case 6:
          data.Add({nextId, name(step), name(-step)});
          shown[nextId++] = {name(step), name(-step)};
          break;
        case 7:
        case 8:
        case 9:
          if (!GoTo(data, id)) break;
          data.DeleteRecord();
          shown.erase(id);
          break;
        case 10:
        case 11:
          if (!GoTo(data, id)) break;
          data.Edit(2, name(step));
          shown[id].second = name(step);
          break;
        default:
          if (!GoTo(data, id)) break;
          data.Edit(1, name(step));
          shown[id].first = name(step);
      }
      ASSERT_EQ(Contents(data), shown) << "step " << step;
    }
  }
}

}  // namespace
}  // namespace tervak

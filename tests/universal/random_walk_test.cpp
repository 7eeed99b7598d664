// Whatever is done to a dataset, its changes reach the records that it showed, and no others.
#include <map>
#include <random>

#include "universal_fixture.h"

namespace tervak {
namespace {

using TRow = std::map<String, String>;  // values by column
using TTable = std::map<int, TRow>;     // rows by ID

// Random steps of a user and of another session, beside a table that has what the database should.
class TWalk {
 public:
  TWalk(StandInServer& server, TUniConnection& connection, TUniQuery& data, unsigned seed)
      : FServer(server), FConnection(connection), FData(data), FRandom(seed) {
    FServer.Execute("delete from walk");
    for (int id = 1; id <= 8; ++id) {
      FServer.Execute("insert into walk values (" + std::to_string(id) + ", 'first', 1, 'open', 'text')");
      FDatabase[id] = {{u"NAME", u"first"}, {u"N", u"1"}, {u"STATE", u"open"}, {u"NOTE", u"text"}};
    }
    FData.SetCachedUpdates(Below(2));
    FData.RefreshOptions = Below(3) ? 0 : roBeforeEdit;
    FData.LockMode = FData.CachedUpdates() || Below(2) ? lmNone : lmPessimistic;
    FData.CheckMode = cmRefresh;
    FData.SetFetchRows(Below(2) ? 3 : 25);
    FData.SetSQL(u"select * from walk order by id");
    FData.Open();
  }
  void Step();
  void End() {
    if (FData.CachedUpdates()) Apply();
    FData.Close();
    FData.SetFiltered(false);
    FData.SetOnFilterRecord(nullptr);
    FData.SetIndexFieldNames({});
  }
  const TTable& Database() const { return FDatabase; }

 private:
  int Below(int limit) { return static_cast<int>(FRandom() % static_cast<unsigned>(limit)); }
  String New() { return IntToStr(++FLast); }
  int Id() { return FData.FieldByName(u"ID").AsInteger(); }

  // A change of the record that is shown. The row may be gone from the database: then it fails.
  template <class F>
  void Change(F change) {
    if (FData.IsEmpty()) return;
    const int id = Id();
    const bool there = FDatabase.contains(id) || FPending.contains(id);
    try {
      change(id);
    } catch (const EDatabaseError& error) {
      EXPECT_FALSE(there) << id << ": " << error.what();
      FData.Cancel();
    }
  }
  void Edit();
  void Delete(int id) {
    FData.Delete();
    if (!FData.CachedUpdates()) {
      FDatabase.erase(id);
    } else if (FPending.contains(id) && !FDatabase.contains(id)) {
      FPending.erase(id);
    } else {
      FPending[id] = std::nullopt;
    }
  }
  void Apply() {
    FData.ApplyUpdates();
    FData.CommitUpdates();
    for (const auto& [id, row] : FPending) {
      if (!row) {
        FDatabase.erase(id);
        continue;
      }
      for (const auto& [column, value] : *row) FDatabase[id][column] = value;
    }
    FPending.clear();
  }

  StandInServer& FServer;
  TUniConnection& FConnection;
  TUniQuery& FData;
  std::mt19937 FRandom;
  TTable FDatabase;
  std::map<int, std::optional<TRow>> FPending;  // cached: what an ID gets, or that it goes
  TBookmark FPlace;
  int FPlaceId = 0;
  int FLast = 100;
};

void TWalk::Edit() {
  Change([&](int id) {
    FData.Edit();
    const String column = std::vector<String>{u"NAME", u"N", u"NOTE"}[static_cast<size_t>(Below(3))];
    const String value = (column == u"N" && Below(2) ? u"-" : u"") + New();
    FData.FieldByName(column).SetAsString(value);
    switch (Below(6)) {
      case 0:
        return FData.Cancel();
      case 1:
        return Delete(id);
      case 2:
        FData.Next();
        break;
      default:
        FData.Post();
    }
    if (!FData.CachedUpdates())
      FDatabase[id][column] = value;
    else if (std::optional<TRow>& row = FPending.try_emplace(id, TRow()).first->second)
      (*row)[column] = value;
  });
}

void TWalk::Step() {
  static constexpr const char16_t *filters[] = {u"N > 0", u"STATE = 'open'", u"STATE = 'open' AND N > 0"},
                                  *orders[] = {u"", u"NAME DESC", u"N; ID"};
  const int any = 1 + Below(8);
  switch (Below(20)) {
    case 0:
      FData.First();
      break;
    case 1:
      FData.Last();
      break;
    case 2:
      FData.MoveBy(Below(7) - 3);
      break;
    case 3:
      EXPECT_TRUE(!FData.Locate(u"ID", any) || Id() == any);
      break;
    case 4:
      FData.SetFilter(filters[Below(3)]);
      break;
    case 5:
      FData.SetFiltered(!FData.Filtered());
      break;
    case 6:
      FData.SetOnFilterRecord(Below(2) ? nullptr
                                       : TDataSet::TFilterRecordEvent([](TDataSet& data, bool& accept) {
                                           accept = data.FieldByName(u"STATE").AsString() == u"open";
                                         }));
      break;
    case 7:
      FData.SetIndexFieldNames(orders[Below(3)]);
      break;
    case 8:
      Change([&](int id) {
        if (FPending.contains(id) && !FDatabase.contains(id)) return;  // the database does not have it yet
        FData.RefreshRecord();
        FPending.erase(id);
      });
      break;
    case 9:
      if (FPending.empty())
        FData.Refresh();
      else
        EXPECT_THROW(FData.Refresh(), EDatabaseError);
      break;
    case 10:
    case 11:
      if (FDatabase.contains(any)) FDatabase[any][u"STATE"] = FRandom() % 2 ? u"open" : u"done";
      if (FDatabase.contains(any))
        FServer.Execute("update walk set state = '" + ToUtf8(FDatabase[any][u"STATE"]) +
                        "' where id = " + std::to_string(any));
      break;
    case 12:
      if (FData.CachedUpdates() || Below(2)) break;
      FServer.Execute("delete from walk where id = " + std::to_string(any));
      FDatabase.erase(any);
      break;
    case 13:
      FPlace = FData.GetBookmark();
      FPlaceId = FPlace.empty() ? 0 : Id();
      break;
    case 14:
      if (!FData.BookmarkValid(FPlace)) break;
      FData.GotoBookmark(FPlace);
      EXPECT_EQ(Id(), FPlaceId);
      break;
    case 15:
      Change([&](int id) { Delete(id); });
      break;
    case 16: {
      Below(2) ? FData.Append() : FData.Insert();
      const String id = New();
      TRow row = {{u"ID", id}, {u"NAME", New()}, {u"N", New()}, {u"STATE", u"open"}, {u"NOTE", New()}};
      for (const auto& [column, value] : row) FData.FieldByName(column).SetAsString(value);
      FData.Post();
      row.erase(u"ID");
      if (FData.CachedUpdates())
        FPending[StrToInt(id)] = row;
      else
        FDatabase[StrToInt(id)] = row;
      break;
    }
    case 17:
      if (!FData.CachedUpdates()) break;
      if (Below(2)) {
        FConnection.StartTransaction();
        FData.ApplyUpdates();
        FConnection.Rollback();
      } else if (Below(3)) {
        Apply();
      } else {
        FData.CancelUpdates();
        FPending.clear();
      }
      break;
    case 18:
      if (!FData.CachedUpdates()) break;
      Change([&](int id) {
        FData.RevertRecord();
        FPending.erase(id);
      });
      break;
    default:
      break;
  }
  Edit();
}

TEST_F(TUniversalTest, RandomWalksLeaveTheDatabaseAsTheyShould) {
  Server->Execute(
      "create table walk (id number(4) primary key, name varchar2(10), n number(6), state varchar2(5), note "
      "clob)");
  for (unsigned seed = 1; seed <= 150 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    TWalk walk(*Server, Connection, Query, seed);
    for (int step = 0; step < 25 && !HasFailure(); ++step) {
      SCOPED_TRACE(step);
      walk.Step();
    }
    walk.End();
    String expected;
    for (auto [id, row] : walk.Database())
      Separated(expected, u";") +=
          IntToStr(id) + u"," + row[u"NAME"] + u"," + row[u"N"] + u"," + row[u"STATE"] + u"," + row[u"NOTE"];
    EXPECT_EQ(Rows(u"select * from walk order by id"), expected);
  }
  Query.Close();
  Server->Execute("drop table walk");
}

}  // namespace
}  // namespace tervak

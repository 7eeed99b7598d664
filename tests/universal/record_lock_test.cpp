// A locked record stays as it was read until its edit ends, and whatever else is done meanwhile stays done.
#include <map>
#include <random>

#include "tervak/runtime/scoped_value.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

// Two datasets of one connection, statements beside them, and another session, which takes every record that is not
// locked.
class TLockWalk {
 public:
  TLockWalk(StandInServer& server, TUniConnection& connection, TUniConnection& other, unsigned seed)
      : FConnection(connection), FOther(other), FRandom(seed), FOwnTransactions(Below(3) == 0) {
    server.Execute("delete from locked");
    for (int id = 1; id <= 6; ++id) {
      server.Execute("insert into locked values (" + std::to_string(id) + ", 0)");
      FStored[id] = 0;
    }
    FCommitted = FStored;
    FForeign.SetConnection(&FOther);
    FStatement.SetConnection(&connection);
    FConnection.SetAutoCommit(FOwnTransactions || Below(3));
    for (TUser& user : FUsers) {
      user.Data = New<TUniQuery>();
      user.Data->SetConnection(&connection);
      user.Data->LockMode = lmPessimistic;
      user.Data->CheckMode = cmRefresh;
      user.Data->RefreshOptions = Below(3) ? 0 : Below(2) ? roBeforeEdit : roAfterUpdate;
      user.Data->SetCachedUpdates(Below(3) == 0);
      if (!user.Data->CachedUpdates() && Below(4) == 0) user.Data->LockMode = lmOptimistic;
      user.Data->SetSQL(u"select * from locked order by id");
      user.Data->Open();
    }
    if (FOwnTransactions) FConnection.StartTransaction();
  }
  void Step();
  void End() {
    for (TUser& user : FUsers) {
      if (Below(2))
        user.Data.reset();
      else
        user.Data->Close();
    }
    if (FOwnTransactions || !FConnection.AutoCommit()) FConnection.Commit();
    EXPECT_FALSE(FConnection.GetInTransaction());
    if (Below(4) == 0) FConnection.Disconnect();
  }
  const std::map<int, int>& Stored() const { return FStored; }

 private:
  struct TUser {
    Own<TUniQuery> Data;
    int Edited = 0;              // the ID of the record in its edit
    std::map<int, int> Waiting;  // cached changes
  };
  int Below(int limit) { return static_cast<int>(FRandom() % static_cast<unsigned>(limit)); }
  bool IsLocked(int id) const {
    for (const TUser& user : FUsers)
      if (user.Data->LockMode == lmPessimistic && (user.Edited == id || user.Waiting.contains(id)))
        return true;
    return false;
  }
  void Set(TUser& user, int value) { user.Data->FieldByName(u"N").SetValue(value); }
  void BeginEdit(TUser& user);
  void EndEdit(TUser& user);
  void ChangeElsewhere(int id);
  void EndTransaction();

  TUniConnection &FConnection, &FOther;
  Made<TUniSQL> FForeign, FStatement;
  std::mt19937 FRandom;
  const bool FOwnTransactions;
  TUser FUsers[2];
  std::map<int, int> FStored, FCommitted;  // as this session sees it, and as it is after a rollback
  int FLast = 0;
};

void TLockWalk::BeginEdit(TUser& user) {
  const int id = 1 + Below(6);
  for (const TUser& other : FUsers)  // one session may change what it has locked itself
    if (&other != &user && (other.Edited == id || other.Waiting.contains(id))) return;
  ASSERT_TRUE(user.Data->Locate(u"ID", id));
  user.Data->Edit();
  user.Edited = id;
  if (IsLocked(id) && !user.Waiting.contains(id)) {
    EXPECT_EQ(user.Data->FieldByName(u"N").AsInteger(), FStored[id]);
  }
}

void TLockWalk::EndEdit(TUser& user) {
  TUniQuery& data = *user.Data;
  const int id = user.Edited;
  if (!data.CachedUpdates() && Below(3) == 0) {
    data.FieldByName(u"ID").SetValue(id % 6 + 1);
    Set(user, ++FLast);
    EXPECT_THROW(data.Post(), EDatabaseError);
    data.FieldByName(u"ID").SetValue(id);
    if (Below(2)) return;  // it goes on
  }
  user.Edited = 0;
  if (Below(2)) return data.Cancel();
  Set(user, ++FLast);
  data.Post();
  (data.CachedUpdates() ? user.Waiting : FStored)[id] = FLast;
}

void TLockWalk::ChangeElsewhere(int id) {
  FOther.StartTransaction();
  FForeign.SetSQL(u"select * from locked where id = " + IntToStr(id) + u" for update nowait");
  const bool isFree = MessageOf([&] { FForeign.Execute(); }) == u"(nothing was raised)";
  if (isFree) {
    EXPECT_FALSE(IsLocked(id)) << id;
    FForeign.SetSQL(u"update locked set n = " + IntToStr(++FLast) + u" where id = " + IntToStr(id));
    FForeign.Execute();
    FStored[id] = FCommitted[id] = FLast;
  }
  FOther.Commit();
}

void TLockWalk::EndTransaction() {
  if (!FOwnTransactions && FConnection.AutoCommit()) return;
  for (const TUser& user : FUsers)
    if (user.Edited || !user.Waiting.empty()) return;
  if (Below(2)) {
    FConnection.Commit();
    FCommitted = FStored;
  } else {
    FConnection.Rollback();
    FStored = FCommitted;
  }
  if (FOwnTransactions) FConnection.StartTransaction();
}

void TLockWalk::Step() {
  TUser& user = FUsers[Below(2)];
  switch (Below(9)) {
    case 0:
      return ChangeElsewhere(1 + Below(6));
    case 1: {
      const int id = 1 + Below(6);
      if (IsLocked(id)) return;
      FStatement.SetSQL(u"update locked set n = " + IntToStr(++FLast) + u" where id = " + IntToStr(id));
      FStatement.Execute();
      FStored[id] = FLast;
      return;
    }
    case 2:
      if (!user.Data->CachedUpdates() || user.Edited) return;
      if (Below(2)) {
        user.Data->ApplyUpdates();
        user.Data->CommitUpdates();
        for (const auto& [id, value] : user.Waiting) FStored[id] = value;
      } else {
        user.Data->CancelUpdates();
      }
      return user.Waiting.clear();
    case 3:
      if (Below(4)) return;
      user.Edited = 0;
      user.Waiting.clear();
      user.Data->Close();
      return user.Data->Open();
    case 4:
      return EndTransaction();
    default:
      return user.Edited ? EndEdit(user) : BeginEdit(user);
  }
}

TEST_F(TUniversalTest, LocksLastAsLongAsTheirEditsAndTakeNothingWithThem) {
  Server->Execute("create table locked (id number(4) primary key, n number(6))");
  Made<TUniConnection> other;
  other.Assign(Connection);
  other.Connect();
  const char* const rounds = std::getenv("LOCK_ROUNDS");
  for (unsigned seed = 1; seed <= (rounds ? static_cast<unsigned>(std::atoi(rounds)) : 30) && !HasFailure();
       ++seed) {
    SCOPED_TRACE(seed);
    TLockWalk walk(*Server, Connection, other, seed);
    for (int step = 0; step < 40 && !HasFailure(); ++step) {
      SCOPED_TRACE(step);
      const String error = MessageOf([&] { walk.Step(); });
      EXPECT_EQ(error, u"(nothing was raised)");
    }
    walk.End();
    String expected;
    for (const auto& [id, n] : walk.Stored()) Separated(expected, u";") += IntToStr(id) + u"," + IntToStr(n);
    EXPECT_EQ(Rows(u"select * from locked order by id"), expected);
  }
  Connection.Disconnect();
  Server->Execute("drop table locked");
}

class TRecordLockTest : public TUniversalTest {
 protected:
  void SetUp() override {
    Server->Execute("create table locked (id number(4) primary key, n number(6))");
    Server->Execute("insert into locked values (1, 0)");
    Server->Execute("insert into locked values (2, 0)");
    Query.LockMode = lmPessimistic;
    Open(Query);
  }
  void TearDown() override {
    Query.Close();
    Connection.Disconnect();
    FOther.Disconnect();
    Server->Execute("drop table locked");
  }
  void Open(TUniQuery& query) {
    query.SetConnection(&Connection);
    query.SetSQL(u"select * from locked order by id");
    query.Open();
  }
  void Set(int value) { Query.FieldByName(u"N").SetValue(value); }
  void Work(const String& sql) {
    Statement.SetSQL(sql);
    Statement.Execute();
  }
  String Stored() {
    if (!FOther.Connected()) FOther.Assign(Connection);
    return RowsBeside(FOther, u"select * from locked order by id");
  }

  Made<TUniConnection> FOther;
};

TEST_F(TRecordLockTest, ARecordIsFreedAtOnceWhenNothingElseWasDone) {
  Connection.StartTransaction();
  for (const bool works : {false, true}) {
    Query.Edit();
    if (works) Work(u"update locked set n = 5 where id = 2");
    Server->TakeStatements();
    Query.Cancel();
    EXPECT_EQ(Server->TakeStatements().size(), works ? 0 : 1);
  }
  Query.Lock();  // which lasts as long as the transaction
  Server->TakeStatements();
  Query.Close();
  EXPECT_EQ(Server->TakeStatements().size(), 0);
  Connection.Commit();
  EXPECT_EQ(Stored(), u"1,0;2,5");
}

TEST_F(TRecordLockTest, APostThatIsRefusedBehindItsStatement) {
  Query.RefreshOptions = roAfterUpdate;
  for (const bool works : {false, true}) {
    SCOPED_TRACE(works);
    Query.UpdateSQL(TStatementType::stRefresh)->SetText(u"select 1 / 0 from dual");
    Query.Edit();
    if (works) Work(u"update locked set n = 5 where id = 2");
    Set(works ? 4 : 3);
    EXPECT_THROW(Query.Post(), EDatabaseError);
    EXPECT_EQ(Query.State(), dsEdit);
    EXPECT_TRUE(Connection.GetInTransaction());
    Query.UpdateSQL(TStatementType::stRefresh)->Clear();
    if (works)
      Query.Cancel();
    else
      Query.Post();
    EXPECT_EQ(Stored(), works ? u"1,3;2,5" : u"1,3;2,0");
  }
}

TEST_F(TRecordLockTest, ALostSessionTakesTheLock) {
  Query.Close();
  Connection.Options.SetDisconnectedMode(true);
  for (const bool cached : {false, true}) {
    SCOPED_TRACE(cached);
    Query.SetCachedUpdates(cached);
    Query.Open();
    Query.Edit();
    Set(7);
    if (cached) Query.Post();
    Server->DropSessions();
    EXPECT_THROW(Work(u"update locked set n = 8 where id = 2"), EDatabaseError);
    Server->Execute("update locked set n = n + 1 where id = 1");
    EXPECT_EQ(MessageOf([&] { cached ? Query.ApplyUpdates() : Query.Post(); }),
              u"Record was changed by another user");
    cached ? Query.CancelUpdates() : Query.Cancel();
    Query.Close();
    EXPECT_FALSE(Connection.GetInTransaction());
  }
  Connection.Options.SetDisconnectedMode(false);
  EXPECT_EQ(Stored(), u"1,2;2,0");
}

TEST_F(TRecordLockTest, UpdatesOfOtherDatasetsLeaveTheLock) {
  Made<TUniQuery> cached;
  cached.SetCachedUpdates(true);
  Open(cached);
  const auto change = [&](int id, int value) {
    cached.Locate(u"ID", id);
    cached.Edit();
    cached.FieldByName(u"N").SetValue(value);
    cached.Post();
  };
  Query.Edit();
  Work(u"insert into locked values (3, 0)");
  change(2, 4);
  Connection.ApplyUpdates();
  cached.CommitUpdates();
  change(2, 5);
  cached.Append();
  cached.FieldByName(u"ID").SetValue(1);
  cached.Post();
  EXPECT_THROW(Connection.ApplyUpdates(), EDatabaseError);
  EXPECT_TRUE(Connection.GetInTransaction());
  EXPECT_EQ(Stored(), u"1,0;2,0");
  Set(6);
  Query.Post();
  EXPECT_EQ(Stored(), u"1,6;2,4;3,0");
}

TEST_F(TRecordLockTest, WhatNobodyHasEndedIsCommittedAtDisconnect) {
  int value = 0;
  for (const bool worksBefore : {false, true})
    for (const TLockMode mode : {lmNone, lmPessimistic, lmOptimistic}) {
      SCOPED_TRACE(worksBefore);
      SCOPED_TRACE(int{mode});
      Connection.SetAutoCommit(false);
      Query.LockMode = mode;
      Query.Open();
      ++value;
      if (worksBefore) Work(u"update locked set n = " + IntToStr(value) + u" where id = 2");
      Query.Edit();
      Set(value);
      Query.Post();
      Connection.Disconnect();
      Connection.SetAutoCommit(true);
      EXPECT_EQ(Stored(), u"1," + IntToStr(value) + u";2," + (worksBefore ? IntToStr(value) : u"0"));
    }
}

TEST_F(TRecordLockTest, AChangeThatWasAppliedIsFreeThoughALaterOneIsRefused) {
  Query.Close();
  Query.SetCachedUpdates(true);
  Query.Open();
  Query.Edit();
  Set(5);
  Query.Post();
  Query.Append();
  Query.FieldByName(u"ID").SetValue(2);
  Query.Post();
  EXPECT_THROW(Query.ApplyUpdates(), EDatabaseError);
  EXPECT_FALSE(Connection.GetInTransaction());
  EXPECT_EQ(Stored(), u"1,5;2,0");
}

TEST_F(TRecordLockTest, ACancelledEditIsFreeThoughAnUnlockedChangeWaits) {
  Query.Close();
  Query.SetCachedUpdates(true);
  Query.Open();
  Connection.StartTransaction();
  Query.Edit();
  Set(5);
  Query.Post();
  Connection.Commit();
  Query.Last();
  Query.Edit();
  Query.Cancel();
  EXPECT_FALSE(Connection.GetInTransaction());
}

// The values that the lock of a refused post had read are not the user's.
TEST_F(TRecordLockTest, ARefusedPostLeavesWhatOthersStoreUntilTheNext) {
  Server->Execute("alter table locked add (t varchar2(5), c clob)");
  Query.Close();
  Query.LockMode = lmOptimistic;
  Query.CheckMode = cmRefresh;
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"ID").SetValue(2);
  Server->Execute("update locked set t = 'a', c = 'a' where id = 1");
  EXPECT_THROW(Query.Post(), EDatabaseError);
  Server->Execute("update locked set t = 'b', c = 'b' where id = 1");
  Query.FieldByName(u"ID").SetValue(1);
  Set(1);
  Query.Post();
  EXPECT_EQ(Stored(), u"1,1,b,b;2,0,,");
}

TEST_F(TRecordLockTest, WorkThatDoesNotCommitItselfCanStillBeTakenBack) {
  Query.SetAutoCommit(false);
  Query.Append();
  Query.FieldByName(u"ID").SetValue(3);
  Query.Post();
  Query.First();
  Query.Edit();
  Set(1);
  Query.Post();
  Connection.Rollback();
  EXPECT_EQ(Stored(), u"1,0;2,0");
  Work(u"update locked set n = 1 where id = 2");
  EXPECT_EQ(Stored(), u"1,0;2,1");
}

}  // namespace
}  // namespace tervak

// Changes of a dataset's records, at a server.
#include <set>

#include "tervak/oracle/ora_object.h"
#include "tervak/recordstore/data_set_settings.h"
#include "tervak/runtime/scoped_value.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class TUpdateTest : public TUniversalTest {
 protected:
  // A table of its own for every test.
  void OpenTable(const String& columns, const std::vector<std::string>& rows) {
    Server->Execute("create table t (" + ToUtf8(columns) + ")");
    for (const std::string& row : rows) Server->Execute("insert into t values (" + row + ")");
    Server->TakeStatements();
    Query.SetSQL(u"select * from t order by 1");
    Query.Open();
  }
  void TearDown() override {
    Query.Close();
    Connection.Disconnect();
    Server->Execute("drop table t");
  }
  String Stored() { return RowsBeside(Connection, u"select * from t order by 1"); }
  void Set(const String& field, const Variant& value) { Query.FieldByName(field).SetValue(value); }
  // The statements of a kind that were sent.
  std::vector<std::string> Sent(const std::string& kind) {
    std::vector<std::string> found;
    for (std::string& text : Server->TakeStatements())
      if (text.starts_with(kind)) found.push_back(std::move(text));
    return found;
  }
};

TEST_F(TUpdateTest, EditsInsertsAndDeletes) {
  OpenTable(u"id number(4) primary key, name varchar2(10), sal number(7,2), born date",
            {"1, 'KING', 5000, date '1981-11-17'", "2, 'FORD', 3000, null", "3, 'ADAMS', null, null"});
  Query.Edit();
  Set(u"NAME", u"QUEEN");
  Set(u"SAL", Variant::Null());
  Query.Post();
  EXPECT_EQ(Sent("UPDATE"),
            (std::vector<std::string>{"UPDATE T\nSET\n  NAME = :NAME, SAL = :SAL\nWHERE\n  ID = :Old_ID"}));
  Query.Edit();
  Set(u"ID", 9);  // the key itself
  Query.Post();
  Query.Append();
  Set(u"ID", 4);
  Set(u"NAME", u"Zoë");
  Query.Post();
  Query.First();
  Query.Next();
  Query.Delete();
  EXPECT_EQ(Query.GetRecordCount(), 3);
  EXPECT_EQ(Stored(), u"3,ADAMS,,;4,Zoë,,;9,QUEEN,,1981-11-17");
  Server->TakeStatements();
  Query.Edit();
  Set(u"NAME", Query.FieldByName(u"NAME").Value());
  Query.Post();  // nothing has changed
  EXPECT_TRUE(Sent("UPDATE").empty());

  Query.Insert();
  Set(u"ID", 3);
  EXPECT_THROW(Query.Post(), EUniError);
  EXPECT_EQ(Query.State(), dsInsert);
  Query.Cancel();
  EXPECT_EQ(Query.GetRecordCount(), 3);
}

TEST_F(TUpdateTest, DeletesWhileItReadsOneWay) {
  OpenTable(u"id number(4) primary key", {"1", "2", "3", "4", "5", "6", "7", "8"});
  Query.Close();
  Query.SetUniDirectional(true);
  Query.SetFetchRows(3);
  const auto read = [this](std::set<int> unwanted) {
    String text;
    for (Query.Open(); !Query.Eof() && text.size() < 100;) {
      const int id = Query.FieldByName(u"ID").AsInteger();
      text += Format(u"%d:%d ", Query.GetRecNo(), id);
      unwanted.contains(id) ? Query.Delete() : Query.Next();
    }
    Query.Close();
    return text;
  };
  // Behind the last record there is none to go to.
  EXPECT_EQ(read({1, 3, 5, 8}), u"1:1 1:2 2:3 2:4 3:5 3:6 4:7 5:8 4:7 ");
  Query.SetFetchRows(2);
  for (Query.Open(); !Query.Eof();) Query.Next();  // the last block is gone, too
  Server->TakeStatements();
  EXPECT_EQ(MessageOf([&] { Query.Edit(); }), u"There is no current record");
  EXPECT_EQ(MessageOf([&] { Query.Delete(); }), u"There is no current record");
  EXPECT_EQ(Sent("DELETE"), std::vector<std::string>());
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 7);
  Query.Close();
  EXPECT_EQ(read({2, 4, 6, 7}), u"1:2 1:4 1:6 1:7 ");
  EXPECT_EQ(Stored(), u"");
}

TEST_F(TUpdateTest, LobsFollowTheirLocators) {
  OpenTable(u"id number(4) primary key, c clob, b blob",
            {"1, 'old text', null", "2, null, hextoraw('0102')"});
  Query.Edit();
  Set(u"C", u"Grösse");
  Query.Post();
  EXPECT_EQ(Sent("UPDATE"),
            (std::vector<std::string>{
                "UPDATE T\nSET\n  C=EMPTY_CLOB()\nWHERE\n  ID = :Old_ID\nRETURNING\n  C\nINTO\n  :C"}));
  Connection.StartTransaction();
  Server->TakeStatements();
  Query.Edit();
  Set(u"C", u"Größe");
  Query.Post();
  EXPECT_EQ(Server->TakeStatements().size(), 2u) << "the change, and the LOB's new length";
  Connection.Commit();
  Query.Next();
  Query.Edit();
  Set(u"B", Variant::Null());
  Query.Post();
  Query.Append();
  Set(u"ID", 3);
  Set(u"C", String(100'000, u'x'));
  Set(u"B", Bytes{7, 8, 9});
  Query.Post();
  EXPECT_EQ(Rows(u"select id, dbms_lob.getlength(c), dbms_lob.getlength(b) from t order by id"),
            u"1,5,;2,,;3,100000,3");
  EXPECT_EQ(Rows(u"select c from t where id = 1"), u"Größe");

  // A LOB that nobody has read keeps its value when the statement names all columns.
  Query.SpecificOptions.SetValue(u"Oracle.DeferredLobRead", u"True");
  Query.SetSQL(u"select * from t order by 1");
  Query.Open();
  Query.Options.UpdateAllFields = true;
  Query.Edit();
  Set(u"ID", 0);
  Query.Post();
  EXPECT_EQ(Rows(u"select c from t where id = 0"), u"Größe");
}

TEST_F(TUpdateTest, CachedUpdatesGoOutTogetherOrNot) {
  Query.SetCachedUpdates(true);
  OpenTable(u"id number(4) primary key, name varchar2(10), c clob",
            {"1, 'a', 'x'", "2, 'b', 'y'", "3, 'c', 'z'"});
  const auto change = [&] {
    Query.First();
    Query.Edit();
    Set(u"NAME", u"A");
    Set(u"C", u"X");
    Query.Post();
    Query.Next();
    Query.Delete();
    Query.Append();
    Set(u"ID", 4);
    Set(u"NAME", u"D");
    Query.Post();
  };
  change();
  EXPECT_EQ(Stored(), u"1,a,x;2,b,y;3,c,z");
  Query.CancelUpdates();
  Query.First();
  EXPECT_EQ(Query.FieldByName(u"C").AsString(), u"x");
  EXPECT_EQ(Query.GetRecordCount(), 3);
  for (const int batchSize : {1, 2, 50}) {
    SCOPED_TRACE(batchSize);
    Query.Options.UpdateBatchSize = batchSize;
    change();
    Connection.StartTransaction();
    Query.ApplyUpdates();
    EXPECT_FALSE(Query.UpdatesPending());
    EXPECT_EQ(Stored(), u"1,A,X;3,c,z;4,D,");
    Connection.Rollback();
    Query.Close();
    Query.Open();
  }
  // The record that fails is the current one; those before it are in the database.
  Server->Execute("insert into t values (4, 'other', null)");
  change();
  Query.Options.UpdateBatchSize = 1;
  EXPECT_THROW(Query.ApplyUpdates(), EUniError);
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 4);
  EXPECT_EQ(Stored(), u"1,A,X;3,c,z;4,other,");
  Query.Edit();
  Set(u"ID", 5);
  Query.Post();
  Query.ApplyUpdates();
  Query.CommitUpdates();
  EXPECT_EQ(Stored(), u"1,A,X;3,c,z;4,other,;5,D,");
}

TEST_F(TUpdateTest, NothingIsReadOverCachedUpdates) {
  Made<TUniQuery> master;
  master.SetConnection(&Connection);
  master.SetSQL(u"select deptno from dept order by deptno");
  Made<TDataSource> source;
  source.SetDataSet(&master);
  master.Open();
  Query.SetCachedUpdates(true);
  Query.SetMasterSource(&source);
  Query.SetMasterFields(u"DEPTNO");
  Query.SetDetailFields(u"DEPTNO");
  OpenTable(u"id number(4) primary key, deptno number(2)", {"1, 10", "2, 20"});
  Query.Append();
  Set(u"ID", 3);
  const String refusal = u"DataSet must not have pending updates";
  EXPECT_EQ(MessageOf([&] { master.Next(); }), refusal);
  EXPECT_EQ(MessageOf([&] { Query.Refresh(); }), refusal);
  EXPECT_EQ(MessageOf([&] { Query.RefreshQuick(true); }), refusal);
  EXPECT_EQ(MessageOf([&] { Query.SetFilterSQL(u"id > 0"); }), refusal);
  EXPECT_EQ(Query.GetRecordCount(), 2);
  Query.ApplyUpdates();
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 2) << "it follows as soon as it can";
  Query.Refresh();
  Query.SetMasterSource(nullptr);
  EXPECT_EQ(Stored(), u"1,10;2,20;3,10");
}

TEST_F(TUpdateTest, ARollbackLeavesCachedUpdatesPending) {
  Query.SetCachedUpdates(true);
  OpenTable(u"id number(4) primary key, name varchar2(10)", {"1, 'a'", "2, 'b'"});
  const auto change = [&](const char16_t* id, const char16_t* name) {
    ASSERT_TRUE(Query.Locate(u"ID", id));
    Query.Edit();
    Set(u"NAME", name);
    Query.Post();
  };
  change(u"1", u"A");
  Query.Append();
  Set(u"ID", 3);
  Query.Post();
  Connection.StartTransaction();
  Query.ApplyUpdates();
  change(u"3", u"c");
  Connection.Savepoint(u"here");
  change(u"2", u"B");
  Query.ApplyUpdates();
  EXPECT_EQ(Stored(), u"1,A;2,B;3,c");
  Connection.RollbackToSavepoint(u"Here");
  EXPECT_EQ(Stored(), u"1,A;2,b;3,");
  EXPECT_TRUE(Query.UpdatesPending());
  Query.ApplyUpdates();
  EXPECT_EQ(Stored(), u"1,A;2,B;3,c");
  Connection.Rollback();
  EXPECT_EQ(Stored(), u"1,a;2,b");
  Query.ApplyUpdates();
  EXPECT_EQ(Stored(), u"1,A;2,B;3,c");

  // What was committed is not sent again.
  Connection.StartTransaction();
  Connection.Rollback();
  EXPECT_FALSE(Query.UpdatesPending());
}

// After a rollback what a statement has committed is not sent again, and what it has undone is.
TEST_F(TUpdateTest, AStatementMayEndTheTransactionOfCachedUpdates) {
  Server->Execute("create procedure keep is begin commit; end;");
  Server->Execute("create procedure undo is begin rollback; end;");
  Query.SetCachedUpdates(true);
  Query.SetAutoCommit(false);
  OpenTable(u"id number(4), name varchar2(10)", {});
  int id = 0;
  const auto run = [&](const String& sql) {
    Query.Append();
    Set(u"ID", ++id);
    Query.Post();
    Query.ApplyUpdates();
    Server->TakeStatements();
    try {
      Connection.ExecuteSQL(sql, {id});
    } catch (const EUniError&) {
    }
    EXPECT_EQ(Server->TakeStatements().size(), 1) << "nothing is asked beside it";
    Connection.Rollback();
    const bool stored = RowsBeside(Connection, Format(u"select id from t where id = %d", id)) != u"";
    EXPECT_EQ(Query.UpdatesPending(), !stored) << ToUtf8(sql);
    Query.ApplyUpdates();  // fails when it sends the row twice
    Connection.Commit();
    Query.CommitUpdates();
    return stored;
  };
  struct {
    const char16_t* Text;
    bool Commits;
  } const cases[] = {{u"begin keep; end;", true},
                     {u"begin keep; insert into t values (500 + :id, 'new'); end;", true},
                     {u"begin undo; end;", false},
                     {u"begin null; end;", false},
                     {u"commit work", true},
                     {u"rollback", false},
                     {u"begin rollback; insert into t values (0, 'x'); end;", false},
                     {u"savepoint s", false},
                     {u"alter session set nls_date_format = 'YYYY'", false},
                     {u"create table other (x number)", true},
                     {u"create table other (x number)", true},  // which fails
                     {u"drop table other", true}};
  for (const bool hasKey : {false, true}) {
    StandInServer::Faults faults;
    faults.hideTransactions = hasKey;
    Server->SetFaults(faults);
    for (const bool started : {false, true}) {
      Query.Close();
      Connection.Disconnect();
      if (hasKey && !started) {
        Server->Execute("drop table t");
        Server->Execute("create table t (id number(4) primary key, name varchar2(10))");
      }
      Connection.SetAutoCommit(started);
      Query.Open();
      for (const auto& [text, commits] : cases) {
        SCOPED_TRACE(ToUtf8(text) + (started ? " in a transaction" : "") + (hasKey ? " with a key" : ""));
        if (started) Connection.StartTransaction();
        EXPECT_EQ(run(text), commits);
      }
    }
  }
  Server->SetFaults({});

  // A procedure that stores them, and commits.
  Query.Close();
  Connection.Disconnect();
  Connection.SetAutoCommit(false);
  Query.Open();
  for (const int batchSize : {2, 1}) {
    Query.Options.UpdateBatchSize = batchSize;
    Server->TakeStatements();
    EXPECT_FALSE(run(u"savepoint s"));
    EXPECT_EQ(Sent("begin  :result").size(), 0) << "to post needs no further call";
  }
  Query.UpdateSQL(TStatementType::stInsert)->SetText(u"begin insert into t values (:id, null); keep; end;");
  EXPECT_TRUE(run(u"savepoint s"));
}

// What was sent of a record behind the commit is pending again, and the insert before it is not.
TEST_F(TUpdateTest, ChangesBehindTheCommitOfAStatementAreSentAgain) {
  Query.SetCachedUpdates(true);
  Query.SetAutoCommit(false);
  Connection.SetAutoCommit(false);
  for (const auto* key : {u"", u" primary key"})
    for (const bool deletes : {false, true})
      for (const bool committed : {false, true}) {
        SCOPED_TRACE(ToUtf8(key) + (deletes ? " delete" : " edit") + (committed ? " committed" : ""));
        Query.Close();
        if (Query.SQL().Count() > 0) Server->Execute("drop table t");
        OpenTable(Format(u"id number(4)%s, name varchar2(10)", String(key)), {});
        for (int id = 1; id <= 3; ++id) {
          Query.Append();
          Set(u"ID", id);
          Set(u"NAME", u"a");
          Query.Post();
        }
        Query.ApplyUpdates();
        Connection.ExecuteSQL(committed ? u"begin commit; end;" : u"begin null; end;");
        if (deletes) {
          Query.Delete();
        } else {
          Query.Edit();
          Set(u"NAME", u"b");
          Query.Post();
        }
        Query.ApplyUpdates();
        Server->TakeStatements();
        Connection.Rollback();
        EXPECT_LE(Server->TakeStatements().size(), 8u);
        Query.ApplyUpdates();
        Connection.Commit();
        EXPECT_EQ(RowsBeside(Connection, u"select id, name from t order by id"),
                  deletes ? u"1,a;2,a" : u"1,a;2,a;3,b");
      }
}

// Each of them is a way to lose a change or a null.
TEST_F(TUpdateTest, CachedLobsAndRefreshedRecordsKeepTheirState) {
  OpenTable(u"id number(4) primary key, name varchar2(40), c clob", {"1, 'a', null", "2, 'b', null"});
  for (const bool shownAsText : {false, true}) {
    SCOPED_TRACE(shownAsText);
    Query.Close();
    if (shownAsText) Query.DataTypeMap().AddRule(u"C", ftWideString, 100);
    Query.SetCachedUpdates(true);
    Query.RefreshOptions = roBeforeEdit;
    Query.Open();
    Query.Edit();
    Set(u"NAME", u"changed");
    Query.Post();
    Query.Edit();
    Set(u"C", u"text");
    Query.Post();
    EXPECT_EQ(Query.FieldByName(u"NAME").AsString(), u"changed");
    Query.CancelUpdates();
    EXPECT_TRUE(Query.FieldByName(u"C").IsNull());
    Query.SetFilter(u"C IS NULL");
    Query.SetFiltered(true);
    EXPECT_EQ(Query.GetRecordCount(), 2);
    Query.SetFiltered(false);
  }
}

// What a refresh has read is no change of the user's.
TEST_F(TUpdateTest, RefreshedLobsAreNotWrittenBack) {
  OpenTable(u"id number(4) primary key, name varchar2(40), c clob", {"1, 'a', 'old'"});
  for (const bool cached : {false, true})
    for (const char* others : {"'theirs'", "null"}) {
      SCOPED_TRACE(others);
      Query.Close();
      Server->Execute("update t set c = 'old'");
      Query.SetCachedUpdates(cached);
      Query.RefreshOptions = roAfterUpdate;
      Query.Open();
      const auto change = [&](const char16_t* name) {
        Query.Edit();
        Set(u"NAME", name);
        Query.Post();
        if (cached) Query.ApplyUpdates(), Query.CommitUpdates();
      };
      change(u"b");
      Server->Execute(std::string("update t set c = ") + others);
      change(u"c");
      EXPECT_EQ(Stored(), *others == 'n' ? u"1,c," : u"1,c,theirs");
      Server->Execute("update t set c = null");
      Query.RefreshRecord();
      Query.Edit();
      Set(u"NAME", u"d");
      Query.Cancel();
      EXPECT_EQ(Query.FieldByName(u"C").AsString(), u"");
    }
}

TEST_F(TUpdateTest, LargeValuesComeBackAfterACancelAndARefresh) {
  Query.SpecificOptions.SetValue(u"CacheLobs", u"False");
  OpenTable(u"id number(4) primary key, doc xmltype, b blob", {"1, xmltype('<a/>'), hextoraw('61')"});
  Query.Edit();
  Set(u"DOC", u"<b/>");
  Query.Cancel();
  EXPECT_EQ(Query.FieldByName(u"DOC").AsString(), u"<a/>");
  Query.RefreshRecord();
  EXPECT_EQ(Query.FieldByName(u"B").AsString(), u"a");
  Query.Close();
  Query.SetCachedUpdates(true);
  Query.Open();
  Query.Edit();
  Set(u"B", u"b");
  Query.Post();
  Query.RevertRecord();
  EXPECT_EQ(Query.FieldByName(u"B").AsString(), u"a");
  Query.Close();
  Query.SetCachedUpdates(false);
  Query.Options.SetCompressBlobMode(cbServer);
  Query.Open();
  Query.Edit();
  Set(u"B", String(300, u'b'));
  Query.Post();
  Query.Refresh();
  EXPECT_EQ(Query.FieldByName(u"B").AsString(), String(300, u'b'));
}

TEST_F(TUpdateTest, ALostConnectionLosesNoCachedUpdate) {
  Connection.Options.LocalFailover = true;
  Connection.SetAutoCommit(false);
  Query.SetAutoCommit(false);
  Query.SetCachedUpdates(true);
  OpenTable(u"id number(4) primary key, name varchar2(10)", {"1, 'a'", "2, 'b'", "3, 'c'"});
  for (; !Query.Eof(); Query.Next()) {
    Query.Edit();
    Set(u"NAME", u"new");
    Query.Post();
  }
  int sent = 0;
  Query.BeforeUpdateExecute = [&](auto&, TStatementTypes, TDAParams&) {
    if (++sent == 3) Server->DropSessions();  // two are there, and not committed
  };
  Query.ApplyUpdates();
  EXPECT_EQ(sent, 6);
  Connection.Commit();
  Query.CommitUpdates();
  EXPECT_EQ(Stored(), u"1,new;2,new;3,new");

  // What else was not committed cannot be repeated, so its loss is told.
  Connection.ExecuteSQL(u"insert into t values (4, 'd')");
  Server->DropSessions();
  EXPECT_THROW(Stored(), EUniError);
  EXPECT_EQ(Stored(), u"1,new;2,new;3,new");
}

TEST_F(TUpdateTest, ALobMayFindTheConnectionLost) {
  Query.SetFetchRows(1);  // the rows left on the server are lost, too, so the connection does not come back
  OpenTable(u"id number(4) primary key, c clob", {"1, 'old'", "2, 'other'"});
  Query.BeforeUpdateExecute = [&](auto&, TStatementTypes, TDAParams&) { Server->DropSessions(); };
  Query.Edit();
  Set(u"C", u"new");
  EXPECT_THROW(Query.Post(), EDAError);
  EXPECT_EQ(Stored(), u"1,old;2,other");
}

TEST_F(TUpdateTest, ReadsRecordsAgain) {
  OpenTable(u"id number(4) primary key, name varchar2(40), n number default 7, c clob",
            {"1, 'a', 1, 'x'", "2, 'b', 2, 'y'"});
  Server->Execute(
      "update t set name = 'a name that does not lie in the record', n = null, c = 'new' where id = 1");
  Query.RefreshRecord();
  EXPECT_EQ(Query.FieldByName(u"NAME").AsString(), u"a name that does not lie in the record");
  EXPECT_TRUE(Query.FieldByName(u"N").IsNull());
  EXPECT_EQ(Query.FieldByName(u"C").AsString(), u"new");

  Query.RefreshOptions = roAfterInsert | roAfterUpdate;
  Query.Append();
  Set(u"ID", 3);
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"N").AsInteger(), 7);  // which the server has filled in
  Query.First();
  Server->Execute("update t set n = 11 where id = 1");
  for (const bool fullRefresh : {false, true}) {
    Query.Options.SetFullRefresh(fullRefresh);
    Query.Edit();
    Set(u"C", u"mine");
    Query.Post();
    EXPECT_EQ(Query.FieldByName(u"N").AsInteger(), 11);
    EXPECT_EQ(Query.FieldByName(u"C").AsString(), u"mine");
  }
  Query.Options.SetFullRefresh(false);
  Query.RefreshOptions = 0;
  Query.DMLRefresh = true;  // the same, by the statement itself
  Query.Append();
  Set(u"ID", 4);
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"N").AsInteger(), 7);

  Server->Execute("delete from t where id = 4");
  EXPECT_EQ(MessageOf([&] { Query.RefreshRecord(); }), u"Refresh failed. Found 0 records");
  Query.Edit();
  Set(u"N", 1);
  EXPECT_EQ(MessageOf([&] { Query.Post(); }), u"Update failed. Found 0 records");
  Query.Cancel();
  EXPECT_EQ(Query.FieldByName(u"N").AsInteger(), 7);
  Query.RefreshQuick(true);  // drops what is gone
  EXPECT_EQ(Query.GetRecordCount(), 3);
  for (const bool checkDeleted : {false, true}) {
    Server->Execute("update t set n = n + 1 where id = 1");
    Query.RefreshQuick(checkDeleted);
    EXPECT_EQ(Query.FieldByName(u"N").AsInteger(), checkDeleted ? 13 : 12);
  }
}

TEST_F(TUpdateTest, AnAppliedRecordMovesToItsPlace) {
  Query.SetCachedUpdates(true);
  Query.RefreshOptions = roAfterUpdate;
  Query.SetIndexFieldNames(u"NAME");
  OpenTable(u"id number(4) primary key, name varchar2(9), c varchar2(9)", {"1, 'a', 'x'", "2, 'b', 'y'"});
  Server->Execute("update t set name = 'z' where id = 1");
  Query.Edit();
  Set(u"C", u"changed");
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 1);
  Query.ApplyUpdates();
  Query.Last();
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 1);
}

TEST_F(TUpdateTest, ARefreshedRecordIsCalculatedAnew) {
  for (const char16_t* name : {u"ID", u"N", u"TWICE"}) {
    TField* const field = Query.Fields().Add(New<TIntegerField>());
    field->SetFieldName(name);
    if (String(name) == u"TWICE") field->FieldKind = fkCalculated;
  }
  Query.OnCalcFields = [](TDataSet& data) {
    data.FieldByName(u"TWICE").SetValue(2 * data.FieldByName(u"N").AsInteger());
  };
  Query.CacheCalcFields = true;
  OpenTable(u"id number(4) primary key, n number(4)", {"1, 5"});
  Server->Execute("update t set n = 7");
  Query.RefreshRecord();
  EXPECT_EQ(Query.FieldByName(u"TWICE").AsInteger(), 14);
  Query.Close();
  Server->Execute("drop table t");
  Query.DMLRefresh = true;
  OpenTable(u"id number(4) primary key, n number(4) default 6", {});
  Query.Append();
  Set(u"ID", 2);
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"TWICE").AsInteger(), 12);
}

TEST_F(TUpdateTest, NewRecordsTakeTheDefaultsOfTheirColumns) {
  OpenTable(
      u"id number(4), name varchar2(40) default 'it''s', n number default 1.5, who varchar2(10) default user",
      {});
  const ScopedValue setting(DataSetSettings.ConvertDefaultValues, false);
  for (const bool converted : {false, true}) {
    SCOPED_TRACE(converted);
    Query.Close();
    DataSetSettings.ConvertDefaultValues = converted;
    Query.Options.SetDefaultValues(true);
    Query.Open();
    EXPECT_EQ(Trim(Query.FieldByName(u"NAME").DefaultExpression), converted ? u"it's" : u"'it''s'");
    if (converted) Query.FieldByName(u"ID").DefaultExpression = u"7";
    Query.Append();
    EXPECT_EQ(Query.FieldByName(u"ID").AsString(), converted ? u"7" : u"");
    EXPECT_EQ(Query.FieldByName(u"NAME").AsString(), u"it's");
    EXPECT_EQ(Query.FieldByName(u"N").AsFloat(), 1.5);
    EXPECT_EQ(Query.FieldByName(u"WHO").AsString(), u"SCOTT");
    Query.Cancel();
  }
}

TEST_F(TUpdateTest, LocksWhatIsEdited) {
  OpenTable(u"id number(4) primary key, name varchar2(10)", {"1, 'a'", "2, 'b'"});
  Made<TUniConnection> other;
  other.Assign(Connection);
  Made<TUniSQL> foreign;
  foreign.SetConnection(&other);
  const auto changeElsewhere = [&] {
    foreign.SetSQL(u"update t set name = name || '!' where id = 1");
    foreign.Execute();
  };
  for (const TLockMode mode : {lmPessimistic, lmOptimistic}) {
    SCOPED_TRACE(int{mode});
    Query.LockMode = mode;
    Query.Edit();
    EXPECT_EQ(Connection.GetInTransaction(), mode == lmPessimistic);
    Set(u"NAME", u"mine");
    Query.Post();
    EXPECT_FALSE(Connection.GetInTransaction());
    changeElsewhere();
    EXPECT_EQ(MessageOf([&] {
                Query.Edit();
                Set(u"NAME", u"late");
                Query.Post();
              }),
              u"Record was changed by another user");
    Query.Cancel();
    EXPECT_FALSE(Connection.GetInTransaction());
    EXPECT_EQ(Stored(), u"1,mine!;2,b");
    Query.RefreshRecord();
  }
  Query.CheckMode = cmRefresh;
  changeElsewhere();
  Query.LockMode = lmPessimistic;
  Query.Edit();
  EXPECT_EQ(Query.FieldByName(u"NAME").AsString(), u"mine!!");
  Query.Cancel();

  // In a transaction of the user's a cancelled edit leaves the rest alone.
  Connection.StartTransaction();
  Query.Last();
  Query.Edit();
  Set(u"NAME", u"B");
  Query.Post();
  Query.First();
  Query.Edit();
  Query.Cancel();
  EXPECT_TRUE(Connection.GetInTransaction());
  Connection.Commit();
  EXPECT_EQ(Stored(), u"1,mine!!;2,B");

  // Nor does it end what the session has begun without auto-commit.
  Connection.SetAutoCommit(false);
  Statement.SetSQL(u"insert into t values (3, 'c')");
  Statement.Execute();
  Query.Edit();
  Query.Cancel();
  Query.Edit();
  Set(u"NAME", u"A");
  Query.Post();
  EXPECT_EQ(Stored(), u"1,A;2,B;3,c");
  Connection.Rollback();
  EXPECT_EQ(Stored(), u"1,mine!!;2,B");
  Connection.SetAutoCommit(true);
  Query.RefreshRecord();

  // Another session holds the record.
  other.StartTransaction();
  changeElsewhere();
  EXPECT_EQ(MessageOf([&] { Query.Edit(); }),
            u"ORA-00054: resource busy and acquire with NOWAIT specified or timeout expired");
  EXPECT_EQ(Query.State(), dsBrowse);
  other.Rollback();
}

TEST_F(TUpdateTest, ChangesGoToTheTableThatIsChosen) {
  OpenTable(u"id number(4) primary key, data raw(4), dept number(2)", {"1, null, 10"});
  Query.SetSQL(u"select t.id, t.data, t.dept, d.deptno, d.dname from t, dept d where d.deptno = t.dept");
  Query.SetUpdatingTable(u"t");
  Query.Open();
  EXPECT_TRUE(Query.FieldByName(u"DNAME").ReadOnly);
  Query.SetUpdatingTable(u"dept");  // while it is open
  EXPECT_TRUE(Query.FieldByName(u"DATA").ReadOnly);
  Query.Edit();
  Set(u"DNAME", u"BOOKS");
  Query.Post();
  Query.SetUpdatingTable(u"t");
  EXPECT_TRUE(Query.FieldByName(u"DNAME").ReadOnly);
  Statement.SetSQL(u"select :data from dual");
  Statement.ParamByName(u"data").SetAsBlob({0xA0, 7});
  Query.Edit();
  Query.FieldByName(u"DATA").Assign(Statement.ParamByName(u"data"));
  Query.Post();
  Query.Close();
  EXPECT_EQ(Stored(), u"1,A007,10");
  Query.SetUpdatingTable({});
  EXPECT_EQ(Rows(u"select dname from dept where deptno = 10"), u"BOOKS");
  Server->Execute("update dept set dname = 'ACCOUNTING' where deptno = 10");
}

TEST_F(TUpdateTest, KeysFromASequence) {
  OpenTable(u"id number(4) primary key, name varchar2(10)", {"1, 'a'"});
  Server->Execute("create sequence keys start with 100");
  for (const char16_t* mode : {u"smPost", u"smInsert"}) {
    Query.Close();
    Query.SetKeyFields(u"ID");
    Query.SpecificOptions.SetValue(u"Oracle.KeySequence", u"keys");
    Query.SpecificOptions.SetValue(u"Oracle.SequenceMode", mode);
    Query.Open();
    Query.Append();
    EXPECT_EQ(Query.FieldByName(u"ID").IsNull(), StringView(mode) == u"smPost");
    Set(u"NAME", mode);
    Query.Post();
    EXPECT_GE(Query.FieldByName(u"ID").AsInteger(), 100);
  }
  EXPECT_EQ(Stored(), u"1,a;100,smPost;101,smInsert");

  // A batch brings back all its keys.
  Query.Close();
  Query.SpecificOptions.SetValue(u"Oracle.SequenceMode", u"smPost");
  Query.SetCachedUpdates(true);
  Query.SetIndexFieldNames(u"ID DESC");
  Query.Options.UpdateBatchSize = 2;
  Query.Open();
  for (const char16_t* name : {u"b", u"c", u"d"}) {
    Query.Append();
    Set(u"NAME", name);
    Query.Post();
  }
  Query.ApplyUpdates();
  Query.CommitUpdates();
  String shown;
  for (Query.First(); !Query.Eof(); Query.Next()) {
    shown += Query.FieldByName(u"ID").AsString() + Query.FieldByName(u"NAME").AsString() + u" ";
    Query.Edit();
    Set(u"NAME", Query.FieldByName(u"NAME").AsString() + u"!");
    Query.Post();
  }
  EXPECT_EQ(ToUtf8(shown), "104d 103c 102b 101smInsert 100smPost 1a ");
  Query.ApplyUpdates();
  EXPECT_EQ(Stored(), u"1,a!;100,smPost!;101,smInsert!;102,b!;103,c!;104,d!");
  Server->Execute("drop sequence keys");
}

TEST_F(TUpdateTest, RowsWithoutAKeyAreFoundByTheirRowId) {
  Server->Execute("create table t (name varchar2(10), \"Two Words\" number)");
  Server->Execute("insert into t values ('a', 1)");
  Server->Execute("insert into t values ('a', 1)");
  Query.SetSQL(u"select rowid, t.* from t");
  Query.Open();
  EXPECT_FALSE(Query.FieldByName(u"ROWID").Visible);
  Query.Edit();
  Set(u"Two Words", 2);
  Query.Post();
  Query.Append();
  Set(u"NAME", u"b");
  Query.Post();
  Query.Edit();  // by the ROWID that the insert gave back
  Set(u"NAME", u"c");
  Query.Post();
  EXPECT_EQ(Stored(), u"a,2;a,1;c,");
}

TEST_F(TUpdateTest, NestedTablesAreWrittenWhenTheyChange) {
  Server->Execute("create type item_t as object (x number(4), name varchar2(10))");
  Server->Execute("create type items_t as table of item_t");
  OpenTable(u"id number(4) primary key, name varchar2(10), items items_t",
            {"1, 'a', items_t(item_t(1, 'one'), item_t(2, 'two'))"});
  const auto items = [&]() -> TOraNestTable& {
    TCRRecordSet& data = *Query.RecordSet();
    return *data.GetFieldAsVariant(data.FieldByName(u"ITEMS"), Query.GetActiveRecBuf())
                .ObjectAs<TOraNestTable>();
  };
  for (const bool cached : {false, true}) {
    Query.Close();
    Query.SetCachedUpdates(cached);
    Query.Open();
    const auto post = [&] {
      Query.Post();
      if (cached) Query.ApplyUpdates(), Query.CommitUpdates();
    };
    Server->TakeStatements();
    const String name = cached ? u"last" : u"first";
    Query.Edit();
    Set(u"NAME", name);
    post();
    const std::vector<std::string> plain = Sent("UPDATE");
    ASSERT_EQ(plain.size(), 1u);
    EXPECT_EQ(plain[0].find("ITEMS"), std::string::npos);
    Query.Edit();
    items().WriteString(u"[1].NAME", name);
    post();
    Query.Edit();
    items().WriteString(u"[1].NAME", u"dropped");
    Query.Cancel();
    EXPECT_EQ(items().ReadString(u"[1].NAME"), name);
    Query.Refresh();
    EXPECT_EQ(items().ReadString(u"[1].NAME"), name);
  }
}

TEST_F(TUpdateTest, ObjectsAreWrittenWhole) {
  Server->Execute("create type place_t as object (street varchar2(30), code char(5))");
  OpenTable(u"id number(4) primary key, place place_t, doc xmltype",
            {"1, place_t('Elm Street', 'A1'), xmltype('<a/>')", "2, null, null"});
  Query.Edit();
  Set(u"ID", 3);
  Query.Post();
  Query.Edit();
  Set(u"PLACE.STREET", u"Oak Street");
  Query.Post();
  Query.Edit();
  Set(u"DOC", u"<b>€</b>");
  Query.Post();
  EXPECT_EQ(Sent("UPDATE").size(), 3u);
  Query.Next();
  Query.Edit();
  Set(u"PLACE.CODE", u"B2");
  Query.Post();
  EXPECT_EQ(Stored(), u"2,,B2,;3,Oak Street,A1,<b>€</b>");
  Query.DMLRefresh = true;
  Query.Append();
  Set(u"ID", 4);
  Set(u"PLACE.CODE", u"C3");
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"PLACE.CODE").AsString(), u"C3");
  EXPECT_EQ(Stored(), u"2,,B2,;3,Oak Street,A1,<b>€</b>;4,,C3,");
  Query.Close();
  Server->Execute("drop table t");
  Server->Execute("drop type place_t");
  Server->Execute("create table t (n number)");
}

}  // namespace
}  // namespace tervak

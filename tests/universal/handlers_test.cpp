// Handlers do what applications do in them, and end whatever is at work. Any sound result or clear error is right;
// a crash, a hang and a statement that is lost without an error are not.
#include "tervak/runtime/threads.h"
#include "tervak/universal/loader.h"
#include "tervak/universal/ora_dump.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

struct TCast {  // of one run; a handler may free any of them
  Own<TUniConnection> Connection = New<TUniConnection>();
  Own<TUniQuery> Query = New<TUniQuery>();
  Own<TUniSQL> Statement = New<TUniSQL>();
  Own<TUniLoader> Loader = New<TUniLoader>();
  Own<TUniSQLMonitor> Monitor;
  String OtherServer;
  int Executed = 0;  // steps that inserted a row, as they say
};
using TAct = std::function<void()>;

struct TEventCase {
  const char* Name;
  std::function<void(TCast&, const TAct&)> Hang;
  int Skip = 0;  // how often it comes before the handler acts
};
template <class Owner, class Component, class Event>
TEventCase On(const char* name, Own<Owner> TCast::*component, Event Component::*event, int skip = 0) {
  return {name,
          [=](TCast& cast, const TAct& act) { (*(cast.*component)).*event = [act](auto&&...) { act(); }; },
          skip};
}

struct TDeed {
  const char* Name;
  void (*Do)(TCast&);
};
const TDeed Deeds[] = {
    {"closes the query", [](TCast& cast) { cast.Query->Close(); }},
    {"frees its components",
     [](TCast& cast) {
       cast.Query.reset();
       cast.Statement.reset();
       cast.Loader.reset();
     }},
    {"frees the connection", [](TCast& cast) { cast.Connection.reset(); }},
    {"disconnects", [](TCast& cast) { cast.Connection->Disconnect(); }},
    {"reconnects",
     [](TCast& cast) {
       cast.Connection->Disconnect();
       cast.Connection->Connect();
     }},
    {"names another server", [](TCast& cast) { cast.Connection->SetServer(cast.OtherServer); }},
    {"goes to another server",
     [](TCast& cast) {
       cast.Connection->Disconnect();
       cast.Connection->SetProviderName({});
       cast.Connection->SetProviderName(u"Oracle");
       cast.Connection->SetServer(cast.OtherServer);
       cast.Connection->Connect();
     }},
    {"executes", [](TCast& cast) { cast.Connection->ExecuteSQL(u"insert into deeds values ('handler')"); }},
    {"raises", [](TCast&) { throw EDatabaseError(u"Raised by a handler"); }},
};

void AddFields(TUniQuery& query) {  // the user's own, one of them calculated
  for (const StringView name : {u"EMPNO", u"SAL", u"TWICE"}) {
    TField* const field =
        query.Fields().Add(DefaultFieldClass(name == u"EMPNO" ? ftSmallint : ftFloat).Make());
    field->SetFieldName(String(name));
    if (name == u"TWICE") field->FieldKind = fkCalculated;
  }
}

class HandlersTest : public TUniversalTest {
 protected:
  static void SetUpTestSuite() {
    StandInServer::Options quickLogon;
    quickLogon.verifier = StandInServer::Verifier::Hash10g;
    Server = std::make_unique<StandInServer>(quickLogon);
    Other = std::make_unique<StandInServer>(quickLogon);
    for (StandInServer* server : {Server.get(), Other.get()}) {
      server->Execute("create table deeds (who varchar2(10))");
      server->Execute("create table rows_loaded (id number, name varchar2(10))");
    }
  }
  static void TearDownTestSuite() {
    Other = nullptr;
    TUniversalTest::TearDownTestSuite();
  }

  void TearDown() override {
    while (WaitMainQueue(0)) ProcessMainQueue();  // what was freed in use goes
  }

  static void Prepare(TCast& cast, bool inBackground) {
    TUniConnection& connection = *cast.Connection;
    connection.SetProviderName(u"Oracle");
    connection.SpecificOptions.SetValue(u"Oracle.Direct", u"True");
    connection.SetUsername(u"scott");
    connection.SetPassword(u"tiger");
    connection.SetServer(FromUtf8(Server->Address()));
    connection.Options.LocalFailover = true;
    connection.OnConnectionLost = [](auto&&...) {};  // without one a retry waits a second
    cast.OtherServer = FromUtf8(Other->Address());
    cast.Query->SetConnection(&connection);
    cast.Query->SetFetchRows(3);
    cast.Query->SetSQL(u"select e.*, e.rowid from emp e");
    cast.Statement->SetConnection(&connection);
    cast.Statement->SetSQL(u"insert into deeds values ('step')");
    cast.Loader->SetConnection(&connection);
    cast.Loader->SpecificOptions.SetValue(u"DirectPath", u"False");
    cast.Loader->TableName = u"rows_loaded";
    if (!inBackground) return;
    cast.Query->SpecificOptions.SetValue(u"NonBlocking", u"True");
    cast.Statement->SpecificOptions.SetValue(u"Oracle.NonBlocking", u"True");
  }

  static bool IsBusy(const TCast& cast) {
    return (cast.Query && cast.Query->IsExecuting()) || (cast.Statement && cast.Statement->Executing());
  }

  // Runs the steps with each event and deed, until the handler has come.
  using TStep = std::function<void(TCast&)>;
  void Play(const std::vector<TEventCase>& events, const std::vector<TStep>& steps, bool alsoInBackground) {
    for (const bool inBackground : {false, true}) {
      if (inBackground && !alsoInBackground) break;
      for (const TEventCase& event : events) {
        for (const TDeed& deed : Deeds) {
          SCOPED_TRACE(std::string(event.Name) + " " + deed.Name +
                       (inBackground ? " in the background" : ""));
          TCast cast;
          Prepare(cast, inBackground);
          int calls = 0;
          event.Hang(cast, [&] {
            if (calls++ == event.Skip) deed.Do(cast);
          });
          for (const TStep& step : steps) {
            if (calls > event.Skip) break;
            try {
              step(cast);
            } catch (const EAssertionFailed& error) {
              ADD_FAILURE() << error.what();
            } catch (const Exception& error) {
              const auto* const lost = dynamic_cast<const EDAError*>(&error);
              EXPECT_TRUE(calls > event.Skip || (lost && lost->IsFatalError())) << error.what();
            }
            for (int i = 0; i < 500 && IsBusy(cast); ++i) {
              WaitMainQueue(10);
              ProcessMainQueue();
            }
            EXPECT_FALSE(IsBusy(cast));
          }
          EXPECT_GT(calls, event.Skip);
          ProcessMainQueue();
          EXPECT_GE(InsertedSteps(), cast.Executed);
          if (cast.Connection) ExpectUsable(cast);
        }
      }
    }
  }

  static void ExecuteStatement(TCast& cast) {
    const bool inBackground = cast.Statement->NonBlocking();
    cast.Statement->Execute();
    if (!inBackground) ++cast.Executed;
  }

  static int InsertedSteps() {
    int count = 0;
    for (StandInServer* server : {Server.get(), Other.get()})
      for (const std::string& sql : server->TakeStatements())
        count += sql == "insert into deeds values ('step')";
    return count;
  }

  static void ExpectUsable(TCast& cast) {
    try {
      if (cast.Query) {
        cast.Query->Close();
        cast.Query->Open();
        EXPECT_FALSE(cast.Query->IsEmpty());
      }
      cast.Connection->ExecuteSQL(u"delete from deeds");
    } catch (const Exception& error) {
      ADD_FAILURE() << "afterwards: " << error.what();
    }
  }

  static inline std::unique_ptr<StandInServer> Other;
};

TEST_F(HandlersTest, OfDataSets) {
  const auto on = [](const char* name, auto event, int skip = 0) {
    return On(name, &TCast::Query, event, skip);
  };
  Play(
      {
          on("BeforeOpen", &TDataSet::BeforeOpen),
          on("AfterOpen", &TDataSet::AfterOpen),
          on("BeforeScroll", &TDataSet::BeforeScroll),
          on("AfterScroll", &TDataSet::AfterScroll),
          on("BeforeEdit", &TDataSet::BeforeEdit),
          on("BeforePost", &TDataSet::BeforePost),
          on("AfterPost", &TDataSet::AfterPost),
          on("BeforeInsert", &TDataSet::BeforeInsert),
          on("OnNewRecord", &TDataSet::OnNewRecord),
          on("BeforeCancel", &TDataSet::BeforeCancel),
          on("AfterCancel", &TDataSet::AfterCancel),
          on("BeforeRefresh", &TDataSet::BeforeRefresh),
          on("BeforeClose", &TDataSet::BeforeClose),
          on("BeforeExecute", &TCustomDADataSet::BeforeExecute),
          on("AfterExecute", &TCustomDADataSet::AfterExecute),
          on("BeforeFetch", &TCustomDADataSet::BeforeFetch),
          on("the second BeforeFetch", &TCustomDADataSet::BeforeFetch, 1),
          on("AfterFetch", &TCustomDADataSet::AfterFetch),
          on("the second AfterFetch", &TCustomDADataSet::AfterFetch, 1),
          on("BeforeUpdateExecute", &TCustomDADataSet::BeforeUpdateExecute),
          on("AfterUpdateExecute", &TCustomDADataSet::AfterUpdateExecute),
          {"OnCalcFields",
           [](TCast& cast, const TAct& act) {
             AddFields(*cast.Query);
             cast.Query->OnCalcFields = [act](TDataSet&) { act(); };
           }},
      },
      {
          [](TCast& cast) { cast.Query->Open(); },
          [](TCast& cast) { cast.Query->Next(); },
          [](TCast& cast) {
            cast.Query->Edit();
            cast.Query->FieldByName(u"SAL").SetValue(cast.Query->FieldByName(u"SAL").AsInteger() + 1);
          },
          [](TCast& cast) { cast.Query->Next(); },  // posts
          [](TCast& cast) { cast.Query->Append(); },
          [](TCast& cast) { cast.Query->First(); },  // cancels
          [](TCast& cast) { cast.Query->Last(); },
          [](TCast& cast) { cast.Query->Refresh(); },
          [](TCast& cast) { cast.Query->Close(); },
      },
      true);
}

// The connection's own events, around everything that uses it.
TEST_F(HandlersTest, OfConnections) {
  const auto on = [](const char* name, auto event, int skip = 0) {
    return On(name, &TCast::Connection, event, skip);
  };
  using C = TCustomDAConnection;
  const std::vector<TEventCase> events = {
      on("OnLogin", &C::OnLogin),
      on("BeforeConnect", &C::BeforeConnect),
      on("AfterConnect", &C::AfterConnect),
      on("OnError", &C::OnError),
      on("OnError of a lost session", &C::OnError, 1),
      on("OnConnectionLost", &C::OnConnectionLost),
      on("AfterConnect of a new session", &C::AfterConnect, 2),
      on("BeforeDisconnect", &C::BeforeDisconnect),
      on("AfterDisconnect", &C::AfterDisconnect),
      {"OnSQL",
       [](TCast& cast, const TAct& act) {
         cast.Monitor = New<TUniSQLMonitor>();
         cast.Monitor->OnSQL = [act](const TObject*, const String&, TDATraceFlag) { act(); };
       }},
  };
  const std::tuple<const char*, TStep, bool> users[] = {
      {"Query", [](TCast& cast) { cast.Query->Open(); }, true},
      {"Statement", ExecuteStatement, true},
      {"Loader", [](TCast& cast) { cast.Loader->Load(); }, false},
      {"ExecuteSQL",
       [](TCast& cast) {
         cast.Connection->ExecuteSQL(u"insert into deeds values ('step')");
         ++cast.Executed;
       },
       false},
  };
  for (const auto& [name, use, mayRunInBackground] : users) {
    SCOPED_TRACE(name);
    Play(events,
         {
             use,
             [](TCast& cast) { Quietly([&] { cast.Connection->ExecuteSQL(u"no statement"); }); },
             [](TCast& cast) { cast.Connection->Disconnect(); },
             use,
             [](TCast& cast) {
               cast.Query->Close();
               Server->DropSessions();
             },
             use,
             [](TCast& cast) {  // which is not repeated
               Server->DropSessions();
               cast.Statement->Execute();
             },
             [](TCast& cast) { cast.Connection->Connect(); },
         },
         mayRunInBackground);
  }
}

TEST_F(HandlersTest, WhileAValueIsRead) {
  for (StandInServer* server : {Server.get(), Other.get()}) {
    server->Execute("create table notes (t clob)");
    server->Execute("insert into notes values ('" + std::string(5000, 'x') + "')");
  }
  using C = TCustomDAConnection;
  Play({On("OnError", &TCast::Connection, &C::OnError),
        On("OnConnectionLost", &TCast::Connection, &C::OnConnectionLost)},
       {[](TCast& cast) {
          cast.Query->SpecificOptions.SetValue(u"DeferredLobRead", u"True");
          cast.Query->SetSQL(u"select t from notes");
          cast.Query->Open();
        },
        [](TCast& cast) {
          Server->DropSessions();
          cast.Query->Fields()[0]->AsString();
        }},
       false);
}

TEST_F(HandlersTest, OfStatementsAndLoaders) {
  Play({On("BeforeExecute", &TCast::Statement, &TCustomDASQL::BeforeExecute),
        On("AfterExecute", &TCast::Statement, &TCustomDASQL::AfterExecute),
        On("AfterExecute of a failure", &TCast::Statement, &TCustomDASQL::AfterExecute, 1)},
       {ExecuteStatement,
        [](TCast& cast) {
          cast.Statement->SetSQL(u"insert into deeds values ('too long to fit')");
          cast.Statement->Execute();
        }},
       true);
  Play({On("OnPutData", &TCast::Loader, &TDALoader::OnPutData),
        {"OnGetColumnData",
         [](TCast& cast, const TAct& act) {
           cast.Loader->OnGetColumnData = [act](TDALoader&, TDAColumn&, int row, Variant& value, bool& eof) {
             value = row;
             eof = row > 2;
             act();
           };
         },
         1}},
       {[](TCast& cast) { cast.Loader->Load(); }}, false);
}

TEST_F(HandlersTest, WhatHandlersExecuteIsNotLost) {
  Connection.Options.SetDisconnectedMode(true);
  Connection.AfterConnect = [](TCustomDAConnection& c) {
    c.ExecuteSQL(u"insert into deeds values ('connect')");
  };
  Connection.ExecuteSQL(u"insert into deeds values ('first')");
  EXPECT_EQ(Connection.ConnectCount(), 0);
  Connection.ExecuteSQL(u"insert into deeds values ('second')");
  Connection.AfterConnect = nullptr;
  EXPECT_EQ(Rows(u"select who from deeds order by who"), u"connect;connect;first;second");

  Query.SetCachedUpdates(true);
  Query.SetSQL(u"select d.*, d.rowid from deeds d where who = 'first'");
  Connection.Connect();
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"WHO").SetAsString(u"applied");
  Query.Post();
  Connection.BeforeDisconnect = [&](TCustomDAConnection&) { Query.ApplyUpdates(); };
  Connection.Disconnect();
  Connection.BeforeDisconnect = nullptr;
  EXPECT_EQ(Connection.ConnectCount(), 0);
  Query.Close();
  Query.SetCachedUpdates(false);
  EXPECT_EQ(Rows(u"select count(*) from deeds where who = 'applied'"), u"1");
  Connection.ExecuteSQL(u"delete from deeds");
}

TEST_F(HandlersTest, AnotherServerTakesOver) {
  using THandlerOfLoss = decltype(Connection.OnConnectionLost);
  const String other = FromUtf8(Other->Address());
  const THandlerOfLoss ways[] = {
      [&](auto& c, auto*, auto, auto& mode) {
        c.SetServer(other);
        mode = rmReconnectExecute;
      },
      [&](auto& c, auto*, auto, auto& mode) {
        c.SetPooling(true);  // which takes another provider connection
        c.SetServer(other);
        mode = rmReconnectExecute;
      },
      [&](auto& c, auto*, auto, auto& mode) {
        c.SetServer(other);
        c.Connect();
        mode = rmReconnectExecute;
      },
  };
  Other->Execute("delete from deeds");
  Connection.Options.LocalFailover = true;
  Connection.AfterConnect = [](TCustomDAConnection& c) {
    c.ExecuteSQL(u"delete from deeds where who = 'no'");
  };
  for (const THandlerOfLoss& way : ways) {
    Connection.SetPooling(false);
    Connection.SetServer(FromUtf8(Server->Address()));
    Connection.Connect();
    Connection.OnConnectionLost = way;
    Server->DropSessions();
    Connection.ExecuteSQL(u"insert into deeds values ('moved')");
    EXPECT_EQ(Connection.Server(), other);
  }
  EXPECT_EQ(Rows(u"select count(*) from deeds"), u"3");
}

// A session may have another owner by the time that its old one's error is known.
TEST_F(HandlersTest, ErrorsGoToTheirOwner) {
  Made<TUniConnection> next;
  next.Assign(Connection);
  next.CopyLoginFrom(Connection);
  int errors = 0;
  next.OnError = [&](auto&&...) { ++errors; };
  Connection.SetPooling(true);
  next.SetPooling(true);
  Statement.SpecificOptions.SetValue(u"Oracle.NonBlocking", u"True");
  Statement.SetSQL(u"delete from nowhere");
  bool done = false;
  Statement.AfterExecute = [&](auto&&...) {
    Connection.Disconnect();
    next.Connect();
    done = true;
  };
  Statement.Execute();
  for (int i = 0; i < 500 && !done; ++i) {
    WaitMainQueue(10);
    ProcessMainQueue();
  }
  EXPECT_TRUE(done);
  EXPECT_EQ(errors, 0);
}

TEST_F(HandlersTest, ADumpEndsWithItsStream) {
  auto dump = New<TOraDump>();
  auto stream = std::make_unique<TMemoryStream>();
  dump->SetConnection(&Connection);
  dump->OnBackupProgress = [&](auto&&...) {
    dump.reset();
    stream.reset();
  };
  EXPECT_THROW(dump->BackupToStream(*stream, u"select * from emp"), EAbort);
}

TEST_F(HandlersTest, AHandlerMayReplaceItself) {
  String seen;
  Query.AfterOpen = [&, text = String(100, u'x')](TDataSet&) {
    Query.AfterOpen = nullptr;
    seen = text;
  };
  Rows(u"select 1 from dual");
  EXPECT_EQ(seen.size(), 100u);
}

// What would leave the dataset on another record than the one in hand.
TEST_F(HandlersTest, RecordsInHandStay) {
  Query.SetSQL(u"select * from emp");
  Query.Open();
  Query.BeforeScroll = [](TDataSet& data) { data.Edit(); };
  EXPECT_EQ(MessageOf([&] { Query.Next(); }), u"BeforeScroll cannot begin or end an edit");
  Query.BeforeScroll = nullptr;
  Query.Close();

  AddFields(Query);
  const std::function<void(TDataSet&)> moves[] = {
      [](TDataSet& data) { data.Next(); },
      [](TDataSet& data) { data.Close(); },
      [](TDataSet& data) { data.Delete(); },
      [](TDataSet& data) { data.Locate(u"EMPNO", 7839); },
  };
  for (const auto& move : moves) {
    Query.OnCalcFields = move;
    EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"Cannot perform this operation while fields are calculated");
    EXPECT_FALSE(Query.Active());
  }

  Query.OnCalcFields = [](TDataSet& data) {
    TField& salary = data.FieldByName(u"SAL");
    data.FieldByName(u"TWICE").SetValue(data.GetStateFieldValue(dsOldValue, salary));
  };
  Query.SetIndexFieldNames(u"TWICE DESC");
  Query.SetCachedUpdates(true);
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"SAL").SetValue(1);
  Query.Post();
  EXPECT_EQ(Query.GetRecordCount(), 14);
}

TEST_F(HandlersTest, AFailedLockLeavesNoTransaction) {
  Query.SetSQL(u"select * from emp");
  Query.Open();
  Query.UpdateSQL(TStatementType::stLock)->SetText(u"select missing from emp for update");
  EXPECT_THROW(Query.Lock(), EDAError);
  EXPECT_FALSE(Connection.GetInTransaction());
}

TEST_F(HandlersTest, AQueryThatWasNeverOpenedExecutesStatements) {
  Made<TDAParams> none;
  EXPECT_EQ(Query.ExecuteStatement(u"delete from deeds", none), 0);
}

}  // namespace
}  // namespace tervak

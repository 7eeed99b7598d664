// Connections through a client library that is loaded at run time.
#include <set>

#include "oracle_fixture.h"
#include "tervak/oracle/change_notification.h"
#include "tervak/oracle/oci_loader.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/ora_object_type.h"

namespace tervak {
namespace {

String MessageOf(TOCIConnection& connection) {
  try {
    connection.Connect();
  } catch (const Exception& error) {
    return error.Message();
  }
  return {};
}

TEST(NoClientLibrary, WhenThereIsNoneTheMessageTellsWhereItWasSoughtAndTheWayOut) {
  const auto connection = New<TOCIConnection>();
  for (const char16_t* home : {u"/no/such/client", u"client"}) {
    connection->SetProp(prHomeName, home);
    const String message = MessageOf(*connection);
    EXPECT_NE(message.find(home), String::npos) << ToUtf8(message);
    EXPECT_NE(message.find(u"Direct=True"), String::npos) << ToUtf8(message);
  }
}

class ClientLibrary : public TOracleTest {
 protected:
  void SetUp() override {
    SetLogin(*Connection);
    Connection->SetProp(prDirect, false);
    Connection->SetProp(prHomeName, FromUtf8(CLIENT_HOME));
    Connection->Connect();
  }
};

TEST_F(ClientLibrary, ServesAConnection) {
  EXPECT_EQ(Connection->GetClientVersion(), u"19.3.0.0.0");
  Connection->Ping();
  Run(u"create table notes (id number, t varchar2(20))");
  Run(u"insert into notes values (1, 'one');");  // the library takes no semicolon
  Run(u"select * from notes;");
  EXPECT_EQ(Select(u"select t into :t from notes"), u"one");
  try {
    ObjectTypes().FindType(*Connection->SvcCtx(), u"SYS.XMLTYPE");
    FAIL();
  } catch (const Exception& error) {
    EXPECT_EQ(error.Message(), u"Object types need Direct mode");
  }
}

TEST_F(ClientLibrary, RefusesAWayToTheServerThatItWouldNotTake) {
  const std::pair<int, Variant> options[] = {
      {prUseSSL, true}, {prUseHttp, true}, {prProxyHostname, u"proxy"}};
  for (const auto& [option, value] : options) {
    const auto connection = NewConnection();
    SetLogin(*connection);
    connection->SetProp(prDirect, false);
    connection->SetProp(prHomeName, FromUtf8(CLIENT_HOME));
    connection->SetProp(option, value);
    EXPECT_NE(MessageOf(*connection).find(u"client library"), String::npos) << option;
  }
}

TEST_F(ClientLibrary, LoadsPastTheSqlEngine) {
  Run(u"create table direct (id number(9), name varchar2(30), born date, seen timestamp, price number, note "
      u"clob)");
  const Own<TOCILoader> loader = New<TOCILoader>();
  loader->SetConnection(Connection.get());
  loader->TableName = u"direct";
  loader->CreateColumns();
  loader->Prepare();
  constexpr int kRows = 100'000;
  const TDateTime born = EncodeDate(2021, 3, 5);
  for (int row = 1; row <= kRows; ++row) {
    loader->PutColumnData(0, row, row);
    if (row % 2) loader->PutColumnData(1, row, u"näme €" + IntToStr(row));
    loader->PutColumnData(2, row, Variant::Date(born + row % 1000));
    if (row % 1000 == 7) {
      loader->PutColumnData(3, row, TSQLTimeStamp{2024, 2, 29, 13, 45, 59, 125});
      loader->PutColumnData(4, row, u"12345678901234567890.5");
      loader->PutColumnData(5, row, u"note €" + IntToStr(row));
    }
  }
  loader->DoLoad();
  loader->Finish();
  EXPECT_EQ(Select(u"select to_char(count(*)) into :r from direct"), u"100000");
  EXPECT_EQ(Select(u"select to_char(count(*)) into :r from direct where name is null and mod(id, 2) = 0"),
            u"50000");
  EXPECT_EQ(
      Select(
          u"select name || to_char(born, 'YYYYMMDD') || to_char(seen, 'HH24:MI:SS.FF3') || to_char(price) || "
          u"to_char(note) into :r from direct where id = 5007"),
      u"näme €50072021031213:45:59.12512345678901234567890.5note €5007");

  // Every digit of a double, and a value that takes several streams.
  loader->Prepare();
  const String longNote(60'000, u'x');
  loader->PutColumnData(0, 1, 200'001);
  loader->PutColumnData(4, 1, 0.1 + 0.2);
  loader->PutColumnData(5, 1, longNote);
  loader->DoLoad();
  loader->Finish();
  EXPECT_EQ(
      Select(u"select to_char(price) || ' ' || to_char(length(note)) into :r from direct where id = 200001"),
      u".30000000000000004 60000");

  // A value that does not fit: the handler decides, and the rows around it are there.
  loader->Prepare();
  for (int row = 1; row <= 3; ++row) {
    loader->PutColumnData(0, row, -row);
    loader->PutColumnData(1, row, String(row == 2 ? 5000 : 5, u'x'));
  }
  std::vector<int> refused;
  loader->OnError = [&](const EOraError&, int column, int row, TDirectPathAction& action) {
    refused = {column, row};
    action = _dpIgnore;
  };
  loader->DoLoad();
  loader->Finish();
  EXPECT_EQ(refused, (std::vector{1, 1}));
  EXPECT_EQ(Select(u"select to_char(count(*)) into :r from direct where id < 0"), u"2");
}

TEST_F(ClientLibrary, TellsOfChangesThatOthersCommit) {
  Run(u"create table watched (id number, t varchar2(20))");
  Run(u"create table ignored (id number)");
  TOCIChangeNotification notification;
  notification.Operations = cnoInsert | cnoDelete;
  std::vector<TNotifyChange> told;
  notification.OnChange = [&](const TNotifyChange& change) { told.push_back(change); };
  const auto query = NewCommand(u"select * from watched");
  query->ChangeNotification = &notification;
  query->Execute();

  const auto other = NewConnection();
  SetLogin(*other);
  other->SetProp(prDirect, false);
  other->SetProp(prHomeName, FromUtf8(CLIENT_HOME));
  other->Connect();
  const auto run = [&](const String& sql, bool commit) {
    const auto command = New<TOCICommand>();
    command->SetConnection(other.get());
    command->SetProp(prAutoCommit, commit);
    command->SetSQL(sql);
    command->Execute();
    ProcessMainQueue();
  };
  run(u"insert into watched values (1, 'a')", false);
  EXPECT_TRUE(told.empty());
  run(u"insert into ignored values (1)", true);
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0].Type, cneObjChange);
  ASSERT_EQ(told[0].Tables.size(), 1u);
  EXPECT_EQ(told[0].Tables[0].TableName, u"SCOTT.WATCHED");
  EXPECT_EQ(told[0].Tables[0].Operations, cnoInsert);
  ASSERT_EQ(told[0].Tables[0].Rows.size(), 1u);
  EXPECT_EQ(told[0].Tables[0].Rows[0].RowId.size(), 18u);

  run(u"update watched set t = 'b'", true);  // nobody asked for these
  EXPECT_EQ(told.size(), 1u);
  Connection->Disconnect();
  run(u"delete from watched", true);
  EXPECT_EQ(told.size(), 1u);
}

TEST_F(ClientLibrary, CommitsTheBranchesOfATransactionTogether) {
  StandInServer otherServer;
  const auto other = NewConnection();
  other->Assign(*Connection);
  other->SetPassword(u"tiger");
  other->SetServer(FromUtf8(otherServer.Address()));
  other->Connect();
  const auto run = [](TOCIConnection& connection, const String& sql) {
    const auto command = New<TOCICommand>();
    command->SetConnection(&connection);
    command->SetProp(prAutoCommit, false);
    command->SetSQL(sql);
    command->Execute();
    return command->RowsProcessed();
  };
  TOCIConnection* const both[] = {Connection.get(), other.get()};
  for (TOCIConnection* connection : both) run(*connection, u"create table branches (id number)");

  for (const bool byName : {true, false}) {
    const auto transaction = New<TOCITransaction>();
    for (TOCIConnection* connection : both) transaction->AddConnection(connection);
    if (byName)
      transaction->SetProp(prTransactionName, u"both");
    else
      transaction->SetTransactionId({1, 2, 3});
    for (const bool commit : {false, true}) {
      transaction->StartTransaction();
      for (TOCIConnection* connection : both) run(*connection, u"insert into branches values (1)");
      commit ? transaction->Commit() : transaction->Rollback();
      EXPECT_FALSE(transaction->GetInTransaction());
      for (TOCIConnection* connection : both) {
        EXPECT_FALSE(connection->HasOpenWork());
        EXPECT_EQ(run(*connection, u"delete from branches"), commit ? 1 : 0);
        connection->GetInternalTransaction().Commit();
      }
    }
    // Who leaves takes nothing along.
    transaction->StartTransaction();
    for (TOCIConnection* connection : both) run(*connection, u"insert into branches values (2)");
    transaction->RemoveConnection(both[0]);
    transaction->Commit();
    EXPECT_EQ(run(*both[0], u"delete from branches"), 0);
    EXPECT_EQ(run(*both[1], u"delete from branches"), 1);
    both[1]->GetInternalTransaction().Commit();
  }
}

TEST_F(ClientLibrary, KeepsPreparedStatements) {
  Connection->Disconnect();
  Connection->SetProp(prStatementCache, true);
  Connection->Connect();
  for (const bool cached : {false, true}) {
    std::set<OCIHandle> handles;
    for (int i = 0; i < 3; ++i) {
      const auto command = NewCommand(u"select * from dual");
      command->SetProp(prStatementCache, cached);
      command->Prepare();
      handles.insert(command->GetCursor()->GetOCIStmt());
      command->Execute();
      Own<TOCICommand> other = NewCommand(u"select 1 from dual");  // so that memory is not simply used again
      other->Prepare();
    }
    if (cached) {
      EXPECT_EQ(handles.size(), 1u);
    }
  }
}

TEST_F(ClientLibrary, MovesALostSessionAndTellsOfIt) {
  Connection->SetProp(prDateFormat, u"YYYY");
  Connection->SetProp(prSchema, u"hr");
  std::vector<uint32_t> events;
  Connection->OnFailover = [&](uint32_t event, uint32_t, bool& retry) {
    events.push_back(event);
    retry = event == OCI_FO_ERROR && events.size() < 5;
  };
  Server->DropSessions();
  Connection->Ping();
  EXPECT_EQ(events, (std::vector<uint32_t>{OCI_FO_BEGIN, OCI_FO_END}));
  EXPECT_EQ(Select(u"select to_char(date '2024-02-29') into :r from dual"),
            u"2024");  // the session has its settings
  EXPECT_EQ(Connection->GetCurrentSchema(), u"HR");
}

TEST_F(ClientLibrary, OpensSessionsThroughAnother) {
  const auto client = NewConnection();
  client->Assign(*Connection);
  client->SetProp(prDirect, false);
  client->SetProp(prHomeName, FromUtf8(CLIENT_HOME));
  client->SetUsername(u"scott");  // without a password
  client->ProxyConnection = Connection.get();
  client->Connect();
  EXPECT_EQ(client->GetCurrentUser(), u"SCOTT");
}

// The record set keeps one block, and still shows every row in both directions.
TEST_F(ClientLibrary, GoesBackWithoutKeepingRows) {
  Run(u"create table numbers (id number(6), t varchar2(20), seen timestamp, note long)");
  {
    const auto insert =
        NewCommand(u"insert into numbers values (:id, :t, timestamp '2024-02-29 13:45:59', 'note €' || :id)");
    for (int i = 0; i < 2; ++i) {
      insert->Params[i].SetDataType(i ? dtWideString : dtInt32);
      insert->Params[i].SetSize(20);
      insert->Params[i].SetArraySize(100);
      for (int row = 0; row < 100; ++row)
        insert->Params[i].SetItemValue(row, i ? Variant(u"row " + IntToStr(row + 1)) : Variant(row + 1));
    }
    insert->ExecuteBatch(100);
  }
  const String longest(100'000, u'€');
  const auto update = NewCommand(u"update numbers set note = :note where id = 50");
  update->Params[0].SetDataType(dtWideMemo);
  update->Params[0].SetValue(longest);
  update->Execute();
  const Own<TCRRecordSet> data = TOCIRecordSetClass::Get().Make();
  data->SetConnection(Connection.get());
  data->SetCommandSQL(u"select * from numbers order by id");
  data->SetProp(prFetchRows, 8);
  data->GetCommand().SetProp(prScrollableCursor, true);
  data->Open();
  RecBufHolder record(*data);
  const auto id = [&] {
    const int number = data->GetFieldAsVariant(data->Fields()[0], record).ToInt32();
    EXPECT_EQ(data->GetFieldAsVariant(data->Fields()[3], record).ToString(),
              number == 50 ? longest : u"note €" + IntToStr(number));
    return number;
  };
  int expected = 0;
  for (data->SetToBegin(); data->GetNextRecord(record), !data->GetEOF();) ASSERT_EQ(id(), ++expected);
  EXPECT_EQ(expected, 100);
  for (; data->GetPriorRecord(record), !data->GetBOF(); --expected) ASSERT_EQ(id(), expected);
  EXPECT_EQ(expected, 0);
  data->SetToEnd();
  data->GetPriorRecord(record);
  EXPECT_EQ(id(), 100);
  TRecBookmark bookmark;
  data->GetBookmark(bookmark);
  data->SetToBegin();
  data->GetNextRecord(record);
  EXPECT_EQ(id(), 1);
  data->SetToBookmark(&bookmark);
  data->GetRecord(record);
  EXPECT_EQ(id(), 100);
  data->Close();
}

}  // namespace
}  // namespace tervak

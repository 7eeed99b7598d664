#include "oracle_fixture.h"
#include "tervak/oracle/connect_string.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_transaction.h"

namespace tervak {

class OraConnection : public TOracleTest {
 protected:
  // What reached the server since the last call.
  static std::vector<std::string> Sent() { return Server->TakeStatements(); }
  Variant Get(int propId) {
    Variant value;
    Connection->GetProp(propId, value);
    return value;
  }
};

TEST_F(OraConnection, KnowsItsServer) {
  EXPECT_EQ(Connection->GetServerVersion(), u"23.26.1.2.0");
  EXPECT_EQ(Connection->GetOracleVersion(), 23999);
  EXPECT_EQ(Connection->GetCurrentSchema(), u"SCOTT");
  EXPECT_EQ(Connection->GetCurrentUser(), u"SCOTT");
  EXPECT_EQ(Connection->GetCharLength(), 4);
  EXPECT_EQ(Connection->GetNlsParam(nlsNumericCharacters), u".,");
  EXPECT_EQ(Connection->GetDBKeyList(u"emp"), u"EMPNO");
  Run(u"create table two_keys (b number, a number, c number, constraint pk_two primary key (b, a))");
  EXPECT_EQ(Connection->GetDBKeyList(u"scott.Two_Keys"), u"B;A");
  EXPECT_EQ(Connection->GetDBKeyList(u"\"emp\""), u"");
  Run(u"create table keyless (n number)");
  for (const char16_t* name : {u"synonym one for two_keys", u"synonym two for scott.one",
                               u"public synonym three for two", u"public synonym keyless for two_keys",
                               u"synonym there for two_keys@elsewhere", u"public synonym there for two_keys"})
    Run(u"create " + String(name));
  const std::pair<const char16_t*, const char16_t*> synonyms[] = {
      {u"one", u"B;A"}, {u"two", u"B;A"}, {u"three", u"B;A"}, {u"keyless", u""}, {u"there", u""}};
  for (const auto& [name, key] : synonyms) EXPECT_EQ(Connection->GetDBKeyList(name), key) << ToUtf8(name);
  String columns, keys;
  for (char16_t c = u'A'; c <= u'P'; ++c) {
    const String name(100, c);
    columns += name + u" number, ";
    keys += (keys.empty() ? u"" : u",") + name;
  }
  Run(u"create table long_keys (" + columns + u"primary key (" + keys + u"))");
  EXPECT_EQ(Connection->GetDBKeyList(u"long_keys"), StringReplace(keys, u",", u";"));

  Connection->Disconnect();
  EXPECT_EQ(Connection->GetNlsParam(nlsNumericCharacters), u"");
  EXPECT_THROW(Connection->GetCurrentSchema(), Exception);
  Connection->Disconnect();
  Connection->Connect();
  Connection->Connect();
  Connection->Ping();
  EXPECT_TRUE(Connection->CheckIsValid());
}

TEST_F(OraConnection, KnowsLongFormatsOfItsSession) {
  const String format = u"DAY, DD MONTH YYYY\" at \"HH24:MI:SS.FF9 TZH:TZM";
  Run(u"alter session set nls_timestamp_tz_format = '" + format + u"'");
  EXPECT_EQ(Connection->GetNlsParam(nlsTimeStampTZFormat), format);
  EXPECT_EQ(Connection->GetNlsParam(nlsNumericCharacters), u".,");
}

TEST_F(OraConnection, WithoutASchemaEveryUserHasTheirOwn) {
  Connection->SetProp(prSchema, u"hr");
  EXPECT_EQ(Connection->GetCachedSchema(), u"HR");
  Connection->SetProp(prSchema, u"");
  EXPECT_EQ(Connection->GetCachedSchema(), u"SCOTT");
  Connection->Disconnect();
  Connection->SetUsername(u"hr");
  Connection->SetPassword(u"hr");
  Connection->Connect();
  EXPECT_EQ(Connection->GetCurrentSchema(), u"HR");
}

TEST_F(OraConnection, UnicodeSession) {
  for (bool unicodeEnvironment : {false, true}) {
    Connection->SetProp(prUnicodeEnvironment, unicodeEnvironment);
    Connection->Disconnect();
    if (unicodeEnvironment) {
      Connection->SetProp(prUseUnicode, false);
      EXPECT_THROW(Connection->Connect(), Exception);
    }
    Connection->SetProp(prUseUnicode, true);
    Connection->Connect();
    EXPECT_EQ(Connection->GetCurrentSchema(), u"SCOTT");  // 8-bit text, unlike the session's
    EXPECT_EQ(Select(u"select 'Zürich €' into :r from dual"), u"Zürich €");
  }
}

TEST_F(OraConnection, AnotherCharsetLeavesTextReadable) {
  Connection->Disconnect();
  Connection->SetProp(prCharset, u"WE8MSWIN1252");
  Connection->Connect();
  const auto command = NewCommand(u"begin :b := :a || 'é'; end;");
  for (int i = 0; i < 2; ++i) {
    command->Params[i].SetDataType(dtString);
    command->Params[i].SetParamType(i ? pdInput : pdOutput);
    command->Params[i].SetSize(20);
  }
  command->Params[1].SetValue(u"€");
  command->Execute();
  EXPECT_EQ(command->Params[0].GetValue(), u"€é");
  if (ClientHome()) return;  // it has character sets of its own
  Connection->Disconnect();
  Connection->SetProp(prCharset, u"none");
  EXPECT_THROW(Connection->Connect(), Exception);
}

// What is left of a session that has ended says so.
TEST_F(OraConnection, ASessionEndsBeforeItsRecords) {
  const auto data = Connection->GetRecordSetClass().Make();
  data->SetConnection(Connection.get());
  data->SetProp(prFetchRows, 5);
  data->SetCommandSQL(u"select ename from emp");
  data->Open();
  const auto prepared = NewCommand(u"begin null; end;");
  prepared->Prepare();
  Connection->Disconnect();
  EXPECT_THROW(data->FetchAll(), Exception);
  Connection->Connect();
  EXPECT_THROW(prepared->Execute(), Exception);
  prepared->Unprepare();
  prepared->Execute();
  data->Close();
  data->Open();
  data->FetchAll();
  EXPECT_EQ(data->GetRecordCount(), 14);
}

TEST_F(OraConnection, OptionsReachTheSessionQuoted) {
  Connection->SetProp(prDateFormat, u"DD\"o'clock\"MM");
  Connection->SetProp(prOptimizerMode, int{omAllRows});
  Connection->SetProp(prSchema, u"hr");
  EXPECT_EQ(Sent(), (std::vector<std::string>{"ALTER SESSION SET NLS_DATE_FORMAT='DD\"o''clock\"MM'",
                                              "ALTER SESSION SET OPTIMIZER_MODE = ALL_ROWS",
                                              "ALTER SESSION SET CURRENT_SCHEMA = hr"}));
  EXPECT_EQ(Connection->GetCachedSchema(), u"HR");
  Connection->SetProp(prDateFormat, u"DD\"o'clock\"MM");
  Connection->SetProp(prSchema, u"hr");
  EXPECT_TRUE(Sent().empty());
  try {
    Connection->SetProp(prSchema, u"x; drop");
    FAIL();
  } catch (const EOraError& error) {
    EXPECT_EQ(error.ErrorCode, 1435);
    EXPECT_EQ(error.Message(), u"Schema does not exist\n");
  }
  EXPECT_EQ(Sent(), std::vector<std::string>{"ALTER SESSION SET CURRENT_SCHEMA = \"x; drop\""});
  EXPECT_EQ(Connection->GetCachedSchema(), u"HR");  // what was refused is not kept

  // They come again with the next session.
  Connection->Disconnect();
  Connection->Connect();
  const auto sent = Sent();
  ASSERT_EQ(sent.size(), 3u);
  EXPECT_EQ(sent[0], "ALTER SESSION SET NLS_DATE_FORMAT='DD\"o''clock\"MM'");
  EXPECT_EQ(sent[1], "ALTER SESSION SET OPTIMIZER_MODE = ALL_ROWS");
  EXPECT_EQ(sent[2], "ALTER SESSION SET CURRENT_SCHEMA = hr");
  EXPECT_THROW(Connection->SetProp(prClientIdentifier, u" :a"), Exception);
  Connection->SetProp(prClientIdentifier, u"me");
}

TEST_F(OraConnection, Options) {
  Connection->SetProp(prPrecisionBCD, u" 20 , 6");
  EXPECT_EQ(Connection->Options().Precisions.BCD, 20);
  EXPECT_EQ(Connection->Options().Precisions.BCDScale, 6);
  Connection->SetProp(prPrecisionBCD, u"18");
  EXPECT_EQ(Connection->Options().Precisions.BCDScale, 0);
  EXPECT_THROW(Connection->SetProp(prPrecisionBCD, u"18,x"), EConvertError);
  Connection->SetProp(prCharLength, 2);
  EXPECT_EQ(Get(prCharLength), 2);
  Connection->SetProp(prCharLength, 0);
  EXPECT_EQ(Get(prCharLength), 0);
  EXPECT_EQ(Connection->GetCharLength(), 4);
  EXPECT_EQ(Get(prMaxStringSize), 4000);
  EXPECT_THROW(Connection->SetProp(99999, 1), EAssertionFailed);

  const auto copy = NewConnection();
  copy->Assign(*Connection);
  copy->SetPassword(u"tiger");
  copy->Connect();
  EXPECT_EQ(copy->GetCurrentUser(), u"SCOTT");
}

TEST_F(OraConnection, RefusedLogon) {
  Connection->Disconnect();
  const int sessions = Server->Sessions();
  for (const char16_t* password : {u"wrong", u""}) {
    Connection->SetPassword(password);
    try {
      Connection->Connect();
      FAIL();
    } catch (const EOraError& error) {
      EXPECT_EQ(error.ErrorCode, 1017);
      EXPECT_FALSE(Connection->GetConnected());
      EXPECT_FALSE(Connection->SvcCtx());
    }
  }
  Connection->SetPassword(u"tiger");
  Connection->Connect();
  Connection->Disconnect();
  for (int i = 0; Server->Sessions() > sessions && i < 100; ++i) usleep(10000);
  EXPECT_LE(Server->Sessions(), sessions);
}

TEST_F(OraConnection, FailuresOfTheNetworkAreNoDuplicateKeys) {
  Connection->Disconnect();
  const auto codeOf = [&] {
    try {
      Connection->Connect();
    } catch (const EOraError& error) {
      EXPECT_FALSE(error.IsKeyViolation()) << error.what();
      return error.ErrorCode;
    }
    return -1;
  };
  Connection->SetServer(u"127.0.0.1:1:orcl");  // nobody listens there
  EXPECT_EQ(codeOf(), 12541);
  Connection->SetServer(u"tcps://127.0.0.1:1:orcl");
  EXPECT_EQ(codeOf(), 0);
}

TEST_F(OraConnection, OwnerDecidesAboutErrors) {
  int asked = 0;
  Connection->OnError = [&](EDAError& error, bool& fail, bool&, bool&, int, TConnLostCause&) {
    ++asked;
    fail = error.ErrorCode != 942;
  };
  EXPECT_THROW(Run(u"select * from nowhere"), EAbort);
  EXPECT_THROW(Run(u"insert into dept values (10, 'x', 'y')"), EOraError);
  EXPECT_EQ(asked, 2);
  EXPECT_EQ(Connection->GetLastError(), 1);
}

TEST_F(OraConnection, WarningsAreNoErrors) {
  StandInServer::Faults faults;
  faults.passwordExpiresInDays = 5;
  Server->SetFaults(faults);
  Connection->Disconnect();
  int code = 0;
  Connection->OnInfoMessage = [&](const EOraError& warning) { code = warning.ErrorCode; };
  Connection->Connect();
  Server->SetFaults({});
  EXPECT_EQ(code, 28002);

  // A procedure that does not compile is an error.
  EXPECT_THROW(Connection->Check({OCI_SUCCESS_WITH_INFO, 24344, u"compiled with errors"}), EOraError);
}

TEST_F(OraConnection, ReconnectsAfterALoss) {
  Connection->OnError = [&](EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int,
                            TConnLostCause&) {
    fail = true;
    reconnect = reexecute = error.IsFatalError();
  };
  Server->DropSessions();
  EXPECT_THROW(Run(u"begin null; end;"), EFailOver);
  EXPECT_TRUE(Connection->GetConnected());
  Run(u"begin null; end;");
}

TEST_F(OraConnection, SharedSession) {
  const auto second = NewConnection();
  second->AssignConnect(*Connection);
  EXPECT_TRUE(second->GetConnected());
  EXPECT_EQ(second->GetCurrentUser(), u"SCOTT");
  second->Disconnect();
  Connection->Ping();
  second->AssignConnect(*Connection);
  Connection->Disconnect();
  EXPECT_THROW(second->Ping(), Exception);
}

TEST_F(OraConnection, OpenWorkIsKnownToAllWhoShareTheSession) {
  Run(u"create table shared (n number(2))");
  Connection->SetProp(prAutoCommit, false);
  const auto second = NewConnection();
  second->AssignConnect(*Connection);
  second->SetProp(prAutoCommit, true);
  Run(u"insert into shared values (1)");
  EXPECT_TRUE(second->HasOpenWork());
  auto failing = NewCommand(u"begin insert into shared values (2); :n := 'too long'; end;");
  failing->SetConnection(second.get());
  failing->Params[0].SetDataType(dtString);
  failing->Params[0].SetParamType(pdOutput);
  failing->Params[0].SetSize(2);
  EXPECT_THROW(failing->Execute(), Exception);
  EXPECT_EQ(Select(u"select count(*) into :r from shared"), u"1");
  Run(u"drop table shared");
}

TEST(ConnectString, Parts) {
  struct {
    const char16_t *Text, *User, *Password, *Server;
    TConnectMode Mode;
  } const cases[] = {
      {u"scott/tiger@orcl", u"scott", u"tiger", u"orcl", cmNormal},
      {u"  scott / tiger @ orcl as sysdba", u"scott", u"tiger", u"orcl", cmSysDBA},
      {u"sys/pw@host:1521/svc AS SYSKM", u"sys", u"pw", u"host:1521/svc", cmSysKM},
      {u"scott@orcl", u"scott", u"", u"orcl", cmNormal},
      {u"scott/p@ss/word@orcl", u"scott", u"p@ss/word", u"orcl", cmNormal},
      {u"scott/ti/ger", u"scott", u"ti/ger", u"", cmNormal},
      {u"/@orcl", u"", u"", u"orcl", cmNormal},
      {u"\"Scott\"/\"a b/@\"@orcl", u"\"Scott\"", u"a b/@", u"orcl", cmNormal},
      {u"scott/tiger AS SYSDBA extra", u"scott", u"tiger", u"", cmSysDBA},
      {u"\"s\"as sysdba", u"\"s\"", u"", u"", cmNormal},
      {u"\"open", u"\"open", u"", u"", cmNormal},
      {u"", u"", u"", u"", cmNormal},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.Text));
    const TConnectString result = ParseConnectString(c.Text);
    EXPECT_EQ(result.User, c.User);
    EXPECT_EQ(result.Password, c.Password);
    EXPECT_EQ(result.Server, c.Server);
    EXPECT_EQ(result.ConnectMode, c.Mode);
  }
  EXPECT_THROW(ParseConnectString(u"scott/tiger AS SYSFOO"), Exception);
}

// --- Transactions

class OraTransaction : public OraConnection {
 protected:
  TCRTransaction& Transaction() { return Connection->GetInternalTransaction(); }
  String Count() { return Select(u"select count(*) into :r from trans"); }
  void SetUp() override {
    OraConnection::SetUp();
    Run(u"create table trans (n number)");
    Connection->SetProp(prAutoCommit, false);
  }
  void TearDown() override { Run(u"drop table trans"); }
};

TEST_F(OraTransaction, RollbackAndSavepoints) {
  Transaction().StartTransaction();
  EXPECT_TRUE(Transaction().DetectInTransaction(false));
  Run(u"insert into trans values (1)");
  Transaction().Savepoint(u"A");
  Transaction().Savepoint(u"two words");
  Run(u"insert into trans values (2)");
  Transaction().RollbackToSavepoint(u"A");
  EXPECT_EQ(Count(), u"1");
  Transaction().Rollback();
  EXPECT_FALSE(Transaction().GetInTransaction());
  EXPECT_EQ(Count(), u"0");

  Run(u"insert into trans values (3)");
  EXPECT_TRUE(Transaction().DetectInTransaction(true));
  Transaction().Commit();
  EXPECT_FALSE(Transaction().DetectInTransaction(true));
  Transaction().Rollback();
  EXPECT_EQ(Count(), u"1");
}

TEST_F(OraTransaction, KindsOfStart) {
  const auto start = [&](std::initializer_list<std::pair<int, Variant>> options) {
    auto transaction = New<TOCITransaction>();
    transaction->AddConnection(Connection.get());
    for (const auto& [id, value] : options) transaction->SetProp(id, value);
    Sent();
    transaction->StartTransaction();
    auto sent = Sent();
    transaction->Commit();
    EXPECT_EQ(sent.back(), "begin  :result := sys.dbms_transaction.local_transaction_id(true); end;");
    sent.pop_back();
    return sent;
  };
  using TTexts = std::vector<std::string>;
  EXPECT_EQ(start({}), TTexts());
  EXPECT_EQ(start({{prTransactionName, u"it's"}}), TTexts{"begin SET TRANSACTION NAME 'it''s'; end;"});
  EXPECT_EQ(start({{prTransactionReadOnly, true}, {prIsolationLevel, int{ilSnapshot}}}),
            TTexts{"begin SET TRANSACTION READ ONLY; end;"});
  EXPECT_EQ(start({{prIsolationLevel, int{ilSnapshot}}}),
            TTexts{"begin SET TRANSACTION ISOLATION LEVEL SERIALIZABLE; end;"});
  EXPECT_THROW(start({{prIsolationLevel, int{ilRepeatableRead}}}), Exception);
}

TEST_F(OraTransaction, RefusedInThisOrder) {
  const auto second = NewConnection();
  SetLogin(*second);
  auto transaction = New<TOCITransaction>();
  const auto refusal = [&]() -> String {
    try {
      transaction->StartTransaction();
    } catch (const Exception& error) {
      return error.Message();
    }
    return {};
  };
  EXPECT_EQ(refusal(), u"There are no connections in the transaction");
  transaction->AddConnection(Connection.get());
  transaction->AddConnection(second.get());
  EXPECT_EQ(refusal(), u"Cannot start distributed transaction without transaction name or XID");
  transaction->SetProp(prTransactionName, u"both");
  EXPECT_EQ(refusal(), u"One of the connections in the transaction is not active");
  second->Connect();
  if (ClientHome()) return;
  EXPECT_EQ(refusal(), u"Distributed transactions are not supported in Direct mode");
  EXPECT_FALSE(transaction->GetInTransaction());
  EXPECT_THROW(transaction->Commit(), Exception);
}

}  // namespace tervak

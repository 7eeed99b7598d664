// The client against the stand-in server, over the loopback.
#include <chrono>
#include <thread>

#include "oranet/session_fixture.h"
#include "tervak/transport/io_handler.h"

namespace tervak {
namespace {

using namespace std::chrono_literals;

// --- Connecting

TEST(Session, LogsOnToServersOfEveryAge) {
  using V = StandInServer::Verifier;
  const struct {
    int Level;
    std::u16string Version;
  } ages[] = {{4, u"10.2."}, {6, u"11.2."},  {7, u"12.1."}, {8, u"12.2."},
              {11, u"18."},  {12, u"19.3."}, {24, u"23."}};
  for (const auto& age : ages) {
    for (const V verifier : {V::Sha1, V::Sha512, V::Hash10g}) {
      SCOPED_TRACE(std::to_string(age.Level) + " " + std::to_string(static_cast<int>(verifier)));
      StandInServer::Options options;
      options.verifier = verifier;
      options.level = age.Level;
      options.shortPieces = age.Level < 7;
      StandInServer server(options);
      const auto session = LogOn(server);
      EXPECT_EQ(Query(*session, u"select user from dual"), "SCOTT\n");
      EXPECT_NE(session->ServerBanner().find(u"Release " + age.Version), String::npos)
          << ToUtf8(session->ServerBanner());
      session->Logoff();
      EXPECT_FALSE(session->Connected());
      EXPECT_EQ(ErrorOf([&] { LogOn(server, {.Username = u"scott", .Password = u"lion"}); }).first, 1017);
    }
  }
}

TEST(Session, FailuresToConnectSayWhy) {
  StandInServer server;
  const std::string port = std::to_string(server.Port());
  const auto connect = [&](const StandInServer::Faults& faults) {
    server.SetFaults(faults);
    return ErrorOf([&] { LogOn(server); });
  };
  EXPECT_EQ(ErrorOf([&] { TTCSession().Connect(To(FromUtf8("127.0.0.1:" + port + ":nosuch"))); }).first,
            12505);
  EXPECT_EQ(ErrorOf([&] { TTCSession().Connect(To(FromUtf8("127.0.0.1:" + port + "/nosuch"))); }).first,
            12514);
  EXPECT_EQ(connect({.refuse = 12528}).first, 12528);
  EXPECT_EQ(connect({.resend = true, .redirect = true}).first, 0);
  EXPECT_EQ(connect({.refuseCombined = true}).first, 0);
  const auto required = connect({.requireEncryption = true});
  EXPECT_NE(required.second.find("require"), std::string::npos) << required.second;
  for (const auto& faults :
       {StandInServer::Faults{.omitProof = true}, StandInServer::Faults{.wrongProof = true}})
    EXPECT_NE(connect(faults).second.find("not proved"), std::string::npos);
  EXPECT_EQ(connect({.passwordExpiresInDays = 0}).first, 28001);

  server.SetFaults({.delayMs = 1500});
  TConnectSettings hasty = To(server);
  hasty.ConnectTimeout = 1;
  TTCSession late;
  late.Connect(hasty);
  EXPECT_NE(ErrorOf([&] { late.Logon(kScott); }).second.find("timed out"), std::string::npos);

  TConnectSettings unsafe = To(server);
  unsafe.SSL.Enabled = true;
  EXPECT_NE(ErrorOf([&] { TTCSession().Connect(unsafe); }).second.find("SSL"), std::string::npos);
  unsafe = To(server);
  unsafe.Http.Enabled = true;
  EXPECT_NE(ErrorOf([&] { TTCSession().Connect(unsafe); }).second.find("HTTP"), std::string::npos);

  server.Stop();
  const auto refused = ErrorOf([&] { LogOn(server); });
  EXPECT_EQ(refused.first, 12541);
  EXPECT_TRUE(refused.second.starts_with("NET: ") && refused.second.find("127.0.0.1") != std::string::npos);
}

TEST(Session, DescriptorTriesAddressAfterAddress) {
  StandInServer dead, alive;
  dead.Stop();
  const auto address = [](const StandInServer& s) {
    return "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=" + std::to_string(s.Port()) + "))";
  };
  TTCSession session;
  session.Connect(To(FromUtf8("(DESCRIPTION = (ADDRESS_LIST=" + address(dead) + address(alive) +
                              ")(CONNECT_DATA=(SERVICE_NAME=orcl)))")));
  session.Logon(kScott);
  EXPECT_EQ(Query(session, u"select 1 from dual"), "1\n");
  EXPECT_NE(ErrorOf([] { TTCSession().Connect(To(u"(DESCRIPTION=(ADDRESS=")); }).second, "");
}

class PlainHandler : public TCRIOHandler {
 public:
  std::unique_ptr<TCRVio> Open(const String& host, int port, int) override {
    ++Opened;
    auto stream = std::make_unique<TCRVioTcp>(host, port, TIPVersion::ivIPv4);
    stream->Connect();
    return stream;
  }
  int Opened = 0;
};

TEST(Session, IOHandlerCarriesTheConnection) {
  StandInServer server;
  Made<PlainHandler> handler;
  TConnectSettings settings = To(server);
  settings.SSL.Enabled = true;
  settings.IOHandler = &handler;
  TTCSession session;
  session.Connect(settings);
  session.Logon(kScott);
  EXPECT_EQ(handler.Opened, 1);
  EXPECT_EQ(Query(session, u"select 1 from dual"), "1\n");
}

// --- Statements

TEST(Session, QueriesInBlocks) {
  StandInServer server;
  const auto session = LogOn(server);
  const std::string sorted =
      "ADAMS\nALLEN\nBLAKE\nCLARK\nFORD\nJAMES\nJONES\nKING\nMARTIN\nMILLER\nSCOTT\nSMITH\nTURNER\nWARD\n";
  for (const uint32_t prefetch : {0u, 1u, 5u, 14u, 100u})
    EXPECT_EQ(Query(*session, u"select ename from emp order by ename", prefetch), sorted) << prefetch;
  EXPECT_EQ(Query(*session, u"select sal, comm, sal / 64 from emp where ename = 'ALLEN'"), "1600|300|25\n");
  EXPECT_EQ(Query(*session, u"select * from dept where 1 = 0"), "");

  TCursor cursor;
  session->Execute(cursor,
                   {.Sql = u"select * from dept", .Class = TStatementClass::Query, .DescribeOnly = true});
  ASSERT_EQ(cursor.Columns.size(), 3u);
  EXPECT_EQ(cursor.Columns[0].Name, u"DEPTNO");
  EXPECT_EQ(cursor.Columns[0].Type, otNumber);
  EXPECT_EQ(cursor.Columns[0].Precision, 2);
  EXPECT_EQ(cursor.Columns[1].Type, otVarchar);
  EXPECT_EQ(cursor.Columns[1].CharSize, 14u);
}

TEST(Session, ErrorsKeepTheSession) {
  StandInServer server;
  const auto session = LogOn(server);
  for (int i = 0; i < 2; ++i) {
    TCursor cursor;
    const auto error = ErrorOf([&] {
      session->Execute(cursor,
                       {.Sql = u"select * from nosuch", .Class = TStatementClass::Query, .Prefetch = 1});
    });
    EXPECT_EQ(error.first, 942);
    EXPECT_TRUE(error.second.starts_with("ORA-00942: ")) << error.second;
    EXPECT_EQ(cursor.ErrorPosition, 14);
    EXPECT_EQ(Query(*session, u"select 1 from dual"), "1\n");
    server.SetFaults({.plainErrors = true});
  }
}

TEST(Session, ABlockThatFindsNoDataFails) {
  StandInServer server;
  const auto session = LogOn(server);
  EXPECT_EQ(ErrorOf([&] {
              Change(*session, u"declare n number; begin select 1 into n from dual where 1 = 0; end;", {},
                     TStatementClass::Block);
            }).first,
            1403);
}

TEST(Session, ARefusedStatementCanBeExecutedAgain) {
  StandInServer server;
  const auto session = LogOn(server);
  Change(*session, u"create table t (id number primary key)", {}, TStatementClass::Other);
  int32_t id = 1;
  TBind bind = IntegerBind(id);
  TBind* binds[] = {&bind};
  TCursor cursor;
  const auto insert = [&](int32_t value) {
    id = value;
    return ErrorOf([&] {
             session->Execute(
                 cursor,
                 {.Sql = u"insert into t values (:1)", .Class = TStatementClass::Dml, .Binds = binds});
           })
        .first;
  };
  EXPECT_EQ(insert(1), 0);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(insert(1), 1);
  EXPECT_EQ(insert(2), 0);
  EXPECT_EQ(Query(*session, u"select id from t order by id"), "1\n2\n");
}

TEST(Session, BlocksTakeTextsOfAnyLength) {
  StandInServer server;
  const auto session = LogOn(server);
  Change(*session, u"create table texts (t clob)", {}, TStatementClass::Other);
  String text(40'000, u'é');
  TBind bind;
  bind.Type = otVarchar;
  bind.Value = text.data();
  bind.Size = static_cast<uint32_t>(text.size() * 2);
  bind.Charset = csUtf16;
  Change(*session, u"begin insert into texts values (:1); end;", {&bind}, TStatementClass::Block);
  EXPECT_EQ(Query(*session, u"select length(t), to_char(substr(t, 39999)) from texts"), "40000|éé\n");
}

TEST(Session, AQueryRunsAgainWithTheColumnsOfNow) {
  StandInServer server;
  const auto session = LogOn(server);
  server.Execute("create table grows (a number)");
  server.Execute("insert into grows values (1)");
  TCursor cursor;
  const std::pair<const char*, const char*> runs[] = {{"1\n", "add b number"},
                                                      {"1|-\n", "add c varchar2(9)"},
                                                      {"1|-|-\n", "drop column b"},
                                                      {"1|-\n", "drop column c"}};
  for (const auto& [expected, change] : runs) {
    for (int again = 0; again < 2; ++again) {
      session->Execute(cursor,
                       {.Sql = u"select * from grows", .Class = TStatementClass::Query, .Prefetch = 4});
      EXPECT_EQ(Rows(*session, cursor), expected);
    }
    server.Execute(std::string("alter table grows ") + change);
  }
}

TEST(Session, DdlRunsAgainOnItsCursor) {
  StandInServer server;
  const auto session = LogOn(server);
  TCursor create;
  for (int i = 0; i < 2; ++i) {
    session->Execute(create, {.Sql = u"create table again (id number)", .Class = TStatementClass::Other});
    Change(*session, u"drop table again", {}, TStatementClass::Other);
  }
}

TEST(Session, BindsGoInAndOut) {
  StandInServer server;
  const auto session = LogOn(server);
  Change(*session, u"create table t (id number, name varchar2(20), d date, r raw(10))", {},
         TStatementClass::Other);

  int32_t ids[] = {1, 2, -30000};
  char16_t names[3][8] = {u"é", u"two", u""};
  uint16_t lengths[] = {1, 3, 0};
  int16_t indicators[] = {0, 0, -1};
  TBind id = IntegerBind(ids[0]), name;
  name.Type = otVarchar;
  name.Value = names;
  name.Size = sizeof names[0];
  name.Length = lengths;
  name.Indicator = indicators;
  name.Charset = csUtf16;
  TBind* binds[] = {&id, &name};
  TCursor cursor;
  session->Execute(cursor, {.Sql = u"insert into t (id, name) values (:1, :2)",
                            .Class = TStatementClass::Dml,
                            .Binds = binds,
                            .FirstRow = 0,
                            .Iterations = 3});
  EXPECT_EQ(cursor.RowsProcessed, 3u);
  EXPECT_EQ(Query(*session, u"select id, name from t order by id"), "-30000|-\n1|é\n2|two\n");
  session->Rollback();
  EXPECT_EQ(Query(*session, u"select count(*) from t"), "0\n");

  // The same cursor again, with the rows from the second on
  session->Execute(cursor, {.Class = TStatementClass::Dml, .Binds = binds, .FirstRow = 1, .Iterations = 2});
  session->Commit();
  session->Rollback();
  EXPECT_EQ(Query(*session, u"select id from t order by id"), "-30000\n2\n");

  int32_t number = 20, result = 0;
  char text[20] = "abc";
  uint16_t textLength = 3;
  TBind in = IntegerBind(number), out = IntegerBind(result), both;
  both.Type = otVarchar;
  both.Value = text;
  both.Size = sizeof text;
  both.Length = &textLength;
  TBind* blockBinds[] = {&out, &in, &both};
  TCursor block;
  session->Execute(block, {.Sql = u"begin :r := :n + 1; :t := upper(:t) || 'd'; end;",
                           .Class = TStatementClass::Block,
                           .Binds = blockBinds});
  EXPECT_EQ(result, 21);
  EXPECT_EQ(std::string(text, textLength), "ABCd");
}

TEST(Session, BreakEndsTheCallOnly) {
  StandInServer::Options options;
  StandInServer server(options);
  const auto session = LogOn(server);
  session->Break();  // outside a call: nothing
  std::thread breaker([&] {
    std::this_thread::sleep_for(200ms);
    session->Break();
  });
  const auto begin = std::chrono::steady_clock::now();
  const auto error =
      ErrorOf([&] { Change(*session, u"begin dbms_lock.sleep(20); end;", {}, TStatementClass::Block); });
  breaker.join();
  EXPECT_EQ(error.first, 1013) << error.second;
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 10s);
  EXPECT_EQ(Query(*session, u"select 1 from dual"), "1\n");
}

TEST(Session, AServerThatAnswersNothingMore) {
  StandInServer server;
  server.SetFaults({.ignoreBreaks = true});
  const auto sleep = [](TTCSession& session, const char16_t* block) {
    return ErrorOf([&] { Change(session, block, {}, TStatementClass::Block); }).first;
  };
  const auto broken = LogOn(server);
  std::thread breaker([&] {
    while (!broken->Break()) std::this_thread::sleep_for(1ms);
    EXPECT_FALSE(broken->Break());
    broken->GiveUp();
  });
  EXPECT_EQ(sleep(*broken, u"begin dbms_lock.sleep(20); end;"), 3113);
  breaker.join();
  EXPECT_FALSE(broken->Connected());

  const auto limited = LogOn(server);
  limited->SetAnswerTimeout(1);
  EXPECT_EQ(sleep(*limited, u"begin dbms_lock.sleep(20); end;"), 12170);
  EXPECT_FALSE(limited->Connected());

  const auto slow = LogOn(server);
  std::thread hasty([&] { slow->GiveUp(); });  // nobody has broken anything off
  EXPECT_EQ(sleep(*slow, u"begin dbms_lock.sleep(0.1); end;"), 0);
  hasty.join();
}

// Its user cancels a call at the moment when the answer arrives.
class LateBreaker : public TCRIOHandler {
 public:
  std::unique_ptr<TCRVio> Open(const String& host, int port, int) override {
    struct TStream : TCRVioTcp {
      TStream(LateBreaker& owner, const String& host, int port)
          : TCRVioTcp(host, port, TIPVersion::ivIPv4), Owner(owner) {}
      size_t Read(uint8_t* buffer, size_t count) override {
        const size_t got = TCRVioTcp::Read(buffer, count);
        if (std::exchange(Owner.Armed, false)) Owner.Session.Break();
        return got;
      }
      LateBreaker& Owner;
    };
    auto stream = std::make_unique<TStream>(*this, host, port);
    stream->Connect();
    return stream;
  }
  TTCSession Session;
  bool Armed = false;
};

TEST(Session, ALateBreakNeitherStopsNorRepeatsWhatFollows) {
  StandInServer server;
  for (const bool forgotten : {false, true}) {
    SCOPED_TRACE(forgotten);
    server.SetFaults({.forgetLateBreaks = forgotten});
    Made<LateBreaker> handler;
    TTCSession& session = handler.Session;
    TConnectSettings settings = To(server);
    settings.IOHandler = &handler;
    session.Connect(settings);
    session.Logon(kScott);
    server.TakeStatements();

    handler.Armed = true;
    EXPECT_EQ(Change(session, u"update dept set loc = 'here'"), 4u);
    EXPECT_EQ(Change(session, u"update dept set loc = 'there'"), 4u);
    EXPECT_EQ(server.TakeStatements().size(), 2u);

    handler.Armed = true;
    Change(session, u"update dept set loc = 'here'");
    std::thread breaker([&] {
      std::this_thread::sleep_for(300ms);
      session.Break();
    });
    const auto error =
        ErrorOf([&] { Change(session, u"begin dbms_lock.sleep(3); end;", {}, TStatementClass::Block); });
    breaker.join();
    EXPECT_EQ(error.first, 1013) << error.second;
    session.Rollback();
    session.Logoff();
  }
}

// --- A server that fails

TEST(Session, SurvivesACutAnywhere) {
  StandInServer::Options options;
  options.verifier = StandInServer::Verifier::Sha1;  // the quickest
  StandInServer server(options);
  const auto work = [&] {
    return ErrorOf([&] {
      const auto session = LogOn(server);
      Query(*session, u"select ename, sal from emp", 5);
      session->Commit();
    });
  };
  for (int64_t at = 0;; ++at) {
    server.SetFaults({.cutAfterBytes = at});
    const auto error = work();
    if (error.first == 0) break;
    ASSERT_FALSE(error.second.empty());
    ASSERT_LT(at, 100'000);
  }
}

TEST(Session, ServerFailsInMidFetch) {
  StandInServer server;
  const StandInServer::Faults cases[] = {
      {.garblePacketAfterRow = 7}, {.cutAfterRows = 7}, {.describeInFetch = true}};
  const char* texts[] = {"cannot be understood", "ORA-03113", "message 16 is not expected"};
  for (int i = 0; i < 3; ++i) {
    server.SetFaults(cases[i]);
    const auto session = LogOn(server);
    const auto error = ErrorOf([&] { Query(*session, u"select ename from emp", 5); });
    EXPECT_NE(error.second.find(texts[i]), std::string::npos) << error.second;
    EXPECT_FALSE(session->Connected());
    EXPECT_EQ(ErrorOf([&] { session->Commit(); }).first, 3114);
  }
}

}  // namespace
}  // namespace tervak

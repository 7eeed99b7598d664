// Logging on, and what goes wrong between client and server, through the table.
#include <chrono>
#include <thread>

#include "oci_client.h"
#include "server/server.h"

namespace tervak {

static int CodeOf(const std::function<void()>& call, AnsiView text = {}) {
  try {
    call();
  } catch (const TOciError& e) {
    EXPECT_NE(std::string(e.what()).find(text), std::string::npos) << e.what();
    return e.Code;
  }
  return 0;
}

TEST(SessionCalls, LogOnWithEveryVerifierAndReadTheVersion) {
  for (auto verifier :
       {StandInServer::Verifier::Sha1, StandInServer::Verifier::Sha512, StandInServer::Verifier::Hash10g}) {
    StandInServer::Options options;
    options.verifier = verifier;
    StandInServer server(options);
    for (const bool utf16 : {false, true}) {
      TOciClient client(utf16);
      client.Logon(server.Address());
      char banner[510];
      client.Check(
          client.Api.OCIServerVersion(client.SvcCtx, client.Error, banner, sizeof banner, OCI_HTYPE_SVCCTX));
      const String text = OCITextToStringLen(banner, utf16 ? 300 : std::strlen(banner), utf16);
      EXPECT_NE(text.find(u"23.26.1.2.0 "), String::npos) << ToUtf8(text);
      client.Logoff();
      EXPECT_EQ(CodeOf([&] { client.Commit(); }), 3114);
      client.Logon(server.Address());
      client.Commit();
    }
  }
}

TEST(SessionCalls, SayWhyALogonFails) {
  StandInServer server;
  TOciClient client;
  EXPECT_EQ(CodeOf([&] { client.Logon(server.Address(), "scott", "lion"); }, "ORA-01017"), 1017);
  EXPECT_EQ(CodeOf([&] { client.Logon("127.0.0.1:" + std::to_string(server.Port()) + ":nowhere"); }, "12505"),
            12505);

  StandInServer::Faults faults;
  faults.omitProof = true;
  server.SetFaults(faults);
  EXPECT_NE(CodeOf([&] { client.Logon(server.Address()); }), 0);
  faults = {};
  faults.wrongProof = true;
  server.SetFaults(faults);
  EXPECT_NE(CodeOf([&] { client.Logon(server.Address()); }), 0);
  faults = {};
  faults.requireEncryption = true;
  server.SetFaults(faults);
  EXPECT_NE(CodeOf([&] { client.Logon(server.Address()); }, "encryption"), 0);
  faults = {};
  faults.passwordExpiresInDays = 0;
  server.SetFaults(faults);
  EXPECT_EQ(CodeOf([&] { client.Logon(server.Address()); }, "ORA-28001"), 28001);
  faults.passwordExpiresInDays = 3;
  server.SetFaults(faults);
  EXPECT_EQ(CodeOf([&] { client.Logon(server.Address()); }), 28002);  // a warning: the session is there
  client.Commit();

  server.SetFaults({});
  const std::string address = server.Address();
  server.Stop();
  EXPECT_NE(CodeOf([&] { client.Logon(address); }, "NET: "), 0);
}

TEST(SessionCalls, BreakEndsTheRunningCallOnly) {
  StandInServer server;
  StandInServer::Faults faults;
  faults.delayMs = 150;
  server.SetFaults(faults);
  TOciClient client;
  client.Logon(server.Address());
  TOciStatement statement(client, "select count(*) from emp");
  std::thread breaker([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    client.Api.OCIBreak(client.SvcCtx, client.Error);
  });
  EXPECT_EQ(CodeOf([&] { statement.Query(); }, "ORA-01013"), 1013);
  breaker.join();
  EXPECT_EQ(TOciStatement(client).All("select count(*) from emp"), "14");
  client.Api.OCIBreak(client.SvcCtx, client.Error);  // nothing runs: nothing is broken
  EXPECT_EQ(TOciStatement(client).All("select count(*) from dept"), "4");
}

// A session that touches logon, describe, binds, rows and log-off.
static void ShortSession(const std::string& address) {
  TOciClient client;
  client.Logon(address);
  TOciStatement statement(client, "select ename from emp where deptno = :d");
  TCells<int32_t> dept{10};
  statement.Bind("d", dept, otInteger);
  statement.Query();
  TTexts names(2, 30);
  statement.Define(1, names);
  while (statement.Fetch(2) == OCI_SUCCESS) {
  }
  if (statement.Rows() != 3) throw TOciError(0, "rows are missing");
}

TEST(SessionCalls, AServerCutOffAnywhereIsAnError) {
  StandInServer server;
  StandInServer::Faults faults;
  int64_t cut = 0;
  for (; cut < 100'000; cut += 7) {  // every byte: session_test.cpp
    faults.cutAfterBytes = cut;
    server.SetFaults(faults);
    const auto start = std::chrono::steady_clock::now();
    try {
      ShortSession(server.Address());
      break;  // the whole session fits
    } catch (const TOciError& e) {
      EXPECT_NE(e.Code, 0) << cut << " " << e.what();
    }
    ASSERT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << cut;
  }
  EXPECT_GT(cut, 1000);
  EXPECT_LT(cut, 100'000);
}

}  // namespace tervak

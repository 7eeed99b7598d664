#pragma once

#include <gtest/gtest.h>

#include <cstdlib>

#include "server/server.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_transaction.h"
#include "tervak/runtime/text.h"

namespace tervak {

// Null: Direct mode. The tests run once in each way.
inline const char* ClientHome() { return std::getenv("ORACLE_TEST_HOME"); }

// A connection to a stand-in server that the tests of a suite share.
class TOracleTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { Server = new StandInServer; }
  static void TearDownTestSuite() { delete std::exchange(Server, nullptr); }

  void SetUp() override {
    SetLogin(*Connection);
    Connection->Connect();
    Server->TakeStatements();
  }

  static Own<TOCIConnection> NewConnection() { return New<TOCIConnection>(); }
  static void SetLogin(TOCIConnection& connection) {
    connection.SetProp(prDirect, !ClientHome());
    connection.SetProp(prHomeName, FromUtf8(ClientHome() ? ClientHome() : ""));
    connection.SetProp(prConnectionTimeout, 10);
    connection.SetUsername(u"scott");
    connection.SetPassword(u"tiger");
    connection.SetServer(FromUtf8(Server->Address()));
  }

  Own<TOCICommand> NewCommand(const String& sql) {
    auto command = New<TOCICommand>();
    command->SetConnection(Connection.get());
    command->SetSQL(sql);
    return command;
  }
  void Run(const String& sql) { NewCommand(sql)->Execute(); }
  // The first column of the first row; "" for null and for no row.
  String Select(const String& sql) {
    auto command = NewCommand(u"begin " + sql + u"; end;");
    TParamDesc& result = command->Params[0];
    result.SetDataType(dtWideString);
    result.SetParamType(pdOutput);
    result.SetSize(200);
    command->Execute();
    return result.GetValue().ToString();
  }

  static inline StandInServer* Server = nullptr;
  Own<TOCIConnection> Connection = NewConnection();
};

}  // namespace tervak

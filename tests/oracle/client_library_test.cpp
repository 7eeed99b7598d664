// Connections through a client library that is loaded at run time.
#include "oracle/ora_object_type.h"
#include "oracle_fixture.h"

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
  EXPECT_EQ(Select(u"select t into :t from notes"), u"one");
  try {
    ObjectTypes().FindType(*Connection->SvcCtx(), u"SYS.XMLTYPE");
    FAIL();
  } catch (const Exception& error) {
    EXPECT_EQ(error.Message(), u"Object types need Direct mode");
  }
}

}  // namespace
}  // namespace tervak

#include "oracle_fixture.h"

namespace tervak {

class OraConnection : public TOracleTest {};

TEST_F(OraConnection, FirstLight) {
  EXPECT_EQ(Connection->GetServerVersion(), u"12.1.0.2.0");
  Run(u"create table light (n number)");
  Run(u"insert into light values (42)");
  EXPECT_EQ(Select(u"select n into :r from light"), u"42");
}

}  // namespace tervak

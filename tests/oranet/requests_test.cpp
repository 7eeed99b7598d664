#include "oranet/requests.h"

#include <gtest/gtest.h>

#include "runtime/hex.h"
#include "runtime/text.h"

namespace tervak {
namespace {

std::string Hex(const TMessageWriter& writer) { return ToUtf8(BinToHex(writer.Data())); }

// Calls of a recorded session, written by hand in the form that this client uses.
TEST(Requests, LookAsTheServerExpects) {
  TRequestWriter writer;
  const TLogonPair pair{"AUTH_TERMINAL", "X", 0};
  writer.Logon(fnLogonName, "onegin", 1, {&pair, 1});
  EXPECT_EQ(Hex(writer),
            "037601000101060101010101"
            "0101"
            "6F6E6567696E"
            "010D0D415554485F5445524D494E414C"
            "0101015800");

  writer.Clear();
  for (int i = 0; i < 3; ++i) writer.Call(fnCommit);
  writer.Clear();
  const TExecuteRequest request{
      .Sql = u"SELECT USER FROM DUAL", .Class = TStatementClass::Query, .Prefetch = 1};
  writer.Execute(request, 0, ToUtf8(request.Sql), TBindList(request, 4000));
  EXPECT_EQ(Hex(writer),
            "035E0500"
            "0280210001011501010D0000"
            "04FFFFFFFF"
            "0101"
            "047FFFFFFF"
            "0000000000000000000000"
            "01"
            "000000000000000000000000000000"
            "53454C45435420555345522046524F4D204455414C"
            "0101000000000000010100028000000000");
}

}  // namespace
}  // namespace tervak

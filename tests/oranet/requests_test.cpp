#include "tervak/oranet/requests.h"

#include <gtest/gtest.h>

#include "recording_file.h"
#include "tervak/oranet/negotiation.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/text.h"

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

TEST(Requests, OldServersHearWhatAClientOfTheirAgeSays) {
  std::ifstream recording = OpenRecording("12c-logon-sha1-verifier.txt");
  std::string line;
  while (line.find("C data") != 0) ASSERT_TRUE(std::getline(recording, line));
  TMessageWriter writer;
  WriteDataTypes(writer, 9);
  const std::string types = line.substr(line.find("0269036903")), ours = Hex(writer);
  // But for the flags, which say how names travel.
  EXPECT_EQ(ours.substr(0, 10), types.substr(0, 10));
  const size_t capabilities = 2 * (1 + 45 + 1 + 7);
  EXPECT_EQ(ours.substr(12, capabilities), types.substr(12, capabilities));
}

TEST(Requests, BindsOfOldServersHaveTheirFlags) {
  char text[] = "x";
  TBind bind;
  bind.Type = otVarchar;
  bind.Value = text;
  bind.Size = 1;
  TBind* binds[] = {&bind};
  const TExecuteRequest request{.Class = TStatementClass::Dml, .Binds = binds};
  const TBindList list(request, 4000);
  const std::pair<int, const char*> levels[] = {{6, "01030000010100011000000203690100"},
                                                {9, "01010000010100000000020369010000"}};
  for (const auto& [level, description] : levels) {
    TMessageWriter writer;
    writer.Level = level;
    list.WriteDescriptions(writer);
    EXPECT_EQ(Hex(writer), description) << level;
  }
}

}  // namespace
}  // namespace tervak

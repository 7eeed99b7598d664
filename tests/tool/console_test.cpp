#include "tervak/tool/console.h"

#include <gtest/gtest.h>

namespace tervak {
namespace {

TEST(Console, TextLosesItsCRWhereAnLFFollowsAndRawBytesPass) {
  TConsole& console = TConsole::Get();
  AnsiString out;
  console.Output = [&](AnsiView bytes) { out += bytes; };
  console.Write(u"a\r\nb\rc\r");
  console.Write(u"\nd\r");
  console.Write(u"e");
  console.WriteLine(u"\u00E4");
  console.WriteRaw("x\r\ny");
  console.Output = nullptr;
  EXPECT_EQ(out, "a\nb\rc\nd\re\xC3\xA4\nx\r\ny");
}

}  // namespace
}  // namespace tervak

#include <gtest/gtest.h>

#include "tervak/common/encoding.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

TEST(Encoding, RoundTripsAndFindsCutCharacters) {
  const struct {
    int CodePage;
    const char16_t* Text;
    Bytes Encoded;
  } cases[] = {
      {65001, u"Aé€\U0001F600", {0x41, 0xC3, 0xA9, 0xE2, 0x82, 0xAC, 0xF0, 0x9F, 0x98, 0x80}},
      {1200, u"A\u20AC", {0x41, 0, 0xAC, 0x20}},
      {1201, u"A\u20AC", {0, 0x41, 0x20, 0xAC}},
      {1251, u"Aя", {0x41, 0xFF}},
      {932, u"Aあ", {0x41, 0x82, 0xA0}},
      {28592, u"ł", {0xB3}},
  };
  for (const auto& c : cases) {
    const Encoding& encoding = Encoding::GetEncoding(c.CodePage);
    EXPECT_EQ(&encoding, &Encoding::GetEncoding(c.CodePage));
    EXPECT_EQ(encoding.GetBytes(c.Text), c.Encoded) << c.CodePage;
    EXPECT_EQ(encoding.GetString(c.Encoded), c.Text) << c.CodePage;
    EXPECT_LE(c.Encoded.size(), encoding.GetMaxByteCount(String(c.Text).size()));
    EXPECT_EQ(encoding.IncompleteTail(c.Encoded), 0u);
    if (encoding.IsSingleByte()) continue;
    const std::span<const uint8_t> cut(c.Encoded.data(), c.Encoded.size() - 1);
    const size_t tail = encoding.IncompleteTail(cut);
    EXPECT_GT(tail, 0u) << c.CodePage;
    EXPECT_EQ(encoding.GetString(cut.first(cut.size() - tail)),
              Copy(c.Text, 1, String(c.Text).size() - (c.CodePage == 65001 ? 2 : 1)));
  }
  EXPECT_EQ(Encoding::GetEncoding(1251).GetBytes(u"é\U0001F600!"), (Bytes{'?', '?', '!'}));
  EXPECT_THROW(Encoding::GetEncoding(99999), EOSError);
  Bytes room(4);
  EXPECT_THROW(Encoding::UTF8().GetBytes(u"é", room, 3), Exception);
  EXPECT_EQ(room, Bytes(4));
}

TEST(Encoding, DefaultFollowsTheSystemCodePage) {
  EXPECT_EQ(Encoding::Default().GetBytes(u"я").size(), 2u);
  SetSystemCodePage(1251);
  EXPECT_EQ(Encoding::Default().GetBytes(u"я"), Bytes{0xFF});
  SetSystemCodePage(65001);
}

}  // namespace
}  // namespace tervak

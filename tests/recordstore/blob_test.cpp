#include <gtest/gtest.h>

#include <random>

#include "tervak/common/compress.h"
#include "tervak/common/memory.h"
#include "tervak/recordstore/compressed_blob.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

// Every way to change a value, against a plain string.
TEST(Blob, BehavesAsOneStringOfBytes) {
  for (const bool compressed : {false, true}) {
    std::mt19937 random(compressed);
    auto blob = NewShared<TCompressedBlob>();
    blob->Data()->PieceSize = 60;
    blob->Data()->LargePieceSize = 100;
    std::string model;
    for (int step = 0; step < 20000; ++step) {
      const auto position = static_cast<uint32_t>(random() % (model.size() + 20));
      const auto count = static_cast<uint32_t>(random() % 150);
      switch (random() % 8) {
        case 0:
          blob->Truncate(position), model.resize(std::min<size_t>(position, model.size()));
          break;
        case 1:
          if (!static_cast<TCompressedBlobData*>(blob->Data())->IsCompressed())
            blob->SetSize(position), model.resize(position);
          break;
        case 2:
          blob->Defrag(count);
          break;
        case 3:
          if (compressed) blob->SetCompressed(true);
          break;
        case 4:
          blob->ShrinkPieces();
          break;
        case 5:
          if (model.size() > 2000) blob->Clear(), model.clear();
          break;
        default: {
          const std::string text(count, static_cast<char>('a' + random() % 26));
          blob->Write(position, count, text.data());
          const size_t at = std::min<size_t>(position, model.size());
          model.replace(at, std::min<size_t>(count, model.size() - at), text);
        }
      }
      ASSERT_EQ(blob->GetSize(), model.size()) << "step " << step;
      if (step % 3 == 0) {
        std::string part(200, '\0');
        part.resize(blob->Read(position, 200, part.data()));
        ASSERT_EQ(part, position < model.size() ? model.substr(position, 200) : "") << "step " << step;
      }
      ASSERT_EQ(blob->GetAsAnsiString(), model) << "step " << step;
    }
  }
}

TEST(Blob, KeepsTheOldValueUntilCommitOrCancel) {
  auto blob = NewShared<TCompressedBlob>();
  EXPECT_TRUE(blob->IsNull());
  blob->SetAsAnsiString("old");
  EXPECT_THROW(blob->SaveToRollback(), Exception);
  blob->EnableRollback();
  blob->Write(0, 1, "c");
  {
    const RollbackUse use(*blob, true);
    EXPECT_EQ(blob->GetAsAnsiString(), "old");
  }
  EXPECT_EQ(blob->Clone(true)->GetAsAnsiString(), "old");
  EXPECT_EQ(blob->GetAsAnsiString(), "cld");
  blob->Cancel();
  EXPECT_EQ(blob->GetAsAnsiString(), "old");
  blob->Clear();
  EXPECT_TRUE(blob->IsNull());
  blob->Cancel();
  EXPECT_EQ(blob->GetAsAnsiString(), "old");
  blob->SetAsAnsiString("new");
  blob->Commit();
  blob->Cancel();
  EXPECT_EQ(blob->GetAsAnsiString(), "new");
}

TEST(Blob, ConvertsTextAndPositionsAcrossPieces) {
  const String text = u"a\u00e9\u20ac\U0001F600z";  // 1, 2, 3, 4 and 1 bytes of UTF-8
  String longText;
  while (longText.size() < 70000) longText += text;
  const AnsiString utf8 = ToUtf8(longText);
  for (const bool unicode : {false, true}) {
    auto blob = NewShared<TBlob>(unicode);
    for (size_t at = 0; at < utf8.size() && !unicode; at += 7)  // characters cut by pieces
      blob->Write(blob->GetSize(), static_cast<uint32_t>(std::min<size_t>(7, utf8.size() - at)), &utf8[at]);
    if (unicode) blob->SetAsString(longText);
    EXPECT_EQ(blob->GetAsString(), longText);
    EXPECT_EQ(unicode ? blob->GetSizeAnsi() : blob->GetSizeUni(),
              unicode ? utf8.size() : 2 * longText.size());
    // Behind the third character of the second text: 6 units and 11 bytes further on for every text.
    const auto at = [&](uint32_t other) {
      return unicode ? blob->TranslatePositionToUni(other) : blob->TranslatePositionToAnsi(other);
    };
    EXPECT_EQ(at(unicode ? 11 + 6 : 2 * (6 + 3)), unicode ? 2 * (6 + 3) : 11 + 6);
    EXPECT_THROW(at(unicode ? 2 : 2 * 4), Exception) << "inside a character";
    EXPECT_THROW(at(10000000), Exception);
    blob->SetIsUnicode(!unicode);
    EXPECT_EQ(blob->GetSize(), unicode ? utf8.size() : 2 * longText.size());
    EXPECT_EQ(blob->GetAsString(), longText);
  }
}

TEST(Blob, ConvertsLineEnds) {
  const struct {
    const char *Text, *WithCR, *WithoutCR;
  } cases[] = {{"a\nb\r\nc", "a\r\nb\r\nc", "a\nb\nc"},
               {"\n\n", "\r\n\r\n", "\n\n"},
               {"\r\r\n", "\r\r\n", "\r\n"},
               {"a\rb", "a\rb", "a\rb"},
               {"end\r", "end\r\n", "end\r"}};
  for (const auto& c : cases) {
    for (const bool unicode : {false, true}) {
      auto blob = NewShared<TCompressedBlob>(unicode);
      blob->SetAsAnsiString(c.Text);
      blob->RemoveCR();
      EXPECT_EQ(blob->GetAsAnsiString(), c.WithoutCR);
      blob->SetAsAnsiString(c.Text);
      blob->AddCR();
      // Only 8-bit text completes a CR at its end.
      EXPECT_EQ(blob->GetAsAnsiString(), unicode && AnsiView(c.Text) == "end\r" ? "end\r" : c.WithCR);
    }
  }
}

TEST(CompressedBlob, RefusesDamagedAndLyingValues) {
  const std::string plain(5000, 'x');
  auto blob = NewShared<TCompressedBlob>();
  blob->SetAsAnsiString(plain);
  ASSERT_TRUE(blob->SetCompressed(true));
  ASSERT_LT(blob->GetFirstPiece()->Used, 100u);
  EXPECT_EQ(blob->GetAsAnsiString(), plain);
  const Bytes good(blob->GetFirstPiece()->Data(),
                   blob->GetFirstPiece()->Data() + blob->GetFirstPiece()->Used);

  const struct {
    int Size;
    size_t Cut;  // bytes missing at the end
    const char16_t* Message;
  } cases[] = {
      {6000, 0, u"Invalid uncompressed blob size"},  // more than there is
      {4999, 0, u"Invalid compressed blob data"},    // less than there is
      {0, 0, u"Invalid uncompressed blob size"},          {-1, 0, u"Invalid uncompressed blob size"},
      {0x7FFFFFFF, 0, u"Invalid uncompressed blob size"}, {5000, 6, u"Invalid compressed blob data"}};
  for (const auto& c : cases) {
    Bytes bad(good.begin(), good.end() - static_cast<ptrdiff_t>(c.Cut));
    Marshal::WriteInt32(bad.data(), 16, c.Size);
    for (const bool expand : {false, true}) {
      auto damaged = NewShared<TCompressedBlob>();
      damaged->Write(0, static_cast<uint32_t>(bad.size()), bad.data());
      try {
        expand ? void(damaged->SetCompressed(false)) : void(damaged->GetAsBytes());
        ADD_FAILURE() << c.Size << " was accepted";
      } catch (const Exception& e) {
        EXPECT_EQ(e.Message(), c.Message) << c.Size;
      }
      EXPECT_EQ(damaged->GetFirstPiece()->Used, bad.size()) << "the stored value stays";
    }
  }
}

}  // namespace
}  // namespace tervak

#include "tervak/runtime/strings.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "tervak/runtime/streams.h"

namespace tervak {
namespace {

TEST(StringList, SplitsAtEveryLineEndAndJoinsWithCRLF) {
  struct {
    const char16_t *text, *joined;
  } cases[] = {{u"a\r\nb", u"a\r\nb\r\n"}, {u"a\rb\n", u"a\r\nb\r\n"}, {u"\n\n", u"\r\n\r\n"}, {u"", u""}};
  for (auto& c : cases) {
    TStringList list;
    list.SetText(c.text);
    EXPECT_EQ(list.Text(), c.joined) << ToUtf8(c.text);
  }
}

TEST(StringList, NamesValuesAndEvents) {
  TStringList list{u"Server=a", u"User = x", u"plain"};
  int changes = 0;
  list.OnChange = [&] { ++changes; };
  EXPECT_EQ(list.Value(u"SERVER"), u"a");
  list.SetValue(u"server", u"b=c");
  EXPECT_EQ(list[0], u"server=b=c");
  list.SetValue(u"new", u"1");
  EXPECT_EQ(list.Value(u"new"), u"1");
  list.SetValue(u"new", u"");
  EXPECT_EQ(list.Count(), 3u);
  EXPECT_EQ(changes, 3);
  list.Assign({u"x", u"y"});
  EXPECT_EQ(changes, 4);
  EXPECT_THROW(list[2], EListError);
}

TEST(StringList, SortedListFindsAndKeepsOneOfEqualTexts) {
  TStringList list{u"beta", u"Alpha"};
  list.SetSorted(true);
  EXPECT_EQ(list.Add(u"ALPHA"), 0u);
  EXPECT_EQ(list.Add(u"aa"), 0u);
  EXPECT_EQ(list.IndexOf(u"BETA"), 2);
  list.AllowDuplicates = true;
  list.Add(u"beta");
  EXPECT_EQ(list.Count(), 4u);
  EXPECT_THROW(list.Put(0, u"x"), EListError);
}

TEST(StringList, FilesWithAndWithoutAByteOrderMark) {
  const String name = Format(u"/tmp/strings_test.%d", ::getpid());
  const std::string cases[] = {"\xC3\xA4\nb", "\xEF\xBB\xBF\xC3\xA4\r\nb",
                               std::string("\xFF\xFE\xE4\0\n\0b\0", 8),
                               std::string("\xFE\xFF\0\xE4\0\n\0b", 8)};
  for (auto& bytes : cases) {
    TFileStream(name, TFileMode::Create).WriteExact(bytes.data(), bytes.size());
    TStringList list;
    list.LoadFromFile(name);
    EXPECT_TRUE(list.Equals({u"\u00E4", u"b"}));
  }
  EXPECT_TRUE(DeleteFile(name));
  EXPECT_THROW(TStringList().LoadFromFile(name), EFileError);
}

TEST(Streams, MemoryStreamBounds) {
  TMemoryStream stream;
  stream.SetPosition(2);
  stream.WriteExact("ab", 2);
  EXPECT_EQ(stream.Data(), (Bytes{0, 0, 'a', 'b'}));
  char buffer[4];
  stream.Seek(-1, TSeekOrigin::End);
  EXPECT_EQ(stream.Read(buffer, 4), 1u);
  EXPECT_THROW(stream.ReadExact(buffer, 1), EStreamError);
  EXPECT_THROW(stream.Seek(-1, TSeekOrigin::Beginning), EStreamError);
  TMemoryStream copy;
  EXPECT_EQ(copy.CopyFrom(stream), 4);
  EXPECT_EQ(copy.Data(), stream.Data());
}

}  // namespace
}  // namespace tervak

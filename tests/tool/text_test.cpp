#include <gmock/gmock.h>

#include <filesystem>

#include "tervak/runtime/file_name.h"
#include "tervak/runtime/streams.h"
#include "tervak/tool/block_text_reader.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/file_text.h"
#include "tervak/tool/line_splitter.h"
#include "tervak/tool/logon_text.h"
#include "tervak/tool/sql_names.h"
#include "tervak/tool/text_util.h"

namespace tervak {
namespace {

using ::testing::ElementsAre;

std::vector<AnsiString> Fields(AnsiView line, AnsiView delimiter = ",", AnsiView quote = "\"") {
  TLineSplitter splitter(delimiter, quote);
  splitter.Split("\"left\",over");
  const std::vector<AnsiView>& fields = splitter.Split(line);
  return {fields.begin(), fields.end()};
}

TEST(DataLine, Fields) {
  EXPECT_THAT(Fields("1,Bob,"), ElementsAre("1", "Bob", ""));
  EXPECT_THAT(Fields("1,Bob,  "), ElementsAre("1", "Bob", ""));
  EXPECT_THAT(Fields("a  , b,,c"), ElementsAre("a  ", "b", "", "c"));
  EXPECT_THAT(Fields(R"("x ""y"", z",2)"), ElementsAre(R"(x "y", z)", "2"));
  EXPECT_THAT(Fields(R"("""a""","","open)"), ElementsAre(R"("a")", "", "open"));
  EXPECT_THAT(Fields("\t1\t\t2", "\t"), ElementsAre("", "1", "", "2"));
  EXPECT_THAT(Fields(AnsiView("a,b\0c", 5)), ElementsAre("a", AnsiView("b\0c", 3)));
  EXPECT_THAT(Fields("a\x01 b,c"), ElementsAre("a\x01 b", "c"));
  EXPECT_THAT(Fields("1\xC2\xA7\xC3\xA9", "\xC2\xA7"), ElementsAre("1", "\xC3\xA9"));
  EXPECT_THAT(Fields("\x01\"b\"\x01 c\x01", "\x01"), ElementsAre("", "b", "c", ""));
  EXPECT_THAT(Fields("\"a\" |  | b", " | "), ElementsAre("a", "", "b"));
  EXPECT_THAT(Fields("a  \"b\" c", " "), ElementsAre("a", "b", "c"));
  EXPECT_THAT(Fields("\xFF,2"), ElementsAre("\xFF", "2"));
  EXPECT_THAT(Fields("~~~~~,~~a~~~~~~~,~~~b~~", ",", "~~"), ElementsAre("~", "a~~~", "~b"));
  EXPECT_THAT(Fields("~~a~~~5", "~", "~~"), ElementsAre("a", "5"));
}

TEST(Statement, LosesOnlyWhatEndsIt) {
  struct {
    const char16_t *kept, *sent;
  } cases[] = {
      {u"select 1 from dual", u"select 1 from dual"},
      {u"select 1 from dual;\n", u"select 1 from dual"},
      {u"select 1 from dual;\n/\n", u"select 1 from dual"},
      {u"select 1 from dual/1h ;", u"select 1 from dual/1h"},
      {u"-- all\nselect 1\nfrom dual;", u"-- all\nselect 1\nfrom dual"},
      {u"rem all;\nprompt 1\n/* */ select '; --' from dual; -- all\n\n/* of\nit */\n",
       u"/* */ select '; --' from dual"},
      {u"select 1 from dual; select 2 from dual;", u"select 1 from dual; select 2 from dual"},
      {u"select 1\\g;", u"select 1\\g"},
      {u"begin null; end;", u"begin null; end;"},
      {u"begin\n  if a then b; end if;\nend;\n/", u"begin\n  if a then b; end if;\nend;"},
      {u"create procedure p is begin null; end;", u"create procedure p is begin null; end;"},
  };
  for (auto& c : cases) EXPECT_EQ(TDataOperator::GetInstance().WholeStatement(c.kept), c.sent);
  TDataOperator::Close();
}

TEST(CommandLine, TokensSurviveJoining) {
  EXPECT_THAT(SplitTokens(u"load  table=t delimiter=\"|\" format=\"yyyy mm\""),
              ElementsAre(u"load", u"table=t", u"delimiter=|", u"format=yyyy mm"));
  std::vector<String> arguments = {u"/usr/bin/tervak", u"sql=select 1 from dual", u"quit=y"};
  EXPECT_EQ(SplitTokens(JoinTokens(arguments)), arguments);
  arguments = {u"tervak", u"quote=\"", u"query=select \"Id\" from t", u"where=\"A\"=\"B\""};
  EXPECT_EQ(SplitTokens(JoinTokens(arguments)), arguments);
  EXPECT_THAT(SplitTokens(JoinTokens({u"delimiter=\"|\"", u"format=\"yyyy mm\""})),
              ElementsAre(u"delimiter=|", u"format=yyyy mm"));
}

TEST(Logon, SplitsAtTheFirstSlashAndTheLastAt) {
  TLogon logon = SplitLogon(u"scott/p@ss/word@host:1521:orcl");
  EXPECT_EQ(logon.User, u"scott");
  EXPECT_EQ(logon.Password, u"p@ss/word");
  EXPECT_EQ(logon.Server, u"host:1521:orcl");
  EXPECT_EQ(MaskLogon(u"scott/p@ss/word@host:1521:orcl"), u"s****/******@host:1521:orcl");
  EXPECT_EQ(SplitLogon(u"scott@host/orcl").Password, u"");
  logon = SplitLogon(u"bob/\"pa@se/cret\"@host");
  EXPECT_EQ(logon.Password, u"pa@se/cret");
  EXPECT_EQ(logon.Server, u"host");
  EXPECT_EQ(MaskLogon(u"bob/\"pa@secret\""), u"b**/******");
  EXPECT_EQ(MaskSecrets(u"connect by nocycle a/b@c connect nocycle by a/b@c;\nconn bob/\"pa@secret\";"),
            u"connect by nocycle a/b@c connect nocycle by a/b@c;\nconn b**/******");
}

TEST(Logons, PasswordsInStatementsAreMasked) {
  const String cases[][2] = {
      {u"create user a identified by pw;", u"create user a identified by ******;"},
      {u"alter user a Identified\n By \"p w\" replace \"o;d\" account unlock",
       u"alter user a Identified\n By ****** replace ****** account unlock"},
      {u"ALTER USER a IDENTIFIED BY VALUES 'S:1 2;T:3' profile p",
       u"ALTER USER a IDENTIFIED BY VALUES ****** profile p"},
      {u"grant dba to a, b identified by x, \"y\";", u"grant dba to a, b identified by ******, ******;"},
      {u"execute immediate 'alter user a identified by values ''S:1''';",
       u"execute immediate 'alter user a identified by values ******';"},
      {u"execute immediate 'alter user a identified by pw';",
       u"execute immediate 'alter user a identified by ******';"},
      {u"create user a identified externally", u"create user a identified externally"},
      {u"select identified by_whom from t -- identified by",
       u"select identified by_whom from t -- identified by"},
  };
  for (const auto& [text, masked] : cases) EXPECT_EQ(MaskSecrets(text), masked);
}

TEST(Names, StayInTheirPlace) {
  EXPECT_EQ(SqlNameOf(u"Emp_1$"), u"Emp_1$");
  EXPECT_EQ(SqlNameOf(u"a) values (1);--"), u"\"a) values (1);--\"");
  EXPECT_EQ(SqlNameOf(u"höhe"), u"\"HÖHE\"");
  EXPECT_EQ(SqlNameOf(u"preis€"), u"\"preis€\"");
  EXPECT_EQ(SqlNameOf(u"a\"b"), u"\"a\"\"b\"");
  EXPECT_EQ(SafeFileName(u"../etc/x"), u".._etc_x");
  EXPECT_EQ(SafeFileName(u".."), u"__");
}

TEST(Names, OfFilesKeepTheirBytes) {
  for (const AnsiString name : {"a\xE9.csv", "\xC5\xBC\xC5", "\xED\xB2\x80", "日😀\xFF\xFE"})
    EXPECT_EQ(FileNameToBytes(FileNameFromBytes(name)), name);
}

TEST(Names, OfTablesAsTyped) {
  const struct {
    String Typed, Owner, Table, Sql;
  } cases[] = {{u"emp", u"SCOTT", u"EMP", u"scott.emp"},
               {u"hr.emp", u"HR", u"EMP", u"hr.emp"},
               {u"HR . \"Emp\"", u"HR", u"Emp", u"HR.\"Emp\""},
               {u"\"a.b\".\"c.d\"", u"a.b", u"c.d", u"\"a.b\".\"c.d\""},
               {u"my table", u"SCOTT", u"my table", u"scott.\"my table\""},
               {u"_x", u"SCOTT", u"_x", u"scott.\"_x\""},
               {u"order", u"SCOTT", u"ORDER", u"scott.\"ORDER\""}};
  for (const auto& c : cases) {
    const TTableName name(c.Typed, u"scott");
    EXPECT_EQ(name.DictionaryOwner(), c.Owner);
    EXPECT_EQ(name.DictionaryTable(), c.Table);
    EXPECT_EQ(name.Sql(), c.Sql);
  }
  EXPECT_EQ(TTableName(u"SCOTT.emp", u"hr").Sql(u"scott"), u"emp");
}

TEST(Times, Texts) {
  EXPECT_EQ(MillisecondsToText(59500), u"0 h  0 m  60 s");
  EXPECT_EQ(MillisecondsToText(2500), u"0 h  0 m  2 s");
  EXPECT_EQ(FormatDuration(3723004, true), u"01:02:03.004");
  EXPECT_EQ(EstimateRemaining(20000, 25, 100), 60000);
  EXPECT_EQ(ExpandDateMacros(u"emp_#YYYY##xx#").size(), 12u);
  EXPECT_EQ(Percent(5, 0), 0);
}

class FileTest : public ::testing::Test {
 protected:
  FileTest() {
    char folder[] = "/tmp/tervak-test-XXXXXX";
    Folder = FromUtf8(mkdtemp(folder));
  }
  ~FileTest() override { std::filesystem::remove_all(ToUtf8(Folder)); }
  String Write(AnsiView text, const String& name = u"f.txt") {
    String path = Folder + u"/" + name;
    TFileStream(path, TFileMode::Create).WriteExact(text.data(), text.size());
    return path;
  }
  String Folder;
};

TEST_F(FileTest, CountsLines) {
  using namespace std::string_view_literals;
  struct {
    AnsiView text;
    int64_t lines;
  } cases[] = {{"a\nb\nc"sv, 3},
               {"a\nb\n"sv, 2},
               {"a"sv, 1},
               {""sv, 0},
               {"a\rb"sv, 1},
               {"a\n\0"sv, 1},
               {"\xFF\xFE"
                "a\0\n\0b\0"sv,
                2}};
  for (auto& c : cases) EXPECT_EQ(GetFileLineCount(Write(c.text)).LineCount, c.lines) << c.text;
}

TEST_F(FileTest, ReadsLinesOverBlockBorders) {
  AnsiString text = "\xEF\xBB\xBFhead\r\n" + AnsiString((4 << 20) - 9, 'x') + "\r\nlast\n\nend";
  TBlockTextReader reader(Write(text));
  std::vector<size_t> lengths;
  AnsiView line;
  while (reader.NextBytes(line)) lengths.push_back(line.size());
  EXPECT_THAT(lengths, ElementsAre(4, (4 << 20) - 9, 4, 0, 3));
}

TEST_F(FileTest, ReadsLinesOfUtf16) {
  TBlockTextReader reader(Write({"\xFF\xFE\x61\0\r\0\n\0b\0", 10}));
  for (const StringView line : {u"a", u"b"}) EXPECT_TRUE(reader.Next() && reader.Line == line);
  EXPECT_FALSE(reader.Next());
}

TEST_F(FileTest, QuotedTextsGoOnOverLines) {
  const AnsiString far(9 << 20, 'x');
  const struct {
    AnsiString Text, Line, Next;
    bool Ends;
  } cases[] = {{"\"a\r\n\"\"\nb\",1\nc", "\"a\r\n\"\"\nb\",1", "c", true},
               {"\"" + far + "\n\"\"\"\nc", "\"" + far + "\n\"\"\"", "c", true},
               {"\"a\nb\"\"\nc", "\"a", "b\"\"", false},
               {"\"a\n" + far, "\"a", far, false},
               {"\"a\n\"", "\"a\n\"", "", true}};
  for (const auto& c : cases) {
    TBlockTextReader reader(Write(c.Text));
    AnsiView line;
    ASSERT_TRUE(reader.NextBytes(line));
    EXPECT_EQ(reader.NextInQuotes(line, "\""), c.Ends);
    EXPECT_TRUE(line == c.Line);
    EXPECT_EQ(reader.NextBytes(line), !c.Next.empty());
    EXPECT_TRUE(c.Next.empty() || line == c.Next);
  }
}

TEST_F(FileTest, CountsFilesByMask) {
  Write("", u"a.PDF"), Write("", u"b.pdf"), Write("", u"none");
  CreateDir(Folder + u"/sub"), Write("", u"sub/c.pdf");
  EXPECT_EQ(GetFileCount(Folder, u"*.pdf", false), 2);
  EXPECT_EQ(GetFileCount(Folder, u"*.*", true), 4);
}

}  // namespace
}  // namespace tervak

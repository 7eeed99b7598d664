#include <gmock/gmock.h>

#include "console_fixture.h"
#include "tervak/tool/application.h"
#include "tervak/tool/command_handler.h"
#include "tervak/tool/commands.h"

namespace tervak {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

int Count(const AnsiString& text, const AnsiString& part) {
  int n = 0;
  for (size_t i = text.find(part); i != AnsiString::npos; i = text.find(part, i + 1)) ++n;
  return n;
}

class PromptTest : public ConsoleTest {
 protected:
  AnsiString Run(std::deque<AnsiString> lines) {
    Typed = std::move(lines);
    Written.clear();
    TCommandHandler().Start();
    return Written;
  }
};

const AnsiString kNotLoggedOn = "Please logon before execute sql.";

TEST_F(PromptTest, GathersLinesUntilTheTerminator) {
  struct {
    const char* what;
    std::deque<AnsiString> lines;
    int statements;
  } cases[] = {
      {"one line", {"select 1 from dual;"}, 1},
      {"several lines", {"select 1", "from dual", ";"}, 1},
      {"the end of the input drops what is unfinished", {"select 1"}, 0},
      {"a procedure keeps its lines",
       {"create procedure p is", "begin", "loop", "exit when c%notfound;", "/* note", "*/", "help := 1;",
        "end loop; end;", "/"},
       1},
      {"a typed block is not cut at its first ;", {"begin", "  delete from t;", "  commit;", "end;", "/"}, 1},
      {"a whole block on one line", {"begin null; end;", "select 1 from dual;"}, 2},
      {"a named end", {"declare n int; begin n := 1; end main;"}, 1},
      {"an inner end does not end a block", {"begin if a then b; end if;", "end;", "/"}, 1},
      {"nor does a subprogram's", {"declare procedure p is begin null; end;", "begin p; end;", "/"}, 1},
      {"nor does a CASE expression's", {"begin n := case when a then b end;", "end;", "/"}, 1},
      {"a whole procedure on one line", {"create procedure p is begin null; end;"}, 1},
      {"a procedure whose first line ends with ;",
       {"create or replace procedure p is n int;", "begin delete from t; end;", "/"},
       1},
      {"a package on one line", {"create package p is procedure a; end p;", "select 1 from dual;"}, 2},
      {"a table on one line", {"create table t (a int);"}, 1},
      {"a slash behind a unit that was whole", {"begin null; end;", "/", "select 1 from dual;"}, 2},
      {"a table on several lines", {"create table t (", "help int", ");", "select 1 from dual;"}, 2},
      {"and with a slash", {"create", "table t (a int)", "/", "select 1 from dual;"}, 2},
      {"a query with a slash", {"select 1", "from dual", "/", "select 1 from dual;"}, 2},
      {"what CREATE makes stands on the next line",
       {"create or replace", "function f return int is", "n int;", "begin", "n := 4 /", "2;", "end;", "/"},
       1},
      {"comments before a procedure", {"-- it's new;", "/* ; */", "create procedure p is", "n int;", "/"}, 1},
      {"a query that begins with a function",
       {"with function f return int is", "begin return 1;", "end;", "select f from dual", "/"},
       1},
      {"a remark", {"REM it; is", "declare", "n int;", "begin null; end;", "/"}, 1},
      {"options and texts in front of a statement",
       {"set define off", "Prompt New", "set echo on", "spool x", "create table t (n int);", "set role",
        "x;"},
       4},
      {"lines of other clients", {"host don't", "list", "def x = 1", "start f", "select 1 from dual;"}, 5},
      {"statements in a comment",
       {"/*", "rem a", "select 1 from dual;", "/", "*/", "select 1 from dual;"},
       1},
      {"only a comment", {"-- nothing;", "/", "select 1 from dual;"}, 1},
      {"a byte-order mark",
       {"\xEF\xBB\xBFselect 1 from dual;",
        "\xEF\xBB\xBF"
        "exit",
        "select 1 from dual;"},
       1},
      {"exit in any case", {"EXIT", "select 1 from dual;"}, 0},
      {"exit in the middle", {"select 1", "exit;", "select 1 from dual;"}, 0},
      {"words that only begin so",
       {"select a,", "exit_code,", "help, exit from t;", "select", "help, b from t;"},
       2},
  };
  for (auto& c : cases) EXPECT_EQ(Count(Run(c.lines), kNotLoggedOn), c.statements) << c.what;
  EXPECT_THAT(Run({"select 1", "from dual", ";"}), HasSubstr("Tervak>      2       3  "));
}

TEST_F(PromptTest, ChoosesTheCommandByTheFirstWord) {
  auto is = []<class T>(const String& text) {
    return dynamic_cast<T*>(CommandFor(text).Command.get()) != nullptr;
  };
  EXPECT_TRUE(is.operator()<TVResultCmd>(u"SELECT 1 from dual\\G"));
  EXPECT_EQ(CommandFor(u"SELECT 1 from dual\\G").Text, u"SELECT 1 from dual");
  EXPECT_TRUE(is.operator()<TConnectCmd>(u"\r\n-- home\r\nconnect a/b@c"));
  EXPECT_TRUE(is.operator()<TEnhanceCmd>(u"Describe emp"));
  EXPECT_TRUE(is.operator()<TLoadCmd>(u"load table=emp"));
  EXPECT_TRUE(is.operator()<TUnloadCmd>(u"unload table=emp"));
  EXPECT_TRUE(is.operator()<TScriptCmd>(u"@a.sql"));
}

TEST_F(PromptTest, HelpPagesAndConnectSyntax) {
  EXPECT_THAT(Run({"HELP UNLOAD;"}), HasSubstr("    unload schema=hr table=all folder=e:\\temp\\tables "
                                               "delimiter=\",\" quote=\"chr(34)\" header=y;\n"));
  EXPECT_THAT(Run({"help load"}), HasSubstr("    quote: quote char (quote=\"'\" => single quotes"));
  AnsiString general = Run({"help;"});
  EXPECT_THAT(
      general,
      HasSubstr("Connect: \n    Normal mode: connect username/password@host:port:SID(or Service Name) \n"));
  EXPECT_THAT(general,
              HasSubstr("enter your password, this can hide your password.\n\nExecute sql command:\n"));
  EXPECT_THAT(general, Not(HasSubstr("\r")));
  EXPECT_THAT(Run({"connect scott/tiger;"}), HasSubstr("Connect command should be : \n    Normal mode:"));
}

TEST_F(PromptTest, ACommandThatRaisesDoesNotEndTheLoop) {
  struct Failing : TCommand {
    void Execute(const String&) override { throw EDatabaseError(u"ORA-00001"); }
  } failing;
  TLogger logger;
  logger.SetLogFile(u"/nonexistent/folder/log");
  RunCommand(failing, logger, u"");
  EXPECT_EQ(Count(Written, "ORA-00001"), 1);
  EXPECT_EQ(Count(Written, "/nonexistent/folder/log"), 1);
}

TEST_F(PromptTest, OneShotRunMasksThePasswordOnly) {
  Typed = {};
  RunTervak({u"/opt/tiger/tervak", u"userid=tig@er/ti@ger@nohost", u"quit=y"});
  EXPECT_THAT(Written, HasSubstr("/opt/tiger/tervak userid=t*****/******@nohost quit=y\n"));
  EXPECT_THAT(Written, Not(HasSubstr("Release")));
  RunTervak({u"tervak", u"userid=", u"scott/tiger@nohost", u"quit=y"});
  RunTervak({u"tervak", u"userid= scott/tiger@nohost", u"quit=y"});
  EXPECT_THAT(Written, Not(HasSubstr("scott/tiger")));
}

}  // namespace
}  // namespace tervak

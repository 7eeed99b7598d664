// The program itself: at a terminal, and with standard handles that are closed or full.
#include <gmock/gmock.h>
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>

#include "server/server.h"
#include "tervak/runtime/types.h"

namespace tervak {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

class Terminal {
 public:
  explicit Terminal(const AnsiString& command) {
    winsize size = {30, 120, 0, 0};
    FPid = ::forkpty(&FHandle, nullptr, nullptr, &size);
    if (FPid != 0) return;
    ::setenv("TERM", "xterm", 1);
    ::execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    ::_exit(127);
  }
  ~Terminal() {
    ::kill(FPid, SIGKILL);
    ::waitpid(FPid, nullptr, 0);
    ::close(FHandle);
  }

  // Types the text and returns what shows until `end` does, or for 20 seconds.
  AnsiString Type(AnsiView text, AnsiView end) {
    AnsiString shown;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (std::chrono::steady_clock::now() < deadline) {
      if (text.empty() && shown.find(end) != AnsiString::npos) break;
      pollfd poll = {FHandle, static_cast<short>(text.empty() ? POLLIN : POLLIN | POLLOUT), 0};
      ::poll(&poll, 1, 1000);
      if (poll.revents & POLLOUT) {
        const ssize_t put = ::write(FHandle, text.data(), std::min<size_t>(text.size(), 256));
        if (put > 0) text.remove_prefix(static_cast<size_t>(put));
      }
      char buffer[4096];
      if (!(poll.revents & (POLLIN | POLLHUP))) continue;
      const ssize_t got = ::read(FHandle, buffer, sizeof buffer);
      if (got <= 0) break;
      shown.append(buffer, static_cast<size_t>(got));
    }
    return shown;
  }

 private:
  int FHandle = -1;
  pid_t FPid;
};

TEST(Program, LinesTypedAtATerminal) {
  StandInServer server;
  const AnsiString prompt = "\nTervak> ";
  Terminal terminal(AnsiString("exec ") + TERVAK_PROGRAM + " userid=scott/tiger@" + server.Address());
  terminal.Type("", prompt);
  // The second line comes while the first one runs. Its end must not be lost.
  const AnsiString filler(20000, 'x');
  const AnsiString pasted =
      "create table t (s varchar2(99));\ninsert into t select 'é日' || chr(9) from dual where /*" + filler +
      "*/ 1=0;\ninsert into t values ('é日\t');\nselect 'n' || count(*) from t;\n";
  EXPECT_THAT(terminal.Type(pasted, "n1 "), HasSubstr("0 row created."));
  EXPECT_THAT(terminal.Type("select 'm' || count(*) from t where s = 'é日\t';\n", "m1 "), HasSubstr("\nm1 "));

  AnsiString text;
  for (int i = 0; i < 1000; ++i) text += "a\té";
  terminal.Type(") from dual;\x01", ";");  // Ctrl+A: the rest goes in front of it
  EXPECT_THAT(terminal.Type("select 'p' || length('" + text + "'\n", "p3000 "), HasSubstr("\np3000 "));

  terminal.Type("connect scott@" + server.Address() + ";\n", "Password: ");
  EXPECT_THAT(terminal.Type("tiger\n", prompt), Not(HasSubstr("tiger")));
  terminal.Type("select 'first' from dual;\nconnect scott/tiger@" + server.Address() + ";\n",
                "Production\r" + prompt);
  // The last remembered line is the query, not the logon. Edited, it runs again.
  EXPECT_THAT(terminal.Type("\x1b[A\x1b[D where 1=0\n", "selected"), HasSubstr("\n0 rows selected"));
}

TEST(Program, ASignalCancelsTheStatementThatRuns) {
  StandInServer server;
  const AnsiString program = AnsiString("exec ") + TERVAK_PROGRAM + " userid=scott/tiger@" + server.Address();
  const AnsiString cancelled = "The statement was cancelled.";
  const auto within10Seconds = [](auto&& holds) {
    for (int i = 0; i < 1000 && !holds(); ++i) ::usleep(10000);
    return holds();
  };
  const auto runs = [&] {
    const auto isBlock = [](const std::string& sql) { return sql.find("sleep(") != std::string::npos; };
    bool found = false;
    return within10Seconds(
        [&] { return found = found || std::ranges::any_of(server.TakeStatements(), isBlock); });
  };
  const auto employees = [&] {
    return Terminal(program + " quit=y 'sql=select count(*) || chr(42) c from emp'").Type("", "selected");
  };
  const auto block = [](const char* seconds) {
    return AnsiString("begin delete from emp; dbms_session.sleep(") + seconds + "); end;";
  };
  {
    Terminal terminal(program);
    terminal.Type("", "Tervak> ");
    terminal.Type(block("9") + "\n", "sleep");
    ASSERT_TRUE(runs());
    EXPECT_THAT(terminal.Type("\x03", cancelled), HasSubstr(cancelled));
  }
  {
    Terminal terminal(program + " quit=y 'sql=" + block("9") + "'");
    ASSERT_TRUE(runs());
    EXPECT_THAT(terminal.Type("\x03", cancelled), HasSubstr(cancelled));
  }
  EXPECT_THAT(employees(), HasSubstr("14*"));
  {
    Terminal killed(program + " quit=y 'sql=" + block("0.5") + "'");
    ASSERT_TRUE(runs());
  }
  EXPECT_TRUE(
      within10Seconds([&] { return employees().find("\n0*") != AnsiString::npos; }));  // nobody told it
}

TEST(Program, ANewSessionIsAnnouncedBeforeAStatementRunsInIt) {
  StandInServer server;
  Terminal terminal(AnsiString("exec ") + TERVAK_PROGRAM + " userid=scott/tiger@" + server.Address());
  terminal.Type("", "Tervak> ");
  server.DropSessions();
  terminal.Type("select 1 from dual;\n", "ORA-03113");
  EXPECT_THAT(terminal.Type("delete from emp;\n", "next one will be."),
              HasSubstr("The statement was not run"));
  EXPECT_THAT(terminal.Type("delete from emp;\n", "deleted."), HasSubstr("14 row deleted."));
}

TEST(Program, ATerminalShowsControlCharacters) {
  StandInServer server;
  const AnsiString program = AnsiString(TERVAK_PROGRAM) + " userid=scott/tiger@" + server.Address();
  const AnsiString query = "select 'a' || chr(27) || 'b' x from dual;\n";
  Terminal terminal("exec " + program);
  terminal.Type("", "Tervak> ");
  EXPECT_THAT(terminal.Type(query, "selected"), HasSubstr("\na\\x1Bb "));
  server.Execute("create view v (\"n\x1B]\") as select 1 from dual");
  for (const char* form : {"", "/1h", "/g"})
    EXPECT_THAT(terminal.Type(AnsiString("select * from v") + form + ";\n", "\\x1B]"), HasSubstr("n\\x1B]"));
  Terminal piped(program + " | cat -v");  // which shows it as ^[
  piped.Type("", "Tervak> ");
  EXPECT_THAT(piped.Type(query + "exit;\n", "a^[b"), HasSubstr("a^[b"));
}

// Its output is no terminal, so the terminal gathers the lines, and cuts long ones.
TEST(Program, ALineThatIsCutIsDropped) {
  StandInServer server;
  Terminal terminal(AnsiString(TERVAK_PROGRAM) + " userid=scott/tiger@" + server.Address() + " | cat");
  terminal.Type("", "help.");
  const AnsiString filler(5000, 'x');
  terminal.Type("delete from emp where ename = '" + filler + "';\n", "is dropped.");
  terminal.Type("begin\n/*" + filler + "*/\ndelete from emp;\nend;\n/\n", "is dropped.");
  EXPECT_THAT(terminal.Type("select 'n' || count(*) from emp;\nexit;\n", "n14"), HasSubstr("n14"));
}

TEST(Program, StandardHandlesThatAreClosedOrFull) {
  StandInServer server;
  const AnsiString program =
      AnsiString("timeout 20 ") + TERVAK_PROGRAM + " userid=scott/tiger@" + server.Address();
  struct {
    AnsiString arguments, says;
    int code;
  } cases[] = {
      {" 'sql=select 7 from dual' quit=y <&-", "1 rows selected\n", 0},
      {" 'sql=select &x from dual' quit=y <&-", "can't get handle of STDIN\n", 1},
      {" <&-", "can't get handle of STDIN\n", 1},
      {" 'sql=select 1 from dual' quit=y 2>&1 >/dev/full", "No space left on device\n", 1},
      {" 'sql=select 1 from dual' quit=y 2>&1 >&-", "Standard output is closed.\n", 1},
  };
  for (auto& c : cases) {
    FILE* const run = ::popen((program + c.arguments).c_str(), "r");
    AnsiString said;
    for (int next; (next = std::fgetc(run)) != EOF;) said += static_cast<char>(next);
    EXPECT_EQ(WEXITSTATUS(::pclose(run)), c.code) << c.arguments;
    EXPECT_THAT(said, EndsWith(c.says)) << c.arguments;
  }
}

}  // namespace
}  // namespace tervak

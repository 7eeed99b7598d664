// What work costs as its data grows: time and peak memory of N and of 10 N. A factor well above 10 is a cost that is
// not linear. Each measurement is a process of its own, the server too.
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fstream>

#include "server/server.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"
#include "tervak/universal/ora_dump.h"

namespace tervak {
namespace {

String Digits(int value) { return FromUtf8(std::to_string(value)); }

struct TWork {
  explicit TWork(const std::string& server) {
    Connection.SetProviderName(u"Oracle");
    Connection.SpecificOptions.Add(u"Direct=True");
    Connection.SetUsername(u"scott");
    Connection.SetPassword(u"tiger");
    Connection.SetServer(FromUtf8(server));
    Connection.Connect();
    Query.SetConnection(&Connection);
    Statement.SetConnection(&Connection);
  }
  void OpenNumbers(int count) {
    Query.SetSQL(u"select id, name from numbers where id <= " + Digits(count));
    Query.SetCachedUpdates(true);
    Query.SetFetchAll(true);
    Query.Open();
  }

  Made<TUniConnection> Connection;
  Made<TUniQuery> Query;
  Made<TUniSQL> Statement;
};

void FetchWideTexts(TWork& work, int rows) {  // short values in columns that could hold much
  String columns;
  for (int i = 1; i <= 20; ++i) columns += u", cast('short' as varchar2(4000)) c" + Digits(i);
  work.Query.SetSQL(u"select level" + columns + u" from dual connect by level <= " + Digits(rows));
  work.Query.SetFetchAll(true);
  work.Query.Open();
}

void InsertTexts(TWork& work, int rows) {
  work.Statement.SetSQL(u"insert into texts values (:a, :b, :c, :d, :e)");
  for (int i = 0; i < 5; ++i)
    work.Statement.Params()[i].SetValue(Variant::Array(static_cast<size_t>(rows), Variant(u"a short text")));
  work.Connection.StartTransaction();
  work.Statement.ExecuteIters(rows, 0);
  work.Connection.Rollback();
}

void DeleteFromFront(TWork& work, int rows) {
  work.OpenNumbers(rows);
  while (!work.Query.IsEmpty()) work.Query.Delete();
}

void DeleteFromBack(TWork& work, int rows) {
  work.OpenNumbers(rows);
  for (work.Query.Last(); !work.Query.IsEmpty();) work.Query.Delete();
}

void DeleteInTheMiddle(TWork& work, int rows) {
  work.OpenNumbers(rows);
  work.Query.SetRecNo(rows / 3);
  for (int i = 0; i < rows / 2; ++i) work.Query.Delete();
}

void InsertSorted(TWork& work, int rows) {
  work.OpenNumbers(rows);
  work.Query.SetIndexFieldNames(u"ID");
  TField& id = work.Query.FieldByName(u"ID");
  for (int i = 0; i < rows; ++i) {
    work.Query.Append();
    id.SetValue(static_cast<int>(int64_t{i} * 7919 % rows));
    work.Query.Post();
  }
}

void FindParameters(TWork& work, int count) {
  String list;
  for (int i = 0; i < count; ++i) list += (i ? u", :p" : u":p") + Digits(i);
  work.Statement.SetSQL(u"begin many(" + list + u"); end;");
  for (int i = 0; i < count; ++i) work.Statement.ParamByName(u"p" + Digits(i)).SetAsInteger(i);
}

void AddLines(TWork& work, int lines) {
  work.Statement.SQL().Add(u"select 1");
  for (int i = 0; i < lines; ++i)
    work.Statement.SQL().Add(u", " + Digits(i) + u" -- a line of a generated text");
}

void SendLargeValue(TWork& work, int kilobytes) {
  work.Statement.SetSQL(u"begin :length := dbms_lob.getlength(:value); end;");
  work.Statement.ParamByName(u"length").SetDataType(ftInteger);
  work.Statement.ParamByName(u"value").SetAsBlob(Bytes(static_cast<size_t>(kilobytes) << 10, 7));
  work.Statement.Execute();
}

void PasteAtPrompt(TWork&, int kilobytes) {  // tabs, and text behind the cursor
  int terminal;
  const pid_t program = forkpty(&terminal, nullptr, nullptr, nullptr);
  if (program == 0) {
    setenv("TERM", "xterm", 1);
    execl(TERVAK_PROGRAM, TERVAK_PROGRAM, nullptr);
    _exit(1);
  }
  std::string line = "from dual;\x01select '", shown;  // Ctrl+A: to the start of the line
  while (line.size() < static_cast<size_t>(kilobytes) << 10) line += "\tpasted";
  line += "' \n";
  const std::string_view answer = "Please logon";
  char buffer[4096];
  for (size_t sent = 0; shown.find(answer) == shown.npos;) {
    pollfd ready = {terminal, static_cast<short>(sent < line.size() ? POLLIN | POLLOUT : POLLIN), 0};
    if (poll(&ready, 1, 100000) <= 0) break;
    if (ready.revents & POLLOUT) {
      const ssize_t put = write(terminal, line.data() + sent, std::min<size_t>(line.size() - sent, 1000));
      if (put > 0) sent += static_cast<size_t>(put);
    }
    if (!(ready.revents & (POLLIN | POLLHUP))) continue;
    const ssize_t got = read(terminal, buffer, sizeof buffer);
    if (got <= 0) break;
    shown.erase(0, shown.size() - std::min(shown.size(), answer.size()))
        .append(buffer, static_cast<size_t>(got));
  }
  kill(program, SIGKILL);
  waitpid(program, nullptr, 0);
  close(terminal);
}

void DumpLargeValue(TWork& work, int kilobytes) {
  work.Connection.ExecuteSQL(
      u"declare v blob; begin delete from documents; "
      u"insert into documents values (1, empty_blob()) returning b into v; for i in 1 .. " +
      Digits(kilobytes) +
      u" loop dbms_lob.writeappend(v, 1024, hextoraw(rpad('41', 2048, '41'))); end loop; end;");
  const std::string file = "/tmp/tervak_growth_" + std::to_string(getpid());
  const Finally remove([&] { unlink(file.c_str()); });
  Made<TOraDump> dump;
  dump.SetConnection(&work.Connection);
  dump.TableNames.Add(u"DOCUMENTS");
  dump.BackupToFile(FromUtf8(file));
  dump.RestoreFromFile(FromUtf8(file));
}

const struct TCase {
  const char* Name;
  int Count;
  void (*Run)(TWork&, int count);
} Cases[] = {
    {"rows of wide text columns", 1000, FetchWideTexts},
    {"texts in arrays of parameters", 5000, InsertTexts},
    {"cached deletes, from the front", 20000, DeleteFromFront},
    {"cached deletes, from the back", 20000, DeleteFromBack},
    {"cached deletes, in the middle", 20000, DeleteInTheMiddle},
    {"inserts into sorted records", 10000, InsertSorted},
    {"parameters found by name", 1000, FindParameters},
    {"lines added to a statement", 1000, AddLines},
    {"kilobytes of one value sent", 4000, SendLargeValue},
    {"kilobytes of one value dumped", 4000, DumpLargeValue},
    {"kilobytes pasted at the prompt", 10, PasteAtPrompt},
};

struct TCost {
  double Seconds = 0, Megabytes = 0;
};

double PeakMemory() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with("VmHWM:")) return std::atof(line.c_str() + 6) / 1024;
  return 0;
}

TCost Measure(const TCase& work, const std::string& server, int count) {
  int ends[2];
  if (pipe(ends)) return {};
  const pid_t child = fork();
  if (child == 0) {
    try {
      TWork all(server);
      const double before = PeakMemory();
      const auto start = std::chrono::steady_clock::now();
      work.Run(all, count);
      const TCost cost{std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
                       PeakMemory() - before};
      if (write(ends[1], &cost, sizeof cost) != sizeof cost) _exit(1);
    } catch (const std::exception& error) {
      std::fprintf(stderr, "%s: %s\n", work.Name, error.what());
    }
    _exit(0);
  }
  close(ends[1]);
  TCost cost;
  if (read(ends[0], &cost, sizeof cost) != sizeof cost) cost = {};
  close(ends[0]);
  waitpid(child, nullptr, 0);
  return cost;
}

}  // namespace

// One argument: only the cases whose names hold it.
int Run(const char* wanted) {
  int ends[2], stop[2];
  if (pipe(ends) || pipe(stop)) return 1;
  if (fork() == 0) {
    close(stop[1]);
    StandInServer server;
    server.Execute(
        "create table texts (a varchar2(30), b varchar2(30), c varchar2(30), d varchar2(30), e "
        "varchar2(30))");
    server.Execute("create table numbers (id number(9) primary key, name varchar2(10))");
    server.Execute("insert into numbers select level, 'x' from dual connect by level <= 200000");
    server.Execute("create table documents (id number(9) primary key, b blob)");
    const std::string address = server.Address();
    if (write(ends[1], address.data(), address.size()) < 0) _exit(1);
    char end;
    _exit(read(stop[0], &end, 1) < 0);  // until the measuring process has ended
  }
  char address[100] = {};
  if (read(ends[0], address, sizeof address - 1) <= 0) return 1;
  std::printf("%-32s %9s %9s %9s %7s %9s %9s\n", "", "N", "s", "s at 10N", "factor", "MB", "MB at 10N");
  for (const TCase& work : Cases) {
    if (!std::strstr(work.Name, wanted)) continue;
    const TCost small = Measure(work, address, work.Count), large = Measure(work, address, 10 * work.Count);
    std::printf("%-32s %9d %9.3f %9.3f %7.1f %9.1f %9.1f\n", work.Name, work.Count, small.Seconds,
                large.Seconds, large.Seconds / small.Seconds, small.Megabytes, large.Megabytes);
    std::fflush(stdout);
  }
  return 0;
}

}  // namespace tervak

int main(int argc, char** argv) { return tervak::Run(argc > 1 ? argv[1] : ""); }

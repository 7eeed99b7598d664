#include "tool/command_handler.h"

#include "runtime/console.h"
#include "tool/commands.h"
#include "tool/help.h"

namespace tervak {
namespace {

constexpr StringView kPrompt = u"Tervak> ";

void Prompt(StringView text) {
  TConsole::Get().Write(text);
  TConsole::Get().Flush();
}

bool IsWordChar(char16_t c) {
  return (c >= u'a' && c <= u'z') || (c >= u'0' && c <= u'9') || c == u'_' || c == u'$' || c == u'#' ||
         c > 0x7F;
}

// The text begins with the word, and the word ends there.
bool BeginsWithWord(StringView lower, StringView word) {
  return lower.starts_with(word) && (lower.size() == word.size() || !IsWordChar(lower[word.size()]));
}

bool IsBlock(StringView lower) {
  return BeginsWithWord(lower, u"begin") || BeginsWithWord(lower, u"declare");
}

// A block that is whole on one line: it closes with END; or END name;, and that END is its own, not one of a
// loop, a condition or a subprogram declared in it.
bool IsWholeBlock(StringView lower) {
  if (!IsBlock(lower) || !lower.ends_with(u';')) return false;
  int open = 0, subprograms = 0, blocks = 0;
  bool ended = false;  // the text stands behind a closing END and perhaps its name
  for (size_t i = 0; i < lower.size();) {
    if (lower[i] == u'\'') {
      i = std::min(lower.find(u'\'', i + 1), lower.size() - 1) + 1;
      continue;
    }
    size_t start = i;
    while (i < lower.size() && IsWordChar(lower[i])) ++i;
    if (i == start) {
      ++i;
      continue;
    }
    StringView word = lower.substr(start, i - start);
    if (word == u"procedure" || word == u"function") ++subprograms;
    if (word == u"begin") ++open, ++blocks;
    if (word == u"end") {
      String next = TrimLeft(lower.substr(i));
      if (BeginsWithWord(next, u"if") || BeginsWithWord(next, u"loop") || BeginsWithWord(next, u"case")) {
        i = lower.size() - next.size() + next.find_first_of(u" ;");
        ended = false;
        continue;
      }
      --open;
      String rest = next;
      while (!rest.empty() && IsWordChar(rest[0])) rest.erase(0, 1);
      ended = Trim(rest) == u";";
    }
  }
  return ended && open <= 0 && blocks > subprograms;
}

using Make = std::unique_ptr<TCommand> (*)();
template <class T>
std::unique_ptr<TCommand> MakeCommand() {
  return std::make_unique<T>();
}

struct Row {
  StringView Word;
  Make Command;
};
constexpr Row kCommands[] = {{u"connect", MakeCommand<TConnectCmd>},
                             {u"disconnect", MakeCommand<TDisconnectCmd>},
                             {u"@", MakeCommand<TScriptCmd>},
                             {u"desc", MakeCommand<TEnhanceCmd>},
                             {u"load", MakeCommand<TLoadCmd>},
                             {u"unload", MakeCommand<TUnloadCmd>},
                             {u"exportlob", MakeCommand<TLobExportCmd>},
                             {u"importlob", MakeCommand<TLobImportCmd>}};

}  // namespace

TDispatched CommandFor(const String& statement) {
  const String lower = AnsiLowerCase(statement);
  if (StartsWith(lower, u"select") && (EndsWith(lower, u"/g") || EndsWith(lower, u"\\g")))
    return {std::make_unique<TVResultCmd>(), statement.substr(0, statement.size() - 2)};
  for (const Row& row : kCommands)
    if (StartsWith(lower, row.Word)) return {row.Command(), statement};
  return {std::make_unique<TSqlCmd>(), statement};
}

void TCommandHandler::Start() {
  TConsole& console = TConsole::Get();
  console.WriteLine();
  console.WriteLine(u"Type 'help;' for help.");
  Prompt(kPrompt);
  while (std::optional<String> line = console.ReadLine()) {
    const String lower = AnsiLowerCase(Trim(*line));
    const bool gathering = UsesSlashTerminator();  // "exit when ..." is a line of the procedure then
    if (!gathering && StartsWith(lower, u"exit")) break;
    if (!gathering && StartsWith(lower, u"help")) {
      PrintHelp(lower);
      Prompt(kPrompt);
    } else {
      HandleLine(Trim(*line));
    }
  }
}

bool TCommandHandler::UsesSlashTerminator() const {
  const String lower = AnsiLowerCase(Trim(FStatement));
  return StartsWith(lower, u"create") || StartsWith(lower, u"replace") || IsBlock(lower);
}

void TCommandHandler::HandleLine(const String& line) {
  const String lower = AnsiLowerCase(line);
  const bool first = Trim(FStatement).empty();
  bool ends;
  size_t dropped = 1;
  if (UsesSlashTerminator()) {
    ends = EndsWith(line, u"/") && !EndsWith(line, u"*/");
  } else if (first && IsBlock(lower)) {
    ends = IsWholeBlock(lower);
    dropped = 0;  // a block keeps its last ";"
  } else {
    ends = EndsWith(line, u";");
  }
  if (ends) {
    FStatement += line.substr(0, line.size() - dropped);
    Dispatch();
    FStatement.clear();
    FLineNo = 1;
    Prompt(kPrompt);
  } else {
    FStatement += line + u"\r\n";
    Prompt(Format(u"%6d  ", ++FLineNo));
  }
}

void TCommandHandler::Dispatch() {
  TLogger logger;  // statements typed at the prompt never reach a log file
  TDispatched next = CommandFor(FStatement);
  RunCommand(*next.Command, logger, next.Text);
}

}  // namespace tervak

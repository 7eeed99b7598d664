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

// What a line that begins a unit of PL/SQL tells of it.
enum class TUnit { None, Block, Subprogram, Package };

TUnit UnitOf(StringView lower) {
  if (IsBlock(lower)) return TUnit::Block;
  if (!BeginsWithWord(lower, u"create")) return TUnit::None;
  const std::vector<String> words = SplitTokens(lower);
  for (size_t i = 1; i < words.size(); ++i) {
    const String& word = words[i];
    if (word == u"or" || word == u"replace" || word == u"editionable" || word == u"noneditionable") continue;
    if (word == u"trigger") return TUnit::Block;
    if (word == u"procedure" || word == u"function") return TUnit::Subprogram;
    const bool body = word == u"type" && i + 1 < words.size() && words[i + 1] == u"body";
    return word == u"package" || body ? TUnit::Package : TUnit::None;
  }
  return TUnit::None;
}

// Whether a unit is whole on one line: it closes with END; or END name;, and that END is its own, not one of
// a loop, a condition or a subprogram declared in it.
bool IsWholeUnit(TUnit unit, StringView lower) {
  if (!lower.ends_with(u';')) return false;
  int open = unit == TUnit::Package, bodies = 0, subprograms = 0;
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
    if (word == u"begin") ++open, ++bodies;
    if (word == u"case") ++open;
    if (word == u"end") {
      String next = TrimLeft(lower.substr(i));
      const bool ofCase = BeginsWithWord(next, u"case");
      if (ofCase || BeginsWithWord(next, u"if") || BeginsWithWord(next, u"loop")) {
        i = lower.size() - next.size() + next.find_first_of(u" ;");
        open -= ofCase;
        ended = false;
        continue;
      }
      --open;
      while (!next.empty() && IsWordChar(next[0])) next.erase(0, 1);
      ended = Trim(next) == u";";
    }
  }
  const bool hasOwnBody = unit == TUnit::Package || bodies > subprograms - (unit == TUnit::Subprogram);
  return ended && open == 0 && hasOwnBody;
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
  const TUnit unit = Trim(FStatement).empty() ? UnitOf(lower) : TUnit::None;
  bool ends;
  size_t dropped = 1;
  if (UsesSlashTerminator()) {
    ends = EndsWith(line, u"/") && !EndsWith(line, u"*/");
  } else if (unit != TUnit::None) {
    ends = IsWholeUnit(unit, lower);
    dropped = 0;  // it keeps its last ";"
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

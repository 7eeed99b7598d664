#include "tervak/tool/command_handler.h"

#include "tervak/tool/commands.h"
#include "tervak/tool/console.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/help.h"
#include "tervak/tool/logon_text.h"

namespace tervak {
namespace {

constexpr StringView kPrompt = u"Tervak> ";

// A word that the loop itself answers: alone, or with one further word. A line that goes on otherwise belongs to
// the statement that is being typed.
bool Asks(StringView lower, StringView word, bool gathering) {
  if (!BeginsWithWord(lower, word)) return false;
  if (!gathering) return true;
  const String rest = Trim(lower.substr(word.size()));
  return rest.find_first_not_of(u"abcdefghijklmnopqrstuvwxyz") >= rest.find(u';');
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
constexpr Row kCommands[] = {{u"conn", MakeCommand<TConnectCmd>},
                             {u"disc", MakeCommand<TDisconnectCmd>},
                             {u"@", MakeCommand<TScriptCmd>},
                             {u"desc", MakeCommand<TEnhanceCmd>},
                             {u"load", MakeCommand<TLoadCmd>},
                             {u"unload", MakeCommand<TUnloadCmd>},
                             {u"exportlob", MakeCommand<TLobExportCmd>},
                             {u"importlob", MakeCommand<TLobImportCmd>}};

}  // namespace

TDispatched CommandFor(const String& statement) {
  const String code(CodeOf(statement)), lower = AnsiLowerCase(code);
  if (lower.starts_with(u"select") && (lower.ends_with(u"/g") || lower.ends_with(u"\\g")))
    return {std::make_unique<TVResultCmd>(), statement.substr(0, statement.size() - 2)};
  for (const Row& row : kCommands)
    if (lower.starts_with(row.Word)) return {row.Command(), code};
  return {std::make_unique<TSqlCmd>(), statement};
}

void TCommandHandler::Start() {
  TConsole& console = TConsole::Get();
  console.WriteLine();
  console.WriteLine(u"Type 'help;' for help.");
  if (!console.InputIsOpen()) {
    console.WriteLine(u"can't get handle of STDIN");
    throw TExitProgram{1};
  }
  String prompt(kPrompt);
  while (std::optional<String> line = ReadLine(prompt)) {
    const bool gathering = !FStatement.Text().empty();
    if (!gathering && line->starts_with(u'\uFEFF'))
      line->erase(0, 1);                                // each file piped in may have its mark
    const String word(FStatement.Code().substr(0, 4));  // tells whether it is a CONNECT
    if (!Trim(*line).empty() && !HoldsLogon(word + u' ' + *line)) console.Remember(*line);
    const String lower = AnsiLowerCase(Trim(*line));
    if (!FStatement.IsDefinition() && Asks(lower, u"exit", gathering)) break;
    if (!FStatement.IsDefinition() && Asks(lower, u"help", gathering)) {
      PrintHelp(lower);
      prompt = kPrompt;
    } else {
      HandleLine(*line);
      prompt = FLineNo == 1 ? String(kPrompt) : Format(u"%6d  ", FLineNo);
    }
  }
}

std::optional<String> TCommandHandler::ReadLine(const String& prompt) {
  for (;;) try {
      return TConsole::Get().ReadLine(prompt);
    } catch (const ECutLine& cut) {
      TConsole::Get().WriteLine(cut.Message() + u" The statement is dropped.");
      // The next lines may be those of a block, which must not run on their own.
      FIsCut = FStatement.Add(cut.Line) == TStatementText::TState::Open && FStatement.IsDefinition();
      if (!FIsCut) FStatement.Clear(), FLineNo = 1;
    }
}

void TCommandHandler::HandleLine(const String& line) {
  const TStatementText::TState state = FStatement.Add(line);
  if (state == TStatementText::TState::Open) {
    ++FLineNo;
    return;
  }
  if (!std::exchange(FIsCut, false) && state == TStatementText::TState::Whole) Dispatch();
  FStatement.Clear();
  FLineNo = 1;
}

// Whether the session is the one that the user's statements were written for.
static bool KeepsSession() {
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.HasLostSession()) return true;
  TConsole& console = TConsole::Get();
  if (!console.InputIsTerminal()) {
    console.WriteLine(u"The session was lost. Statements are not run until the next CONNECT.");
    return false;
  }
  data.TakeNewSession();
  console.WriteLine(
      u"The session was lost, and the new one lacks its settings, such as the current schema. "
      u"The statement was not run; the next one will be.");
  return false;
}

void TCommandHandler::Dispatch() {
  TLogger logger;  // statements typed at the prompt never reach a log file
  TDispatched next = CommandFor(FStatement.Text());
  if (next.Command->NeedsSession() && !KeepsSession()) return;
  RunCommand(*next.Command, logger, next.Text);
}

}  // namespace tervak

#include "tool/param_handler.h"

#include "runtime/streams.h"
#include "tool/commands.h"
#include "tool/console.h"
#include "tool/data_operator.h"
#include "tool/logon_text.h"

namespace tervak {

TParamHandler::TParamHandler(std::vector<String> arguments) : FArguments(std::move(arguments)) {
  for (size_t i = 1; i < FArguments.size(); ++i) FParams.Add(FArguments[i]);
}

// The password is masked where it stands, in the argument userid, and nowhere else.
String TParamHandler::MaskedCommandLine() const {
  std::vector<String> shown = FArguments;
  for (size_t i = 1; i < shown.size(); ++i)
    if (SameText(SubstrBefore(shown[i], u"="), u"userid"))
      shown[i] = SubstrBefore(shown[i], u"=") + u"=" + MaskLogon(SubstrAfter(shown[i], u"="));
  return JoinTokens(shown);
}

void TParamHandler::Execute() {
  if (FArguments.size() < 2) return;
  TLogger logger;
  logger.SetEcho(!SameText(Value(u"prompt"), u"N"));
  if (String file = Value(u"log"); !file.empty()) {
    String folder = ExtractFilePath(file);
    if (!DirectoryExists(folder.empty() ? GetCurrentDir() : folder)) {
      TConsole::Get().WriteLine();
      TConsole::Get().WriteLine(u"Error: log file diretctory (\"" + folder + u"\") not exists.");
      return;
    }
    logger.SetLogFile(file);
  }
  auto log = [&](const String& message) {  // a log file that cannot be written must not end the run
    try {
      logger.Log(message);
    } catch (const Exception& e) {
      TConsole::Get().WriteLine(e.Message());
    }
  };
  log(MaskedCommandLine());
  if (Value(u"userid").empty()) {
    log(u"No userid, can not login Oracle.");
    return;
  }
  String connect = u"connect " + FParams.Value(u"userid");
  if (!Value(u"mode").empty()) connect += u" as " + FParams.Value(u"mode");
  TConnectCmd command;
  RunCommand(command, logger, connect);
  RunTask(logger);
  FQuit = LowerCase(Value(u"quit")).starts_with(u"y");
}

void TParamHandler::RunTask(TLogger& logger) {
  auto run = [&](TCommand&& command, const String& text) { RunCommand(command, logger, text); };
  const String commandLine = JoinTokens(FArguments);
  if (String sql = Value(u"sql"); !sql.empty())
    return run(TSqlCmd(), TDataOperator::GetInstance().WholeStatement(DequoteArgument(sql)));
  if (String script = Value(u"script"); !script.empty())
    return run(TScriptCmd(), u"@" + DequoteArgument(script));
  if (!Value(u"desc").empty()) return run(TEnhanceCmd(), commandLine);
  const String task = LowerCase(Value(u"task"));
  if (task == u"load") return run(TLoadCmd(), commandLine);
  if (task == u"unload") return run(TUnloadCmd(), commandLine);
  if (task == u"exportlob") return run(TLobExportCmd(), commandLine);
  if (task == u"importlob") return run(TLobImportCmd(), commandLine);
}

}  // namespace tervak

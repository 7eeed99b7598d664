#include "tervak/tool/param_handler.h"

#include "tervak/runtime/streams.h"
#include "tervak/tool/commands.h"
#include "tervak/tool/console.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/logon_text.h"

namespace tervak {

TParamHandler::TParamHandler(std::vector<String> arguments) : FArguments(std::move(arguments)) {
  for (size_t i = 1; i < FArguments.size(); ++i) FParams.Add(FArguments[i]);
}

// The password is masked where it stands: in the argument userid, or in one without a name that a blank behind
// "userid=" has torn off.
String TParamHandler::MaskedCommandLine() const {
  std::vector<String> shown = FArguments;
  for (size_t i = 1; i < shown.size(); ++i) {
    const size_t equal = shown[i].find(u'=');
    const String name = Trim(SubstrBefore(shown[i], u"="));
    const size_t value = equal == String::npos ? 0 : shown[i].find_first_not_of(u' ', equal + 1);
    if (value != String::npos && (name.empty() || SameText(name, u"userid")))
      shown[i].replace(value, String::npos, MaskLogon(shown[i].substr(value)));
    else if (SameText(name, u"sql"))
      shown[i] = MaskPasswords(shown[i]);
  }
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
  RunWanted(logger);
  FQuit = LowerCase(Value(u"quit")).starts_with(u"y");
}

void TParamHandler::RunWanted(TLogger& logger) {
  auto run = [&](TCommand&& command, const String& text) { RunCommand(command, logger, text); };
  auto runTask = [&](TTask&& task) { RunTask(task, logger, FArguments); };
  if (String sql = Value(u"sql"); !sql.empty())
    return run(TSqlCmd(), TDataOperator::GetInstance().WholeStatement(DequoteArgument(sql)));
  if (String script = Value(u"script"); !script.empty())
    return run(TScriptCmd(), u"@" + DequoteArgument(script));
  if (!Value(u"desc").empty()) return runTask(TEnhanceCmd());
  const String task = LowerCase(Value(u"task"));
  if (task == u"load") return runTask(TLoadCmd());
  if (task == u"unload") return runTask(TUnloadCmd());
  if (task == u"exportlob") return runTask(TLobExportCmd());
  if (task == u"importlob") return runTask(TLobImportCmd());
}

}  // namespace tervak

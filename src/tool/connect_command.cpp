#include "tervak/tool/commands.h"
#include "tervak/tool/console.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/help.h"

namespace tervak {
namespace {

constexpr StringView kModes[][2] = {{u"SYSDBA", u"cmSysDBA"}, {u"SYSOPER", u"cmSysOper"},
                                    {u"SYSASM", u"cmSysASM"}, {u"SYSBACKUP", u"cmSysBackup"},
                                    {u"SYSDG", u"cmSysDG"},   {u"SYSKM", u"cmSysKM"}};

String ModeOption(const std::vector<String>& args) {
  if (args.size() > 3 && SameText(args[2], u"AS"))
    for (auto& [word, option] : kModes)
      if (SameText(args[3], word)) return String(option);
  return u"cmNormal";
}

}  // namespace

String TConnectCmd::ReadPassword() {
  TConsole& console = TConsole::Get();
  if (!console.InputIsOpen()) {
    Log(u"can't get handle of STDIN");
    throw TExitProgram{1};
  }
  if (!console.InputIsTerminal()) {
    Log(u"can't get current Console Mode");
    throw TExitProgram{1};
  }
  std::optional<String> password = console.ReadHiddenLine(u"Password: ");
  console.WriteLine();
  return password.value_or(String());
}

void TConnectCmd::Execute(const String& text) {
  const std::vector<String> args = SplitDelimitedText(text, u' ', u'"');
  auto showSyntax = [&] {
    Log(u"Connect command should be : ");
    Log(GetConnectHelp());
  };
  if (args.size() < 2 || !ContainsText(args[1], u"@")) return showSyntax();
  String logon = args[1];
  if (!ContainsText(logon, u"/")) {
    const size_t at = logon.find(u'@');
    logon = logon.substr(0, at) + u"/" + ReadPassword() + logon.substr(at);
  }
  TDataOperator& data = TDataOperator::GetInstance();
  const auto tell = [&](const String& error) {  // on the console even when the run is silent
    TConsole::Get().WriteMessage(error);
    GetLogger()->AppendToFile(error);
  };
  String version, refusal;
  try {
    data.Connection.SpecificOptions.SetValue(u"ConnectMode", ModeOption(args));
    refusal = data.Connect(logon);
    if (refusal.empty()) version = data.Connection.GetServerVersionFull();
  } catch (const Exception& e) {
    tell(e.Message());
    return showSyntax();
  }
  if (!refusal.empty()) return tell(refusal);
  Log(u"Database connected.  Oracle version: " + version);
}

void TDisconnectCmd::Execute(const String&) {
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Disconnected.");
  const String server = data.Connection.Server();
  data.Disconnect();
  Log(u"Disconnected from " + server);
}

}  // namespace tervak

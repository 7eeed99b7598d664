// The commands as they answer while nobody is logged on.
#include "tool/commands.h"
#include "tool/help.h"

namespace tervak {

void TConnectCmd::Execute(const String& text) {
  std::vector<String> args = SplitDelimitedText(text, u' ', u'"');
  if (args.size() < 2 || !ContainsText(args[1], u"@")) {
    Log(u"Connect command should be : ");
    Log(GetConnectHelp());
    return;
  }
  throw Exception(u"This build has no network client yet.");
}
void TDisconnectCmd::Execute(const String&) { Log(u"Disconnected."); }
void TSqlCmd::Execute(const String&) { Log(u"Please logon before execute sql."); }
void TVResultCmd::Execute(const String&) { Log(u"Please logon before execute sql."); }
void TScriptCmd::Execute(const String&) { Log(u"Please logon before run script."); }
void TEnhanceCmd::Execute(const String&) { Log(u"please logon before execute command."); }
void TLoadCmd::Execute(const String&) { Log(u"Please logon before load data."); }
void TUnloadCmd::Execute(const String&) { Log(u"Please logon before unload data."); }
void TLobExportCmd::Execute(const String&) { Log(u"Please logon before export lob data."); }
void TLobImportCmd::Execute(const String&) { Log(u"Please logon before import lob data."); }

}  // namespace tervak

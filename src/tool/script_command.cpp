#include "tervak/common/text_file.h"
#include "tervak/tool/commands.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/logon_text.h"

namespace tervak {
void TScriptCmd::Execute(const String& text) {
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before run script.");
  const String name = Trim(DequoteArgument(StringView(text).substr(1)));
  if (!FileExists(name)) return Log(u"File \"" + name + u"\" not exists");
  const TTextFile file(name);
  data.Script.Open(file.Input());
  for (TScriptStatement statement; data.Script.ReadNext(statement);) {
    statement.SQL = WithLineFeeds(statement.SQL);
    const bool isQuery = StartsWithText(statement.SQL, u"select");
    if (!isQuery) Log(MaskSecrets(statement.SQL));
    try {
      if (isQuery) {
        data.Script.CheckSession();
        TSqlCmd command;
        RunCommand(command, *GetLogger(), statement.SQL);
        continue;
      }
      data.Script.Run(statement);
      Log(u"Script executed");
    } catch (const Exception& e) {
      Log(e.Message());
    }
    Log({});
  }
}

}  // namespace tervak

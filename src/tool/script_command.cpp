#include "runtime/streams.h"
#include "tool/commands.h"
#include "tool/data_operator.h"
#include "tool/logon_text.h"

namespace tervak {
void TScriptCmd::Execute(const String& text) {
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before run script.");
  const String file = Trim(DequoteArgument(StringView(text).substr(1)));
  if (!FileExists(file)) return Log(u"File \"" + file + u"\" not exists");
  data.Script.SetSQL(ReadFileText(file));
  const int count = static_cast<int>(data.Script.GetStatements().Count());
  for (int i = 0; i < count; ++i) {
    TDAStatement& statement = data.Script.GetStatements().GetItem(i);
    const String sql = statement.GetSQL();
    if (AnsiLowerCase(sql).starts_with(u"select")) {
      TSqlCmd command;
      RunCommand(command, *GetLogger(), sql);
      continue;
    }
    Log(MaskConnects(sql));
    try {
      statement.Execute();
      Log(u"Script executed");
    } catch (const Exception& e) {
      Log(e.Message());
    }
    Log({});
  }
}

}  // namespace tervak

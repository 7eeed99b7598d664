#include "runtime/streams.h"
#include "tool/commands.h"
#include "tool/data_operator.h"

namespace tervak {
namespace {

// A CONNECT line of a script carries a password.
String MaskConnect(const String& statement) {
  const String lower = AnsiLowerCase(statement);
  if (!StartsWith(lower, u"conn")) return statement;
  const size_t at = statement.find_first_of(u" \t\r\n");
  if (at == String::npos) return statement;
  const size_t start = statement.find_first_not_of(u" \t\r\n", at);
  return start == String::npos ? statement : statement.substr(0, start) + MaskLogon(statement.substr(start));
}

}  // namespace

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
    if (StartsWith(AnsiLowerCase(sql), u"select")) {
      TSqlCmd command;
      RunCommand(command, *GetLogger(), sql);
      continue;
    }
    Log(MaskConnect(sql));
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

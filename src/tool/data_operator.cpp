#include "tervak/tool/data_operator.h"

#include <optional>

#include "tervak/tool/logon_text.h"
#include "tervak/tool/result_columns.h"
#include "tervak/tool/statement_text.h"
#include "tervak/universal/ora_dictionary.h"
#include "tervak/universal/ora_script_processor.h"

namespace tervak {
namespace {

std::unique_ptr<TDataOperator> instance;

}  // namespace

TDataOperator& TDataOperator::GetInstance() {
  if (!instance) instance.reset(new TDataOperator());
  return *instance;
}

void TDataOperator::Close() { instance.reset(); }

TDataOperator::TDataOperator() : FInterrupt([this] { return Query.Statement().BreakExec(); }) {
  Connection.SetProviderName(u"Oracle");
  Connection.SpecificOptions.SetValue(u"Direct", u"True");
  Connection.LoginPrompt = false;
  Query.SetConnection(&Connection);
  Query.SetUniDirectional(true);
  Query.SpecificOptions.SetValue(u"RawAsString", u"True");
  Query.SpecificOptions.SetValue(u"DeferredLobRead", u"True");  // most statements only tell that there is one
  Script.SetConnection(&Connection);
  Script.SetDataSet(&Query);
  Connection.BeforeConnect = [this](auto&) { TakeNewSession(); };  // not when it comes back by itself
  constexpr int kCancelled = 1013;
  Connection.OnError = [](TCustomDAConnection&, EDAError& error, bool&) {
    TInterrupt::CallEnded(error.ErrorCode == kCancelled ? u"The statement was cancelled." : error.Message());
  };
  Query.AfterExecute = [this](TCustomDADataSet&, bool done) {
    if (!done || Query.IsQuery()) return;
    // A transaction ends with the program.
    TInterrupt::CallEnded(Connection.GetInTransaction()
                              ? u"The statement was cancelled."
                              : u"The statement had ended before it could be cancelled.");
  };
  Script.OnError = [](TDAScript&, Exception&, const String&, TErrorAction& action) { action = eaFail; };
}

String TDataOperator::Connect(const String& text) {
  const TLogon logon = SplitLogon(text);
  if (HasLostSession()) Disconnect();
  Connection.SetUsername(logon.User);
  Connection.SetPassword(logon.Password);
  Connection.SetServer(logon.Server);
  const std::vector<String> parts = SplitDelimitedText(logon.Server, u':', u'"');
  if (parts.size() < 3) throw EListError(Format(u"List index out of bounds (%d)", parts.size()));

  auto attempt = [&]() -> std::optional<String> {  // the error
    try {
      Connection.Connect();
      return std::nullopt;
    } catch (const Exception& e) {
      return e.Message();
    }
  };
  std::optional<String> error = attempt();
  if (!error) return {};
  if (!ContainsText(*error, u"12505")) return *error;
  String errors = u"Try 1: " + *error;
  int number = 2;
  for (StringView form : {u":sn=", u":sid="}) {
    Connection.SetServer(parts[0] + u":" + parts[1] + String(form) + parts[2]);
    error = attempt();
    if (!error) return {};
    errors += Format(u"Try %d: ", number++) + *error;
    if (ContainsText(*error, u"01109") || ContainsText(*error, u"01017")) break;  // the name was right
  }
  return errors;
}

void TDataOperator::Run(const String& sql) {
  Query.Close();
  Query.SetSQL(sql);
  Query.Execute();
}

String TDataOperator::WholeStatement(const String& text) {
  std::vector<String> found;
  Quietly([&] {  // what cannot be read is for the server to refuse
    Script.SetSQL(text);
    TDAStatements& statements = Script.GetStatements();
    for (int i = 0; i < static_cast<int>(statements.Count()); ++i) {
      const TDAStatement& statement = statements.GetItem(i);
      if (statement.StatementType == TOraScriptProcessor::stSkipped) continue;
      const String sql = statement.GetSQL();
      if (!CodeOf(sql).empty()) found.push_back(sql);
    }
  });
  return WithoutEnd(found.size() == 1 ? found[0] : text);
}

TTableName TDataOperator::TableName(const String& typed, const String& schema) const {
  return {typed, schema.empty() ? Connection.Username() : schema};
}

std::vector<TTableName> TDataOperator::GetTableList(const String& owner) {
  std::vector<TTableName> tables;
  Run(u"select object_name table_name,owner from all_objects where object_type = 'TABLE' and object_name not "
      u"like 'BIN$%' and owner=" +
      SqlLiteral(DictionaryName(owner)) + u" order by object_name");
  for (; !Query.Eof(); Query.Next()) tables.emplace_back(SqlName(Query.Fields()[0]->AsString()), owner);
  Query.Close();
  return tables;
}

String TDataOperator::TColumnType::TimeModel(const String& dateModel, const String& timeStampModel) const {
  if (Type == u"DATE") return dateModel;
  if (!IsTimeStamp()) return {};
  String model = timeStampModel;
  if (HasZone()) return model;
  const auto endsInZone = [&] {
    const String end = UpperCase(model.substr(model.size() - std::min<size_t>(model.size(), 3)));
    return end == u"TZH" || end == u"TZM" || end == u"TZR" || end == u"TZD";
  };
  while (endsInZone()) {
    model.resize(model.size() - 3);
    while (!model.empty() && (model.back() == u' ' || model.back() == u':')) model.pop_back();
  }
  return model;
}

std::vector<TDataOperator::TColumnType> TDataOperator::GetColumnTypes(const TTableName& table) {
  std::vector<TColumnType> columns;
  Run(u"SELECT COLUMN_NAME,DATA_TYPE FROM SYS.ALL_TAB_COLUMNS WHERE TABLE_NAME=" +
      SqlLiteral(table.DictionaryTable()) + u" and OWNER=" + SqlLiteral(table.DictionaryOwner()) +
      u" order by COLUMN_ID");
  for (; !Query.Eof(); Query.Next())
    columns.push_back({Query.Fields()[0]->AsString(), Query.Fields()[1]->AsString()});
  Query.Close();
  return columns;
}

std::vector<String> TDataOperator::GetMadeColumns(const TTableName& table) {
  std::vector<String> names;
  ForEachMadeColumn(Connection, SqlLiteral(table.DictionaryOwner()), [&](const std::vector<String>& column) {
    if (column[1] == table.DictionaryTable()) names.push_back(column[2]);
  });
  return names;
}

String TDataOperator::GetIdentity(const TTableName& table) {
  String name;
  ForEachIdentity(Connection, SqlLiteral(table.DictionaryOwner()), [&](const std::vector<String>& column) {
    if (column[1] == table.DictionaryTable()) name = column[2];
  });
  return name;
}

}  // namespace tervak

#include "tervak/tool/commands.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/result_columns.h"

namespace tervak {
namespace {

constexpr StringView kColumnsQuery =
    uR"(select COLUMN_ID NO#, COLUMN_NAME NAME, DECODE(NULLABLE, 'N', 'NOT NULL', '') NULLABLE,
  case
    when data_type in ('CHAR', 'VARCHAR', 'VARCHAR2', 'NCHAR', 'NVARCHAR', 'NVARCHAR2', 'RAW')
      then data_type||'('||data_length||')'
    when data_type = 'NUMBER' and data_scale is null and data_precision is null then 'NUMBER'
    when data_type = 'NUMBER' and data_scale <> 0
      then 'NUMBER('||NVL(data_precision, 38)||','||data_scale||')'
    when data_type = 'NUMBER' then 'NUMBER('||NVL(data_precision, 38)||')'
    when data_type_owner is not null then data_type_owner||'.'||data_type
    else data_type
  end TYPE
from all_tab_columns
where TABLE_NAME=)";

struct TListing {
  String Text;
  int Rows = 0;
};

TListing ListColumns(TUniQuery& query) {
  std::vector<TResultColumn> columns = GetResultColumns(query);
  auto width = [](const TResultColumn& column) {
    return column.Name() == u"TYPE" ? size_t{30} : std::max<size_t>(column.Size(), column.Name().size());
  };
  auto pad = [](String& line, StringView value, size_t width) {
    line += value;
    line.append(std::max(width, value.size()) - value.size() + 1, u' ');
  };
  TListing listing;
  String dashes, value;
  for (TResultColumn& column : columns) {
    pad(listing.Text, column.Name(), width(column));
    dashes.append(width(column), u'-') += u' ';
  }
  listing.Text += u"\r\n" + dashes + u"\r\n";
  for (; !query.Eof(); query.Next(), ++listing.Rows) {
    for (TResultColumn& column : columns) {
      column.ReadText(value);
      pad(listing.Text, value, width(column));
    }
    listing.Text += u"\r\n";
  }
  return listing;
}

}  // namespace

// At the prompt the table follows the word, too.
void TEnhanceCmd::Execute(const String& text) {
  const String lower = AnsiLowerCase(text);
  const size_t word = lower.starts_with(u"describe") ? 8 : lower.starts_with(u"desc") ? 4 : text.size();
  const String typed = Trim(StringView(text).substr(word));
  if (typed.empty()) return Log(u"not support: " + text);
  Run(typed.starts_with(u'=') ? SplitTokens(text) : std::vector{u"desc=" + typed});
}

void TEnhanceCmd::Run(const std::vector<String>& words) {
  TStringList params;
  for (const String& word : words) params.Add(word);
  const String typed = Trim(params.Value(u"desc"));
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"please logon before execute command.");
  const TTableName table = data.TableName(typed, data.Connection.SpecificOptions.GetValue(u"Schema"));
  data.Run(String(kColumnsQuery) + SqlLiteral(table.DictionaryTable()) + u" and OWNER=" +
           SqlLiteral(table.DictionaryOwner()) + u" order by 1");
  const TListing listing = ListColumns(data.Query);
  Log(listing.Text);
  if (const String file = Trim(params.Value(u"datafile")); !file.empty()) {
    try {
      TStringList lines;
      lines.SetText(listing.Text);
      lines.SaveToFile(file);
    } catch (const Exception& e) {
      Log(e.Message());
    }
  }
  Log(Format(u"%d rows selected", listing.Rows));
}

}  // namespace tervak

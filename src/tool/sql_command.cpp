#include "runtime/console.h"
#include "tool/commands.h"
#include "tool/data_operator.h"
#include "tool/logon_text.h"
#include "tool/result_columns.h"
#include "tool/statement_text.h"

namespace tervak {
namespace {

// What a statement that returns no rows answers, by its first word. A text with "%d" takes the rows affected.
struct TFeedback {
  StringView Word, Text, Table, Index;  // Table and Index: of "create table" and "create index"
};
constexpr TFeedback kFeedback[] = {
    {u"insert", u"%d row created.", {}, {}},
    {u"update", u"%d row updated.", {}, {}},
    {u"delete", u"%d row deleted.", {}, {}},
    {u"commit", u"Commit complete.", {}, {}},
    {u"rollback", u"Rollback complete.", {}, {}},
    {u"create", u"created.", u"Table created.", u"Index created."},
    {u"drop", u"dropped.", u"Table dropped.", u"Index dropped."},
    {u"alter", u"altered.", u"Table altered.", u"Index altered."},
    {u"truncate", u"Table truncated.", {}, {}},
    {u"grant", u"Grant succeeded.", {}, {}},
    {u"revoke", u"Revoke succeeded.", {}, {}},
    {u"explain", u"Explained.", {}, {}},
    {u"", u"%d rows affected", {}, {}},
};

String Feedback(const String& lower, int rowsAffected) {
  for (const TFeedback& row : kFeedback) {
    if (!lower.starts_with(row.Word)) continue;
    if (!row.Table.empty()) {
      const String packed = StringReplace(lower, u" ", u"");
      if (packed.starts_with(String(row.Word) + u"table")) return String(row.Table);
      if (packed.starts_with(String(row.Word) + u"index")) return String(row.Index);
    }
    return Format(row.Text, rowsAffected);
  }
  return {};
}

void AppendPadded(String& line, StringView text, size_t width, size_t gap = 2) {
  line += text;
  line.append(std::max(width, text.size()) - text.size() + gap, u' ');
}

enum class THeader { Every10Rows, Once, Never };

class TRowPrinter {
 public:
  TRowPrinter(TUniQuery& query, THeader header)
      : FQuery(query), FHeader(header), FColumns(GetResultColumns(query)) {
    for (TResultColumn& column : FColumns) {
      const size_t width = CellWidth(column);
      AppendPadded(FNames, column.Name(), width);
      FDashes.append(std::max(width, column.Name().size()), u'-').append(2, u' ');
    }
    FConsoleWidth = TConsole::Get().Width() - 10;
    FWrapped = header == THeader::Every10Rows && static_cast<int>(FNames.size()) > FConsoleWidth;
  }

  int Print() {
    if (FHeader == THeader::Once) PrintHeader();
    int rows = 0;
    for (; !FQuery.Eof(); FQuery.Next(), ++rows) {
      if (FWrapped) {
        PrintWrappedRow();
        continue;
      }
      if (FHeader == THeader::Every10Rows && rows % 10 == 0) PrintHeader();
      FLine.clear();
      for (TResultColumn& column : FColumns) {
        ReadCell(column);
        AppendPadded(FLine, FCell, CellWidth(column));
      }
      TConsole::Get().WriteLine(FLine);
    }
    return rows;
  }

 private:
  static size_t CellWidth(const TResultColumn& column) {
    return column.Width() ? static_cast<size_t>(column.Width()) : column.Name().size();
  }

  void PrintHeader() {
    TConsole& console = TConsole::Get();
    console.WriteLine();
    console.WriteLine(FNames);
    console.WriteLine(FDashes);
  }

  void ReadCell(TResultColumn& column) {
    if (column.IsBlob())
      FCell = u"[BLOB]";
    else
      column.ReadText(FCell);
  }

  // Blocks of names, dashes and values, each as wide as the console allows; five empty lines end the row.
  void PrintWrappedRow() {
    String names, dashes, values;
    FLine.clear();
    for (TResultColumn& column : FColumns) {
      ReadCell(column);
      const size_t width = std::max(column.Name().size(), FCell.size());
      if (FConsoleWidth < static_cast<int>(names.size() + width)) {
        FLine += names + u"\r\n" + dashes + u"\r\n" + values + u"\r\n\r\n";
        names.clear(), dashes.clear(), values.clear();
      }
      AppendPadded(names, column.Name(), width);
      dashes.append(width, u'-').append(2, u' ');
      AppendPadded(values, FCell, width);
    }
    FLine += names + u"\r\n" + dashes + u"\r\n" + values + u"\r\n\r\n\r\n\r\n\r\n";
    TConsole::Get().WriteLine(FLine);
  }

  TUniQuery& FQuery;
  THeader FHeader;
  std::vector<TResultColumn> FColumns;
  String FNames, FDashes, FLine, FCell;
  int FConsoleWidth;
  bool FWrapped;
};

String ReadMacroValue(TCommand& command, const String& name) {
  TConsole& console = TConsole::Get();
  if (!console.InputIsOpen()) {
    command.Log(u"can't get handle of STDIN");
    throw TExitProgram{1};
  }
  std::optional<String> value = console.ReadLine(u"Enter value for " + name + u" : ");
  console.WriteLine();
  return value.value_or(String());
}

}  // namespace

void TSqlCmd::Execute(const String& text) {
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before execute sql.");
  const String lower = AnsiLowerCase(text);
  const THeader header = lower.ends_with(u"/0h")   ? THeader::Never
                         : lower.ends_with(u"/1h") ? THeader::Once
                                                   : THeader::Every10Rows;
  const String sql = header == THeader::Every10Rows ? text : text.substr(0, text.size() - 3);
  Log(MaskConnects(sql));
  GetLogger()->SetEcho(true);
  TConsole::Get().WriteLine();

  TUniQuery& query = data.Query;
  query.Close();
  query.SetSQL(sql);
  for (size_t i = 0; i < query.Macros().Count(); ++i) {
    TMacro& macro = query.Macros().GetItem(static_cast<int>(i));
    macro.SetValue(ReadMacroValue(*this, macro.Name));
  }
  FetchExactValues(query);
  query.Execute();
  if (!query.IsQuery()) return Log(Feedback(AnsiLowerCase(CodeOf(text)), query.RowsAffected()));
  const int rows = TRowPrinter(query, header).Print();
  TConsole::Get().WriteLine();
  Log(Format(u"%d rows selected", rows));
}

void TVResultCmd::Execute(const String& text) {
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before execute sql.");
  TConsole& console = TConsole::Get();
  Log(text);
  console.WriteLine();
  TUniQuery& query = data.Query;
  query.Close();
  query.SetSQL(text);
  FetchExactValues(query);
  query.Execute();
  if (!query.IsQuery()) return;
  std::vector<TResultColumn> columns = GetResultColumns(query);
  size_t width = 0;
  for (TResultColumn& column : columns) width = std::max(width, column.Name().size());
  const String stars(30, u'*');
  int rows = 0;
  String line, value;
  for (; !query.Eof(); query.Next()) {
    console.WriteLine(stars + Format(u" %d. row ", ++rows) + stars);
    for (TResultColumn& column : columns) {
      if (column.IsBlob())
        value = u"[BLOB]";
      else
        column.ReadText(value);
      line.assign(width - column.Name().size(), u' ');
      line += column.Name();
      line += u": ";
      line += value;
      console.WriteLine(line);
    }
  }
  console.WriteLine();
  console.WriteLine(Format(u"%d rows in set", rows));
  console.WriteLine();
}

}  // namespace tervak

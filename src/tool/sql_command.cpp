#include "tervak/tool/commands.h"
#include "tervak/tool/console.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/logon_text.h"
#include "tervak/tool/result_columns.h"
#include "tervak/tool/statement_text.h"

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

// Rows are printed as UTF-8 from the start. Widths count UTF-16 units.
void Pad(AnsiString& line, size_t length, size_t width) {
  line.append(std::max(width, length) - length + 2, ' ');
}

std::vector<TResultColumn> GetPrintedColumns(TUniQuery& query) {
  std::vector<TResultColumn> columns = GetResultColumns(query);
  for (TResultColumn& column : columns) column.EscapeName();
  return columns;
}

enum class THeader { Every10Rows, Once, Never };

class TRowPrinter {
 public:
  TRowPrinter(TUniQuery& query, THeader header)
      : FQuery(query), FHeader(header), FColumns(GetPrintedColumns(query)) {
    for (TResultColumn& column : FColumns) {
      const size_t width = CellWidth(column);
      const size_t length = column.NameLength();
      FNames += column.Utf8Name();
      Pad(FNames, length, width);
      FDashes.append(std::max(width, length), '-').append(2, ' ');
    }
    FConsoleWidth = TConsole::Get().Width() - 10;
    FWrapped = header == THeader::Every10Rows && static_cast<int>(FDashes.size()) > FConsoleWidth;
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
        const size_t length = AppendCell(column, FLine);
        Pad(FLine, length, CellWidth(column));
      }
      TConsole::Get().WriteLine(FLine);
    }
    return rows;
  }

 private:
  static size_t CellWidth(const TResultColumn& column) {
    return column.Width() ? static_cast<size_t>(column.Width()) : column.NameLength();
  }

  void PrintHeader() {
    TConsole& console = TConsole::Get();
    console.WriteLine();
    console.WriteLine(FNames);
    console.WriteLine(FDashes);
  }

  // Returns the length in UTF-16 units.
  static size_t AppendCell(TResultColumn& column, AnsiString& line) {
    const size_t start = line.size();
    if (column.IsBlob())
      line += "[BLOB]";
    else
      column.AppendText(line);
    TConsole::Get().EscapeControls(line, start);
    return Utf16Length(AnsiView(line).substr(start));
  }

  // Blocks of names, dashes and values, each as wide as the console allows; five empty lines end the row.
  void PrintWrappedRow() {
    FLine.clear();
    size_t lineWidth = 0;
    const auto endBlock = [&] {
      ((FLine += FBlockNames) += "\n") += FBlockDashes;
      ((FLine += "\n") += FBlockValues) += "\n\n";
      FBlockNames.clear(), FBlockDashes.clear(), FBlockValues.clear();
      lineWidth = 0;
    };
    for (TResultColumn& column : FColumns) {
      FCell.clear();
      const size_t length = AppendCell(column, FCell), nameLength = column.NameLength();
      const size_t width = std::max(nameLength, length);
      if (FConsoleWidth < static_cast<int>(lineWidth + width)) endBlock();
      FBlockNames += column.Utf8Name();
      Pad(FBlockNames, nameLength, width);
      FBlockDashes.append(width, '-').append(2, ' ');
      FBlockValues += FCell;
      Pad(FBlockValues, length, width);
      lineWidth += width + 2;
    }
    endBlock();
    TConsole::Get().WriteLine(FLine += "\n\n\n");
  }

  TUniQuery& FQuery;
  THeader FHeader;
  std::vector<TResultColumn> FColumns;
  AnsiString FNames, FDashes, FLine, FCell;
  AnsiString FBlockNames, FBlockDashes, FBlockValues;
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
  Log(MaskSecrets(sql));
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
  std::vector<TResultColumn> columns = GetPrintedColumns(query);
  size_t width = 0;
  for (TResultColumn& column : columns) width = std::max(width, column.NameLength());
  const String stars(30, u'*');
  int rows = 0;
  AnsiString line;
  for (; !query.Eof(); query.Next()) {
    console.WriteLine(stars + Format(u" %d. row ", ++rows) + stars);
    for (TResultColumn& column : columns) {
      line.assign(width - column.NameLength(), ' ');
      line += column.Utf8Name();
      line += ": ";
      const size_t value = line.size();
      if (column.IsBlob())
        line += "[BLOB]";
      else
        column.AppendText(line);
      console.EscapeControls(line, value);
      console.WriteLine(line);
    }
  }
  console.WriteLine();
  console.WriteLine(Format(u"%d rows in set", rows));
  console.WriteLine();
}

}  // namespace tervak

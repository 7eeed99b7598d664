#include <set>

#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/streams.h"
#include "tervak/tool/commands.h"
#include "tervak/tool/console.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/result_columns.h"
#include "tervak/tool/task.h"

namespace tervak {
namespace {

constexpr StringView kParams[] = {
    u"delimiter", u"quote",  u"quotestringonly", u"recorddelimiter", u"header",         u"exportclob",
    u"schema",    u"table",  u"query",           u"sqlfile",         u"script",         u"dateformat",
    u"datafile",  u"folder", u"buffer",          u"unicode",         u"timestampformat"};

constexpr size_t kBlock = 256 << 10;

// Where unloaded text goes: a file, in blocks, or the console.
class TUnloadTarget {
 public:
  TUnloadTarget(const String& fileName, bool unicode) : FUnicode(unicode) {
    if (fileName.empty()) return;
    FFile = std::make_unique<TFileStream>(fileName, TFileMode::Create);
    if (unicode) FBuffer = "\xFF\xFE";
  }

  void Write(AnsiView text) {
    if (FFile && FUnicode) {
      FWide.clear();
      AppendFromUtf8(FWide, text);
      FBuffer.append(reinterpret_cast<const char*>(FWide.data()), FWide.size() * 2);
    } else {
      const size_t start = FBuffer.size();
      FBuffer += text;
      if (!FFile) TConsole::Get().EscapeControls(FBuffer, start);
    }
    if (FBuffer.size() >= kBlock || (!FFile && TConsole::Get().IsTerminal())) Flush();
  }

  void Flush() {
    if (FFile)
      FFile->WriteExact(FBuffer.data(), FBuffer.size());
    else
      TConsole::Get().WriteRaw(FBuffer), TConsole::Get().Flush();
    FBuffer.clear();
  }

  bool IsFile() const { return FFile != nullptr; }

 private:
  std::unique_ptr<TFileStream> FFile;
  AnsiString FBuffer;
  String FWide;
  bool FUnicode;
};

class TSqlUnloader {
 public:
  TSqlUnloader(TCommand& command, const TTaskParams& params) : FCommand(command) {
    const String delimiter = params.Value(u"delimiter");
    FDelimiter = delimiter.empty() ? "," : ToUtf8(DelimiterText(delimiter));
    FQuote = ToUtf8(QuoteText(params.Value(u"quote")));
    const String recordDelimiter = params.Value(u"recorddelimiter"), lower = AnsiLowerCase(recordDelimiter);
    FRecordDelimiter = lower.empty() || lower == u"crlf" ? "\r\n"
                       : lower == u"cr"                  ? "\r"
                       : lower == u"lf"                  ? "\n"
                                                         : ToUtf8(recordDelimiter);
    FQuoteStringOnly = params.Yes(u"quotestringonly");
    FHeader = params.Yes(u"header");
    FExportClob = params.Yes(u"exportclob");
    FUnicode = params.Yes(u"unicode");
    FDateFormat = params.Value(u"dateformat");
    FTimestampFormat = params.Value(u"timestampformat");
    FBuffer = params.Number(u"buffer", 0);
  }

  void UnloadTable(const TTableName& table, const String& dataFile) {
    Unload([&] { return BuildSelectSql(table); }, true, dataFile);
  }
  void UnloadQuery(const String& sql, const String& dataFile) {
    Unload([&] { return FData.WholeStatement(sql); }, true, dataFile);
  }
  void UnloadFile(const String& sqlFile, const String& dataFile) {
    Unload([&] { return FData.WholeStatement(ReadFileText(sqlFile)); }, false, dataFile);
  }

 private:
  template <class F>
  void Unload(F&& getSql, bool log, const String& dataFile) {
    try {
      const int fetchRows = FData.Query.FetchRows();
      const Finally restore([&] {
        Quietly([&] { FData.Query.Close(); });
        Quietly([&] { FData.Query.SetFetchRows(fetchRows); });
      });
      const String sql = getSql();
      if (log) FCommand.Log(sql);
      FCommand.GetLogger()->SetEcho(true);
      const int64_t rows = WriteRows(sql, dataFile);
      FCommand.Log(Format(u"Unload succeeded. %d records.", rows));
      LogOmitted();
    } catch (const std::exception& e) {
      FCommand.GetLogger()->SetEcho(true);
      FCommand.Log(ErrorText(e));
      FCommand.Log(u"Unload failed. ");
    }
  }

  String BuildSelectSql(const TTableName& table);
  int64_t GetRecordCount(const String& sql);
  void LogOmitted();
  int64_t WriteRows(const String& sql, const String& dataFile);
  enum class TKind { Omitted, Plain, Quoted, Large };
  template <class F>
  void AppendCell(TKind kind, F&& appendText) {
    if (kind == TKind::Plain) return appendText();
    FRow += FQuote;
    const size_t start = FRow.size();
    appendText();
    DoubleQuotes(start);
    FRow += FQuote;
  }
  void DoubleQuotes(size_t start);  // in the row, from there on
  bool AppendLarge(TResultColumn& column, TUnloadTarget& target);

  TCommand& FCommand;
  TDataOperator& FData = TDataOperator::GetInstance();
  AnsiString FDelimiter, FQuote, FRecordDelimiter;  // what is written is UTF-8 from the start
  String FDateFormat, FTimestampFormat;
  bool FQuoteStringOnly, FHeader, FExportClob, FUnicode;
  int FBuffer;
  AnsiString FRow, FText;
  String FOmitted;  // columns that are written empty
  bool FOmitsClobs = false;
};

String TSqlUnloader::BuildSelectSql(const TTableName& table) {
  String items;
  for (auto& column : FData.GetColumnTypes(table)) {
    if (!items.empty()) items += u',';
    const String name = SqlName(column.Name), format = column.TimeModel(FDateFormat, FTimestampFormat);
    if (!format.empty())
      items += u"to_char(" + name + u"," + SqlLiteral(format) + u") " + name;
    else if (ContainsText(column.Type, u"LOCAL "))  // with its offset, in the hour that comes twice, too
      items += u"cast(" + name + u" as " + StringReplace(column.Type, u"LOCAL ", u"") + u") " + name;
    else
      items += name;
  }
  if (items.empty()) throw EDatabaseError(u"Table " + table.Sql() + u" has no columns that you can see.");
  return u"select " + items + u" from " + table.Sql();
}

// For the progress display only; 0 when the server cannot tell.
int64_t TSqlUnloader::GetRecordCount(const String& sql) {
  int64_t count = 0;
  Quietly([&] {
    FData.Run(u"select count(*) from (" + sql + u"\n)");
    count = FData.Query.Fields()[0]->AsLargeInt();
  });
  return count;
}

void TSqlUnloader::LogOmitted() {
  if (FOmitted.empty()) return;
  FCommand.Log(u"Left out: " + FOmitted +
               (FOmitsClobs ? u". With exportclob=y, CLOB columns are unloaded, too." : u"."));
}

void TSqlUnloader::DoubleQuotes(size_t start) {
  if (FQuote.empty() || FRow.find(FQuote, start) == AnsiString::npos) return;
  FText.assign(FRow, start);
  FRow.resize(start);
  size_t done = 0;
  for (size_t i; (i = FText.find(FQuote, done)) != AnsiString::npos; done = i + FQuote.size())
    FRow.append(FText, done, i + FQuote.size() - done) += FQuote;
  FRow.append(FText, done);
}

// Writes the row so far and the value as it comes. False when there is none.
bool TSqlUnloader::AppendLarge(TResultColumn& column, TUnloadTarget& target) {
  bool any = false;
  FRow += FQuote;
  column.ReadPieces([&](StringView piece) {
    const size_t start = FRow.size();
    AppendUtf8(FRow, piece);
    DoubleQuotes(start);
    target.Write(FRow);
    FRow.clear();
    any = true;
  });
  FRow += FQuote;
  return any;
}

int64_t TSqlUnloader::WriteRows(const String& sql, const String& dataFile) {
  TProgress progress(dataFile.empty() ? 0 : GetRecordCount(sql));
  TUniQuery& query = FData.Query;
  query.Close();
  if (FBuffer > 0) query.SetFetchRows(std::min(FBuffer, 65535));
  query.SetSQL(sql);
  FetchExactValues(query, true);
  query.Execute();

  FOmitted.clear();
  FOmitsClobs = false;
  std::vector<std::pair<TResultColumn, TKind>> columns;
  for (TResultColumn& column : GetResultColumns(query)) {
    TKind kind = FQuote.empty() || (FQuoteStringOnly && !column.IsText()) ? TKind::Plain : TKind::Quoted;
    if (column.IsBlob()) kind = column.IsClob() && FExportClob ? TKind::Large : TKind::Omitted;
    if (kind == TKind::Omitted) {
      FOmitted += (FOmitted.empty() ? u"" : u", ") + column.Name();
      FOmitsClobs |= column.IsClob();
    }
    // A quote of several characters could lie across two pieces.
    if (kind == TKind::Large && Utf16Length(FQuote) > 1) kind = TKind::Quoted;
    columns.emplace_back(column, kind);
  }

  TUnloadTarget target(dataFile, FUnicode);
  if (FHeader) {
    FRow.clear();
    for (auto& [column, kind] : columns) {
      if (&column != &columns.front().first) FRow += FDelimiter;
      AppendCell(TKind::Quoted, [&, &column = column] { FRow += column.Utf8Name(); });
    }
    target.Write(FRow += FRecordDelimiter);
  }
  int64_t done = 0;
  for (; !query.Eof(); ++done) {
    FRow.clear();
    if (done > 0) FRow = FRecordDelimiter;
    const size_t start = FRow.size();
    bool written = false;  // a part of the row
    for (auto& [column, kind] : columns) {
      if (&column != &columns.front().first) FRow += FDelimiter;
      if (kind == TKind::Large) written = AppendLarge(column, target);
      if (kind != TKind::Plain && kind != TKind::Quoted) continue;
      AppendCell(kind, [&, &column = column] { column.AppendText(FRow); });
    }
    // An empty line is no record, and no line at all at the end of the file.
    const bool blank = !written && FRow.find_first_not_of(' ', start) == AnsiString::npos;
    if (blank && columns.size() == 1) FRow += FDelimiter;
    target.Write(FRow);
    progress.Step(done);
    query.Next();
  }
  target.Flush();
  if (target.IsFile()) progress.Finish(done);
  return done;
}

}  // namespace

void TUnloadCmd::Run(const std::vector<String>& words) {
  const TTaskParams params(*this, words, kParams);
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before unload data.");
  const String table = params.Value(u"table"), query = params.Value(u"query"),
               folder = params.Value(u"folder");
  const String sqlFile = params.Value(params.Value(u"sqlfile").empty() ? u"script" : u"sqlfile");
  const String schema =
      params.Value(u"schema").empty() ? data.Connection.Username() : params.Value(u"schema");
  const String dataFile = ExpandDateMacros(params.Value(u"datafile"));
  if (table.empty() && query.empty() && sqlFile.empty()) return Log(u"Please set table or query or sqlfile");
  const bool all = AnsiSameText(table, u"all");
  if (all && folder.empty()) return Log(u"Please set folder (example: folder=d:\\data)");
  if (all && !DirectoryExists(folder)) return Log(u"Folder " + folder + u" not exist.");

  TSqlUnloader unloader(*this, params);
  LogElapsed(*this, [&] {
    if (all) {
      std::set<String> files;
      for (const TTableName& each : data.GetTableList(schema)) {
        const String name = each.DictionaryTable();
        Log(u"Unload table " + schema + u"." + name + u" ......");
        String file = SafeFileName(name);
        while (!files.insert(file).second) file += u"_";  // "a/b" behind "a_b"
        unloader.UnloadTable(each, folder + u"/" + file + u".txt");
      }
    } else if (!table.empty()) {
      Log(u"Unload table " + table + u" ......");
      unloader.UnloadTable(data.TableName(table, schema), dataFile);
    } else if (!query.empty()) {
      Log(u"Unload (" + query + u") ......");
      unloader.UnloadQuery(query, dataFile);
    } else {
      Log(u"Unload from " + sqlFile + u" ......");
      unloader.UnloadFile(sqlFile, dataFile);
    }
  });
}

}  // namespace tervak

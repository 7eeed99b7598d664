#include "runtime/console.h"
#include "runtime/scoped_value.h"
#include "runtime/streams.h"
#include "tool/commands.h"
#include "tool/data_operator.h"
#include "tool/result_columns.h"
#include "tool/task.h"

namespace tervak {
namespace {

constexpr StringView kParams[] = {
    u"delimiter", u"quote",  u"quotestringonly", u"recorddelimiter", u"header",         u"exportclob",
    u"schema",    u"table",  u"query",           u"sqlfile",         u"script",         u"dateformat",
    u"datafile",  u"folder", u"buffer",          u"unicode",         u"timestampformat"};

constexpr size_t kBlock = 256 << 10;

// A statement as people keep it: without the ";" or the line "/" that ends it.
String WithoutEnd(const String& sql) {
  String text = TrimRight(sql);
  if (text.ends_with(u"\n/")) text = TrimRight(text.substr(0, text.size() - 1));
  if (text.ends_with(u";")) text.pop_back();
  return text;
}

// Where unloaded text goes: a file, in blocks, or the console.
class TUnloadTarget {
 public:
  TUnloadTarget(const String& fileName, bool unicode) : FUnicode(unicode) {
    if (fileName.empty()) return;
    FFile = std::make_unique<TFileStream>(fileName, TFileMode::Create);
    if (unicode) FBuffer = "\xFF\xFE";
  }

  void Write(StringView text) {
    if (FFile && FUnicode)
      FBuffer.append(reinterpret_cast<const char*>(text.data()), text.size() * 2);
    else
      AppendUtf8(FBuffer, text);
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
  bool FUnicode;
};

class TSqlUnloader {
 public:
  TSqlUnloader(TCommand& command, const TTaskParams& params) : FCommand(command) {
    const String delimiter = params.Value(u"delimiter");
    FDelimiter = delimiter.empty() ? u"," : DelimiterText(delimiter);
    FQuote = QuoteText(params.Value(u"quote"));
    FRecordDelimiter = params.Value(u"recorddelimiter");
    const String lower = AnsiLowerCase(FRecordDelimiter);
    if (lower.empty() || lower == u"crlf") FRecordDelimiter = u"\r\n";
    if (lower == u"cr") FRecordDelimiter = u"\r";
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
    Unload([&] { return WithoutEnd(sql); }, true, dataFile);
  }
  void UnloadFile(const String& sqlFile, const String& dataFile) {
    Unload([&] { return WithoutEnd(ReadFileText(sqlFile)); }, false, dataFile);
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
    } catch (const std::exception& e) {
      FCommand.GetLogger()->SetEcho(true);
      FCommand.Log(ErrorText(e));
      FCommand.Log(u"Unload failed. ");
    }
  }

  String BuildSelectSql(const TTableName& table);
  int64_t GetRecordCount(const String& sql);
  int64_t WriteRows(const String& sql, const String& dataFile);
  void AppendText(StringView text);  // quotes in it doubled
  void AppendQuoted(StringView text);
  void AppendLarge(TResultColumn& column, TUnloadTarget& target);

  TCommand& FCommand;
  TDataOperator& FData = TDataOperator::GetInstance();
  String FDelimiter, FQuote, FRecordDelimiter, FDateFormat, FTimestampFormat;
  bool FQuoteStringOnly, FHeader, FExportClob, FUnicode;
  int FBuffer;
  String FRow;
};

String TSqlUnloader::BuildSelectSql(const TTableName& table) {
  String items;
  for (auto& column : FData.GetColumnTypes(table)) {
    if (!items.empty()) items += u',';
    const String name = SqlName(column.Name), format = column.TimeModel(FDateFormat, FTimestampFormat);
    items += format.empty() ? name : u"to_char(" + name + u"," + SqlLiteral(format) + u") " + name;
  }
  if (items.empty()) throw EDatabaseError(u"Table " + table.Sql() + u" has no columns that you can see.");
  return u"select " + items + u" from " + table.Sql();
}

// For the progress display only; 0 when the server cannot tell.
int64_t TSqlUnloader::GetRecordCount(const String& sql) {
  int64_t count = 0;
  Quietly([&] {
    FData.Run(u"select count(*) from (" + sql + u")");
    count = FData.Query.Fields()[0]->AsLargeInt();
  });
  return count;
}

void TSqlUnloader::AppendText(StringView text) {
  size_t start = 0;
  if (!FQuote.empty())
    for (size_t i; (i = text.find(FQuote, start)) != StringView::npos; start = i + FQuote.size())
      FRow.append(text, start, i + FQuote.size() - start) += FQuote;
  FRow.append(text, start);
}

void TSqlUnloader::AppendQuoted(StringView text) {
  FRow += FQuote;
  AppendText(text);
  FRow += FQuote;
}

// Writes the row so far and the value as it comes.
void TSqlUnloader::AppendLarge(TResultColumn& column, TUnloadTarget& target) {
  FRow += FQuote;
  column.ReadPieces([&](StringView piece) {
    AppendText(piece);
    target.Write(FRow);
    FRow.clear();
  });
  FRow += FQuote;
}

int64_t TSqlUnloader::WriteRows(const String& sql, const String& dataFile) {
  TProgress progress(dataFile.empty() ? 0 : GetRecordCount(sql));
  TUniQuery& query = FData.Query;
  query.Close();
  if (FBuffer > 0) query.SetFetchRows(std::min(FBuffer, 65535));
  query.SetSQL(sql);
  FetchExactValues(query);
  query.Execute();

  enum class TKind { Omitted, Plain, Quoted, Large };
  std::vector<std::pair<TResultColumn, TKind>> columns;
  for (TResultColumn& column : GetResultColumns(query)) {
    TKind kind = FQuote.empty() || (FQuoteStringOnly && !column.IsText()) ? TKind::Plain : TKind::Quoted;
    if (column.IsBlob()) kind = column.IsClob() && FExportClob ? TKind::Large : TKind::Omitted;
    // A quote of several characters could lie across two pieces.
    if (kind == TKind::Large && FQuote.size() > 1) kind = TKind::Quoted;
    columns.emplace_back(column, kind);
  }

  TUnloadTarget target(dataFile, FUnicode);
  if (FHeader) {
    FRow.clear();
    for (auto& [column, kind] : columns) {
      if (&column != &columns.front().first) FRow += FDelimiter;
      AppendQuoted(column.Name());
    }
    target.Write(FRow += FRecordDelimiter);
  }
  int64_t done = 0;
  String value;
  for (; !query.Eof(); ++done) {
    FRow.clear();
    if (done > 0) FRow = FRecordDelimiter;
    for (auto& [column, kind] : columns) {
      if (&column != &columns.front().first) FRow += FDelimiter;
      if (kind == TKind::Large) AppendLarge(column, target);
      if (kind != TKind::Plain && kind != TKind::Quoted) continue;
      column.ReadText(value);
      if (kind == TKind::Quoted)
        AppendQuoted(value);
      else
        FRow += value;
    }
    target.Write(FRow);
    progress.Step(done);
    query.Next();
  }
  target.Flush();
  if (target.IsFile()) progress.Finish(done);
  return done;
}

}  // namespace

void TUnloadCmd::Execute(const String& text) {
  const TTaskParams params(*this, text, kParams);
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
      for (const TTableName& each : data.GetTableList(schema)) {
        const String name = each.DictionaryTable();
        Log(u"Unload table " + schema + u"." + name + u" ......");
        unloader.UnloadTable(each, folder + u"/" + SafeFileName(name) + u".txt");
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

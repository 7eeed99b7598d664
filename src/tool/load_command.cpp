#include "runtime/console.h"
#include "tool/block_text_reader.h"
#include "tool/commands.h"
#include "tool/data_operator.h"
#include "tool/task.h"

namespace tervak {
namespace {

enum class TLoadType { Append, Replace, Update };

// Loads the lines of a text file into a table, one execution of one prepared statement a line.
class TSqlLoader {
 public:
  TSqlLoader(TCommand& command, const TTaskParams& params) : FCommand(command) {
    const String type = params.Lower(u"loadtype");
    FLoadType = type == u"update"    ? TLoadType::Update
                : type == u"replace" ? TLoadType::Replace
                                     : TLoadType::Append;
    FUpdateKey = params.Value(u"updatekey");
    FDelimiter = FirstCharacter(DelimiterText(params.Value(u"delimiter")));
    const String quote = QuoteText(params.Value(u"quote"));
    FQuote = quote.empty() ? " " : FirstCharacter(quote);
    FHeader = params.Yes(u"header");
    FTable = params.Value(u"table");
    FSchema = params.Value(u"schema");
    if (FSchema.empty()) FSchema = FData.Connection.Username();
    FDataFile = params.Value(u"datafile");
    FBadFile = params.Value(u"badfile");
    FDateFormat = params.Value(u"dateformat");
    FTimestampFormat = params.Value(u"timestampformat");
    FNullIf = params.Value(u"nullif");
    if (FNullIf.empty()) FNullIf = u"(null)";
    if (AnsiSameText(FNullIf, u"blanks")) FNullIf.clear();
    FMaxErrors = params.Number(u"errors", 50);
    FBuffer = std::max(params.Number(u"buffer", 1000), 1);
  }

  bool Run();

 private:
  struct TColumn {
    String Name, Type;  // the type as in the dictionary; "" when it is not known there
    String Bind;        // the name of its parameter
    TDAParam* Param = nullptr;
  };

  static AnsiString FirstCharacter(const String& text) {
    const bool pair = text.size() > 1 && (text[0] & 0xFC00) == 0xD800;
    return WideToAnsi(text.substr(0, pair ? 2 : 1));
  }

  void ReadColumns();
  String InsertSql() const;
  String UpdateSql() const;
  void DeleteAll();
  void Prepare();
  bool LoadLines();
  void BindLine(AnsiView line);
  void Reject(AnsiView line, const String& error);
  void Commit();

  TCommand& FCommand;
  TDataOperator& FData = TDataOperator::GetInstance();
  TLoadType FLoadType;
  AnsiString FDelimiter, FQuote;
  bool FHeader;
  String FTable, FSchema, FDataFile, FBadFile, FUpdateKey, FDateFormat, FTimestampFormat, FNullIf;
  AnsiString FNullText, FNullTextLower;
  int FMaxErrors, FBuffer;

  std::vector<TColumn> FColumns;
  std::vector<AnsiString> FFields;
  int FErrors = 0;
  int64_t FInserted = 0, FCommitted = 0;  // lines
};

void TSqlLoader::ReadColumns() {
  const std::vector<TDataOperator::TColumnType> known = FData.GetColumnTypes(FSchema, FTable);
  if (!FHeader) {
    for (auto& column : known) FColumns.push_back({column.Name, column.Type, {}});
    if (known.empty()) throw EDatabaseError(u"Table " + FTable + u" has no columns that you can see.");
  } else {
    const std::vector<String> header = ReadFirstLines(FDataFile, 1, TFileEncoding::Ansi);
    std::vector<AnsiString> names;
    if (!header.empty()) names.resize(SplitDelimited(WideToAnsi(header[0]), FDelimiter, FQuote, names));
    if (names.empty()) throw Exception(u"The first line of the file holds no column names.");
    for (const AnsiString& name : names) {
      TColumn column{AnsiToWide(name), {}, {}};
      auto found = std::find_if(known.begin(), known.end(),
                                [&](auto& k) { return AnsiSameText(k.Name, column.Name); });
      if (found != known.end())
        column.Type = found->Type;
      else if (!known.empty())
        throw EDatabaseError(u"Table " + FTable + u" has no column \"" + column.Name + u"\".");
      FColumns.push_back(std::move(column));
    }
  }
  int number = 0;
  for (TColumn& column : FColumns) {
    ++number;
    column.Bind = SqlIdentifier(column.Name) == column.Name ? column.Name : Format(u"P%d", number);
  }
}

String TSqlLoader::InsertSql() const {
  String names, values;
  for (const TColumn& column : FColumns) {
    if (!names.empty()) names += u',', values += u',';
    names += SqlIdentifier(column.Name);
    const String bind = u":" + column.Bind;
    if (column.Type == u"DATE" && !FDateFormat.empty())
      values += u"to_date(" + bind + u"," + SqlLiteral(FDateFormat) + u")";
    else if (ContainsText(column.Type, u"TIMESTAMP") && !FTimestampFormat.empty())
      values += (ContainsText(column.Type, u"WITH TIME ZONE") ? u"to_timestamp_tz(" : u"to_timestamp(") +
                bind + u"," + SqlLiteral(FTimestampFormat) + u")";
    else
      values += bind;
  }
  return u"insert into " + FData.TableReference(FSchema, FTable) + u" (" + names + u") \r\n  Values (" +
         values + u") ";
}

// Every line takes the place of the rows that carry its key.
String TSqlLoader::UpdateSql() const {
  for (const TColumn& column : FColumns)
    if (AnsiSameText(column.Name, FUpdateKey))
      return u"begin \r\ndelete from " + FData.TableReference(FSchema, FTable) + u" where " +
             SqlIdentifier(column.Name) + u"=:" + column.Bind + u";\r\n" + InsertSql() + u";\r\nend;";
  throw Exception(u"The update key \"" + FUpdateKey + u"\" is none of the columns that are loaded.");
}

void TSqlLoader::Prepare() {
  TUniQuery& query = FData.Query;
  query.Close();
  query.SetSQL(FLoadType == TLoadType::Update ? UpdateSql() : InsertSql());
  query.Prepare();
  for (TColumn& column : FColumns) column.Param = &query.ParamByName(column.Bind);
}

void TSqlLoader::Commit() {
  FData.Connection.Commit();
  FCommitted = FInserted;
}

bool TSqlLoader::Run() {
  FCommand.GetLogger()->SetEcho(true);
  FNullText = WideToAnsi(FNullIf);
  FNullTextLower = WideToAnsi(AnsiLowerCase(FNullIf));
  bool loaded = false;
  try {
    loaded = LoadLines();
  } catch (const Exception& e) {
    Quietly([&] {
      if (FData.Connection.GetInTransaction()) FData.Connection.Rollback();
    });
    FCommand.Log(e.Message());
    if (FCommitted < FInserted)
      FCommand.Log(
          Format(u"%d records were taken back, %d had been committed.", FInserted - FCommitted, FCommitted));
  }
  FCommand.Log(loaded ? u"Load succeeded." : u"Load failed.");
  return loaded;
}

// The rows of a table that is replaced go in the transaction of the first new ones, so that a load that
// brings nothing in leaves them.
bool TSqlLoader::LoadLines() {
  ReadColumns();
  TBlockTextReader reader(FDataFile, TFileEncoding::Ansi);
  if (!FBadFile.empty() && FileExists(FBadFile)) DeleteFile(FBadFile);
  const int skipped = FHeader ? 1 : 0;
  TProgress progress(GetFileLineCount(FDataFile).LineCount - skipped);
  FData.Connection.StartTransaction();
  if (FLoadType == TLoadType::Replace) FData.Run(u"delete from " + FData.TableReference(FSchema, FTable));
  Prepare();

  AnsiView line;
  int64_t done = 0;
  bool complete = true;
  if (FHeader) reader.NextBytes(line);
  while (reader.NextBytes(line)) {
    if (FMaxErrors > 0 && FErrors > FMaxErrors) {
      FCommand.Log(u"Maxinum error count exceeded.");
      complete = false;
      break;
    }
    ++done;
    const size_t fields = SplitDelimited(line, FDelimiter, FQuote, FFields);
    if (fields < FColumns.size()) {
      FCommand.Log(u"Field data is not enough:  " + AnsiToWide(line));
      ++FErrors;
      continue;
    }
    try {
      BindLine(line);
      FData.Query.Execute();
    } catch (const Exception& e) {
      if (!FData.Connected()) throw;
      Reject(line, e.Message());
      continue;
    }
    ++FInserted;
    progress.Step(done);
    if (done % FBuffer == 0) {
      Commit();
      FData.Connection.StartTransaction();
    }
  }
  progress.Finish(done);
  if (FLoadType == TLoadType::Replace && FInserted == 0 && FErrors > 0) {
    FData.Connection.Rollback();
    FCommand.Log(u"No record could be loaded; the table is as it was.");
    complete = false;
  } else {
    Commit();
  }
  FCommand.Log(Format(u"%d records", done));
  return complete;
}

void TSqlLoader::BindLine(AnsiView line) {
  if (!IsValidAnsi(line)) throw Exception(u"The line is not valid text in the system's code page.");
  for (size_t i = 0; i < FColumns.size(); ++i) {
    const AnsiString& field = FFields[i];
    const bool null = field == FNullText || field == FNullTextLower;
    FColumns[i].Param->SetAsAnsiString(null ? AnsiString() : field);
  }
}

void TSqlLoader::Reject(AnsiView line, const String& error) {
  ++FErrors;
  FCommand.Log(u"sql  : " + FData.Query.GetFinalSQL());
  FCommand.Log(u"data : " + AnsiToWide(line));
  FCommand.Log(u"error: " + error);
  if (FBadFile.empty()) return;
  TFileStream file(FBadFile, TFileMode::Append);
  file.WriteExact(line.data(), line.size());
  file.WriteExact("\r\n", 2);
}

}  // namespace

void TLoadCmd::Execute(const String& text) {
  const TTaskParams params(*this, text,
                           u"log,userid,mode,task,quit,delimiter,quote,header,schema,table,query,dateformat,"
                           u"timestampformat,datafile,badfile,loadtype,updatekey,nullif,errors,buffer");
  if (!TDataOperator::GetInstance().Connected()) return Log(u"Please logon before load data.");
  if (params.Lower(u"loadtype") == u"update" &&
      !params.Require({{u"updatekey", u"Please set \"updatekey\"."}}))
    return;
  if (!params.Require({{u"table", u"Please set table."}, {u"datafile", u"Please set datafile."}})) return;
  if (!FileExists(params.Value(u"datafile"))) return Log(params.Value(u"datafile") + u" not exists.");
  if (!params.Require({{u"delimiter", u"Please set delimiter."}})) return;
  Log(u"Load (" + params.Value(u"table") + u") ......");
  LogElapsed(*this, [&] { TSqlLoader(*this, params).Run(); });
}

}  // namespace tervak

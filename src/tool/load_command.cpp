#include <bit>
#include <filesystem>
#include <optional>

#include "runtime/console.h"
#include "tool/block_text_reader.h"
#include "tool/commands.h"
#include "tool/data_operator.h"
#include "tool/task.h"

namespace tervak {
namespace {

enum class TLoadType { Append, Replace, Update };

// Lines that go to the server together; a batch holds no more text than kBatchBytes.
constexpr int kBatchLines = 500;
constexpr size_t kBatchBytes = 4 << 20;

// Loads the lines of a text file into a table through one prepared statement.
//
// Lines are sent in batches. The server stops at the first line that it refuses; that line is put aside and
// the batch goes on behind it. Lines that replace others by key are sent one by one.
class TSqlLoader {
 public:
  TSqlLoader(TCommand& command, const TTaskParams& params)
      : FCommand(command),
        FTable(FData.TableName(params.Value(u"table"), params.Value(u"schema"))),
        FSplitter(FirstCharacter(DelimiterText(params.Value(u"delimiter"))),
                  FirstCharacter(QuoteText(params.Value(u"quote")))) {
    const String type = params.Lower(u"loadtype");
    FLoadType = type == u"update"    ? TLoadType::Update
                : type == u"replace" ? TLoadType::Replace
                                     : TLoadType::Append;
    FUpdateKey = params.Value(u"updatekey");
    FHeader = params.Yes(u"header");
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
    String Sql;         // the name in statements
    String Bind;        // the name of its parameter
    TDAParam* Param = nullptr;
    size_t Longest = 0;  // bytes of the longest value so far; sizes the server's view of the parameter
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
  bool TooManyErrors() const { return FMaxErrors > 0 && FErrors > FMaxErrors; }
  void AddToBatch(AnsiView line);
  void SendBatch();
  void Report(const String& message);  // in the middle of the load
  void Reject(AnsiView line, const String& error);
  void Commit();

  TCommand& FCommand;
  TDataOperator& FData = TDataOperator::GetInstance();
  TTableName FTable;
  TLoadType FLoadType;
  TLineSplitter FSplitter;
  bool FHeader;
  String FDataFile, FBadFile, FUpdateKey, FDateFormat, FTimestampFormat, FNullIf;
  AnsiString FNullText, FNullTextLower;
  int FMaxErrors, FBuffer;

  std::vector<TColumn> FColumns;
  int FBatchSize;
  std::vector<AnsiString> FBatch;  // the lines that wait in the parameters
  int FWaiting = 0;
  size_t FLongestLine = 0;  // of those
  std::optional<TProgress> FProgress;
  int FErrors = 0;
  int64_t FInserted = 0, FCommitted = 0;  // lines
  bool FCommitting = false;
};

void TSqlLoader::ReadColumns() {
  const std::vector<TDataOperator::TColumnType> known = FData.GetColumnTypes(FTable);
  if (!FHeader) {
    for (auto& column : known) FColumns.push_back({column.Name, column.Type, SqlName(column.Name), {}});
    if (known.empty()) throw EDatabaseError(u"Table " + FTable.Sql() + u" has no columns that you can see.");
  } else {
    const std::vector<String> header = ReadFirstLines(FDataFile, 1, TFileEncoding::Ansi);
    const AnsiString line = header.empty() ? AnsiString() : WideToAnsi(header[0]);
    const std::vector<AnsiView>& names = FSplitter.Split(line);
    if (names.empty()) throw Exception(u"The first line of the file holds no column names.");
    for (const AnsiView name : names) {
      TColumn column{AnsiToWide(name), {}, SqlIdentifier(AnsiToWide(name)), {}};
      auto found = std::find_if(known.begin(), known.end(),
                                [&](auto& k) { return AnsiSameText(k.Name, column.Name); });
      if (found != known.end()) {
        column.Type = found->Type;
        if (SqlName(found->Name) != found->Name) column.Sql = SqlName(found->Name);
      } else if (!known.empty()) {
        throw EDatabaseError(u"Table " + FTable.Sql() + u" has no column \"" + column.Name + u"\".");
      }
      FColumns.push_back(std::move(column));
    }
  }
  int number = 0;
  for (TColumn& column : FColumns) {
    ++number;
    column.Bind = column.Sql == column.Name ? column.Name : Format(u"P%d", number);
  }
}

String TSqlLoader::InsertSql() const {
  String names, values;
  for (const TColumn& column : FColumns) {
    if (!names.empty()) names += u',', values += u',';
    names += column.Sql;
    const String bind = u":" + column.Bind;
    if (column.Type == u"DATE" && !FDateFormat.empty())
      values += u"to_date(" + bind + u"," + SqlLiteral(FDateFormat) + u")";
    else if (ContainsText(column.Type, u"TIMESTAMP") && !FTimestampFormat.empty())
      values += (ContainsText(column.Type, u"WITH TIME ZONE") ? u"to_timestamp_tz(" : u"to_timestamp(") +
                bind + u"," + SqlLiteral(FTimestampFormat) + u")";
    else
      values += bind;
  }
  return u"insert into " + FTable.Sql(FData.Connection.Username()) + u" (" + names + u") \r\n  Values (" +
         values + u") ";
}

// Every line takes the place of the rows that carry its key.
String TSqlLoader::UpdateSql() const {
  for (const TColumn& column : FColumns)
    if (AnsiSameText(column.Name, FUpdateKey))
      return u"begin \r\ndelete from " + FTable.Sql(FData.Connection.Username()) + u" where " + column.Sql +
             u"=:" + column.Bind + u";\r\n" + InsertSql() + u";\r\nend;";
  throw Exception(u"The update key \"" + FUpdateKey + u"\" is none of the columns that are loaded.");
}

void TSqlLoader::Prepare() {
  TUniQuery& query = FData.Query;
  query.Close();
  query.SetAutoCommit(false);  // else a batch that fails takes all of its lines back
  query.SetSQL(FLoadType == TLoadType::Update ? UpdateSql() : InsertSql());
  query.Prepare();
  FBatchSize = FLoadType == TLoadType::Update ? 1 : std::min(kBatchLines, FBuffer);
  FBatch.resize(static_cast<size_t>(FBatchSize));
  for (TColumn& column : FColumns) {
    column.Param = &query.ParamByName(column.Bind);
    column.Param->SetAsAnsiString({});
    column.Param->ParamType = ptInput;
    column.Param->SetArraySize(FBatchSize);
  }
}

void TSqlLoader::Commit() {
  FCommitting = true;
  FData.Connection.Commit();
  FCommitting = false;
  FCommitted = FInserted;
}

bool TSqlLoader::Run() {
  FCommand.GetLogger()->SetEcho(true);
  FNullText = WideToAnsi(FNullIf);
  FNullTextLower = WideToAnsi(AnsiLowerCase(FNullIf));
  const auto report =
      [&](const String& message) {  // on the console, even when the log file cannot be written
        Quietly([&] { FCommand.Log(message); });
      };
  bool loaded = false;
  try {
    loaded = LoadLines();
  } catch (const Exception& e) {
    Quietly([&] {
      if (FData.Connection.GetInTransaction()) FData.Connection.Rollback();
    });
    FProgress.reset();
    report(e.Message());
    // A server that is lost before it answers may have committed.
    const bool doubtful = FCommitting && !FData.Connected();
    if (FInserted > 0)
      report(Format(u"%d records %s taken back, %d had been committed.", FInserted - FCommitted,
                    doubtful ? u"may have been" : u"were", FCommitted));
  }
  FData.Query.Close();
  FData.Query.SetAutoCommit(true);
  report(loaded ? u"Load succeeded." : u"Load failed.");
  return loaded;
}

// The rows of a table that is replaced go in the transaction of the first new ones, so that a load that
// brings nothing in leaves them.
bool TSqlLoader::LoadLines() {
  ReadColumns();
  TBlockTextReader reader(FDataFile, TFileEncoding::Ansi);
  if (std::error_code none; std::filesystem::is_regular_file(ToUtf8(FBadFile), none))  // no device
    DeleteFile(FBadFile);
  const int skipped = FHeader ? 1 : 0;
  FProgress.emplace(GetFileLineCount(FDataFile).LineCount - skipped);
  FData.Connection.StartTransaction();
  if (FLoadType == TLoadType::Replace) FData.Run(u"delete from " + FTable.Sql(FData.Connection.Username()));
  Prepare();

  AnsiView line;
  int64_t done = 0;
  if (FHeader) reader.NextBytes(line);
  while (!TooManyErrors() && reader.NextBytes(line)) {
    ++done;
    AddToBatch(line);
    if (FWaiting < FBatchSize && done % FBuffer != 0) continue;
    SendBatch();
    FProgress->Step(done);
    if (done % FBuffer == 0 && !TooManyErrors()) {
      Commit();
      FData.Connection.StartTransaction();
    }
  }
  SendBatch();
  const int64_t tried = FInserted + FErrors;  // lines of the last batch may be left
  const bool complete = !TooManyErrors() || (tried == done && !reader.NextBytes(line));
  if (!complete) Report(u"Maxinum error count exceeded.");
  FProgress->Finish(tried);
  if (FLoadType == TLoadType::Replace && FInserted == 0 && FErrors > 0) {
    FData.Connection.Rollback();
    FCommand.Log(u"No record could be loaded; the table is as it was.");
    return false;
  }
  Commit();
  FCommand.Log(Format(u"%d records", tried));
  return complete;
}

void TSqlLoader::AddToBatch(AnsiView line) {
  const std::vector<AnsiView>& fields = FSplitter.Split(line);
  if (fields.size() < FColumns.size()) {
    SendBatch();
    if (TooManyErrors()) return;
    Report(u"Field data is not enough:  " + AnsiToWide(line));
    ++FErrors;
    return;
  }
  if (!IsValidAnsi(line)) {
    SendBatch();
    if (!TooManyErrors()) Reject(line, u"The line is not valid text in the system's code page.");
    return;
  }
  const size_t longest = std::max(FLongestLine, line.size());
  if (longest * static_cast<size_t>(FWaiting + 1) > kBatchBytes) SendBatch();
  FLongestLine = std::max(FLongestLine, line.size());
  for (size_t i = 0; i < FColumns.size(); ++i) {
    AnsiView field = fields[i];
    if (field == FNullText || field == FNullTextLower) field = {};
    FColumns[i].Longest = std::max(FColumns[i].Longest, field.size());
    FColumns[i].Param->Values(FWaiting).SetAsAnsiString(field);
  }
  FBatch[static_cast<size_t>(FWaiting++)] = line;
}

void TSqlLoader::SendBatch() {
  const int lines = std::exchange(FWaiting, 0);
  FLongestLine = 0;
  for (TColumn& column : FColumns)
    if (column.Longest > static_cast<size_t>(column.Param->Size))
      column.Param->Size = static_cast<int>(std::bit_ceil(std::max<size_t>(column.Longest, 32)));
  for (int next = 0; next < lines && !TooManyErrors();) {
    try {
      FData.Query.ExecuteIters(lines - next, next);
      FInserted += lines - next;
      return;
    } catch (const Exception& e) {
      if (!FData.Connected()) throw;
      const int taken =
          FBatchSize > 1 ? std::clamp(FData.Query.Statement().RowsAffected(), 0, lines - next - 1) : 0;
      FInserted += taken;
      next += taken;
      Reject(FBatch[static_cast<size_t>(next++)], e.Message());
    }
  }
}

void TSqlLoader::Report(const String& message) {
  FProgress->EndLine();
  FCommand.Log(message);
}

void TSqlLoader::Reject(AnsiView line, const String& error) {
  ++FErrors;
  Report(u"sql  : " + FData.Query.GetFinalSQL());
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

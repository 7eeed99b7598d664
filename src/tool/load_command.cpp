#include <algorithm>
#include <bit>
#include <filesystem>
#include <optional>
#include <span>

#include "tervak/runtime/file_name.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/tool/block_text_reader.h"
#include "tervak/tool/commands.h"
#include "tervak/tool/console.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/file_text.h"
#include "tervak/tool/line_splitter.h"
#include "tervak/tool/load_statement.h"
#include "tervak/tool/task.h"
#include "tervak/universal/ora_session_formats.h"

namespace tervak {
namespace {

constexpr StringView kParams[] = {u"delimiter", u"quote",     u"header",     u"schema",          u"table",
                                  u"query",     u"datafile",  u"dateformat", u"timestampformat", u"badfile",
                                  u"loadtype",  u"updatekey", u"nullif",     u"errors",          u"buffer"};

enum class TLoadType { Append, Replace, Update };

// Lines that go to the server together, and the memory that their values may take there and back.
constexpr int kBatchLines = 500;
constexpr size_t kBatchBytes = 8 << 20;

constexpr int kCommitLines = 1000;

// Loads the lines of a text file into a table through one prepared statement.
//
// Lines are sent in batches. The server stops at the first line that it refuses; that line is put aside and
// the batch goes on behind it. Lines that hold a very long value go one by one.
class TSqlLoader {
 public:
  TSqlLoader(TCommand& command, const TTaskParams& params)
      : FCommand(command),
        FStatement(params),
        FSplitter(WideToAnsi(DelimiterText(params.Value(u"delimiter"))),
                  WideToAnsi(QuoteText(params.Value(u"quote")))) {
    const String type = params.Lower(u"loadtype");
    FLoadType = type == u"update"    ? TLoadType::Update
                : type == u"replace" ? TLoadType::Replace
                                     : TLoadType::Append;
    FHeader = params.Yes(u"header");
    FDataFile = params.Value(u"datafile");
    FBadFile = params.Value(u"badfile");
    String null = params.Value(u"nullif");
    if (null.empty()) null = u"(null)";
    if (AnsiSameText(null, u"blanks")) null.clear();
    FNullText = WideToAnsi(null);
    FNullTextLower = WideToAnsi(AnsiLowerCase(null));
    FMaxErrors = params.Number(u"errors", 50);
    FBuffer = params.Number(u"buffer", kCommitLines);
    if (FBuffer <= 0) FBuffer = kCommitLines;
    FBatchSize = std::min(kBatchLines, FBuffer);
  }

  bool Run();

 private:
  void ChooseColumns(TBlockTextReader& reader);
  void Prepare();

  bool LoadLines();
  bool ReadRecord(TBlockTextReader& reader, AnsiView& line);
  void Add(AnsiView line);
  void NoteSurplus(AnsiView line);
  bool IsFaulty(AnsiView line);
  bool MakeFit(AnsiView line);
  void SendBatch();
  void SendInserts(int lines);
  void SendUpdates(int first, int lines);
  void SendAlone(AnsiView line);
  void Commit();
  AnsiView ValueOf(AnsiView field) const {  // "" for what stands for a null
    return field == FNullText || field == FNullTextLower ? AnsiView() : field;
  }

  bool TooManyErrors() const { return FMaxErrors > 0 && FErrors > FMaxErrors; }
  static String Shown(AnsiView line);
  void Report(const String& message);  // in the middle of the load
  void Reject(AnsiView line, const String& error);

  TCommand& FCommand;
  TDataOperator& FData = TDataOperator::GetInstance();
  TLoadStatement FStatement;
  TLoadType FLoadType;
  TLineSplitter FSplitter;
  bool FHeader;
  String FDataFile, FBadFile;
  AnsiString FNullText, FNullTextLower;
  int FMaxErrors, FBuffer;

  std::vector<TLoadColumn>& FColumns = FStatement.Columns;
  std::vector<TDAParam*> FParams;  // of the columns
  String FSql;
  int FBatchSize;
  std::vector<AnsiView> FBatch;  // the lines that wait in the parameters
  int FWaiting = 0;              // of them
  Made<TUniQuery> FAlone;        // for the lines that go alone
  String FAloneSql;
  std::optional<TProgress> FProgress;
  int64_t FLineNo = 0;  // of the last one read, without the header
  int FErrors = 0;
  int64_t FLonger = 0, FFirstLonger = 0;  // lines with more values than columns: how many, and the first
  int64_t FInserted = 0, FCommitted = 0;  // lines
  bool FCommitting = false;
};

void TSqlLoader::ChooseColumns(TBlockTextReader& reader) {
  if (!FHeader) return FStatement.ChooseColumns(nullptr);
  AnsiView line;
  if (!reader.NextBytes(line)) line = {};
  while (!line.empty() && static_cast<uint8_t>(line.back()) <= 32) line.remove_suffix(1);
  FStatement.ChooseColumns(&FSplitter.Split(line));
}

void TSqlLoader::Prepare() {
  TUniQuery& query = FData.Query;
  query.Close();
  query.SetAutoCommit(false);  // else a batch that fails takes all of its lines back
  FSql = FStatement.Sql();
  query.SetSQL(FSql);
  query.Prepare();
  FBatch.resize(static_cast<size_t>(FBatchSize));
  FParams.clear();
  for (const TLoadColumn& column : FColumns) {
    TDAParam& param = *FParams.emplace_back(&query.ParamByName(column.Bind));
    param.SetAsAnsiString({});
    param.ParamType = ptInput;
    param.National = column.IsNational();
    param.SetArraySize(FBatchSize);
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
  const auto report =
      [&](const String& message) {  // on the console, even when the log file cannot be written
        Quietly([&] { FCommand.Log(message); });
      };
  bool loaded = false;
  try {
    const TSessionFormats formats(FData.Connection, TSessionFormats::dmOwn);
    const Finally restore([&] {
      Quietly([&] {
        if (FData.Connection.GetInTransaction()) FData.Connection.Rollback();
      });
      Quietly([&] { FData.Query.Close(); });
      Quietly([&] { FData.Query.SetAutoCommit(true); });
    });
    loaded = LoadLines();
  } catch (const std::exception& e) {
    FProgress.reset();
    report(ErrorText(e));
    // A server that is lost before it answers may have committed.
    const bool doubtful = FCommitting && !FData.Connected();
    if (FInserted > 0)
      report(Format(u"%d records %s taken back, %d had been committed.", FInserted - FCommitted,
                    doubtful ? u"may have been" : u"were", FCommitted));
  }
  report(loaded ? u"Load succeeded." : u"Load failed.");
  return loaded;
}

// The rows of a table that is replaced go in the transaction of the first new ones, so that a load that
// brings nothing in leaves them.
bool TSqlLoader::LoadLines() {
  TBlockTextReader reader(FDataFile);
  if (reader.IsUtf16())
    throw Exception(u"The data file is UTF-16 text; load reads text in the system's code page.");
  ChooseColumns(reader);
  if (!FStatement.Identity.empty())
    FCommand.Log(Format(
        u"The database numbers column %s. To load the numbers of the file, run before the load: "
        u"%s; and after it: %s;",
        FStatement.Identity, FStatement.IdentitySql(kTakesNumbers), FStatement.IdentitySql(kNumbersOnwards)));
  reader.BeforeRead = [&] { SendBatch(); };
  if (IsRegularFile(FBadFile)) DeleteFile(FBadFile);
  const int skipped = FHeader ? 1 : 0;
  FProgress.emplace(GetFileLineCount(FDataFile).LineCount - skipped);
  FData.Connection.StartTransaction();
  if (FLoadType == TLoadType::Replace) FData.Run(FStatement.DeleteAllSql());
  Prepare();

  AnsiView line;
  int64_t done = 0;
  while (!TooManyErrors() && ReadRecord(reader, line)) {
    FLineNo = reader.LineNo - skipped;
    Add(line);
    if (++done % FBuffer != 0) continue;
    SendBatch();
    if (TooManyErrors()) break;
    Commit();
    FData.Connection.StartTransaction();
  }
  SendBatch();
  const int64_t tried = FInserted + FErrors;  // lines of the last batch may be left
  const bool complete = !TooManyErrors() || (tried == done && !reader.NextBytes(line));
  if (!complete) Report(u"Maxinum error count exceeded.");
  FProgress->Finish(complete ? FLineNo : tried);
  const bool nothing = FInserted == 0 && FErrors > 0;
  const bool keepsOld = FLoadType == TLoadType::Replace && nothing;
  if (!keepsOld) Commit();
  FCommand.Log(Format(u"%d records", tried));
  if (FErrors > 0) FCommand.Log(Format(u"%d of them rejected", FErrors));
  if (FLonger > 0)
    FCommand.Log(
        Format(u"More fields than the %d columns: %d records, the first in line %d of the file. "
               u"The surplus was not loaded; if a value holds the delimiter, the file needs a quote.",
               FStatement.FieldCount, FLonger, FFirstLonger));
  if (keepsOld) FCommand.Log(u"No record could be loaded; the table is as it was.");
  return complete && !nothing;
}

// A line, and those behind it that a value in quotes goes on in.
bool TSqlLoader::ReadRecord(TBlockTextReader& reader, AnsiView& line) {
  if (!reader.NextBytes(line)) return false;
  FSplitter.Split(line);
  while (FSplitter.IsOpen() && reader.NextInQuotes(line, FSplitter.Quote())) FSplitter.Split(line);
  return true;
}

void TSqlLoader::Add(AnsiView line) {
  if (IsFaulty(line)) return;
  for (const size_t blank : FSplitter.BlankFields())
    if (std::ranges::any_of(FColumns, [&](const TLoadColumn& c) { return c.Field == blank && c.IsFixed(); }))
      FSplitter.KeepBlank(blank);
  const std::vector<AnsiView>& fields = FSplitter.Fields();
  bool fits = true;
  for (size_t i = 0; i < FColumns.size(); ++i) fits &= FColumns[i].Takes(fields[FColumns[i].Field]);
  if (!fits && !MakeFit(line)) return;
  for (size_t i = 0; i < FColumns.size(); ++i)
    FParams[i]->Values(FWaiting).SetAsAnsiString(ValueOf(fields[FColumns[i].Field]));
  FBatch[static_cast<size_t>(FWaiting++)] = line;
  if (FWaiting == FBatchSize) SendBatch();
}

// A delimiter within a value shifts those behind it.
void TSqlLoader::NoteSurplus(AnsiView line) {
  const auto surplus = std::span(FSplitter.Fields()).subspan(FStatement.FieldCount);
  if (std::ranges::all_of(surplus, &AnsiView::empty)) return;
  if (FLonger++ == 0) FFirstLonger = FLineNo + FHeader - std::ranges::count(line, '\n');
}

// Changes the batch and the statement for a line that they do not take. False: the line needs no place any more.
bool TSqlLoader::MakeFit(AnsiView line) {
  const std::vector<AnsiView>& fields = FSplitter.Fields();
  bool changed = false, alone = false;
  size_t bytes = 0;
  for (size_t i = 0; i < FColumns.size(); ++i) {
    TLoadColumn& column = FColumns[i];
    const AnsiView value = ValueOf(fields[column.Field]);
    if (value.size() > column.LongestInBatch)
      alone = true;
    else if (value.size() > column.Room)
      column.Room = std::min(std::bit_ceil(value.size()), column.LongestInBatch);
    bytes += column.Room;
    changed |= column.TakeTimeForm(value);
  }
  const int most = static_cast<int>(std::max<size_t>(kBatchBytes / bytes, 1));
  changed |= most < FBatchSize;
  FBatchSize = std::min(FBatchSize, most);
  if (changed || alone) SendBatch();
  if (TooManyErrors()) return false;
  if (changed) Prepare();
  if (alone) SendAlone(line);
  return !alone;
}

// Rejects a line that cannot go to the server.
bool TSqlLoader::IsFaulty(AnsiView line) {
  const size_t fields = FSplitter.Fields().size();
  const bool tooShort = fields < FStatement.FieldCount;
  if (!FSplitter.IsOpen() && !FSplitter.IsTorn() && !tooShort && IsValidAnsi(line)) {
    if (fields > FStatement.FieldCount) NoteSurplus(line);
    return false;
  }
  SendBatch();  // errors are told in the order of the lines
  if (TooManyErrors()) return true;
  if (FSplitter.IsOpen()) {
    Reject(line, Format(u"The quotes that open in line %d are never closed.", FLineNo + FHeader));
  } else if (FSplitter.IsTorn()) {
    Reject(line, u"Text follows on closing quotes without a delimiter; quotes in a value are written twice.");
  } else if (tooShort) {
    Report(u"Field data is not enough:  " + Shown(line));
    ++FErrors;
  } else {
    Reject(line, u"The line is not valid text in the system's code page.");
  }
  return true;
}

void TSqlLoader::SendBatch() {
  const int lines = std::exchange(FWaiting, 0);
  if (lines == 0) return;
  for (size_t i = 0; i < FColumns.size(); ++i) FParams[i]->Size = static_cast<int>(FColumns[i].Room);
  if (FLoadType == TLoadType::Update)
    SendUpdates(0, lines);
  else
    SendInserts(lines);
  FProgress->Step(TooManyErrors() ? FInserted + FErrors : FLineNo);  // the rest was not tried
}

void TSqlLoader::SendInserts(int lines) {
  for (int next = 0; next < lines && !TooManyErrors();) {
    try {
      FData.Query.ExecuteIters(lines - next, next);
      FInserted += lines - next;
      break;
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

// The count of changed rows does not tell at which line the server stopped: a line may change several. So the
// lines are taken back and sent again in two halves, until the faulty one is alone.
void TSqlLoader::SendUpdates(int first, int lines) {
  constexpr StringView kBeforeLines = u"before_lines";
  if (TooManyErrors()) return;
  if (lines > 1) FData.Connection.Savepoint(String(kBeforeLines));
  try {
    FData.Query.ExecuteIters(lines, first);
    FInserted += lines;
    return;
  } catch (const Exception& e) {
    if (!FData.Connected()) throw;
    if (lines == 1) return Reject(FBatch[static_cast<size_t>(first)], e.Message());
  }
  FData.Connection.RollbackToSavepoint(String(kBeforeLines));
  SendUpdates(first, lines / 2);
  SendUpdates(first + lines / 2, lines - lines / 2);
}

void TSqlLoader::SendAlone(AnsiView line) {
  if (const String sql = FStatement.Sql(&FSplitter.Fields()); FAloneSql != sql) {
    FAlone.SetConnection(&FData.Connection);
    FAlone.SetAutoCommit(false);
    FAlone.SetSQL(FAloneSql = sql);
  }
  try {
    for (const TLoadColumn& column : FColumns)
      column.Put(ValueOf(FSplitter.Fields()[column.Field]), FAlone.ParamByName(column.Bind));
    FAlone.Execute();
    ++FInserted;
  } catch (const Exception& e) {
    if (!FData.Connected()) throw;
    Reject(line, e.Message());
  }
  for (const TLoadColumn& column : FColumns) FAlone.ParamByName(column.Bind).Clear();
  FProgress->Step(FLineNo);
}

// --- Messages

// A line as messages show it.
String TSqlLoader::Shown(AnsiView line) {
  constexpr size_t kMost = 64 << 10;
  if (line.size() <= kMost) return AnsiToWide(line);
  return AnsiToWide(line.substr(0, AnsiCut(line, kMost))) + Format(u"... (%d bytes)", line.size());
}

void TSqlLoader::Report(const String& message) {
  FProgress->EndLine();
  FCommand.Log(message);
}

void TSqlLoader::Reject(AnsiView line, const String& error) {
  ++FErrors;
  Report(u"sql  : " + FSql);
  FCommand.Log(u"data : " + Shown(line));
  FCommand.Log(u"error: " + error);
  if (FBadFile.empty()) return;
  TFileStream file(FBadFile, TFileMode::Append);
  file.WriteExact(line.data(), line.size());
  file.WriteExact("\r\n", 2);
}

bool IsSameFile(const String& a, const String& b) {
  std::error_code none;
  return !a.empty() && std::filesystem::equivalent(FileNameToBytes(a), FileNameToBytes(b), none);
}

}  // namespace

void TLoadCmd::Run(const std::vector<String>& words) {
  const TTaskParams params(*this, words, kParams);
  if (!TDataOperator::GetInstance().Connected()) return Log(u"Please logon before load data.");
  if (params.Lower(u"loadtype") == u"update" &&
      !params.Require({{u"updatekey", u"Please set \"updatekey\"."}}))
    return;
  if (!params.Require({{u"table", u"Please set table."}, {u"datafile", u"Please set datafile."}})) return;
  if (!FileExists(params.Value(u"datafile"))) return Log(params.Value(u"datafile") + u" not exists.");
  if (!params.Require({{u"delimiter", u"Please set delimiter."}})) return;
  if (IsSameFile(params.Value(u"badfile"), params.Value(u"datafile")))
    return Log(u"badfile is the data file itself.");
  Log(u"Load (" + params.Value(u"table") + u") ......");
  LogElapsed(*this, [&] { TSqlLoader(*this, params).Run(); });
}

}  // namespace tervak

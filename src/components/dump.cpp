#include "tervak/components/dump.h"

#include <algorithm>

#include "tervak/common/text_file.h"
#include "tervak/components/implicit_use.h"
#include "tervak/components/metadata_dataset.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Settings

void TDADump::SetConnection(TCustomDAConnection* connection) { Refer(FConnection, connection); }

void TDADump::Notification(TComponent* component, TOperation operation) {
  if (operation == TOperation::Remove && component == FConnection) FConnection = nullptr;
  TComponent::Notification(component, operation);
}

void TDADump::AssignTo(TPersistent& target) const {
  auto* other = dynamic_cast<TDADump*>(&target);
  if (!other) return TComponent::AssignTo(target);
  other->TableNames = TableNames;
  other->SetConnection(FConnection);
  other->SQL = SQL;
  other->GenerateHeader = GenerateHeader;
  other->AddDrop = AddDrop;
  other->QuoteNames = QuoteNames;
  other->CompleteInsert = CompleteInsert;
  other->Debug = Debug;
}

// --- Values

void TDADump::AppendText(String& line, StringView text, const TCRFieldDesc&) const {
  AppendLiteral(line, text);
}

void TDADump::AppendLiteral(String& line, StringView text) {
  line += u'\'';
  for (size_t at = 0;;) {
    const size_t next = text.find(u'\'', at);
    line += text.substr(at, next - at);
    if (next == StringView::npos) break;
    line += u"''";
    at = next + 1;
  }
  line += u'\'';
}

static const TFormatSettings PlainSettings;  // "." and ":", whatever the program shows

void TDADump::AppendReal(String& line, double value, const TCRFieldDesc&) const {
  line += FloatToExactStr(value, false, PlainSettings);
}

void TDADump::AppendValue(String& line, TCustomDADataSet& data, TField& field, String& buffer,
                          std::vector<TLongValue>& longValues) const {
  if (field.IsNull()) {
    line += u"NULL";
    return;
  }
  const auto& column = static_cast<const TCRFieldDesc&>(*data.GetFieldDescByNo(field.FieldNo()));
  if (const auto exact = data.RecordSet()->GetExactValue(&column, data.GetActiveRecBuf());
      !exact.Text.empty()) {
    if (exact.DataType == dtFMTBCD)
      line += StringReplace(exact.Text, String(1, FormatSettings.DecimalSeparator), u".");
    else
      AppendTime(line, exact.Text);
    return;
  }
  const auto quoteTime = [&](const char16_t* format) {
    AppendTime(line, FormatDateTime(format, field.AsDateTime(), PlainSettings));
  };
  const auto addVariable = [&](const Variant& value) {
    longValues.push_back({value, &column});
    line += OfVariable(u"LONG" + IntToStr(longValues.size()), column);
  };
  switch (field.DataType()) {
    case ftSmallint:
    case ftInteger:
    case ftWord:
    case ftByte:
    case ftShortint:
    case ftLongWord:
    case ftAutoInc:
    case ftLargeint:
      line += IntToStr(field.AsLargeInt());
      break;
    case ftBoolean:
      line += field.AsBoolean() ? u"-1" : u"0";
      break;
    case ftFloat:
    case ftSingle:
    case ftExtended:
      AppendReal(line, field.AsFloat(), column);
      break;
    case ftCurrency:
    case ftBCD:
      line += CurrToStr(field.AsCurrency(), PlainSettings);
      break;
    case ftFMTBcd:
      line += BcdToStr(field.AsBCD(), PlainSettings);
      break;
    case ftDate:
      quoteTime(u"yyyy-mm-dd");
      break;
    case ftTime:
      quoteTime(u"hh:nn:ss");
      break;
    case ftDateTime:
      quoteTime(u"yyyy-mm-dd hh:nn:ss");
      break;
    case ftTimeStamp: {
      const TSQLTimeStamp value = field.AsSQLTimeStamp();
      AppendTime(line,
                 SQLTimeStampToStr(value.Fractions ? u"yyyy-mm-dd hh:nn:ss.zzz" : u"yyyy-mm-dd hh:nn:ss",
                                   value, PlainSettings));
      break;
    }
    case ftBytes:
    case ftVarBytes:
    case ftBlob:
    case ftGraphic:
    case ftTypedBinary:
    case ftOraBlob:
      if (const Bytes bytes = field.AsBytes(); bytes.empty()) {
        line += EmptyLob(false);
      } else if (IsTooLong(bytes)) {
        addVariable(bytes);
      } else {
        line += u'\'';
        AppendHex(line, bytes);
        line += u'\'';
      }
      break;
    default:
      field.ReadText(buffer);
      if (column.Fixed) buffer.erase(buffer.find_last_not_of(u' ') + 1);
      if (buffer.empty() && field.IsBlob())
        line += EmptyLob(true);
      else if (IsTooLong(buffer, column))
        addVariable(buffer);
      else
        AppendText(line, buffer, column);
  }
}

// --- Backup

void TDADump::Add(StringView line) {
  if (!FStream) {
    SQL.Add(String(line));
    return;
  }
  AnsiString text = WideToAnsi(line);
  text += "\r\n";
  FStream->WriteExact(text.data(), text.size());
}

void TDADump::BackupToStream(TStream& stream, const String& query) {
  const ScopedValue use(FStream, &stream);
  BackupQuery(query);
}

void TDADump::BackupToFile(const String& name, const String& query) {
  TFileStream stream(name, TFileMode::Create);
  BackupToStream(stream, query);
}

void TDADump::BackupQuery(const String& text) {
  const String query = Trim(text);
  if (!query.empty() && TableNames.Count() > 1)
    throw Exception(u"To execute BackupQuery TableNames must have not more than one table");
  TImplicitUse use(FConnection);
  SQL.BeginUpdate();
  const Finally update([&] { SQL.EndUpdate(); });
  SQL.Clear();
  if (GenerateHeader) {
    TStrings header;
    header.SetText(GetHeader());
    for (size_t i = 0; i < header.Count(); ++i) Add(header[i]);
  }
  WithSession(
      [&] { BackupTables(query.empty() ? ChooseTables() : std::vector{TableOfQuery(query)}, query); });
}

std::vector<TDADump::TDumpTable> TDADump::ChooseTables() const {
  const TSQLInfo& sqlInfo = FConnection->InternalConnection()->GetSQLInfo();
  std::vector<TDumpTable> tables;
  for (size_t i = 0; i < TableNames.Count(); ++i)
    tables.push_back({sqlInfo.NormalizeName(TableNames[i], QuoteNames, false)});
  if (!tables.empty()) return tables;
  Made<TDAMetaData> all;
  all.SetConnection(FConnection);
  all.SetMetaDataKind(u"tables");
  all.Restrictions().SetText(u"SCOPE=LOCAL\nTABLE_TYPE=TABLE");
  for (all.Open(); !all.Eof(); all.Next()) {
    const String name = all.FieldByName(u"TABLE_NAME").AsString();
    tables.push_back({QuoteNames ? sqlInfo.Quote(name) : sqlInfo.QuoteIfNeed(name)});
  }
  return tables;
}

TDADump::TDumpTable TDADump::TableOfQuery(const String& query) const {
  const TSQLInfo& sqlInfo = FConnection->InternalConnection()->GetSQLInfo();
  TCRTablesInfo tables;
  sqlInfo.ParseTablesInfo(query, tables);
  if (tables.Count() != 1) throw Exception(u"Query must contain one table");
  return {sqlInfo.NormalizeName(tables[0].TableName, QuoteNames, false)};
}

// As far as that goes; the keys that do not allow it have to rest.
std::vector<size_t> TDADump::ParentsFirst(size_t tables, const std::vector<TForeignKey>& keys,
                                          std::vector<const TForeignKey*>& resting) {
  enum TState : uint8_t { kNew, kBegun, kDone };
  std::vector<TState> states(tables);
  std::vector<size_t> order;
  const std::function<void(size_t)> visit = [&](size_t table) {
    states[table] = kBegun;
    for (const TForeignKey& key : keys) {
      if (key.Child != table) continue;
      if (states[key.Parent] == kBegun) resting.push_back(&key);
      if (states[key.Parent] == kNew) visit(key.Parent);
    }
    states[table] = kDone;
    order.push_back(table);
  };
  for (size_t table = 0; table < tables; ++table)
    if (states[table] == kNew) visit(table);
  return order;
}

void TDADump::BackupTables(std::vector<TDumpTable> tables, const String& query) {
  const std::vector<TForeignKey> keys = ReadDictionary(tables);
  std::vector<const TForeignKey*> resting;
  const std::vector<size_t> order = ParentsFirst(tables.size(), keys, resting);
  if (AddDrop)  // rows of other tables stay, whatever they refer to meanwhile
    for (const TForeignKey& key : keys)
      if (key.Child == kOutside) resting.push_back(&key);

  Own<TCustomDADataSet> rows;  // of the query
  if (!query.empty()) {
    rows = OpenRows(tables[0], query);
    bool hasNumbers = false;
    for (const TFieldDesc* column : rows->RecordSet()->Fields())
      hasNumbers |= column->ActualName() == tables[0].Numbered;
    if (!hasNumbers) tables[0].TakeNumbers = tables[0].NumberAgain = {};
  }

  // First what needs the right to alter the tables: without it, nothing is deleted.
  for (const TDumpTable& table : tables)
    if (!table.TakeNumbers.empty()) Add(table.TakeNumbers);
  for (const TForeignKey* key : resting) Add(key->Rest);
  Add({});
  if (AddDrop)
    for (auto table = order.rbegin(); table != order.rend(); ++table)
      Add(u"DELETE FROM " + tables[*table].Name + u";");
  int number = 0;
  for (const size_t table : order) {
    if (number > 0) Add({});
    const Own<TCustomDADataSet> data = query.empty() ? OpenRows(tables[table], {}) : std::move(rows);
    BackupRows(tables[table], *data, !query.empty(), ++number, static_cast<int>(tables.size()));
  }
  for (const TForeignKey* key : resting) Add(key->Check);
  for (const TForeignKey* key : resting) Add(key->PutBack);
  for (const TDumpTable& table : tables)
    if (!table.NumberAgain.empty()) Add(table.NumberAgain);
}

Own<TCustomDADataSet> TDADump::OpenRows(const TDumpTable& table, const String& query) {
  Own<TCustomDADataSet> data = FConnection->CreateDataSet();
  data->SetReadOnly(true);
  data->SetUniDirectional(true);
  data->Options.QueryRecCount = static_cast<bool>(OnBackupProgress);
  data->Options.SetTrimFixedChar(false);  // trimming takes CHR(0), too
  data->CheckRecordSet();
  PrepareQuery(*data);
  data->SetSQL(query.empty() ? u"SELECT * FROM " + table.Name : query);
  data->Open();
  return data;
}

void TDADump::BackupRows(const TDumpTable& table, TCustomDADataSet& data, bool withNames, int number,
                         int count) {
  const auto isMade = [&](const TFieldDesc& column) {
    return std::ranges::find(table.Made, column.ActualName()) != table.Made.end();
  };
  for (const TFieldDesc* column : data.RecordSet()->Fields())
    if (!CanWrite(*column) && !isMade(*column))
      throw Exception(Format(u"A dump cannot hold the values of column %s", column->Name()));

  const TSQLInfo& sqlInfo = data.GetSQLInfo();
  std::vector<TField*> fields;
  String names;
  for (TField* field : data.Fields()) {
    const TFieldDesc& column = *data.GetFieldDescByNo(field->FieldNo());
    if (isMade(column)) continue;
    fields.push_back(field);
    const String& name = column.ActualName();  // not its alias
    names += (names.empty() ? u"" : u", ") + (QuoteNames ? sqlInfo.Quote(name) : sqlInfo.QuoteIfNeed(name));
  }
  String prefix = u"INSERT INTO " + table.Name;
  if (CompleteInsert || withNames || !table.Made.empty()) prefix += u"(" + names + u")";
  prefix += u" VALUES (";
  const int64_t total = data.GetRecordCount();
  const bool hasLobs = std::ranges::any_of(fields, [](TField* field) { return field->IsBlob(); });
  String line, buffer;
  std::vector<TLongValue> longValues;
  std::vector<TField*> inPieces;
  for (int64_t row = 1; !data.Eof(); data.Next(), ++row) {
    line = prefix;
    for (TField* field : fields) {
      if (line.size() > prefix.size()) line += u", ";
      const StringView begin = hasLobs ? BeginOfPieces(table, data, *field) : StringView();
      if (!begin.empty()) {
        line += begin;
        inPieces.push_back(field);
      } else {
        AppendValue(line, data, *field, buffer, longValues);
      }
    }
    line += u");";
    const bool isPlain = longValues.empty() && inPieces.empty();
    Add(isPlain ? line : WithVariables(line, longValues, !inPieces.empty()));
    longValues.clear();
    if (!inPieces.empty()) AddPieces(table, data, inPieces);
    inPieces.clear();
    if (hasLobs) RowIsWritten(data);
    if (OnBackupProgress)
      OnBackupProgress(*this, table.Name, number, count, static_cast<int>(row * 100 / std::max(total, row)));
    if (Freed()) Abort();  // the stream may have gone, too
  }
}

// --- Restore

void TDADump::Restore() {
  String text = SQL.Text();
  const auto end = static_cast<int64_t>(text.find_last_not_of(u" \t\r\n;/")) + 1;  // of the last statement
  const Own<TDAScript> script = CreateScript();
  script->SetConnection(FConnection);
  script->Open(std::move(text));
  RestoreScript(*script, [end](TDAScript& s) {
    return static_cast<int>(std::min<int64_t>((s.Place().EndPos + 1) * 100 / end, 100));
  });
}

void TDADump::RestoreFromFile(const String& name) {
  const TTextFile file(name);
  const Own<TDAScript> script = CreateScript();
  script->SetConnection(FConnection);
  script->Open(file.Input());
  RestoreScript(*script, [&](TDAScript&) { return file.PercentRead(); });
}

namespace {

// The transaction of a restore, and what is changed about the tables while it runs.
class TRestore {
 public:
  struct TPutBack {
    String Restored, Undone, Anyhow;  // statements
  };
  TRestore(TCustomDAConnection& connection, std::function<void(const String&)> run)
      : FConnection(connection),
        FRun(std::move(run)),
        FOwnsTransaction(connection.AutoCommit() && !connection.GetInTransaction()) {
    if (FOwnsTransaction) connection.StartTransaction();
    SetSavepoint();
  }
  void IsChanged(const TPutBack& putBack) {
    FChanged.push_back(putBack);
    SetSavepoint();  // to alter a table has ended the transaction
  }
  // Whether a statement of the dump puts something back. That commits the rows, even when it fails.
  bool PutsBack(const String& statement, bool done) {
    const auto found = std::ranges::find_if(
        FChanged, [&](const TPutBack& each) { return each.Restored == Trim(statement); });
    if (found == FChanged.end()) return false;
    for (TPutBack& each : FChanged) each.Undone = each.Restored;
    if (done) FChanged.erase(found);
    return true;
  }
  void Finish() {
    const String missing = PutBack(&TPutBack::Restored);
    if (FOwnsTransaction) FConnection.Commit();
    if (!missing.empty()) throw Exception(missing);
  }
  // `altered`: the statement that failed was to alter a table, which has ended the transaction.
  void Undo(bool altered) {
    String missing;
    try {
      FOwnsTransaction ? FConnection.Rollback() : FConnection.RollbackToSavepoint(kSavepoint);
    } catch (const Exception& error) {
      if (!altered && FConnection.LostSessions() == FLostSessions)
        missing = u"What was restored could not be taken back: " + error.Message() + u"\r\n";
    }
    missing += PutBack(&TPutBack::Undone);
    if (!missing.empty()) throw Exception(Trim(missing));
  }

 private:
  static constexpr const char16_t* kSavepoint = u"TERVAK_RESTORE";

  void SetSavepoint() {
    if (!FOwnsTransaction) FConnection.Savepoint(kSavepoint);
  }
  // Returns what is to be said when that fails.
  String PutBack(String TPutBack::*statement) {
    String missing;
    for (const TPutBack& each : std::exchange(FChanged, {})) {
      try {
        try {
          FRun(each.*statement);
        } catch (const EDAError&) {
          FRun(each.Anyhow);
        }
      } catch (const Exception& error) {
        missing += u"\r\n" + error.Message() + u"\r\n" + each.*statement;
      }
    }
    if (missing.empty()) return {};
    return u"The tables are not yet as they were. Run this to put back their keys and numbers:" + missing;
  }

  TCustomDAConnection& FConnection;
  std::function<void(const String&)> FRun;
  bool FOwnsTransaction;
  int FLostSessions = FConnection.LostSessions();
  std::vector<TPutBack> FChanged;
};

}  // namespace

void TDADump::RestoreScript(TDAScript& script, const std::function<int(TDAScript&)>& percent) {
  const InUse session(FConnection);  // handlers may free it
  const TImplicitUse use(FConnection);
  WithFormats([&] { RunRestore(script, percent); });
}

void TDADump::RunRestore(TDAScript& script, const std::function<int(TDAScript&)>& percent) {
  TRestore restore(*FConnection, [&](const String& statement) {
    const Own<TDAScript> single = CreateScript();
    single->SetConnection(FConnection);
    single->ScanParams = false;
    single->Open(statement);
    single->Execute();
  });
  bool failed = false, aborted = false, altered = false;
  script.ScanParams = false;
  script.SetDebug(Debug);
  script.AfterExecute = [&](TDAScript& s, const String& sql) {
    if (!std::exchange(failed, false)) {
      if (const String putBack = PutBackOf(sql, pbRestored); !putBack.empty())
        restore.IsChanged({putBack, PutBackOf(sql, pbUndone), PutBackOf(sql, pbAnyhow)});
      else
        restore.PutsBack(sql, true);
    }
    if (OnRestoreProgress) OnRestoreProgress(*this, percent(s));
    if (!Freed()) return;
    aborted = true;
    s.BreakExec();
  };
  script.OnError = [&](TDAScript&, Exception& error, const String& sql, TErrorAction& action) {
    failed = true;
    altered = restore.PutsBack(sql, false) || !PutBackOf(sql, pbRestored).empty();
    if (OnError) OnError(*this, error, sql, action);
    if (Freed()) action = eaAbort;
    aborted = action == eaAbort;
  };
  try {
    script.Execute();
  } catch (const Exception& error) {
    try {
      restore.Undo(altered);
    } catch (const Exception& more) {
      throw Exception(error.Message() + u"\r\n" + more.Message());
    }
    throw;
  }
  aborted ? restore.Undo(altered) : restore.Finish();
}

}  // namespace tervak

#include "components/dump.h"

#include "components/implicit_use.h"
#include "components/metadata_dataset.h"
#include "runtime/hex.h"
#include "runtime/scoped_value.h"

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

void TDADump::AppendText(String& line, StringView text) const {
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

void TDADump::AppendReal(String& line, double value) const {
  String text = FloatToStr(value, 15, PlainSettings);
  if (StrToFloat(text, PlainSettings) != value) text = FloatToStr(value, 17, PlainSettings);
  line += text;
}

void TDADump::AppendValue(String& line, TCustomDADataSet& data, TField& field, String& buffer,
                          std::vector<Variant>& longValues) const {
  if (field.IsNull()) {
    line += u"NULL";
    return;
  }
  if (const auto exact =
          data.RecordSet()->GetExactValue(data.GetFieldDescByNo(field.FieldNo()), data.GetActiveRecBuf());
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
    longValues.push_back(value);
    line += u"LONG" + IntToStr(longValues.size());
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
      AppendReal(line, field.AsFloat());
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
      if (buffer.empty() && field.IsBlob())
        line += EmptyLob(true);
      else if (IsTooLong(buffer))
        addVariable(buffer);
      else
        AppendText(line, buffer);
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
  if (!query.empty()) return BackupTable({}, query, 1, 1);

  const TSQLInfo& sqlInfo = FConnection->InternalConnection()->GetSQLInfo();
  std::vector<String> names;
  if (TableNames.Count() > 0) {
    for (size_t i = 0; i < TableNames.Count(); ++i)
      names.push_back(sqlInfo.NormalizeName(TableNames[i], QuoteNames, false));
  } else {
    Made<TDAMetaData> tables;
    tables.SetConnection(FConnection);
    tables.SetMetaDataKind(u"tables");
    tables.Restrictions().SetText(u"SCOPE=LOCAL\nTABLE_TYPE=TABLE");
    for (tables.Open(); !tables.Eof(); tables.Next()) {
      const String name = tables.FieldByName(u"TABLE_NAME").AsString();
      names.push_back(QuoteNames ? sqlInfo.Quote(name) : sqlInfo.QuoteIfNeed(name));
    }
  }
  for (size_t i = 0; i < names.size(); ++i)
    BackupTable(names[i], {}, static_cast<int>(i) + 1, static_cast<int>(names.size()));
}

void TDADump::BackupTable(String table, const String& query, int number, int count) {
  const Own<TCustomDADataSet> data = FConnection->CreateDataSet();
  data->SetReadOnly(true);
  data->SetUniDirectional(true);
  data->Options.QueryRecCount = static_cast<bool>(OnBackupProgress);
  data->CheckRecordSet();
  data->SetSQL(query.empty() ? u"SELECT * FROM " + table : query);
  data->Open();
  for (const TFieldDesc* column : data->RecordSet()->Fields())
    if (!CanWrite(*column))
      throw Exception(Format(u"A dump cannot hold the values of column %s", column->Name()));

  const TSQLInfo& sqlInfo = data->GetSQLInfo();
  if (table.empty()) {
    const TCRTablesInfo& tables = data->RecordSet()->TablesInfo();
    if (tables.Count() != 1) throw Exception(u"Query must contain one table");
    table = sqlInfo.NormalizeName(tables[0].TableName, QuoteNames, false);
  }
  Add({});
  if (AddDrop) Add(u"DELETE FROM " + table + u";");

  String prefix = u"INSERT INTO " + table;
  if (CompleteInsert || !query.empty()) {
    const char16_t* separator = u"(";
    for (const TField* field : data->Fields()) {
      const auto* const column =
          static_cast<const TCRFieldDesc*>(data->GetFieldDescByNo(field->FieldNo()));  // not its alias
      prefix += separator + (QuoteNames ? sqlInfo.Quote(column->ActualName())
                                        : sqlInfo.QuoteIfNeed(column->ActualName()));
      separator = u", ";
    }
    prefix += u")";
  }
  prefix += u" VALUES (";
  const int64_t total = data->GetRecordCount();
  String line, buffer;
  std::vector<Variant> longValues;
  for (int64_t row = 1; !data->Eof(); data->Next(), ++row) {
    line = prefix;
    for (TField* field : data->Fields()) {
      if (line.size() > prefix.size()) line += u", ";
      AppendValue(line, *data, *field, buffer, longValues);
    }
    line += u");";
    Add(longValues.empty() ? line : WithVariables(line, longValues));
    longValues.clear();
    if (OnBackupProgress)
      OnBackupProgress(*this, table, number, count, static_cast<int>(row * 100 / std::max(total, row)));
  }
}

// --- Restore

void TDADump::RestoreFromFile(const String& name) {
  TStrings lines;
  lines.LoadFromFile(name);
  RestoreText(lines.Text());
}

void TDADump::RestoreText(const String& text) {
  const Own<TDAScript> script = CreateScript();
  script->SetConnection(FConnection);
  script->ScanParams = false;
  script->SetDebug(Debug);
  script->SetSQL(text);
  const auto end = static_cast<int64_t>(text.find_last_not_of(u" \t\r\n;/")) + 1;  // of the last statement
  script->AfterExecute = [&](TDAScript& s, const String&) {
    if (OnRestoreProgress)
      OnRestoreProgress(*this, static_cast<int>(std::min<int64_t>((s.Place().EndPos + 1) * 100 / end, 100)));
  };
  if (OnError)
    script->OnError = [&](TDAScript&, Exception& error, const String& sql, TErrorAction& action) {
      OnError(*this, error, sql, action);
    };
  script->Execute();
}

}  // namespace tervak

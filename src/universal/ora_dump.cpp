#include "tervak/universal/ora_dump.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_properties.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/universal/ora_dictionary.h"
#include "tervak/universal/ora_session_formats.h"
#include "tervak/universal/script.h"

namespace tervak {

Own<TDAScript> TOraDump::CreateScript() { return New<TUniScript>(); }

bool TOraDump::CanWrite(const TFieldDesc& column) const {
  const TDataTypeCode type = column.DataType();
  return type == dtXML ||
         !(IsObjectType(type) || type == dtBFile || type == dtCFile || column.SubDataType() == dtReference);
}

String TOraDump::GetHeader() {
  return u"ALTER SESSION SET NLS_CALENDAR = 'GREGORIAN';\r\n"
         u"ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS';\r\n"
         u"ALTER SESSION SET NLS_TIMESTAMP_FORMAT = 'YYYY-MM-DD HH24:MI:SSXFF';\r\n"
         u"ALTER SESSION SET NLS_TIMESTAMP_TZ_FORMAT = 'YYYY-MM-DD HH24:MI:SSXFF TZH:TZM';\r\n"
         u"ALTER SESSION SET NLS_NUMERIC_CHARACTERS = '.,';\r\n";
}

namespace {

// Of one literal: characters, of up to 4 bytes (5 in UNISTR), and those that CHR writes, each of which makes the
// expression deeper.
constexpr size_t kMostCharacters = 800;
constexpr int kMostCalls = 20;
constexpr StringView kCalled(u"\0\r\n", 3);

// The beginning of a text that one literal takes.
StringView Piece(StringView text) {
  StringView piece = text.substr(0, kMostCharacters);
  if (text.size() > kMostCharacters && (piece.back() & 0xFC00) == 0xD800) piece.remove_suffix(1);
  size_t end = 0;
  for (int calls = 0; calls < kMostCalls; ++calls) {
    end = piece.find_first_of(kCalled, end);
    if (end == piece.npos) return piece;
    ++end;
  }
  return piece.substr(0, end);
}

// The database's own character set may lack what a national text holds.
void AppendNational(String& line, StringView text) {
  line += u"UNISTR('";
  for (const char16_t c : text) {
    if (c == u'\'')
      line += u"''";
    else if (c >= u' ' && c < 127 && c != u'\\')
      line += c;
    else
      line += u'\\' + IntToHex(c, 4);
  }
  line += u"')";
}

bool IsTime(const TCRFieldDesc& column) { return static_cast<const TOCIFieldDesc&>(column).TimeAsText; }

// 2021-03-05 10:11:12.120000 +00:00 -> 2021-03-05 10:11:12.120 +00:00
String WithShortFraction(StringView time) {
  const size_t point = time.find(u'.');
  if (point == time.npos) return String(time);
  const size_t end = std::min(time.find(u' ', point), time.size());
  const size_t digits = time.substr(0, end).find_last_not_of(u'0') - point;
  return String(time.substr(0, digits ? std::min(point + 1 + std::max<size_t>(digits, 3), end) : point)) +
         String(time.substr(end));
}

}  // namespace

void TOraDump::PrepareQuery(TCustomDADataSet& data) {
  for (const int exactText : {prTimeStampAsString, prLocalTimeOffset})
    data.Statement().Command()->SetProp(exactText, true);
  data.RecordSet()->SetProp(prDeferredLobRead, true);
}

bool TOraDump::IsTooLong(StringView text, const TCRFieldDesc& column) const {
  return !IsTime(column) && Piece(text).size() < text.size();
}

void TOraDump::AppendText(String& line, StringView text, const TCRFieldDesc& column) const {
  if (IsTime(column)) return AppendTime(line, WithShortFraction(text));
  if (text.empty()) line += u"' '";  // of a CHAR column, without its blanks; '' would be a null
  const char16_t* separator = u"";
  while (!text.empty()) {
    line += std::exchange(separator, u" || ");
    const size_t plain = std::min(text.find_first_of(kCalled), text.size());
    const StringView part = text.substr(0, std::max<size_t>(plain, 1));
    text.remove_prefix(part.size());
    if (plain == 0)
      line += u"CHR(" + IntToStr(part[0]) + u")";
    else if (column.National && std::ranges::any_of(part, [](char16_t c) { return c > 127; }))
      AppendNational(line, part);
    else
      AppendLiteral(line, part);
  }
}

String TOraDump::OfVariable(const String& name, const TCRFieldDesc& column) const {
  return column.SubDataType() == dtXML ? u"XMLTYPE(" + name + u")" : name;
}

namespace {

StringView LobTypeOf(const TCRFieldDesc& column, bool isText) {
  return column.National ? u"NCLOB" : isText ? u"CLOB" : u"BLOB";
}

void AppendToVariable(String& block, const String& name, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const auto piece = bytes.first(std::min<size_t>(bytes.size(), 16000));
    bytes = bytes.subspan(piece.size());
    block += u"  DBMS_LOB.WRITEAPPEND(" + name + u", " + IntToStr(piece.size()) + u", HEXTORAW('";
    AppendHex(block, piece);
    block += u"'));\r\n";
  }
}

}  // namespace

void TOraDump::AppendToVariable(String& block, const String& name, StringView text,
                                const TCRFieldDesc& column) const {
  while (!text.empty()) {
    const StringView piece = Piece(text);
    text.remove_prefix(piece.size());
    block += u"  DBMS_LOB.APPEND(" + name + u", TO_" + String(LobTypeOf(column, true)) + u"(";
    AppendText(block, piece, column);
    block += u"));\r\n";
  }
}

// A PL/SQL block, whose literals take up to 32767 bytes. The row that pieces follow for is where the session's action
// says: no key is needed to find it, and triggers may change what is inserted.
String TOraDump::WithVariables(const String& insert, const std::vector<TLongValue>& values,
                               bool piecesFollow) const {
  String declare = u"DECLARE\r\n", block = u"BEGIN\r\n", end = u"  " + insert + u"\r\n";
  if (piecesFollow) {
    declare += u"  PLACE ROWID;\r\n";
    block += u"  DBMS_APPLICATION_INFO.SET_ACTION(NULL);\r\n";
    end.insert(end.rfind(u';'), u" RETURNING ROWID INTO PLACE");
    end += u"  DBMS_APPLICATION_INFO.SET_ACTION(ROWIDTOCHAR(PLACE));\r\n";
  }
  for (size_t i = 0; i < values.size(); ++i) {
    const String name = u"LONG" + IntToStr(i + 1);
    const TCRFieldDesc& column = *values[i].Column;
    const Variant& value = values[i].Value;
    declare += u"  " + name + u" " + String(LobTypeOf(column, value.IsStr())) + u";\r\n";
    block += u"  DBMS_LOB.CREATETEMPORARY(" + name + u", TRUE);\r\n";
    if (value.IsStr())
      AppendToVariable(block, name, value.ToString(), column);
    else
      tervak::AppendToVariable(block, name, value.ByteArray());
  }
  return declare + block + end + u"END;\r\n/";
}

// --- Values in pieces

static TOraLob* LobOf(TCustomDADataSet& data, const TField& field) {
  return field.IsBlob() ? dynamic_cast<TOraLob*>(data.GetBlob(field)) : nullptr;
}

StringView TOraDump::BeginOfPieces(const TDumpTable& table, TCustomDADataSet& data, TField& field) {
  TOraLob* const lob = LobOf(data, field);
  if (!lob || !lob->NeedsRead() || lob->MayBeCompressed) return {};
  constexpr uint32_t kLongest = 256 << 10;  // of a value that goes with its row, in characters or bytes
  const auto& column = static_cast<const TCRFieldDesc&>(*data.GetFieldDescByNo(field.FieldNo()));
  return data.WithValues([&]() -> StringView {
    const uint32_t length = lob->LengthLob();
    if (length > kLongest && TakesPieces(table, column)) return EmptyLob(column.DataType() != dtOraBlob);
    lob->ReadLob(length);
    return {};
  });
}

// Not where the server looks at the value while the row is inserted, and not where a row has no fixed place.
bool TOraDump::TakesPieces(const TDumpTable& table, const TCRFieldDesc& column) {
  const String& name = column.ActualName();
  const auto [known, isNew] = FTakesPieces.try_emplace({table.Name, name}, false);
  if (!isNew || table.DictionaryName.second.empty()) return known->second;
  const String ofTable = u"OWNER = " + QuotedStr(table.DictionaryName.first) + u" AND TABLE_NAME = " +
                         QuotedStr(table.DictionaryName.second);
  const auto mentions = [word = AnsiUpperCase(name)](const String& code) {
    return AnsiUpperCase(code).find(word) != String::npos;
  };
  bool isHeap = false, isWatched = false;
  ForEachRow(*Connection(), u"SELECT 1 FROM SYS.ALL_TABLES WHERE IOT_TYPE IS NULL AND " + ofTable,
             [&](const std::vector<String>&) { isHeap = true; });
  ForEachRow(
      *Connection(),
      u"SELECT C.SEARCH_CONDITION FROM SYS.ALL_CONSTRAINTS C WHERE C.CONSTRAINT_TYPE = 'C' AND " + ofTable,
      [&](const std::vector<String>& row) {
        isWatched |= mentions(row[0]) && row[0] != u"\"" + name + u"\" IS NOT NULL";
      });
  ForEachRow(*Connection(), u"SELECT TRIGGER_BODY FROM SYS.ALL_TRIGGERS WHERE TABLE_" + ofTable,
             [&](const std::vector<String>& row) { isWatched |= mentions(row[0]); });
  return known->second = isHeap && !isWatched;
}

void TOraDump::AddPieces(const TDumpTable& table, TCustomDADataSet& data,
                         const std::vector<TField*>& fields) {
  String block;
  for (TField* const field : fields) {
    const auto& column = static_cast<const TCRFieldDesc&>(*data.GetFieldDescByNo(field->FieldNo()));
    const bool isText = column.DataType() != dtOraBlob;
    const String begin = u"DECLARE\r\n  LONG1 " + String(LobTypeOf(column, isText)) +
                         u";\r\nBEGIN\r\n  SELECT " + OracleSQLInfo().QuoteIfNeed(column.ActualName()) +
                         u" INTO LONG1 FROM " + table.Name +
                         u" WHERE ROWID = CHARTOROWID(SYS_CONTEXT('USERENV', 'ACTION')) FOR UPDATE;\r\n";
    const auto add = [&](auto&& append) {
      block = begin;
      append();
      Add(block += u"END;\r\n/");
    };
    data.WithValues([&] {
      if (isText)
        LobOf(data, *field)->ReadPieces([&](StringView piece) {
          add([&] { AppendToVariable(block, u"LONG1", piece, column); });
        });
      else
        LobOf(data, *field)->ReadBytePieces([&](std::span<const uint8_t> piece) {
          add([&] { tervak::AppendToVariable(block, u"LONG1", piece); });
        });
    });
  }
  Add(u"BEGIN\r\n  DBMS_APPLICATION_INFO.SET_ACTION(NULL);\r\nEND;\r\n/");
}

// Rows come in blocks, which would else keep all their values.
void TOraDump::RowIsWritten(TCustomDADataSet& data) {
  for (TField* const field : data.Fields())
    if (TOraLob* const lob = LobOf(data, *field)) lob->ForgetValue();
}

// The session's formats, which the header sets, have no sign, and no zone without a fraction.
void TOraDump::AppendTime(String& line, StringView text) const {
  const bool isStamp = text.find(u'.') != text.npos,
             zoned = text.size() > 6 && text[text.size() - 3] == u':' && text[text.size() - 7] == u' ';
  if (!zoned && !text.starts_with(u'-')) return AppendLiteral(line, text);
  line += zoned ? u"TO_TIMESTAMP_TZ(" : isStamp ? u"TO_TIMESTAMP(" : u"TO_DATE(";
  AppendLiteral(line, text);
  line += u", 'SYYYY-MM-DD HH24:MI:SS";
  if (isStamp) line += u".FF";
  if (zoned) line += u" TZH:TZM";
  line += u"')";
}

// What no NUMBER can be needs the form of a BINARY_DOUBLE.
void TOraDump::AppendReal(String& line, double value, const TCRFieldDesc& column) const {
  if (std::isnan(value)) {
    line += u"BINARY_DOUBLE_NAN";
  } else if (std::isinf(value)) {
    line += value > 0 ? u"BINARY_DOUBLE_INFINITY" : u"-BINARY_DOUBLE_INFINITY";
  } else {
    TDADump::AppendReal(line, value, column);
    const int type = static_cast<const TOCIFieldDesc&>(column).DBType;
    const bool isBinary = type == odBinaryFloat || type == odBinaryDouble;
    if (isBinary && value != 0 && (std::fabs(value) >= 1e125 || std::fabs(value) < 1e-125)) line += u'd';
  }
}

// --- The dictionary

namespace {

using TObjectName = std::pair<String, String>;  // owner and name, as the dictionary spells them

// A foreign key, and the statements about it. Its own name may be another one where the dump is restored.
struct TKeyText {
  String Owner, Child, Parent;  // as statements have them; the owner is an expression
  String Table;                 // as the dictionary spells it
  std::vector<String> Columns, ParentColumns;

  // Finds the key by its columns.
  String Alter(StringView change) const {
    String sql =
        u"BEGIN\r\n  FOR RESTING IN (SELECT CONSTRAINT_NAME FROM SYS.ALL_CONSTRAINTS C WHERE "
        u"CONSTRAINT_TYPE = 'R' AND OWNER = " +
        Owner + u" AND TABLE_NAME = " + QuotedStr(Table);
    for (size_t i = 0; i < Columns.size(); ++i)
      sql +=
          u"\r\n      AND EXISTS (SELECT 1 FROM SYS.ALL_CONS_COLUMNS N WHERE N.OWNER = C.OWNER AND "
          u"N.CONSTRAINT_NAME = C.CONSTRAINT_NAME AND N.POSITION = " +
          IntToStr(i + 1) + u" AND N.COLUMN_NAME = " + QuotedStr(Columns[i]) + u")";
    return sql + u") LOOP\r\n    EXECUTE IMMEDIATE " +
           QuotedStr(u"ALTER TABLE " + Child + u" " + String(change)) +
           u" || ' CONSTRAINT \"' || RESTING.CONSTRAINT_NAME || '\"';\r\n  END LOOP;\r\nEND;\r\n/";
  }

  // Raises while the transaction can still be taken back; to enable the key ends it.
  String Check() const {
    const TSQLInfo& names = OracleSQLInfo();
    String given, equal;
    for (size_t i = 0; i < Columns.size(); ++i) {
      const String column = u"C." + names.QuoteIfNeed(Columns[i]);
      given += column + u" IS NOT NULL AND ";
      equal += (i ? u" AND P." : u"P.") + names.QuoteIfNeed(ParentColumns[i]) + u" = " + column;
    }
    return u"DECLARE\r\n  ORPHANS NUMBER;\r\nBEGIN\r\n  SELECT COUNT(*) INTO ORPHANS FROM " + Child +
           u" C WHERE " + given + u"NOT EXISTS (SELECT 1 FROM " + Parent + u" P WHERE " + equal +
           u");\r\n  IF ORPHANS > 0 THEN\r\n    RAISE_APPLICATION_ERROR(-20000, ORPHANS || " +
           QuotedStr(u" rows of " + Child + u" refer to rows that " + Parent + u" lacks") +
           u");\r\n  END IF;\r\nEND;\r\n/";
  }
};

constexpr StringView kRest = u"DISABLE", kCurrentSchema = u"SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')";

// Alters the identity column of a table, if it is one where the dump is restored.
String AlterIdentity(const String& owner, const String& table, const String& tableSql, const String& column,
                     StringView kind) {
  return u"DECLARE\r\n  REFUSED EXCEPTION;\r\n  PRAGMA EXCEPTION_INIT(REFUSED, -1031);\r\nBEGIN\r\n"
         u"  FOR NUMBERED IN (SELECT COLUMN_NAME FROM SYS.ALL_TAB_IDENTITY_COLS WHERE OWNER = " +
         owner + u" AND TABLE_NAME = " + QuotedStr(table) + u" AND COLUMN_NAME = " + QuotedStr(column) +
         u") LOOP\r\n    EXECUTE IMMEDIATE " +
         QuotedStr(IdentitySql(tableSql, OracleSQLInfo().QuoteIfNeed(column), kind)) +
         u";\r\n  END LOOP;\r\nEXCEPTION\r\n  WHEN REFUSED THEN\r\n    RAISE_APPLICATION_ERROR(-20000, " +
         QuotedStr(u"To keep the numbers of column " + column + u" takes the right to alter table " +
                   tableSql) +
         u");\r\nEND;\r\n/";
}

}  // namespace

String TOraDump::PutBackOf(StringView sql, TPutBack putBack) const {
  const auto with = [&](size_t at, StringView old, StringView now) {
    return Trim(String(sql.substr(0, at)) + String(now) + String(sql.substr(at + old.size())));
  };
  // Editors and transfers change line ends.
  if (sql.starts_with(u"DECLARE") && TrimLeft(sql.substr(7, 30)).starts_with(u"REFUSED EXCEPTION;")) {
    const size_t at = sql.find(kTakesNumbers);
    return at == sql.npos ? String()
                          : with(at, kTakesNumbers, putBack == pbUndone ? kNumbersAlways : kNumbersOnwards);
  }
  if (!sql.starts_with(u"BEGIN")) return {};
  const size_t at = sql.find(String(kRest) + u"' || ' CONSTRAINT \"' || RESTING.");
  return at == sql.npos ? String() : with(at, kRest, putBack == pbAnyhow ? u"ENABLE NOVALIDATE" : u"ENABLE");
}

std::vector<TDADump::TForeignKey> TOraDump::ReadDictionary(std::vector<TDumpTable>& tables) {
  FTakesPieces.clear();
  const TSQLInfo& names = OracleSQLInfo();
  String current;
  ForEachRow(*Connection(), u"SELECT SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA') FROM SYS.DUAL",
             [&](const std::vector<String>& row) { current = row[0]; });
  std::map<TObjectName, size_t> numbers;
  std::set<String> owners;
  for (size_t i = 0; i < tables.size(); ++i) {
    TSQLObjectInfo parts;
    names.SplitObjectName(tables[i].Name, parts);
    if (!parts.DBLink.empty()) continue;
    const String owner = parts.Schema.empty() ? current : names.UnQuote(parts.Schema);
    tables[i].DictionaryName = {owner, names.UnQuote(parts.Name)};
    numbers[tables[i].DictionaryName] = i;
    owners.insert(QuotedStr(owner));
  }
  if (owners.empty()) return {};
  String list;
  for (const String& owner : owners) list += (list.empty() ? u"" : u", ") + owner;
  const auto find = [&](const String& owner, const String& name) {
    const auto found = numbers.find({owner, name});
    return found == numbers.end() ? kOutside : found->second;
  };

  ForEachMadeColumn(*Connection(), list, [&](const std::vector<String>& row) {
    if (const size_t table = find(row[0], row[1]); table != kOutside) tables[table].Made.push_back(row[2]);
  });
  ForEachIdentity(*Connection(), list, [&](const std::vector<String>& row) {
    const size_t found = find(row[0], row[1]);
    if (found == kOutside) return;
    TDumpTable& table = tables[found];
    TSQLObjectInfo parts;
    names.SplitObjectName(table.Name, parts);
    const String owner = parts.Schema.empty() ? String(kCurrentSchema) : QuotedStr(row[0]);
    const auto alter = [&](StringView kind) {
      return AlterIdentity(owner, row[1], table.Name, row[2], kind);
    };
    table.Numbered = row[2];
    table.TakeNumbers = alter(kTakesNumbers);
    table.NumberAgain = alter(kNumbersOnwards);
  });

  struct TKey : TForeignKey {
    TKeyText Text;
  };
  std::map<TObjectName, TKey> keys;
  ForEachRow(*Connection(),
             u"SELECT C.OWNER, C.CONSTRAINT_NAME, C.TABLE_NAME, P.OWNER, P.TABLE_NAME, CC.COLUMN_NAME, "
             u"PC.COLUMN_NAME FROM SYS.ALL_CONSTRAINTS C, SYS.ALL_CONSTRAINTS P, SYS.ALL_CONS_COLUMNS CC, "
             u"SYS.ALL_CONS_COLUMNS PC WHERE C.CONSTRAINT_TYPE = 'R' AND C.STATUS = 'ENABLED' AND P.OWNER = "
             u"C.R_OWNER AND P.CONSTRAINT_NAME = C.R_CONSTRAINT_NAME AND CC.OWNER = C.OWNER AND "
             u"CC.CONSTRAINT_NAME = C.CONSTRAINT_NAME AND PC.OWNER = P.OWNER AND PC.CONSTRAINT_NAME = "
             u"P.CONSTRAINT_NAME AND PC.POSITION = CC.POSITION AND P.OWNER IN (" +
                 list + u") ORDER BY C.OWNER, C.CONSTRAINT_NAME, CC.POSITION",
             [&](const std::vector<String>& row) {
               const size_t parent = find(row[3], row[4]);
               if (parent == kOutside) return;
               TKey& key = keys[{row[0], row[1]}];
               key.Child = find(row[0], row[2]);
               key.Parent = parent;
               const bool isOwn = row[0] == current;
               key.Text.Owner = isOwn ? String(kCurrentSchema) : QuotedStr(row[0]);
               key.Text.Table = row[2];
               key.Text.Child =
                   (isOwn ? String() : names.QuoteIfNeed(row[0]) + u".") + names.QuoteIfNeed(row[2]);
               key.Text.Parent = tables[parent].Name;
               key.Text.Columns.push_back(row[5]);
               key.Text.ParentColumns.push_back(row[6]);
             });
  std::vector<TForeignKey> result;
  for (const auto& [name, key] : keys)
    result.push_back(
        {key.Child, key.Parent, key.Text.Alter(kRest), key.Text.Check(), key.Text.Alter(u"ENABLE")});
  return result;
}

void TOraDump::WithFormats(const std::function<void()>& body) {
  const TSessionFormats formats(*Connection(), TSessionFormats::dmPoint);
  body();
}

void TOraDump::WithSession(const std::function<void()>& body) {
  String zone;
  ForEachRow(*Connection(), u"SELECT SESSIONTIMEZONE FROM SYS.DUAL",
             [&](const std::vector<String>& row) { zone = row[0]; });
  const auto setZone = [&](const String& name) {
    const Own<TCustomDASQL> statement = Connection()->CreateSQL();
    statement->SetSQL(u"ALTER SESSION SET TIME_ZONE = " + QuotedStr(name));
    statement->Execute();
  };
  setZone(u"+00:00");
  const Finally back([&] { Quietly([&] { setZone(zone); }); });
  body();
}

}  // namespace tervak

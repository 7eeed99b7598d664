#include "tervak/tool/load_statement.h"

#include <algorithm>

#include "tervak/runtime/hex.h"

namespace tervak {
namespace {

struct TLongValues {
  StringView ColumnType;
  size_t InBatch;
  TFieldType Type;
};
constexpr TLongValues kLongValues[] = {{u"CLOB", 32767, ftOraClob},   {u"NCLOB", 32767, ftOraClob},
                                       {u"XMLTYPE", 4000, ftOraClob}, {u"LONG", 32767, ftMemo},
                                       {u"BLOB", 4000, ftOraBlob},    {u"LONG RAW", 4000, ftBlob},
                                       {u"", 4000, ftString}};

const TLongValues& LongValuesOf(const String& columnType) {
  for (const TLongValues& row : kLongValues)
    if (row.ColumnType == columnType) return row;
  return *std::prev(std::end(kLongValues));
}

}  // namespace

TTimeForm TimeFormOf(AnsiView text) {
  constexpr AnsiView date = "0000-00-00";
  const bool sign = text.starts_with('-');
  text.remove_prefix(sign);
  for (size_t i = 0; i < date.size(); ++i)
    if (i >= text.size() || (date[i] == '-' ? text[i] != '-' : text[i] < '0' || text[i] > '9')) return {};
  text.remove_prefix(date.size());
  if (!text.empty() && text[0] != ' ') return {};
  const bool zone = text.find_first_of("+-") != AnsiView::npos;
  return {true, sign, zone, zone && text.find('.') != AnsiView::npos};
}

bool TLoadColumn::TakeTimeForm(AnsiView value) {
  if (!GuessTimeForm || value.empty()) return false;
  const TTimeForm form = TimeFormOf(value);
  return std::exchange(TimeForm, form) != form;
}

void TLoadColumn::Put(AnsiView value, TDAParam& param) const {
  const TFieldType type = value.size() > LongestInBatch ? LongType : ftString;
  param.ParamType = ptInput;
  param.National = IsNational();
  param.SetDataType(type);
  if (type != ftBlob && type != ftOraBlob) return param.SetAsAnsiString(value);
  const auto bytes = TryFromHex(value);
  if (!bytes) throw Exception(u"The value of a binary column is not hexadecimal text.");
  param.SetAsBytes(*bytes);
}

TLoadStatement::TLoadStatement(const TTaskParams& params)
    : FTable(TDataOperator::GetInstance().TableName(params.Value(u"table"), params.Value(u"schema"))),
      FTableSql(FTable.Sql(TDataOperator::GetInstance().Connection.Username())),
      FDateFormat(params.Value(u"dateformat")),
      FTimestampFormat(params.Value(u"timestampformat")) {
  if (params.Lower(u"loadtype") == u"update") FUpdateKey = params.Value(u"updatekey");
}

void TLoadStatement::ChooseColumns(const std::vector<AnsiView>* names) {
  using TKnown = TDataOperator::TColumnType;
  const std::vector<TKnown> known = TDataOperator::GetInstance().GetColumnTypes(FTable);
  if (!names && known.empty())
    throw EDatabaseError(u"Table " + FTable.Sql() + u" has no columns that you can see.");
  if (names && names->empty()) throw Exception(u"The first line of the file holds no column names.");

  const std::vector<String> made = TDataOperator::GetInstance().GetMadeColumns(FTable);
  const String identity = TDataOperator::GetInstance().GetIdentity(FTable);
  const auto add = [&](const TKnown& column, const String& sql) {
    const size_t field = FieldCount++;
    if (std::ranges::any_of(made, [&](auto& name) { return AnsiSameText(name, column.Name); })) return;
    const bool isIdentity = AnsiSameText(identity, column.Name);
    if (isIdentity) Identity = sql;
    if (isIdentity && !AnsiSameText(FUpdateKey, column.Name)) return;
    const TLongValues& longValues = LongValuesOf(column.Type);
    const bool isTime = column.Type == u"DATE" || column.IsTimeStamp();
    const bool hasModel = !column.TimeModel(FDateFormat, FTimestampFormat).empty();
    // No column that stands without quotes has a number for its name.
    const String bind = sql == column.Name ? sql : IntToStr(field + 1);
    Columns.push_back({field, column.Name, column.Type, sql, bind, longValues.InBatch, longValues.Type,
                       isTime && !hasModel, isIdentity});
  };
  if (!names) {
    for (const TKnown& column : known) add(column, SqlName(column.Name));
    return;
  }
  for (const AnsiView typed : *names) {
    String name = AnsiToWide(typed);
    auto found = std::find_if(known.begin(), known.end(), [&](auto& k) { return k.Name == name; });
    if (found == known.end()) name = Trim(name);
    if (found == known.end())
      found = std::find_if(known.begin(), known.end(), [&](auto& k) { return AnsiSameText(k.Name, name); });
    if (found == known.end() && !known.empty())
      throw EDatabaseError(u"Table " + FTable.Sql() + u" has no column \"" + name + u"\".");
    const bool special = found != known.end() && SqlName(found->Name) != found->Name;
    add({name, found == known.end() ? String() : found->Type},
        special ? SqlName(found->Name) : SqlNameOf(name));
  }
}

String TLoadStatement::ValueSql(const TLoadColumn& column, bool isLong) const {
  const TDataOperator::TColumnType type{column.Name, column.Type};
  const String bind = u":" + column.Bind;
  if (isLong && column.Type == u"XMLTYPE") return u"XMLTYPE(" + bind + u")";
  const bool isDate = column.Type == u"DATE";
  String model = type.TimeModel(FDateFormat, FTimestampFormat);
  bool zone = type.HasZone();
  if (model.empty() && column.TimeForm.Unloaded) {
    zone = column.TimeForm.HasZone;
    if (column.TimeForm.HasSign) model = u"S";
    model += u"YYYY-MM-DD HH24:MI:SS";
    if (!isDate && (!zone || column.TimeForm.HasFraction)) model += u".FF";
    if (zone) model += u" TZH:TZM";
  }
  if (model.empty()) return bind;
  const StringView function = isDate ? u"to_date(" : zone ? u"to_timestamp_tz(" : u"to_timestamp(";
  return String(function) + bind + u"," + SqlLiteral(model) + u")";
}

String TLoadStatement::KeySql(const TLoadColumn& column, const String& value) const {
  // The server compares a CHAR column without its padding only with another CHAR.
  const StringView type = column.Type == u"CHAR"    ? u"char(2000)"
                          : column.Type == u"NCHAR" ? u"nchar(1000)"
                                                    : u"";
  return column.Sql + u"=" + (type.empty() ? value : u"cast(" + value + u" as " + String(type) + u")");
}

String TLoadStatement::Sql(const std::vector<AnsiView>* alone) const {
  String names, values, changes, key;
  bool isKeyNumbered = false;
  for (const TLoadColumn& column : Columns) {
    const String value = ValueSql(column, alone && (*alone)[column.Field].size() > column.LongestInBatch);
    if (!column.IsIdentity) {
      if (!names.empty()) names += u',', values += u',';
      names += column.Sql;
      values += value;
    }
    if (!FUpdateKey.empty() && AnsiSameText(column.Name, FUpdateKey)) {
      key = KeySql(column, value);
      isKeyNumbered = column.IsIdentity;
    } else {
      changes += (changes.empty() ? u"" : u",") + column.Sql + u"=" + value;
    }
  }
  if (names.empty()) throw Exception(u"The file holds only columns that the database fills.");
  const String insert = u"insert into " + FTableSql + u" (" + names + u") \r\n  Values (" + values + u") ";
  if (FUpdateKey.empty()) return insert;
  if (key.empty())
    throw Exception(u"The update key \"" + FUpdateKey + u"\" is none of the columns that are loaded.");
  if (changes.empty()) changes = names + u"=" + names;
  // A new row would get another number, which a later line may have.
  const String ifMissing =
      isKeyNumbered ? u"raise_application_error(-20000, 'No row has this number.')" : insert;
  return u"begin \r\nupdate " + FTableSql + u" set " + changes + u" \r\n  where " + key +
         u";\r\nif sql%rowcount = 0 then \r\n" + ifMissing + u";\r\nend if;\r\nend;";
}

}  // namespace tervak

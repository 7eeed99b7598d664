// What a stored procedure takes. The server's DBMS_DESCRIBE gives a row for every argument and, behind the
// argument and at a higher level, for what it consists of: the fields of a record, the element of a table.
#include <algorithm>
#include <cmath>

#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

constexpr int kUsualRows = 150, kMostRows = 32767;
constexpr int kTableCode = 251;  // a PL/SQL index-by table

// The columns of the answer, in the order of the call's parameters.
enum TColumn {
  dcOverload,
  dcPosition,
  dcLevel,
  dcName,
  dcCode,
  dcDefault,
  dcInOut,
  dcLength,
  dcPrecision,
  dcScale
};

struct TRow {
  int Overload, Position, Level;
  String Name;
  int Code;
  bool HasDefault;
  int InOut, Length, Precision, Scale;
};

std::vector<TRow> DescribeProcedure(TCRConnection& connection, const String& name,
                                    int mostRows = kUsualRows) {
  const auto command = connection.GetInternalCommand();
  command->SetSQL(
      u"begin sys.dbms_describe.describe_procedure(:object_name, null, null, :overload, :position, :level, "
      u":argument, :datatype, :default, :in_out, :length, :precision, :scale, :radix, :spare);end;");
  TParamDescs& params = command->Params;
  params[0].SetDataType(dtWideString);
  params[0].SetParamType(pdInput);
  params[0].SetSize(static_cast<int>(name.size()));
  params[0].SetValue(name);
  for (int i = 1; i < params.Count(); ++i) {
    auto& param = static_cast<TOraParamDesc&>(params[i]);
    const bool isText = i == 1 + dcName;
    param.SetDataType(isText ? dtWideString : dtInt32);
    if (isText) param.SetSize(128);
    param.SetParamType(pdOutput);
    param.IsTable = true;
    param.SetArraySize(mostRows);
  }
  try {
    command->Execute();
  } catch (const EOraError& error) {
    constexpr int kTooManyRows = 6513;  // the overloads of a name are told together
    if (error.ErrorCode != kTooManyRows || mostRows == kMostRows) throw;
    return DescribeProcedure(connection, name, std::min(8 * mostRows, kMostRows));
  }

  const auto number = [&](int row, TColumn column) {
    const Variant value = params[1 + column].GetItemValue(row);
    return value.IsClear() ? 0 : value.ToInt32();
  };
  std::vector<TRow> rows;
  const auto count = static_cast<int>(static_cast<TOraParamDesc&>(params[1 + dcCode]).ActualTableLen);
  for (int i = 0; i < count; ++i)
    rows.push_back({number(i, dcOverload), number(i, dcPosition), number(i, dcLevel),
                    params[1 + dcName].GetItemValue(i).ToString(), number(i, dcCode),
                    number(i, dcDefault) != 0, number(i, dcInOut), number(i, dcLength),
                    number(i, dcPrecision), number(i, dcScale)});
  return rows;
}

// What DBMS_DESCRIBE does not tell of an argument.
struct TArgumentType {
  String Name, TypeOwner, TypeName;
  bool National;
};

// Where a procedure is, past synonyms.
struct TProcPlace {
  String Owner, Package, Name, Link;
};

// As the server behind the link sees it.
TProcPlace FindProcedure(TCRConnection& connection, const String& procedure, const String& link = {}) {
  const auto command = connection.GetInternalCommand();
  command->SetSQL(u"begin sys.dbms_utility.name_resolve" + AtLink(link) +
                  u"(:vname, 1, :vowner, :vpackage, :vproc, :vlink, :vkind, :vid); end;");
  TParamDescs& params = command->Params;
  for (int i = 0; i < params.Count(); ++i) {
    params[i].SetDataType(dtWideString);
    params[i].SetParamType(i == 0 ? pdInput : pdOutput);
    params[i].SetSize(i == 0 ? static_cast<int>(procedure.size()) : 128);
  }
  params[0].SetValue(procedure);
  command->Execute();
  const auto text = [&](int i) { return params[i].GetValue().ToString(); };
  return {text(1), text(2), text(3), text(4)};
}

// A query on the arguments of a subprogram, as the dictionary has them.
Own<TCRRecordSet> OpenArguments(TCRConnection& connection, const String& columns, const TProcPlace& place,
                                const String& condition) {
  Own<TCRRecordSet> data = connection.GetRecordSetClass().Make();
  data->SetConnection(&connection);
  data->SetProp(prFetchAll, true);
  data->SetCommandSQL(u"select " + columns + u" from SYS.ALL_ARGUMENTS" + AtLink(place.Link) +
                      u" where OWNER = " + QuotedStr(place.Owner) + u" and PACKAGE_NAME " +
                      (place.Package.empty() ? u"is null" : u"= " + QuotedStr(place.Package)) +
                      u" and OBJECT_NAME = " + QuotedStr(place.Name) + condition);
  data->Open();
  return data;
}

template <class F>  // each(text), where text(column) reads the row
void ForRows(TCRRecordSet& data, F&& each) {
  RecBufHolder record(data);
  for (data.GetNextRecord(record); !data.GetEOF(); data.GetNextRecord(record))
    each([&](int column) { return data.GetFieldAsVariant(data.Fields()[column], record).ToString(); });
}

std::vector<TArgumentType> ReadArguments(TCRConnection& connection, const TProcPlace& place, int overload) {
  const Own<TCRRecordSet> data =
      OpenArguments(connection, u"ARGUMENT_NAME, TYPE_OWNER, TYPE_NAME, CHARACTER_SET_NAME", place,
                    Format(u" and nvl(OVERLOAD, 1) = %d and DATA_LEVEL = 0 order by POSITION", overload));
  std::vector<TArgumentType> arguments;
  ForRows(*data, [&](auto text) {
    arguments.push_back({text(0), text(1), text(2), text(3) == u"NCHAR_CS"});
  });
  return arguments;
}

// --- What DBMS_DESCRIBE does not know: methods of object types, and procedures behind a database link

// "TYPE.METHOD", also with a schema. Nothing when there is no such type.
std::optional<TProcPlace> FindMethod(TCRConnection& connection, const String& name) {
  const size_t dot = name.rfind(u'.');
  if (dot == String::npos) return std::nullopt;
  std::optional<TProcPlace> place;
  Quietly([&] {
    const auto type =
        ObjectTypes().FindType(*static_cast<TOCIConnection&>(connection).SvcCtx(), name.substr(0, dot));
    place = {type->Descriptor().Schema,
             type->Descriptor().Name,
             OracleSQLInfo().NormalizeName(name.substr(dot + 1), false, true),
             {}};
  });
  return place;
}

// "procedure@link", or a synonym for that. Nothing when the name leads to no other server.
std::optional<TProcPlace> FindRemote(TCRConnection& connection, const String& name) {
  TProcPlace here;
  Quietly([&] { here = FindProcedure(connection, name); });
  if (here.Link.empty()) return std::nullopt;
  String there;  // this server has not looked what each part of the name is
  for (const String& part : {here.Owner, here.Package, here.Name})
    if (!part.empty()) there += (there.empty() ? u"" : u".") + QuotedStr(part, u'"');
  TProcPlace place = FindProcedure(connection, there, here.Link);
  if (!place.Link.empty()) return std::nullopt;  // it leads on to a third
  place.Link = here.Link;
  return place;
}

// As DBMS_DESCRIBE numbers them.
int CodeOfType(const String& name) {
  static constexpr std::pair<StringView, int> codes[] = {{u"VARCHAR2", 1},
                                                         {u"NVARCHAR2", 1},
                                                         {u"NUMBER", 2},
                                                         {u"FLOAT", 2},
                                                         {u"INTEGER", 2},
                                                         {u"BINARY_INTEGER", 3},
                                                         {u"PLS_INTEGER", 3},
                                                         {u"LONG", 8},
                                                         {u"ROWID", 11},
                                                         {u"DATE", 12},
                                                         {u"RAW", 23},
                                                         {u"LONG RAW", 24},
                                                         {u"CHAR", 96},
                                                         {u"NCHAR", 96},
                                                         {u"BINARY_FLOAT", 100},
                                                         {u"BINARY_DOUBLE", 101},
                                                         {u"REF CURSOR", 102},
                                                         {u"REF", 110},
                                                         {u"CLOB", 112},
                                                         {u"NCLOB", 112},
                                                         {u"BLOB", 113},
                                                         {u"BFILE", 114},
                                                         {u"OBJECT", 121},
                                                         {u"TABLE", 122},
                                                         {u"VARRAY", 123},
                                                         {u"TIMESTAMP", 180},
                                                         {u"TIMESTAMP WITH TIME ZONE", 181},
                                                         {u"TIMESTAMP WITH LOCAL TIME ZONE", 231},
                                                         {u"INTERVAL YEAR TO MONTH", 182},
                                                         {u"INTERVAL DAY TO SECOND", 183},
                                                         {u"PL/SQL RECORD", 250},
                                                         {u"PL/SQL TABLE", kTableCode},
                                                         {u"PL/SQL BOOLEAN", 252},
                                                         {u"", 0}};  // there is no argument
  if (name.starts_with(u"OPAQUE")) return 58;
  for (const auto& [known, code] : codes)
    if (known == name) return code;
  throw Exception(u"Unsupported data type " + name);
}

std::vector<TRow> ReadDescription(TCRConnection& connection, const TProcPlace& place) {
  const Own<TCRRecordSet> data = OpenArguments(
      connection,
      u"OVERLOAD, POSITION, DATA_LEVEL, ARGUMENT_NAME, DATA_TYPE, DEFAULTED, IN_OUT, DATA_LENGTH, "
      u"DATA_PRECISION, DATA_SCALE",
      place, u" order by OVERLOAD, SEQUENCE");
  std::vector<TRow> rows;
  ForRows(*data, [&](auto text) {
    const auto number = [&](int column) { return TryStrToInt(text(column)).value_or(0); };
    const String mode = text(6);
    rows.push_back({number(0), number(1), number(2), text(3), CodeOfType(text(4)), text(5) == u"Y",
                    mode == u"IN"    ? 0
                    : mode == u"OUT" ? 1
                                     : 2,
                    number(7), number(8), number(9)});
  });
  return rows;
}

// A parameter's name has no blanks and is its own.
String ParamName(const TParamDescs& params, const String& argument) {
  const String name = StringReplace(argument, u" ", u"_");
  String unique = name;
  for (int n = 1; params.FindParam(unique); ++n) unique = name + u"_" + IntToStr(n);
  return unique;
}

// Codes of arguments whose types only the dictionary names.
bool IsProcObject(int code) {
  static constexpr int codes[] = {58, 108, 121, 122, 123};  // opaque, object in two forms, table, VARRAY
  return std::ranges::find(codes, code) != std::end(codes);
}

}  // namespace

void TOCICommand::DescribeProcParams(const String& name, int overload) {
  CheckSession();
  std::vector<TRow> rows;
  std::optional<TProcPlace> place;
  try {
    rows = DescribeProcedure(Connection(), name);
  } catch (const EOraError&) {
    place = FindMethod(Connection(), name);
    if (!place) place = FindRemote(Connection(), name);
    if (place) rows = ReadDescription(Connection(), *place);
    const bool takesNothing = place && !place->Link.empty();
    if (rows.empty() && !takesNothing) throw;
  }
  Params.Clear();
  TOraParamDesc* param = nullptr;
  bool wantElement = false;
  std::vector<std::pair<String, TOraParamDesc*>> typed;  // by argument names, for what the dictionary tells
  for (const TRow& row : rows) {
    const bool takesNothing = row.Code == 0 && row.Name.empty();
    if (takesNothing || std::max(row.Overload, 1) != std::max(overload, 1)) continue;
    if (row.Level == 0) {
      const bool isResult = row.Position == 0;
      const String paramName = isResult ? u"RESULT" : ParamName(Params, row.Name);
      param = &static_cast<TOraParamDesc&>(AddParam());
      param->SetName(paramName);
      param->SetParamType(isResult         ? pdResult
                          : row.InOut == 0 ? pdInput
                          : row.InOut == 1 ? pdOutput
                                           : pdInputOutput);
      param->HasDefault = row.HasDefault;
    } else if (!wantElement) {
      continue;  // a field of a record
    }
    Assert(param != nullptr);
    if (std::exchange(wantElement, row.Level == 0 && row.Code == kTableCode) && row.Level > 0)
      param->IsTable = true;
    if (wantElement) continue;
    const TOraTypeInfo* const type = FindOraTypeByCode(static_cast<uint16_t>(row.Code));
    const bool mayBeNational = type && (IsCharSubType(type->SubType) || type->DBType == odClob);
    if (row.Level == 0 && (IsProcObject(row.Code) || mayBeNational)) typed.emplace_back(row.Name, param);
    if (!IsProcObject(row.Code)) SetProcParamType(*param, row.Code, row.Length, row.Precision, row.Scale);
  }
  if (typed.empty()) return;
  for (const TArgumentType& argument :
       ReadArguments(Connection(), place ? *place : FindProcedure(Connection(), name), std::max(overload, 1)))
    for (const auto& [argumentName, described] : typed) {
      if (argumentName != argument.Name) continue;
      if (argument.National) described->SetNational(true);
      if (described->GetDataType() == dtUnknown)
        SetProcParamObject(*described, argument.TypeOwner, argument.TypeName);
    }
}

void TOCICommand::SetProcParamObject(TOraParamDesc& param, const String& owner, const String& name) const {
  const bool isSystem = owner == u"SYS" || owner == u"PUBLIC";
  TDataTypeCode dataType = isSystem && name == u"XMLTYPE"   ? TDataTypeCode{dtXML}
                           : isSystem && name == u"ANYDATA" ? TDataTypeCode{dtAnyData}
                                                            : TDataTypeCode{dtUnknown};
  Ref<TOraType> type;
  if (dataType == dtUnknown) {
    const TOCISQLInfo& info = OracleSQLInfo();
    type = ObjectTypes().FindType(
        *Connection().SvcCtx(),
        (owner.empty() ? String() : info.QuoteIfNeed(owner) + u'.') + info.QuoteIfNeed(name));
    dataType = type->DataType;
  }
  param.SetDataType(dataType);
  param.SetObject(NewOraObject(dataType, Connection().SvcCtx(), type.Get()).Get());
}

void TOCICommand::SetProcParamType(TOraParamDesc& param, int code, int length, int precision,
                                   int scale) const {
  constexpr int kTime = 178, kTimeTZ = 179, kRecord = 250, kBoolean = 252;
  if (code == kRecord) return;  // it has no type that could be bound
  const TOraTypeInfo* const type = FindOraTypeByCode(static_cast<uint16_t>(code));
  const auto set = [&](TDataTypeCode dataType, TDataTypeCode subType = 0) {
    param.SetDataType(dataType);
    param.SetSubDataType(subType);
  };
  if (code == kBoolean) return set(dtBoolean);
  if (code == kTime || code == kTimeTZ) return set(dtDateTime);
  switch (type ? type->DBType : 0) {
    case odNumber:
      if (scale == -127 && precision > 0)
        return set(GetNumberDataType(static_cast<int>(std::ceil(precision * 0.30103)), scale), dtFloat);
      if (precision == 0) return set(GetNumberDataType(39, scale <= 0 ? 39 : scale), dtNumberFloating);
      return set(GetNumberDataType(precision, scale), dtNumber);
    case odChar:
      set(Connection().Options().UseUnicode ? dtFixedWideChar : dtFixedChar);
      break;
    case odRowID:
    case odURowID:
      length = 19;
      [[fallthrough]];
    case odVarchar2:
      set(Connection().Options().UseUnicode ? dtWideString : dtString);
      break;
    case odTimeStamp:
    case odTimeStampTZ:
    case odTimeStampLTZ:
      if (!Connection().Options().EnableSQLTimeStamp) return set(type->DataType);
      return set(type->DBType == odTimeStampTZ ? dtSQLTimeStampOffset : dtSQLTimeStamp);
    case odLong:
      return set(Connection().Options().UseUnicode ? dtWideMemo : dtMemo);
    case odObject:
    case odReference:
    case 0:
      throw Exception(Format(u"Unsupported data type [%d]", code));
    default:
      set(type->DataType, type->SubType);
      if (type->DBType != odRaw) return;
  }
  if (length > 0) param.SetSize(length);
}

}  // namespace tervak

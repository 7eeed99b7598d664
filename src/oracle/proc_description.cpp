// What a stored procedure takes. The server's DBMS_DESCRIBE gives a row for every argument and, behind the
// argument and at a higher level, for what it consists of: the fields of a record, the element of a table.
#include <cmath>

#include "oracle/oci_command.h"
#include "runtime/text.h"

namespace tervak {

namespace {

constexpr int kMostRows = 150;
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

std::vector<TRow> DescribeProcedure(TCRConnection& connection, const String& name) {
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
    param.SetArraySize(kMostRows);
  }
  command->Execute();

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

// A parameter's name has no blanks and is its own.
String ParamName(const TParamDescs& params, const String& argument) {
  const String name = StringReplace(argument, u" ", u"_");
  String unique = name;
  for (int n = 1; params.FindParam(unique); ++n) unique = name + u"_" + IntToStr(n);
  return unique;
}

}  // namespace

void TOCICommand::DescribeProcParams(const String& name, int overload) {
  CheckSession();
  const std::vector<TRow> rows = DescribeProcedure(Connection(), name);
  Params.Clear();
  TOraParamDesc* param = nullptr;
  bool wantElement = false;
  for (const TRow& row : rows) {
    // Without a type: a procedure that takes nothing.
    if (row.Code == 0 || std::max(row.Overload, 1) != std::max(overload, 1)) continue;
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
    if (!wantElement) SetProcParamType(*param, row.Code, row.Length, row.Precision, row.Scale);
  }
}

void TOCICommand::SetProcParamType(TOraParamDesc& param, int code, int length, int precision,
                                   int scale) const {
  const TOCIOptions& options = Connection().Options();
  const auto set = [&](TDataTypeCode type, TDataTypeCode subType = 0) {
    param.SetDataType(type);
    param.SetSubDataType(subType);
  };
  const auto setText = [&](TDataTypeCode narrow, TDataTypeCode wide, int size) {
    set(options.UseUnicode ? wide : narrow);
    if (size > 0) param.SetSize(size);
  };
  const auto setTime = [&](TDataTypeCode type) {
    set(options.EnableSQLTimeStamp ? TDataTypeCode{dtSQLTimeStamp} : type);
  };
  switch (code) {
    case 1:  // VARCHAR2
      return setText(dtString, dtWideString, length);
    case 2:  // NUMBER, FLOAT
      if (scale == -127 && precision > 0)
        return set(GetNumberDataType(static_cast<int>(std::ceil(precision * 0.30103)), scale), dtFloat);
      if (precision == 0) return set(GetNumberDataType(39, scale <= 0 ? 39 : scale), dtNumberFloating);
      return set(GetNumberDataType(precision, scale), dtNumber);
    case 3:  // BINARY_INTEGER
      return set(dtInt32, dtInt32);
    case 8:  // LONG
      return set(options.UseUnicode ? dtWideMemo : dtMemo);
    case 11:   // ROWID
    case 104:  // UROWID
      return setText(dtString, dtWideString, 19);
    case 12:   // DATE
    case 178:  // TIME, with and without a zone
    case 179:
      return set(dtDateTime);
    case 23:  // RAW
      set(dtVarBytes);
      if (length > 0) param.SetSize(length);
      return;
    case 24:  // LONG RAW
      return set(dtBlob);
    case 96:  // CHAR
      return setText(dtFixedChar, dtFixedWideChar, length);
    case 100:  // BINARY_FLOAT, BINARY_DOUBLE
      return set(dtFloat, dtBinaryFloat);
    case 101:
      return set(dtFloat, dtBinaryDouble);
    case 102:  // REF CURSOR
    case 116:
      return set(dtCursor);
    case 112:
      return set(dtOraClob);
    case 113:
      return set(dtOraBlob);
    case 114:
      return set(dtBFile);
    case 115:
      return set(dtCFile);
    case 180:  // TIMESTAMP, each in two forms
    case 187:
      return setTime(dtTimeStamp);
    case 181:  // WITH TIME ZONE
    case 188:
      return setTime(dtTimeStampTZ);
    case 231:  // WITH LOCAL TIME ZONE
    case 232:
      return setTime(dtTimeStampLTZ);
    case 182:  // INTERVAL YEAR TO MONTH
    case 189:
      return set(dtIntervalYM);
    case 183:  // INTERVAL DAY TO SECOND
    case 190:
      return set(dtIntervalDS);
    case 250:  // a record has no type that could be bound
      return;
    case 252:
      return set(dtBoolean);
    default:
      throw Exception(Format(u"Unsupported data type [%d]", code));
  }
}

}  // namespace tervak

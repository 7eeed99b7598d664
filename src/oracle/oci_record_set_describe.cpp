// From the columns of a cursor to fields.
#include <cmath>

#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/ora_parser.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/oratypes/number.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

struct TOCIRecordSet::TColumnInfo {
  String Name, TypeName;
  uint16_t Type = 0;
  int Length = 0, Scale = 0;  // as map rules see them: characters of text, digits of numbers
  int Bytes = 0;              // of text, in the server's character set
  bool National = false, Nullable = true;
};

static constexpr int kUnlimited = 39;  // precision and scale of a NUMBER without them

uint32_t TOCIRecordSet::CountColumns(OCIHandle stmt) {
  TOCISvcCtx& svcCtx = Command().SvcCtx();
  uint32_t count = 0;
  Command().Check(CallServer(svcCtx, [&] {
    return svcCtx.OCI8().OCIAttrGet(stmt, OCI_HTYPE_STMT, &count, nullptr, OCI_ATTR_PARAM_COUNT,
                                    svcCtx.hOCIError());
  }));
  return count;
}

TOCIRecordSet::TColumnInfo TOCIRecordSet::DescribeColumn(OCIHandle stmt, uint32_t position) {
  TColumnInfo column;
  TOCISvcCtx& svcCtx = Command().SvcCtx();
  const TOCI8API& api = svcCtx.OCI8();
  OCIHandle param = nullptr;
  Command().Check(CallServer(
      svcCtx, [&] { return api.OCIParamGet(stmt, OCI_HTYPE_STMT, svcCtx.hOCIError(), &param, position); }));
  const Finally free([&] { Quietly([&] { api.OCIDescriptorFree(param, OCI_DTYPE_PARAM); }); });

  const auto read = [&](uint32_t attribute, void* value, uint32_t* size = nullptr) {
    Command().Check(CallServer(svcCtx, [&] {
      return api.OCIAttrGet(param, OCI_DTYPE_PARAM, value, size, attribute, svcCtx.hOCIError());
    }));
  };
  const auto number = [&]<class T>(uint32_t attribute, T) {
    T value{};
    read(attribute, &value);
    return static_cast<int>(value);
  };
  const auto text = [&](uint32_t attribute) {
    const void* value = nullptr;
    uint32_t size = 0;
    read(attribute, &value, &size);
    return OCITextToStringLen(value, size, svcCtx.UnicodeEnv());
  };

  column.Name = text(OCI_ATTR_NAME);
  column.Type = static_cast<uint16_t>(number(OCI_ATTR_DATA_TYPE, uint16_t{}));
  column.Nullable = number(OCI_ATTR_IS_NULL, uint8_t{});
  switch (column.Type) {
    case otVarchar:
    case otChar:
      column.National = number(OCI_ATTR_CHARSET_FORM, uint8_t{}) == SQLCS_NCHAR;
      column.Bytes = number(OCI_ATTR_DATA_SIZE, uint32_t{});
      column.Length = number(OCI_ATTR_CHAR_SIZE, uint16_t{});
      if (column.Length == 0) column.Length = column.Bytes;
      break;
    case otClob:
      column.National = number(OCI_ATTR_CHARSET_FORM, uint8_t{}) == SQLCS_NCHAR;
      break;
    case otNumber:
      column.Length = number(OCI_ATTR_PRECISION, uint16_t{});
      column.Scale = number(OCI_ATTR_SCALE, int8_t{});
      if (column.Scale == -127 && column.Length > 0) {  // a FLOAT, whose precision counts bits
        column.Length = static_cast<int>(std::ceil(column.Length * 0.30103));
        column.Type = otFloat;
      } else if (column.Length == 0) {
        column.Length = kUnlimited;
        if (column.Scale < 1) column.Scale = kUnlimited;
      }
      column.Scale = std::abs(column.Scale);
      break;
    case otTimestampDescriptor:
    case otTimestampTZDescriptor:
    case otTimestampLTZDescriptor:
      column.Scale = number(OCI_ATTR_FSPRECISION, uint16_t{});
      break;
    case otIntervalYMDescriptor:
    case otIntervalDSDescriptor:
      column.Length = number(OCI_ATTR_PRECISION, uint16_t{});
      if (column.Type == otIntervalDSDescriptor) column.Scale = number(OCI_ATTR_SCALE, int8_t{});
      break;
    case otNamedObject:
    case otNamedRef: {
      const TSQLInfo& names = OracleSQLInfo();
      column.TypeName =
          names.QuoteIfNeed(text(OCI_ATTR_SCHEMA_NAME)) + u"." + names.QuoteIfNeed(text(OCI_ATTR_TYPE_NAME));
      break;
    }
    default:
      column.Length = number(OCI_ATTR_DATA_SIZE, uint32_t{});
  }
  return column;
}

// The longest text that the session's format makes of a value. `fractionDigits`: of the column's seconds.
int TOCIRecordSet::GetNlsFormatLength(TNlsParamType param, int fractionDigits) {
  const String format = AnsiUpperCase(Command().Connection().GetNlsParam(param));
  const auto has = [&](StringView part) { return format.find(part) != String::npos; };
  int length = static_cast<int>(format.size());
  length += has(u"MONTH") ? 7 : has(u"MON") ? 3 : 0;
  length += has(u"DAY") ? 9 : has(u"DY") ? 3 : 0;
  static constexpr std::pair<StringView, int> others[] = {
      {u"DDSPTH", 14}, {u"J", 6}, {u"RM", 2}, {u"TZR", 29}, {u"TZD", 5}};
  for (const auto& [part, more] : others)
    if (has(part)) length += more;
  if (const size_t fraction = format.find(u"FF"); fraction != String::npos) {
    const char16_t digits = fraction + 2 < format.size() ? format[fraction + 2] : u'\0';
    if (digits >= u'1' && digits <= u'9') fractionDigits = digits - u'0';
    length += std::max(fractionDigits - 2, 4);
  }
  return length;
}

namespace {

bool IsWideType(TDataTypeCode type) {
  return type == dtWideString || type == dtExtWideString || type == dtWideMemo;
}

// Text columns that are read as UTF-16 have a sub type of their own.
TDataTypeCode SubTypeFor(TDataTypeCode subType, TDataTypeCode dataType) {
  if (!IsWideType(dataType)) return subType;
  switch (subType) {
    case dtString:
      return dtWideString;
    case dtFixedChar:
      return dtFixedWideChar;
    case dtFixedNChar:
      return dtFixedNWideChar;
    case dtNString:
      return dtNWideString;
    default:
      return subType;
  }
}

// "2024-01-02 03:04:05", ".123456", " +02:00"
int TimeTextLength(bool hasZone, int fractionDigits) {
  return 19 + (fractionDigits > 0 ? 1 + fractionDigits : 0) + (hasZone ? 7 : 0);
}

// Files are the server's own, and no statement takes what the others show.
bool IsReadOnlyType(uint16_t dbType) {
  return dbType == odBFile || dbType == odCFile || dbType == odAnyData || dbType == odReference;
}

uint16_t Limit(int64_t value, int most = 65535) {
  return static_cast<uint16_t>(std::clamp<int64_t>(value, 0, most));
}

}  // namespace

// Of its values in records, and as it is shown.
void TOCIRecordSet::SetLength(TOCIFieldDesc& field, const TColumnInfo& column, TDataTypeCode type,
                              TDataTypeCode subType) {
  const bool isText = IsTextType(type);
  int64_t length = column.Length;
  int scale = column.Scale;
  int most = 65535;
  switch (subType) {
    case dtString:
    case dtFixedChar:
    case dtFixedNChar:
    case dtNString:
      length *= std::max(Command().Connection().GetCharLength(), 1);
      most = 65532;
      break;
    case dtWideString:
    case dtFixedWideChar:
    case dtFixedNWideChar:
    case dtNWideString:
      // A character outside the basic plane takes two units, and four of the server's bytes.
      length = std::min(2 * length, std::max<int64_t>(column.Bytes, length));
      most = 65532 / 2;
      break;
    case dtFloat:
    case dtNumber:
    case dtNumberFloating:
    case dtBinaryFloat:
    case dtBinaryDouble:
      if (IsBinaryReal(subType)) length = 38, scale = 127;
      if (isText) {
        field.CharLength = Limit(length == 0 ? 132 : scale < 40 ? length + 2 : scale + 2);
        // Without an exponent: zeros may stand before and behind the digits.
        length = subType == dtNumber ? length + scale + 2 : static_cast<int>(TOCINumber::MaxTextLength);
      } else if (type == dtBCD) {
        length = std::min<int64_t>(length, 18);
        scale = std::min(scale, 4);
      } else if (type == dtFMTBCD) {
        length = std::min<int64_t>(length, 32);
        scale = std::min<int>(scale, static_cast<int>(length));
      }
      break;
    case dtDateTime:
      length = isText ? GetNlsFormatLength(nlsDateFormat, 0) : 0;
      break;
    case dtVarBytes:
      if (isText) length *= 2;
      break;
    case dtReference:
      length = kMostRefDigits;
      break;
    case dtRowId:
      length = 18;
      break;
    case dtURowId:
      length = length < 9 ? 18 : static_cast<int64_t>(std::ceil(static_cast<double>(length) * 1.34));
      break;
    case dtTimeStamp:
    case dtTimeStampLTZ:
    case dtTimeStampTZ:
      field.TimeAsText = type == dtWideString && Command().Options().TimeStampAsString;
      if (field.TimeAsText) {
        field.TextHasZone =
            subType == dtTimeStampTZ || (subType == dtTimeStampLTZ && Command().Options().LocalTimeOffset);
        field.CharLength = Limit(TimeTextLength(field.TextHasZone, scale));
        length = field.CharLength + 1;  // the sign of years before the first
      } else if (isText)
        length =
            GetNlsFormatLength(subType == dtTimeStampTZ ? nlsTimeStampTZFormat : nlsTimeStampFormat, scale);
      break;
    case dtIntervalYM:
      if (isText) length += 4;
      break;
    case dtIntervalDS:
      if (isText) length += column.Scale + 11;
      break;
    case dtUndefined:
      break;
    default:
      length = 0;
  }
  const bool isChar = IsCharSubType(subType);
  if (isChar) {
    field.CharLength = Limit(column.Length);
    // Each line feed may come out as CR and LF.
    if (NeedConvertEOL()) length *= 2;
  }
  if (isChar || isText) scale = 0;
  if (isText && NeedConvertEOL() && !isChar) most = 32766;

  field.Length = Limit(length, most);
  field.Scale = Limit(scale);
}

// With what makes a text of it in the query, where there is something.
void TOCIRecordSet::RaiseUnsupported(const TColumnInfo& column) {
  static constexpr struct {
    uint16_t Type;
    const char16_t *Name, *ToText;
  } kTypes[] = {{119, u"JSON", u"json_serialize"},
                {127, u"VECTOR", u"vector_serialize"},
                {252, u"BOOLEAN", u"to_char"}};
  for (const auto& type : kTypes)
    if (type.Type == column.Type)
      throw EDatabaseError(Format(u"Data type of column %s is not supported: %s. Select %s(%s) in its place",
                                  column.Name, type.Name, type.ToText, column.Name));
  throw EDatabaseError(Format(u"Data type of column %s is not supported: %s", column.Name,
                              column.TypeName.empty() ? IntToStr(column.Type) : column.TypeName));
}

void TOCIRecordSet::SetFieldType(TOCIFieldDesc& field, const TColumnInfo& column) {
  TOCICommand& command = Command();
  Ref<TOraType> objectType;
  if (column.Type == otNamedObject) objectType = ObjectTypes().FindType(command.SvcCtx(), column.TypeName);
  field.SetObjectType(objectType.Get());
  const TOraTypeInfo* const info = FindOraTypeByCode(
      column.Type, objectType ? objectType->DataType : TDataTypeCode{dtUnknown}, column.National);
  field.DBType = info ? info->DBType : 0;
  field.DBLength = column.Length;
  field.DBScale = column.Scale;
  field.National = column.National;
  if (!info) RaiseUnsupported(column);

  TDataTypeCode subType = info->SubType;
  if (field.DBType == odNumber && column.Length == kUnlimited && column.Scale == kUnlimited)
    subType = dtNumberFloating;
  const TFetchConverter* const converter =
      GetMapRuleConverter(column.Name, field.DBType, column.Length, column.Scale);
  TDataTypeCode type = converter ? converter->FetchType
                       : objectType
                           ? objectType->DataType
                           : command.GetDataType(field.DBType, column.Length, column.Scale, FLongStrings);
  if (type == dtXML && !converter) type = command.Connection().Options().UseUnicode ? dtWideMemo : dtMemo;
  subType = SubTypeFor(subType, type);
  SetLength(field, column, type, subType);
  // Short texts lie in the record, which is larger where only one block of records is kept.
  const int shortText = FUniDirectional ? 256 : 32;
  if (!FFlatBuffers && field.Length >= shortText && !field.TimeAsText) {
    if (type == dtString) type = dtExtString;
    if (type == dtWideString) type = dtExtWideString;
    if (type == dtVarBytes) type = dtExtVarBytes;
  }
  field.SetDataType(type);
  field.SetSubDataType(subType);
  field.Fixed = field.DBType == odChar || field.DBType == odNChar;
  field.Size = RecordSetClass().GetBufferSize(type, field.Length);
  field.ReadOnly =
      IsReadOnlyType(field.DBType) || (IsObjectType(type) && command.Connection().Options().DisconnectMode);
}

// As type rules know a column of it.
TOCIRecordSet::TColumnInfo TOCIRecordSet::DescribeAttribute(const TAttribute& attribute, uint16_t& dbType) {
  TColumnInfo column;
  column.Length = attribute.CharLength;
  switch (attribute.DataType) {
    case dtString:
    case dtWideString:
      column.National = attribute.SubDataType == dtNString || attribute.SubDataType == dtNWideString;
      dbType = attribute.SubDataType == 0 ? odRaw
               : attribute.Fixed          ? (column.National ? odNChar : odChar)
                                          : (column.National ? odNVarchar2 : odVarchar2);
      if (dbType == odRaw) column.Length /= 2;  // digits
      break;
    case dtInt32:
    case dtInt64:
    case dtFloat:
      if (IsBinaryReal(attribute.SubDataType)) {
        dbType = attribute.SubDataType == dtBinaryFloat ? odBinaryFloat : odBinaryDouble;
        break;
      }
      dbType = odNumber;
      column.Length = attribute.Length ? attribute.Length : kUnlimited;
      column.Scale = !attribute.Length && (attribute.Scale == 0 || attribute.Scale > kUnlimited)
                         ? kUnlimited
                         : attribute.Scale;
      break;
    case dtOraClob:
    case dtWideOraClob:
      column.National = attribute.SubDataType == dtNClob;
      dbType = column.National ? odNClob : odClob;
      break;
    default:
      dbType = FindOraTypeByValue(attribute.DataType)->DBType;
  }
  return column;
}

// Values of objects have forms of their own, but look as columns of their types do. REFs show their digits.
void TOCIRecordSet::SetAttributeFieldType(TOCIFieldDesc& field) {
  const TObjectType& owner = *field.ParentField()->ObjectType();
  const TAttribute& attribute =
      *(owner.DataType == dtObject ? owner.FindAttribute(field.Name()) : owner.GetAttribute(0));
  const TColumnInfo column = DescribeAttribute(attribute, field.DBType);
  field.DBLength = column.Length;
  field.DBScale = column.Scale;
  field.National = column.National;
  field.ReadOnly |= IsReadOnlyType(field.DBType);

  const TFetchConverter* const rule =
      GetMapRuleConverter(field.Name(), field.DBType, column.Length, column.Scale);
  const auto& options = Command().Options();
  const TOCIOptions& connection = Command().Connection().Options();
  const TDataTypeCode text = connection.UseUnicode ? dtWideString : dtString;
  const auto setType = [&](TDataTypeCode type, size_t length = 0) {
    field.SetDataType(type);
    field.Length = Limit(static_cast<int64_t>(length));
    field.Size = RecordSetClass().GetBufferSize(type, field.Length);
  };
  const auto setText = [&] { setType(text, RecordTextLength(attribute)); };
  switch (field.DBType) {
    case odTimeStamp:
    case odTimeStampTZ:
    case odTimeStampLTZ:
      if (connection.EnableSQLTimeStamp)
        setType(field.DBType == odTimeStampTZ ? dtSQLTimeStampOffset : dtSQLTimeStamp);
      return;
    case odIntervalYM:
    case odIntervalDS:
      if (connection.IntervalAsString) setText();
      return;
    case odReference:
      return setText();
    case odXML:
      if (!rule) setType(connection.UseUnicode ? dtWideMemo : dtMemo);
      return;
    case odRaw:
      if (FindMapRuleForField(field.Name(), odRaw, column.Length, column.Scale))
        setType(dtVarBytes, static_cast<size_t>(column.Length));
      return;
    case odBinaryFloat:
    case odBinaryDouble:
      if (options.FieldsAsString) setText();
      return;
    case odNumber: {
      // A rule for another type than a double converts the text, which has every digit.
      const TDataTypeCode type = Command().GetDataType(odNumber, column.Length, column.Scale, true);
      if (!rule && (type == dtInt64 || type == dtBCD || type == dtFMTBCD)) {
        setType(type);
        SetLength(field, column, type, dtNumber);
      } else if (options.FieldsAsString || options.NumberAsString || (rule && rule->FetchType != dtFloat)) {
        setText();
      }
    }
  }
}

// The only query that a block opens a cursor for; empty when it opens others, too.
static String OpenedQuery(const String& block) {
  TOraParser parser(block);
  parser.OmitBlank = parser.OmitComment = true;
  String query;
  for (int code = parser.GetNextCode(), before = lcEnd; code != lcEnd;
       before = std::exchange(code, parser.GetNextCode())) {
    if (before != lxFOR || (code != lxSELECT && code != lxWITH)) continue;
    if (!query.empty()) return {};
    const int64_t begin = parser.CurrPos() - (code == lxSELECT ? 6 : 4);
    while (code != lxSemicolon && code != lcEnd) code = parser.GetNextCode();
    query = parser.CopyText(begin, parser.CurrPos());
  }
  return query;
}

String TOCIRecordSet::GetQueryText() const {
  const TOCICommand& command = Command();
  if (command.GetSQLType() == scBlock) return OpenedQuery(command.GetSQL());
  return command.NativeCursor() ? command.GetSQL() : String();
}

// A query is described without running it. A block must run, to give the cursor that has the rows.
void TOCIRecordSet::CreateFieldDescs() {
  TOCICommand& command = Command();
  const TCursorState stateBefore = command.GetCursorState();
  const bool wasInactive = stateBefore == csInactive;
  bool executedHere = false;
  const auto describe = [&] {
    if (wasInactive && !command.NativeCursor()) throw Exception(u"Cursor must be opened");
    if (command.NativeCursor()) {
      if (wasInactive) command.Prepare();
      const int sqlType = command.GetSQLType();
      if ((sqlType == scBlock || sqlType == scSelect) && command.GetCursorState() < csExecuted) {
        command.BindParams();
        executedHere = sqlType == scBlock;
        if (executedHere)
          command.Exec();
        else
          command.InternalExecute(OCI_DESCRIBE_ONLY, 0);
      }
    }
    FindFetchCursor();
    if (FFetchCursor && (command.GetSQLType() == scSelect || FFetchCursor.Get() != command.GetCursor() ||
                         !command.NativeCursor()))
      AddColumnDescs(FFetchCursor->GetOCIStmt());
    command.GetSQLInfo().ParseTablesInfo(GetQueryText(), FTablesInfo);
    FTablesInfo.SetCaseSensitive(true);
  };
  WithEnd(describe, [&] {
    if (executedHere)
      for (int i = 0; i < command.Params.Count(); ++i)
        if (auto* cursor = dynamic_cast<TOraCursor*>(command.Param(i).GetObject())) cursor->FreeCursor();
    if (wasInactive) {
      command.SetCursor(nullptr);
      FFetchCursor = nullptr;
      if (command.GetCursorState() != csInactive) command.Close();
    } else if (command.NativeCursor()) {
      command.SetCursorState(stateBefore);
    }
  });
}

// A query that runs again may meet a table that was altered. Types are left aside: those of parameters are not
// known before they have values.
void TOCIRecordSet::CheckColumns() {
  if (FColumnNames.empty() || !FFetchCursor || Command().GetCursorState() < csExecuted) return;
  const OCIHandle stmt = FFetchCursor->GetOCIStmt();
  const uint32_t count = CountColumns(stmt);
  bool changed = count != FColumnNames.size();
  for (uint32_t i = 0; i < count && !changed; ++i)
    changed = DescribeColumn(stmt, i + 1).Name != FColumnNames[i];
  if (changed)
    throw EDatabaseError(
        u"The query has other columns than before, as a table has changed. Unprepare it and open it again");
}

void TOCIRecordSet::AddColumnDescs(OCIHandle stmt) {
  const uint32_t count = CountColumns(stmt);
  FColumnNames.clear();
  for (uint32_t position = 1; position <= count; ++position) {
    const TColumnInfo column = DescribeColumn(stmt, position);
    Own<TFieldDesc> made = CreateFieldDesc();
    auto& field = static_cast<TOCIFieldDesc&>(*made);
    field.SetName(column.Name);
    field.SetActualName(column.Name);
    FColumnNames.push_back(column.Name);
    field.FieldNo = static_cast<uint16_t>(FFields->Count() + 1);
    field.ActualFieldNo = static_cast<int>(position);
    SetFieldType(field, column);
    field.Required = !column.Nullable && column.Name != u"ROWID";
    FFields->Add(std::move(made));
    if (field.DataType() != dtObject && field.DataType() != dtArray) continue;
    AddObjectFieldDescs(field.ObjectType(), &field);
    for (int i = field.FieldNo; i < FFields->Count(); ++i)
      SetAttributeFieldType(static_cast<TOCIFieldDesc&>(*(*FFields)[i]));
  }
}

void TOCIRecordSet::DetectIdentityField() {
  FIdentityField = nullptr;
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind == fdkData && AnsiSameText(field->ActualName(), u"ROWID") &&
        static_cast<TCRFieldDesc*>(field)->TableInfo == GetUpdatingTableInfo()) {
      FIdentityField = field;
      return;
    }
}

}  // namespace tervak

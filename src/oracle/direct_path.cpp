#include "tervak/oracle/direct_path.h"

#include <algorithm>
#include <charconv>

#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oracle/ora_date.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/recordstore/blob.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"

namespace tervak {

constexpr uint32_t kBufferSize = 128 << 10;  // of the blocks on their way
constexpr char16_t kTimeFormat[] = u"YYYY-MM-DD HH24:MI:SS.FF9";
constexpr char16_t kTimeTZFormat[] = u"YYYY-MM-DD HH24:MI:SS.FF9 TZH:TZM";

// --- Calls

template <class F>
TOCIResult TDirectPathLoad::Call(F&& call) {
  return CallServer(*FSvcCtx, [&] { return call(FSvcCtx->OCI8(), FSvcCtx->hOCIError()); });
}

OCIHandle TDirectPathLoad::Alloc(OCIHandle parent, uint32_t type) {
  OCIHandle handle = nullptr;
  Call([&](const TOCI8API& api, OCIHandle) {
    return api.OCIHandleAlloc(parent, &handle, type, 0, nullptr);
  }).Check();
  return handle;
}

void TDirectPathLoad::Set(OCIHandle handle, uint32_t type, uint32_t attribute, const void* value,
                          uint32_t size) {
  Call([&](const TOCI8API& api, OCIHandle error) {
    return api.OCIAttrSet(handle, type, value, size, attribute, error);
  }).Check();
}

void TDirectPathLoad::SetText(OCIHandle handle, uint32_t type, uint32_t attribute, const String& text) {
  const StringToOCIText value(text, FSvcCtx->UnicodeEnv());
  Set(handle, type, attribute, value.Ptr(), value.Size());
}

uint32_t TDirectPathLoad::GetNumber(uint32_t attribute) {
  uint32_t value = 0;
  Call([&](const TOCI8API& api, OCIHandle error) {
    return api.OCIAttrGet(FArray, OCI_HTYPE_DIRPATH_COLUMN_ARRAY, &value, nullptr, attribute, error);
  }).Check();
  return value;
}

// --- Life

TDirectPathLoad::TDirectPathLoad(TOCIConnection& connection, const String& table,
                                 const std::vector<TCRLoaderColumn>& columns, bool quoteNames)
    : FConnection(connection), FSvcCtx(connection.SvcCtx()) {
  if (!FSvcCtx) throw Exception(u"Session is not connected");
  if (FSvcCtx->Home().IsDirect()) throw Exception(u"Direct path loading is not supported in Direct mode");
  if (const String characters = connection.GetNlsParam(nlsNumericCharacters); !characters.empty())
    FDecimalSeparator = characters[0];
  FContext = Alloc(FSvcCtx->hOCIEnv(), OCI_HTYPE_DIRPATH_CTX);
  try {
    Prepare(table, columns, quoteNames);
  } catch (...) {
    FSvcCtx->OCI8().OCIHandleFree(FContext, OCI_HTYPE_DIRPATH_CTX);  // and what was made under it
    throw;
  }
}

TDirectPathLoad::~TDirectPathLoad() {
  Quietly([&] {
    TLock lock(FSvcCtx->CallLock());
    const TOCI8API& api = FSvcCtx->OCI8();
    if (FUnfinished) api.OCIDirPathAbort(FContext, FSvcCtx->hOCIError());
    api.OCIHandleFree(FStream, OCI_HTYPE_DIRPATH_STREAM);
    api.OCIHandleFree(FArray, OCI_HTYPE_DIRPATH_COLUMN_ARRAY);
    api.OCIHandleFree(FContext, OCI_HTYPE_DIRPATH_CTX);
  });
}

void TDirectPathLoad::Prepare(const String& table, const std::vector<TCRLoaderColumn>& columns,
                              bool quoteNames) {
  TSQLObjectInfo name;
  const TSQLInfo& names = OracleSQLInfo();
  names.SplitObjectName(names.NormalizeName(table, quoteNames, false), name);
  if (name.Schema.empty()) name.Schema = FConnection.GetCachedSchema();
  const auto plain = [&](const String& part) { return names.NormalizeName(part, false, true); };
  SetText(FContext, OCI_HTYPE_DIRPATH_CTX, OCI_ATTR_SCHEMA_NAME, plain(name.Schema));
  SetText(FContext, OCI_HTYPE_DIRPATH_CTX, OCI_ATTR_NAME, plain(name.Name));
  const auto count = static_cast<uint16_t>(columns.size());
  Set(FContext, OCI_HTYPE_DIRPATH_CTX, OCI_ATTR_NUM_COLS, &count);
  Set(FContext, OCI_HTYPE_DIRPATH_CTX, OCI_ATTR_BUF_SIZE, &kBufferSize);

  OCIHandle list = nullptr;
  Call([&](const TOCI8API& api, OCIHandle error) {
    return api.OCIAttrGet(FContext, OCI_HTYPE_DIRPATH_CTX, &list, nullptr, OCI_ATTR_LIST_COLUMNS, error);
  }).Check();
  for (uint32_t i = 0; i < count; ++i) DescribeColumn(list, i + 1, columns[i], quoteNames);

  Call([&](const TOCI8API& api, OCIHandle error) {
    return api.OCIDirPathPrepare(FContext, FSvcCtx->hOCISvcCtx(), error);
  }).Check();
  FArray = Alloc(FContext, OCI_HTYPE_DIRPATH_COLUMN_ARRAY);
  FStream = Alloc(FContext, OCI_HTYPE_DIRPATH_STREAM);
  FMaxRows = static_cast<int>(GetNumber(OCI_ATTR_NUM_ROWS));
  FCells.resize(static_cast<size_t>(FMaxRows) * columns.size());
}

void TDirectPathLoad::DescribeColumn(OCIHandle list, uint32_t position, const TCRLoaderColumn& column,
                                     bool quoteNames) {
  OCIHandle param = nullptr;
  Call([&](const TOCI8API& api, OCIHandle error) {
    return api.OCIParamGet(list, OCI_DTYPE_PARAM, error, &param, position);
  }).Check();
  const Finally free([&] { Quietly([&] { FSvcCtx->OCI8().OCIDescriptorFree(param, OCI_DTYPE_PARAM); }); });
  const auto setNumber = [&](uint32_t attribute, uint32_t value) {
    Set(param, OCI_DTYPE_PARAM, attribute, &value);
  };

  const TForm form = FormOf(column);
  FColumns.push_back({column.Name, form});
  const TSQLInfo& names = OracleSQLInfo();
  SetText(param, OCI_DTYPE_PARAM, OCI_ATTR_NAME,
          column.IsExact
              ? column.Name
              : names.NormalizeName(names.NormalizeName(column.Name, quoteNames, false), false, true));
  constexpr uint32_t kLongestText = 4000, kLongestNumber = 64;
  setNumber(OCI_ATTR_DATA_TYPE, form == Date ? otDate : otVarchar);
  setNumber(OCI_ATTR_DATA_SIZE, form == Date                       ? 7
                                : form == Text || form == Raw      ? kLongestText
                                : form == Lob || form == BinaryLob ? INT32_MAX
                                                                   : kLongestNumber);
  if (form == Time || form == TimeTZ)
    SetText(param, OCI_DTYPE_PARAM, OCI_ATTR_DATEFORMAT, form == Time ? kTimeFormat : kTimeTZFormat);
  if (form == Text || form == Lob) setNumber(OCI_ATTR_CHARSET_ID, SystemCharsetId());
}

TDirectPathLoad::TForm TDirectPathLoad::FormOf(const TCRLoaderColumn& column) {
  switch (column.DataType) {
    case dtDate:
    case dtTime:
    case dtDateTime:
      return Date;
    case dtSQLTimeStamp:
      return column.SubDataType == dtTimeStampTZ || column.SubDataType == dtTimeStampLTZ ? TimeTZ : Time;
    case dtTimeStamp:
      return Time;
    case dtTimeStampTZ:
    case dtTimeStampLTZ:
    case dtSQLTimeStampOffset:
      return TimeTZ;
    case dtBytes:
    case dtVarBytes:
      return Raw;
    case dtBlob:
    case dtOraBlob:
      return BinaryLob;
    case dtMemo:
    case dtWideMemo:
    case dtOraClob:
    case dtWideOraClob:
    case dtNClob:
      return Lob;
    case dtString:
    case dtWideString:
    case dtFixedChar:
    case dtFixedWideChar:
      return Text;
    default:
      return Number;
  }
}

// --- Values

static AnsiString BytesToText(const Bytes& bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

static AnsiString TimeToText(const Variant& value, bool hasZone) {
  const auto time = NewShared<TOraTimeStamp>(hasZone ? dtTimeStampTZ : dtTimeStamp);
  if (auto* object = value.IsObject() ? dynamic_cast<TOraTimeStamp*>(value.Object()) : nullptr)
    time->Assign(*object);
  else
    time->SetAsVariant(value);
  time->Format = hasZone ? kTimeTZFormat : kTimeFormat;
  time->Precision = 9;
  return WideToAnsi(time->GetAsString());
}

// With every digit that the value needs.
static AnsiString NumberToText(const Variant& value) {
  if (!value.IsFloat()) return value.ToAnsi();
  char text[32];
  const double number = value.ToDouble();
  const bool isSingle = value.Type() == varSingle;
  const auto end = isSingle ? std::to_chars(text, std::end(text), static_cast<float>(number))
                            : std::to_chars(text, std::end(text), number);
  return {text, end.ptr};
}

AnsiString TDirectPathLoad::ToText(const TColumn& column, const Variant& value) const {
  if (auto* blob = value.IsObject() ? dynamic_cast<TBlob*>(value.Object()) : nullptr) {
    if (column.Form != BinaryLob) return WideToAnsi(blob->GetAsWideString());
    AnsiString bytes(blob->GetSize(), '\0');
    blob->Read(0, 0, bytes.data());
    return bytes;
  }
  switch (column.Form) {
    case Date: {
      AnsiString date(7, '\0');
      DateTimeToOraDate(value.ToDate(), date.data());
      return date;
    }
    case Time:
    case TimeTZ:
      return TimeToText(value, column.Form == TimeTZ);
    case Raw:
      return WideToAnsi(BinToHex(value.ToBytes()));
    case BinaryLob:
      return BytesToText(value.ToBytes());
    case Number: {
      AnsiString number = NumberToText(value);
      if (FDecimalSeparator != u'.') std::ranges::replace(number, '.', static_cast<char>(FDecimalSeparator));
      return number;
    }
    default:
      return value.ToAnsi();
  }
}

void TDirectPathLoad::Put(int column, int row, const Variant& value) {
  const auto i = static_cast<size_t>(column);
  TCell& cell = FCells[static_cast<size_t>(row) * FColumns.size() + i];
  try {
    cell.Value = value.IsClear() ? AnsiString() : ToText(FColumns[i], value);
  } catch (const EConvertError&) {
    throw EConvertError(Format(u"Cannot convert data for %s column", FColumns[i].Name));
  }
  cell.IsNull = cell.Value.empty();
}

// --- Sending

void TDirectPathLoad::Report(const TOCIResult& result, int row, const TErrorProc& onError) {
  TDirectPathAction action = _dpFail;
  const EOraError error(result.Code, TrimRight(result.Text));
  if (onError) onError(error, static_cast<int>(GetNumber(OCI_ATTR_COL_COUNT)), FSentRows + row, action);
  if (action == _dpAbort) Abort();
  if (action == _dpFail) error.Raise();
}

// What the stream has goes to the server; after a refused row, the ones behind it.
void TDirectPathLoad::SendStream(int firstRow, const TErrorProc& onError) {
  for (int refused = 0; refused <= FMaxRows; ++refused) {
    const TOCIResult result = Call([&](const TOCI8API& api, OCIHandle error) {
      return api.OCIDirPathLoadStream(FContext, FStream, error);
    });
    if (result.Status != OCI_ERROR) break;
    Report(result, firstRow + static_cast<int>(GetNumber(OCI_ATTR_ROW_COUNT)), onError);
  }
  Call([&](const TOCI8API& api, OCIHandle error) {
    return api.OCIDirPathStreamReset(FStream, error);
  }).Check();
}

void TDirectPathLoad::Send(int rows, const TErrorProc& onError) {
  if (rows == 0) return;
  const size_t width = FColumns.size();
  const Finally forget([&] {
    for (size_t i = 0; i < rows * width; ++i) FCells[i].IsNull = true;
    Quietly([&] {
      Call([&](const TOCI8API& api, OCIHandle error) { return api.OCIDirPathColArrayReset(FArray, error); });
    });
  });
  FUnfinished = true;
  Call([&](const TOCI8API& api, OCIHandle error) {
    int32_t status = OCI_SUCCESS;
    for (size_t i = 0; i < rows * width && status == OCI_SUCCESS; ++i) {
      TCell& cell = FCells[i];
      status = api.OCIDirPathColArrayEntrySet(FArray, error, static_cast<uint32_t>(i / width),
                                              static_cast<uint16_t>(i % width), cell.Value.data(),
                                              static_cast<uint32_t>(cell.IsNull ? 0 : cell.Value.size()),
                                              cell.IsNull ? OCI_DIRPATH_COL_NULL : OCI_DIRPATH_COL_COMPLETE);
    }
    return status;
  }).Check();

  // A call turns as many rows as the stream holds. Of a longer one it turns a part, and the next call the rest.
  for (int row = 0; row < rows;) {
    const TOCIResult result = Call([&](const TOCI8API& api, OCIHandle error) {
      return api.OCIDirPathColArrayToStream(FArray, FContext, FStream, error, static_cast<uint32_t>(rows),
                                            static_cast<uint32_t>(row));
    });
    const int first = row;
    const auto turned = static_cast<int>(GetNumber(OCI_ATTR_ROW_COUNT));
    row = result.Status == OCI_SUCCESS ? rows : row + turned;
    if (result.Status == OCI_ERROR) Report(result, row++, onError);
    SendStream(first, onError);
  }
  FSentRows += rows;
}

void TDirectPathLoad::Finish() {
  if (!FUnfinished) return;
  Call([&](const TOCI8API& api, OCIHandle error) { return api.OCIDirPathFinish(FContext, error); }).Check();
  FUnfinished = false;
}

}  // namespace tervak

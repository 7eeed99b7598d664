#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/value_buffer.h"

namespace tervak {

void TOCICommand::DefineData(TOCIFieldDesc& field, void* value, int16_t* indicator, uint16_t* length,
                             int valueSkip, int indicatorSkip, int lengthSkip) {
  const TDataTypeCode type = field.FetchType(), subType = field.SubDataType();
  const bool isMemo = type == dtBlob || type == dtMemo || type == dtWideMemo;
  const auto isSub = [&](std::initializer_list<TDataTypeCode> codes) {
    return std::find(codes.begin(), codes.end(), subType) != codes.end();
  };
  const bool wideMemo = isMemo && isSub({dtWideString, dtFixedWideChar, dtFixedNWideChar, dtNWideString});
  const bool ansiMemo = isMemo && isSub({dtString, dtFixedChar, dtFixedNChar, dtNString});

  int size = field.Size;
  uint16_t charset = 0;
  if (type == dtWideString || type == dtExtWideString || wideMemo) {
    const bool fixed = isSub({dtFixedWideChar, dtFixedNWideChar});
    size = 2 * field.Length + (fixed && field.Length ? 0 : 2);
    charset = csUtf16;
  } else if (type == dtString || type == dtExtString || ansiMemo) {
    const bool fixed = isSub({dtFixedChar, dtFixedNChar});
    size = field.Length + (fixed && field.Length ? 0 : 1);
    charset = SystemCharsetId();
  } else if (type == dtBytes || type == dtVarBytes || type == dtExtVarBytes) {
    size = field.Length;  // the slot holds the length, too
  } else if (type == dtInt64 || type == dtUInt64 || type == dtBCD || type == dtFMTBCD || type == dtNumber) {
    size = 22;
  }

  // Once for every column and block: all under one lock.
  const TOCI8API& api = FSvcCtx->OCI8();
  const OCIHandle stmt = FCursorRef->GetOCIStmt(), error = FSvcCtx->hOCIError();
  const bool isLocalTime = type == dtSQLTimeStampOffset && subType == dtTimeStampLTZ;
  const uint16_t oraType = isMemo && subType == dtXML
                               ? GetOraType(dtXML, 0)
                               : GetOraType(isLocalTime ? TDataTypeCode{dtSQLTimeStamp} : type, subType);
  const bool isNational = subType >= dtFixedNChar && subType <= dtNClob;
  const bool isLob = type >= dtOraBlob && type <= dtWideOraClob && Connection().GetOracleVersion() >= 11000;
  OCIHandle define = nullptr;
  const auto set = [&](uint32_t attribute, int setting) {
    const auto number = static_cast<uint32_t>(setting);
    return api.OCIAttrSet(define, OCI_HTYPE_DEFINE, &number, 0, attribute, error);
  };
  Check(CallServer(*FSvcCtx, [&] {
    int32_t status = api.OCIDefineByPos(stmt, &define, error, static_cast<uint32_t>(field.ActualFieldNo),
                                        value, size, oraType, indicator, length, nullptr, OCI_DEFAULT);
    if (!status && isNational) status = set(OCI_ATTR_CHARSET_FORM, SQLCS_NCHAR);
    if (!status && charset) status = set(OCI_ATTR_CHARSET_ID, charset);
    if (!status && isLob) status = set(OCI_ATTR_LOBPREFETCH_LENGTH, 1);
    if (!status && isLob) status = set(OCI_ATTR_LOBPREFETCH_SIZE, FOptions.PrefetchLobSize);
    if (!status && (valueSkip > 0 || indicatorSkip > 0))
      status = api.OCIDefineArrayOfStruct(define, error, static_cast<uint32_t>(valueSkip),
                                          static_cast<uint32_t>(indicatorSkip),
                                          static_cast<uint32_t>(lengthSkip), 0);
    return status;
  }));
  field.DefineHandle = define;
}

void TOCICommand::DefineDynamic(TOCIFieldDesc& field, void* context, TOCIDefineCallback callback,
                                uint16_t charset) {
  const TOCI8API& api = FSvcCtx->OCI8();
  const OCIHandle stmt = FCursorRef->GetOCIStmt(), error = FSvcCtx->hOCIError();
  const uint16_t oraType = GetOraType(field.DataType(), field.SubDataType());
  OCIHandle define = nullptr;
  Check(CallServer(*FSvcCtx, [&] {
    return api.OCIDefineByPos(stmt, &define, error, static_cast<uint32_t>(field.ActualFieldNo), nullptr,
                              static_cast<int32_t>(OCI_DYNAMIC_SIZE), oraType, nullptr, nullptr, nullptr,
                              OCI_DYNAMIC_FETCH);
  }));
  Check(CallServer(*FSvcCtx, [&] { return api.OCIDefineDynamic(define, error, context, callback); }));
  SetCharset(define, OCI_HTYPE_DEFINE, charset, false);
  field.DefineHandle = define;
}

bool TOCICommand::CallFetch(int rows, uint16_t orientation, int offset) {
  const OCIHandle stmt = FCursorRef->GetOCIStmt(), error = FSvcCtx->hOCIError();
  const TOCIResult result = BreakableCall([&] {
    return FSvcCtx->OCI8().OCIStmtFetch2(stmt, error, static_cast<uint32_t>(rows), orientation, offset,
                                         OCI_DEFAULT);
  });
  if (result.Status == OCI_NO_DATA) return false;
  try {
    Check(result);
  } catch (...) {
    Quietly([&] { Close(); });
    throw;
  }
  return true;
}

int TOCICommand::InternalFetch(int rows) {
  CheckActive();
  const bool fetchesAll = GetCursorState() == csFetchingAll || GetCursorState() == csExecuteFetchAll;
  const bool atEnd = GetCursorState() < csExecuting ? InternalExecute(OCI_DEFAULT, rows) == OCI_NO_DATA
                                                    : !CallFetch(rows, OCI_FETCH_NEXT, 0);
  const int count = GetAttr<int>(OCI_ATTR_ROW_COUNT);
  const int fetched = std::max(count - FFetchedRows, 0);
  FFetchedRows = count;
  if (atEnd)
    InternalCancel();
  else if (GetCursorState() < csFetching)
    SetCursorState(fetchesAll ? csFetchingAll : csFetching);
  return fetched;
}

int TOCICommand::FetchAt(int position, int rows) {
  CheckActive();
  CallFetch(rows, OCI_FETCH_ABSOLUTE, position);
  FFetchedRows = GetAttr<int>(OCI_ATTR_ROW_COUNT);  // the highest that was seen
  if (GetCursorState() < csFetching) SetCursorState(csFetching);
  return std::clamp(FFetchedRows - position + 1, 0, rows);
}

int TOCICommand::FetchLast() {
  CheckActive();
  CallFetch(1, OCI_FETCH_LAST, 0);
  return FFetchedRows = GetAttr<int>(OCI_ATTR_ROW_COUNT);
}

void TOCICommand::InternalCancel() {
  CheckActive();
  SetCursorState(csFetched);
}

}  // namespace tervak

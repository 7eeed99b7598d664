#include "tervak/oracle/oci_command.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/recordstore/blob.h"
#include "tervak/runtime/text.h"

namespace tervak {

TOCIResult TOCICommand::SetAttr(OCIHandle handle, uint32_t type, uint32_t attribute, uint32_t value) {
  return CallServer(*FSvcCtx, [&] {
    return FSvcCtx->OCI8().OCIAttrSet(handle, type, &value, 0, attribute, FSvcCtx->hOCIError());
  });
}

void TOCICommand::SetCharset(OCIHandle handle, uint32_t type, uint16_t charset, bool national) {
  if (national) Check(SetAttr(handle, type, OCI_ATTR_CHARSET_FORM, SQLCS_NCHAR));
  if (charset) Check(SetAttr(handle, type, OCI_ATTR_CHARSET_ID, charset));
}

bool TOCICommand::NeedBindParam(const TOraParamDesc& param) const {
  return param.GetIsBound() || (FOptions.CheckParamHasDefault && !param.HasDefault) ||
         param.GetParamType() != pdInput;
}

void TOCICommand::BindParams(int iters, int offset) {
  WithValues([&] {
    const Ref<TOCISvcCtx> svcCtx = FSvcCtx;
    TLock lock(svcCtx->CallLock());
    for (int i = 0; i < Params.Count(); ++i)
      if (NeedBindParam(Param(i))) BindParam(Param(i), iters, offset);
  });
  SetCursorState(csBound);
}

void TOCICommand::BindParam(TOraParamDesc& param, int iters, int offset) {
  const TDataTypeCode dataType = param.GetDataType();
  uint16_t type = 1;
  TOraParamDesc::TBinding binding;
  if (dataType == dtUnknown) {
    if (!param.GetNull()) throw Exception(Format(u"Unknown data type of parameter %s", param.GetName()));
    binding.Value = &FNullBuf;
    binding.Size = 1;
    binding.Indicators = &FNullIndicator;
  } else {
    type = param.GetBoundType();
    param.PrepareBind();
    binding = param.GetBinding();
  }
  const int arraySize = param.GetArraySize();
  const bool isBatch = iters != 1 || offset != 0;
  if (isBatch && !param.IsTable && arraySize < iters + offset)
    throw Exception(Format(u"%s parameter must be array with length %d", param.GetName(), iters));
  param.ActualTableLen = param.IsTable ? static_cast<uint32_t>(arraySize) : 1;
  if (param.BindHandle) return;

  const TOCI8API& api = FSvcCtx->OCI8();
  const OCIHandle stmt = FCursorRef->GetOCIStmt(), error = FSvcCtx->hOCIError();
  const bool isDynamic = !binding.Value;
  const StringToOCIText name(param.GetName(), FSvcCtx->UnicodeEnv());
  OCIHandle bind = nullptr;
  Check(CallServer(*FSvcCtx, [&] {
    return api.OCIBindByName(
        stmt, &bind, error, name.Ptr(), static_cast<int32_t>(name.Size()), binding.Value,
        isDynamic ? static_cast<int32_t>(OCI_DYNAMIC_SIZE) : binding.Size, type, binding.Indicators,
        binding.Lengths, nullptr, param.IsTable ? static_cast<uint32_t>(arraySize) : 0,
        param.IsTable ? &param.ActualTableLen : nullptr, isDynamic ? OCI_DATA_AT_EXEC : OCI_DEFAULT);
  }));
  if (isDynamic)
    Check(CallServer(*FSvcCtx, [&] {
      return api.OCIBindDynamic(bind, error, this, InBindCallback, this, OutBindCallback);
    }));
  if (arraySize > 1 || param.IsTable)
    Check(CallServer(*FSvcCtx, [&] {
      return api.OCIBindArrayOfStruct(bind, error, binding.Skip, sizeof(int16_t), sizeof(uint16_t), 0);
    }));

  uint16_t charset = 0;
  if (dataType == dtString || dataType == dtFixedChar) {
    charset = SystemCharsetId();
  } else if (dataType == dtWideString || dataType == dtFixedWideChar) {
    charset = csUtf16;
  } else if (dataType == dtMemo || dataType == dtWideMemo) {
    const auto* blob = dynamic_cast<TBlob*>(param.GetItemObject(0));
    charset = blob && blob->IsUnicode() ? csUtf16 : SystemCharsetId();
  }
  SetCharset(bind, OCI_HTYPE_BIND, charset,
             param.GetNational() || (charset == csUtf16 && Connection().Options().UnicodeAsNational));
  param.BindHandle = bind;
}

// --- LONG values, in the pieces of their blobs

TOraParamDesc& TOCICommand::ParamByHandle(OCIHandle bind) const {
  for (int i = 0; i < Params.Count(); ++i)
    if (Param(i).BindHandle == bind) return Param(i);
  AssertionFailed("A value without a parameter");
}

int32_t TOCICommand::InBindCallback(void* context, OCIHandle bind, uint32_t iteration, uint32_t,
                                    void** buffer, uint32_t* length, uint8_t* piece, void** indicator) {
  TOraParamDesc& param = static_cast<TOCICommand*>(context)->ParamByHandle(bind);
  auto* const blob = dynamic_cast<TBlob*>(param.GetItemObject(static_cast<int>(iteration)));
  if (*piece == OCI_FIRST_PIECE) param.BlobPiece = 0;
  TPieceHeader* data = blob ? blob->GetFirstPiece() : nullptr;
  for (int i = 0; data && i < param.BlobPiece; ++i) data = data->Next;
  *buffer = data ? data->Data() : nullptr;
  *length = data ? data->Used : 0;
  *indicator = param.GetBinding().Indicators + iteration;
  *piece = !data || !data->Next ? OCI_LAST_PIECE : param.BlobPiece ? OCI_NEXT_PIECE : OCI_FIRST_PIECE;
  ++param.BlobPiece;
  return OCI_CONTINUE;
}

int32_t TOCICommand::OutBindCallback(void* context, OCIHandle bind, uint32_t iteration, uint32_t,
                                     void** buffer, uint32_t** length, uint8_t* piece, void** indicator,
                                     uint16_t** returnCode) {
  TOraParamDesc& param = static_cast<TOCICommand*>(context)->ParamByHandle(bind);
  auto* const blob = dynamic_cast<TBlob*>(param.GetItemObject(static_cast<int>(iteration)));
  Assert(blob != nullptr, "The parameter has no blob");
  if (*piece == OCI_ONE_PIECE) blob->Clear();
  TPieceHeader* const data = blob->AllocPiece(blob->GetPieceSize());
  data->Used = data->Size;
  blob->AppendPiece(data);
  *buffer = data->Data();
  // What comes is written here, so that the piece uses just that.
  *length = reinterpret_cast<uint32_t*>(reinterpret_cast<uint8_t*>(data) + offsetof(TPieceHeader, Used));
  *indicator = param.GetBinding().Indicators + iteration;
  *piece = OCI_NEXT_PIECE;
  *returnCode = nullptr;
  return OCI_CONTINUE;
}

}  // namespace tervak

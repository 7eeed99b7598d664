// LOB parameters around an execution.
//
// An input value goes to the server before the statement, in a temporary LOB (prTemporaryLobUpdate), or after
// it: then the statement returns the locator of the row's LOB, and the value is written into that. A place behind
// RETURNING ... INTO always means the latter.
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/ora_lob.h"

namespace tervak {

template <class F>
static void ForEachLob(TOraParamDesc& param, F&& visit) {
  for (int i = 0; i < std::max(param.GetArraySize(), 1); ++i)
    if (!param.GetItemNull(i)) visit(param.ItemAs<TOraLob>(i));
}

static void Compress(const TOraParamDesc& param, TOraLob& lob, bool value) {
  if (param.GetDataType() == dtOraBlob) lob.SetCompressed(value);
}

bool TOCICommand::IsWrittenBefore(const TOraParamDesc& param) const {
  return FOptions.TemporaryLobUpdate && !(param.IsReturned && param.GetParamType() == pdInput);
}

bool TOCICommand::PrepareLobParams() {
  const bool compress = FCompressBlobMode == cbServer || FCompressBlobMode == cbClientServer;
  bool writesAfter = false;
  for (int i = 0; i < Params.Count(); ++i) {
    TOraParamDesc& param = Param(i);
    if (!IsOraLob(param.GetDataType())) continue;
    const TParamDirection direction = param.GetParamType();
    const bool writeBefore = IsWrittenBefore(param);
    if (direction == pdUnknown || (direction == pdInputOutput && !writeBefore))
      throw Exception(u"Lob parameter should be Input or Output");
    writesAfter = writesAfter || !writeBefore;
    if (!param.IsInput()) continue;
    ForEachLob(param, [&](TOraLob& lob) {
      lob.SetOCISvcCtx(FSvcCtx);
      if (writeBefore)
        lob.CreateTemporary(param.GetDataType() == dtOraBlob ? ltBlob
                            : param.GetNational()            ? ltNClob
                                                             : ltClob);
      else if (!lob.IsTemporary())
        return;
      Compress(param, lob, compress);
      lob.WriteLob();
    });
  }
  return writesAfter;
}

void TOCICommand::FinishParams() {
  // A change of no row returns no locators to write to.
  const bool hasRow = !IsDml() || FRowsProcessed > 0;
  const bool compressOnServer = FCompressBlobMode == cbServer || FCompressBlobMode == cbClientServer;
  const bool compressHere = FCompressBlobMode == cbClient || FCompressBlobMode == cbClientServer;
  for (int i = 0; i < Params.Count(); ++i) {
    TOraParamDesc& param = Param(i);
    if (!param.BindHandle || param.GetDataType() == dtUnknown) continue;
    param.FinishExecute(TrimFixedChar);
    if (IsOraLob(param.GetDataType())) {
      ForEachLob(param, [&](TOraLob& lob) {
        if (param.IsInput() && hasRow && !IsWrittenBefore(param) && !lob.IsTemporary()) {
          Compress(param, lob, compressOnServer);
          lob.WriteLob();
        } else if (param.IsOutput() && FOptions.CacheLobs) {
          lob.ReadLob();
          Compress(param, lob, compressHere);
        }
      });
    }
  }
}

}  // namespace tervak

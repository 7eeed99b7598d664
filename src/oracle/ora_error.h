// From the status of a call to an exception.
#pragma once

#include "tervak/oracle/oracle_home.h"
#include "tervak/oranet/net_error.h"
#include "tervak/provider/errors.h"

namespace tervak {

class EOraError : public Raisable<EOraError, EDAError> {
 public:
  using Raisable::Raisable;
  bool IsFatalError() const override;  // the session or the connection is gone
  bool IsKeyViolation() const override { return ErrorCode == 1; }
};

// The status must be read on the thread of the call, before its error handle is used again.
struct TOraError {
  // The Oracle error code, 0 for a failure that has none, and the text that belongs to the status.
  static int GetOraError(int32_t status, const TOCI8API& api, bool unicodeEnv, OCIHandle error, String& text);
  static int GetOraError(int32_t status, const TOCISvcCtx& svcCtx, String& text) {
    return GetOraError(status, svcCtx.OCI8(), svcCtx.UnicodeEnv(), svcCtx.hOCIError(), text);
  }

  // Raises EOraError unless the call succeeded, with or without a warning.
  static void Check(int32_t status, const TOCI8API& api, bool unicodeEnv, OCIHandle error);
  static void Check(int32_t status, const TOCISvcCtx& svcCtx) {
    Check(status, svcCtx.OCI8(), svcCtx.UnicodeEnv(), svcCtx.hOCIError());
  }
  static void Check(int32_t status, const TOCIEnvironment& environment) {
    Check(status, environment.OCI8(), environment.UnicodeEnv(), environment.hOCIError());
  }
};

// What a call came to, with the error as the call left it.
struct TOCIResult {
  int32_t Status = OCI_SUCCESS;
  int Code = 0;  // of the Oracle error, if it has one
  String Text;

  void Check() const;  // as TOraError::Check
};

// Makes a call, from any thread: the others wait meanwhile.
//   CallServer(svcCtx, [&] { return svcCtx.OCI8().OCILobTrim(...); }).Check();
template <class F>
TOCIResult CallServer(TOCISvcCtx& svcCtx, F&& call) {
  TLock lock(svcCtx.CallLock());
  ++svcCtx.Calls;
  TOCIResult result;
  result.Status = call();
  if (result.Status != OCI_SUCCESS) result.Code = TOraError::GetOraError(result.Status, svcCtx, result.Text);
  return result;
}

}  // namespace tervak

#include "tervak/oracle/ora_error.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

bool EOraError::IsFatalError() const {
  static constexpr int kFatal[] = {28,   1012,  1092,  2396,  2399,  3113, 3114,
                                   3135, 12152, 12203, 12514, 12541, 12571};
  return std::ranges::binary_search(kFatal, ErrorCode);
}

// Code and text from the error handle, for a status that may have left them there.
static int ReadErrorHandle(int32_t status, const TOCI8API& api, bool unicodeEnv, OCIHandle error,
                           String& text) {
  std::array<char16_t, 1024> buffer{};
  int32_t code = status;
  uint32_t size = static_cast<uint32_t>(buffer.size()) * GetOCICharSize(unicodeEnv);
  int32_t result = api.OCIErrorGet(error, 1, nullptr, &code, buffer.data(), size, OCI_HTYPE_ERROR);
  text = OCITextToString(buffer.data(), unicodeEnv);
  switch (result) {
    case OCI_ERROR:
      if (text.starts_with(u"ORA-")) code = StrToIntDef(Copy(text, 5, 5), code);
      break;
    case OCI_SUCCESS:
      if (text.empty()) text = u"ORA-" + IntToStr(code);
      break;
    case OCI_SUCCESS_WITH_INFO:
      text = u"OCI_SUCCESS_WITH_INFO";
      break;
    case OCI_NO_DATA:  // nothing is recorded there
      text = u"OCI_NO_DATA";
      code = status;
      break;
  }
  // -1: the failure has no number of the server's, such as one of the network.
  return code == -1 ? 0 : std::abs(code);
}

int TOraError::GetOraError(int32_t status, const TOCI8API& api, bool unicodeEnv, OCIHandle error,
                           String& text) {
  switch (status) {
    case OCI_SUCCESS:
      return 0;
    case OCI_SUCCESS_WITH_INFO:
    case OCI_NO_DATA:
    case OCI_ERROR:
      return ReadErrorHandle(status, api, unicodeEnv, error, text);
    case OCI_NEED_DATA:
      text = u"OCI_NEED_DATA";
      break;
    case OCI_INVALID_HANDLE:
      text = u"OCI_INVALID_HANDLE";
      break;
    default:
      text = u"Unknown error: ORA-" + IntToStr(status);
  }
  return std::abs(status);
}

void TOraError::Check(int32_t status, const TOCI8API& api, bool unicodeEnv, OCIHandle error) {
  if (status == OCI_SUCCESS) return;
  TOCIResult result;
  result.Status = status;
  result.Code = GetOraError(status, api, unicodeEnv, error, result.Text);
  result.Check();
}

void TOCIResult::Check() const {
  if (Status != OCI_SUCCESS && Status != OCI_SUCCESS_WITH_INFO) throw EOraError(Code, TrimRight(Text));
}

}  // namespace tervak

// Object types, REFs, collections, XMLTYPE, ANYDATA, and the description of schema objects: the client does
// not speak this part of the protocol.
#include "oranet/direct_api.h"

namespace tervak {

static constexpr char16_t kRefusal[] = u"Object types, XML and descriptions are not supported";

template <class R, class... A>
static R Refuse(A... args) {
  TNetErrorHandle* error = nullptr;
  auto look = [&]<class T>(T value) {
    if constexpr (std::is_same_v<T, OCIHandle>)
      if (auto* handle = ErrorOf(value)) error = handle;
  };
  (look(args), ...);
  if (!error) throw Exception(kRefusal);
  error->Set(-1, kRefusal);
  if constexpr (std::is_pointer_v<R>)
    return nullptr;
  else
    return OCI_ERROR;
}

template <class R, class... A>
static void SetRefused(TOCIEntry<R(A...)>& entry) {
  entry = Refuse<R, A...>;
}

template <class... Entries>
static void SetRefused(Entries&... entries) {
  (SetRefused(entries), ...);
}

void InstallObjectCalls(TOCI8API& api) {
  SetRefused(api.OCIBindObject, api.OCIDefineObject, api.OCIDescribeAny, api.OCITypeByName);
  SetRefused(api.OCIObjectNew, api.OCIObjectCopy, api.OCIObjectFree, api.OCIObjectPtr, api.OCIObjectGetInd,
             api.OCIObjectGetAttr, api.OCIObjectSetAttr, api.OCIObjectPin2, api.OCIRefIsNull);
  SetRefused(api.OCICollAppend, api.OCICollAssign, api.OCICollAssignElem, api.OCICollGetElem, api.OCICollSize,
             api.OCICollTrim, api.OCITableSize, api.OCITableDelete, api.OCITableNext);
  SetRefused(api.OCIXMLTypeNew, api.OCIXMLTypeCreateFromSrc, api.OCIPStreamFromXMLType, api.OCIPStreamRead,
             api.OCIPStreamClose, api.OCIAnyDataAccess, api.OCIAnyDataConvert, api.OCIAnyDataGetType);
}

}  // namespace tervak

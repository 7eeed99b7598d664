#include "tervak/common/memory.h"
#include "tervak/oranet/direct_api.h"
#include "tervak/oranet/net_descriptors.h"
#include "tervak/oranet/net_statement.h"

namespace tervak {

const TOCI8API& DirectAPI() {
  static const TOCI8API table = [] {
    TOCI8API api;
    InstallHandleCalls(api);
    InstallSessionCalls(api);
    InstallLobCalls(api);
    return api;
  }();
  return table;
}

static TNetHandle* MakeHandle(TNetHandle* parent, uint32_t type) {
  switch (type) {
    case OCI_HTYPE_ERROR:
      return new TNetErrorHandle(parent);
    case OCI_HTYPE_SVCCTX:
      return new TNetSession(parent);
    case OCI_HTYPE_STMT:
      return new TNetStatement(parent);
    case OCI_HTYPE_SERVER:
      return new TNetServer(parent);
    case OCI_HTYPE_SESSION:
      return new TNetAuthInfo(parent);
    default:
      return nullptr;
  }
}

static TNetHandle* MakeDescriptor(TNetHandle* parent, uint32_t type) {
  switch (type) {
    case OCI_DTYPE_LOB:
      return new TNetLobLocator(parent);
    case OCI_DTYPE_ROWID:
      return new TNetRowid(parent);
    case OCI_DTYPE_FILE:
      return new TNetLobLocator(parent, otBFile);
    default:
      return nullptr;
  }
}

template <TNetHandle* (*Make)(TNetHandle*, uint32_t)>
static int32_t Alloc(OCIHandle parent, OCIHandle* handle, uint32_t type, size_t, void**) {
  TNetHandle* const made = Make(ObjectOf(parent), type);
  if (!made) return OCI_INVALID_HANDLE;
  Marshal::Write<OCIHandle>(handle, 0, HandleOf(made));  // the caller's cell may lie anywhere
  return OCI_SUCCESS;
}

static int32_t ErrorGet(OCIHandle handle, uint32_t, void*, int32_t* code, void* buffer, uint32_t size,
                        uint32_t type) {
  if (type != OCI_HTYPE_ERROR) return OCI_INVALID_HANDLE;
  return On<TNetErrorHandle>(handle, [&](TNetErrorHandle& error) -> int32_t {
    *code = error.Code();
    if (error.Code() == 0) return OCI_NO_DATA;
    NetStringToText(error.Text(), buffer, size, error.Utf16());
    return OCI_SUCCESS;
  });
}

void InstallHandleCalls(TOCI8API& api) {
  api.OCIEnvNlsCreate = [](OCIHandle* env, uint32_t, void*, void*, void*, void*, size_t, void**,
                           uint16_t charset, uint16_t) -> int32_t {
    *env = HandleOf(new TNetEnvironment(charset == csUtf16));
    return OCI_SUCCESS;
  };
  api.OCIHandleAlloc = Alloc<MakeHandle>;
  api.OCIDescriptorAlloc = Alloc<MakeDescriptor>;
  api.OCIHandleFree = [](OCIHandle handle, uint32_t) -> int32_t {
    delete ObjectOf(handle);
    return OCI_SUCCESS;
  };
  api.OCIDescriptorFree = [](OCIHandle handle, uint32_t type) -> int32_t {
    if (type != OCI_DTYPE_PARAM) delete ObjectOf(handle);
    return OCI_SUCCESS;
  };

  api.OCIAttrGet = [](OCIHandle handle, uint32_t, void* value, uint32_t* size, uint32_t attribute,
                      OCIHandle error) -> int32_t {
    return handle ? ObjectOf(handle)->AttrGet(value, size, attribute, ErrorOf(error)) : OCI_INVALID_HANDLE;
  };
  api.OCIAttrSet = [](OCIHandle handle, uint32_t, const void* value, uint32_t size, uint32_t attribute,
                      OCIHandle error) -> int32_t {
    return handle ? ObjectOf(handle)->AttrSet(value, size, attribute, ErrorOf(error)) : OCI_INVALID_HANDLE;
  };
  api.OCIParamGet = [](OCIHandle handle, uint32_t, OCIHandle error, OCIHandle* param,
                       uint32_t position) -> int32_t {
    if (!handle) return OCI_INVALID_HANDLE;
    TNetHandle* found = nullptr;
    const int32_t status = ObjectOf(handle)->ParamGet(ErrorOf(error), found, position);
    *param = HandleOf(found);
    return status;
  };
  api.OCIErrorGet = ErrorGet;
  api.OCIRowidToChar = [](OCIHandle rowid, char* buffer, uint16_t* size, OCIHandle) {
    return On<TNetRowid>(rowid, [&](TNetRowid& value) -> int32_t {
      *size = static_cast<uint16_t>(NetStringToText(FromUtf8(value.Text), buffer, *size, false));
      return OCI_SUCCESS;
    });
  };
}

}  // namespace tervak

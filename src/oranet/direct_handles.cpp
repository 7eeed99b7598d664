#include "common/memory.h"
#include "oranet/direct_api.h"
#include "oranet/net_object.h"
#include "oranet/net_statement.h"
#include "oranet/net_time.h"

namespace tervak {

const TOCI8API& DirectAPI() {
  static const TOCI8API table = [] {
    TOCI8API api;
    InstallHandleCalls(api);
    InstallSessionCalls(api);
    InstallLobCalls(api);
    InstallValueCalls(api);
    InstallObjectCalls(api);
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
    case OCI_HTYPE_DESCRIBE:
      return new TNetDescribeHandle(parent);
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
    case OCI_DTYPE_INTERVAL_YM:
      return new TNetIntervalOf<TOCIIntervalYM>(parent);
    case OCI_DTYPE_INTERVAL_DS:
      return new TNetIntervalOf<TOCIIntervalDS>(parent);
    case OCI_DTYPE_TIMESTAMP:
    case OCI_DTYPE_TIMESTAMP_TZ:
    case OCI_DTYPE_TIMESTAMP_LTZ:
      return new TNetDateTime(parent, type);
    case OCI_DTYPE_XML_STREAM:
      return new TNetXmlStream(parent);
    default:
      return nullptr;
  }
}

template <TNetHandle* (*Make)(TNetHandle*, uint32_t)>
static int32_t Alloc(OCIHandle parent, OCIHandle* handle, uint32_t type, size_t, void**) {
  TNetHandle* made = Make(parent, type);
  if (!made) return OCI_INVALID_HANDLE;
  Marshal::WritePtr(handle, 0, made);  // the caller's cell may lie anywhere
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
  api.OCIEnvCreate = [](OCIHandle* env, uint32_t mode, void*, void*, void*, void*, size_t,
                        void**) -> int32_t {
    *env = new TNetEnvironment(mode);
    return OCI_SUCCESS;
  };
  api.OCIHandleAlloc = Alloc<MakeHandle>;
  api.OCIDescriptorAlloc = Alloc<MakeDescriptor>;
  api.OCIHandleFree = [](OCIHandle handle, uint32_t) -> int32_t {
    delete handle;
    return OCI_SUCCESS;
  };
  api.OCIDescriptorFree = [](OCIHandle handle, uint32_t type) -> int32_t {
    if (type != OCI_DTYPE_PARAM) delete handle;
    return OCI_SUCCESS;
  };

  api.OCIAttrGet1 = [](OCIHandle handle, uint32_t, void* value, uint32_t* size, uint32_t attribute,
                       OCIHandle error) -> int32_t {
    return handle ? handle->AttrGet(value, size, attribute, ErrorOf(error)) : OCI_INVALID_HANDLE;
  };
  api.OCIAttrGet2 = [](OCIHandle handle, uint32_t, uint32_t* value, uint32_t* size, uint32_t attribute,
                       OCIHandle error) -> int32_t {
    *value = 0;
    return handle ? handle->AttrGet(value, size, attribute, ErrorOf(error)) : OCI_INVALID_HANDLE;
  };
  api.OCIAttrSet1 = [](OCIHandle handle, uint32_t, const void* value, uint32_t size, uint32_t attribute,
                       OCIHandle error) -> int32_t {
    return handle ? handle->AttrSet(value, size, attribute, ErrorOf(error)) : OCI_INVALID_HANDLE;
  };
  api.OCIAttrSet2 = [](OCIHandle handle, uint32_t, const uint32_t* value, uint32_t size, uint32_t attribute,
                       OCIHandle error) -> int32_t {
    return handle ? handle->AttrSet(value, size, attribute, ErrorOf(error)) : OCI_INVALID_HANDLE;
  };
  api.OCIParamGet = [](OCIHandle handle, uint32_t, OCIHandle error, OCIHandle* param,
                       uint32_t position) -> int32_t {
    return handle ? handle->ParamGet(ErrorOf(error), *param, position) : OCI_INVALID_HANDLE;
  };
  api.OCIErrorGet = ErrorGet;
}

}  // namespace tervak

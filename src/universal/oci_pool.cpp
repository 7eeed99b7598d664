#include "tervak/universal/oci_pool.h"

#include "tervak/oracle/ora_error.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

void TOraOCIConnectionPool::Connect(TCRConnection& connection) {
  {
    std::lock_guard lock(FLock);
    if (FPoolName.empty()) CreatePool(static_cast<TOCIConnection&>(connection));
  }
  connection.Connect(FPoolName);
}

void TOraOCIConnectionPool::CreatePool(const TOCIConnection& connection) {
  FEnvironment = connection.GetEnvironment();
  const TOCI8API& api = FEnvironment->OCI8();
  const OCIHandle env = FEnvironment->hOCIEnv(), error = FEnvironment->AllocErrorHandle();
  const Finally free([&] { FEnvironment->FreeErrorHandle(error); });
  const auto check = [&](int32_t status) {
    TOraError::Check(status, api, FEnvironment->UnicodeEnv(), error);
  };
  if (!FhOCISPool) check(api.OCIHandleAlloc(env, &FhOCISPool, OCI_HTYPE_SPOOL, 0, nullptr));
  const StringToOCIText server(connection.GetServer(), FEnvironment->UnicodeEnv());
  const auto min = static_cast<uint32_t>(Parameters->MinPoolSize);
  const auto max = static_cast<uint32_t>(Parameters->MaxPoolSize);
  void* name = nullptr;
  uint32_t nameLength = 0;
  check(api.OCISessionPoolCreate(env, error, FhOCISPool, &name, &nameLength, server.Ptr(), server.Size(), min,
                                 max, min < max, nullptr, 0, nullptr, 0,
                                 connection.Options().StatementCache ? OCI_SPC_STMTCACHE : OCI_DEFAULT));
  FPoolName = OCITextToStringLen(name, nameLength, FEnvironment->UnicodeEnv());
}

void TOraOCIConnectionPool::BeforeDestruction() noexcept {
  if (FhOCISPool)
    Quietly([&] {
      const TOCI8API& api = FEnvironment->OCI8();
      const OCIHandle error = FEnvironment->AllocErrorHandle();
      if (!FPoolName.empty()) api.OCISessionPoolDestroy(FhOCISPool, error, OCI_DEFAULT);
      api.OCIHandleFree(FhOCISPool, OCI_HTYPE_SPOOL);
      FEnvironment->FreeErrorHandle(error);
    });
  TCRConnectionPool::BeforeDestruction();
}

}  // namespace tervak

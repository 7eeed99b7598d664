#include "oracle/oracle_home.h"

#include "runtime/text.h"

namespace tervak {

Ref<TOCIEnvironment> TOracleHome::AllocEnvironment(bool unique, bool unicodeEnv) {
  if (unique) return NewShared<TOCIEnvironment>(*this, unicodeEnv);
  std::lock_guard lock(FMutex);
  auto& shared = FShared[unicodeEnv];
  if (!shared) shared = NewShared<TOCIEnvironment>(*this, unicodeEnv);
  return shared;
}

TOracleHome& TOracleHomes::Direct() {
  static auto* home = new TOracleHome(u"Direct", DirectAPI());  // lives until the process ends
  return *home;
}

TOracleHome& TOracleHomes::GetHome(const String& name) const {
  throw Exception(u"Invalid Oracle Home: " + name);
}

TOracleHomes& OracleHomes() {
  static TOracleHomes homes;
  return homes;
}

void TOCIEnvironment::AfterConstruction() {
  TSharedObject::AfterConstruction();
  uint32_t mode = OCI_OBJECT | OCI_THREADED | OCI_EVENTS;
  if (FUnicodeEnv) mode |= OCI_UTF16 | OCI_NCHAR_LITERAL_REPLACE_ON;
  if (OCI8().OCIEnvCreate(&FhOCIEnv, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr) != OCI_SUCCESS)
    throw Exception(u"Can't initialize Direct mode");
  FhOCIError = AllocErrorHandle();
}

void TOCIEnvironment::BeforeDestruction() noexcept {
  FreeErrorHandle(FhOCIError);
  if (FhOCIEnv) Quietly([&] { OCI8().OCIHandleFree(FhOCIEnv, OCI_HTYPE_ENV); });
  TSharedObject::BeforeDestruction();
}

static OCIHandle AllocHandle(const TOCIEnvironment& environment, uint32_t type) {
  OCIHandle handle = nullptr;
  int32_t status = environment.OCI8().OCIHandleAlloc(environment.hOCIEnv(), &handle, type, 0, nullptr);
  if (status != OCI_SUCCESS) throw Exception(Format(u"Can't initialize OCI. Error %d", status));
  return handle;
}

OCIHandle TOCIEnvironment::AllocErrorHandle() { return AllocHandle(*this, OCI_HTYPE_ERROR); }

void TOCIEnvironment::FreeErrorHandle(OCIHandle error) noexcept {
  if (error) Quietly([&] { OCI8().OCIHandleFree(error, OCI_HTYPE_ERROR); });
}

void TOCISvcCtx::AfterConstruction() {
  TSharedObject::AfterConstruction();
  FhOCIError = FEnvironment->AllocErrorHandle();
}

void TOCISvcCtx::BeforeDestruction() noexcept {
  FreeSvcCtxHandle();
  FEnvironment->FreeErrorHandle(FhOCIError);
  TSharedObject::BeforeDestruction();
}

void TOCISvcCtx::AllocSvcCtxHandle() {
  Assert(!FhOCISvcCtx, "The service context has a handle");
  FhOCISvcCtx = AllocHandle(*FEnvironment, OCI_HTYPE_SVCCTX);
}

void TOCISvcCtx::FreeSvcCtxHandle() noexcept {
  if (OCIHandle handle = std::exchange(FhOCISvcCtx, nullptr))
    Quietly([&] { OCI8().OCIHandleFree(handle, OCI_HTYPE_SVCCTX); });
}

}  // namespace tervak

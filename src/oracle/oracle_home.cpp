#include "tervak/oracle/oracle_home.h"

#include "tervak/oracle/client_library.h"
#include "tervak/oracle/oci_descriptor.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"

namespace tervak {

Ref<TOCIEnvironment> TOracleHome::AllocEnvironment(bool unicodeEnv, int subscriptionPort) {
  std::lock_guard lock(FMutex);
  auto& environment = FEnvironments[{unicodeEnv, subscriptionPort}];
  if (!environment) environment = NewShared<TOCIEnvironment>(*this, unicodeEnv, subscriptionPort);
  return environment;
}

TOracleHome& TOracleHomes::Direct() {
  static auto* home = new TOracleHome(u"Direct", DirectAPI());  // lives until the process ends
  return *home;
}

TOracleHome& TOracleHomes::GetHome(const String& name) {
  std::lock_guard lock(FMutex);
  auto& home = FHomes[name];
  if (!home) {
    const auto* library = new TClientLibrary(name);  // as long as the process
    home = std::make_unique<TOracleHome>(name, library->API(), library->Version());
  }
  return *home;
}

TOracleHomes& OracleHomes() {
  static auto* homes = new TOracleHomes;  // what they made may end later than static objects
  return *homes;
}

void TOCIEnvironment::AfterConstruction() {
  TSharedObject::AfterConstruction();
  uint32_t mode = OCI_OBJECT | OCI_THREADED | OCI_EVENTS;
  if (FUnicodeEnv) mode |= OCI_NCHAR_LITERAL_REPLACE_ON;
  const uint16_t charset = FUnicodeEnv ? uint16_t{csUtf16} : SystemCharsetId();
  const int32_t status = OCI8().OCIEnvNlsCreate(&FhOCIEnv, mode, nullptr, nullptr, nullptr, nullptr, 0,
                                                nullptr, charset, charset);
  if (status != OCI_SUCCESS) throw Exception(Format(u"Can't initialize OCI. Error %d", status));
  FhOCIError = AllocErrorHandle();
  if (!FSubscriptionPort) return;
  const auto port = static_cast<uint32_t>(FSubscriptionPort);
  TOraError::Check(OCI8().OCIAttrSet(FhOCIEnv, OCI_HTYPE_ENV, &port, 0, OCI_ATTR_SUBSCR_PORTNO, FhOCIError),
                   *this);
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

void TOCIDescriptor::Alloc(Ref<TOCIEnvironment> environment) {
  Free();
  const int32_t status =
      environment->OCI8().OCIDescriptorAlloc(environment->hOCIEnv(), &FHandle, FType, 0, nullptr);
  if (status != OCI_SUCCESS) throw Exception(Format(u"Can't initialize OCI. Error %d", status));
  FEnvironment = std::move(environment);
}

void TOCIDescriptor::Free() noexcept {
  if (!FHandle) return;
  Quietly([&] { FEnvironment->OCI8().OCIDescriptorFree(FHandle, FType); });
  FHandle = nullptr;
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

// --- Breaking off

// The session's own error handle belongs to the call that is to be broken.
template <class F>
static void WithErrorHandle(TOCIEnvironment& environment, F&& call) noexcept {
  Quietly([&] {
    const OCIHandle error = environment.AllocErrorHandle();
    const Finally free([&] { environment.FreeErrorHandle(error); });
    call(error);
  });
}

bool TOCISvcCtx::Break() noexcept {
  int32_t status = OCI_ERROR;
  WithErrorHandle(*FEnvironment, [&](OCIHandle error) { status = OCI8().OCIBreak(FhOCISvcCtx, error); });
  return status == OCI_SUCCESS;
}

void TOCISvcCtx::GiveUp() noexcept {
  if (!Home().IsDirect()) return;
  WithErrorHandle(*FEnvironment, [&](OCIHandle error) {
    OCI8().OCIAttrSet(FhOCISvcCtx, OCI_HTYPE_SVCCTX, nullptr, 0, OCI_ATTR_GIVEN_UP, error);
  });
}

void TOCISvcCtx::TValueRead::Set(int state) {
  const std::lock_guard lock(FSvcCtx.FValueReadLock);
  FSvcCtx.FValueRead = state;
}

bool TOCISvcCtx::BreakValueRead() noexcept {
  const std::lock_guard lock(FValueReadLock);
  if (FValueRead == rsNone) return false;
  FValueRead = rsBroken;
  Break();
  return true;
}

}  // namespace tervak

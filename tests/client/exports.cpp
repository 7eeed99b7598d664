// The exported functions of the library. Each passes its call on to ClientCalls(), and is stricter than the network
// client: what a real library refuses, or would crash on, is an error here.
#include <cstdio>
#include <mutex>
#include <set>

#include "client_calls.h"
#include "tervak/oranet/net_descriptors.h"
#include "tervak/oranet/net_statement.h"

namespace tervak {

namespace {

std::mutex Mutex;
std::set<OCIHandle> Prepared;  // by OCIStmtPrepare2: they go back with OCIStmtRelease

enum TRules { None = 0, NeedsError = 1 };
constexpr int RulesOf(std::string_view name) {
  if (name == "OCIEnvNlsCreate" || name == "OCIHandleAlloc" || name == "OCIHandleFree" ||
      name == "OCIDescriptorAlloc" || name == "OCIDescriptorFree")
    return None;
  return NeedsError;
}

bool HasType(OCIHandle handle, uint32_t type) {
  TNetHandle* const object = ObjectOf(handle);
  switch (type) {
    case OCI_HTYPE_ENV:
      return dynamic_cast<TNetEnvironment*>(object);
    case OCI_HTYPE_ERROR:
      return dynamic_cast<TNetErrorHandle*>(object);
    case OCI_HTYPE_SVCCTX:
      return dynamic_cast<TNetSession*>(object);
    case OCI_HTYPE_STMT:
      return dynamic_cast<TNetStatement*>(object);
    case OCI_HTYPE_BIND:
      return dynamic_cast<TNetBind*>(object);
    case OCI_HTYPE_DEFINE:
      return dynamic_cast<TNetDefine*>(object);
    case OCI_HTYPE_SERVER:
      return dynamic_cast<TNetServer*>(object);
    case OCI_HTYPE_SESSION:
      return dynamic_cast<TNetAuthInfo*>(object);
    default:
      return true;
  }
}

template <class... A>
bool IsAllowed(std::string_view, A...) {
  return true;
}
// OCIAttrGet, OCIAttrSet
template <class Value, class Size>
bool IsAllowed(std::string_view, OCIHandle handle, uint32_t type, Value, Size, uint32_t attribute,
               OCIHandle) {
  return attribute < 10000 && HasType(handle, type);
}
bool IsAllowed(std::string_view name, OCIHandle handle, uint32_t type) {
  std::lock_guard lock(Mutex);
  return !name.ends_with("Free") || (HasType(handle, type) && !Prepared.contains(handle));
}
// OCILobRead2, OCILobWrite2
template <class Buffer>
bool IsAllowed(std::string_view, OCIHandle, OCIHandle, OCIHandle locator, uint64_t*, uint64_t*, uint64_t,
               Buffer, uint64_t, uint8_t, void*, void*, uint16_t, uint8_t form) {
  return std::max(dynamic_cast<TNetLobLocator&>(*ObjectOf(locator)).Form(), SQLCS_IMPLICIT) == form;
}
bool IsAllowed(std::string_view name, OCIHandle stmt, OCIHandle, const void*, uint32_t, uint32_t) {
  std::lock_guard lock(Mutex);
  return name != "OCIStmtRelease" || Prepared.erase(stmt);
}

template <class Row, class Signature>
struct TExport;
template <class Row, class... A>
struct TExport<Row, int32_t(A...)> {
  static int32_t Call(A... args) {
    bool hasError = false, hasNull = false;
    const auto look = [&]<class T>(T value) {
      if constexpr (std::is_same_v<T, OCIHandle>) {
        if (!value)
          hasNull = true;
        else if (Row::Rules & NeedsError)
          hasError |= HasType(value, OCI_HTYPE_ERROR);
      }
    };
    (look(args), ...);
    if (hasNull || (Row::Rules & NeedsError && !hasError) || !IsAllowed(Row::Name, args...)) {
      std::fprintf(stderr, "%s is called in a way that a client library refuses\n", Row::Name.data());
      return OCI_INVALID_HANDLE;
    }
    try {
      const int32_t status = (ClientCalls().*Row::Entry)(args...);
      if constexpr (Row::Name == "OCIStmtPrepare2") Remember(args...);
      return status;
    } catch (...) {  // no exception leaves a library
      return OCI_ERROR;
    }
  }
  template <class... Rest>
  static void Remember(OCIHandle, OCIHandle* stmt, Rest...) {
    std::lock_guard lock(Mutex);
    if (*stmt) Prepared.insert(*stmt);
  }
};

template <class F>
using TFunction = F;

}  // namespace
}  // namespace tervak

// A function that is looked up by its name gets its address from here.
#define OCI_ENTRY(name, ...)                                                                               \
  namespace tervak {                                                                                       \
  namespace {                                                                                              \
  struct name##Row {                                                                                       \
    static constexpr std::string_view Name = #name;                                                        \
    static constexpr int Rules = RulesOf(Name);                                                            \
    static constexpr auto Entry = &TOCI8API::name;                                                         \
  };                                                                                                       \
  }                                                                                                        \
  }                                                                                                        \
  extern "C" tervak::TFunction<__VA_ARGS__>* name##Address() {                                             \
    return &tervak::TExport<tervak::name##Row, __VA_ARGS__>::Call;                                         \
  }                                                                                                        \
  extern "C" __attribute__((visibility("default"), ifunc(#name "Address"))) tervak::TFunction<__VA_ARGS__> \
      name;
using namespace tervak;
#include "tervak/oranet/oci_entries.inc"
#undef OCI_ENTRY

extern "C" const int32_t ClientVersion[5];
extern "C" __attribute__((visibility("default"))) void OCIClientVersion(int32_t* major, int32_t* minor,
                                                                        int32_t* update, int32_t* patch,
                                                                        int32_t* portUpdate) {
  int32_t* const parts[] = {major, minor, update, patch, portUpdate};
  for (int i = 0; i < 5; ++i) *parts[i] = ClientVersion[i];
}

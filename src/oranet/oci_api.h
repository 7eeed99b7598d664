// The table of calls through which everything above reaches a server. DirectAPI() is the table of the
// built-in network client; an Oracle client library fills another one (oracle/client_library.h).
//
// Handles belong to the client that made them: with OCIEnvNlsCreate, OCIHandleAlloc and OCIDescriptorAlloc,
// ended by the matching free call, opaque to callers.
// Text arguments are a pointer and a length in bytes: UTF-16 where the environment was made with that character
// set, else the system's 8-bit code page. Text results are cut to their buffer and zero-terminated; lengths leave
// the terminator out.
// Calls return a TOCIStatus; on OCI_ERROR the error handle holds code and text. One thread at a time works on a
// service context; only OCIBreak comes from others.
#pragma once

#include <utility>

#include "tervak/oranet/oci_constants.h"
#include "tervak/runtime/exceptions.h"

namespace tervak {

struct TOCIObject;  // whatever the client makes of it
using OCIHandle = TOCIObject*;

[[noreturn]] void RaiseOCINotLinked();  // "OCI function is not linked"

template <class Signature>
class TOCIEntry;

// A typed entry; until one is installed, calling it raises "OCI function is not linked".
template <class R, class... A>
class TOCIEntry<R(A...)> {
 public:
  using Function = R (*)(A...);
  TOCIEntry() = default;
  TOCIEntry& operator=(Function function) {
    FFunction = function;
    return *this;
  }
  R operator()(A... args) const { return FFunction(args...); }
  Function Get() const { return FFunction; }

 private:
  static R NotLinked(A...) { RaiseOCINotLinked(); }
  Function FFunction = NotLinked;
};

// Callbacks of dynamic binds and defines; they return OCI_CONTINUE. `length` cells are 32 bits wide.
using TOCIInBindCallback = int32_t (*)(void* context, OCIHandle bind, uint32_t iteration, uint32_t index,
                                       void** buffer, uint32_t* length, uint8_t* piece, void** indicator);
using TOCIOutBindCallback = int32_t (*)(void* context, OCIHandle bind, uint32_t iteration, uint32_t index,
                                        void** buffer, uint32_t** length, uint8_t* piece, void** indicator,
                                        uint16_t** returnCode);
using TOCIDefineCallback = int32_t (*)(void* context, OCIHandle define, uint32_t iteration, void** buffer,
                                       uint32_t** length, uint8_t* piece, void** indicator,
                                       uint16_t** returnCode);

struct TOCI8API {
#define OCI_ENTRY(name, ...) TOCIEntry<__VA_ARGS__> name;
#include "tervak/oranet/oci_entries.inc"
#undef OCI_ENTRY
};

const TOCI8API& DirectAPI();

}  // namespace tervak

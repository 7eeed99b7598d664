// The entries of the built-in client's table (oci_api.h). Each turns its handles into objects and calls one
// operation of them; a handle of the wrong class gives OCI_INVALID_HANDLE.
#pragma once

#include "tervak/oranet/net_handle.h"

namespace tervak {

void InstallHandleCalls(TOCI8API& api);
void InstallSessionCalls(TOCI8API& api);
void InstallLobCalls(TOCI8API& api);

inline TNetErrorHandle* ErrorOf(OCIHandle handle) { return dynamic_cast<TNetErrorHandle*>(ObjectOf(handle)); }

template <class T, class F>
int32_t On(OCIHandle handle, F&& call) {
  T* object = dynamic_cast<T*>(ObjectOf(handle));
  return object ? call(*object) : OCI_INVALID_HANDLE;
}

template <class A, class B, class F>
int32_t On(OCIHandle first, OCIHandle second, F&& call) {
  return On<A>(first, [&](A& a) { return On<B>(second, [&](B& b) { return call(a, b); }); });
}

}  // namespace tervak

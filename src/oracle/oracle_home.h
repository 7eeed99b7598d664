// Where calls to a server come from, and the counted objects around their handles: an environment for each
// way of passing text, a service context for each session.
#pragma once

#include "oranet/oci_api.h"
#include "runtime/object.h"
#include "runtime/threads.h"
#include "runtime/types.h"

namespace tervak {

class TOCIEnvironment;

// One source of the calls. The process has one, the built-in network client (OracleHomes().Direct());
// tests make others on tables of their own. A home outlives its environments.
class TOracleHome {
 public:
  TOracleHome(String name, const TOCI8API& api, bool isDirect)
      : FName(std::move(name)), FOCI8(api), FIsDirect(isDirect) {}

  const String& Name() const { return FName; }
  const TOCI8API& OCI8() const { return FOCI8; }
  bool IsDirect() const { return FIsDirect; }

  // An environment that is not unique is shared by all who ask for the same kind.
  Ref<TOCIEnvironment> AllocEnvironment(bool unique, bool unicodeEnv);

 private:
  String FName;
  const TOCI8API& FOCI8;
  bool FIsDirect;
  std::mutex FMutex;
  Ref<TOCIEnvironment> FShared[2];  // by unicodeEnv
};

// No Oracle client can be installed here, so the list of homes is empty.
class TOracleHomes {
 public:
  TOracleHome& Direct();
  TOracleHome* Default() const { return nullptr; }
  TOracleHome* FindHome(const String&) const { return nullptr; }
  [[noreturn]] TOracleHome& GetHome(const String& name) const;  // "Invalid Oracle Home: " and the name
};
TOracleHomes& OracleHomes();

class TOCIEnvironment : public TSharedObject {
 public:
  TOracleHome& Home() const { return FHome; }
  const TOCI8API& OCI8() const { return FHome.OCI8(); }
  bool UnicodeEnv() const { return FUnicodeEnv; }
  OCIHandle hOCIEnv() const { return FhOCIEnv; }
  OCIHandle hOCIError() const { return FhOCIError; }

  OCIHandle AllocErrorHandle();
  void FreeErrorHandle(OCIHandle error) noexcept;

 protected:
  TOCIEnvironment(TOracleHome& home, bool unicodeEnv) : FHome(home), FUnicodeEnv(unicodeEnv) {}
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;

 private:
  TOracleHome& FHome;
  bool FUnicodeEnv;
  OCIHandle FhOCIEnv = nullptr, FhOCIError = nullptr;
};

// Shared by a connection and everything that talks to the server for it.
class TOCISvcCtx : public TSharedObject {
 public:
  TOCIEnvironment& Environment() const { return *FEnvironment; }
  TOracleHome& Home() const { return FEnvironment->Home(); }
  const TOCI8API& OCI8() const { return FEnvironment->OCI8(); }
  OCIHandle hOCIEnv() const { return FEnvironment->hOCIEnv(); }
  OCIHandle hOCIError() const { return FhOCIError; }  // its own
  OCIHandle hOCISvcCtx() const { return FhOCISvcCtx; }
  bool UnicodeEnv() const { return FEnvironment->UnicodeEnv(); }
  bool UseUnicode() const { return FUseUnicode; }

  // Held during every call to the server, until its error has been read. Recursive.
  TCriticalSection& CallLock() { return FCallLock; }

  void AllocSvcCtxHandle();  // once, until it is freed
  void FreeSvcCtxHandle() noexcept;

 protected:
  TOCISvcCtx(Ref<TOCIEnvironment> environment, bool useUnicode)
      : FEnvironment(std::move(environment)), FUseUnicode(useUnicode) {}
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;

 private:
  Ref<TOCIEnvironment> FEnvironment;
  bool FUseUnicode;
  OCIHandle FhOCIError = nullptr, FhOCISvcCtx = nullptr;
  TCriticalSection FCallLock;
};

}  // namespace tervak

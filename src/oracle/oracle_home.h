// Where calls to a server come from, and the counted objects around their handles: an environment for each
// way of passing text, a service context for each session.
#pragma once

#include <atomic>
#include <map>
#include <memory>

#include "tervak/oranet/oci_api.h"
#include "tervak/runtime/object.h"
#include "tervak/runtime/threads.h"
#include "tervak/runtime/types.h"

namespace tervak {

class TOCIEnvironment;

// One source of the calls: the built-in network client, or a client library. A home outlives its environments.
class TOracleHome {
 public:
  // `version` is the client library's; without one the table is the network client's.
  TOracleHome(String name, const TOCI8API& api, String version = {})
      : FName(std::move(name)), FOCI8(api), FVersion(std::move(version)) {}

  const String& Name() const { return FName; }
  const TOCI8API& OCI8() const { return FOCI8; }
  bool IsDirect() const { return FVersion.empty(); }
  const String& Version() const { return FVersion; }

  // One for all who ask for the same kind. Subscriptions listen on the port; 0 leaves it to the library.
  Ref<TOCIEnvironment> AllocEnvironment(bool unicodeEnv, int subscriptionPort = 0);

 private:
  String FName;
  const TOCI8API& FOCI8;
  String FVersion;
  std::mutex FMutex;
  std::map<std::pair<bool, int>, Ref<TOCIEnvironment>> FEnvironments;
};

class TOracleHomes {
 public:
  TOracleHome& Direct();
  TOracleHome& GetHome(const String& name);  // of a client library, loaded on first use: client_library.h

 private:
  std::mutex FMutex;
  std::map<String, std::unique_ptr<TOracleHome>> FHomes;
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
  TOCIEnvironment(TOracleHome& home, bool unicodeEnv, int subscriptionPort)
      : FHome(home), FUnicodeEnv(unicodeEnv), FSubscriptionPort(subscriptionPort) {}
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;

 private:
  TOracleHome& FHome;
  bool FUnicodeEnv;
  int FSubscriptionPort;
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

  // Both from any thread. The call that runs ends with ORA-01013; False: it is broken already.
  bool Break() noexcept;
  void GiveUp() noexcept;  // the session is lost if it has not answered the break; Direct only

  // A value that is read in several calls, all of which BreakValueRead ends.
  class TValueRead {
   public:
    explicit TValueRead(TOCISvcCtx& svcCtx) : FSvcCtx(svcCtx) { Set(rsReading); }
    ~TValueRead() { Set(rsNone); }
    TValueRead(const TValueRead&) = delete;
    TValueRead& operator=(const TValueRead&) = delete;

   private:
    void Set(int state);
    TOCISvcCtx& FSvcCtx;
  };
  bool BreakValueRead() noexcept;  // from any thread; False: none is read
  bool IsValueReadBroken() const { return FValueRead == rsBroken; }

  std::atomic<bool> HasOpenWork = false;  // changes that are not committed, of any connection that shares it

  std::atomic<uint64_t> Calls = 0;  // made so far, by all of them

  // Held during every call to the server, until its error has been read. Recursive.
  TCriticalSection& CallLock() { return FCallLock; }

  void AllocSvcCtxHandle();  // once, until it is freed
  void AdoptSvcCtxHandle(OCIHandle handle) { FhOCISvcCtx = handle; }
  OCIHandle DetachSvcCtxHandle() { return std::exchange(FhOCISvcCtx, nullptr); }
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
  enum { rsNone, rsReading, rsBroken };
  std::mutex FValueReadLock;  // the read does not end while it is broken off
  std::atomic<int> FValueRead = rsNone;
};

}  // namespace tervak
